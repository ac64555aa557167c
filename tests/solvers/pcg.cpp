/*
 * Checks the conjugate-gradient solver with its two kinds of preconditioning, its failures and its
 * printed reports. Each test builds equations and a solver, then makes outer iterations until the
 * solver closes, fails or reaches MXITER. The solver notes the largest change and residual of
 * every inner iteration in its history, which is compared with numbers worked out by hand or with
 * a plain version of the method. Heads are checked against elimination, the plain version or a
 * formula.
 */
#include "solvers/pcg.h"

#include <gtest/gtest.h>

#include "solvers/equations.h"
#include "solvers/plainpcg.h"

namespace {

// Tests fill this by position, so the order of the members matters: {60, 20, 1, 0.8, 0.97} sets
// damping to 0.8 and relaxation to 0.97.
struct Settings {
  int MXITER, ITER1, IPRECOND;
  double DAMPFAC = 1, RELAXFAC = 1;
  int POLYOPT = 0;
  double closure = 1e-4;
};

Pcg solver(const Settings& s, const Grid& grid) {
  Pcg pcg;
  pcg.MXITER = s.MXITER, pcg.ITER1 = s.ITER1, pcg.IPRECOND = s.IPRECOND;
  // One number serves as the limit for both head changes and residuals.
  pcg.HCLOSE = pcg.RCLOSE = s.closure;
  pcg.RELAXFAC = s.RELAXFAC, pcg.POLYOPT = s.POLYOPT, pcg.DAMPFAC = s.DAMPFAC;
  // Above 1 the reports are suppressed. Messages about failures still have to appear, as a test
  // below demands.
  pcg.IQUIET = 2;
  // Comes last, so that it finds all settings in place.
  pcg.prepare(grid);
  return pcg;
}

// Head 10 in the first cell, one unit of water a day taken from the last one, all conductances 1.
Equations smallModel() {
  Equations e(4, 3, 1);
  e.flow.IBOUND[0] = -1;
  e.flow.HNEW[0] = 10;
  // A positive right side is water taken out, a negative one water brought in.
  e.flow.RIGHTSIDE[11] = 1;
  return e;
}

// Worked out independently.
TEST(Pcg, HistoryOfASmallModel) {
  const struct { int type; double change[3], residual[3]; int calls; std::size_t inner; } cases[] = {
      {1, {9.560, 0.1394, 0.007144}, {0.1064, -0.01883, 0.001922}, 2, 6},
      {2, {6.355, 7.527, 2.304}, {-2.064, -1.797, -0.3515}, 2, 8},
  };
  for (const auto& c : cases) {
    SolverFiles files;
    Equations e = smallModel();
    Pcg pcg = solver({20, 20, c.type}, e.grid);
    EXPECT_EQ(e.solve(pcg, files.units), Solved::Closed);
    // The first inner iteration of each call is marked, so the marks count the calls.
    EXPECT_EQ(std::ranges::count(pcg.history, true, &Pcg::Inner::first), c.calls);
    ASSERT_EQ(pcg.history.size(), c.inner);
    for (std::size_t k = 0; k < 3; ++k) {
      // The expected values have four digits, so rounding alone can put them off by up to 5e-4 of
      // their size.
      EXPECT_NEAR(pcg.history[k].change.value, c.change[k], 6e-4 * std::abs(c.change[k]));
      EXPECT_NEAR(pcg.history[k].residual.value, c.residual[k], 6e-4 * std::abs(c.residual[k]));
    }
  }
}

// The heads meet the equations, and every inner iteration goes the way of the method as it is written down.
TEST(Pcg, RandomModels) {
  const struct { int columns, rows, layers; } grids[] = {{7, 6, 4}, {1, 9, 5}, {11, 1, 6}, {9, 8, 1},
                                                         {23, 1, 1}, {1, 17, 1}, {1, 1, 12}, {5, 5, 5}};
  // Where MXITER is 1, the single call has to close by itself, with up to 400 or 900 inner
  // iterations. The others get few inner iterations and many calls, some with damping, relaxation
  // or the other choice of polynomial.
  const Settings settings[] = {{50, 7, 1}, {1, 400, 1}, {60, 20, 1, 0.8, 0.97}, {50, 30, 3}, {200, 9, 2}, {1, 900, 2},
                               {80, 40, 2, 0.7, 1, 2}};
  unsigned seed = 0;
  for (const auto& g : grids)
    for (Settings s : settings) {
      // The seed is raised only when the equations are made, further down, so the one in use is
      // named with + 1. Each of the 56 combinations gets its own model.
      SCOPED_TRACE(testing::Message() << g.columns << "x" << g.rows << "x" << g.layers << " type " << s.IPRECOND
                                      << " MXITER " << s.MXITER << " seed " << seed + 1);
      SolverFiles files;
      Equations e = Equations::random(g.columns, g.rows, g.layers, ++seed);
      // The default of 1e-4 would stop too early for heads that must be right to 1e-6.
      s.closure = 1e-9;
      Pcg pcg = solver(s, e.grid);
      const std::vector<double> heads = e.elimination();
      // This has to come before the solve, which overwrites the heads that both methods must start
      // from.
      const PlainPcg plain(e, pcg);
      ASSERT_EQ(e.solve(pcg, files.units), Solved::Closed);
      EXPECT_LT(e.largestError(heads), 1e-6);
      // Rounding errors grow from one iteration to the next, so only the first ones can be compared.
      for (std::size_t k = 0; k < std::min({pcg.history.size(), plain.history.size(), std::size_t(8)}); ++k) {
        // The margin is a part of the largest change of the whole run, not of this one: late
        // changes are tiny differences of large numbers and have few correct digits.
        EXPECT_NEAR(pcg.history[k].change.value, plain.history[k].change, 1e-7 * plain.largestChange) << k;
        EXPECT_NEAR(pcg.history[k].residual.value, plain.history[k].residual, 1e-7 * plain.largestResidual) << k;
      }
    }
}

// Layers too large to be worked on in one piece: the heads are those of the plain method.
TEST(Pcg, LargeLayers) {
  for (int type : {1, 2}) {
    SCOPED_TRACE(type);
    SolverFiles files;
    // With 10800 cells the full matrix for elimination would take over 900 megabytes, so the plain
    // method supplies the heads.
    Equations e = Equations::random(90, 60, 2, 1);
    Pcg pcg = solver({.MXITER = 50, .ITER1 = 60, .IPRECOND = type, .closure = 1e-9}, e.grid);
    const PlainPcg plain(e, pcg);
    // Heads of a plain run that had not closed would be no measure for the solver.
    ASSERT_TRUE(plain.closed);
    ASSERT_EQ(e.solve(pcg, files.units), Solved::Closed);
    EXPECT_LT(e.largestError(plain.heads), 1e-6);
  }
}

// As much water comes in as goes out, but no head is given: the matrix is singular, and so is its factor unless the
// diagonal is raised. Heads are the same as with a given one, but for a constant.
TEST(Pcg, RegionWithoutAnyGivenHead) {
  SolverFiles files;
  Equations e(4, 3, 2), given(4, 3, 2);
  // One unit enters the first cell and leaves from the last. In the second model the first cell
  // has a given head of 0 and supplies that unit itself, so the flows are the same in both.
  for (Equations* x : {&e, &given}) x->flow.RIGHTSIDE[0] = -1, x->flow.RIGHTSIDE[23] = 1;
  given.flow.IBOUND[0] = -1;
  const std::vector<double> heads = given.elimination();
  Pcg pcg = solver({1, 50, 1}, e.grid);
  EXPECT_EQ(e.solve(pcg, files.units), Solved::Closed);
  // Taking off the head of the first cell removes the constant that the equations leave open.
  for (int n = 0; n < 24; ++n) EXPECT_NEAR(e.flow.HNEW[n] - e.flow.HNEW[0], heads[static_cast<std::size_t>(n)], 1e-3);
}

// Thin layers below wide cells: next to the conductances between layers those within them are nearly nothing, yet all
// water leaves through them. From each of the 39 columns comes 1 in all four layers together, so that the flow between
// two columns is the number of those beyond, and a quarter of it in a layer.
TEST(Pcg, ThinLayers) {
  for (const int type : {1, 2}) {
    SolverFiles files;
    Equations e(40, 40, 4);
    for (int n = 0; n < e.grid.nodes(); ++n) {
      // Between layers water now passes a million times more easily than within them.
      e.flow.CONDVERT[n] *= 1e6;
      e.flow.RIGHTSIDE[n] = Real(-0.25);
      if (e.grid.place(n).column == 1) e.flow.IBOUND[n] = -1;
    }
    Pcg pcg = solver({1, 400, type}, e.grid);
    EXPECT_EQ(e.solve(pcg, files.units), Solved::Closed);
    // In each layer the flow from column k + 1 to column k is 0.25 · (40 - k), and with
    // conductance 1 that is also the step in head. The steps from 1 to 39 add up to 0.25 · 780 =
    // 195.
    EXPECT_NEAR(e.flow.HNEW[e.grid.cell(40, 20, 3)], 0.25 * 39 * 40 / 2, 1e-2) << type;
    // Type 2 is allowed six times as many iterations with these uneven conductances.
    EXPECT_LE(pcg.history.size(), type == 1 ? 50u : 300u);
  }
}

TEST(Pcg, EquationsThatCannotBeSolved) {
  const struct {
    const char* name;
    // A plain function pointer is enough, since none of the lambdas captures anything.
    void (*spoil)(Equations&);
    Settings settings;
    const char* message;
  } cases[] = {
      {"a cell that isn't diagonally dominant", [](Equations& e) { e.flow.HCOEF[5] = 50; }, {20, 20, 1},
       "MATRIX IS SEVERELY NON-DIAGONALLY DOMINANT.  CHECK INPUT FILES.\n -- STOP EXECUTION (PCG2AP)\n"},
      {"the same in a scaled matrix", [](Equations& e) { e.flow.HCOEF[5] = 50; }, {20, 20, 2},
       "MATRIX IS SEVERELY NON-DIAGONALLY DOMINANT.  CHECK INPUT FILES.\n -- STOP EXECUTION (PCG2AP)\n"},
      {"a stress that is no number", [](Equations& e) { e.flow.RIGHTSIDE[6] = NAN; }, {20, 20, 1},
       "NOT A FINITE NUMBER AT LAYER   1,  ROW     2,  COLUMN     3"},
      {"an infinite head", [](Equations& e) { e.flow.HNEW[0] = INFINITY; }, {1, 20, 1},
       "NOT A FINITE NUMBER AT LAYER   1,  ROW     1,  COLUMN     1"},
      {"water that can't leave",
       [](Equations& e) {
         // Two cells that both take in water, without a given head or any other way out: no heads
         // can meet these equations.
         e = Equations(2, 1, 1);
         e.flow.RIGHTSIDE[0] = e.flow.RIGHTSIDE[1] = -1;
       },
       {1, 20, 2},
       "CONJUGATE-GRADIENT METHOD FAILED.\n SET MXITER GREATER THAN ONE AND TRY AGAIN.  STOP EXECUTION\n"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    SolverFiles files;
    Equations e = smallModel();
    c.spoil(e);
    Pcg pcg = solver(c.settings, e.grid);
    // A solver that gives up must do three things: return Failed, raise ERRFLAG, and write its
    // message to the listing as well as to the error file. Places in messages count from 1, so
    // cell 6 of the four columns is row 2, column 3.
    EXPECT_EQ(e.solve(pcg, files.units), Solved::Failed);
    EXPECT_GT(files.units.ERRFLAG, 0);
    EXPECT_NE(files.listing().find(c.message), std::string::npos) << files.listing();
    EXPECT_NE(files.errors().find(c.message), std::string::npos) << files.errors();
  }
}

// Equal heads without stresses leave a residual of exactly 0. The length of a step is then a
// quotient of two zeros, which must not turn the heads into NaN. One iteration is noted, and even
// with MXITER 5 no second call follows.
TEST(Pcg, HeadsThatAlreadyMeetTheEquations) {
  for (const Settings& s : {Settings{1, 20, 1}, Settings{1, 20, 2}, Settings{5, 20, 1}}) {
    SolverFiles files;
    Equations e(4, 3, 2);
    e.flow.HNEW.fill(7);
    Pcg pcg = solver(s, e.grid);
    EXPECT_EQ(e.solve(pcg, files.units), Solved::Closed);
    EXPECT_EQ(pcg.history.size(), 1u);
    EXPECT_EQ(e.flow.HNEW[5], 7);
  }
}

std::string after(const std::string& text, const std::string& line) {
  const auto at = text.find(line);
  // Without this case substr would throw, and the test would end before showing the text.
  return at == std::string::npos ? "(nothing)" : text.substr(at);
}

TEST(Pcg, InputAndReports) {
  SolverFiles files;
  Equations e = smallModel();
  Space space;
  // In the last line the interval and the damping are 0; the report below shows them as 999 and 1.
  files.input(11, "# Heads to a tenth of a millimetre\n20 20 2\n1e-4 1e-4 1 0 0 0 0\n");
  auto pcg = PCG2AL(11, e.grid, true, space, files.units);
  PCG2RP(*pcg, e.grid, true, files.units);
  EXPECT_EQ(e.solve(*pcg, files.units), Solved::Closed);
  // There are 12 cells and 20 · 20 = 400 possible inner iterations. The sums are 824, 2800 and 48,
  // the same as in the listing.
  EXPECT_EQ(space.X, 2 * 12 + 2 * 400);
  EXPECT_EQ(space.IX, 7 * 400);
  EXPECT_EQ(space.Z, 4 * 12);
  // Compared character by character, blanks included. The changes are those of type 2 in the small
  // model above: seven iterations in the first call and one in the second, each call starting with
  // a 1 in front.
  EXPECT_EQ(files.listing(), R"(
 PCG2 -- CONJUGATE GRADIENT SOLUTION PACKAGE, VERSION 2.4, 12/29/98
 # Heads to a tenth of a millimetre
 MAXIMUM OF     20 CALLS OF SOLUTION ROUTINE
 MAXIMUM OF     20 INTERNAL ITERATIONS PER CALL TO SOLUTION ROUTINE
 MATRIX PRECONDITIONING TYPE :    2
        824 ELEMENTS IN X ARRAY ARE USED BY PCG
       2800 ELEMENTS IN IX ARRAY ARE USED BY PCG
         48 ELEMENTS IN Z ARRAY ARE USED BY PCG



            SOLUTION BY THE CONJUGATE-GRADIENT METHOD
            -------------------------------------------
                     MAXIMUM NUMBER OF CALLS TO PCG ROUTINE =       20
                         MAXIMUM ITERATIONS PER CALL TO PCG =       20
                                MATRIX PRECONDITIONING TYPE =        2
                                    THE MATRIX WILL BE SCALED
         RELAXATION FACTOR (ONLY USED WITH PRECOND. TYPE 1) =    0.10000E+01
  PARAMETER OF POLYNOMIAL PRECOND. = 2 (2) OR IS CALCULATED :        0
                          HEAD CHANGE CRITERION FOR CLOSURE =    0.10000E-03
                      RESIDUAL CHANGE CRITERION FOR CLOSURE =    0.10000E-03
             PCG HEAD AND RESIDUAL CHANGE PRINTOUT INTERVAL =      999
      PRINTING FROM SOLVER IS LIMITED(1) OR SUPPRESSED (>1) =        0
                                          DAMPING PARAMETER =    0.10000E+01


     2 CALLS TO PCG ROUTINE FOR TIME STEP   1 IN STRESS PERIOD    1
     8 TOTAL ITERATIONS

 B OF THE POLYNOMIAL PRECONDITIONING METHOD:   0.2116E+01

 MAXIMUM HEAD CHANGE FOR EACH ITERATION (1 INDICATES THE FIRST INNER ITERATION):

   HEAD CHANGE    HEAD CHANGE    HEAD CHANGE    HEAD CHANGE    HEAD CHANGE
  LAYER,ROW,COL  LAYER,ROW,COL  LAYER,ROW,COL  LAYER,ROW,COL  LAYER,ROW,COL
---------------------------------------------------------------------------
  1   6.355      0   7.527      0   2.304      0  0.1843      0  0.8173E-02
  (  1,  2,  1)  (  1,  3,  3)  (  1,  1,  3)  (  1,  3,  2)  (  1,  2,  4)
  0 -0.2518E-03  0 -0.2081E-04  1 -0.6252E-06
  (  1,  2,  3)  (  1,  3,  1)  (  1,  3,  3)

 MAXIMUM RESIDUAL FOR EACH ITERATION (1 INDICATES THE FIRST INNER ITERATION):

   RESIDUAL       RESIDUAL       RESIDUAL       RESIDUAL       RESIDUAL
  LAYER,ROW,COL  LAYER,ROW,COL  LAYER,ROW,COL  LAYER,ROW,COL  LAYER,ROW,COL
---------------------------------------------------------------------------
  1  -2.064      0  -1.797      0 -0.3515      0 -0.2110E-01  0  0.8948E-03
  (  1,  3,  3)  (  1,  1,  3)  (  1,  3,  2)  (  1,  2,  4)  (  1,  2,  3)
  0  0.4286E-04  0  0.2053E-05  1  0.1303E-06
  (  1,  3,  1)  (  1,  3,  3)  (  1,  1,  4)


)");
}

// With IQUIET below 0 only the last ITER1 inner iterations are listed; steps in the middle of a period list none.
TEST(Pcg, ShortReports) {
  SolverFiles files;
  Equations e = smallModel();
  // Without free format each number has a field ten characters wide, so the blanks in these lines
  // count.
  files.input(11,
              "        20         4         1\n"
              "1.E-4     1.E-4     1.                 0         2        -1        .5\n");
  Space space;
  auto pcg = PCG2AL(11, e.grid, false, space, files.units);
  PCG2RP(*pcg, e.grid, false, files.units);
  EXPECT_EQ(pcg->ITER1, 4);
  EXPECT_EQ(pcg->DAMPFAC, 0.5);
  // Step 1 of 4 is neither the last of the period nor a multiple of the printing interval, 2, so
  // no table is due.
  e.time.NSTEP[1] = 4;
  e.solve(*pcg, files.units);
  EXPECT_EQ(files.listing().find("HEAD CHANGE FOR"), std::string::npos);

  // The new model brings its own time, so the number of steps has to be set again. Step 2 is a
  // multiple of the interval and gets its tables.
  e = smallModel();
  e.time.NSTEP[1] = 4, e.time.KSTP = 2;
  EXPECT_EQ(e.solve(*pcg, files.units), Solved::Closed);
  const std::string tables = after(files.listing(), " MAXIMUM HEAD CHANGE FOR LAST ITER1 ITERATIONS\n"
                                                    " (1 INDICATES THE FIRST INNER ITERATION):\n");
  EXPECT_NE(tables.find("\n MAXIMUM RESIDUAL FOR LAST ITER1 ITERATIONS\n (1 INDICATES"), std::string::npos) << tables;
  // Each of the two tables has one bracket in its heading and one for each of the last four
  // iterations, 10 in all.
  EXPECT_EQ(std::count(tables.begin(), tables.end(), '('), 2 + 2 * 4) << tables;  // as many places as iterations
}

}  // namespace
