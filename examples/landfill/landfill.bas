# Sand between a pond in the west and a brook in the east
FREE
CONSTANT 1               status of the cells; CHD sets the heads of the pond
-999.                    head shown in cells without flow; this model has none
CONSTANT 11.             starting heads
