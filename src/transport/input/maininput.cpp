/*
 * Reads the rest of the main transport input and fills the starting state: numerical parameters,
 * output schedules, initial and boundary concentrations, dispersivities, retardation, porosity and
 * thickness. QSL1BASRP calls one reader after another, in the order of the records, so a reader
 * that is skipped or moved makes all later ones read the wrong data. Which records exist depends
 * on the method and the options set in the define phase. The status of the flow cells must be
 * known beforehand, since concentrations and zones are assigned by it. Values out of range are
 * reset with a message, merely reported, or stop the run.
 */
#include "transport/input/maininput.h"

#include <algorithm>
#include <chrono>

#include "transport/input/pattern.h"
#include "util/arrays.h"
#include "util/printers.h"

namespace {

// ---- Numbers ----

void readMoveLength(int IN, TransportOptions& options, Units& units) {
  // ELLAM has only CELDIS in this record; particles add FZERO and INTRPL.
  const int IOUT = units.IOUTQSL;
  Real& CELDIS = options.CELDIS;
  if (options.particles()) units.readFree(IN, CELDIS, options.FZERO, options.INTRPL);
  else units.readFree(IN, CELDIS);
  units.write(IOUT, "(/,'  CELDIS=',F13.6)"_f, CELDIS);
  if (options.particles()) units.write(IOUT, "('   FZERO=',F13.6)"_f, options.FZERO);

  // What 0 or less means depends on the method. Particles need a limit on their moves and get 0.5,
  // while for ELLAM the value becomes exactly 0, which VELO takes as no limit.
  if (CELDIS <= 0 && options.particles()) {
    units.writeFree(IOUT, " CELDIS MUST BE GREATER THAN 0, WILL BE SET TO 0.5");
    CELDIS = 0.5;
  } else if (CELDIS <= 0) {
    units.writeFree(IOUT, " CELDIS LESS THAN OR EQUAL 0, IMPLIES NO CONSTRAINT");
    CELDIS = 0;
  }
  if (!options.particles()) return;
  if (options.INTRPL == 1) {
    units.write(IOUT, "(/,'INTRPL= 1:  LINEAR INTERPOLATION SCHEME')"_f);
  } else if (options.INTRPL == 2) {
    units.write(IOUT, "(/,'INTRPL= 2:  BILINEAR INTERPOLATION SCHEME')"_f);
  } else {
    units.write(IOUT, "(/,'****ERROR*****  INTRPL = ',I6,' OUT OF RANGE')"_f, options.INTRPL);
    USTOP();
  }
}

void readSolver(int IN, TransportOptions& o, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.readFree(IN, o.FDTMTH, o.NCXIT, o.IDIREC, o.EPSSLV, o.MAXIT);
  // Tells the wrong value before it replaces it. The new one is converted to the type of the
  // parameter, so one lambda serves both int and Real.
  const auto reset = [&](auto& value, bool wrong, auto to, std::string_view name, std::string_view told) {
    if (!wrong) return;
    units.writeFree(IOUT, "***WARNING***  " + std::string(name) + " = ", value, told);
    value = static_cast<std::remove_reference_t<decltype(value)>>(to);
  };
  reset(o.FDTMTH, o.FDTMTH < 0.5 || o.FDTMTH > 1, 1, "FDTMTH", " AUTOMATICALLY RESET TO FDTMTH = 1.0");
  reset(o.NCXIT, o.NCXIT < 2, 2, "NCXIT", "     AUTOMATICALLY RESET TO NCXIT = 2");
  reset(o.IDIREC, o.IDIREC < 1 || o.IDIREC > 6, 1, "IDIREC", "    AUTOMATICALLY RESET TO IDIREC = 1");
  // The limit is rounded to Real before comparing, so that an input of 1E-7, rounded the same way,
  // isn't taken for smaller.
  reset(o.EPSSLV, o.EPSSLV < Real{1e-7}, 1e-5, "EPSSLV", " AUTOMATICALLY RESET TO EPSSLV = 1E-5");
  // The replacement isn't the limit: 9 becomes 100, while 10 stays.
  reset(o.MAXIT, o.MAXIT < 10, 100, "MAXIT", "     AUTOMATICALLY RESET TO MAXIT = 100");
  units.write(IOUT, "(/,' NUMERICAL PARAMETERS FOR IMPLICIT SOLVER:',/,' FDTMTH =',F9.2,/,' NCXIT  =',I7,/,"
                    "' IDIREC =',I7,/,' EPSSLV =',1P,E12.4,/,' MAXIT  =',I7)"_f,
              o.FDTMTH, o.NCXIT, o.IDIREC, o.EPSSLV, o.MAXIT);
}

// Hours, minutes, seconds and milliseconds added up.
int seedFromClock() {
  using namespace std::chrono;
  // What is left after taking off the whole days is the time of day in UTC. At 10:20:30.400 the
  // sum is 10 + 20 + 30 + 400 = 460; the largest possible is 23 + 59 + 59 + 999 = 1140.
  const auto now = system_clock::now();
  const hh_mm_ss time(floor<milliseconds>(now - floor<days>(now)));
  return static_cast<int>(time.hours().count() + time.minutes().count() + time.seconds().count() +
                          time.subseconds().count());
}

void readWeights(int IN, TransportOptions& o, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.readFree(IN, o.REMCRIT, o.GENCRIT, o.IRAND, o.ISRCFIX);
  // A 0 in the input asks for the default, so neither criterion can be switched off by it.
  if (o.REMCRIT == 0) o.REMCRIT = 0.01;
  if (o.GENCRIT == 0) o.GENCRIT = 0.5;
  units.write(IOUT, "(/,' NUMERICAL PARAMETERS FOR WEIGHTED PARTICLES OPTION:',/,' REMCRIT =',F9.2,/,"
                    "' GENCRIT =',F9.2,/,'   IRAND =',I9,2/,' ISRCFIX =',I9)"_f,
              o.REMCRIT, o.GENCRIT, o.IRAND, o.ISRCFIX);
  // An IRAND of 1 takes the seed from the clock and makes runs differ. A larger one is the seed
  // itself and makes them repeatable, and 0 or less gives seed 0.
  o.ISEEDPT = o.IRAND == 1 ? seedFromClock() : std::max(o.IRAND, 0);
  if (o.IRAND >= 1) units.writeFree(IOUT, "ISEEDPT: SEED USED IN RANDOM FUNCTION=", o.ISEEDPT);
}

// ---- When results are written ----

// What a code says. They look alike, but each kind of result has its own.
struct Schedule {
  // The name has six characters and the subject at most 18, to fit the formats in `tell`.
  std::string_view name, subject;
  int everyPeriod, everyStep, atEnd, never;  // the codes
  std::string_view counted;
};
// Can't be matched by mistake, because `tell` deals with all codes above 0 before it compares any.
constexpr int NONE = 1;  // no code: those above 0 are numbers
// The same code differs in meaning from row to row: -1 is every flow time step for concentrations
// and particles, every stress period for velocities, and the end of the simulation for
// coefficients.
constexpr Schedule concentrations{"NPNTCL", "CONCENTRATIONS", -2, -1, 0, NONE, " PARTICLE MOVES"};
constexpr Schedule velocities{"NPNTVL", "VELOCITIES", -1, NONE, 0, NONE, " FLOW TIME STEPS"};
constexpr Schedule coefficients{"NPNTDL", "DISP. COEFFICIENTS", -2, NONE, -1, 0, " FLOW TIME STEPS"};
constexpr Schedule particles{"NPNTPL", "PARTICLE LOCATIONS", -2, -1, 0, NONE, " PARTICLE MOVES"};

// Positive codes must be tested first, or a code of 1 would match NONE. A code that fits nothing,
// such as -3, brings a warning and stays as it is.
void tell(const Schedule& s, int code, Units& units) {
  const int IOUT = units.IOUTQSL;
  const auto written = [&](std::string_view when) {
    units.write(IOUT, "(/,A6,'=',I5,': ',A18,A)"_f, s.name, code, s.subject, when);
  };
  if (code > 0)
    units.write(IOUT, "(/,A6,'=',I5,': ',A18,' WILL BE WRITTEN EVERY ',I5,A16)"_f, s.name, code, s.subject, code,
                s.counted);
  else if (code == s.everyPeriod) written(" WILL BE WRITTEN AT THE END OF EVERY STRESS PERIOD");
  else if (code == s.everyStep) written(" WILL BE WRITTEN AT THE END OF EVERY FLOW TIME STEP");
  else if (code == s.atEnd) written(" WILL BE WRITTEN AT THE END OF THE SIMULATION");
  else if (code == s.never) written(" WILL NOT BE WRITTEN");
  else units.write(IOUT, "(/,'***WARNING***',A6,'=',I4,': OUT OF RANGE')"_f, s.name, code);
}

void tellFormat(std::string_view data, std::string_view name, int code, Units& units) {
  units.write(units.IOUTQSL, "('AQUILEX FORMAT SPECIFIER FOR ',A18,': ',A6,'=',I5)"_f, data, name, code);
}

// Expects IPRTFM to be set already, as it comes from a file of its own and not from this record.
// NPNTPL is in the record only when there are particles.
void readSchedules(int IN, TransportOptions& o, Units& units) {
  if (o.particles())
    units.readFree(IN, o.NPNTCL, o.ICONFM, o.NPNTVL, o.IVELFM, o.NPNTDL, o.IDSPFM, o.NPNTPL);
  else
    units.readFree(IN, o.NPNTCL, o.ICONFM, o.NPNTVL, o.IVELFM, o.NPNTDL, o.IDSPFM);
  tell(concentrations, o.NPNTCL, units);
  tellFormat("CONCENTRATION DATA", "ICONFM", o.ICONFM, units);
  tell(velocities, o.NPNTVL, units);
  tellFormat("VELOCITY DATA", "IVELFM", o.IVELFM, units);
  tell(coefficients, o.NPNTDL, units);
  // A code of 0 means that coefficients aren't written, so their format doesn't matter.
  if (o.NPNTDL != 0) tellFormat("DISPERSION DATA", "IDSPFM", o.IDSPFM, units);
  if (!o.particles()) return;
  tell(particles, o.NPNTPL, units);
  if (o.IPRTFM < 0) return;
  units.writeFree(units.IOUTQSL, "IPRTFM=", o.IPRTFM,
                  o.IPRTFM == 0 ? "PRINTED PARTICLE Z-COORDINATES NOT ADJUSTED AT WATER TABLE"
                                : "PRINTED PARTICLE Z-COORDINATES ADJUSTED AT WATER TABLE");
}

// ---- Arrays ----

// One array for each layer of the subgrid. Headings have the numbers of the flow grid.
template <class T>
void readLayers(Cells<T>& A, std::string_view LABEL, int IN, const Subgrid& s, Units& units) {
  // In a subgrid that begins at layer 3 of the flow grid, k = 1 is headed as layer 3.
  for (int k = 1; k <= s.NSLAY; ++k) {
    if constexpr (std::is_same_v<T, int>)
      UREAD2DINT(A.layer(k), LABEL, s.NSROW, s.NSCOL, s.SGLAY1 + k - 1, IN, units.IOUTQSL, units);
    else
      UREAD2DREAL(A.layer(k), LABEL, s.NSROW, s.NSCOL, s.SGLAY1 + k - 1, IN, units.IOUTQSL, units);
  }
}

void warnNegative(std::string_view where, Units& units) {
  units.writeFree(units.IOUTQSL, "****WARNING**** CONCENTRATION INPUT < 0");
  units.writeFree(units.IOUTQSL, where);
}

void readConcentrations(int IN, const Subgrid& s, const Flow& flow, TransportOptions& options, Solute& solute,
                        Units& units) {
  units.readFree(IN, options.CONCINACT);
  units.write(units.IOUTQSL,
              "(' ',/,'CONCENTRATION WILL BE SET TO ',1P,G11.5,' AT ALL NO-FLOW NODES (IBOUND=0).')"_f,
              options.CONCINACT);
  readLayers(solute.CONC, "   INITIAL CONCENTRATION", IN, s, units);
  // The check comes before the replacement, so a negative input is reported even where the cell is
  // inactive. Negative values are kept, and CONCINACT itself isn't checked.
  for (int n = 0; n < s.nodes(); ++n) {
    if (solute.CONC[n] < 0) warnNegative("IN INITIAL CONCENTRATION ARRAY", units);
    if (flow.IBOUND[s.inGrid[n]] == 0) solute.CONC[n] = options.CONCINACT;
  }
}

// C' as a list: one value for each layer, then one for the layer above and one for that below.
void readBoundaryList(int IN, const Subgrid& s, Sources& sources, Units& units) {
  // With no open side there is no record to read.
  if (s.NCBDYARR() == 0) return;
  units.write(units.IOUTQSL, "(/,'ORDER OF C'' VALUES: FIRST LAYER IN SUBGRID, ','EACH SUBSEQUENT ','LAYER,',/,"
                             "'LAYER ABOVE SUBGRID, LAYER BELOW SUBGRID:')"_f);
  std::vector<Real> CBDYVAL(static_cast<std::size_t>(s.NCBDYARR()));
  UREAD1DREAL(CBDYVAL, " SUBGRID BOUNDARY ARRAY ", IN, units.IOUTQSL, units);
  for (Real C : CBDYVAL)
    if (C < 0) warnNegative("IN CONCENTRATION FROM SUBGRID BOUNDARY", units);
  // Takes the values in turn, so NCBDYARR() must count one for each layer if the subgrid opens
  // laterally, and one each for above and below. With 3 layers, open laterally and below, there
  // are 4 values: the first three go to the layers and the fourth to CBDYBELOW. A smaller count
  // would read past the end.
  auto next = CBDYVAL.begin();
  if (s.opensLaterally())
    for (int k = 1; k <= s.NSLAY; ++k) std::ranges::fill(sources.CBDYLAT.layer(k), *next++);
  if (s.SGABOVE()) std::ranges::fill(sources.CBDYABOVE, *next++);
  if (s.SGBELOW()) std::ranges::fill(sources.CBDYBELOW, *next);
}

// The order differs from that of the list: here the layer above comes before those of the subgrid.
// The headings use the numbers SGLAY1 - 1 and SGLAY2 + 1, the neighbours in the flow grid.
void readBoundaryArrays(int IN, const Subgrid& s, Sources& sources, Units& units) {
  const int IOUT = units.IOUTQSL;
  if (s.SGABOVE())
    UREAD2DREAL(sources.CBDYABOVE, " SUBGRID BOUNDARY ABOVE ", s.NSROW, s.NSCOL, s.SGLAY1 - 1, IN, IOUT, units);
  if (s.opensLaterally()) readLayers(sources.CBDYLAT, " SUBGRID BOUNDARY ARRAY ", IN, s, units);
  if (s.SGBELOW())
    UREAD2DREAL(sources.CBDYBELOW, " SUBGRID BOUNDARY BELOW ", s.NSROW, s.NSCOL, s.SGLAY2 + 1, IN, IOUT, units);
}

void readBoundary(const QslFiles& files, const Subgrid& s, Sources& sources, Units& units) {
  const int IOUT = units.IOUTQSL;
  // The CBDY file replaces the list in the main input, which then must not contain one.
  const bool arrays = files.has("CBDY");
  if (arrays) units.writeFree(IOUT, "CBDY PACKAGE USED FOR SUBGRID BOUNDARY INFLOW  CONCENTRATIONS");
  else units.write(IOUT, "(//,'VALUES OF C'' REQUIRED FOR SUBGRID BOUNDARY ARRAY = ',I4)"_f, s.NCBDYARR());
  if (s.opensLaterally()) units.write(IOUT, "('ONE FOR EACH LAYER IN TRANSPORT SUBGRID')"_f);
  if (!arrays && s.SGABOVE()) units.write(IOUT, "('ONE FOR INFLOW FROM LAYER ABOVE')"_f);
  if (!arrays && s.SGBELOW()) units.write(IOUT, "('ONE FOR INFLOW FROM LAYER BELOW')"_f);
  arrays ? readBoundaryArrays(files.unit("CBDY"), s, sources, units)
         : readBoundaryList(files.INQSLBAS, s, sources, units);
}

// Water from constant heads has one concentration in each zone: all cells with the same IBOUND.
void readZones(int IN, const Subgrid& s, const Flow& flow, Sources& sources, Units& units) {
  const int IOUT = units.IOUTQSL;
  int NZONES = 0;
  units.readFree(IN, NZONES);
  units.write(IOUT, "(//,' NUMBER OF ZONES FOR CONCENTRATIONS AT FIXED',' HEAD CELLS = ',I4,/)"_f, NZONES);
  for (int zone = 0; zone < NZONES; ++zone) {
    int flag = 0;
    Real C = 0;
    units.readFree(IN, flag, C);
    units.write(IOUT, "(' ZONE FLAG =',I5,5X,'INFLOW CONCENTRATION = ',1P,E12.4)"_f, flag, C);
    // Goes through the whole subgrid for each zone. If two zones have the same flag the later one
    // wins, and cells that match no flag keep the FHCONC they had.
    for (int n = 0; n < s.nodes(); ++n) {
      if (flow.IBOUND[s.inGrid[n]] != flag) continue;
      sources.FHCONC[n] = C;
      const Place p = s.place(n);
      units.write(IOUT, "('FIXED HEAD INFLOW CONCENTRATION SET TO ',F12.3,'  FOR NODE AT',3I10)"_f, C, p.column, p.row,
                  p.layer);
    }
  }
}

// One value for each layer of the subgrid, longitudinal first, then horizontal and vertical
// transverse. Called only if dispersion is on, since otherwise the input has no such records.
void readDispersivities(int IN, const Subgrid& s, Dispersion& d, Units& units) {
  const auto read = [&](Numbered<Real>& A, std::string_view LABEL) {
    A = Numbered<Real>(s.NSLAY);
    UREAD1DREAL(A.all(), LABEL, IN, units.IOUTQSL, units);
  };
  read(d.ALPHAL, "LONGITUDNL. DISPERSIVITY");
  read(d.ALPHATH, " HORIZ. TRANSVERSE DISP.");
  read(d.ALPHATV, "  VERT. TRANSVERSE DISP.");
}

// `dk` may be null, when that package isn't in use. The factors by layer are read and checked even
// if DK gives them by cell, because their record is in the input either way.
void readRetardation(int IN, const Subgrid& s, const Dk* dk, Solute& solute, Units& units) {
  const int IOUT = units.IOUTQSL;
  const bool byCell = dk && dk->DKRETARD;
  Numbered<Real> RF(s.NSLAY);
  UREAD1DREAL(RF.all(), "      RETARDATION FACTOR", IN, IOUT, units);
  bool retards = false;
  for (int k = s.NSLAY; k >= 1; --k) {
    // A factor of 0 would be a divisor in the velocities, and is taken to mean no retardation.
    // After these checks the factors in use are 1 or more.
    if (RF[k] == 0) {
      RF[k] = 1;
      units.write(IOUT, "(' ',/,'*** NOTE ***   RF for subgrid layer ',I3,"
                        "' was input as 0.0 and redefined as RF = 1.0')"_f, k);
    } else if (RF[k] < 0) {
      units.write(IOUT, "(' ',/,'*** ERROR ***   RF for subgrid layer ',I3,' read in as < 0.0')"_f, k);
      USTOP();
    } else if (RF[k] < 1) {
      units.write(IOUT, "(' ',/,'*** WARNING ***   0.0 < RF < 1.0 for subgrid layer ',I3,"
                        "': solute will travel faster than fluid')"_f, k);
      USTOP();
    }
    retards |= RF[k] != 1;
    // With factors by cell the array is left alone, so that the values for layers don't overwrite
    // it.
    if (!byCell) std::ranges::fill(solute.RF.layer(k), RF[k]);
  }
  // Says whether retardation has to be reckoned with at all: one layer with a factor other than 1
  // is enough, and so are factors by cell, whatever their values.
  solute.RFFLAG = retards || byCell;
  if (retards && byCell)
    units.write(IOUT, "(/,' **** WARNING ****  INPUT RF NOT USED BECAUSE',"
                      "' DK RF OPTION ACTIVE *******************',/)"_f);
}

// Cells are taken for full here; the flow model tells later how much water there is.
void readPorosity(int IN, const Grid& grid, const Time& time, const Subgrid& s, Water& water, Units& units) {
  const int IOUT = units.IOUTQSL;
  readLayers(water.POROS, "        INITIAL POROSITY", IN, s, units);
  for (int n = 0; n < s.nodes(); ++n) water.THCK[n] = grid.topOf(s.inGrid[n]) - grid.bottomOf(s.inGrid[n]);
  // CBEDFLAG is numbered by the layers of the flow grid, hence the loop from SGLAY1 to SGLAY2 and
  // not from 1 to NSLAY.
  const auto bed = [&](int k) { return grid.CBEDFLAG[k] != 0; };
  bool anyBed = false;
  for (int k = s.SGLAY1; k <= s.SGLAY2; ++k) anyBed |= bed(k);
  if (anyBed)
    units.write(IOUT, "(/,' **** WARNING ****  USE OF QUASI-3D CONFINING BED',"
                      "' WITHIN TRANSPORT SUBGRID NOT RECOMMENDED WHEN USING QSL',' PROCESS****',/,"
                      "'----> SIGNIFICANT ERRORS MAY RESULT!')"_f);
  // The full thickness is printed only if the flag of the first stress period is 0.
  if (time.SSFLAG[1] != 0) return;
  for (int k = 1; k <= s.NSLAY; ++k)
    printCalculated(water.THCK.layer(k), "INITIAL SATURATED THICKNESS", k, 1, s.NSCOL, s.NSROW, IOUT, units);
}

// Particles need cells of one size.
void checkWidths(const Subgrid& s, Units& units) {
  // Compares each width with the first one, exactly and without tolerance, and stops at the first
  // that differs. The number told is that of the flow grid: with SGCOL1 = 5 the third column of
  // the subgrid is reported as 7.
  const auto check = [&](const Numbered<Real>& widths, int first, std::string_view text, std::string_view values) {
    for (int n = 1; n <= widths.size(); ++n) {
      if (widths[n] == widths[1]) continue;
      units.writeFree(units.IOUTQSL, text);
      units.writeFree(units.IOUTQSL, values, widths[1], widths[n], first + n - 1);
      USTOP();
    }
  };
  check(s.DELR, s.SGCOL1, " TRANSPORT SUBGRID DOES NOT HAVE UNIFORM DELCOL", "cdel,delcol(j),j");
  check(s.DELC, s.SGROW1, " TRANSPORT SUBGRID DOES NOT HAVE UNIFORM DELROW", "rdel,delrow(i),i");
}

}  // namespace

void QSL1BASRP(const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  const int IN = t.files.INQSLBAS, IOUT = units.IOUTQSL;
  TransportOptions& options = t.options;
  // Places from a file make the regular pattern needless, just as the define phase then skips the
  // particle limits.
  const bool placedByFile = t.files.has("IPDL") || t.files.has("IPDA");
  if (options.particles() && !placedByFile) makePattern(t.files, t.subgrid, options, t.particles, units);
  readMoveLength(IN, options, units);
  if (options.QSLMETHOD() == 2) readSolver(IN, options, units);
  if (options.PTWTFLAG()) readWeights(IN, options, units);
  // Set before readSchedules, which reports it.
  options.IPRTFM = t.files.unit("PRTP");
  readSchedules(IN, options, units);

  readConcentrations(IN, t.subgrid, flow, options, t.solute, units);
  readBoundary(t.files, t.subgrid, t.sources, units);
  readZones(IN, t.subgrid, flow, t.sources, units);
  // Weighted particles have no such array in the input, so reading one would swallow the
  // dispersivities or whatever comes next.
  if (options.particles() && !options.PTWTFLAG())
    readLayers(t.particles.ISRCFLAG, "        SINK-SOURCE FLAG", IN, t.subgrid, units);
  if (options.has("LAK"))
    units.write(IOUT, "(//,2X,'*** NOTE ***  LAKE PACKAGE ACTIVE;',/,"
                      "1X,' ALL ACTIVE TRANSPORT SUBGRID CELLS ADJACENT TO LAKES FLAGGED',"
                      "' AS STRONG SOURCE/SINK CELLS.',/)"_f);
  if (!options.NODISP) readDispersivities(IN, t.subgrid, t.dispersion, units);
  // A null pointer tells the reader that there is no DK package; otherwise DK was read in the
  // define phase.
  readRetardation(IN, t.subgrid, t.dk ? &*t.dk : nullptr, t.solute, units);
  readPorosity(IN, grid, time, t.subgrid, t.water, units);
  // The search for velocities uses the widths of the first cell for all others when there are
  // particles, so uneven ones have to stop the run here.
  if (options.particles()) checkWidths(t.subgrid, units);
  warnOfArraysLeft(IN, IOUT, units);
}
