#include "flow/wetting.h"

#include "aquifer.h"
#include "plainflow.h"

// The dry cell in the middle of layer 1, bottom 10. Its neighbours below, left, right, behind and in front are tried in
// this order; with a threshold of 2 a head of 12 wets it.
TEST(Wetting, HeadOfAWettedCell) {
  constexpr double dry = -999, wetted = -1000;  // neighbours: without flow; wetted in the same pass, with a head of 15
  struct Case {
    const char* what;
    double WETDRY, neighbours[5];
    Wetting wetting;
    double head;  // dry when it stays so
  };
  for (const Case& c : std::initializer_list<Case>{
           {"nothing near", 2, {dry, dry, dry, dry, dry}, {1, 1, 0}, dry},
           {"exactly the threshold", 2, {12, dry, dry, dry, dry}, {1, 1, 0}, 12},
           {"just below it", 2, {11.999, 11.999, 11.999, 11.999, 11.999}, {1, 1, 0}, dry},
           {"below comes first", 2, {13, 14, 15, 16, 17}, {1, 1, 0}, 13},
           {"then left", 2, {dry, 14, 15, 16, 17}, {1, 1, 0}, 14},
           {"then right", 2, {11, dry, 15, 16, 17}, {1, 1, 0}, 15},
           {"then behind", 2, {11, 11, dry, 16, 17}, {1, 1, 0}, 16},
           {"then in front", 2, {11, 11, dry, dry, 17}, {1, 1, 0}, 17},
           {"below 0 only from below", -2, {11, 14, 15, 16, 17}, {1, 1, 0}, dry},
           {"below 0 from below", -2, {12.5, 14, 15, 16, 17}, {1, 1, 0}, 12.5},
           {"0 stays dry", 0, {15, 15, 15, 15, 15}, {1, 1, 0}, dry},
           {"cells wetted in the same pass don't count", 2, {dry, wetted, dry, wetted, dry}, {1, 1, 0}, dry},
           {"half the neighbour's head", 2, {14, dry, dry, dry, dry}, {0.5, 1, 0}, 12},
           {"half the threshold", -2, {14, dry, dry, dry, dry}, {0.5, 1, 1}, 11},
       }) {
    Aquifer a(3, 3, {20, 10, 0});
    const int n = a.cell(2, 2, 1), cells[] = {n + 9, n - 1, n + 1, n - 3, n + 3};
    a.flow.IBOUND[n] = 0;
    for (int m = 0; m < 5; ++m) {
      a.flow.HNEW[cells[m]] = c.neighbours[m] == wetted ? 15 : c.neighbours[m];
      if (c.neighbours[m] == dry) a.flow.IBOUND[cells[m]] = 0;
      if (c.neighbours[m] == wetted) a.flow.IBOUND[cells[m]] = Wetting::JUST_WET;
    }
    EXPECT_DOUBLE_EQ(Wetting(c.wetting).newHead(n, static_cast<Real>(c.WETDRY), a.grid, a.flow).value_or(dry), c.head) << c.what;
  }
}

// Water 2 deep in a cell that lies 30 higher makes water 2 deep, not 32.
TEST(Wetting, FromUphill) {
  Aquifer a(2, 1, {20, 10});
  a.grid.BOTELEV[2] = 40;
  a.flow.HNEW[a.cell(1, 1, 1)] = 42;
  a.flow.IBOUND[a.cell(2, 1, 1)] = 0;
  EXPECT_EQ((Wetting{1, 1, 0}.newHead(a.cell(2, 1, 1), 1, a.grid, a.flow)), 12);
}

// The last column of a row is no neighbour of the first one of the next, though their numbers follow each other. Nor
// does a constant-head cell wet anything.
TEST(Wetting, WhatIsNoNeighbour) {
  struct Case {
    int wetColumn, wetRow, status, dryColumn, dryRow;
  };
  for (const Case& c : {Case{3, 1, 1, 1, 2}, {1, 3, 1, 3, 2}, {2, 2, -1, 1, 2}}) {
    Aquifer a(3, 3, {20, 10});
    a.flow.HNEW.fill(15);
    a.flow.IBOUND.fill(0);
    a.flow.IBOUND[a.cell(c.wetColumn, c.wetRow, 1)] = c.status;
    EXPECT_FALSE((Wetting{1, 1, 0}.newHead(a.cell(c.dryColumn, c.dryRow, 1), 2, a.grid, a.flow)));
  }
}

TEST(Wetting, ConversionsInALargeGridHaveWideColumns) {
  Aquifer a(1, 1000, {20, 10});
  a.flow.KOUTER = 3;
  Conversions conversions(PlainFlow(a.grid), 1, a.time, a.flow, a.units);
  for (int row = 995; row <= 1000; ++row) conversions.add(row == 996 ? "WET" : "DRY", a.cell(1, row, 1));
  conversions.print();
  EXPECT_EQ(a.files.listing(),
            " CONVERSIONS 3 1 1 1\n"
            "    DRY(  995,    1)   WET(  996,    1)   DRY(  997,    1)   DRY(  998,    1)\n"
            "    DRY(  999,    1)\n"
            "    DRY( 1000,    1)\n");
}
