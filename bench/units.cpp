// An iteration of a model whose aquifer is made of units, against the same model of layers: what it takes to put the flow equation
// together. Eight units cut across five layers.
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "driver/global.h"
#include "driver/phases.h"
#include "side.h"

namespace {

constexpr int SIDE = 300, LAYERS = 5, UNITS = 8;

std::string constant(double value) { return "CONSTANT " + std::to_string(value) + "\n"; }

std::string byLayer(int first, int others = 0) {  // the flag of the first layers, then that of the others
  std::string line;
  for (int k = 1; k <= LAYERS; ++k) line += k <= first ? "1 " : std::to_string(others) + " ";
  return line + "\n";
}

std::string layersFile(int convertible) {
  std::string text = "0 -888 0\n" + byLayer(convertible) + byLayer(0) + byLayer(0, 1) + byLayer(0) + byLayer(0);
  for (int k = 1; k <= LAYERS; ++k) text += constant(5) + constant(.5) + constant(1e-5) + (k <= convertible ? constant(.1) : "");
  return text;
}

std::string unitsFile(int convertible) {
  std::string text = "0 -888 " + std::to_string(UNITS) + " 4 0 0\n" + byLayer(convertible) + byLayer(0);
  std::string clusters;
  for (int u = 0; u < UNITS; ++u) {
    const std::string name = "U" + std::to_string(u);
    text += name + "\n" + constant(100 - 100. / UNITS * u) + constant(100. / UNITS);
    clusters += name + " NONE ALL\n";
  }
  text += "ALL 1 0\n";
  for (const char* parameter : {"P1 HK 5", "P2 VK .5", "P3 SS 1e-5", "P4 SY .1"})
    text += parameter + std::string(" ") + std::to_string(UNITS) + "\n" + clusters;
  return text;
}

// What is written to the screen in its life is not seen.
struct Silence {
  int screen = dup(1);
  Silence() { if (!std::freopen("screen.txt", "w", stdout)) std::abort(); }
  ~Silence() {
    std::fflush(stdout);
    dup2(screen, 1);
    close(screen);
  }
};

// A model at the beginning of its first time step.
struct Started {
  Units units;
  Run run{units};
  Started(const std::string& type, const std::string& text) {
    const Silence silence;
    const auto write = [](const std::string& name, const std::string& content) { std::ofstream(name) << content; };
    std::string layers, heads, active;
    for (int k = 1; k <= LAYERS; ++k) layers += constant(100 - 20 * k), heads += constant(95), active += "CONSTANT 1\n";
    const std::string size = std::to_string(SIDE);
    write("units.dis", std::to_string(LAYERS) + " " + size + " " + size + " 1 4 2\n" + byLayer(0) + constant(50) + constant(50) +
                           constant(100) + layers + "10 1 1 TR\n");
    write("units.bas", "FREE\n" + active + "-999\n" + heads);
    write("units.pcg", "10 10 1\n.01 1 1 2 0 1 1\n");
    write("units.flow", text);
    write("units.nam", "LIST 10 units.lst\nDIS 11 units.dis\nBAS6 12 units.bas\nPCG 13 units.pcg\n" + type + " 14 units.flow\n");
    run.names.path = "units.nam";
    UERRFILEOPEN(units);
    units.open(Units::NAMEUNIT, "units.nam", Form::Formatted, Status::Old, Action::Read);
    define(run);
    run.pass = std::make_unique<Pass>(run, 1);
    preparePass(run);
    run.pass->time.KPER = run.pass->time.KSTP = 1;
    preparePeriod(run);
    advance(run);
  }
};

void moveWaterTable(Flow& flow) {  // as a solver does
  for (double& h : flow.HNEW.layer(1)) h -= .001;
}

}  // namespace

int main() {
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / "bench-units";
  std::filesystem::create_directories(folder);
  std::filesystem::current_path(folder);
  const struct { const char* what; int convertible; double atLeast; } cases[] = {
      {"all layers confined", 0, .8}, {"the upper layer convertible", 1, .25}, {"all layers convertible", LAYERS, .2}};
  for (const auto& [what, convertible, atLeast] : cases) {
    Started units("HUF2", unitsFile(convertible)), layers("LPF", layersFile(convertible));
    Run &u = units.run, &l = layers.run;
    SideBySide([&] { moveWaterTable(u.pass->flow), u.pass->flowPackage->formulate(u.pass->time, u.pass->flow, u.units); },
               [&] { moveWaterTable(l.pass->flow), l.pass->flowPackage->formulate(l.pass->time, l.pass->flow, l.units); })
        .print(what, LAYERS * SIDE * SIDE, atLeast);
  }
  std::filesystem::remove_all(folder);
}
