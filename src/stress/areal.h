#pragma once
#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "flow/easing.h"
#include "records/units.h"
#include "state/budget.h"
#include "state/downward.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/inflow.h"
#include "state/space.h"
#include "state/time.h"
#include "util/parameterarrays.h"

// What the packages have in common that act on the map: recharge, evapotranspiration, reservoirs. They have one value
// for every spot, that is for every column and row, numbered as the cells of layer 1 are. Of the cells at a spot, one
// below the other, one gives or takes the water: what is found by inflow(package, spot, h).
struct ArealPackage {
  explicit ArealPackage(int IN) : IN(IN) {}

  int IN;          // unit of the package's file
  int CBUNIT = 0;  // above 0 the unit that cell-by-cell flows are saved on
  int OPTION = 1;  // which cell it is: 1 that in layer 1, 2 that in the layer given, 3 the highest whose IBOUND isn't 0
  std::vector<int> LAYER;  // by spot, 0 for none; with option 3 it isn't asked

  std::vector<char> underLake;  // by spot, with option 3: a lake stands there, and nothing reaches the aquifer below it.
                                // Empty without lakes.

  // The cell at a spot. Where there is none it is one outside of the grid, with an IBOUND of 0.
  int cell(int spot, const Grid& grid, const Cells<int>& IBOUND) const {
    if (OPTION != 3) return spot + (LAYER[spot] - 1) * grid.plane();
    if (!underLake.empty() && underLake[spot]) return spot + grid.nodes();
    return firstActive(spot, grid, IBOUND);
  }
};

// Calls work(spot, cell) wherever the head of the cell is variable. Nothing reaches the cells below one that isn't.
template <class Work>
void forCells(const ArealPackage& package, const Grid& grid, const Cells<int>& IBOUND, Work work) {
  for (int spot = 0; spot < grid.plane(); ++spot) {
    const int cell = package.cell(spot, grid, IBOUND);
    if (IBOUND[cell] > 0) work(spot, cell);
  }
}

template <class Package>
void formulate(const Package& package, const Grid& grid, Flow& flow) {
  forCells(package, grid, flow.IBOUND, [&](int spot, int cell) {
    addInflow(inflow(package, spot, flow.HNEW[cell]), cell, flow);
  });
}

// What comes from each spot into the aquifer in the time step, and the cell it goes to.
template <class Package>
std::vector<OutsideFlow> findFlows(const Package& package, const Grid& grid, const Flow& flow) {
  std::vector<OutsideFlow> flows;
  flows.reserve(static_cast<std::size_t>(grid.plane()));
  for (int spot = 0; spot < grid.plane(); ++spot) {
    const int cell = package.cell(spot, grid, flow.IBOUND);
    if (flow.IBOUND[cell] > 0) {
      const double h = flow.HNEW[cell];
      const Inflow Q = inflow(package, spot, h);
      flows.push_back({.cell = cell, .flow = Q.at(h), .slope = Q.slope, .side = Side::Upper});
    } else {
      flows.push_back({.cell = cell < 0 ? -1 : cell < grid.nodes() ? cell : spot});
    }
  }
  return flows;
}

// Sets the option and writes its text; false when there is none.
bool chooseOption(ArealPackage& package, int OPTION, std::initializer_list<std::string_view> texts, const Grid& grid,
                  Units& units);
// Ends the run: a layer is given that the grid doesn't have. `name` is the array's.
[[noreturn]] void refuseLayer(const ArealPackage& package, int spot, std::string_view name, const Grid& grid,
                              Units& units);

// ---- Packages whose rates are given for each stress period, as an array or by parameters: RCH, EVT, ETS ----

struct ArealTexts {
  std::string_view package;     // its word in messages, and the type of its parameters
  std::string_view BUDNAM;      // its term in the budget
  std::string_view parameters;  // caption of the definitions
  std::string_view rates, ratesLABEL;    // name and heading of the array of rates
  std::string_view layers, layersLABEL;  // of that of layers
  std::string_view readPeriod;           // the routine that reads them
};

struct ArealRates : ArealPackage {
  ArealRates(const ArealTexts& texts, int IN, bool FREEFLAG, int PRCODE)
      : ArealPackage(IN), texts(texts), FREEFLAG(FREEFLAG), PRCODE(PRCODE) {}

  const ArealTexts& texts;
  bool FREEFLAG;  // its records are in free form
  int NPAR = 0;   // parameters
  int PRCODE;     // print code of rates that come from parameters; the records that name these can change it

  // How the head of a spot's cell moves from one outer iteration to the next: see learnUptake.
  struct Course {
    double aim = NAN;      // where it comes to rest if it goes on as it did
    double slope = 0;      // of the last equation
    float way = 0;         // how far it came in the last one
    bool settled = false;  // that is on the piece of the curve that it stands on
    unsigned char wrong = 0;  // how often it wasn't, in this time step
  };
  std::vector<Course> courses;
};

void announceSaving(const ArealRates& package, Units& units);
// When a time step begins.
inline void forgetCourses(ArealRates& package) { std::ranges::fill(package.courses, ArealRates::Course{}); }
void countSpace(const ArealRates& package, long realArrays, const Grid& grid, Space& space, Units& units);
void defineParameters(const ArealRates& package, const Grid& grid, int ITERP, Parameters& parameters, Units& units);

// A period begins with a flag for each array. Below 0 that of the last period stays in force, else the array follows;
// for rates from parameters the flag is the number of parameters in use.
std::vector<int> readFlags(const ArealRates& package, int count, Units& units);
void reusing(std::string_view names, Units& units);
void readArray(const ArealRates& package, int flag, std::span<Real> A, std::string_view name, std::string_view LABEL,
               const Grid& grid, Units& units);
void readLayers(ArealRates& package, int flag, const Grid& grid, Units& units);
// Given as length/time, kept as length³/time.
void readRates(ArealRates& package, int flag, std::span<Real> rates, const Grid& grid, Parameters& parameters,
               Units& units);

// Ends the run when an active cell would get a rate that is no number, as parameters can make it.
void requireFinite(const ArealRates& package, std::span<const Real> rates, const Grid& grid, const Cells<int>& IBOUND,
                   Units& units);

void saveFlows(const ArealRates& package, const OutsideWater& water, const Grid& grid, const Time& time,
               const BudgetSaving& saving, Units& units);

// ---- Sensitivities ----

// What the flows of a parameter change with its value, heads being what they are: on the right-hand side of the sensitivity
// equation. They are proportional to the rate R, of which inflow(package, spot, h, R) makes a flow.
template <class Package>
void differentiate(const Package& package, const Parameters::Parameter& parameter, const Parameters& parameters,
                   const Grid& grid, const Flow& flow, Cells<double>& rightSide) {
  if (parameter.PARINST < 1) return;
  forFactors(parameter, 0, parameters, grid.plane(), [&](int spot, Real factor) {
    const int cell = package.cell(spot, grid, flow.IBOUND);
    const double h = flow.HNEW[cell];
    if (flow.IBOUND[cell] > 0) rightSide[cell] -= inflow(package, spot, h, factor * grid.areaOf(spot)).at(h);
  });
}

// ---- Evapotranspiration: EVT, ETS ----

// Plants that stand in water take the full rate, however high it is. An equation that says no more than that lets the heads
// fall as if they went on drinking for ever: cells fall dry, or the heads jump to and fro. So the equation follows the steepest
// line from the present head down to a corner of the curve, lineDown(package, spot, h). No lower head takes less than the line
// says, and so the heads come down to the answer without passing it. Equations that are made only once need the curve itself.
//
// But where the answer lies on the very piece of the curve that the head stands on, that line is too steep, and the head only
// creeps. There the equation follows the curve itself.
template <class Package>
void formulateUptake(Package& package, const Grid& grid, Flow& flow) {
  forCells(package, grid, flow.IBOUND, [&](int spot, int cell) {
    const double h = flow.HNEW[cell];
    auto& course = package.courses[spot];
    const bool itself = flow.easing ? flow.easing->delay == 0 : flow.MXITER == 1 || course.settled;
    const Inflow Q = itself ? inflow(package, spot, h) : lineDown(package, spot, h);
    course.slope = Q.slope;
    addInflow(Q, cell, flow);
  });
}

// Heads that creep come closer to their aim by the same part each time. `before` has those that the iteration began with.
template <class Package>
void learnUptake(Package& package, const Cells<double>& before, const Grid& grid, const Flow& flow) {
  forCells(package, grid, flow.IBOUND, [&](int spot, int cell) {
    auto& course = package.courses[spot];
    const double h = flow.HNEW[cell], way = h - before[cell], lastWay = std::exchange(course.way, way);
    const int piece = pieceOf(package, spot, h);
    const auto isThere = [&](double head) { return pieceOf(package, spot, head) == piece; };
    const bool wasSettled = course.settled, stayed = isThere(before[cell]);
    if (wasSettled && stayed) return;
    if (wasSettled && course.wrong < 100) ++course.wrong;
    const double part = way / lastWay;  // none in the first iteration
    const double aim = part > 0 && part < 1 ? h + way * part / (1 - part) : NAN;
    const double unsure = std::abs(aim - std::exchange(course.aim, aim));
    course.settled = stayed && (way > 0 || (std::isfinite(unsure) && isThere(aim - std::ldexp(5, 2 * course.wrong) * unsure)));
  });
}

// Puts the slopes of the curve into the matrix that the last iteration has left, as sensitivities need them.
template <class Package>
void takeSlopes(const Package& package, const Grid& grid, Flow& flow) {
  forCells(package, grid, flow.IBOUND, [&](int spot, int cell) {
    flow.HCOEF[cell] += package.courses[spot].slope - inflow(package, spot, flow.HNEW[cell]).slope;
  });
}

// It has no inflow in the budget: where a rate below 0 is given, less goes out.
template <class Package>
void accountEvapotranspiration(const Package& package, const Grid& grid, const Time& time, const Flow& flow,
                               Budget& budget, Units& units) {
  OutsideWater water{package.texts.package, package.texts.BUDNAM, findFlows(package, grid, flow)};
  saveFlows(package, water, grid, time, budget.saving, units);
  const Rates rates = water.rates();
  budget.add(std::move(water), {0, rates.out - rates.in}, time.DELT);
}
