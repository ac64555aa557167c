#pragma once
#include <string>
#include <vector>

#include "state/cells.h"
#include "state/real.h"
#include "wells/mnwi.h"

// What reports remember from one time to the next.
struct TransportOutputs {
  // Observation wells (the OBS file) have head and concentration of their cell written after each move.
  struct Well {
    int cell = 0;  // of the subgrid
    int unit = 0;
  };
  std::vector<Well> wells;

  // Particle observations (the PTOB file): every particle in these cells is written after each move, and in the cells
  // of these multi-node wells.
  std::vector<Well> observedCells;
  struct Site {
    std::string SITEID;  // upper case, 32 characters
    int unit = 0;
    bool titled = false;
  };
  std::vector<Site> sites;
  std::vector<Well> siteCells;  // of the wells that are active in this stress period
  std::vector<Mnwi::Observed> boreholes;  // wells through several layers (MNWO)

  // Statistics (PCT, GAM0, GAM1, MEAN) compare with the initial concentrations and those of the last report.
  Cells<Real> initial, previous;
};
