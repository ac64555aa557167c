#include "driver/global.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <new>

#include "sen/pes.h"
#include "util/arrays.h"
#include "util/words.h"
#include "util/zones.h"

namespace {

constexpr int MAXPERIODS = 1000, MAXLAYERS = 999;

void releaseNotice(int IOUT, Units& units) {
  units.write(IOUT, "(/,"
                    "' This program computes heads and flows of ground water',/,"
                    "' from the description of an aquifer that it is given.',/,"
                    "' It can show whether that description is consistent;',/,"
                    "' it cannot show that it is true.',/,"
                    "' ',/,"
                    "' Before the results are used, please look at',/,"
                    "'   - the units of length and time: the same in all input,',/,"
                    "'   - the volumetric budget: inflow and outflow should',/,"
                    "'     differ by much less than 1 percent,',/,"
                    "'   - cells that went dry or were wetted again,',/,"
                    "'   - warnings and notices in the listing,',/,"
                    "'   - simulated heads and flows against measured ones.')"_f);
}

void readOptions(Clock::time_point start, NameFile& names, Units& units) {
  const ReadingPhase reading(units);
  Words options(UREADCOMMENT(names.BAS, 0, units), names.BAS, units.LIST, units);
  units.write(units.GLOBAL, "()"_f);
  for (std::string option = options.keyword(); !option.empty(); option = options.keyword()) {
    if (option == "FREE") {
      names.FREEFLAG = true;
      units.write(units.GLOBAL, "(1X,'THE FREE FORMAT OPTION HAS BEEN SELECTED')"_f);
    } else if (option == "PRINTTIME") {
      names.PRINTTIMEFLAG = true;
      runStartStamp(start, units.GLOBAL, units);
    } else if (option == "SHOWPROGRESS") {
      names.SHOWPROGFLAG = true;
    }
  }
  units.rewind(names.BAS);
}

void setFreeForm(const NameFile& names, Units& units) {
  for (const NameFile::Entry& file : names.entries) {
    const std::size_t row = rowOf(file.type);
    if (names.FREEFLAG || (row < CUNIT.size() && CUNIT[row].freeForm)) units.setFree(file.unit);
  }
}

void checkSizes(const Grid& grid, const Time& time, Units& units) {
  if (time.NPER > MAXPERIODS) {
    units.write(units.GLOBAL, "(1X,'THE MAXIMUM NUMBER OF STRESS PERIODS IS:',I5,/,"
                              "1X,'ABORTING BECAUSE THE MAXIMUM IS EXCEEDED')"_f, MAXPERIODS);
    USTOP();
  }
  if (grid.NLAY > MAXLAYERS) {
    units.write(units.LIST, "(/,1X,'YOU HAVE SPECIFIED MORE THAN 999 MODEL LAYERS',/,"
                            "1X,'SPACE IS RESERVED FOR A MAXIMUM OF 999 LAYERS')"_f);
    USTOP();
  }
  if (grid.NLAY < 1 || grid.NROW < 1 || grid.NCOL < 1 || time.NPER < 0) {
    units.write(units.GLOBAL, "(/,1X,'A GRID HAS AT LEAST ONE LAYER, ONE ROW AND ONE COLUMN,',/,1X,"
                              "'AND NO FEWER THAN 0 STRESS PERIODS -- STOP EXECUTION (GLO1BAS6DF)')"_f);
    USTOP();
  }
  // Cells are numbered by an int, and arrays of them have a margin of one plane at both ends.
  const long plane = static_cast<long>(grid.NROW) * grid.NCOL;
  if (plane > INT_MAX / (grid.NLAY + 2)) {
    units.write(units.GLOBAL, "(/,1X,'THE GRID HAS MORE CELLS THAN AN ARRAY CAN HOLD: ABOUT',1P,E10.3,"
                              "' -- STOP EXECUTION (GLO1BAS6DF)')"_f,
                static_cast<double>(plane) * grid.NLAY);
    USTOP();
  }
}

void readHeader(const NameFile& names, Grid& grid, Time& time, Units& units) {
  const int IN = names.unit("DIS"), IOUT = units.GLOBAL;
  units.write(IOUT, "(/,1X,'DISCRETIZATION INPUT DATA READ FROM UNIT ',I4)"_f, IN);
  Words header(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units);
  grid.NLAY = header.integer();
  grid.NROW = header.integer();
  grid.NCOL = header.integer();
  time.NPER = header.integer();
  time.ITIMEUNIT = header.integer();
  time.ILENGTHUNIT = header.integer();
  units.write(IOUT, "(1X,I4,' LAYERS',I10,' ROWS',I10,' COLUMNS',/,1X,I4,' STRESS PERIOD(S) IN SIMULATION')"_f,
              grid.NLAY, grid.NROW, grid.NCOL, time.NPER);
  checkSizes(grid, time, units);

  const char* const timeUnits[] = {"MODEL TIME UNIT IS UNDEFINED", "MODEL TIME UNIT IS SECONDS",
                                   "MODEL TIME UNIT IS MINUTES",   "MODEL TIME UNIT IS HOURS",
                                   "MODEL TIME UNIT IS DAYS",      "MODEL TIME UNIT IS YEARS"};
  const char* const lengthUnits[] = {"MODEL LENGTH UNIT IS UNDEFINED", "MODEL LENGTH UNIT IS FEET",
                                     "MODEL LENGTH UNIT IS METERS", "MODEL LENGTH UNIT IS CENTIMETERS"};
  if (time.ITIMEUNIT < 0 || time.ITIMEUNIT > 5) time.ITIMEUNIT = 0;
  if (time.ILENGTHUNIT < 0 || time.ILENGTHUNIT > 3) time.ILENGTHUNIT = 0;
  units.write(IOUT, "(1X,A,/,1X,A)"_f, timeUnits[time.ITIMEUNIT], lengthUnits[time.ILENGTHUNIT]);
}

// Asks the system for the memory of the flow grid in one piece, and for half as much again, which packages and solver
// take at least. Array by array it would grant more than it has, and end the program when the last one is used.
void tryMemory(const Space& space) {
  const long bytes = Space::elements(space.GX, sizeof(Real)) + Space::elements(space.GZ, sizeof(double)) +
                     Space::elements(space.IG, sizeof(int));
  void* volatile all = ::operator new(static_cast<std::size_t>(bytes + bytes / 2));
  ::operator delete(all);
}

void warnOfMorePeriods(int IN, int NPER, Units& units) {
  std::string line;
  if (units.tryReadLine(IN, line) != Outcome::Read) return;
  Words period(line, IN, units.GLOBAL, units);
  for (int n = 0; n < 3; ++n) period.word();
  const std::string state = period.keyword();
  if (state == "SS" || state == "TR")
    units.warn(units.GLOBAL, "(A,' HAS ANOTHER STRESS PERIOD, BUT NPER IS',I5)"_f, units.lastRead(), NPER);
  units.backspace(IN);
}

void readPeriods(int IN, Time& time, Units& units) {
  const int IOUT = units.GLOBAL;
  time.PERLEN = Numbered<Real>(time.NPER);
  time.NSTEP = Numbered<int>(time.NPER);
  time.TSMULT = Numbered<Real>(time.NPER);
  time.SSFLAG = Numbered<int>(time.NPER);
  const auto demand = [&](bool met, std::string_view text) {
    if (met) return;
    units.write(IOUT, "(/,1X,A)"_f, text);
    USTOP();
  };
  units.write(IOUT, "(1X,//,1X,'STRESS PERIOD     LENGTH       TIME STEPS     MULTIPLIER FOR DELT    SS FLAG',/,"
                    "1X,76('-'))"_f);
  for (int n = 1; n <= time.NPER; ++n) {
    Words period(IN, IOUT, units);
    time.PERLEN[n] = period.real();
    time.NSTEP[n] = period.integer();
    time.TSMULT[n] = period.real();
    const std::string state = period.keyword();
    if (state != "SS" && state != "TR") {
      units.write(IOUT, "(' SSFLAG MUST BE EITHER \"SS\" OR \"TR\" -- STOP EXECUTION (GLO1BAS6RP)')"_f);
      USTOP();
    }
    time.SSFLAG[n] = state == "SS" ? 1 : 0;
    units.write(IOUT, "(1X,I8,1P,G21.7,I7,0P,F25.3,A11)"_f, n, time.PERLEN[n], time.NSTEP[n], time.TSMULT[n], state);
    demand(time.NSTEP[n] >= 1, "THERE MUST BE AT LEAST ONE TIME STEP IN EVERY STRESS PERIOD");
    demand(time.PERLEN[n] != 0 || state == "SS", "PERLEN MUST NOT BE 0.0 FOR TRANSIENT STRESS PERIODS");
    demand(time.TSMULT[n] > 0, "TSMULT MUST BE GREATER THAN 0.0");
    demand(time.PERLEN[n] >= 0, "PERLEN CANNOT BE LESS THAN 0.0 FOR ANY STRESS PERIOD");
  }

  const int SIMTYPE = time.SIMTYPE();
  units.write(IOUT, "(/,1X,A)"_f,
              SIMTYPE == 0 ? "STEADY-STATE SIMULATION"
              : SIMTYPE == 1 ? "TRANSIENT SIMULATION" : "COMBINED STEADY-STATE AND TRANSIENT SIMULATION");
  warnOfMorePeriods(IN, time.NPER, units);
}

// An array has at least one element.
void elements(std::string_view array, long used, int IOUT, Units& units) {
  units.write(IOUT, "(1X,I10,'  ELEMENTS OF ',A,' ARRAY USED OUT OF ',I10)"_f, used, array, std::max(used, 1L));
}

}  // namespace

void GLO1BAS6DF(Clock::time_point start, NameFile& names, Grid& grid, Time& time, Units& units) {
  runStartStamp(start, 0, units);
  SGLO1BAS6OPEN(names, units);
  releaseNotice(0, units);
  releaseNotice(units.LIST, units);
  if (units.GLOBAL != units.LIST) releaseNotice(units.GLOBAL, units);
  readOptions(start, names, units);
  setFreeForm(names, units);
  readHeader(names, grid, time, units);
}

void GLO1BAS6AL(const NameFile& names, Grid& grid, Parameters& parameters, Space& space, Units& units) {
  const int IN = names.unit("DIS"), IOUT = units.GLOBAL;
  units.write(IOUT, "(A)"_f, names.unit("QSL") < 1 ? " THE SOLUTE-TRANSPORT PROCESS IS INACTIVE"
                                                   : " THE SOLUTE-TRANSPORT PROCESS IS ACTIVE");
  SGLO1BAS6IPAR({.observation = names.unit("OBS") > 0, .sensitivity = names.unit("SEN") > 0,
                 .estimation = names.unit("PES") > 0, .ISENALL = SSEN1BAS6DEFAULTS(names.unit("SEN"), units),
                 .MAXITER = SPES1BAS6DEFAULTS(names.unit("PES"), units)}, units);
  SGLO1BAS6ZONEMULTAL(names.unit("ZONE"), names.unit("MULT"), parameters, units);

  grid.CBEDFLAG = Numbered<int>(grid.NLAY);
  units.readFree(IN, grid.CBEDFLAG.all());
  grid.CBEDFLAG[grid.NLAY] = 0;
  units.writeFree(IOUT, " Confining bed flag for each layer:");
  units.write(IOUT, "(20I4)"_f, grid.CBEDFLAG.all());
  grid.BOTINDEX = Numbered<int>(grid.NLAY);
  for (int k = 1; k <= grid.NLAY; ++k) {
    grid.BOTINDEX[k] = k + grid.NCBED;
    if (grid.CBEDFLAG[k] != 0) grid.CBEDFLAG[k] = ++grid.NCBED;
  }

  const long plane = grid.plane(), nodes = grid.nodes();
  space.GX = plane * std::max(parameters.NMULT, 0) + grid.NCOL + grid.NROW + plane * (grid.NBOT() + 1) + 7 * nodes +
             plane * (grid.NLAY - 1);
  space.GZ = nodes;
  space.IG = plane * std::max(parameters.NZONE, 0) + nodes;
  tryMemory(space);
  grid.DELR = Numbered<Real>(grid.NCOL);
  grid.DELC = Numbered<Real>(grid.NROW);
  grid.BOTELEV.resize(static_cast<std::size_t>(plane) * (static_cast<std::size_t>(grid.NBOT()) + 1));
}

void GLO1BAS6RP(const NameFile& names, Grid& grid, Time& time, Parameters& parameters, Units& units) {
  const ReadingPhase reading(units);
  const int IN = names.unit("DIS"), IOUT = units.GLOBAL;
  const auto readWidths = [&](std::span<Real> widths, std::string_view label) {
    UREAD1DREAL(widths, label, IN, IOUT, units);
    if (std::ranges::all_of(widths, [](Real width) { return width > 0; })) return;
    units.write(IOUT, "(/,1X,'COLUMNS AND ROWS MUST BE WIDER THAN 0')"_f);
    USTOP();
  };
  readWidths(grid.DELR.all(), "                    DELR");
  readWidths(grid.DELC.all(), "                    DELC");
  const auto readElevation = [&](int p, std::string_view label, int layer) {
    const auto n = static_cast<std::size_t>(grid.plane());
    UREAD2DREAL(std::span(grid.BOTELEV).subspan(static_cast<std::size_t>(p) * n, n), label, grid.NROW, grid.NCOL, layer,
                IN, IOUT, units);
  };
  readElevation(0, "TOP ELEVATION OF LAYER 1", 0);
  for (int k = 1; k <= grid.NLAY; ++k) {
    readElevation(grid.BOTINDEX[k], "  MODEL LAYER BOTTOM EL.", k);
    if (grid.CBEDFLAG[k] != 0) readElevation(grid.BOTINDEX[k] + 1, "BOT. EL. OF QUASI-3D BED", k);
  }
  readPeriods(IN, time, units);
  units.write(IOUT, "(//)"_f);
  SGLO1BAS6ZONEMULTRP(names.unit("ZONE"), names.unit("MULT"), grid, parameters, units);
}

SensitivityMode SGLO1BAS6IPAR(const Processes& p, Units& units) {
  const auto say = [&](std::string_view text) { units.write(units.GLOBAL, "(1X,A)"_f, text); };
  const auto needsBoth = [&] {
    units.write(units.GLOBAL, "(/,1X,' ERROR--WHEN PES PROCESS IS ACTIVE, BOTH SEN AND OBS PROCESSES',/,"
                              "1X,' MUST ALSO BE ACTIVE -- STOP EXECUTION (SGLO1BAS6IPAR)')"_f);
    USTOP();
  };

  units.write(units.GLOBAL, "()"_f);
  say(p.observation ? "THE OBSERVATION PROCESS IS ACTIVE" : "THE OBSERVATION PROCESS IS INACTIVE");
  if (p.estimation && !p.observation) needsBoth();
  if (!p.sensitivity) say("THE SENSITIVITY PROCESS IS INACTIVE");
  else if (p.ISENALL < 0 && (p.estimation || !p.observation)) say("THE SENSITIVITY PROCESS IS ACTIVE, BUT ISENALL < 0");
  else if (p.ISENALL > 0 && p.estimation) say("THE SENSITIVITY PROCESS IS ACTIVE, AND ISENALL > 0");
  else say("THE SENSITIVITY PROCESS IS ACTIVE");
  if (p.estimation && !p.sensitivity) needsBoth();
  if (!p.estimation) say("THE PARAMETER-ESTIMATION PROCESS IS INACTIVE");
  else if (p.MAXITER > 0) say("THE PARAMETER-ESTIMATION PROCESS IS ACTIVE");
  else if (p.MAXITER == 0) say("THE PARAMETER-ESTIMATION PROCESS IS ACTIVE, BUT MAX-ITER = 0");

  const char* mode = p.MAXITER == 0 ? "SENSITIVITY ANALYSIS TO EVALUATE POTENTIAL FOR PARAMETER ESTIMATION"
                                    : "PARAMETER ESTIMATION";
  if (!p.sensitivity) mode = p.observation ? "FORWARD WITH OBSERVATIONS" : "FORWARD";
  else if (p.ISENALL < 0) mode = p.observation ? "FORWARD WITH OBSERVATIONS AND PARAMETER-VALUE SUBSTITUTION"
                                               : "FORWARD WITH PARAMETER-VALUE SUBSTITUTION";
  else if (!p.estimation || p.ISENALL > 0) mode = p.observation ? "PARAMETER SENSITIVITY WITH OBSERVATIONS"
                                                                : "PARAMETER SENSITIVITY";
  units.write(units.GLOBAL, "(/,1X,' MODE: ',A,/)"_f, mode);

  if (p.estimation) return SensitivityMode::Estimation;
  if (p.sensitivity) return p.observation ? SensitivityMode::Both : SensitivityMode::SensitivitiesOnly;
  return p.observation ? SensitivityMode::ObservationsOnly : SensitivityMode::Neither;
}

void USPACEGX(Space& space, Units& units) {
  units.write(units.GLOBAL, "(1X)"_f);
  elements("GX", space.GX, units.GLOBAL, units);
  elements("GZ", space.GZ, units.GLOBAL, units);
  elements("IG", space.IG, units.GLOBAL, units);
  space.stage = Space::Stage::Packages;
}

void USPACEX(Space& space, long XHS, Units& units) {
  units.write(units.GLOBAL, "(1X)"_f);
  elements("X", space.X, units.GLOBAL, units);
  elements("Z", space.Z, units.GLOBAL, units);
  elements("IX", space.IX, units.GLOBAL, units);
  elements("XHS", XHS, units.GLOBAL, units);
  space.stage = Space::Stage::Pass;
}

void USPACERX(const Space& space, Units& units) {
  units.write(units.LIST, "(1X)"_f);
  elements("RX", space.RX, units.LIST, units);
  elements("RZ", space.RZ, units.LIST, units);
  elements("IR", space.IR, units.LIST, units);
}

void allocationFailed(const Space& space, Units& units) {
  const int code = ENOMEM;
  for (int unit : {units.GLOBAL, 0}) {
    units.write(unit, "(/,1X,'THE MODEL NEEDS MORE MEMORY THAN THE SYSTEM GIVES')"_f);
    switch (space.stage) {
      case Space::Stage::Grid:
        units.write(unit, "(1X,'ALLOCATION OF ARRAYS GX, GZ, AND IG FAILED, RETURNED ERROR MESSAGE NUMBER: ',I6)"_f,
                    code);
        break;
      case Space::Stage::Packages:
        units.write(unit, "(1X,'ALLOCATION OF ARRAYS X, Z, IX, AND XHS FAILED,',/,"
                          "1X,' RETURNED ERROR MESSAGE NUMBER: ',I6)"_f, code);
        break;
      case Space::Stage::Pass:
        units.write(unit, "(1X,'ALLOCATION OF ARRAYS RX, IR, RZ FAILED,',/,"
                          "1X,' RETURNED ERROR MESSAGE NUMBER: ',I6)"_f, code);
    }
  }
  USTOP();
}
