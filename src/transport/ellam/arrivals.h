#pragma once
#include <vector>

#include "transport/ellam/field.h"
#include "transport/ellam/points.h"
#include "transport/ellam/track.h"
#include "transport/state/sources.h"

// Where solute is at the end of a move, with the numbers of Shares. Water flows the same way in all moves of a flow time
// step, so it is tracked once, and each move only adds up.
struct Arrivals {
  std::vector<std::size_t> start{0};  // for each place that it comes from, the first entry; at last the end
  std::vector<int> to;
  std::vector<double> part;

  // Adds what comes from so many units at each place.
  void add(const double* units, double* arrived) const;
};

// The same from the cells.
struct Departures {
  // Of a cell's solute, what comes to a place for a unit of its mean concentration, and for a unit by which it rises along
  // each axis.
  struct Part {
    int to;
    double mean = 0;
    std::array<double, 3> rising{};
  };
  std::vector<std::size_t> start{0};
  std::vector<Part> parts;

  void add(const NodeValues& even, double* arrived) const;  // when it is the same in all of a cell
  void add(const Field& field, double* arrived) const;
  double lingers(int cell) const;  // what stays in it, for a unit
};
Departures ELLSUBCELL(const Subgrid& subgrid, const Water& water, const Solute& solute, const Moves& moves, const Ways& ways,
                      Points& points);

// With water from outside of the aquifer or of the subgrid, which comes all the time.
struct Entering {
  std::vector<int> cells;    // those with sources
  std::vector<int> faces;    // those of Water::boundary that water comes in through
  Arrivals arrivals;         // from the cells, then from the faces, for a unit of mass/time
  std::vector<double> lost;  // decayed on the way, of the same units; below 0
  std::vector<double> aged;  // what the age of this water grows by until it is there
  double age = 0;            // all of that

  // The water itself, with which it was tracked, and what arrives of it.
  std::vector<double> flows, water;
  std::vector<double> arrivingWater(std::vector<double> now) const;  // when the flows have changed a little since
};
Entering ELLCELLLOOP(const Subgrid& subgrid, const TransportOptions& options, const Water& water,
                     const Solute& solute, const Sources& sources, const Moves& moves, const Ways& ways,
                     Points& points);
