# A marsh is drained for fields
FREE
CONSTANT 1
CONSTANT 1
-999.                    head shown in cells without flow; this model has none
CONSTANT -0.2            starting heads
CONSTANT -0.2
