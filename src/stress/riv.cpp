/*
 * Supplies what is particular to rivers, namely texts, the law of leakage and a check of the
 * input, and leaves the rest to the shared code for stress lists. GWF1RIV6AL creates the list that
 * the other functions work on. GWF1RIV6RPSS renews it for a stress period, and formulation, budget
 * and sensitivities then use it as it stands.
 */
#include "stress/riv.h"

#include <algorithm>

namespace {

constexpr ListTexts texts = {
    .package = "RIV", .PARTYP = "RIV",
    .ISCALE1 = 5, .ISCALE2 = 5,
    .MXAUX = 5,
    .BUDNAM = "   RIVER LEAKAGE", .entry = "REACH ", .rate = "   RATE",
    .MXACTNAME = "MXACTR", .maximum = " ACTIVE RIVER REACHES AT ONE TIME",
    .auxiliary = "AUXILIARY RIVER VARIABLE: ", .noPrint = "LISTS OF RIVER CELLS WILL NOT BE PRINTED",
    .parameters = " River parameters",
    .definedLABEL = "REACH NO.  LAYER   ROW   COL     STAGE    STRESS FACTOR     BOTTOM EL.",
    .reusing = "REUSING NON-PARAMETER RIVER REACHES FROM LAST STRESS PERIOD",
    .tooMany = "THE NUMBER OF ACTIVE REACHES (",
    .activeLABEL = "REACH NO.  LAYER   ROW   COL     STAGE      CONDUCTANCE     BOTTOM EL.",
};

}  // namespace

std::unique_ptr<Riv> GWF1RIV6AL(int IN, bool FREEFLAG, Space& space, Units& units) {
  units.write(units.LIST, "(1X,/,1X,'RIV6 -- RIVER PACKAGE, VERSION 6, 1/11/2000 INPUT READ FROM UNIT ',I4)"_f, IN);
  auto riv = std::make_unique<Riv>(texts, IN, FREEFLAG);
  defineList(*riv, 6, space, units);
  return riv;
}

void GWF1RIV6RPPA(Riv& riv, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  defineParameters(riv, grid, ITERP, parameters, units);
}

namespace {

// Such a bed turns the leakage around: with conductance 10, stage 5 and bottom 7, a head below the
// bottom gives 10 (5 − 7) = −20, a withdrawal. A reach with conductance 0 exchanges nothing, so
// its elevations don't matter.
void warnOfHighBeds(Riv& riv, const Grid& grid, Units& units) {
  const auto isHigh = [](const RiverReach& r) { return r.bottom > r.stage && r.conductance != 0; };
  const auto first = std::ranges::find_if(riv.active, isHigh);
  // The flag lasts as long as the Riv, so at most one warning appears in a run, for the first
  // period that has such a reach.
  if (riv.warned || first == riv.active.end()) return;
  riv.warned = true;
  const Place p = grid.place(first->cell);
  // Counting may start at the first match, as none lies before it. Adding 1 turns its index into a
  // reach number that starts from 1.
  units.warn(units.LIST, "('NUMBER OF RIVER REACHES WHOSE BOTTOM IS ABOVE THEIR STAGE:',I6,'. THE FIRST IS REACH',I6,' IN LAYER',I4,"
                         "', ROW',I6,', COLUMN',I6,/,' THEY TAKE WATER HOWEVER LOW THE HEAD IS. ARE STAGE AND BOTTOM SWAPPED?')"_f,
             std::count_if(first, riv.active.end(), isHigh), first - riv.active.begin() + 1, p.layer, p.row, p.column);
}

}  // namespace

void GWF1RIV6RPSS(Riv& riv, const Grid& grid, Parameters& parameters, Units& units) {
  readPeriod(riv, grid, parameters, units);
  units.write(units.LIST, "(1X,/,1X,I6,' RIVER REACHES')"_f, riv.active.size());
  warnOfHighBeds(riv, grid, units);
}

// With conductance 10, stage 5 and bottom 3, a head of 4 brings 10 into the cell, a head of 8
// takes 30 out, and any head below 3 brings 20.
Inflow inflow(const RiverReach& reach, double h) { return throughBed(reach.conductance, reach.stage, reach.bottom, h); }

void GWF1RIV6FM(const Riv& riv, Flow& flow) { formulate(riv, flow); }

void GWF1RIV6BD(const Riv& riv, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  accountFlows(riv, grid, time, flow, budget, units);
}

void SEN1RIV6FM(const Riv& riv, const Parameters::Parameter& parameter, const Flow& flow, Cells<double>& rightSide) {
  differentiate(riv, parameter, flow, rightSide);
}
