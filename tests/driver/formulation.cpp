#include <filesystem>

#include "driver/phases.h"
#include "files.h"
#include "subsidence/sub.h"
#include "surface/lak.h"
#include "surface/sfr.h"

// Packages can be asked for their equations again in the same iteration. For the same heads they give the same: only what they
// learn once an iteration leads on.

namespace fs = std::filesystem;

namespace {

void streams(Run& r) { GWF1SFR2FM(*r.pass->sfr, r.grid, r.pass->time, r.pass->flow); }
void lakes(Run& r) {
  streams(r);
  GWF1LAK3FM(*r.pass->lak, r.pass->sfr.get(), r.grid, r.pass->time, r.pass->flow);
}
void clay(Run& r) {
  r.pass->time.SSFLAG[1] = 0;
  r.pass->time.DELT = 1;
  r.pass->sub->DBRELAX = 0.5;  // its heads go on from one iteration to the next
  GWF1SUB1FM(*r.pass->sub, r.grid, r.pass->time, r.pass->flow);
}

const struct { const char* example; void (*formulate)(Run&); void (*learn)(Run&); } cases[] = {
    {"creek", streams, [](Run& r) { learn(*r.pass->sfr, r.pass->flow, r.units); }},
    {"wadi", streams, [](Run& r) { learn(*r.pass->sfr, r.pass->flow, r.units); }},
    {"lake", lakes, [](Run& r) {
       learn(*r.pass->sfr, r.pass->flow, r.units);
       learn(*r.pass->lak, r.pass->sfr.get());
     }},
    {"bowl", clay, [](Run& r) { learn(*r.pass->sub, nullptr); }},
};

void tryAgain(const fs::path& example, void (*formulate)(Run&), void (*learn)(Run&)) {
  const std::string name = example.filename().string();
  Units units;
  units.open(Units::NAMEUNIT, name + ".nam", Form::Formatted, Status::Old, Action::Read);
  Run r(units);
  define(r);
  r.pass = std::make_unique<Pass>(r, 1);
  preparePass(r);
  Flow& flow = r.pass->flow;
  r.pass->time.KPER = r.pass->time.KSTP = 1;
  preparePeriod(r);
  advance(r);
  const auto equations = [&] {
    flow.HCOEF.fill(0), flow.RIGHTSIDE.fill(0);
    formulate(r);
    return std::pair(flow.HCOEF, flow.RIGHTSIDE);
  };
  const Cells<double> start = flow.HNEW;
  for (flow.KOUTER = 1; flow.KOUTER <= 40; ++flow.KOUTER) {  // the heads go up and down
    for (int n = 0; n < r.grid.nodes(); ++n) flow.HNEW[n] = start[n] + 3 * std::sin(flow.KOUTER) + 1e-3 * n;
    const auto [HCOEF, RIGHTSIDE] = equations();
    const auto [HCOEFagain, RIGHTSIDEagain] = equations();
    EXPECT_TRUE(std::ranges::equal(HCOEF.all(), HCOEFagain.all())) << name << flow.KOUTER;
    EXPECT_TRUE(std::ranges::equal(RIGHTSIDE.all(), RIGHTSIDEagain.all())) << name << flow.KOUTER;
    learn(r);
  }
  units.closeAll();
}

}  // namespace

TEST(Formulation, GivesTheSameAgain) {
  const fs::path home = fs::current_path();
  for (const auto& c : cases) {
    const fs::path folder = fs::path(BUILD_DIR) / "test-files" / (std::string("again-") + c.example);
    fs::remove_all(folder);
    fs::copy(fs::path(SOURCE_DIR) / "examples" / c.example, folder, fs::copy_options::recursive);
    fs::current_path(folder);
    tryAgain(c.example, c.formulate, c.learn);
  }
  fs::current_path(home);
}
