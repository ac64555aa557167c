"""Compares the heads that two runs have saved.

    python3 compare.py before.hds after.hds      what changes at the least and at the most, for every layer that was saved
"""
import sys

from heads import records

if __name__ == "__main__":
    if len(sys.argv) != 3:
        sys.exit("Needed are two files of heads.")
    for (time, _, layer, before), (_, _, _, after) in zip(*map(records, sys.argv[1:])):
        if (len(before), len(before[0])) != (len(after), len(after[0])):
            sys.exit("The grids of the two files differ.")
        changes = [b - a for rows in zip(before, after) for a, b in zip(*rows)]
        print(f"{time:10.3f} {layer:4} {min(changes):10.3f} {max(changes):10.3f}")
