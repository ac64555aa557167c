"""Reads files of heads, drawdowns, concentrations and other results that `simulator` saved layer by layer.

    python3 heads.py first.hds 1 5 4            the head in layer 1, row 5, column 4 at every time that was saved
    python3 heads.py bog.sens 1 1 3 RAIN        the result with RAIN in its name, where a file has several
"""
import re
import struct
import sys

REAL = "d"  # reals of 8 bytes; "f" reads files of `simulator-r4`, where they have 4


def records(name):
    """Each record is a layer at one time: total time, name of the result, layer, rows of heads."""
    start = struct.Struct(f"<2i2{REAL}16s3i")
    found = 0
    try:
        with open(name, "rb") as file:
            while first := file.read(start.size):
                step, period, periodtime, time, text, columns, rows, layer = start.unpack(first)
                if not re.fullmatch(b"[ -~]+", text):
                    raise struct.error
                if text.startswith(b"CONC"):
                    time = periodtime  # that of the move, counted from the start
                row = struct.Struct(f"<{columns}{REAL}")
                heads = [row.unpack(file.read(row.size)) for _ in range(rows)]
                found += 1
                yield time, text.decode().strip(), layer, heads
    except OSError as error:
        sys.exit(f"{name}: {error.strerror}")
    except struct.error:
        if found:  # the run was interrupted while it saved the next one
            return print(f"{name} is cut off after {found} records.", file=sys.stderr)
        sys.exit(f"{name} is cut off, or it has no heads with reals of {struct.calcsize(REAL)} bytes.\n"
                 'For those of `simulator` heads.py needs REAL = "d", for those of `simulator-r4` REAL = "f".')


def around(name, layer, row, column, wanted=""):
    """The times at which the layer of a cell was saved, and the layer's rows of heads at each of them."""
    times, maps, layers, results = [], [], set(), {}
    for time, result, number, heads in records(name):
        layers.add(number)
        if number == layer:
            results[result] = wanted in result
            if results[result]:
                times.append(time)
                maps.append(heads)
    if results and sum(results.values()) != 1:
        sys.exit(f"{name} has {', '.join(results)}. Name one of them behind the column.")
    if not maps:
        sys.exit(f"{name} has no layer {layer}. Its layers: {', '.join(map(str, sorted(layers))) or 'none'}.")
    rows, columns = len(maps[0]), len(maps[0][0])
    if not (1 <= row <= rows and 1 <= column <= columns):
        sys.exit(f"{name} has no row {row}, column {column}. It has {rows} rows and {columns} columns.")
    return times, maps


def arguments():
    """File, layer, row and column as they stand in the command, and the name of a result if there is one."""
    if len(sys.argv) not in (5, 6) or not all(number.lstrip("-").isdigit() for number in sys.argv[2:5]):
        sys.exit("Needed are a file of heads, a layer, a row and a column.")
    return sys.argv[1], *map(int, sys.argv[2:5]), *sys.argv[5:]


if __name__ == "__main__":
    _, _, row, column, *_ = cell = arguments()
    for time, heads in zip(*around(*cell)):
        print(f"{time:10.3f} {heads[row - 1][column - 1]:10.3f}")
