# A well under meadows
FREE
INTERNAL 1 (FREE) 3      layer 1: ditches around the meadows hold the water table
-1 -1 -1 -1 -1 -1 -1 -1 -1 -1 -1
-1  1  1  1  1  1  1  1  1  1 -1
-1  1  1  1  1  1  1  1  1  1 -1
-1  1  1  1  1  1  1  1  1  1 -1
-1  1  1  1  1  1  1  1  1  1 -1
-1  1  1  1  1  1  1  1  1  1 -1
-1  1  1  1  1  1  1  1  1  1 -1
-1  1  1  1  1  1  1  1  1  1 -1
-1  1  1  1  1  1  1  1  1  1 -1
-1  1  1  1  1  1  1  1  1  1 -1
-1 -1 -1 -1 -1 -1 -1 -1 -1 -1 -1
CONSTANT 1               layer 2
CONSTANT 1               layer 3
-999.                    head shown in cells without flow; this model has none
CONSTANT 0.              heads before the well, layer 1
CONSTANT 0.              layer 2
CONSTANT 0.              layer 3
