#include "sen/prior.h"

#include <cmath>

std::vector<double> regressionValues(const Sen& sen, const Parameters& parameters) {
  std::vector<double> b;
  for (std::size_t p = 0; p < sen.list.size(); ++p) {
    const double B = parameters.table[p].B;
    b.push_back(sen.list[p].LN > 0 ? std::log(B) : B);
  }
  return b;
}

// A parameter that isn't in it may have a value without a logarithm.
double PriorInformation::Equation::residual(const std::vector<double>& b) const {
  double sum = 0;
  for (std::size_t p = 0; p < b.size(); ++p)
    if (PRM[p] != 0) sum += PRM[p] * b[p];
  return value - sum;
}
