# A river beside a polder
FREE
CONSTANT -1              layer 1: the ditches keep their level everywhere
INTERNAL 1 (FREE) 3      layer 2: the river cuts into the sand in column 1
-1 29*1
-999.                    head shown in cells without flow; this model has none
CONSTANT -2.             level of the ditches
INTERNAL 1. (FREE) 4     level of the river; for the other cells a first guess
1. 29*-2.
