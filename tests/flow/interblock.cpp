#include "flow/interblock.h"

#include <gtest/gtest.h>

#include <vector>

// A face 50 wide between cells 10 and 30 long.
TEST(Interblock, Means) {
  const double ln2 = std::log(2.0);
  struct Case {
    double a, b, harmonic, arithmetic, logarithmic;
  };
  for (const Case& c : {
           Case{1, 2, 4, 3.75, 2.5 / ln2},  // 2·50·1·2 / (1·30 + 2·10), 50·3/40, 2·50·(1/ln 2)/40
           {2, 1, 2 * 50 * 2 / 70.0, 3.75, 2.5 / ln2},
           {1, 1.004, 2 * 50 * 1.004 / (30 + 10.04), 2.505, 2.505},  // nearly equal: the arithmetic mean
           {1, 0, 0, 0, 0},
           {0, 0, 0, 0, 0},
           {-1, -2, 0, 0, 0},
       }) {
    const double x[] = {c.a, c.b}, b[] = {3, 5};
    SCOPED_TRACE(testing::Message() << c.a << " and " << c.b);
    EXPECT_DOUBLE_EQ(HarmonicMean{x}(0, 1, 50, 10, 30), c.harmonic);
    EXPECT_DOUBLE_EQ(ArithmeticMean{x}(0, 1, 50, 10, 30), c.arithmetic);
    EXPECT_DOUBLE_EQ(LogarithmicMean{x}(0, 1, 50, 10, 30), c.logarithmic);
    EXPECT_DOUBLE_EQ((UnconfinedMean{x, b}(0, 1, 50, 10, 30)), 4 * c.logarithmic);  // thickness 4 on the average
  }
}

// Which widths belong to which face, and zeros at the edge of the grid: columns 10, 30, 20 and rows 50, 5 wide, T = 1.
TEST(Interblock, FacesOfAGrid) {
  Grid grid;
  grid.NCOL = 3, grid.NROW = 2, grid.NLAY = 1;
  grid.DELR = Numbered<Real>(3), grid.DELC = Numbered<Real>(2);
  grid.DELR[1] = 10, grid.DELR[2] = 30, grid.DELR[3] = 20, grid.DELC[1] = 50, grid.DELC[2] = 5;
  const std::vector<double> T(6, 1);
  std::vector<Real> rows(6, -1), columns(6, -1);
  conductAlongRows(HarmonicMean{T.data()}, grid, rows);
  conductAlongColumns(HarmonicMean{T.data()}, 0.5, grid, columns);
  const std::vector<Real> wantedRows{2.5, 2, 0, 0.25, 0.2, 0};  // width / distance of the nodes
  const std::vector<Real> wantedColumns{5 / 27.5, 15 / 27.5, 10 / 27.5, 0, 0, 0};
  for (std::size_t n = 0; n < 6; ++n) {
    EXPECT_NEAR(rows[n], wantedRows[n], 1e-14) << n;
    EXPECT_NEAR(columns[n], wantedColumns[n], 1e-14) << n;
  }
}
