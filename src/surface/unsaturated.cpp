#include "surface/unsaturated.h"

#include <algorithm>
#include <cmath>

double Soil::flux(double theta) const {
  return theta > THRES ? KS * std::pow((theta - THRES) / (THSAT - THRES), BCEPS) : 0;
}
double Soil::theta(double flux) const {
  return flux > 0 ? THRES + (THSAT - THRES) * std::pow(flux / KS, 1 / BCEPS) : THRES;
}

Waves evenGround(double thickness, double theta, const Soil& soil) {
  return {{.depth = thickness, .theta = theta, .flux = soil.flux(theta)}};
}

double storedWater(const Waves& waves, const Soil& soil) {
  double sum = 0;
  for (std::size_t j = 0; j < waves.size(); ++j) {
    const double end = j + 1 < waves.size() ? waves[j + 1].depth : 0;
    sum += (waves[j].theta - soil.THRES) * (waves[j].depth - end);
  }
  return sum;
}

double meanTheta(const Waves& waves, double from, double to) {
  double sum = 0;
  for (std::size_t j = 0; j < waves.size(); ++j) {
    const double upper = std::max(from, j + 1 < waves.size() ? waves[j + 1].depth : 0);
    sum += waves[j].theta * std::max(std::min(to, waves[j].depth) - upper, 0.);
  }
  return to > from ? sum / (to - from) : waves.back().theta;
}

namespace {

// A front keeps the balance of water: what its jump of water content takes up is the jump of the flux.
double frontSpeed(const Wave& above, const Wave& below) {
  return (above.flux - below.flux) / (above.theta - below.theta);
}

constexpr double sameTheta = 1e-12;

void addFront(Waves& waves, double theta, double flux) {
  if (std::abs(theta - waves.back().theta) < sameTheta) return;
  Wave front{.depth = 0, .theta = theta, .flux = flux};
  front.speed = frontSpeed(front, waves.back());
  waves.push_back(front);
}

// Where the infiltration falls, the wettest ground drains first, and the fall is drawn out longer and longer. It is cut
// into steps that grow with its depth. The first of the NTRAILWAVES waves marks where it begins and has no step.
void TRAILWAVE(Waves& waves, const Soil& soil, double infiltration, int NTRAILWAVES) {
  const double theta = waves.back().theta, fall = theta - soil.theta(infiltration);
  const double parts = 0.5 * NTRAILWAVES * (NTRAILWAVES + 1) - 1;
  for (int n = 2; n < NTRAILWAVES; ++n) {
    const double fallen = theta - fall * (0.5 * n * (n + 1) - 1) / parts;
    addFront(waves, fallen, soil.flux(fallen));
  }
  addFront(waves, theta - fall, infiltration);
}

// Front j has come to the one below it. What was between them is gone.
void mergeFronts(Waves& waves, std::size_t j) {
  const auto at = waves.begin() + static_cast<std::ptrdiff_t>(j);
  if (j == 1) {  // the water table
    at->depth = waves.front().depth;
    at->speed = 0;
  } else if (std::abs(at->theta - waves[j - 2].theta) < sameTheta) {
    waves.erase(at - 1, at + 1);
    return;
  } else {
    at->speed = frontSpeed(*at, waves[j - 2]);
  }
  waves.erase(at - 1);
}

// Moves all fronts through the time DELT, from one meeting to the next.
double UZWAVEMOVE(Waves& waves, double DELT) {
  double drained = 0;
  for (double left = DELT; left > 0;) {
    double dt = left;
    std::size_t met = 0;
    for (std::size_t j = 1; j < waves.size(); ++j) {
      const double closing = waves[j].speed - waves[j - 1].speed;
      if (closing <= 0) continue;
      const double t = std::max((waves[j - 1].depth - waves[j].depth) / closing, 0.);
      if (t < dt) dt = t, met = j;
    }
    drained += waves.front().flux * dt;
    for (Wave& w : waves) w.depth += w.speed * dt;
    left -= dt;
    if (met == 0) break;
    mergeFronts(waves, met);
  }
  return drained;
}

// The water table fell: it leaves drained ground behind.
void lower(Waves& waves, double thickness, const Soil& soil) {
  Wave& last = waves.front();
  if (last.theta - soil.THRES < sameTheta) {
    last.depth = thickness;
    return;
  }
  const Wave drained{.depth = thickness, .theta = soil.THRES, .flux = 0};
  last.speed = frontSpeed(last, drained);
  waves.insert(waves.begin(), drained);
}

// The water table rose: it takes the water that it meets. Returns that.
double raise(Waves& waves, double thickness, const Soil& soil) {
  const double before = storedWater(waves, soil);
  const auto above = std::find_if(waves.begin() + 1, waves.end(), [&](const Wave& w) { return w.depth < thickness; });
  waves.erase(waves.begin(), above - 1);
  waves.front().depth = thickness;
  waves.front().speed = 0;
  if (thickness <= 0) waves = evenGround(0, soil.THRES, soil);
  return before - storedWater(waves, soil);
}

}  // namespace

double UZFLOW(Waves& waves, const Soil& soil, double infiltration, double thickness, double DELT, int NTRAILWAVES) {
  const double before = waves.front().depth;
  if (thickness > before) lower(waves, thickness, soil);
  const double change = infiltration - waves.back().flux, unchanged = 1e-9 * soil.KS;
  if (change > unchanged) addFront(waves, soil.theta(infiltration), infiltration);
  if (change < -unchanged) TRAILWAVE(waves, soil, infiltration, NTRAILWAVES);
  double drained = UZWAVEMOVE(waves, DELT);
  if (thickness < before) drained += raise(waves, thickness, soil);
  return drained;
}
