#include "solvers/pcg.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <string>
#include <utility>

#include "util/words.h"

std::unique_ptr<Pcg> PCG2AL(int IN, const Grid& grid, bool FREEFLAG, Space& space, Units& units) {
  auto pcg = std::make_unique<Pcg>();
  pcg->IN = IN;
  const int IOUT = units.GLOBAL;
  units.write(IOUT, "(/,1X,'PCG2 -- CONJUGATE GRADIENT SOLUTION PACKAGE, VERSION 2.4, 12/29/98')"_f);
  readIntegers({&pcg->MXITER, &pcg->ITER1, &pcg->IPRECOND}, UREADCOMMENT(IN, IOUT, units), FREEFLAG, IN, IOUT, units);
  units.write(IOUT, "(' MAXIMUM OF ',I6,' CALLS OF SOLUTION ROUTINE')"_f, pcg->MXITER);
  units.write(IOUT, "(' MAXIMUM OF ',I6,' INTERNAL ITERATIONS PER CALL TO SOLUTION ROUTINE')"_f, pcg->ITER1);
  units.write(IOUT, "(' MATRIX PRECONDITIONING TYPE :',I5)"_f, pcg->IPRECOND);

  const long N = grid.nodes(), J = Space::elements(pcg->MXITER, pcg->ITER1);
  const long X = 2 * N + 2 * J, IX = 7 * J, Z = (pcg->MXITER > 1 ? 4 : 3) * N;
  space.X += X, space.IX += IX, space.Z += Z;
  units.write(IOUT, "(1X,I10,' ELEMENTS IN X ARRAY ARE USED BY PCG')"_f, X);
  units.write(IOUT, "(1X,I10,' ELEMENTS IN IX ARRAY ARE USED BY PCG')"_f, IX);
  units.write(IOUT, "(1X,I10,' ELEMENTS IN Z ARRAY ARE USED BY PCG')"_f, Z);
  return pcg;
}

void PCG2RP(Pcg& pcg, const Grid& grid, bool FREEFLAG, Units& units) {
  const int IOUT = units.GLOBAL;
  units.readEither(FREEFLAG, pcg.IN, "(3F10.0,3I10,F10.0)"_f, pcg.HCLOSE, pcg.RCLOSE, pcg.RELAXFAC, pcg.POLYOPT,
                   pcg.IPRTINT, pcg.IQUIET, pcg.DAMPFAC);
  if (pcg.IPRTINT < 1) pcg.IPRTINT = 999;
  if (pcg.DAMPFAC <= 0) pcg.DAMPFAC = 1;

  const auto count = [&](const char* label, int value) { units.write(IOUT, "(1X,A60,I9)"_f, label, value); };
  const auto number = [&](const char* label, double value) { units.write(IOUT, "(1X,A60,E15.5)"_f, label, value); };
  units.write(IOUT, "(///,12X,'SOLUTION BY THE CONJUGATE-GRADIENT METHOD',/,12X,43('-'))"_f);
  count("MAXIMUM NUMBER OF CALLS TO PCG ROUTINE =", pcg.MXITER);
  count("MAXIMUM ITERATIONS PER CALL TO PCG =", pcg.ITER1);
  count("MATRIX PRECONDITIONING TYPE =", pcg.IPRECOND);
  if (pcg.IPRECOND == 2) units.write(IOUT, "(1X,A60)"_f, "THE MATRIX WILL BE SCALED");
  number("RELAXATION FACTOR (ONLY USED WITH PRECOND. TYPE 1) =", pcg.RELAXFAC);
  count("PARAMETER OF POLYNOMIAL PRECOND. = 2 (2) OR IS CALCULATED :", pcg.POLYOPT);
  number("HEAD CHANGE CRITERION FOR CLOSURE =", pcg.HCLOSE);
  number("RESIDUAL CHANGE CRITERION FOR CLOSURE =", pcg.RCLOSE);
  count("PCG HEAD AND RESIDUAL CHANGE PRINTOUT INTERVAL =", pcg.IPRTINT);
  count("PRINTING FROM SOLVER IS LIMITED(1) OR SUPPRESSED (>1) =", pcg.IQUIET);
  number("DAMPING PARAMETER =", pcg.DAMPFAC);
  pcg.prepare(grid);
}

void Pcg::prepare(const Grid& grid) {
  if (IPRECOND == 2)
    gradients = std::make_unique<PolynomialGradients>(grid, POLYOPT);
  else
    gradients = std::make_unique<CholeskyGradients>(grid, IPRECOND == 1 ? RELAXFAC : 0);
  if (MXITER > 1 && DAMPFAC != 1) HSAVE = grid.cells<double>();
}

Pcg::Inner Pcg::decidingIteration() const {
  const auto could = [&](const Inner& inner) { return inner.first || MXITER == 1; };
  const auto found = std::find_if(history.rbegin(), history.rend(), could);
  return found == history.rend() ? Inner{} : *found;
}

namespace {

// Five inner iterations to a pair of lines: the values with a 1 before the first one of each call, then their places.
void writeInner(const Pcg& pcg, Largest Pcg::Inner::*what, std::size_t from, bool wide, const Grid& grid,
                Units& units) {
  const auto& history = pcg.history;
  units.write(units.LIST, "(5('  LAYER,ROW,COL'),/,75('-'))"_f);
  for (std::size_t n = from; n < history.size(); n += 5) {
    std::string values, places;
    for (std::size_t i = n; i < std::min(n + 5, history.size()); ++i) {
      const Largest& largest = history[i].*what;
      const Place at = largest.place(grid);
      const int first = history[i].first;
      if (wide) {
        values += formatText("(4X,I1,G12.4,2X)"_f, first, largest.value);
        places += formatText("('  (',I3,',',I5,',',I5,')')"_f, at.layer, at.row, at.column);
      } else {
        values += formatText("(2X,I1,G12.4)"_f, first, largest.value);
        places += formatText("('  (',I3,',',I3,',',I3,')')"_f, at.layer, at.row, at.column);
      }
    }
    units.write(units.LIST, "(A,/,A)"_f, values, places);
  }
}

// The tables of the largest head changes and residuals: of the whole time step, or with IQUIET below 0 of the last
// ITER1 inner iterations.
void SPCG2PR(const Pcg& pcg, int IQUIET, const Grid& grid, Units& units) {
  const int IOUT = units.LIST;
  if (pcg.IPRECOND == 2)
    units.write(IOUT, "(/,' B OF THE POLYNOMIAL PRECONDITIONING METHOD:',E13.4)"_f, pcg.gradients->bound());
  if (IQUIET >= 0) {
    const bool wide = grid.NCOL > 999 || grid.NROW > 999;
    units.write(IOUT,
                "(/,' MAXIMUM HEAD CHANGE FOR EACH ITERATION',' (1 INDICATES THE FIRST INNER ITERATION):',//,"
                "5('   HEAD CHANGE '))"_f);
    writeInner(pcg, &Pcg::Inner::change, 0, wide, grid, units);
    units.write(IOUT,
                "(/,' MAXIMUM RESIDUAL FOR EACH ITERATION',' (1 INDICATES THE FIRST INNER ITERATION):',//,"
                "5('   RESIDUAL    '))"_f);
    writeInner(pcg, &Pcg::Inner::residual, 0, false, grid, units);
  } else {
    const std::size_t NINNER = pcg.history.size(), last = static_cast<std::size_t>(std::max(pcg.ITER1, 0));
    const std::size_t from = NINNER > last ? NINNER - last : 0;
    units.write(IOUT,
                "(/,' MAXIMUM HEAD CHANGE FOR LAST ITER1 ITERATIONS',/,' (1 INDICATES THE FIRST INNER ITERATION):',//,"
                "5('   HEAD CHANGE '))"_f);
    writeInner(pcg, &Pcg::Inner::change, from, false, grid, units);
    units.write(IOUT,
                "(/,' MAXIMUM RESIDUAL FOR LAST ITER1 ITERATIONS',/,' (1 INDICATES THE FIRST INNER ITERATION):',//,"
                "5('   RESIDUAL    '))"_f);
    writeInner(pcg, &Pcg::Inner::residual, from, false, grid, units);
  }
  units.write(IOUT, "(/)"_f);
}

Solved iterate(Pcg& pcg, const SolveRequest& request, const Grid& grid, Flow& flow, Units& units) {
  Cells<double>& HNEW = request.unknown;
  Gradients& cg = *pcg.gradients;
  const auto notFinite = [&](int cell) { return reportNotFinite(std::max(cell, 0), request, flow, grid, units); };
  const bool sound = cg.start(HNEW, request.rightSide, flow);
  Gradients::Step step = cg.advance(0, HNEW, flow);
  if (!std::isfinite(step.rz)) return notFinite(step.residual.cell);
  if (!sound)
    return reportFailure(units,
                         "(/,' MATRIX IS SEVERELY NON-DIAGONALLY DOMINANT.  CHECK',' INPUT FILES.',/,"
                         "' -- STOP EXECUTION (PCG2AP)')"_f);

  // Where ITER1 has broken off the search and the new equations leave about the same residual, it goes on: the old direction is
  // still as good as conjugate. Damped heads aren't those that the search had come to.
  const Pcg::BrokenOff before = std::exchange(pcg.brokenOff, {});
  const bool goesOn = request.KOUTER > 1 && pcg.DAMPFAC == 1 && std::abs(step.rz - before.next) < std::abs(before.next) / 10;
  double rz = goesOn ? before.rz : 0;
  for (int k = 1; k <= pcg.ITER1; ++k) {
    const double beta = rz != 0 ? step.rz / rz : 0;
    rz = step.rz;
    const double pw = cg.turn(beta, flow);
    if (!std::isfinite(pw)) return notFinite(step.residual.cell);
    if (pw == 0 && pcg.MXITER == 1 && step.residual.cell >= 0)  // without any residual there is nothing left to do
      return reportFailure(units,
                           "(/,' CONJUGATE-GRADIENT METHOD FAILED.',/,"
                           "' SET MXITER GREATER THAN ONE AND TRY AGAIN.  STOP EXECUTION')"_f);
    step = cg.advance(pw != 0 ? rz / pw : 1, HNEW, flow);
    if (!std::isfinite(step.rz) || !std::isfinite(step.change.value)) return notFinite(step.change.cell);

    const Largest change{pcg.DAMPFAC * step.change.value, step.change.cell};
    const Largest residual{pcg.DAMPFAC * step.residual.value, step.residual.cell};
    pcg.history.push_back({change, residual, k == 1});
    if (std::abs(change.value) <= request.HCLOSE && std::abs(residual.value) <= request.RCLOSE)
      return k == 1 || pcg.MXITER == 1 ? Solved::Closed : Solved::Open;
  }
  pcg.brokenOff = {rz, step.rz};
  return Solved::Open;
}

// Levels that would follow the heads below their floors are put there, and stay. Tells whether there are any.
bool stopAtFloors(const Cells<double>& before, Flow& flow) {
  std::vector<SharedLevel> levels;
  std::vector<SharedLevel::Member> members;
  forLevels(flow, [&](int n) { return flow.HNEW[n] - before[n]; }, [&](const SharedLevel& level, auto cells, double gain) {
    if (gain < -level.aboveFloor * level.stiffness) {
      for (const auto& [n, C] : cells) flow.RIGHTSIDE[n] += C * level.aboveFloor;
    } else {
      members.insert(members.end(), cells.begin(), cells.end());
      levels.emplace_back(level).end = members.size();
    }
  });
  std::swap(levels, flow.levels), std::swap(members, flow.members);
  return flow.levels.size() < levels.size();
}

Solved PCG2AP(Pcg& pcg, const SolveRequest& request, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  Cells<double>& HNEW = request.unknown;
  if (request.KOUTER == 1) pcg.history.clear();
  if (!pcg.HSAVE.empty()) pcg.HSAVE = HNEW;
  const bool anyFloor = std::ranges::any_of(flow.levels, [](const SharedLevel& l) { return std::isfinite(l.aboveFloor); });
  const Cells<double> before = anyFloor ? HNEW : Cells<double>{};
  Solved solved = iterate(pcg, request, grid, flow, units);
  while (anyFloor && solved != Solved::Failed && stopAtFloors(before, flow)) {
    HNEW = before;
    pcg.brokenOff = {};
    solved = iterate(pcg, request, grid, flow, units);
  }
  if (solved == Solved::Failed) return solved;

  if (!pcg.HSAVE.empty())
    for (int n = 0; n < grid.nodes(); ++n)
      if (flow.IBOUND[n] > 0) HNEW[n] = (1 - pcg.DAMPFAC) * pcg.HSAVE[n] + pcg.DAMPFAC * HNEW[n];
  if (solved == Solved::Closed || request.KOUTER == pcg.MXITER)
    pcg.report(request.KOUTER, request.IQUIET, solved == Solved::Closed, grid, time, units);
  return solved;
}

}  // namespace

Solved Pcg::solve(const SolveRequest& request, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  return PCG2AP(*this, request, grid, time, flow, units);
}

void Pcg::report(int KOUTER, int IQUIET, bool closed, const Grid& grid, const Time& time, Units& units) const {
  if (IQUIET < 2) {
    if (time.KSTP == 1) units.write(units.LIST, "(/)"_f);
    units.write(units.LIST,
                "(I6,' CALLS TO PCG ROUTINE FOR TIME STEP',I4,' IN STRESS PERIOD ',I4,/,I6,' TOTAL ITERATIONS')"_f, KOUTER,
                time.KSTP, time.KPER, static_cast<int>(history.size()));
  }
  if (tableWanted(*this, IQUIET, closed, time)) SPCG2PR(*this, IQUIET, grid, units);
}
