# An orchard and a village between the hills and a river
FREE
CONSTANT 1               all heads are calculated
-999.                    head shown in cells without flow; this model has none
CONSTANT 20.             starting heads: a first guess
