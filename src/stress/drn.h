#pragma once
#include <memory>

#include "stress/stresslist.h"

// Drains take water from their cell while its head h is above their elevation EL, at the rate C (h − EL).
struct Drain {
  int cell;
  Real elevation;
  Real conductance;  // length²/time
  static constexpr Real Drain::* VALUES[] = {&Drain::elevation, &Drain::conductance};
};
struct Drn : StressList<Drain> {
  using StressList::StressList;
};

Inflow inflow(const Drain& drain, double h);
inline std::optional<Side> sideOf(const Drain&, const Grid&) { return Side::Upper; }

std::unique_ptr<Drn> GWF1DRN6AL(int IN, bool FREEFLAG, Space& space, Units& units);
void GWF1DRN6RPPA(Drn& drn, const Grid& grid, int ITERP, Parameters& parameters, Units& units);
void GWF1DRN6RPSS(Drn& drn, const Grid& grid, Parameters& parameters, Units& units);
void GWF1DRN6FM(const Drn& drn, Flow& flow);
void GWF1DRN6BD(const Drn& drn, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
void SEN1DRN6FM(const Drn& drn, const Parameters::Parameter& parameter, const Flow& flow, Cells<double>& rightSide);
