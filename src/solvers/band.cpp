#include "solvers/band.h"

#include <algorithm>
#include <cmath>

#include "solvers/cellequations.h"
#include "solvers/wide.h"

void Band::start(const std::vector<int>& last) {
  const int equations = static_cast<int>(last.size()), groups = (equations + 3) / 4;
  rows.resize(4 * static_cast<std::size_t>(groups));
  ends.resize(static_cast<std::size_t>(groups));
  std::ptrdiff_t size = 0;
  int end = 0;
  for (int g = 0; g < groups; ++g) {
    const int first = 4 * g;
    end = std::max(end, first + 4);
    for (int e = first; e < std::min(first + 4, equations); ++e)
      end = std::max(end, last[static_cast<std::size_t>(e)] + 1);
    ends[static_cast<std::size_t>(g)] = end;
    for (int e = first; e < first + 4; ++e) {
      rows[static_cast<std::size_t>(e)] = size - e;
      size += end - e;
    }
  }
  values.assign(static_cast<std::size_t>(size), 0);
}

namespace {

double share(double coupling, double pivot) { return coupling == 0 ? 0 : coupling / pivot; }

}  // namespace

// Row t loses U(k, t)·A(k, c) in every column c, for every pivot row k before it. Taking four pivot rows at a time,
// each number of the matrix is fetched and stored once instead of four times; the differences are taken in the same
// order.
ALSO_WIDE void Band::eliminate(const std::vector<double>& sizes) {
  for (int k = 0; k < size(); k += 4) {
    const int end = ends[static_cast<std::size_t>(k / 4)];
    double* const u[4] = {row(k), row(k + 1), row(k + 2), row(k + 3)};
    for (int i = 0; i < 4; ++i) {
      double& pivot = u[i][k + i];
      if (static_cast<std::size_t>(k + i) < sizes.size() &&
          CellEquations::vanished(pivot, sizes[static_cast<std::size_t>(k + i)]) &&
          std::all_of(u[i] + k + i + 1, u[i] + end, [](double c) { return c == 0; }))
        pivot = 0;
      for (int t = k + i + 1; t < k + 4; ++t) {
        const double w = share(u[i][t], u[i][k + i]);
        double* const a = row(t);
        for (int c = t; c < end; ++c) a[c] -= w * u[i][c];
        u[i][t] = w;
      }
    }

    double* const u0 = u[0];
    double* const u1 = u[1];
    double* const u2 = u[2];
    double* const u3 = u[3];
    const double p0 = u0[k], p1 = u1[k + 1], p2 = u2[k + 2], p3 = u3[k + 3];
    for (int t = k + 4; t < end; ++t) {
      const double w0 = share(u0[t], p0), w1 = share(u1[t], p1), w2 = share(u2[t], p2), w3 = share(u3[t], p3);
      double* const a = row(t);
      for (int c = t; c < end; ++c) a[c] = a[c] - w0 * u0[c] - w1 * u1[c] - w2 * u2[c] - w3 * u3[c];
      u0[t] = w0, u1[t] = w1, u2[t] = w2, u3[t] = w3;
    }
  }
}

// Forwards with Uᵀ, over the diagonal, backwards with U. Four rows are taken at a time here, too: the numbers that they
// share among themselves are done by hand, and one loop over all other columns serves the four.
Band::Rest Band::solve(double* x) const {
  Rest rest;
  for (int k = 0; k < size(); k += 4) {
    const int end = ends[static_cast<std::size_t>(k / 4)];
    const double *const u0 = row(k), *const u1 = row(k + 1), *const u2 = row(k + 2), *const u3 = row(k + 3);
    double* const y = x + k;
    y[1] -= u0[k + 1] * y[0];
    y[2] -= u0[k + 2] * y[0] + u1[k + 2] * y[1];
    y[3] -= u0[k + 3] * y[0] + u1[k + 3] * y[1] + u2[k + 3] * y[2];
    const double y0 = y[0], y1 = y[1], y2 = y[2], y3 = y[3];
    for (int c = k + 4; c < end; ++c) x[c] -= u0[c] * y0 + u1[c] * y1 + u2[c] * y2 + u3[c] * y3;
  }
  for (int e = 0; e < size(); ++e) {
    const double pivot = row(e)[e];
    if (pivot == 0 && std::abs(x[e]) > std::abs(rest.value)) rest = {e, x[e]};
    x[e] = pivot == 0 ? 0 * x[e] : x[e] / pivot;  // what is no number stays none
  }
  for (int k = size() - 4; k >= 0; k -= 4) {
    const int end = ends[static_cast<std::size_t>(k / 4)];
    const double *const u0 = row(k), *const u1 = row(k + 1), *const u2 = row(k + 2), *const u3 = row(k + 3);
    double y0 = x[k], y1 = x[k + 1], y2 = x[k + 2], y3 = x[k + 3];
    for (int c = k + 4; c < end; ++c) {
      y0 -= u0[c] * x[c];
      y1 -= u1[c] * x[c];
      y2 -= u2[c] * x[c];
      y3 -= u3[c] * x[c];
    }
    y2 -= u2[k + 3] * y3;
    y1 -= u1[k + 2] * y2 + u1[k + 3] * y3;
    y0 -= u0[k + 1] * y1 + u0[k + 2] * y2 + u0[k + 3] * y3;
    x[k] = y0, x[k + 1] = y1, x[k + 2] = y2, x[k + 3] = y3;
  }
  return rest;
}
