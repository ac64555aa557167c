#!/usr/bin/env python3
"""Do all methods keep what can be known of any plume?

Random, plausible models of settle.py get solute: a plume, rain, rivers and wells with concentrations of their own, all of
them between 0 and 20. Rain comes through the top of the cells in some, rock holds solute back, dispersivities go up to
five cells, and solute moves in a part of the grid alone. A steady first period may take no time. The seeds take turns with the
methods. For each kind of models this tells

  ran      how many of them the program has brought to their end
  uniform  the largest change where all water has the same concentration from the start, in relation to it
  range    how far concentrations get below 0 or above 20, in relation to 20. Plants leave the solute of their water, so with them all
           that brings water brings clean water, and this tells by how much solute has grown from nothing
  stored   how far what the budget stores is off concentration times water, summed up cell by cell, in relation to all solute
           that moves and is there
  drains   how far what drains have taken is off their flow times the concentration of their cell, summed up over all moves,
           likewise. That is the mean of all models: the particles of a cell are a sample of its water
  same     how far concentrations at the end are off those of another run, in relation to 20, which must give the same: either all of them
           are lower by 10 there, and so partly below 0, or reactions add next to nothing and take next to nothing away
  mass     the largest residual of the budget, in relation to all solute, with MOCWT and ELLAM, which lose nothing
  lost     the same with MOC and MOCIMP, which lose some

usage: solute.py PROGRAM [options]
  --kinds NAME ...  the kinds to run
  --methods NAME ...  the methods, all without it
  --first N         the first seed, 1 without it
  --models N        the number of models of each kind, 50 without it
  --jobs N          how many models run side by side
  --check           fail when something changes that must not: uniform above 1e-5, range, stored, drains or same above 0.01,
                    mass above 1e-10, lost above 0.01

usage: solute.py --keep FOLDER KIND SEED METHOD [uniform | lower | reacts]
"""
import concurrent.futures
import itertools
import math
import pathlib
import random
import re
import statistics
import struct
import subprocess
import sys
import tempfile

import models
import settle

# In others clay gives water, which has no solute.
KINDS = ['lpf', 'huf', 'bcf', 'wetting', 'river-0', 'river-mixed', 'lakes', 'mnw2', 'plants']
METHODS = ['MOC', 'MOCIMP', 'MOCWT', 'MOCWTI', 'ELLAM']
# Rivers and lakes don't know the water that they get from outside of the part where solute moves.
WHOLE = ['river-0', 'river-mixed', 'lakes']
MOST, EVEN, LOWER = 20., 7., 10.
SHOWN_DRY = -999.


class Plume(models.Model):
    evaporates = False  # for that makes water more concentrated

    def __init__(self, kind, seed, method, variant=''):
        self.c = random.Random(f'solute {kind} {seed}')
        self.kind, self.seed, self.method, self.variant = kind, seed, method, variant
        self.uniform, self.lower = variant == 'uniform', LOWER * (variant == 'lower')
        self.tables = None  # layers with a water table, when not all have one
        super().__init__(kind, seed)

    def inner_part(self):
        """Where solute moves: layers, rows and columns, from and to, counted from 0. All of them in two of three models."""
        r = random.Random(f'subgrid {self.kind} {self.seed}')
        sizes = self.layers, self.rows, self.columns
        if self.kind in WHOLE or r.random() > 1 / 3:
            return [(0, size) for size in sizes]
        def part(size):
            first = r.randrange(size // 3 + 1)
            return first, size - r.randrange(size // 3 + 1)
        return [(0, self.layers) if self.kind == 'mnw2' else part(self.layers), part(self.rows), part(self.columns)]

    def concentration(self):
        drawn = self.c.choice([0., 0., self.c.uniform(0, MOST), MOST])
        if self.kind == 'plants':  # they leave the solute of their water, and only clean water is sure to bring none
            drawn = 0.
        return EVEN if self.uniform else drawn - self.lower

    # All that brings water to the model says with which concentration.
    def package(self, type, *lines):
        change = getattr(self, 'solute_of_' + type.lower(), None)
        super().package(type, *(change(*lines) if change else lines))

    def cells(self):
        """Where solute moves: layer, row and column of each, counted from 0."""
        return itertools.product(*(range(*part) for part in self.inner))

    def boundary(self, count):
        """Of the water that comes in there."""
        r = random.Random(f'boundary {self.kind} {self.seed}')
        return 'INTERNAL 1. (FREE) -1\n' + models.text(
            [EVEN if self.uniform else r.choice([0., MOST]) * (self.kind != 'plants') - self.lower for _ in range(count)])

    def concentrations(self, count=1):
        return [self.concentration() for _ in range(count)]

    def lpf(self, water_tables=None, wetting=False):
        self.tables = water_tables
        super().lpf(water_tables, wetting)

    def land(self, *size, **more):
        """Steady flow goes on until solute has come far."""
        super().land(*size, **more)
        if not self.transient:
            self.periods = [(self.c.choice([1e3, 1e4]), 1, 1., 'SS')]
        elif self.periods[0][3] == 'SS' and self.seed % 2:
            self.periods[0] = (0., 1, 1., 'SS')
        if self.kind == 'plants':  # they take all that the rain brings, for many years
            self.periods = [(10 * days, *more) for days, *more in self.periods]

    def wel(self, share=None):
        """One more well gives water."""
        super().wel(share)
        lines = self.files['m.wel'].splitlines()
        count = int(lines[0].split()[0])
        (i, c), = self.somewhere(1)
        well = f'{self.layers} {i + 1} {c + 1} {models.text(self.water * self.c.uniform(0.01, 0.3))} {self.concentration()}'
        changed = [lines[0].replace(str(count), str(count + 1), 1)]
        for n in range(1, len(lines), count + 1):
            changed += [str(count + 1), *lines[n + 1:n + 1 + count], well]
        self.files['m.wel'] = '\n'.join(changed) + '\n'

    def solute_of_drn(self, first, *lines):
        return [[*first, 'CBC'], *lines]

    def solute_of_riv(self, first, *lines):
        return [[*first, 'CBC AUX CONC'],
                *[[*line, *self.concentrations()] if isinstance(line, list) and len(line) > 3 else line for line in lines]]
    solute_of_wel = solute_of_ghb = solute_of_riv

    def solute_of_mnw2(self, *lines):
        first = next(n for n, line in enumerate(lines) if isinstance(line, int))  # stress periods
        return [*lines[:first],
                *[[*line, *self.concentrations()] if isinstance(line, list) else line for line in lines[first:]]]

    def solute_of_lak(self, counts, theta, stage, *lines):
        periods = []
        for line in lines:
            periods.append(line)
            if isinstance(line, list) and isinstance(line[0], float):  # rain
                periods.append(self.concentrations(2))
        return [counts, theta, [*stage, *self.concentrations()], *periods]

    def channel(self, *ends):
        """Of rivers; behind its own lines stand inflow, runoff and rain."""
        first, each, more = super().channel(*ends)
        return first, each, more + [self.concentrations(3)]

    def solute_of_pcg(self, limits, criteria):
        """Flows must be as exact as solute is expected to be."""
        return [limits, [models.HCLOSE / 1e3, models.text(self.water * 1e-8), *criteria[2:]]]

    def output(self):
        c = self.c
        i, j, size, inside = c.randrange(self.rows), c.randrange(self.columns), c.randint(1, 4), c.choice([MOST, 5.])
        self.inner = layers, rows, columns = self.inner_part()
        plume = [[(inside if abs(i - m) < size and abs(j - n) < size else 0.) - self.lower for n in range(*columns)]
                 for m in range(*rows)]
        spreads = self.method in ('MOCIMP', 'MOCWTI') or c.random() < 0.5
        retardation = c.choice([1., 1., 2.])
        ellam, implicit, weighted = self.method == 'ELLAM', self.method.endswith('I') or self.method == 'MOCIMP', 'WT' in self.method
        count = layers[1] - layers[0]
        particles = {1: 4, 2: 9, 3: 8}[sum(last - first > 1 for first, last in self.inner)]
        # One for each layer when there is water at a side, for the layer above, and for that below.
        open = ((rows, columns) != ((0, self.rows), (0, self.columns))) * count + (layers[0] > 0) + (layers[1] < self.layers)
        main = ['Random', 'plume', [n for first, last in self.inner for n in (first + 1, last)],
                [int(not spreads), 1e-9 * (ellam and self.variant == 'reacts'), 0.],
                [0] * 4 if ellam else [0, particles],
                c.choice([0.5, 2., 5., 20., 0.]) if ellam else [0.5, 0.05, 1],
                *[[1., 2, 1, 1e-10, 500]] * implicit, *[[0., 0., 5, 1]] * weighted,
                [1] + [0] * (5 if ellam else 6), SHOWN_DRY,
                *[self.array(EVEN if self.uniform else c.choice([plume, 0. - self.lower])) for _ in range(count)],
                *[self.boundary(open)] * (open > 0), 0, *[self.array(0)] * (0 if ellam or weighted else count)]
        if spreads:
            longest = c.choice([0.3, 1., 5.]) * self.width
            main += [self.array(longest * share) for share in c.choice([(1., 0.1, 0.01), (1., 1., 0.1)])]
        main += [self.array(retardation)] + [self.array(self.sy)] * count
        rain = [line for _ in self.periods for line in (0, self.array(self.concentration()))]
        options = [('CRCH', 92, rain)] + [('BFLX', 94, [1] * (1 + (self.kind == 'plants')) + [0])] * (c.random() < 0.5)
        if self.variant == 'reacts' and not ellam:
            options.append(('DK', 95, [[0, 0, 1, 0, 1, 0], *[self.array(1e-9)] * 2 * count]))
        for name, lines in [('MAIN', main)] + [(type, lines) for type, _, lines in options]:
            self.files['m.' + name.lower()] = '\n'.join(map(models.text, lines)) + '\n'
        self.package('QSL', 'CLST 90 m.solute', f'{self.method} 91 m.main', 'CNCB 93 m.cnc',
                     *[f'{type} {unit} m.{type.lower()}' for type, unit, _ in options])
        super().output()


def concentrations(file):
    """Of each layer, in all moves: time step and period, time, values."""
    data, at = file.read_bytes(), 0
    while at < len(data):
        when, (time,) = struct.unpack_from('2i', data, at), struct.unpack_from('d', data, at + 8)
        columns, rows = struct.unpack_from('2i', data, at + 40)
        at += 52
        yield when, time, struct.unpack_from(f'{columns * rows}d', data, at)
        at += 8 * columns * rows


def last(name, listing):
    return [float(re.sub(r'(\d)([-+]\d)', r'\1E\2', n)) for n in re.findall(name + r' *= *(\S+)', listing)[-2:]]


def water(model, folder):
    """In the pores of each cell at the end. Storage fills and empties them, also where a cell is full."""
    lengths = {}
    for period, (days, steps, growth, kind) in enumerate(model.periods, 1):
        first = days / sum(growth ** step for step in range(steps))
        lengths |= {(step + 1, period): first * growth ** step for step in range(steps) if kind == 'TR'}
    before, heads = {}, {}  # those of steady flow, if there is any, and of all steps
    for when, _, (_, _, layer), values in settle.records(folder / 'm.heads', 2):
        heads.setdefault(when, []).extend(values)
        if when not in lengths:
            before[layer] = values
    volumes = []
    for n, i, j in itertools.product(range(model.layers), range(model.rows), range(model.columns)):
        depth = model.thickness(n, i, j)
        if model.tables is None or n < model.tables:
            table = (before[n + 1][i * model.columns + j] if before else model.start[n][i][j]) - model.bottom[n][i][j]
            depth = max(table if model.kind == 'bcf' and n == 0 else min(table, depth), 0)  # that one can rise above the top
        volumes.append(depth * model.width ** 2 * model.sy)
    # The flow model forgets the water of cells that go dry.
    kept = lambda volumes, when: [0. if h in (-888., -999.99) else V for V, h in zip(volumes, heads[when])]
    for when, text, _, values in settle.records(folder / 'm.flows', 0):
        if text == 'STORAGE' and when in lengths:
            volumes = kept([V - Q * lengths[when] for V, Q in zip(volumes, values)], when)
    volumes = kept(volumes, max(heads, key=lambda when: when[::-1]))
    return [volumes[(n * model.rows + i) * model.columns + j] for n, i, j in model.cells()]


def drained(model, moves, file):
    """Flow into drains times the mean concentration of each move."""
    flows = {when: values for when, text, _, values in settle.records(file, 0) if text == 'DRAINS'}
    sum = 0.
    for (_, begin, before), (when, end, after) in zip(moves, moves[1:]):
        for old, new, (n, i, j) in zip(before, after, model.cells()):
            Q = flows[when][(n * model.rows + i) * model.columns + j] if flows else 0
            if Q < 0 and new != SHOWN_DRY:
                sum -= Q * (end - begin) * (new + (old if old != SHOWN_DRY else new)) / 2
    return sum


def look(program, model):
    """The concentrations at the end; how far they get out of the right range, what is stored and drained beside them, and the
    residual. None if the run failed."""
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        settle.write(folder, model)
        try:
            ran = subprocess.run([program, 'm.nam'], cwd=folder, stdin=subprocess.DEVNULL, capture_output=True,
                                 timeout=settle.SECONDS)
        except subprocess.TimeoutExpired:
            return None
        if ran.returncode:
            return None
        least, most = (EVEN, EVEN) if model.uniform else (-model.lower, math.inf if model.kind == 'plants' else MOST - model.lower)
        moves = [(*at, [c for _, _, C in layers for c in C])
                 for at, layers in itertools.groupby(concentrations(folder / 'm.cnc'), lambda record: record[:2])]
        end = moves[-1][2]
        out = max(max(least - c, c - most, 0.) if c == c else math.inf for _, _, C in moves for c in C if c != SHOWN_DRY)
        out /= EVEN if model.uniform else MOST
        listing = (folder / 'm.solute').read_text('latin-1')
        if model.kind == 'plants':
            before, after = map(sum, zip(last('MASS DISSOLVED', listing), last('MASS SORBED', listing)))
            out = max(out, (after - before) / (before or 1))
        all = max(map(abs, last('MASS DISSOLVED', listing) + last('TOTAL IN', listing) +
                      last('TOTAL OUT(?::WEIGHTED PTS)?', listing))) or 1
        there = sum(c * volume for c, volume in zip(end, water(model, folder)) if c != SHOWN_DRY)
        # A single move can replace all water of a cell: then its mean concentration is not that of the start and the end.
        drains = drained(model, moves, folder / 'm.flows') + sum(last(' DRAINS', listing)[-1:]) if len(moves) > 2 else 0.
        return (end, out, abs(last('MASS DISSOLVED', listing)[-1] - there) / all, drains / all,
                abs(last('RESIDUAL', listing)[-1]) / all)


def judge(program, kind, seed, method):
    """All that is told of a single model. None if one of its runs failed."""
    variants = ['', 'reacts'] if kind == 'plants' else ['', ['lower', 'reacts'][(seed + len(kind)) % 2], 'uniform']
    models = [Plume(kind, seed, method, variant) for variant in variants]
    runs = [look(program, model) for model in models]
    if None in runs:
        return None
    (end, range, stored, drains, mass), other = runs[0], runs[1][0]
    same = max((abs(a - b - models[1].lower) for a, b in zip(end, other) if a != SHOWN_DRY), default=0.) / MOST
    told = {'range': range, 'stored': stored, 'drains': drains, 'same': same, 'mass' if method in ('MOCWT', 'ELLAM') else 'lost': mass}
    told |= {'uniform': run[1] for run in runs[2:]}
    return {name: value if value == value else math.inf for name, value in told.items()}


# How the results of all models become one, and how large it may be.
TOLD = {'uniform': (max, 1e-5), 'range': (max, 0.01), 'stored': (max, 0.01), 'drains': (lambda all: abs(statistics.mean(all)), 0.01),
        'same': (max, 0.01), 'mass': (max, 1e-10), 'lost': (max, 0.01)}


def main():
    if sys.argv[1:2] == ['--keep']:
        folder, kind, seed, method, *variant = sys.argv[2:]
        settle.write(pathlib.Path(folder), Plume(kind, int(seed), method, *variant))
        return 0
    parser = settle.options(__doc__, models=50)
    parser.add_argument('--kinds', nargs='+', default=KINDS)
    parser.add_argument('--methods', nargs='+', default=METHODS)
    parser.add_argument('--check', action='store_true')
    o = parser.parse_args()
    program = pathlib.Path(o.program).resolve()
    print(f'{"":12} {"ran":>10}' + ''.join(f'{name:>9}' for name in TOLD) + '   seeds', flush=True)
    failed = False
    with concurrent.futures.ThreadPoolExecutor(o.jobs) as pool:
        for kind in o.kinds:
            seeds = range(o.first, o.first + o.models)
            judged = pool.map(lambda seed: judge(program, kind, seed, o.methods[seed % len(o.methods)]), seeds)
            models = {seed: told for seed, told in zip(seeds, judged) if told}
            line, farthest = f'{kind:12} {len(models):3} of {o.models:3}', []
            failed |= not models
            for name, (together, limit) in TOLD.items():
                all = {seed: told[name] for seed, told in models.items() if name in told}
                value = together(all.values()) if all else 0.
                line += f' {value:8.1e}'
                failed |= not value <= limit
                if all:
                    farthest.append(str(max(all, key=all.get)))
            print(line, ' ', ', '.join(farthest), flush=True)
    return int(o.check and failed)


if __name__ == '__main__':
    sys.exit(main())
