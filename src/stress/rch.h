#pragma once
#include <memory>

#include "stress/areal.h"

// Recharge: water that reaches the aquifer from above, at a rate that doesn't depend on the head. A negative rate
// withdraws it.
struct Rch : ArealRates {
  using ArealRates::ArealRates;
  std::vector<Real> RECH;  // by spot, length³/time
};

Inflow inflow(const Rch& rch, int spot, double h, double R);  // with another rate than RECH
inline Inflow inflow(const Rch& rch, int spot, double h) { return inflow(rch, spot, h, rch.RECH[spot]); }

std::unique_ptr<Rch> GWF1RCH6AL(int IN, bool FREEFLAG, const Grid& grid, Space& space, Units& units);
void GWF1RCH6RPPA(const Rch& rch, const Grid& grid, int ITERP, Parameters& parameters, Units& units);
void GWF1RCH6RPLL(Rch& rch, const Grid& grid, Parameters& parameters, const Cells<int>& IBOUND,
                  Units& units);
void GWF1RCH6FM(const Rch& rch, const Grid& grid, Flow& flow);
void GWF1RCH6BD(Rch& rch, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
void SEN1RCH6FM(const Rch& rch, const Parameters::Parameter& parameter, const Parameters& parameters, const Grid& grid,
                const Flow& flow, Cells<double>& rightSide);
