#pragma once
#include <algorithm>
#include <cmath>
#include <numeric>

#include "state/cells.h"
#include "state/real.h"

// Stress periods, and where in them the simulation stands. Times are in the model's time unit.
struct Time {
  int NPER = 0;             // stress periods
  Numbered<Real> PERLEN;    // by period: its length
  Numbered<int> NSTEP;      // by period: its number of time steps
  Numbered<Real> TSMULT;    // by period: length of a time step over that of the step before
  Numbered<int> SSFLAG;     // by period: 1 steady state, 0 transient
  int ITIMEUNIT = 0;        // 0 undefined, 1 seconds, 2 minutes, 3 hours, 4 days, 5 years
  int ILENGTHUNIT = 0;      // 0 undefined, 1 feet, 2 meters, 3 centimeters

  int KPER = 0, KSTP = 0;   // the present stress period and its time step, from 1
  int stepCount = 0;        // time steps begun since the start of the simulation
  Real DELT = 0;            // length of the present time step
  Real PERTIME = 0;         // time from the start of the period to the end of the step
  Real TOTIM = 0;           // time from the start of the simulation to the end of the step

  bool steady() const { return SSFLAG[KPER] != 0; }
  bool lastStep() const { return KSTP == NSTEP[KPER]; }
  int SIMTYPE() const {  // 0 when all periods are steady state, 1 when all are transient, -1 with both kinds or none
    const auto steady = std::ranges::count(SSFLAG, 1);
    if (SSFLAG.size() == 0) return -1;
    return steady == SSFLAG.size() ? 0 : steady == 0 ? 1 : -1;
  }
  bool anyTransient() const { return SIMTYPE() != 0; }

  // How far the present period has come by the end of a step, from 0 to 1. One without a length is over at once. Adding
  // up DELT would make an error that grows with every step. So this is the sum of a geometric series with the factor m,
  // (1 − mⁿ) / (1 − m^N) after n of N steps, written without powers that could get too large.
  double partOfPeriod(int step) const {
    const double n = step, N = NSTEP[KPER], growth = std::log(double{TSMULT[KPER]}), decay = -std::abs(growth);
    if (n == N || PERLEN[KPER] == 0) return 1;
    if (growth == 0) return n / N;
    return std::expm1(n * decay) / std::expm1(N * decay) * std::exp(std::min((n - N) * growth, 0.0));
  }
  double partOfPeriod() const { return partOfPeriod(KSTP); }
  // The time from the start of the simulation to the end of a step of the present period. Step 0 ends where it begins.
  double endOf(int step) const {
    return std::accumulate(PERLEN.begin(), PERLEN.begin() + (KPER - 1), 0.0) + PERLEN[KPER] * partOfPeriod(step);
  }
};
