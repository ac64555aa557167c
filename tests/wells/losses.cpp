/*
 * Holds the well losses against independent mathematics: the series for a partly open screen and
 * the Bessel functions of the standard library. The last test covers how numbers are picked out of
 * lines that mix them with words.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "wells/mnw1lines.h"
#include "wells/partialpenetration.h"

namespace {

// The extra drawdown at a screen from depth d to l (parts of the thickness b), per unit of flow:
//   1/(πK b (l − d)²) Σ [sin((1 − d)nπ) − sin((1 − l)nπ)]² K0(q)/(n²π² q K1(q)),  q = nπ Rw/b √(Kz/K)
double penetration(double b, double K, double Kz, double Rw, double top, double bottom) {
  const double pi = std::numbers::pi, d = top / b, l = bottom / b;
  double sum = 0;
  for (int n = 1; n < 20000; ++n) {
    const double q = n * pi * Rw / b * std::sqrt(Kz / K),
                 wave = std::sin((1 - d) * n * pi) - std::sin((1 - l) * n * pi);
    // The ratio tends to 1 as 1 - 1/(2q), so it is within about 1 % from q = 50 on. For very large
    // q both functions would underflow and leave 0/0.
    const double ratio = q < 50 ? std::cyl_bessel_k(0, q) / std::cyl_bessel_k(1, q) : 1;
    sum += wave * wave * ratio / (n * n * pi * pi * q);
  }
  return sum / (pi * K * b * (l - d) * (l - d));
}

TEST(PartialPenetration, ClosedForm) {
  struct Case {
    PartialScreen screen;
    double tolerance;
  };
  for (const Case& c : {Case{{50, 10, 1, 0.15, 12.5, 37.5}, 0.02},
                        {{50, 10, 1, 0.15, 25, 50}, 0.02},
                        {{50, 10, 10, 0.15, 5, 20}, 0.02},
                        {{20, 3, 0.1, 0.1, 0, 15}, 0.06}}) {
    const PartialScreen& s = c.screen;
    const PenetrationLoss loss = SGWF1MNW2PP(s);
    EXPECT_TRUE(loss.converged);
    // The quotient is compared with 1, so the tolerance is relative: 0.02 means 2 %.
    EXPECT_NEAR(loss.perFlow / penetration(s.b, s.Kh, s.Kz, s.Rw, s.dtop, s.dbot), 1, c.tolerance) << s.dtop;
  }
}

TEST(PartialPenetration, BesselFunctions) {
  for (const double x : {0., 0.5, 3.74, 3.75, 20.}) {
    EXPECT_NEAR(UBESSELI0(x) / std::cyl_bessel_i(0, x), 1, 3e-7) << x;
    // I1(0) is 0, so a quotient as above would be 0/0. The scaled tolerance is 0 there as well,
    // which demands exactly 0.
    EXPECT_NEAR(UBESSELI1(x), std::cyl_bessel_i(1, x), 3e-7 * std::cyl_bessel_i(1, x)) << x;
  }
}

TEST(Mnw1Lines, NumbersBetweenWords) {
  struct Case {
    const char* text;
    std::size_t wanted;
    std::vector<double> values;
    int skipped;
  };
  // Reading ends once enough numbers are found, so the y in the third case isn't counted as
  // skipped. NaN, inf and the overflowing 1e999 count as words, and finding fewer numbers than
  // wanted is allowed.
  for (const Case& c : {Case{"WELLS: 10,40", 4, {10, 40}, 1},
                        {" 1 5 7 -1.5e2 SITE:W1", 4, {1, 5, 7, -150}, 0},
                        {"1 x 2 y 3", 2, {1, 2}, 1},
                        {"NaN inf 1e999 2", 3, {2}, 3},
                        {"", 2, {}, 0}}) {
    const Numbers found = SGWF1MNW1PARSE(c.text, c.wanted);
    EXPECT_EQ(found.values, c.values) << c.text;
    EXPECT_EQ(found.skipped, c.skipped) << c.text;
  }
}

}  // namespace
