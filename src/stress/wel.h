#pragma once
#include <map>
#include <memory>

#include "stress/stresslist.h"

// Wells bring water into their cell at a given rate, whatever the head there. A negative rate withdraws it.
struct Well {
  int cell;
  Real rate;  // length³/time
  static constexpr Real Well::* VALUES[] = {&Well::rate};
};
struct Wel : StressList<Well> {
  using StressList::StressList;
  std::map<int, Real> missing;  // by dry cell: the largest rate of a well that is known to bring nothing there
};

Inflow inflow(const Well& well, double h);
inline std::optional<Side> sideOf(const Well&, const Grid&) { return {}; }

// Gives nullptr when the file says that no well can be active.
std::unique_ptr<Wel> GWF1WEL6AL(int IN, bool FREEFLAG, Space& space, Units& units);
void GWF1WEL6RPPA(Wel& wel, const Grid& grid, int ITERP, Parameters& parameters, Units& units);
void GWF1WEL6RPSS(Wel& wel, const Grid& grid, const Cells<int>& IBOUND, Parameters& parameters, Units& units);
void GWF1WEL6FM(const Wel& wel, Flow& flow);
void GWF1WEL6BD(Wel& wel, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
void SEN1WEL6FM(const Wel& wel, const Parameters::Parameter& parameter, const Flow& flow, Cells<double>& rightSide);
