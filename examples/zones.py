"""Sums up saved flows by zone.

    python3 zones.py dale.flows dale.zone        what comes into each zone, and from where; what leaves it is negative
"""
import collections
import sys

from flows import records


def read_zones(name):
    """The last array of a file: its columns, and the zone of each cell of a layer."""
    try:
        with open(name) as file:
            lines = [line.split() for line in file if line.strip()]
    except OSError as error:
        sys.exit(f"{name}: {error.strerror}")
    rows = [line for line in lines if len(line) == len(lines[-1])]  # what stands before them has fewer words
    return len(rows[0]), sum(rows, [])


def sums(flows, columns, zones):
    """Flows into a zone at one time, by where they come from. Zones are the same in all layers."""
    beyond = {"FLOW RIGHT FACE": 1, "FLOW FRONT FACE": columns, "FLOW LOWER FACE": len(zones)}
    total = collections.Counter()
    for period, step, text, values in flows:
        if (len(values) - 1) % len(zones) != 0:
            sys.exit(f"There are {len(zones)} zones for layers of other sizes.")
        for cell, flow in enumerate(values[1:]):
            if flow == 0:
                continue
            zone = zones[cell % len(zones)]
            if text not in beyond:
                total[period, step, zone, text] += flow
                continue
            other = zones[(cell + beyond[text]) % len(zones)]
            if other != zone:
                total[period, step, zone, f"ZONE {other}"] -= flow
                total[period, step, other, f"ZONE {zone}"] += flow
    return total


if __name__ == "__main__":
    if len(sys.argv) != 3:
        sys.exit("Needed are a file of flows and one with a zone for each row and column.")
    for (period, step, zone, source), flow in sorted(sums(records(sys.argv[1]), *read_zones(sys.argv[2])).items()):
        print(f"{period:4} {step:4}  {zone:8} {source:16} {flow:12.7g}")
