#include "util/budgetrecords.h"

#include "util/words.h"

namespace {

void header(std::string_view TEXT, int UNIT, int NLAY, const Grid& grid, const Time& time, Units& units) {
  units.writeBinary(UNIT, time.KSTP, time.KPER, TEXT, grid.NCOL, grid.NROW, NLAY);
}

void compactHeader(std::string_view writer, int method, std::string_view TEXT, int UNIT, const Grid& grid,
                   const Time& time, Units& units) {
  if (units.LIST > 0)
    units.write(units.LIST, "(1X,A,' SAVING \"',A,'\" ON UNIT',I4,' AT TIME STEP',I3,', STRESS PERIOD',I4)"_f, writer,
                TEXT, UNIT, time.KSTP, time.KPER);
  header(TEXT, UNIT, -grid.NLAY, grid, time, units);
  units.writeBinary(UNIT, method, time.DELT, time.PERTIME, time.TOTIM);
}

}  // namespace

void UBUDSV(std::string_view TEXT, int UNIT, std::span<const Real> BUFF, const Grid& grid, const Time& time,
            Units& units) {
  units.write(units.LIST, "(1X,'UBUDSV SAVING \"',A,'\" ON UNIT',I3,' AT TIME STEP',I3,', STRESS PERIOD ',I4)"_f, TEXT,
              UNIT, time.KSTP, time.KPER);
  header(TEXT, UNIT, grid.NLAY, grid, time, units);
  units.writeBinary(UNIT, BUFF);
}

void UBDSV1(std::string_view TEXT, int UNIT, std::span<const Real> BUFF, const Grid& grid, const Time& time,
            Units& units) {
  compactHeader("UBDSV1", 1, TEXT, UNIT, grid, time, units);
  units.writeBinary(UNIT, BUFF);
}

void UBDSV2(std::string_view TEXT, int UNIT, int NLIST, const Grid& grid, const Time& time, Units& units) {
  compactHeader("UBDSV2", 2, TEXT, UNIT, grid, time, units);
  units.writeBinary(UNIT, NLIST);
}

void UBDSV3(std::string_view TEXT, int UNIT, std::span<const Real> flows, std::span<const int> INDICATOR, int OPTION,
            const Grid& grid, const Time& time, Units& units) {
  if (OPTION == 1) {
    compactHeader("UBDSV3", 4, TEXT, UNIT, grid, time, units);
    units.writeBinary(UNIT, flows);
    return;
  }
  compactHeader("UBDSV3", 3, TEXT, UNIT, grid, time, units);
  units.writeBinary(UNIT, INDICATOR);
  units.writeBinary(UNIT, flows);
}

void UBDSV4(std::string_view TEXT, int UNIT, std::span<const std::string> AUXNAMES, int NLIST, const Grid& grid,
            const Time& time, Units& units) {
  compactHeader("UBDSV4", 5, TEXT, UNIT, grid, time, units);
  units.writeBinary(UNIT, static_cast<int>(AUXNAMES.size()) + 1);
  for (const std::string& name : AUXNAMES) units.writeBinary(UNIT, padded(name, 16));
  units.writeBinary(UNIT, NLIST);
}

void saveByCell(const OutsideWater& water, int UNIT, const Grid& grid, const Time& time, Units& units) {
  UBUDSV(water.BUDNAM, UNIT, sumByCell(water.flows, grid).all(), grid, time, units);
}

void saveList(const OutsideWater& water, int UNIT, const Grid& grid, const Time& time, Units& units) {
  UBDSV2(water.BUDNAM, UNIT, static_cast<int>(water.flows.size()), grid, time, units);
  for (const OutsideFlow& f : water.flows) saveEntry(UNIT, f.cell, f.flow, units);
}

void saveList(const OutsideWater& water, int UNIT, bool AUXSAVEFLAG, const Grid& grid, const Time& time, Units& units) {
  const std::span<const std::string> names(water.AUXNAMES.data(), AUXSAVEFLAG ? water.AUXNAMES.size() : 0);
  UBDSV4(water.BUDNAM, UNIT, names, static_cast<int>(water.flows.size()), grid, time, units);
  for (std::size_t n = 0; n < water.flows.size(); ++n)
    saveEntry(UNIT, water.flows[n].cell, water.flows[n].flow, water.aux(n).first(names.size()), units);
}
