# A terrace of sand, loam and gravel above a river
FREE
CONSTANT 1               status of the sand
CONSTANT 1               status of the loam
INTERNAL 1 (FREE) 3      status of the gravel: the river in column 20
19*1 -1
-999.                    head shown in cells without flow; this model has none
CONSTANT 35.             starting heads
CONSTANT 30.
CONSTANT 18.             and the stage of the river
