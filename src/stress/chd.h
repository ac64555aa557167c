#pragma once
#include <memory>

#include "stress/stresslist.h"

// Specified heads turn their cell into a constant-head cell. Its head runs in time from a start head, at the beginning
// of the stress period, to an end head. Heads of entries that name the same cell add up.
struct SpecifiedHead {
  int cell;
  Real start, end;
  static constexpr Real SpecifiedHead::* VALUES[] = {&SpecifiedHead::start, &SpecifiedHead::end};
};
struct Chd : StressList<SpecifiedHead> {
  using StressList::StressList;
};

std::unique_ptr<Chd> GWF1CHD6AL(int IN, bool FREEFLAG, Space& space, Units& units);
void GWF1CHD6RPPA(Chd& chd, const Grid& grid, int ITERP, Parameters& parameters, Units& units);
// A cell that has once been listed stays a constant-head cell to the end of the pass.
void GWF1CHD6RPSS(Chd& chd, const Grid& grid, Parameters& parameters, Cells<int>& IBOUND, Units& units);
void GWF1CHD6AD(const Chd& chd, const Grid& grid, const Time& time, Flow& flow, Units& units);
// What the specified heads change with the value of a parameter, be it one of theirs or not.
void SEN1CHD6FM(const Chd& chd, const Parameters::Parameter& parameter, const Grid& grid, const Time& time,
                Cells<double>& SNEW, Units& units);
