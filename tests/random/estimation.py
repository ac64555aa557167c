#!/usr/bin/env python3
"""Do estimations come to the best fit beside lakes, streams, wells and clay?

Builds the models of sensitivities.py, simulates what would be measured in them, begins with values that are wrong by up to a factor
of 3, and estimates. The data are exact, so the best fit has no residuals. Two kinds are added:

  paths  tracers tell the porosity of the ground, and not every parameter is estimated by its logarithm
  dry    heads are said to be measured in cells that are dry, too

  best   the sum of squares has fallen below a millionth of what it was
  worse  the program says that the values are at rest, but it has not
  none   it says that it found none, or why it has stopped

The exit status is 1 when one is worse, or takes too long.

usage: estimation.py PROGRAM [--kinds NAME ...] [--first N] [--models N] [--jobs N]
"""
import concurrent.futures
import pathlib
import re
import subprocess
import sys
import tempfile

import models
import sensitivities
import settle


def paths(m):
    r = m.r
    m.land(r.randint(1, 3), rows=r.choice([7, 12]), transient=False)
    m.periods = [(r.choice([300., 1000.]), 1, 1., 'SS')]
    m.lpf(r.randint(0, m.layers))
    m.rch(), m.riv()
    m.values['POROSITY'] = r.uniform(0.05, 0.3)
    m.tracers = [(i + 1, c + 1) for i, c in m.somewhere(6)]
    m.package('OBS', 'm 0')
    m.package('ADV2', *adv(m, [(i, c, 0., 0.) for i, c in m.tracers]))


def adv(m, places):
    """Tracers begin in the middle of cells in the first layer. Each place has a row, a column and offsets; its elevation doesn't count."""
    lines = [[len(places), len(places), 0, 1, 1, 0., 0.], 'PARAMETER 1 -1', ['POROSITY', 'PRST', m.values['POROSITY'], m.layers]]
    lines += [[n + 1, 'NONE', 'ALL'] for n in range(m.layers)]
    for n, ((i, c), (row, column, down, right)) in enumerate(zip(m.tracers, places)):
        lines += [[1, 1, i, c, 0., 0., 0.],
                  [f'T{n}', 1, row, column, 0., f'{down:.9f}', f'{right:.9f}', 1., 1, 1., 1, 1e6, 1, m.periods[0][0], 1]]
    return lines + [0]


def arrivals(m, folder):
    """Where the tracers were in the end, and the file that says so; those that left the grid don't take part."""
    coordinates = [float(line.split()[0]) for line in (folder / 'm._os').read_text().splitlines()]
    axes = 2 if m.layers == 1 else 3
    found, places = [], []
    for tracer, x, y in zip(m.tracers, coordinates[::axes], coordinates[1::axes]):
        column, row = int(x // m.width), int(y // m.width)
        if 0 <= column < m.columns and 0 <= row < m.rows:
            found.append(tracer)
            places.append((row + 1, column + 1, y / m.width - row - .5, x / m.width - column - .5))
    m.tracers = found
    return '\n'.join(map(models.text, adv(m, places))) + '\n'


KINDS = sensitivities.KINDS
KINDS.update(paths=paths, dry=KINDS['tables'])


def measured(model, heads, dry):
    """Points of measurement: (layer, row, column, step of which period, head)."""
    r = models.random.Random(f'{model.r.random()}')
    times = sorted({when for when, _, _ in heads})
    points = []
    for when in r.sample(times, min(2, len(times))):
        for layer in range(1, model.layers + 1):
            for n, h in enumerate(heads[when, 'HEAD', layer]):
                row, column = divmod(n, model.columns)
                if dry and h == -888.:
                    h = model.bottom[layer - 1][row][column] + 1
                if model.ibound[layer - 1][row][column] and h not in (-888., -999.99):
                    points.append((layer, row + 1, column + 1, when, h))
    return r.sample(points, min(25, len(points)))


def hob(model, points):
    lines = [[len(points), 0, 0], [1., 1.]]
    for n, (layer, row, column, (step, period), h) in enumerate(points):
        length, steps, growth, _ = model.periods[period - 1]
        first = length / steps if growth == 1 else length * (growth - 1) / (growth ** steps - 1)
        end = sum(first * growth ** i for i in range(step))
        lines.append([f'H{n}', layer, row, column, period, f'{end * .9999999:.12g}', 0., 0., f'{h:.12g}', .01, 1, 1])
    return '\n'.join(map(models.text, lines)) + '\n'


def estimate(program, kind, seed):
    model = sensitivities.Model(kind, seed)
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)

        def run():
            return subprocess.run([program, 'm.nam'], cwd=folder, stdin=subprocess.DEVNULL, capture_output=True, timeout=60)
        settle.write(folder, model)
        (folder / 'm.sen').write_text(model.sen('none'))
        if run().returncode:
            return 'no model'
        heads = {(when, text, shape[2]): values for when, text, shape, values in settle.records(folder / 'm.heads', 2)}
        r = models.random.Random(f'{kind} {seed} start')
        if kind == 'paths':
            (folder / 'm.adv2').write_text(arrivals(model, folder))
            if not model.tracers:
                return 'no model'
        logarithm = {name: int(kind != 'paths' or r.random() < 0.5) for name in model.values}
        sen = [[len(model.values), 0, 0, len(model.values)], [0, 0, 0, 0]]
        sen += [[name, 1, logarithm[name], f'{value * 3 ** r.uniform(-1, 1):.9g}', value / 100, value * 100, 1e-20] for name, value in model.values.items()]
        (folder / 'm.sen').write_text('\n'.join(map(models.text, sen)) + '\n')
        (folder / 'm.obs').write_text('m 0\n')
        (folder / 'm.hob').write_text(hob(model, measured(model, heads, kind == 'dry')))
        (folder / 'm.pes').write_text('40 2. .001 0.\n0 -1 1 0 0 0. .001 1.5 0\n6 0 0\n.08 0. 0\n0 0 0\n')
        names = (folder / 'm.nam').read_text()
        (folder / 'm.nam').write_text(names + 'OBS 91 m.obs\n' * ('OBS' not in names) + 'HOB 92 m.hob\nPES 93 m.pes\n')
        try:
            done = run()
        except subprocess.TimeoutExpired:
            return 'none: too long'
        listing = (folder / 'm.lst').read_text('latin-1')
        sums = [float(f'{x}E{e or 0}') for x, e in  # large exponents have no letter
                re.findall(r'(?:DEP. VARIABLES PLUS PARAMETERS:|OBJ FUNC \(W/PARAMETERS\)-- =) *([.\d]+)E?([-+]\d+)?', listing)]
        if 'APPARENTLY IS (ARE) UNUSED' in listing:
            return 'no model'
        if sums and sums[-1] <= 1e-6 * sums[0] + 1e-4:
            return 'best'
        if done.returncode == 0:
            return f'worse: {sums[0]:.3g} to {sums[-1]:.3g}'
        return 'none: ' + ' / '.join(done.stderr.decode('latin-1').strip().split('\n')[:3])


def main():
    parser = settle.options(__doc__, models=20)
    parser.add_argument('--kinds', nargs='+', default=list(KINDS))
    o = parser.parse_args()
    program = pathlib.Path(o.program).resolve()
    failed = False
    with concurrent.futures.ThreadPoolExecutor(o.jobs) as pool:
        for kind in o.kinds:
            seeds = range(o.first, o.first + o.models)
            results = dict(zip(seeds, pool.map(lambda seed: estimate(program, kind, seed), seeds)))
            counts = [sum(result.startswith(word) for result in results.values()) for word in ('best', 'worse', 'none')]
            print(f'{kind:18} best {counts[0]:3}  worse {counts[1]:3}  none {counts[2]:3}', flush=True)
            for seed, result in results.items():
                if result[:5] in ('worse', 'none:'):
                    print(f'    {seed}: {result}', flush=True)
                failed |= result.startswith('worse') or result == 'none: too long'
    return failed


if __name__ == '__main__':
    sys.exit(main())
