#!/usr/bin/env python3
"""Careless modellers: changes decks at random and runs them.

Whatever stands in a deck, a run ends with status 0 or 1 and a complete listing, says where the input is wrong, and
takes no more time and memory than the sizes in the deck explain. Case N is always the same one as long as the decks
are. Bad cases stay in the work folder.

usage: fuzz.py --programs PROGRAM ... --decks FOLDER ... [--first N] [--cases N] [--work FOLDER]
A deck is a folder with a name file; folders of decks will do, too.
"""
import argparse
import concurrent.futures
import os
import pathlib
import random
import re
import shutil
import subprocess
import sys
import time

CPU_SECONDS = 20
MEMORY_MB = 1000
FILE_MB = 5

WHOLE = b'''0 -1 1 2 3 4 5 7 10 11 12 20 30 31 50 51 99 100 999 1000 1001 32768 65536 1000000 99999999 999999999
    2147483647 -2147483647 -2147483648 2147483648 99999999999999999999'''.split()
REAL = b'''0. -0. .5 -1. 1. 2. 100. 1000. 1e-300 1e-30 1e-10 -1e-5 1e5 1e20 1e30 -1e30 1e38 1e39 1e150 -1e200 1e300
    -1e300 1e308 1e999 NaN Inf -inf'''.split()
OTHER = rb'''1D5 1.2.3 1e 0x10 1,000 3* 3*1 0*1 1000000000*1 ** / // , ; ' " '' # ! & ( ) () (1X) (I3) (F10.0) (A)
    (10F0) (FREE) (BINARY) (20I4) (10(10(10(10(F9.1))))) (999999999X) (9999F9999.99) %n%s CONSTANT INTERNAL EXTERNAL
    OPEN/CLOSE SFAC PARAMETER INSTANCES ALL NONE FREE XSECTION CHTOCH SS TR LIST GLOBAL DATA DATA(BINARY) REPLACE OLD
    AUX CBC NOPRINT PERIOD STEP PRINT SAVE HEAD BUDGET /dev/null /dev/zero /dev/full . .. ~'''.split()
OTHER += [b'', b'\0', b'\t', b'\r', b'\xff', b'x' * 300]


class Deck:
    """The name file, and the files that the model reads. `types` tells which package reads a file."""

    def __init__(self, folder):
        self.name = folder.name
        self.names = min(p.name for p in folder.glob('*.nam'))
        entries = self.entries(folder / self.names)
        for _, file, _ in [e for e in entries if e[0] == 'QSL']:  # transport has a name file of its own
            entries += [('QSL ' + type, file, rest) for type, file, rest in self.entries(folder / file)]
        self.types = {file: type for type, file, _ in entries}
        written = {file for type, file, rest in entries
                   if type in ('LIST', 'GLOBAL', 'QSL CLST') or 'REPLACE' in rest.upper()}
        written |= {'screen.txt', 'typed.txt', 'aqlxerr.p00', 'aquilex.bf'}
        self.files = {p.name: p.read_bytes() for p in sorted(folder.iterdir()) if p.is_file() and p.name not in written}

    @staticmethod
    def entries(names):
        text = names.read_text('latin-1') if names.is_file() else ''
        return [(type.upper(), file, rest)
                for type, file, rest in re.findall(r'(?m)^ *([^\s#]\S*) +\d+ +(\S+)(.*)', text)]


def decks_in(folders):
    for folder in map(pathlib.Path, folders):
        for f in [folder, *sorted(folder.iterdir())]:
            if f.is_dir() and any(f.glob('*.nam')):
                yield Deck(f)


# ---- Changes ----

class Changes:
    """Changes that are drawn from r; words and files of other decks come in, too."""

    def __init__(self, decks, r):
        self.decks, self.r = decks, r

    def deck(self, deck):
        files = dict(deck.files)
        listed = [name for name in files if name in deck.types]  # others can be results of an earlier run
        for _ in range(self.r.choice([1, 1, 1, 2, 3, 6])):
            name = self.r.choice(listed if listed and self.r.random() < 0.9 else sorted(files))
            if isinstance(files[name], bytes):
                change = self.r.choices([self.word, self.line, self.swap, self.file], [66, 22, 7, 5])[0]
                files[name] = change(files[name], deck.types.get(name))
        return files

    def odd(self, word):
        """Mostly a word of the same kind: others are found out early."""
        if self.r.random() < 0.8:
            if re.fullmatch(rb'[-+]?\d+', word):
                return self.r.choice(WHOLE)
            if re.fullmatch(rb'[-+]?[\d.]+([eEdD][-+]?\d+)?', word):
                return self.r.choice(REAL)
        return self.r.choice(WHOLE + REAL + OTHER)

    def near(self, word):
        """Another number that may well be meant: the run gets far with it."""
        try:
            if re.fullmatch(rb'\d+', word):
                return b'%d' % self.r.choice([0, 0, max(0, int(word) - 1), int(word) + 1, int(word) + 2])
            return b'%.4g' % (float(word) * self.r.choice([0, .01, .1, .5, .9, 1.1, 2, 10, 100, -1]))
        except ValueError:
            return self.odd(word)

    def word(self, text, _):
        lines = [m.span() for m in re.finditer(rb'.*\S.*', text)]
        if not lines:
            return text
        words = [m.span() for m in re.compile(rb'\S+').finditer(text, *self.r.choice(lines))]
        start, end = words[min(self.r.randrange(len(words)), self.r.randrange(len(words)))]  # comments stand at the end
        old = text[start:end]
        others = self.r.choice(list(self.r.choice(self.decks).files.values())).split() or [b'']
        new = self.r.choices([self.odd(old), self.near(old), self.r.choice(others), b'-' + old,
                              old + self.r.choice([b'0', b'000000', b'e9', b'e-9', b'.', b'x', b' ', b'\n'])],
                             [40, 30, 12, 9, 9])[0]
        return text[:start] + new + text[end:]

    def line(self, text, _):
        lines = text.splitlines(True)
        if not lines:
            return text
        n, m = self.r.randrange(len(lines)), self.r.randrange(len(lines))
        kind = self.r.randrange(5)
        if kind == 0:
            del lines[n]
        elif kind == 1:
            lines[n:n] = [lines[n]] * self.r.choice([1, 1, 2, 50])
        elif kind == 2:
            lines[n], lines[m] = lines[m], lines[n]
        elif kind == 3:
            lines[n] = lines[n][:self.r.randrange(len(lines[n]))] + self.r.choice([b'', b'\n'])
        else:
            del lines[n:]
        return b''.join(lines)

    def swap(self, text, type):
        """The file of the same package from another model."""
        others = [d.files[f] for d in self.decks for f, t in d.types.items() if t == type and f in d.files]
        return self.r.choice(others) if others else text

    def file(self, text, _):
        """None stands for a missing file, an empty tuple for a folder."""
        end = self.r.choice([b'\r\n', b'\r', b'\0', b'', b'\n\n', b'\t\n'])
        noise = self.r.randbytes(self.r.choice([1, 100, 100000]))
        return self.r.choice([None, (), b'', noise, text.replace(b'\n', end), text.rstrip(), text + text,
                              b'\n\n' + text])


# ---- Runs ----

class Run:
    """A run within limits. The sanitizers need address space without one."""

    def __init__(self, program, sanitized, names, folder):
        limits = f'ulimit -c 0 -t {CPU_SECONDS} -f {FILE_MB * 1024}; trap "" XFSZ; '
        if not sanitized:
            limits += f'ulimit -v {MEMORY_MB * 1024}; '
        # Leaks are for the tests to find: looking for them takes half the time.
        env = {**os.environ, 'ASAN_OPTIONS': f'max_allocation_size_mb={MEMORY_MB}:quarantine_size_mb=1:detect_leaks=0'}
        with open(folder / 'screen.txt', 'wb') as screen:
            p = subprocess.Popen(['bash', '-c', limits + 'exec "$0" "$1"', program, names], cwd=folder, env=env,
                                 stdin=subprocess.DEVNULL, stdout=screen, stderr=subprocess.STDOUT)
            _, status, usage = os.wait4(p.pid, 0)
            p.returncode = self.status = os.waitstatus_to_exitcode(status)
        self.memory = usage.ru_maxrss / 1024  # MB
        self.screen = (folder / 'screen.txt').read_text('latin-1')
        self.listing = self.read_listing(folder, names)

    @staticmethod
    def read_listing(folder, names):
        try:
            lines = (folder / names).read_text('latin-1').split('\n')
            first = next(line for line in lines if line.strip() and line[0] != '#')
            type, _, file = re.split(r'[\s,]+', first.strip())[:3]
            if type.upper() in ('LIST', 'GLOBAL') and (folder / file).is_file():
                return (folder / file).read_text('latin-1')
        except (OSError, StopIteration, ValueError):
            pass
        return ''

    def fault(self, long):
        """What is wrong with the run; nothing when all is well. `long` tells that the deck may ask for a long one."""
        report = re.search(r'.*(runtime error|Sanitizer: ).*', self.screen)
        if report:
            # A sanitizer can't throw std::bad_alloc: what the program says then is for its other build to show.
            memory = re.search('out-of-memory|allocation-size-too-big', self.screen)
            return '' if memory else report[0]
        if long and (self.status in (-9, -24) or self.memory > 250):
            return ''  # stopped by a limit; solvers keep a record of every iteration
        if self.status in (-9, -24) and re.search(r' MOVE +\d+ OF +\d{4,}; ', self.screen):
            return ''  # solute that hurries needs so many moves
        if self.status not in (0, 1):
            return f'status {self.status}'
        grid = re.search(r'(\d+) LAYERS +(\d+) ROWS +(\d+) COLUMNS', self.listing)
        if self.memory > 250 and (not grid or int(grid[1]) * int(grid[2]) * int(grid[3]) < 100000):
            return f'{self.memory:.0f} MB'
        if self.status == 0:
            return 'results that are no numbers' if re.search(r'(=|  ) *-?(NaN|Infinity)', self.listing) else ''
        if not self.tells_place():
            return 'no place of the fault'
        stop = re.search('Stopped while reading (.*)', self.screen)
        complete = not stop or not self.listing or self.listing.rstrip().endswith(stop[1])
        return '' if complete else 'an incomplete listing'

    def tells_place(self):
        if re.search(r'FILE "|ALLOCATION OF|did not converge|aqlxerr.p00|(?i:name file)', self.screen):
            return True
        return re.search(r'(?is)layer.*row|row.*layer|at the end of time step', self.listing[-600:])


def asks_for_long_run(deck, files):
    """Do the time steps or the solver's iterations have a number of many digits?"""
    types = ('DIS', 'SIP', 'DE4', 'SOR', 'PCG', 'GMG', 'PES')
    return any(text and deck.types.get(name) in types and re.search(rb'(?<!\S)\d{5,}(?!\S)', text)
               for name, text in files.items())


def main():
    options = argparse.ArgumentParser(usage=__doc__)
    options.add_argument('--programs', nargs='+', required=True)
    options.add_argument('--decks', nargs='+', required=True)
    options.add_argument('--first', type=int, default=int(time.time()))
    options.add_argument('--cases', type=int, default=10000)
    options.add_argument('--jobs', type=int, default=os.cpu_count())
    options.add_argument('--work', default='fuzz')
    o = options.parse_args()
    decks = list(decks_in(o.decks))
    programs = [pathlib.Path(p).resolve() for p in o.programs]
    sanitized = {p: b'__asan_init' in p.read_bytes() for p in programs}
    work = pathlib.Path(o.work).resolve()
    shutil.rmtree(work, ignore_errors=True)

    def faults(n):
        r = random.Random(n)
        deck = r.choice(decks)
        files = Changes(decks, r).deck(deck)
        long = asks_for_long_run(deck, files)
        for program in programs:
            folder = work / f'{n}-{programs.index(program)}'
            folder.mkdir(parents=True)
            for name, text in files.items():
                if text == ():
                    (folder / name).mkdir()
                elif text is not None:
                    (folder / name).write_bytes(text)
            fault = Run(program, sanitized[program], deck.names, folder).fault(long)
            if fault:
                yield f'{fault}\n    a change of {deck.name}: cd {folder} && {program} {deck.names}'
            else:
                shutil.rmtree(folder)

    print(f'Cases {o.first} to {o.first + o.cases - 1}, from {len(decks)} decks', flush=True)
    bad = 0
    with concurrent.futures.ThreadPoolExecutor(o.jobs) as pool:
        for found in pool.map(lambda n: list(faults(n)), range(o.first, o.first + o.cases)):
            bad += len(found)
            for fault in found:
                print(fault, flush=True)
    print(f'{bad} faults')
    return bad > 0


if __name__ == '__main__':
    sys.exit(main())
