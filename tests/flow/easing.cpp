#include "aquifer.h"
#include "flow/easing.h"
#include "flow/huf.h"

namespace {

constexpr double STEP = 3e-9;             // of heads: small beside TURN, in which conductances change by orders of magnitude
constexpr double TURN = 10 * EASED_TURN;  // in cells that are 10 high

// Sand on loam in two rows of four cells, each 10 thick. Below the sand are water tables, cells that are just getting full, and full ones;
// in the sand there are films.
struct SandOnLoam : Aquifer {
  Easing easing;

  explicit SandOnLoam(const std::string& LAYTYP = "1 1") : Aquifer(4, 2, {20, 10, 0}) {
    makeTransient();
    readLpf("0 -999 0\n" + LAYTYP + "\n0 0\n1 1\n0 0\n0 0\n"
            "CONSTANT 5\nCONSTANT .1\nCONSTANT 1E-5\nCONSTANT .2\nCONSTANT 1\nCONSTANT .02\nCONSTANT 1E-5\nCONSTANT .1\n");
    flow.HOLD.fill(15);
    flow.HNEW.fill(20);
    formulate(1);
    easing.fullRow = flow.CONDROW, easing.fullColumn = flow.CONDCOL;
    flow.easing = &easing;
    const double heads[] = {10.02, 12, 19, 21, 13, 10 + TURN * .4, 17, 10 + TURN * .2,
                            4, 10 - TURN * .4, 10.05, 14, 10 - TURN * .7, 6, 8, 10 + TURN * .6};
    for (int n = 0; n < 16; ++n) flow.HNEW[n] = heads[n];
  }
};

}  // namespace

TEST(Easing, ChangesWithHeads) {
  for (const auto& [LAYTYP, upstream] : {std::pair{"1 1", 1.}, {"1 1", 0.3}, {"1 1", 0.}, {"1 0", 0.}}) {
    SandOnLoam at(LAYTYP);
    at.easing.upstream = upstream;
    at.formulate(2);
    ConductanceChanges changes(at.grid);
    at.lpf->conductancesByHead(at.flow, changes.byHead, changes.byOtherHead);
    easeChanges(*at.lpf, at.flow, changes);
    for (int cell = 0; cell < 16; ++cell) {
      SandOnLoam above(LAYTYP), below(LAYTYP);
      for (SandOnLoam* moved : {&above, &below}) {
        moved->easing.upstream = upstream;
        moved->flow.HNEW[cell] += moved == &above ? STEP : -STEP;
        moved->formulate(2);
      }
      for (const Face face : FACES) {
        const auto expect = [&, LAYTYP = LAYTYP, upstream = upstream](int first, double change) {
          const double slope = (conductances(face, above.flow)[first] - conductances(face, below.flow)[first]) / (2 * STEP);
          EXPECT_NEAR(change, slope, 1e-5 * std::abs(slope) + 1e-5) << LAYTYP << ' ' << upstream << " cell " << cell << " face " << int(face);
        };
        expect(cell, changes.byHead[face][cell]);
        if (const int before = cell - stepTo(face, at.grid); before >= 0) expect(before, changes.byOtherHead[face][before]);
      }
    }
  }
}

// Rounding leaves many a head at the very top of its cell. Newton steps have to know there that little below it far more comes from above.
TEST(Easing, ChangesAtTheVeryTop) {
  SandOnLoam at, below;
  at.flow.HNEW[9] = 10, below.flow.HNEW[9] = 10 - STEP;
  at.formulate(2), below.formulate(2);
  ConductanceChanges changes(at.grid);
  at.lpf->conductancesByHead(at.flow, changes.byHead, changes.byOtherHead);
  easeChanges(*at.lpf, at.flow, changes);
  const double slope = (at.flow.CONDVERT[1] - below.flow.CONDVERT[1]) / STEP;
  EXPECT_NEAR(changes.byOtherHead[Face::Lower][1], slope, 1e-2 * std::abs(slope));
}

// Deep water downhill draws no water from a cell that has none, whatever mean stands between the two. Where a thousandth of the cell's height is
// full, that mean is what it was.
TEST(Easing, ThinWaterUphill) {
  for (const char* LAYAVG : {"0", "1", "2"})
    for (const double depth : {0.011, 1e-3, 1e-6, 5e-9}) {
      Aquifer a(2, 1, {20, 0});
      a.grid.BOTELEV[2] = 10;
      a.readLpf("0 -999 0\n1\n" + std::string(LAYAVG) + "\n1\n0\n0\nCONSTANT 5\nCONSTANT .1\n");
      a.flow.HNEW.fill(20);
      a.formulate(1);
      Easing easing, none;
      easing.fullRow = a.flow.CONDROW, easing.fullColumn = a.flow.CONDCOL;
      none.fullRow = none.fullColumn = a.grid.cells<Real>();
      const auto conductance = [&](Easing& by, double b) {
        a.flow.easing = &by;
        a.flow.HNEW[0] = 10 + b, a.flow.HNEW[1] = 8;
        a.formulate(2);
        return double{a.flow.CONDROW[0]};
      };
      const double mean = conductance(none, depth), C = conductance(easing, depth), most = easing.fullRow[0] * depth / 10 / EASED_THIN;
      EXPECT_NEAR(C, std::min(mean, most), 1e-6 * C) << LAYAVG << ' ' << depth;
      ConductanceChanges changes(a.grid);
      a.lpf->conductancesByHead(a.flow, changes.byHead, changes.byOtherHead);
      easeChanges(*a.lpf, a.flow, changes);
      const double slope = (conductance(easing, 1.001 * depth) - conductance(easing, 0.999 * depth)) / (0.002 * depth);
      EXPECT_NEAR(changes.byHead[Face::Right][0], slope, 1e-3 * slope) << LAYAVG << ' ' << depth;
    }
}

// Two cells in each of two layers, all with gravel in their upper quarter, and rock below.
struct GravelOnRock : Aquifer {
  Easing easing;
  std::unique_ptr<Huf> huf;

  explicit GravelOnRock(std::vector<double> heads) : Aquifer(2, 1, {20, 10, 0}) {
    huf = GWF1HUF2AL(files.input(11, "0 -999 4 4 0 0\n1 1\n0 0\n"
                                     "A\nCONSTANT 20\nCONSTANT 2.5\nB\nCONSTANT 17.5\nCONSTANT 7.5\n"
                                     "C\nCONSTANT 10\nCONSTANT 2.5\nD\nCONSTANT 7.5\nCONSTANT 7.5\nALL 1 0\n"
                                     "G HK 100 2\nA NONE ALL\nC NONE ALL\nGV VK 10 2\nA NONE ALL\nC NONE ALL\n"
                                     "R HK .01 2\nB NONE ALL\nD NONE ALL\nRV VK .001 2\nB NONE ALL\nD NONE ALL\n"),
                     grid, time, space, units);
    GWF1HUF2RPGD(*huf, parameters, units);
    flow.HNEW.fill(21);
    GWF1HUF2RPPA(*huf, time, parameters, flow, units);
    easing.fullRow = flow.CONDROW, easing.fullColumn = flow.CONDCOL;
    for (int n = 0; n < 4; ++n) flow.HNEW[n] = heads[static_cast<std::size_t>(n)];
  }
  void formulate(bool isEased) {
    flow.easing = isEased ? &easing : nullptr;
    GWF1HUF2FM(*huf, time, flow, units);
  }
};

// The units that lie in the upper half of a full cell resist, not the mean of all its rock.
TEST(Easing, UnitsInTheUpperHalf) {
  GravelOnRock a({19, 18, 15, 14}), eased({19, 18, 15, 14});
  a.formulate(false), eased.formulate(true);
  for (int n = 0; n < 2; ++n) EXPECT_NEAR(eased.flow.CONDVERT[n], a.flow.CONDVERT[n], 1e-9 * a.flow.CONDVERT[n]);
}

// Where the higher cell alone counts, a water table in its gravel lets through far more than one in the rock.
TEST(Easing, WaterTableInUnits) {
  for (const double h : {14., 18.}) {
    GravelOnRock at({h, 12, 15, 14}), above({h + STEP, 12, 15, 14}), below({h - STEP, 12, 15, 14});
    for (GravelOnRock* a : {&at, &above, &below}) a->easing.upstream = 1, a->formulate(true);
    EXPECT_NEAR(at.flow.CONDROW[0], h == 14 ? .01 * 4 : .01 * 7.5 + 100 * .5, 1e-6);
    ConductanceChanges changes(at.grid);
    at.huf->conductancesByHead(at.flow, changes.byHead, changes.byOtherHead);
    easeChanges(*at.huf, at.flow, changes);
    const double slope = (above.flow.CONDROW[0] - below.flow.CONDROW[0]) / (2 * STEP);
    EXPECT_NEAR(changes.byHead[Face::Right][0], slope, 1e-5 * slope + 1e-6);
  }
}

// What is taken from a cell fades out with its last water, a thousandth of its height, and the equation knows by how much. Storage and
// what comes from above or seeps down don't.
TEST(Easing, WithdrawalsFadeOut) {
  struct Water {
    double Q, slope;  // what comes into the cell, and what that changes with its head
  };
  struct Case {
    const char* what;
    double depth, well, drain;  // the drain lies at the bottom and has this conductance
    double part;                // of what they take
  };
  for (const Case& c : std::initializer_list<Case>{{"deep enough", 0.011, -2, 0, 1},
                                                   {"a well", 0.004, -2, 0, 0.4},
                                                   {"a drain", 0.004, 0, 300, 0.4},
                                                   {"both", 0.001, -2, 300, 0.1},
                                                   {"more comes in", 0.004, 2, 300, 1}})
    for (const int layer : {1, 2}) {
      const auto waterAt = [&](double depth, bool isEased) {
        SandOnLoam a;
        const int n = a.cell(3, 1, layer);
        const double BOT = a.grid.bottomOf(n);
        for (int m = 0; m < 16; ++m) a.flow.HNEW[m] = m < 8 ? 15 : 5;
        a.flow.HNEW[n] = BOT + depth;
        a.formulate(2);
        addInflow({.rate = c.well, .slope = c.drain, .level = BOT}, n, a.flow);
        if (isEased) easeEquation(*a.lpf, a.time, a.flow);
        return Water{a.flow.HCOEF[n] * a.flow.HNEW[n] - a.flow.RIGHTSIDE[n], a.flow.HCOEF[n]};
      };
      const Water whole = waterAt(c.depth, false), eased = waterAt(c.depth, true);
      const double taken = c.well - c.drain * c.depth;
      EXPECT_NEAR(whole.Q - eased.Q, (1 - c.part) * taken, 1e-6) << c.what << ", layer " << layer;
      const auto less = [&](double depth) { return waterAt(depth, true).Q - waterAt(depth, false).Q; };
      EXPECT_NEAR(eased.slope - whole.slope, (less(c.depth + 1e-6) - less(c.depth - 1e-6)) / 2e-6, 1e-3) << c.what << ", layer " << layer;
    }
}
