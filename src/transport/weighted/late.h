#pragma once
#include <array>
#include <cstdint>
#include <optional>

#include "state/cells.h"
#include "state/time.h"
#include "transport/state/subgrid.h"
#include "transport/state/water.h"

// Water that has flowed from cell to cell, and whose particles haven't crossed the face yet.
//
// Particles are few, and cross a face in rows: they are early at times, and late at others. So each face has an account of what
// has flowed there, and of what particles have carried across.
class LateWater {
 public:
  explicit LateWater(const Subgrid& subgrid);
  // Once in a flow time step.
  void connect(const Subgrid& subgrid, const Water& water, const Cells<double>& CELVOL, const Cells<int>& NPCELL0,
               const Cells<char>& keepsVolume, const Time& time);
  // Water flows for so long.
  void flow(double TIMV) {
    for (Axis axis : AXES)
      for (int n = 0; n < late[axis].size(); ++n) late[axis][n] += TIMV * flows[axis][n];
  }

  // A particle has carried so much out of the cell, or water was sent that way without one.
  void carry(int cell, Side side, double weight) {
    const Axis axis = axisOf(side);
    if (isHigh(side)) late[axis][cell] -= weight;
    else late[axis][cell - step[axis]] += weight;
  }
  // What a cell has, and that should have left it through that face already.
  double at(int cell, Side side) const {
    const Axis axis = axisOf(side);
    return isHigh(side) ? late[axis][cell] : -late[axis][cell - step[axis]];
  }
  // All that a cell has, and that should have left it already.
  double lateOut(int cell) const {
    double sum = 0;
    for (Axis axis : AXES) sum += late[axis][cell] - late[axis][cell - step[axis]];
    return sum;
  }
  // A cell has so much that nothing tells of: flows never add up to the last digits. That goes on with the water. Returns false
  // where it can't.
  bool passOn(int cell, double weight) {
    if (!onward[cell]) return false;
    carry(cell, *onward[cell], -weight);
    return true;
  }
  // Through clay less may flow in years than a particle stands for, and a thin bed can have no room for one that comes from a thick
  // layer. None crosses such a face: water is sent without.
  bool isTrickle(int cell, Side side) const { return trickles[cell] >> static_cast<int>(side) & 1; }

  // By Axis, between a cell and the next one: what should lie there already, or here when it is below 0.
  std::array<Cells<double>, 3> late;
  // How much of that is as it should be: what flows while half the water of a cell passes, and no more than ever has. Where less
  // flows than before it fades as water passes: what lies there when the flow ends stays. 0 beside strong sources that keep their volume.
  std::array<Cells<double>, 3> limit;
  std::array<Cells<double>, 3> flows;  // to the next cell, length³/time
  std::array<int, 3> step;             // to the next cell

 private:
  Cells<std::uint8_t> trickles;       // a bit for each Side
  Cells<std::optional<Side>> onward;  // where most water leaves for another cell
};
