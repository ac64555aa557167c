# A river valley
FREE
CONSTANT 1               status of the cells: all heads are calculated
CONSTANT 1
-999.                    head shown in cells without flow; this model has none
CONSTANT 20.             starting heads of the loam
CONSTANT 20.             and of the gravel
