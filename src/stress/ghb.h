#pragma once
#include <memory>

#include "stress/stresslist.h"

// General-head boundaries exchange water between their cell, with the head h, and a body of water outside the model
// with the head BH, at the rate C (BH − h).
struct Boundary {
  int cell;
  Real head;
  Real conductance;  // length²/time
  static constexpr Real Boundary::* VALUES[] = {&Boundary::head, &Boundary::conductance};
};
struct Ghb : StressList<Boundary> {
  using StressList::StressList;
};

Inflow inflow(const Boundary& boundary, double h);
std::optional<Side> sideOf(const Boundary& boundary, const Grid& grid);

std::unique_ptr<Ghb> GWF1GHB6AL(int IN, bool FREEFLAG, Space& space, Units& units);
void GWF1GHB6RPPA(Ghb& ghb, const Grid& grid, int ITERP, Parameters& parameters, Units& units);
void GWF1GHB6RPSS(Ghb& ghb, const Grid& grid, Parameters& parameters, Units& units);
void GWF1GHB6FM(const Ghb& ghb, Flow& flow);
void GWF1GHB6BD(const Ghb& ghb, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
void SEN1GHB6FM(const Ghb& ghb, const Parameters::Parameter& parameter, const Flow& flow, Cells<double>& rightSide);
