#include "surface/lakinterfaces.h"

#include "util/arrays.h"

using Interface = Lak::Interface;

namespace {

// ---- Cells and their interfaces ----

struct Map {
  std::vector<int> LKARR;     // by cell: the lake that covers it, 0 for none
  std::vector<Real> BEDLAKE;  // by cell: leakance of the lakebed
};

Map readMap(const Lak& lak, const Grid& grid, Units& units) {
  const std::size_t plane = grid.plane(), nodes = grid.nodes();
  Map map{std::vector<int>(nodes), std::vector<Real>(nodes)};
  for (int k = 1; k <= grid.NLAY; ++k)
    UREAD2DINT(std::span(map.LKARR).subspan((k - 1) * plane, plane), "           LAKE ID ARRAY", grid.NROW, grid.NCOL,
               k, lak.IN, units.LIST, units);
  for (int& lake : map.LKARR)
    if (lake < 1 || lake > lak.NLAKES) lake = 0;
  for (int k = 1; k <= grid.NLAY; ++k)
    UREAD2DREAL(std::span(map.BEDLAKE).subspan((k - 1) * plane, plane), "  LAKEBED LEAKANCE ARRAY", grid.NROW,
                grid.NCOL, k, lak.IN, units.LIST, units);
  return map;
}

void warnOfActiveCells(const Map& map, const Grid& grid, const Flow& flow, Units& units) {
  units.write(units.LIST, "(1X)"_f);
  for (int n = 0; n < grid.nodes(); ++n) {
    if (map.LKARR[n] == 0 || flow.IBOUND[n] == 0) continue;
    const Place p = grid.place(n);
    units.write(units.LIST,
                "(7X,'*** WARNING: IBOUND = ',I2,' & LKARR = ',I2,' at CELL I=',I3,', J=',I3,', K=',I3,' ***')"_f,
                flow.IBOUND[n], map.LKARR[n], p.row, p.column, p.layer);
  }
}

// The interfaces of one column of cells, from top to bottom.
void addInterfaces(int spot, const Map& map, const Grid& grid, std::vector<Interface>& interfaces) {
  const int plane = grid.plane(), last = spot + plane * (grid.NLAY - 1);
  const Place at = grid.place(spot);
  const bool covered = map.LKARR[spot] != 0;
  int cell = spot;
  if (covered) {
    while (cell < last && map.LKARR[cell] != 0) cell += plane;
    Interface f{.cell = cell, .lake = map.LKARR[cell], .type = Lak::BELOW, .deepest = map.LKARR[cell] != 0};
    const int lowest = f.deepest ? cell : cell - plane;  // of the lake's cells
    f.lake = map.LKARR[lowest];
    f.leakance = f.deepest ? 0 : map.BEDLAKE[lowest];
    f.bottom = grid.bottomOf(lowest);
    f.area = grid.areaOf(cell);
    interfaces.push_back(f);
    if (f.deepest) return;
  }
  for (; cell <= last; cell += plane) {
    const auto beside = [&](bool exists, int neighbour, int type) {
      if (!exists || map.LKARR[neighbour] == 0) return;
      Interface f{.cell = cell, .lake = map.LKARR[neighbour], .type = type};
      f.leakance = map.BEDLAKE[covered ? cell : spot];
      f.bottom = grid.bottomOf(cell);
      f.top = grid.topOf(cell);
      interfaces.push_back(f);
    };
    beside(at.column > 1, cell - 1, Lak::COLUMN_BEFORE);
    beside(at.column < grid.NCOL, cell + 1, Lak::NEXT_COLUMN);
    beside(at.row > 1, cell - grid.NCOL, Lak::ROW_BEFORE);
    beside(at.row < grid.NROW, cell + grid.NCOL, Lak::NEXT_ROW);
  }
}

void printInterfaces(const Lak& lak, const Grid& grid, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,/,7X,'LOCATIONS, LAKE #, INTERFACE TYPE FOR GRID CELLS ADJACENT TO LAKES:',/,5X,71('-'),/,"
                    "5X,'LAYER #',4X,'ROW #',4X,'COLUMN #',3X,'LAKE #',2X,'INTERFACE TYPE',2X,'LAKEBED LEAKANCE')"_f);
  for (const Interface& f : lak.interfaces) {
    const Place p = grid.place(f.cell);
    units.write(IOUT, "(5I10,10X,F10.5)"_f, p.layer, p.row, p.column, f.lake, f.type, f.leakance);
  }
  units.write(IOUT, "(1X,/,5X,'NUMBER OF LAKE-AQUIFER CELL INTERFACES = ',I5)"_f, lak.interfaces.size());
}

}  // namespace

void readInterfaces(Lak& lak, const Grid& grid, const Flow& flow, Units& units) {
  const Map map = readMap(lak, grid, units);
  warnOfActiveCells(map, grid, flow, units);
  lak.interfaces.clear();
  for (int j = 1; j <= grid.NCOL; ++j)
    for (int i = 1; i <= grid.NROW; ++i) addInterfaces(grid.cell(j, i, 1), map, grid, lak.interfaces);
  printInterfaces(lak, grid, units);

  for (Lak::Lake& lake : lak.lakes) lake.interfaces.clear(), lake.LAKAREA = 0, lake.LAKBOTTOM = 999999;
  for (std::size_t n = 0; n < lak.interfaces.size(); ++n) {
    const Interface& f = lak.interfaces[n];
    Lak::Lake& lake = lak.lakes[f.lake];
    lake.interfaces.push_back(static_cast<int>(n));
    if (!f.isBed()) continue;
    lake.LAKAREA += f.area;
    lake.LAKBOTTOM = std::min(lake.LAKBOTTOM, f.bottom);
  }
}

// ---- Conductances ----

namespace {

// Seen from the aquifer, whose half cell conducts like this; nothing when the flow package doesn't know.
std::optional<double> conductanceOfAquifer(const Interface& f, const FlowPackage& flowPackage, double DELR,
                                           double DELC) {
  if (f.isBed()) return flowPackage.conductanceFromAbove(f.cell);
  const std::optional<Horizontal> K = flowPackage.conductivity(f.cell);
  if (!K) return {};
  const bool alongRow = f.type == Lak::COLUMN_BEFORE || f.type == Lak::NEXT_COLUMN;
  return alongRow ? 2 * K->alongRow * DELC / DELR : 2 * K->alongColumn * DELR / DELC;
}

double inSeries(double a, double b) { return a > 0 && b > 0 ? 1 / (1 / a + 1 / b) : 0; }

void printConductanceHeading(int IOUT, Units& units) {
  units.write(IOUT,
              "(/,/,9X,'C',15X,'INTERFACE CONDUCTANCES BETWEEN LAKE AND AQUIFER CELLS',/,"
              "3X,'L',5X,'O',15X,'(IF TYPE = 6, CONDUCTANCE (L^2/T) IS BETWEEN AQUIFER CELL AND OVERLYING LAKE CELL.)',"
              "/,3X,'A',5X,'L',2X,'L',2X,'T',9X,'(IF TYPE = 1 TO 4, CONDUCTANCES ARE PER UNIT SATURATED THICKNESS "
              "(L/T).)',/,3X,'Y',2X,'R',2X,'U',2X,'A',2X,'Y',/,"
              "3X,'E',2X,'O',2X,'M',2X,'K',2X,'P',34X,'LAKEBED',6X,'C O N D U C T A N C E S',/,"
              "3X,'R',2X,'W',2X,'N',2X,'E',2X,'E',5X,'DELTA Y',3X,'DELTA X',2X,'LEAKANCE',3X,'LAKEBED',3X,'AQUIFER',"
              "2X,'COMBINED',/,1X,79('_'))"_f);
}

void printMissing(bool beside, bool below, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(/,/,5X,'NOTE: INFORMATION ABOUT CALCULATED LAKE/AQUIFER CONDUCTANCES WHEN USING BCF PACKAGE "
                    "FOLLOWS: ')"_f);
  if (beside)
    units.write(IOUT, "(5X,'NODE(S) ADJACENT TO LAKE IN CONFINED LAYER:',/,"
                      "5X,'LAKE/AQUIFER CONDUCTANCES BASED SOLELY ON LAKEBED SPECIFICATION')"_f);
  if (below)
    units.write(IOUT, "(5X,'IF WETDRY FLAG NOT TURNED ON, VERTICAL LEAKANCES ARE NOT SAVED:',/,5X,'THEREFORE, "
                      "LAKE/AQUIFER CONDUCTANCES ARE BASED SOLELY ON LAKEBED SPECIFICATION')"_f);
  units.write(IOUT, "(/)"_f);
}

}  // namespace

void findConductances(Lak& lak, const FlowPackage& flowPackage, Units& units) {
  const Grid& grid = flowPackage.grid;
  printConductanceHeading(units.LIST, units);
  bool missingBeside = false, missingBelow = false;
  for (Interface& f : lak.interfaces) {
    const Place p = grid.place(f.cell);
    const double DELR = grid.DELR[p.column], DELC = grid.DELC[p.row];
    const bool alongRow = f.type == Lak::COLUMN_BEFORE || f.type == Lak::NEXT_COLUMN;
    const double bed = std::max(0., f.leakance * (f.isBed() ? f.area : alongRow ? DELC : DELR));
    const std::optional<double> aquifer = bed > 0 || !f.isBed() ? conductanceOfAquifer(f, flowPackage, DELR, DELC) : 0;
    f.conductance = aquifer ? inSeries(bed, *aquifer) : bed;
    f.inAquifer = bed > 0 ? 1 - f.conductance / bed : 0;
    if (!aquifer) {
      (f.isBed() ? missingBelow : missingBeside) = true;
      units.write(units.LIST, "(1X,5I3,2X,1P,4E10.2,10X,E10.2)"_f, p.layer, p.row, p.column, f.lake, f.type, DELC, DELR,
                  f.leakance, bed, f.conductance);
    } else if (!f.isBed() || bed == 0 || *aquifer > 0) {
      units.write(units.LIST, "(1X,5I3,2X,1P,6E10.2)"_f, p.layer, p.row, p.column, f.lake, f.type, DELC, DELR,
                  f.leakance, bed, *aquifer, f.conductance);
    }
  }
  if (missingBeside || missingBelow) printMissing(missingBeside, missingBelow, units);
}
