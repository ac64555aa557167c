FREE
INTERNAL 1 (FREE) -1     cell status: the river has a constant head
-1 40*1
-999.                    head shown in no-flow cells
CONSTANT 12.             heads at the start, and the river
