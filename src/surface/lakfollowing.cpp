#include "surface/lakwater.h"

using Interface = Lak::Interface;
using Lake = Lak::Lake;

namespace {

FollowingLevel::Face follow(const Interface& f, const Lake& lake, double weight, const Lak& lak) {
  const auto through = [&](const Interface& face) { return seepage(face, lake.LAKSTAGE, lake, weight, lak); };
  const Inflow q = through(f);
  const double Q = q.at(f.h), pressing = weightedStage(lake.LAKSTAGE, lake, weight), e = 1e-5;
  FollowingLevel::Face face{.cell = f.ground, .inMatrix = q.slope};
  if ((f.isBed() ? lake.LAKSTAGE : pressing) > f.bottom) face.byLevel = weight * f.C;
  if ((f.isBed() ? lake.LAKSTGOLD : pressing) > f.bottom) face.byOldLevel = (1 - weight) * f.C;
  if (f.ground == f.cell) {  // a rising head can reach more of the lakebed
    const double more = (through(withHead(f, f.h + e)).slope - through(withHead(f, f.h - e)).slope) / (2 * e);
    face.byHead = q.slope - more * (q.level - f.h);
  }
  const bool alongRow = f.type == Lak::COLUMN_BEFORE || f.type == Lak::NEXT_COLUMN;
  Conductivities& K = face.byConductivity;
  (f.isBed() ? K.fromAbove : alongRow ? K.alongRow : K.alongColumn) = Q * f.inAquifer;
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
    for (const int i : lake.interfaces)
      if (const Interface& f = lak.interfaces[i]; f.C > 0) level.faces.push_back(follow(f, lake, weight, lak));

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
