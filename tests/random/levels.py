#!/usr/bin/env python3
"""Do all solvers find the levels of lakes and wells?

Builds random sections and maps of full cells with lakes, or with wells through several layers that have limits and pumps. The ground can
be so tight that heads and levels follow each other in tiny steps. Each solver, with the closure that a user would take, must come to
what PCG finds with a very fine one.

usage: levels.py PROGRAM [--first N] [--models N] [--jobs N]
"""
import concurrent.futures
import pathlib
import subprocess
import sys
import tempfile

sys.dont_write_bytecode = True
import models  # noqa: E402
import settle  # noqa: E402

SOLVERS = {'exact': ('PCG', [300, 200, 1], [1e-8, 1e-5, 1., 2, 1, 1, 1.]), 'PCG': ('PCG', [300, 50, 1], [1e-3, 1e-3, 1., 2, 1, 1, 1.]),
           'SIP': ('SIP', [2000, 5], [1., 1e-3, 1, 0, 1]), 'SOR': ('SOR', [5000], [1.5, 1e-3, 1]), 'DE4': ('DE4', [100, 0, 0, 0], [3, 1, 1., 1e-3, 1])}
TOLERANCE = 0.1


class Levels(models.Model):
    def __init__(self, kind, seed):
        self.r = r = models.random.Random(f'levels {kind} {seed}')
        self.files, self.names = {}, []
        self.layers, self.rows, self.columns = r.choice([2, 3]), r.choice([1, 1, 5]), r.randint(9, 40)
        self.width = r.choice([20., 100., 500.])
        self.thick = [r.uniform(5, 30) for _ in range(self.layers)]
        self.k = [10 ** r.uniform(*r.choice([(-1, 2), (-4, -1)])) for _ in self.thick]
        self.steady = r.random() < 0.6
        self.periods = [(1., 1, 1., 'SS') if self.steady else (10 ** r.uniform(0, 4), 3, 1., 'TR')]
        self.lake = [[0] * self.columns for _ in range(self.rows)]
        self.place_lake() if kind == 'lake' else self.place_wells()
        self.ground()

    def ground(self):
        r, layers = self.r, range(self.layers)
        bottoms = [-sum(self.thick[:n + 1]) for n in layers]
        self.package('DIS', [self.layers, self.rows, self.columns, 1, 4, 2], [0] * self.layers, *map(self.array, [self.width] * 2 + [0.] + bottoms),
                     *self.periods)
        status = [[[-1, *([1] * (self.columns - 2)), -1] for _ in range(self.rows)] for _ in layers]
        status[0] = [[s * (n == 0) for s, n in zip(*rows)] for rows in zip(status[0], self.lake)]
        ends = r.uniform(80, 100), r.uniform(80, 100)
        heads = [[ends[0]] + [r.choice([90., 200.])] * (self.columns - 2) + [ends[1]]] * self.rows
        self.package('BAS6', 'FREE', *[self.array(s, whole=True) for s in status], -999.99, *[self.array(heads)] * self.layers)
        lines = [[0, -888., 0], [0] * self.layers, [0] * self.layers, [1] * self.layers, [0] * self.layers, [0] * self.layers]
        for k in self.k:
            lines += [self.array(k), self.array(k * 10 ** r.uniform(-2, 0))] + [self.array(1e-5)] * (not self.steady)
        self.package('LPF', *lines)
        self.package('OC', 'HEAD SAVE UNIT 50', f'PERIOD 1 STEP {self.periods[0][1]}', 'SAVE HEAD')

    def place_lake(self):
        """What it gets would raise it by some 10 m, if all of it went to the next end of the section."""
        r = self.r
        first = r.randint(2, self.columns // 2)
        last = r.randint(first, self.columns - 3)
        for row in self.lake:
            row[first:last + 1] = [1] * (last + 1 - first)
        conductance = sum(k * b for k, b in zip(self.k, self.thick)) * self.rows / first
        bounds = [-1e5, 1e5] * self.steady
        self.package('LAK', [1, 0], [1.] + [100, 1e-3] * self.steady, [r.uniform(80, 100)] + bounds, [1, 1, 0], self.array(self.lake, whole=True),
                     *[self.array(0)] * (self.layers - 1), *[self.array(10 ** r.uniform(-3, 3))] * self.layers, 0,
                     [0., 0., r.uniform(5, 20) * conductance, 0.])

    def place_wells(self):
        r, lines, rates = self.r, [], []
        columns = r.sample(range(2, self.columns), r.randint(1, 4))
        for n, column in enumerate(columns):
            first = r.randint(1, self.layers)
            layers = range(first, r.randint(first, self.layers) + 1)
            T = [self.k[layer - 1] * self.thick[layer - 1] for layer in layers]
            rate, limited, pump = -sum(T) * 10 ** r.uniform(-1, 1), r.random() < 0.5, r.random() < 0.3
            lines += [[f'W{n}', len(layers)], ['SPECIFYCWC', 0, int(limited), 0, int(pump)], [-1]]
            lines += [[layer, 1, column, t * 10 ** r.uniform(-2, 4)] for layer, t in zip(layers, T)]
            lines += [[r.uniform(50, 95), 0]] * limited + [[200., 135., 110., .01], [r.uniform(112, 133), -rate * r.uniform(0.2, 0.9)]] * pump
            rates.append([f'W{n}', rate] + [1.] * pump)
        self.package('MNW2', [len(columns), 0, 0], *lines, len(columns), *rates)


def heads(program, kind, seed, solver):
    """In all cells at the end."""
    model = Levels(kind, seed)
    type, *settings = SOLVERS[solver]
    model.package(type, *settings)
    model.files['m.nam'] = '\n'.join(['LIST 10 m.lst', *model.names, 'DATA(BINARY) 50 m.heads REPLACE']) + '\n'
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        settle.write(folder, model)
        if subprocess.run([program, 'm.nam'], cwd=folder, stdin=subprocess.DEVNULL, capture_output=True).returncode:
            return None
        return [h for layer in settle.Result.last_heads(folder / 'm.heads') for h in layer]


def compare(program, kind, seed):
    right = heads(program, kind, seed, 'exact')
    faults = []
    for solver in SOLVERS:
        found = heads(program, kind, seed, solver) if right else None
        error = max(abs(a - b) for a, b in zip(found, right)) if found else None
        if error is None or error > TOLERANCE:
            faults.append(f'{solver} ' + ('does not settle' if error is None else f'is off by {error:.3g}'))
    return '; '.join(faults)


def main():
    o = settle.options(__doc__, models=100).parse_args()
    program = pathlib.Path(o.program).resolve()
    wrong = 0
    with concurrent.futures.ThreadPoolExecutor(o.jobs) as pool:
        for kind in 'lake', 'wells':
            seeds = range(o.first, o.first + o.models)
            odd = {seed: why for seed, why in zip(seeds, pool.map(lambda seed: compare(program, kind, seed), seeds)) if why}
            print(f'{kind}: all solvers agree in {o.models - len(odd)} of {o.models}', flush=True)
            for seed, why in odd.items():
                print(f'    {seed}: {why}')
            wrong += len(odd)
    return int(wrong > 0)


if __name__ == '__main__':
    sys.exit(main())
