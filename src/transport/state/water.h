#pragma once
#include <array>
#include <cmath>
#include <vector>

#include "state/cells.h"
#include "state/real.h"
#include "transport/state/subgrid.h"

// Flow through the two faces of a cell that lie across one direction, length³/time, positive toward higher numbers:
// `low` through the face that it shares with the cell before it, `high` with the next one.
struct Through {
  double low = 0, high = 0;
  double mean() const { return (low + high) / 2; }
};

// The water of the subgrid in the present flow time step, as the flow model says. All moves of the step see the same.
struct Water {
  Cells<int> IBOUND;    // below 0 constant head, 0 no ground water, above 0 variable head
  Cells<Real> THCK;     // saturated thickness
  Cells<Real> film;     // the real one where it is next to nothing, or a little less (thickenFilms), 0 in all others
  Cells<Real> POROS;    // effective porosity; it grows and shrinks with what full cells store
  Cells<Real> SATFRAC;  // saturated part of a cell that holds the water table, 0 in all others

  // By cell and Axis. These are flows, never velocities: whoever wants a velocity divides by the face, by POROS and by
  // RF. The flows between cells come first, then packages add what passes a face that leads to no other cell.
  std::vector<std::array<Through, 3>> flows;

  // The faces of the subgrid beyond which the flow grid goes on: those of columns first, then of rows, then of layers.
  struct BoundaryFace {
    int cell;         // the one inside
    Side side;        // of that cell
    double flow = 0;  // into the subgrid, length³/time
  };
  std::vector<BoundaryFace> boundary;

  Water() = default;
  explicit Water(const Subgrid& subgrid);

  double poreVolume(int cell, const Subgrid& subgrid) const { return subgrid.areaOf(cell) * THCK[cell] * POROS[cell]; }
  // What enters a cell through a face; below 0 it leaves.
  double inflow(int cell, Side side) const {
    const Through& q = flows[cell][axisOf(side)];
    return isHigh(side) ? -q.high : q.low;
  }
  double passing(int cell) const {  // on its way through a cell
    double sum = 0;
    for (const Through& q : flows[cell]) sum += std::abs(q.low) + std::abs(q.high);
    return sum / 2;
  }
  void addInflow(int cell, Side side, double Q) {
    Through& q = flows[cell][axisOf(side)];
    isHigh(side) ? q.high -= Q : q.low += Q;
  }
};
