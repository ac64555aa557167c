#pragma once
#include <optional>
#include <string_view>
#include <vector>

#include "flow/flowpackage.h"
#include "state/budget.h"

// Interbeds of clay in a layer that give water as soon as the head falls: those of IBS, and the no-delay systems of SUB.
//
// They do so elastically, down to the lowest head that they have borne; below that they are crushed, and yield more.
struct Interbeds {
  int layer = 0;
  // By column and row. SUB knows them as NDCRIT, NDELAST, NDVIRGIN and NDCOMP.
  std::vector<Real> IBCRIT;    // critical head, the lowest that they have borne
  std::vector<Real> IBELAST;   // elastic storage coefficient × area
  std::vector<Real> IBVIRGIN;  // inelastic storage coefficient × area
  std::vector<Real> IBCOMP;    // compaction, length
  std::vector<Real> flow;      // water that they release in this time step, length³/time
  std::vector<char> crushed;   // the flow equation has them yield more
};

// Reads them: read(A, LABEL) reads an array.
template <class Read>
void readInterbeds(Interbeds& i, Read read, const Grid& grid) {
  read(i.IBCRIT, "   PRECONSOLIDATION HEAD");
  read(i.IBELAST, "ELASTIC INTERBED STORAGE");
  read(i.IBVIRGIN, " VIRGIN INTERBED STORAGE");
  read(i.IBCOMP, "     STARTING COMPACTION");
  multiplyByArea(i.IBELAST, grid);
  multiplyByArea(i.IBVIRGIN, grid);
  i.flow.resize(grid.plane());
  i.crushed.resize(grid.plane());
}

// What layers or systems of interbeds have released to their cells.
template <class Systems>
OutsideWater waterOf(const Systems& systems, std::string_view type, std::string_view BUDNAM, const Grid& grid) {
  OutsideWater water{type, BUDNAM};
  for (const auto& s : systems)
    for (int t = 0, n = grid.cell(1, 1, s.layer); t < grid.plane(); ++t, ++n)
      if (s.flow[t] != 0) water.flows.push_back({.cell = n, .flow = s.flow[t]});
  return water;
}

// The head that interbeds of a cell bear: none where there is never water, and that of the bottom while the cell is dry.
std::optional<double> headOfInterbeds(int cell, const FlowPackage& package, const Flow& flow);

// Interbeds can't remember to have borne less than the head they have.
void lowerCriticalHeads(Interbeds& i, const FlowPackage& package, const Flow& flow);

// Adds what they release to the flow equation of a transient time step.
void formulateInterbeds(Interbeds& i, const Grid& grid, const Time& time, Flow& flow);
// Finds what they have released in a time step, and how far that compressed them. In steady state they only bear the heads.
void compress(Interbeds& i, const Grid& grid, const Time& time, const Flow& flow, Rates& rates);

// For sensitivities: SNEW has what the heads at the start of the time step change with a parameter, CRITICAL what the critical
// heads do. Adds what the interbeds release for it while the new heads stay.
void releaseWithPast(const Interbeds& i, const Cells<double>& SNEW, const std::vector<double>& CRITICAL, const Grid& grid,
                     const Time& time, const Flow& flow, Cells<double>& rightSide);
// SNEW has that of the new heads: some have become critical.
void rememberCritical(const Interbeds& i, const Cells<double>& SNEW, const Grid& grid, const Flow& flow,
                      std::vector<double>& CRITICAL);
