/*
 * Reads thin barriers between neighbouring cells and lowers the conductances of the faces on which
 * they stand. Barriers of parameters are kept unscaled in `defined`; scaled copies of those in use
 * follow the barriers without parameters in `active`. Faces with lasting conductances get their
 * barriers once, after reading, the others whenever the flow package has rebuilt them. Putting a
 * barrier in also stores the conductance the face had before. The sensitivities start from that
 * stored value, so they can only follow.
 */
#include "stress/hfb.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <span>

#include "util/lists.h"

namespace {

constexpr std::string_view PARTYP = "HFB ";  // of its parameters; the package's word in messages, too
constexpr int scaledField = 6;               // what SFAC and a parameter's value multiply

// A barrier as it stands in a file.
struct Line {
  int layer = 0, row1 = 0, column1 = 0, row2 = 0, column2 = 0;
  Real HYDCHR = 0;
};

// Three calls cover all five numbers: the first tests the layer and row1, with column 1 as a
// filler, the second row2 and column1, the third column2.
void requireBothInGrid(const Line& b, const Grid& grid, int IOUT, Units& units) {
  requireInGrid({b.layer, b.row1, 1}, grid, IOUT, units);
  requireInGrid({b.layer, b.row2, b.column1}, grid, IOUT, units);
  requireInGrid({b.layer, b.row2, b.column2}, grid, IOUT, units);
}

// Adds barriers to a list that begins with number `first`. Their cells must be neighbours in a row or a column.
void add(std::span<const Line> lines, std::vector<Hfb::Barrier>& list, int first, const Grid& grid, int IOUT,
         Units& units) {
  // Stopping waits until the whole list has been gone through, so that one run reports each
  // misplaced barrier in it. Misplaced ones are added as well, which keeps the numbers in later
  // messages right.
  bool wrong = false;
  for (const Line& b : lines) {
    const int rows = std::abs(b.row1 - b.row2), columns = std::abs(b.column1 - b.column2);
    // The sum is 0 for a cell paired with itself and 2 for cells that touch at a corner. Row 3,
    // column 4 and row 3, column 5 give 0 + 1 and pass.
    if (rows + columns != 1) {
      wrong = true;
      units.write(IOUT, "(1X,'ERROR DETECTED IN LOCATION DATA OF BARRIER NO. ',I6,/,"
                        "1X,'ROW',I6,', COLUMN',I6,' AND ROW',I6,', COLUMN',I6,' ARE NO NEIGHBOURS')"_f,
                  first + static_cast<int>(list.size()), b.row1, b.column1, b.row2, b.column2);
    }
    // The smaller row and column name the first cell of the pair, whichever the file gives first.
    // Columns 5 and 4 of row 3 become the cell in column 4 with inRow true.
    const int cell = grid.cell(std::min(b.column1, b.column2), std::min(b.row1, b.row2), b.layer);
    list.push_back({cell, columns == 1, b.HYDCHR});
  }
  if (wrong) USTOP();
}

// The barriers of one parameter.
std::vector<Line> SGWF1HFB6READLIST(int count, int IN, int IOUT, bool print, const Grid& grid, Units& units) {
  ListLines file(IN, IOUT, print, units);
  if (file.SFAC && print) printScaling(*file.SFAC, scaledField, IOUT, units);
  if (print) printHeading("BARRIER  LAYER  IROW1  ICOL1  IROW2  ICOL2     FACTOR   ", IOUT, units);
  std::vector<Line> lines;
  for (int n = 1; n <= count; ++n) {
    Words words = file.next();
    Line b;
    for (int* item : {&b.layer, &b.row1, &b.column1, &b.row2, &b.column2}) *item = words.integer();
    // Without SFAC the factor stays as read. It is still per unit of the parameter's value, which
    // comes in only when the parameter is put to use.
    b.HYDCHR = words.real() * file.SFAC.value_or(1);
    file.warnIf(words.lacks());
    if (print)
      units.write(IOUT, "(1X,I6,2X,I5,1X,4(2X,I5),2X,G11.4)"_f, n, b.layer, b.row1, b.column1, b.row2, b.column2,
                  b.HYDCHR);
    requireBothInGrid(b, grid, IOUT, units);
    lines.push_back(b);
  }
  file.close();
  return lines;
}

void defineParameters(Hfb& hfb, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  const int IOUT = units.GLOBAL;
  if (ITERP == 1) units.write(IOUT, "(/,/,1X,I5,' HFB parameters')"_f, hfb.NHFBPAR);
  // Numbers of defined barriers begin after the room for active ones. With MXHFBPAR = 10 and
  // NHFBNONPAR = 4, active barriers have 1 to 14 and defined ones 15 to 24.
  int next = hfb.IHFBPARBEG();
  for (int n = 0; n < hfb.NHFBPAR; ++n) {
    const Parameters::Parameter& p =
        UPARLSTRP(PARTYP, PARTYP, next, hfb.HFBLISTLEN(), ITERP, hfb.IN, IOUT, parameters, units);
    if (p.NUMINST > 0) {
      units.write(IOUT, "(/,1X,'*** ERROR: PARAMETER \"',A,'\" HAS INSTANCES, BUT BARRIERS STAY FOR THE WHOLE RUN',/,"
                        "' -- STOP EXECUTION (GWF1HFB6RPPA)')"_f, nameColumns(p.PARNAM));
      USTOP();
    }
    const bool print = ITERP == 1 && !hfb.NOPRINT;
    // `first` is the same for each parameter because add() counts on from the size of the list:
    // with 3 barriers defined already and a start at 15, the next is 18.
    add(SGWF1HFB6READLIST(p.perInstance(), hfb.IN, IOUT, print, grid, units), hfb.defined, hfb.IHFBPARBEG(), grid, IOUT,
        units);
  }
}

// The barriers that belong to no parameter.
void readBarriers(Hfb& hfb, const Grid& grid, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,/,1X,I6,' BARRIERS NOT DEFINED BY PARAMETERS')"_f, hfb.NHFBNONPAR);
  if (hfb.NHFBNONPAR == 0) return;
  units.write(IOUT, "(1X,'BARRIER  LAYER  IROW1  ICOL1  IROW2  ICOL2    HYDCHR')"_f);
  std::vector<Line> lines;
  for (int n = 1; n <= hfb.NHFBNONPAR; ++n) {
    Line b;
    units.readFree(hfb.IN, b.layer, b.row1, b.column1, b.row2, b.column2, b.HYDCHR);
    if (!hfb.NOPRINT)
      units.write(IOUT, "(1X,I6,5(2X,I5),2X,G12.5)"_f, n, b.layer, b.row1, b.column1, b.row2, b.column2, b.HYDCHR);
    requireBothInGrid(b, grid, IOUT, units);
    lines.push_back(b);
  }
  // The list is still empty here, so numbering from 1 matches the places in `active`. Parameters
  // must be activated afterwards to keep these barriers in front.
  add(lines, hfb.active, 1, grid, IOUT, units);
}

void printActive(const Hfb::Barrier& b, int number, const Grid& grid, Units& units) {
  const Place at = grid.place(b.cell);
  // Only the first cell is stored, so the second is worked out: the next column if inRow, else the
  // next row. Row 3, column 4 with inRow gives row 3, column 5.
  const Real values[] = {static_cast<Real>(at.row + !b.inRow), static_cast<Real>(at.column + b.inRow), b.HYDCHR};
  printEntry(number, at, values, units.LIST, units);
}

// Puts the parameter to use that the next record names.
void activateParameter(Hfb& hfb, const Grid& grid, Parameters& parameters, Units& units) {
  const ActiveEntries named = UPARLSTSUB(PARTYP, PARTYP, static_cast<int>(hfb.active.size()), hfb.MXHFBACT(), hfb.IN,
                                         units.LIST, parameters, units);
  if (!hfb.NOPRINT)
    printUnderlined(listHeading("BARRIER  LAYER  IROW1  ICOL1      IROW2           ICOL2         HYDR. CHAR.", {}),
                    units.LIST, units);
  for (int n = named.first; n <= named.last; ++n) {
    // Numbers turn into indices by taking off the start: 17 with a start at 15 is defined[2]. The
    // barrier is copied, since the sensitivities still need the unscaled HYDCHR in `defined`.
    Hfb::Barrier b = hfb.defined[static_cast<std::size_t>(n - hfb.IHFBPARBEG())];
    b.HYDCHR *= named.B;
    // Leads back from the active barrier to its entry. Barriers without a parameter keep 0, which
    // no entry has, as their numbers start at 1 or above.
    b.defined = n;
    hfb.active.push_back(b);
    if (!hfb.NOPRINT) printActive(b, static_cast<int>(hfb.active.size()), grid, units);
  }
}

void activateParameters(Hfb& hfb, const Grid& grid, Parameters& parameters, Units& units) {
  parameters.deactivate(PARTYP);
  // Without parameters the file is not asked for a number of those in use.
  if (hfb.NHFBPAR == 0) return;
  int count = 0;
  units.readFree(hfb.IN, count);
  if (count < 0) {
    units.write(units.LIST, "(1X,'ERROR: THE NUMBER OF HFB PARAMETERS IN USE CANNOT BE',I11)"_f, count);
    USTOP();
  }
  for (int n = 0; n < count; ++n) activateParameter(hfb, grid, parameters, units);
}

double widthOf(const Hfb::Barrier& barrier, const Grid& grid) {
  const Place at = grid.place(barrier.cell);
  // A barrier between neighbours in a row stands across that row, so its width is the row's, DELC;
  // between neighbours in a column it is the column's, DELR.
  return barrier.inRow ? grid.DELC[at.row] : grid.DELR[at.column];
}

// What a barrier conducts per unit of HYDCHR: mean thickness of the water × width of the face.
double areaOf(const Hfb::Barrier& barrier, const FlowPackage& flowPackage, const Flow& flow) {
  const Grid& grid = flowPackage.grid;
  // Water 10 and 6 thick gives a mean of 8, and with a face 100 wide an area of 800. A HYDCHR of
  // 0.01 then conducts 8.
  const double b = (flowPackage.saturatedThickness(barrier.cell, flow) +
                    flowPackage.saturatedThickness(barrier.other(grid), flow)) / 2;
  return b * widthOf(barrier, grid);
}

// C = C·B/(C + B), where the barrier conducts B.
void putIn(Hfb::Barrier& barrier, const FlowPackage& flowPackage, Flow& flow) {
  Real& C = barrier.inRow ? flow.CONDROW[barrier.cell] : flow.CONDCOL[barrier.cell];
  // A face that conducts nothing needs no barrier, and if B were 0 too, the division below would
  // be 0/0.
  if (C == 0) return;
  // A negative product counts as 0, which shuts the face.
  const double B = std::max(0.0, barrier.HYDCHR * areaOf(barrier, flowPackage, flow));
  // Must be stored before C is overwritten. A second barrier on the same face finds the
  // conductance already lowered by the first and stores that.
  barrier.conductance = C;
  // With C = 20 and B = 5 the face keeps 100/25 = 4. Doing this again without a rebuilt C would
  // count the barrier twice and leave 20/9.
  C = C * B / (C + B);
}

}  // namespace

std::unique_ptr<Hfb> GWF1HFB6AL(int IN, Space& space, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,'HFB6 -- HORIZONTAL FLOW BARRIER PACKAGE, VERSION 6, 1/11/1000.',/,"
                    "'   INPUT READ FROM UNIT ',I4)"_f, IN);
  auto hfb = std::make_unique<Hfb>(IN);
  Words record(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units);
  for (int* item : {&hfb->NHFBPAR, &hfb->MXHFBPAR, &hfb->NHFBNONPAR}) *item = record.integer();
  // Parameter barriers count twice, once as defined and once as active. The sum equals
  // HFBLISTLEN(), so the limit below keeps the numbers of barriers within int.
  const long entries = 2L * hfb->MXHFBPAR + hfb->NHFBNONPAR;
  if (std::min({hfb->NHFBPAR, hfb->MXHFBPAR, hfb->NHFBNONPAR}) < 0 || entries >= std::numeric_limits<int>::max()) {
    units.write(IOUT, "(1X,'ERROR: THE HFB PACKAGE CANNOT HAVE',I11,' PARAMETERS WITH',I11,' BARRIERS, AND',I11,"
                      "' OTHER BARRIERS')"_f, hfb->NHFBPAR, hfb->MXHFBPAR, hfb->NHFBNONPAR);
    USTOP();
  }
  units.write(IOUT, "(1X,I5,' PARAMETERS DEFINE A MAXIMUM OF ',I6,' HORIZONTAL FLOW BARRIERS',/,"
                    "1X,I6,' HORIZONTAL FLOW BARRIERS NOT DEFINED BY PARAMETERS')"_f,
              hfb->NHFBPAR, hfb->MXHFBPAR, hfb->NHFBNONPAR);
  if (record.keyword() == "NOPRINT") {
    hfb->NOPRINT = true;
    units.write(IOUT, "(1X,'LISTS OF HORIZONTAL FLOW BARRIER CELLS WILL NOT BE PRINTED')"_f);
  }
  space.RX += 7 * entries;
  units.write(IOUT, "(1X,I10,' ELEMENTS IN RX ARRAY ARE USED FOR',/,11X,'HORIZONTAL FLOW BARRIER PACKAGE')"_f,
              7 * entries);
  return hfb;
}

void GWF1HFB6RPPA(Hfb& hfb, const FlowPackage* flowPackage, const Grid& grid, int ITERP, Parameters& parameters,
                  Flow& flow, Units& units) {
  if (!flowPackage) {
    units.write(units.LIST, "(1X,/,' ERROR: SELECTED FLOW PACKAGE DOES NOT SUPPORT HFB PACKAGE',/,"
                            "' -- STOP EXECUTION (GWF1HFB6RPPA)')"_f);
    USTOP();
  }
  // The order counts: all three read on in the same file, activation copies from `defined`, and
  // `active` must begin with the barriers without parameters.
  defineParameters(hfb, grid, ITERP, parameters, units);
  readBarriers(hfb, grid, units);
  activateParameters(hfb, grid, parameters, units);
  // Barriers in the remaining layers wait for GWF1HFB6FM, as conductances there are made anew with
  // the heads.
  for (Hfb::Barrier& b : hfb.active)
    if (!flowPackage->LAYFLOWTYPE(grid.layerOf(b.cell))) putIn(b, *flowPackage, flow);
  units.write(units.LIST, "(1X,/,1X,I6,' HFB BARRIERS')"_f, hfb.active.size());
}

void GWF1HFB6FM(Hfb& hfb, const FlowPackage& flowPackage, Flow& flow) {
  const Grid& grid = flowPackage.grid;
  // Has to run after the flow package has rebuilt its conductances, once for each rebuild. Layers
  // that were not rebuilt still contain their barriers and are passed over.
  for (Hfb::Barrier& b : hfb.active)
    if (flowPackage.rebuiltConductances(grid.layerOf(b.cell))) putIn(b, flowPackage, flow);
}

// ---- Sensitivities ----

namespace {

// A change dC of the face without the barrier, and dB of the barrier, seen from outside.
double inSeries(double C, double B, double dC, double dB) {
  // These are the partial derivatives of C·B/(C + B). With C = 20 and B = 5 the result is 0.04 dC
  // + 0.64 dB: the smaller conductance has the greater say. If both are 0, so is the change.
  const double whole = C + B;
  return whole > 0 ? (B / whole) * (B / whole) * dC + (C / whole) * (C / whole) * dB : 0;
}

// Calls work(barrier, face, C, B, area) for barriers between two cells of the model, in the order they were put in.
template <class Work>
void forBarriers(const Hfb& hfb, const FlowPackage& flowPackage, const Flow& flow, Work work) {
  // Where barriers share a face, the change that comes out of one is the dC of the next, so the
  // order must be that of putIn().
  for (const Hfb::Barrier& b : hfb.active) {
    if (flow.IBOUND[b.cell] == 0 || flow.IBOUND[b.other(flowPackage.grid)] == 0) continue;
    const double area = std::max(0.0, areaOf(b, flowPackage, flow));
    // C is the conductance stored by putIn(), not the one now in `flow`, which has the barrier in
    // it already.
    work(b, b.inRow ? Face::Right : Face::Front, b.conductance, std::max(0.0, b.HYDCHR * area), area);
  }
}

}  // namespace

void SEN1HFB6FM(const Hfb& hfb, const Parameters::Parameter& parameter, const FlowPackage& flowPackage, const Flow& flow,
                FaceValues& byParameter) {
  const bool own = parameter.PARTYP == "HFB" && parameter.PARINST != 0;
  forBarriers(hfb, flowPackage, flow, [&](const Hfb::Barrier& b, Face face, double C, double B, double area) {
    // B is the parameter's value × the defined HYDCHR × area, so its derivative leaves out the
    // value. A defined HYDCHR of 0.5, value 0.02 and area 800 make B = 8 and dB = 400. For other
    // barriers and parameters dB stays 0.
    double dB = 0;
    if (own && parameter.first <= b.defined && b.defined <= parameter.last)
      dB = hfb.defined[static_cast<std::size_t>(b.defined - hfb.IHFBPARBEG())].HYDCHR * area;
    Real& change = byParameter[face][b.cell];
    // Reads the change of the bare face and replaces it with that of face and barrier together, so
    // a second call on the same values would lower them again.
    change = inSeries(C, B, change, dB);
  });
}

void differentiateBarriersByHead(const Hfb& hfb, const FlowPackage& flowPackage, const Flow& flow,
                                 ConductanceChanges& changes) {
  const Grid& grid = flowPackage.grid;
  forBarriers(hfb, flowPackage, flow, [&](const Hfb::Barrier& b, Face face, double C, double B, double) {
    // How B changes with the head of one cell. Thickness follows the head only while the water
    // table is below the cell's top, and each cell makes up half of the mean: HYDCHR 0.01 and
    // width 100 give 0.5.
    const auto withHeadOf = [&](int cell) {
      const bool follows = flowPackage.LAYFLOWTYPE(grid.layerOf(cell)) && flow.HNEW[cell] < grid.topOf(cell);
      return follows ? b.HYDCHR * widthOf(b, grid) / 2 : 0;
    };
    // The heads on the two sides are kept apart, since one cell may be full while the water table
    // moves in the other.
    Real &first = changes.byHead[face][b.cell], &other = changes.byOtherHead[face][b.cell];
    first = inSeries(C, B, first, withHeadOf(b.cell));
    other = inSeries(C, B, other, withHeadOf(b.other(grid)));
  });
}
