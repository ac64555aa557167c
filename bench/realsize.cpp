// Where do the time and the memory of a large model go? Runs a plain of 5 million cells with all boundary packages and
// saves heads and cell-by-cell flows in every time step; then models that differ from it in one thing.
//
// usage: bench-realsize [columns rows layers]     needs 4 GB of disk while it runs

// The functions of the driver are the phases of a run. The compiler calls the functions __cyg_profile_... below when one
// of this file begins or ends (see CMakeLists.txt), so the driver itself needn't know that it is watched.
#include "../src/driver/budget.cpp"
#include "../src/driver/define.cpp"
#include "../src/driver/pass.cpp"
#include "../src/driver/period.cpp"
#include "../src/driver/simulate.cpp"
#include "../src/driver/step.cpp"

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "plain.h"

#define UNWATCHED __attribute__((no_instrument_function))

namespace {

struct Phase {
  std::vector<void*> functions;
  double seconds = 0;
};
template <class... Function>
UNWATCHED Phase phase(Function*... functions) { return {{reinterpret_cast<void*>(functions)...}}; }

// Packages have functions of the same names.
void (*const equations)(Run&, Pass&) = formulate;
void (*const budgets)(Run&) = accountFlows;
std::vector<Phase> phases = {phase(define, preparePass, preparePeriod), phase(advance, equations), phase(improveHeads),
                             phase(budgets), phase(simulate, runStep)};  // the last one: what isn't in the others
std::vector<Phase*> running;  // the innermost last
bool watching = false;

double seconds(const timeval& t) { return static_cast<double>(t.tv_sec) + 1e-6 * static_cast<double>(t.tv_usec); }

// Time of the processor, as other work on the machine doesn't count, and without that of the system.
UNWATCHED void charge() {
  static double last = 0;
  rusage use;
  getrusage(RUSAGE_SELF, &use);
  if (!running.empty()) running.back()->seconds += seconds(use.ru_utime) - last;
  last = seconds(use.ru_utime);
}
UNWATCHED Phase* phaseOf(void* function) {
  if (!watching) return nullptr;
  for (Phase& p : phases)
    if (std::find(p.functions.begin(), p.functions.end(), function) != p.functions.end()) return &p;
  return nullptr;
}

}  // namespace

extern "C" UNWATCHED void __cyg_profile_func_enter(void* function, void*) {
  Phase* p = phaseOf(function);
  if (!p) return;
  charge();
  running.push_back(p);
}
extern "C" UNWATCHED void __cyg_profile_func_exit(void* function, void*) {
  if (!phaseOf(function)) return;
  charge();
  running.pop_back();
}

namespace {

// In a process of its own, whose memory is empty when it begins.
template <class Work>
rusage apart(Work work) {
  std::fflush(stdout);
  const pid_t child = fork();
  if (child == 0) {
    work();
    std::fflush(stdout);
    _exit(0);
  }
  int status = 0;
  rusage use;
  wait4(child, &status, 0, &use);
  if (status != 0) std::exit(1);  // it has told why
  return use;
}

// Each model runs twice, and the smaller number counts: it was disturbed less.
void measure(const char* what, Plain plain) {
  apart([&] { plain.write(); });
  std::vector<double> best(phases.size() + 1, 1e30);  // of the phases, then of the system
  double bytes = 0;
  for (int round = 0; round < 2; ++round) {
    const rusage use = apart([] {
      if (!std::freopen("screen.txt", "w", stdout)) return;
      watching = true;
      Units units;
      simulate("plain.nam", units);
      std::ofstream times("times.txt");
      for (const Phase& p : phases) times << p.seconds << ' ';
    });
    std::ifstream times("times.txt");
    for (double& b : best) {
      double time = seconds(use.ru_stime);
      times >> time;
      b = std::min(b, time);
    }
    bytes = 1024 * static_cast<double>(use.ru_maxrss);
  }
  std::printf("%-34s", what);
  for (double b : best) std::printf("%10.1f", b);
  std::printf("%10.0f\n", bytes / plain.columns / plain.rows / plain.layers);
}

}  // namespace

int main(int argc, char** argv) {
  const auto size = [&](int n, int usual) { return argc == 4 ? std::atoi(argv[n]) : usual; };
  const Plain plain(size(1, 1000), size(2, 1000), size(3, 5));
  const auto folder = std::filesystem::temp_directory_path() / ("realsize-" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  std::filesystem::current_path(folder);

  std::printf("%d cells: seconds of processor time, bytes of memory for a cell\n%34s",
              plain.columns * plain.rows * plain.layers, "");
  for (const char* column : {"read", "formulate", "solve", "budgets", "rest", "system", "bytes"})
    std::printf("%10s", column);
  std::printf("\n");

  measure("all packages", plain);
  const auto with = [&](const char* what, auto change) {
    Plain other = plain;
    change(other);
    measure(what, other);
  };
  with("BCF6 in place of LPF", [](Plain& p) { p.bcf = true; });
  with("all layers convertible", [](Plain& p) { p.convertible = p.layers; });
  with("SIP in place of PCG", [](Plain& p) { p.solver = "SIP", p.settings = "1000 5\n1. 0.001 0 0.001 0\n"; });
  with("canals in place of all boundaries", [](Plain& p) { p.boundaries = false; });
  with("heads alone are saved", [](Plain& p) { p.saveFlows = false; });
  with("flows are saved as full arrays", [](Plain& p) { p.compact = false; });
  with("all input in the listing", [](Plain& p) { p.print = true; });
  with("the same cells in one layer", [](Plain& p) { p.columns *= p.layers, p.layers = 1; });
  with("one layer, canals", [](Plain& p) { p.columns *= p.layers, p.layers = 1, p.boundaries = false; });

  std::filesystem::remove_all(folder);
}
