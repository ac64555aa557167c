#include "stress/drn.h"

namespace {

constexpr ListTexts texts = {
    .package = "DRN", .PARTYP = "DRN",
    .ISCALE1 = 5, .ISCALE2 = 5,
    .MXAUX = 5,
    .BUDNAM = "          DRAINS", .entry = "DRAIN ", .rate = "   RATE ",
    .MXACTNAME = "MXACTD", .maximum = " ACTIVE DRAINS AT ONE TIME",
    .auxiliary = "AUXILIARY DRAIN VARIABLE: ", .noPrint = "LISTS OF DRAIN CELLS WILL NOT BE PRINTED",
    .parameters = " Drain parameters",
    .definedLABEL = "DRAIN NO.  LAYER   ROW   COL     DRAIN EL.  STRESS FACTOR",
    .reusing = "REUSING NON-PARAMETER DRAINS FROM LAST STRESS PERIOD", .tooMany = "THE NUMBER OF ACTIVE DRAINS (",
    .activeLABEL = "DRAIN NO.  LAYER   ROW   COL     DRAIN EL.  CONDUCTANCE",
};

}  // namespace

std::unique_ptr<Drn> GWF1DRN6AL(int IN, bool FREEFLAG, Space& space, Units& units) {
  units.write(units.LIST, "(1X,/,1X,'DRN6 -- DRAIN PACKAGE, VERSION 6, 1/11/2000 INPUT READ FROM UNIT ',I4)"_f, IN);
  auto drn = std::make_unique<Drn>(texts, IN, FREEFLAG);
  defineList(*drn, 5, space, units);
  return drn;
}

void GWF1DRN6RPPA(Drn& drn, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  defineParameters(drn, grid, ITERP, parameters, units);
}

void GWF1DRN6RPSS(Drn& drn, const Grid& grid, Parameters& parameters, Units& units) {
  readPeriod(drn, grid, parameters, units);
  units.write(units.LIST, "(1X,/,1X,I6,' DRAINS')"_f, drn.active.size());
}

Inflow inflow(const Drain& drain, double h) {
  if (h <= drain.elevation) return {};
  return {.slope = drain.conductance, .level = drain.elevation};
}

void GWF1DRN6FM(const Drn& drn, Flow& flow) { formulate(drn, flow); }

void GWF1DRN6BD(const Drn& drn, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  accountFlows(drn, grid, time, flow, budget, units);
}

void SEN1DRN6FM(const Drn& drn, const Parameters::Parameter& parameter, const Flow& flow, Cells<double>& rightSide) {
  differentiate(drn, parameter, flow, rightSide);
}
