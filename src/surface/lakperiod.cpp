#include "surface/lakinterfaces.h"
#include "surface/lakwater.h"

using Interface = Lak::Interface;
using Lake = Lak::Lake;

namespace {

// ---- Stages at the start ----

void printConcentrations(const std::vector<Lake>& lakes, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.write(IOUT, "('INITIAL LAKE CONCENTRATIONS:  LAKE   CONCENTRATION (NSOL =',I3,')')"_f, 1);
  for (std::size_t n = 0; n < lakes.size(); ++n)
    units.write(IOUT, "(31X,I3,3X,1P,E12.3)"_f, n + 1, lakes[n].LAKCONCINIT);
}

void readStages(Lak& lak, bool steady, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(/,/,1X,'LAKE PACKAGE ACTIVE:  CALCULATED LAKE STAGE FOR EACH TIME STEP WILL BE STORED IN HNEW "
                    "ARRAY.')"_f);
  units.write(IOUT, "(1X,'INITIAL LAKE STAGE:  LAKE    STAGE',A)"_f, steady ? "    SS MIN    SS MAX" : "");
  std::vector<Lake> lakes;
  for (int n = 1; n <= lak.NLAKES; ++n) {
    Lake& lake = lakes.emplace_back();  // one after another: the file may hold less than it says
    Real values[4] = {};
    const std::size_t stages = steady ? 3 : 1;
    units.readEither(lak.FREEFLAG, lak.IN, "(4F10.4)"_f, std::span(values, stages + lak.solute));
    units.write(IOUT, "(22X,I3,3F10.3)"_f, n, std::span(values, stages));
    lake.LAKSTGINIT = lake.LAKSTAGE = values[0];
    if (lak.solute) lake.LAKCONCINIT = lake.LAKCONC = lake.LAKCONCOLD = values[stages];
    if (steady) lake.LAKSSMIN = values[1], lake.LAKSSMAX = values[2];
  }
  if (lak.solute) printConcentrations(lakes, units);
  lak.lakes.resize(lak.NLAKES);
  std::ranges::move(lakes, lak.lakes.begin());
}

// ---- Volumes ----

// Lists volume and area for stages from the bottom up. Above the land at its shore a lake can rise by half the height
// that the tables have below it.
void printVolumes(Lake& lake, int number, bool transient, const Lak& lak, const Grid& grid, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,'STAGE/VOLUME RELATION FOR LAKE',I3,/,/,7X,'STAGE',7X,'VOLUME',9X,'AREA')"_f, number);
  double top = lake.LAKBOTTOM, height = 0;
  for (const int n : lake.interfaces) {
    const Interface& f = lak.interfaces[n];
    if (!f.isBed()) continue;
    const int spot = f.cell % grid.plane();
    top = std::max<double>(top, grid.bottomOf(spot));
    height = std::max<double>(height, grid.NLAY > 1 ? grid.bottomOf(spot) - grid.bottomOf(spot + grid.plane())
                                                    : grid.topOf(spot) - grid.bottomOf(spot));
  }
  const double step = (top + height - lake.LAKBOTTOM) / 100;
  for (int n = 0; n <= 150; ++n) {
    const double stage = lake.LAKBOTTOM + n * step;
    double area = 0;
    for (const int k : lake.interfaces)
      if (lak.interfaces[k].isBed() && lak.interfaces[k].bottom < std::max(stage, lake.LAKBOTTOM + step))
        area += lak.interfaces[k].area;
    units.write(IOUT, "(3(1X,1PE12.4))"_f, stage, volumeAt(stage, lake, lak), area);
  }
  units.write(IOUT, "(120X)"_f);
  if (!transient) return;
  lake.LAKSSMIN = lake.LAKBOTTOM;
  lake.LAKSSMAX = lake.LAKBOTTOM + 151 * step;
}

// ---- Connected lakes ----

[[noreturn]] void refuseSystem(std::string_view what, int value, const Lak& lak, Units& units) {
  units.write(units.LIST, "(1X,'ERROR: A CONNECTED LAKE SYSTEM HAS ',A,I11,'; THERE ARE',I6,' LAKES')"_f, what, value,
              lak.NLAKES);
  USTOP();
}

void readSystems(Lak& lak, Units& units) {
  const int IOUT = units.LIST, IN = lak.IN;
  const bool FREE = lak.FREEFLAG;
  int NLKSYS = 0;
  units.readEither(FREE, IN, "(I5)"_f, NLKSYS);
  units.write(IOUT, "(1X,'NUMBER OF CONNECTED LAKE SYSTEMS IN SIMULATION IS',I3)"_f, NLKSYS);
  if (NLKSYS > lak.NLAKES) refuseSystem("THE NUMBER", NLKSYS, lak, units);
  lak.systems.clear();
  for (int n = 1; n <= NLKSYS; ++n) {
    int count = 0;
    const Outcome outcome = FREE ? units.tryReadFree(IN, count) : units.tryRead(IN, "(16I5)"_f, count);
    if (outcome == Outcome::EndOfFile || (outcome == Outcome::Read && count < 1)) break;
    if (count > lak.NLAKES) refuseSystem("MORE MEMBERS:", count, lak, units);
    std::vector<int> members(std::max(count, 0));
    units.backspace(IN);
    units.readEither(FREE, IN, "(16I5)"_f, count, std::span(members));
    for (const int lake : members)
      if (lake < 1 || lake > lak.NLAKES) refuseSystem("LAKE", lake, lak, units);

    Lak::System system;
    system.center = members.front();
    std::vector<Real> LAKSILL(members.size() - 1);
    if (!LAKSILL.empty()) units.readEither(FREE, IN, "(100F10.2)"_f, std::span(LAKSILL));
    units.write(IOUT, "(10X,'SYSTEM',I3,'NUMBER OF LAKES IN SYSTEM',I5,'  CENTER LAKE NUMBER',I5,/,"
                      "1X,'SUBLAKE NUMBER',3X,'SILL ELEVATION')"_f, n, count, system.center);
    for (std::size_t k = 0; k < LAKSILL.size(); ++k) {
      system.sublakes.push_back({members[k + 1], LAKSILL[k]});
      units.write(IOUT, "(8X,I2,8X,F10.2)"_f, members[k + 1], LAKSILL[k]);
    }
    lak.systems.push_back(system);
  }
  units.write(IOUT, "(1X,'READ DATA FOR',I5,' LAKE SYSTEMS')"_f, lak.systems.size());
}

// A cell of a lake that becomes wet would be a cell of the aquifer as well.
void warnOfWettableCells(const Lak& lak, const FlowPackage& flowPackage, Units& units) {
  const Grid& grid = flowPackage.grid;
  int count = 0;
  for (const Interface& f : lak.interfaces)
    for (int cell = f.deepest ? f.cell : f.cell - grid.plane(); f.isBed() && cell >= 0; cell -= grid.plane())
      count += flowPackage.canBecomeWet(cell);
  if (count > 0) units.warn(units.LIST, "(I7,' CELLS OF LAKES CAN BECOME WET: GIVE THEM A WETDRY OF 0')"_f, count);
}

void readConfiguration(Lak& lak, const FlowPackage& flowPackage, const Time& time, const Flow& flow, Units& units) {
  const Grid& grid = flowPackage.grid;
  readInterfaces(lak, grid, flow, units);
  warnOfWettableCells(lak, flowPackage, units);
  for (Lake& lake : lak.lakes) {
    lake.LAKVOL = volumeAt(lake.LAKSTAGE, lake, lak);
    if (!lak.configured) lake.LAKVOLINIT = lake.LAKVOL;
  }
  lak.configured = true;
  for (int n = 1; n <= lak.NLAKES; ++n) printVolumes(lak.lakes[n], n, !time.steady(), lak, grid, units);
  readSystems(lak, units);
}

// ---- Rates ----

// The water that a lake is given has concentrations.
void readConcentrations(Lake& lake, int number, const Lak& lak, Units& units) {
  const bool brought = lake.WITHDRAW < 0;
  Real v[3] = {};
  const std::span values(v, brought ? 3 : 2);
  units.readEither(lak.FREEFLAG, lak.IN, "(3F10.4)"_f, values);
  lake.CPPT = v[0], lake.CRNF = v[1], lake.CAUG = v[2];
  units.write(units.IOUTQSL, "(1X,I3,6X,I3,4X,1P,3E10.2)"_f, number, 1, values);
}

void readRates(Lak& lak, const Time& time, Units& units) {
  const int IOUT = units.LIST;
  const bool bounds = time.steady() && time.KPER > 1;
  units.write(IOUT, "(1X,/,1X,'LAKE',7X,'PRECIP',5X,'EVAP',5X,'RUNOFF',3X,'WITHDRAW',5X,'BOTTOM',5X,'AREA',A,/,1X,A)"_f,
              bounds ? "     SS MIN   SS MAX" : "", std::string(bounds ? 90 : 70, '-'));
  if (lak.solute)
    units.write(units.IOUTQSL, "(/,/,1X,'LAKE',4X,'SOLUTE',6X,'CPPT',6X,'CRNF',6X,'CAUG')"_f);
  for (int n = 1; n <= lak.NLAKES; ++n) {
    Lake& lake = lak.lakes[n];
    Real v[6] = {};
    units.readEither(lak.FREEFLAG, lak.IN, "(6F10.4)"_f, std::span(v, bounds ? 6 : 4));
    lake.PRECIP = v[0], lake.EVAP = v[1], lake.RUNOFF = v[2], lake.WITHDRAW = v[3];
    if (bounds) lake.LAKSSMIN = v[4], lake.LAKSSMAX = v[5];
    const double shown[] = {v[0], v[1], v[2], v[3], lake.LAKBOTTOM, lake.LAKAREA, v[4], v[5]};
    units.write(IOUT, "(1X,I3,4X,1P,3E10.3,1X,5E10.3)"_f, n, std::span(shown, bounds ? 8 : 6));
    if (lak.solute) readConcentrations(lake, n, lak, units);
  }
}

}  // namespace

void GWF1LAK3RPS(Lak& lak, const FlowPackage& flowPackage, const Time& time, const Flow& flow, Units& units) {
  const int IOUT = units.LIST;
  if (time.KPER == 1) readStages(lak, time.steady(), units);
  units.write(IOUT, "(1X,/,1X,'If any subsequent steady-state stress periods, min. and max. stages for each lake will "
                    "be read in Record 9a.')"_f);
  int configuration = 0, rates = 0;
  units.readEither(lak.FREEFLAG, lak.IN, "(3I10)"_f, configuration, rates, lak.LAKPRTFLAG);
  if (configuration == 0) {
    lak.interfaces.clear();
    for (Lake& lake : lak.lakes) lake.interfaces.clear(), lake.LAKAREA = 0, lake.rates = {};
    return;
  }
  if (configuration > 0) readConfiguration(lak, flowPackage, time, flow, units);
  else units.write(IOUT, "(1X,/,' REUSING LAKE CONFIGURATION DATA FROM LAST STRESS PERIOD')"_f);
  if (rates >= 0) readRates(lak, time, units);
  else units.write(IOUT, "('0REUSING RECH,ET,WITHDRAWAL RATES FROM LAST STRESS PERIOD')"_f);
  units.write(IOUT, "(1X)"_f);
  findConductances(lak, flowPackage, units);
}

// ---- Streams ----

namespace {

void requireOutlet(const Lake& lake, int number, const Sfr::Segment& s, Units& units) {
  if (s.channel.ICALC < 1 || !lake.exists() || lake.LAKBOTTOM <= s.up.BEDTOP) return;
  units.write(units.LIST,
              "(1X,' BOTTOM ELEVATION OF LAKE ',I5,' IS ',F10.2,' AND IS ABOVE OUTLET ELEVATION OF ',F10.2,"
              "' FOR STREAM SEGMENT ',I5,/,1X,' THIS WILL CAUSE PROBLEMS IN COMPUTING LAKE STAGE USING THE NEWTON "
              "METHOD. ',/,1X,' ELEVATION OF STREAM OUTLET MUST BE GREATER THAN OR EQUAL TO THE LOWEST ELEVATION OF "
              "THE LAKE.',/,"
              "1X,'*****PROGRAM STOPPING')"_f,
              number, lake.LAKBOTTOM, s.up.BEDTOP, s.NSEG);
  USTOP();
}

}  // namespace

void GWF1LAK3SFR2RPS(Lak& lak, const Sfr& sfr, Units& units) {
  const int IOUT = units.LIST;
  requireLakes(sfr, lak.NLAKES, units);
  for (Lake& lake : lak.lakes) lake.LAKSEGIN.clear(), lake.LAKSEGOUT.clear();
  for (const Sfr::Segment& s : sfr.segments) {
    if (s.SEGOUTTO < 0) lak.lakes[-s.SEGOUTTO].LAKSEGIN.push_back(s.NSEG);
    if (s.SEGDIVFROM >= 0) continue;
    lak.lakes[-s.SEGDIVFROM].LAKSEGOUT.push_back(s.NSEG);
    requireOutlet(lak.lakes[-s.SEGDIVFROM], -s.SEGDIVFROM, s, units);
  }
  const auto print = [&](std::vector<int> Lake::*segments) {
    std::size_t most = 0;
    for (int n = 1; n <= lak.NLAKES; ++n) {
      const std::vector<int>& list = lak.lakes[n].*segments;
      if (!list.empty()) units.write(IOUT, "(5X,I5,14X,100I5)"_f, n, list);
      most = std::max(most, list.size());
    }
    return most;
  };
  units.write(IOUT, "(1X,/,6X,'LAKE ',4X,'INFLOWING STREAM SEGMENT')"_f);
  units.write(IOUT, "(1X,/,1X,'MAXIMUM NUMBER OF STREAMS INFLOWING TO A LAKE IS',I5,/)"_f, print(&Lake::LAKSEGIN));
  units.write(IOUT, "(1X,/,6X,'LAKE ',4X,'OUTFLOWING STREAM SEGMENT')"_f);
  const std::size_t most = print(&Lake::LAKSEGOUT);
  for (const Sfr::Segment& s : sfr.segments)
    if (s.SEGDIVFROM < 0 && s.channel.ICALC < 1 && s.QINFLOW <= 0)
      units.write(IOUT, "(1X,/,' WARNING****  OUTFLOWING STREAM SEGMENT',I6,' FROM LAKE',I6,' HAS AN ICALC VALUE OF',I6,"
                        "' AND FLOW INTO THE SEGMENT IS',E12.4,/,' NO OUTFLOW FROM THE LAKE INTO SEGMENT WILL BE "
                        "SIMULATED',/,' SUGGEST CHANGING ICALC TO ANOTHER OPTION')"_f,
                  s.NSEG, -s.SEGDIVFROM, s.channel.ICALC, s.QINFLOW);
  units.write(IOUT, "(1X,/,1X,'MAXIMUM NUMBER OF STREAMS OUTFLOWING FROM A LAKE IS',I5,/)"_f, most);
}
