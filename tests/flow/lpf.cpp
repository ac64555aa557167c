/*
 * Tests the LPF package, from reading its input to the conductances and storage terms of the
 * equations. Most inputs are put together by Deck; Aquifer::readLpf reads them, which also
 * computes conductances and eliminates cells, and formulate then works with the heads of the
 * moment. That is why the test of elimination sets heads before reading, while those of drying,
 * wetting and storage set them between reading and formulating.
 */
#include "flow/lpf.h"

#include <cmath>

#include "aquifer.h"

namespace {

// A file of LPF with one value for every array; flags and properties by layer.
struct Deck {
  int layers = 1;
  // Each string is a whole line of the input with one value per layer, such as "1 0" for two
  // layers.
  std::string LAYTYP = "0", LAYAVG = "0", CHANI = "1.", LAYVKA = "0", LAYWET = "0", wetting = "";
  // They have to stand in the order in which the package reads them, layer by layer, and only
  // those that it asks for: no storage in a steady state, a bed's conductivity only where there is
  // a bed.
  std::vector<std::string> arrays = {};

  std::string text() const {
    std::string s = "0 -999. 0\n";
    for (const std::string* flags : {&LAYTYP, &LAYAVG, &CHANI, &LAYVKA, &LAYWET}) s += *flags + "\n";
    // The record about wetting belongs in the file only if some layer can be wetted.
    if (!wetting.empty()) s += wetting + "\n";
    // An entry with a line break in it lists the values of single cells; one without is a
    // constant.
    for (const std::string& a : arrays)
      s += (a.find('\n') == a.npos ? "CONSTANT " : "INTERNAL 1. (FREE) 0\n") + a + "\n";
    return s;
  }
};

}  // namespace

// Two layers 10 thick, with a confining bed of 2 between them; 3 columns and 2 rows of 100 by 100; HK 5 and 8.
TEST(Lpf, VerticalConductance) {
  struct Case {
    const char* what;
    const char *LAYTYP, *LAYVKA;
    const char *VKA1, *VKCB, *VKA2;
    double head1, head2;
    double resistance;  // area / conductance; 0 for conductance 0
    double fromAbove;   // the same from the middle of the lower layer up to the upper one
  };
  // Resistances add up from the middle of one layer to the middle of the next: 5 / 0.5 + 2 / 0.02
  // + 5 / 0.25 = 130, and the area of 1e4 divided by that is the conductance. Ratios divide HK: 5
  // / 10 and 8 / 16 both give 0.5. A head of 16 over the bottom at 12 leaves 4 of water, half of
  // which counts.
  for (const Case& c : std::initializer_list<Case>{
           {"halves and bed", "0 0", "0 0", "0.5", "0.02", "0.25", 30, 30, 5 / 0.5 + 2 / 0.02 + 5 / 0.25, 120},
           {"ratios", "0 0", "1 1", "10.", "0.02", "16.", 30, 30, 5 / 0.5 + 2 / 0.02 + 5 / 0.5, 110},
           {"water table above: half of its thickness", "1 0", "0 0", "0.5", "0.02", "0.25", 16, 30,
            2 / 0.5 + 100 + 20, 120},
           {"water table below: its upper half is dry", "1 1", "0 0", "0.5", "0.02", "0.25", 16, 9, 2 / 0.5 + 100, 120},
           {"no conductivity above", "0 0", "0 0", "0.", "0.02", "0.25", 30, 30, 0, 120},
           {"none below", "0 0", "0 0", "0.5", "0.02", "0.", 30, 30, 0, 0},
           {"none in the bed", "0 0", "0 0", "0.5", "0.", "0.25", 30, 30, 0, 0},
           {"negative", "0 0", "0 0", "-0.5", "0.02", "-0.25", 30, 30, 0, 0},
       }) {
    SCOPED_TRACE(c.what);
    // The bed lies between 12 and 10, so the layers go from 22 to 12 and from 10 to 0.
    Aquifer a(3, 2, {22, 12, 10, 0}, {1});
    for (double& h : a.flow.HNEW.layer(1)) h = c.head1;
    for (double& h : a.flow.HNEW.layer(2)) h = c.head2;
    Deck d{.layers = 2, .LAYTYP = c.LAYTYP, .LAYAVG = "0 0", .CHANI = "1. 1.", .LAYVKA = c.LAYVKA, .LAYWET = "0 0"};
    d.arrays = {"5.", c.VKA1, c.VKCB, "8.", c.VKA2};
    a.readLpf(d.text());
    a.formulate(1);
    for (int n = 0; n < a.grid.plane(); ++n)
      EXPECT_NEAR(a.flow.CONDVERT[n], c.resistance > 0 ? 1e4 / c.resistance : 0, 1e-12);
    // Only the bed and the upper half of the lower layer count here, 100 + 20 = 120, whatever the
    // heads are and even if the layer above conducts nothing.
    EXPECT_NEAR(*a.lpf->conductanceFromAbove(a.cell(1, 1, 2)), c.fromAbove > 0 ? 1e4 / c.fromAbove : 0, 1e-12);
  }
}

// Anisotropy by cell is part of the mean along columns: K 2 and 6 along rows, ratio 3 and 0.5, 10 thick.
TEST(Lpf, AnisotropyOfBothCells) {
  struct Case {
    const char* LAYAVG;
    double conductance;
  };
  // Along the column the cells have K 2·3 = 6 and 6·0.5 = 3, so T is 60 and 30. The harmonic mean
  // gives 40, the logarithmic one (60 - 30) / ln 2. With equal thickness, LAYAVG 1 and 2 agree.
  for (const Case& c : {Case{"0", 2.0 * 60 * 30 / 90}, {"1", 30 / std::log(2.0)}, {"2", 30 / std::log(2.0)}}) {
    Aquifer a(1, 2, {10, 0});
    // CHANI 0 makes the package read a ratio for each cell, the second array here.
    Deck d{.LAYAVG = c.LAYAVG, .CHANI = "0."};
    d.arrays = {"2.\n6.", "3.\n0.5", "1."};
    a.readLpf(d.text());
    EXPECT_NEAR(a.flow.CONDCOL[0], c.conductance, 1e-12) << "LAYAVG " << c.LAYAVG;
    EXPECT_EQ(a.flow.CONDCOL[1], 0);
  }
}

// The middle one of three layers has HK 0 in its only row of 2 cells.
TEST(Lpf, CellsWithoutAnyConductivityAreEliminated) {
  struct Case {
    const char* what;
    const char *LAYVKA, *VKA1, *VKCB, *VKA2, *VKA3;
    bool stays;
  };
  // HK 0 leaves only the vertical ways. One of them is enough, but it needs conductivity in the
  // cell itself: a VKA of 0, or a ratio that divides HK 0, closes both.
  for (const Case& c : std::initializer_list<Case>{
           {"flow from above and below", "0 0 0", "1.", "1.", "1.", "1.", true},
           {"from above alone", "0 0 0", "1.", "1.", "1.", "0.", true},
           {"from below alone", "0 0 0", "1.", "0.", "1.", "1.", true},
           {"closed bed above, nothing below", "0 0 0", "1.", "0.", "1.", "0.", false},
           {"no vertical conductivity of its own", "0 0 0", "1.", "1.", "0.", "1.", false},
           {"a ratio to HK 0 is none either", "0 1 0", "1.", "1.", "1.", "1.", false},
       }) {
    Aquifer a(2, 1, {40, 30, 29, 19, 9}, {1});
    a.flow.HNEW.fill(50);
    Deck d{
        .layers = 3, .LAYTYP = "0 0 0", .LAYAVG = "0 0 0", .CHANI = "1. 1. 1.", .LAYVKA = c.LAYVKA, .LAYWET = "0 0 0"};
    // VKCB is given for the first layer only, the one with a bed below.
    d.arrays = {"1.", c.VKA1, c.VKCB, "0.", c.VKA2, "1.", c.VKA3};
    a.readLpf(d.text());
    const int n = a.cell(2, 1, 2);
    EXPECT_EQ(a.flow.IBOUND[n], c.stays) << c.what;
    EXPECT_EQ(a.flow.HNEW[n], c.stays ? 50 : -111) << c.what;
    EXPECT_EQ(a.files.listing().find("NODE (LAYER,ROW,COL)   2     1     2 ELIMINATED") == std::string::npos, c.stays);
    EXPECT_EQ(a.flow.IBOUND[a.cell(2, 1, 1)], 1);
  }
}

// 11 cells of 12 fall dry in one iteration, one exactly to its bottom. Wetting is tried in every second iteration.
TEST(Lpf, DryingAndWetting) {
  Aquifer a(4, 3, {20, 10, 0});
  Deck d{.layers = 2, .LAYTYP = "1 0", .LAYAVG = "0 0", .CHANI = "1. 1.", .LAYVKA = "0 0", .LAYWET = "1 0"};
  // This means factor 1, a try in every second iteration, and a new head that is figured from the
  // neighbor's.
  d.wetting = "1. 2 0";
  d.arrays = {"1.", "1.", "-2.", "1.", "1."};
  a.readLpf(d.text());
  a.flow.HNEW.fill(5);
  // A head exactly at the bottom, 10, counts as dry. Only the last cell, with 15, keeps water.
  a.flow.HNEW[0] = 10, a.flow.HNEW[11] = 15;

  a.formulate(1);
  EXPECT_EQ(a.flow.IBOUND[0], 0);
  EXPECT_EQ(a.flow.HNEW[0], -999);
  EXPECT_EQ(a.flow.IBOUND[11], 1);
  EXPECT_EQ(a.flow.CONDROW[10], 0);  // from a dry cell
  EXPECT_NE(a.files.listing().find("\n CELL CONVERSIONS FOR ITER.=  1  LAYER=  1  STEP=  1  PERIOD=   1   (ROW,COL)\n"
                                   "    DRY(  1,  1)   DRY(  1,  2)   DRY(  1,  3)   DRY(  1,  4)   DRY(  2,  1)\n"
                                   "    DRY(  2,  2)   DRY(  2,  3)   DRY(  2,  4)   DRY(  3,  1)   DRY(  3,  2)\n"
                                   "    DRY(  3,  3)\n"),
            std::string::npos)
      << a.files.listing();

  // With -2 for wetting, 12 is needed below; 14 is enough and gives 10 + 1·(14 - 10) = 14.
  for (double& h : a.flow.HNEW.layer(2)) h = 14;
  // 3 isn't a multiple of the interval 2, so the cell stays dry although the head below would do.
  a.formulate(3);
  EXPECT_EQ(a.flow.IBOUND[0], 0);  // not tried
  a.formulate(4);
  EXPECT_EQ(a.flow.IBOUND[0], 1);
  EXPECT_EQ(a.flow.HNEW[0], 14);
  EXPECT_GT(a.flow.CONDVERT[0], 0);
}

TEST(Lpf, Storage) {
  Aquifer a(1, 1, {20, 10});
  a.makeTransient();
  a.time.DELT = 2;
  Deck d{.LAYTYP = "1"};
  d.arrays = {"1.", "1.", "1e-4", "0.2"};  // capacities 1e-4 · 10 · 1e4 = 10 and 0.2 · 1e4 = 2000
  a.readLpf(d.text());
  struct Case {
    double HOLD, HNEW, HCOEF, RIGHTSIDE;
  };
  // Divided by the step of 2, the capacities are 5 and 1000, and the top at 20 separates them.
  // From 22 to 17 the cell gives 5·2 + 1000·3 = 3010, which is -1000·17 + 5·2 + 1000·20. The new
  // head chooses HCOEF, and RIGHTSIDE makes up for the part beyond the top.
  for (const Case& c : {Case{25, 24, -5, -5 * 25.},
                        {18, 17, -1000, -1000 * 18.},
                        {22, 17, -1000, -5 * 2. - 1000 * 20},
                        {18, 21, -5, 1000 * 2. - 5 * 20}}) {
    a.flow.HOLD[0] = static_cast<Real>(c.HOLD), a.flow.HNEW[0] = c.HNEW;
    a.formulate(1);
    EXPECT_NEAR(a.flow.HCOEF[0], c.HCOEF, 1e-9);
    EXPECT_NEAR(a.flow.RIGHTSIDE[0], c.RIGHTSIDE, 1e-9);
  }
}

// All seven types of parameters give the same equations as the arrays, after the same number of lines read.
TEST(Lpf, ArraysAndParameters) {
  const auto formulated = [](const std::string& text) {
    // Aquifer has a reference to its own units, which would still point into the old object after
    // a move. On the heap it stays where it is.
    auto a = std::make_unique<Aquifer>(2, 2, std::vector<double>{30, 20, 18, 0}, std::vector<int>{1});
    a->makeTransient();
    a->flow.HNEW.fill(25), a->flow.HOLD.fill(26);
    a->readLpf(text);
    a->formulate(1);
    return a;
  };
  // Only the second layer has a ratio for VKA, so VK can apply to the first alone and VANI to the
  // second.
  const std::string flags = "\n1 0\n0 0\n0. 0.\n0 1\n0 0\n";
  const auto arrays = formulated("0 0. 0" + flags +
                                 "CONSTANT 5.\nCONSTANT 0.5\nCONSTANT 0.3\nCONSTANT 1e-4\nCONSTANT 0.2\n"
                                 "CONSTANT 0.01\nCONSTANT 5.\nCONSTANT 0.5\nCONSTANT 7.\nCONSTANT 1e-4\n");
  // Ten print codes take the place of ten arrays. As they all differ, they show below which line
  // was read for which array; SY and VKCB of the second layer aren't read and stay 0.
  const auto parameters =
      formulated("0 0. 7" + flags +
                 "A HK 5. 2\n1 NONE ALL\n2 NONE ALL\nB HANI 0.5 2\n1 NONE ALL\n2 NONE ALL\n"
                 "C VK 0.3 1\n1 NONE ALL\nD VANI 7. 1\n2 NONE ALL\nE SS 1e-4 2\n1 NONE ALL\n2 NONE ALL\n"
                 "F SY 0.2 1\n1 NONE ALL\nG VKCB 0.01 1\n1 NONE ALL\n"
                 "-1\n-2\n-3\n-4\n-5\n-6\n-7\n-8\n-9\n-10\n");
  EXPECT_EQ(parameters->lpf->LPFPRINTCODE[1], (std::array{-1, -3, -4, -5, -6, -2}));  // HK VKA SS SY VKCB HANI
  EXPECT_EQ(parameters->lpf->LPFPRINTCODE[2], (std::array{-7, -9, -10, 0, 0, -8}));
  for (Cells<Real> Flow::*part : {&Flow::CONDROW, &Flow::CONDCOL, &Flow::CONDVERT, &Flow::HCOEF, &Flow::RIGHTSIDE})
    for (int n = 0; n < 8; ++n) EXPECT_EQ((parameters->flow.*part)[n], (arrays->flow.*part)[n]) << n;
  // The head of 25 is below the top of the first layer, so SY counts there. The second layer is
  // confined and has SS times its thickness of 18.
  EXPECT_NEAR(arrays->flow.HCOEF[0], -0.2e4, 1e-9);
  EXPECT_NEAR(arrays->flow.HCOEF[4], -1e-4 * 18 * 1e4, 1e-9);
}

// What is wrong in the input, and the words that the listing has for it.
TEST(Lpf, InputErrors) {
  struct Case {
    const char *what, *text, *message;
  };
  for (const Case& c : std::initializer_list<Case>{
           {"wettable but confined", "0 0. 0\n0\n0\n1.\n0\n1\n", "LAYWET must be 0 if LAYTYP is 0"},
           {"unknown mean", "0 0. 0\n0\n3\n1.\n0\n0\n", "3 IS AN INVALID LAYAVG VALUE -- MUST BE 0, 1, or 2"},
           {"parameter of another package", "0 0. 1\n0\n0\n1.\n0\n0\nP RCH 1. 1\n1 NONE ALL\n",
            "Invalid parameter type for LPF Package"},
           {"HANI with a fixed ratio", "0 0. 1\n0\n0\n1.\n0\n0\nP HANI 1. 1\n1 NONE ALL\n",
            "WHEN A HANI PARAMETER IS USED, CHANI FOR ALL LAYERS"},
           {"VK where VKA is a ratio", "0 0. 1\n0\n0\n1.\n1\n0\nP VK 1. 1\n1 NONE ALL\n",
            "LAYVKA entered for layer   1 is:   1; however, layer   1 is\n"
            " listed in a cluster for parameter \"P\" of type VK"},
           {"VANI where it isn't", "0 0. 1\n0\n0\n1.\n0\n0\nP VANI 1. 1\n1 NONE ALL\n",
            "parameters of type VANI can apply"},
           {"bottom above top", "0 0. 0\n0\n0\n1.\n0\n0\nCONSTANT 1.\nCONSTANT 1.\n",
            "Negative cell thickness at (layer,row,col)   1,    1,    1\n Top elevation, bottom elevation:"},
       }) {
    // Only the last case needs a bottom above the top. The texts are compared as strings, since ==
    // on the pointers would compare addresses.
    Aquifer a(2, 1, {0, std::string(c.what) == "bottom above top" ? 10. : -10.});
    EXPECT_THROW(a.readLpf(c.text), Stop) << c.what;
    EXPECT_NE(a.files.listing().find(c.message), std::string::npos) << c.what << "\n" << a.files.listing();
  }
}

TEST(Lpf, ConstantHeadCellsMustNotGoDry) {
  Aquifer a(2, 1, {20, 10});
  Deck d{.LAYTYP = "1"};
  d.arrays = {"1.", "1."};
  a.readLpf(d.text());
  // 9 is below the bottom at 10. Other cells would just dry, but for a constant head the run ends,
  // and the listing names the first such cell.
  a.flow.HNEW.fill(9);
  a.flow.IBOUND.fill(-1);
  EXPECT_THROW(a.formulate(2), Stop);
  EXPECT_NE(a.files.listing().find("LAYER=  1 ROW=    1 COLUMN=    1 ITERATION=  2 TIME STEP=  1 STRESS PERIOD=   1"),
            std::string::npos);
}
