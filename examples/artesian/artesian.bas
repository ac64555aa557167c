# Dipping beds between the hills and a town
FREE
CONSTANT 1               status of the cells: heads are computed everywhere
CONSTANT 1
CONSTANT 1
CONSTANT 1
CONSTANT 1
CONSTANT 1
-999.                    head shown where there is no flow
CONSTANT 130.            starting heads: above the land
CONSTANT 130.
CONSTANT 130.
CONSTANT 130.
CONSTANT 130.
CONSTANT 130.
