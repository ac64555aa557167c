# An island in a lake
FREE
OPEN/CLOSE shape.txt 1 (41I2) -1    status of the cells: the lake around the island has a given head
-999.                    head shown in cells without flow; this model has none
CONSTANT 12.             starting heads, and the level of the lake
