/*
 * Exchanges water between cells and outside bodies of water whose heads are given. The steps of
 * the package, from allocation through reading, formulation and budget to sensitivities, are
 * handed to functions shared with other lists of stresses. What is particular to these boundaries
 * is the texts, the law for the rate of one boundary and the side of the model on which its water
 * lies.
 */
#include "stress/ghb.h"

namespace {

constexpr ListTexts texts = {
    .package = "GHB", .PARTYP = "GHB",
    .ISCALE1 = 5, .ISCALE2 = 5,
    .MXAUX = 5,
    .BUDNAM = " HEAD DEP BOUNDS", .entry = "BOUNDARY ", .rate = "   RATE ",
    .MXACTNAME = "MXACTB", .maximum = " ACTIVE GHB CELLS AT ONE TIME",
    .auxiliary = "AUXILIARY GHB VARIABLE: ", .noPrint = "LISTS OF GENERAL-HEAD BOUNDARY CELLS WILL NOT BE PRINTED",
    .parameters = " GHB parameters", .definedLABEL = "BOUND. NO. LAYER   ROW   COL     STAGE    STRESS FACTOR",
    .reusing = "REUSING NON-PARAMETER GHB CELLS FROM LAST STRESS PERIOD", .tooMany = "THE NUMBER OF ACTIVE GHB CELLS (",
    .activeLABEL = "BOUND. NO. LAYER   ROW   COL     STAGE      CONDUCTANCE",
};

}  // namespace

std::unique_ptr<Ghb> GWF1GHB6AL(int IN, bool FREEFLAG, Space& space, Units& units) {
  units.write(units.LIST, "(1X,/,1X,'GHB6 -- GHB PACKAGE, VERSION 6, 1/11/2000 INPUT READ FROM UNIT ',I4)"_f, IN);
  auto ghb = std::make_unique<Ghb>(texts, IN, FREEFLAG);
  defineList(*ghb, 5, space, units);
  return ghb;
}

void GWF1GHB6RPPA(Ghb& ghb, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  defineParameters(ghb, grid, ITERP, parameters, units);
}

void GWF1GHB6RPSS(Ghb& ghb, const Grid& grid, Parameters& parameters, Units& units) {
  readPeriod(ghb, grid, parameters, units);
  units.write(units.LIST, "(1X,/,1X,I6,' GHB CELLS')"_f, ghb.active.size());
}

// The rate C (BH − h) goes out as slope and level, so the cell's head is not needed here. With C =
// 10 and BH = 5, a cell at head 3 gains 20 and one at head 7 loses 20.
Inflow inflow(const Boundary& boundary, double) { return {.slope = boundary.conductance, .level = boundary.head}; }

// The water lies on the aquifer or under it, or else beside the model.
std::optional<Side> sideOf(const Boundary& boundary, const Grid& grid) {
  const int layer = grid.layerOf(boundary.cell);
  // Layer 1 is tested first: in a model of one layer, where it is also NLAY, the water counts as
  // lying on top.
  if (layer == 1) return Side::Upper;
  return layer == grid.NLAY ? std::optional(Side::Lower) : std::nullopt;
}

void GWF1GHB6FM(const Ghb& ghb, Flow& flow) { formulate(ghb, flow); }

void GWF1GHB6BD(const Ghb& ghb, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  accountFlows(ghb, grid, time, flow, budget, units);
}

void SEN1GHB6FM(const Ghb& ghb, const Parameters::Parameter& parameter, const Flow& flow, Cells<double>& rightSide) {
  differentiate(ghb, parameter, flow, rightSide);
}
