FREE
INTERNAL 1 (FREE) -1     layer 1: nothing flows through the cells of the lake
1 1 1 1 1 1 1 1 1 1 1 1 1 1
1 1 1 1 1 1 1 1 1 1 1 1 1 1
1 1 1 1 1 1 0 0 0 1 1 1 1 1
1 1 1 1 1 0 0 0 0 0 1 1 1 1
1 1 1 1 1 0 0 0 0 0 1 1 1 1
1 1 1 1 1 0 0 0 0 0 1 1 1 1
1 1 1 1 1 1 0 0 0 1 1 1 1 1
1 1 1 1 1 1 1 1 1 1 1 1 1 1
1 1 1 1 1 1 1 1 1 1 1 1 1 1
CONSTANT 1               layer 2
-999.                    head shown in cells without flow
CONSTANT 54.             starting heads
CONSTANT 54.
