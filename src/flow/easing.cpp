#include "flow/easing.h"

#include <algorithm>
#include <cmath>

#include "flow/wetting.h"

namespace {

// Between a cell and the one below it.
struct Seepage {
  double half = 0;  // resistance of the lower cell's upper half, for its area. 0 where nothing changes as that cell gets full:
  double full = 0, fullByHead = 0;  // how far it is on the way from a water table to a full cell
  double resists() const { return half * (full == 0 ? EASED_LEFT : full == 1 ? 1 : std::pow(EASED_LEFT, 1 - full)); }
  double film = 1, filmByUpper = 0, filmByLower = 0;  // then the upper cell lets through so much of it when its water is thin
};

// Calls work(cell, seepage) for all cells that conduct to the next layer, if one of the two can have a water table.
template <class Work>
void forSeepage(const FlowPackage& package, const Flow& flow, Work work) {
  const Grid& grid = package.grid;
  for (int k = 1; k < grid.NLAY; ++k) {
    const bool upper = package.LAYFLOWTYPE(k), lower = package.LAYFLOWTYPE(k + 1), limited = package.headLimitedByTop(k + 1);
    if (!upper && !lower) continue;
    const Real *TOP = grid.top(k).data(), *BOT = grid.bottom(k).data();
    const Real *TOP2 = grid.top(k + 1).data(), *BOT2 = grid.bottom(k + 1).data();
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      if (flow.CONDVERT[n] == 0 || flow.easing->isLeftOut(t)) continue;
      const double below = flow.HNEW[n + grid.plane()];
      Seepage s;
      const double half = lower ? package.conductanceOfUpperHalf(n + grid.plane()).value_or(0) : 0;
      if (half > 0) {
        const double turn = EASED_TURN * (double{TOP2[t]} - BOT2[t]), above = below - TOP2[t] + turn;
        s.half = 1 / half;
        s.full = std::clamp(above / turn, 0., 1.);
        if (above >= 0 && above <= turn) s.fullByHead = 1 / turn;  // rounding leaves many a head at the very top
      } else if (upper) {
        const double thin = EASED_THIN * (double{TOP[t]} - BOT[t]), b = flow.HNEW[n] - BOT[t];
        const double comes = (limited ? std::max<double>(below, TOP2[t]) : below) - BOT[t], deeper = std::max(b, comes);
        if (deeper < thin) {
          s.film = std::max(deeper / thin, 1e-9);
          (b >= comes ? s.filmByUpper : s.filmByLower) = 1 / thin;
        }
      }
      work(n, s);
    }
  }
}

// Calls work(face, cell, the first one is the higher, conductance for its depth, what that changes with its head) where that counts.
template <class Work>
void forSlopes(const FlowPackage& package, const Flow& flow, Work work) {
  const Grid& grid = package.grid;
  const double least = flow.easing->upstream > 0 ? 1e-9 : THINNEST_EASED;  // more leads on, but in the end empty cells give next to nothing
  for (const Face face : {Face::Right, Face::Front}) {
    const int step = stepTo(face, grid);
    const Cells<Real>& full = face == Face::Right ? flow.easing->fullRow : flow.easing->fullColumn;
    for (int k = 1; k <= grid.NLAY; ++k) {
      if (!package.LAYFLOWTYPE(k)) continue;
      const Real *TOP = grid.top(k).data(), *BOT = grid.bottom(k).data();
      for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
        if (full[n] == 0 || flow.IBOUND[n] == 0 || flow.IBOUND[n + step] == 0) continue;
        if (flow.easing->isLeftOut(t) && flow.easing->isLeftOut(t + step)) continue;
        const bool first = flow.HNEW[n] >= flow.HNEW[n + step];
        const int higher = first ? 0 : step;
        const bool isThin = flow.HNEW[n + higher] - BOT[t + higher] < EASED_THIN * (double{TOP[t + higher]} - BOT[t + higher]);
        if (!isThin && flow.easing->upstream == 0) continue;
        const auto [part, byHead] = package.conductingPart(n + higher, flow);
        work(face, n, first, full[n] * std::max(part, least), full[n] * byHead);
      }
    }
  }
}

// What leaves a cell sideways fades out with its last water, too. With the harmonic mean it does so by itself.
Real mostFrom(double ofHigher) { return static_cast<Real>(ofHigher / EASED_THIN); }

}  // namespace

void easeConductances(const FlowPackage& package, Flow& flow) {
  const double upstream = flow.easing->upstream;
  flow.easing->CONDVERT = flow.CONDVERT;
  forSlopes(package, flow, [&](Face face, int n, bool, double ofHigher, double) {
    Real& C = (face == Face::Right ? flow.CONDROW : flow.CONDCOL)[n];
    C = std::min(static_cast<Real>(upstream * ofHigher + (1 - upstream) * C), mostFrom(ofHigher));
  });
  forSeepage(package, flow, [&](int n, const Seepage& s) {
    const double before = 1 / double{flow.CONDVERT[n]};
    flow.CONDVERT[n] = static_cast<Real>(s.film / (before + s.resists()));
  });
}

void easeChanges(const FlowPackage& package, const Flow& flow, ConductanceChanges& changes) {
  const double upstream = flow.easing->upstream;
  forSlopes(package, flow, [&](Face face, int n, bool isFirst, double ofHigher, double byHigher) {
    Real &first = changes.byHead[face][n], &other = changes.byOtherHead[face][n];
    const bool isThin = conductances(face, flow)[n] == mostFrom(ofHigher);
    const double part = isThin ? 0 : 1 - upstream, byDepth = byHigher * (isThin ? 1 / EASED_THIN : upstream);
    first = static_cast<Real>(part * first + (isFirst ? byDepth : 0));
    other = static_cast<Real>(part * other + (isFirst ? 0 : byDepth));
  });
  forSeepage(package, flow, [&](int n, const Seepage& s) {
    Real &first = changes.byHead[Face::Lower][n], &other = changes.byOtherHead[Face::Lower][n];
    const double C = flow.CONDVERT[n], before = 1 / double{flow.easing->CONDVERT[n]};
    const double whole = 1 / (before + s.resists());
    // The package has taken the whole for one conductance: −C² times what the resistance before the lower cell changes.
    first = static_cast<Real>(first / (C * C) * whole * whole * s.film + whole * s.filmByUpper);
    other = static_cast<Real>(whole * whole * s.resists() * std::log(EASED_LEFT) * s.fullByHead + whole * s.filmByLower);
  });
}

bool isBetween(const FlowPackage& package, int cell, const Flow& flow) {
  const double TOP = package.grid.topOf(cell), below = TOP - flow.HNEW[cell];
  return flow.easing && package.LAYFLOWTYPE(package.grid.layerOf(cell)) && below > 0 && below < EASED_TURN * (TOP - package.grid.bottomOf(cell));
}

bool dryFilms(const FlowPackage& package, const std::vector<char>& stays, Flow& flow) {
  const Grid& grid = package.grid;
  bool any = false;
  forSeepage(package, flow, [&](int n, const Seepage& s) {
    if (s.full > 0 || stays[n] || flow.IBOUND[n] <= 0 || !package.LAYFLOWTYPE(grid.layerOf(n))) return;
    if (flow.IBOUND[n - grid.plane()] != 0) return;  // it passes on the water above it
    const double BOT = grid.bottomOf(n);
    // What is left of the upper half holds it up, and nothing else does.
    const double b = flow.HNEW[n] - BOT, height = grid.topOf(n) - BOT;
    const bool isEased = s.half > 0 ? b < 0.01 * height && 1 / double{flow.CONDVERT[n]} < 100 * EASED_LEFT * s.half : s.film < 1;
    const bool isFilm = isEased || isDry(b, height, flow.IBOUND[n + grid.plane()]);
    if (!isFilm || waterEnters(n, grid, flow)) return;
    flow.takeOut(n, package.HDRY);
    any = true;
  });
  return any;
}

void easeEquation(const FlowPackage& package, const Time& time, Flow& flow) {
  const Grid& grid = package.grid;
  Easing& easing = *flow.easing;
  easing.overdrawn.clear();
  for (int k = 1; k <= grid.NLAY; ++k) {
    if (!package.LAYFLOWTYPE(k)) continue;
    const bool hangs = package.headLimitedByTop(k), nextHangs = k < grid.NLAY && package.headLimitedByTop(k + 1);
    for (int t = 0, n = grid.cell(1, 1, k); t < grid.plane(); ++t, ++n) {
      const double BOT = grid.bottomOf(n), TOP = grid.topOf(n), thin = EASED_THIN * (TOP - BOT), h = flow.HNEW[n];
      if (flow.IBOUND[n] <= 0 || h - BOT >= thin) continue;
      const Inflow storage = time.steady() ? Inflow{} : package.storage(n, time, flow);
      const int upper = n - grid.plane(), lower = n + grid.plane();
      double Q = flow.HCOEF[n] * h - flow.RIGHTSIDE[n] - storage.at(h);  // what packages bring
      if (hangs) Q += flow.CONDVERT[upper] * std::max(0., TOP - h);  // what limitLeakage has added is no withdrawal
      if (nextHangs) Q -= flow.CONDVERT[n] * std::max(0., grid.topOf(lower) - flow.HNEW[lower]);
      if (Q >= -1e-9 * std::abs(flow.RIGHTSIDE[n])) continue;
      const double part = (h - BOT) / thin, less = (std::max(part, 1e-9) - 1) * Q;  // it gives that part
      const double change = (part - 1) * (flow.HCOEF[n] + storage.slope) + Q / thin;
      flow.HCOEF[n] += change;
      flow.RIGHTSIDE[n] += change * h - less;
      easing.overdrawn.push_back(n);
    }
  }
  for (int n = 0; easing.delay > 0 && n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] <= 0) continue;
    const double S = easing.delay * grid.areaOf(n);
    flow.HCOEF[n] -= S, flow.RIGHTSIDE[n] -= S * flow.HNEW[n];
  }
}
