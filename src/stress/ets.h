#pragma once
#include <memory>

#include "stress/areal.h"

// Evapotranspiration segments: as EVT, but between the ET surface and the extinction depth the rate follows a curve. It
// has NETSEG straight segments that meet in NETSEG − 1 points.
struct Ets : ArealRates {
  using ArealRates::ArealRates;
  int NETSEG = 1;
  std::vector<Real> ETSS;  // by spot: the ET surface
  std::vector<Real> ETSR;  // the largest rate, length³/time
  std::vector<Real> ETSX;  // extinction depth
  Numbered<Zeros<Real>> PXDP;  // by point and spot: its depth as a fraction of ETSX
  Numbered<Zeros<Real>> PETM;  // the rate there as a fraction of ETSR
};

Inflow inflow(const Ets& ets, int spot, double h, double R);  // with another rate than ETSR
inline Inflow inflow(const Ets& ets, int spot, double h) { return inflow(ets, spot, h, ets.ETSR[spot]); }
Inflow lineDown(const Ets& ets, int spot, double h);  // see areal.h
int pieceOf(const Ets& ets, int spot, double h);      // of the curve, from above

std::unique_ptr<Ets> GWF1ETS1ALP(int IN, bool FREEFLAG, const Grid& grid, Space& space, Units& units);
void GWF1ETS1RPPA(const Ets& ets, const Grid& grid, int ITERP, Parameters& parameters, Units& units);
void GWF1ETS1RPSS(Ets& ets, const Grid& grid, Parameters& parameters, const Cells<int>& IBOUND,
                  Units& units);
void GWF1ETS1FM(Ets& ets, const Grid& grid, Flow& flow);
void learn(Ets& ets, const Cells<double>& before, const Grid& grid, const Flow& flow);  // once an iteration is solved
void GWF1ETS1BD(Ets& ets, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
void SEN1ETS1FM(const Ets& ets, const Parameters::Parameter& parameter, const Parameters& parameters, const Grid& grid,
                const Flow& flow, Cells<double>& rightSide);
