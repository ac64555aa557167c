# A quarry between a lake and a fen
FREE
CONSTANT 1               all cells have a variable head; the CHD file changes that of the lake
-999.                    head shown in cells without flow; this model has none
CONSTANT 20.             starting heads
