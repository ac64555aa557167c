# A canal beside a confined aquifer
# At the start its water falls from 20 m to 18 m
FREE
INTERNAL 1 (FREE) 3                    status of the cells: heads are given at both ends
-1 18*1 -1
-999.                                  head shown in cells without flow; this model has none
INTERNAL 1. (FREE) 4                   starting heads
18. 19*20.
