#pragma once
#include <gtest/gtest.h>

#include "models/model.h"

// A strip of aquifer that leaks everywhere, to be spelled with one boundary package after another: 10 columns of 100 by
// 100, transmissivity 100, a constant head of 10 in column 1, and in every other cell an outflow of 1 · (h − 0).
//
// The equation 100 (h[n−1] − 2 h[n] + h[n+1]) = h[n] has the solutions r^n with r + 1/r = 2.01. Mirrored at the closed
// end they give
//   h[n] = 10 (r^n + r^(19−n)) / (1 + r^19),  n = 0 to 9.
inline Model leakyStrip(const std::string& name, bool compact = false) {
  Model m(name);
  m.package("DIS", "1 1 10 1 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\n1 1 1 SS\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 9*1\n-999\nCONSTANT 10\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
      .package("PCG", "200 50 1\n1e-12 1e-11 1 0 0 1 1\n")
      .saveAll(compact);
  return m;
}

// The heads, and the total outflow under the name of the package's budget term.
inline void expectLeakyStrip(Model& m, const std::string& BUDNAM) {
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  const double r = (2.01 + std::sqrt(2.01 * 2.01 - 4)) / 2;
  const std::vector<double> heads = m.heads();
  for (int n = 0; n < 10; ++n)
    EXPECT_NEAR(heads.at(n), 10 * (std::pow(r, n) + std::pow(r, 19 - n)) / (1 + std::pow(r, 19)), 1e-9)
        << BUDNAM << " column " << n + 1;
  EXPECT_NEAR(m.total(BUDNAM), -69.05279260, 1e-7);
  EXPECT_LT(m.worstBalance(), 1e-9) << BUDNAM;
}
