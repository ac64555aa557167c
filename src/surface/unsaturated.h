#pragma once
#include <vector>

// Water that sinks through unsaturated ground, pulled down by its weight alone. The flux q follows the water content θ,
//
//   q = KS ((θ − THRES) / (THSAT − THRES))^BCEPS,
//
// so wet ground passes water on faster than dry ground does, and a change at the top travels down as a front.
struct Soil {
  double THSAT = 0;  // water content when saturated
  double THRES = 0;  // what remains after the ground has drained
  double BCEPS = 0;  // Brooks-Corey exponent
  double KS = 0;     // vertical conductivity when saturated, length/time
  double flux(double theta) const;
  double theta(double flux) const;
};

// A front, and the even water content that follows it, up to the next front or to the top.
struct Wave {
  double depth;  // of the front below the top
  double theta, flux;
  double speed = 0;
};

// The waves of a piece of ground, the deepest first: that one stands at the water table.
using Waves = std::vector<Wave>;

Waves evenGround(double thickness, double theta, const Soil& soil);
double storedWater(const Waves& waves, const Soil& soil);  // volume over area, without what always remains
double meanTheta(const Waves& waves, double from, double to);  // between two depths

// Lets the infiltration run down for the time DELT, while the water table moves to the depth `thickness`. Returns the
// water that reached it, volume over area. Ground that drains is cut into steps; NTRAILWAVES says how finely.
double UZFLOW(Waves& waves, const Soil& soil, double infiltration, double thickness, double DELT, int NTRAILWAVES);
