FREE
CONSTANT 1               all cells have a variable head
CONSTANT 1
CONSTANT 1
-999.                    head shown in cells without flow; this model has none
CONSTANT 52.             starting heads
CONSTANT 45.
CONSTANT 48.
