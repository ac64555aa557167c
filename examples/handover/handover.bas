# A well beside a river
FREE
CONSTANT 1
-999.                    head shown in cells without flow; this model has none
CONSTANT 15.
