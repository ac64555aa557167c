#pragma once
#include <cstdint>
#include <ostream>

#include "solvers/multigrid/vectors.h"
#include "state/real.h"

// The equations of one level, for the changes x that its cells still need:
//
//   (A·x)(n) = storage(n) · x(n) + Σ conductance(n, m) · (x(n) − x(m))     over the neighbours m of cell n
//
// `storage` is all that ties a cell to something other than its neighbours in the equations: storage itself, rivers and
// the like, and conductances to cells whose head is fixed. As everywhere, a conductance is kept at the first cell of a
// pair. Cells without an equation of their own have conductances of 0 and a storage of 1, so their x is their right
// side.
struct MGMATRIX {
  MGDIMS dims;
  Cells<Real> toColumn, toRow, toLayer;  // conductance to the next column, row and layer
  Cells<double> storage;
  Cells<char> active;  // 1 where there is an equation, else 0

  MGMATRIX() = default;
  explicit MGMATRIX(const MGDIMS& dims)
      : dims(dims), toColumn(dims.plane(), dims.layers), toRow(dims.plane(), dims.layers),
        toLayer(dims.plane(), dims.layers), storage(dims.plane(), dims.layers), active(dims.plane(), dims.layers) {}

  double diagonal(int n) const {
    return storage[n] + toColumn[n - 1] + toColumn[n] + toRow[n - dims.columns] + toRow[n] + toLayer[n - dims.plane()] +
           toLayer[n];
  }
};

// The same for loops over all cells.
class MgRows {
 public:
  explicit MgRows(const MGMATRIX& A)
      : row(A.dims.columns), layer(A.dims.plane()), C(A.toColumn.data()), R(A.toRow.data()), L(A.toLayer.data()),
        S(A.storage.data()) {}

  const int row, layer;                     // from a cell to the next row and layer
  const Real *const C, *const R, *const L;  // toColumn, toRow, toLayer
  const double* const S;

  double product(const double* x, int n) const {  // (A·x)(n)
    const double h = x[n];
    return S[n] * h + C[n - 1] * (h - x[n - 1]) + C[n] * (h - x[n + 1]) + R[n - row] * (h - x[n - row]) +
           R[n] * (h - x[n + row]) + L[n - layer] * (h - x[n - layer]) + L[n] * (h - x[n + layer]);
  }
};

void MGMATZERO(MGMATRIX& A);
void MGMATAPPLY(MGVECTOR& y, const MGVECTOR& x, const MGMATRIX& A);                     // y = A·x
void MGRESIDUAL(MGVECTOR& r, const MGVECTOR& b, const MGVECTOR& x, const MGMATRIX& A);  // r = b − A·x

// Every coefficient on a line of its own: row, column, value, both counted from 0.
void MGMATPRINT(std::ostream& out, const MGMATRIX& A);

// The full matrix of any linear operation apply(y, x), column after column, binary: the sizes of y and x, then for each
// entry of x what the operation makes of a 1 there.
template <class Apply>
void MGMATWRITEDENSE(std::ostream& out, Apply apply, const MGDIMS& outDims, const MGDIMS& inDims) {
  MGVECTOR y(outDims), x(inDims);
  for (const std::int32_t size : {y.size(), x.size()}) out.write(reinterpret_cast<const char*>(&size), sizeof size);
  for (int n = 0; n < x.size(); ++n) {
    x[n] = 1;
    apply(y, x);
    x[n] = 0;
    out.write(reinterpret_cast<const char*>(y.values.data()), static_cast<std::streamsize>(sizeof(double)) * y.size());
  }
  out.flush();
}
