#pragma once

// A screen that opens only a part of the aquifer's thickness costs extra head: the water must converge towards it.
//
// The drawdown at such a well is a series over the thickness in the Laplace domain, which the method of Stehfest turns
// back into time. Time grows until the difference to a well that is open to the whole thickness stays the same.

struct PartialScreen {
  double b;           // saturated thickness of the aquifer
  double Kh, Kz;      // its horizontal and vertical hydraulic conductivity
  double Rw;          // radius of the well
  double dtop, dbot;  // depths of the ends of the screen below the top of the saturated aquifer
};

struct PenetrationLoss {
  double perFlow = 0;  // the extra loss of head for each unit of flow
  bool converged = false;
};
PenetrationLoss SGWF1MNW2PP(const PartialScreen& screen);

double UBESSELI0(double x);  // modified Bessel functions
double UBESSELI1(double x);
