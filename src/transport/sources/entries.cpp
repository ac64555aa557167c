/*
 * Turns the entries of a package's list into source terms, with optional flow through cell faces
 * and a printed table. The constructor finds the columns of the auxiliary variables, which all
 * later steps rely on. Then take() handles one entry at a time and counts those it can't use, and
 * finish() reports the counts, so it belongs after the last entry.
 */
#include "transport/sources/entries.h"

#include <vector>

#include "transport/sources/faces.h"

EntriesInSubgrid::EntriesInSubgrid(const EntryTexts& texts, std::span<const std::string> NAMES, const Grid& grid,
                                   const Flow& flow, Transport& transport, Units& units)
    : texts(texts), grid(grid), flow(flow), t(transport), units(units) {
  // If a name occurs twice, or both CONCENTRATION and CONC are present, the last column is used.
  for (int i = 0; i < static_cast<int>(NAMES.size()); ++i) {
    if (NAMES[i] == "IFACE") IFACE = i;
    if (texts.unknown && isConcentration(NAMES[i])) CONC = i;
  }
}

void EntriesInSubgrid::announceColumns() const {
  if (CONC < 0 && texts.unknown) units.writeFree(units.IOUTQSL, texts.noCONC);
  if (IFACE < 0) units.writeFree(units.IOUTQSL, texts.noIFACE);
}

void EntriesInSubgrid::take(int number, const OutsideFlow& entry, std::span<const Real> aux, bool print) {
  const int n = t.subgrid.cell(grid.place(entry.cell));
  if (n < 0) return;
  if (flow.IBOUND[entry.cell] <= 0) {
    ++skipped;
    return;
  }
  if (print) this->print(number, entry, aux);
  // Face flow comes in addition to the source term below, which is added even if the face is
  // refused.
  if (IFACE >= 0) placeOnFaces(number, entry, n, aux[IFACE]);
  if (entry.flow > 0 && texts.intoAquifer) units.write(units.IOUTQSL, *texts.intoAquifer, number);
  // Only counted here, so that finish() can give the full number before it stops the run.
  if (entry.flow > 0 && texts.unknown && CONC < 0) ++unknown;
  t.sources.add({texts.term, n, entry.flow, CONC >= 0 ? aux[CONC] : 0});
}

void EntriesInSubgrid::finish() const {
  if (unknown > 0) {
    units.write(units.IOUTQSL, *texts.unknown, unknown);
    USTOP();
  }
  if (skipped > 0) units.write(units.IOUTQSL, texts.skipped, skipped);
}

void EntriesInSubgrid::print(int number, const OutsideFlow& entry, std::span<const Real> aux) {
  const int IOUT = units.IOUTQSL;
  if (!titled) {
    // Indexes `further` and `dashes`: 0 for neither variable, 1 for a concentration, 2 for a face,
    // 3 for both.
    const int layout = (CONC >= 0 ? 1 : 0) + (IFACE >= 0 ? 2 : 0);
    units.write(IOUT, texts.title);
    units.write(IOUT, "(A,A,/,1X,A)"_f, texts.columns, texts.further[layout], std::string(texts.dashes[layout], '-'));
    titled = true;
  }
  std::vector<double> numbers;
  if (texts.showsRate) numbers.push_back(entry.flow);
  if (CONC >= 0) numbers.push_back(aux[CONC]);
  // Mass is rate times concentration: 50 at 2 gives 100.
  if (texts.showsRate && CONC >= 0) numbers.push_back(entry.flow * aux[CONC]);
  std::string rest;
  if (!numbers.empty()) rest = std::string(texts.gap) + formatText("(1P,3E12.4)"_f, std::span<const double>(numbers));
  if (IFACE >= 0) rest += formatText(texts.face, static_cast<int>(aux[IFACE]));
  const Place p = grid.place(entry.cell);
  units.write(IOUT, texts.entry, number, p.layer, p.row, p.column, rest);
}

void EntriesInSubgrid::placeOnFaces(int number, const OutsideFlow& entry, int n, double IFACE) {
  const int code = faceCode(IFACE);
  // The leading colons call the free function, which the method of the same name would otherwise
  // hide.
  const std::string_view fault = ::placeOnFaces(code, n, entry.flow, t.subgrid, grid, flow, t.water);
  if (fault.empty()) return;
  units.write(units.IOUTQSL, "('***WARNING*** IFACE VALUE FOR ',A,I4,A,/,"
                             "A,A,' CELL TREATED AS DISTRIBUTED SOURCE/SINK TERM')"_f,
              texts.label, number, fault, code > 0 ? "THIS " : "", texts.label);
}
