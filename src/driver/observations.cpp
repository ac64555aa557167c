/*
 * Takes the observations of a run from counting to judging. countObservations goes first: it
 * creates r.observations when OBS is listed, and most of the later steps return at once without
 * it. readObservations then reads the data, but leaves paths that follow hydrogeologic units to
 * readPathsInUnits. startObservations gives a pass its SimulatedValues, which observe hands to the
 * packages after a time step and observeSensitivities uses again for one parameter at a time. At
 * the very last step observe leaves the residuals in the pass, and judgeObservations needs them
 * there.
 */
#include <filesystem>

#include "driver/answers.h"
#include "driver/phases.h"
#include "obs/adv.h"
#include "obs/flows.h"
#include "obs/hob.h"
#include "obs/residualanalysis.h"
#include "obs/sensitivities.h"
#include "obs/sensitivitytables.h"
#include "sen/pes.h"

namespace {

// Which observations a file of flows has, and whether the package of these boundaries is in use. The order is that of
// the list of observations.
struct FlowObservations {
  BoundaryKind boundary;
  int IN;
  bool isOpen;
};
// A row depends on two names of the name file: DROB on unit 31 without DRN gives {Drain, 31,
// false}. Constant heads count as open whatever is listed.
std::array<FlowObservations, 6> flowObservations(const NameFile& names) {
  return {{{BoundaryKind::Drain, names.unit("DROB"), names.unit("DRN") > 0},
           {BoundaryKind::River, names.unit("RVOB"), names.unit("RIV") > 0},
           {BoundaryKind::GeneralHead, names.unit("GBOB"), names.unit("GHB") > 0},
           {BoundaryKind::Stream, names.unit("STOB"), names.unit("STR") > 0},
           {BoundaryKind::ConstantHead, names.unit("CHOB"), true},
           {BoundaryKind::ReturnDrain, names.unit("DTOB"), names.unit("DRT") > 0}}};
}

}  // namespace

void countObservations(Run& r) {
  // Copied before the counting starts, so that OBS1BAS6AC gets the state before it as well as the
  // one after it.
  const Space before = r.space;
  Units& units = r.units;
  if (int IN = r.names.unit("OBS")) r.observations = OBS1BAS6AL(IN, r.names.unit("SEN") > 0, units);
  // Stays null when OBS isn't listed. The files of heads, flows and paths are still handed on
  // then, so their routines have to cope with a null pointer.
  Observations* obs = r.observations.get();
  if (obs && r.sen) obs->estimation.NPLIST = r.sen->NPLIST;
  // Replaces the whole of estimation, which is why NPLIST comes again here. An estimation needs
  // r.sen, which isn't tested.
  if (obs && r.pes) obs->estimation = {r.pes->IPES, r.pes->MAXITER, r.sen->NPLIST, r.pes->MPR + r.pes->IPR};
  if (int IN = r.names.unit("HOB")) OBS1BAS6HAL(IN, obs, r.space, units);
  for (const FlowObservations& f : flowObservations(r.names))
    if (f.IN) readFlowCounts(f.boundary, f.IN, obs, r.space, units);
  if (int IN = r.names.unit("ADV2")) {
    const UnitsInUse inUse{.HUF = r.names.unit("HUF2") > 0, .LVDA = r.names.unit("LVDA") > 0};
    OBS1ADV2AL(IN, obs, inUse, r.grid, r.space, units);
  }
  if (obs) OBS1BAS6AC(*obs, before, r.space, units);
}

namespace {

// The last ones in the list. Particles that follow hydrogeologic units have to wait until these have names.
void readPaths(Run& r) {
  // Runs without paths, too, for the check and the weights that close the reading. Everything else
  // in the list has to be there by then.
  Observations& obs = *r.observations;
  if (obs.paths) OBS1ADV2RP(obs, obs.paths->IADVHUF ? r.huf.get() : nullptr, r.grid, r.time, r.parameters, r.units);
  OBS1BAS6CK(obs, r.units);
  SOBS1BAS6WCM(obs, r.units);
}

}  // namespace

void readObservations(Run& r) {
  if (!r.observations) return;
  Observations& obs = *r.observations;
  if (obs.HOB) OBS1BAS6HRP(obs, r.grid, r.time, r.units);
  // The outer loop goes by kind of boundary, so the files are read in the order of the list, in
  // whatever order flowFiles holds them.
  for (const FlowObservations& f : flowObservations(r.names))
    for (FlowFile& file : obs.flowFiles)
      if (file.boundary == f.boundary) readFlows(file, f.isOpen, obs, r.grid, r.time, r.units);
  // The condition is the exact opposite of the one in readPathsInUnits, so that just one of the
  // two calls readPaths.
  if (!obs.paths || !obs.paths->IADVHUF) readPaths(r);
}

void readPathsInUnits(Run& r) {
  if (r.observations && r.observations->paths && r.observations->paths->IADVHUF) readPaths(r);
}

void startObservations(Run& r) {
  if (!r.observations) return;
  Pass& p = *r.pass;
  // New for each pass, and made before the two calls below that work on it. The pass must have its
  // flow package and its flow by now.
  p.simulated = std::make_unique<SimulatedValues>(*r.observations);
  leaveOutLand(*r.observations, *p.flowPackage, p.flow, *p.simulated, r.units);
  // Step 0 stands for the state before the first time step; observe passes stepCount instead.
  OBS1BAS6HFM(*r.observations, 0, r.grid, p.flow, *p.simulated, r.units);
}

void startDataSets(Run& r) {
  if (!r.observations || !r.observations->writesDataSets()) return;
  // Suffixes of the data sets that may lie there from an earlier run. With OUTBASE "ex1" the first
  // one is "ex1._os". The conditions below add those that depend on sensitivities and estimation.
  std::vector<std::string> suffixes{"os", "ww", "ws", "r", "w", "nm", "wt"};
  const auto add = [&](std::initializer_list<const char*> more) { suffixes.insert(suffixes.end(), more.begin(), more.end()); };
  if (r.sen && r.sen->computes()) add({"sc", "sd", "s1", "su"});
  if (estimates(r) && r.pes->IYCFLG < 1) add({"pa", "ss", "pc", "mv", "mc", "rs", "b1", "y0"});
  // IYCFLG 1 adds y1, a higher one y2; below 1 the line above has added y0 with the others.
  if (estimates(r) && r.pes->IYCFLG >= 1) add({r.pes->IYCFLG == 1 ? "y1" : "y2"});
  if (r.pes && !r.pes->IPES) add({"b2"});
  for (const std::string& suffix : suffixes) {
    const std::string path = r.observations->OUTBASE + "._" + suffix;
    const int unit = r.units.firstFree();
    // With an error code exists() doesn't throw; a path that can't be looked up counts as absent.
    // A file that already has a unit in this run is left alone, and so is one that can't be
    // opened.
    std::error_code error;
    if (std::filesystem::exists(path, error) && r.units.unitOf(path) == 0 &&
        r.units.tryOpen(unit, path, Form::Formatted, Status::Replace, Action::ReadWrite))
      r.units.closeAndDelete(unit);
  }
  writeWeights(*r.observations, r.units);
}

namespace {

// Looks into r.observations without a test, so callers have to make sure of it first.
bool isTracked(const Run& r) {
  return r.observations->paths && r.pass->time.KPER == r.observations->paths->ITRACKPER;
}

// An estimation shows paths once.
bool showsPaths(const Run& r) { return r.pass->ITERP == 1 && (!r.pes || r.pes->IOSTAR == 0); }

TrackedFlow trackedFlow(const Run& r) {
  const Pass& p = *r.pass;
  // Only paths that follow hydrogeologic units get the HUF part of the flow package; others get a
  // null pointer.
  const bool byUnit = r.observations->paths->IADVHUF;
  return {*p.flowPackage, p.flow, p.budget.water, byUnit ? hufOf(*p.flowPackage) : nullptr};
}

}  // namespace

void observe(Run& r) {
  if (!r.observations) return;
  Pass& p = *r.pass;
  Observations& obs = *r.observations;
  // Heads come first, then flows in the order of flowObservations, and paths last.
  OBS1BAS6HFM(obs, p.time.stepCount, r.grid, p.flow, *p.simulated, r.units);
  requireObservations(r);
  const FlowStep now{obs, r.grid, p.time, p.flow, *p.simulated, r.units};
  if (p.drn) OBS1DRN6FM(*p.drn, now);
  if (p.riv) OBS1RIV6FM(*p.riv, now);
  if (p.ghb) OBS1GHB6FM(*p.ghb, now);
  if (p.str) OBS1STR6FM(*p.str, now);
  OBS1BAS6FFM(*p.flowPackage, now);
  if (p.drt) OBS1DRT1FM(*p.drt, now);
  if (isTracked(r)) OBS1ADV2P(obs, trackedFlow(r), r.grid, r.parameters, showsPaths(r), *p.simulated, r.units);
  // Not before the last step of the last period, when the values of all time steps are in.
  if (p.time.KPER == p.time.NPER && p.time.lastStep())
    p.residuals = std::make_unique<Residuals>(OBS1BAS6OT(obs, *p.simulated, priorResiduals(r), showsResiduals(r),
                                                          !(r.pes && r.pes->IOSTAR == 1), r.units));
}

namespace {

SoughtParameter soughtParameter(const Run& r, int IP) {
  // IP counts the estimated parameters from 0, and IESTLIST turns it into a place n in the list.
  // With IESTLIST[0] = 2 the first one is table[2], and its number is 3. The result points into
  // the table, which must not be moved while it is in use.
  const auto n = static_cast<std::size_t>(r.sen->IESTLIST[static_cast<std::size_t>(IP)]);
  return {&r.parameters.table[n], r.sen->list[n].LN > 0, r.sen->list[n].BSCAL,
          static_cast<int>(n) + 1};
}

}  // namespace

void observeSensitivities(Run& r, int IP) {
  if (!r.observations) return;
  const Pass& p = *r.pass;
  const SoughtParameter sought = soughtParameter(r, IP);
  // SNEW and changes hold one parameter at a time, so they must belong to IP when this is called.
  const SensitivityStep now{*r.observations, *p.simulated, r.grid, p.time, p.flow, sought, IP, p.sensitivities->SNEW,
                            p.sensitivities->changes, r.sen->OBSSENS};
  OBS1BAS6HDR(now);
  if (p.drn) OBS1DRN6DR(*p.drn, now);
  if (p.riv) OBS1RIV6DR(*p.riv, now);
  if (p.ghb) OBS1GHB6DR(*p.ghb, now);
  if (p.str) OBS1STR6DR(*p.str, p.answers->str, now);
  // With BCF6 listed, a null pointer takes the place of the flow package.
  SOBS1BAS6FFLWDR(r.names.unit("BCF6") ? nullptr : p.flowPackage.get(), now, r.units);
  if (p.drt) OBS1DRT1DR(*p.drt, now);
  if (!isTracked(r)) return;
  // An array of the size of the grid, needed just for paths, so it is made after the return above.
  Cells<double> byParameter = r.grid.cells<double>();
  changeBoundaries(r, *sought.parameter, byParameter);
  OBS1ADV2P(trackedFlow(r), now, r.parameters, {byParameter, changesOfWater(r)}, showsPaths(r), r.units);
}

std::vector<double> showObservationSensitivities(Run& r, int ITERPE) {
  // Same order as IP in observeSensitivities, so that entries match those of OBSSENS. Unlike its
  // neighbours this function doesn't test r.observations; the caller must.
  std::vector<SoughtParameter> sought;
  for (int IP = 0; IP < r.sen->NPE(); ++IP) sought.push_back(soughtParameter(r, IP));
  return OBS1BAS6ST(*r.observations, *r.pass->simulated, sought, r.sen->OBSSENS, ITERPE, r.units.GLOBAL, r.units);
}

void judgeObservations(Run& r) {
  // residuals exist only once observe has been through the last time step of the pass.
  if (r.observations) OBS1BAS6ORDRES(*r.observations, *r.pass->residuals, r.units);
}
