#include "transport/sources/lakes.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "surface/lak.h"
#include "surface/lakwater.h"
#include "surface/sfr.h"
#include "transport/reports/budget.h"
#include "transport/sources/faces.h"
#include "transport/sources/packages.h"
#include "transport/sources/streams.h"
#include "transport/state/schedule.h"

using Lake = Lak::Lake;

// ---- Flow time step ----

void QSL1LAK3BD(const Lak& lak, const Grid& grid, const Flow& flow, Transport& t, Units& units) {
  int number = 0;
  for (const Lak::Interface& f : lak.interfaces) {
    ++number;
    const int n = f.C > 0 ? t.subgrid.cell(grid.place(f.ground)) : -1;
    if (n < 0) continue;
    if (t.files.has("BFLX") && !placeOnFaces(f.type, n, f.seepage, t.subgrid, grid, flow, t.water).empty())
      units.write(units.IOUTQSL, "('***WARNING*** IFACE VALUE FOR ',A8,I4,' NOT VALID',/,"
                                 "'THIS ',A8,' CELL TREATED AS DISTRIBUTED SOURCE/SINK TERM')"_f, "    LAKE", number,
                  "    LAKE");
    const Lake& lake = lak.lakes[f.lake];
    t.sources.add({SoluteTerm::Lakes, n, f.seepage, lake.LAKCONC, Leaves::WithCell, &lake.released});
  }
}

// ---- Moves ----

namespace {

// Solute of a lake in a move: what it held before, what came and went.
struct Masses {
  double LAKMASS = 0;
  double LAKPPTMASS = 0, LAKRNFMASS = 0, LAKSTRINMASS = 0, LAKGWINMASS = 0;
  double LAKSTROUTMASS = 0, LAKGWOUTMASS = 0;
  double LAKWDMASS = 0;  // withdrawn; below 0 it was brought
  double spilled = 0;    // over a sill, from connected lakes; below 0 to them
  double received() const {
    return LAKPPTMASS + LAKRNFMASS + LAKSTRINMASS + LAKGWINMASS + std::max(-LAKWDMASS, 0.) + std::max(spilled, 0.);
  }
  double given() const { return LAKSTROUTMASS + LAKGWOUTMASS + std::max(LAKWDMASS, 0.) - std::min(spilled, 0.); }
};

class LakesInMove {
 public:
  LakesInMove(const Grid& grid, const Time& time, const Transport& t)
      : lak(*t.others.lak), sfr(t.others.sfr), grid(grid), time(time), t(t), TIMV(t.moves.TIMV), masses(lak.NLAKES),
        done(lak.NLAKES) {}

  // Finds the mean concentration of a lake in this move.
  double release(int number) {
    Lake& lake = lak.lakes[number];
    if (!std::exchange(done[number], true)) {
      const Masses m = massesOf(lake, true);
      const double out = leaving(lake);
      lake.released = out > 0 ? (m.LAKMASS + m.received() - remaining(lake, m)) / out : lake.LAKCONC;
    }
    return lake.released;
  }

  // Brings a lake up to date, and those whose water joins its own.
  void QSL1LAKSETS(int number) {
    if (done[number] || !lak.lakes[number].exists()) return;
    double mass = 0, volume = 0;
    const std::vector<int> group = joined(number);
    for (const int n : group) {
      Lake& lake = lak.lakes[n];
      done[n] = true;
      masses[n] = massesOf(lake, false);
      const double left = masses[n].LAKMASS + masses[n].received() - masses[n].given();
      const double V = volumeAfter(lake);
      lake.LAKCONCOLD = lake.LAKCONC;
      lake.LAKCONC = V > 0 ? remaining(lake, masses[n]) / V : 0;
      lake.residue = left - lake.LAKCONC * V;
      mass += lake.LAKCONC * V, volume += V;
    }
    if (group.size() < 2 || volume <= 0) return;
    for (const int n : group) lak.lakes[n].LAKCONC = mass / volume;
  }
  void QSL1LAKSET() {
    for (int n = 1; n <= lak.NLAKES; ++n) QSL1LAKSETS(n);
  }

  void QSL1LAKBD(Units& units) const {
    const int IOUT = units.IOUTQSL;
    units.write(IOUT, "(/,/,1X,'SOLUTE BUDGETS FOR LAKES FOR THIS TIME INCREMENT:',/,"
                      "' Lake   Lake   Solute  Concen-     Ppt.    Stream    Stream  Withdrawal  Runoff      GW        GW"
                      "    Solute Mass',/,"
                      "'  No.  Volume    No.   tration   Mass In   Mass In  Mass Out  Net Mass   Mass In   Mass In"
                      "  Mass Out   in Lake',/)"_f);
    for (int n = 1; n <= lak.NLAKES; ++n) {
      const Masses& m = masses[n];
      units.write(IOUT, "(1X,I3,1P,E10.2,3X,I2,1X,9E10.2)"_f, n, lak.lakes[n].LAKVOL, 1, lak.lakes[n].LAKCONC,
                  m.LAKPPTMASS, m.LAKSTRINMASS, m.LAKSTROUTMASS, m.LAKWDMASS, m.LAKRNFMASS, m.LAKGWINMASS,
                  m.LAKGWOUTMASS, m.LAKMASS);
    }
    units.write(IOUT, "(//)"_f);
  }

 private:
  double volumeBefore(const Lake& lake) const { return volumeAtTime(t.moves.SUMTCH - TIMV, lake, time); }
  double volumeAfter(const Lake& lake) const { return volumeAtTime(t.moves.SUMTCH, lake, time); }
  double leaving(const Lake& lake) const {  // water that takes solute along
    return TIMV * (lake.rates.toStreams + lake.rates.toAquifer + std::max(lake.rates.withdrawal, 0.) +
                   std::max(-lake.rates.fromLakes, 0.));
  }
  // The solute in a lake at the end of a move. It comes evenly all through the move, and goes with the concentration that
  // the lake has just then:
  //   change of mass = what comes - outflow · mass / volume, where the volume changes evenly, too.
  double remaining(const Lake& lake, const Masses& m) const {
    const double V0 = volumeBefore(lake), V = volumeAfter(lake), grows = V - V0, out = leaving(lake);
    if (V0 <= 0 || V <= 0) return (m.LAKMASS + m.received()) * V / (V + out);
    const double inverse = std::abs(grows) < 1e-6 * V0 ? 1 / V0 : std::log(V / V0) / grows;  // mean of 1 / volume
    const double x = inverse * (out + grows), stays = x == 0 ? 1 : -std::expm1(-x) / x;
    return m.LAKMASS * std::exp(-inverse * out) + m.received() * inverse * V * stays;
  }

  // When the move begins, as far as can be told.
  Masses massesOf(const Lake& lake, bool begins) const {
    const Lak::Flows& Q = lake.rates;
    Masses m{.LAKMASS = lake.LAKCONC * volumeBefore(lake) + lake.residue};
    m.LAKPPTMASS = TIMV * Q.precipitation * lake.CPPT;
    m.LAKRNFMASS = TIMV * Q.runoff * lake.CRNF;
    m.LAKWDMASS = TIMV * Q.withdrawal * (Q.withdrawal < 0 ? double{lake.CAUG} : lake.released);
    m.LAKSTROUTMASS = TIMV * Q.toStreams * lake.released;
    m.spilled = TIMV * Q.fromLakes * (Q.fromLakes > 0 ? overSills(lake) : lake.released);
    for (const int n : lake.LAKSEGIN) m.LAKSTRINMASS += TIMV * sfr->segments[n].outflow * sfr->segments[n].SEGCOUT();
    for (const int n : lake.interfaces) {
      const Lak::Interface& f = lak.interfaces[n];
      if (f.seepage > 0) m.LAKGWOUTMASS += TIMV * f.seepage * lake.released;
      else m.LAKGWINMASS -= TIMV * f.seepage * groundWater(f, lake, begins);
    }
    return m;
  }
  // The concentration of what runs over the sills to a lake: that of all lakes of its system which give water.
  double overSills(const Lake& to) const {
    double Q = 0, mass = 0;
    for (const Lak::System& system : lak.systems) {
      bool belongs = false;
      double given = 0, solute = 0;
      const auto look = [&](const Lake& lake) {
        belongs |= &lake == &to;
        given += std::max(-lake.rates.fromLakes, 0.), solute += std::max(-lake.rates.fromLakes, 0.) * lake.released;
      };
      look(lak.lakes[system.center]);
      for (const Lak::System::Sublake& sublake : system.sublakes) look(lak.lakes[sublake.lake]);
      if (belongs) Q += given, mass += solute;
    }
    return Q > 0 ? mass / Q : 0;
  }
  // Nobody knows what comes from outside of the subgrid: it doesn't change the lake.
  double groundWater(const Lak::Interface& f, const Lake& lake, bool begins) const {
    const int n = t.subgrid.cell(grid.place(f.ground));
    if (n < 0) return lake.LAKCONC;
    return begins ? double{t.solute.CONC[n]} : leavingConcentration(n, Leaves::WithCell, t);
  }

  // Lakes of a system whose water stands above the sills between them.
  std::vector<int> joined(int number) const {
    for (const Lak::System& system : lak.systems) {
      std::vector<int> group = {system.center};
      const double center = lak.lakes[system.center].LAKSTAGE;
      for (const auto& [n, LAKSILL] : system.sublakes) {
        const Lake& lake = lak.lakes[n];
        if (std::min(center, lake.LAKSTAGE) > LAKSILL) group.push_back(n);
      }
      if (std::ranges::count(group, number) > 0) return group;
    }
    return {number};
  }

  Lak& lak;
  const Sfr* sfr;
  const Grid& grid;
  const Time& time;
  const Transport& t;
  const double TIMV;
  Numbered<Masses> masses;
  Numbered<char> done;
};

}  // namespace

void releaseFromLakes(const Grid& grid, const Time& time, Transport& t) {
  Lak* lak = t.others.lak;
  if (!lak) return;
  for (Lake& lake : lak->lakes) lake.released = lake.LAKCONC;
  LakesInMove lakes(grid, time, t);
  // A river that begins in a lake brings to the next one what that releases.
  if (t.others.sfr) routeSolute(*t.others.sfr, [&](int lake) { return lakes.release(lake); }, grid, t);
  for (int n = 1; n <= lak->NLAKES; ++n) lakes.release(n);
}

void QSL1LAKSFR(const Grid& grid, const Time& time, Transport& t, Units& units) {
  Sfr* sfr = t.others.sfr;
  Lak* lak = t.others.lak;
  const bool isDue = due(t.options.NPNTCL, t.moves, time);
  if (sfr) {
    routeSolute(*sfr, [&](int lake) { return lak->lakes[lake].released; }, grid, t);
    if (isDue && sfr->SFRCBCUNIT != 0 && sfr->OUTPRTFLG <= 0) printStreams(*sfr, grid, units);
  }
  if (!lak) return;
  LakesInMove lakes(grid, time, t);
  lakes.QSL1LAKSET();
  if (lak->LAKPRTFLAG > 0 ? lastOfRun(t.moves, time) : isDue) lakes.QSL1LAKBD(units);
}
