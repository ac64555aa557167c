#include "links/brqrouting.h"

#include <algorithm>
#include <limits>
#include <queue>

// ---- Places, discharges and volumes ----

namespace {

constexpr double near = 0.1;  // places that are closer are the same

int subreachOf(double x, ChannelNodes nodes) {
  const auto beyond = std::ranges::lower_bound(nodes, x + near, {}, &ChannelNode::XNODE);
  return std::clamp(static_cast<int>(beyond - nodes.begin()) - 1, 0, static_cast<int>(nodes.size()) - 2);
}

std::size_t parcelAt(double x, std::span<const Parcel> parcels) {
  const auto beyond = std::ranges::lower_bound(parcels, x + near, {}, &Parcel::PARCELX);
  return static_cast<std::size_t>(std::max<std::ptrdiff_t>(beyond - parcels.begin(), 1)) - 1;
}

// A discharge on its way down from one subreach to another. No node takes more than there is.
double carry(double Q, int from, int to, std::span<const double> lateral) {
  Q = std::max(Q, 0.0);
  for (int j = from + 1; j <= to; ++j) Q = std::max(Q + lateral[j], 0.0);
  return Q;
}
double dischargeIn(int subreach, const Parcel& p, ChannelNodes nodes, std::span<const double> lateral) {
  return carry(p.PARCELQ, subreachOf(p.PARCELX, nodes), subreach, lateral);
}

struct Water {
  double volume = 0;
  double QMIN = std::numeric_limits<double>::infinity(), QMAX = 0;
};

// The water between XA and XB: of the parcel `first`, which begins above XA, and those below it.
Water SGWF1BRQ1VOL(ChannelNodes nodes, const Parcel& first, std::span<const Parcel> next, std::span<const double> lateral,
                   double XA, double XB) {
  Water water;
  int j = subreachOf(XA, nodes);
  double Q = dischargeIn(j, first, nodes, lateral);
  for (double x = XA; x < XB;) {
    for (; !next.empty() && next[0].PARCELX <= x; next = next.subspan(1)) {
      j = std::max(j, subreachOf(next[0].PARCELX, nodes));
      Q = dischargeIn(j, next[0], nodes, lateral);
    }
    const bool last = j + 2 == static_cast<int>(nodes.size());
    const double node = last ? XB : nodes[j + 1].XNODE;
    const double end = std::min({XB, node, next.empty() ? XB : next[0].PARCELX});
    if (end > x) {
      water.volume += nodes[j].area(Q) * (end - x);
      water.QMIN = std::min(water.QMIN, Q);
      water.QMAX = std::max(water.QMAX, Q);
      x = end;
    }
    if (!last && x >= node) Q = carry(Q, j, j + 1, lateral), ++j;
  }
  return water;
}

// As fast as the water that comes behind a wave fills the difference between the cross sections on its two sides.
double SGWF1BRQ1CELER(const ChannelNode& channel, double above, double below, double QTOL) {
  const double Q = (above + below) / 2, Au = above > QTOL ? channel.area(above) : channel.AO,
               Ad = below > QTOL ? channel.area(below) : channel.AO, difference = std::abs(Au - Ad);
  if ((difference <= 0.1 ? difference : difference / Q) > 0.01) return (above - below) / (Au - Ad);
  return Q > QTOL ? std::pow(Q, 1 - channel.A2) / (channel.A1 * channel.A2) : 0;
}

void show(const BranchStep& step, std::string_view when, std::string_view Q, std::span<const Parcel> parcels) {
  if (!step.debug) return;
  std::vector<double> values;
  for (const Parcel& p : parcels) values.push_back(p.PARCELX);
  step.units.writeFree(step.units.LIST, when, step.number, step.branch, " PX=", std::span<const double>(values));
  values.clear();
  for (const Parcel& p : parcels) values.push_back(p.PARCELQ);
  step.units.writeFree(step.units.LIST, Q, std::span<const double>(values));
}

}  // namespace

// ---- Mixing ----

namespace {

// The discharge with which a window holds the volume VM; `volumeOf` tells what it holds with another one.
template <class Volume>
double mixedDischarge(const Water& before, const BranchStep& step, Volume volumeOf) {
  const double VM = before.volume, VTOL = step.QTOL * step.seconds, least = 1.01 * step.QTOL;
  double QL = VM > volumeOf(least) ? std::max(before.QMIN, least) : 0, QH = before.QMAX, VL = volumeOf(QL), VH = volumeOf(QH);
  if (std::abs(VH - VL) <= VTOL && std::abs(VH - VM) <= VTOL) return QH;
  if (VL > VM) VL = volumeOf(QL = 0);  // what enters within the window can bring the answer beyond what was met there
  for (int n = 0; n < 60 && VH < VM; ++n) VH = volumeOf(QH = 2 * QH + least);
  double best = QH, error = std::abs(VH - VM);
  for (int round = 1; round <= 60 && error > 1e-3 * VTOL; ++round) {
    double Q = QL > 0 ? QH * std::pow(VM / VH, std::log(QH / QL) / std::log(VH / VL)) : QL + (QH - QL) * (VM - VL) / (VH - VL);
    if (round % 3 == 0 || !(Q > QL && Q < QH)) Q = (QL + QH) / 2;
    const double V = volumeOf(Q);
    if (step.debug) step.units.writeFree(step.units.LIST, "QS,VS,QL,VL,QT,VT", Q, V, QL, VL, QH, VH);
    if (std::abs(VM - V) < error) best = Q, error = std::abs(VM - V);
    if (VM > V) QL = Q, VL = V;
    else QH = Q, VH = V;
  }
  return best;
}

// How far water mixes along the channel within a step.
double dispersionLength(const ChannelNode& channel, double Q, double seconds) {
  return Q > 0 ? std::sqrt(std::pow(Q, 1 - channel.W2) * seconds / (channel.W1 * channel.SLOPE)) : 0;
}
// The same over the way that a small wave travels.
double relativeDispersion(const ChannelNode& c, double Q, double seconds) {
  return Q > 0 ? c.A1 * c.A2 * std::pow(Q, c.A2 - 0.5 - 0.5 * c.W2) / std::sqrt(seconds * c.W1 * c.SLOPE) : 0;
}

// Around each wave the water becomes one parcel, as long as it mixes. That keeps their number small, too.
Routed mix(ChannelNodes nodes, const BranchStep& step, std::vector<Parcel>& parcels, std::span<const double> lateral) {
  Routed routed = Routed::Smooth;
  const double end = nodes.back().XNODE;
  const double DLMIN = 0.5 * (end - nodes[0].XNODE) / static_cast<double>(MXPARCEL - nodes.size());
  std::vector<Parcel> mixed{parcels[0]};
  std::span<Parcel> next = std::span(parcels).subspan(1);
  double XL = parcels[0].PARCELX;
  while (!next.empty()) {
    const Parcel above = mixed.back();
    const double wave = next[0].PARCELX;
    const int j = subreachOf(wave, nodes);
    const auto keepWave = [&](double x) {
      mixed.push_back(next[0]);
      next = next.subspan(1);
      XL = x;
    };
    double DLEN = dispersionLength(nodes[j], above.PARCELQ, step.seconds);
    if (relativeDispersion(nodes[j], above.PARCELQ, step.seconds) > 1.15) routed = Routed::Rough;
    if (DLEN < 1) {
      keepWave(wave);
      continue;
    }
    if (DLEN < DLMIN) {
      DLEN = DLMIN;
      step.units.writeFree(step.units.LIST, " Dispersion length increased to keep", " NS < NOSH");
    }

    if (DLEN < 100 * std::abs(wave - XL - DLEN) && wave - DLEN >= XL) XL = wave - DLEN;
    double XR = std::min(XL + 2 * DLEN, end);
    const std::size_t KR = parcelAt(XR, next);
    if (KR + 1 < next.size()) XR = std::min(XR, (next[KR].PARCELX + next[KR + 1].PARCELX) / 2);
    const bool same = std::abs(dischargeIn(j, above, nodes, lateral) - next[0].PARCELQ) < step.QTOL;
    if ((KR == 0 && same) || XR <= XL) {
      keepWave(std::max(XR, wave));
      continue;
    }

    const Water before = SGWF1BRQ1VOL(nodes, above, next, lateral, XL, XR);
    if (step.debug) {
      step.units.writeFree(step.units.LIST, "COMPUTE VOLUMES WITH ", "KL,KR,XL,XR,DL", mixed.size(), mixed.size() + KR + 1, XL,
                           XR, DLEN);
      step.units.writeFree(step.units.LIST, "Start,VM", before.volume);
    }
    const double Q = mixedDischarge(before, step, [&](double trial) {
      return SGWF1BRQ1VOL(nodes, {trial, XL}, {}, lateral, XL, XR).volume;
    });
    const double below = dischargeIn(subreachOf(XR, nodes), next[KR], nodes, lateral);
    if (XL <= above.PARCELX && mixed.size() > 1) mixed.pop_back();
    mixed.push_back({Q, XL});
    if (XR >= end) break;
    next = next.subspan(KR);
    next[0] = {below, XR};
    XL = XR;
    if (mixed.size() + next.size() > MXPARCEL) return Routed::TooManyWaves;
  }
  parcels = std::move(mixed);
  return routed;
}

}  // namespace

// ---- Waves ----

namespace {

// The waves of a branch while they travel through a step, event after event. Times are counted in hundredths of a second, and
// held as reals: that of a wave which nearly stands still can be beyond all integers.
class Waves {
 public:
  Waves(ChannelNodes nodes, const BranchStep& step, std::span<const Parcel> parcels, std::span<const double> QLATK)
      : nodes(nodes), step(step), QLATK(QLATK), NSTEPCS(std::round(step.seconds * 100)), lateral(nodes.size()) {
    const int count = static_cast<int>(parcels.size());
    for (int m = 0; m < count; ++m) {
      const Parcel& p = parcels[static_cast<std::size_t>(m)];
      waves.push_back({.Q = p.PARCELQ, .x = p.PARCELX, .reach = subreachOf(p.PARCELX, nodes), .before = m - 1,
                       .after = m + 1 < count ? m + 1 : 0});
    }
    for (int m = 1; m < count; ++m) setSpeed(waves[m]);
    for (int m = 1; m < count; ++m) schedule(m);
  }

  void travel() {
    while (!events.empty()) {
      const Event e = events.top();
      events.pop();
      if (waves[e.wave].turn == e.turn) happen(e);
    }
  }

  std::vector<Parcel> parcels() const {
    std::vector<Parcel> all{{waves[0].Q, waves[0].x}};
    for (int m = waves[0].after; m > 0; m = waves[m].after)
      all.push_back({waves[m].Q, std::max(waves[m].x, all.back().PARCELX)});
    return all;
  }

  // What entered each node: as a mean over the step, and at its end.
  void closeNodes(std::span<double> mean, std::span<double> last) {
    int m = 0;
    std::vector<double> above(nodes.size());
    for (int J = 1; J + 1 < static_cast<int>(nodes.size()); ++J) {
      while (waves[m].after != 0 && waves[waves[m].after].reach < J) m = waves[m].after;
      above[J] = carry(waves[m].Q, waves[m].reach, J - 1, QLATK);
    }
    for (int J = 1; J + 1 < static_cast<int>(nodes.size()); ++J) {
      last[J] = enter(J, above[J], NSTEPCS);
      mean[J] = lateral[J].LVOL / step.seconds;
    }
  }

 private:
  struct Wave {
    double Q;      // discharge just below it
    double x;      // where it was at the time `moved`
    int reach;     // subreach there
    double WAVECEL = 0, moved = 0;
    int before, after;  // its neighbours; 0 is the upper end of the branch, and none below it
    int turn = 0;       // events of an earlier turn don't happen
  };
  enum class Kind { StepEnds, ReachesNode, CatchesNext };
  struct Event {
    double time;
    int wave, turn;
    Kind kind;
    bool operator<(const Event& e) const { return time > e.time || (time == e.time && wave < e.wave); }  // the first one on top
  };
  struct Lateral { double LVOL = 0, time = 0; };  // what entered up to a time

  // A node gives what it has to, and takes no more than the discharge Q above it.
  double enter(int N, double Q, double time) {
    const double real = std::max(QLATK[N], -Q);
    lateral[N].LVOL += real * 0.01 * (time - lateral[N].time);
    lateral[N].time = time;
    return real;
  }

  void setSpeed(Wave& w) {
    const Wave& above = waves[w.before];
    w.WAVECEL = SGWF1BRQ1CELER(nodes[w.reach], carry(above.Q, above.reach, w.reach, QLATK), w.Q, step.QTOL);
  }

  void schedule(int m) {
    Wave& w = waves[m];
    Event e{NSTEPCS, m, ++w.turn, Kind::StepEnds};
    if (w.WAVECEL > 0) {
      const double time = std::round(100 * (nodes[w.reach + 1].XNODE - w.x) / w.WAVECEL) + w.moved;
      if (time <= e.time) e.time = time, e.kind = Kind::ReachesNode;
    }
    if (w.after > 0) {
      const Wave& next = waves[w.after];
      const double gap = next.x - w.x + 0.01 * (w.moved * w.WAVECEL - next.moved * next.WAVECEL);
      const double faster = w.WAVECEL - next.WAVECEL;
      if (faster > gap / step.seconds) {
        const double time = std::max(std::round(100 * gap / faster), w.moved);
        if (time <= e.time) e.time = time, e.kind = Kind::CatchesNext;
      }
    }
    events.push(e);
  }

  void happen(const Event& e) {
    Wave& w = waves[e.wave];
    w.x += w.WAVECEL * 0.01 * (e.time - w.moved);
    w.moved = e.time;
    double reached = near;
    if (e.kind == Kind::CatchesNext) merge(e.wave), reached = 1;
    const bool atNode = e.kind == Kind::ReachesNode || w.x > nodes[w.reach + 1].XNODE - reached;
    if (e.kind == Kind::StepEnds && !atNode) return;
    if (atNode && !passNode(w)) {
      if (w.before > 0) schedule(w.before);
      return;
    }
    setSpeed(w);
    if (w.before > 0) schedule(w.before);
    schedule(e.wave);
  }

  // The parcel between two waves is gone. The next one may stand at a node, which had the water of that parcel so far.
  void merge(int m) {
    Wave &w = waves[m], &next = waves[w.after];
    if (next.WAVECEL <= 0) w.x = next.x;
    while (w.reach < next.reach) {
      ++w.reach;
      w.Q += enter(w.reach, w.Q, w.moved);
    }
    w.Q = next.Q;
    w.after = next.after;
    if (w.after > 0) waves[w.after].before = m;
    ++next.turn;
  }

  // False when the wave leaves the branch, and with it whatever rounding has left below.
  bool passNode(Wave& w) {
    const int N = w.reach + 1;
    if (N + 1 == static_cast<int>(nodes.size())) {
      ++w.turn;
      for (int m = w.after; m > 0; m = waves[m].after) ++waves[m].turn;
      waves[w.before].after = 0;
      return false;
    }
    w.x = nodes[N].XNODE;
    w.reach = N;
    w.Q += enter(N, w.Q, w.moved);
    return true;
  }

  ChannelNodes nodes;
  const BranchStep& step;
  std::span<const double> QLATK;
  const double NSTEPCS;  // end of the step
  std::vector<Lateral> lateral;
  std::vector<Wave> waves;
  std::priority_queue<Event> events;
};

}  // namespace

// ---- A branch step ----

namespace {

// The water of this step comes down from above the upper end.
void addInflow(ChannelNodes nodes, const BranchStep& step, std::vector<Parcel>& parcels, double Q) {
  if (std::abs(Q - parcels[0].PARCELQ) >= step.QTOL) parcels.insert(parcels.begin(), Parcel{});
  const double area = nodes[0].area(Q);
  parcels[0] = {Q, nodes[0].XNODE - (area > nodes[0].AO ? step.seconds * Q / area : 0)};
}

// Where the lateral inflow of a node changes, the water that has passed it keeps the discharge it had.
void beginAtNodes(ChannelNodes nodes, const BranchStep& step, std::vector<Parcel>& parcels, std::span<const double> QLATK,
                  std::span<const double> QLATPREV) {
  for (int J = 1; J + 1 < static_cast<int>(nodes.size()); ++J) {
    if (std::abs(QLATPREV[J] - QLATK[J]) < step.QTOL) continue;
    const double x = nodes[J].XNODE;
    const std::size_t m = parcelAt(x, parcels);
    const double area = nodes[J].area(parcels[m].PARCELQ);
    if (std::abs(x - parcels[m].PARCELX) < (area > 0 ? step.QTOL * step.seconds / area : 0.01)) continue;
    const double Q = dischargeIn(J, parcels[m], nodes, QLATPREV);
    parcels.insert(parcels.begin() + static_cast<std::ptrdiff_t>(m) + 1, {Q, x});
  }
}

}  // namespace

Routed SGWF1BRQ1WAVE(ChannelNodes nodes, const BranchStep& step, std::vector<Parcel>& parcels, std::span<double> QLATK,
                     std::span<double> QLATPREV) {
  QLATPREV[0] = QLATK[0] = std::max(QLATK[0], 0.0);
  addInflow(nodes, step, parcels, QLATK[0]);
  const Routed routed = mix(nodes, step, parcels, QLATPREV);
  if (routed == Routed::TooManyWaves) return routed;
  show(step, " AFTER MIX J,N", " F=", parcels);
  while (parcels.size() > 1 && parcels.back().PARCELX >= nodes.back().XNODE) parcels.pop_back();
  parcels[0].PARCELX = nodes[0].XNODE;
  beginAtNodes(nodes, step, parcels, QLATK, QLATPREV);
  if (parcels.size() > MXPARCEL) return Routed::TooManyWaves;
  show(step, "AFTER TF SHOCKS", "F=", parcels);

  Waves waves(nodes, step, parcels, QLATK);
  waves.travel();
  parcels = waves.parcels();
  waves.closeNodes(QLATK, QLATPREV);
  while (parcels.size() > 1 && parcels[1].PARCELX <= nodes[0].XNODE + near) parcels.erase(parcels.begin());
  parcels[0].PARCELX = nodes[0].XNODE;
  show(step, "AFTER MOVE J,N, PX=", "F", parcels);
  return routed;
}

double SGWF1BRQ1CHK(ChannelNodes nodes, const BranchStep& step, int J, std::span<const Parcel> parcels,
                    std::span<const double> QLATK, std::span<const double> QLATPREV, double QNODE, double& VSUB) {
  const double V0 = VSUB, x = nodes[J].XNODE;
  const std::size_t m = parcelAt(x, parcels);
  VSUB = SGWF1BRQ1VOL(nodes, parcels[m], parcels.subspan(m + 1), QLATPREV, x, nodes[J + 1].XNODE).volume;
  double Q = QNODE + QLATK[J + 1] + (V0 - VSUB) / step.seconds;
  if (Q < 0)
    step.units.write(step.units.LIST, "('Computed negative flow of',G14.3,' at',I4,' branch',I3,' node',I3)"_f, Q, step.number,
                     step.branch, J + 2);
  if (Q < step.QTOL) Q = 0;
  if (step.debug) step.units.writeFree(step.units.LIST, "VO,V(I,N,J),AQ", V0, VSUB, Q);
  return Q;
}
