# A strip of a valley during a flood
FREE
CONSTANT 1               FHB makes the last cell a constant-head cell
-999.                    head shown in cells without flow; this model has none
CONSTANT 15.             starting heads
