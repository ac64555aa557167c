#include <cmath>
#include <utility>

#include "surface/lakbalance.h"

using Interface = Lak::Interface;
using Lake = Lak::Lake;

namespace {

FollowingLevel::Face follow(const Interface& f, const Lake& lake, double weight, const Lak& lak) {
  const auto through = [&](const Interface& face) { return seepage(face, lake.LAKSTAGE, lake, weight, lak); };
  const Inflow q = through(f);
  const double pressing = weightedStage(lake.LAKSTAGE, lake, weight), e = 1e-5;
  FollowingLevel::Face face{.cell = f.ground, .side = sideOf(f), .inMatrix = q.slope};
  if ((f.isBed() ? lake.LAKSTAGE : pressing) > f.bottom) face.byLevel = weight * f.C;
  if ((f.isBed() ? lake.LAKSTGOLD : pressing) > f.bottom) face.byOldLevel = (1 - weight) * f.C;
  if (f.ground == f.cell) {  // a rising head can reach more of the lakebed
    const double more = (through(withHead(f, f.h + e)).slope - through(withHead(f, f.h - e)).slope) / (2 * e);
    face.byHead = q.slope - (more != 0 ? more * f.seepage / q.slope : 0);
  }
  const bool alongRow = f.type == Lak::COLUMN_BEFORE || f.type == Lak::NEXT_COLUMN;
  Conductivities& K = face.byConductivity;
  (f.isBed() ? K.fromAbove : alongRow ? K.alongRow : K.alongColumn) = f.seepage * f.inAquifer;
  return face;
}

// Adds a lake to those that stand at a level. While water runs over its sill it stays there, and only brings what it gets.
void join(int number, bool stays, const Lak& lak, const Sfr* sfr, const Time& time, FollowingLevel& level) {
  const Lake& lake = lak.lakes[number];
  const double weight = lak.weight(time);
  for (const int i : lake.interfaces) {
    const Interface& f = lak.interfaces[i];
    if (!(f.C > 0)) continue;
    FollowingLevel::Face& face = level.faces.emplace_back(follow(f, lake, weight, lak));
    if (stays) face.byLevel = 0;
    if (!time.steady()) level.byOldLevel -= face.byOldLevel;
  }
  if (stays) return;
  level.lakes.push_back(number);
  level.stiffness += LakeBalance(lake, lak, sfr, time).at(lake.LAKSTAGE).slope;
  if (!time.steady()) level.byOldLevel += waterAt(lake.LAKSTGOLD, lake, weight, lak).area / time.DELT;
  if (lake.isDry() || lake.violations > 0) level.stiffness = INFINITY;
  for (const int s : lake.LAKSEGOUT)
    if (const Sfr::Segment& outlet = sfr->segments[s]; outlet.LAKSPECOUT == 0)
      level.outlets.push_back({s, lakeOutflow(*sfr, outlet, lake.LAKSTAGE).slope});
}

// Where the water goes that runs over the sill of a lake: to the center lake, or from that to the one that is being filled.
int receiverOf(int number, const Lak& lak) {
  for (const Lak::System& system : lak.systems)
    for (const Lak::System::Sublake& s : system.sublakes) {
      if (s.lake == number) return lak.lakes[system.center].level;
      if (system.center == number && lak.lakes[s.lake].spilled > 0) return lak.lakes[s.lake].level;
    }
  return 0;
}

}  // namespace

std::vector<FollowingLevel> followingLevels(Lak& lak, const Sfr* sfr, const Grid& grid, const Time& time, const Flow& flow) {
  std::vector<FollowingLevel> levels;
  lookAtAquifer(lak, grid, flow);
  for (int n = 1; n <= lak.NLAKES; ++n) {
    FollowingLevel level;
    for (int m = 1; m <= lak.NLAKES; ++m) {
      const Lake& lake = lak.lakes[m];
      if (!lake.exists() || lake.share < 1) continue;  // a dry lake gives what it gets
      const bool stays = lake.level == 0;
      if ((stays ? receiverOf(m, lak) : lake.level) == n) join(m, stays, lak, sfr, time, level);
    }
    if (level.lakes.empty()) continue;
    if (!(level.stiffness > 0)) level.stiffness = INFINITY;
    levels.push_back(std::move(level));
  }
  return levels;
}

void levelOutChanges(const Lak& lak, std::vector<double>& changes) {
  for (const Lak::System& system : lak.systems) {
    const Lake& center = lak.lakes[system.center];
    if (center.rates.fromLakes == 0) continue;
    std::vector<int> level;
    double volume = 0, area = 0;
    const auto add = [&](int number) {
      const Lake& lake = lak.lakes[number];
      const double A = waterAt(lake.LAKSTAGE, lake, 1, lak).area;
      volume += A * std::exchange(changes[number], 0);
      if (std::abs(lake.LAKSTAGE - center.LAKSTAGE) > 1e-9) return;  // it stands at its sill
      area += A;
      level.push_back(number);
    };
    add(system.center);
    for (const Lak::System::Sublake& s : system.sublakes)
      if (lak.lakes[s.lake].rates.fromLakes != 0) add(s.lake);
    for (const int number : level) changes[number] = volume / area;
  }
}
