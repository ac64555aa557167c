// What the heads of a time step change with the value of each parameter, and with them what is observed.

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

#include "driver/phases.h"
#include "driver/sensitivityoutput.h"
#include "flow/lpf.h"
#include "obs/observations.h"
#include "sen/equation.h"
#include "sen/pes.h"
#include "solvers/pcg.h"
#include "stress/chd.h"
#include "stress/drn.h"
#include "stress/drt.h"
#include "stress/ets.h"
#include "stress/evt.h"
#include "stress/ghb.h"
#include "stress/hfb.h"
#include "stress/rch.h"
#include "stress/riv.h"
#include "stress/str.h"
#include "stress/wel.h"
#include "util/parameterarrays.h"
#include "subsidence/ibs.h"
#include "subsidence/sub.h"
#include "surface/lak.h"
#include "surface/sfrrouting.h"
#include "wells/fixedpoint.h"
#include "wells/mnw1.h"
#include "wells/mnw2.h"

namespace {

// What some packages find out besides the heads answers to these, and the heads to it. The equations leave that out.
void warnOfFixedUnknowns(const Pass& p, Units& units) {
  const auto warn = [&](bool inUse, std::string_view what) {
    if (inUse)
      units.warn(units.LIST, "('SENSITIVITIES ARE COMPUTED AS IF ',A,/,' STAYED THE SAME WHEN HEADS CHANGE')"_f, what);
  };
  warn(p.lak != nullptr, "THE STAGES OF LAKES");
  warn(p.str || p.sfr, "THE FLOWS AND STAGES OF STREAMS");
  warn(p.mnw1 || p.mnw2, "SOME WATER LEVELS OF WELLS THROUGH SEVERAL LAYERS");
  warn(p.ibs || p.sub || p.swt, "WHAT INTERBEDS KEEP OF EARLIER HEADS");
}

}  // namespace

void startSensitivities(Run& r) {
  if (!r.sen || !r.sen->computes()) return;
  if (r.pes && r.pes->IFO == 1 && r.pes->LASTX < 1) return;  // those of the last pass stay in use
  if (r.pass->ITERP == 1) warnOfFixedUnknowns(*r.pass, r.units);
  r.pass->sensitivities = std::make_unique<HeadSensitivities>(*r.sen, r.grid, r.time, r.units);
  r.sen->OBSSENS = ObservationSensitivities(r.sen->NPE(), r.observations ? r.observations->ND() : 0);
}

std::vector<FollowingReach> strReaches;  // TRIAL: belongs into HeadSensitivities

namespace {

// A head that stays at the top of its cell, while the flow from above answers: see UpperHalves.
struct Pinned {
  int cell, above;
  double stiffness;  // how much less comes from above for each unit that the head would rise: much
};
std::vector<Pinned> pinned;
std::vector<double> outflowByStage;  // of the segments that begin in lakes
std::vector<FollowingReach> sfrReaches;  // TRIAL: belongs into HeadSensitivities

using Parameter = Parameters::Parameter;

void differentiateByHeads(Run& r) {
  Pass& p = *r.pass;
  HeadSensitivities& s = *p.sensitivities;
  differentiateByHeads(*p.flowPackage, p.time, p.flow, s);
  if (p.hfb && s.thicknessFollows) differentiateBarriersByHead(*p.hfb, *p.flowPackage, r.grid, p.flow, s.changes);
}

bool isAny(const std::string& type, std::initializer_list<std::string_view> types) {
  return std::ranges::find(types, type) != types.end();
}

}  // namespace

void changeBoundaries(const Run& r, const Parameter& parameter, Cells<Real>& rightSide) {
  const Pass& p = *r.pass;
  const Parameters& parameters = r.parameters;
  const std::string& type = parameter.PARTYP;
  if (p.ghb && type == "GHB") SEN1GHB6FM(*p.ghb, parameter, p.flow, rightSide);
  if (p.drn && type == "DRN") SEN1DRN6FM(*p.drn, parameter, p.flow, rightSide);
  if (p.riv && type == "RIV") SEN1RIV6FM(*p.riv, parameter, p.flow, rightSide);
  if (p.str && type == "STR") SEN1STR6FM(*p.str, parameter, p.flow, rightSide);
  if (p.wel && type == "Q") SEN1WEL6FM(*p.wel, parameter, p.flow, rightSide);
  if (p.rch && type == "RCH") SEN1RCH6FM(*p.rch, parameter, parameters, r.grid, p.flow, rightSide);
  if (p.evt && type == "EVT") SEN1EVT6FM(*p.evt, parameter, parameters, r.grid, p.flow, rightSide);
  if (p.ets && type == "ETS") SEN1ETS1FM(*p.ets, parameter, parameters, r.grid, p.flow, rightSide);
  if (p.drt && type == "DRT") SEN1DRT1FM(*p.drt, parameter, p.flow, rightSide);
}

namespace {

// What flows change with the value of parameter i in the list while all heads stay.
void differentiate(Run& r, int i, Cells<Real>& rightSide) {
  Pass& p = *r.pass;
  const Parameter& parameter = r.parameters.table[i];
  const Parameters& parameters = r.parameters;
  const std::string& type = parameter.PARTYP;
  changeBoundaries(r, parameter, rightSide);
  HeadSensitivities& s = *p.sensitivities;
  FaceValues& byParameter = s.changes.byParameter;
  if (s.conducts) byParameter.clear();  // of the parameter before
  s.conducts = isAny(type, {"HK", "HANI", "VK", "VANI", "VKCB", "KDEP", "LVDA", "HFB"});
  if (s.conducts) {
    p.flowPackage->conductancesByParameter(parameter, parameters, p.flow, byParameter);
    if (p.hfb) SEN1HFB6FM(*p.hfb, parameter, *p.flowPackage, r.grid, p.flow, byParameter);
    addConductanceChanges(byParameter, *p.flowPackage, p.flow, rightSide);
  }
  if (FaceValues& crossFlows = s.changes.crossFlows; !crossFlows.empty()) {
    crossFlows.clear();
    p.flowPackage->crossFlowsByParameter(parameter, r.sen->list[i].BSCAL, parameters, p.flow, crossFlows);
    addCrossFlowChanges(crossFlows, r.grid, p.flow, rightSide);
  }
  if (p.time.steady() || !isAny(type, {"SS", "SY", "SYTP"})) return;
  Cells<Real> released = r.grid.cells<Real>();
  p.flowPackage->storageByParameter(parameter, parameters, p.time, p.flow, released);
  for (int n = 0; n < r.grid.nodes(); ++n) rightSide[n] -= released[n];
}

// Interbeds that yield water at once.
std::span<const Interbeds> interbedsOf(const Pass& p) {
  if (p.ibs) return p.ibs->layers;
  if (p.sub) return p.sub->noDelay;
  return {};
}

// What the levels of lakes and wells change with the parameter while all heads stay, and what cells get for it.
void changeLevels(Run& r, const Parameter& parameter, HeadSensitivities::Past& past, Cells<Real>& rightSide) {
  Pass& p = *r.pass;
  HeadSensitivities& s = *p.sensitivities;
  if (s.levels.empty()) return;
  Cells<double> K = r.grid.cells<double>(), VK = K;  // of their logarithms
  const std::string& type = parameter.PARTYP;
  if (isAny(type, {"HK", "VK"}))
    for (int k = 1; k <= r.grid.NLAY; ++k)
      forFactors(parameter, k, r.parameters, r.grid.plane(), [&](int t, Real factor) {
        const int n = r.grid.cell(1, 1, k) + t;
        if (type == "HK") {
          if (const auto C = p.flowPackage->conductivity(n); C && C->alongRow > 0) K[n] += factor / C->alongRow;
        } else if (const auto C = p.flowPackage->verticalConductivity(n); C && *C > 0) {
          VK[n] += factor / *C;
        }
      });
  for (FollowingLevel& l : s.levels) {
    l.streams = 0;
    const double old = l.lake ? past.stages[l.lake - 1] : 0;
    double loss = -l.byOld * old;
    for (const auto& f : l.faces) loss += f.byK * K[f.cell] + f.byVK * VK[f.cell];
    l.own = l.stiffness < 1e30 ? -loss / l.stiffness : 0;
    const double pressing = l.weight * l.own + (1 - l.weight) * old;
    for (const auto& f : l.faces)
      rightSide[f.cell] -= f.byLevel * pressing + f.byK * K[f.cell] + f.byVK * VK[f.cell];
  }
}

void remember(const Run& r, HeadSensitivities::Past& past) {
  const Pass& p = *r.pass;
  const HeadSensitivities& s = *p.sensitivities;
  std::ranges::fill(past.stages, 0);
  for (const FollowingLevel& l : s.levels)
    if (l.lake) past.stages[l.lake - 1] = l.change(s.SNEW);
  const auto interbeds = interbedsOf(p);
  for (std::size_t i = 0; i < interbeds.size(); ++i)
      rememberCritical(interbeds[i], s.SNEW, r.grid, p.flow, past.critical[i]);
  if (p.sub) rememberBeds(*p.sub, s.SNEW, r.grid, p.time, p.flow, past.bedHeads, past.bedCritical);
}

// Cells that have no head have no sensitivity: should they become wet again, they begin with that.
void forgetDryCells(const Flow& flow, Cells<double>& SNEW) {
  for (int n = 0; n < SNEW.size(); ++n)
    if (flow.IBOUND[n] == 0) SNEW[n] = 0;
}

struct Solution {
  bool converged = false;
  bool equationPresent = true;  // false when there is nothing that could change the heads
};

// By so much numbers can change that are rounded anew in every iteration. Nobody can ask them to come closer.
template <class T>
double rounding(const Cells<T>& values) {
  double largest = 0;
  for (int n = 0; n < values.size(); ++n) largest = std::max<double>(largest, std::abs(values[n]));
  return std::max(10. * std::numeric_limits<Real>::epsilon(), 1e-13) * largest;
}

// Conjugate gradients, for solvers that can't let levels follow.
std::unique_ptr<Pcg> ownSolver;  // TRIAL: belongs into HeadSensitivities

Solution solve(Run& r, const Sen::Listed& listed, const Cells<Real>& fixed) {
  Pass& p = *r.pass;
  HeadSensitivities& s = *p.sensitivities;
  const bool followsHeads = s.followsHeads() || p.drt || p.str || p.sfr || !pinned.empty() || !s.levels.empty();
  std::vector<Solver*> solvers(r.solvers.begin(), r.solvers.end());
  if ((!s.levels.empty() || p.str || p.sfr) && !solvers.front()->followsLevels()) {
    if (!ownSolver) {
      ownSolver = std::make_unique<Pcg>();
      ownSolver->MXITER = 200, ownSolver->ITER1 = 200, ownSolver->RELAXFAC = 0.99;
      ownSolver->prepare(r.grid);
    }
    solvers = {ownSolver.get()};
  }
  const int MXITER = solvers.front()->MXITER;
  const double relaxed = r.sen->SENSCONVMULT;
  // Streams follow the heads step by step: that can take many steps, where they mostly follow the streams.
  std::vector<FollowingReach>& reaches = p.sfr ? sfrReaches : strReaches;
  const auto lagged = [&] {
    std::vector<double> all = below(reaches, s.SNEW);
    for (const Pinned& q : pinned) all.push_back(q.stiffness * s.SNEW[q.cell]);
    return all;
  };
  std::vector<double> under = lagged();
  FixedPoint steps;
  for (int KITER = 1; KITER <= MXITER; ++KITER) {
    if (KITER > 1 && !under.empty()) under = steps.next(under, lagged());
    if (KITER == 1 || followsHeads) p.flow.RIGHTSIDE = fixed;
    if (followsHeads) addHeadChanges(s, *p.flowPackage, p.flow, p.flow.RIGHTSIDE);
    if (p.drt) returnWithHeads(*p.drt, s.SNEW, p.flow, p.flow.RIGHTSIDE);
    for (std::size_t i = 0; i < pinned.size(); ++i) p.flow.RIGHTSIDE[pinned[i].above] -= under[reaches.size() + i];
    if (p.str) followHeads(*p.str, strReaches, under, p.flow.RIGHTSIDE);
    if (p.sfr) followHeads(*p.sfr, sfrReaches, s.levels, outflowByStage, under, s.SNEW, p.flow.RIGHTSIDE);
    if (!s.levels.empty()) followHeads(s.levels, s.SNEW, p.flow.RIGHTSIDE);
    if (!UZEROCHECK(p.flow.RIGHTSIDE, s.SNEW)) return {.converged = true, .equationPresent = false};
    const double HCLOSE = std::max(listed.HCLOSES * relaxed, rounding(s.SNEW)),
                 RCLOSE = solvers.front() == ownSolver.get() ? 1e30 : std::max(listed.RCLOSES * relaxed, rounding(p.flow.RIGHTSIDE));
    bool closed = false;
    for (Solver* solver : solvers) {
      const SolveRequest request{s.SNEW, p.flow.RIGHTSIDE, KITER, HCLOSE, RCLOSE, 3};
      const Solved solved = solver->solve(request, r.grid, p.time, p.flow, r.units);
      if (solved == Solved::Failed || r.units.ERRFLAG > 0) UERRSTOP(r.units);
      closed = solved == Solved::Closed;
    }
    if (closed) return {.converged = true};
  }
  return {};
}

void announce(const Run& r, const Parameter& parameter) {
  const std::string name = nameColumns(parameter.PARNAM);
  UPROGRESS("SOLVING PARAMETER SENSITIVITY FOR ", name, r.units);
  if (r.names.SHOWPROGFLAG)
    r.units.showProgress(formatText("('+Solving:  Stress period: ',I5,4X,'Time step: ',I5,4X,A,' Sensitivity')"_f,
                                    r.pass->time.KPER, r.pass->time.KSTP, name));
}

void findSensitivities(Run& r, int IP, Cells<Real>& fixed) {
  Pass& p = *r.pass;
  const Sen& sen = *r.sen;
  HeadSensitivities& s = *p.sensitivities;
  const int i = sen.IESTLIST[IP];
  const Parameter& parameter = r.parameters.table[i];
  announce(r, parameter);

  SSEN1BAS6GETPAR(sen, IP, s, r.units);
  forgetDryCells(p.flow, s.SNEW);
  fixed.fill(0);
  if (!p.time.steady()) addOldStorage(s, p.flow, fixed);
  HeadSensitivities::Past& past = s.pasts[IP];
  const auto interbeds = interbedsOf(p);
  if (!p.time.steady())
    for (std::size_t k = 0; k < interbeds.size(); ++k)
      releaseWithPast(interbeds[k], s.SNEW, past.critical[k], r.grid, p.time, p.flow, fixed);
  if (p.sub && !p.time.steady()) releaseWithPast(*p.sub, past.bedHeads, past.bedCritical, r.grid, p.time, p.flow, fixed);
  if (p.chd) SEN1CHD6FM(*p.chd, parameter, r.grid, p.time, s.SNEW, r.units);
  differentiate(r, i, fixed);
  changeLevels(r, parameter, past, fixed);
  if (p.str) changeReaches(*p.str, parameter, p.flow, strReaches);
  const Solution solution = solve(r, sen.list[i], fixed);
  if (!solution.converged) {
    s.allConverged = false;
    SSEN1BAS6NCWARN(r, &parameter);
    if (!sen.estimates)
      UERRSTOP(r.units, "The sensitivities to parameter " + parameter.PARNAM + " did not converge.\n"
                        "They have to close a hundred times tighter than the heads: the solver needs more iterations.\n");
  }
  remember(r, past);
  SEN1BAS6BD(sen, IP, r.grid, p.time, p.flow, s, r.units);
  if (!sen.estimates) SEN1BAS6OT(r, IP, solution.equationPresent);
  observeSensitivities(r, IP);
  SSEN1BAS6STORE(sen, IP, s, r.units);
}

}  // namespace

namespace {

void findLevels(Run& r) {
  Pass& p = *r.pass;
  HeadSensitivities& s = *p.sensitivities;
  if (s.pasts.empty()) {
    s.pasts.resize(r.sen->NPE());
    for (HeadSensitivities::Past& past : s.pasts) {
      if (p.lak) past.stages.resize(p.lak->NLAKES);
      if (p.sub) past.bedHeads.resize(p.sub->DBHEAD.size()), past.bedCritical.resize(p.sub->DBHEAD.size());
      past.critical.resize(interbedsOf(p).size(), std::vector<double>(r.grid.plane()));
    }
  }
  pinned.clear();
  if (r.lpf)
    for (int k = 2; k <= r.grid.NLAY; ++k)
      for (int t = 0, n = r.grid.cell(1, 1, k); t < r.grid.plane(); ++t, ++n) {
        const double share = r.lpf->upperHalves.share(k, t);
        const int above = n - r.grid.plane();
        if (share <= 0 || share >= 1 || p.flow.IBOUND[n] <= 0 || p.flow.IBOUND[above] <= 0) continue;
        const double C = p.flow.CONDVERT[above] + p.flow.CONDVERT[n] + p.flow.CONDROW[n] + p.flow.CONDROW[n - 1] +
                         p.flow.CONDCOL[n] + p.flow.CONDCOL[n - r.grid.NCOL] - p.flow.HCOEF[n];
        pinned.push_back({n, above, 1e4 * C});
        p.flow.HCOEF[n] -= 1e4 * C;
      }
  if (p.str) strReaches = followingReaches(*p.str, p.flow);
  if (p.sfr) outflowByStage.assign(p.sfr->NSS + 1, 0);
  if (p.sfr && p.lak)
    for (int n = 1; n <= p.sfr->NSS; ++n)
      if (const Sfr::Segment& g = p.sfr->segments[n]; g.SEGDIVFROM < 0 && g.LAKSPECOUT == 0)
        outflowByStage[n] = lakeOutflow(*p.sfr, g, p.lak->lakes[-g.SEGDIVFROM].LAKSTAGE).slope;
  if (p.sfr) sfrReaches = followingReaches(*p.sfr, r.grid, p.time, p.flow);
  if (!p.lak && !p.mnw1 && !p.mnw2) return;
  s.levels.clear();
  if (p.lak) s.levels = followingLevels(*p.lak, p.sfr.get(), r.grid, p.time, p.flow);
  if (p.mnw1) addFollowingLevels(*p.mnw1, *p.flowPackage, r.grid, p.flow, r.units, s.levels);
  if (p.mnw2) addFollowingLevels(*p.mnw2, *p.flowPackage, r.grid, p.flow, r.units, s.levels);
  shareLevels(s.levels, p.flow);
}

}  // namespace

void solveSensitivities(Run& r) {
  if (!r.pass->sensitivities) return;
  if (r.pass->evt) takeTangents(*r.pass->evt, r.grid, r.pass->flow);
  if (r.pass->ets) takeTangents(*r.pass->ets, r.grid, r.pass->flow);
  differentiateByHeads(r);
  findLevels(r);
  Cells<Real> fixed = r.grid.cells<Real>();
  for (int IP = 0; IP < r.sen->NPE(); ++IP) findSensitivities(r, IP, fixed);
  UERRCHECK(r.units);
}
