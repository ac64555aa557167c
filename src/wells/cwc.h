#pragma once
#include <cmath>
#include <numbers>

// The conductance between a well and the cell that it stands in, CWC: what the well gives to the cell is
// CWC · (water level in the well − head of the cell).
//
// The head of the cell is met at the equivalent radius Ro around the well. From there to the well water loses head
//   A  in the aquifer, ln(Ro/Rw) / (2πT)
//   B  in a skin of the well, or where the loss grows with the flow
//   C  where the water runs fast, and the loss grows more than the flow
// each per unit of flow, so CWC = 1 / (A + B + C).

// Of a cell with the widths DX and DY, in which the well stands at a right angle to both.
inline double equivalentRadius(double DX, double DY, double Kx, double Ky) {
  const double a = std::sqrt(std::sqrt(Ky / Kx)), c = 1 / a;
  return 0.28 * std::hypot(DX * a, DY * c) / (a + c);
}
inline double aquiferLoss(double Ro, double Rw, double T) { return std::log(Ro / Rw) / (2 * std::numbers::pi * T); }
// Of the loss C |Q|^P.
inline double nonlinearLoss(double C, double P, double Q) { return C == 0 ? 0 : C * std::pow(std::abs(Q), P - 1); }
