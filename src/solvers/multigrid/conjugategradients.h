#pragma once
#include <cmath>

#include "records/units.h"
#include "solvers/multigrid/vectors.h"

// Conjugate gradients for A·x = b, with any A and any preconditioner M.
struct MGPCG {
  int limit = 100;           // iterations at the most
  double tolerance = 1e-10;  // largest norm of the residual that counts as solved
  bool print = true;         // a line on unit IOUT for each iteration
  int IOUT = 0;
  bool zeroStart = true;  // x begins with 0, and b becomes the residual; otherwise x is a guess, and b stays as it is

  double norm = 0;  // of the residual that was left in the end

  MGVECTOR p, z;      // direction; M⁻¹·r, then A·p
  MGVECTOR residual;  // only for a guess

  MGPCG() = default;
  explicit MGPCG(const MGDIMS& dims, bool zeroStart = true) : zeroStart(zeroStart), p(dims), z(dims) {
    if (!zeroStart) residual = MGVECTOR(dims);
  }
};

void GMGITERPRINT(int IOUT, int iteration, double norm, double factor, Units& units);

// Returns the number of iterations. apply(y, x) makes y = A·x, precondition(z, r) an approximate solution of A·z = r.
template <class Apply, class Precondition>
int MGPCGSOLVE(MGVECTOR& x, MGVECTOR& b, MGPCG& cg, Apply apply, Precondition precondition, Units& units) {
  MGVECTOR &r = cg.zeroStart ? b : cg.residual, &p = cg.p, &z = cg.z;
  if (cg.zeroStart) {
    MGVECZERO(x);
  } else {
    apply(r, x);
    MGVECRSUB(r, b);
  }
  double rr = MGVECDOT(r, r), rz = 0;
  if (cg.print) GMGITERPRINT(cg.IOUT, 0, std::sqrt(rr), 1, units);
  int k = 0;
  while (rr > 0 && (k == 0 || (rr > cg.tolerance * cg.tolerance && k < cg.limit))) {
    precondition(z, r);
    const double before = rz;
    rz = MGVECDOT(r, z);
    if (k == 0)
      MGVECCOPY(p, z);
    else
      MGVECXPAY(p, rz / before, z);
    apply(z, p);
    const double alpha = rz / MGVECDOT(p, z);
    MGVECAXPY(x, alpha, p);
    MGVECAXPY(r, -alpha, z);
    const double previous = rr;
    rr = MGVECDOT(r, r);
    ++k;
    if (cg.print) GMGITERPRINT(cg.IOUT, k, std::sqrt(rr), std::sqrt(rr / previous), units);
  }
  cg.norm = std::sqrt(rr);
  return k;
}
