# Seepage through a ridge
FREE
INTERNAL 1 (FREE) 3      status of the sand: the lake is column 1
-1 11*1
INTERNAL 1 (FREE) 3      status of the gravel: the lake, and the valley's stream in column 12
-1 10*1 -1
-999.                    head shown in cells that never have flow
INTERNAL 1. (FREE) 4     starting heads
25. 11*25.
INTERNAL 1. (FREE) 4
25. 10*25. 10.
