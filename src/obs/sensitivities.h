#pragma once
#include <algorithm>
#include <cmath>
#include <vector>

#include "flow/derivatives.h"
#include "obs/observations.h"
#include "stress/drn.h"
#include "stress/drt.h"
#include "stress/ghb.h"
#include "stress/riv.h"
#include "stress/str.h"
#include "util/parameters.h"

// What the values change that the model gives for the observations, when the value of a parameter does. It changes the
// heads; and those boundaries and conductances that it defines let through more or less water while the heads are the same.

// A parameter whose sensitivities are computed.
struct SoughtParameter {
  const Parameters::Parameter* parameter;
  bool LN = false;  // with respect to its logarithm
  Real BSCAL = 0;   // stands for its value in scaled sensitivities where that is smaller
  int number = 0;   // its place in the SEN file, from 1

  bool usesBSCAL() const { return !LN && std::abs(parameter->B) < BSCAL; }
  double scale() const { return LN ? 1 : std::max(std::abs(double{parameter->B}), double{BSCAL}); }
  double perValue() const { return LN ? double{parameter->B} : 1; }  // makes of d/dB what is asked for
};

// The end of a time step, once the sensitivities of the heads to one parameter are known.
struct SensitivityStep {
  const Observations& obs;
  const SimulatedValues& simulated;
  const Grid& grid;
  const Time& time;
  const Flow& flow;
  const SoughtParameter& sought;
  const int IP;               // number of the parameter among those that are sought, from 0
  const Cells<double>& SNEW;  // what the head of every cell changes with its value
  const ConductanceChanges& changes;
  ObservationSensitivities& OBSSENS;

  void add(int observation, double change) const { OBSSENS(IP, observation) += sought.perValue() * change; }
};

// What comes into the cell of an entry in force, which is proportional to the conductance, and that to the value of its
// parameter.
template <class Entry>
double inflowChange(const StressList<Entry>& list, int n, const SensitivityStep& now) {
  const Entry& e = list.active[n];
  const double h = now.flow.HNEW[e.cell];
  const int source = list.sourceOf(n, *now.sought.parameter);
  return (source < 0 ? 0 : inflow(list.defined[source], h).at(h)) - inflow(e, h).slope * now.SNEW[e.cell];
}
double inflowChange(const Str& str, int n, const SensitivityStep& now);  // the stage stays as it was routed last

// Each adds what the time step has in the observations, which begin with 0.
void OBS1BAS6HDR(const SensitivityStep& now);
void OBS1DRN6DR(const Drn& drn, const SensitivityStep& now);
void OBS1RIV6DR(const Riv& riv, const SensitivityStep& now);
void OBS1GHB6DR(const Ghb& ghb, const SensitivityStep& now);
void OBS1STR6DR(const Str& str, const std::vector<FollowingReach>& reaches, const SensitivityStep& now);
// `package` is missing when it has no parameters whose conductances could change.
void SOBS1BAS6FFLWDR(const FlowPackage* package, const SensitivityStep& now, Units& units);
void OBS1DRT1DR(const Drt& drt, const SensitivityStep& now);
