# Slate around a farm's well
FREE
CONSTANT 1               status of the cells: heads are computed everywhere
-999.                    head shown in cells without flow; this model has none
CONSTANT 0.              starting heads: what comes out are drawdowns with a minus
