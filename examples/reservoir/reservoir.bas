# A reservoir above a river
FREE
INTERNAL 1 (FREE) -1     status of the cells: the river has a given head
10*1 -1
-999.                    head shown in cells without flow; this model has none
CONSTANT 8.              starting heads: the level of the river
