/*
 * Takes water from the aquifer at a full rate while the head is at the surface or above, and at an
 * evenly falling rate down to the extinction depth. GWF1EVT6AL creates the Evt, GWF1EVT6RPSS fills
 * its arrays for a stress period, and the shared areal functions do the equations, budget and
 * sensitivities with it. pieceOf and inflow split the curve at the same heads, and a change to one
 * must be made in the other.
 */
#include "stress/evt.h"

#include "util/parameterarrays.h"
#include "util/words.h"

namespace {

constexpr ArealTexts texts = {
    .package = "EVT", .BUDNAM = "              ET", .parameters = " Evapotranspiration parameters",
    .rates = "EVTR", .ratesLABEL = " EVAPOTRANSPIRATION RATE",
    .layers = "IEVT", .layersLABEL = "          ET LAYER INDEX",
    .readPeriod = "GWF1EVT6RPSS",
};

}  // namespace

std::unique_ptr<Evt> GWF1EVT6AL(int IN, bool FREEFLAG, const Grid& grid, Space& space, Units& units) {
  units.write(units.LIST, "(1X,/,1X,'EVT6 -- EVAPOTRANSPIRATION PACKAGE, VERSION 6, 12/14/2000',/,"
                          "9X,'INPUT READ FROM UNIT ',I4)"_f, IN);
  auto evt = std::make_unique<Evt>(texts, IN, FREEFLAG, 20);
  std::string line = UREADCOMMENT(IN, units.LIST, units);
  // The parameter count is settled from the first line before readIntegers takes the option and
  // the unit from the same string.
  evt->NPAR = UPARARRCOUNT(IN, units.LIST, line, units);
  int NEVTOP;
  readIntegers({&NEVTOP, &evt->CBUNIT}, line, FREEFLAG, IN, units.LIST, units);
  if (!chooseOption(*evt, NEVTOP,
                    {"EVAPOTRANSPIRATION FROM TOP LAYER",
                     "EVAPOTRANSPIRATION FROM ONE SPECIFIED NODE IN EACH VERTICAL COLUMN",
                     "EVAPOTRANSPIRATION FROM HIGHEST ACTIVE NODE IN EACH VERTICAL COLUMN"},
                    grid, units)) {
    units.write(units.LIST, "(1X,'ILLEGAL ET OPTION CODE. SIMULATION ABORTING')"_f);
    USTOP();
  }
  announceSaving(*evt, units);
  countSpace(*evt, 3, grid, space, units);
  evt->courses.resize(grid.plane());
  for (auto* array : {&evt->SURF, &evt->EVTR, &evt->EXDP}) array->resize(grid.plane());
  return evt;
}

void GWF1EVT6RPPA(const Evt& evt, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  defineParameters(evt, grid, ITERP, parameters, units);
}

void GWF1EVT6RPSS(Evt& evt, const Grid& grid, Parameters& parameters, const Cells<int>& IBOUND,
                  Units& units) {
  // A fourth flag is asked for only with option 2, so flags[3] must not be touched otherwise.
  const std::vector<int> flags = readFlags(evt, evt.OPTION == 2 ? 4 : 3, units);
  readArray(evt, flags[0], evt.SURF, "SURF", "              ET SURFACE", grid, units);
  readRates(evt, flags[1], evt.EVTR, grid, parameters, units);
  readArray(evt, flags[2], evt.EXDP, "EXDP", "        EXTINCTION DEPTH", grid, units);
  if (evt.OPTION == 2) readLayers(evt, flags[3], grid, units);
  requireFinite(evt, evt.EVTR, grid, IBOUND, units);
}

// 0 is the flat part, 1 the slope and 2 no uptake. With surface 50 and extinction depth 4, a head
// of 50 gives 0, 48 gives 1 and 46 gives 2.
int pieceOf(const Evt& evt, int spot, double h) {
  const double depth = evt.SURF[spot] - h;
  return depth <= 0 ? 0 : depth < evt.EXDP[spot] ? 1 : 2;
}

// With surface 50, depth 4 and R = 8, a head of 49 gives −8 + 2 × (50 − 49) = −6.
Inflow inflow(const Evt& evt, int spot, double h, double R) {
  const double S = evt.SURF[spot], X = evt.EXDP[spot];
  if (h >= S) return {-R};
  // This comes before the division: with X = 0 each head below the surface ends here.
  if (S - h >= X) return {};
  return {-R, R / X, S};
}

// Below the surface the curve's own line will do. Above it the curve is flat, so the line runs
// from the present head straight to the extinction depth instead. With the numbers of inflow and a
// head of 54 the slope is 8 / (54 − 50 + 4) = 1, which reaches 0 at 46.
Inflow lineDown(const Evt& evt, int spot, double h) {
  const double S = evt.SURF[spot], X = evt.EXDP[spot], R = evt.EVTR[spot];
  if (h < S) return inflow(evt, spot, h);
  return {-R, R / (h - S + X), h};
}

void GWF1EVT6FM(Evt& evt, const Grid& grid, Flow& flow) { formulateUptake(evt, grid, flow); }

void learn(Evt& evt, const Cells<double>& before, const Grid& grid, const Flow& flow) { learnUptake(evt, before, grid, flow); }

void GWF1EVT6BD(Evt& evt, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  accountEvapotranspiration(evt, grid, time, flow, budget, units);
}

void SEN1EVT6FM(const Evt& evt, const Parameters::Parameter& parameter, const Parameters& parameters, const Grid& grid,
                const Flow& flow, Cells<double>& rightSide) {
  differentiate(evt, parameter, parameters, grid, flow, rightSide);
}
