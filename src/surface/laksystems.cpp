#include "surface/laksystems.h"

#include "surface/lakwater.h"

using Lake = Lak::Lake;

namespace {

struct Member {
  Lake& lake;
  int number;
  double sill;  // of the center lake the lowest one
  double stage = lake.LAKSTAGE, volume = lake.LAKVOL;  // that it has by itself
  double gets = 0;                                     // from the others
};

std::vector<Member> membersOf(const Lak::System& system, Lak& lak) {
  Lake& center = lak.lakes[system.center];
  std::vector<Member> members = {{center, system.center, INFINITY}};
  for (const Lak::System::Sublake& s : system.sublakes) {
    Lake& lake = lak.lakes[s.lake];
    members.push_back({lake, s.lake, std::max({double{s.LAKSILL}, center.LAKBOTTOM, lake.LAKBOTTOM})});
    members.front().sill = std::min(members.front().sill, members.back().sill);
  }
  return members;
}

bool isAnyAboveSill(const std::vector<Member>& members) {
  return std::ranges::any_of(members, [](const Member& m) { return m.stage > m.sill; });
}

// With the center lake at `level`, a sublake stands as high once the sill between them is under water; otherwise it has
// spilled what stood above.
double stageBeside(double level, const Member& m) { return level > m.sill ? level : std::min(m.stage, m.sill); }

// Halves the way between two places until f, which rises, changes its sign between neighbours.
template <class F>
void halve(double& lower, double& upper, F f) {
  for (;;) {
    const double middle = (lower + upper) / 2;
    if (!(middle > lower && middle < upper)) return;
    (f(middle) > 0 ? upper : lower) = middle;
  }
}

// Finds the level of the center lake at which no water is lost; needs(member, stage) is what has to come over the sills for a
// stage. When it comes to stand at a sill, a sublake behind that is still being filled. Returns the level.
template <class Needs>
double level(std::vector<Member>& members, Needs needs) {
  Member& center = members.front();
  const std::span sublakes = std::span(members).subspan(1);
  double lower = center.lake.LAKBOTTOM, upper = lower;
  for (const Member& m : members) upper = std::max(upper, m.stage);
  const auto needsBeside = [&](double level, const Member& m) {
    const double stage = stageBeside(level, m);
    return stage == m.stage ? 0 : needs(m, stage);
  };
  const auto beyond = [&](double level) {
    double sum = needs(center, level);
    for (const Member& m : sublakes) sum += needsBeside(level, m);
    return sum;
  };
  halve(lower, upper, beyond);
  double left = -beyond(lower);
  for (Member& m : sublakes) {
    const double least = needsBeside(lower, m), most = needsBeside(upper, m);
    const double filled = std::clamp(most - least, 0., std::max(left, 0.));
    m.gets = least + filled;
    center.gets -= m.gets;
    left -= filled;
  }
  return lower;
}

void print(const std::vector<Member>& members, const Time& time, Units& units) {
  const int IOUT = units.LIST;
  double area = 0;
  for (const Member& m : members) area += m.lake.LAKAREA;
  units.write(IOUT, "(1X,80('-'),/,1X,'TIME STEP ',I3,5X,'NUMBER OF CONNECTED LAKES IS',I3,5X,'TOTAL AREA = ',1PE16.9)"_f,
              time.KSTP, members.size(), area);
  units.write(IOUT, "(/,/,11X,'SURFACE',7X,'SILL',3X,'WATER BUDGET',2X,'STAGE',2X,'CORRECTED',3X,'LAKE VOLUME',/,"
                    "2X,'LAKE',7X,'AREA',6X,'ELEVATION',3X,'STAGE',3X,'CORRECTION',2X,'STAGE',5X,'CORRECTION')"_f);
  for (const Member& m : members)
    units.write(IOUT, "(1X,I3,1X,G15.5,4F10.2,G15.5)"_f, m.number, m.lake.LAKAREA, m.sill, m.stage,
                m.lake.LAKSTAGE - m.stage, m.lake.LAKSTAGE, m.lake.LAKVOL - m.volume);
  const Member& center = members.front();
  for (const Member& m : std::span(members).subspan(1)) {
    const auto readjusted = [&](const Member& from, const Member& to) {
      if (from.stage <= m.sill || from.lake.LAKSTAGE - m.sill > 1e-7) return;
      units.write(IOUT, "(1X,'READJUST STAGE OF LAKE ',I3,' TO LAKE ',I3,' SILL ELEVATION BY ',F5.2,' TO ',F7.2)"_f,
                  from.number, to.number, from.lake.LAKSTAGE - from.stage, from.lake.LAKSTAGE);
    };
    readjusted(m, center);
    readjusted(center, m);
  }
  units.write(IOUT, "(1X,80('-'))"_f);
}

}  // namespace

void connectLakes(Lak& lak, const Time& time, Units& units) {
  for (const Lak::System& system : lak.systems) {
    std::vector<Member> members = membersOf(system, lak);
    if (isAnyAboveSill(members)) {
      level(members, [&](const Member& m, double stage) { return volumeAt(stage, m.lake, lak) - m.volume; });
      for (const Member& m : members) {
        m.lake.LAKVOL = m.volume + m.gets;
        m.lake.LAKSTAGE = stageOf(m.lake.LAKVOL, m.lake, lak);
        m.lake.rates.fromLakes += m.gets / time.DELT;
      }
    }
    for (Member& m : members) {
      if (m.lake.rates.fromLakes == 0) continue;
      m.volume = m.lake.LAKVOL - m.lake.rates.fromLakes * time.DELT;
      m.stage = stageOf(m.volume, m.lake, lak);
    }
    print(members, time, units);
  }
}

void levelOut(const std::vector<int>& lakes, const std::vector<LakeBalance>& balances, Lak& lak,
              std::vector<StageSearch>& found) {
  const auto system = std::ranges::find(lak.systems, lakes.front(), &Lak::System::center);
  std::vector<Member> members = membersOf(*system, lak);
  for (std::size_t i = 0; i < members.size(); ++i) members[i].stage = found[i].stage;
  if (!isAnyAboveSill(members)) return;
  const auto needs = [&](const Member& m, double stage) { return balances[&m - members.data()].at(stage).flow; };
  const double center = level(members, needs);
  for (std::size_t i = 0; i < members.size(); ++i) {
    const Member& m = members[i];
    double stage = i == 0 ? center : stageBeside(center, m);
    if (i > 0 && center > m.sill) {
      m.lake.level = lakes.front();
    } else if (i > 0 && m.stage > m.sill) {  // it spills what it has too much
      m.lake.level = 0;
    } else if (m.gets > 0 && i > 0) {  // it gets what the center lake has too much
      members.front().lake.level = 0;
      double full = m.sill;
      halve(stage, full, [&](double x) { return needs(m, x) - m.gets; });
    }
    m.lake.spilled = m.gets;
    found[i].stage = stage;
    if (stage > balances[i].lower && stage < balances[i].upper) found[i].solution = StageSearch::Within;
  }
}
