# A gravel mine
FREE
OPEN/CLOSE status.txt 1 (FREE) -1  status of the cells: the head is given at the edges, 2 km from the mine
OPEN/CLOSE status.txt 1 (FREE) -1
OPEN/CLOSE status.txt 1 (FREE) -1
-999.                    head shown in cells without flow; this model has none
CONSTANT 28.             starting heads, and those at the edges
CONSTANT 28.
CONSTANT 28.
