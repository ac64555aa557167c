#pragma once
#include <array>
#include <functional>
#include <limits>
#include <string_view>
#include <vector>

#include "driver/run.h"
#include "solvers/newton.h"

// Finds the heads of a time step when the user's solver doesn't get there, or comes to rest where they can't be: beside a dry cell that the
// water around it would fill, or with water lost that stood in the cells when the step began.
//
// An outer iteration solves its equations with the conductances that the heads before have left, and a cell that is dry in one of them
// stays so. Here all cells keep their water, if only a film, and Newton steps know what conductances change with the heads. The equation is
// that of the packages, made continuous (see easing.h). Two ways lead to the heads from where they are:
//
// - `balance` takes Newton steps. Near the heads that is all it takes.
// - `waitLong` gives cells storage, and lets time pass. Heads go where water would go, and come to rest. Then `balance` gets there.
//
// `find` begins where that is easiest:
//
// 1. On large grids mostly all heads but a few have come to rest. Then these few are searched alone, from where they are, while the others
//    stay. The user's solver moves those on, and they take turns (`findMoving`, `follow`).
// 2. Else a transient step begins with the heads before it.
// 3. Where that doesn't end, and in steady state, heads are found from anywhere. On slopes the thinner of two cells limits what flows between
//    them, and that can have several answers: a cell into which nothing flows as long as it is dry stays dry. So the depth of the higher cell
//    alone counts first. Then there is one answer, without the cells from which more is taken than comes in. From there the means of the
//    packages come back bit by bit (`findFromAnywhere`).
// 4. Films that only pass their water on fall dry, unless rain would be lost, and so do the other cells from which too much is taken
//    (`drain`).
//
// The equation stays continuous until the time step ends: so the user's solver finds the same heads, and confirms them. Where nothing is found,
// its own heads stay, and a warning tells which cells are dry that shouldn't be.
class HeadSearch {
 public:
  using MakeEquations = std::function<void()>;  // for the heads as they are

  explicit HeadSearch(Run& r);  // as the time step begins

  // `before` are the heads that the last iteration began with.
  //
  // Before an iteration: whether it is time for a search, since the iterations haven't closed and won't do so soon.
  bool isDue(const Cells<double>& before);
  // Once they have closed: whether that can't be the answer. Packages are left as the last equations were made.
  bool isWrong(const Cells<double>& before, const MakeEquations& makeEquations);
  // `makeEquations` lets streams, lakes and wells follow the heads first. `holdRegions` doesn't, but in steady state it takes out what has
  // no outlet (see regions.h).
  void find(const Cells<double>& before, const MakeEquations& makeEquations, const MakeEquations& holdRegions);

  // What it has found holds until the step ends. Streams, lakes and wells may still answer to it: then heads follow them.
  bool hasFound() const { return found; }
  void follow(const Cells<double>& before, const MakeEquations& makeEquations);
  // The solver only confirms heads that were searched: as far as it moves them, far too much could flow through a film.
  void keep(const Cells<double>& balanced);

 private:
  bool canHelp() const { return left > 0; }
  bool isInDryColumn(int cell) const;
  bool followsRule(int cell) const { return IBOUND[cell] == WAS_DRY && (!steady || p.noFlow[cell]); }
  bool catchesRain(int cell) const;
  std::vector<int> findThoseThatBelongWet(Cells<double> last, const MakeEquations& makeEquations);

  bool findMoving(const Cells<double>& before, const std::vector<int>& belongWet = {});
  bool isSearched(int cell) const { return rests.empty() || !rests[static_cast<std::size_t>(cell % grid.plane())]; }

  struct Heads {
    Cells<double> HNEW;
    Cells<int> IBOUND;
    std::vector<char> overdrawn;
  };
  Heads heads() const { return {p.flow.HNEW, p.flow.IBOUND, overdrawn}; }
  void goBack(const Heads& to) { p.flow.HNEW = to.HNEW, p.flow.IBOUND = to.IBOUND, overdrawn = to.overdrawn; }

  static constexpr double FILM = 1e-6;  // with so much of their height full, cells begin that have no water
  double headOf(double full, int cell) const { return grid.bottomOf(cell) + full * (double{grid.topOf(cell)} - grid.bottomOf(cell)); }

  void ease(const MakeEquations& holdRegions);
  void start();
  double step(Newton& newton, ConductanceChanges& changes, bool oneWay);
  static constexpr int NEAR = 40, FAR = 60;  // steps
  bool balance(const MakeEquations& makeEquations, int most = NEAR);
  bool waitLong(const MakeEquations& makeEquations);
  bool findFromAnywhere(const MakeEquations& makeEquations);
  bool drain(const MakeEquations& makeEquations);
  void giveUp();
  void handOver(const MakeEquations& makeEquations);

  struct Alone {
    double inflow, own;  // what comes into a cell beyond what leaves it, and by how much that falls as its head rises by 1
    double rounding;     // of `inflow`, since heads have so many digits
  };
  Alone alone(int cell) const;       // while all others stay
  bool hasTable(int cell) const { return p.flowPackage->LAYFLOWTYPE(grid.layerOf(cell)); }
  bool hasWater(int cell) const;     // more than the least that all keep
  double neverCame(int cell) const;  // of its inflow: from cells without water
  bool isEmpty(int cell) const;      // without water, and none comes in
  double farthestAlone(double RCLOSE) const;
  bool dryOverdrawn();
  void tellConversions(const Cells<int>& before);
  void tellCells(const std::vector<int>& cells, std::string_view why) const;

  Run& r;
  Pass& p;
  const Grid& grid;
  const Solver& solver;
  const bool steady;
  const double HCLOSE;

  static constexpr int WINDOW = 5, WAS_DRY = std::numeric_limits<int>::max();
  std::array<double, WINDOW> lastChanges{};  // of the heads, by iteration
  int next;                                  // iteration that the next search waits for

  long left = 0;                // steps that may still be taken to solve equations: with none there is no search
  Cells<int> IBOUND;            // as the step began, with WAS_DRY in dry cells that can become wet
  std::vector<char> overdrawn;  // cells that fell dry since more was taken from them than came in
  std::vector<char> stays;      // films that don't fall dry: something needs them
  bool found = false;
  std::vector<char> rests;      // columns of cells that aren't searched; empty when all are
  bool searchesAll = false;     // from now on
};
