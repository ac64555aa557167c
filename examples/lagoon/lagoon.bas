FREE
INTERNAL 1 (FREE) -1     status of the cells: the lagoon is the last one
-1 28*1 -1
-999.                    head shown in no-flow cells
INTERNAL 1. (FREE) -1    heads: the water flows to the lagoon
0.29 28*0.1 0.
