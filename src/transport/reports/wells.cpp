/*
 * Follows head and concentration at chosen cells through time. QSL1OBSDF reads the number of wells
 * and whether they share a file, QSL1OBSRP reads their places and units and turns each place into
 * a cell of the subgrid, and QSL1OBSOT writes the values at each call. With a file for each well a
 * row holds one well; with a common file all wells stand side by side in one row, in the order of
 * the input.
 */
#include "transport/reports/wells.h"

#include <string>

namespace {

void writeHeader(const TransportOutputs::Well& well, const Subgrid& subgrid, Units& units) {
  const Place p = subgrid.place(well.cell);
  units.writeFree(well.unit, "\"OBSERVATION WELL DATA\"");
  units.writeFree(well.unit, "\"NODE  (K,I,J)  ", p.layer, p.row, p.column, "\"");
  units.writeFree(well.unit, "\"   TIME               HEAD        CONC.\"");
}

// Needs at least one well, which QSL1OBSDF makes sure of. The wells are taken in the same order as
// in QSL1OBSOT, so headings and values line up.
void writeCommonHeader(const TransportOutputs& outputs, const Subgrid& subgrid, Units& units) {
  const int IOUT = outputs.wells.front().unit;
  units.writeFree(IOUT, "\"OBSERVATION WELL DATA\"");
  units.writeFree(IOUT, "\"TIME, THEN HEAD AND CONC. FOR EACH OBS. WELL AT NODE (K,I,J)\"");
  std::string line = " \"   TIME:          ";
  for (const TransportOutputs::Well& well : outputs.wells) {
    const Place p = subgrid.place(well.cell);
    line += formatText("('   H & C AT ',I3,',',I3,',',I3,' ')"_f, p.layer, p.row, p.column);
  }
  units.write(IOUT, "(A)"_f, line + '"');
}

}  // namespace

void QSL1OBSDF(int IN, TransportOptions& options, Units& units) {
  int IOBSOPT = 0;
  units.readFree(IN, options.observationWells, IOBSOPT);
  options.observedInOneFile = IOBSOPT >= 1;
  if (options.observationWells >= 1) return;
  units.write(units.IOUTQSL, "(/,' ***ERROR*** THE OBS FILE MUST GIVE AT LEAST ONE OBSERVATION WELL')"_f);
  USTOP();
}

void QSL1OBSAL(const TransportOptions& options, Space& space, Units& units) {
  const long elements = Space::elements(4, options.observationWells);
  space.IX += elements;
  units.write(units.IOUTQSL, "(1X,I8,' ELEMENTS IN IX ARRAY ARE USED BY OBS')"_f, elements);
}

void QSL1OBSRP(int IN, const Subgrid& subgrid, const TransportOptions& options, TransportOutputs& outputs,
               Units& units) {
  const int IOUT = units.IOUTQSL, number = options.observationWells;
  units.write(IOUT, "(///,'COORDINATES FOR',I4,' OBSERVATION WELLS:')"_f, number);
  units.write(IOUT, "(/,'  WELL #   LAYER     ROW  COLUMN    ','UNIT')"_f);
  outputs.wells.clear();
  // Declared outside the loop so that it outlasts a pass: with one common file only the first well
  // names a unit, and the later ones inherit it.
  int unit = 0;
  for (int n = 1; n <= number; ++n) {
    Place p{};
    if (n > 1 && options.observedInOneFile) units.readFree(IN, p.layer, p.row, p.column);
    else units.readFree(IN, p.layer, p.row, p.column, unit);
    units.write(IOUT, "(5I8)"_f, n, p.layer, p.row, p.column, unit);
    outputs.wells.push_back({subgrid.cell(p), unit});
    units.resultUnits[unit] = {"OBSERVATION WELL " + std::to_string(n), Form::Formatted};
    // A negative cell lies outside the subgrid and must not get through, since QSL1OBSOT uses the
    // cell as an index. The place is already in the listing by now, just above the message.
    if (outputs.wells.back().cell >= 0) continue;
    units.writeFree(IOUT, "***ERROR***   OBSERVATION WELL OUTSIDE SUBGRID");
    USTOP();
  }
  if (options.observedInOneFile) {
    units.write(IOUT, "('ALL OBSERVATION WELL DATA WILL BE WRITTEN ON UNIT ',I3)"_f, outputs.wells.front().unit);
    units.writeFree(IOUT);
  } else {
    units.writeFree(IOUT);
    units.writeFree(IOUT, "OBSERVATION WELL DATA WILL BE WRITTEN ON UNIT NUMBERS LISTED ABOVE");
  }
}

void QSL1OBSOT(const Flow& flow, const Transport& t, Units& units) {
  const std::vector<TransportOutputs::Well>& wells = t.outputs.wells;
  // Titles are written at move 0 alone, so that call has to come before those for later moves.
  const bool first = t.moves.IMOV == 0;
  std::string line = formatText("(1P,E19.8)"_f, t.moves.SUMTCH);
  for (const TransportOutputs::Well& well : wells) {
    // The head belongs to the flow grid and needs the cell's index there, which `inGrid` gives;
    // the concentration is stored by subgrid cell.
    const double head = flow.HNEW[t.subgrid.inGrid[well.cell]], C = t.solute.CONC[well.cell];
    if (t.options.observedInOneFile) {
      line += formatText("(1P,2(1X,E11.3))"_f, head, C);
      continue;
    }
    if (first) writeHeader(well, t.subgrid, units);
    units.write(well.unit, "(1P,E19.8,2E12.4)"_f, t.moves.SUMTCH, head, C);
  }
  // In the common file the row can go out only now, when every well has added its pair to it.
  if (!t.options.observedInOneFile) return;
  if (first) writeCommonHeader(t.outputs, t.subgrid, units);
  units.write(wells.front().unit, "(A)"_f, line);
}
