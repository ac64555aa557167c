#!/usr/bin/env python3
"""Does ELLAM keep what can be known of any plume?

Random, plausible models of settle.py get solute: a plume, rain, rivers and wells with concentrations of their own, all of
them between 0 and 20. For each kind of models this tells

  ran      how many of them the program has brought to their end
  uniform  the largest change where all water has the same concentration from the start, in relation to it
  range    how far concentrations get below 0 or above 20, in relation to 20
  mass     the largest residual of the solute budget, in relation to the solute that the model has to do with

usage: solute.py PROGRAM [options]
  --kinds NAME ...  the kinds to run
  --first N         the first seed, 1 without it
  --models N        the number of models of each kind, 50 without it
  --jobs N          how many models run side by side
  --check           fail when something changes that must not: uniform above 1e-5, range above 0.01, mass above 1e-10

usage: solute.py --keep FOLDER KIND SEED [uniform]
"""
import argparse
import concurrent.futures
import pathlib
import random
import re
import struct
import subprocess
import sys
import tempfile

import models
import settle

# Others have plants, which leave their solute in the ground, or clay, whose water has none.
KINDS = ['lpf', 'huf', 'bcf', 'wetting', 'river-0', 'river-mixed', 'lakes', 'mnw2']
MOST, EVEN = 20., 7.
SHOWN_DRY = -999.


class Plume(models.Model):
    evaporates = False  # for that makes water more concentrated

    def __init__(self, kind, seed, uniform):
        self.c = random.Random(f'solute {kind} {seed}')
        self.uniform = uniform
        super().__init__(kind, seed)

    def concentration(self):
        drawn = self.c.choice([0., 0., self.c.uniform(0, MOST), MOST])
        return EVEN if self.uniform else drawn

    # All that brings water to the model says with which concentration.
    def package(self, type, *lines):
        change = getattr(self, 'solute_of_' + type.lower(), None)
        super().package(type, *(change(*lines) if change else lines))

    def concentrations(self, count=1):
        return [self.concentration() for _ in range(count)]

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
        plume = [[inside if abs(i - m) < size and abs(j - n) < size else 0. for n in range(self.columns)]
                 for m in range(self.rows)]
        spreads = c.random() < 0.5
        main = ['Random', 'plume', [1, self.layers, 1, self.rows, 1, self.columns], [int(not spreads), 0., 0.], [0] * 4,
                c.choice([0.5, 2., 5., 20., 0.]), [1, 0, 0, 0, 0, 0], SHOWN_DRY,
                *[self.array(EVEN if self.uniform else c.choice([plume, 0.])) for _ in range(self.layers)], 0]
        if spreads:
            main += [self.array(self.width * share) for share in c.choice([(1., 0.1, 0.01), (0.3, 0.3, 0.3)])]
        main += [self.array(1.)] + [self.array(self.sy)] * self.layers
        rain = [line for _ in self.periods for line in (0, self.array(self.concentration()))]
        for name, lines in (('main', main), ('crch', rain)):
            self.files['m.' + name] = '\n'.join(map(models.text, lines)) + '\n'
        self.package('QSL', 'CLST 90 m.solute', 'ELLAM 91 m.main', 'CRCH 92 m.crch', 'CNCB 93 m.cnc')
        super().output()


def concentrations(file):
    """Of all cells with water, in all moves."""
    data, at = file.read_bytes(), 0
    while at < len(data):
        columns, rows = struct.unpack_from('2i', data, at + 40)
        at += 52
        yield from (c for c in struct.unpack_from(f'{columns * rows}d', data, at) if c != SHOWN_DRY)
        at += 8 * columns * rows


def residual(listing):
    """The last one, in relation to all that moves and all that is there."""
    def last(name):
        return [abs(float(n)) for n in re.findall(name + r' *= *(\S+)', listing)[-2:]]
    return last('RESIDUAL')[-1] / (max(last('MASS DISSOLVED') + last('TOTAL IN') + last('TOTAL OUT')) or 1)


def run(program, model):
    """How far concentrations get below the least and above the most that are right, and the residual. None if it failed."""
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
        least, most = (EVEN, EVEN) if model.uniform else (0., MOST)
        out = max(max(least - c, c - most) for c in concentrations(folder / 'm.cnc'))
        return max(out, 0.) / most, residual((folder / 'm.solute').read_text('latin-1'))


def main():
    if sys.argv[1:2] == ['--keep']:
        folder, kind, seed, *uniform = sys.argv[2:]
        settle.write(pathlib.Path(folder), Plume(kind, int(seed), bool(uniform)))
        return 0
    options = argparse.ArgumentParser(usage=__doc__)
    options.add_argument('program')
    options.add_argument('--kinds', nargs='+', default=KINDS)
    options.add_argument('--first', type=int, default=1)
    options.add_argument('--models', type=int, default=50)
    options.add_argument('--jobs', type=int, default=2)
    options.add_argument('--check', action='store_true')
    o = options.parse_args()
    program = pathlib.Path(o.program).resolve()
    print(f'{"":12} {"ran":>12} {"uniform":>10} {"range":>10} {"mass":>10}', flush=True)
    failed = False
    with concurrent.futures.ThreadPoolExecutor(o.jobs) as pool:
        for kind in o.kinds:
            seeds = range(o.first, o.first + o.models)
            uniform, plumes = ([r and (*r, seed) for seed, r in zip(seeds, pool.map(
                lambda seed: run(program, Plume(kind, seed, even)), seeds))] for even in (True, False))
            uniform, plumes = list(filter(None, uniform)), list(filter(None, plumes))
            if not plumes or not uniform:
                print(f'{kind:12} none', flush=True)
                failed = True
                continue
            changed, beyond, lost = max(uniform), max(plumes), max((mass, seed) for _, mass, seed in uniform + plumes)
            print(f'{kind:12} {len(plumes):5} of {o.models:3} {changed[0]:10.1e} {beyond[0]:10.1e} {lost[0]:10.1e}'
                  f'   seeds {changed[-1]}, {beyond[-1]}, {lost[-1]}', flush=True)
            failed |= changed[0] > 1e-5 or beyond[0] > 0.01 or lost[0] > 1e-10
    return int(o.check and failed)


if __name__ == '__main__':
    sys.exit(main())
