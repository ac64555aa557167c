#include "transport/weighted/input.h"

#include "transport/weighted/mover.h"
#include "transport/weighted/weighted.h"
#include "util/words.h"

void QSL1VBALRP(Qsl& qsl, Units& units) {
  const int IN = qsl.files.unit("VBAL"), IOUT = units.IOUTQSL;
  const Subgrid& s = qsl.subgrid;
  qsl.IVBAL = Cells<char>(s.plane(), s.NSLAY);
  const int number = Words(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units).integer();
  units.writeFree(IOUT, "Volume balancing will be applied to any weak");
  units.writeFree(IOUT, "sources at the following locations");
  units.writeFree(IOUT);
  units.write(IOUT, "(1X,A)"_f, "VBAL NO.  LAYER   ROW   COL");
  units.write(IOUT, "(1X,A)"_f, "-------- ------ ----- -----");
  bool outside = false;
  for (int i = 1; i <= number; ++i) {
    Words words(IN, IOUT, units);
    Place p;
    p.layer = words.integer(), p.row = words.integer(), p.column = words.integer();
    units.write(IOUT, "(1X,I8,1X,I6,1X,I5,1X,I5)"_f, i, p.layer, p.row, p.column);
    const auto check = [&](int value, int first, int last, std::string_view name) {
      if (value >= first && value <= last) return;
      outside = true;
      units.write(IOUT,
                  "(1X,'IN THE VBAL FILE, THE ',A6,' OF ITEM ',I7,' (',I5,') IS OUTSIDE THE TRANSPORT SUBGRID.')"_f,
                  name, i, value);
    };
    check(p.layer, s.SGLAY1, s.SGLAY2, " LAYER");
    check(p.row, s.SGROW1, s.SGROW2, "   ROW");
    check(p.column, s.SGCOL1, s.SGCOL2, "COLUMN");
    if (!outside) qsl.IVBAL[s.cell(p)] = 1;
  }
  if (outside) USTOP("ERROR READING VBAL INPUT FILE");
}

void QSL1CCBDAL(const Qsl& qsl, Space& space, Units& units) {
  if (!qsl.options.PTWTFLAG()) {
    units.writeFree(units.IOUTQSL, "***ERROR*** CCBD PACKAGE ONLY COMPATIBLE WITH WEIGHT PARTICLES OPTION ON");
    USTOP("CCBD ERROR");
  }
  space.RX += qsl.subgrid.nodes();
  units.write(units.IOUTQSL, "(1X,I8,' ELEMENTS IN RX ARRAY ARE USED BY CCBD')"_f, qsl.subgrid.nodes());
}

namespace {

void holdCell(int IN, Transport& t, Units& units) {
  const int IOUT = units.IOUTQSL;
  Place p{};
  Real CONC = 0;
  units.readFree(IN, p.layer, p.row, p.column, CONC);
  const int n = t.subgrid.cell(p);
  if (n < 0) {
    units.writeFree(IOUT, "***ERROR***    CONSTANT-CONCENTRATION BOUNDARY CELL OUTSIDE SUBGRID");
    units.write(IOUT, "(3I8,5X,F14.6)"_f, p.layer, p.row, p.column, CONC);
    USTOP("CCBD ERROR");
  }
  const Place own = t.subgrid.own(n);
  units.write(IOUT, "(3I8,5X,F14.6)"_f, own.layer, own.row, own.column, CONC);
  const auto set = [&](Real& value, Real to, std::string_view text) {
    if (value == to) return;
    units.writeFree(IOUT, text, value);
    value = to;
  };
  const auto stop = [&](Cells<Real>& rates, std::string_view text) {
    if (rates.empty() || rates[n] == 0) return;
    units.writeFree(IOUT, text);
    rates[n] = 0;
  };
  set(t.solute.CONC[n], CONC, "***WARNING*** CCBD VALUE ABOVE OVERRIDES INITIAL CONCENTRATION OF ");
  if (t.dp) {
    set(t.dp->DPCONC[n], CONC, "***WARNING*** CCBD VALUE ABOVE OVERRIDES INIT DP CONCENTRATION OF");
    stop(t.dp->DPZO, "***WARNING*** CCBD NOT COMPATIBLE WITH DP ZERO-ORDER GROWTH, RESET TO 0.0");
  }
  if (t.dk) {
    stop(t.dk->DKZO, "***WARNING*** CCBD NOT COMPATIBLE WITH DK DISSOLVED ZERO-ORDER GROWTH, RESET TO 0.0");
    stop(t.dk->DKZS, "***WARNING*** CCBD NOT COMPATIBLE WITH DK SORBED ZERO-ORDER GROWTH, RESET TO 0.0");
  }
  t.weighted->CCBDCONC[n] = CONC;
}

}  // namespace

void QSL1CCBDRP(const Time& time, Transport& t, Units& units) {
  const int IN = t.files.unit("CCBD"), IOUT = units.IOUTQSL;
  Cells<Real>& CCBDCONC = t.weighted->CCBDCONC;
  if (CCBDCONC.empty()) CCBDCONC = t.subgrid.cells<Real>(-1);
  int ITMP = 0;
  units.readFree(IN, ITMP);
  if (ITMP < 0 && time.KPER != t.options.IPERQSL) {
    units.write(IOUT, "(1X/1X,'REUSING CONSTANT-CONCENTRATION BOUNDARIES FROM LAST STRESS PERIOD')"_f);
    return;
  }
  CCBDCONC.fill(-1);
  if (ITMP < 0) {
    units.write(IOUT, "(1X/1X,'***WARNING*** ITMP<0 NOT VALID FOR FIRST STRESS PERIOD; RESET ITMP=0 "
                      "(NO CCBD CELLS THIS SP)')"_f);
    return;
  }
  units.write(IOUT, "(//)"_f);
  units.writeFree(IOUT, "CONSTANT-CONCENTRATION BOUNDARY PACKAGE ACTIVE");
  units.write(IOUT, "('COORDINATES FOR',I4,' CONSTANT-CONCENTRATION BOUNDARY CELL',A)"_f, ITMP, ITMP == 1 ? "" : "S");
  units.write(IOUT, "(/,'   LAYER     ROW  COLUMN      CONCENTRATION')"_f);
  for (int i = 0; i < ITMP; ++i) holdCell(IN, t, units);
  units.write(IOUT, "(/)"_f);
  holdConcentrations(t);  // particles that are there already
}

void PTWT1AL(const Qsl& qsl, Space& space, Units& units) {
  const long H = qsl.subgrid.nodes(), NPMAX = qsl.options.NPMAX;
  const auto count = [&](long used, const Format& text) {
    for (int IOUT : {units.GLOBAL, units.IOUTQSL}) units.write(IOUT, text, used);
  };
  space.Z += 9 * H + NPMAX;
  space.X += 10 * H + 1;
  space.IX += 14 * H + 1;
  count(10 * H + 1, "(1X,I8,' ELEMENTS IN X ARRAY ARE USED BY MOCWT')"_f);
  count(14 * H + 1, "(1X,I8,' ELEMENTS IN IX ARRAY ARE USED BY MOCWT')"_f);
  if (!qsl.densities) return;
  space.X += 3 * NPMAX + 1;
  count(3 * NPMAX + 1, "(1X,I8,' ELEMENTS IN X ARRAY ARE USED BY IPDx')"_f);
}
