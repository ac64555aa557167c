# Lenses of clay around a well
FREE
INTERNAL 1 (FREE) -1     canals on both sides
-1 7*1 -1
-999.                    head shown in cells without flow; this model has none
CONSTANT 10.             starting heads, and the level of the canals
