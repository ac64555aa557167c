#!/usr/bin/env python3
"""Do the models of sensible hydrologists come to rest, and in the right state?

Builds random, plausible models, runs them, and tells for each kind:

  settled     how many of them settle within 200 outer iterations in every time step
  iterations  the median of all outer iterations that a model takes
  balance     what is missing in the water balance of any cell beyond RCLOSE, in relation to the largest flow; it is rebuilt
              from the saved flows
  false dry   in how many models cells are dry in the end where water should stand: beside or above water that is higher
              than their bottom, or in a column that is dry to its bottom though it rains there

With a second program it tells the same of that one. Where both settle it compares the iterations, the largest difference of
heads in each model, in relation to the closure criterion, and the cells that are dry in the end.

A model is determined by its kind and a number, its seed: `--keep` writes the files of a single one to a folder.
Those that don't settle or don't balance are listed, and those that are falsely dry with the first program alone.

usage: settle.py PROGRAM [options]
  --against PROGRAM  a second program to compare with
  --kinds NAME ...   the kinds to run; all of them without it. They stand at the end of models.py.
  --first N          the first seed, 1 without it
  --models N         the number of models of each kind, 200 without it
  --jobs N           how many models run side by side
  --need N           fail when fewer than N percent of any kind settle with a balance that closes, and with all rain on hills

usage: settle.py --keep FOLDER KIND SEED
"""
import argparse
import array
import concurrent.futures
import pathlib
import re
import statistics
import struct
import subprocess
import sys
import tempfile

sys.dont_write_bytecode = True
import models  # noqa: E402

SECONDS = 60


def write(folder, model):
    folder.mkdir(parents=True, exist_ok=True)
    for name, content in model.files.items():
        (folder / name).write_text(content)


def records(file, times):
    """Arrays of a binary file: time step and period, text, layers, values. `times` is the number of reals before the text."""
    data, at = file.read_bytes(), 0
    while at < len(data):
        when = struct.unpack_from('2i', data, at)
        text = data[at + 8 + 8 * times:at + 24 + 8 * times].decode().strip()
        columns, rows, layers = struct.unpack_from('3i', data, at + 24 + 8 * times)
        at += 36 + 8 * times
        size = 8 * columns * rows * (1 if times else layers)
        yield when, text, (columns, rows, layers), array.array('d', data[at:at + size])
        at += size


class Result:
    """What a program makes of a model."""

    def __init__(self, program, model):
        with tempfile.TemporaryDirectory() as name:
            folder = pathlib.Path(name)
            write(folder, model)
            try:
                run = subprocess.run([program, 'm.nam'], cwd=folder, stdin=subprocess.DEVNULL, capture_output=True,
                                     timeout=SECONDS)
                self.settled, self.screen = run.returncode == 0, run.stdout.decode('latin-1')
            except subprocess.TimeoutExpired:
                self.settled, self.screen = False, f'more than {SECONDS} seconds'
            listing = (folder / 'm.lst').read_text('latin-1') if (folder / 'm.lst').is_file() else ''
            self.iterations = sum(map(int, re.findall(r'(\d+) CALLS TO PCG ROUTINE', listing)))
            if self.settled:
                self.heads = self.last_heads(folder / 'm.heads')
                self.balance = self.worst_balance(folder / 'm.flows', model.closure())
                self.false_dry = self.falsely_dry(model)
                self.lost_columns = model.all_wet and self.dry_columns(model)

    @staticmethod
    def last_heads(file):
        layers = {}
        for _, _, (_, _, layer), values in records(file, 2):
            layers[layer] = values
        return [layers[n] for n in sorted(layers)]

    @staticmethod
    def worst_balance(file, RCLOSE):
        """What comes through the six faces of a cell, from storage and from all packages adds up to 0."""
        steps = {}
        for when, text, (columns, rows, layers), values in records(file, 0):
            total, largest = steps.setdefault(when, (array.array('d', bytes(8 * len(values))), [0.]))
            largest[0] = max(largest[0], max(map(abs, values)))
            across = {'FLOW RIGHT FACE': 1, 'FLOW FRONT FACE': columns, 'FLOW LOWER FACE': columns * rows}.get(text)
            for n, q in enumerate(values):
                if q == 0:
                    continue
                if across is None:
                    total[n] += q
                else:
                    total[n] -= q
                    total[n + across] += q
        return max((max(0, max(map(abs, total)) - RCLOSE) / (largest[0] or 1) for total, largest in steps.values()), default=1)

    def falsely_dry(self, model):
        """The number of such cells."""
        def water(layer, i, c):
            """The head in a wet cell."""
            if 0 <= layer < model.layers and 0 <= i < model.rows and 0 <= c < model.columns:
                head = self.heads[layer][i * model.columns + c]
                return head if head not in (-888., -999.99) else -1e30
            return -1e30

        count = 0
        for i, c in model.everywhere():
            rained_away = all(water(layer, i, c) == -1e30 for layer in range(model.layers))
            for layer in range(model.layers):
                if model.ibound[layer][i][c] and water(layer, i, c) == -1e30:
                    around = max(water(layer + 1, i, c), water(layer, i - 1, c), water(layer, i + 1, c),
                                 water(layer, i, c - 1), water(layer, i, c + 1))
                    bottom = model.bottom[layer][i][c]
                    count += rained_away or around > bottom + 0.1 * model.thickness(layer, i, c)
        return count


    def dry_columns(self, model):
        """Whose rain is lost."""
        return sum(all(layer[n] == -888. for layer in self.heads) for n in range(model.rows * model.columns))


def difference(a, b):
    """The largest difference of heads, and whether some cells are dry in one result alone."""
    largest, dry = 0, False
    for x, y in zip((h for layer in a.heads for h in layer), (h for layer in b.heads for h in layer)):
        if x in (-888., -999.99) or y in (-888., -999.99):
            dry |= x != y
        else:
            largest = max(largest, abs(x - y))
    return largest / models.HCLOSE, dry


def report(kind, results, names):
    """A line for each program; returns what is worth a look."""
    for n, program in enumerate(names):
        done = [pair[n] for pair in results.values() if pair[n].settled]
        line = f'{kind if n == 0 else "":12} {program:12} {len(done):5} of {len(results)}'
        if done:
            line += (f' {statistics.median(d.iterations for d in done):9g} {max(d.balance for d in done):11.1e}'
                     f' {sum(d.false_dry > 0 for d in done):9}')
        if n == 1:
            both = [pair for pair in results.values() if pair[0].settled and pair[1].settled]
            if both:
                heads, dry = zip(*(difference(*pair) for pair in both))
                iterations = [statistics.median(pair[k].iterations for pair in both) for k in (0, 1)]
                line += (f'   both settle: {len(both)}, iterations {iterations[0]:g} and {iterations[1]:g}; heads differ by'
                         f' {statistics.median(heads):.2g}, at most {max(heads):.2g}; other cells dry in {sum(dry)}')
        print(line, flush=True)
    return {seed: why for seed, pair in results.items() if (why := fault(*pair))}


def fault(first, second=None):
    if not first.settled:
        return 'does not settle'
    if first.balance > BALANCE:
        return f'balance {first.balance:.1e}'
    if first.lost_columns:
        return f'{first.lost_columns} columns lose their rain'
    if second and second.settled and first.false_dry > second.false_dry:
        return f'{first.false_dry} cells falsely dry, {second.false_dry} with the other program'
    return ''


BALANCE = 1e-3


def options(usage, models):
    """What all programs that run random models understand."""
    parser = argparse.ArgumentParser(usage=usage)
    parser.add_argument('program')
    parser.add_argument('--first', type=int, default=1)
    parser.add_argument('--models', type=int, default=models)
    parser.add_argument('--jobs', type=int, default=2)
    return parser


def main():
    if sys.argv[1:2] == ['--keep']:
        folder, kind, seed = sys.argv[2:]
        write(pathlib.Path(folder), models.Model(kind, int(seed)))
        return 0
    parser = options(__doc__, models=200)
    parser.add_argument('--against')
    parser.add_argument('--kinds', nargs='+', default=list(models.KINDS))
    parser.add_argument('--need', type=float)
    o = parser.parse_args()
    programs = [pathlib.Path(p).resolve() for p in (o.program, o.against) if p]
    names = ['this', 'other'][:len(programs)]
    print(f'{"":26}settled{"":5}iterations    balance false dry', flush=True)
    sound = True
    with concurrent.futures.ThreadPoolExecutor(o.jobs) as pool:
        for kind in o.kinds:
            def run(seed):
                model = models.Model(kind, seed)
                return [Result(program, model) for program in programs]
            seeds = range(o.first, o.first + o.models)
            results = dict(zip(seeds, pool.map(run, seeds)))
            odd = report(kind, results, names)
            if odd:
                print('    ' + '; '.join(f'{seed}: {why}' for seed, why in odd.items()), flush=True)
            if o.need is not None:
                good = sum(not fault(first) for first, *_ in results.values())
                sound &= good * 100 >= o.need * len(results)
    return int(not sound)


if __name__ == '__main__':
    sys.exit(main())
