#include "surface/sfr.h"

#include <cmath>

#include "flow/plainflow.h"
#include "stress/strip.h"

namespace {

// A row of cells from 0 to 20, and the steps in which streams are read and routed.
struct Valley : Strip {
  PlainFlow aquifer{grid};
  std::unique_ptr<Sfr> sfr;

  explicit Valley(const std::string& input, double head = 0, int layers = 1) : Strip(9, layers, input) {
    for (int k = 0; k <= layers; ++k)
      for (int n = 0; n < grid.plane(); ++n) grid.BOTELEV.push_back(20 - 20 * k);
    grid.BOTINDEX = Numbered<int>(layers);
    for (int k = 1; k <= layers; ++k) grid.BOTINDEX[k] = k;
    flow.HNEW.fill(head);
    time.NPER = 2, time.SSFLAG = Numbered<int>(2, 1), time.DELT = 1;
  }
  void define() {
    sfr = GWF1SFR2AL(11, false, space, units);
    GWF1SFR2RPPA(*sfr, aquifer, false, grid, time, 1, flow, parameters, units);
  }
  void readPeriod() { GWF1SFR2RPSS(*sfr, grid, time, flow, parameters, units); }
  void formulate() {
    flow.HCOEF.fill(0), flow.RIGHTSIDE.fill(0);
    GWF1SFR2FM(*sfr, grid, time, flow, units);
  }
  void account(const BudgetSaving& saving = {}) {
    budget.startStep(saving);
    GWF1SFR2BD(*sfr, false, grid, time, flow, budget, units);
  }
  void run() { define(), readPeriod(), formulate(), account(); }
};

// A segment whose depth and width are given, on a bed that falls from 10.1 to 9.9 and lets no water through.
std::string segment(int NSEG, int SEGOUTTO, const std::string& source, const std::string& QINFLOW, const std::string& K = "0") {
  return std::to_string(NSEG) + " 0 " + std::to_string(SEGOUTTO) + " " + source + " " + QINFLOW + " 0 0 0\n" + K +
         " 1 10.1 1 1\n" + K + " 1 9.9 1 1\n";
}

}  // namespace

// Segment 1 carries 10; segment 2 is diverted from it, segment 3 gets what is left.
TEST(StreamflowRouting, DividesWater) {
  const struct { int IPRIOR; const char* request; double diverted, left; } cases[] = {
      {0, "4", 4, 6},  {0, "12", 10, 0},     {-1, "4", 4, 6}, {-1, "12", 0, 10},
      {-2, ".25", 2.5, 7.5}, {-3, "4", 6, 4}, {-3, "12", 0, 10}, {0, "-4", 0, 10},
  };
  for (const auto& c : cases) {
    Valley v("3 3 0 0 1 1e-6 0 0\n1 1 1 1 1 2\n1 1 2 2 1 2\n1 1 3 3 1 2\n3 0 0\n" + segment(1, 3, "0", "10") +
             segment(2, 0, "1 " + std::to_string(c.IPRIOR), c.request) + segment(3, 0, "0", "0"));
    v.run();
    EXPECT_NEAR(v.sfr->reaches[1].outflow, c.diverted, 1e-6) << c.IPRIOR << c.request;
    EXPECT_NEAR(v.sfr->reaches[2].outflow, c.left, 1e-6) << c.IPRIOR << c.request;
  }
}
