#include "obs/residuals.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "obs/adv.h"
#include "obs/residualanalysis.h"
#include "obs/residualtexts.h"

double weightedResidual(const Observations& obs, const SimulatedValues& simulated, int k) {
  const auto residual = [&](int j) { return obs.list[j].OBSVAL - simulated.OBSSIM[j]; };
  if (k < obs.NH) return residual(k) * std::sqrt(double{obs.heads[k].OBSWT});
  return obs.weights.weighted(
      k - obs.NH, [&](int i) { return residual(obs.NH + i); }, [&](int i) { return !simulated.omitted[obs.NH + i]; });
}

namespace {

// The tables for plotting programs. They have no heading lines: a record for each observation.
class DataSets {
 public:
  DataSets(const Observations& obs, bool wanted, Units& units) : obs(obs), units(units) {
    if (!wanted || !obs.writesDataSets()) return;
    for (const std::string_view suffix : {"._os", "._ww", "._ws", "._r", "._w", "._nm"})
      open.push_back(openDataSet(obs, suffix, 1, units));
    if (std::ranges::count(open, 0) == 0) return;
    close();  // empty: the numbers of an older run would be taken for those of this one
    units.write(units.LIST, "(/,' WARNING: ERROR IN OPENING GRAPH-DATA OUTPUT FILE(S)',/,"
                            "' -- NO GRAPH-DATA OUTPUT FILES',' WILL BE PRODUCED (SOBS1BAS6OH)',/)"_f);
  }
  DataSets(const DataSets&) = delete;
  void close() {  // the last records are written now, or the run ends
    for (const int unit : std::exchange(open, {})) units.close(unit);
  }

  struct Values {
    double observed, simulated;
  };
  void write(int k, const Values& v, const Values& weighted, double weightedResidual) {
    const Observation& o = obs.list[k];
    write({o.OBSNAM, o.PLOTSYM, o.when.OBSTIME}, v, weighted, weightedResidual);
  }
  struct What {
    std::string_view OBSNAM;
    int PLOTSYM;
    Real OBSTIME;
  };
  void write(const What& o, const Values& v, const Values& weighted, double weightedResidual) {
    if (open.empty()) return;
    const Format& pair = "(G15.7,1X,G15.7,1X,I5,2X,A,:,2X,G15.7)"_f;
    const Format& single = "(G15.7,1X,I5,2X,A)"_f;
    units.write(open[0], pair, v.simulated, v.observed, o.PLOTSYM, o.OBSNAM, o.OBSTIME);
    units.write(open[1], pair, weighted.simulated, weighted.observed, o.PLOTSYM, o.OBSNAM);
    units.write(open[2], pair, weighted.simulated, weightedResidual, o.PLOTSYM, o.OBSNAM);
    units.write(open[3], single, v.observed - v.simulated, o.PLOTSYM, o.OBSNAM);
    units.write(open[4], single, weightedResidual, o.PLOTSYM, o.OBSNAM);
  }
  int normalUnit() const { return open.empty() ? 0 : open[5]; }

 private:
  const Observations& obs;
  Units& units;
  std::vector<int> open;
};

struct Statistics {
  int used = 0, notNegative = 0, negative = 0, runs = 1;
  double sum = 0, squares = 0;
  double largest = -1e20, smallest = 1e20;
  int largestAt = 0, smallestAt = 0;
};
double mean(double sum, int count) { return count > 0 ? sum / count : 0; }

class Tables {
 public:
  Tables(const Observations& obs, const SimulatedValues& simulated, bool print, Units& units)
      : obs(obs), simulated(simulated), print(print), units(units), dataSets(obs, print, units) {}

  void heads() {
    if (obs.NH == 0) return;
    if (print)
      units.write(units.LIST,
                  "(/,' DATA AT HEAD LOCATIONS',/,/,8X,'OBSERVATION',5X,'OBSER-',5X,'SIMUL.',26X,'WEIGHTED',/,"
                  "'   OBS#    NAME',9X,'VATION',5X,'EQUIV.',4X,'RESIDUAL',2X,'WEIGHT**.5',2X,'RESIDUAL',/,"
                  "26X,'*',10X,'*')"_f);
    Statistics s;
    for (int k = 0; k < obs.NH; ++k) {
      const Observation& o = obs.list[k];
      const double root = std::sqrt(double{obs.heads[k].OBSWT}), sim = simulated.OBSSIM[k], w = (o.OBSVAL - sim) * root;
      if (simulated.omitted[k]) {
        if (print) units.write(units.LIST, "(1X,I6,1X,A,2X,G10.3,'     OMITTED')"_f, k + 1, o.OBSNAM, o.OBSVAL);
        const double least = std::max(0., o.OBSVAL - simulated.highest[k]) * root;
        ++all.SSWR.omitted;
        all.SSWR.ofOmitted += least * least;
        continue;
      }
      if (print)
        units.write(units.LIST, "(1X,I6,1X,A,1X,5(1X,G10.3))"_f, k + 1, o.OBSNAM, o.OBSVAL, sim, o.OBSVAL - sim, root,
                    w);
      dataSets.write(k, {o.OBSVAL, sim}, {o.OBSVAL * root, sim * root}, w);
      account(k, w, true, s);
    }
    if (print)
      units.write(units.LIST,
                  "(/,1X,'* THE OBSERVATION (AND CORRESPONDING SIMULATED',' EQUIVALENT) IS',' HEAD OR TEMPORAL',/,"
                  "3X,'CHANGE IN HEAD, AS SPECIFIED IN THE \"HOB\" ','INPUT FILE.  NEGATIVE TEMPORAL',/,"
                  "3X,'CHANGES INDICATE DRAWDOWN.')"_f);
    finish(HEADS, s);
    if (!print || s.used == 0) return;
    units.write(units.LIST, "(/,' STATISTICS FOR HEAD RESIDUALS :')"_f);
    printStatistics(s);
    units.write(units.LIST,
                "(' NUMBER OF RUNS  :',I5,'  IN',I5,' OBSERVATIONS',/,/,"
                "' SUM OF SQUARED WEIGHTED RESIDUALS (HEADS ONLY)  ',G11.5)"_f,
                all.runs, s.used, s.squares);
  }

  void flows(const FlowFile& file) {
    if (file.count == 0) return;
    const FlowResidualTexts& texts = residualTextsOf(file.boundary);
    if (print) units.write(units.LIST, file.IOWTQ ? texts.full : texts.diagonal);
    Statistics s;
    for (int k = file.OBSFIRST; k < file.OBSFIRST + file.count; ++k) {
      const Observation& o = obs.list[k];
      if (simulated.omitted[k]) {
        if (print) units.write(units.LIST, texts.omitted, k + 1, o.OBSNAM, o.OBSVAL);
        ++all.SSWR.omitted;
        continue;
      }
      const double sim = simulated.OBSSIM[k], residual = o.OBSVAL - sim, w = weightedResidual(obs, simulated, k);
      if (print && file.IOWTQ) units.write(units.LIST, texts.row, k + 1, o.OBSNAM, o.OBSVAL, sim, residual, w);
      if (print && !file.IOWTQ)
        units.write(units.LIST, texts.row, k + 1, o.OBSNAM, o.OBSVAL, sim, residual, root(k), w);
      writeWeighted(k, w);
      account(k, w, k > file.OBSFIRST, s);
    }
    finish(kindOf(file.boundary), s);
    if (!print || s.used == 0) return;
    units.write(units.LIST, texts.title);
    printStatistics(s);
    units.write(units.LIST, texts.sum, s.runs, s.used, s.squares);
  }

  // Places on the paths of particles: each has two or three coordinates.
  void paths() {
    if (obs.NADV == 0) return;
    if (print)
      units.write(units.LIST,
                  "(/,' ADVECTIVE-TRANSPORT OBSERVATIONS ',/,/,26X,'OBSERVED',3X,'CALCULATED',13X,'WEIGHT',2X,"
                  "'WEIGHTED',/,2X,'OBS#   ID',15X,'LOCATION',4X,'LOCATION',2X,'RESIDUAL',5X,'**0.5',2X,"
                  "'RESIDUAL',/)"_f);
    constexpr std::string_view axes[] = {"X = ", "Y = ", "Z = "};
    Statistics s;
    const int first = obs.ND() - static_cast<int>(obs.NADV);
    for (int k = first; k < obs.ND(); ++k) {
      const Observation& o = obs.list[k];
      const int axis = (k - first) % obs.paths->KTDIM;
      const double sim = simulated.OBSSIM[k], w = weightedResidual(obs, simulated, k);
      if (print)
        units.write(units.LIST, "(1X,I5,1X,A,1X,A,5(1X,G10.3))"_f, k + 1, o.OBSNAM, axes[axis], o.OBSVAL, sim,
                    o.OBSVAL - sim, root(k), w);
      writeWeighted(k, w);
      // The coordinates of the first place are no run by themselves.
      account(k, w, k - axis > first, s, k - axis > 0);
    }
    finish(PATHS, s);
    if (!print) return;
    units.write(units.LIST,
                "(/,' STATISTICS FOR ADVECTIVE-TRANSPORT RESIDUALS :',/,"
                "' MAXIMUM WEIGHTED RESIDUAL  :',E10.3,' OBS#',I7,/,' MINIMUM WEIGHTED RESIDUAL  :',E10.3,"
                "' OBS#',I7,/,' AVERAGE WEIGHTED RESIDUAL  :',E10.3,/,' # RESIDUALS >= 0. :',I7,/,"
                "' # RESIDUALS < 0.  :',I7,/,' NUMBER OF RUNS  :',I5,'  IN',I5,' OBSERVATIONS',/,/,"
                "' SUM OF SQUARED WEIGHTED RESIDUALS',/,' (ADVECTIVE-','TRANSPORT OBSERVATIONS ONLY)  ',G11.5)"_f,
                s.largest, s.largestAt, s.smallest, s.smallestAt, mean(s.sum, s.used), s.notNegative, s.negative,
                s.runs, s.used, s.squares);
  }

  void SPES1BAS6PIOT() {
    const std::vector<PriorResidual>& equations = all.prior.equations;
    if (equations.empty()) return;
    if (print)
      units.write(units.LIST,
                  "(/,' PARAMETER SUMS WITH PRIOR INFORMATION',//,1X,'EQUATION',3X,'-------VALUES--------',14X,"
                  "'WEIGHT    WEIGHTED',/,3X,'NAME',7X,'MEAS.',6X,'CALC.',5X,'RESIDUAL',5X,'**.5',5X,'RESIDUAL')"_f);
    Statistics s;
    for (std::size_t i = 0; i < equations.size(); ++i) {
      const PriorResidual& e = equations[i];
      const auto shown = [&](double value) { return e.isLogarithm ? std::exp(value) : value; };
      if (print)
        units.write(units.LIST, "(1X,A,1X,E10.3,1X,E10.3,1X,E10.3,1X,G10.3,1X,G10.3)"_f, e.name, shown(e.measured),
                    shown(e.calculated), e.measured - e.calculated, e.root, e.weighted);
      writePrior(e);
      account(obs.ND() + static_cast<int>(i), e.weighted, i > 0, s);
    }
    finishPrior(s, "(/,' STATISTICS FOR PRIOR-INFORMATION EQUATIONS:')"_f);
  }

  void SPES1BAS6CPIOT() {
    const std::vector<PriorResidual>& values = all.prior.correlated;
    if (values.empty()) return;
    if (print)
      units.write(units.LIST,
                  "(/,' PARAMETERS WITH CORRELATED PRIOR INFORMATION',/,/,"
                  "'                UNWEIGHTED VALUES  UNWEIGHTED    WEIGHTED VALUES      WEIGHTED',/,"
                  "' PARAMETER       MEAS.      CALC.   RESIDUAL     MEAS.      CALC.     RESIDUAL')"_f);
    Statistics s;
    for (std::size_t i = 0; i < values.size(); ++i) {
      const PriorResidual& v = values[i];
      if (print)
        units.write(units.LIST, "(1X,A,2X,6G11.3)"_f, v.name, v.measured, v.calculated, v.measured - v.calculated,
                    v.weightedMeasured, v.weightedCalculated, v.weighted);
      writePrior(v);
      account(obs.ND() + static_cast<int>(all.prior.equations.size() + i), v.weighted, i > 0, s, i > 0);
    }
    finishPrior(s, "(/,' STATISTICS FOR CORRELATED PRIOR INFORMATION:')"_f);
  }

  int normalUnit() const { return dataSets.normalUnit(); }
  void closeDataSets() { dataSets.close(); }
  Residuals all;

 private:
  double root(int k) const { return std::sqrt(obs.weights.WTQ(k - obs.NH, k - obs.NH)); }

  void writeWeighted(int k, double w) {
    const auto used = [&](int i) { return !simulated.omitted[obs.NH + i]; };
    const double observed = obs.weights.weighted(
        k - obs.NH, [&](int i) { return double{obs.list[obs.NH + i].OBSVAL}; }, used);
    const double sim = obs.weights.weighted(
        k - obs.NH, [&](int i) { return simulated.OBSSIM[obs.NH + i]; }, used);
    dataSets.write(k, {obs.list[k].OBSVAL, simulated.OBSSIM[k]}, {observed, sim}, w);
  }

  // Adds a weighted residual to the statistics of its kind and to those of all.
  void account(int k, double w, bool countsRuns, Statistics& s, bool countsAllRuns = true) {
    all.OBSUSED.push_back(k);
    all.weighted.push_back(w);
    const bool turns = w * all.previous < 0;
    if (turns && countsAllRuns) ++all.runs;
    if (turns && countsRuns) ++s.runs;
    all.previous = w;
    ++s.used;
    ++(w >= 0 ? s.notNegative : s.negative);
    s.sum += w;
    s.squares += w * w;
    if (w > s.largest) s.largest = w, s.largestAt = k + 1;
    if (w < s.smallest) s.smallest = w, s.smallestAt = k + 1;
  }

  void finish(int kind, const Statistics& s) {
    all.sum += s.sum;
    all.notNegative += s.notNegative;
    all.negative += s.negative;
    all.SSWR.kinds[kind] = s.squares;
    all.SSWR.observations += s.squares;
  }

  void writePrior(const PriorResidual& p) {
    dataSets.write({p.name, p.PLOTSYM, -1}, {p.measured, p.calculated}, {p.weightedMeasured, p.weightedCalculated},
                   p.weighted);
  }

  void finishPrior(const Statistics& s, const Format& title) {
    all.sum += s.sum;
    all.notNegative += s.notNegative;
    all.negative += s.negative;
    all.SSWR.withPrior += s.squares;
    if (!print) return;
    units.write(units.LIST,
                "(/,' STATISTICS FOR THESE RESIDUALS :',/,' MAXIMUM WEIGHTED RESIDUAL  :',G10.3,/,"
                "' MINIMUM WEIGHTED RESIDUAL  :',G10.3,/,' AVERAGE WEIGHTED RESIDUAL  :',G10.3)"_f,
                s.largest, s.smallest, mean(s.sum, s.used));
    units.write(units.LIST, title);
    units.write(units.LIST,
                "(' # RESIDUALS >= 0. :',I7,/,' # RESIDUALS < 0.  :',I7,/,"
                "' NUMBER OF RUNS  :',I5,'  IN',I5,' OBSERVATIONS')"_f,
                s.notNegative, s.negative, s.runs, s.used);
  }

  void printStatistics(const Statistics& s) {
    units.write(units.LIST,
                "(' MAXIMUM WEIGHTED RESIDUAL  :',G10.3,' OBS#',I7,/,' MINIMUM WEIGHTED RESIDUAL  :',G10.3,"
                "' OBS#',I7,/,' AVERAGE WEIGHTED RESIDUAL  :',G10.3,/,' # RESIDUALS >= 0. :',I7,/,"
                "' # RESIDUALS < 0.  :',I7)"_f,
                s.largest, s.largestAt, s.smallest, s.smallestAt, mean(s.sum, s.used), s.notNegative, s.negative);
  }

  const Observations& obs;
  const SimulatedValues& simulated;
  const bool print;
  Units& units;
  DataSets dataSets;
};

}  // namespace

Residuals SOBS1BAS6OH(const Observations& obs, const SimulatedValues& simulated, const PriorResiduals& prior,
                      bool print, Units& units) {
  Tables tables(obs, simulated, print, units);
  tables.heads();
  for (const FlowFile& file : obs.flowFiles) tables.flows(file);
  tables.paths();
  Residuals& all = tables.all;
  all.SSWR.withPrior = all.SSWR.observations;
  all.prior = prior;
  tables.SPES1BAS6PIOT();
  tables.SPES1BAS6CPIOT();
  units.write(units.LIST, "(/,' SUM OF SQUARED WEIGHTED RESIDUALS (ALL DEPENDENT',' VARIABLES)  ',G11.5)"_f,
              all.SSWR.observations);
  if (prior.size() > 0)
    units.write(units.LIST, "(' SUM OF SQUARED WEIGHTED RESIDUALS (WITH PARAMETERS) ',G11.5)"_f, all.SSWR.withPrior);
  if (!print) return all;
  SOBS1BAS6RUNS(all, units.LIST, units);
  if (tables.normalUnit() > 0) SOBS1BAS6UN(obs, all, tables.normalUnit(), units);
  tables.closeDataSets();
  return all;
}

namespace {

// A misprint in a measured value or in its statistic can make a residual that no number holds.
void requireFinite(const Observations& obs, const Residuals& all, Units& units) {
  if (std::isfinite(all.SSWR.withPrior)) return;
  const auto size = [](double w) { return std::isnan(w) ? INFINITY : std::abs(w); };
  const auto largest = std::ranges::max_element(all.weighted, {}, size);
  const int k = all.OBSUSED[static_cast<std::size_t>(largest - all.weighted.begin())];
  units.write(units.LIST,
              "(/,1X,'ERROR: THE RESIDUAL OF OBSERVATION',I6,', ',A,', IS TOO LARGE -- STOP EXECUTION',"
              "' (OBS1BAS6OT)')"_f,
              k + 1, all.nameOf(k, obs));
  USTOP();
}

}  // namespace

Residuals OBS1BAS6OT(const Observations& obs, const SimulatedValues& simulated, const PriorResiduals& prior, bool print,
                     bool screen, Units& units) {
  Residuals all = SOBS1BAS6OH(obs, simulated, prior, print, units);
  requireFinite(obs, all, units);
  std::string without;
  if (all.SSWR.omitted > 0)
    without = "OBSERVATIONS THAT DON'T COUNT, SINCE THEIR CELLS ARE DRY: " + std::to_string(all.SSWR.omitted) + " OF " +
              std::to_string(obs.ND());
  if (print && !without.empty()) units.warn(units.LIST, "(A)"_f, without);
  if (!screen) return all;
  units.write(0, "(/,'   TOTAL SUM OF SQUARED, WEIGHTED RESIDUALS:',G10.3)"_f, all.SSWR.withPrior);
  if (!without.empty()) units.write(0, "(3X,A)"_f, without);
  units.write(0, "()"_f);
  return all;
}

// ---- Sums of all passes ----

int OBS1BAS6PR1(const Observations& obs, bool hasPrior, std::span<const SumsOfSquares> history, Units& units) {
  if (!obs.writesDataSets()) return 0;
  const int unit = openDataSet(obs, "._ss", 1, units);
  if (unit == 0) {
    units.write(units.LIST, "(/,' WARNING: ERROR IN OPENING FILE: ',A,' (OBS1BAS6PR1)')"_f, obs.OUTBASE + "._ss");
    return 0;
  }
  const auto has = [&](BoundaryKind boundary) {
    return std::ranges::any_of(obs.flowFiles, [&](const FlowFile& f) { return f.boundary == boundary && f.count > 0; });
  };
  const struct {
    int kind;
    bool there;
    const char* title;
  } blocks[] = {
      {HEADS, obs.NH > 0, "SSWR-(HEAD OBSERVATIONS ONLY)"},
      {kindOf(BoundaryKind::ConstantHead), has(BoundaryKind::ConstantHead),
       "SSWR-(CONSTANT-HEAD FLOW OBSERVATIONS ONLY)"},
      {kindOf(BoundaryKind::Drain), has(BoundaryKind::Drain), "SSWR-(DRAIN FLOW OBSERVATIONS ONLY)"},
      {kindOf(BoundaryKind::ReturnDrain), has(BoundaryKind::ReturnDrain), "SSWR-(DRT-PACKAGE FLOW OBSERVATIONS ONLY)"},
      {kindOf(BoundaryKind::River), has(BoundaryKind::River), "SSWR-(RIVER-PACKAGE FLOW OBSERVATIONS ONLY)"},
      {kindOf(BoundaryKind::GeneralHead), has(BoundaryKind::GeneralHead),
       "SSWR-(GENERAL-HEAD BOUNDARY FLOW OBSERVATIONS ONLY)"},
      {kindOf(BoundaryKind::Stream), has(BoundaryKind::Stream), "SSWR-(STREAM-PACKAGE FLOW OBSERVATIONS ONLY)"},
      {PATHS, obs.NADV > 0, "SSWR-(ADVECTIVE-TRANSPORT OBSERVATIONS ONLY)"}};
  for (const auto& [kind, there, title] : blocks) {
    if (!there) continue;
    units.write(unit, "(1X,'ITERATION',2X,A)"_f, title);
    for (std::size_t i = 0; i < history.size(); ++i)
      units.write(unit, "(1X,I5,6X,G14.7)"_f, i + 1, history[i].kinds[kind]);
  }
  if (hasPrior) units.write(unit, "(1X,'ITERATION',2X,'SSWR-(PRIOR INFORMATION ONLY)')"_f);
  for (std::size_t i = 0; hasPrior && i < history.size(); ++i)
    units.write(unit, "(1X,I5,6X,G14.7)"_f, i + 1, history[i].withPrior - history[i].observations);
  return unit;
}
