#include "subsidence/sub.h"

#include <algorithm>

#include "state/inflow.h"
#include "util/arrays.h"
#include "util/budgetrecords.h"
#include "util/words.h"

// ---- Definition ----

namespace {

[[noreturn]] void refuse(const Format& text, Units& units) {
  units.write(units.LIST, text);
  USTOP();
}

void requireTransient(const Time& time, Units& units) {
  for (int p = 2; p <= time.NPER; ++p)
    if (time.SSFLAG[p] != 0)
      refuse("(1X,'SUBSIDENCE CANNOT BE USED IN SIMULATIONS IN WHICH STRESS PERIODS OTHER THAN THE ',/,"
             "1X,' FIRST ARE STEADY-STATE. SIMULATION ABORTED.')"_f, units);
}

struct Counts { int noDelay, delay; };

Counts readFirstRecord(Sub& sub, Units& units) {
  const int IOUT = units.LIST;
  Words words(UREADCOMMENT(sub.IN, IOUT, units), sub.IN, IOUT, units);
  Counts counts;
  sub.SBCBUNIT = words.integer();
  sub.SBOCCOUNT = words.integer();
  counts.noDelay = std::max(0, words.integer());
  counts.delay = std::max(0, words.integer());
  sub.zones = words.integer();
  sub.NN = words.integer();
  sub.HEADACCEL = words.real();
  sub.DBRELAX = words.real();
  if (sub.DBRELAX == 0) sub.DBRELAX = 1;
  sub.DBMINITER = words.integer();
  sub.RSTSAVEUNIT = words.integer();
  sub.RSTREADUNIT = words.integer();
  if (counts.delay == 0) sub.zones = sub.NN = 0;

  units.write(IOUT, "(/,'         NUMBER OF SYSTEMS OF NO-DELAYED INTERBEDS:',I3,/,"
                    "'              NUMBER OF SYSTEMS OF DELAY INTERBEDS:',I3,/,"
                    "'                          NUMBER OF MATERIAL ZONES:',I3,/,"
                    "'                    NUMBER OF NODES IN EACH STRING:',I3)"_f,
              counts.noDelay, counts.delay, sub.zones, sub.NN);
  const auto tellRestart = [&](int unit, std::string_view verb) {
    if (unit >= 1) units.write(IOUT, "(' RESTART INFORMATION WILL BE ',A,I5,' FOR DELAY INTERBEDS')"_f, verb, unit);
    else
      units.write(IOUT, "(' RESTART INFORMATION WILL NOT BE ',A,' FOR DELAY INTERBEDS')"_f, verb.substr(0, verb.find(' ')));
  };
  tellRestart(sub.RSTSAVEUNIT, "SAVED ON UNIT ");
  tellRestart(sub.RSTREADUNIT, "READ FROM UNIT ");

  if (counts.delay > 0 && sub.zones < 1)
    refuse("(' STOPPING-- At least one property zone must ','be specified for delay beds.')"_f, units);
  if (counts.delay > 0 && sub.NN < 2)
    refuse("(' STOPPING-- Number of nodes in strings for ','delay beds (NN) should be at least 2.')"_f, units);
  if (counts.noDelay + counts.delay == 0)
    refuse("(1X,'NO LAYERS WITH INTERBED STORAGE OF EITHER TYPE WERE SPECIFIED IN INPUT.',/,"
           "1X,'SIMULATION ABORTED.')"_f, units);
  units.flowUnits.insert(sub.SBCBUNIT);
  if (sub.RSTSAVEUNIT > 0 && counts.delay > 0) units.resultUnits[sub.RSTSAVEUNIT] = {"RESTART INFORMATION"};
  if (sub.SBCBUNIT > 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOW TERMS WILL BE SAVED ON UNIT',I3)"_f, sub.SBCBUNIT);
  if (sub.SBOCCOUNT > 0)
    units.write(IOUT, "(1X,I4,' OUTPUT CONTROL RECORDS FOR SUB PACKAGE WILL BE READ.')"_f, sub.SBOCCOUNT);
  return counts;
}

// The layers that systems lie in.
std::vector<int> readLayers(const Sub& sub, int count, std::string_view kind, const Grid& grid, Units& units) {
  if (count == 0) return {};
  units.write(units.LIST, "(/,' MODEL LAYER ASSIGNMENTS FOR EACH OF',I3,' ',A,' SYSTEMS OF INTERBEDS:')"_f, count, kind);
  Words record(UREADCOMMENT(sub.IN, units.LIST, units), sub.IN, units.LIST, units);
  std::vector<int> layers;
  while (static_cast<int>(layers.size()) < count && !record.lacks()) layers.push_back(record.integer());
  units.write(units.LIST, "(1X,25I4)"_f, std::span<const int>(layers));
  if (std::ranges::all_of(layers, [&](int k) { return k >= 1 && k <= grid.NLAY; })) return layers;
  units.write(units.LIST, "(/,' IMPROPER LAYER ASSIGNMENT FOR ',A,' SYSTEM OF INTERBEDS.',/,' ABORTING...')"_f, kind);
  USTOP();
}

void tellSystem(std::size_t n, std::string_view kind, Units& units) {
  units.write(units.LIST, "(/,1X,' SYSTEM',I4,' OF ',A,' BEDS:')"_f, static_cast<int>(n) + 1, kind);
}

}  // namespace

std::unique_ptr<Sub> GWF1SUB1AL(int IN, const Grid& grid, const Time& time, bool sensitivities, Units& units) {
  units.write(units.LIST, "(/,'SUB1 -- SUBSIDENCE PACKAGE, VERSION 1, 06/21/88 INPUT READ FROM UNIT',I3)"_f, IN);
  requireTransient(time, units);
  if (sensitivities)
    refuse("('0***ERROR*** THE SUB PACKAGE CANNOT BE USED WITH THE ',/,'SENSITIVITY PROCESS. SIMULATION ABORTED. ')"_f,
           units);
  auto sub = std::make_unique<Sub>();
  sub->IN = IN;
  const Counts counts = readFirstRecord(*sub, units);
  for (int k : readLayers(*sub, counts.noDelay, "NO-DELAY", grid, units)) sub->noDelay.emplace_back().layer = k;
  for (int k : readLayers(*sub, counts.delay, "DELAY", grid, units)) sub->delay.emplace_back().layer = k;

  std::size_t nodes = 0;
  for (std::size_t n = 0; n < sub->delay.size(); ++n) {
    Sub::Delay& d = sub->delay[n];
    tellSystem(n, "DELAY", units);
    d.RNB.resize(grid.plane());
    UREAD2DREAL(d.RNB, "NUMBER OF BEDS IN SYSTEM", grid.NROW, grid.NCOL, d.layer, IN, units.LIST, units);
    d.firstNode = nodes;
    for (int t = 0; t < grid.plane(); ++t) nodes += d.hasBeds(t) ? static_cast<std::size_t>(sub->NN) : 0;
  }
  if (!sub->delay.empty() && nodes == 0)
    refuse("(' STOPPING-- Delay beds were not found in ',' array specifying numbers of delay beds (RNB).')"_f, units);
  sub->DBHEAD.resize(nodes);
  sub->DBHOLD.resize(nodes);
  sub->DBCRIT.resize(nodes);
  return sub;
}

// ---- Input ----

namespace {

void readRestart(Sub& sub, Units& units) {
  int NUMDBNODES = 0;
  units.readBinary(sub.RSTREADUNIT, NUMDBNODES);
  if (NUMDBNODES != static_cast<int>(sub.DBHEAD.size()))
    refuse("(' HEAD AND PRECONSOLIDATION HEAD FOR DELAY BEDS CANNOT BE READ FROM RESTART RECORDS',/,"
           "' SIMULATION ABORTING')"_f, units);
  units.write(units.LIST,
              "(' HEAD AND PRECONSOLIDATION HEAD FOR DELAY BEDS ARE BEING READ FROM RESTART RECORDS')"_f);
  units.readBinary(sub.RSTREADUNIT, std::span(sub.DBHEAD));
  units.readBinary(sub.RSTREADUNIT, std::span(sub.DBCRIT));
  if (sub.RSTSAVEUNIT == sub.RSTREADUNIT) units.giveBack(sub.RSTREADUNIT);
  sub.DBHOLD = sub.DBHEAD;
}

void readZones(Sub& sub, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(/,' MATERIAL PROPERTIES OF INTERBEDS WITH DELAY PROPERTIES',/,/,"
                    "'   ZONE        HYDRAULIC           ELASTIC            INELASTIC       ',/,"
                    "'  NUMBER      CONDUCTIVITY     SPECIFIC STORAGE    SPECIFIC STORAGE   ',/,1X,69('-'))"_f);
  for (int z = 1; z <= sub.zones; ++z) {
    sub.ZONEPROP.resize(z);
    Sub::Zone& zone = sub.ZONEPROP[z];
    units.readFree(sub.IN, zone.K, zone.SSE, zone.SSV);
    units.write(IOUT, "(I5,4X,G15.5,5X,G15.5,5X,G15.5)"_f, z, zone.K, zone.SSE, zone.SSV);
  }
}

// Calls work(t, first) for every bed string of a system; `first` is the number of its first node.
template <class Work>
void forBeds(const Sub& sub, const Sub::Delay& d, Work work) {
  std::size_t first = d.firstNode;
  for (int t = 0; t < static_cast<int>(d.RNB.size()); ++t) {
    if (!d.hasBeds(t)) continue;
    work(t, first);
    first += static_cast<std::size_t>(sub.NN);
  }
}

void readDelaySystem(Sub& sub, std::size_t number, const Grid& grid, Units& units) {
  Sub::Delay& d = sub.delay[number];
  const auto read = [&](std::vector<Real>& A, std::string_view LABEL) {
    tellSystem(number, "DELAY", units);
    A.resize(grid.plane());
    UREAD2DREAL(A, LABEL, grid.NROW, grid.NCOL, d.layer, sub.IN, units.LIST, units);
  };
  if (sub.RSTREADUNIT < 1) {
    std::vector<Real> start, critical;
    read(start, "     DELAY STARTING HEAD");
    read(critical, "   DELAY PRECOLSOL. HEAD");
    forBeds(sub, d, [&](int t, std::size_t first) {
      std::fill_n(sub.DBHEAD.begin() + static_cast<long>(first), sub.NN, start[t]);
      std::fill_n(sub.DBHOLD.begin() + static_cast<long>(first), sub.NN, start[t]);
      std::fill_n(sub.DBCRIT.begin() + static_cast<long>(first), sub.NN, std::min(start[t], critical[t]));
    });
  }
  read(d.DCOMP, "DELAY INITIAL COMPACTION");
  read(d.DZ, "DELAY INTERBED THICKNESS");
  tellSystem(number, "DELAY", units);
  d.DZONE.resize(grid.plane());
  UREAD2DINT(d.DZONE, "   MATERIAL ZONE INDICES", grid.NROW, grid.NCOL, d.layer, sub.IN, units.LIST, units);
  d.flow.resize(grid.plane());

  for (int t = 0; t < grid.plane(); ++t) {
    if (d.hasBeds(t) && d.DZ[t] <= 0)
      refuse("(' A VALUE OF ZERO WAS FOUND IN THE DZ ARRAY WHERE DELAY INTERBEDS OCCUR.',/,"
             "' MAKE SURE THAT DZ IS GREATER THAN 0.0 AT ALL CELLS WHERE RNB ',/,"
             "' IS 1.0 OR MORE. SIMULATION ABORTING')"_f, units);
    if (d.hasBeds(t) && (d.DZONE[t] < 1 || d.DZONE[t] > sub.ZONEPROP.size())) {
      const Place at = grid.place(t);
      units.write(units.LIST, "(1X,'DELAY BEDS IN ROW',I6,', COLUMN',I6,' ARE OF ZONE',I6,'; THERE ARE',I6,' ZONES')"_f,
                  at.row, at.column, d.DZONE[t], sub.ZONEPROP.size());
      USTOP();
    }
    d.DZ[t] *= 0.5 / (sub.NN - 0.5);  // half a bed: node 1 lies half a distance inside, node NN in the middle
  }
}

constexpr std::string_view labels[] = {
    "             SUBSIDENCE PRINT FORMAT IS NUMBER", "                 UNIT FOR SAVING SUBSIDENCE IS",
    "    COMPACTION BY LAYER PRINT FORMAT IS NUMBER", "        UNIT FOR SAVING COMPACTION BY LAYER IS",
    "   COMPACTION BY SYSTEM PRINT FORMAT IS NUMBER", "       UNIT FOR SAVING COMPACTION BY SYSTEM IS",
    "  VERTICAL DISPLACEMENT PRINT FORMAT IS NUMBER", "      UNIT FOR SAVING VERTICAL DISPLACEMENT IS",
    " NO-DELAY CRITICAL HEAD PRINT FORMAT IS NUMBER", "     UNIT FOR SAVING NO-DELAY CRITICAL HEAD IS",
    "    DELAY CRITICAL HEAD PRINT FORMAT IS NUMBER", "        UNIT FOR SAVING DELAY CRITICAL HEAD IS"};

}  // namespace

void GWF1SUB1RP(Sub& sub, const FlowPackage& package, const Time& time, const Flow& flow, Units& units) {
  const Grid& grid = package.grid;
  if (!sub.delay.empty() && sub.RSTREADUNIT >= 1) readRestart(sub, units);
  for (std::size_t n = 0; n < sub.noDelay.size(); ++n) {
    Interbeds& s = sub.noDelay[n];
    const auto read = [&](std::vector<Real>& A, std::string_view LABEL) {
      tellSystem(n, "NO-DELAY", units);
      A.resize(grid.plane());
      UREAD2DREAL(A, LABEL, grid.NROW, grid.NCOL, s.layer, sub.IN, units.LIST, units);
    };
    readInterbeds(s, read, grid);
    lowerCriticalHeads(s, package, flow);
  }
  if (!sub.delay.empty()) readZones(sub, units);
  for (std::size_t n = 0; n < sub.delay.size(); ++n) readDelaySystem(sub, n, grid, units);

  sub.outputs = ArrayOutputs(time, 6, 13);
  if (sub.SBOCCOUNT < 1) return;
  sub.outputs.readFormats(sub.IN, labels, units);
  sub.outputs.readRecords(sub.SBOCCOUNT, sub.IN, time, units);
}

void GWF1SUB1RPSS(Sub& sub, const FlowPackage& package, const Time& time, const Flow& flow) {
  if (time.KPER != 2 || time.SSFLAG[1] == 0) return;
  for (Interbeds& s : sub.noDelay) lowerCriticalHeads(s, package, flow);
  for (const Sub::Delay& d : sub.delay)
    forBeds(sub, d, [&](int t, std::size_t first) {
      const auto h = headOfInterbeds(package.grid.cell(1, 1, d.layer) + t, package, flow);
      if (!h) return;
      for (std::size_t m = first; m < first + static_cast<std::size_t>(sub.NN); ++m) {
        sub.DBCRIT[m] = std::min<double>(sub.DBCRIT[m], *h);
        sub.DBHEAD[m] = sub.DBHOLD[m] = *h;
      }
    });
}

// ---- Storage ----

namespace {

// Half a bed: its nodes, and what it is made of.
struct Bed {
  Bed(const Sub& sub, const Sub::Delay& d, int t, std::size_t first)
      : NN(sub.NN), zone(sub.ZONEPROP[d.DZONE[t]]), dz(d.DZ[t]), beds(d.RNB[t]), hold(&sub.DBHOLD[first]),
        critical(&sub.DBCRIT[first]) {}
  double storage(int m, double h) const { return h < critical[m] ? zone.SSV : zone.SSE; }
  double share(int m) const { return m == NN - 1 ? 0.5 : 1; }  // the middle plane belongs to both halves

  // What all beds of the cell have released in the time step, as a height of water.
  double released(const Real* h) const {
    double sum = 0;
    for (int m = 0; m < NN; ++m) {
      const double S = storage(m, h[m]);
      sum += share(m) * (hold[m] * double{zone.SSE} + critical[m] * (S - zone.SSE) - h[m] * S);
    }
    return 2 * dz * beds * sum;
  }

  int NN;
  const Sub::Zone& zone;
  double dz, beds;
  const Real *hold, *critical;
};

// The heads in half a bed after the time step, while the aquifer's head is HA: one step of diffusion. Which nodes are crushed
// depends on the heads, so it is solved again until these are the same.
void solveBed(const Bed& bed, double HA, double RATE, std::vector<double>& h, std::vector<double>& diagonal,
              std::vector<char>& crushed) {
  const int NN = bed.NN;
  const double P = bed.zone.K / bed.dz, O = bed.dz * RATE;
  for (int m = 0; m < NN; ++m) crushed[m] = h[m] < bed.critical[m];
  for (int pass = 0; pass < 10; ++pass) {
    for (int m = 0; m < NN; ++m) {
      const double S = crushed[m] ? bed.zone.SSV : bed.zone.SSE, share = bed.share(m) * O;
      diagonal[m] = share * S + (m == 0 ? 3 * P : m == NN - 1 ? P : 2 * P);
      h[m] = share * (S * bed.critical[m] + bed.zone.SSE * (double{bed.hold[m]} - bed.critical[m])) + (m == 0 ? 2 * P * HA : 0);
    }
    // Elimination goes from both ends to the node in the middle: the divisions of one half needn't wait for the other.
    const int middle = NN / 2;
    const auto eliminate = [&](int m, int before) {  // its diagonal element becomes the inverse
      diagonal[m] = 1 / (diagonal[m] - P * P * diagonal[before]);
      h[m] += P * diagonal[before] * h[before];
    };
    diagonal[0] = 1 / diagonal[0];
    if (middle < NN - 1) diagonal[NN - 1] = 1 / diagonal[NN - 1];
    int m = 1;
    for (int k = NN - 2; k > middle; ++m, --k) eliminate(m, m - 1), eliminate(k, k + 1);
    if (m < middle) eliminate(m, m - 1);
    double pivot = diagonal[middle] - P * P * diagonal[middle - 1];
    h[middle] += P * diagonal[middle - 1] * h[middle - 1];
    if (middle < NN - 1) {
      pivot -= P * P * diagonal[middle + 1];
      h[middle] += P * diagonal[middle + 1] * h[middle + 1];
    }
    diagonal[middle] = 1 / pivot;
    h[middle] *= diagonal[middle];
    for (int i = middle - 1; i >= 0; --i) h[i] = (h[i] + P * h[i + 1]) * diagonal[i];
    for (int i = middle + 1; i < NN; ++i) h[i] = (h[i] + P * h[i - 1]) * diagonal[i];

    bool same = true;
    for (int m = 0; m < NN; ++m) {
      const bool now = h[m] < bed.critical[m];
      same &= now == static_cast<bool>(crushed[m]);
      crushed[m] = now;
    }
    if (same) return;
  }
}

// How much less all beds of the cell release for each unit that the aquifer's head is higher, as a height of water, while the
// same nodes are crushed. `diagonal` is what solveBed has left. Water passes their faces at 2P (h − HA), and the head h in the
// first node rises with HA by 2P times the first element of the inverse matrix.
double heldBack(const Bed& bed, double RATE, const std::vector<double>& diagonal) {
  const double P = bed.zone.K / bed.dz;
  double inverse = 0, carried = 1;
  for (int m = 0; m <= bed.NN / 2; ++m) {
    inverse += carried * carried * diagonal[m];
    carried *= P * diagonal[m];
  }
  return 2 * bed.beds * 2 * P * (1 - 2 * P * inverse) / RATE;
}

}  // namespace

void GWF1SUB1AD(Sub& sub) { sub.movedBy = nullptr; }

void learn(Sub& sub, const Solver* solver) {
  sub.DBHEAD = sub.found;
  sub.movedBy = solver;
}

void GWF1SUB1FM(Sub& sub, const Grid& grid, const Time& time, Flow& flow) {
  sub.found = sub.DBHEAD;
  if (time.steady()) return;
  for (Interbeds& s : sub.noDelay) formulateInterbeds(s, grid, time, flow);

  const double RATE = 1.0 / time.DELT;
  const Cells<double>* change = sub.movedBy ? sub.movedBy->lastHeadChange() : nullptr;
  std::vector<double> h(static_cast<std::size_t>(sub.NN)), diagonal(h.size());
  std::vector<char> crushed(h.size());
  for (const Sub::Delay& d : sub.delay)
    forBeds(sub, d, [&](int t, std::size_t first) {
      const int n = grid.cell(1, 1, d.layer) + t;
      if (flow.IBOUND[n] <= 0) return;
      const Bed bed(sub, d, t, first);
      Real* heads = &sub.found[first];
      const double V = change ? (*change)[n] : 0;
      const bool rests = change && flow.KOUTER > sub.DBMINITER && sub.movedBy->HCLOSE > std::abs(V);
      const double HA = flow.HNEW[n] + sub.HEADACCEL * V, factor = grid.areaOf(t) * RATE;
      double slope = 0;
      if (!rests) {
        std::copy_n(heads, sub.NN, h.begin());
        solveBed(bed, HA, RATE, h, diagonal, crushed);
        for (int m = 0; m < sub.NN; ++m) heads[m] += sub.DBRELAX * (h[m] - heads[m]);
        slope = factor * heldBack(bed, RATE, diagonal);
      }
      addInflow({.rate = factor * bed.released(heads), .slope = slope, .level = HA}, n, flow);
    });
}

// ---- Budget ----

namespace {

template <class Systems>
void account(const Systems& systems, std::string_view TEXT, const Sub& sub, const Rates& rates, const Grid& grid,
             const Time& time, Budget& budget, Units& units) {
  if (systems.empty()) return;
  OutsideWater water = waterOf(systems, "SUB", TEXT, grid);
  if (FlowOutput(sub.SBCBUNIT, budget.saving).saves()) saveByCell(water, sub.SBCBUNIT, grid, time, units);
  budget.add(std::move(water), rates, time.DELT);
}

}  // namespace

void GWF1SUB1BD(Sub& sub, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  const double RATE = time.steady() ? 0 : 1.0 / time.DELT;
  Rates immediate, delayed;
  for (Interbeds& s : sub.noDelay) compress(s, grid, time, flow, immediate);
  account(sub.noDelay, "INST. IB STORAGE", sub, immediate, grid, time, budget, units);

  std::vector<double> h(static_cast<std::size_t>(sub.NN)), diagonal(h.size());
  std::vector<char> crushed(h.size());
  for (Sub::Delay& d : sub.delay) {
    std::ranges::fill(d.flow, Real(0));
    if (time.steady()) continue;
    d.rate = 0;
    forBeds(sub, d, [&](int t, std::size_t first) {
      if (flow.IBOUND[grid.cell(1, 1, d.layer) + t] <= 0) return;
      const Bed bed(sub, d, t, first);
      Real* heads = &sub.DBHEAD[first];
      std::copy_n(heads, sub.NN, h.begin());
      solveBed(bed, flow.HNEW[grid.cell(1, 1, d.layer) + t], RATE, h, diagonal, crushed);  // the aquifer's last change, too
      std::ranges::copy(h, heads);
      const double height = bed.released(heads), Q = height * grid.areaOf(t) * RATE;
      d.DCOMP[t] += height;
      d.flow[t] = Q;
      d.rate += Q;
      delayed.add(Q);
    });
    d.volume += d.rate * time.DELT;
  }
  account(sub.delay, "DELAY IB STORAGE", sub, delayed, grid, time, budget, units);
  sub.DBHOLD = sub.DBHEAD;
  for (std::size_t m = 0; m < sub.DBHEAD.size(); ++m) sub.DBCRIT[m] = std::min(sub.DBCRIT[m], sub.DBHEAD[m]);
}

// ---- Output ----

namespace {

void add(std::vector<Real>& sum, const std::vector<Real>& A) {
  for (std::size_t t = 0; t < sum.size(); ++t) sum[t] += A[t];
}

// What is shown of all systems; `number` is that of a layer or a system.
struct Show {
  Sub& sub;
  const Grid& grid;
  const Time& time;
  Units& units;
  void operator()(int m, std::string_view TEXT, int layer, int number, const std::vector<Real>& values) const {
    sub.outputs.show(m, TEXT, layer, number, values, grid, time, units);
  }
};

void showSystems(const Show& show) {
  const auto each = [&](const auto& systems, std::string_view kind, std::string_view TEXT, auto compaction) {
    for (std::size_t n = 0; n < systems.size(); ++n) {
      if (show.sub.outputs.prints(3, show.time)) tellSystem(n, kind, show.units);
      show(3, TEXT, systems[n].layer, static_cast<int>(n) + 1, systems[n].*compaction);
    }
  };
  each(show.sub.noDelay, "NO-DELAY", "NDSYS COMPACTION", &Interbeds::IBCOMP);
  each(show.sub.delay, "DELAY", " DSYS COMPACTION", &Sub::Delay::DCOMP);
}

void showLayers(const Show& show) {
  Numbered<std::vector<Real>> layers(show.grid.NLAY);
  const auto gather = [&](int k, const std::vector<Real>& A) {
    layers[k].resize(A.size());
    add(layers[k], A);
  };
  for (const Interbeds& s : show.sub.noDelay) gather(s.layer, s.IBCOMP);
  for (const Sub::Delay& d : show.sub.delay) gather(d.layer, d.DCOMP);
  for (int k = 1; k <= show.grid.NLAY; ++k)
    if (!layers[k].empty()) show(2, "LAYER COMPACTION", k, k, layers[k]);
  if (!show.sub.outputs.shows(4, show.time)) return;
  std::vector<Real> below(show.grid.plane());
  for (int k = show.grid.NLAY; k >= 1; --k) {  // the top of a layer sinks by all that is compressed below it
    if (!layers[k].empty()) add(below, layers[k]);
    layers[k] = below;
  }
  for (int k = 1; k <= show.grid.NLAY; ++k) show(4, "  Z DISPLACEMENT", k, k, layers[k]);
}

// Systems of the same layer share what the first of them shows.
void showCriticalHeads(const Show& show) {
  const std::vector<Interbeds>& systems = show.sub.noDelay;
  for (std::size_t n = 0; n < systems.size(); ++n) {
    const int layer = systems[n].layer;
    const auto sameLayer = [&](const Interbeds& s) { return s.layer == layer; };
    if (std::any_of(systems.begin(), systems.begin() + static_cast<long>(n), sameLayer)) continue;
    std::vector<int> numbers;
    for (std::size_t i = n; i < systems.size(); ++i)
      if (sameLayer(systems[i])) numbers.push_back(static_cast<int>(i) + 1);
    if (show.sub.outputs.prints(5, show.time))
      show.units.write(show.units.LIST, "(/,1X,' SYSTEM OR SYSTEMS OF NO-DELAY BEDS:',20I3)"_f,
                       std::span<const int>(numbers));
    show(5, "ND CRITICAL HEAD", layer, layer, systems[n].IBCRIT);
  }
  if (!show.sub.outputs.shows(6, show.time)) return;
  for (std::size_t n = 0; n < show.sub.delay.size(); ++n) {
    const Sub::Delay& d = show.sub.delay[n];
    std::vector<Real> middle(show.grid.plane());
    forBeds(show.sub, d, [&](int t, std::size_t first) {
      middle[t] = show.sub.DBCRIT[first + static_cast<std::size_t>(show.sub.NN) - 1];
    });
    if (show.sub.outputs.prints(6, show.time)) tellSystem(n, "DELAY", show.units);
    show(6, " D CRITICAL HEAD", d.layer, static_cast<int>(n) + 1, middle);
  }
}

// What beds release, and what passes through their boundary, is the same water.
void printDelayBudget(const Sub& sub, const Time& time, Units& units) {
  const int IOUT = units.LIST;
  const auto rule = [&] { units.write(IOUT, "(2X,8('-'),'|',56('-'),'|',56('-'),'|')"_f); };
  units.write(IOUT, "(/,31X,'VOLUMETRIC BUDGET FOR SYSTEMS OF DELAY INTERBEDS',/,42X,'AT END OF TIME STEP',I3,' IN ',"
                    "'STRESS PERIOD',I3,/,/,"
                    "'          |   C U M U L A T I V E   V O L U M E S   L**3           |',"
                    "' R A T E S   F O R  T H I S  T I M E  S T E P   L**3/T  |',/,"
                    "'   SYSTEM |    CHANGE IN     BOUNDARY                    PERCENT   |',"
                    "'    CHANGE IN     BOUNDARY                    PERCENT   |',/,"
                    "'   NUMBER |     STORAGE        FLOW           SUM      DISCREPANCY |',"
                    "'     STORAGE        FLOW           SUM      DISCREPANCY |')"_f, time.KSTP, time.KPER);
  rule();
  double volume = 0, rate = 0;
  for (std::size_t n = 0; n < sub.delay.size(); ++n) {
    const Sub::Delay& d = sub.delay[n];
    units.write(IOUT, "(I7,4G15.5,4G15.5)"_f, static_cast<int>(n) + 1, d.volume, -d.volume, 0.0, 0.0, d.rate, -d.rate, 0.0,
                0.0);
    volume += d.volume, rate += d.rate;
  }
  if (sub.delay.size() < 2) return;
  rule();
  units.write(IOUT, "(' TOTALS:',4G15.5,4G15.5)"_f, volume, -volume, 0.0, 0.0, rate, -rate, 0.0, 0.0);
}

}  // namespace

void GWF1SUB1OT(Sub& sub, const Grid& grid, const Time& time, Units& units) {
  const Show show{sub, grid, time, units};
  if (sub.outputs.shows(1, time)) {
    std::vector<Real> sum(grid.plane());
    for (const Interbeds& s : sub.noDelay) add(sum, s.IBCOMP);
    for (const Sub::Delay& d : sub.delay) add(sum, d.DCOMP);
    show(1, "      SUBSIDENCE", 1, 1, sum);
  }
  if (sub.outputs.shows(3, time)) showSystems(show);
  if (sub.outputs.shows(2, time) || sub.outputs.shows(4, time)) showLayers(show);
  if (sub.outputs.shows(5, time) || sub.outputs.shows(6, time)) showCriticalHeads(show);
  if (!sub.delay.empty() && !time.steady() && (time.lastStep() || sub.outputs.wants(13, time)))
    printDelayBudget(sub, time, units);
}

void GWF1SUB1SAVERST(const Sub& sub, Units& units) {
  if (sub.RSTSAVEUNIT < 1 || sub.delay.empty()) return;
  units.rewriteBinary(sub.RSTSAVEUNIT, static_cast<int>(sub.DBHEAD.size()), std::span<const Real>(sub.DBHEAD),
                      std::span<const Real>(sub.DBCRIT));
}
