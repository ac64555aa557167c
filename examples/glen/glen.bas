FREE
CONSTANT 1               all cells have a variable head
-999.
CONSTANT 52.             starting heads
