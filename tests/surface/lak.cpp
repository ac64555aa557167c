#include "surface/lak.h"

#include <cmath>

#include "flow/plainflow.h"
#include "stress/rch.h"
#include "stress/strip.h"
#include "surface/gage.h"
#include "surface/lakwater.h"

namespace {

// A row of nine cells in three layers: tops at 30, 20, 10, bottom at 0. Each cell has an area of 10.
struct Basin : Strip {
  PlainFlow aquifer{grid};
  std::unique_ptr<Lak> lak;

  explicit Basin(const std::string& input, bool steady = false) : Strip(9, 3, input) {
    for (const int elevation : {30, 20, 10, 0}) grid.BOTELEV.insert(grid.BOTELEV.end(), 9, static_cast<Real>(elevation));
    grid.BOTINDEX = Numbered<int>(3);
    for (int k = 1; k <= 3; ++k) grid.BOTINDEX[k] = k;
    flow.HNEW.fill(15);
    time.NPER = 1, time.SSFLAG = Numbered<int>(1, steady), time.DELT = 1, time.stepCount = 1;
    aquifer.fromAbove = 1e30;
  }
  void read() {
    lak = GWF1LAK3ALP(11, true, false, grid, time, space, units);
    GWF1LAK3RPS(*lak, aquifer, time, flow, units);
  }
  void formulate() {
    flow.HCOEF.fill(0), flow.RIGHTSIDE.fill(0);
    GWF1LAK3FM(*lak, nullptr, grid, time, flow);
    learn(*lak, nullptr);
  }
  void run() {
    read();
    for (const Lak::Interface& f : lak->interfaces)
      for (int cell = f.cell - 9; f.isBed() && cell >= 0; cell -= 9) flow.IBOUND[cell] = 0;
    GWF1LAK3AD(*lak, nullptr, time);
    for (int n = 0; n < 9; ++n) formulate();
    budget.startStep({});
    GWF1LAK3BD(*lak, nullptr, false, grid, time, flow, budget, units);
  }
  Lak::Lake& lake(int n = 1) { return lak->lakes[n]; }
};

// The configuration of a stress period, then the rates. The lake in the middle is two layers deep at one place.
const std::string shore = "INTERNAL 1 (FREE) -1\n0 0 1 1 1 0 2 2 0\n", deep = "INTERNAL 1 (FREE) -1\n0 0 0 1 0 0 0 0 0\n";
std::string lakes(const std::string& leakance, const std::string& systems = "0\n") {
  return "1 1 0\n" + shore + deep + "CONSTANT 0\n" + "CONSTANT " + leakance + "\nCONSTANT " + leakance +
         "\nCONSTANT " + leakance + "\n" + systems;
}

}  // namespace

// Where the lake touches the aquifer, in the order of the listing; types as users know them.
TEST(Lakes, FindTheirShores) {
  Basin b("2 0\n1\n25\n25\n" + lakes(".5") + "0 0 0 0\n0 0 0 0\n");
  b.read();
  const struct { int layer, column, lake, type; double bottom, conductance; } expected[] = {
      {1, 2, 1, 2, 20, 1 / (1 / 2.5 + 1 / 5.)},  // half a cell: 2 · 5 / 2
      {2, 3, 1, 6, 20, 5}, {2, 3, 1, 2, 10, 1 / (1 / 2.5 + 1 / 5.)},
      {3, 4, 1, 6, 10, 5},
      {2, 5, 1, 6, 20, 5}, {2, 5, 1, 1, 10, 1 / (1 / 2.5 + 1 / 5.)},
      {1, 6, 1, 1, 20, 1 / (1 / 2.5 + 1 / 5.)}, {1, 6, 2, 2, 20, 1 / (1 / 2.5 + 1 / 5.)},
      {2, 7, 2, 6, 20, 5}, {2, 8, 2, 6, 20, 5},
      {1, 9, 2, 1, 20, 1 / (1 / 2.5 + 1 / 5.)}};
  ASSERT_EQ(b.lak->interfaces.size(), std::size(expected));
  for (std::size_t n = 0; n < std::size(expected); ++n) {
    const Lak::Interface& f = b.lak->interfaces[n];
    const Place p = b.grid.place(f.cell);
    EXPECT_TRUE(p.layer == expected[n].layer && p.column == expected[n].column && f.lake == expected[n].lake &&
                f.type == expected[n].type) << n;
    EXPECT_NEAR(f.bottom, expected[n].bottom, 1e-12) << n;
    EXPECT_NEAR(f.conductance, expected[n].conductance, 1e-6) << n;
  }
  EXPECT_EQ(b.lake().LAKBOTTOM, 10);
  EXPECT_EQ(b.lake().LAKAREA, 30);
  for (const double stage : {10., 15., 20., 25., 31.}) {
    const double volume = 10 * (stage - 10) + 20 * std::max(stage - 20, 0.);
    EXPECT_NEAR(volumeAt(stage, b.lake(), *b.lak), volume, 1e-12);
    EXPECT_NEAR(stageOf(volume, b.lake(), *b.lak), stage, 1e-12);
  }
}

// A property that the flow package doesn't know leaves the lakebed alone, and the listing says so.
TEST(Lakes, TakeTheLakebedAlone) {
  Basin b("2 0\n1\n25\n25\n" + lakes(".5") + "0 0 0 0\n0 0 0 0\n");
  b.aquifer.fromAbove = {}, b.aquifer.K = {}, b.aquifer.wettable = true;
  b.read();
  for (const Lak::Interface& f : b.lak->interfaces) EXPECT_NEAR(f.conductance, f.isBed() ? 5 : 2.5, 1e-6);
  EXPECT_TRUE(b.lists("IF WETDRY FLAG NOT TURNED ON") && b.lists("NODE(S) ADJACENT TO LAKE IN CONFINED LAYER"));
  EXPECT_TRUE(b.lists("6 CELLS OF LAKES CAN BECOME WET"));
}

// What seeps through the bed, which lies at 10, of a lake that stands at `stage` over an aquifer with the head h.
TEST(Lakes, SeepThroughTheirBeds) {
  const struct { double stage, before, weight, h, seepage; } cases[] = {
      {13, 13, 1, 11, 4},      {13, 13, 1, 14, -2},   {13, 13, 1, 4, 6},      {10, 10, 1, 4, 0},
      {10, 10, 1, 12, -4},     {10, 10, 1, 10.25, -.375},  // a rising head reaches three quarters of an uneven bed
      {10.0005, 10.0005, 1, 10.25, -.2495 * 1.75},  // half a film of water half of the rest
      {13, 12, .5, 11, 3},     {13, 10, .5, 4, 3},    {10, 12, .5, 11, .5 * 2 - .5 * 2}};
  Lak lak;
  lak.SURFDEPTH = 1;
  for (const auto& c : cases) {
    Lak::Lake lake;
    lake.LAKSTGOLD = c.before;
    const Lak::Interface f{.type = Lak::BELOW, .bottom = 10, .h = c.h, .C = 2};
    EXPECT_NEAR(seepage(f, c.stage, lake, c.weight, lak).at(c.h), c.seepage, 1e-12) << c.stage << " " << c.h;
  }
}

// The slope that Newton's method goes by is that of the balance.
TEST(Lakes, KnowTheSlopeOfTheirBalance) {
  Basin b("2 0\n-.7 100 1e-4 .5\n25\n25\n" + lakes(".5") + ".01 .02 0 0\n0 0 0 0\n");
  b.read();
  b.lake().LAKSTGOLD = 21;
  for (const double head : {5., 15., 20.1, 22., 28.}) {
    b.flow.HNEW.fill(head);
    lookAtAquifer(*b.lak, b.grid, b.flow);
    for (const double stage : {10.5, 15., 20.0005, 24.}) {
      const double d = 1e-6, weight = 0.7;
      const auto gain = [&](double at) { return waterAt(at, b.lake(), weight, *b.lak).rates.gain(); };
      const double slope = waterAt(stage, b.lake(), weight, *b.lak).slope;
      EXPECT_NEAR((gain(stage + d) - gain(stage - d)) / (2 * d), slope, 1e-5 * (1 + std::abs(slope))) << head << " " << stage;
    }
  }
}

// A lake that comes down to its bottom gives what it has: first what is withdrawn, then what evaporates, then seepage.
// It holds 10 and gets 20.
TEST(Lakes, RunDry) {
  const struct { const char* rates; double withdrawal, evaporation, volume; } cases[] = {
      {"1 0 10 5", 5, 0, 25}, {"1 2 10 5", 5, 20, 5}, {"1 9 10 5", 5, 25, 0}, {"1 9 10 50", 30, 0, 0},
      {"0 9 0 -4", -4, 14, 0}};
  for (const auto& c : cases) {
    Basin b("2 0\n1\n11\n25\n" + lakes("0") + c.rates + "\n0 0 0 0\n");
    b.run();
    EXPECT_NEAR(b.lake().rates.withdrawal, c.withdrawal, 1e-9) << c.rates;
    EXPECT_NEAR(b.lake().rates.evaporation, c.evaporation, 1e-9) << c.rates;
    EXPECT_NEAR(b.lake().LAKVOL, c.volume, 1e-9) << c.rates;
    EXPECT_EQ(b.lists("LAKE  1 HAS JUST GONE DRY"), c.volume == 0);
  }
  // Nothing is left of it below its bottom: the aquifer gets what it held, and no more.
  Basin b("2 0\n.5\n11\n25\n" + lakes("100") + "0 0 0 0\n0 0 0 0\n");
  b.flow.HNEW.fill(5);
  b.run();
  EXPECT_EQ(b.lake().LAKVOL, 0);
  EXPECT_NEAR(b.lake().rates.toAquifer, 10, 1e-9);
  double received = 0;
  for (const Real right : b.flow.RIGHTSIDE.layer(3)) received -= right;
  EXPECT_NEAR(received, 10, 1e-5);
}

// Lake 1 has 10 below 20 and 30 above, lake 2 has 20 above 20. The sill between them is at 22.
TEST(Lakes, SpillOverTheirSills) {
  const struct { const char *stages, *center; double first, second; } cases[] = {
      {"21\n21.5\n", "1 2", 21, 21.5},  // both below the sill
      {"24\n21.5\n", "1 2", 23, 23},    // 60 of the one make the other rise by 1.5, and then both are level
      {"24\n21.5\n", "2 1", 23, 23},
      {"22.5\n21\n", "1 2", 22, 21.75},  // the higher one comes down to the sill
      {"21\n23\n", "1 2", 21 + 2. / 3, 22},
      {"21\n23\n", "2 1", 21 + 2. / 3, 22},
      {"15\n22.5\n", "1 2", 16, 22}};
  for (const auto& c : cases) {
    Basin b("2 0\n1\n" + std::string(c.stages) + lakes("0", "1\n2 " + std::string(c.center) + "\n22\n") +
            "0 0 0 0\n0 0 0 0\n");
    b.run();
    EXPECT_NEAR(b.lake(1).LAKSTAGE, c.first, 1e-9) << c.stages << c.center;
    EXPECT_NEAR(b.lake(2).LAKSTAGE, c.second, 1e-9) << c.stages << c.center;
    EXPECT_NEAR(b.lake(1).rates.fromLakes + b.lake(2).rates.fromLakes, 0, 1e-9);
  }
}

// What a lake covers gets no recharge, and neither does the aquifer below. Where it has left its bed, the rain goes on.
TEST(Lakes, KeepRechargeOff) {
  Basin b("2 0\n1\n15\n25\n" + lakes("0") + "0 0 0 0\n0 0 0 0\n");
  b.run();
  Rch rch(ArealTexts{}, 11, true, 0);
  rch.OPTION = 3;
  rch.LAYER.assign(9, 0);
  rch.RECH.assign(9, 1);
  SGWF1LAK3FLAG(*b.lak, rch, b.grid);
  b.flow.RIGHTSIDE.fill(0);
  GWF1RCH6FM(rch, b.grid, b.flow);
  const int layers[] = {1, 1, 2, 0, 2, 1, 0, 0, 1};
  for (int spot = 0; spot < 9; ++spot)
    for (int k = 1; k <= 3; ++k) EXPECT_EQ(b.flow.RIGHTSIDE[spot + 9 * (k - 1)], k == layers[spot] ? -1 : 0) << spot << k;
}

// ---- Input ----

TEST(Lakes, ReadTheirSettings) {
  const struct { const char* record; bool steady; double THETA; int NSSITR; double SSCNCR, SURFDEPTH; } cases[] = {
      {".7\n", false, .7, 100, 1e-4, 1},    {"1.3\n", false, 1, 100, 1e-4, 1},  {".2\n", false, .5, 100, 1e-4, 1},
      {"-.7 0 .5 2\n", false, .7, 0, .5, 2}, {".7 0 9\n", true, .7, 100, 1e-4, 1}, {".7 20 .01\n", true, .7, 20, .01, 1}};
  for (const auto& c : cases) {
    Basin b("2 0\n" + std::string(c.record), c.steady);
    const auto lak = GWF1LAK3ALP(11, true, false, b.grid, b.time, b.space, b.units);
    EXPECT_NEAR(lak->THETA, c.THETA, 1e-6);
    EXPECT_EQ(lak->NSSITR, c.NSSITR);
    EXPECT_NEAR(lak->SSCNCR, c.SSCNCR, 1e-6);
    EXPECT_EQ(lak->SURFDEPTH, c.SURFDEPTH);
  }
  Basin none("0 0\n1\n");
  EXPECT_EQ(GWF1LAK3ALP(11, true, false, none.grid, none.time, none.space, none.units), nullptr);
  EXPECT_TRUE(none.lists("NUMBER OF LAKES=0,  SO LAKE PACKAGE IS BEING TURNED OFF"));
}

TEST(Lakes, RefuseSystems) {
  const struct { const char *systems, *message; } cases[] = {{"3\n", "THE NUMBER          3"},
                                                            {"1\n3 1 2 1\n", "MORE MEMBERS:          3"},
                                                            {"1\n2 1 3\n", "LAKE          3"}};
  for (const auto& c : cases) {
    Basin b("2 0\n1\n25\n25\n" + lakes("0", c.systems) + "0 0 0 0\n0 0 0 0\n0 0 0 0\n");
    EXPECT_THROW(b.read(), Stop);
    EXPECT_TRUE(b.lists(std::string("A CONNECTED LAKE SYSTEM HAS ") + c.message)) << b.files.listing();
  }
}

// ---- Gages ----

namespace {

// Two lakes and the file of the gages, on unit 12. Gages can write to units 31 and 32.
struct Gauged : Basin {
  std::unique_ptr<Gage> gage;
  explicit Gauged(const std::string& list) : Basin("2 0\n1\n25\n23\n" + lakes("0") + "1 0 0 0\n0 0 0 0\n") {
    files.input(12, list);
    for (const int unit : {31, 32})
      units.open(unit, files.path("gage" + std::to_string(unit)), Form::Formatted, Status::Replace, Action::ReadWrite);
  }
  void start() {
    read();
    gage = GWF1GAGEAL(12, nullptr, lak.get(), space, units);
    GWF1GAGERP(*gage, units);
    GWF1GAGELOC(*gage, nullptr, lak.get(), grid, units);
  }
};

}  // namespace

TEST(Gages, MeasureLakes) {
  Gauged g("3\n-1 31\n-2 -32 2\n-3 31\n");
  g.start();
  EXPECT_TRUE(g.lists("GAGE   3 NOT LOCATED ON ACTIVE LAKE"));
  g.time.TOTIM = 1;
  GWF1LAK3AD(*g.lak, nullptr, g.time);
  g.formulate();
  g.budget.startStep({});
  GWF1LAK3BD(*g.lak, nullptr, false, g.grid, g.time, g.flow, g.budget, g.units);
  SGWF1GAGELAKOT(*g.gage, *g.lak, g.time.TOTIM, g.time, g.units);
  for (const int unit : {31, 32}) g.units.flush(unit);
  EXPECT_EQ(g.files.read("gage31"), " \"GAGE No.  1:  Lake No. =   1 \"\n"
                                    " \"DATA:   Time      Stage(H)     Volume \"\n"
                                    "     0.00000E+00    25.00000  2.50000E+02\n"
                                    "     1.00000E+00    26.00000  2.80000E+02\n");
  EXPECT_EQ(g.files.read("gage32"),
            " \"GAGE No.  2:  Lake No. =   2 \"\n"
            " \"DATA:   Time      Stage(H)    Volume      Del-H-TS    Del-V-TS   Del-H-Cum   Del-V-Cum \"\n"
            "     0.00000E+00    23.00000  6.00000E+01 0.00000E+00 0.00000E+00 0.00000E+00 0.00000E+00\n"
            "     1.00000E+00    23.00000  6.00000E+01 0.00000E+00 0.00000E+00 0.00000E+00 0.00000E+00\n");
}

TEST(Gages, RefuseInput) {
  Gauged nowhere("1\n0 31 1\n");
  EXPECT_THROW(nowhere.start(), Stop);
  EXPECT_TRUE(nowhere.lists("Expected non-zero value for segment no.")) << nowhere.files.listing();
  Gauged none("0\n");
  none.read();
  EXPECT_EQ(GWF1GAGEAL(12, nullptr, none.lak.get(), none.space, none.units), nullptr);
  EXPECT_EQ(GWF1GAGEAL(12, nullptr, nullptr, none.space, none.units), nullptr);
  EXPECT_TRUE(none.lists("NUMGAGE=0, SO GAGE") && none.lists("GAGE PACKAGE ACTIVE EVEN THOUGH"));
}
