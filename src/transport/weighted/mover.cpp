#include "transport/weighted/mover.h"

#include "transport/particles/mover.h"
#include "transport/reports/observedparticles.h"
#include "transport/weighted/seeding.h"
#include "transport/weighted/volumes.h"
#include "transport/weighted/weightedmove.h"

WeightedMove::WeightedMove(const Flow& flow, Transport& t, Units& units)
    : flow(flow), t(t), subgrid(t.subgrid), options(t.options), water(t.water), sources(t.sources), TIMV(t.moves.TIMV),
      decays(t.particles.decays), particles(t.particles), w(*t.weighted), units(units),
      tracker(t.subgrid, t.options, t.water, t.moves, t.particles),
      NP0(t.particles.NP()), growing(static_cast<std::size_t>(t.subgrid.nodes()), -1), cells(w.cells) {
  cells.assign(static_cast<std::size_t>(subgrid.nodes()), {});
  for (Cells<double>* mass : {&w.SNKMASBDY, &w.SNKMASINT, &w.SNKMASMNW}) mass->fill(0);
}

void WeightedMove::run() {
  const bool observed = t.files.has("PTOB");
  bringSourceWater();
  if (observed) PTOBWRITE(t, true, units);
  takeForWells();
  w.accounts.flow(TIMV);
  travelAll();
  placeStranded();

  placeReturned();
  addSourceWater();
  replaceOutflow();
  leaveBehind();
  spreadReturned();
  mixStrongSources();
  catchUp();
  if (observed) {
    shareOut(false);
    PTOBWRITE(t, false, units);
  }
  takeSinks();
  shareOut(true);

  lump();
  compact();
  bookDecay();
  averageCells();
}

// ---- Cells that have gone dry ----

// Their particles go to the cell below, or to that of the eight around with the lowest head.
int WeightedMove::receiverOf(int dry) const {
  const auto isWet = [&](int n) { return water.IBOUND[n] != 0; };
  if (subgrid.has(dry, Side::Lower) && isWet(dry + subgrid.step(Side::Lower))) return dry + subgrid.step(Side::Lower);
  using enum Side;
  constexpr Side ways[][2] = {{Left, Left}, {Back, Back}, {Right, Right}, {Front, Front},
                              {Left, Back}, {Right, Back}, {Right, Front}, {Left, Front}};
  int best = -1;
  double head = 1e20;
  for (const auto& [first, second] : ways) {
    if (!subgrid.has(dry, first) || !subgrid.has(dry, second)) continue;
    const int n = dry + subgrid.step(first) + (first == second ? 0 : subgrid.step(second));
    const double h = flow.HNEW[subgrid.inGrid[n]];
    if (isWet(n) && h < head) best = n, head = h;
  }
  return best;
}

void WeightedMove::placeStranded() {
  if (stranded == 0) return;
  std::vector<std::pair<double, double>> received(cells.size());
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const CellBalance& c = cells[n];
    if (c.DRYWT <= 0) continue;
    if (const int to = receiverOf(n); to >= 0) {
      received[to].first += c.DRYWT, received[to].second += c.DRYMASS;
      strandedWays.emplace_back(n, to);
      continue;
    }
    const Place p = subgrid.own(n);
    units.writeFree(units.IOUTQSL, "***WARNING***");
    units.writeFree(units.IOUTQSL, "NO NEIGHTBOR CELL FOUND FOR PARTICLES TRAPPED IN DRY CELL AT JS,IS,KS=", p.column,
                    p.row, p.layer);
    t.budget.leaveOnRock(n, c.DRYWT, c.DRYMASS);
  }
  for (int n = 0; n < subgrid.nodes(); ++n)
    if (received[n].first > 0) addOne(n, received[n].first, received[n].second);
}

// The flow model has forgotten their water, and no flow brings it. So as much stays behind, with the solute that is in it now.
void WeightedMove::leaveBehind() {
  for (const auto& [dry, to] : strandedWays) {
    const double weight = std::min(cells[dry].DRYWT, 0.9 * cells[to].SUMWT);
    t.budget.leaveOnRock(dry, weight, cells[to].take(weight, cells[to].lastShare));
  }
}

// ---- Too many light particles ----

// They gather in sinks and beside strong sources. Every second of the light ones goes, and one takes the place of all.
void WeightedMove::lump() {
  struct Lump {
    int cell = 0, candidates = 0, number = 0;
    double weight = 0, mass = 0;
    std::array<double, 3> sum{};
  };
  std::vector<Lump> lumps;
  for (int n = 0; n < subgrid.nodes(); ++n)
    if (isCrowded(n)) lumps.push_back({n});
  if (lumps.empty()) return;
  for (const int ip : light) {
    const Particle& particle = particles.table[ip];
    const int n = particle.cell;
    const auto lump = std::ranges::lower_bound(lumps, n, {}, &Lump::cell);
    if (lump == lumps.end() || lump->cell != n || ++lump->candidates % 2 == 1) continue;
    const Place p = subgrid.own(n);
    if (t.files.tellsLumped)
      units.writeFree(QslFiles::LUMPED, "pt lumped in cell is,ks,imov", p.row, p.layer, t.moves.IMOV);
    ++lump->number;
    lump->weight += particle.PTWT;
    lump->mass += particle.PTWT * particle.PCONC;
    for (Axis axis : AXES) lump->sum[axis] += particle.at[axis];
    --particles.NPCELL[n];
    particles.vacate(ip);
  }
  for (const Lump& lump : lumps) {
    if (lump.weight <= 0) continue;  // none, or some that no water has come to
    Particle merged{lump.cell, Particle::AWAY, static_cast<Real>(lump.mass / lump.weight), {}, lump.weight};
    for (Axis axis : AXES) merged.at[axis] = lump.sum[axis] / lump.number;
    append(merged, options, particles, units);
    ++particles.NPCELL[lump.cell];
  }
}

// ---- The end ----

// Particles that have come since the last move, from the last one on, fill places that have become vacant.
void WeightedMove::compact() {
  std::vector<Particle>& table = particles.table;
  const auto dropVacant = [&] {
    while (!table.empty() && table.back().vacant()) table.pop_back();
  };
  dropVacant();
  for (int& place : particles.IVACANT) {
    if (place < 0) continue;
    if (place < particles.NP()) {
      if (particles.NP() <= w.NPLAST) continue;
      table[place] = table.back();
      table.pop_back();
      dropVacant();
    }
    place = -1;
  }
  particles.unlisted = 0;
  w.NPLAST = particles.NP();
}

void WeightedMove::bookDecay() {
  if (!decays) return;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const double lost = cells[n].decayed;
    if (lost == 0) continue;
    if (options.DECAY != 0 || !t.dk) {
      t.budget[SoluteTerm::Decay].add(-lost);
      continue;
    }
    const double dissolved = t.dk->dissolvedPart(n, t.solute.RF[n]);
    t.budget[SoluteTerm::FirstOrderDecay].add(-dissolved * lost);
    t.budget[SoluteTerm::FirstOrderDecaySorbed].add(-(1 - dissolved) * lost);
  }
}

void WeightedMove::averageCells() {
  Solute& s = t.solute;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const bool empty = particles.NPCELL[n] == 0;
    w.SUMWT[n] = empty ? 0 : cells[n].SUMWT;
    particles.SUMMASS[n] = empty ? 0 : cells[n].SUMMASS;
    w.lowest[n] = w.isHeld(n) ? -1e30 : cells[n].least, w.highest[n] = w.isHeld(n) ? 1e30 : cells[n].most;
  }
  holdConcentrations(t);
  w.emptyCells = 0;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    const double SUMWT = w.SUMWT[n];
    const int NPCELL = particles.NPCELL[n];
    if (NPCELL == 0) {
      ++w.emptyCells;
      s.CONC[n] = s.CONCOLD[n];
    } else if (SUMWT > 0) {
      s.CONC[n] = particles.SUMMASS[n] / SUMWT;
    } else {
      const Place p = subgrid.own(n);
      units.writeFree(units.IOUTQSL, "SUMWT.LE.0.0 AT: ", p.column, p.row, p.layer,
                      "; ASSUME NO CHANGE IN CONC. BY ADVECTION");
      units.writeFree(units.IOUTQSL, "SUMWT = ", SUMWT);
      units.writeFree(units.IOUTQSL, "NPCELL = ", NPCELL);
    }
    s.CAVG[n] = particles.NPOLD[n] >= 1 ? (double{s.CONC[n]} + s.CONCOLD[n]) / 2 : double{s.CONC[n]};
  }
  if (w.emptyCells >= 1)
    units.write(units.IOUTQSL, "(/,5X,'NUMBER OF CELLS WITH ZERO PARTICLES  =',I6)"_f, w.emptyCells);
}

void MOVEWT(const Flow& flow, Transport& t, Units& units) {
  if (t.moves.IMOV == 1)
    prepareCells(t.subgrid, t.options, t.water, t.moves, t.dk ? &*t.dk : nullptr, t.solute, t.particles);
  units.write(units.IOUTQSL, "(2X,'NP',7X,'=',I9,' AT START OF MOVE',10X,'IMOV     =',I13)"_f, t.particles.NP(),
              t.moves.IMOV);
  WeightedMove(flow, t, units).run();
  units.writeFree(units.IOUTQSL);
}

void refillCells(Transport& t, Units& units) {
  const int IOUT = units.IOUTQSL, NZCRIT = t.particles.NZCRIT;
  // New water may have to pass through several of them.
  for (int before = 0; t.weighted->emptyCells > NZCRIT && t.weighted->emptyCells != before;) {
    before = t.weighted->emptyCells;
    PTWT1CREATE(t, units);
  }
  if (t.weighted->emptyCells <= NZCRIT) return;
  units.write(IOUT, "(/,5X,'*** FZERO EXCEEDED: SIMULATION TERMINATED  ***',/)"_f);
  units.write(IOUT, "(/,A)"_f, " FOLLOWING IS A LIST OF CELLS (J,I,K) THAT HAVE ZERO");
  units.write(IOUT, "(A)"_f, " PARTICLES.  COPY AND PASTE THIS LIST INTO THE VECTRIX");
  units.write(IOUT, "(A)"_f, " STARTING LOCATIONS FILE AND BACKTRACK TO DETERMINE SOURCE .");
  units.write(IOUT, "(A,/)"_f, " CELLS.  INCREASE NUMBER OF PARTICLES IN THOSE CELLS.");
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    if (t.water.IBOUND[n] == 0 || t.particles.NPCELL[n] != 0) continue;
    const Place p = t.subgrid.place(n);
    units.writeFree(IOUT, p.column, p.row, p.layer, " 0.5   0.5   0.5");
  }
  USTOP("FZERO EXCEEDED IN MOVEWT");
}
