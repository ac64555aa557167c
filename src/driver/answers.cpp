#include "driver/answers.h"

#include <algorithm>
#include <cmath>

#include "driver/run.h"
#include "flow/easing.h"
#include "sen/sen.h"
#include "stress/str.h"
#include "subsidence/ibs.h"
#include "surface/lak.h"
#include "surface/sfrrouting.h"
#include "wells/mnw1.h"
#include "wells/mnw2.h"

namespace {

// ---- Once a time step ----

void preparePasts(Answers& a, const Run& r) {
  const Pass& p = *r.pass;
  Answers::Past past;
  if (p.lak) past.stages.resize(static_cast<std::size_t>(p.lak->NLAKES) + 1);
  if (p.ibs) past.critical.resize(p.ibs->layers.size(), std::vector<double>(r.grid.plane()));
  a.pasts.assign(r.sen->NPE(), past);
}

// A head that stays at the top of its cell is tied to that level, so many times as firmly as to all others.
constexpr double STIFF = 1e4;

std::vector<Answers::Held> holdHeads(const FlowPackage& package, Flow& flow) {
  std::vector<Answers::Held> held;
  const Grid& grid = package.grid;
  const int row = grid.NCOL, plane = grid.plane();
  for (int n = plane; n < grid.nodes(); ++n) {
    if (flow.IBOUND[n] <= 0 || flow.IBOUND[n - plane] <= 0 || !isBetween(package, n, flow)) continue;
    const double C = flow.CONDVERT[n - plane] + flow.CONDVERT[n] + flow.CONDROW[n] + flow.CONDROW[n - 1] + flow.CONDCOL[n] +
                     flow.CONDCOL[n - row] - flow.HCOEF[n];
    held.push_back({n, n - plane, STIFF * C});
    flow.HCOEF[n] -= static_cast<Real>(STIFF * C);
  }
  return held;
}

void append(std::vector<FollowingLevel> some, std::vector<FollowingLevel>& all) {
  for (FollowingLevel& level : some)
    if (!level.faces.empty()) all.push_back(std::move(level));
}

// Tells the solver of the levels, as far as its equations can have them: they must be symmetric.
void shareLevels(const std::vector<FollowingLevel>& levels, Flow& flow) {
  flow.levels.clear(), flow.members.clear();
  for (const FollowingLevel& l : levels) {
    if (l.stiffness == INFINITY) continue;
    const std::size_t first = flow.members.size();
    for (const FollowingLevel::Face& f : l.faces)
      if (f.byLevel > 0 && f.inMatrix > 0)
        flow.members.push_back({f.cell, std::min(std::sqrt(f.byLevel * f.inMatrix), f.inMatrix)});
    if (flow.members.size() > first) flow.levels.push_back({flow.members.size(), l.stiffness});
  }
}

// ---- The parameter at hand ----

// What levels change while all heads stay, and what their cells get for it.
void beginLevels(Run& r, const Parameters::Parameter& parameter, const Answers::Past& past, Cells<double>& rightSide) {
  Pass& p = *r.pass;
  Answers& a = *p.answers;
  if (a.levels.empty()) return;
  if (a.conductivities.empty()) a.conductivities = Cells<Conductivities>(r.grid.plane(), r.grid.NLAY);
  a.conductivities.fill({});
  p.flowPackage->conductivitiesByParameter(parameter, r.parameters, p.flow, a.conductivities);
  for (FollowingLevel& l : a.levels) {
    double gain = 0;
    for (const auto& lake : l.lakes) gain += lake.byOldLevel * past.stages[lake.number];
    for (const auto& f : l.faces) gain -= f.byConductivity * a.conductivities[f.cell];
    l.own = gain / l.stiffness;
    l.streams = 0;
    for (const auto& f : l.faces) {
      const double old = f.lake > 0 ? past.stages[f.lake] : 0;
      rightSide[f.cell] -= f.byOldLevel * old + f.byConductivity * a.conductivities[f.cell];
    }
  }
}

// ---- Its equation ----

std::vector<double> followedBy(const Answers& a, const Cells<double>& SNEW) {
  std::vector<double> all;
  for (const std::vector<FollowingReach>* reaches : {&a.str, &a.sfr})
    for (const FollowingReach& f : *reaches) all.push_back(f.cell >= 0 ? SNEW[f.cell] : 0);
  if (!a.sfr.empty())
    for (const FollowingLevel& l : a.levels)
      if (!l.lakes.empty()) all.push_back(l.change(SNEW));
  for (const Answers::Held& h : a.held) all.push_back(STIFF * SNEW[h.cell]);
  return all;
}

// Lets the changes run down the streams, out of lakes and into them.
void followStreams(Answers& a, const Pass& p) {
  std::span<const double> left = a.followed;
  const auto take = [&](std::size_t count) {
    const auto taken = left.first(count);
    left = left.subspan(count);
    return taken;
  };
  if (p.str) followDownstream(*p.str, a.str, take(a.str.size()));
  if (!p.sfr) return;
  const auto below = take(a.sfr.size());
  Numbered<double> fromLakes(p.sfr->NSS);
  std::size_t lake = 0;
  for (const FollowingLevel& l : a.levels) {
    if (l.lakes.empty()) continue;
    for (const auto& outlet : l.outlets) fromLakes[outlet.segment] = outlet.byLevel * left[lake];
    ++lake;
  }
  const Numbered<double> outflow = followDownstream(*p.sfr, a.sfr, below, fromLakes);
  for (FollowingLevel& l : a.levels) {
    if (l.lakes.empty()) continue;
    l.streams = 0;
    for (const auto& lake : l.lakes)
      for (const int n : p.lak->lakes[lake.number].LAKSEGIN) l.streams += outflow[n];
  }
}

}  // namespace

void findAnswers(Run& r) {
  Pass& p = *r.pass;
  if (!p.answers) p.answers = std::make_unique<Answers>();
  Answers& a = *p.answers;
  if (a.pasts.empty()) preparePasts(a, r);
  a.held = holdHeads(*p.flowPackage, p.flow);
  if (p.str) a.str = followingReaches(*p.str, p.flow);
  if (p.sfr) a.sfr = followingReaches(*p.sfr, r.grid, p.time, p.flow);
  a.levels.clear();
  if (p.lak) append(followingLevels(*p.lak, p.sfr.get(), r.grid, p.time, p.flow), a.levels);
  if (p.mnw1) append(followingLevels(*p.mnw1, *p.flowPackage, p.flow), a.levels);
  if (p.mnw2) append(followingLevels(*p.mnw2, *p.flowPackage, p.time, p.flow, r.units), a.levels);
  shareLevels(a.levels, p.flow);
}

void beginAnswers(Run& r, int IP, Cells<double>& rightSide) {
  Pass& p = *r.pass;
  Answers& a = *p.answers;
  const Parameters::Parameter& parameter = r.parameters.table[r.sen->IESTLIST[IP]];
  const Answers::Past& past = a.pasts[IP];
  if (p.ibs && !p.time.steady())
    for (std::size_t i = 0; i < past.critical.size(); ++i)
      releaseWithPast(p.ibs->layers[i], p.sensitivities->SNEW, past.critical[i], r.grid, p.time, p.flow, rightSide);
  beginLevels(r, parameter, past, rightSide);
  if (p.str) SEN1STR6FM(*p.str, parameter, p.flow, a.str);
}

void addAnswers(Run& r, bool first, Cells<double>& rightSide) {
  const Pass& p = *r.pass;
  Answers& a = *p.answers;
  const Cells<double>& SNEW = p.sensitivities->SNEW;
  if (first) a.steps.restart(), a.followed = followedBy(a, SNEW);
  else if (!a.followed.empty()) a.followed = a.steps.next(a.followed, followedBy(a, SNEW));
  followStreams(a, p);

  const double* below = a.followed.data();
  for (const std::vector<FollowingReach>* reaches : {&a.str, &a.sfr})
    for (const FollowingReach& f : *reaches) {
      if (f.cell >= 0) rightSide[f.cell] -= f.change + f.inMatrix * *below;
      ++below;
    }
  for (std::size_t i = 0; i < a.held.size(); ++i)
    rightSide[a.held[i].above] -= a.held[i].stiffness / STIFF * a.followed[a.followed.size() - a.held.size() + i];
  for (const FollowingLevel& l : a.levels) {
    const double rise = l.change(SNEW);
    for (const auto& f : l.faces) rightSide[f.cell] -= f.byLevel * rise - (f.byHead - f.inMatrix) * SNEW[f.cell];
  }
}

bool answersAtRest(const Run& r, double HCLOSE) {
  const Answers& a = *r.pass->answers;
  const std::vector<double> now = followedBy(a, r.pass->sensitivities->SNEW);
  double largest = 0;
  for (std::size_t i = 0; i < now.size(); ++i) largest = std::max(largest, std::abs(now[i] - a.followed[i]));
  return largest <= HCLOSE;
}

void keepAnswers(Run& r, int IP) {
  Pass& p = *r.pass;
  Answers& a = *p.answers;
  const Cells<double>& SNEW = p.sensitivities->SNEW;
  a.followed = followedBy(a, SNEW);
  followStreams(a, p);
  Answers::Past& past = a.pasts[IP];
  std::ranges::fill(past.stages, 0);
  for (const FollowingLevel& l : a.levels)
    for (const auto& lake : l.lakes) past.stages[lake.number] = lake.stays ? 0 : l.change(SNEW);
  for (std::size_t i = 0; i < past.critical.size(); ++i)
    rememberCritical(p.ibs->layers[i], SNEW, r.grid, p.flow, past.critical[i]);
}

std::vector<OutsideFlow> changesOfWater(const Run& r) {
  const Answers& a = *r.pass->answers;
  const Cells<double>& SNEW = r.pass->sensitivities->SNEW;
  std::vector<OutsideFlow> changes;
  for (const std::vector<FollowingReach>* reaches : {&a.str, &a.sfr})
    for (const FollowingReach& f : *reaches)
      if (f.cell >= 0) changes.push_back({.cell = f.cell, .flow = f.change, .side = Side::Upper});
  for (const FollowingLevel& l : a.levels) {
    const double rise = l.change(SNEW);
    for (const auto& f : l.faces) {
      const double flow = f.byLevel * rise - f.byHead * SNEW[f.cell] + f.byConductivity * a.conductivities[f.cell];
      changes.push_back({.cell = f.cell, .flow = flow, .side = f.side});
    }
  }
  return changes;
}
