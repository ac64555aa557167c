/*
 * Reports the concentrations of the subgrid as they stand at the call. QSL1CNOT checks whether a
 * report is due, sends each layer to the listing or to the files CNCA and CNCB, and then has the
 * solute budget printed. A negative ICONFM has two uses: with CNCA open it chooses points instead
 * of rows, and in the listing it chooses strips of columns. Layers count from 1 within the
 * subgrid, and SGLAY1 shifts them to layers of the flow grid.
 */
#include "transport/reports/concentrations.h"

#include "transport/reports/budget.h"
#include "transport/state/schedule.h"
#include "util/printers.h"

namespace {

void printLayer(int k, const Time& time, const Transport& t, Units& units) {
  const Subgrid& s = t.subgrid;
  const int IOUT = units.IOUTQSL, CODE = t.options.ICONFM;
  units.write(IOUT, "(//'  CONCENTRATIONS: SUBGRID LAYER ',I3,' = AQUILEX LAYER ',I3)"_f, k, s.SGLAY1 + k - 1);
  const auto title = [&] {
    units.write(IOUT, "(/2X,'AT END OF ',A,I6,' IN TIME STEP',I4,' IN STRESS PERIOD',I3/2X,78('-'))"_f,
                "TRANSPORT TIME INCREMENT ", t.moves.IMOV, time.KSTP, time.KPER);
  };
  const std::span<const Real> CONC = t.solute.CONC.layer(k);
  // The title is handed over as a function, so it must not be written before this branch. The code
  // goes on without its sign: -12 becomes 12.
  if (CODE < 0) return printStrips(CONC, title, s.NSCOL, s.NSROW, -CODE, IOUT, units);
  title();
  UPRINT2DREAL(CONC, "", 0, 0, s.NSCOL, s.NSROW, 0, CODE, IOUT, units);
}

void writeText(int unit, int k, const Time& time, const Transport& t, Units& units) {
  units.write(unit, "('CONCENTRATIONS AT NODES IN SUBGRID LAYER ',I4,', IMOV=',I5,', KSTP=',I5,', KPER=',I5,"
                    "', SUMTCH=',1P,E10.4)"_f, k, t.moves.IMOV, time.KSTP, time.KPER, t.moves.SUMTCH);
  writeRows(unit, t.solute.CONC.layer(k), t.subgrid, units);
}

// Two records for each layer, the header and then the values. The layer number is that of the flow
// grid: with SGLAY1 = 3 the first layer is 3 here, but 1 in writeText.
void writeBinary(int unit, int k, const Time& time, const Transport& t, Units& units) {
  units.writeBinary(unit, time.KSTP, time.KPER, static_cast<Real>(t.moves.SUMTCH), time.TOTIM, "CONCENTRATIONS  ",
                    t.subgrid.NSCOL, t.subgrid.NSROW, t.subgrid.SGLAY1 + k - 1);
  units.writeBinary(unit, t.solute.CONC.layer(k));
}

// One line for each cell: where its centre is, counted from the corner of the flow grid and down from the top of the
// subgrid's water, and the concentration.
void writePoints(int unit, const Grid& grid, const Time& time, const Transport& t, Units& units) {
  const Subgrid& s = t.subgrid;
  units.write(unit, "('CONCENTRATIONS AT NODES (X,Y,Z,CONC): IMOV=',I5,', KSTP=',I5,', KPER=',I5,', SUMTCH=',"
                    "1P,E10.4)"_f, t.moves.IMOV, time.KSTP, time.KPER, t.moves.SUMTCH);
  double back = 0;  // of the row
  for (int i = 1; i < s.SGROW1; ++i) back += grid.DELC[i];
  // The loop step adds the width of the row just done and then moves i on, so `back` stays at the
  // near edge of row i. Rows 10 and 20 wide have centres 5 and 20 from the subgrid's edge.
  for (int i = 1; i <= s.NSROW; back += s.DELC[i++]) {
    double left = 0;  // of the column
    for (int j = 1; j < s.SGCOL1; ++j) left += grid.DELR[j];
    for (int j = 1; j <= s.NSCOL; left += s.DELR[j++]) {
      double above = 0;
      // Goes down one column, a plane further each time. `above` must take the thickness of cell n
      // before n changes: thicknesses 4 and 6 give depths 2 and 7.
      for (int n = (i - 1) * s.NSCOL + j - 1; n < s.nodes(); above += t.water.THCK[n], n += s.plane())
        units.write(unit, "(1P,4E12.4)"_f, left + s.DELR[j] / 2, back + s.DELC[i] / 2, above + t.water.THCK[n] / 2,
                    t.solute.CONC[n]);
    }
  }
}

void announceFiles(int CNCA, int CNCB, bool points, Units& units) {
  const auto say = [&](int unit, std::string_view form) {
    if (unit > 0)
      units.write(units.IOUTQSL, "('CONCENTRATION DATA WILL BE SAVED ON UNIT ',I3,A)"_f, unit, form);
  };
  say(CNCA, points ? " IN X,Y,Z,CONC FORMAT" : " IN MATRIX FORMAT");
  say(CNCB, " IN BINARY FORMAT");
}

}  // namespace

void writeRows(int unit, std::span<const Real> layer, const Subgrid& subgrid, Units& units) {
  for (int i = 0; i < subgrid.NSROW; ++i)
    units.write(unit, "(1P,10E12.4)"_f, layer.subspan(i * subgrid.NSCOL, subgrid.NSCOL));
}

void QSL1CNOT(const Grid& grid, const Time& time, const Transport& t, Units& units) {
  const bool first = t.moves.IMOV == 0;
  if (!first && !due(t.options.NPNTCL, t.moves, time)) return;
  const int CNCA = t.files.unit("CNCA"), CNCB = t.files.unit("CNCB");
  const bool points = t.options.ICONFM < 0;
  if (first) announceFiles(CNCA, CNCB, points, units);
  for (int k = 1; k <= t.subgrid.NSLAY; ++k) {
    if (CNCA <= 0 && CNCB <= 0) printLayer(k, time, t, units);
    if (CNCA > 0 && !points) writeText(CNCA, k, time, t, units);
    if (CNCB > 0) writeBinary(CNCB, k, time, t, units);
  }
  // Points run down through all layers by themselves, so they are written once, outside the loop.
  if (CNCA > 0 && points) writePoints(CNCA, grid, time, t, units);
  if (!first) QSL1BDOT(t, time, units);
}
