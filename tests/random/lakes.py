#!/usr/bin/env python3
"""Does the stage of connected lakes hang on the length of the time steps?

Builds random groups of two or three lakes with sills between them. A river comes into one and leaves one; there are rain and
evaporation, runoff and withdrawal, ground water and shallows. Simulates two years in monthly and in daily steps. A stage may differ by
what it changes within a month; what it differs by more is listed, with the day.

usage: lakes.py PROGRAM [--first N] [--models N] [--jobs N]
"""
import concurrent.futures
import pathlib
import subprocess
import sys
import tempfile

sys.dont_write_bytecode = True
import models  # noqa: E402
import settle  # noqa: E402

DAYS = 365


class Lakes(models.Model):
    """They lie side by side, in a box of ground whose ends have a given head."""

    def __init__(self, seed, steps):
        self.r = r = models.random.Random(f'connected {seed}')
        self.files, self.names = {}, []
        count, size = r.choice([2, 2, 2, 3]), r.choice([2, 3])
        self.width = r.choice([100., 200., 400.])
        self.layers, self.rows, self.columns = 2, size + 4, count * size + 6
        self.periods = [(float(DAYS), steps, 1., 'TR')] * 2
        self.area = (size * self.width) ** 2
        self.numbers = r.sample(range(1, count + 1), count)  # from the first column to the last
        self.lake = [[0] * self.columns for _ in range(self.rows)]
        for i in range(2, 2 + size):
            for c in range(count * size):
                self.lake[i][3 + c] = self.numbers[c // size]
        self.ground()
        self.water()
        self.solver(steps)

    def ground(self):
        r = self.r
        beds, shallow = {n: r.uniform(42, 49) for n in self.numbers}, r.choice([0, 0, 3])
        bottom = [[beds[n] + r.uniform(0, shallow) if n else 44. for n in row] for row in self.lake]
        self.beds = {n: min(b for i, row in enumerate(bottom) for c, b in enumerate(row) if self.lake[i][c] == n) for n in beds}
        self.package('DIS', [2, self.rows, self.columns, 2, 4, 2], [0, 0], self.array(self.width), self.array(self.width),
                     self.array(56.), self.array(bottom), self.array(30.), *self.periods)
        head, k = r.uniform(46, 51), 10 ** r.uniform(-1, 1.5)
        self.package('BAS6', 'FREE', self.array([[int(n == 0) for n in row] for row in self.lake], whole=True), self.array(1), -999.99,
                     self.array(head), self.array(head))
        self.package('LPF', [0, -888., 0], [1, 0], [0, 0], [1, 1], [0, 0], [0, 0], *map(self.array, [k, k / 10, 1e-5, .2, k, k / 10, 1e-5]))
        ends = [[2, i + 1, c, head, head] for i in range(self.rows) for c in (1, self.columns)]
        self.package('CHD', [len(ends)], *self.each_period(ends))

    def water(self):
        r, count = self.r, len(self.numbers)
        center = self.numbers[1] if count == 3 else r.choice(self.numbers)
        others = [n for n in self.numbers if n != center]
        leakance = r.choice([0, 10 ** r.uniform(-4, -1), 10 ** r.uniform(-4, -1)])
        highest = max(self.beds.values())
        rates = [[[r.uniform(0, .005), r.uniform(0, .006), r.choice([0, 0, r.uniform(0, .01)]) * self.area,
                   r.choice([0, 0, 0, r.uniform(-.01, .01)]) * self.area] for _ in self.numbers] for _ in self.periods]
        self.package('LAK', [count, 0], [1.], *[[r.uniform(max(self.beds[n + 1], 48), 52)] for n in range(count)],
                     [1, 1, 0], self.array(self.lake, whole=True), self.array(0), self.array(leakance), self.array(leakance),
                     1, [count, center, *others], [r.uniform(highest - 2, 52) for _ in others], *rates[0], [-1, 1, 0], *rates[1])
        self.package('GAGE', count, *[[-n - 1, -41 - n, 0] for n in range(count)])
        self.names += [f'DATA {41 + n} lake{n + 1}.txt REPLACE' for n in range(count)]

        inflow, outlet, width = self.area * r.choice([0, .005, .02, .1]), r.uniform(max(highest, 48), 52) + .1, r.choice([1., 3., 10.])
        lines = [[4, 2, 0, 0, 86400., 1e-5, 0, 0]]
        lines += [[1, 1, c, s, n, self.width] for c, s, n in ((2, 1, 1), (3, 1, 2), (self.columns - 2, 2, 1), (self.columns - 1, 2, 2))]
        to, out = r.choice(self.numbers), r.choice(self.numbers)
        for flow in inflow, inflow * r.choice([0, 1, 3]):
            lines += [[2, 1, 0], [1, 1, -to, 0, flow, 0., 0., 0., .035], [0., 1., 55., 10.], [0., 1., 54., 10.],
                      [2, 1, 0, -out, 0., 0., 0., 0., .035], [0., 1., outlet, width], [0., 1., outlet - .4, width]]
        self.package('SFR', *lines)

    def solver(self, steps):
        self.package('PCG', [300, 50, 1], [1e-5, 1e-3, 1., 2, 1, 1, 1.])
        self.files['m.nam'] = '\n'.join(['LIST 10 m.lst', *self.names]) + '\n'


def stages(program, seed, steps):
    """Of each lake, by time."""
    model = Lakes(seed, steps)
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        settle.write(folder, model)
        if subprocess.run([program, 'm.nam'], cwd=folder, stdin=subprocess.DEVNULL, capture_output=True).returncode:
            return None
        return [[tuple(map(float, line.split()[:2])) for line in (folder / f'lake{n}.txt').read_text().splitlines() if '"' not in line]
                for n in sorted(model.numbers)]


def compare(program, seed):
    monthly, daily = stages(program, seed, 12), stages(program, seed, DAYS)
    if not monthly or not daily:
        return 'does not settle'

    def on(lake, day):
        (t, a), (_, b) = daily[lake][int(day)], daily[lake][min(int(day) + 1, 2 * DAYS)]
        return a + (day - t) * (b - a)

    everyone, before = range(len(monthly)), 0
    for n in range(1, len(monthly[0])):
        begin, end = monthly[0][n - 1][0], monthly[0][n][0]
        error = max(abs(monthly[lake][n][1] - on(lake, end)) for lake in everyone)
        inside = [[stage for t, stage in daily[lake] if begin - 1 <= t <= end + 1] for lake in everyone]
        change = max(max(x) - min(x) for x in inside)
        if error > before + change + 1e-3:
            return f'{error:.3f} off after {end:.0f} days, {before:.3f} before; within the month it changes by {change:.3f}'
        before = error
    return ''


def main():
    o = settle.options(__doc__, models=100).parse_args()
    program = pathlib.Path(o.program).resolve()
    with concurrent.futures.ThreadPoolExecutor(o.jobs) as pool:
        seeds = range(o.first, o.first + o.models)
        results = dict(zip(seeds, pool.map(lambda seed: compare(program, seed), seeds)))
    odd = {seed: why for seed, why in results.items() if why}
    print(f'{len(results) - len(odd)} of {len(results)} have the same stages with any step')
    for seed, why in odd.items():
        print(f'    {seed}: {why}')
    return int(bool(odd))


if __name__ == '__main__':
    sys.exit(main())
