"""Reads files of flows that `simulator` saved, in either form.

    python3 flows.py valley.flows         what came in and went out in every time step that was saved, term by term
"""
import struct
import sys


def records(name):
    """Each record is a term at one time: stress period, time step, name, and the flow of each cell, counted from 1."""
    with open(name, "rb") as file:
        def read(form):
            return struct.unpack("<" + form, file.read(struct.calcsize("<" + form)))

        while start := file.read(36):
            step, period, text, columns, rows, layers = struct.unpack("<2i16s3i", start)
            plane = columns * rows
            method = read("i3d")[0] if layers < 0 else 0  # COMPACT BUDGET
            flows = [0.0] * (1 + plane * abs(layers))
            if method in (0, 1):  # all cells
                flows[1:] = read(f"{plane * abs(layers)}d")
            elif method in (2, 5):  # a list of cells, with auxiliary values or without
                auxiliary = read("i")[0] - 1 if method == 5 else 0
                file.read(16 * auxiliary)
                for _ in range(read("i")[0]):
                    cell, flow, *_ = read(f"i{1 + auxiliary}d")
                    flows[cell] += flow
            else:  # one cell for each row and column, in layer 1 or in layers that are given
                layer = read(f"{plane}i") if method == 3 else (1,) * plane
                for n, flow in enumerate(read(f"{plane}d")):
                    flows[(layer[n] - 1) * plane + n + 1] += flow
            yield period, step, text.decode().strip(), flows


if __name__ == "__main__":
    for period, step, text, flows in records(sys.argv[1]):
        if "FACE" not in text:
            into, out = sum(q for q in flows if q > 0), -sum(q for q in flows if q < 0)
            print(f"{period:4} {step:4}  {text:16} {into:12.3f} {out:12.3f}")
