# An island in a lake
FREE
INTERNAL 1 (FREE) 0      status of the cells: the lake around the island has a given head
12*-1
-1 10*1 -1
-1 10*1 -1
-1 10*1 -1
-1 10*1 -1
-1 10*1 -1
-1 10*1 -1
-1 10*1 -1
-1 10*1 -1
-1 10*1 -1
-1 10*1 -1
12*-1
-999.                    head shown in cells without flow; this model has none
CONSTANT 18.             starting heads, and that of the lake
