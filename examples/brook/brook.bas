# A brook on dry gravel
FREE
INTERNAL 1 (FREE) -1     the lake at the low end keeps its level
8*1 -1
8*1 -1
8*1 -1
-999.                    head shown in cells without flow; this model has none
CONSTANT 10.             starting heads, and the level of the lake
