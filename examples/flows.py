"""Reads files of flows that `simulator` saved, in either form.

    python3 flows.py valley.flows         what came in and went out in every time step that was saved, term by term
"""
import re
import struct
import sys

REAL = "d"  # reals of 8 bytes; "f" reads files of `simulator-r4`, where they have 4


def records(name):
    """Each record is a term at one time: stress period, time step, name, and the flow of each cell, counted from 1."""
    try:
        with open(name, "rb") as file:
            start = header(file)
            while start:
                step, period, text, columns, rows, layers = start
                flows = read_flows(file, columns * rows, layers)
                start = header(file)  # what follows shows whether this record was understood
                yield period, step, text.decode().strip(), flows
    except OSError as error:
        sys.exit(f"{name}: {error.strerror}")
    except (struct.error, IndexError, MemoryError):
        sys.exit(f"{name} is cut off, or it has no flows with reals of {struct.calcsize(REAL)} bytes.\n"
                 'For those of `simulator` flows.py needs REAL = "d", for those of `simulator-r4` REAL = "f".')


def read(file, form):
    form = struct.Struct("<" + form.replace("d", REAL))
    return form.unpack(file.read(form.size))


def header(file):
    """Time step, stress period, name, columns, rows, layers; nothing at the end of the file."""
    if not file.peek(1):
        return None
    start = read(file, "2i16s3i")
    if not re.fullmatch(b"[ -~]+", start[2]):
        raise struct.error
    return start


def read_flows(file, plane, layers):
    method = read(file, "i3d")[0] if layers < 0 else 0  # COMPACT BUDGET
    flows = [0.0] * (1 + plane * abs(layers))
    if method in (0, 1):  # all cells
        flows[1:] = read(file, f"{plane * abs(layers)}d")
    elif method in (2, 5):  # a list of cells, with auxiliary values or without
        auxiliary = read(file, "i")[0] - 1 if method == 5 else 0
        file.read(16 * auxiliary)
        for _ in range(read(file, "i")[0]):
            cell, flow, *_ = read(file, f"i{1 + auxiliary}d")
            flows[cell] += flow
    else:  # one cell for each row and column, in layer 1 or in layers that are given
        layer = read(file, f"{plane}i") if method == 3 else (1,) * plane
        for n, flow in enumerate(read(file, f"{plane}d")):
            flows[(layer[n] - 1) * plane + n + 1] += flow
    return flows


if __name__ == "__main__":
    if len(sys.argv) != 2:
        sys.exit("Needed is a file of flows.")
    for period, step, text, flows in records(sys.argv[1]):
        if "FACE" not in text:
            into, out = sum(q for q in flows if q > 0), -sum(q for q in flows if q < 0)
            print(f"{period:4} {step:4}  {text:16} {into:12.3f} {out:12.3f}")
