/*
 * Compares the present parameter values with what is known of them from elsewhere. The values are
 * first brought into regression space; then each equation and each correlated value gives its
 * measured side, its calculated side and their weighted difference. Nothing is changed in the
 * inputs, and the two kinds are returned in separate lists.
 */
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

namespace {

PriorResidual residualOf(const PriorInformation::Equation& e, const std::vector<double>& b) {
  const double root = std::sqrt(e.WTPRI), calculated = e.value - e.residual(b);
  // For a logarithm the two sides are weighted as native values, while the weighted residual stays
  // a difference of logarithms. It is therefore not the difference of these two.
  const auto weighted = [&](double v) { return root * (e.isLogarithm ? std::exp(v) : v); };
  return {e.EQNAM,
          e.PLOTSYM,
          e.value,
          calculated,
          root,
          e.isLogarithm,
          weighted(e.value),
          weighted(calculated),
          root * (e.value - calculated)};
}

PriorResidual residualOf(const PriorInformation& prior, int i, const std::vector<double>& b) {
  const PriorInformation::Value& v = prior.values[i];
  PriorResidual r{.name = v.name, .PLOTSYM = v.PLOTSYM, .measured = v.PRIORVAL, .calculated = b[v.IPLPTR]};
  // Row i of the root takes in all correlated values, so one weighted residual depends on the
  // other parameters of the group, too.
  for (int j = 0; j < prior.IPR(); ++j) {
    r.weightedMeasured += prior.WTPRICS(i, j) * prior.values[j].PRIORVAL;
    r.weightedCalculated += prior.WTPRICS(i, j) * b[prior.values[j].IPLPTR];
  }
  r.weighted = r.weightedMeasured - r.weightedCalculated;
  return r;
}

}  // namespace

PriorResiduals priorResiduals(const PriorInformation& prior, const Sen& sen, const Parameters& parameters) {
  const std::vector<double> b = regressionValues(sen, parameters);
  PriorResiduals all;
  for (const PriorInformation::Equation& e : prior.equations) all.equations.push_back(residualOf(e, b));
  for (int i = 0; i < prior.IPR(); ++i) all.correlated.push_back(residualOf(prior, i, b));
  return all;
}
