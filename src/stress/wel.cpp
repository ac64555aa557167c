/*
 * Adds water to cells or takes it from them at given rates that don't depend on the head. Reading,
 * formulation, budget and sensitivities go through the templates for lists, to which this code
 * gives its texts and its inflow rule. It also reports wells in cells whose IBOUND is 0, after a
 * period is read and after each budget; the record in `missing` links these calls, so that the
 * same loss isn't reported twice.
 */
#include "stress/wel.h"

#include <cmath>

namespace {

constexpr ListTexts texts = {
    .package = "WEL", .PARTYP = "Q",
    .ISCALE1 = 4, .ISCALE2 = 4,
    .MXAUX = 20,
    .BUDNAM = "           WELLS", .entry = "WELL ", .rate = "   RATE ",
    .MXACTNAME = "MXACTW", .maximum = " ACTIVE WELLS AT ONE TIME",
    .auxiliary = "AUXILIARY WELL VARIABLE: ", .noPrint = "LISTS OF WELL CELLS WILL NOT BE PRINTED",
    .parameters = " Well parameters", .definedLABEL = "WELL NO.  LAYER   ROW   COL   STRESS FACTOR",
    .reusing = "REUSING NON-PARAMETER WELLS FROM LAST STRESS PERIOD", .tooMany = "THE NUMBER OF ACTIVE WELLS (",
    .activeLABEL = "WELL NO.  LAYER   ROW   COL   STRESS RATE",
};

}  // namespace

std::unique_ptr<Wel> GWF1WEL6AL(int IN, bool FREEFLAG, Space& space, Units& units) {
  units.write(units.LIST, "(1X,/,1X,'WEL6 -- WELL PACKAGE, VERSION 6, 1/11/2000 INPUT READ FROM UNIT ',I4)"_f, IN);
  auto wel = std::make_unique<Wel>(texts, IN, FREEFLAG);
  defineList(*wel, 4, space, units);
  // MXACTW 0 gives a null pointer, and the other functions need a Wel, so the caller has to test
  // for it.
  if (wel->MXACT > 0) return wel;
  units.write(units.LIST, "(1X,'Deactivating the Well Package because MXACTW=0')"_f);
  return nullptr;
}

void GWF1WEL6RPPA(Wel& wel, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  defineParameters(wel, grid, ITERP, parameters, units);
}

namespace {

// When a stress period begins, and when cells go dry. A well that stays without water isn't told again, unless more is missing.
void warnOfLostWells(Wel& wel, const Grid& grid, const Cells<int>& IBOUND, Units& units) {
  // A cell that is active again is forgotten, so its wells are reported anew if it is lost later.
  std::erase_if(wel.missing, [&](const auto& known) { return IBOUND[known.first] != 0; });
  const auto lost = [&](const Well& w) {
    const auto known = wel.missing.find(w.cell);
    // Compares sizes without sign: with 50 known for the cell, a rate of −50 stays silent and −80
    // is reported. A rate of 0 never counts as lost.
    return IBOUND[w.cell] == 0 && std::abs(w.rate) > (known == wel.missing.end() ? 0 : known->second);
  };
  double missing = 0;
  for (const Well& w : wel.active) missing += lost(w) ? w.rate : 0;
  warnOfLostWater(wel.active, lost, "WELLS", "WELL", grid, units);
  if (missing != 0) units.write(units.LIST, "(' THEY BRING NOTHING: A RATE OF',1P,G13.5,' IS MISSING')"_f, missing);
  // Must follow the sum and the warning, since `lost` reads what is changed here. Wells of −30 and
  // −50 in one new cell leave 50, whichever comes first.
  for (const Well& w : wel.active)
    if (lost(w)) wel.missing[w.cell] = std::abs(w.rate);
}

}  // namespace

void GWF1WEL6RPSS(Wel& wel, const Grid& grid, const Cells<int>& IBOUND, Parameters& parameters, Units& units) {
  readPeriod(wel, grid, parameters, units);
  units.write(units.LIST, "(1X,/,1X,I6,A)"_f, wel.active.size(), wel.active.size() == 1 ? " WELL" : " WELLS");
  warnOfLostWells(wel, grid, IBOUND, units);
}

// The head is unused, but the templates call inflow with it for every kind of entry.
Inflow inflow(const Well& well, double) { return {.rate = well.rate}; }

void GWF1WEL6FM(const Wel& wel, Flow& flow) { formulate(wel, flow); }

void GWF1WEL6BD(Wel& wel, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  accountFlows(wel, grid, time, flow, budget, units);
  warnOfLostWells(wel, grid, flow.IBOUND, units);
}

void SEN1WEL6FM(const Wel& wel, const Parameters::Parameter& parameter, const Flow& flow, Cells<double>& rightSide) {
  differentiate(wel, parameter, flow, rightSide);
}
