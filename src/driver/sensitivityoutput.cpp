#include "driver/sensitivityoutput.h"

#include <algorithm>
#include <cmath>

#include "driver/output.h"
#include "obs/residuals.h"
#include "sen/sen.h"
#include "util/sheets.h"

namespace {

using Parameter = Parameters::Parameter;

bool scaledByBSCAL(const Sen::Listed& listed, const Parameter& p) { return listed.LN <= 0 && listed.BSCAL > std::abs(p.B); }

void SSEN1BAS6OPS(const Sen& sen, const Sen::Listed& listed, const Parameter& p, Units& units) {
  const std::string name = nameColumns(p.PARNAM);
  if (scaledByBSCAL(listed, p))
    units.write(sen.ISENPU, "(/,' ONE-PERCENT SCALED SENSITIVITIES FOR PARAMETER \"',A,'\",',/,"
                            "' SCALED BY *BSCAL/100.0, WHERE BSCAL IS THE ALTERNATE SCALING FACTOR',/)"_f, name);
  else
    units.write(sen.ISENPU, "(/,' ONE-PERCENT SCALED SENSITIVITIES FOR PARAMETER \"',A,'\", SCALED BY *B/100.',/)"_f, name);
}

// The head of every cell, and of those without flow what is shown instead.
Cells<Real> scaled(const Cells<double>& SNEW, double factor, const Grid& grid, const Flow& flow) {
  Cells<Real> shown = grid.cells<Real>();
  for (int n = 0; n < grid.nodes(); ++n) shown[n] = flow.IBOUND[n] == 0 ? flow.HNOFLO : SNEW[n] * factor;
  return shown;
}

// Tells whether anything was printed.
bool SSEN1BAS6SAVE(const Sen& sen, const std::string& TEXT, const Cells<Real>& values, const Run& r) {
  const Pass& p = *r.pass;
  const OutputControl& oc = p.output;
  bool printed = false, told = false;
  const auto show = [&](const Sheet& sheet, const OutputControl::Layer& wanted, std::span<const Real> A) {
    if (sen.ISENPU > 0 && (wanted.printHead || sen.IPRINTS == 1)) {
      printSheet(sen.ISENPU, sen.ISENFM, sheet, A, p.time, r.units);
      printed = true;
    }
    if (sen.ISENSU <= 0 || (!wanted.saveHead && sen.IPRINTS != 1)) return;
    if (!told)
      r.units.write(r.units.LIST, "(/,1X,A,' WILL BE SAVED ON UNIT',I4,' AT END OF TIME STEP',I3,', STRESS PERIOD',I3)"_f,
                    TEXT, sen.ISENSU, p.time.KSTP, p.time.KPER);
    told = true;
    saveSheet({sen.ISENSU, oc.CHEDFM, oc.HEADSAVELABEL}, sheet, A, p.time, r.units);
  };
  const int NCOL = r.grid.NCOL;
  if (p.basic.XSECFLAG) show({TEXT, NCOL, r.grid.NLAY, -1}, oc.IOFLG[1], values.all());
  else
    for (int k = 1; k <= r.grid.NLAY; ++k) show({TEXT, NCOL, r.grid.NROW, k}, oc.IOFLG[k], values.layer(k));
  return printed;
}

}  // namespace

void SEN1BAS6OT(Run& r, int IP, bool equationPresent) {
  const Pass& p = *r.pass;
  const Sen& sen = *r.sen;
  const OutputControl& oc = p.output;
  if (!oc.HDOUTFLAG && sen.IPRINTS != 1) return;
  const auto i = static_cast<std::size_t>(sen.IESTLIST[IP]);
  const Parameter& parameter = r.parameters.table[i];
  const bool due = sen.IPRINTS == 1 || std::ranges::any_of(oc.IOFLG, &OutputControl::Layer::printHead);
  if (due && sen.ISENPU > 0) SSEN1BAS6OPS(sen, sen.list[i], parameter, r.units);
  if (!equationPresent) {
    if (due) r.units.write(r.units.LIST, "(/,' FOR TIME STEP',I5,' ALL VALUES ARE 0.0',/)"_f, p.time.KSTP);
    return;
  }
  const double scale = scaledByBSCAL(sen.list[i], parameter) ? sen.list[i].BSCAL : std::abs(parameter.B);
  const Cells<Real> shown = scaled(p.sensitivities->SNEW, scale / 100, r.grid, p.flow);
  const bool printed = SSEN1BAS6SAVE(sen, " SENS." + nameColumns(parameter.PARNAM), shown, r);
  if (!printed || IP + 1 < sen.NPE()) return;
  SGWF1BAS6TIMEOT(p.time, r.units.LIST, r.units);
  r.units.write(r.units.LIST, "(1X)"_f);
}

void SSEN1BAS6NCWARN(Run& r, const Parameter* parameter) {
  Units& units = r.units;
  const Time& time = r.pass->time;
  if (r.observations && !(r.sen && r.sen->estimates)) {
    const int number = !parameter ? 0 : static_cast<int>(std::ranges::find(r.sen->IESTLIST, parameter, [&](int i) {
                                                           return &r.parameters.table[static_cast<std::size_t>(i)];
                                                         }) - r.sen->IESTLIST.begin()) + 1;
    units.write(units.LIST, "(' *****WARNINGS ABOUT FOLLOWING TABLE : ',/,4X,'IP= ',I4,/,"
                            "4X,'IF IP=0, DEPENDENT VARIABLES AT TIME STEPS AFTER',I5,' ARE CALCULATED WITH ',/,"
                            "4X,'OLD PARAMETER VALUES.  DEPENDENT VARIABLES CALCULATED AT TIME STEP',I5,/,"
                            "4X,'ARE IN ERROR BECAUSE THE SOLVER DID NOT CONVERGE (SEE BELOW)')"_f,
                number, time.stepCount, time.stepCount);
    SOBS1BAS6OH(*r.observations, *r.pass->simulated, {}, true, units);
  }
  if (units.ERRFLAG == 0) units.ERRFLAG = -1;
  for (int IOUT : {units.GLOBAL, Units::ERRUNIT}) {
    if (!parameter) {
      units.write(IOUT, "(/,/,' *****   SOLUTION DID NOT CONVERGE FOR HEADS   *****',/,"
                        "' ***** FOR TIME STEP ',I3,' IN STRESS PERIOD ',I4,' *****')"_f, time.KSTP, time.KPER);
      continue;
    }
    units.write(IOUT,
                "(/,/,1X,16('*'),'     WARNING     ',16('*'),/,1X,'*',47X,'*',/,"
                "' *  SOLUTION DID NOT CONVERGE FOR SENSITIVITIES  *',/,"
                "1X,'*    FOR PARAMETER \"',A10,'\" OF TYPE \"',A4,'\"  *',/,"
                "1X,'*    FOR TIME STEP ',I3,' IN STRESS PERIOD ',I4,'    *',/,"
                "1X,'*    OF PARAMETER-ESTIMATION ITERATION ',I3,6X,'*',/,"
                "1X,'*  IF THIS IS NOT THE FINAL ITERATION,          *',/,"
                "1X,'*    THIS NONCONVERGENCE IS NOT A PROBLEM       *',/,1X,'*',47X,'*',/,1X,49('*'),/)"_f,
                nameColumns(parameter->PARNAM), typeColumns(parameter->PARTYP), time.KSTP, time.KPER, r.pass->ITERP);
  }
}
