#include "stress/chd.h"

namespace {

constexpr ListTexts texts = {
    .package = "CHD", .PARTYP = "CHD",
    .ISCALE1 = 4, .ISCALE2 = 5,
    .MXAUX = 5,
    .MXACTNAME = "MXACTC", .maximum = " TIME-VARIANT SPECIFIED-HEAD CELLS AT ONE TIME",
    .auxiliary = "AUXILIARY CHD VARIABLE: ",
    .noPrint = "LISTS OF TIME-VARIANT SPECIFIED-HEAD CELLS WILL NOT BE PRINTED",
    .parameters = " TIME-VARIANT SPECIFIED-HEAD PARAMETERS",
    .definedLABEL = "CHD NO.   LAYER   ROW   COL   START FACTOR      END FACTOR",
    .reusing = "REUSING NON-PARAMETER SPECIFIED-HEAD DATA FROM LAST STRESS PERIOD",
    .tooMany = "THE NUMBER OF ACTIVE CHD CELLS (",
    .activeLABEL = "CHD NO.   LAYER   ROW   COL    START HEAD        END HEAD",
};

}  // namespace

std::unique_ptr<Chd> GWF1CHD6AL(int IN, bool FREEFLAG, Space& space, Units& units) {
  units.write(units.LIST, "(1X,/,1X,'CHD6 -- TIME-VARIANT SPECIFIED-HEAD PACKAGE, VERSION 6, 1/11/2000',/,"
                          "1X,'INPUT READ FROM UNIT ',I4)"_f, IN);
  auto chd = std::make_unique<Chd>(texts, IN, FREEFLAG);
  defineList(*chd, 5, space, units);
  return chd;
}

void GWF1CHD6RPPA(Chd& chd, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  defineParameters(chd, grid, ITERP, parameters, units);
}

void GWF1CHD6RPSS(Chd& chd, const Grid& grid, Parameters& parameters, Cells<int>& IBOUND, Units& units) {
  readPeriod(chd, grid, parameters, units);
  units.write(units.LIST, "(1X,/,/,1X,I6,' TIME-VARIANT SPECIFIED-HEAD CELLS')"_f, chd.active.size());
  for (const SpecifiedHead& s : chd.active) {
    if (IBOUND[s.cell] == 0) {
      const Place p = grid.place(s.cell);
      units.write(units.LIST, "(1X,'CELL (',I3,',',I5,',',I5,') IS NO FLOW (IBOUND=0)',/,"
                              "1X,'NO-FLOW CELLS CANNOT BE CONVERTED TO SPECIFIED HEAD')"_f, p.layer, p.row, p.column);
      USTOP();
    }
    if (IBOUND[s.cell] > 0) IBOUND[s.cell] = -IBOUND[s.cell];
  }
}

namespace {

void warnOfNoLength(const SpecifiedHead& s, std::string_view routine, const Grid& grid, Units& units) {
  const Place p = grid.place(s.cell);
  units.warn(units.LIST, "('FOR CHD CELL (',I3,',',I5,',',I5,'), START HEAD AND END HEAD DIFFER',/,"
                         "' FOR A STRESS PERIOD OF ZERO LENGTH --',/,"
                         "' USING ENDING HEAD AS CONSTANT HEAD (',A,')',/)"_f,
             p.layer, p.row, p.column, routine);
}

}  // namespace

void GWF1CHD6AD(const Chd& chd, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  const double fraction = time.partOfPeriod();
  for (const SpecifiedHead& s : chd.active) flow.HNEW[s.cell] = 0;
  for (const SpecifiedHead& s : chd.active) {
    if (time.PERLEN[time.KPER] == 0 && s.start != s.end) warnOfNoLength(s, "GWF1CHD6AD", grid, units);
    flow.HNEW[s.cell] += std::lerp(s.start, s.end, fraction);
    flow.HOLD[s.cell] = flow.HNEW[s.cell];
  }
}

void SEN1CHD6FM(const Chd& chd, const Parameters::Parameter& parameter, const Grid& grid, const Time& time,
                Cells<double>& SNEW, Units& units) {
  for (const SpecifiedHead& s : chd.active) SNEW[s.cell] = 0;
  if (parameter.PARTYP != texts.PARTYP || parameter.PARINST < 1) return;
  const int first = parameter.firstOf(parameter.PARINST) - chd.PARBEG();
  for (int n = first; n < first + parameter.perInstance(); ++n) {
    const SpecifiedHead& s = chd.defined[n];
    if (time.PERLEN[time.KPER] == 0 && s.start != s.end) warnOfNoLength(s, "SEN1CHD6FM", grid, units);
    SNEW[s.cell] += std::lerp(s.start, s.end, time.partOfPeriod());
  }
}
