#include <cmath>

#include "surface/lakbalance.h"

using Interface = Lak::Interface;
using Lake = Lak::Lake;

namespace {

FollowingLevel::Face follow(const Interface& f, const Lake& lake, double weight, const Lak& lak) {
  const auto through = [&](const Interface& face) { return seepage(face, lake.LAKSTAGE, lake, weight, lak); };
  const Inflow q = through(f);
  const double pressing = weightedStage(lake.LAKSTAGE, lake, weight), e = 1e-5;
  FollowingLevel::Face face{.cell = f.ground, .side = sideOf(f), .lake = f.lake, .inMatrix = q.slope};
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
  double byOldLevel = time.steady() ? 0 : waterAt(lake.LAKSTGOLD, lake, weight, lak).area / time.DELT;
  for (const int i : lake.interfaces) {
    const Interface& f = lak.interfaces[i];
    if (!(f.C > 0)) continue;
    FollowingLevel::Face& face = level.faces.emplace_back(follow(f, lake, weight, lak));
    if (stays) face.byLevel = 0;
    byOldLevel -= face.byOldLevel;
  }
  level.lakes.push_back({number, stays, byOldLevel});
  if (stays) return;
  level.stiffness += LakeBalance(lake, lak, sfr, time).at(lake.LAKSTAGE).slope;
  if (lake.isDry() || lake.outOfBounds) level.stiffness = INFINITY;
  for (const int s : lake.LAKSEGOUT)
    if (const Sfr::Segment& outlet = sfr->segments[s]; outlet.LAKSPECOUT == 0)
      level.outlets.push_back({s, lakeOutflow(*sfr, outlet, lake.LAKSTAGE).slope});
}

// Where the water goes that runs over the sill of a lake: to the center lake, or from that to the one that is being filled.
int receiverOf(int number, const Lak& lak) {
  for (const Lak::System& system : lak.systems)
    for (const Lak::System::Sublake& s : system.sublakes) {
      const int center = lak.lakes[system.center].level;
      if (s.lake == number) return center > 0 ? center : receiverOf(system.center, lak);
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
