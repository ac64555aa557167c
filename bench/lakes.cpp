// What streams and lakes add to the flow solution of a large model: 20,000 reaches in 2,000 segments, and 200 lakes
// between them, over 96,000 cells, for 100 time steps.
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <string>

#include "driver/phases.h"
#include "solvers/pcg.h"
#include "stress/ghb.h"
#include "stress/rch.h"
#include "surface/lak.h"
#include "surface/sfr.h"

namespace {

// The land is made of 20 · 10 valleys, each 12 columns wide and 20 rows long. In each of them five segments run into a
// lake of 5 · 4 cells, one behind the other, and five run on from there.
constexpr int columns = 240, rows = 200, across = 20, valleys = 200;
struct Cell { int row, column; };
// Valleys count from 0, row by row of the map; rows and columns within them from 1. Row 3, column
// 4 of valley 23 is row 23, column 40 of the grid.
Cell inValley(int valley, int row, int column) { return {valley / across * 20 + row, valley % across * 12 + column}; }

// Owns one input file of the model. The file is complete only when the Deck is gone, so a
// temporary Deck writes and closes within one statement.
class Deck {
 public:
  explicit Deck(const char* name) : file(std::fopen(name, "w")) {}
  ~Deck() { std::fclose(file); }
  template <class... Values>
  void put(const char* format, Values... values) { std::fprintf(file, format, values...); }
  template <class Value>
  void array(Value value) {
    put("INTERNAL 1 (FREE) -1\n");
    // Lines of 40 numbers; as 240 is a multiple of 40, each row of the grid ends with a full line.
    for (int i = 1; i <= rows; ++i)
      for (int j = 1; j <= columns; ++j) put(j % 40 == 0 ? "%d\n" : "%d ", value(i, j));
  }

 private:
  std::FILE* file;
};

// The inverse of inValley for cells under a lake: row 30, column 40 is row 10, column 4 of valley
// 23, which gives lake 24. Lakes count from 1, as 0 means no lake.
int lakeAt(int i, int j) {
  const int row = (i - 1) % 20 + 1, column = (j - 1) % 12 + 1;
  const bool covered = row >= 9 && row <= 12 && column >= 4 && column <= 8;
  return covered ? (i - 1) / 20 * across + (j - 1) / 12 + 1 : 0;
}

void writeStreams(const char* name) {
  Deck deck(name);
  deck.put("%d %d 0 0 86400. 1e-4 0 0\n", 100 * valleys, 10 * valleys);
  for (int v = 0; v < valleys; ++v)
    for (int s = 0; s < 10; ++s)
      for (int r = 1; r <= 10; ++r) {
        // The upper segments take rows 2 to 6 of the valley and the lower ones 14 to 18, which
        // leaves rows 9 to 12 to the lake.
        const Cell c = inValley(v, s < 5 ? s + 2 : s + 9, r);
        deck.put("1 %d %d %d %d 100.\n", c.row, c.column, 10 * v + s + 1, r);
      }
  for (int period = 0; period < 10; ++period) {
    deck.put("%d 1 1\n", 10 * valleys);
    for (int v = 0; v < valleys; ++v)
      for (int s = 0; s < 10; ++s) {
        const int n = 10 * v + s + 1;
        // Each segment falls by 0.5 to where the next begins. The fifth ends at 53.5, above the
        // lake's first stage of 51.5, and the sixth leaves the lake at 51, below it.
        const double top = s < 5 ? 56 - 0.5 * s : 53.5 - 0.5 * s;
        // A negative number stands for a lake. In valley 2, segment 25 runs into lake 3 (−3),
        // segment 26 comes from it, and segment 30 leads nowhere (0). Only the first segment of a
        // valley has inflow from outside, which changes with the period.
        deck.put("%d 1 %d %d %d. 0. 0.001 0. 0.03\n", n, s == 4 ? -v - 1 : s == 9 ? 0 : n + 1, s == 5 ? -v - 1 : 0,
                 s == 0 ? 2000 * (1 + (v + period) % 10) : 0);
        deck.put("0.1 0.5 %.1f 5.\n0.1 0.5 %.1f 5.\n", top, top - 0.5);
      }
  }
}

void writeModel() {
  Deck("lakes.nam").put("LIST 10 lakes.lst\nDIS 11 dis\nBAS6 12 bas\nLPF 13 lpf\nPCG 14 pcg\nGHB 15 ghb\nRCH 16 rch\n"
                        "SFR 17 sfr\nLAK 18 lak\nOC 19 oc\n");
  Deck dis("dis");
  dis.put("2 %d %d 10 4 2\n0 0\nCONSTANT 100.\nCONSTANT 100.\nCONSTANT 60.\nCONSTANT 48.\nCONSTANT 0.\n", rows, columns);
  for (int period = 0; period < 10; ++period) dis.put("300. 10 1. TR\n");
  Deck bas("bas");
  bas.put("FREE\n");
  // Cells of lakes must be inactive in the first layer; the aquifer goes on below them in the
  // second.
  bas.array([](int i, int j) { return lakeAt(i, j) == 0; });
  bas.put("CONSTANT 1\n-999.\nCONSTANT 52.\nCONSTANT 52.\n");
  Deck("lpf").put("0 -888. 0\n1 0\n0 0\n1. 1.\n0 0\n0 0\nCONSTANT 10.\nCONSTANT 1.\nCONSTANT 1.e-5\nCONSTANT 0.2\n"
                  "CONSTANT 10.\nCONSTANT 1.\nCONSTANT 1.e-5\n");
  Deck("pcg").put("100 30 1\n1.e-5 0.01 0.98 0 2 1 1.\n");
  Deck ghb("ghb");
  ghb.put("%d 0\n%d\n", rows, rows);
  for (int i = 1; i <= rows; ++i) ghb.put("2 %d 1 50. 100.\n", i);
  for (int period = 1; period < 10; ++period) ghb.put("-1\n");
  Deck rch("rch");
  rch.put("3 0\n");
  for (int period = 0; period < 10; ++period) rch.put("0\nCONSTANT 0.000%d\n", period);
  writeStreams("sfr");
  Deck lak("lak");
  lak.put("%d 0\n1.\n", valleys);
  for (int v = 0; v < valleys; ++v) lak.put("51.5\n");
  for (int period = 0; period < 10; ++period) {
    // The lakes' cells are read in the first period only; −1 keeps them, while rain and
    // evaporation are given anew each time.
    lak.put("%d 1 1\n", period == 0 ? 1 : -1);
    if (period == 0) {
      lak.array(lakeAt);
      lak.put("CONSTANT 0\nCONSTANT 0.05\nCONSTANT 0.\n0\n");
    }
    // Rain runs from 0 to 0.004 against evaporation of 0.002, so some lakes gain and others lose.
    for (int v = 0; v < valleys; ++v) lak.put("0.00%d 0.002 0. 0.\n", (v + period) % 5);
  }
  Deck("oc").put("HEAD PRINT FORMAT 0\n");
}

double now() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

}  // namespace

int main() {
  const auto folder = std::filesystem::temp_directory_path() / ("lakes-" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  // The name file lists its files without a folder, so they are looked for here.
  std::filesystem::current_path(folder);
  writeModel();

  Units units;
  units.open(Units::NAMEUNIT, "lakes.nam", Form::Formatted, Status::Old, Action::Read);
  Run r(units);
  define(r);
  r.pass = std::make_unique<Pass>(r, 1);
  preparePass(r);
  Pass& p = *r.pass;
  Time& time = p.time;
  // A reference, so that the packages see the number of the iteration in p.flow as the loop
  // counts.
  int& KOUTER = p.flow.KOUTER;
  double streams = 0, lakes = 0, solution = 0;
  int iterations = 0;
  for (time.KPER = 1; time.KPER <= time.NPER; ++time.KPER) {
    preparePeriod(r);
    for (time.KSTP = 1; time.KSTP <= time.NSTEP[time.KPER]; ++time.KSTP) {
      advance(r);
      bool closed = false;
      for (KOUTER = 1; !closed && KOUTER <= r.pcg->MXITER; ++KOUTER, ++iterations) {
        double start = now();
        // The packages add their terms to these arrays, so each iteration has to begin with zeros.
        p.flow.HCOEF.fill(0), p.flow.RIGHTSIDE.fill(0);
        p.flowPackage->formulate(time, p.flow, units);
        GWF1GHB6FM(*p.ghb, p.flow);
        GWF1RCH6FM(*p.rch, r.grid, p.flow);
        solution += now() - start, start = now();
        GWF1SFR2FM(*p.sfr, r.grid, time, p.flow);
        streams += now() - start, start = now();
        GWF1LAK3FM(*p.lak, p.sfr.get(), r.grid, time, p.flow);
        const bool rest = lakesAtRest(*p.lak, p.sfr.get(), r.pcg->HCLOSE);
        learn(*p.sfr, p.flow, units);
        learn(*p.lak, p.sfr.get(), p.flow, units);
        lakes += now() - start, start = now();
        const SolveRequest heads{p.flow.HNEW, p.flow.RIGHTSIDE, KOUTER, r.pcg->HCLOSE, r.pcg->RCLOSE, 2};
        // The solver stands to the left of && so that it runs even while the lakes are still
        // moving. The step ends only when both have come to rest.
        closed = r.pcg->solve(heads, r.grid, time, p.flow, units) == Solved::Closed && rest;
        solution += now() - start;
      }
      if (!closed) return std::puts("It didn't converge."), 1;
      accountFlows(r);
    }
  }
  std::printf("%zu reaches, %d lakes, %d cells: %d iterations in %d time steps\n", p.sfr->reaches.size(), p.lak->NLAKES,
              r.grid.nodes(), iterations, time.stepCount);
  // With 4 s for the solution, 0.5 s for streams and 0.3 s for lakes, the last number is 0.20.
  std::printf("  %.2f s for the solution, %.2f s for streams, %.2f s for lakes: %.2f of it (0.25 or less wanted)\n",
              solution, streams, lakes, (streams + lakes) / solution);
  std::filesystem::remove_all(folder);
}
