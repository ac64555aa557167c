1 31 0 2                 from the top layer; flows are saved on unit 31; no parameters; 2 segments
0 0 0 0 0                all arrays follow; the fourth flag is that of the layers, which aren't needed
INTERNAL 1. (FREE) -1    surface: the land, 8 m above the sea on the dunes and 1.5 m in the valley
5*8. 1.5 5*8.
CONSTANT 0.004           rate: 4 mm a day
CONSTANT 1.              extinction depth: roots reach 1 m down
CONSTANT 0.5             the point between the segments: at half the depth
CONSTANT 1.              the reeds still take the whole rate
