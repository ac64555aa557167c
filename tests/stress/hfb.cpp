#include "stress/hfb.h"

#include <functional>

#include "files.h"
#include "flow/plainflow.h"

namespace {

// A flow package with a water table in layer 1, which makes the conductances of some layers anew.
struct Rebuilding : PlainFlow {
  std::vector<int> layers;
  Rebuilding(const Grid& grid, std::vector<int> layers) : PlainFlow(grid), layers(std::move(layers)) {}
  bool LAYFLOWTYPE(int layer) const override { return layer == 1; }
  bool rebuiltConductances(int layer) const override { return std::ranges::count(layers, layer) > 0; }
};

// Two layers, from 10 to 0 and on to -10, whose columns are 1, 2 and 4 wide and whose rows 1, 3 and 5. All faces conduct
// 10. Heads follow the layer: 4 in layer 1, which has a water table, 99 in layer 2, which has none.
struct Site {
  Files files;
  Units& units = files.units;
  Grid grid;
  Flow flow;
  Parameters parameters;
  Space space;
  std::unique_ptr<Hfb> hfb;

  explicit Site(const std::string& input) {
    grid.NCOL = grid.NROW = 3, grid.NLAY = 2;
    grid.DELR = Numbered<Real>(3), grid.DELC = Numbered<Real>(3);
    for (int n = 1; n <= 3; ++n) grid.DELR[n] = 1 << (n - 1), grid.DELC[n] = 2 * n - 1;
    grid.CBEDFLAG = grid.BOTINDEX = Numbered<int>(2);
    grid.BOTINDEX[1] = 1, grid.BOTINDEX[2] = 2;
    for (const Real z : {10, 0, -10}) grid.BOTELEV.insert(grid.BOTELEV.end(), 9, z);
    flow = Flow(grid);
    std::ranges::fill(flow.HNEW.layer(1), 4), std::ranges::fill(flow.HNEW.layer(2), 99);
    rebuild(1), rebuild(2);
    files.input(11, input);
  }
  void rebuild(int layer) {
    for (Cells<Real>* C : {&flow.CONDROW, &flow.CONDCOL}) std::ranges::fill(C->layer(layer), 10);
  }
  void read(int ITERP = 1) {
    hfb = GWF1HFB6AL(11, space, units);
    const Rebuilding flowPackage(grid, {});
    GWF1HFB6RPPA(*hfb, &flowPackage, grid, ITERP, parameters, flow, units);
  }
};

}  // namespace

// Each barrier stands in a face of layer 2 and conducts as much as the face, 10, so that 5 are left. HYDCHR is that over
// the thickness of 10 and the width of the face.
TEST(Barriers, FacesByTheirCells) {
  const struct { const char* input; bool inRow; int column, row; } cases[] = {
      {"2 2 1 2 2 0.33333333333333333", true, 1, 2}, {"2 3 3 3 2 0.2", true, 2, 3},
      {"2 1 2 2 2 0.5", false, 2, 1},                {"2 3 3 2 3 0.25", false, 3, 2},
  };
  for (const auto& c : cases) {
    Site m("0 0 1\n" + std::string(c.input) + "\n");
    m.read();
    const int face = m.grid.cell(c.column, c.row, 2);
    for (int n = 0; n < 18; ++n) {
      EXPECT_NEAR(m.flow.CONDROW[n], n == face && c.inRow ? 5 : 10, 1e-6) << c.input << " cell " << n;
      EXPECT_NEAR(m.flow.CONDCOL[n], n == face && !c.inRow ? 5 : 10, 1e-6) << c.input << " cell " << n;
    }
    EXPECT_EQ(m.hfb->active[0].conductance, 10);
  }
}

// In the layer with a water table the barrier is 4 high, in the other one 10: 10·B/(10 + B) with B = 2.5 · 4 and 1 · 10.
TEST(Barriers, ArePutInWhereConductancesAreNew) {
  Site m("0 0 2\n1 1 1 1 2 2.5\n2 1 1 1 2 1.\n");
  m.read();
  const auto expect = [&](double layer1, double layer2) {
    EXPECT_EQ(m.flow.CONDROW[0], layer1);
    EXPECT_EQ(m.flow.CONDROW[9], layer2);
  };
  expect(10, 5);
  for (int iteration = 1; iteration <= 2; ++iteration) {
    m.rebuild(1);
    GWF1HFB6FM(*m.hfb, Rebuilding(m.grid, {1}), m.flow);
    expect(5, 5);
  }
  m.rebuild(1), m.rebuild(2);
  GWF1HFB6FM(*m.hfb, Rebuilding(m.grid, {1, 2}), m.flow);
  expect(5, 5);
  m.flow.CONDROW[0] = 0;  // a dry cell
  GWF1HFB6FM(*m.hfb, Rebuilding(m.grid, {1}), m.flow);
  expect(0, 5);
  EXPECT_EQ(m.hfb->active[0].conductance, 10);
}

// 3 barriers of a parameter, of which 0.5 · 2 · 0.1, 0.5 · 2 · 0.2 and 0.5 · 2 · 0.1 is left, behind one of its own.
TEST(Barriers, OfParameters) {
  const std::string input =
      "# a wall\n1 3 1 NOPRINT\nWALL HFB 0.5 3\nSFAC 2.\n2 1 1 1 2 0.1\n2 2 1 2 2 0.2\n2 3 2 3 1 0.1\n"
      "2 1 1 2 1 0.1\n1\nwall\n";
  for (const bool print : {false, true}) {
    Site m(print ? std::string(input).erase(input.find(" NOPRINT"), 8) : input);
    m.read();
    EXPECT_EQ(m.space.RX, 7 * 7);
    const double HYDCHR[] = {0.1, 0.1, 0.2, 0.1};
    ASSERT_EQ(m.hfb->active.size(), 4u);
    for (std::size_t n = 0; n < 4; ++n) EXPECT_NEAR(m.hfb->active[n].HYDCHR, HYDCHR[n], 1e-7);
    EXPECT_NEAR(m.flow.CONDROW[m.grid.cell(1, 2, 2)], 10 * 6 / 16., 1e-6);  // 3 wide: 0.2 · 10 · 3
    EXPECT_EQ(m.parameters.find("WALL")->PARINST, 1);

    const std::string listing = m.files.listing();
    const std::string defined = "\n BARRIER  LAYER  IROW1  ICOL1  IROW2  ICOL2     FACTOR\n " + std::string(56, '-') +
                                "\n      1      2       1      1      1      2   0.2000\n";
    const std::string own = "      1      2      1      1      2      1   0.10000\n";
    const std::string active = "\n      4      2      3      1       3.000           2.000          0.1000\n";
    for (const std::string& text : {defined, own, active})
      EXPECT_EQ(listing.find(text) != std::string::npos, print) << text << listing;
    EXPECT_NE(listing.find("\n      4 HFB BARRIERS\n"), std::string::npos) << listing;

    // The next pass reads the file again, with another value of the parameter.
    m.parameters.PARCHECKED = true;
    m.parameters.find("WALL")->B = 1;
    m.units.rewind(11);
    m.read(2);
    EXPECT_NEAR(m.hfb->active[2].HYDCHR, 0.4, 1e-7);
  }
}

TEST(Barriers, MistakesStopTheRun) {
  const struct { const char *input, *message; } cases[] = {
      {"0 0 -1\n", "ERROR: THE HFB PACKAGE CANNOT HAVE"},
      {"0 1500000000 0\n", "ERROR: THE HFB PACKAGE CANNOT HAVE"},
      {"0 0 1\n3 1 1 1 2 1.\n", "Layer number in list is outside of the grid"},
      {"0 0 1\n1 3 1 4 1 1.\n", "Row number in list is outside of the grid"},
      {"0 0 1\n1 1 1 1 0 1.\n", "Column number in list is outside of the grid"},
      {"0 0 4\n1 1 1 2 2 1.\n1 1 1 1 2 1.\n1 1 1 1 3 1.\n1 1 1 1 1 1.\n",  // diagonal, right, too far, the same cell
       "ERROR DETECTED IN LOCATION DATA OF BARRIER NO.      1\n"
       " ROW     1, COLUMN     1 AND ROW     2, COLUMN     2 ARE NO NEIGHBOURS\n"
       " ERROR DETECTED IN LOCATION DATA OF BARRIER NO.      3\n"
       " ROW     1, COLUMN     1 AND ROW     1, COLUMN     3 ARE NO NEIGHBOURS\n"
       " ERROR DETECTED IN LOCATION DATA OF BARRIER NO.      4\n"},
      {"1 2 1\nWALL HFB 1. 2\n1 1 1 1 2 1.\n1 1 1 2 2 1.\n", "LOCATION DATA OF BARRIER NO.      5\n"},
      {"1 1 0\nWALL HFB 1. 1\n1 1 1 1 4 1.\n", "Column number in list is outside of the grid"},
      {"1 1 0\nWALL WEL 1. 1\n", "Parameter type must be:HFB  in the HFB  Package"},
      {"1 2 0\nWALL HFB 1. 1 INSTANCES 2\n", "PARAMETER \"WALL      \" HAS INSTANCES"},
      {"1 1 0\nWALL HFB 1. 1\n1 1 1 1 2 1.\n-1\n", "THE NUMBER OF HFB PARAMETERS IN USE CANNOT BE"},
      {"1 1 0\nWALL HFB 1. 1\n1 1 1 1 2 1.\n1\nFENCE\n", "The HFB  file specifies an undefined parameter:FENCE"},
  };
  for (const auto& c : cases) {
    Site m(c.input);
    EXPECT_THROW(m.read(), Stop) << c.input;
    EXPECT_NE(m.files.listing().find(c.message), std::string::npos) << c.input << m.files.listing();
  }
  Site m("0 0 0\n");
  m.hfb = GWF1HFB6AL(11, m.space, m.units);
  EXPECT_THROW(GWF1HFB6RPPA(*m.hfb, nullptr, m.grid, 1, m.parameters, m.flow, m.units), Stop);
  EXPECT_NE(m.files.listing().find("SELECTED FLOW PACKAGE DOES NOT SUPPORT HFB PACKAGE"), std::string::npos);
}
