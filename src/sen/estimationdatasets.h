#pragma once
#include "sen/pes.h"

// Data sets of an estimation: tables for programs that plot them, or go on with them. None is written without a base
// name.

// The estimates of every pass: "._pa".
void writePasses(const Pes& pes, const Sen& sen, const Observations& obs, const Parameters& parameters, Units& units);

// The total sum of squared weighted residuals of each pass, behind those of its parts.
void SPES1BAS6SSWR(const Pes& pes, int unit, Units& units);

// What a regression that has converged leaves to others.
struct Fit {
  const Pes& pes;
  const Sen& sen;
  const Observations& obs;
  const SimulatedValues& simulated;
  const Parameters& parameters;
};
void PES1BAS6RS(const Fit& fit, Units& units);  // "._rs": for an analysis of the residuals
void PES1BAS6YC(const Fit& fit, Units& units);  // "._y0" to "._y2": for confidence intervals of predictions
void PES1BAS6BE(const Fit& fit, Units& units);  // "._b1": for judging how linear the model is near the estimates

// That judgement needs the model's answers to the sets of parameter values with which "._b1" ends: another run, with
// IBEFLG 2, simulates them one after the other and keeps the answers in "._b2".
class Replay {
 public:
  Replay(const Sen& sen, const Observations& obs, Units& units) : sen(sen), obs(obs), units(units) {}
  // Keeps the answers to the present set and puts the values of the next one into the parameters; false after the last
  // one. What was simulated first are the values of the SEN file.
  bool next(const SimulatedValues& simulated, Parameters& parameters);

 private:
  void open();
  const Sen& sen;
  const Observations& obs;
  Units& units;
  int sets = 0, answers = 0;  // units
  int done = 0;
};
