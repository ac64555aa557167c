#pragma once
#include <sstream>

#include "fixedrecords.h"
#include "models/model.h"

// What a run found for its observations: the data set with simulated and observed values.
struct Observed {
  double simulated, observed;
  int symbol;
  std::string name;
  double time;
};

inline std::vector<Observed> observedValues(const Model& m, const std::string& base = "out") {
  std::vector<Observed> all;
  std::istringstream lines(m.read(base + "._os"));
  for (Observed o; lines >> o.simulated >> o.observed >> o.symbol >> o.name >> o.time;) all.push_back(o);
  return all;
}

// The simulated values in the order of the observations, compared with what they should be.
inline void expectSimulated(Model& m, const std::vector<double>& values, double tolerance) {
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  const std::vector<Observed> found = observedValues(m);
  ASSERT_EQ(found.size(), values.size()) << m.listing();
  for (std::size_t i = 0; i < values.size(); ++i)
    EXPECT_NEAR(found[i].simulated, values[i], tolerance) << found[i].name;
}
