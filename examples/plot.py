"""Draws a map of the last heads that were saved, and how the head of one cell changed.

    python3 plot.py meadows.hds 1 5 11      layer 1, and its cell in row 5, column 11, in meadows.png
"""
import sys

sys.dont_write_bytecode = True  # leaves nothing behind but the picture
import matplotlib.pyplot as plt
from heads import arguments, around


def wet(heads):  # dry cells and those without flow stay white
    return [head if head > -800 else float("nan") for head in heads]


name, layer, row, column, *_ = cell = arguments()
times, maps = around(*cell)
last = [wet(heads) for heads in maps[-1]]
grid = {"extent": (0.5, len(last[0]) + 0.5, len(last) + 0.5, 0.5), "origin": "upper"}

plt.figure(figsize=(11, 5))
plt.subplot(1, 2, 1, title=f"layer {layer}, time {times[-1]:g}")
plt.imshow(last, **grid)
plt.colorbar(location="bottom")
if min(len(last), len(last[0])) > 1:
    plt.contour(last, colors="black", **grid)
plt.subplot(1, 2, 2, title=f"row {row}, column {column}")
plt.plot(times, wet(heads[row - 1][column - 1] for heads in maps), "o-")
plt.savefig(name.rsplit(".", 1)[0] + ".png")
