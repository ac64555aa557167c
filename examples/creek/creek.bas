FREE
CONSTANT 1               all cells have a variable head
-999.                    head shown in cells without flow; this model has none
CONSTANT 24.             starting heads
