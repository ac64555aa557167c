#!/usr/bin/env python3
"""Are sensitivities what the heads change?

Builds random, plausible models whose conductivities, rain and rivers are parameters, and compares the sensitivities of all heads in
all time steps with the difference of two runs. Where the heads have a bend (a spring that just begins to run, a cell that goes dry)
two differences of runs don't agree with each other, and nothing can be said. For each kind:

  compared  how many parameters there were to compare, and how many models didn't settle or had bends in all of them
  error     the largest in any cell, as a part of the largest sensitivity to the parameter: median and worst of all parameters
  off       parameters with more than a thousandth; they are listed

usage: sensitivities.py PROGRAM [--kinds NAME ...] [--first N] [--models N] [--jobs N] [--need PARTS]
       sensitivities.py --keep FOLDER KIND SEED
"""
import concurrent.futures
import pathlib
import statistics
import subprocess
import sys
import tempfile

import models
import settle
from models import text


class Model(models.Model):
    def __init__(self, kind, seed):
        self.r = models.random.Random(f'{kind} {seed}')
        self.files, self.names, self.values, self.multipliers = {}, [], {}, {}
        KINDS[kind](self)
        self.package('MULT', len(self.multipliers), *[line for item in self.multipliers.items() for line in item])
        self.output()
        self.package('PCG', [500, 50, 1], [1e-9, text(self.water * 1e-9), .97, 2, 0, 0, 1.])
        solver = self.r.choice(['PCG', 'PCG', 'PCG', 'SIP', 'DE4'])
        if solver != 'PCG' and self.direct:
            self.package('SIP', [1000, 5], [1., 1e-9, 0, .001, 0])
            self.package('DE4', [1000, 20000, 20000, 500], [3, 0, 1., 1e-9, 0])
        others = {'PCG', 'SIP', 'DE4'} - {solver if self.direct else 'PCG'}
        names = {name.split()[0]: name for name in self.names if name.split()[0] not in others}
        self.files['m.nam'] = '\n'.join(['LIST 10 m.lst', *names.values(), 'SEN 90 m.sen', 'DATA(BINARY) 50 m.heads REPLACE',
                                         'DATA(BINARY) 51 m.flows REPLACE', 'DATA(BINARY) 60 m.sens REPLACE']) + '\n'
        self.files['m.sen'] = self.sen()

    direct = False  # other solvers than PCG can do it, too

    def sen(self, changed='', factor=1.):
        lines = [[len(self.values), -1 if changed else 1, 0, len(self.values)], [1, 60, 0, 0]]
        lines += [[name, 1, 0, f'{value * (factor if name == changed else 1):.17g}', 0, 1, 1e-20] for name, value in self.values.items()]
        return '\n'.join(map(text, lines)) + '\n'

    # ---- Packages with parameters ----

    def lpf(self, water_tables=0):
        self.dis()
        r, count = self.r, self.layers
        types = [int(n < water_tables) for n in range(count)]
        ratio = [r.choice([0, 0, 1]) for _ in types]
        across = [r.random() < 0.3] * count
        parameters, upper = [], r.randint(1, count)
        for name, layers in ('HKA', range(upper)), ('HKB', range(upper, count)):
            if layers:
                parameters.append((name, 'HK', 1., [(n, f'K{n + 1}') for n in layers]))
        for type, chosen in ('VK', 0), ('VANI', 1):
            layers = [n for n in range(count) if ratio[n] == chosen]
            if layers:
                parameters.append((type, type, 1. if type == 'VK' else 5., [(n, f'V{n + 1}' if type == 'VK' else 'NONE') for n in layers]))
        if any(across):
            parameters.append(('HANI', 'HANI', .5, [(n, 'NONE') for n in range(count) if across[n]]))
        for n in range(count):
            self.multipliers[f'K{n + 1}'] = self.array(self.k[n])
            self.multipliers[f'V{n + 1}'] = self.array(self.kv[n])
        lines = [[0, -888., len(parameters)], types, [0] * count, [-1. if a else 1. for a in across], ratio, [0] * count]
        for name, type, value, clusters in parameters:
            self.values[name] = value
            lines.append([name, type, value, len(clusters)])
            lines += [[n + 1, multiplier, 'ALL'] for n, multiplier in clusters]
        for n in range(count):
            lines += [0] * (2 + across[n])
            if self.transient:
                lines += [self.array(self.ss)] + [self.array(self.sy)] * types[n]
        self.package('LPF', *lines)

    def rch(self):
        self.values['RAIN'] = self.rain
        self.package('RCH', 'PARAMETER 1', [3, 0], ['RAIN', 'RCH', self.rain, 1], 'NONE ALL', *[1, 'RAIN'] * len(self.periods))

    def riv(self):
        self.values['RIVER'] = self.bed()
        count = len(self.river)
        self.package('RIV', f'PARAMETER 1 {count}', [count, 0], ['RIVER', 'RIV', 1., count],
                     *[[1, i + 1, c + 1, self.top[i][c] - 1, 1., self.top[i][c] - 2] for i, c in self.river],
                     *[[0, 1], 'RIVER'] * len(self.periods))

    def str(self):
        """A river with stages that follow from its flow; the lower half loses, and can run dry."""
        places, r = self.river, self.r
        cut, stage, rises = len(places) // 2, r.choice([0.3, 1.]), r.randint(0, 1)
        self.values['BED'] = self.bed()
        flow = r.choice([0.02, 0.2, 2.]) * self.water
        reaches = []
        for n, (i, c) in enumerate(places):
            s, number = (1, n + 1) if n < cut else (2, n - cut + 1)
            begin = 0. if number > 1 else flow if s == 1 else -1.
            top = self.top[i][c] - r.choice([1.5, 1.5, 0.5])
            reaches.append(f'{1:5}{i + 1:5}{c + 1:5}{s:5}{number:5}{begin:15.5f}{top + stage:10.4f}{1.:10.2f}{top - 0.5:10.4f}{top:10.4f}')
        lines = [f'PARAMETER 1 {len(reaches)}', ''.join(f'{v:>10}' for v in (len(reaches), 2, 1, 0, rises, '86400.', 0, 0)),
                 f'BED STR 1. {len(reaches)}', *reaches]
        for _ in self.periods:
            lines += [f'{1:10}{0:10}{0:10}', 'BED'] + [f'{5.:10}{.001:10}{.035:10}'] * len(reaches) * rises + [f'{0:5}', f'{1:5}']
        self.package('STR', *lines)

    def pond(self):
        """A lake without streams."""
        r = self.r
        cells = [[int(ibound == 0) for ibound in row] for row in self.ibound[0]]
        steady = self.periods[0][3] == 'SS'
        bounds = [-1e4, 1e4] * steady
        lines = [[1, 0], [r.choice([1., 1., .6])] + [100, 1e-9] * steady, [self.outlet + r.choice([0.2, 1., -1.])] + bounds]
        for n, (_, _, _, kind) in enumerate(self.periods):
            lines.append([-1 if n else 1, 1, 0])
            if n == 0:
                lines += [self.array(cells, whole=True)] + [self.array(0)] * (self.layers - 1)
                lines += [self.array(10 ** r.uniform(-3, -0.5))] * self.layers + [0]
            lines.append([r.uniform(0., .001), r.uniform(0, .001), 0., 0.] + (bounds if n and kind == 'SS' else []))
        self.package('LAK', *lines)

    def ibs(self):
        r = self.r
        clay = [r.random() < 0.6 for _ in range(self.layers)]
        clay[r.randrange(self.layers)] = True
        lines = [f'{0:10}{0:10}', ''.join(f'{int(c):2}' for c in clay)]
        for n, has in enumerate(clay):
            if has:
                elastic = 10 ** r.uniform(-4.5, -3.5)
                lines += [self.array([[h - r.choice([0, 0, 1, 3]) for h in row] for row in self.start[n]]), self.array(elastic),
                          self.array(elastic * r.choice([10, 50])), self.array(0.)]
        self.package('IBS', *lines)


# ---- Kinds ----

def lake(transient, streams):
    def build(m):
        m.land(m.r.randint(2, 3), rows=m.r.randint(7, 12), drop=m.r.uniform(0.05, 0.5), transient=transient)
        m.place_lake()
        m.lpf(m.r.randint(0, 2))
        m.rch(), m.ghb()
        if streams:
            m.lak(), m.sfr([0, 1], lake=True)
        else:
            m.pond()
            m.direct = True
    return build


def stream(package):
    def build(m):
        m.land(m.r.randint(1, 2), rows=m.r.randint(5, 12), drop=m.r.uniform(0.05, 0.5))
        m.lpf(m.r.randint(0, 1))
        m.rch(), m.ghb(), package(m)
    return build


def wells(package):
    def build(m):
        m.land(m.r.randint(1, 5), rows=m.r.randint(5, 15))
        m.lpf(m.r.randint(0, min(m.layers, 2)))
        m.rch(), m.riv(), package(m)
        m.direct = True
    return build


def clay(m):
    m.land(m.r.randint(1, 3), rows=m.r.choice([1, 7, 12]), transient=True)
    m.lpf(m.r.randint(0, 1))
    m.rch(), m.riv(), m.ibs(), m.wel(m.r.uniform(0.3, 1.))


def tables(m):
    """Water tables in all layers, so that some heads stay at the top of their cells."""
    m.land(m.r.randint(2, 5))
    m.lpf(m.layers)
    m.rch(), m.riv()


KINDS = {'lake': lake(False, False), 'lake in time': lake(True, False), 'lake and streams': lake(None, True),
         'sfr': stream(lambda m: m.sfr([0, 1])), 'str': stream(lambda m: m.str()), 'mnw1': wells(lambda m: m.mnw1()),
         'mnw2': wells(lambda m: m.mnw2()), 'ibs': clay, 'tables': tables}


# ---- Comparison ----

STEP = 1e-4


def compare(program, model):
    """By parameter the error, or None where the heads have a bend; nothing for a model that doesn't settle."""
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        settle.write(folder, model)

        def heads(SEN, file='m.heads'):
            (folder / 'm.sen').write_text(SEN)
            run = subprocess.run([program, 'm.nam'], cwd=folder, stdin=subprocess.DEVNULL, capture_output=True, timeout=120)
            if run.returncode:
                raise RuntimeError(run.stderr.decode('latin-1'))
            return {(when, text.split('.')[-1].strip(), shape[2]): values
                    for when, text, shape, values in settle.records(folder / file, 2)}
        try:
            found = heads(model.sen(), 'm.sens')
            middle = heads(model.sen('none'))
            errors = {}
            for parameter in model.values:
                high, low = (heads(model.sen(parameter, 1 + sign * STEP)) for sign in (1, -1))
                largest = error = bend = 0
                for (when, _, layer), now in middle.items():
                    s = found.get((when, parameter, layer))
                    key = when, 'HEAD', layer
                    for n, h in enumerate(now):
                        if h in (-888., -999.99) or (s and s[n] in (-888., -999.99)):
                            continue
                        up, down = (high[key][n] - h) / STEP / 100, (h - low[key][n]) / STEP / 100
                        largest = max(largest, abs(up + down) / 2)
                        error = max(error, abs((up + down) / 2 - (s[n] if s else 0)))
                        bend = max(bend, abs(up - down))
                if largest > 1e-6:
                    errors[parameter] = None if bend > 0.01 * largest else error / largest
            return errors, ''
        except (RuntimeError, subprocess.TimeoutExpired, KeyError) as fault:
            return {}, ' / '.join(str(fault).strip().split('\n')[-3:])[:200]


def main():
    if sys.argv[1:2] == ['--keep']:
        folder, kind, seed = sys.argv[2:]
        settle.write(pathlib.Path(folder), Model(kind, int(seed)))
        return 0
    parser = settle.options(__doc__, models=30)
    parser.add_argument('--kinds', nargs='+', default=list(KINDS))
    parser.add_argument('--need', type=float, help='fail when more than this part of the parameters of any kind is off')
    parser.add_argument('--why', action='store_true', help='tell why models were left out')
    o = parser.parse_args()
    program = pathlib.Path(o.program).resolve()
    failed = False
    with concurrent.futures.ThreadPoolExecutor(o.jobs) as pool:
        for kind in o.kinds:
            seeds = range(o.first, o.first + o.models)
            results = dict(zip(seeds, pool.map(lambda seed: compare(program, Model(kind, seed)), seeds)))
            errors = {(seed, name): e for seed, (all, _) in results.items() for name, e in all.items() if e is not None}
            off = {key: e for key, e in errors.items() if e > 1e-3}
            out = {seed: why for seed, (_, why) in results.items() if why}
            middle, worst = (statistics.median(errors.values()), max(errors.values())) if errors else (0, 0)
            print(f'{kind:18} {len(errors):4} compared, {len(out):3} models out   error {middle:.1e} {worst:.1e}   {len(off)} off', flush=True)
            if off:
                print('    ' + '; '.join(f'{seed} {name}: {e:.2g}' for (seed, name), e in off.items()))
            if o.why:
                print('    ' + '\n    '.join(f'{seed}: {why}' for seed, why in out.items()))
            failed |= o.need is not None and len(off) > o.need * max(1, len(errors))
    return failed


if __name__ == '__main__':
    sys.exit(main())
