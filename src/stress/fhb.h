#pragma once
#include <memory>
#include <string>
#include <vector>

#include "records/units.h"
#include "state/budget.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"

// Flows into cells, and heads of cells, that follow series in time. All series have their values at the same times,
// which hold for the whole run, and go straight from one to the next. A flow is the mean of its series over the time
// step. A head is the value at the end of the step; its cell is a constant-head cell.
struct Fhb {
  // What the cells have besides, such as the concentration of inflowing water. Other packages ask for it by name.
  struct Auxiliary {
    std::string name;          // upper case, at most 16 characters
    Real weight = 0;           // when in the time step it is taken: 0 at the start, 1 at the end
    std::vector<Real> series;  // cell after cell a value for each of FHBTIMES
    std::vector<Real> now;     // by cell, in this time step
  };
  struct Cell {
    int cell;
    int IAUX;    // a number of the user's own
    Real value;     // in this time step: the flow into the cell, length³/time, or its head
  };
  struct Kind {
    int count = 0;             // cells
    std::vector<Cell> cells;
    std::vector<Real> series;  // cell after cell a value for each of FHBTIMES
    std::vector<Auxiliary> AUX;
  };

  int IN = 0;          // unit of the package's file
  int CBUNIT = 0;      // cell-by-cell flows: above 0 the unit they are saved on, below 0 they are printed
  int IFHBSTEADY = 0;  // when all stress periods are steady state: 0 the values at the first time hold throughout
  int NFHBTIME = 0;
  Zeros<Real> FHBTIMES;  // from 0 on
  Kind flows, heads;
};

std::unique_ptr<Fhb> GWF1FHB1AL(int IN, const Time& time, Space& space, Units& units);
void GWF1FHB1RP(Fhb& fhb, const Grid& grid, Cells<int>& IBOUND, Units& units);
void GWF1FHB1AD(Fhb& fhb, const Time& time, Flow& flow);
void GWF1FHB1FM(const Fhb& fhb, Flow& flow);
void GWF1FHB1BD(const Fhb& fhb, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units);
