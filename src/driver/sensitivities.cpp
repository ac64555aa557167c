// What the heads of a time step change with the value of each parameter, and with them what is observed.

#include <algorithm>
#include <cmath>
#include <limits>

#include "driver/answers.h"
#include "driver/phases.h"
#include "driver/sensitivityoutput.h"
#include "flow/flowterms.h"
#include "obs/observations.h"
#include "sen/equation.h"
#include "sen/pes.h"
#include "solvers/newton.h"
#include "stress/chd.h"
#include "stress/drn.h"
#include "stress/drt.h"
#include "stress/ets.h"
#include "stress/evt.h"
#include "stress/ghb.h"
#include "stress/hfb.h"
#include "stress/rch.h"
#include "stress/riv.h"
#include "stress/wel.h"

void startSensitivities(Run& r) {
  if (!r.sen || !r.sen->computes()) return;
  if (r.pes && r.pes->IFO == 1 && r.pes->LASTX < 1) return;  // those of the last pass stay in use
  r.pass->sensitivities = std::make_unique<HeadSensitivities>(*r.sen, r.grid, r.time, r.units);
  r.sen->OBSSENS = ObservationSensitivities(r.sen->NPE(), r.observations ? r.observations->ND() : 0);
}

namespace {

using Parameter = Parameters::Parameter;

void differentiateByHeads(Run& r) {
  Pass& p = *r.pass;
  HeadSensitivities& s = *p.sensitivities;
  differentiateByHeads(*p.flowPackage, p.time, p.flow, s);
  if (p.hfb && s.thicknessFollows) differentiateBarriersByHead(*p.hfb, *p.flowPackage, p.flow, s.changes);
}

bool isAny(const std::string& type, std::initializer_list<std::string_view> types) {
  return std::ranges::find(types, type) != types.end();
}

}  // namespace

bool changeBoundaries(const Run& r, const Parameter& parameter, Cells<double>& rightSide) {
  const Pass& p = *r.pass;
  const Parameters& parameters = r.parameters;
  const std::string& type = parameter.PARTYP;
  if (p.ghb && type == "GHB") SEN1GHB6FM(*p.ghb, parameter, p.flow, rightSide);
  else if (p.drn && type == "DRN") SEN1DRN6FM(*p.drn, parameter, p.flow, rightSide);
  else if (p.riv && type == "RIV") SEN1RIV6FM(*p.riv, parameter, p.flow, rightSide);
  else if (p.wel && type == "Q") SEN1WEL6FM(*p.wel, parameter, p.flow, rightSide);
  else if (p.rch && type == "RCH") SEN1RCH6FM(*p.rch, parameter, parameters, r.grid, p.flow, rightSide);
  else if (p.evt && type == "EVT") SEN1EVT6FM(*p.evt, parameter, parameters, r.grid, p.flow, rightSide);
  else if (p.ets && type == "ETS") SEN1ETS1FM(*p.ets, parameter, parameters, r.grid, p.flow, rightSide);
  else if (p.drt && type == "DRT") SEN1DRT1FM(*p.drt, parameter, p.flow, rightSide);
  else return false;
  return true;
}

namespace {

[[noreturn]] void unknownType(const Parameter& parameter, Units& units) {
  units.write(units.GLOBAL, "(/,' THERE ARE NO SENSITIVITIES TO PARAMETERS OF TYPE ',A,': SET ISENS TO 0 FOR ',A)"_f,
              parameter.PARTYP, parameter.PARNAM);
  USTOP();
}

// What flows change with the value of parameter i in the list while all heads stay.
void differentiate(Run& r, int i, Cells<double>& rightSide) {
  Pass& p = *r.pass;
  const Parameter& parameter = r.parameters.table[i];
  const Parameters& parameters = r.parameters;
  const std::string& type = parameter.PARTYP;
  HeadSensitivities& s = *p.sensitivities;
  FaceValues& byParameter = s.changes.byParameter;
  if (s.conducts) byParameter.clear();  // of the parameter before
  s.conducts = isAny(type, {"HK", "HANI", "VK", "VANI", "VKCB", "KDEP", "LVDA", "HFB"});
  const bool stores = isAny(type, {"SS", "SY", "SYTP"});
  const bool elsewhere = isAny(type, {"CHD", "STR", "PRST", "PRCB"});  // specified heads, streams, the paths of particles
  if (!changeBoundaries(r, parameter, rightSide) && !s.conducts && !stores && !elsewhere) unknownType(parameter, r.units);
  if (s.conducts) {
    p.flowPackage->conductancesByParameter(parameter, parameters, p.flow, byParameter);
    if (p.hfb) SEN1HFB6FM(*p.hfb, parameter, *p.flowPackage, p.flow, byParameter);
    addConductanceChanges(byParameter, *p.flowPackage, p.flow, rightSide);
  }
  if (FaceValues& crossFlows = s.changes.crossFlows; !crossFlows.empty()) {
    crossFlows.clear();
    p.flowPackage->crossFlowsByParameter(parameter, r.sen->list[i].BSCAL, parameters, p.flow, crossFlows);
    addCrossFlowChanges(crossFlows, r.grid, p.flow, rightSide);
  }
  if (p.time.steady() || !stores) return;
  Cells<Real> released = r.grid.cells<Real>();
  p.flowPackage->storageByParameter(parameter, parameters, p.time, p.flow, released);
  passDown(released, r.grid, p.flow);
  for (int n = 0; n < r.grid.nodes(); ++n) rightSide[n] -= released[n];
}

// Cells that have no head have no sensitivity: should they become wet again, they begin with that.
void forgetDryCells(const Flow& flow, Cells<double>& SNEW) {
  for (int n = 0; n < SNEW.size(); ++n)
    if (flow.IBOUND[n] == 0) SNEW[n] = 0;
}

struct Solution {
  bool converged = false;
  bool equationPresent = true;  // false when there is nothing that could change the heads
  double open = 0;              // so much the solution can still be off
};

// Levels that cells share follow their heads only with conjugate gradients, and in more than one iteration.
std::vector<Solver*> solversFor(Run& r) {
  Answers& a = *r.pass->answers;
  const Solver& chosen = *r.solvers.front();
  if (!a.any() || (r.solvers.size() == 1 && chosen.followsLevels() && chosen.MXITER > 1)) return r.solvers;
  if (!a.solver) {
    a.solver = std::make_unique<Pcg>();
    a.solver->MXITER = a.solver->ITER1 = 200;
    a.solver->RELAXFAC = 0.99;
    a.solver->prepare(r.grid);
  }
  return {a.solver.get()};
}

Solution solve(Run& r, const Sen::Listed& listed, const Cells<double>& fixed) {
  Pass& p = *r.pass;
  HeadSensitivities& s = *p.sensitivities;
  const bool followsHeads = s.followsHeads() || p.drt || p.answers->any();
  const std::vector<Solver*> solvers = solversFor(r);
  const int MXITER = solvers.front()->MXITER;
  const bool isExact = !p.answers->any() && UnsymmetricEquations::canEliminate(r.grid);  // a Newton step leaves nothing to do
  const int patience = isExact ? std::min(MXITER, 20) : MXITER;
  const double leastResidual = solvers.front() == r.solvers.front() ? 0 : INFINITY;  // the chosen solver may know of none
  const double relaxed = r.sen->SENSCONVMULT;
  std::unique_ptr<Newton> newton;  // where conductances follow the heads so steeply that iterations creep, or lead away
  double least = INFINITY;         // change so far,
  int fell = 1;                    // and the iteration that had it
  for (int KITER = 1; KITER <= MXITER; ++KITER) {
    if (KITER == 1 || followsHeads) p.flow.RIGHTSIDE = fixed;
    if (followsHeads) addHeadChanges(s, *p.flowPackage, p.flow, p.flow.RIGHTSIDE);
    if (p.drt) returnWithHeads(*p.drt, s.SNEW, p.flow, p.flow.RIGHTSIDE);
    if (p.answers->any()) addAnswers(r, KITER == 1, p.flow.RIGHTSIDE);
    if (!UZEROCHECK(p.flow.RIGHTSIDE, s.SNEW)) return {.converged = true, .equationPresent = false};
    const double HCLOSE = std::max(listed.HCLOSES * relaxed, rounding(s.SNEW)),
                 RCLOSE = std::max({listed.RCLOSES * relaxed, rounding(p.flow.RIGHTSIDE), leastResidual});
    double change = 0;
    bool closed = false;
    if (newton) {
      change = newton->step(*p.flowPackage, s.changes, p.flow, s.SNEW);
      closed = change <= HCLOSE;
    } else for (Solver* solver : solvers) {
      const SolveRequest request{s.SNEW, p.flow.RIGHTSIDE, KITER, HCLOSE, RCLOSE, 3};
      const Solved solved = solver->solve(request, r.grid, p.time, p.flow, r.units);
      if (solved == Solved::Failed || r.units.ERRFLAG > 0) UERRSTOP(r.units);
      closed = solved == Solved::Closed;
      change = std::abs(solver->lastChange().value);
    }
    if (closed && (!p.answers->any() || answersAtRest(r, 100 * HCLOSE))) return {.converged = true, .open = HCLOSE};
    if (change < least) least = change, fell = KITER;
    if (newton && KITER - fell >= 3) break;
    if (newton || !s.thicknessFollows || (KITER < patience && change <= 1e6 * least)) continue;
    newton = std::make_unique<Newton>(r.grid, std::numeric_limits<int>::max());
    for (int n = 0; n < r.grid.nodes(); ++n)
      if (p.flow.IBOUND[n] > 0) s.SNEW[n] = 0;
    KITER = fell = 0, least = INFINITY;
  }
  return {.open = least};
}

void announce(const Run& r, const Parameter& parameter) {
  const std::string name = nameColumns(parameter.PARNAM);
  UPROGRESS("SOLVING PARAMETER SENSITIVITY FOR ", name, r.units);
  if (r.names.SHOWPROGFLAG)
    r.units.showProgress(formatText("('+Solving:  Stress period: ',I5,4X,'Time step: ',I5,4X,A,' Sensitivity')"_f,
                                    r.pass->time.KPER, r.pass->time.KSTP, name));
}

// Takes the sensitivities of the last time step to SNEW, and makes of them what doesn't depend on the new ones.
void begin(Run& r, int IP, Cells<double>& fixed) {
  Pass& p = *r.pass;
  HeadSensitivities& s = *p.sensitivities;
  const int i = r.sen->IESTLIST[IP];
  SSEN1BAS6GETPAR(*r.sen, IP, s, r.units);
  fixed.fill(0);
  if (!p.time.steady()) addOldStorage(s, r.grid, p.flow, fixed);
  forgetDryCells(p.flow, s.SNEW);
  beginAnswers(r, IP, fixed);
  if (p.chd) SEN1CHD6FM(*p.chd, r.parameters.table[i], r.grid, p.time, s.SNEW, r.units);
  differentiate(r, i, fixed);
}

bool canSolveTogether(const Run& r) {
  const Pass& p = *r.pass;
  const bool follows = p.sensitivities->followsHeads() || p.drt || p.answers->any();
  return !follows && ManyGradients::worthwhile() && r.pcg && r.solvers.size() == 1 && r.pcg->IPRECOND == 1 &&
         p.time.PERLEN[p.time.KPER] > 0;
}

// The equations of several parameters differ only in their right-hand sides. The chosen solver goes on from what is found here.
void solveTogether(Run& r, int first) {
  HeadSensitivities& s = *r.pass->sensitivities;
  const int end = first + ManyGradients::LANES;
  s.firstTogether = first;
  s.together.clear();
  if (end > r.sen->NPE()) return;  // fewer don't gain anything
  std::vector<Cells<double>> rightSides;
  for (int IP = first; IP < end; ++IP) {
    Cells<double>& fixed = rightSides.emplace_back(r.grid.cells<double>());
    begin(r, IP, fixed);
    s.together.push_back(s.SNEW);
    SSEN1BAS6STORE(*r.sen, IP, s, r.units);
  }
  std::vector<ManyGradients::System> systems;
  for (int IP = first; IP < end; ++IP) {
    const Sen::Listed& listed = r.sen->list[r.sen->IESTLIST[IP]];
    const Cells<double>& fixed = rightSides[IP - first];
    Cells<double>& SNEW = s.together[IP - first];
    systems.push_back({SNEW, fixed, std::max(listed.HCLOSES * r.sen->SENSCONVMULT, rounding(SNEW)),
                       std::max(listed.RCLOSES * r.sen->SENSCONVMULT, rounding(fixed))});
  }
  if (!s.gradients) s.gradients = std::make_unique<ManyGradients>(r.grid, r.pcg->RELAXFAC);
  s.gradients->solve(systems, 10 * r.pcg->ITER1, r.pass->flow);
}

void findSensitivities(Run& r, int IP, Cells<double>& fixed) {
  Pass& p = *r.pass;
  const Sen& sen = *r.sen;
  HeadSensitivities& s = *p.sensitivities;
  const int i = sen.IESTLIST[IP];
  const Parameter& parameter = r.parameters.table[i];
  announce(r, parameter);
  begin(r, IP, fixed);
  if (!s.together.empty()) s.SNEW = std::move(s.together[IP - s.firstTogether]);
  const Solution solution = solve(r, sen.list[i], fixed);
  if (!solution.converged) {
    s.allConverged = false;
    SSEN1BAS6NCWARN(r, &parameter);
    if (!sen.estimates)
      UERRSTOP(r.units, "The sensitivities to parameter " + parameter.PARNAM + " did not converge.\n"
                        "They have to close a hundred times tighter than the heads: the solver needs more iterations.\n");
  }
  double& open = r.sen->OBSSENS.open[IP];
  open = std::max(open, solution.open);
  keepAnswers(r, IP);
  SEN1BAS6BD(sen, IP, r.grid, p.time, p.flow, s, r.units);
  if (!sen.estimates) SEN1BAS6OT(r, IP, solution.equationPresent);
  observeSensitivities(r, IP);
  SSEN1BAS6STORE(sen, IP, s, r.units);
}

}  // namespace

void solveSensitivities(Run& r) {
  if (!r.pass->sensitivities) return;
  if (r.pass->evt) takeSlopes(*r.pass->evt, r.grid, r.pass->flow);
  if (r.pass->ets) takeSlopes(*r.pass->ets, r.grid, r.pass->flow);
  differentiateByHeads(r);
  findAnswers(r);
  Cells<double> fixed = r.grid.cells<double>();
  const bool together = canSolveTogether(r);
  for (int IP = 0; IP < r.sen->NPE(); ++IP) {
    if (together && IP % ManyGradients::LANES == 0) solveTogether(r, IP);
    findSensitivities(r, IP, fixed);
  }
  r.pass->sensitivities->together.clear();
  UERRCHECK(r.units);
}
