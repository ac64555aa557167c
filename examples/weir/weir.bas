# Seepage below a weir
FREE XSECTION            a vertical section: its arrays have a line for every layer
INTERNAL 1 (FREE) 3      status: the river on both sides, the foot of the weir between them, and the sand below
-1 -1 -1 -1 -1 -1 -1  1 1 1 1 1 1  -1 -1 -1 -1 -1 -1 -1
 1  1  1  1  1  1  1  1 1 1 1 1 1   1  1  1  1  1  1  1
 1  1  1  1  1  1  1  1 1 1 1 1 1   1  1  1  1  1  1  1
 1  1  1  1  1  1  1  1 1 1 1 1 1   1  1  1  1  1  1  1
 1  1  1  1  1  1  1  1 1 1 1 1 1   1  1  1  1  1  1  1
-999.                    head shown in cells without flow; this model has none
INTERNAL 1 (FREE) 3      the river stands 5 m above its bed upstream and 2 m downstream
7*5. 13*2.
20*2.
20*2.
20*2.
20*2.
