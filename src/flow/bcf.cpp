#include "flow/bcf.h"

#include <algorithm>

#include "flow/easing.h"
#include "flow/flowterms.h"
#include "flow/interblock.h"
#include "flow/saturatedlayer.h"
#include "util/arrays.h"

Bcf::Bcf(const Grid& grid)
    : FlowPackage(grid, {"(/1X,A,'   PERIOD',I3,'   STEP',I3)"_f,
                         "(1X,'LAYER',I3,'   ROW',I4,'   COL',I4,'   RATE',1P,G15.6)"_f,
                         "(/1X,'CELL CONVERSIONS FOR ITER.=',I3,'  LAYER=',I3,'  STEP=',I3,'  PERIOD=',I3,'   (ROW,COL)')"_f}),
      LTBCF(grid.NLAY), LAVBCF(grid.NLAY), ANICOLROW(grid.NLAY), TRANSMIS(grid.NLAY), HYDCONDR(grid.NLAY),
      STORCAP1(grid.NLAY), STORCAP2(grid.NLAY), WETDRY(grid.NLAY), CONDVERTSAVE(grid.NLAY) {
  wetting.inTurn = true;
}

// ---- Definition ----

namespace {

void readOptions(Bcf& bcf, bool FREEFLAG, bool anyTransient, Units& units) {
  const int IOUT = units.LIST;
  Wetting& w = bcf.wetting;
  units.readEither(FREEFLAG, bcf.IN, "(I10,F10.0,I10,F10.0,2I10)"_f, bcf.CBUNIT, bcf.HDRY, bcf.IWETFLAG, w.WETFACTOR,
                   w.WETINTERVAL, w.IHDWET);

  units.write(IOUT, "(1X,A)"_f, anyTransient ? "TRANSIENT SIMULATION" : "STEADY-STATE SIMULATION");
  units.flowUnits.insert(bcf.CBUNIT);
  if (bcf.CBUNIT < 0)
    units.write(IOUT, "(1X,'CONSTANT-HEAD CELL-BY-CELL FLOWS WILL BE PRINTED',' WHEN ICBCFL IS NOT 0')"_f);
  if (bcf.CBUNIT > 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOWS WILL BE SAVED ON UNIT',I3)"_f, bcf.CBUNIT);
  units.write(IOUT, "(1X,'HEAD AT CELLS THAT CONVERT TO DRY=',G13.5)"_f, bcf.HDRY);
  if (bcf.IWETFLAG == 0) {
    units.write(IOUT, "(1X,'WETTING CAPABILITY IS NOT ACTIVE')"_f);
    return;
  }
  w.WETINTERVAL = std::max(1, w.WETINTERVAL);
  units.write(IOUT, "(1X,'WETTING CAPABILITY IS ACTIVE')"_f);
  units.write(IOUT, "(1X,'WETTING FACTOR=',F10.5,'     WETTING ITERATION INTERVAL=',I4)"_f, w.WETFACTOR, w.WETINTERVAL);
  units.write(IOUT, "(1X,'FLAG THAT SPECIFIES THE EQUATION TO USE FOR HEAD',' AT WETTED CELLS=',I4)"_f, w.IHDWET);
}

void readLayerCodes(Bcf& bcf, bool FREEFLAG, const Grid& grid, Units& units) {
  const int IOUT = units.LIST;
  Numbered<int> codes(grid.NLAY);
  units.readEither(FREEFLAG, bcf.IN, "(40I2)"_f, codes.all());

  units.write(IOUT, "(6X,'LAYER  LAYER-TYPE CODE     INTERBLOCK T',/,6X,44('-'))"_f);
  constexpr const char* mean[] = {"HARMONIC    ", "ARITHMETIC  ", "LOGARITHMIC ", "*UNCONFINED*"};
  for (int k = 1; k <= grid.NLAY; ++k) {
    int code = codes[k];
    if (code == 30 || code == 32) code -= 10;  // without a changing thickness only the logarithmic mean is left
    bcf.LAVBCF[k] = code / 10 * 10;
    bcf.LTBCF[k] = code - bcf.LAVBCF[k];
    if (bcf.LAVBCF[k] < 0 || bcf.LAVBCF[k] > 30) {
      units.write(IOUT, "(1X,'INVALID INTERBLOCK T CODE:',I4)"_f, bcf.LAVBCF[k]);
      USTOP();
    }
    units.write(IOUT, "(1X,I9,I13,I11,' -- ',A)"_f, k, bcf.LTBCF[k], bcf.LAVBCF[k], mean[code / 10]);
    if (bcf.LTBCF[k] < 0 || bcf.LTBCF[k] > 3) {
      units.write(IOUT, "(1X,'INVALID LAYER TYPE:',I4)"_f, bcf.LTBCF[k]);
      USTOP();
    }
    if (bcf.LTBCF[k] == 1 && k != 1) {
      units.write(IOUT, "(/1X,'LAYER TYPE 1 IS ONLY ALLOWED IN TOP LAYER')"_f);
      USTOP();
    }
  }
}

// The listing counts the room as if some arrays shared theirs in steady-state runs.
void countSpace(const Bcf& bcf, bool anyTransient, const Grid& grid, Space& space, Units& units) {
  const long plane = grid.plane();
  long KT = 0, KB = 0;
  for (int k = 1; k <= grid.NLAY; ++k) {
    KT += bcf.LAYFLOWTYPE(k);
    KB += bcf.headLimitedByTop(k);
  }
  const bool wetting = bcf.IWETFLAG != 0;
  long elements = grid.NLAY * (plane + 1);
  if (anyTransient) elements += plane * (KB + KT);
  if (anyTransient && wetting) elements += plane * (KT + grid.NLAY - 1);
  if (!anyTransient && wetting) elements += 2 * plane * KT;
  space.RX += elements;
  units.write(units.LIST, "(1X,I10,' ELEMENTS IN RX ARRAY ARE USED BY BCF')"_f, elements);
}

}  // namespace

std::unique_ptr<Bcf> GWF1BCF6AL(int IN, bool FREEFLAG, const Grid& grid, const Time& time, Space& space, Units& units) {
  units.write(units.LIST,
              "(/1X,'BCF6 -- BLOCK-CENTERED FLOW PACKAGE, VERSION 6',', 1/11/2000',/9X,"
              "'INPUT READ FROM UNIT',I3)"_f,
              IN);
  auto bcf = std::make_unique<Bcf>(grid);
  bcf->IN = IN;
  readOptions(*bcf, FREEFLAG, time.anyTransient(), units);
  readLayerCodes(*bcf, FREEFLAG, grid, units);
  countSpace(*bcf, time.anyTransient(), grid, space, units);
  return bcf;
}

// ---- Input and what depends on no head ----

namespace {

// Conductances of a layer from `conducted`: its transmissivities, or its conductivities where thickness has a mean of
// its own.
void conduct(const Bcf& bcf, int k, const Grid& grid, Flow& flow) {
  const auto with = [&](auto mean) {
    conductAlongRows(mean, grid, flow.CONDROW.layer(k));
    conductAlongColumns(mean, std::max(0.0, double{bcf.ANICOLROW[k]}), grid, flow.CONDCOL.layer(k));
  };
  const double* x = bcf.conducted.data();
  switch (bcf.LAVBCF[k]) {
    case 0: return with(HarmonicMean{x});
    case 10: return with(ArithmeticMean{x});
    case 20: return with(LogarithmicMean{x});
    default: return with(UnconfinedMean{x, bcf.thickness.data()});
  }
}

// A dry cell lets nothing through.
void conductDownwards(const Bcf& bcf, int k, const Grid& grid, Flow& flow) {
  const int* IBOUND = flow.IBOUND.layer(k).data();
  const auto CONDVERT = flow.CONDVERT.layer(k);
  for (int t = 0; t < grid.plane(); ++t)
    CONDVERT[t] = IBOUND[t] != 0 && IBOUND[t + grid.plane()] != 0 ? bcf.CONDVERTSAVE[k][t] : 0;
}

// No conductance leads to the cell, nor will one when it becomes wet.
bool isolated(const Bcf& bcf, int k, int t, bool canWet, const Grid& grid, const Flow& flow) {
  const Real horizontal = bcf.LAYFLOWTYPE(k) ? bcf.HYDCONDR[k][t] : bcf.TRANSMIS[k][t];
  const auto toNext = [&](int layer) { return canWet ? bcf.CONDVERTSAVE[layer][t] : flow.CONDVERT.layer(layer)[t]; };
  return horizontal <= 0 && (k == grid.NLAY || toNext(k) == 0) && (k == 1 || toNext(k - 1) == 0);
}

void SGWF1BCF6ELIM(Bcf& bcf, const Grid& grid, Flow& flow, Units& units) {
  const int plane = grid.plane();
  for (int k = 1; k < grid.NLAY; ++k) {
    const auto CONDVERT = flow.CONDVERT.layer(k);
    multiplyByArea(CONDVERT, grid);
    for (Real& conductance : CONDVERT) conductance = std::max(Real{0}, conductance);
    bcf.CONDVERTSAVE[k].assign(CONDVERT.begin(), CONDVERT.end());
    conductDownwards(bcf, k, grid, flow);
  }

  eliminateCells([&](int k, int t, bool canWet) { return isolated(bcf, k, t, canWet, grid, flow); }, bcf.WETDRY,
                 "(1X,'NODE (LAYER,ROW,COL)',3I4,' ELIMINATED BECAUSE ALL CONDUCTANCES TO NODE ARE 0')"_f, grid, flow,
                 units);

  for (int k = 1; k <= grid.NLAY; ++k) {
    if (!bcf.LAYFLOWTYPE(k)) {
      const auto IBOUND = flow.IBOUND.layer(k);
      for (int t = 0; t < plane; ++t) bcf.conducted[t] = IBOUND[t] == 0 ? 0 : bcf.TRANSMIS[k][t];
      conduct(bcf, k, grid, flow);
    }
    if (!bcf.STORCAP1[k].empty()) multiplyByArea(bcf.STORCAP1[k], grid);
    if (!bcf.STORCAP2[k].empty()) multiplyByArea(bcf.STORCAP2[k], grid);
  }
}

}  // namespace

void GWF1BCF6RP(Bcf& bcf, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  const int IOUT = units.LIST;
  const auto plane = static_cast<std::size_t>(grid.plane());
  UREAD1DREAL(bcf.ANICOLROW.all(), "COLUMN TO ROW ANISOTROPY", bcf.IN, IOUT, units);

  for (int k = 1; k <= grid.NLAY; ++k) {
    const auto read = [&](std::span<Real> A, std::string_view LABEL) {
      UREAD2DREAL(A, LABEL, grid.NROW, grid.NCOL, k, bcf.IN, IOUT, units);
    };
    const auto readNew = [&](std::vector<Real>& A, std::string_view LABEL) {
      A.resize(plane);
      read(A, LABEL);
    };
    if (time.anyTransient()) readNew(bcf.STORCAP1[k], "    PRIMARY STORAGE COEF");
    if (bcf.LAYFLOWTYPE(k))
      readNew(bcf.HYDCONDR[k], "   HYD. COND. ALONG ROWS");
    else
      readNew(bcf.TRANSMIS[k], "    TRANSMIS. ALONG ROWS");
    if (k < grid.NLAY) read(flow.CONDVERT.layer(k), "VERT HYD COND /THICKNESS");
    if (time.anyTransient() && bcf.headLimitedByTop(k)) readNew(bcf.STORCAP2[k], "  SECONDARY STORAGE COEF");
    if (bcf.IWETFLAG != 0 && bcf.LAYFLOWTYPE(k)) readNew(bcf.WETDRY[k], "        WETDRY PARAMETER");
  }
  warnOfArraysLeft(bcf.IN, IOUT, units);
  bcf.thickness.resize(plane);
  bcf.conducted.resize(plane);
  SGWF1BCF6ELIM(bcf, grid, flow, units);
}

// ---- Time steps ----

namespace {

// Finds what the cells of a layer conduct.
void saturate(Bcf& bcf, int k, const Flow& flow) {
  const SaturatedLayer layer(bcf, k, flow);
  for (int t = 0; t < bcf.grid.plane(); ++t) {
    const double K = layer.IBOUND[t] != 0 ? std::max(0.0, double{bcf.HYDCONDR[k][t]}) : 0;
    bcf.thickness[t] = layer.thickness(t);
    bcf.conducted[t] = bcf.LAVBCF[k] == 30 ? K : K * bcf.thickness[t];
  }
}

}  // namespace

void GWF1BCF6AD(Bcf& bcf, Flow& flow) { startFromBottom(bcf.wetting, bcf.grid, flow); }

// ---- What others may ask ----

namespace {

LayerStorage storageOf(const Bcf& bcf, int k, const Time& time, const Flow& flow) {
  return {bcf.STORCAP1[k], bcf.STORCAP2[k], bcf.headLimitedByTop(k), k, bcf.grid, time, flow};
}

}  // namespace

Inflow Bcf::storage(int cell, const Time& time, const Flow& flow) const {
  return storageOf(*this, grid.layerOf(cell), time, flow)(cell % grid.plane());
}

void Bcf::conductancesByHead(const Flow& flow, FaceValues& first, FaceValues& other) const {
  using Plane = std::vector<double>;
  for (int k = 1; k <= grid.NLAY; ++k) {
    if (!LAYFLOWTYPE(k)) continue;
    ChangingWithHead layer(grid.plane());
    Plane b(static_cast<std::size_t>(grid.plane()));
    const bool ownMean = LAVBCF[k] == 30;  // thickness has a mean of its own
    const SaturatedLayer water(*this, k, flow);
    for (int t = 0; t < grid.plane(); ++t) {
      if (water.IBOUND[t] == 0) continue;
      const double K = std::max(0.0, double{HYDCONDR[k][t]});
      b[t] = water.thickness(t);
      layer.x[t] = ownMean ? K : K * b[t];
      if (water.hasWaterTable(t)) layer.dx[t] = ownMean ? 1 : K;
    }
    const auto by = [&](auto meanOf) {
      differentiateByHead(meanOf, layer, layer, std::max(0.0, double{ANICOLROW[k]}), k, grid, first, other);
    };
    switch (LAVBCF[k]) {
      case 0: by([](const Plane& T) { return HarmonicMean{T.data()}; }); break;
      case 10: by([](const Plane& T) { return ArithmeticMean{T.data()}; }); break;
      case 20: by([](const Plane& T) { return LogarithmicMean{T.data()}; }); break;
      default: by([&](const Plane& K) { return UnconfinedMean{K.data(), b.data()}; });
    }
  }
}

void Bcf::storageByOldHead(const Time& time, const Flow& flow, Cells<Real>& change) const {
  differentiateStorage([&](int k) { return storageOf(*this, k, time, flow); }, grid, flow, change);
}

Horizontal Bcf::transmissivity(int cell, const Flow& flow) const {
  const int k = grid.layerOf(cell), t = cell % grid.plane();
  double T = 0;
  if (!LAYFLOWTYPE(k)) {
    T = TRANSMIS[k][t];
  } else {
    const double h = flow.HNEW[cell];
    T = HYDCONDR[k][t] * ((LTBCF[k] == 1 ? h : std::min(h, double{grid.topOf(cell)})) - grid.bottomOf(cell));
  }
  return {T, T * ANICOLROW[k]};
}

std::optional<Horizontal> Bcf::conductivity(int cell) const {
  const int k = grid.layerOf(cell);
  if (!LAYFLOWTYPE(k)) return {};
  const double K = HYDCONDR[k][cell % grid.plane()];
  return Horizontal{K, K * ANICOLROW[k]};
}

// What leads down from the cell counts for its upper half, too, but only where cells may become wet.
std::optional<double> Bcf::conductanceFromAbove(int cell) const {
  const int k = grid.layerOf(cell);
  if (IWETFLAG == 0 || k == grid.NLAY) return {};
  return 2 * double{CONDVERTSAVE[k][cell % grid.plane()]};
}

std::optional<double> Bcf::primaryStorage(int cell) const {
  const std::vector<Real>& S = STORCAP1[grid.layerOf(cell)];
  if (S.empty()) return {};
  return S[cell % grid.plane()];
}

// The only storage that a layer of type 1 has is the yield of its water table.
std::optional<double> Bcf::specificYield(int cell) const {
  const int k = grid.layerOf(cell);
  const std::vector<Real>& S = LTBCF[k] == 1 ? STORCAP1[k] : STORCAP2[k];
  if (S.empty()) return {};
  return S[cell % grid.plane()] / grid.areaOf(cell);
}

void Bcf::refuseThickness(int cell, Units& units) const {
  const Place at = grid.place(cell);
  if (LTBCF[at.layer] == 1) return;
  units.write(units.LIST, "(1X,'Negative cell thickness at (Layer,row,col)',I4,',',I4,',',I4)"_f, at.layer, at.row, at.column);
  USTOP();
}

void Bcf::refuseDryConstantHead(int cell, const Time& time, const Flow& flow, Units& units) const {
  const Place at = grid.place(cell);
  units.write(units.LIST,
              "(/1X,'CONSTANT-HEAD CELL WENT DRY',' -- SIMULATION ABORTED',/1X,'LAYER=',I2,'   ROW=',I3,"
              "'   COLUMN=',I3,'   ITERATION=',I3,'   TIME STEP=',I3,'   STRESS PERIOD=',I3)"_f,
              at.layer, at.row, at.column, flow.KOUTER, time.KSTP, time.KPER);
  USTOP();
}

bool Bcf::canBecomeWet(int cell) const { return isWettable(WETDRY, cell, grid); }

void GWF1BCF6FM(Bcf& bcf, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  for (int k = 1; k <= grid.NLAY; ++k) {
    if (!bcf.LAYFLOWTYPE(k)) continue;
    wetAndDry(bcf.wetting, bcf.WETDRY, bcf, k, time, flow, units);
    saturate(bcf, k, flow);
    conduct(bcf, k, grid, flow);
  }
  for (int k = 1; k < grid.NLAY; ++k)
    if (bcf.LAYFLOWTYPE(k) || bcf.LAYFLOWTYPE(k + 1)) conductDownwards(bcf, k, grid, flow);
  addStorage([&](int k) { return storageOf(bcf, k, time, flow); }, grid, time, flow);
  dropStoredWater(bcf, time, flow);
  if (flow.easing) easeConductances(bcf, flow);
  limitLeakage(bcf, flow);
}

// ---- What the driver asks ----

void Bcf::prepare(const Time& time, const Parameters&, int, Flow& flow, Units& units) {
  GWF1BCF6RP(*this, grid, time, flow, units);
}
void Bcf::advance(const Time&, Flow& flow) { GWF1BCF6AD(*this, flow); }
void Bcf::formulate(const Time& time, Flow& flow, Units& units) { GWF1BCF6FM(*this, grid, time, flow, units); }
