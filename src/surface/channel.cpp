/*
 * Turns a depth of water into flow, width and wetted perimeter. waterAt picks the rule by ICALC;
 * for an eight-point section it adds the depth to the lowest point and lets SGWF1SFR2XSAREA cut
 * the seven pieces of bed at that level, with separate roughness for banks and channel.
 * SGWF1SFR2XSCELLS calls the same function at rising levels to share out the perimeter.
 */
#include "surface/channel.h"

#include <algorithm>
#include <cmath>

namespace {

// A part of a cross section that has a roughness of its own.
struct Subsection {
  double area = 0, perimeter = 0, width = 0;
  double flow(double K, double n) const {
    return perimeter > 0 ? K / n * area * std::pow(area / perimeter, 2. / 3) : 0;
  }
};

// Adds the straight piece of bed between two points, as far as it lies below the level.
void addPanel(double x1, double z1, double x2, double z2, double level, Subsection& part) {
  // With the lower end first, one cut is enough. From (0, 2) to (4, 0) at level 1 the ends swap,
  // x2 becomes 2, and the piece adds width 2 and area 1.
  if (z1 > z2) std::swap(z1, z2), std::swap(x1, x2);
  if (z1 >= level) return;
  if (z2 >= level) {
    x2 = x1 + (x2 - x1) * (level - z1) / (z2 - z1);
    z2 = level;
  }
  const double width = std::abs(x2 - x1);
  part.width += width;
  part.area += width * (level - (z1 + z2) / 2);
  part.perimeter += std::hypot(x2 - x1, z2 - z1);
}

// The quantity y that belongs to x on a line through two points, both on logarithmic axes.
double logLine(double x, double x1, double x2, double y1, double y2) {
  return y1 * std::pow(y2 / y1, std::log(x / x1) / std::log(x2 / x1));
}

Channel::Water waterOfTable(double depth, const std::vector<Channel::Point>& table) {
  const Channel::Point& first = table.front();
  if (depth <= first.depth) {
    const double part = depth / first.depth;
    return {.flow = part * first.flow, .width = first.width};
  }
  // The depth is above that of the first point here, so the point found is a later one and above -
  // 1 exists.
  auto above = std::ranges::find_if(table, [&](const Channel::Point& p) { return p.depth >= depth; });
  auto below = above - 1;
  if (above == table.end()) below = table.begin(), above = table.end() - 1;  // beyond the table it goes on as a whole
  return {.flow = logLine(depth, below->depth, above->depth, below->flow, above->flow),
          .width = logLine(depth, below->depth, above->depth, below->width, above->width)};
}

}  // namespace

Channel::Water SGWF1SFR2XSAREA(double level, const Channel& c, double K) {
  Subsection left, channel, right;
  for (std::size_t n = 0; n < 7; ++n)
    addPanel(c.X[n], c.Z[n], c.X[n + 1], c.Z[n + 1], level, n < 2 ? left : n < 5 ? channel : right);
  return {.flow = left.flow(K, c.ROUGHBANK) + channel.flow(K, c.ROUGHCHAN) + right.flow(K, c.ROUGHBANK),
          .width = left.width + channel.width + right.width,
          .perimeter = left.perimeter + channel.perimeter + right.perimeter};
}

Channel::Water waterAt(double depth, const Channel& c, double K, double WIDTH) {
  // ICALC 0 and 1 go on, as their given width holds without water too.
  if (depth <= 0 && c.ICALC > 1) return {};
  Channel::Water water{.width = WIDTH};
  switch (c.ICALC) {
    case 1: water.flow = K / c.ROUGHCHAN * WIDTH * depth * std::cbrt(depth * depth); break;
    case 2: return SGWF1SFR2XSAREA(std::ranges::min(c.Z) + depth, c, K);
    case 3:
      // Solves depth = CDPTH · flow^FDPTH for the flow, which the width needs next. Depth 0.6 with
      // CDPTH 0.3 and FDPTH 0.5 gives 2² = 4.
      water.flow = std::pow(depth / c.CDPTH, 1 / c.FDPTH);
      water.width = c.AWDTH * std::pow(water.flow, c.BWDTH);
      break;
    case 4: water = waterOfTable(depth, c.table); break;
  }
  water.perimeter = water.width;
  return water;
}

double widthOfDryBed(const Channel& c, double WIDTH) {
  switch (c.ICALC) {
    case 2: return double{c.X[5]} - c.X[2];
    case 3: return 10;
    case 4: return c.table.front().width + 0.5 * c.table.back().width;
    default: return WIDTH;
  }
}

std::vector<double> SGWF1SFR2XSCELLS(const Channel& c, int NUZCELLS) {
  const auto [lowest, highest] = std::ranges::minmax(c.Z);
  std::vector<double> widths;
  double below = 0;
  for (int n = 1; n <= NUZCELLS; ++n) {
    const double level = lowest + (double{highest} - lowest) * n / NUZCELLS;
    // A step gets the growth of the perimeter since the level below, so the widths add up to the
    // perimeter at the highest point. K is 1 because the flow is not used.
    const double perimeter = SGWF1SFR2XSAREA(level, c, 1).perimeter;
    widths.push_back(perimeter - below);
    below = perimeter;
  }
  return widths;
}
