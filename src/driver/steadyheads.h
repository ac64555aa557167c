#pragma once
#include <functional>
#include <utility>
#include <vector>

#include "driver/run.h"
#include "solvers/newton.h"

// Finds the heads of a time step whose outer iterations don't get there, or end where they can't be: in layered ground on
// slopes, upper cells fall dry on the way though water belongs into them, and as they can't become wet again, the water below them
// ends far above the land.
//
// There is one state that all turns of the flow equation lead to when they are eased far enough, and Newton steps find it from
// anywhere (see easing.h). From there it is followed while the turns become as sharp as they are. The iterations that follow see
// whether it is the right one.
class SteadyHeads {
 public:
  explicit SteadyHeads(Run& r);  // as the time step begins

  // It takes turns with Newton steps from where the iterations are: some heads are found by the one, some by the other.
  bool isNext() { return std::exchange(next, !next) && canBeFound(); }

  // The heads of a steady step are at rest, but there are dry cells into which water from below rises, and these haven't been tried to be wet.
  bool leavesOut();
  bool startsAnew();  // on large grids, when starting heads have left a good part of the cells dry though water rises into them
  bool letsWaterIn();  // into these, for the iterations to go on with. False when that didn't help
  // When no iterations are left for that: the heads that were at rest before. False when there are none.
  bool takesBack();

  // `makeEquations` makes them for the heads as they are.
  void find(const std::function<void()>& makeEquations);

 private:
  static constexpr int MOST = 4;
  // The grid is small enough, and it hasn't been tried in vain too often.
  bool canBeFound() const { return left > 0 && attempts < MOST; }
  // On larger ones water is let into cells as long as there are any that haven't been tried.
  bool isLarge = false;
  int rounds = 0;
  bool waterRisesInto(int cell, double part) const;  // a dry one, higher than so much of its height
  bool isDryColumn(int lowestCell) const;
  bool isAllDry(int layer) const;
  void wetAgain(int cell, double atLeast);
  bool startsFromLand();
  void fillUp();
  bool wetWhereWaterRises();
  void findConductancesOfFullCells();
  void dryEmptyCells();
  void dryWhatStaysEmpty(const Newton& newton);
  // For the turns as they are eased now; whether it has got there. `reach` is for Newton.
  bool balance(const std::function<void()>& makeEquations, double reach = 1);
  // Follows the heads while so much is left of a turn: step by step, and in smaller steps where they get lost.
  void sharpen(double& turn, double last, const std::function<void()>& makeEquations);
  void followSharpeningTurns(const std::function<void()>& makeEquations);
  void tellConversions(const Cells<int>& before);

  Run& r;
  Pass& p;
  const Grid& grid;
  Cells<int> IBOUND;            // as the time step began
  struct {
    Cells<int> IBOUND;
    Cells<double> HNEW;
  } atRest;                     // with these cells dry
  std::vector<char> tried;      // cells that were dry above rising water when heads were at rest
  std::vector<char> returned;   // and while they were approached
  std::vector<char> emptied;    // and those from which more is taken than comes in
  long left = 0;                // equations that may still be solved
  int attempts = 0;
  bool next = false;
  bool hasLetIn = false;
};
