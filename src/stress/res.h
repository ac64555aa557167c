#pragma once
#include <memory>

#include "stress/areal.h"

// Reservoirs: where the stage is above the land, water leaks through the bed of the reservoir at the rate
// RSVCOND (stage − h). Once the head h is below the bottom of the bed, it is RSVCOND (stage − RSVBOT), however deep the
// head lies. A stage runs in time from a value at the beginning of the stress period to one at its end.
struct Res : ArealPackage {
  using ArealPackage::ArealPackage;
  int NRSV = 0;           // reservoirs
  bool RSVPRINT = false;  // their stages, areas and volumes are printed in every time step
  int RSVTABPTS = 0;      // stages in the table of areas and volumes

  std::vector<int> RSVNUM;    // by spot: the reservoir that can reach it, 0 for none
  std::vector<Real> RSVLAND;  // elevation of the land there, which is the top of the bed
  std::vector<Real> RSVCOND;  // conductance of the bed, length²/time
  std::vector<Real> RSVBOT;   // elevation of its bottom

  struct Stages { Real start, end; };
  Numbered<Stages> RSVSTAGES;  // by reservoir, of the stress period
  Numbered<Real> RSVSTAGE;     // of the time step
};

Inflow inflow(const Res& res, int spot, double h);

std::unique_ptr<Res> GWF1RES1AL(int IN, const Grid& grid, Space& space, Units& units);
void GWF1RES1RPSS(Res& res, const Grid& grid, const Time& time, const Cells<int>& IBOUND, Units& units);
void GWF1RES1AD(Res& res, const Grid& grid, const Time& time, Units& units);
void GWF1RES1FM(const Res& res, const Grid& grid, Flow& flow);
void GWF1RES1BD(Res& res, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
