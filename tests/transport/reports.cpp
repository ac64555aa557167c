/*
 * Checks what transport writes of concentrations, their changes, observation wells and the solute
 * budget. Each test builds a block, sets the move counters and concentrations by hand, calls one
 * report and compares the text of the listing or of an output file. No transport is computed, so
 * the expected numbers follow from the values set here. Output files are named by their unit
 * number, which is how a test finds its text again.
 */
#include "block.h"
#include "transport/reports/budget.h"
#include "transport/reports/concentrations.h"
#include "transport/reports/statistics.h"
#include "transport/reports/wells.h"

// What transport tells of concentrations.

namespace {

// Opens an output file and lists it among those of transport.
int output(Block& block, QslType type, int unit, Form form = Form::Formatted) {
  block.units.open(unit, block.files.path(std::to_string(unit)), form, Status::Replace, Action::ReadWrite);
  // A type has one slot, so a second file of the same type replaces the first there, though both
  // units stay open.
  return block.qsl.files.QSLUNIT[type.slot] = unit;
}
std::string textOf(Block& block, int unit) {
  // Without the flush, text still held by the unit could be absent from what is read.
  block.units.flush(unit);
  return block.files.read(std::to_string(unit));
}

// A subgrid of 2 columns, 2 rows and 2 layers in a grid of cells 1 by 1 by 1; the first move is written.
struct Plume : Block {
  // Places are given as layer, row, column, so the subgrid covers layers, rows and columns 2 to 3
  // of the grid. Concentrations 1 to 8 run along columns first, then rows, then layers.
  Plume() : Block(4, 3, 3, {2, 2, 2}, {3, 3, 3}) {
    transport.water.THCK[0] = 0.5;  // a water table
    for (int n = 0; n < 8; ++n) transport.solute.CONC[n] = n + 1;
    transport.options.NPNTCL = 1;
    transport.moves.NMOV = 2;
    transport.moves.SUMTCH = 0.5;
  }
};

}  // namespace

TEST(Concentrations, Listed) {
  Plume plume;
  plume.transport.moves.IMOV = 0;
  plume.transport.options.ICONFM = 4;
  QSL1CNOT(plume.grid, plume.time, plume.transport, plume.units);
  EXPECT_TRUE(plume.lists("\n\n  CONCENTRATIONS: SUBGRID LAYER   2 = AQUILEX LAYER   3\n\n"
                          "  AT END OF TRANSPORT TIME INCREMENT      0 IN TIME STEP   1 IN STRESS PERIOD  1\n"))
      << plume.files.listing();
  // The second row of the second layer has nodes 6 and 7, thus 7 and 8.
  EXPECT_TRUE(plume.lists("\n   2     7.00    8.00\n")) << plume.files.listing();
}

TEST(Concentrations, InTextFiles) {
  Plume rows;
  output(rows, "CNCA", 30);
  rows.transport.moves.IMOV = 0;
  QSL1CNOT(rows.grid, rows.time, rows.transport, rows.units);
  const std::string when = ", IMOV=    0, KSTP=    1, KPER=    1, SUMTCH=5.0000E-01\n";
  EXPECT_EQ(textOf(rows, 30), "CONCENTRATIONS AT NODES IN SUBGRID LAYER    1" + when +
                                  "  1.0000E+00  2.0000E+00\n  3.0000E+00  4.0000E+00\n"
                                  "CONCENTRATIONS AT NODES IN SUBGRID LAYER    2" + when +
                                  "  5.0000E+00  6.0000E+00\n  7.0000E+00  8.0000E+00\n");

  // Where cells are: across from the corner of the grid, down from the top of the subgrid's water.
  Plume points;
  // Here layers run fastest, then columns, then rows. The first cell is 0.5 thick, so its centre
  // is at 0.25 and that of the cell below at 0.5 + 0.5 = 1; elsewhere they are at 0.5 and 1.5.
  // Column 2 of the grid has its centre at x = 1.5.
  output(points, "CNCA", 30);
  points.transport.options.ICONFM = -1;
  points.transport.moves.IMOV = 0;
  QSL1CNOT(points.grid, points.time, points.transport, points.units);
  EXPECT_EQ(textOf(points, 30),
            "CONCENTRATIONS AT NODES (X,Y,Z,CONC): IMOV=    0, KSTP=    1, KPER=    1, SUMTCH=5.0000E-01\n"
            "  1.5000E+00  1.5000E+00  2.5000E-01  1.0000E+00\n  1.5000E+00  1.5000E+00  1.0000E+00  5.0000E+00\n"
            "  2.5000E+00  1.5000E+00  5.0000E-01  2.0000E+00\n  2.5000E+00  1.5000E+00  1.5000E+00  6.0000E+00\n"
            "  1.5000E+00  2.5000E+00  5.0000E-01  3.0000E+00\n  1.5000E+00  2.5000E+00  1.5000E+00  7.0000E+00\n"
            "  2.5000E+00  2.5000E+00  5.0000E-01  4.0000E+00\n  2.5000E+00  2.5000E+00  1.5000E+00  8.0000E+00\n");
}

// From 1 and 4 to 2 and 3, then to 0 and 3.
TEST(Statistics, OfTwoCells) {
  Block block(2, 1, 1);
  Transport& t = block.transport;
  output(block, "PCT", 31), output(block, "GAM0", 32), output(block, "GAM1", 33), output(block, "MEAN", 34);
  t.options.NPNTCL = 1;
  t.moves.NMOV = 2;
  t.solute.CONC[0] = 1, t.solute.CONC[1] = 4;
  // The test starts at move 1, so the values to compare with must be set by hand. After that the
  // report itself has to bring the previous ones up to date.
  t.outputs.initial = t.outputs.previous = t.solute.CONC;
  const double C[2][2] = {{2, 3}, {0, 3}};
  for (int move : {1, 2}) {
    t.moves.IMOV = move;
    for (int n : {0, 1}) t.solute.CONC[n] = C[move - 1][n];
    QSL1PCTOT(block.time, t, block.units);
  }
  // Drops the heading, which is the first line.
  const auto values = [&](int unit) {
    const std::string text = textOf(block, unit);
    return text.substr(text.find('\n') + 1);
  };
  // Percent of change since the previous move: 1 to 2 is 100, 4 to 3 is -25; then 2 to 0 is -100,
  // and 3 stays.
  EXPECT_EQ(values(31), "  1.0000E+02 -2.5000E+01\n -1.0000E+02  0.0000E+00\n");
  // Change since the start, divided by the smaller of the two values: (3 - 4) / 3 = -1/3. Where
  // the smaller is 0, as in the second move, 0 is written.
  EXPECT_EQ(values(32), "  1.0000E+00 -3.3333E-01\n  0.0000E+00 -3.3333E-01\n");
  // The same quotient, but against the previous move, so the second move gives 0 for the cell that
  // stays at 3.
  EXPECT_EQ(values(33), "  1.0000E+00 -3.3333E-01\n  0.0000E+00  0.0000E+00\n");
  std::istringstream means(textOf(block, 34));
  std::vector<double> numbers;
  for (std::string line; std::getline(means, line);)
    if (line.starts_with(" ")) numbers.push_back(std::stod(line.substr(line.find('=') + 1)));
  // Six numbers for each of two moves; the test must stop here if some are absent, as they are
  // used by index below.
  ASSERT_EQ(numbers.size(), 12u);
  EXPECT_DOUBLE_EQ(numbers[0], 37.5);
  // Both 100 and -25 are 62.5 from their mean of 37.5; the sum of squares is divided by one less
  // than the number of cells, here 1.
  EXPECT_DOUBLE_EQ(numbers[3], 2 * 62.5 * 62.5);
  // The second move begins at index 6; this is the mean of 0 and -1/3.
  EXPECT_DOUBLE_EQ(numbers[7], -1. / 6);
}

TEST(ObservationWells, OneFileOrSeveral) {
  for (const bool one : {true, false}) {
    Block block(4, 1, 2, {2, 1, 1}, {2, 1, 4});
    Transport& t = block.transport;
    output(block, "CNCA", 31), output(block, "CNCA", 32);
    // With 1 after the number of wells, all share the file named with the first well, and the
    // second line has no unit. With 0, each well names its own.
    const int IN = block.files.input(40, one ? "2 1\n2 1 2 31\n2 1 4\n" : "2 0\n2 1 2 31\n2 1 4 32\n");
    QSL1OBSDF(IN, t.options, block.units);
    QSL1OBSRP(IN, t.subgrid, t.options, t.outputs, block.units);
    // Heads are numbered in the whole grid and concentrations in the subgrid: columns 2 and 4 of
    // layer 2 are 5 and 7 there, 1 and 3 here.
    block.flow.HNEW[5] = 12.5, block.flow.HNEW[7] = 10;
    t.solute.CONC[1] = 3, t.solute.CONC[3] = -1;
    for (int move : {0, 1}) {
      t.moves.IMOV = move;
      t.moves.SUMTCH = move * 0.5;
      QSL1OBSOT(block.flow, t, block.units);
    }
    if (one)
      EXPECT_EQ(textOf(block, 31),
                " \"OBSERVATION WELL DATA\"\n \"TIME, THEN HEAD AND CONC. FOR EACH OBS. WELL AT NODE (K,I,J)\"\n"
                " \"   TIME:             H & C AT   2,  1,  2    H & C AT   2,  1,  4 \"\n"
                "     0.00000000E+00   1.250E+01   3.000E+00   1.000E+01  -1.000E+00\n"
                "     5.00000000E-01   1.250E+01   3.000E+00   1.000E+01  -1.000E+00\n");
    else
      EXPECT_EQ(textOf(block, 32),
                " \"OBSERVATION WELL DATA\"\n \"NODE  (K,I,J)             2           1           4 \"\n"
                " \"   TIME               HEAD        CONC.\"\n"
                "     0.00000000E+00  1.0000E+01 -1.0000E+00\n     5.00000000E-01  1.0000E+01 -1.0000E+00\n");
  }
}

// A solute budget that ends more than a tenth off is told, with what helps.
TEST(SoluteBudget, FarOff) {
  // 80 and 120 are both 20 percent off 100, so too little and too much are told alike. With ELLAM
  // the advice on particles is left out, and a run without any solute must give no warning.
  const struct { double brought, present; Method method; bool told, advised; } cases[] = {
      {100, 95, Method::MOC, false, false},  {100, 80, Method::MOC, true, true}, {100, 120, Method::MOCIMP, true, true},
      {100, 80, Method::ELLAM, true, false}, {0, 0, Method::MOC, false, false}};
  for (const auto& c : cases) {
    // A new block for each case keeps warnings of earlier cases out of the listing.
    Block block(2, 1, 1, c.method);
    block.transport.budget[SoluteTerm::Wells].in = c.brought;
    block.transport.budget.dissolved.present = c.present;
    warnOfBudget(block.transport, block.units);
    EXPECT_EQ(block.lists("THE SOLUTE BUDGET OF THIS RUN IS OFF BY    20.0 PERCENT"), c.told) << c.present;
    EXPECT_EQ(block.lists("MORE PARTICLES"), c.advised) << c.present;
  }
}
