FREE
CONSTANT 1               all cells have variable heads
-999.                    head shown in no-flow cells
CONSTANT 12.             heads at the start
