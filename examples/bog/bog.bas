# Sand between hills and a river
FREE
CONSTANT 1               all cells take part
-999.                    head shown in cells without flow; this model has none
CONSTANT 12.             starting heads
