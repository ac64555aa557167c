#pragma once
#include <memory>
#include <vector>

#include "records/units.h"
#include "state/budget.h"
#include "state/flow.h"
#include "state/grid.h"
#include "subsidence/arrayoutputs.h"

// Subsidence below a water table that moves: the weight of ground and water presses on the interbeds of clay in the layers.
//
// Stresses are heights of water. The geostatic stress is the weight of all that lies above; the effective stress is what the
// grains bear of it, so it grows when the head falls. Interbeds give water elastically until they bear more than ever before,
// the preconsolidation stress; beyond that they are crushed, and give more. Stress counts at the bottom of a layer, and for
// the storage of its interbeds at the middle of its water.
struct Swt {
  // Interbeds of one layer, by column and row.
  struct System {
    int layer = 0;
    std::vector<Real> THICK;    // thickness of all of them
    std::vector<Real> CR, CC;   // as read; then factors that make storage of thickness and stress, below and above the
                                // preconsolidation stress
    std::vector<Real> VOID;     // void ratio
    std::vector<Real> SYSCOMP;  // compaction, length
    std::vector<Real> flow;     // water that they release in this time step, length³/time
  };
  struct Print { int flag = 0, code = 0; };  // of the arrays that are calculated at the start

  int IN = 0;               // unit of the package's file
  int SWCBUNIT = 0;         // above 0 the unit that cell-by-cell flows are saved on
  int SWOCCOUNT = 0;        // output records
  bool THICKOPT = false;    // interbeds count in proportion to the saturated part of the layer
  bool VOIDOPT = false;     // void ratio and thickness follow the compaction
  bool PCSOPT = false;      // offsets from the effective stress are read in place of preconsolidation stresses
  bool INDEXOPT = false;    // specific storages are read in place of compression indices
  Print center, geostatic, effective, preconsolidation, storage;
  std::vector<System> systems;

  std::vector<Real> LOAD, SGMOIST, SGSAT;  // by column and row: stress on layer 1; specific gravity of moist and full ground
  Cells<Real> CENTERELEV;                  // middle of the water in a cell
  Cells<Real> GEOSTRESS, EFFSTRESS;        // at the bottom of each cell
  Cells<Real> EFFSTRESSOLD;                // at the start of the time step
  Cells<Real> PCSTRESS, PCSOFFSET;
  Cells<Real> GEOSTRESS0, EFFSTRESS0, PCSTRESS0;  // at the start
  Cells<char> known;  // the cell has had water, and its stress counts from then on

  ArrayOutputs outputs;
};

std::unique_ptr<Swt> GWF1SWT1ALRP(int IN, const Grid& grid, const Time& time, bool sensitivities, const Flow& flow,
                                  Units& units);
void GWF1SWT1RPSS(Swt& swt, const Grid& grid, const Time& time, const Flow& flow, Units& units);
void GWF1SWT1FM(Swt& swt, const Grid& grid, const Time& time, Flow& flow);
void GWF1SWT1BD(Swt& swt, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
void GWF1SWT1OT(Swt& swt, const Grid& grid, const Time& time, Units& units);
