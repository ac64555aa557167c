#include "surface/sfrreach.h"

#include <cmath>

#include "surface/sfrground.h"

using Reach = Sfr::Reach;
using Segment = Sfr::Segment;

Below lookBelow(Reach& r, const Sfr& sfr, const Grid& grid, const Time& time, const Flow& flow) {
  r.ground = groundCell(r, grid, flow);
  Below b{.h = flow.HNEW[r.ground], .leaks = flow.IBOUND[r.ground] > 0};
  b.unsaturated = b.leaks && !r.subcells.empty() && b.h < r.bottom();
  if (!b.unsaturated) return b;
  double area = 0;
  for (const Reach::Subcell& c : r.subcells) {
    area += r.length * c.width;
    b.before += r.length * c.width * c.infiltration;
  }
  b.capacity = area * r.soil.KS;
  b.unchanged = 5e-8 * b.capacity;
  if (!time.steady() && !hasRoomForWaves(r, sfr)) b.capacity = b.before = 0;
  return b;
}

namespace {

// Through the bed, as if the stream carried enough.
Inflow seepage(const Reach& r, const Below& b) {
  if (!b.leaks) return {};
  const Inflow q = throughBed(r.conductance, r.stage, r.bottom(), b.h);
  if (!b.unsaturated) return q;
  const double rate = std::min(q.rate, b.capacity);
  return {.rate = std::abs(rate - b.before) <= b.unchanged ? b.before : rate};
}

// Each reach gets its part of the runoff into the segment.
double runoffInto(const Reach& r, const Segment& s) {
  return s.QRUNOFF != 0 ? s.QRUNOFF * (r.length / s.length) : 0;
}

// Rain falls there, and water evaporates. A dry bed catches rain on all its width, and can be much narrower as soon as it is wet. Where the
// ground lives on that rain, no heads may fit to either: then the first water that comes takes the place of as much rain.
double openArea(const Reach& r, const Segment& s) {
  const double area = r.length * r.width, rain = double{s.QPPTSTREAM} - s.QETSTREAM;
  if (!r.drying.isEndless() || rain <= 0) return area;
  return std::max(area, r.length * widthOfDryBed(s.channel, r.WIDTH) - r.inflow / rain);
}

Inflow share(const Inflow& wanted, Reach& r, const Segment& s, const Below& b) {
  const double area = openArea(r, s), runoff = runoffInto(r, s);
  const double leakage = wanted.at(b.h);
  r.precipitation = s.QPPTSTREAM * area;
  const double supply = r.inflow + r.precipitation + std::max(runoff, 0.) + std::max(-leakage, 0.);
  r.evaporation = std::min(s.QETSTREAM * area, supply);
  r.runoff = std::max(runoff, r.evaporation - supply);
  const double available = r.inflow + r.runoff + r.precipitation - r.evaporation;
  const bool fallsShort = leakage > std::max(available, 0.);  // never of what comes out of the ground, whatever rounding says
  r.leakage = fallsShort ? available : leakage;
  r.outflow = std::max(available - r.leakage, 0.);
  return fallsShort ? Inflow{.rate = available} : wanted;
}

}  // namespace

Inflow shareWater(Reach& r, const Segment& s, const Below& b) { return share(seepage(r, b), r, s, b); }

void shareWaterAtLast(Reach& r, const Segment& s, const Below& b) {
  share(r.lost.slope > 0 && b.leaks && !b.unsaturated ? r.lost : seepage(r, b), r, s, b);
}

namespace {

// How exactly the leakage is found. DLEAK is a length. As a flow it may be next to nothing or a whole brook, as the units have
// it, and heads never come to rest while the leakage jumps by so much. So it is found to a tiny part of what flows in the reach.
double leakageError(double DLEAK, double inflow, double leakage) {
  return std::min(DLEAK, 1e-9 * (inflow + std::abs(leakage)));
}

// A depth that was tried: its logarithm, since depths can lie far from each other, and what flows beyond what comes.
struct Trial { double y, beyond, depth, leakage; };

// Finds the depth at which nothing flows beyond what comes, with `tried`, which tries one. From b on it looks for a place on
// the other side, with a first step of `step`. Then a parabola through three places tells where to look next as long as they
// bend little, otherwise the middle (Chandrupatla's method). Both sides have to come close, in depth and leakage.
template <class Try>
Search crossing(Try tried, Trial b, double step, double inflow, double DLEAK) {
  Trial a = b;
  for (; (b.beyond > 0) == (a.beyond > 0); step = std::clamp(4 * step, 0.01, 3.)) {
    a = b;
    b = tried(a.y + (a.beyond > 0 ? -step : step));
    if (b.y < -70) return {};                                         // it runs dry
    if (!(b.y < 70)) return {.closed = false, .step = b.depth - a.depth};  // a bed without room, or no number
  }
  Search s{.step = b.depth - a.depth};
  Trial c = a;
  double part = b.beyond / (b.beyond - a.beyond);  // of the way from b to a
  for (int pass = 1; pass <= 100; ++pass) {
    c = b;
    b = tried(b.y + part * (a.y - b.y));
    if ((b.beyond > 0) != (c.beyond > 0)) std::swap(a, c);
    s.previous = s.step, s.step = b.depth - a.depth;
    const double way = std::abs(a.y - b.y), error = leakageError(DLEAK, inflow, b.leakage);
    const double apart = std::max(std::abs(s.step) / DLEAK, std::abs(a.leakage - b.leakage) / error);  // in errors
    if (b.beyond == 0 || apart <= 1 || way < 1e-15 * (1 + std::abs(b.y))) return s;
    const double xi = (b.y - a.y) / (c.y - a.y), phi = (b.beyond - a.beyond) / (c.beyond - a.beyond);
    const bool straight = phi * phi < xi && (1 - phi) * (1 - phi) < 1 - xi;
    const double ba = b.beyond / (a.beyond - b.beyond), bc = b.beyond / (c.beyond - b.beyond);
    part = !straight ? 0.5
                     : ba * c.beyond / (a.beyond - c.beyond) +
                           (c.y - b.y) / (a.y - b.y) * bc * a.beyond / (c.beyond - a.beyond);
    const double least = std::min(std::max(1 / apart, 1e-15 / way) / 2, 0.5);
    part = std::clamp(part, least, 1 - least);
  }
  s.closed = false;
  return s;
}

void fill(Reach& r, double depth, double width, double perimeter) {
  r.depth = depth;
  r.width = width;
  r.stage = r.top + depth;
  r.conductance = r.K * r.length * perimeter / r.thickness;
}

// Most reaches are wide channels that carry enough for all that is taken from them. Then
//
//   Manning's flow = inflow + (runoff + precipitation − evaporation − leakage) / 2.
//
// The leakage is a straight line, and the flow the fifth power of the depth's cube root y, which Newton's method finds from
// that of the last iteration. False where it isn't so.
bool findWideStage(Reach& r, const Segment& s, const Below& below, double K, double DLEAK) {
  if (below.unsaturated || r.stage <= r.top) return false;
  const double M = K / s.channel.ROUGHCHAN * r.WIDTH, bed = r.K * r.length * r.WIDTH / r.thickness;
  const double C = below.leaks ? bed : 0, level = std::max(below.h, r.bottom()) - r.top;
  const double runoff = runoffInto(r, s), rain = (double{s.QPPTSTREAM} - s.QETSTREAM) * r.length * r.WIDTH;
  const double mean = r.inflow + (std::max(runoff, 0.) + rain + C * level) / 2;  // but for the leakage of the depth
  double y = r.root;
  for (int pass = 1; pass <= 20; ++pass) {
    const double y2 = y * y, step = (mean - (M * y2 + C / 2) * y2 * y) / ((5 * M * y2 + 1.5 * C) * y2);
    y += step;
    if (!(y > 0)) return false;
    const double depth = y * y * y, leakage = C * (depth - level);
    const double left = 6 * y * step * step;  // what the curve leaves of a step
    if (left > DLEAK || C * left > leakageError(DLEAK, r.inflow, leakage)) continue;
    if (r.inflow + runoff + rain <= leakage) return false;
    r.root = y;
    r.depth = depth, r.width = r.WIDTH, r.stage = r.top + depth, r.conductance = bed;
    return true;
  }
  return false;
}

// The flow that tells the depth: the mean of what comes and what goes. Water that is taken out of a stream (a runoff below 0)
// leaves each reach at its lower end. Taken on the way it could dry up a bed that gets wider with the flow, and with that the
// ground water that comes in: the reach would leap between wet and dry.
double meanFlow(const Reach& r) { return (r.inflow + r.outflow + std::max(-r.runoff, 0.)) / 2; }

// What flows at a depth beyond that.
double excess(Reach& r, const Segment& s, const Below& below, double K, double depth) {
  const Channel::Water water = waterAt(depth, s.channel, K, r.WIDTH);
  fill(r, depth, water.width, water.perimeter);
  shareWater(r, s, below);
  return water.flow - meanFlow(r);
}

double manning(const Reach& r, const Sfr& sfr) { return sfr.MANNCONST * std::sqrt(r.slope); }

// The stage is given where there is water.
void giveStage(Reach& r, const Segment& s) {
  const double rain = double{s.QPPTSTREAM} - s.QETSTREAM, supply = r.inflow + runoffInto(r, s) + rain * r.length * r.WIDTH;
  fill(r, supply > 0 ? r.DEPTH : 0, r.WIDTH, r.WIDTH);
  if (r.drying.isEndless() && supply > 0) fill(r, std::min<double>(r.DEPTH, supply / r.conductance), r.WIDTH, r.WIDTH);
}

// A dry bed catches rain.
void leaveDry(Reach& r, const Channel& c) {
  const double width = widthOfDryBed(c, r.WIDTH);
  fill(r, 0, width, width);
}

}  // namespace

Search findStage(Reach& r, const Segment& s, const Below& below, const Sfr& sfr) {
  const Channel& c = s.channel;
  if (c.ICALC == 0) return giveStage(r, s), Search{};
  const double K = manning(r, sfr);
  if (c.ICALC == 1 && findWideStage(r, s, below, K, sfr.DLEAK)) return {};
  const double guess = r.stage > r.top ? r.stage - r.top : 1;
  // Where a trickle would dry up, more water may still find enough that comes out of the ground.
  constexpr double trickle = 1e-9;
  if (r.inflow <= 0 && excess(r, s, below, K, trickle) >= 0 && (c.ICALC == 1 || !below.leaks || below.h <= r.top))
    return leaveDry(r, c), Search{};
  const auto tried = [&](double y) {
    const double beyond = excess(r, s, below, K, std::exp(y));
    return Trial{y, beyond, r.depth, r.leakage};
  };
  // The flow grows faster than the depth: so far away, in parts of the guess, is the depth that is sought.
  const Trial first = tried(std::log(guess));
  const double spread = std::min(std::abs(first.beyond) / meanFlow(r), 10.);
  const Search search = crossing(tried, first, std::log1p(spread), r.inflow, sfr.DLEAK);
  if (r.depth < 1e-30) {  // all that comes out of the ground is taken out of the last trickle
    excess(r, s, below, K, trickle);
    fill(r, 0, r.width, r.width);
  }
  return search;
}

namespace {

// How what flows beyond what comes grows with the depth, and the leakage.
struct ByDepth { double beyond, leakage; };
ByDepth byDepth(Reach& r, const Segment& s, const Below& below, double bed, const Sfr& sfr) {
  if (s.channel.ICALC == 1) return {.beyond = 5. / 3 * meanFlow(r) / r.depth + bed / 2, .leakage = bed};
  const double depth = r.depth, K = manning(r, sfr), more = 1e-6 * depth;
  const double beyond = excess(r, s, below, K, depth + more), leakage = r.leakage;
  return {.beyond = (beyond - excess(r, s, below, K, depth)) / more, .leakage = (leakage - r.leakage) / more};
}

}  // namespace

// From excess(depth, h) = 0 follows by how much the depth rises with the head, and from that what the leakage does.
Inflow follow(Reach& r, const Segment& s, const Below& below, const Sfr& sfr) {
  const double bed = shareWater(r, s, below).slope;
  Inflow lost{.rate = r.leakage, .slope = bed, .level = below.h};
  if (bed == 0 || s.channel.ICALC == 0 || r.depth <= 0) return lost;
  const ByDepth grows = byDepth(r, s, below, bed, sfr);
  if (grows.beyond > 0) lost.slope = std::clamp(bed - grows.leakage * bed / 2 / grows.beyond, 0., mostSteepness * bed);
  return lost;
}
