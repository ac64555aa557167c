/*
 * Adds up, time step by time step, how the simulated equivalents of head and flow observations
 * change with one parameter. Heads are interpolated from the changes in the cells; flows sum what
 * each cell of a group contributes, where a parameter acts both through the conductance it defines
 * and through the heads. Everything ends in SensitivityStep::add(), which accumulates, so each
 * function may run only once for a step and parameter, after the heads' changes are known.
 */
#include "obs/sensitivities.h"

#include <algorithm>

#include "flow/flowbudget.h"
#include "obs/hob.h"

void OBS1BAS6HDR(const SensitivityStep& now) {
  const int step = now.time.stepCount;
  for (int k = 0; k < now.obs.NH; ++k) {
    const HeadObservation& o = now.obs.heads[k];
    const ObservationTime& when = now.obs.list[k].when;
    if (const double weight = when.weightOf(step))
      now.add(k, weight * valueAt(o, now.simulated.weights[k], now.SNEW, now.grid));
    if (o.reference < 0) continue;
    // Subtracted just once, when both sums are complete: if this observation ends in step 7 and
    // its reference in step 4, that is step 7. Where both end in the same step, the reference must
    // come earlier in the list.
    if (step == std::max(when.lastStep(), now.obs.list[o.reference].when.lastStep()))
      now.OBSSENS(now.IP, k) -= now.OBSSENS(now.IP, o.reference);
  }
}

// ---- Flows through the entries of a list ----

double inflowChange(const Str& str, int n, const SensitivityStep& now) {
  const StreamReach& r = str.active[n];
  // A reach without inflow takes part only while its leakage is negative; its stage is then the
  // top of the bed.
  if (r.inflow <= 0 && r.leakage >= 0) return 0;
  const double stage = r.inflow > 0 ? r.stage : r.top, h = now.flow.HNEW[r.cell];
  const int source = str.sourceOf(n, *now.sought.parameter);
  // The product rule: what the parameter's conductance lets through at the present head, less the
  // slope times the change of the head. With 3 for the first, a slope of 2 and a change of 0.5,
  // the result is 3 - 1 = 2.
  return (source < 0 ? 0 : throughBed(str.defined[source].conductance, stage, r.bottom, h).at(h)) -
         throughBed(r.conductance, stage, r.bottom, h).slope * now.SNEW[r.cell];
}

namespace {

// Adds the flows of all groups of a boundary; change(group, cell) tells what that of a cell changes, both counted from 0.
template <class Change>
void addGroups(BoundaryKind boundary, const SensitivityStep& now, Change change) {
  for (std::size_t g = 0; g < now.obs.flowGroups.size(); ++g) {
    const FlowGroup& group = now.obs.flowGroups[g];
    if (group.boundary != boundary) continue;
    for (int k = group.first; k < group.first + group.count; ++k) {
      const double weight = now.obs.list[k].when.weightOf(now.time.stepCount);
      // Spares the sum over the cells in steps that have no part in this observation.
      if (weight == 0) continue;
      double sum = 0;
      // Factors 1 and 0.5 with changes 4 and 2 give 5; a time weight of 0.25 then adds 1.25.
      for (std::size_t c = 0; c < group.cells.size(); ++c) sum += group.cells[c].factor * change(g, c);
      now.add(k, weight * sum);
    }
  }
}

// The same for a list. Cells whose heads don't vary have no part.
template <class List>
void addList(BoundaryKind boundary, const List& list, const SensitivityStep& now) {
  addGroups(boundary, now, [&](std::size_t g, std::size_t c) {
    const int entry = now.simulated.entries[g][c];
    return now.flow.IBOUND[list.active[entry].cell] > 0 ? inflowChange(list, entry, now) : 0;
  });
}

}  // namespace

void OBS1DRN6DR(const Drn& drn, const SensitivityStep& now) { addList(BoundaryKind::Drain, drn, now); }
void OBS1RIV6DR(const Riv& riv, const SensitivityStep& now) { addList(BoundaryKind::River, riv, now); }
void OBS1GHB6DR(const Ghb& ghb, const SensitivityStep& now) { addList(BoundaryKind::GeneralHead, ghb, now); }
void OBS1STR6DR(const Str& str, const std::vector<FollowingReach>& reaches, const SensitivityStep& now) {
  addGroups(BoundaryKind::Stream, now, [&](std::size_t g, std::size_t c) {
    // The reaches are indexed like str.active, and their changes must already be those of this
    // parameter and step.
    const int entry = now.simulated.entries[g][c];
    return now.flow.IBOUND[str.active[entry].cell] > 0 ? reaches[entry].change : 0;
  });
}
void OBS1DRT1DR(const Drt& drt, const SensitivityStep& now) { addList(BoundaryKind::ReturnDrain, drt, now); }

// ---- Flows of constant-head cells ----

void SOBS1BAS6FFLWDR(const FlowPackage* package, const SensitivityStep& now, Units& units) {
  const auto isConstantHead = [](const FlowGroup& g) { return g.boundary == BoundaryKind::ConstantHead; };
  if (std::ranges::none_of(now.obs.flowGroups, isConstantHead)) return;
  // A missing package matters only now that constant-head flows are known to be observed; behind
  // this stop it can be dereferenced.
  if (!package) {
    units.write(units.GLOBAL,
                "(/,' SENSITIVITIES FOR FLOW OBSERVATIONS AT BOUNDARIES REPRESENTED',' AS CONSTANT-HEAD',/,"
                "' ARE NOT SUPPORTED FOR SELECTED FLOW PACKAGE',' -- STOP EXECUTION (SOBS1BAS6FFLWDR)')"_f);
    USTOP();
  }
  const auto through = [&](Face face, int cell) {
    return flowThroughByParameter(face, cell, *package, now.changes, now.SNEW, now.flow);
  };
  addGroups(BoundaryKind::ConstantHead, now, [&](std::size_t g, std::size_t c) {
    const int cell = now.grid.cell(now.obs.flowGroups[g].cells[c].place);
    return sumOut(cell, *package, now.flow, through, [](int, double) {});
  });
}
