# Two sands with a clay bed between them, after a flood
FREE
CONSTANT 1               status of the cells: heads are computed everywhere
CONSTANT 1
-999.                    head shown in cells without flow; this model has none
CONSTANT 28.             starting heads of the upper sand
CONSTANT 25.             and of the lower one
