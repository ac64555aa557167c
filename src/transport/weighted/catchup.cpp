// Where particles are too late at a face, or too early.
#include <algorithm>
#include <cmath>

#include "transport/weighted/weightedmove.h"

// The cell that the water comes from gives it to the next one, or gets it back as it came. So each holds what it should, but for
// the rows of its particles. Half of what is too much will do: the next ones may make up for the rest.
void WeightedMove::catchUp() {
  for (int n = 0; n < subgrid.nodes(); ++n)
    for (Axis axis : AXES) {
      double& late = w.late.late[axis][n];
      const double limit = w.late.limit[axis][n];
      double excess = limit > 0 ? (std::abs(late) - limit) / 2 : std::abs(late);
      if (excess <= 0) continue;
      const int next = n + w.late.step[axis], from = late > 0 ? n : next, to = late > 0 ? next : n;
      // Rows that are late all along the way make no cell too full: to mix their water would only blur it.
      if (limit > 0) excess = std::min(excess, w.late.lateOut(from) - w.late.lateOut(to));
      if (excess <= 0) continue;
      CellBalance& gives = cells[from];
      const int upstream = w.late.flows[axis][n] > 0 ? n : next;
      const double W = std::min(excess, 0.9 * gives.SUMWT);
      if (W <= 0) continue;
      const double C = cells[upstream].SUMWT > 0 ? cells[upstream].meanConcentration() : double{t.solute.CONC[upstream]};
      const double mass = gives.take(W, C, gives.lateShare);
      giveTo(to, W, mass, cells[to].lateShare);
      late -= std::copysign(W, late);
    }
}

// Water that is given mixes with all of a cell. So where a whole particle is late, the nearest one goes across. To look for it takes
// time: faces take turns, those of an eighth of the cells in each move.
void WeightedMove::findLateFaces() {
  constexpr int row = 8, turns = 8;
  firstLate.assign(cells.size(), 0);
  for (int first = t.moves.IMOV % turns * row; first < subgrid.nodes(); first += turns * row)
    for (int n = first; n < std::min(first + row, subgrid.nodes()); ++n)
      for (Axis axis : AXES) {
        const double Q = w.late.flows[axis][n], limit = w.late.limit[axis][n];
        const int from = Q > 0 ? n : n + w.late.step[axis];
        const Side side = Q > 0 ? highSide(axis) : lowSide(axis);
        if (limit == 0 || w.late.late[axis][n] * Q <= 0 || w.late.isTrickle(from, side)) continue;
        if (isOneLate(axis, n, w.SUMWT[from] / particles.NPOLD[from]))
          lateFaces.push_back({from, side, std::abs(w.late.late[axis][n]) + limit});
      }
  std::ranges::stable_sort(lateFaces, {}, &LateFace::cell);
  for (std::size_t i = lateFaces.size(); i-- > 0;) {
    firstLate[lateFaces[i].cell] = static_cast<int>(i) + 1;
    w.notes[lateFaces[i].cell] |= w.NEAREST;
  }
}

void WeightedMove::note(int ip, int cell, const Particle& particle) {
  if (w.notes[cell] & w.ALL) gathered.push_back(ip);
  if (!(w.notes[cell] & w.NEAREST)) return;
  for (std::size_t i = firstLate[cell] - 1; i < lateFaces.size() && lateFaces[i].cell == cell; ++i) {
    LateFace& face = lateFaces[i];
    const double x = particle.at[axisOf(face.side)], distance = isHigh(face.side) ? 1 - x : x;
    if (distance < face.distance && particle.PTWT < face.most) face.distance = distance, face.ip = ip;
  }
}

// Many faces have been crossed in the meantime.
void WeightedMove::pushAcross() {
  for (const LateFace& face : lateFaces) {
    const int from = face.cell, to = from + subgrid.step(face.side);
    const Axis axis = axisOf(face.side);
    w.notes[from] &= ~w.NEAREST;
    if (face.ip < 0 || particles.NPCELL[from] < 2) continue;
    Particle& particle = particles.table[face.ip];
    if (particle.cell != from || !isOneLate(axis, std::min(from, to), cells[from].SUMWT / particles.NPCELL[from])) continue;
    const double mass = particle.PTWT * particle.PCONC;
    cells[from].SUMWT -= particle.PTWT, cells[from].SUMMASS -= mass;
    --particles.NPCELL[from];
    cells[to].add(particle.PTWT, mass);
    ++particles.NPCELL[to];
    w.late.carry(from, face.side, particle.PTWT);
    particle.cell = to;
    particle.IPTPND = Particle::AWAY;
    particle.at[axis] = isHigh(face.side) ? 0.001 : 0.999;
    if (w.notes[to] & w.ALL) gathered.push_back(face.ip);
  }
}
