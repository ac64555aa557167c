/*
 * Clears, applies and prints the matrix of a level, whose rows MgRows works out from conductances
 * and storage.
 */
#include "solvers/multigrid/matrix.h"

#include <cstdio>

void MGMATZERO(MGMATRIX& A) {
  A.toColumn.fill(0), A.toRow.fill(0), A.toLayer.fill(0);
  A.storage.fill(0);
  A.active.fill(0);
}

// y must not be x: the product for cell n still reads x at the cells before it, which would be
// overwritten by then. In MGRESIDUAL the same holds for r and x, while r may be b.
void MGMATAPPLY(MGVECTOR& y, const MGVECTOR& x, const MGMATRIX& A) {
  const MgRows rows(A);
  for (int n = 0; n < y.size(); ++n) y[n] = rows.product(x.values.data(), n);
}

void MGRESIDUAL(MGVECTOR& r, const MGVECTOR& b, const MGVECTOR& x, const MGMATRIX& A) {
  const MgRows rows(A);
  for (int n = 0; n < r.size(); ++n) r[n] = b[n] - rows.product(x.values.data(), n);
}

void MGMATPRINT(std::ostream& out, const MGMATRIX& A) {
  const auto [columns, rows, layers] = A.dims;
  const auto print = [&](int n, int m, double value) {
    char text[48];
    std::snprintf(text, sizeof text, "%8d %8d %13.6e\n", n, m, value);
    out << text;
  };
  for (int k = 0; k < layers; ++k)
    for (int i = 0; i < rows; ++i)
      for (int j = 0; j < columns; ++j) {
        const int row = columns, layer = A.dims.plane(), n = k * layer + i * row + j;
        // Subtracting from 0.0 prints a missing conductance as 0, where a plain minus would give
        // -0.
        if (k > 0) print(n, n - layer, 0.0 - A.toLayer[n - layer]);
        if (i > 0) print(n, n - row, 0.0 - A.toRow[n - row]);
        if (j > 0) print(n, n - 1, 0.0 - A.toColumn[n - 1]);
        // Inactive cells show 0, although their storage is 1.
        print(n, n, A.active[n] ? A.diagonal(n) : 0);
        if (j + 1 < columns) print(n, n + 1, 0.0 - A.toColumn[n]);
        if (i + 1 < rows) print(n, n + row, 0.0 - A.toRow[n]);
        if (k + 1 < layers) print(n, n + layer, 0.0 - A.toLayer[n]);
      }
}
