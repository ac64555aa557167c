/*
 * Turns recharge and evapotranspiration into source terms for solute and, on request, into inflow
 * through the upper face of a cell. Recharge concentrations are read into CRCH, one value for each
 * map position, and stay there until a later stress period replaces them. The budget functions
 * then pair each flow with its subgrid cell, so CRCH must be filled before recharge is added.
 */
#include "stress/areal.h"

#include "stress/rch.h"
#include "transport/sources/packages.h"
#include "util/arrays.h"

// Recharge and evapotranspiration, which act on the map.

namespace {

// Recharge for the top layer alone doesn't come to a subgrid that begins below.
bool reaches(const ArealPackage& package, const Subgrid& subgrid) { return package.OPTION != 1 || subgrid.SGLAY1 == 1; }

}  // namespace

void QSL1CRCH5AL(const Rch& rch, const QslFiles& files, const Subgrid& subgrid, Space& space, Units& units) {
  const int IN = files.unit("CRCH");
  if (IN == 0) {
    units.writeFree(units.IOUTQSL, " ERROR, CONCENTRATIONS IN RECHARGE MUST BE DEFINED (USE QSL CRCH FILE TYPE)");
    USTOP();
  }
  // The same test guards the reading in QSL1CRCH5RP, so space is counted only where an array will
  // be read.
  if (!reaches(rch, subgrid)) return;
  units.write(units.IOUTQSL, "(/,'CRCH5  --  CONCENTRATIONS IN RECHARGE INPUT READ FROM UNIT',I4)"_f, IN);
  space.X += subgrid.plane();
  for (int IOUT : {units.IOUTQSL, units.LIST})
    units.write(IOUT, "(1X,I8,' ELEMENTS IN X ARRAY ARE USED BY RCH')"_f, subgrid.plane());
}

void QSL1CRCH5RP(const Rch& rch, const Time& time, Transport& t, Units& units) {
  const int IN = t.files.unit("CRCH"), IOUT = units.IOUTQSL;
  if (time.KPER < t.options.IPERQSL || !reaches(rch, t.subgrid)) return;
  int flag;
  units.readFree(IN, flag);
  // A negative flag leaves CRCH untouched, and no array follows in the input.
  if (flag < 0) return units.writeFree(IOUT, " REUSING RECHARGE CONCENTRATIONS FROM LAST STRESS PERIOD");
  UREAD2DREAL(t.sources.CRCH, "       CONC. IN RECHARGE", t.subgrid.NSROW, t.subgrid.NSCOL, 0, IN, IOUT, units);
  units.writeFree(IOUT);
}

void QSL1RCH6BD(const OutsideWater& rch, const Grid& grid, const Time&, const Flow&, Transport& t, Units&) {
  for (const OutsideFlow& f : rch.flows) {
    const int n = f.flow != 0 ? t.subgrid.cell(grid.place(f.cell)) : -1;
    if (n < 0) continue;
    // The remainder drops the layer, as CRCH has one plane: with 12 cells in a plane, cell 29
    // takes value 5.
    t.sources.add({SoluteTerm::Recharge, n, f.flow, t.sources.CRCH[n % t.subgrid.plane()]});
    if (t.options.IRCHTP != 0) t.water.addInflow(n, Side::Upper, f.flow);
  }
}

void QSL1EVT6BD(const OutsideWater& evt, const Grid& grid, const Time&, const Flow& flow, Transport& t, Units& units) {
  const Leaves leaves = t.options.AGER ? Leaves::WithCell : Leaves::Clean;
  int skipped = 0;
  for (const OutsideFlow& f : evt.flows) {
    // A negative cell number must be caught before grid.place sees it.
    const int n = f.cell >= 0 ? t.subgrid.cell(grid.place(f.cell)) : -1;
    if (n < 0) continue;
    // Tested after the subgrid, so the count leaves out nodes beyond it.
    if (flow.IBOUND[f.cell] <= 0) {
      ++skipped;
      continue;
    }
    if (f.flow > 0) {
      const Place own = t.subgrid.own(n);
      units.writeFree(units.IOUTQSL, "***WARNING***  EVT RATE > 0 AT SUBGRID NODE ", own.column, own.row, own.layer);
    }
    t.sources.add({SoluteTerm::Evapotranspiration, n, f.flow, 0, leaves});
    if (t.options.IEVTTP != 0) t.water.addInflow(n, Side::Upper, f.flow);
  }
  if (skipped > 0)
    units.write(units.IOUTQSL, "(' WARNING:',I6,' EVT NODES SKIPPED WITHIN SUBGRID (IBOUND <= 0)')"_f, skipped);
}
