"""Draws the time series that the package HYD saved: a graph for each kind, with a line for each point.

    python3 hydrographs.py freshet.series      heads and whatever else the file has, in freshet.png
"""
import struct
import sys

sys.dont_write_bytecode = True  # leaves nothing behind but the picture
import matplotlib.pyplot as plt

REAL = "d"  # reals of 8 bytes; "f" reads files of `simulator-r4`, where they have 4
KINDS = {"HD": "head", "DD": "drawdown", "HC": "critical head", "CP": "compaction", "SB": "subsidence",
         "ST": "stage", "SO": "flow out", "SI": "flow in", "SA": "leakage"}


def series(name):
    """The times, and for each label its values."""
    try:
        with open(name, "rb") as file:
            data = file.read()
    except OSError as error:
        sys.exit(f"{name}: {error.strerror}")
    count = struct.unpack_from("<i", data)[0] if len(data) > 12 else 0
    start = 12 + 20 * count
    if data[8:12] != b"TIME" or count < 1 or len(data) < start:
        sys.exit(f"{name} has no hydrographs.")
    labels = [data[at:at + 20].decode() for at in range(12, start, 20)]
    row = struct.Struct(f"<{1 + count}{REAL}")
    rows = [row.unpack_from(data, at) for at in range(start, len(data) - row.size + 1, row.size)]
    times, *values = zip(*rows)
    return times, dict(zip(labels, values))


if len(sys.argv) != 2:
    sys.exit("Needed is a file of hydrographs.")
times, values = series(sys.argv[1])
kinds = list(dict.fromkeys(label[:2] for label in values))
plt.figure(figsize=(8, 3 * len(kinds)))
for place, kind in enumerate(kinds, 1):
    plt.subplot(len(kinds), 1, place, title=KINDS.get(kind, kind))
    for label, line in values.items():
        if label.startswith(kind):
            plt.plot(times, [value if value > -800 else float("nan") for value in line], label=label[6:].strip())
    plt.legend()
plt.tight_layout()
plt.savefig(sys.argv[1].rsplit(".", 1)[0] + ".png")
