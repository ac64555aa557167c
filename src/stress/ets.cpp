/*
 * Takes water from the aquifer at a rate that falls with depth along a curve of straight segments.
 * GWF1ETS1ALP reads the options and sizes the arrays, and GWF1ETS1RPSS fills them for a stress
 * period. pieceOf finds the part of the curve a head is on, and inflow turns that part into a
 * straight line of flow against head. Equations, budget and sensitivities are left to the shared
 * areal functions, to which this code passes its Ets.
 */
#include "stress/ets.h"

#include <algorithm>

#include "util/parameterarrays.h"
#include "util/words.h"

namespace {

constexpr ArealTexts texts = {
    .package = "ETS", .BUDNAM = "     ET SEGMENTS", .parameters = " Evapotranspiration segments parameters",
    .rates = "ETSR", .ratesLABEL = " EVAPOTRANS. RATE (ETSR)",
    .layers = "IETS", .layersLABEL = "   ET LAYER INDEX (IETS)",
    .readPeriod = "GWF1ETS1RPSS",
};

// Accepts 1 to 9999 segments and ends the run otherwise. This has to come before the arrays are
// sized, because NETSEG − 1 is the number of points.
void announceCurve(int NETSEG, Units& units) {
  if (NETSEG > 1) units.write(units.LIST, "(1X,I5,' SEGMENTS DEFINE EVAPOTRANSPIRATION RATE FUNCTION')"_f, NETSEG);
  if (NETSEG == 1) units.write(units.LIST, "(' EVAPOTRANSPIRATION RATE FUNCTION IS LINEAR')"_f);
  if (NETSEG >= 1 && NETSEG <= 9999) return;
  if (NETSEG < 1)
    units.write(units.LIST, "(' ERROR: EVAPOTRANSPIRATION RATE FUNCTION MUST CONTAIN AT',/,"
                            "' LEAST ONE SEGMENT -- STOP EXECUTION (GWF1ETS1ALP)')"_f);
  else
    units.write(units.LIST, "(' ERROR: IT CANNOT HAVE MORE THAN 9999 SEGMENTS')"_f);
  USTOP();
}

}  // namespace

std::unique_ptr<Ets> GWF1ETS1ALP(int IN, bool FREEFLAG, const Grid& grid, Space& space, Units& units) {
  units.write(units.LIST, "(1X,/,1X,'ETS1 -- EVAPOTRANSPIRATION SEGMENTS PACKAGE, VERSION 1, 5/2/2000',/,"
                          "9X,'INPUT READ FROM UNIT ',I4)"_f, IN);
  auto ets = std::make_unique<Ets>(texts, IN, FREEFLAG, 20);
  int NETSOP;
  readIntegers({&NETSOP, &ets->CBUNIT, &ets->NPAR, &ets->NETSEG}, UREADCOMMENT(IN, units.LIST, units), FREEFLAG, IN,
               units.LIST, units);
  if (!chooseOption(*ets, NETSOP,
                    {"EVAPOTRANSPIRATION FROM TOP LAYER",
                     "EVAPOTRANSPIRATION FROM ONE SPECIFIED NODE IN EACH VERTICAL COLUMN"},
                    grid, units)) {
    units.write(units.LIST, "(1X,'ILLEGAL ET OPTION CODE. SIMULATION ABORTING')"_f);
    USTOP();
  }
  announceSaving(*ets, units);
  // A negative count means no parameters.
  ets->NPAR = std::max(ets->NPAR, 0);
  printParameterCount(ets->NPAR, units.LIST, units);
  announceCurve(ets->NETSEG, units);

  const int points = ets->NETSEG - 1;
  // Three planes for surface, rate and extinction depth, and two for each point. With 3 segments
  // there are 2 points and 3 + 2 × 2 = 7 planes.
  countSpace(*ets, 3 + 2L * points, grid, space, units);
  ets->courses.resize(grid.plane());
  for (auto* array : {&ets->ETSS, &ets->ETSR, &ets->ETSX}) array->resize(grid.plane());
  // Points are numbered from 1 to NETSEG − 1. With one segment both stay empty, and pieceOf and
  // inflow then use no point.
  for (auto* planes : {&ets->PXDP, &ets->PETM}) {
    planes->resize(points);
    for (Zeros<Real>& plane : *planes) plane.resize(grid.plane());
  }
  return ets;
}

void GWF1ETS1RPPA(const Ets& ets, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  defineParameters(ets, grid, ITERP, parameters, units);
}

void GWF1ETS1RPSS(Ets& ets, const Grid& grid, Parameters& parameters, const Cells<int>& IBOUND,
                  Units& units) {
  // With points there is always a flag for the layers, used or not.
  const std::vector<int> flags = readFlags(ets, ets.NETSEG > 1 ? 5 : ets.OPTION == 2 ? 4 : 3, units);
  readArray(ets, flags[0], ets.ETSS, "ETSS", "       ET SURFACE (ETSS)", grid, units);
  readRates(ets, flags[1], ets.ETSR, grid, parameters, units);
  readArray(ets, flags[2], ets.ETSX, "ETSX", " EXTINCTION DEPTH (ETSX)", grid, units);
  // flags[3] is there only for option 2 or with points, and it is used for the former alone.
  if (ets.OPTION == 2) readLayers(ets, flags[3], grid, units);
  requireFinite(ets, ets.ETSR, grid, IBOUND, units);
  if (ets.NETSEG == 1) return;
  // One flag serves both arrays and all points: below 0, the whole curve of the last stress period
  // stays.
  if (flags[4] < 0) return reusing("PXDP AND PETM", units);
  for (int m = 1; m < ets.NETSEG; ++m) {
    units.write(units.LIST, "(1X,/,' PXDP AND PETM ARRAYS FOR INTERSECTION ',I4,' OF HEAD/ET RELATION:')"_f, m);
    readArray(ets, flags[4], ets.PXDP[m], "PXDP", "EXTINCT. DEP. PROPORTION", grid, units);
    readArray(ets, flags[4], ets.PETM[m], "PETM", "      ET RATE PROPORTION", grid, units);
  }
}

// Returns 0 at or above the surface, 1 to NETSEG on the curve, and NETSEG + 1 from the extinction
// depth down. With surface 100, extinction depth 10 and points at 0.2 and 0.5, a head of 97 is 3
// deep: past 2 but not past 5, so piece 2. A head exactly at a point belongs to the piece above
// it.
int pieceOf(const Ets& ets, int spot, double h) {
  const double depth = ets.ETSS[spot] - h, X = ets.ETSX[spot];
  if (depth <= 0) return 0;
  if (depth >= X) return ets.NETSEG + 1;
  int m = 1;
  while (m < ets.NETSEG && X * ets.PXDP[m][spot] < depth) ++m;
  return m;
}

// For points (0.2, 0.6) and (0.5, 0.3), surface 100, extinction depth 10 and R = 12, a head of 97
// gives −7.2, slope 12 × 0.3 / 3 = 1.2 and level 98, so the flow is −7.2 + 1.2 × 1 = −6.
Inflow inflow(const Ets& ets, int spot, double h, double R) {
  const int m = pieceOf(ets, spot, h);
  if (m == 0) return {-R};
  if (m > ets.NETSEG) return {};
  // The segment from (x0, y0) to (x1, y1) that holds the depth, as fractions of X and R.
  const bool isFirst = m == 1, isLast = m == ets.NETSEG;
  const double x0 = isFirst ? 0 : double{ets.PXDP[m - 1][spot]}, y0 = isFirst ? 1 : double{ets.PETM[m - 1][spot]};
  const double x1 = isLast ? 1 : double{ets.PXDP[m][spot]}, y1 = isLast ? 0 : double{ets.PETM[m][spot]};
  // The divisor is above 0: pieceOf picks a piece only if the depth is beyond x0 and not beyond
  // x1, and an extinction depth of 0 has already ended in one of the returns above.
  return {-R * y0, R * (y0 - y1) / ((x1 - x0) * ets.ETSX[spot]), ets.ETSS[spot] - x0 * ets.ETSX[spot]};
}

// Gives a line through the present flow that falls toward lower heads, just steep enough that its
// uptake is nowhere above the curve there. It does so by taking the steepest of the slopes to the
// lower corners. At head 100 in the example of inflow these are 4.8 / 2 = 2.4, 8.4 / 5 = 1.68 and
// 12 / 10 = 1.2, so 2.4 is used.
Inflow lineDown(const Ets& ets, int spot, double h) {
  const double S = ets.ETSS[spot], X = ets.ETSX[spot], R = ets.ETSR[spot], Q = -inflow(ets, spot, h).at(h);
  double slope = 0;
  const auto corner = [&](double x, double y) {
    // `below` is how far the corner lies under h. Corners at or above h don't count, which also
    // avoids dividing by 0. Under the extinction depth no corner is left and the slope stays 0.
    if (const double below = h - S + x * X; below > 0) slope = std::max(slope, (Q - R * y) / below);
  };
  for (int m = 1; m < ets.NETSEG; ++m) corner(ets.PXDP[m][spot], ets.PETM[m][spot]);
  corner(1, 0);
  return {-Q, slope, h};
}

void GWF1ETS1FM(Ets& ets, const Grid& grid, Flow& flow) { formulateUptake(ets, grid, flow); }

void learn(Ets& ets, const Cells<double>& before, const Grid& grid, const Flow& flow) { learnUptake(ets, before, grid, flow); }

void GWF1ETS1BD(Ets& ets, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  accountEvapotranspiration(ets, grid, time, flow, budget, units);
}

void SEN1ETS1FM(const Ets& ets, const Parameters::Parameter& parameter, const Parameters& parameters, const Grid& grid,
                const Flow& flow, Cells<double>& rightSide) {
  differentiate(ets, parameter, parameters, grid, flow, rightSide);
}
