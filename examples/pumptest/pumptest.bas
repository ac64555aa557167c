# A pumping test
FREE
CONSTANT 1               status of the cells: heads are computed everywhere
-999.                    head shown in cells without flow; this model has none
CONSTANT 0.              starting heads: with 0 they become drawdowns, below 0
