"""Random models as a sensible hydrologist would build them: see settle.py, which runs them.

A Model is a valley with hills on both sides, a river that runs through it from the first column to the last, and the
beds below. Rain that falls on the land can always leave it: by the river, or by springs. A kind of models is a function
that adds packages to such a valley; it draws all that it needs from `self.r`, so that kind and seed determine a model.
Lengths are in meters, times in days.
"""
import math
import random


class Model:
    evaporates = True  # water of rivers and lakes
    all_wet = False  # water belongs into every column

    def __init__(self, kind, seed):
        self.r = random.Random(f'{kind} {seed}')
        self.files, self.names = {}, []
        KINDS[kind](self)
        self.output()

    # ---- Files ----

    def package(self, type, *lines):
        name = 'm.' + type.lower()
        self.files[name] = '\n'.join(text(line) for line in lines) + '\n'
        self.names.append(f'{type} {len(self.names) + 11} {name}')

    def array(self, values, whole=False):
        """As an input file has it: one value for a whole layer, or rows of them."""
        if not isinstance(values, list):
            return f'CONSTANT {text(values)}'
        if len(set(value for row in values for value in row)) == 1:
            return f'CONSTANT {text(values[0][0])}'
        head = 'INTERNAL 1 (FREE) -1' if whole else 'INTERNAL 1. (FREE) -1'
        return '\n'.join([head] + [text(row) for row in values])

    def each_period(self, lines):
        """The same entries of a list package in all stress periods."""
        return [len(lines), *lines] + [-1] * (len(self.periods) - 1)

    def output(self):
        self.package('BAS6', 'FREE', *[self.array(layer, whole=True) for layer in self.ibound], -999.99,
                     *[self.array(layer) for layer in self.start])
        control = ['HEAD SAVE UNIT 50']
        for period, (_, steps, _, _) in enumerate(self.periods, 1):
            for step in range(1, steps + 1):
                control += [f'PERIOD {period} STEP {step}', 'SAVE HEAD', 'SAVE BUDGET']
        self.package('OC', *control)
        self.package('PCG', [200, self.r.choice([20, 30, 50, 100]), 1],
                     [HCLOSE, self.closure(), 1., 2, 1, 1, 1.])
        self.files['m.nam'] = '\n'.join(['LIST 10 m.lst', *self.names, 'DATA(BINARY) 50 m.heads REPLACE',
                                         'DATA(BINARY) 51 m.flows REPLACE']) + '\n'

    def closure(self):
        """RCLOSE: what may be missing in the water balance of a cell."""
        return self.water * 1e-5

    # ---- The land ----

    def land(self, layers, rows=None, drop=None, transient=None):
        """A valley; `drop` is how far the river falls from one column to the next."""
        r = self.r
        self.layers, self.rows = layers, rows or r.choice([1, 1, 7, 12, 20])
        self.columns = r.randint(12, 30)
        self.width = r.choice([50., 100., 200., 500.])
        self.drop = drop if drop is not None else r.uniform(0.02, 0.3)
        self.place_river()
        slope, hills = r.uniform(0.3, 2.5), r.uniform(0, 1)
        waves = [(r.uniform(.2, .8), r.uniform(.2, .8), r.uniform(0, 6)) for _ in range(2)]
        bed = r.uniform(40, 100)
        self.top = [[bed + self.drop * (self.columns - c) + slope * self.from_river(i, c) +
                     (hills * sum(1 + math.sin(a * i + b * c + d) for a, b, d in waves) if self.from_river(i, c) else 0)
                     for c in range(self.columns)] for i in range(self.rows)]
        self.place_beds()
        if transient is None:
            transient = r.random() < 0.6
        steady = not transient or r.random() < 0.5
        self.periods = [(1., 1, 1., 'SS')] if steady else []
        if transient:
            for _ in range(r.choice([1, 1, 2, 3])):
                self.periods.append((r.choice([30., 180., 365.]), r.randint(3, 12), r.choice([1., 1.2]), 'TR'))
        self.transient = transient
        self.ibound = [[[1] * self.columns for _ in range(self.rows)] for _ in range(layers)]
        above = r.choice([0, 0, 1, 3])
        self.start = [[[h - above for h in row] for row in self.top] for _ in range(layers)]
        self.rain = r.uniform(1e-4, 1e-3)
        self.water = self.rain * self.width ** 2 * self.rows * self.columns  # what comes in every day

    def place_river(self):
        """In a map the river meanders through all columns; a section cuts it in one."""
        r = self.r
        if self.rows == 1:
            self.river = [(0, r.randrange(self.columns))]
            return
        row, self.river = r.randrange(self.rows // 4, self.rows - self.rows // 4), []
        for c in range(self.columns):
            self.river.append((row, c))
            turn = r.choice([-1, 0, 0, 0, 1])
            if 0 < row + turn < self.rows - 1:
                row += turn
                if turn:
                    self.river.append((row, c))

    def from_river(self, i, c):
        """In cells."""
        return min(math.hypot(i - row, c - column) for row, column in self.river)

    def place_beds(self):
        """Beds are level, or follow the land to some extent; sand and loam lie one above the other."""
        r = self.r
        low = min(map(min, self.top))
        follow = r.choice([0, 0, 0, 0.5, 1])
        self.bottom, depth = [], 0
        for _ in range(self.layers):
            depth += r.uniform(4, 20)
            self.bottom.append([[low + follow * (h - low) - depth for h in row] for row in self.top])
        loam = r.random() < 0.5
        self.k, self.kv = [], []
        for layer in range(self.layers):
            if layer == self.layers - 1 and all(k[0][0] < 0.5 for k in self.k):
                loam = False  # an aquifer has some sand
            k = 10 ** (r.uniform(-3, -0.5) if loam else r.uniform(0, 1.5))
            if r.random() < 0.3 and self.rows > 1:  # uneven ground
                self.k.append([[k * r.lognormvariate(0, 0.7) for _ in range(self.columns)] for _ in range(self.rows)])
            else:
                self.k.append([[k] * self.columns for _ in range(self.rows)])
            share = 10 ** r.uniform(-2, 0)
            self.kv.append([[v * share for v in row] for row in self.k[-1]])
            loam = r.random() < (0.2 if loam else 0.5)
        self.sy, self.ss = r.uniform(0.05, 0.25), 10 ** r.uniform(-6, -4)

    def thickness(self, layer, i, c):
        return (self.top if layer == 0 else self.bottom[layer - 1])[i][c] - self.bottom[layer][i][c]

    def everywhere(self):
        return [(i, c) for i in range(self.rows) for c in range(self.columns)]

    def dry_land(self):
        return [(i, c) for i, c in self.everywhere() if (i, c) not in self.river and self.ibound[0][i][c] > 0]

    def somewhere(self, count):
        places = self.dry_land()
        return self.r.sample(places, min(count, len(places)))

    def dis(self):
        self.package('DIS', [self.layers, self.rows, self.columns, len(self.periods), 4, 2], [0] * self.layers,
                     self.array(self.width), self.array(self.width), self.array(self.top),
                     *[self.array(b) for b in self.bottom], *self.periods)

    # ---- How water flows between cells ----

    def lpf(self, water_tables=None, wetting=False, means=(0, 0, 0, 1, 2)):
        """All layers have water tables, or as many of the first ones as given."""
        self.dis()
        count = self.layers if water_tables is None else water_tables
        types = [int(n < count) for n in range(self.layers)]
        lines = [[51, -888., 0], types, [self.r.choice(means)] * self.layers, [1.] * self.layers,
                 [0] * self.layers, [int(wetting and t) for t in types]]
        if wetting:
            lines.append([self.r.choice([0.5, 1.]), self.r.choice([1, 1, 2, 5]), self.r.choice([0, 0, 1])])
        for n, (k, kv) in enumerate(zip(self.k, self.kv)):
            lines += [self.array(k), self.array(kv)]
            if self.transient:
                lines += [self.array(self.ss)] + [self.array(self.sy)] * types[n]
            if wetting and types[n]:
                lines.append(self.array(self.wetdry(n)))
        self.package('LPF', *lines)

    def wetdry(self, layer):
        """Mostly the cell below decides, in the last layer those beside it must."""
        amount = self.r.choice([0.1, 0.5, 1.])
        return amount if layer == self.layers - 1 or self.r.random() < 0.3 else -amount

    def bcf(self):
        self.dis()
        lines = [[51, -888., 0, 1., 1, 0], [1] + [3] * (self.layers - 1), self.array(1.)]
        for n in range(self.layers):
            if self.transient:
                lines.append(self.array(self.ss * 10 if n else self.sy))
            lines.append(self.array(self.k[n]))
            if n + 1 < self.layers:
                lines.append(self.array([[2 / (self.thickness(n, i, c) / self.kv[n][i][c] +
                                               self.thickness(n + 1, i, c) / self.kv[n + 1][i][c])
                                          for c in range(self.columns)] for i in range(self.rows)]))
            if self.transient and n:
                lines.append(self.array(self.sy))
        self.package('BCF6', *lines)

    def huf(self):
        """Beds of rock that dip through the layers."""
        self.dis()
        r = self.r
        low = self.bottom[-1]
        units = r.randint(2, 4)
        tilt = r.uniform(-0.3, 0.3)
        types = ['HK', 'VK'] + ['SS', 'SY'] * self.transient
        lines = [[51, -888., units, len(types) * units, 0, 0], [1] * self.layers, [0] * self.layers]
        upper = self.top
        for u in range(units):
            share = 1 - (u + 1) / units
            lower = [[low[i][c] if u == units - 1 else
                      low[i][c] + (self.top[i][c] - low[i][c]) *
                      min(1, max(0, share + tilt * (c / self.columns - 0.5)))
                      for c in range(self.columns)] for i in range(self.rows)]
            lines += [f'U{u}', self.array(upper), self.array([[a - b for a, b in zip(x, y)] for x, y in zip(upper, lower)])]
            upper = lower
        lines.append('ALL 1. 0')
        for u in range(units):
            k = 10 ** r.uniform(-2, 1.5)
            for type, value in zip(types, [k, k * 10 ** r.uniform(-2, 0), self.ss, self.sy]):
                lines += [f'{type}{u} {type} {text(value)} 1', f'U{u} NONE ALL']
        self.package('HUF2', *lines)

    # ---- Packages ----

    def transmissivity(self, i, c, first=1, last=None):
        return sum(self.k[n][i][c] * self.thickness(n, i, c) for n in range(first - 1, last or self.layers))

    def supply(self, rate, i, c, first, last):
        """What a well asks for: no more than the ground gives with half of its depth drawn down."""
        depth = self.top[i][c] - self.bottom[last - 1][i][c]
        return -min(-rate, self.transmissivity(i, c, first, last) * depth / 2)

    def rch(self):
        rates = [self.rain * (self.r.uniform(0, 2) if n else 1) for n in range(len(self.periods))]
        self.package('RCH', [3, 51], *[line for rate in rates for line in (0, self.array(rate))])

    def bed(self):
        """Conductance of a river's bed in a cell."""
        return self.r.choice([0.1, 1., 5.]) * self.width * self.r.choice([3., 10.])

    def riv(self):
        conductance = self.bed()
        self.package('RIV', [len(self.river), 51],
                     *self.each_period([[1, i + 1, c + 1, self.top[i][c] - 1, conductance, self.top[i][c] - 2]
                                        for i, c in self.river]))

    def drain_hills(self):
        """Springs, unless the ground alone carries the rain to the river."""
        far = max(self.from_river(i, c) for i, c in self.everywhere()) * self.width
        conducts = sum(self.transmissivity(i, c) for i, c in self.everywhere()) / self.rows / self.columns
        if self.rain * far ** 2 / 2 / conducts > 5:
            self.springs()

    def springs(self):
        """Wherever ground water reaches the land."""
        conductance = self.width ** 2 * 10 ** self.r.uniform(-2, -0.5)
        places = self.dry_land()
        self.package('DRN', [len(places), 51],
                     *self.each_period([[1, i + 1, c + 1, self.top[i][c] - 0.5, conductance] for i, c in places]))

    def wel(self, share=None):
        """Wells that take a part of the rain, each from the layer that gives most. No steady state can give more than that."""
        count = self.r.randint(1, 5)
        share = share or self.r.uniform(0.02, 0.4)
        places, lines = self.somewhere(count), []
        for *_, kind in self.periods:
            rate = -self.water * (min(share, 0.8) if kind == 'SS' else share) / count
            lines.append(count)
            for i, c in places:
                layer = max(range(1, self.layers + 1), key=lambda n: self.transmissivity(i, c, n, n))
                lines.append([layer, i + 1, c + 1, self.supply(rate, i, c, layer, layer)])
        self.package('WEL', [count, 51], *lines)

    def ghb(self):
        """Ground water goes on beyond the last column."""
        c = self.columns - 1
        layer = self.layers
        places = [i for i in range(self.rows) if self.ibound[layer - 1][i][c] > 0]
        conductance = sum(self.k[-1][0]) / self.columns * self.thickness(layer - 1, 0, c) * self.r.uniform(0.05, 1)
        self.package('GHB', [len(places), 51],
                     *self.each_period([[layer, i + 1, c + 1, self.top[i][c] - 3, conductance] for i in places]))

    def plants(self):
        """EVT, or ETS with a curve; they can drink more than it rains, and rest in winter."""
        r = self.r
        surface, depth = [[h - r.choice([0, 0.2]) for h in row] for row in self.top], r.choice([1., 2., 3., 5.])
        rates = [r.choice([1, 3, 5]) * 1e-3 * (1 if n % 2 == 0 else r.choice([0, 1])) for n in range(len(self.periods))]
        if r.random() < 0.5:
            lines = [[r.choice([1, 3]), 51]]
            for n, rate in enumerate(rates):
                lines += [[0, 0, 0], self.array(surface), self.array(rate), self.array(depth)] if n == 0 else \
                         [[-1, 0, -1], self.array(rate)]
            self.package('EVT', *lines)
        else:
            lines = [[1, 51, 0, 2]]
            point = [self.array(r.uniform(0.2, 0.7)), self.array(r.uniform(0.1, 0.9))]
            for n, rate in enumerate(rates):
                lines += [[0, 0, 0, 0, 0], self.array(surface), self.array(rate), self.array(depth), *point] if n == 0 else \
                         [[-1, 0, -1, -1, -1], self.array(rate)]
            self.package('ETS', *lines)

    def hfb(self):
        """A fault across the valley."""
        c = self.r.randrange(1, self.columns - 1)
        lines = [[layer + 1, i + 1, c, i + 1, c + 1, 10 ** self.r.uniform(-4, -1)]
                 for layer in range(self.layers) for i in range(self.rows)
                 if self.ibound[layer][i][c] and self.ibound[layer][i][c - 1]]
        self.package('HFB6', [0, 0, len(lines)], *lines)

    def channel(self, kind, begin, end, length):
        """The kind's numbers in an SFR file: those of the segment's first line, of each end, and the lines that follow."""
        r = self.r
        width, rough = r.choice([2., 5., 10.]), r.choice([0.03, 0.05])
        slope = max(1e-5, (begin - end) / length)
        conveyance = 86400 / rough * math.sqrt(slope)
        if kind == 0:
            return [], [width, 0.5], []
        if kind == 1:
            return [rough], [width], []
        if kind == 2:
            return [rough, rough * 2], [], [[0, 5, 6, 7, 7 + width, 8 + width, 9 + width, 14 + width],
                                            [4, 2, 1.5, 0, 0, 1.5, 2, 4]]
        if kind == 3:  # depth and width grow with powers of the flow
            return [0.5 / 86400 ** 0.5, 0.5, width / 86400 ** 0.2, 0.2], [], []
        depths = [0.1, 0.3, 1., 3.]
        widths = [width, width * 1.1, width * 1.3, width * 2]
        return [], [], [[conveyance * w * d ** (5 / 3) for d, w in zip(depths, widths)], depths, widths]

    def sfr(self, kinds, lake=False):
        """A river in two segments, with a lake between them if there is one; mostly a brook joins it."""
        r = self.r
        places = [(i, c) for i, c in self.river if self.ibound[0][i][c] > 0]
        cut = next(n for n, (_, c) in enumerate(places) if c > self.lake_columns[1]) if lake else len(places) // 2
        courses = [places[:cut], places[cut:]]
        bed = 1.5
        ends = [[self.top[i][c] - bed for i, c in (course[0], course[-1])] for course in courses]
        if lake:
            ends[1][0] = self.outlet
        row, column = places[cut]
        if not lake and row > 2 and r.random() < 0.7:  # a brook comes down from the hills
            brook = [(i, column) for i in range(r.randrange(row - 1), row) if (i, column) not in self.river]
            if brook:
                courses.insert(0, brook)
                begin = self.top[brook[0][0]][column] - 1
                ends.insert(0, [begin, min(begin - 0.2, max(ends[1][0], self.top[brook[-1][0]][column] - 1))])
        last = len(courses)
        reaches = [[1, i + 1, c + 1, s, n, self.width]
                   for s, course in enumerate(courses, 1) for n, (i, c) in enumerate(course, 1)]
        lines = [[len(reaches), last, 0, 0, 86400., 1e-5, 51, 0], *reaches]
        conductivity, kind = 10 ** r.uniform(-1.5, 0.7), [r.choice(kinds) for _ in courses]
        if lake and kind[-1] == 0:  # its depth must tell how much leaves the lake
            kind[-1] = 1
        shapes = [self.channel(k, *end, len(course) * self.width) for k, end, course in zip(kind, ends, courses)]
        inflow = r.choice([1., 10.] if lake else [0, 0.1, 1., 10.]) * self.water
        for period in range(len(self.periods)):
            lines.append([last, 1, 1])
            flow = inflow * (r.choice([0, 0.2, 1., 3.]) if period else 1)
            for s, (k, end, (first, each, more)) in enumerate(zip(kind, ends, shapes), 1):
                to = 0 if s == last else -1 if lake else last
                segment = [s, k, to, -1 if lake and s == last else 0] + [4] * (k == 4)
                water = [0 if s == last else flow if s == last - 1 else flow / 10, 0., 0.002 * self.evaporates, 0.001]
                lines += [segment + water + first,
                          [conductivity, 0.5, end[0]] + each, [conductivity, 0.5, end[1]] + each, *more]
        self.package('SFR', *lines)

    def lak(self, river=True):
        """A lake in the course of the river, as deep as the first layer. Without the river it lives on ground water."""
        r = self.r
        first, last = self.lake_columns
        cells = [[int(first <= c <= last and abs(i - self.lake_row) <= self.lake_half) for c in range(self.columns)]
                 for i in range(self.rows)]
        area = sum(map(sum, cells)) * self.width ** 2
        level = self.outlet + r.choice([0.2, 0.5, 1., -1.])
        steady = self.periods[0][3] == 'SS'
        floor = min(self.bottom[0][i][c] for i, c in self.everywhere() if cells[i][c])
        lines = [[1, 51], [1.] + ([0, 0.] if steady else []), [level] + ([floor, self.outlet + 30] if steady else [])]
        for n in range(len(self.periods)):
            lines.append([1 if n == 0 else -1, 1, 0])
            if n == 0:
                leakance = 10 ** r.uniform(-3, -0.5)
                lines += [self.array(cells, whole=True)] + [self.array(0)] * (self.layers - 1)
                lines += [self.array(leakance)] * self.layers + [0]
            rain, sun = r.uniform(0.001, 0.004), r.uniform(0, 0.005 if self.periods[n][3] == 'TR' else 0.001)
            if not river:
                sun = rain + r.uniform(0, 0.006)
            lines.append([rain, sun * self.evaporates, 0., r.choice([0, 0, 0.1]) * self.water if n else 0.] +
                         ([floor, self.outlet + 30] if n and self.periods[n][3] == 'SS' else []))
        self.package('LAK', *lines)

    def place_lake(self):
        """Before the other packages: its cells take no part in the flow of ground water."""
        r = self.r
        middle = self.columns // 2
        self.lake_columns = middle - r.randint(1, 2), middle + r.randint(1, 2)
        inside = [(i, c) for i, c in self.river if self.lake_columns[0] <= c <= self.lake_columns[1]]
        self.lake_row = inside[len(inside) // 2][0]
        self.lake_half = max([1] + [abs(i - self.lake_row) for i, _ in inside])
        level = min(self.top[i][c] for i, c in inside) - 1
        for i, c in self.everywhere():
            if self.lake_columns[0] <= c <= self.lake_columns[1] and abs(i - self.lake_row) <= self.lake_half:
                self.ibound[0][i][c] = 0
        self.outlet = level - 0.5

    def mnw2(self, count=None):
        """Wells with every kind of loss, limit, pump and screen."""
        r = self.r
        count = count or r.randint(2, 20)
        rate = -self.water * r.uniform(0.1, 0.6) / count
        lines, periods, in_use, total = [], [[] for _ in self.periods], [], rate
        for n, (i, c) in enumerate(self.somewhere(count)):
            loss = r.choice(['NONE', 'THIEM', 'SKIN', 'GENERAL', 'SPECIFYCWC'])
            first = r.randint(1, self.layers)
            last = first if loss == 'NONE' else r.randint(first, self.layers)
            rate = self.supply(total, i, c, first, last)
            limit, pump = r.random() < 0.4, r.random() < 0.25
            part = loss in ('THIEM', 'SKIN', 'GENERAL') and r.random() < 0.2
            screen = loss in ('THIEM', 'SKIN', 'GENERAL') and not part and r.random() < 0.25
            level = self.top[i][c]
            low = self.bottom[last - 1][i][c]
            lines += [[f'W{n}', -1 if screen else last - first + 1], [loss, 0, int(limit), int(part), 2 * int(pump)]]
            lines += {'NONE': [], 'THIEM': [[0.15]], 'SKIN': [[0.15, 0.5, r.choice([0.5, 2., 20.])]],
                      'GENERAL': [[0.15, 1e-4, 1e-8, 2.]], 'SPECIFYCWC': [[10 ** r.uniform(1, 3)]]}[loss]
            if screen:
                end = low + r.uniform(0, 0.5) * self.thickness(last - 1, i, c)
                lines.append([(self.top if first == 1 else self.bottom[first - 2])[i][c] - r.uniform(0, 2), end, i + 1, c + 1])
            else:
                lines += [[layer, i + 1, c + 1] + [r.uniform(0.3, 1)] * part for layer in range(first, last + 1)]
            if limit:
                lines.append([r.uniform(low + 1, level - 1), 1, abs(rate) / 10, abs(rate) / 5] if r.random() < 0.3 else
                             [r.uniform(low + 1, level - 1), 0])
            if pump:
                depth = level - low
                lines += [[level + 10, 10 + depth, 12., 0.01], [10 + depth * 0.7, abs(rate) * 0.4],
                          [10 + depth * 0.4, abs(rate) * 0.8]]
            for p, period in enumerate(periods):
                wanted = r.choice([rate, rate, 0, -rate / 2 if not pump else rate]) if p else rate
                if p == 0 and not pump and r.random() < 0.15:
                    wanted = 0.  # an old well without a pump
                period.append([f'W{n}', wanted] + [1.] * pump)
        for period in periods:
            in_use += [len(period), *period]
        self.package('MNW2', [count, 51, 0], *lines, *in_use)

    def mnw1(self):
        r = self.r
        count = r.randint(2, 12)
        rate = -self.water * r.uniform(0.1, 0.6) / count
        lines = []
        for n, (i, c) in enumerate(self.somewhere(count)):
            first = r.randint(1, self.layers)
            last = r.randint(first, self.layers)
            wanted = self.supply(rate, i, c, first, last)
            limit = r.uniform(self.bottom[last - 1][i][c] + 1, self.top[i][c] - 1)
            cut = ' %CUT: 50 80' if r.random() < 0.2 else ''
            for layer in range(first, last + 1):
                more = f' 0.15 {text(r.uniform(0, 3))} ' + ('MN' if layer > first else f'{text(limit)} ZONE SITE:W{n}{cut}')
                lines.append(f'{layer} {i + 1} {c + 1} {text(wanted if layer == first else 0.)} -1{more}')
        self.package('MNW1', [count * self.layers, 51, 1, 500, 'REF: 1'], 'SKIN', len(lines), *lines,
                     *[-1] * (len(self.periods) - 1))

    def sub(self, thick):
        """Beds of clay in some of the layers, thick or thin; they are as old as the heads at the start."""
        r = self.r
        layers = sorted(r.sample(range(1, self.layers + 1), r.randint(1, min(2, self.layers))))
        count = len(layers)
        lines = [[51, 0, 0 if thick else count, count if thick else 0, int(thick), r.choice([5, 10, 20]), 0., 1., 0, 0, 0],
                 layers]
        elastic = 10 ** r.uniform(-5.3, -4.5)
        crushed = elastic * r.choice([20, 100])
        if thick:
            lines += [self.array(r.choice([1., 2., 5.])) for _ in layers]
            lines.append([10 ** r.uniform(-6, -3.5), elastic, crushed])
            for layer in layers:
                head = self.start[layer - 1]
                lines += [self.array(head), self.array([[h - r.choice([0, 0, 1]) for h in row] for row in head]),
                          self.array(0.), self.array(r.uniform(2, 12)), self.array(1)]
        else:
            for layer in layers:
                lines += [self.array(self.start[layer - 1]), self.array(elastic * 5), self.array(crushed * 5), self.array(0.)]
        self.package('SUB', *lines)


HCLOSE = 1e-4


def text(value):
    """Numbers as a user would write them."""
    if isinstance(value, (list, tuple)):
        return ' '.join(map(text, value))
    return f'{value:.7g}' if isinstance(value, float) else str(value)


# ---- Kinds ----

def valley(flow):
    """Two to five water-table layers below a valley."""
    def build(m):
        m.land(m.r.randint(2, 5))
        flow(m)
        m.rch(), m.riv(), m.springs()
        if m.r.random() < 0.7:
            m.wel()
    return build


def hills(m):
    """Rain on hills, thin ground, and no way out but at their foot."""
    r = m.r
    m.layers, m.rows, m.columns = r.choice([1, 1, 2, 3]), r.randint(3, 21), r.randint(10, 39)
    m.width, slope, thickness = r.choice([20., 50., 100., 250.]), 10 ** r.uniform(-2.7, -0.7), 10 ** r.uniform(0.7, 1.8)

    def uneven(size):
        waves = [(r.uniform(.2, .9), r.uniform(.2, .9), r.uniform(0, 6)) for _ in range(3)]
        return [[size * sum(math.sin(a * i + b * c + d) for a, b, d in waves) for c in range(m.columns)] for i in range(m.rows)]

    bumps, depth, ground = uneven(min(2, 40 * slope)), uneven(0.2), uneven(r.uniform(0, 0.8))
    m.top = [[20 + slope * m.width * (m.columns - c + 0.3 * abs(i - m.rows / 2)) + bumps[i][c] for c in range(m.columns)]
             for i in range(m.rows)]
    m.bottom = [[[m.top[i][c] - thickness * math.exp(depth[i][c]) * (n + 1) / m.layers for c in range(m.columns)]
                 for i in range(m.rows)] for n in range(m.layers)]
    k = 10 ** r.uniform(-1, 1.7)
    m.k = [[[k * math.exp(x) for x in row] for row in ground]] * m.layers
    m.kv = [[[x / 10 for x in row] for row in layer] for layer in m.k]
    m.transient, m.sy, m.ss = r.random() < 0.5, 0.15, 1e-5
    m.periods = [r.choice([(300., 10, 1., 'TR'), (3650., 1, 1., 'TR')]) if m.transient else (1., 1, 1., 'SS')]
    m.ibound = [[[1] * m.columns for _ in range(m.rows)] for _ in range(m.layers)]
    highest, lowest = max(map(max, m.top)), min(map(min, m.bottom[-1]))
    flat = r.choice([None, highest] if m.transient else [None, highest, lowest - 1])  # a guess below the ground is but a guess
    m.start = [[[h if flat is None else flat for h in row] for row in m.top]] * m.layers
    m.rain, m.all_wet = 10 ** r.uniform(-3.7, -2.6), True
    m.water = m.rain * m.width ** 2 * m.rows * m.columns
    m.lpf(means=[0]), m.rch()
    m.package('DRN', [m.rows, 51], *m.each_period([[1, i + 1, m.columns, m.top[i][-1] - min(thickness / 10, 1.5), 300.]
                                                   for i in range(m.rows)]))


def river(*channels):
    """A river that gives and takes water, and can run dry."""
    def build(m):
        m.land(m.r.randint(1, 2), rows=m.r.randint(5, 12), drop=m.r.uniform(0.05, 0.5))
        m.lpf(m.r.randint(0, 1))
        m.rch(), m.ghb(), m.drain_hills(), m.sfr(channels)
        if m.r.random() < 0.5:
            m.wel(0.5)
    return build


def lakes(m):
    m.land(m.r.randint(2, 3), rows=m.r.randint(7, 12), drop=m.r.uniform(0.05, 0.5))
    m.place_lake()
    m.lpf(m.r.randint(0, 1))
    m.rch(), m.ghb(), m.drain_hills(), m.lak(), m.sfr([0, 1, 3, 4], lake=True)


def quarry(m):
    """A lake that loses more than the rain brings, above ground that may not give that."""
    m.land(m.r.randint(2, 4), rows=m.r.randint(7, 12), drop=m.r.uniform(0.05, 0.5))
    m.rain /= m.r.choice([1, 5, 20])
    m.place_lake()
    m.lpf(m.r.randint(1, m.layers))
    m.rch(), m.ghb(), m.springs(), m.lak(river=False)


def wells(package):
    def build(m):
        m.land(m.r.randint(1, 5), rows=m.r.randint(5, 15))
        m.lpf(m.r.randint(0, min(m.layers, 2)))
        m.rch(), m.riv(), m.springs()
        package(m)
    return build


def clay(m):
    """Pumping from sand with thick beds of clay."""
    m.land(m.r.randint(1, 3), rows=m.r.choice([1, 7, 12]), transient=True)
    m.lpf(m.r.randint(0, 1))
    m.rch(), m.riv(), m.springs(), m.sub(True), m.wel(m.r.uniform(0.3, 1.5))


def plants(m):
    m.land(m.r.randint(1, 3))
    m.lpf(m.r.randint(0, m.layers))
    m.rch(), m.riv(), m.plants(), m.drain_hills()


def everyday(m):
    """Three to nine packages."""
    m.land(m.r.randint(1, 4), rows=m.r.randint(6, 20), transient=m.r.random() < 0.8)
    m.lpf(m.r.randint(0, m.layers))
    m.rch()
    m.r.choice([m.riv, lambda: m.sfr([0, 1, 3, 4])])()
    m.drain_hills()
    more = [m.wel, m.ghb, m.plants, m.hfb, m.mnw2]
    if m.transient:
        more.append(lambda: m.sub(m.r.random() < 0.5))
    for package in m.r.sample(more, m.r.randint(1, len(more))):
        package()


KINDS = {
    'lpf': valley(Model.lpf),
    'huf': valley(Model.huf),
    'bcf': valley(Model.bcf),
    'wetting': valley(lambda m: m.lpf(wetting=True)),
    'hills': hills,
    'river-0': river(0),
    'river-3': river(3),
    'river-4': river(4),
    'river-mixed': river(0, 1, 2, 3, 4),
    'lakes': lakes,
    'quarry': quarry,
    'mnw2': wells(Model.mnw2),
    'mnw1': wells(Model.mnw1),
    'clay': clay,
    'plants': plants,
    'everyday': everyday,
}
