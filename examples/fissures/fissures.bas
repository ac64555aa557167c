FREE
INTERNAL 1 (FREE) -1     cell status: river and trench have constant heads
-1 19*1 -1
-999.                    head shown in no-flow cells
INTERNAL 1. (FREE) -1    heads at the start, and those of river and trench
22. 19*21. 20.
