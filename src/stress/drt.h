#pragma once
#include <memory>

#include "stress/stresslist.h"

// Drains that can give back what they take: a proportion of the flow C (h − EL) returns to the aquifer in another cell.
struct ReturnDrain {
  int cell;
  Real elevation;
  Real conductance;      // length²/time
  int returnCell = -1;   // below 0 when nothing returns
  Real proportion = 0;   // of the drain's flow that returns, 0 to 1
  Real flow = 0;         // into the drain's cell in this time step: 0 or below
  Real returnFlow = 0;   // into the return cell: 0 when the head there isn't variable
  static constexpr Real ReturnDrain::* VALUES[] = {&ReturnDrain::elevation, &ReturnDrain::conductance};
};
struct Drt : StressList<ReturnDrain> {
  using StressList::StressList;
  bool RETURNFLOW = false;  // entries name return cells
};

Inflow inflow(const ReturnDrain& drain, double h);  // that of the drain; what returns is another flow

std::unique_ptr<Drt> GWF1DRT1AL(int IN, bool FREEFLAG, Space& space, Units& units);
void GWF1DRT1RPPA(Drt& drt, const Grid& grid, int ITERP, Parameters& parameters, Units& units);
void GWF1DRT1RPSS(Drt& drt, const Grid& grid, Parameters& parameters, Units& units);
void GWF1DRT1FM(const Drt& drt, Flow& flow);
void GWF1DRT1BD(Drt& drt, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
void SEN1DRT1FM(const Drt& drt, const Parameters::Parameter& parameter, const Flow& flow, Cells<double>& rightSide);
// What the return flows change when heads do: s is that of every cell.
void returnWithHeads(const Drt& drt, const Cells<double>& s, const Flow& flow, Cells<double>& rightSide);
