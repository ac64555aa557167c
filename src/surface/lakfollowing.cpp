#include "surface/lakwater.h"

using Interface = Lak::Interface;
using Lake = Lak::Lake;

namespace {

constexpr double e = 1e-6;  // a small change of a level: two of them tell how fast a flow grows

FollowingLevel::Face follow(const Interface& f, const Lake& lake, const Lake& higherBefore, double weight, const Lak& lak) {
  const auto into = [&](const Interface& face, double stage, const Lake& l) { return seepage(face, stage, l, weight, lak).at(face.h); };
  const double stage = lake.LAKSTAGE, Q = into(f, stage, lake);
  FollowingLevel::Face face{.cell = f.ground};
  face.byLevel = (into(f, stage + e, lake) - into(f, stage - e, lake)) / (2 * e);
  face.byOldLevel = (into(f, stage, higherBefore) - Q) / e;
  if (f.ground == f.cell) face.byHead = (into(withHead(f, f.h - e), stage, lake) - into(withHead(f, f.h + e), stage, lake)) / (2 * e);
  face.inMatrix = seepage(f, stage, lake, weight, lak).slope;
  const bool alongRow = f.type == Lak::COLUMN_BEFORE || f.type == Lak::NEXT_COLUMN;
  (f.isBed() ? face.byConductivity.fromAbove : alongRow ? face.byConductivity.alongRow : face.byConductivity.alongColumn) = Q * f.inAquifer;
  return face;
}

}  // namespace

std::vector<FollowingLevel> followingLevels(Lak& lak, const Sfr* sfr, const Grid& grid, const Time& time, const Flow& flow) {
  std::vector<FollowingLevel> levels;
  lookAtAquifer(lak, grid, flow);
  const double weight = lak.weight(time);
  for (int n = 1; n <= lak.NLAKES; ++n) {
    const Lake& lake = lak.lakes[n];
    if (!lake.exists() || lake.share < 1) continue;  // a dry lake gives what it gets
    FollowingLevel level{.lake = n};
    Lake higherBefore = lake;
    higherBefore.LAKSTGOLD += e;
    for (const int i : lake.interfaces)
      if (const Interface& f = lak.interfaces[i]; f.C > 0) level.faces.push_back(follow(f, lake, higherBefore, weight, lak));

    const LakeWater water = waterAt(lake.LAKSTAGE, lake, weight, lak);
    level.stiffness = outflowAt(lake.LAKSTAGE, lake, sfr, time.steady()).slope - water.slope;
    if (!time.steady()) {
      level.stiffness += water.area / time.DELT;
      level.byOldLevel = waterAt(lake.LAKSTGOLD, lake, weight, lak).area / time.DELT;
      for (const FollowingLevel::Face& f : level.faces) level.byOldLevel -= f.byOldLevel;
    }
    const bool stays = lake.isDry() || lake.violations > 0 || !(level.stiffness > 0);
    if (stays) level.stiffness = INFINITY;
    for (const int s : lake.LAKSEGOUT)
      if (const Sfr::Segment& outlet = sfr->segments[s]; outlet.LAKSPECOUT == 0)
        level.outlets.push_back({s, lakeOutflow(*sfr, outlet, lake.LAKSTAGE).slope});
    levels.push_back(std::move(level));
  }
  return levels;
}
