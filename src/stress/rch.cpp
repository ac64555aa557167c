/*
 * Brings recharge into the model as a given rate for each vertical column of cells, received by
 * the top layer, a chosen layer or the highest active cell. Allocation settles which of these
 * holds for the run, and that choice decides what is read for a period and how the budget shows
 * its flows. Functions shared with other areal stresses do most of the work on the arrays.
 */
#include "stress/rch.h"

#include "util/parameterarrays.h"
#include "util/words.h"

namespace {

constexpr ArealTexts texts = {
    .package = "RCH", .BUDNAM = "        RECHARGE", .parameters = " Recharge parameters",
    .rates = "RECH", .ratesLABEL = "                RECHARGE",
    .layers = "IRCH", .layersLABEL = "    RECHARGE LAYER INDEX",
    .readPeriod = "GWF1RCH6RPLL",
};

}  // namespace

std::unique_ptr<Rch> GWF1RCH6AL(int IN, bool FREEFLAG, const Grid& grid, Space& space, Units& units) {
  units.write(units.LIST, "(1X,/,1X,'RCH6 -- RECHARGE PACKAGE, VERSION 6, 1/11/2000 INPUT READ FROM UNIT ',I4)"_f, IN);
  auto rch = std::make_unique<Rch>(texts, IN, FREEFLAG, 0);
  std::string line = UREADCOMMENT(IN, units.LIST, units);
  rch->NPAR = UPARARRCOUNT(IN, units.LIST, line, units);
  int NRCHOP;
  readIntegers({&NRCHOP, &rch->CBUNIT}, line, FREEFLAG, IN, units.LIST, units);
  if (!chooseOption(*rch, NRCHOP,
                    {"RECHARGE TO TOP LAYER", "RECHARGE TO ONE SPECIFIED NODE IN EACH VERTICAL COLUMN",
                     "RECHARGE TO HIGHEST ACTIVE NODE IN EACH VERTICAL COLUMN"},
                    grid, units)) {
    units.write(units.LIST, "(1X,'ILLEGAL RECHARGE OPTION CODE (NRCHOP = ',I5,') -- SIMULATION ABORTING')"_f, NRCHOP);
    USTOP();
  }
  announceSaving(*rch, units);
  countSpace(*rch, 1, grid, space, units);
  // One rate for each vertical column of cells, whatever the number of layers.
  rch->RECH.resize(grid.plane());
  return rch;
}

void GWF1RCH6RPPA(const Rch& rch, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  defineParameters(rch, grid, ITERP, parameters, units);
}

void GWF1RCH6RPLL(Rch& rch, const Grid& grid, Parameters& parameters, const Cells<int>& IBOUND,
                  Units& units) {
  // A second flag, for the layer array, is asked for only under option 2. Hence flags[1] may be
  // used only under the same condition.
  const std::vector<int> flags = readFlags(rch, rch.OPTION == 2 ? 2 : 1, units);
  readRates(rch, flags[0], rch.RECH, grid, parameters, units);
  if (rch.OPTION == 2) readLayers(rch, flags[1], grid, units);
  requireFinite(rch, rch.RECH, grid, IBOUND, units);
}

// The rate does not depend on the head, so there is no slope or level to give.
Inflow inflow(const Rch&, int, double, double R) { return {.rate = R}; }

void GWF1RCH6FM(const Rch& rch, const Grid& grid, Flow& flow) { formulate(rch, grid, flow); }

void GWF1RCH6BD(Rch& rch, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  OutsideWater water{texts.package, texts.BUDNAM, findFlows(rch, grid, flow)};
  // Only the cell under which a flow is listed changes, after the flows have been found. With 100
  // cells in a layer, cell 257 becomes 57, the same row and column in layer 1. Constant-head
  // cells, with IBOUND below 0, are moved too.
  if (rch.OPTION == 3)
    for (OutsideFlow& f : water.flows)
      if (flow.IBOUND[f.cell] <= 0) f.cell %= grid.plane();  // spots that get nothing are shown in layer 1
  // Saving comes first because the budget then takes the flows over by move, after which `water`
  // must not be read.
  saveFlows(rch, water, grid, time, budget.saving, units);
  budget.add(std::move(water), time.DELT);
}

void SEN1RCH6FM(const Rch& rch, const Parameters::Parameter& parameter, const Parameters& parameters, const Grid& grid,
                const Flow& flow, Cells<double>& rightSide) {
  differentiate(rch, parameter, parameters, grid, flow, rightSide);
}
