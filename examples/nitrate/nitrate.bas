FREE
CONSTANT 1               status of the cells: the valley is closed all around
-999.
CONSTANT 22.             heads
