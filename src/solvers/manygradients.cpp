/*
 * Improves up to four systems that share a matrix, with one number per system in each vector
 * entry. solve() makes the pivots and residuals, then goes over the grid twice in an iteration.
 * Forwards, advance() applies the last step and begins the preconditioning; backwards,
 * substituteBackward() ends it and renews the direction p, which multiply() multiplies by the
 * matrix. In these sweeps w holds A·p, then the half-done and then the finished preconditioned
 * residual, so their order can't change.
 */
#include "solvers/manygradients.h"

#include <cmath>

#include "solvers/gradients.h"
#include "solvers/wide.h"

bool ManyGradients::worthwhile() {
#if defined(__x86_64__) && defined(__gnu_linux__) && !defined(__clang__)
  return __builtin_cpu_supports("avx2");
#else
  return false;
#endif
}

ManyGradients::ManyGradients(const Grid& grid, double RELAXFAC)
    : Slabs(grid, LANES / 2), RELAXFAC(RELAXFAC), PIVOT(grid.cells<double>()) {
  Stored** const vectors[] = {&h, &r, &p, &w};
  for (int i = 0; i < 4; ++i) {
    // Room for a plane of vectors at both ends: 3 layers of 100 cells take 500 vectors or 2000
    // doubles, and h[0] begins at double 400. The sweeps read there at n - plane and n + plane.
    memory[i].resize(LANES * (static_cast<std::size_t>(nodes) + 2 * static_cast<std::size_t>(plane)));
    *vectors[i] = reinterpret_cast<Stored*>(memory[i].data()) + plane;
  }
}

void ManyGradients::factor(const Flow& flow) {
  for (int n = 0; n < nodes; ++n) {
    // A pivot of 0 drops the cell from later pivots and from both substitutions, so its direction
    // stays 0 and its head doesn't move. The order must ascend, as a pivot needs those before it.
    PIVOT[n] = 0;
    if (flow.IBOUND[n] <= 0) continue;
    const Elimination e(n, *this, RELAXFAC, flow);
    PIVOT[n] =
        1 / (e.diagonal - e.fromLayer * PIVOT[n - plane] - e.fromRow * PIVOT[n - NCOL] - e.fromColumn * PIVOT[n - 1]);
  }
}

void ManyGradients::findResiduals(std::span<const System> systems, const Flow& flow) {
  for (int n = 0; n < nodes; ++n) {
    // Lanes without a system stay 0. Old values in p and w must go, too: the first step is 0, but
    // 0 times a leftover NaN is a NaN.
    h[n] = r[n] = p[n] = w[n] = Lanes{};
    for (std::size_t m = 0; m < systems.size(); ++m) {
      const Cells<double>& x = systems[m].unknown;
      const auto from = [&](Real C, int other) { return C * (x[other] - x[n]); };
      h[n][m] = x[n];
      if (flow.IBOUND[n] <= 0) continue;
      r[n][m] = systems[m].rightSide[n] - flow.HCOEF[n] * x[n] -
                from(flow.CONDROW[n], n + 1) - from(flow.CONDROW[n - 1], n - 1) -
                from(flow.CONDCOL[n], n + NCOL) - from(flow.CONDCOL[n - NCOL], n - NCOL) -
                from(flow.CONDVERT[n], n + plane) - from(flow.CONDVERT[n - plane], n - plane);
    }
  }
}

void ManyGradients::solve(std::span<const System> systems, int iterations, const Flow& flow) {
  factor(flow);
  findResiduals(systems, flow);
  std::vector<int> given;
  for (int n = 0; n < nodes; ++n)
    if (flow.IBOUND[n] < 0) given.push_back(n);

  Lanes alpha{}, rz{};
  bool closed[LANES] = {};
  for (int k = 0; k <= iterations; ++k) {
    Sums sums;
    for (int slab = 0; slab < slabs; ++slab) forRows(slab, [&](int n) { advance(n, alpha, flow, sums); });
    bool all = k > 0;
    for (std::size_t m = 0; m < systems.size(); ++m) {
      // sums.change is the largest |p| of the direction just applied. With a step of 0.5 and 0.02
      // there, no unknown has moved by more than 0.01.
      const double change = std::abs(alpha[m] * sums.change[m]);
      closed[m] |= k > 0 && change <= systems[m].HCLOSE && sums.residual[m] <= systems[m].RCLOSE;
      all &= closed[m];
    }
    if (all || !std::isfinite(sums.rz[0] + sums.rz[1] + sums.rz[2] + sums.rz[3])) break;

    Lanes beta{}, pw{};
    for (int m = 0; m < LANES; ++m) beta[m] = rz[m] != 0 ? sums.rz[m] / rz[m] : 0;
    rz = sums.rz;
    // multiply() overwrites the w that the substitution in the slab before still reads, and needs
    // that slab's new p. So it stays one slab behind: with three slabs, substitute 2, substitute
    // 1, multiply 2, substitute 0, multiply 1, multiply 0.
    for (int slab = slabs - 1; slab >= -1; --slab) {
      if (slab >= 0) forRowsBackwards(slab, [&](int n) { substituteBackward(n, beta, flow); });
      if (slab + 1 < slabs) forRowsBackwards(slab + 1, [&](int n) { multiply(n, flow, pw); });
    }
    // Fixed heads get a product from their neighbours' directions; it would move their residuals
    // away from 0.
    for (const int n : given) w[n] = Lanes{};
    // A step of 0 freezes a closed system while the others go on.
    for (int m = 0; m < LANES; ++m) alpha[m] = !closed[m] && pw[m] != 0 ? rz[m] / pw[m] : 0;
  }
  for (std::size_t m = 0; m < systems.size(); ++m)
    if (closed[m])
      for (int n = 0; n < nodes; ++n) systems[m].unknown[n] = h[n][m];
}

ALSO_WIDE void ManyGradients::advance(int n, const Lanes& alpha, const Flow& flow, Sums& sums) {
  const double* d = &PIVOT[n];
  const Real *column = &flow.CONDROW[n - 1], *row = &flow.CONDCOL[n - NCOL], *layer = &flow.CONDVERT[n - plane];
  Stored *hn = h + n, *rn = r + n, *wn = w + n;
  const Stored* pn = p + n;
  const Lanes step = alpha;
  Lanes last{}, rz = sums.rz, change = sums.change, residual = sums.residual;
  for (int j = 0; j < NCOL; ++j) {
    hn[j] += step * pn[j];
    const Lanes rest = rn[j] - step * wn[j], way = pn[j], size = way < 0 ? -way : way, left = rest < 0 ? -rest : rest;
    rn[j] = rest;
    change = change > size ? change : size;
    residual = residual > left ? residual : left;
    const Lanes s = rest - double{row[j]} * wn[j - NCOL] - double{layer[j]} * wn[j - plane];
    const Lanes x = s * d[j] - (column[j] * d[j]) * last;
    // The bracket is D·x, so r·M⁻¹·r is known before the backward sweep: with D = -4 and a bracket
    // of 2, x is -0.5 and adds -1.
    rz += x * (s - double{column[j]} * last);
    wn[j] = last = x;
  }
  sums.rz = rz, sums.change = change, sums.residual = residual;
}

ALSO_WIDE void ManyGradients::substituteBackward(int n, const Lanes& beta, const Flow& flow) {
  const double* d = &PIVOT[n];
  const Real *column = &flow.CONDROW[n], *row = &flow.CONDCOL[n], *layer = &flow.CONDVERT[n];
  Stored *z = w + n, *pn = p + n;
  const Lanes b = beta;
  Lanes last{};
  for (int j = NCOL - 1; j >= 0; --j) {
    last = z[j] - (double{row[j]} * z[j + NCOL] + double{layer[j]} * z[j + plane]) * d[j] - (column[j] * d[j]) * last;
    z[j] = last;
    pn[j] = last + b * pn[j];
  }
}

ALSO_WIDE void ManyGradients::multiply(int n, const Flow& flow, Lanes& pw) {
  const Stored* x = p + n;
  Stored* wn = w + n;
  Lanes sum = pw;
  const double* own = &flow.HCOEF[n];
  const Real *column = &flow.CONDROW[n], *row = &flow.CONDCOL[n], *layer = &flow.CONDVERT[n];
  const Real *lastRow = row - NCOL, *lastLayer = layer - plane;
  for (int j = NCOL - 1; j >= 0; --j) {
    // The leading 0. makes the conductances add up in double, even if Real is narrower.
    const double diagonal = own[j] - (0. + column[j] + column[j - 1] + row[j] + lastRow[j] + layer[j] + lastLayer[j]);
    const Lanes y = diagonal * x[j] + double{column[j]} * x[j + 1] + double{column[j - 1]} * x[j - 1] +
                    double{row[j]} * x[j + NCOL] + double{lastRow[j]} * x[j - NCOL] +
                    double{layer[j]} * x[j + plane] + double{lastLayer[j]} * x[j - plane];
    wn[j] = y;
    sum += y * x[j];
  }
  pw = sum;
}
