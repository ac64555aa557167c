#include "surface/laksystems.h"

#include "surface/lakwater.h"

using Lake = Lak::Lake;

namespace {

struct Member {
  Lake& lake;
  int number;
  double sill;  // of the center lake the lowest one
  double stage = lake.LAKSTAGE, volume = lake.LAKVOL;  // before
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

// Finds the level of the center lake at which no water is lost. When it comes to stand at a sill, a sublake behind that
// is still being filled.
void level(std::vector<Member>& members, const Lak& lak) {
  const Member& center = members.front();
  const std::span sublakes = std::span(members).subspan(1);
  double volume = 0, lower = center.lake.LAKBOTTOM, upper = lower;
  for (const Member& m : members) volume += m.volume, upper = std::max(upper, m.stage);
  const auto beyond = [&](double level) {
    double sum = volumeAt(level, center.lake, lak) - volume;
    for (const Member& m : sublakes) sum += volumeAt(stageBeside(level, m), m.lake, lak);
    return sum;
  };
  for (;;) {
    const double middle = (lower + upper) / 2;
    if (!(middle > lower && middle < upper)) break;
    (beyond(middle) > 0 ? upper : lower) = middle;
  }
  double left = -beyond(lower);
  for (const Member& m : sublakes) {
    const double least = volumeAt(stageBeside(lower, m), m.lake, lak);
    const double filled = std::clamp(volumeAt(stageBeside(upper, m), m.lake, lak) - least, 0., std::max(left, 0.));
    m.lake.LAKVOL = least + filled;
    left -= filled;
  }
  center.lake.LAKVOL = volumeAt(lower, center.lake, lak) + left;
  for (const Member& m : members) m.lake.LAKSTAGE = stageOf(m.lake.LAKVOL, m.lake, lak);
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
    if (isAnyAboveSill(members)) level(members, lak);
    for (const Member& m : members) m.lake.rates.fromLakes += (m.lake.LAKVOL - m.volume) / time.DELT;
    print(members, time, units);
  }
}
