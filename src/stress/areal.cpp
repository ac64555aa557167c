#include "stress/areal.h"

#include <cmath>

#include "util/arrays.h"
#include "util/budgetrecords.h"
#include "util/parameterarrays.h"
#include "util/words.h"

bool chooseOption(ArealPackage& package, int OPTION, std::initializer_list<std::string_view> texts, const Grid& grid,
                  Units& units) {
  if (OPTION < 1 || OPTION > static_cast<int>(texts.size())) return false;
  units.write(units.LIST, "(1X,'OPTION',I2,' -- ',A)"_f, OPTION, texts.begin()[OPTION - 1]);
  package.OPTION = OPTION;
  package.LAYER.assign(grid.plane(), OPTION == 1 ? 1 : 0);
  return true;
}

void refuseLayer(const ArealPackage& package, int spot, std::string_view name, const Grid& grid, Units& units) {
  const Place at = grid.place(spot);
  units.write(units.LIST, "(1X,/,1X,A,' IS',I6,' IN ROW',I5,', COLUMN',I5,'; THE GRID HAS',I4,' LAYERS')"_f, name,
              package.LAYER[spot], at.row, at.column, grid.NLAY);
  USTOP();
}

// ---- Definition ----

void announceSaving(const ArealRates& package, Units& units) {
  units.flowUnits.insert(package.CBUNIT);
  if (package.CBUNIT > 0)
    units.write(units.LIST, "(1X,'CELL-BY-CELL FLOWS WILL BE SAVED ON UNIT ',I4)"_f, package.CBUNIT);
}

void countSpace(const ArealRates& package, long realArrays, const Grid& grid, Space& space, Units& units) {
  const long RX = realArrays * grid.plane(), IR = grid.plane();
  space.RX += RX;
  space.IR += IR;
  units.write(units.LIST, "(1X,I10,' ELEMENTS IN RX ARRAY ARE USED BY ',A)"_f, RX, package.texts.package);
  units.write(units.LIST, "(1X,I10,' ELEMENTS IN IR ARRAY ARE USED BY ',A)"_f, IR, package.texts.package);
}

void defineParameters(const ArealRates& package, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  const int IOUT = units.GLOBAL;
  if (ITERP == 1) units.write(IOUT, "(1X,/,/,1X,I5,A)"_f, package.NPAR, package.texts.parameters);
  for (int n = 0; n < package.NPAR; ++n) {
    const Parameters::Parameter& p = UPARARRRP(package.IN, IOUT, grid, false, ITERP, parameters, units);
    if (sameName(p.PARTYP, package.texts.package, 4)) continue;
    units.write(IOUT, "(1X,'Parameter type must be ',A)"_f, package.texts.package);
    USTOP();
  }
}

// ---- Stress periods ----

std::vector<int> readFlags(const ArealRates& package, int count, Units& units) {
  std::vector<int> flags(count);
  units.readEither(package.FREEFLAG, package.IN, "(5I10)"_f, std::span(flags));
  return flags;
}

void reusing(std::string_view names, Units& units) {
  units.write(units.LIST, "(1X,/,1X,'REUSING ',A,' FROM LAST STRESS PERIOD')"_f, names);
}

void readArray(const ArealRates& package, int flag, std::span<Real> A, std::string_view name, std::string_view LABEL,
               const Grid& grid, Units& units) {
  if (flag < 0) return reusing(name, units);
  UREAD2DREAL(A, LABEL, grid.NROW, grid.NCOL, 0, package.IN, units.LIST, units);
}

void readLayers(ArealRates& package, int flag, const Grid& grid, Units& units) {
  const ArealTexts& texts = package.texts;
  if (flag < 0) return reusing(texts.layers, units);
  UREAD2DINT(package.LAYER, texts.layersLABEL, grid.NROW, grid.NCOL, 0, package.IN, units.LIST, units);
  for (int spot = 0; spot < grid.plane(); ++spot) {
    const int layer = package.LAYER[spot];
    if (layer < 0 || layer > grid.NLAY) refuseLayer(package, spot, texts.layers, grid, units);
  }
}

namespace {

void buildRates(ArealRates& package, int NUMPAR, std::span<Real> rates, const Grid& grid, Parameters& parameters,
                Units& units) {
  const ArealTexts& texts = package.texts;
  parameters.deactivate(texts.package);
  units.write(units.LIST, "(1X,/,/,/,1X,A,' array defined by the following parameters:')"_f, texts.rates);
  if (NUMPAR == 0) {
    units.write(units.LIST, "(' ERROR: When parameters are defined for the ',A,' Package, at least one parameter',/,"
                            "' must be specified each stress period -- STOP EXECUTION (',A,')')"_f,
                texts.package, texts.readPeriod);
    USTOP();
  }
  UPARARRSUB2(rates, 0, NUMPAR, package.IN, units.LIST, texts.package, texts.ratesLABEL, texts.package, package.PRCODE,
              grid, parameters, units);
}

}  // namespace

void readRates(ArealRates& package, int flag, std::span<Real> rates, const Grid& grid, Parameters& parameters,
               Units& units) {
  if (flag < 0) return reusing(package.texts.rates, units);
  if (package.NPAR > 0) buildRates(package, flag, rates, grid, parameters, units);
  else readArray(package, flag, rates, package.texts.rates, package.texts.ratesLABEL, grid, units);
  multiplyByArea(rates, grid);
}

void requireFinite(const ArealRates& package, std::span<const Real> rates, const Grid& grid, const Cells<int>& IBOUND,
                   Units& units) {
  forCells(package, grid, IBOUND, [&](int spot, int) {
    if (std::isfinite(rates[static_cast<std::size_t>(spot)])) return;
    const Place at = grid.place(spot);
    units.write(units.LIST, "(/,1X,A,' IS NOT A FINITE NUMBER IN ROW',I6,', COLUMN',I6,"
                            "', WHERE AN ACTIVE CELL USES IT')"_f, package.texts.rates, at.row, at.column);
    USTOP();
  });
}

// ---- Budget ----

void saveFlows(const ArealRates& package, const OutsideWater& water, const Grid& grid, const Time& time,
               const BudgetSaving& saving, Units& units) {
  const FlowOutput output(package.CBUNIT, saving);
  if (output.saveArray) saveByCell(water, package.CBUNIT, grid, time, units);
  if (!output.saveList) return;
  std::vector<Real> flows;
  for (const OutsideFlow& f : water.flows) flows.push_back(static_cast<Real>(f.flow));
  UBDSV3(water.BUDNAM, package.CBUNIT, flows, layersOf(water, grid), package.OPTION, grid, time, units);
}
