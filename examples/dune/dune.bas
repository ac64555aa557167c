# A row of dunes between the sea and a salt marsh
FREE
INTERNAL 1 (FREE) -1     status of the cells: sea and marsh have a given head
-1 9*1 -1
-999.                    head shown in cells without flow; this model has none
CONSTANT 0.              starting heads: sea level
