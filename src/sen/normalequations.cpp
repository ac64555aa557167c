#include "sen/normalequations.h"

#include <algorithm>
#include <cmath>

#include "sen/leastsquares.h"

namespace {

// ---- The normal equations ----

// Visits each pair of observations that have a weight together: an observation and itself, and those with covariances.
template <class Visit>
void eachWeight(const Observations& obs, Visit visit) {
  for (int i = 0; i < obs.NH; ++i) visit(i, i, double{obs.heads[i].OBSWT});
  for (int i = 0; i < obs.NDMH(); ++i) {
    const auto [first, end] = obs.weights.correlatedWith(i);
    for (int j = first; j < end; ++j) visit(obs.NH + i, obs.NH + j, obs.weights.WTQ(i, j));
  }
}

// Observations, in the lower triangle. Those that the model couldn't say have next to no weight.
void addObservations(const Observations& obs, const SimulatedValues& simulated, const ObservationSensitivities& X,
                     SquareMatrix& LSQMAT, std::vector<double>& GRADVEC) {
  eachWeight(obs, [&](int i, int j, double weight) {
    if (simulated.omitted[i] || simulated.omitted[j]) weight = 1e-20;
    const double residual = obs.list[j].OBSVAL - simulated.OBSSIM[j];
    for (int m = 0; m < LSQMAT.size; ++m) {
      const double x = X(m, i) * weight;
      GRADVEC[m] += x * residual;
      for (int n = 0; n <= m; ++n) LSQMAT(m, n) += x * X(n, j);
    }
  });
}

void addPrior(const PriorInformation& prior, const Sen& sen, const std::vector<double>& b, SquareMatrix& LSQMAT,
              std::vector<double>& GRADVEC) {
  const auto add = [&](int m, double x, double residual, auto coefficient) {
    GRADVEC[m] += x * residual;
    for (int n = 0; n <= m; ++n) LSQMAT(m, n) += x * coefficient(sen.IESTLIST[n]);
  };
  for (const PriorInformation::Equation& e : prior.equations)
    for (int m = 0; m < sen.NPE(); ++m)
      if (const double c = e.PRM[sen.IESTLIST[m]]) add(m, e.WTPRI * c, e.residual(b), [&](int p) { return e.PRM[p]; });
  for (int i = 0; i < prior.IPR(); ++i)
    for (int j = 0; j < prior.IPR(); ++j)
      for (int m = 0; m < sen.NPE(); ++m)
        if (prior.values[i].IPLPTR == sen.IESTLIST[m])
          add(m, prior.WTPRIC(i, j), prior.values[j].PRIORVAL - b[prior.values[j].IPLPTR],
              [&](int p) { return p == prior.values[j].IPLPTR ? 1. : 0.; });
}

// Where all measurements that a parameter matters for lie in dry cells, nothing is left of its sensitivities but what solvers leave open.
// That can ask for any change, and no other parameter would move beside it.
std::vector<int> untoldParameters(const Pes& pes, const Sen& sen, const Observations& obs, const std::vector<double>& b) {
  double weights = 0;
  for (const HeadObservation& head : obs.heads) weights += head.OBSWT;
  std::vector<int> untold;
  for (int k = 0; k < sen.NPE(); ++k) {
    const int p = sen.IESTLIST[k];
    const double open = 10 * sen.OBSSENS.open[k] * (sen.list[p].LN > 0 ? std::exp(b[p]) : 1);
    if (pes.LSQMAT(k, k) <= open * open * weights) untold.push_back(k);
  }
  return untold;
}

void leaveOut(int k, Pes& pes) {
  for (int i = 0; i < pes.LSQMAT.size; ++i) pes.LSQMAT(i, k) = pes.LSQMAT(k, i) = 0;
  pes.GRADVEC[k] = 0;
}

// ---- Second derivatives ----

double dot(const std::vector<double>& a, const std::vector<double>& b) {
  double sum = 0;
  for (std::size_t i = 0; i < a.size(); ++i) sum += a[i] * b[i];
  return sum;
}

// What the sensitivities have changed since the last update, times the weighted residuals as they are now.
std::vector<double> changeOfSensitivities(const Observations& obs, const SimulatedValues& simulated,
                                          const ObservationSensitivities& now, const ObservationSensitivities& before) {
  std::vector<double> YSVEC(static_cast<std::size_t>(now.NPE));
  eachWeight(obs, [&](int i, int j, double weight) {
    if (simulated.omitted[i] || simulated.omitted[j]) return;
    const double residual = simulated.OBSSIM[j] - obs.list[j].OBSVAL;
    for (int m = 0; m < now.NPE; ++m) YSVEC[m] += (now(m, i) - before(m, i)) * weight * residual;
  });
  return YSVEC;
}

// The Gauss-Newton matrix leaves out the second derivatives of the simulated values. RMAT stands for them: each update
// corrects it so that it maps the last change of the parameters to what the sensitivities have changed.
void improveRMAT(Pes& pes, const std::vector<double>& YSVEC) {
  SquareMatrix& RMAT = pes.RMAT;
  const std::vector<double>& s = pes.PARCHG;
  std::vector<double> y = pes.GRADPREV, Rs(s.size());
  for (std::size_t i = 0; i < y.size(); ++i) y[i] -= pes.GRADVEC[i];
  const double d = dot(y, s);
  if (d == 0) return;
  for (int i = 0; i < RMAT.size; ++i)
    for (int j = 0; j < RMAT.size; ++j) Rs[i] += RMAT(i, j) * s[j];
  const double t = dot(s, Rs), tau = t == 0 ? 1 : std::min(1., std::abs(dot(s, YSVEC) / t));
  std::vector<double> RSVEC = YSVEC;
  for (std::size_t i = 0; i < s.size(); ++i) RSVEC[i] -= tau * Rs[i];
  const double c = dot(s, RSVEC) / (d * d);
  for (int i = 0; i < RMAT.size; ++i)
    for (int j = 0; j < RMAT.size; ++j)
      RMAT(i, j) = tau * RMAT(i, j) - c * y[i] * y[j] + (y[i] * RSVEC[j] + RSVEC[i] * y[j]) / d;
}

void SPES1GAU1NE(Pes& pes, const Observations& obs, const SimulatedValues& simulated,
                 const ObservationSensitivities& OBSSENS, int ITERPE) {
  if (ITERPE == 1)
    pes.RMAT = SquareMatrix(pes.LSQMAT.size);
  else
    improveRMAT(pes, changeOfSensitivities(obs, simulated, OBSSENS, pes.SENSPREV));
  pes.GRADPREV = pes.GRADVEC;
  pes.SENSPREV = OBSSENS;
  if (ITERPE == 1 || !(pes.SOSR < 0 || (pes.NFIT >= 1 && pes.NFIT < ITERPE))) return;
  for (std::size_t n = 0; n < pes.LSQMAT.values.size(); ++n) pes.LSQMAT.values[n] += pes.RMAT.values[n];
}

// ---- Their solution ----

// Parameters differ by many orders. Scaled, the matrix has 1 on its diagonal.
void scale(Pes& pes) {
  SquareMatrix& A = pes.LSQMAT;
  for (int i = 0; i < A.size; ++i) pes.SCLVEC[i] = A(i, i) > 1e-30 ? std::sqrt(A(i, i)) : 1;
  for (int i = 0; i < A.size; ++i) {
    for (int j = 0; j < i; ++j) A(i, j) = A(j, i) = A(i, j) / (pes.SCLVEC[i] * pes.SCLVEC[j]);
    A(i, i) = 1;
    pes.GRADVEC[i] /= pes.SCLVEC[i];
  }
}

void printEquations(const Pes& pes, Units& units) {
  const Format& values = "(6(2X,1P,G11.4))"_f;
  units.write(units.GLOBAL, "(/,' SCALED LEAST-SQUARES MATRIX :')"_f);
  const auto n = static_cast<std::size_t>(pes.LSQMAT.size);
  for (std::size_t i = 0; i < n; ++i) units.write(units.GLOBAL, values, std::span(pes.LSQMAT.values).subspan(i * n, n));
  units.write(units.GLOBAL, "(/,' SCALED GRADIENT VECTOR :')"_f);
  units.write(units.GLOBAL, values, std::span<const double>(pes.GRADVEC));
}

// Solves the scaled equations. A solution that leads too far from the gradient, or none, is helped by the Marquardt
// parameter, which is added to the diagonal and turns the solution towards the gradient.
void SPES1GAU1SV(Pes& pes) {
  constexpr int MAXTRIES = 10000;
  for (int tries = 0; tries < MAXTRIES; ++tries) {
    SquareMatrix factors = pes.LSQMAT;
    for (int i = 0; i < factors.size; ++i) factors(i, i) = 1 + pes.AMP;
    const int told = factor(factors);
    pes.singular = told < factors.size;
    pes.mixed = pes.singular ? told : 0;
    if (pes.IFO >= 1) return;
    if (!pes.singular) {
      pes.PARCHG = solve(factors, pes.GRADVEC);
      const std::vector<double>&p = pes.PARCHG, &g = pes.GRADVEC;
      if (dot(p, g) > pes.CSA * std::sqrt(dot(p, p) * dot(g, g))) return;
    }
    const double before = pes.AMP;
    pes.AMP = pes.RMARM * before + pes.RMAR;
    if (pes.AMP > 1 || pes.AMP <= before) return;
  }
}

}  // namespace

void formNormalEquations(Pes& pes, const Sen& sen, const Observations& obs, const SimulatedValues& simulated,
                         const std::vector<double>& b, int ITERPE) {
  const auto NPE = static_cast<std::size_t>(sen.NPE());
  pes.LSQMAT = SquareMatrix(sen.NPE());
  pes.GRADVEC.assign(NPE, 0);
  pes.PARCHG.resize(NPE);
  addObservations(obs, simulated, sen.OBSSENS, pes.LSQMAT, pes.GRADVEC);
  addPrior(pes.prior, sen, b, pes.LSQMAT, pes.GRADVEC);
  pes.untold = untoldParameters(pes, sen, obs, b);
  if (pes.NOPT == 1 && pes.IFO == 0 && (pes.NFIT > 0 || pes.SOSR != 0))
    SPES1GAU1NE(pes, obs, simulated, sen.OBSSENS, ITERPE);
  for (const int k : pes.untold) leaveOut(k, pes);
}

void solveNormalEquations(Pes& pes, Units& units) {
  pes.AMP = 0;
  pes.SCLVEC.assign(pes.GRADVEC.size(), 1);
  if (pes.LSQMAT.size == 1) {
    pes.singular = pes.LSQMAT(0, 0) == 0;
    if (!pes.singular) pes.PARCHG[0] = pes.GRADVEC[0] / pes.LSQMAT(0, 0);
  } else {
    scale(pes);
    if (pes.IPRINT != 0) printEquations(pes, units);
    SPES1GAU1SV(pes);
    if (pes.singular || pes.IFO >= 1) return;
    for (std::size_t i = 0; i < pes.PARCHG.size(); ++i) pes.PARCHG[i] /= pes.SCLVEC[i];
  }
  // Sensitivities beyond all measure say nothing, either.
  if (!std::ranges::all_of(pes.PARCHG, [](double d) { return std::isfinite(d); })) pes.singular = true;
}
