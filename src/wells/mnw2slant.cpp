#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "wells/cwc.h"
#include "wells/mnw2cwc.h"

// A well that leaves its column of cells goes on a straight line from the middle of one cell to that of the next. Of
// each line a piece belongs to either cell; what runs through other cells is closed casing.

namespace {

using Bend = Mnw2::Bend;
using Point = std::array<double, 3>;

double degrees(double radians) { return radians * 180 / std::numbers::pi; }

// The middles of the cells, as they are when the well is used first.
void placeBends(std::span<const WellNode> nodes, Mnw2::Well& w, const std::vector<Surroundings>& cells, const Grid& grid) {
  const auto middle = [](const Numbered<Real>& widths, int n) {
    double sum = double{widths[n]} / 2;
    for (int i = 1; i < n; ++i) sum += widths[i];
    return sum;
  };
  for (std::size_t i = 0; i < nodes.size(); ++i)
    w.bends[i].at = {middle(grid.DELR, nodes[i].place.column), middle(grid.DELC, nodes[i].place.row),
                     (cells[i].top + cells[i].bottom) / 2};
}

// How much of the way from a to b lies in the cell around `middle`.
double lengthInside(const Surroundings& cell, const Point& middle, const Point& a, const Point& b) {
  const Point low = {middle[0] - cell.DX / 2, middle[1] - cell.DY / 2, cell.bottom};
  const Point high = {middle[0] + cell.DX / 2, middle[1] + cell.DY / 2, cell.top};
  double from = 0, to = 1;
  for (std::size_t i = 0; i < 3; ++i) {
    const double d = b[i] - a[i];
    if (d == 0 && (a[i] < low[i] || a[i] > high[i])) return 0;
    if (d == 0) continue;
    const double face = (low[i] - a[i]) / d, opposite = (high[i] - a[i]) / d;
    from = std::max(from, std::min(face, opposite)), to = std::min(to, std::max(face, opposite));
  }
  return std::max(0., to - from) * std::hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]);
}

// The direction of a line on the map: columns go to the right, rows downwards.
double mapAngle(double dx, double dy) {
  const double a = degrees(std::asin(std::abs(dy) / std::hypot(dx, dy)));
  if (dy >= 0) return dx >= 0 ? 360 - a : 180 + a;
  return dx <= 0 ? 180 - a : a;
}

// A well in the cell that would run along one of its axes, over the length l, loses this much head for each unit of
// flow and length. Kx and Ky are the conductivities across it, DX and DY the widths of the cell there.
struct Axis {
  double l, DX, DY, Kx, Ky;
  double Ro() const { return equivalentRadius(DX, DY, Kx, Ky); }
  double loss(const Mnw2::Screen& s, Mnw2::Loss LOSSTYPE, double Q) const {
    const double K = std::sqrt(Kx * Ky);
    double sum = aquiferLoss(Ro(), s.Rw, K * l);
    if (LOSSTYPE == Mnw2::SKIN && s.Kskin > 0) sum += (K / s.Kskin - 1) * aquiferLoss(s.Rskin, s.Rw, K * l);
    if (LOSSTYPE == Mnw2::GENERAL) sum += s.B + nonlinearLoss(s.C, s.P, Q);
    return sum * l;
  }
};

// The conductance of a piece of the length L. The losses along the three axes add up with the squares of its direction.
double SGWF1MNW2SLANTRO(double L, double angle, double tilt, Mnw2::Loss LOSSTYPE, const Mnw2::Screen& s,
                        const Surroundings& cell, double Kz, double Q, const std::string& WELLID, bool tell, Units& units) {
  const double b = cell.b(), Kx = cell.T.alongRow / b, Ky = cell.T.alongColumn / b;
  if (L <= 0 || cell.T.alongRow < 1e-25 || cell.T.alongColumn < 1e-25) return 0;
  const Axis x{cell.DX, cell.DY, b, Ky, Kz}, y{cell.DY, cell.DX, b, Kx, Kz}, z{b, cell.DX, cell.DY, Kx, Ky};
  if (std::min({x.Ro(), y.Ro(), z.Ro()}) < s.Rw) {
    if (tell)
      units.writeFree(units.LIST, "     Ro_x/Rw =  ", x.Ro() / s.Rw, "     Ro_y/Rw =  ", y.Ro() / s.Rw,
                      "     Ro_z/Rw =  ", z.Ro() / s.Rw,
                      "***WARNING*** At least one value of Ro/Rw < 1, CWC set = 0.0 for well ", WELLID);
    return 0;
  }
  const double radians = std::numbers::pi / 180, across = std::pow(std::sin(tilt * radians), 2);
  const double alongRow = std::pow(std::cos(angle * radians), 2);
  const double loss = across * (alongRow * x.loss(s, LOSSTYPE, Q) + (1 - alongRow) * y.loss(s, LOSSTYPE, Q)) +
                      (1 - across) * z.loss(s, LOSSTYPE, Q);
  if (loss <= 0) {
    units.writeFree(units.LIST, "***ERROR*** MNW2 slanted well error");
    USTOP("MNW2 -- slanted well");
  }
  return L / loss;
}

void printBends(const Mnw2& mnw2, const Mnw2::Well& w, const FlowPackage& aquifer, const Flow& flow, Units& units) {
  const int IOUT = units.LIST;
  const auto nodes = mnw2.nodesOf(w);
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    const Surroundings cell = surroundings(nodes[i].cell, aquifer, flow);
    units.write(IOUT, "(A15,I3,1P,6G12.5)"_f, w.WELLID, i + 1, nodes[i].CWC, cell.top, cell.bottom, cell.top,
                cell.bottom, 1.);
  }
  units.writeFree(IOUT);
  units.writeFree(IOUT, "MNW2 Non-vertical Well:   Segment Information");
  units.writeFree(IOUT, "Node   L   R   C   Segment   Length      DEG.TILT   MAP-ANGLE   CWC-segment");
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    const Bend& here = w.bends[i];
    const Bend start{}, &before = i > 0 ? w.bends[i - 1] : start, &behind = i + 1 < nodes.size() ? here : before;
    const Place p = nodes[i].place;
    const std::size_t node = static_cast<std::size_t>(w.firstNode) + i + 1;
    const Format& row = "(4I4,I8,1P,G16.6,3G12.5)"_f;
    units.write(IOUT, row, node, p.layer, p.row, p.column, 1, here.lengthAbove, before.tilt, before.angle,
                here.CWCabove);
    units.write(IOUT, row, node, p.layer, p.row, p.column, 2, here.lengthBelow, behind.tilt, behind.angle,
                here.CWCbelow);
    if (here.casing > 0) units.write(IOUT, "('   Closed casing length ',1P,G16.6)"_f, here.casing);
  }
}

}  // namespace

void connectBends(const Mnw2& mnw2, Mnw2::Well& w, const std::vector<Surroundings>& cells, bool tell, const Grid& grid,
                  Units& units) {
  const auto nodes = mnw2.nodesOf(w);
  if (!w.bendsPlaced) placeBends(nodes, w, cells, grid);
  w.bendsPlaced = true;

  // A vertical piece conducts half as much as a well through the whole cell, whatever its length.
  const auto conductance = [&](std::size_t i, double L, const Bend& line) {
    if (L <= 0 || w.LOSSTYPE == Mnw2::SPECIFYCWC) return 0.;
    if (line.tilt == 0)
      return connect(mnw2.openingOf(nodes[i]).screen, w.LOSSTYPE, cells[i], nodes[i].QNODE, w.WELLID, tell, units).CWC / 2;
    return SGWF1MNW2SLANTRO(L, line.angle, line.tilt, w.LOSSTYPE, mnw2.openingOf(nodes[i]).screen, cells[i],
                            cells[i].Kz(), nodes[i].QNODE, w.WELLID, tell, units);
  };

  w.bends[0].lengthAbove = std::max(0., cells[0].top - w.bends[0].at[2]);
  w.bends[0].CWCabove = conductance(0, w.bends[0].lengthAbove, Bend{});
  for (std::size_t i = 0; i + 1 < nodes.size(); ++i) {
    Bend &a = w.bends[i], &b = w.bends[i + 1];
    const double dx = b.at[0] - a.at[0], dy = b.at[1] - a.at[1], dz = b.at[2] - a.at[2];
    const double whole = std::hypot(dx, dy, dz);
    a.lengthBelow = lengthInside(cells[i], a.at, a.at, b.at);
    b.lengthAbove = lengthInside(cells[i + 1], b.at, a.at, b.at);
    a.casing = whole - a.lengthBelow - b.lengthAbove;
    if (a.casing < 1e-9 * whole) a.casing = 0;
    a.tilt = a.angle = 0;
    if (dx != 0 || dy != 0) {
      a.tilt = degrees(std::atan2(std::hypot(dx, dy), std::abs(dz)));
      a.angle = mapAngle(dx, dy);
    }
    a.CWCbelow = conductance(i, a.lengthBelow, a);
    b.CWCabove = conductance(i + 1, b.lengthAbove, a);
  }
  Bend& last = w.bends.back();
  last.lengthBelow = last.lengthAbove;
  last.CWCbelow = last.CWCabove;

  if (w.LOSSTYPE == Mnw2::SPECIFYCWC)
    for (std::size_t i = 0; i < nodes.size(); ++i)
      w.bends[i].CWCabove = w.bends[i].CWCbelow = mnw2.openingOf(nodes[i]).screen.CWC / 2;
}

void SGWF1MNW2SLANT(Mnw2& mnw2, Mnw2::Well& w, bool tell, bool print, const FlowPackage& aquifer, const Flow& flow, Units& units) {
  const Grid& grid = aquifer.grid;
  const auto nodes = mnw2.nodesOf(w);
  std::vector<Surroundings> cells;
  for (const WellNode& n : nodes) cells.push_back(surroundings(n.cell, aquifer, flow));
  connectBends(mnw2, w, cells, tell, grid, units);
  for (std::size_t i = 0; i < nodes.size(); ++i)
    nodes[i].CWC = flow.IBOUND[nodes[i].cell] != 0 ? w.bends[i].CWCabove + w.bends[i].CWCbelow : 0;
  if (print) printBends(mnw2, w, aquifer, flow, units);
}
