"""Reads files of heads or drawdowns that `simulator` saved.

    python3 heads.py first.hds 1 5 4      the head in layer 1, row 5, column 4 at every time that was saved
"""
import struct
import sys


def records(name):
    """Each record is a layer at one time: total time, layer, rows of heads."""
    with open(name, "rb") as file:
        while start := file.read(52):
            step, period, periodtime, time, text, columns, rows, layer = struct.unpack("<2i2d16s3i", start)
            yield time, layer, [struct.unpack(f"<{columns}d", file.read(8 * columns)) for _ in range(rows)]


if __name__ == "__main__":
    name, cell = sys.argv[1], [int(number) for number in sys.argv[2:5]]
    for time, layer, heads in records(name):
        if layer == cell[0]:
            print(f"{time:10.3f} {heads[cell[1] - 1][cell[2] - 1]:10.3f}")
