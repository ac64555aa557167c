#include <gtest/gtest.h>

#include <algorithm>

#include "models/model.h"

namespace {

std::vector<double> canalHeads(const std::string& program, const std::string& solver = "") {
  Model m = Model::example("canalwell");
  if (!solver.empty()) m.file("canalwell.pcg", solver);
  EXPECT_EQ(m.command("canalwell", program), 0) << m.screen << m.read("canalwell.lst");
  EXPECT_LT(m.worstBalance("canalwell.flows"), 1e-4);
  return m.headRecords("canalwell.hds").back().values;
}

// Flow between two cells is proportional to the difference of their squared heads. Summed over the 11 rows of a column,
// the squares therefore change evenly between the canals and the column of the well. There they are s on average, and
// 11 · 20/2 · (20² + 18² − 2·s)/10 = 3000 m³ a day arrive.
TEST(Pcg, CanalsOfTheGuide) {
  const std::vector<double> heads = canalHeads("simulator");
  const double s = (20 * 20 + 18 * 18 - 3000 / 11.) / 2;
  for (int column = 1; column <= 21; ++column) {
    double mean = 0;
    for (int row = 0; row < 11; ++row) {
      const double h = heads.at(static_cast<std::size_t>(row * 21 + column - 1));
      mean += h * h / 11;
    }
    const double expected = column <= 11 ? 400 + (s - 400) * (column - 1) / 10 : 324 + (s - 324) * (21 - column) / 10;
    EXPECT_NEAR(mean, expected, 1e-3) << column;
  }
}

TEST(Pcg, AllSettingsFindTheSameHeads) {
  const std::vector<double> heads = canalHeads("simulator");
  for (const char* solver : {"30 10 2\n0.0001 0.1 1. 0 1 0 1.\n",      // the other preconditioner
                             "90 1 1\n0.0001 0.1 1. 2 1 0 1.\n",       // a single inner iteration in each call
                             "90 10 1\n0.0001 0.1 0.98 2 1 0 0.6\n"})  // damped
    for (const char* program : {"simulator", "simulator-r4"}) {
      const std::vector<double> others = canalHeads(program, solver);
      for (std::size_t n = 0; n < heads.size(); ++n)
        ASSERT_NEAR(others.at(n), heads[n], 1e-3) << solver << program << n;
    }
}

}  // namespace
