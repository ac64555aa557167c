#include "solvers/unsymmetric.h"

#include <cmath>
#include <utility>
#include <vector>

// That takes less than 4e10 multiplications.
bool UnsymmetricEquations::canEliminate(const Grid& grid) { return double(grid.nodes()) * grid.NLAY <= 1'600'000; }

UnsymmetricEquations::UnsymmetricEquations(const Grid& grid)
    : own(grid.cells<double>()), ofOther{own, own, own}, ofFirst{own, own, own}, rightSide(own), x(own), grid(grid), nodes(grid.nodes()),
      step{stepTo(Face::Right, grid), stepTo(Face::Front, grid), stepTo(Face::Lower, grid)}, rest(own) {}

void UnsymmetricEquations::clear() {
  for (Cells<double>* values : {&own, &rightSide}) values->fill(0);
  for (FaceCoefficients* values : {&ofOther, &ofFirst})
    for (Cells<double>& face : *values) face.fill(0);
}

void UnsymmetricEquations::factor(const Flow& flow) {
  if (pivot.empty()) pivot = grid.cells<double>();
  constexpr double KEPT = 0.97;      // part of the coefficients without a place that the cell's own gets
  constexpr double SMALLEST = 1e-3;  // part of this one that has to be left
  for (int n = 0; n < nodes; ++n) {
    if (flow.IBOUND[n] <= 0) {
      pivot[n] = 0;
      continue;
    }
    double left = own[n];
    for (int f = 0; f < 3; ++f) {
      const int m = n - step[f];
      const double all = ofOther[0][m] + ofOther[1][m] + ofOther[2][m];
      left -= ofFirst[f][m] * pivot[m] * (ofOther[f][m] + KEPT * (all - ofOther[f][m]));
    }
    if (std::abs(left) <= SMALLEST * std::abs(own[n])) left = own[n];
    pivot[n] = left != 0 ? 1 / left : 0;
  }
}

void UnsymmetricEquations::approximate(const Cells<double>& of, Cells<double>& z) const {
  for (int n = 0; n < nodes; ++n)
    z[n] = pivot[n] * (of[n] - ofFirst[0][n - step[0]] * z[n - step[0]] - ofFirst[1][n - step[1]] * z[n - step[1]] -
                       ofFirst[2][n - step[2]] * z[n - step[2]]);
  for (int n = nodes - 1; n >= 0; --n)
    z[n] -= pivot[n] * (ofOther[0][n] * z[n + step[0]] + ofOther[1][n] * z[n + step[1]] + ofOther[2][n] * z[n + step[2]]);
}

void UnsymmetricEquations::multiply(const Cells<double>& by, const Flow& flow, Cells<double>& product) const {
  for (int n = 0; n < nodes; ++n) {
    double sum = own[n] * by[n];
    for (int f = 0; f < 3; ++f)
      sum += ofOther[f][n] * by[n + step[f]] + ofFirst[f][n - step[f]] * by[n - step[f]];
    product[n] = sum;
  }
  forLevels(flow, [&](int n) { return by[n]; }, [&](const SharedLevel& level, auto cells, double sum) {
    for (const auto& [n, conductance] : cells) product[n] -= conductance * sum / level.stiffness;
  });
}

namespace {

double dot(const Cells<double>& a, const Cells<double>& b) {
  double sum = 0;
  for (int n = 0; n < a.size(); ++n) sum += a[n] * b[n];
  return sum;
}

}  // namespace

// With storage a few steps lead there, and take much less time than elimination on all but small grids.
int UnsymmetricEquations::solve(double tolerance, int steps, const Flow& flow) {
  constexpr double STEP = 3000;  // multiplications for a cell that take as long
  constexpr int QUICK = 10;      // steps
  x.fill(0);
  rest = rightSide;
  const double enough = tolerance * tolerance * dot(rest, rest);
  if (!canEliminate(grid)) return approach(enough, steps, flow);
  whole.plan(grid, flow);
  const int each = 4 + static_cast<int>(whole.work() / nodes / STEP);
  if (each <= QUICK) return eliminate(enough, steps, each, flow);
  const int taken = approach(enough, wasInVain ? each / 4 : each, flow);
  wasInVain = dot(rest, rest) > enough;
  if (!wasInVain) return taken;
  x.fill(0);
  rest = rightSide;
  return taken + eliminate(enough, steps, each, flow);
}

// Once is nearly always enough. Else each further solution, for the rest, shows a way on, and the rest gets as small as these can make it.
// Where several don't help, the equations have no solution.
int UnsymmetricEquations::eliminate(double enough, int steps, int each, const Flow& flow) {
  constexpr int MOST = 3;  // solutions in vain
  struct Way {
    Cells<double> x, product;
  };
  std::vector<Way> ways;
  double size = dot(rest, rest);
  int taken = 0;
  for (int vain = 0; size > enough && vain < MOST && taken < steps; taken += each) {
    Way way{grid.cells<double>(), grid.cells<double>()};
    whole.solve(own, ofOther, ofFirst, rest, flow, way.x);
    multiply(way.x, flow, way.product);
    for (const Way& last : ways) {
      const double part = dot(way.product, last.product) / dot(last.product, last.product);
      for (int n = 0; n < nodes; ++n) way.x[n] -= part * last.x[n], way.product[n] -= part * last.product[n];
    }
    const double along = dot(rest, way.product) / dot(way.product, way.product);
    if (!std::isfinite(along)) return taken + each;
    for (int n = 0; n < nodes; ++n) x[n] += along * way.x[n], rest[n] -= along * way.product[n];
    const double before = std::exchange(size, dot(rest, rest));
    vain = size < 0.9 * before ? 0 : vain + 1;
    ways.push_back(std::move(way));
  }
  return taken;
}

int UnsymmetricEquations::approach(double enough, int steps, const Flow& flow) {
  factor(flow);
  const Cells<double> shadow = rest;
  Cells<double> way = grid.cells<double>(), turned = way, wayProduct = way, turnedProduct = way;
  double size = dot(rest, rest), rho = 1, along = 1, steepest = 1;
  int taken = 0;
  while (taken < steps && size > enough) {
    ++taken;
    const double last = rho;
    rho = dot(shadow, rest);
    const double back = rho / last * along / steepest;
    for (int n = 0; n < nodes; ++n) way[n] = rest[n] + back * (way[n] - steepest * wayProduct[n]);
    approximate(way, turned);
    multiply(turned, flow, wayProduct);
    along = rho / dot(shadow, wayProduct);
    if (!std::isfinite(along) || along == 0) return taken;
    for (int n = 0; n < nodes; ++n) x[n] += along * turned[n], rest[n] -= along * wayProduct[n];
    if (dot(rest, rest) <= enough) return taken;
    approximate(rest, turned);
    multiply(turned, flow, turnedProduct);
    steepest = dot(turnedProduct, rest) / dot(turnedProduct, turnedProduct);
    if (!std::isfinite(steepest) || steepest == 0) return taken;
    for (int n = 0; n < nodes; ++n) x[n] += steepest * turned[n], rest[n] -= steepest * turnedProduct[n];
    size = dot(rest, rest);
  }
  return taken;
}
