#pragma once
#include <algorithm>
#include <map>
#include <optional>
#include <vector>

#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/time.h"

// Cells that go dry have IBOUND 0. They may become wet again when a neighbour's head has risen far enough above their
// bottom: WETDRY says how far, and its sign which neighbours count (below 0 the cell below alone, above 0 the
// horizontal ones, too; a cell with 0 stays dry).
struct Wetting {
  static constexpr int JUST_WET = 30000;  // IBOUND of a cell wetted in the present pass over its layer

  Real WETFACTOR = 0;   // part of the head above the bottom that a wetted cell gets
  int WETINTERVAL = 1;  // wetting is tried in iterations that are a multiple of it
  int IHDWET = 0;  // a wetted cell's head comes from 0 the head of the neighbour that wetted it, else the threshold
  bool inTurn = false;  // each cell is wetted and dried before the next: one that has just fallen dry wets no other

  // The cells that have become wet in this time step. One that goes dry again and again has no state that suits it and its
  // neighbours: it waits an iteration longer each time, and once it has become wet so many times, it stays dry until the next
  // step.
  static constexpr int MOST = 5;
  struct Wetted {
    int times = 0, KOUTER = 0;  // and the iteration of the last time
    bool givenUp = false;
  };
  std::map<int, Wetted> wetted{};
  std::vector<int> givenUp{};  // cells that the listing hasn't told yet
  bool told = false;           // some of this time step

  bool tried(int KOUTER) const { return KOUTER % WETINTERVAL == 0; }

  // The head with which a dry cell becomes wet; nothing when it stays dry. Below a slope its water is as deep as uphill: with the
  // head from there it would stand far above the land.
  std::optional<double> newHead(int cell, Real WETDRY, const Grid& grid, const Flow& flow);
  void tellGivenUp(const Grid& grid, Units& units);

  // No dry cell is left that its neighbours would wet: where WETINTERVAL isn't 1, heads can close before any is tried. Cells that
  // were given up may stay dry.
  bool atRest(const Planes& WETDRY, const Grid& grid, const Flow& flow) const;

  // The first neighbour whose water reaches the cell.
  std::optional<int> reachedBy(int cell, Real WETDRY, const Grid& grid, const Flow& flow) const;
  // Whether there is one, for a cell that can become wet.
  bool isReached(int cell, const Planes& WETDRY, const Grid& grid, const Flow& flow) const {
    return reachedBy(cell, WETDRY[grid.layerOf(cell)][cell % grid.plane()], grid, flow).has_value();
  }
};

// Reads how the cells of so many layers become wet, if any can: LPF and HUF.
void readWetting(Wetting& wetting, int layers, int IN, Units& units);

// A cell that may become wet once it is dry. WETDRY is empty in layers whose dry cells stay dry.
inline bool isWettable(const Planes& WETDRY, int cell, const Grid& grid) {
  const std::vector<Real>& W = WETDRY[grid.layerOf(cell)];
  return !W.empty() && W[cell % grid.plane()] != 0;
}

// A cell is dry when its water, b high, is a negligible part of the cell's height. If it had to be none at all, a cell that
// drains would go on to conduct downwards better and better, until rounding swallows what flows. Where no cell lies below that
// takes it, water runs down the slope in a film, which may be thinner.
inline bool isDry(double b, double height, int IBOUNDbelow) { return b <= (IBOUNDbelow != 0 ? 1e-5 : 1e-7) * std::max(height, 0.0); }

// Whether the water below a dry cell would rise into it, were it not dry. Beside it water can stand higher, since it passes by on a slope.
bool waterEnters(int cell, const Grid& grid, const Flow& flow);

class Conversions;

// At the start of a time step: the water of dry cells stands at their bottoms. One that becomes wet fills its storage from there.
void startFromBottom(Wetting& wetting, const Grid& grid, Flow& flow);

// Before an iteration: dry cells of a layer that a neighbour's head has reached become wet, and those without water fall dry.
void wetAndDry(Wetting& wetting, const Planes& WETDRY, const FlowPackage& package, int layer, const Time& time, Flow& flow, Units& units);

// Takes the cells out of the model that no water can reach or leave: isolated(layer, t, canWet) tells which, t being the
// number of the cell in its layer. `line` takes layer, row, column.
template <class Isolated>
void eliminateCells(Isolated isolated, Planes& WETDRY, const Format& line, const Grid& grid, Flow& flow, Units& units) {
  int count = 0;
  for (int k = 1; k <= grid.NLAY; ++k)
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      const bool canWet = !WETDRY[k].empty() && WETDRY[k][t] != 0;
      if ((flow.IBOUND[n] == 0 && !canWet) || !isolated(k, t, canWet)) continue;
      flow.takeOut(n, flow.HNOFLO);
      if (canWet) WETDRY[k][t] = 0;
      const Place at = grid.place(n);
      units.write(units.LIST, line, at.layer, at.row, at.column);
      ++count;
    }
  if (count > 0)
    units.warn(units.LIST, "(I9,' CELLS ARE OUT OF THE MODEL: NOTHING CONDUCTS WATER TO THEM')"_f, count);
}

// The cells of one layer that went dry or became wet in one iteration, listed five to a line under the package's heading.
class Conversions {
 public:
  Conversions(const FlowPackage& package, int layer, const Time& time, const Flow& flow, Units& units)
      : heading(package.texts.conversions), layer(layer), grid(package.grid), time(time), flow(flow), units(units) {}
  void add(const char* marker, int cell);
  void print();

 private:
  struct Entry {
    const char* marker;
    int row, column;
  };
  const Format& heading;
  int layer;
  const Grid& grid;
  const Time& time;
  const Flow& flow;
  Units& units;
  std::vector<Entry> pending;
  bool headed = false;
};
