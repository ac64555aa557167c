"""Draws what gages wrote. After each file stands the number of the column that is wanted; the first one is the time.

    python3 gages.py stage.gage 2 inflow.gage 3      a stage and a flow, in stage.png
"""
import re
import sys

sys.dont_write_bytecode = True  # leaves nothing behind but the picture
import matplotlib.pyplot as plt


def column(name, number):
    """Time and one other column. Numbers can stand close together, as 5.2E+01-3.1E-01."""
    try:
        with open(name) as file:
            rows = [re.findall(r"-?\d\.\d+E[+-]\d+|-?\d+\.\d+", line) for line in file if '"' not in line]
    except OSError as error:
        sys.exit(f"{name}: {error.strerror}")
    records = [row for row in rows if len(row) >= number]
    if not records:
        sys.exit(f"{name} has no column {number} of a gage.")
    return [(float(row[0]), float(row[number - 1])) for row in records]


names, numbers = sys.argv[1::2], sys.argv[2::2]
if not names or len(names) != len(numbers) or not all(n.isdigit() and int(n) > 0 for n in numbers):
    sys.exit("Needed are files of gages, each with the number of a column.")

plt.figure(figsize=(8, 3 * len(names)))
for place, (name, number) in enumerate(zip(names, map(int, numbers)), 1):
    plt.subplot(len(names), 1, place, title=f"{name}, column {number}")
    plt.plot(*zip(*column(name, number)))
plt.tight_layout()
plt.savefig(names[0].rsplit(".", 1)[0] + ".png")
