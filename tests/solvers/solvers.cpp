#include <functional>
#include <memory>

#include "solvers/de4.h"
#include "solvers/equations.h"
#include "solvers/pcg.h"
#include "solvers/sip.h"
#include "solvers/sor.h"
#include "state/inflow.h"

namespace {

// A solver as a run makes it, from the type and the text of its input file.
std::unique_ptr<Solver> make(const std::string& type, const std::string& input, const Grid& grid, Files& files) {
  Space space;
  Units& units = files.units;
  const int IN = files.input(11, input);
  std::unique_ptr<Solver> solver;
  if (type == "SIP") {
    auto sip = SIP5AL(IN, grid, true, space, units);
    SIP5RP(*sip, true, units);
    solver = std::move(sip);
  } else if (type == "SOR") {
    auto sor = SOR5AL(IN, grid, true, space, units);
    SOR5RP(*sor, true, units);
    solver = std::move(sor);
  } else if (type == "PCG") {
    auto pcg = PCG2AL(IN, grid, true, space, units);
    PCG2RP(*pcg, grid, true, units);
    solver = std::move(pcg);
  } else {
    auto de4 = DE45AL(IN, grid, space, units);
    DE45RP(*de4, units);
    solver = std::move(de4);
  }
  units.close(IN);
  return solver;
}

const std::vector<Largest>& changes(const Solver& solver) {
  if (const auto* sip = dynamic_cast<const Sip*>(&solver)) return sip->changes;
  if (const auto* sor = dynamic_cast<const Sor*>(&solver)) return sor->changes;
  return dynamic_cast<const De4&>(solver).changes;
}

struct Choice {
  const char *type, *input;
};
struct Size {
  int columns, rows, layers;
};
struct Change {
  double value;
  Place place;
};

// Head 10 in the first cell, one unit of water a day taken from the last one, all conductances 1.
Equations smallModel(const Size& size) {
  Equations e(size.columns, size.rows, size.layers);
  e.flow.IBOUND[0] = -1;
  e.flow.HNEW[0] = 10;
  e.flow.RIGHTSIDE[e.grid.nodes() - 1] = 1;
  return e;
}

// Worked out independently.
TEST(Solvers, HistoriesOfSmallModels) {
  struct Case {
    const char *type, *input;
    Size size;
    std::size_t iterations;
    double accuracy;
    std::vector<Change> first;
  };
  const Case cases[] = {
      {"SIP",
       "50 3\n1 1e-4 0 0.0625 0\n",
       {4, 3, 1},
       16,
       1e-7,
       {{5.6830282, {1, 2, 1}}, {4.6837429, {1, 1, 4}}, {2.9782475, {1, 3, 4}}, {0.12254051, {1, 3, 1}}}},
      {"SIP",
       "50 3\n1 1e-4 0 0.0625 0\n",
       {3, 3, 2},
       19,
       1e-7,
       {{5.101377, {2, 1, 1}}, {3.2468848, {1, 2, 3}}, {3.2840085, {2, 3, 3}}, {0.46740769, {1, 1, 3}}}},
      {"SIP", "2 5\n1 1e-4 1 0 0\n", {4, 3, 1}, 2, 1e-3, {{5.683, {1, 2, 1}}, {2.758, {1, 1, 4}}}},
      {"SIP", "2 5\n1 1e-4 1 0 0\n", {3, 3, 2}, 2, 1e-3, {{5.101, {2, 1, 1}}, {2.046, {1, 1, 3}}}},
      {"SOR",
       "3\n1 1e-4 0\n",
       {4, 3, 1},
       3,
       1e-7,
       {{4.0865385, {1, 2, 1}}, {1.5519535, {1, 2, 1}}, {1.0179921, {1, 2, 3}}}},
      {"SOR",
       "3\n0 1e-4 0\n",
       {3, 3, 2},
       3,
       1e-7,  // ACCEL 0 stands for 1
       {{4.0625, {2, 1, 1}}, {1.4872334, {2, 2, 1}}, {1.1417935, {2, 2, 3}}}},
      {"SOR", "50\n1.5 1e-4 0\n", {4, 3, 1}, 19, 0, {}},
      {"SOR", "50\n1.5 1e-4 0\n", {3, 3, 2}, 18, 0, {}},
      {"DE4", "1 0 0 0\n1 0 1 0 0\n", {4, 3, 1}, 1, 1e-7, {{9.5362319, {1, 2, 1}}}},
      {"DE4", "1 0 0 0\n1 0 1 0 0\n", {3, 3, 2}, 1, 1e-7, {{9.7125, {2, 1, 1}}}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(std::string(c.type) + " " + c.input);
    SolverFiles files;
    Equations e = smallModel(c.size);
    const auto solver = make(c.type, c.input, e.grid, files);
    e.solve(*solver, files.units);
    const std::vector<Largest>& found = changes(*solver);
    ASSERT_EQ(found.size(), c.iterations);
    for (std::size_t i = 0; i < c.first.size(); ++i) {
      EXPECT_NEAR(found[i].value, c.first[i].value, c.accuracy);
      EXPECT_EQ(found[i].cell, e.grid.cell(c.first[i].place));
    }
  }
}

TEST(Solvers, EquationsOfDe4AreCounted) {
  const struct {
    Size size;
    const char* line;
  } cases[] = {
      {{4, 3, 1}, "      5 UPPER PART EQS.         6 LOWER PART EQS.    BAND WIDTH + 1 =    4"},
      {{3, 3, 2}, "      8 UPPER PART EQS.         9 LOWER PART EQS.    BAND WIDTH + 1 =    7"},
  };
  for (const auto& c : cases) {
    SolverFiles files;
    Equations e = smallModel(c.size);
    e.solve(*make("DE4", "1 0 0 0\n1 0 1 0 0\n", e.grid, files), files.units);
    EXPECT_NE(files.listing().find(c.line), std::string::npos) << files.listing();
  }
}

const Choice tight[] = {
    {"SIP", "9000 5\n1 1e-12 0 0.001 0\n"}, {"SIP", "9000 1\n1 1e-12 0 0 0\n"}, {"SIP", "9000 4\n1 1e-12 1 0 0\n"},
    {"SOR", "90000\n1.5 1e-12 0\n"},        {"DE4", "1 0 0 0\n1 0 0 0 0\n"},    {"DE4", "20 0 0 0\n2 0 0.9 1e-12 0\n"},
    {"DE4", "9 0 0 0\n3 0 1 1e-9 0\n"},
};

TEST(Solvers, AgreeWithGaussianElimination) {
  const Size sizes[] = {{7, 6, 4},  {1, 9, 5},  {11, 1, 6}, {9, 8, 1}, {23, 1, 1},
                        {1, 17, 1}, {1, 1, 12}, {5, 5, 5},  {1, 1, 1}};
  unsigned seed = 0;
  for (const Size& size : sizes) {
    const Equations random = Equations::random(size.columns, size.rows, size.layers, ++seed);
    const std::vector<double> heads = random.elimination();
    for (const auto& s : tight) {
      SCOPED_TRACE(testing::Message() << s.type << " " << s.input << size.columns << "x" << size.rows << "x"
                                      << size.layers);
      SolverFiles files;
      Equations e = random;
      EXPECT_EQ(e.solve(*make(s.type, s.input, e.grid, files), files.units), Solved::Closed) << files.listing();
      EXPECT_LT(e.largestError(heads), 1e-7);
    }
  }
}

// h = 100 + 2k² − i² − j² has no second difference in sum: given at the sides of a box, it holds inside, too. The box
// in all positions has DE4 number its equations in all its six orders.
TEST(Solvers, QuadraticHeads) {
  const Size sizes[] = {{5, 4, 3}, {4, 5, 3}, {5, 3, 4}, {4, 3, 5}, {3, 5, 4}, {3, 4, 5}};
  for (const Size& size : sizes)
    for (const auto& s : tight) {
      SCOPED_TRACE(testing::Message() << s.type << " " << s.input << size.columns << "x" << size.rows << "x"
                                      << size.layers);
      SolverFiles files;
      Equations e(size.columns, size.rows, size.layers);
      std::vector<double> heads;
      for (int n = 0; n < e.grid.nodes(); ++n) {
        const auto [k, i, j] = e.grid.place(n);
        heads.push_back(100 + 2 * k * k - i * i - j * j);
        const bool side = k == 1 || k == size.layers || i == 1 || i == size.rows || j == 1 || j == size.columns;
        if (side) e.flow.IBOUND[n] = -1, e.flow.HNEW[n] = heads.back();
      }
      EXPECT_EQ(e.solve(*make(s.type, s.input, e.grid, files), files.units), Solved::Closed);
      EXPECT_LT(e.largestError(heads), std::string(s.type) == "DE4" ? 1e-12 : 1e-10);
    }
}

// Drains in the mountains, with a little more water than they hold back. What comes in is a difference of large numbers.
TEST(Solvers, HeadsFarAboveZero) {
  for (const Choice& s : {Choice{"PCG", "9 9 1\n1e-9 1e-6 1 0 0 1 1\n"}, {"SIP", "99 3\n1 1e-9 0 0.1 0\n"}, {"SOR", "99\n1 1e-9 0\n"}, {"DE4", "9 0 0 0\n3 0 1 1e-9 0\n"}}) {
    SolverFiles files;
    Equations e(3, 2, 1);
    for (int n = 0; n < e.grid.nodes(); ++n) addInflow({.rate = 0.5, .slope = 1e4, .level = 3000}, n, e.flow);
    const auto solver = make(s.type, s.input, e.grid, files);
    EXPECT_EQ(e.solve(*solver, files.units), Solved::Closed) << s.type;
    for (int n = 0; n < e.grid.nodes(); ++n) EXPECT_NEAR(e.flow.HNEW[n], 3000.00005, 1e-8) << s.type;
  }
}

// What follows a time step in the listing: a blank line before the first one of a period, the number of iterations, the
// table of changes.
TEST(Solvers, Reports) {
  const struct {
    const char *type, *input, *count;
    std::size_t blankLines = 1;
  } solvers[] = {
      {"SIP", "2 3\n1 %s 0 0.1 3\n", "    2 ITERATIONS FOR TIME STEP"},
      {"SOR", "2\n1 %s 3\n", "    2 ITERATIONS FOR TIME STEP"},
      {"DE4", "2 0 0 0\n1 0 1 %s 3\n", "    2 INTERNAL ITERATIONS FOR TIME STEP"},
      {"DE4", "2 0 0 0\n3 0 1 %s 3\n", "    2 EXTERNAL ITERATIONS FOR TIME STEP"},
      {"PCG", "2 1 1\n%s 9 1 0 3 0 1\n", "     2 CALLS TO PCG ROUTINE FOR TIME STEP", 2},
  };
  const char *closes = "1e-9", *fails = "-1";
  const struct {
    const char* HCLOSE;
    int KSTP, IQUIET;
    bool blank, count, table;
  } cases[] = {
      {closes, 1, 0, true, true, false},   {closes, 2, 0, false, true, false}, {closes, 3, 0, false, true, true},
      {closes, 5, 0, false, true, true},   {fails, 2, 0, false, true, true},   {fails, 1, 1, true, true, false},
      {closes, 3, 2, false, false, false}, {fails, 3, 2, false, false, false}, {closes, 5, 3, false, false, false},
      {fails, 1, 3, false, false, true},
  };
  for (const auto& s : solvers)
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << s.input << " HCLOSE " << c.HCLOSE << " step " << c.KSTP << " IQUIET "
                                      << c.IQUIET);
      SolverFiles files;
      // Two cells in a row: any of the solvers needs one iteration to solve this and one to see it.
      Equations e(2, 1, 1);
      e.flow.IBOUND[0] = -1, e.flow.HNEW[0] = 10;
      std::string input = s.input;
      input.replace(input.find("%s"), 2, c.HCLOSE);
      const auto solver = make(s.type, input, e.grid, files);
      solver->IQUIET = c.IQUIET;
      e.time.NSTEP[1] = 5, e.time.KSTP = c.KSTP;
      const std::size_t before = files.listing().size();
      EXPECT_EQ(e.solve(*solver, files.units), c.HCLOSE == closes ? Solved::Closed : Solved::Open);
      std::string report = files.listing().substr(before);
      if (const auto band = report.find("UPPER PART"); band != std::string::npos)
        report.erase(0, report.find('\n', band) + 1);
      const std::string count = s.count + std::string("   ") + std::to_string(c.KSTP) + " IN STRESS PERIOD    1\n";
      EXPECT_EQ(report.find(count), c.count ? c.blank * s.blankLines : std::string::npos) << report;
      EXPECT_EQ(report.find("MAXIMUM HEAD CHANGE FOR EACH ITERATION") != std::string::npos, c.table) << report;
      EXPECT_EQ(report.empty(), !c.count && !c.table) << report;
    }
}

// What is said about a step that didn't close is what its table ends with. PCG is done with an outer iteration when the
// first inner one changes little.
TEST(Solvers, WhatIsOpen) {
  const struct {
    Choice solver;
    const char* text;
  } cases[] = {
      {{"SIP", "3 3\n1 1e-4 0 0.0625 0\n"}, "The last change was 2.98 in layer 1, row 3, column 4; HCLOSE is 0.0001.\n"},
      {{"SOR", "2\n1 1 0\n"}, "The last change was 1.55 in layer 1, row 2, column 1; HCLOSE is 1.\n"},
      {{"DE4", "2 0 0 0\n3 0 0.5 1e-4 0\n"}, "The last change was "},
      {{"PCG", "1 2 1\n1e-4 1e-4 1 0 0 0 1\n"}, "The last change was 0.139 in "},
      {{"PCG", "1 2 1\n1 1e-4 1 0 0 0 1\n"}, "The water balance was still off by -0.0188 in "},
      {{"PCG", "1 2 1\n1 1e-4 1 0 0 0 1\n"}, "RCLOSE is 0.0001.\n"},
      {{"PCG", "1 0 1\n1 1e-4 1 0 0 0 1\n"}, "No head has changed: the solver is allowed no iteration"},
      {{"SIP", "0 3\n1 1e-4 0 0.0625 0\n"}, "No head has changed: the solver is allowed no iteration"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.solver.type << " " << c.solver.input);
    SolverFiles files;
    Equations e = smallModel({4, 3, 1});
    const auto solver = make(c.solver.type, c.solver.input, e.grid, files);
    EXPECT_EQ(e.solve(*solver, files.units), Solved::Open);
    const std::string text = whatIsOpen(*solver, e.grid);
    EXPECT_NE(text.find(c.text), std::string::npos) << text;
  }
}

TEST(Solvers, EquationsThatCannotBeSolved) {
  const struct {
    const char *type, *input;
  } solvers[] = {{"SIP", "9 3\n1 1e-9 0 0.1 0\n"}, {"SOR", "9\n1 1e-9 0\n"}, {"DE4", "1 0 0 0\n1 0 1 0 0\n"}};
  for (const auto& s : solvers)
    for (int column : {3, 4}) {  // an equation of either part in DE4
      SCOPED_TRACE(testing::Message() << s.type << " column " << column);
      Equations e = smallModel({5, 3, 2});
      const int n = e.grid.cell(column, 2, 1);
      {  // a well in a cell that is connected with nothing but the one below it
        SolverFiles files;
        Equations alone = e;
        alone.cutOff(n), alone.cutOff(n + e.grid.plane());
        alone.flow.CONDVERT[n] = 1;
        alone.flow.RIGHTSIDE[n] = 1;
        EXPECT_EQ(alone.solve(*make(s.type, s.input, e.grid, files), files.units), Solved::Failed);
        const std::string error = files.errors(), cell = ",  ROW   2,  COLUMN   " + std::to_string(column) + "\n";
        EXPECT_NE(error.find(std::string("DIVIDE BY 0 IN ") + s.type + " AT LAYER"), std::string::npos) << error;
        EXPECT_NE(error.find(cell), std::string::npos) << error;  // either of the two
      }
      {  // a head that is no number
        SolverFiles files;
        Equations lost = e;
        lost.flow.HNEW[n] = std::nan("");
        EXPECT_EQ(lost.solve(*make(s.type, s.input, e.grid, files), files.units), Solved::Failed);
        const std::string cell = "FINITE NUMBER AT LAYER   1,  ROW     2,  COLUMN     " + std::to_string(column) + "\n";
        EXPECT_NE(files.errors().find(cell), std::string::npos) << files.errors();
      }
    }
}

// A cell that stands alone takes part as long as something depends on its head: 0 = 3 − 1·h. Another one has no definite
// head, and when water is put into it, the listing says so.
TEST(Solvers, CellsThatStandAlone) {
  const struct {
    double HCOEF, RIGHTSIDE;
    int IBOUND;
    double head;
    bool warning;
  } cases[] = {{-1, -3, 1, 3, false}, {0, 0, 0, -999, false}, {0, -3, 0, -999, true}};
  const Choice solvers[] = {{"SIP", "99 3\n1 1e-10 0 0.1 0\n"}, {"SOR", "99\n1 1e-10 0\n"}, {"DE4", "9 0 0 0\n3 0 1 1e-10 0\n"},
                            {"PCG", "5 20 1\n1e-10 1e-10 1 0 0 0 1\n"}, {"PCG", "5 20 2\n1e-10 1e-10 1 0 0 0 1\n"}};
  for (const auto& c : cases)
    for (const Choice& s : solvers) {
      SCOPED_TRACE(testing::Message() << c.HCOEF << " " << c.RIGHTSIDE << " " << s.type << " " << s.input);
      SolverFiles files;
      Equations e(5, 1, 1);  // constant head, variable, no flow, variable, constant head
      e.flow.HNOFLO = -999;
      e.flow.IBOUND[0] = e.flow.IBOUND[4] = -1, e.flow.IBOUND[2] = 0;
      e.flow.CONDROW[3] = 0;
      e.flow.HNEW[0] = e.flow.HNEW[3] = 10;
      e.flow.HCOEF[3] = Real(c.HCOEF), e.flow.RIGHTSIDE[3] = Real(c.RIGHTSIDE);
      EXPECT_EQ(e.solve(*make(s.type, s.input, e.grid, files), files.units), Solved::Closed);
      const int IBOUND[] = {-1, 1, 0, c.IBOUND, -1};
      for (int n = 0; n < 5; ++n) EXPECT_EQ(e.flow.IBOUND[n], IBOUND[n]) << n;
      EXPECT_NEAR(e.flow.HNEW[1], 10, 1e-9);
      EXPECT_NEAR(e.flow.HNEW[3], c.head, 1e-9);
      EXPECT_EQ(e.flow.CONDROW[1], 0);
      const std::string listing = files.listing(), warning = " ***WARNING***  CELL (  1,    1,    4) HAS A FLOW";
      EXPECT_EQ(listing.find(warning), c.warning ? listing.rfind(warning) : std::string::npos) << listing;  // once
      EXPECT_EQ(listing.find(warning) != std::string::npos, c.warning);
    }
}

// Cells behind a wall, without boundary or storage, level out at one of the heads they began with; when water is taken
// out of them there is no solution, and SIP looks for one until its iterations are over.
TEST(Solvers, CellsWithoutBoundary) {
  for (unsigned seed = 1; seed <= 20; ++seed)
    for (const auto& s : {Choice{"SIP", "9999 5\n1 1e-9 0 0.01 0\n"}, Choice{"SOR", "9999\n1 1e-9 0\n"},
                          Choice{"DE4", "9 0 0 0\n3 0 1 1e-9 0\n"}}) {
      SCOPED_TRACE(testing::Message() << s.type << " seed " << seed);
      SolverFiles files;
      Equations e = Equations::random(9, s.type == std::string("DE4") ? 6 : 1, 2, seed);
      e.flow.IBOUND.fill(1);
      e.flow.HCOEF.fill(0), e.flow.RIGHTSIDE.fill(0);
      e.flow.IBOUND[0] = -1;
      for (int n = 0; n < e.grid.nodes(); ++n) {
        e.flow.CONDROW[n] += e.grid.place(n).column < 9, e.flow.CONDVERT[n] += e.grid.place(n).layer < 2;
        if (e.grid.place(n).column == 4) e.cutOff(n), e.flow.IBOUND[n] = 0;
      }
      const int behind = e.grid.cell(7, 1, 2);
      Equations well = e;
      well.flow.RIGHTSIDE[behind] = 1;
      ASSERT_EQ(e.solve(*make(s.type, s.input, e.grid, files), files.units), Solved::Closed) << files.errors();
      EXPECT_GT(e.flow.HNEW[behind], 99.9);
      EXPECT_LT(e.flow.HNEW[behind], 110.1);
      EXPECT_NEAR(e.flow.HNEW[behind], e.flow.HNEW[e.grid.cell(9, 1, 1)], 1e-7);
      const Solved none = s.type == std::string("SIP") ? Solved::Open : Solved::Failed;
      EXPECT_EQ(well.solve(*make(s.type, s.input, e.grid, files), files.units), none);
    }
}

// Without a connection between two rows nothing is made up for, whatever the weight.
TEST(Sip, SeedOfZero) {
  SolverFiles files;
  Equations e(5, 2, 1);
  for (int j = 0; j < 5; ++j) e.flow.CONDCOL[j] = 0;
  e.flow.IBOUND[4] = e.flow.IBOUND[9] = -1;
  e.flow.HNEW[4] = 3, e.flow.HNEW[9] = 8;
  EXPECT_EQ(e.solve(*make("SIP", "50 3\n1 1e-9 0 0 0\n", e.grid, files), files.units), Solved::Closed)
      << files.errors();
  EXPECT_NEAR(e.flow.HNEW[0], 3, 1e-9);
  EXPECT_NEAR(e.flow.HNEW[5], 8, 1e-9);
}

// Conductances between layers that are a million times those within them, and a given head at one side.
TEST(Sip, ThinLayers) {
  SolverFiles files;
  Equations e(20, 9, 3);
  for (int n = 0; n < e.grid.nodes(); ++n) {
    e.flow.CONDVERT[n] *= 1e6;
    if (e.grid.place(n).column == 1) e.flow.IBOUND[n] = -1, e.flow.HNEW[n] = 10;
  }
  EXPECT_EQ(e.solve(*make("SIP", "500 5\n1 1e-9 1 0 0\n", e.grid, files), files.units), Solved::Closed)
      << files.errors();
  EXPECT_NEAR(e.flow.HNEW[e.grid.nodes() - 1], 10, 1e-6);
}

// The cell that is named is the first one in the order of the rows, although the next row is under way already.
TEST(Sip, FirstOfTwoZeroPivots) {
  SolverFiles files;
  Equations e(6, 4, 1);
  e.flow.IBOUND[23] = -1;
  for (const int n : {e.grid.cell(5, 1, 1), e.grid.cell(1, 2, 1)}) {  // two cells that have nothing but each other and a well
    e.cutOff(n), e.cutOff(n + 1);
    e.flow.CONDROW[n] = e.flow.RIGHTSIDE[n] = 1;
  }
  EXPECT_EQ(e.solve(*make("SIP", "9 3\n1 1e-9 0 0.1 0\n", e.grid, files), files.units), Solved::Failed);
  EXPECT_NE(files.errors().find("LAYER  1,  ROW   1,  COLUMN   6\n"), std::string::npos) << files.errors();
}

TEST(Sip, IterationParameters) {
  const auto parameters = [](const std::string& input) {
    SolverFiles files;
    Equations e = smallModel({4, 3, 1});
    const auto solver = make("SIP", input, e.grid, files);
    e.solve(*solver, files.units);
    return dynamic_cast<Sip&>(*solver).ITPARM;
  };
  EXPECT_EQ(parameters("1 1\n1 1 0 0.5 0\n"), std::vector<double>({0}));
  EXPECT_EQ(parameters("1 3\n1 1 0 0.0625 0\n"), std::vector<double>({0, 0.75, 0.9375}));
  // All conductances 1 and none between layers: the smallest seed is that of the four columns, π²/(2·4²) / (1 + 1/1).
  EXPECT_NEAR(parameters("1 2\n1 1 1 0 0\n")[1], 1 - 9.869604 / 32 / 2, 1e-7);

  SolverFiles files;
  EXPECT_THROW(make("SIP", "50 0\n1 1 0 0.5 0\n", Equations(2, 2, 1).grid, files), Stop);
  EXPECT_THROW(make("SIP", "50 3\n1 1 0 -0.5 0\n", Equations(2, 2, 1).grid, files), Stop);
  EXPECT_NE(files.listing().find("WSEED IS -0.50000"), std::string::npos) << files.listing();
  EXPECT_NO_THROW(make("SIP", "50 3\n1 1 1 -0.5 0\n", Equations(2, 2, 1).grid, files));  // not asked for
}

// Parameters can't be made from a model without variable heads; they are as soon as there are some.
TEST(Sip, SeedWaitsForActiveCells) {
  SolverFiles files;
  Equations e = smallModel({4, 3, 1});
  const auto solver = make("SIP", "50 3\n1 1e-6 1 0 0\n", e.grid, files);
  e.flow.IBOUND.fill(-1);
  EXPECT_EQ(e.solve(*solver, files.units), Solved::Closed);
  EXPECT_EQ(dynamic_cast<Sip&>(*solver).ISEEDCALC, 1);
  e = smallModel({4, 3, 1});
  EXPECT_EQ(e.solve(*solver, files.units), Solved::Closed);
  EXPECT_EQ(dynamic_cast<Sip&>(*solver).ISEEDCALC, 0);
}

// Factors that SOR and DE4 keep serve only the matrix they were made from, whatever it was that changed.
TEST(Solvers, KeptFactorsFollowTheMatrix) {
  const std::function<void(Equations&)> steps[] = {
      [](Equations&) {},
      [](Equations& e) { e.flow.RIGHTSIDE[9] = 3; },  // another right side
      [](Equations& e) { e.flow.HCOEF[20] -= 0.5; },  // storage
      [](Equations& e) { e.flow.CONDROW[e.grid.cell(2, 2, 2)] *= 3; },
      [](Equations& e) { e.flow.IBOUND[e.grid.cell(3, 3, 1)] = -1; },
      [](Equations& e) { e.cutOff(30), e.flow.IBOUND[30] = 0; },
  };
  for (const char* type : {"SOR", "DE4"}) {
    SolverFiles files;
    Equations e = Equations::random(5, 4, 3, 8);
    const auto solver =
        make(type, type == std::string("SOR") ? "9999\n1.3 1e-12 0\n" : "1 0 0 0\n1 0 1 0 0\n", e.grid, files);
    for (const auto& step : steps) {
      step(e);
      const std::vector<double> heads = e.elimination();
      EXPECT_EQ(e.solve(*solver, files.units), Solved::Closed);
      EXPECT_LT(e.largestError(heads), 1e-8) << type << " " << &step - steps;
    }
  }
}

// Sensitivities are solved between the heads of two time steps, with the same matrix. They get what they ask for, and
// the heads, the listing and the last changes are those of a run without them.
TEST(Solvers, AnotherUnknownLeavesNoTrace) {
  const Choice solvers[] = {
      {"SIP", "9000 5\n1 1e-3 1 0 1\n"},          {"SOR", "9000\n1.5 1e-3 1\n"},
      {"DE4", "1 0 0 0\n1 0 0 0 0\n"},            {"DE4", "20 0 0 0\n2 0 0.9 1e-3 1\n"},
      {"DE4", "90 0 0 0\n3 0 0.8 1e-3 1\n"},      {"PCG", "1 900 1\n1e-3 1e-3 0.99 0 1 0 1\n"},
      {"PCG", "900 7 1\n1e-3 1e-3 1 0 1 0 0.8\n"}, {"PCG", "900 9 2\n1e-3 1e-3 0 0 1 -1 1\n"},
  };
  const Equations random = Equations::random(7, 6, 3, 5);
  Equations other = random;  // what the sensitivities have to meet
  other.flow.HNEW.fill(0);
  for (int n = 0; n < other.grid.nodes(); ++n) other.flow.RIGHTSIDE[n] = Real(0.01 * (n % 7));
  const std::vector<double> sensitivities = other.elimination();

  for (const Choice& s : solvers) {
    SCOPED_TRACE(testing::Message() << s.type << " " << s.input);
    std::vector<double> heads[2], changes[2];
    std::string listing[2];
    for (const bool between : {false, true}) {
      SolverFiles files;
      Equations e = random;
      const auto solver = make(s.type, s.input, e.grid, files);
      for (const int well : {1, 2, 3}) {
        e.flow.RIGHTSIDE[9] = Real(well);
        EXPECT_EQ(e.solve(*solver, files.units), Solved::Closed);
        if (!between) continue;
        Cells<double> unknown = e.grid.cells<double>();
        Cells<double> rightSide = other.flow.RIGHTSIDE;
        EXPECT_EQ(e.solve(*solver, {unknown, rightSide, 1, 1e-11, 1e-11, 3}, files.units), Solved::Closed);
        for (int n = 0; n < e.grid.nodes(); ++n) {
          if (e.flow.IBOUND[n] <= 0) continue;
          EXPECT_NEAR(unknown[n], sensitivities[static_cast<std::size_t>(n)], 1e-7) << n;
        }
      }
      heads[between].assign(e.flow.HNEW.data(), e.flow.HNEW.data() + e.grid.nodes());
      if (const Cells<double>* last = solver->lastHeadChange())
        changes[between].assign(last->data(), last->data() + e.grid.nodes());
      listing[between] = files.listing();
    }
    EXPECT_EQ(heads[0], heads[1]);
    EXPECT_EQ(changes[0], changes[1]);
    EXPECT_EQ(listing[0], listing[1]);
  }
}

// Two variable heads stand in different layers at first, then beside each other in the lower one. Their equations have
// the same numbers, but only now are they coupled. One iteration solves them, another one confirms it.
TEST(Sor, KeptFactorsKnowTheirCells) {
  SolverFiles files;
  Equations e(2, 1, 2);
  e.flow.CONDVERT.fill(0), e.flow.HCOEF.fill(-1);
  const auto solver = make("SOR", "2\n1 1e-12 0\n", e.grid, files);
  for (const int variable : {0, 2}) {
    e.flow.IBOUND.fill(-1), e.flow.HNEW.fill(8);
    e.flow.IBOUND[variable] = e.flow.IBOUND[3] = 1;
    EXPECT_EQ(e.solve(*solver, files.units), Solved::Closed);
    EXPECT_NEAR(e.flow.HNEW[3], variable == 0 ? 4 : 0, 1e-12);  // with and without a given head beside it
  }
}

TEST(Sor, HeadsDoNotDependOnWhatIsKept) {
  SolverFiles files;
  const Equations random = Equations::random(6, 9, 4, 5);
  std::vector<double> heads;
  for (const std::size_t kept : {std::size_t(0), std::size_t(5 * 6 * 4 * 3), std::size_t(1) << 26}) {
    Equations e = random;
    const auto solver = make("SOR", "30\n1.4 0 0\n", e.grid, files);
    dynamic_cast<Sor&>(*solver).prepare(e.grid, kept);
    e.solve(*solver, files.units);
    const std::vector<double> found(e.flow.HNEW.data(), e.flow.HNEW.data() + e.grid.nodes());
    if (heads.empty()) heads = found;
    EXPECT_EQ(found, heads) << kept;
  }
}

// Matrices of numbers such as people type them must not be taken for one another.
TEST(Solvers, FingerprintsOfRoundNumbers) {
  const double numbers[] = {0, 1, 2, 5, 10, 30, 50, 55, 100, 512, 1000};
  std::vector<Fingerprint> all;
  for (double a : numbers)
    for (double b : numbers)
      for (double c : numbers) {
        Fingerprint matrix, next;
        matrix.add(a, b, c, -1), all.push_back(matrix);
        next.add(1, 1, a, b), next.add(c, 1, 1, -1), all.push_back(next);
      }
  for (std::size_t i = 0; i < all.size(); ++i)
    for (std::size_t j = 0; j < i; ++j) ASSERT_FALSE(all[i] == all[j]) << i << " and " << j;
}

// A limit that was given is kept; what is needed without one always suffices, however the no-flow cells lie.
TEST(De4, Limits) {
  const struct {
    const char *input, *message;
  } cases[] = {
      {"1 0 0 0\n1 2 1 0 0\n", ""},
      {"1 8 9 6\n1 2 1 0 0\n", "MXBW MUST BE AT LEAST    7"},
      {"1 7 9 7\n1 2 1 0 0\n", "MXUP MUST BE AT LEAST       8"},
      {"1 8 8 7\n1 2 1 0 0\n", "MXLOW MUST BE AT LEAST       9"},
      {"1 8 9 7\n1 2 1 0 0\n", ""},
  };
  for (const auto& c : cases) {
    SolverFiles files;
    Equations e = smallModel({3, 3, 2});
    const std::string message = c.message;
    EXPECT_EQ(e.solve(*make("DE4", c.input, e.grid, files), files.units),
              message.empty() ? Solved::Closed : Solved::Failed);
    EXPECT_NE(files.errors().find(message), std::string::npos) << files.errors();
    EXPECT_EQ(files.errors().empty(), message.empty());
  }
  SolverFiles files;
  for (unsigned seed = 0; seed < 300; ++seed) {
    Equations e = Equations::random(1 + seed % 8, 1 + seed / 8 % 7, 1 + seed / 56, seed);
    EXPECT_EQ(e.solve(*make("DE4", "1 0 0 0\n1 2 1 0 0\n", e.grid, files), files.units), Solved::Closed)
        << files.errors();
  }
}

// Three changes to a line, or two when columns and rows need five digits.
TEST(De4, TablesOfChanges) {
  const struct {
    int columns;
    const char* table;
  } cases[] = {
      {999,
       "   HEAD CHANGE  LAY,ROW,COL  HEAD CHANGE  LAY,ROW,COL  HEAD CHANGE  LAY,ROW,COL\n"
       " -------------------------------------------------------------------------------\n"
       "      4.00     (  1,  1,  2)    2.00     (  1,  1,  2)    1.00     (  1,  1,  2)\n"
       "     0.500     (  1,  1,  2)\n"},
      {1000,
       "     HEAD CHANGE  LAY,ROW,COL      HEAD CHANGE  LAY,ROW,COL\n"
       " ------------------------------------------------------------\n"
       "      4.00     (  1,    1,    2)    2.00     (  1,    1,    2)\n"
       "      1.00     (  1,    1,    2)   0.500     (  1,    1,    2)\n"},
  };
  for (const auto& c : cases) {
    SolverFiles files;
    Equations e(c.columns, 1, 1);
    e.flow.IBOUND.fill(-1), e.flow.IBOUND[1] = 1;
    e.flow.HNEW[0] = e.flow.HNEW[2] = 8;
    EXPECT_EQ(e.solve(*make("DE4", "4 0 0 0\n3 0 0.5 1e-9 0\n", e.grid, files), files.units), Solved::Open);
    EXPECT_NE(files.listing().find(c.table), std::string::npos) << files.listing();
  }
}

// Without the option FREE each item has 10 columns.
TEST(Solvers, FixedColumns) {
  SolverFiles files;
  Space space;
  const Grid grid = Equations(4, 3, 2).grid;
  const auto sip =
      SIP5AL(files.input(11, "# comment\n        50         3\n       1.5     0.001         0    0.0625\n"), grid,
             false, space, files.units);
  SIP5RP(*sip, false, files.units);
  EXPECT_TRUE(sip->MXITER == 50 && sip->NITERPARM == 3 && sip->ACCEL == 1.5 && sip->HCLOSE == 0.001);
  EXPECT_TRUE(sip->ITPARM[2] == 0.9375 && sip->IPRTINT == 999);
  const auto sor =
      SOR5AL(files.input(12, "        70\n       0.0      0.01         4\n"), grid, false, space, files.units);
  SOR5RP(*sor, false, files.units);
  EXPECT_TRUE(sor->MXITER == 70 && sor->ACCEL == 1 && sor->HCLOSE == 0.01 && sor->IPRTINT == 4);
  // 24 cells, 8 of them in a slice: 4·24 + 50 + 3 and 8·4 + 70 reals, 3·50 and 8 + 3·70 integers
  EXPECT_TRUE(space.X == 149 + 102 && space.IX == 150 + 218);
}

}  // namespace
