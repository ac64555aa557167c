#include "surface/laklisting.h"

#include "surface/lakwater.h"

using Flows = Lak::Flows;
using Interface = Lak::Interface;
using Lake = Lak::Lake;

// ---- Budgets ----

namespace {

void printExchange(const Lak& lak, auto flowsOf, Units& units) {
  units.write(units.LIST, "(/,12X,'GROUND WATER',12X,'SURFACE WATER',/,1X,'LAKE',4X,'INFLOW',5X,'OUTFLOW',6X,'INFLOW',5X,"
                          "'OUTFLOW')"_f);
  for (int n = 1; n <= lak.NLAKES; ++n) {
    const Flows v = flowsOf(lak.lakes[n]);
    units.write(units.LIST, "(1X,I3,1P,4E12.4)"_f, n, v.fromAquifer, v.toAquifer, v.fromStreams, v.toStreams);
  }
}

void printStep(const Lak& lak, double DELT, Units& units) {
  const int IOUT = units.LIST;
  const auto ofStep = [&](const Lake& lake) {
    Flows v;
    v.add(lake.rates, DELT);
    return v;
  };
  units.write(IOUT, "(/,/,17X,'HYDROLOGIC BUDGET SUMMARIES FOR SIMULATED LAKES',/,5X,'(ALL FLUID FLUXES ARE VOLUMES "
                    "ADDED TO THE LAKE DURING PRESENT TIME STEP)',/,5X,73('-'))"_f);
  units.write(IOUT, "(1X,'LAKE',5X,'STAGE',5X,'PRECIP',7X,'EVAP',7X,'RUNOFF')"_f);
  for (int n = 1; n <= lak.NLAKES; ++n) {
    const Flows v = ofStep(lak.lakes[n]);
    units.write(IOUT, "(1X,I3,1X,F10.4,1P,3E12.4)"_f, n, lak.lakes[n].LAKSTAGE, v.precipitation, v.evaporation,
                v.runoff);
  }
  printExchange(lak, ofStep, units);
  units.write(IOUT, "(/,9X,'WATER',4X,'CONNECTED LAKE',3X,'UPDATED',5X,'TIME-STEP',10X,'STAGE CHANGE',/,1X,'LAKE',5X,"
                    "'USE',9X,'INFLUX',8X,'VOLUME',4X,'SURFACE AREA',3X,'TIME STEP',2X,'CUMULATIVE')"_f);
  for (int n = 1; n <= lak.NLAKES; ++n) {
    const Lake& lake = lak.lakes[n];
    const Flows v = ofStep(lake);
    const double area = lake.isDry() ? lake.LAKAREA : waterAt(lake.LAKSTAGE, lake, 1, lak).area;
    units.write(IOUT, "(1X,I3,1P,3E13.4,1X,2E13.4,E12.4)"_f, n, v.withdrawal, v.fromLakes, lake.LAKVOL, area,
                lake.LAKSTAGE - lake.LAKSTGOLD, lake.LAKSTAGE - lake.LAKSTGINIT);
  }
  units.write(IOUT, "(1X,80('-'),/)"_f);
}

void printVolumes(const Lak& lak, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(/,/,12X,'CUMULATIVE HYDROLOGIC BUDGET SUMMARIES FOR SIMULATED LAKES',/,5X,'(ALL FLUID FLUXES ARE "
                    "SUMS OF VOLUMES ADDED TO THE LAKE SINCE INITIAL TIME)',/,5X,75('-'))"_f);
  units.write(IOUT, "(1X,'LAKE',7X,'PRECIP',7X,'EVAP',7X,'RUNOFF')"_f);
  for (int n = 1; n <= lak.NLAKES; ++n) {
    const Flows& v = lak.lakes[n].volumes;
    units.write(IOUT, "(1X,I3,3X,1P,3E12.4)"_f, n, v.precipitation, v.evaporation, v.runoff);
  }
  printExchange(lak, [](const Lake& lake) { return lake.volumes; }, units);
  units.write(IOUT, "(/,9X,'WATER',4X,'CONNECTED LAKE',/,1X,'LAKE',5X,'USE',9X,'INFLUX')"_f);
  for (int n = 1; n <= lak.NLAKES; ++n) {
    const Flows& v = lak.lakes[n].volumes;
    units.write(IOUT, "(1X,I3,1P,2E13.4)"_f, n, v.withdrawal, v.fromLakes);
  }
  units.write(IOUT, "(1X,80('-'),/)"_f);
}

void printSystems(const Lak& lak, Units& units) {
  const int IOUT = units.LIST;
  if (lak.systems.empty()) return;
  units.write(IOUT, "(/,1X,I3,' CONNECTED LAKE SET',A,/)"_f, lak.systems.size(), lak.systems.size() == 1 ? "" : "S");
  for (const Lak::System& s : lak.systems) {
    std::vector<int> members = {s.center};
    for (const Lak::System::Sublake& sublake : s.sublakes) members.push_back(sublake.lake);
    units.write(IOUT, "(1X,I3,' LAKES:  ',25I3)"_f, &s - lak.systems.data() + 1, members);
  }
}

}  // namespace

void printBudgets(const Lak& lak, const Time& time, Units& units) {
  units.write(units.LIST, "(/,1X,'PERIOD ',I5,5X,'TIME STEP ',I5,5X,'TIME STEP LENGTH ',1P,E11.4,/,1X,'PERIOD TIME ',"
                          "E11.4,5X,'TOTAL SIMULATION TIME ',E11.4)"_f,
              time.KPER, time.KSTP, time.DELT, time.PERTIME, time.TOTIM);
  printStep(lak, time.DELT, units);
  printVolumes(lak, units);
  printSystems(lak, units);
}

// ---- Dry lakes ----

namespace {

// The mean head below a lake. Dry cells count with their top.
double headBelow(const Lake& lake, const Lak& lak, const Grid& grid, const Flow& flow) {
  double sum = 0;
  for (const int n : lake.interfaces) {
    const Interface& f = lak.interfaces[n];
    if (!f.isBed()) continue;
    sum += f.area * (flow.IBOUND[f.cell] != 0 ? flow.HNEW[f.cell] : double{grid.bottomOf(f.cell)});
  }
  return sum / lake.LAKAREA;
}

}  // namespace

void reportDryLakes(const Lak& lak, const Grid& grid, const Flow& flow, Units& units) {
  const int IOUT = units.LIST;
  for (int n = 1; n <= lak.NLAKES; ++n) {
    const Lake& lake = lak.lakes[n];
    if (!lake.exists() || !lake.isDry()) continue;
    if (lake.LAKVOLOLD > 0) {
      units.write(IOUT, "(1X,'..........LAKE',I3,' HAS JUST GONE DRY..........')"_f, n);
      continue;
    }
    units.write(IOUT, "(1X,'..........LAKE',I3,' IS DRY..........')"_f, n);
    if (headBelow(lake, lak, grid, flow) >= lake.LAKBOTTOM)
      units.write(IOUT, "(/,1X,'AQUIFER HEAD UNDERNEATH BOTTOM OF LAKE IS HIGHER THAN LAKE BOTTOM ELEVATION')"_f);
  }

  std::vector<Place> left;  // by the water in this time step
  int dry = 0;
  for (const Interface& f : lak.interfaces) {
    const Lake& lake = lak.lakes[f.lake];
    if (!f.isBed() || lake.LAKSTAGE > f.bottom) continue;
    ++dry;
    if (lake.LAKSTGOLD > f.bottom) left.push_back(grid.place(f.cell));
  }
  if (left.empty()) return;
  units.write(IOUT, "(/,5X,'SECTIONS OF THE LAKE BOTTOM HAVE BECOME DRY.  THE DRYSECTIONS',/,5X,'LIE ABOVE THE "
                    "FOLLOWING',I5,' AQUIFER CELLS (LAYER,ROW,COLUMN):')"_f, left.size());
  std::vector<int> numbers;
  for (const Place& p : left) numbers.insert(numbers.end(), {p.layer, p.row, p.column});
  units.write(IOUT, "(5X,5('(',I3,',',I3,',',I3,')',2X))"_f, numbers);
  units.write(IOUT, "(/,/,1X,I5,2X,'LAKE CELLS ARE DRY.')"_f, dry);
}
