/*
 * Reads a model's cell status and starting heads, and keeps clock and heads ready as periods,
 * steps and iterations begin. GWF1BAS6AL takes headings and options and has to go before
 * GWF1BAS6RP, which reads on in the same file and depends on XSECFLAG. GWF1BAS6ST then sets the
 * first step's length, GWF1BAS6AD scales it and saves the old heads at each step, and GWF1BAS6FM
 * empties the equation's terms for each iteration.
 */
#include "driver/basic.h"

#include <cmath>

#include "util/arrays.h"
#include "util/words.h"

namespace {

std::string readHeading(const std::string& line, Units& units) {
  const std::string heading = line.substr(0, 80);
  units.write(units.LIST, "(1X,A)"_f, heading);
  return heading;
}

// The first line of the file that is neither heading nor comment.
std::string readHeadings(Basic& basic, int IN, Units& units) {
  // Only the first two lines can be headings, and only if they begin with #. The line that comes
  // back has already been taken from the file, so the caller must get the options out of it.
  std::string line = readDataLine(IN, units);
  if (line[0] != '#') return line;
  basic.HEADING[0] = readHeading(line, units);
  line = readDataLine(IN, units);
  if (line[0] != '#') return line;
  basic.HEADING[1] = readHeading(line, units);
  return UREADCOMMENT(IN, units.LIST, units);
}

}  // namespace

void GWF1BAS6AL(Basic& basic, const NameFile& names, const Grid& grid, const Time& time, Flow& flow, Space& space,
                Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "()"_f);
  Words options(readHeadings(basic, names.BAS, units), names.BAS, IOUT, units);
  for (std::string option = options.keyword(); !option.empty(); option = options.keyword()) {
    if (option == "XSECTION") basic.XSECFLAG = true;
    if (option == "CHTOCH") flow.CHTOCHFLAG = true;
    if (option == "FREE") units.write(IOUT, "(1X,'THE FREE FORMAT OPTION HAS BEEN SELECTED')"_f);
  }

  units.write(IOUT, "(1X,I4,' LAYERS',I10,' ROWS',I10,' COLUMNS')"_f, grid.NLAY, grid.NROW, grid.NCOL);
  units.write(IOUT, "(1X,I4,' STRESS PERIOD(S) IN SIMULATION')"_f, time.NPER);
  if (basic.XSECFLAG) units.write(IOUT, "(1X,'CROSS SECTION OPTION IS SPECIFIED')"_f);
  if (basic.XSECFLAG && grid.NROW != 1) {
    units.write(IOUT, "(1X,/,1X,'XSECTION NEEDS A GRID OF ONE ROW; THIS ONE HAS',I10)"_f, grid.NROW);
    USTOP();
  }
  if (flow.CHTOCHFLAG) units.write(IOUT, "(1X,'CALCULATE FLOW BETWEEN ADJACENT CONSTANT-HEAD CELLS')"_f);
  units.write(IOUT, "(1X,/,1X,'BAS6 -- BASIC PACKAGE, VERSION 6, 1/11/2000',' INPUT READ FROM UNIT ',I4)"_f, names.BAS);

  const int flags = grid.NLAY * 5;
  space.IR += flags;
  units.write(IOUT, "(1X,I10,' ELEMENTS IN IR ARRAY ARE USED BY BAS')"_f, flags);
}

void GWF1BAS6RP(const Basic& basic, const NameFile& names, const Grid& grid, const Time& time, Flow& flow,
                OutputControl& oc, Units& units) {
  const int IN = names.BAS, IOUT = units.LIST;
  units.write(IOUT, "('1',/,1X,A)"_f, basic.HEADING[0]);
  units.write(IOUT, "(1X,A)"_f, basic.HEADING[1]);

  constexpr auto status = "          BOUNDARY ARRAY", heads = "            INITIAL HEAD";
  // With one row to a layer, NLAY rows of NCOL values fill the whole array in its own order, so
  // one read does for all layers.
  if (basic.XSECFLAG)
    UREAD2DINT(flow.IBOUND.all(), status, grid.NLAY, grid.NCOL, -1, IN, IOUT, units);
  else
    for (int k = 1; k <= grid.NLAY; ++k)
      UREAD2DINT(flow.IBOUND.layer(k), status, grid.NROW, grid.NCOL, k, IN, IOUT, units);

  units.readEither(names.FREEFLAG, IN, "(F10.0)"_f, flow.HNOFLO);
  units.write(IOUT, "(1X,/,1X,'AQUIFER HEAD WILL BE SET TO ',1P,G11.5,' AT ALL NO-FLOW NODES (IBOUND=0).')"_f,
              flow.HNOFLO);

  if (basic.XSECFLAG)
    UREAD2DREAL(flow.STRT.all(), heads, grid.NLAY, grid.NCOL, -1, IN, IOUT, units);
  else
    for (int k = 1; k <= grid.NLAY; ++k)
      UREAD2DREAL(flow.STRT.layer(k), heads, grid.NROW, grid.NCOL, k, IN, IOUT, units);

  // This needs IBOUND, HNOFLO and STRT, so it follows all three reads. Cells with IBOUND below 0
  // take STRT, too.
  for (int n = 0; n < grid.nodes(); ++n) flow.HNEW[n] = flow.IBOUND[n] == 0 ? flow.HNOFLO : flow.STRT[n];
  oc = SGWF1BAS6OCAL(names.unit("OC"), grid.NLAY, time, basic.XSECFLAG, names.FREEFLAG, units);
}

// The lengths of a period's steps are a geometric series that adds up to PERLEN.
void GWF1BAS6ST(Time& time, Units& units) {
  const int IOUT = units.LIST, NSTEP = time.NSTEP[time.KPER];
  const double PERLEN = time.PERLEN[time.KPER], TSMULT = time.TSMULT[time.KPER];
  units.write(IOUT, "('1',/,28X,'STRESS PERIOD NO. ',I4,', LENGTH =',G15.7,/,28X,47('-'),//,"
                    "30X,'NUMBER OF TIME STEPS =',I6,//,31X,'MULTIPLIER FOR DELT =',F10.3)"_f,
              time.KPER, PERLEN, NSTEP, TSMULT);
  // For a PERLEN of 70, 3 steps and a multiplier of 2, the first step is (1 - 2) * 70 / (1 - 8) =
  // 10; 20 and 40 follow. A multiplier of 1 would give 0 / 0 in the series, so it divides evenly
  // instead.
  time.DELT = static_cast<Real>(TSMULT == 1 ? PERLEN / NSTEP : (1 - TSMULT) * PERLEN / (1 - std::pow(TSMULT, NSTEP)));
  units.write(IOUT, "(1X,/,28X,'INITIAL TIME STEP SIZE =',G15.7)"_f, time.DELT);
  // A huge power of TSMULT brings the quotient down to 0: 10 to the 400th overflows to infinity,
  // for example.
  if (time.DELT == 0 && !time.steady()) {
    units.write(IOUT, "(1X,/,1X,'THE FIRST TIME STEP OF A TRANSIENT STRESS PERIOD HAS NO LENGTH:',/,"
                      "1X,'ITS MULTIPLIER IS TOO LARGE FOR ITS NUMBER OF TIME STEPS')"_f);
    USTOP();
  }
  time.PERTIME = 0;
}

void GWF1BAS6AD(Time& time, Flow& flow) {
  ++time.stepCount;
  if (time.KSTP != 1) time.DELT *= time.TSMULT[time.KPER];
  time.PERTIME = static_cast<Real>(time.PERLEN[time.KPER] * time.partOfPeriod());
  time.TOTIM = static_cast<Real>(time.endOf(time.KSTP));
  // This has to come before the step is solved, as that overwrites HNEW.
  std::copy_n(flow.HNEW.data(), flow.HNEW.size(), flow.HOLD.data());
}

void GWF1BAS6FM(Flow& flow) {
  flow.levels.clear();
  flow.members.clear();
  flow.HCOEF.fill(0);
  flow.RIGHTSIDE.fill(0);
}

// If both are 0 everywhere, the heads already solve the equation. The test is exact: a single
// 1e-30 in either is enough for true.
bool UZEROCHECK(const Cells<double>& rightSide, const Cells<double>& heads) {
  for (int n = 0; n < heads.size(); ++n)
    if (rightSide[n] != 0 || heads[n] != 0) return true;
  return false;
}
