/*
 * Reads which parameters there are and which of them are sought, checks them, and prepares and
 * keeps what the sensitivities need during a pass. SEN1BAS6AL reads the counts first; SEN1BAS6RP
 * then puts each parameter at the same position in sen.list and parameters.table, and the
 * positions of those sought in IESTLIST. SEN1BAS6MS derives closure criteria and starting values
 * and may shorten the simulated time, and SEN1BAS6CP needs the packages to have defined their
 * parameters. In a pass SNEW holds the sensitivities for one parameter at a time, exchanged with
 * memory or scratch files.
 */
#include "sen/sen.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "util/words.h"

// ---- The first two records ----

int SSEN1BAS6DEFAULTS(int IN, Units& units) {
  // Without a file the answer is the same as for an ISENALL of 0.
  if (IN <= 0) return 0;
  const ReadingPhase reading(units);
  Words record(UREADCOMMENT(IN, 0, units), IN, units.GLOBAL, units);
  record.integer();  // NPLIST
  const int ISENALL = record.integer();
  // This is only a look ahead: readCounts reads the same record again, so the file has to be back
  // at its start.
  units.rewind(IN);
  return ISENALL;
}

namespace {

void readCounts(Sen& sen, bool estimation, Units& units) {
  const int IOUT = units.GLOBAL;
  Words record(UREADCOMMENT(sen.IN, IOUT, units), sen.IN, IOUT, units);
  for (int* item : {&sen.NPLIST, &sen.ISENALL, &sen.IUHEAD, &sen.MXSEN}) *item = record.integer();
  units.write(IOUT, "(/,' NUMBER OF PARAMETER VALUES TO BE READ FROM SEN FILE:',I5)"_f, sen.NPLIST);
  if (sen.NPLIST < 1) {
    units.write(IOUT, "(' ERROR: NPLIST MUST BE > 0 -- STOP EXECUTION (SEN1BAS6AL)')"_f);
    USTOP();
  }
  if (sen.NPLIST > Parameters::MXPAR) {
    units.write(IOUT, "(' ERROR: NPLIST MUST NOT BE GREATER THAN',I5,' -- STOP EXECUTION (SEN1BAS6AL)')"_f,
                Parameters::MXPAR);
    USTOP();
  }
  units.write(IOUT, "(' ISENALL............................................:',I5)"_f, sen.ISENALL);
  // Estimation needs ISENALL to be 0. A positive value asks for the sensitivities of all listed
  // parameters instead, and a negative one for none.
  sen.estimates = estimation && sen.ISENALL == 0;
  if (!sen.computes()) {
    units.write(IOUT, "(' SENSITIVITY PROCESS HAS BEEN DEACTIVATED BECAUSE ISENALL<0')"_f);
    if (estimation)
      units.write(IOUT, "(' PARAMETER-ESTIMATION PROCESS HAS BEEN DEACTIVATED BECAUSE ISENALL<0')"_f);
    return;
  }
  if (sen.ISENALL > 0 && estimation)
    units.write(IOUT, "(1X,'SENSITIVITIES WILL BE CALCULATED FOR ALL PARAMETERS LISTED IN SEN FILE',/,"
                      "' PARAMETER-ESTIMATION PROCESS HAS BEEN DEACTIVATED BECAUSE ISENALL>0')"_f);
  units.write(IOUT, "(A,/,' FOR UP TO ',I3,' PARAMETERS')"_f,
              sen.IUHEAD < 1 ? " SENSITIVITIES WILL BE STORED IN MEMORY" : " SENSITIVITIES WILL BE STORED IN SCRATCH FILES",
              sen.MXSEN);
  // With ISENALL above 0 all listed parameters are sought, so the room can be checked now.
  // Otherwise their number is known only after the list has been read, and SEN1BAS6RP checks it.
  if (sen.ISENALL > 0 && sen.MXSEN < sen.NPLIST) {
    units.write(IOUT, "(/,' NPLIST = ',I4,' AND MXSEN = ',I4,', BUT MXSEN MUST BE',/,"
                      "' GREATER THAN OR EQUAL TO NPLIST WHEN ISENALL > 0',/,' -- STOP EXECUTION (SEN1BAS6AL)')"_f,
                sen.NPLIST, sen.MXSEN);
    USTOP();
  }
}

void readOutput(Sen& sen, Units& units) {
  const int IOUT = units.GLOBAL;
  // The record is read even when its settings aren't used, as the parameters follow it in the
  // file.
  units.readFree(sen.IN, sen.IPRINTS, sen.ISENSU, sen.ISENPU, sen.ISENFM);
  // What comes next concerns sensitivity arrays that are printed or saved, which is considered
  // only when sensitivities are calculated without an estimation.
  if (!sen.computes() || sen.estimates) return;
  if (sen.ISENSU < 1 && sen.ISENPU < 1) {
    units.write(IOUT, "(1X,'SENSITIVITY ARRAYS WILL NOT BE PRINTED OR SAVED')"_f);
    return;
  }
  if (sen.IPRINTS < 0 || sen.IPRINTS > 1) {
    units.write(IOUT, "(1X,'ERROR: IPRINTS MUST BE EITHER 0 OR 1   -- STOP EXECUTION (SEN1BAS6AL)')"_f);
    USTOP();
  }
  units.write(IOUT, "(1X,A)"_f,
              sen.IPRINTS == 0 ? "OUTPUT CONTROL FILE WILL CONTROL PRINTING/SAVING OF SENSITIVITY ARRAYS"
                               : "SENSITIVITY ARRAYS WILL BE PRINTED AND/OR SAVED FOR ALL TIME STEPS");
  if (sen.ISENSU > 0) units.write(IOUT, "(1X,'SENSITIVITY ARRAYS WILL BE SAVED TO UNIT ',I4)"_f, sen.ISENSU);
  if (sen.ISENPU > 0)
    units.write(IOUT, "(1X,'SENSITIVITY ARRAYS WILL BE PRINTED TO UNIT ',I4,' USING FORMAT CODE ',I3)"_f, sen.ISENPU,
                sen.ISENFM);
}

// The units that the user sets aside for scratch files must be free. The files themselves take whichever units are.
void requireScratchUnits(const Sen& sen, Units& units) {
  const int IOUT = units.GLOBAL;
  // The last unit of the range: IUHEAD = 60 and MXSEN = 5 mean units 60 to 64. The sum is made in
  // long because two large settings could overflow an int.
  const long last = long{sen.IUHEAD} + sen.MXSEN - 1;
  // Two ranges overlap when each begins no later than the other ends.
  if (sen.IUHEAD <= Units::NAMEUNIT && last >= Units::ERRUNIT) {
    units.write(IOUT, "(' ERROR: UNIT-NUMBER CONFLICT FOR SCRATCH FILES.',/,' UNIT NUMBERS ',I3,' - ',I3,"
                      "' ARE RESERVED, BUT IUHEAD = ',I3,' AND MXSEN = ',I3,/,' STOP EXECUTION (SEN1BAS6AL)')"_f,
                Units::ERRUNIT, Units::NAMEUNIT, sen.IUHEAD, sen.MXSEN);
    USTOP();
  }
  // The second limit keeps a huge MXSEN from making this loop endless in practice; no more than
  // MXPAR parameters can be listed anyway.
  for (long unit = sen.IUHEAD; unit <= last && unit < sen.IUHEAD + Parameters::MXPAR; ++unit) {
    if (!units.isOpen(static_cast<int>(unit))) continue;
    units.write(IOUT, "(' ERROR IN OPENING SCRATCH FILE',I5,/,' MAKE SURE',I5,' UNIT NUMBERS, FROM THE ONE THAT IUHEAD',/,"
                      "' EQUALS',I3,', ARE UNSPECIFIED.  (SEN1BAS6AL)')"_f, unit, sen.MXSEN, sen.IUHEAD);
    USTOP();
  }
}

void countSpace(const Sen& sen, long NTS, const Grid& grid, Space& space, Units& units) {
  const int IOUT = units.GLOBAL;
  const long X = grid.nodes() + 6L * sen.NPLIST + Space::elements(NTS, sen.MXSEN) + NTS, Z = grid.nodes(),
             IX = 2L * sen.NPLIST;
  // The sizes are only added up and reported here. The arrays of a pass are created by
  // HeadSensitivities.
  space.X += X, space.Z += Z, space.IX += IX;
  units.write(IOUT, "(/,1X,I10,' ELEMENTS IN X ARRAY ARE USED FOR SENSITIVITIES')"_f, X);
  units.write(IOUT, "(1X,I10,' ELEMENTS IN Z ARRAY ARE USED FOR SENSITIVITIES')"_f, Z);
  units.write(IOUT, "(1X,I10,' ELEMENTS IN IX ARRAY ARE USED FOR SENSITIVITIES')"_f, IX);
}

}  // namespace

std::unique_ptr<Sen> SEN1BAS6AL(int IN, bool estimation, const Grid& grid, const Time& time, Space& space, Units& units) {
  const ReadingPhase reading(units);
  units.write(units.GLOBAL, "(/,' SEN1BAS6 -- SENSITIVITY PROCESS, VERSION 1.0, 10/15/98',/,' INPUT READ FROM UNIT ',I4)"_f,
              IN);
  auto sen = std::make_unique<Sen>();
  sen->IN = IN;
  readCounts(*sen, estimation, units);
  readOutput(*sen, units);
  // Units are set aside only when IUHEAD is positive; otherwise sensitivities stay in memory.
  if (sen->IUHEAD > 0) requireScratchUnits(*sen, units);
  countSpace(*sen, std::accumulate(time.NSTEP.begin(), time.NSTEP.end(), 0L), grid, space, units);
  return sen;
}

// ---- Parameters ----

namespace {

// Reads one and puts it behind those in the table; false when something is wrong with it.
bool readParameter(Sen& sen, Parameters& parameters, Units& units) {
  // Both tables grow by one entry before anything is checked, so a parameter has the same position
  // in each, even a faulty one. Other code goes from one table to the other by that position.
  const int IOUT = units.GLOBAL;
  Sen::Listed& listed = sen.list.emplace_back();
  Parameters::Parameter& p = parameters.table.emplace_back();
  p.PARNAM = std::string(10, ' ');
  p.PARINST = -99;
  units.readFree(sen.IN, p.PARNAM, listed.ISENS, listed.LN, p.B, listed.BLOWLIM, listed.BUPLIM, listed.BSCAL);
  // For a name of blanks only, the search gives npos, and adding 1 makes it 0, so the whole name
  // is erased.
  p.PARNAM.erase(p.PARNAM.find_last_not_of(' ') + 1);
  units.write(IOUT, "(1X,A10,3X,I2,4X,I2,4(2X,G12.5))"_f, nameColumns(p.PARNAM), listed.ISENS, listed.LN, p.B,
              listed.BLOWLIM, listed.BUPLIM, listed.BSCAL);

  // Faults noted in this flag don't end the run here, although their messages say so: SEN1BAS6RP
  // stops after the whole list, so that they are shown together.
  bool sound = true;
  if (listed.BSCAL <= 0) {
    units.write(IOUT, "(' BSCAL MUST BE > 0.0 -- STOP EXECUTION (SEN1BAS6RP)')"_f);
    sound = false;
  }
  // ISENALL overrules the parameter's own flag, and must do so before the tests and IESTLIST below
  // use it. The table printed above still shows what the file says.
  if (sen.ISENALL != 0) listed.ISENS = sen.ISENALL > 0;
  // Only a parameter that is estimated by its logarithm is refused here. The negated comparison
  // catches NaN as well.
  if (sen.estimates && listed.ISENS > 0 && listed.LN > 0 && !(p.B > 0)) {
    units.write(IOUT, "(/,' PARAMETER \"',A,'\" IS LOG-TRANSFORMED: ITS VALUE MUST BE > 0.0',/,"
                      "' -- STOP EXECUTION (SEN1BAS6RP)')"_f, nameColumns(p.PARNAM));
    USTOP();
  }
  // The last entry is the new parameter itself, so the loop ends before it.
  for (std::size_t i = 0; i + 1 < parameters.table.size(); ++i) {
    if (!sameName(parameters.table[i].PARNAM, p.PARNAM)) continue;
    units.write(IOUT, "(' PARAMETER \"',A,'\" IS LISTED MORE THAN ONCE IN SEN FILE',/,"
                      "' -- STOP EXECUTION (SEN1BAS6RP)')"_f, nameColumns(p.PARNAM));
    sound = false;
  }
  // Positions count from 0 and are added in the order of the list.
  if (listed.ISENS > 0) sen.IESTLIST.push_back(static_cast<int>(sen.list.size()) - 1);
  return sound;
}

void tellWhichAreSought(const Sen& sen, Units& units) {
  const int IOUT = units.GLOBAL;
  if (sen.ISENALL < 0) units.write(IOUT, "(/,' BECAUSE ISENALL < 0, ALL ISENS ARE SET TO 0')"_f);
  else if (sen.ISENALL > 0) units.write(IOUT, "(/,' BECAUSE ISENALL > 0, ALL ISENS ARE SET TO 1')"_f);
  else if (sen.NPE() == 1) units.write(IOUT, "(/,' ISENS IS GREATER THAN ZERO FOR ',I1,' PARAMETER')"_f, sen.NPE());
  else units.write(IOUT, "(/,' ISENS IS GREATER THAN ZERO FOR ',I4,' PARAMETERS')"_f, sen.NPE());
}

}  // namespace

void SEN1BAS6RP(Sen& sen, Parameters& parameters, Units& units) {
  const ReadingPhase reading(units);
  const int IOUT = units.GLOBAL;
  units.write(IOUT,
              "(/,' INFORMATION ON PARAMETERS LISTED IN SEN FILE',/,41X,'LOWER',9X,'UPPER',7X,'ALTERNATE',/,"
              "24X,'VALUE IN SEN   REASONABLE    REASONABLE     SCALING',/,"
              "'    NAME     ISENS  LN   INPUT FILE      LIMIT         LIMIT         FACTOR',/,"
              "' ----------  -----  --  ------------  ------------  ------------  ------------')"_f);
  bool sound = true;
  // The operator &= calls readParameter even after a fault. With && the remaining records would be
  // left unread and their faults untold.
  for (int i = 0; i < sen.NPLIST; ++i) sound &= readParameter(sen, parameters, units);
  units.write(IOUT,
              "(1X,77('-'),/,' FOR THE PARAMETERS LISTED IN THE TABLE ABOVE, PARAMETER VALUES IN INDIVIDUAL',/,"
              "' PACKAGE INPUT FILES ARE REPLACED BY THE VALUES FROM THE SEN INPUT FILE.  THE',/,"
              "' ALTERNATE SCALING FACTOR IS USED TO SCALE SENSITIVITIES IF IT IS LARGER THAN',/,"
              "' THE PARAMETER VALUE IN ABSOLUTE VALUE AND THE PARAMETER IS NOT LOG-TRANSFORMED.')"_f);
  tellWhichAreSought(sen, units);
  if (sen.computes() && sen.NPE() == 0) {
    units.write(IOUT, "(' SEN FILE CONTAINS NO PARAMETERS FOR WHICH ISENS > 0',/,' -- STOP EXECUTION (SEN1BAS6RP)')"_f);
    sound = false;
  }
  // Now that the flags are known, the parameters sought can be compared with the room that was
  // asked for.
  if (sen.MXSEN < sen.NPE()) {
    units.write(IOUT, "(' ERROR: MXSEN, WHICH IS ',I4,', MUST BE INCREASED TO AT LEAST ',I4,' TO ACCOMODATE',/,"
                      "' ALL PARAMETERS FOR WHICH ISENS > 0 -- STOP EXECUTION (SEN1BAS6RP)')"_f, sen.MXSEN, sen.NPE());
    sound = false;
  }
  if (!sound) {
    units.write(IOUT, "(' ERROR FOUND IN SENSITIVITY PROCESS INPUT FILE.  SEARCH ABOVE',/,"
                      "' FOR \"STOP EXECUTION\" (SEN1BAS6RP)')"_f);
    USTOP();
  }
  units.close(sen.IN);
  // There is one scratch file for each parameter sought, in the order of IESTLIST. If sen.scratch
  // stays empty, the sensitivities are kept in memory; storing and fetching decide by that.
  if (sen.IUHEAD > 0 && sen.computes())
    for (int IP = 0; IP < sen.NPE(); ++IP) sen.scratch.push_back(units.openScratch(Form::Binary));
}

// ---- Closure criteria, starting values, and the time that is simulated ----

namespace {

void setClosure(Sen& sen, const Parameters& parameters, const Solver& solver, bool DE4, Units& units) {
  const int IOUT = units.GLOBAL;
  const char* line = DE4 ? "----------  ------------" : "----------  ------------  ------------";
  units.write(IOUT, "(/,' CONVERGENCE CRITERIA FOR SENSITIVITIES',/,1X,A,/,1X,A)"_f,
              DE4 ? "PARAMETER      HCLOSE" : "PARAMETER      HCLOSE        RCLOSE", line);
  for (int i : sen.IESTLIST) {
    const Parameters::Parameter& p = parameters.table[i];
    Sen::Listed& listed = sen.list[i];
    // A parameter at or near 0 counts as 1, which avoids dividing by almost nothing.
    const double size = std::abs(p.B) < 1e-15 ? 1 : std::abs(p.B);
    // A sensitivity times its parameter is a change of head, and this makes its error a hundredth
    // of the solver's criterion. With HCLOSE = 0.01 and B = 50 the result is 0.01 / 5000 = 2e-6,
    // and 2e-6 * 50 = 1e-4.
    listed.HCLOSES = solver.HCLOSE / (100 * size);
    listed.RCLOSES = solver.RCLOSE / (100 * size);
    // DE4 is shown without RCLOSE, though the criterion is set for it all the same.
    if (DE4) units.write(IOUT, "(1X,A10,2X,G12.5)"_f, nameColumns(p.PARNAM), listed.HCLOSES);
    else units.write(IOUT, "(1X,A10,2X,G12.5,2X,G12.5)"_f, nameColumns(p.PARNAM), listed.HCLOSES, listed.RCLOSES);
  }
  units.write(IOUT, "(1X,A)"_f, std::string(DE4 ? 24 : 38, '-'));
}

void setStart(Sen& sen, const Parameters& parameters) {
  for (std::size_t i = 0; i < sen.list.size(); ++i) {
    const Real B = parameters.table[i].B;
    // A parameter marked for logarithms can have a value of 0 or less when it isn't estimated; it
    // then starts from the value itself.
    sen.list[i].BSTART = sen.list[i].LN > 0 && B > 0 ? std::log(B) : B;
  }
}

// The period and its step whose number is counted from the start of the simulation; period 0 when there is none.
struct Step { int period = 0, step = 0; };
// Steps count from 1. With periods of 3 and 4 steps, count 5 passes the first period, becomes 2
// and gives step 2 of period 2, while count 8 is beyond the end.
Step find(int count, const Time& time) {
  for (int p = 1; p <= time.NPER; ++p) {
    if (count <= time.NSTEP[p]) return {p, count};
    count -= time.NSTEP[p];
  }
  return {};
}

// Shortens the simulation so that it ends with the step that the last observation needs. The time
// passed in is changed for good, so whatever depends on the number of periods or steps should look
// at it afterwards.
void leaveOutLaterSteps(int last, bool wholePeriods, Time& time, int& NOTICECOUNT, Units& units) {
  const int IOUT = units.GLOBAL;
  Step end = find(last, time);
  if (end.period == 0) {
    units.write(IOUT, "(' ERROR: AN OBSERVATION TIME IS LATER THAN THE END OF THE',/,"
                      "' FINAL TIME STEP -- STOP EXECUTION (SEN1BAS6MS)')"_f);
    USTOP();
  }
  // When only whole periods may be simulated, the period of the last observation keeps all its
  // steps.
  if (wholePeriods) end.step = time.NSTEP[end.period];
  // The simulation already ends there, so neither a change nor a notice is needed.
  if (end.period == time.NPER && end.step == time.NSTEP[time.NPER]) return;
  // The share of the period is worked out on a copy, which still has the old number of steps and
  // can be set to the last period without moving the real time there.
  Time atEnd = time;
  atEnd.KPER = end.period;
  // If the last step needed ends halfway through a period of length 100, the length becomes 50.
  // Cutting NSTEP alone would spread the fewer steps over the old length.
  time.PERLEN[end.period] = static_cast<Real>(time.PERLEN[end.period] * atEnd.partOfPeriod(end.step));
  time.NSTEP[end.period] = end.step;
  time.NPER = end.period;
  ++NOTICECOUNT;
  units.write(IOUT,
              "(/,1X,'*** NOTICE *** THE NUMBER OF STRESS PERIODS AND TIME STEPS DEFINED IN THE',/,"
              "1X,'DISCRETIZATION INPUT FILE ARE NOT ALL NEEDED TO PROVIDE SIMULATED EQUIVALENTS',/,"
              "1X,'TO THE OBSERVATIONS. TO REDUCE EXECUTION TIME, THE TIME REPRESENTED BY THE',/,"
              "1X,'SIMULATION HAS BEEN REDUCED. THE REVISED FINAL STRESS PERIOD, NUMBER OF TIME',/,"
              "1X,'STEPS, AND STRESS-PERIOD LENGTH ARE:',/,3X,'STRESS PERIOD: ',I5,/,3X,'NUMBER OF TIME STEPS: ',I5,/,"
              "3X,'STRESS PERIOD LENGTH: ',G12.5)"_f,
              time.NPER, time.NSTEP[time.NPER], time.PERLEN[time.NPER]);
}

}  // namespace

void SEN1BAS6MS(Sen& sen, const Parameters& parameters, const Solver& solver, bool DE4, const Observations* obs,
                bool wholePeriods, Time& time, int& NOTICECOUNT, Units& units) {
  setClosure(sen, parameters, solver, DE4, units);
  setStart(sen, parameters);
  // Observations decide how much time is simulated. Without them the time stays as it was, which
  // is acceptable unless parameters are to be estimated.
  if (obs && obs->OBSLASTSTEP > 0) return leaveOutLaterSteps(obs->OBSLASTSTEP, wholePeriods, time, NOTICECOUNT, units);
  if (!sen.estimates) return;
  units.write(units.GLOBAL, "(' ERROR: OBSERVATIONS ARE REQUIRED -- STOP EXECUTION (SEN1BAS6MS)')"_f);
  USTOP();
}

// ---- Checks once all parameters are defined ----

void SEN1BAS6CP(const Sen& sen, const Parameters& parameters, const std::string& CHEDFM, Units& units) {
  const int IOUT = units.GLOBAL;
  bool sound = true;
  for (int i = 0; i < sen.NPLIST; ++i) {
    const Parameters::Parameter& p = parameters.table[i];
    // A type that is still empty means that no package has defined the parameter. All such names
    // are listed before the run stops.
    if (!p.PARTYP.empty()) continue;
    units.write(IOUT, "(' PARAMETER \"',A,'\" HAS NOT BEEN DEFINED',/,' -- STOP EXECUTION (SEN1BAS6CP)')"_f,
                nameColumns(p.PARNAM));
    sound = false;
  }
  units.forgetLastRead();  // what follows is no fault of the package that was read last
  if (!sound) USTOP();
  if (sen.ISENSU <= 0 || !sen.computes() || sen.estimates) return;
  // An unopened unit gives just a warning, and the format can't be compared with a file that isn't
  // there.
  if (!units.isOpen(sen.ISENSU)) {
    units.write(IOUT, "(/,' *** WARNING: ISENSU>0, BUT UNIT ISENSU NOT OPENED IN THE NAME FILE ***',/)"_f);
    return;
  }
  // A blank format asks for binary output, so the file must have been opened as binary, and as
  // text otherwise.
  const bool binary = isBlank(CHEDFM);
  if (units.isBinaryOutput(sen.ISENSU) == binary) return;
  units.write(IOUT, "(/,A,/,'  CHECK ISENSU, CHEDFM, AND FILE TYPE -- STOP EXECUTION (SEN1BAS6CP)')"_f,
              binary ? " *** ERROR: BINARY OUTPUT SPECIFIED FOR A FORMATTED FILE."
                     : " *** ERROR: TEXT OUTPUT SPECIFIED FOR A BINARY FILE.");
  USTOP();
}

std::vector<int> Sen::ISENS() const {
  std::vector<int> flags;
  for (const Listed& p : list) flags.push_back(p.ISENS);
  return flags;
}

// ---- Arrays of a pass ----

HeadSensitivities::HeadSensitivities(const Sen& sen, const Grid& grid, const Time& time, Units& units)
    : SNEW(grid.cells<double>()), changes(grid) {
  const auto NTS = std::accumulate(time.NSTEP.begin(), time.NSTEP.begin() + time.NPER, std::size_t{0});
  // One value for each time step and parameter sought, all 0 at first, so that entries not filled
  // yet don't count as discrepancies.
  SENDISC.resize(NTS * sen.IESTLIST.size());
  // In memory each parameter gets an array of its own, a copy of the new SNEW. With scratch files
  // SNEW is written once to each, so the first fetch already finds something to read.
  if (sen.scratch.empty()) SENSARR.assign(sen.IESTLIST.size(), SNEW);
  else for (int IP = 0; IP < sen.NPE(); ++IP) SSEN1BAS6STORE(sen, IP, *this, units);
}

void SSEN1BAS6GETPAR(const Sen& sen, int IP, HeadSensitivities& s, Units& units) {
  // The arrays trade places, which avoids copying a whole grid. Until SSEN1BAS6STORE is called
  // with the same IP, SENSARR[IP] holds what SNEW had before, so no other parameter should be
  // fetched in between.
  if (sen.scratch.empty()) return std::swap(s.SNEW, s.SENSARR[IP]);
  units.readBinary(sen.scratch[IP], s.SNEW.all());
  // A scratch file holds a single set of values, and going back to its start lets the next access
  // find or replace it.
  units.rewind(sen.scratch[IP]);
}

void SSEN1BAS6STORE(const Sen& sen, int IP, HeadSensitivities& s, Units& units) {
  // After this swap SNEW no longer has the values that were stored, whereas with a scratch file it
  // keeps them. Callers therefore can't count on either.
  if (sen.scratch.empty()) return std::swap(s.SNEW, s.SENSARR[IP]);
  units.writeBinary(sen.scratch[IP], s.SNEW.all());
  units.rewind(sen.scratch[IP]);
}

void SSEN1BAS6DISC(const Sen& sen, const HeadSensitivities& sensitivities, const Parameters& parameters, const Time& time,
                   Units& units) {
  const std::vector<Real>& SENDISC = sensitivities.SENDISC;
  const auto largest = std::ranges::max_element(SENDISC);
  // An empty array has no largest element, so that is tested before the iterator is used.
  if (largest == SENDISC.end() || *largest <= 0) {
    units.write(units.LIST, "(/,' ALL SOLVER DISCREPANCIES FOR SENSITIVITIES WERE 0.00')"_f);
    return;
  }
  const int place = static_cast<int>(largest - SENDISC.begin());
  // Values lie step by step, with the parameters sought side by side within a step. With 3 of
  // them, place 7 gives 7 / 3 + 1 = 3, the third step of the simulation, and 7 % 3 = 1, the second
  // entry of IESTLIST.
  const Step at = find(place / sen.NPE() + 1, time);
  const Parameters::Parameter& p = parameters.table[sen.IESTLIST[place % sen.NPE()]];
  units.write(units.LIST, "(/,' LARGEST (ABSOLUTE VALUE) SOLVER DISCREPANCY FOR SENSITIVITIES',/,"
                          "'   WAS ',F8.2,' PERCENT AND OCCURRED FOR PARAMETER \"',A,'\"',/,"
                          "'   IN STRESS PERIOD ',I4,', TIME STEP ',I4)"_f, *largest, nameColumns(p.PARNAM), at.period,
              at.step);
}
