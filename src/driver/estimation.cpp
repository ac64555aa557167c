// One simulation after another, until the values of the parameters fit what was measured.

#include <algorithm>
#include <cmath>
#include <iomanip>
#include <sstream>

#include "driver/phases.h"
#include "driver/sensitivityoutput.h"
#include "sen/estimationdatasets.h"
#include "sen/estimationreport.h"
#include "sen/gaussnewton.h"

bool estimates(const Run& r) { return r.pes && r.pes->IPES; }

PriorResiduals priorResiduals(const Run& r) {
  return r.pes ? priorResiduals(r.pes->prior, *r.sen, r.parameters) : PriorResiduals();
}

bool showsResiduals(const Run& r) {
  return !estimates(r) || r.pes->IFO >= 1 || r.pes->IPRINT != 0 || r.pes->ITERPE == 1;
}

void startEstimation(Run& r) {
  if (!estimates(r)) return;
  const Pass& p = *r.pass;
  bool convertible = false;
  for (int k = 1; k <= r.grid.NLAY; ++k) convertible = convertible || p.flowPackage->LAYFLOWTYPE(k);
  PES1BAS6CK(*r.pes, *r.sen, r.parameters, convertible, p.ITERP, r.observations->PARVALUNIT, r.units);
  if (p.ITERP == 1) SPES1BAS6STARTPR(*r.pes, *r.sen, r.parameters, r.units);
}

void requireObservations(const Run& r) {
  if (!estimates(r) || r.pes->IYCFLG >= 1 || r.sen->NPE() < r.observations->ND() - r.pass->simulated->omittedHeads)
    return;
  r.units.write(r.units.LIST,
                "(' THE NUMBER OF PARAMETERS TO BE ESTIMATED EQUALS OR',' EXCEEDS THE NUMBER OF OBSERVATIONS',"
                "' -- STOP EXECUTION',/,1X,A)"_f, WETTERGUESS);
  USTOP();
}

void explainFailure(Run& r) {
  if (r.pes && !r.pes->IPES) SPES1BAS6SETERR(*r.sen, r.parameters, r.pass->ITERP - 1, r.units);
}

namespace {

// Other heads tell observations nothing, and the next values would be none, either.
bool hasFiniteHeads(const Flow& flow) {
  return std::ranges::all_of(flow.HNEW.all(), [](double h) { return std::isfinite(static_cast<Real>(h)); });
}

}  // namespace

bool goesOnUnconverged(Run& r) {
  if (r.sen || r.observations) SSEN1BAS6NCWARN(r, nullptr);
  if (!r.pes || !hasFiniteHeads(r.pass->flow)) return false;
  r.pass->headsConverged = false;
  SPES1BAS6SETWARN(*r.pes, r.pass->ITERP, r.pass->time, r.grid, r.pass->flow, r.units);
  return true;
}

namespace {

bool lastPassConverged(const Pass& p) {
  return p.headsConverged && (!p.sensitivities || p.sensitivities->allConverged);
}

std::string rounded(double x) {
  if (x > 1e4) return "more than 10000";
  std::ostringstream text;
  text << std::setprecision(x < 100 ? 2 : 5) << (x < 100 ? x : std::round(x));
  return text.str();
}

std::string brief(double x) {
  std::ostringstream text;
  text << std::setprecision(3) << x;
  return text.str();
}

// The first change of the values that made the fit worse by far, in lines for the screen; empty without any.
std::string whatMadeItWorse(const Run& r) {
  const Pes& pes = *r.pes;
  const auto last = pes.SSWRPASS.end() - 1;  // its values have made room for those that would be next
  const auto grows = [](const SumsOfSquares& before, const SumsOfSquares& after) { return after.withPrior > 1000 * before.withPrior; };
  const auto before = std::adjacent_find(pes.SSWRPASS.begin(), last, grows);
  if (before == last) return "";
  const auto pass = before - pes.SSWRPASS.begin();
  const std::vector<Real>&old = pes.PARVALIT[pass], &changed = pes.PARVALIT[pass + 1];
  const auto size = [&](int i) { return std::abs(std::log(std::abs(double{changed[i]} / old[i]))); };
  const int i = *std::ranges::max_element(r.sen->IESTLIST, {}, size);
  return " The sum of squares grew from " + brief(before->withPrior) + " to " + brief((before + 1)->withPrior) + " in iteration " +
         std::to_string(pass + 1) + ", which changed " + r.parameters.table[i].PARNAM + " from " + brief(old[i]) + " to " +
         brief(changed[i]) + ".\n Where cells went dry a wetter first guess helps: smaller conductivities, or more recharge.\n";
}

// Why there are no best values, in lines for the screen; empty when there are.
std::string whatIsMissing(const Run& r) {
  const Pes& pes = *r.pes;
  if (pes.IFO >= 1)
    return lastPassConverged(*r.pass) ? "" : " The last simulation did not converge: the estimated values are unreliable.\n";
  const Pes::Update& last = pes.updates.back();
  std::string text = " The parameter estimation did not converge in " + std::to_string(pes.MAXITER) + " iterations.\n" + whatMadeItWorse(r);
  if (last.DAMPIT < 0.01 && last.swings)
    return text + " Its damping parameter has fallen to " + rounded(last.DAMPIT) +
           ": the values hardly move any more, wherever the best ones are.\n"
           " A larger MAX-CHANGE helps, or other first values.\n";
  return text + " The last one asked for a change of " + rounded(100 * std::abs(last.DMX)) + " percent in " +
         r.parameters.table[last.largest].PARNAM + "; TOL is " + rounded(100 * pes.TOL) + " percent.\n";
}

}  // namespace

void requireEstimates(Run& r) {
  if (!estimates(r) || r.pes->IYCFLG >= 1) return;
  const std::string missing = whatIsMissing(r);
  if (missing.empty()) return;
  if (r.units.ERRFLAG != 0) errorFileReport(r.units);
  else UERRFILEDEL(r.units);
  r.units.write(0, "(/,A,' All results are kept: those of the last simulation.')"_f, missing);
  USTOP();
}

namespace {

// Takes the files back to their beginning.
void rewindFiles(Run& r, int ITERP) {
  SGLO1BAS6REWIND(r.names,
                  {.iteration = r.pes->ITERPE, .pass = ITERP, .final = r.pes->IFO >= 1, .LASTX = r.pes->LASTX > 0,
                   .ISENS = r.sen->ISENS()},
                  r.parameters, r.units);
}

// Tables of the last simulation, with the parameters as they are now.
void showResiduals(Run& r) {
  *r.pass->residuals = SOBS1BAS6OH(*r.observations, *r.pass->simulated, priorResiduals(r), true, r.units);
  r.pes->SSWRIT.back() = r.pass->residuals->SSWR;
}

// Has the sum of squares come to rest, and do the observations tell something about every parameter?
void SPES1BAS6SOSR(Run& r) {
  if (!r.observations || !r.pass->sensitivities) return;
  const bool estimating = estimates(r);
  if (estimating) {
    testSumOfSquares(*r.pes, r.units);
    if (r.pes->IFO == 2) showResiduals(r);
  }
  const int ITERPE = estimating ? r.pes->ITERPE : 1;
  if (ITERPE == 1 || r.pes->IFO != 0 || r.pes->IPRINT != 0) {
    const std::vector<double> composite = showObservationSensitivities(r, ITERPE);
    const bool mayTellLater = estimating && r.pass->residuals->SSWR.omitted > 0;  // with other values cells can be wet
    if (!mayTellLater) checkComposite(composite, *r.sen, r.parameters, estimating, r.units);
  }
  if (estimating) printSums(*r.pes, *r.sen, r.parameters, ITERPE, r.units);
}

void finishRegression(Run& r) {
  Pes& pes = *r.pes;
  const Observations& obs = *r.observations;
  const int SSUNIT = OBS1BAS6PR1(obs, pes.prior.count() > 0, pes.SSWRIT, r.units);
  SPES1BAS6SSWR(pes, SSUNIT, r.units);
  PES1BAS6OT(pes, *r.sen, {obs, *r.pass->simulated, *r.pass->residuals, pes.ITERPE}, SSUNIT, r.parameters, r.units);
  if (SSUNIT > 0) r.units.close(SSUNIT);
}

// What follows a simulation. Returns whether there has to be another one.
bool improveParameters(Run& r) {
  Pes& pes = *r.pes;
  const bool isFinal = pes.IFO == 1;
  pes.SSWRPASS.push_back(r.pass->residuals->SSWR);
  pes.SSWRIT.push_back(r.pass->residuals->SSWR);
  SPES1BAS6SOSR(r);
  if (isFinal && pes.LASTX < 1) showObservationSensitivities(r, pes.ITERPE);  // as they are, with the final values
  if (pes.IYCFLG >= 1) {
    PES1BAS6YC({pes, *r.sen, *r.observations, *r.pass->simulated, r.parameters}, r.units);
    return false;
  }

  PES1GAU1AP(pes, *r.sen, *r.observations, *r.pass->simulated, pes.ITERPE, r.parameters, r.units);
  const bool ended = pes.IFO == 0 && pes.ITERPE == pes.MAXITER;
  if (pes.singular || ended) showResiduals(r);
  if (pes.IFO == 1 && !isFinal && !pes.singular) return true;  // once more, with the final values
  if (ended) showObservationSensitivities(r, pes.ITERPE);
  if (pes.IFO == 0 && !ended && !pes.singular) {
    ++pes.ITERPE;
    return true;
  }
  finishRegression(r);
  return false;
}

void writeDataSets(Run& r) {
  const Pes& pes = *r.pes;
  const Fit fit{pes, *r.sen, *r.observations, *r.pass->simulated, r.parameters};
  if (pes.VCOVMAT.size == 0) return;
  PES1BAS6RS(fit, r.units);
  if (pes.IBEFLG == 1) PES1BAS6BE(fit, r.units);
  if (pes.IYCFLG == 0) PES1BAS6YC(fit, r.units);
}

void estimate(Run& r) {
  runPass(r, 1);
  for (int ITERP = 2; improveParameters(r); ++ITERP) {
    rewindFiles(r, ITERP);
    runPass(r, ITERP);
  }
  const Pes& pes = *r.pes;
  const bool regresses = pes.IYCFLG < 1;
  if (regresses && pes.IFO == 0) return;
  if (regresses) writeDataSets(r);
  UERRCHECK(r.units);
  judgeObservations(r);
  if (regresses) SPES1BAS6PR(pes, lastPassConverged(*r.pass), r.units);
}

// The model's answers to the sets of values that an earlier estimation has written.
void simulateSets(Run& r) {
  Replay replay(*r.sen, *r.observations, r.units);
  runPass(r, 1);
  for (int ITERP = 2; replay.next(*r.pass->simulated, r.parameters); ++ITERP) {
    rewindFiles(r, ITERP);
    runPass(r, ITERP);
  }
  judgeObservations(r);
}

}  // namespace

void runPasses(Run& r) {
  if (estimates(r)) return estimate(r);
  if (r.pes) return simulateSets(r);
  runPass(r, 1);
  SPES1BAS6SOSR(r);
  judgeObservations(r);
}
