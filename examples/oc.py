"""Writes an output-control file that saves the heads of every time step.

    python3 oc.py 1 13 13 >my-model.oc      for three stress periods, with 1, 13 and 13 time steps
"""
import sys

print("HEAD SAVE UNIT 30")
for period, steps in enumerate(sys.argv[1:], start=1):
    for step in range(1, int(steps) + 1):
        print(f"PERIOD {period} STEP {step}")
        print("  SAVE HEAD")
    print("  SAVE BUDGET")  # the flows of the last step alone: they take much room
