# A sand between two canals
FREE
INTERNAL 1 (FREE) 0      status of the cells: the canals in the first and in the last column have a given head
-1 19*1 -1
-1 19*1 -1
-1 19*1 -1
-1 19*1 -1
-1 19*1 -1
-1 19*1 -1
-1 19*1 -1
-1 19*1 -1
-1 19*1 -1
-1 19*1 -1
-1 19*1 -1
-999.
INTERNAL 1. (FREE) 0     starting heads, and those of the canals
20*20. 18.
20*20. 18.
20*20. 18.
20*20. 18.
20*20. 18.
20*20. 18.
20*20. 18.
20*20. 18.
20*20. 18.
20*20. 18.
20*20. 18.
