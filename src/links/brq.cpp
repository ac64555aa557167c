#include "links/brq.h"

#include <algorithm>

// ---- What enters from outside ----

namespace {

// Reads what changes with a branch step. An inflow holds until there is another one.
Outcome readInflows(Brq& brq, int k, Units& units) {
  Brq::ByNode& BCQ = brq.BCQ.back();
  int count = 0;
  if (units.tryRead(brq.IN, "(18X,I3)"_f, count) != Outcome::Read) {
    units.write(units.LIST, "('Format error on number of boundary condition for time',I5)"_f, k);
    return Outcome::Bad;
  }
  for (int record = 1; record <= count; ++record) {
    int branch = 0, J = 0;
    double Q = 0;
    const Outcome outcome = units.tryRead(brq.IN, "(10X,I3,5X,I3,3X,G14.5)"_f, branch, J, Q);
    const bool known = outcome == Outcome::Read && branch >= 1 && branch <= static_cast<int>(brq.branches.size()) && J >= 1 &&
                       J <= brq.branches[static_cast<std::size_t>(branch) - 1].NNODE;
    if (!known) {
      units.write(units.LIST, "('Format error on boundary condition',I5,' Time step',I5)"_f, record, k);
      if (outcome == Outcome::Read) units.write(units.LIST, "(' THE NETWORK HAS NO NODE',I4,' IN A BRANCH',I4)"_f, J, branch);
      return Outcome::Bad;
    }
    if (brq.IBRQDEBUG) units.writeFree(units.LIST, "J,N,I,TRB", brq.stepNumber(), branch, J, Q);
    const Brq::Branch& b = brq.branches[static_cast<std::size_t>(branch) - 1];
    if (J < b.NNODE) BCQ[b.node(J)] = Q;
  }
  return Outcome::Read;
}

[[noreturn]] void stopAdvance(const Brq& brq, Units& units) {
  units.write(units.LIST, "(' Something wrong in subroutine GWF1BRQ1AD for time',I5)"_f, brq.stepNumber());
  USTOP();
}

}  // namespace

void GWF1BRQ1AD(Brq& brq, const Time& time, Units& units) {
  const ReadingPhase reading(units);
  units.forgetLastRead();
  brq.start = brq.passage.end;
  brq.seen.clear();
  brq.passage.QNODEK.clear();
  constexpr double hours[] = {0, 1.0 / 3600, 1.0 / 60, 1, 24, 8760};  // by ITIMEUNIT
  const double hour = hours[time.ITIMEUNIT], steps = time.DELT * hour / brq.BRANCHDT, NSUBSTEP = std::round(steps);
  if (NSUBSTEP < 1 || std::abs(steps - NSUBSTEP) > 0.01) {
    units.writeFree(units.LIST, " AQUILEX time step is not an even multiple of");
    units.writeFree(units.LIST, " the branqo time step.");
    if (hour == 0) units.writeFree(units.LIST, " The time unit of the model is undefined.");
    stopAdvance(brq, units);
  }
  units.writeFree(units.LIST, " No of BRANQO steps per AQUILEX step = ", static_cast<long>(NSUBSTEP));
  brq.perTimeUnit = hour * 3600 / NSUBSTEP;

  Brq::ByNode last = brq.BCQ.empty() ? Brq::ByNode(brq.nodes.size()) : std::move(brq.BCQ.back());
  brq.BCQ.clear();
  for (int k = 1; k <= NSUBSTEP; ++k) {
    brq.BCQ.push_back(k == 1 ? std::move(last) : brq.BCQ.back());
    if (readInflows(brq, k, units) != Outcome::Read) stopAdvance(brq, units);
  }
}

// ---- Seepage ----

namespace {

// From the aquifer into the channel, length³/second: SEEPCOND · (head − SEEPSTAGE) + SEEPFIX.
struct Seepage {
  double SEEPQ = 0, SEEPCOND = 0, SEEPSTAGE = 0, SEEPFIX = 0;
};

Seepage fixed(double Q) { return {.SEEPQ = Q, .SEEPFIX = Q}; }

// The head counts at some time of the step: with the weight w at its end.
struct Head {
  double h, w, HOLD;
};
Head headIn(int k, int NSUBSTEP, bool backward, int cell, const Flow& flow) {
  const double w = backward ? 1 : (k - 0.5) / NSUBSTEP, HOLD = flow.HOLD[cell];
  return {HOLD + w * (flow.HNEW[cell] - HOLD), w, HOLD};
}

// Between a bed and the subreach above it, which has the length L and holds the volume V.
Seepage SGWF1BRQ1SEEP(const Brq::Bed& bed, const ChannelNode& channel, double L, double V, double h, bool debug, Units& units) {
  const double A = V / L, Q = channel.discharge(A), W = channel.width(Q), D = Q > 0 ? A / W : 0;
  const double DH = h - bed.BEDTOP - D;
  double P = L * W;
  if (h < bed.BEDTOP - bed.BEDTHICK) return fixed(-bed.BEDK * P * (bed.BEDTHICK + D) / bed.BEDTHICK);
  if (D <= 0 && DH <= 0) return {};
  if (DH > 0) {  // the higher the ground water, the wider the ground that it leaves
    const bool power = channel.A2 > 2 * channel.W2;
    const double wider = power ? channel.width(std::pow((DH + D) * channel.W1 / channel.A1, 1 / (channel.A2 - channel.W2)))
                               : W + 2 * DH;
    P = L * wider;
    if (debug) units.writeFree(units.LIST, power ? " Width, Area based on gw head" : " Width, Area based on GW head", wider, P);
  }
  const double SEEPCOND = P * bed.BEDK / bed.BEDTHICK;
  return {.SEEPQ = SEEPCOND * DH, .SEEPCOND = SEEPCOND, .SEEPSTAGE = D + bed.BEDTOP};
}

// A channel that runs dry gives less than was wanted: first whoever takes water there goes short, then the aquifer.
void limit(Seepage& s, double BCQ, double QLATK, const BranchStep& step, int J) {
  const double T = s.SEEPQ + BCQ, S = QLATK - T;
  if (T >= 0 || S <= 1e-6 * -T) return;
  const auto tell = [&](std::string_view what, double Q) {
    if (!step.debug) return;
    step.units.write(step.units.LIST, "(A,G12.3,' at time step',I6,' Branch',I4,' Node',I4)"_f, what, Q,
                     step.number, step.branch, J);
  };
  if (BCQ < 0) tell(" Channel dry, reduced BC withdrawal to", std::min(BCQ + S, 0.0));
  if (BCQ < 0 && -BCQ >= S) return;
  s = fixed(s.SEEPQ + std::min(BCQ, 0.0) + S);
  tell(" Channel dry, limited GW seepage to", s.SEEPQ);
}

}  // namespace

// ---- A time step ----

namespace {

class Network {
 public:
  Network(const Brq& brq, bool backward, const Flow& flow, Units& units)
      : brq(brq), backward(backward || brq.IBACKDIFF), flow(flow), units(units), seepage(brq.nodes.size()) {
    result.end = brq.start;
    for (Brq::ByNode* sum : {&result.HCSUM, &result.RHSSUM}) sum->resize(brq.nodes.size());
  }

  Brq::Passage run() {
    for (int k = 1; k <= brq.NSUBSTEP(); ++k) {
      seep(k);
      QLATK = brq.BCQ[k - 1];
      for (std::size_t n = 0; n < QLATK.size(); ++n) QLATK[n] += seepage[n].SEEPQ;
      QNODE.assign(QLATK.size(), 0);
      for (const int b : brq.order) SGWF1BRQ1ROUTE(b, k);
      result.QNODEK.push_back(QNODE);
      result.VSUBK.push_back(result.end.VSUB);
    }
    if (rough) units.writeFree(units.LIST, " Warning DL>C DT, Increase DT to smooth.");
    return std::move(result);
  }

 private:
  Head head(int k, int node) const { return headIn(k, brq.NSUBSTEP(), backward, brq.beds[node].cell, flow); }

  // The first iteration knows no volumes at the end of the branch step, only those at its start.
  void seep(int k) {
    const Brq::ByNode& VSUB = brq.seen.empty() ? result.end.VSUB : brq.seen[k - 1];
    for (std::size_t b = 0; b < brq.branches.size(); ++b) {
      const Brq::Branch& branch = brq.branches[b];
      for (int J = 2; J < branch.NNODE; ++J) {
        const int n = branch.node(J), cell = brq.beds[n].cell;
        seepage[n] = {};
        if (cell < 0 || flow.IBOUND[cell] == 0) continue;
        const double L = brq.nodes[n].XNODE - brq.nodes[n - 1].XNODE;
        seepage[n] = SGWF1BRQ1SEEP(brq.beds[n], brq.nodes[n - 1], L, VSUB[n - 1], head(k, n).h, brq.IBRQDEBUG, units);
      }
      if (brq.IBRQDEBUG) showSeepage(k, static_cast<int>(b) + 1, branch);
    }
  }

  void showSeepage(int k, int number, const Brq::Branch& b) const {
    units.write(units.LIST, "(' For time step ',I5,', branch ',I3,' The requested Seepage =')"_f, k, number);
    std::vector<double> all;
    for (int J = 2; J < b.NNODE; ++J) all.push_back(seepage[b.node(J)].SEEPQ);
    units.write(units.LIST, "(10G11.4)"_f, std::span<const double>(all));
  }

  // Lets the water of a branch step run through one branch, and divides what comes out at its lower junction.
  void SGWF1BRQ1ROUTE(int b, int k) {
    const Brq::Branch& branch = brq.branches[b];
    const ChannelNodes nodes = brq.channel(branch);
    const BranchStep step{brq.BRANCHDT * 3600, brq.QTOL, units, brq.IBRQDEBUG, b + 1, brq.stepNumber() + k - 1};
    const auto part = [&](Brq::ByNode& all) { return std::span(all).subspan(branch.first, branch.NNODE); };
    std::vector<Parcel>& parcels = result.end.parcels[b];
    const std::span<double> lateral = part(QLATK), QLATPREV = part(result.end.QLATPREV);
    const Routed routed = SGWF1BRQ1WAVE(nodes, step, parcels, lateral, QLATPREV);
    if (routed == Routed::TooManyWaves) stop(b);
    rough = rough || routed == Routed::Rough;

    QNODE[branch.first] = lateral[0];
    for (int J = 1; J < branch.NNODE; ++J) {
      const int n = branch.node(J);
      if (J >= 2 && brq.beds[n].cell >= 0) add(n, J, k, step);
      QNODE[n + 1] = SGWF1BRQ1CHK(nodes, step, J - 1, parcels, lateral, QLATPREV, QNODE[n], result.end.VSUB[n]);
    }
    divide(branch.IDNJ, b);
  }

  // The seepage of a node to the sums of the time step.
  void add(int n, int J, int k, const BranchStep& step) {
    Seepage& s = seepage[n];
    limit(s, brq.BCQ[k - 1][n], QLATK[n], step, J);
    const Head at = head(k, n);
    result.HCSUM[n] += at.w * s.SEEPCOND;
    result.RHSSUM[n] += s.SEEPCOND * ((1 - at.w) * at.HOLD - s.SEEPSTAGE) + s.SEEPFIX;
    if (step.debug && step.branch == 1) units.writeFree(units.LIST, "Final I, SEP", J, s.SEEPQ);
  }

  // The last branch to reach a junction within the network has the water of all.
  void divide(int junction, int b) {
    if (junction < 1 || junction > brq.NJUNCT) return;
    double sum = 0;
    bool after = false;
    for (const int c : brq.order) {
      if (brq.branches[c].IDNJ == junction) {
        if (after) return;
        sum += QNODE[brq.branches[c].last()];
      }
      after = after || c == b;
    }
    for (const Brq::Branch& c : brq.branches)
      if (c.IUPJ == junction) QLATK[c.first] = sum * c.FRACIN;
  }

  [[noreturn]] void stop(int b) const {
    units.writeFree(0, " Too many shocks in branch", b + 1);
    units.write(units.LIST, "(' Something wrong in subroutine GWF1BRQ1FM for time',I5)"_f, brq.stepNumber());
    units.write(units.LIST, "(' Too many waves in branch',I3,' at J=',I5)"_f, b + 1, brq.stepNumber());
    USTOP();
  }

  const Brq& brq;
  const bool backward;
  const Flow& flow;
  Units& units;
  Brq::Passage result;
  std::vector<Seepage> seepage;
  Brq::ByNode QLATK, QNODE;  // of the branch step
  bool rough = false;
};

}  // namespace

bool atRest(const Brq& brq, double HCLOSE) {
  const Brq::Passage& p = brq.passage;
  const auto depth = [&](const Brq::ByNode& VSUB, int n) {
    const double area = VSUB[n] / (brq.nodes[n + 1].XNODE - brq.nodes[n].XNODE);
    const double W = brq.nodes[n].width(brq.nodes[n].discharge(area));
    return W > 0 ? area / W : 0;
  };
  for (int k = 0; k < brq.NSUBSTEP(); ++k) {
    const Brq::ByNode& before = !brq.seen.empty() ? brq.seen[k] : k > 0 ? p.VSUBK[k - 1] : brq.start.VSUB;
    for (int n = 1; n < static_cast<int>(brq.beds.size()); ++n)
      if (brq.beds[n].cell >= 0 && std::abs(depth(p.VSUBK[k], n - 1) - depth(before, n - 1)) > HCLOSE) return false;
  }
  return true;
}

void GWF1BRQ1FM(Brq& brq, const Time& time, Flow& flow, Units& units) {
  brq.passage = Network(brq, time.steady(), flow, units).run();
  for (std::size_t n = 0; n < brq.beds.size(); ++n) {
    const int cell = brq.beds[n].cell;
    if (cell < 0 || flow.IBOUND[cell] <= 0) continue;
    flow.RIGHTSIDE[cell] += brq.passage.RHSSUM[n] * brq.perTimeUnit;
    flow.HCOEF[cell] -= brq.passage.HCSUM[n] * brq.perTimeUnit;
  }
}

void learn(Brq& brq) { brq.seen = brq.passage.VSUBK; }
