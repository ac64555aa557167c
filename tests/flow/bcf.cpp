/*
 * Tests the BCF package on small aquifers: how its codes and columns are read, when a cell is
 * eliminated, and how conductances vanish and return as a cell dries and is wetted. The first two
 * tests call GWF1BCF6AL alone. The others go through Aquifer::readBcf, and the last one then
 * formulates twice, each time with new heads.
 */
#include "flow/bcf.h"

#include "aquifer.h"

TEST(Bcf, LayerCodes) {
  struct Case {
    const char *codes, *listed;
    bool stops;
  };
  // The last digit of a code is the layer type, the tens choose the mean: 31 is type 1 with mean
  // 30, and 13 is type 3 with mean 10. Type 1 is refused below the top layer.
  for (const Case& c : std::initializer_list<Case>{
           {"31 0",
            "\n         1            1         30 -- *UNCONFINED*\n"
            "         2            0          0 -- HARMONIC\n",
            false},
           {"30 32",
            "\n         1            0         20 -- LOGARITHMIC\n"
            "         2            2         20 -- LOGARITHMIC\n",
            false},
           {"13 23",
            "\n         1            3         10 -- ARITHMETIC\n"
            "         2            3         20 -- LOGARITHMIC\n",
            false},
           {"0 41", "INVALID INTERBLOCK T CODE:  40\n", true},
           {"0 14", "\n         2            4         10 -- ARITHMETIC\n INVALID LAYER TYPE:   4\n", true},
           {"-1 0", "\n         1           -1          0 -- HARMONIC\n INVALID LAYER TYPE:  -1\n", true},
           {"0 1", "LAYER TYPE 1 IS ONLY ALLOWED IN TOP LAYER\n", true},
       }) {
    Aquifer a(2, 1, {20, 10, 0});
    const int IN = a.files.input(11, "0 0. 0 0. 0 0\n" + std::string(c.codes) + "\n");
    const auto define = [&] { GWF1BCF6AL(IN, true, a.grid, a.time, a.space, a.units); };
    if (c.stops) {
      EXPECT_THROW(define(), Stop) << c.codes;
    } else {
      EXPECT_NO_THROW(define()) << c.codes;
    }
    // The message has to be in the listing even when Stop is thrown.
    EXPECT_TRUE(a.files.lists(c.listed)) << c.codes << a.files.listing();
  }
}

TEST(Bcf, FixedColumns) {
  Aquifer a(2, 1, {20, 10, 0});
  const int IN = a.files.input(11, "        -1      -888         1       0.5         0         1\n31 0\n");
  const auto bcf = GWF1BCF6AL(IN, false, a.grid, a.time, a.space, a.units);
  EXPECT_EQ(bcf->CBUNIT, -1);
  EXPECT_EQ(bcf->HDRY, -888);
  EXPECT_EQ(bcf->wetting.WETFACTOR, 0.5);
  EXPECT_EQ(bcf->wetting.WETINTERVAL, 1);  // 0 makes no sense
  // Only the last digit of the code 31 is kept here.
  EXPECT_EQ(bcf->LTBCF[1], 1);
  EXPECT_EQ(bcf->LTBCF[2], 0);
}

// 2 columns, 1 row; cells of 100 by 100. The second cell of layer 2 has no transmissivity.
TEST(Bcf, CellsWithoutAnyConductanceAreEliminated) {
  struct Case {
    const char *leakance1, *leakance2;
    int IBOUND;
    bool stays;
  };
  // With no transmissivity in the cell, the second value of each leakance decides, above and
  // below; one that isn't 0 is enough to keep it. A negative IBOUND doesn't save the cell.
  for (const Case& c : {Case{"1e-3 1e-3", "1e-3 0", 1, true},
                        {"1e-3 0", "1e-3 1e-3", 1, true},
                        {"1e-3 0", "1e-3 0", 1, false},
                        {"1e-3 0", "1e-3 0", -1, false}}) {
    Aquifer a(2, 1, {30, 20, 10, 0});
    a.flow.HNEW.fill(50);
    const int n = a.cell(2, 1, 2);
    // This has to come before readBcf, which does the eliminating.
    a.flow.IBOUND[n] = c.IBOUND;
    const std::string array = "INTERNAL 1. (FREE) 0\n";
    a.readBcf("0 0. 0 0. 0 0\n0 0 0\nCONSTANT 1.\nCONSTANT 5.\n" + array + c.leakance1 + "\n" + array + "5. 0.\n" +
              array + c.leakance2 + "\nCONSTANT 5.\n");
    EXPECT_EQ(a.flow.IBOUND[n], c.stays ? 1 : 0);
    EXPECT_EQ(a.flow.HNEW[n], c.stays ? 50 : -111);
    EXPECT_EQ(a.files.lists("(LAYER,ROW,COL)   2   1   2 ELIMINATED BECAUSE ALL CONDUCTANCES TO NODE ARE 0\n"),
              !c.stays);
  }
}

// A cell that dries is cut off from the layer below; what it had comes back when it becomes wet.
TEST(Bcf, ConductancesComeBack) {
  Aquifer a(2, 1, {20, 10, 0});
  a.readBcf("0 -999. 1 1. 1 0\n1 0\nCONSTANT 1.\nCONSTANT 3.\nCONSTANT 1e-3\nCONSTANT -2.\nCONSTANT 5.\n");
  EXPECT_NEAR(a.flow.CONDVERT[0], 10, 1e-12);
  // This is twice the 10 of the conductance downward. The lowest layer, for which no leakance is
  // given, has no value.
  EXPECT_NEAR(*a.bcf->conductanceFromAbove(0), 20, 1e-12);
  EXPECT_FALSE(a.bcf->conductanceFromAbove(a.cell(1, 1, 2)));
  a.flow.HNEW.fill(11);
  // 9 is below the bottom at 10, so this cell dries; the others in its layer keep 1 of water.
  a.flow.HNEW[0] = 9;
  a.formulate(1);
  EXPECT_EQ(a.flow.IBOUND[0], 0);
  EXPECT_EQ(a.flow.HNEW[0], -999);
  EXPECT_EQ(a.flow.CONDVERT[0], 0);
  EXPECT_EQ(a.flow.CONDROW[0], 0);
  EXPECT_NEAR(a.flow.CONDVERT[1], 10, 1e-12);

  // The -2 of the input asks for a head 2 above the bottom, 12, in the cell below. 13 passes, and
  // the cell starts with 10 + 1·(13 - 10) = 13.
  a.flow.HNEW[a.cell(1, 1, 2)] = 13;
  a.formulate(2);
  EXPECT_EQ(a.flow.IBOUND[0], 1);
  EXPECT_EQ(a.flow.HNEW[0], 13);
  EXPECT_NEAR(a.flow.CONDVERT[0], 10, 1e-12);
  EXPECT_NEAR(a.flow.CONDROW[0], 2 * 9. * 3 / (9 + 3), 1e-12);  // K 3, thickness 3 and 1
  EXPECT_TRUE(a.files.lists("\n CELL CONVERSIONS FOR ITER.=  2  LAYER=  1  STEP=  1  PERIOD=  1   (ROW,COL)\n"
                            "    WET(  1,  1)\n"));
}
