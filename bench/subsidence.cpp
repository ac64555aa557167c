// What clay adds to an outer iteration: a million nodes in thick beds of SUB, and the stresses of SWT in a million cells.
#include <unistd.h>

#include <ctime>
#include <cstdio>
#include <filesystem>
#include <string>

#include "driver/phases.h"
#include "solvers/pcg.h"
#include "stress/ghb.h"
#include "stress/wel.h"
#include "subsidence/sub.h"
#include "subsidence/swt.h"

namespace {

void write(const char* name, const std::string& text) {
  std::FILE* file = std::fopen(name, "w");
  std::fputs(text.c_str(), file);
  std::fclose(file);
}

std::string often(int count, const std::string& text) {
  std::string all;
  for (int n = 0; n < count; ++n) all += text;
  return all;
}

double now() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

struct Seconds { double clay = 0, rest = 0; };  // of an outer iteration

// Ten years of a model with wells in the middle, and clay in each layer.
template <class Clay>
Seconds measure(int layers, int rows, int columns, const std::string& package, const std::string& text, Clay clay) {
  const std::string size = std::to_string(layers) + " " + std::to_string(rows) + " " + std::to_string(columns);
  const std::string middle = std::to_string(rows / 2) + " " + std::to_string(columns / 2);
  write("m.nam", "LIST 10 m.lst\nDIS 11 dis\nBAS6 12 bas\nLPF 13 lpf\nPCG 14 pcg\nGHB 15 ghb\nWEL 16 wel\n" + package + " 17 clay\n");
  std::string bottoms;
  for (int k = 1; k <= layers; ++k) bottoms += "CONSTANT " + std::to_string(-20 * k) + "\n";
  write("dis", size + " 1 4 2\n" + often(layers, "0 ") + "\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\n" + bottoms + "3650 10 1 TR\n");
  write("bas", "FREE\n" + often(layers, "CONSTANT 1\n") + "-999\n" + often(layers, "CONSTANT -5\n"));
  write("lpf", "0 -888 0\n1 " + often(layers - 1, "0 ") + "\n" + often(layers, "0 ") + "\n" + often(layers, "1 ") + "\n" +
                   often(layers, "0 ") + "\n" + often(layers, "0 ") + "\nCONSTANT 10\nCONSTANT 1\nCONSTANT 1e-5\nCONSTANT .1\n" +
                   often(layers - 1, "CONSTANT 10\nCONSTANT 1\nCONSTANT 1e-5\n"));
  write("pcg", "100 30 1\n1e-4 1 1 0 2 1 1\n");
  write("ghb", "1 0\n1\n1 1 1 -5 1000\n");
  write("wel", "1 0\n1\n" + std::to_string(layers) + " " + middle + " -5000\n");
  write("clay", text);

  Units units;
  units.open(Units::NAMEUNIT, "m.nam", Form::Formatted, Status::Old, Action::Read);
  Run r(units);
  define(r);
  r.pass = std::make_unique<Pass>(r, 1);
  preparePass(r);
  Pass& p = *r.pass;
  int& KOUTER = p.flow.KOUTER;
  p.time.KPER = 1;
  preparePeriod(r);
  Seconds sum;
  int iterations = 0;
  for (p.time.KSTP = 1; p.time.KSTP <= 10; ++p.time.KSTP) {
    advance(r);
    bool closed = false;
    for (KOUTER = 1; !closed && KOUTER <= r.pcg->MXITER; ++KOUTER, ++iterations) {
      double start = now();
      p.flow.HCOEF.fill(0), p.flow.RIGHTSIDE.fill(0);
      p.flowPackage->formulate(p.time, p.flow, units);
      GWF1WEL6FM(*p.wel, p.flow);
      GWF1GHB6FM(*p.ghb, p.flow);
      sum.rest += now() - start, start = now();
      clay(r, p);
      sum.clay += now() - start, start = now();
      const SolveRequest heads{p.flow.HNEW, p.flow.RIGHTSIDE, KOUTER, r.pcg->HCLOSE, r.pcg->RCLOSE, 2};
      closed = r.pcg->solve(heads, r.grid, p.time, p.flow, units) == Solved::Closed;
      sum.rest += now() - start;
    }
    accountFlows(r);
  }
  return {sum.clay / iterations, sum.rest / iterations};
}

}  // namespace

int main() {
  const auto folder = std::filesystem::temp_directory_path() / ("subsidence-" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  std::filesystem::current_path(folder);

  const std::string beds = "CONSTANT -5\nCONSTANT -8\nCONSTANT 0\nCONSTANT 3\nCONSTANT 1\n";
  const Seconds sub = measure(1, 200, 250, "SUB", "0 0 0 1 1 20 0 1 0 0 0\n1\nCONSTANT 1\n1e-5 1e-5 1e-4\n" + beds,
                              [](Run& r, Pass& p) { GWF1SUB1FM(*p.sub, *r.pcg, r.grid, p.time, p.flow); });
  std::printf("SUB, %d nodes: %.1f ms (about 10 wanted)\n", 200 * 250 * 20, 1e3 * sub.clay);

  const std::string stresses = "CONSTANT 0\nCONSTANT 1.7\nCONSTANT 2\n";
  const std::string clay = "CONSTANT 5\nCONSTANT .01\nCONSTANT .1\nCONSTANT 1\nCONSTANT 0\n";
  const Seconds swt = measure(5, 400, 500, "SWT",
                              "0 0 5 0 0 1 0\n1 2 3 4 5\n0 0 0 0 0 0 0 0 0 0\n" + stresses + often(5, clay) + often(5, "CONSTANT 0\n"),
                              [](Run& r, Pass& p) { GWF1SWT1FM(*p.swt, r.grid, p.time, p.flow); });
  std::printf("SWT, %d cells: %.1f ms beside %.1f ms for the rest of the iteration: %.2f of it (0.10 or less wanted)\n",
              5 * 400 * 500, 1e3 * swt.clay, 1e3 * swt.rest, swt.clay / swt.rest);
  std::filesystem::remove_all(folder);
}
