#pragma once
#include <memory>

#include "stress/areal.h"

// Evapotranspiration: plants and sun take water from an aquifer that isn't too deep. The rate is EVTR while the head
// stands at the ET surface or above; it falls evenly to 0 at the extinction depth below.
struct Evt : ArealRates {
  using ArealRates::ArealRates;
  std::vector<Real> SURF;  // by spot: the ET surface
  std::vector<Real> EVTR;  // the largest rate, length³/time
  std::vector<Real> EXDP;  // extinction depth
};

Inflow inflow(const Evt& evt, int spot, double h, double R);  // with another rate than EVTR
inline Inflow inflow(const Evt& evt, int spot, double h) { return inflow(evt, spot, h, evt.EVTR[spot]); }
Inflow lineDown(const Evt& evt, int spot, double h);  // see areal.h
int pieceOf(const Evt& evt, int spot, double h);      // of the curve, from above

std::unique_ptr<Evt> GWF1EVT6AL(int IN, bool FREEFLAG, const Grid& grid, Space& space, Units& units);
void GWF1EVT6RPPA(const Evt& evt, const Grid& grid, int ITERP, Parameters& parameters, Units& units);
void GWF1EVT6RPSS(Evt& evt, const Grid& grid, Parameters& parameters, const Cells<int>& IBOUND,
                  Units& units);
void GWF1EVT6FM(Evt& evt, const Grid& grid, Flow& flow);
void learn(Evt& evt, const Cells<double>& before, const Grid& grid, const Flow& flow);  // once an iteration is solved
void GWF1EVT6BD(Evt& evt, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
void SEN1EVT6FM(const Evt& evt, const Parameters::Parameter& parameter, const Parameters& parameters, const Grid& grid,
                const Flow& flow, Cells<double>& rightSide);
