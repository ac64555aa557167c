#pragma once
#include <memory>

#include "stress/stresslist.h"

// Rivers exchange water with their cell through the river bed, at the rate C (stage − h). Once the head h is below the
// bottom of the bed, the river loses C (stage − bottom), however deep the head lies.
struct RiverReach {
  int cell;
  Real stage;
  Real conductance;  // of the bed, length²/time
  Real bottom;       // elevation of the bed's bottom
  static constexpr Real RiverReach::* VALUES[] = {&RiverReach::stage, &RiverReach::conductance, &RiverReach::bottom};
};
struct Riv : StressList<RiverReach> {
  using StressList::StressList;
  bool warned = false;  // of beds above their stage
};

Inflow inflow(const RiverReach& reach, double h);
inline std::optional<Side> sideOf(const RiverReach&, const Grid&) { return Side::Upper; }

std::unique_ptr<Riv> GWF1RIV6AL(int IN, bool FREEFLAG, Space& space, Units& units);
void GWF1RIV6RPPA(Riv& riv, const Grid& grid, int ITERP, Parameters& parameters, Units& units);
void GWF1RIV6RPSS(Riv& riv, const Grid& grid, Parameters& parameters, Units& units);
void GWF1RIV6FM(const Riv& riv, Flow& flow);
void GWF1RIV6BD(const Riv& riv, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
void SEN1RIV6FM(const Riv& riv, const Parameters::Parameter& parameter, const Flow& flow, Cells<double>& rightSide);
