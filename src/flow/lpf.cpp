#include "flow/lpf.h"

#include <algorithm>
#include <string_view>

#include "flow/easing.h"
#include "flow/flowterms.h"
#include "flow/interblock.h"
#include "flow/saturatedlayer.h"
#include "util/arrays.h"
#include "util/parameterarrays.h"

namespace {

// A property given by cell: read as an array, or built from named parameters of its type and printed by its own code.
struct Property {
  int code;  // place in LPFPRINTCODE
  std::string_view type, label;
};
constexpr Property HK{0, "HK", "   HYD. COND. ALONG ROWS"};
constexpr Property HANI{5, "HANI", "  HORIZ. ANI. (COL./ROW)"};
constexpr Property VK{1, "VK", "     VERTICAL HYD. COND."};
constexpr Property VANI{1, "VANI", " HORIZ. TO VERTICAL ANI."};
constexpr Property SS{2, "SS", "        SPECIFIC STORAGE"};
constexpr Property SY{3, "SY", "          SPECIFIC YIELD"};
constexpr Property VKCB{4, "VKCB", "QUASI3D VERT. HYD. COND."};

const Property& verticalProperty(const Lpf& lpf, int k) { return lpf.LAYVKA[k] == 0 ? VK : VANI; }

void multiplyByVolume(std::vector<Real>& A, int k, const Grid& grid) {
  const auto TOP = grid.top(k), BOT = grid.bottom(k);
  for (std::size_t t = 0; t < A.size(); ++t) A[t] = A[t] * (double{TOP[t]} - BOT[t]);
  multiplyByArea(A, grid);
}

}  // namespace

Lpf::Lpf(const Grid& grid)
    : FlowPackage(grid, {"(1X,/1X,A,'   PERIOD ',I4,'   STEP ',I3)"_f,
                         "(1X,'LAYER ',I3,'   ROW ',I5,'   COL ',I5,'   RATE ',1P,G15.6)"_f,
                         "(1X,/1X,'CELL CONVERSIONS FOR ITER.=',I3,'  LAYER=',I3,'  STEP=',I3,'  PERIOD=',I4,'   (ROW,COL)')"_f}),
      LAYTYP(grid.NLAY), LAYAVG(grid.NLAY), LAYVKA(grid.NLAY), LAYWET(grid.NLAY), CHANI(grid.NLAY), HK(grid.NLAY),
      HANI(grid.NLAY), VKA(grid.NLAY), VKCB(grid.NLAY), SSCAP(grid.NLAY), SYCAP(grid.NLAY), WETDRY(grid.NLAY),
      LPFPRINTCODE(grid.NLAY) {}

// ---- Definition ----

namespace {

void readLayerFlags(Lpf& lpf, const Grid& grid, Units& units) {
  const int IN = lpf.IN, IOUT = units.GLOBAL;
  units.readFree(IN, lpf.LAYTYP.all());
  units.readFree(IN, lpf.LAYAVG.all());
  units.readFree(IN, lpf.CHANI.all());
  units.readFree(IN, lpf.LAYVKA.all());
  units.readFree(IN, lpf.LAYWET.all());
  units.write(IOUT,
              "(1X,/1X,'LAYER FLAGS:',/1X,'LAYER       LAYTYP        LAYAVG         CHANI ',"
              "'       LAYVKA        LAYWET',/1X,75('-'))"_f);
  for (int k = 1; k <= grid.NLAY; ++k) {
    units.write(IOUT, "(1X,I4,2I14,1P,E14.3,2I14)"_f, k, lpf.LAYTYP[k], lpf.LAYAVG[k], lpf.CHANI[k], lpf.LAYVKA[k],
                lpf.LAYWET[k]);
  }
}

void interpretLayerFlags(const Lpf& lpf, const Grid& grid, Units& units) {
  const int IOUT = units.GLOBAL;
  units.write(IOUT,
              "(1X,/1X,'INTERPRETATION OF LAYER FLAGS:',/1X,'                       INTERBLOCK     HORIZONTAL',"
              "'    DATA IN',/1X,'        LAYER TYPE   TRANSMISSIVITY   ANISOTROPY','   ARRAY VKA   WETTABILITY',"
              "/1X,'LAYER      (LAYTYP)      (LAYAVG)       (CHANI)','      (LAYVKA)      (LAYWET)',/1X,75('-'))"_f);
  constexpr const char* mean[] = {"      HARMONIC", "   LOGARITHMIC", "     LOG-ARITH"};
  for (int k = 1; k <= grid.NLAY; ++k) {
    if (lpf.LAYWET[k] != 0 && lpf.LAYTYP[k] == 0) {
      units.write(IOUT, "(' LAYWET is not 0 and LAYTYP is 0 for layer:',I4,/,' LAYWET must be 0 if LAYTYP is 0')"_f, k);
      USTOP();
    }
    if (lpf.LAYAVG[k] < 0 || lpf.LAYAVG[k] > 2) {
      units.write(IOUT, "(1X,I8,' IS AN INVALID LAYAVG VALUE -- MUST BE 0, 1, or 2')"_f, lpf.LAYAVG[k]);
      USTOP();
    }
    const std::string anisotropy = lpf.CHANI[k] <= 0 ? "      VARIABLE" : formatText("(1P,E14.3)"_f, lpf.CHANI[k]);
    units.write(IOUT, "(1X,I4,5A)"_f, k, lpf.LAYTYP[k] == 0 ? "      CONFINED" : "   CONVERTIBLE", mean[lpf.LAYAVG[k]],
                anisotropy, lpf.LAYVKA[k] == 0 ? "    VERTICAL K" : "    ANISOTROPY",
                lpf.LAYWET[k] == 0 ? "  NON-WETTABLE" : "      WETTABLE");
  }
}

// Makes room for the planes that the layer flags ask for.
void reservePlanes(Lpf& lpf, const Grid& grid, bool anyTransient, bool sensitivities, Space& space,
                   Units& units) {
  const auto plane = static_cast<std::size_t>(grid.plane());
  long planes = 0;
  const auto reserve = [&](std::vector<Real>& A, bool present) {
    if (!present) return;
    A.resize(plane);
    ++planes;
  };
  for (int k = 1; k <= grid.NLAY; ++k) {
    reserve(lpf.HK[k], true);
    reserve(lpf.VKA[k], true);
    reserve(lpf.VKCB[k], grid.CBEDFLAG[k] != 0);
    reserve(lpf.HANI[k], lpf.CHANI[k] <= 0);
    reserve(lpf.SSCAP[k], anyTransient);
    reserve(lpf.SYCAP[k], anyTransient && lpf.LAYTYP[k] != 0);
    reserve(lpf.WETDRY[k], lpf.LAYWET[k] != 0);
  }
  if (sensitivities) planes += grid.NLAY - 1;  // conductivities of confining beds, once more
  const long elements = planes * grid.plane(), codes = 6L * grid.NLAY;
  space.X += elements;
  space.IX += codes;
  units.write(units.GLOBAL, "(1X,/1X,I10,' ELEMENTS IN X ARRAY ARE USED BY LPF')"_f, elements);
  units.write(units.GLOBAL, "(1X,I10,' ELEMENTS IN IX ARRAY ARE USED BY LPF')"_f, codes);
}

}  // namespace

std::unique_ptr<Lpf> GWF1LPF1AL(int IN, const Grid& grid, const Time& time, bool sensitivities, Space& space,
                                Units& units) {
  const int IOUT = units.GLOBAL;
  units.write(IOUT,
              "(1X,/1X,'LPF1 -- LAYER PROPERTY FLOW PACKAGE, VERSION 1',', 1/11/2000',/9X,"
              "'INPUT READ FROM UNIT ',I4)"_f,
              IN);
  auto lpf = std::make_unique<Lpf>(grid);
  lpf->IN = IN;

  Words words(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units);
  lpf->CBUNIT = words.integer();
  lpf->HDRY = words.real();
  lpf->NLPFPAR = std::max(0, words.integer());

  units.flowUnits.insert(lpf->CBUNIT);
  if (lpf->CBUNIT < 0)
    units.write(IOUT, "(1X,'CONSTANT-HEAD CELL-BY-CELL FLOWS WILL BE PRINTED',' WHEN ICLPFL IS NOT 0')"_f);
  if (lpf->CBUNIT > 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOWS WILL BE SAVED ON UNIT ',I4)"_f, lpf->CBUNIT);
  units.write(IOUT, "(1X,'HEAD AT CELLS THAT CONVERT TO DRY=',1P,G13.5)"_f, lpf->HDRY);
  printParameterCount(lpf->NLPFPAR, IOUT, units);

  readLayerFlags(*lpf, grid, units);
  interpretLayerFlags(*lpf, grid, units);
  reservePlanes(*lpf, grid, time.anyTransient(), sensitivities, space, units);
  return lpf;
}

// ---- Input ----

namespace {

// VK goes with layers whose vertical array holds conductivities, VANI with those where it holds ratios.
void SGWF1LPF1CK(const Lpf& lpf, const Parameters::Parameter& p, const Parameters& parameters, Units& units) {
  const bool ratio = p.PARTYP == "VANI";
  for (int c = p.first; c <= p.last; ++c) {
    const int k = parameters.PARCLUSTER[c].layer;
    if ((lpf.LAYVKA[k] != 0) == ratio) continue;
    units.write(units.GLOBAL,
                "(/1X,'LAYVKA entered for layer ',I3,' is: ',I3,'; however,',' layer ',I3,' is',/,"
                "' listed in a cluster for parameter \"',A,'\" of type ',A,' and')"_f,
                k, lpf.LAYVKA[k], k, p.PARNAM, p.PARTYP);
    if (ratio)
      units.write(units.GLOBAL,
                  "(1X,'parameters of type VANI can apply only to layers for which',/,"
                  "' LAYVKA is not specified as zero -- STOP EXECUTION',' (SGWF1LPF1CK)')"_f);
    else
      units.write(units.GLOBAL,
                  "(1X,'parameters of type VK can apply only to layers for which',/,"
                  "' LAYVKA is specified as zero -- STOP EXECUTION (SGWF1LPF1CK)')"_f);
    USTOP();
  }
}

void defineParameter(const Lpf& lpf, const Grid& grid, Parameters& parameters, Units& units) {
  const int IOUT = units.GLOBAL;
  Parameters::Parameter& p = UPARARRRP(lpf.IN, IOUT, grid, true, 1, parameters, units);
  const std::string& type = p.PARTYP;
  if (type == "HANI" && std::any_of(lpf.CHANI.begin(), lpf.CHANI.end(), [](Real ratio) { return ratio > 0; })) {
    units.write(IOUT,
                "(/,' ERROR: WHEN A HANI PARAMETER IS USED, CHANI FOR ALL LAYERS',/,"
                "' MUST BE LESS THAN OR EQUAL TO 0.0 -- STOP EXECUTION',' (GWF1LPF1RPGD)')"_f);
    USTOP();
  }
  if (type == "VK" || type == "VANI") SGWF1LPF1CK(lpf, p, parameters, units);
  constexpr std::string_view types[] = {"HK", "HANI", "VK", "VANI", "SS", "SY", "VKCB"};
  if (std::find(std::begin(types), std::end(types), type) == std::end(types)) {
    units.write(IOUT, "(A)"_f, " Invalid parameter type for LPF Package");
    USTOP();
  }
  p.PARINST = -1;
}

// Reads the array of a layer, or only its print code when parameters will define it.
void readProperty(std::vector<Real>& A, const Property& what, bool byParameters, int k, Lpf& lpf, const Grid& grid,
                  Units& units) {
  const int IOUT = units.GLOBAL;
  if (!byParameters) return UREAD2DREAL(A, what.label, grid.NROW, grid.NCOL, k, lpf.IN, IOUT, units);
  int& code = lpf.LPFPRINTCODE[k][static_cast<std::size_t>(what.code)];
  units.readFree(lpf.IN, code);
  units.write(IOUT, "(1X,/1X,A,' FOR LAYER',I4,' WILL BE DEFINED BY PARAMETERS',/1X,'(PRINT FLAG=',I4,')')"_f,
              what.label, k, code);
}

}  // namespace

void GWF1LPF1RPGD(Lpf& lpf, const Grid& grid, const Time& time, Parameters& parameters, Units& units) {
  const auto layers = std::ranges::count_if(lpf.LAYWET, [](int flag) { return flag != 0; });
  readWetting(lpf.wetting, static_cast<int>(layers), lpf.IN, units);
  if (lpf.NLPFPAR > 0) units.write(units.GLOBAL, "(/,' PARAMETERS DEFINED IN THE LPF PACKAGE')"_f);
  for (int n = 0; n < lpf.NLPFPAR; ++n) defineParameter(lpf, grid, parameters, units);

  const auto defined = [&](const Property& what) { return lpf.NLPFPAR > 0 && parameters.hasType(what.type); };
  const bool verticalDefined = defined(VK) || defined(VANI);
  for (int k = 1; k <= grid.NLAY; ++k) {
    readProperty(lpf.HK[k], HK, defined(HK), k, lpf, grid, units);
    if (lpf.CHANI[k] <= 0) readProperty(lpf.HANI[k], HANI, defined(HANI), k, lpf, grid, units);
    readProperty(lpf.VKA[k], verticalProperty(lpf, k), verticalDefined, k, lpf, grid, units);
    if (time.anyTransient()) {
      readProperty(lpf.SSCAP[k], SS, defined(SS), k, lpf, grid, units);
      if (!defined(SS)) multiplyByVolume(lpf.SSCAP[k], k, grid);
    }
    if (time.anyTransient() && lpf.LAYTYP[k] != 0) {
      readProperty(lpf.SYCAP[k], SY, defined(SY), k, lpf, grid, units);
      if (!defined(SY)) multiplyByArea(lpf.SYCAP[k], grid);
    }
    if (grid.CBEDFLAG[k] != 0) readProperty(lpf.VKCB[k], VKCB, defined(VKCB), k, lpf, grid, units);
    if (lpf.LAYWET[k] != 0)
      UREAD2DREAL(lpf.WETDRY[k], "        WETDRY PARAMETER", grid.NROW, grid.NCOL, k, lpf.IN, units.GLOBAL, units);
  }
  warnOfArraysLeft(lpf.IN, units.GLOBAL, units);
}

// ---- Conductances ----

namespace {

// Vertical hydraulic conductivity of the cells of a layer.
struct VerticalConductivity {
  VerticalConductivity(const Lpf& lpf, int k)
      : HK(lpf.HK[k].data()), VKA(lpf.VKA[k].data()), isRatio(lpf.LAYVKA[k] != 0) {}
  double operator[](int n) const {
    if (VKA[n] <= 0) return 0;
    return isRatio ? double{HK[n]} / VKA[n] : VKA[n];
  }
  const Real* HK;
  const Real* VKA;
  bool isRatio;
};

// Turns what conducts along rows into what conducts along columns.
void multiplyByAnisotropy(std::vector<double>& x, const Lpf& lpf, int k) {
  if (lpf.CHANI[k] <= 0)
    for (std::size_t n = 0; n < x.size(); ++n) x[n] *= lpf.HANI[k][n];
  else
    for (double& v : x) v *= lpf.CHANI[k];
}

template <class Mean>
void conduct(Mean mean, Lpf& lpf, int k, const Grid& grid, Flow& flow) {
  conductAlongRows(mean, grid, flow.CONDROW.layer(k));
  multiplyByAnisotropy(lpf.conducted, lpf, k);
  conductAlongColumns(mean, 1, grid, flow.CONDCOL.layer(k));
}

void SGWF1LPF1HARM(Lpf& lpf, int k, const Grid& grid, Flow& flow) {
  conduct(HarmonicMean{lpf.conducted.data()}, lpf, k, grid, flow);
}
void SGWF1LPF1HLOG(Lpf& lpf, int k, const Grid& grid, Flow& flow) {
  conduct(LogarithmicMean{lpf.conducted.data()}, lpf, k, grid, flow);
}
void SGWF1LPF1HLOGA(Lpf& lpf, int k, const Grid& grid, Flow& flow) {
  conduct(UnconfinedMean{lpf.conducted.data(), lpf.thickness.data()}, lpf, k, grid, flow);
}

[[noreturn]] void stopAtThickness(int n, const char* what, Real above, Real below, const Grid& grid, Units& units) {
  const Place at = grid.place(n);
  units.write(units.LIST, "(1X,/1X,A,I4,',',I5,',',I5,/1X,'Top elevation, bottom elevation:',1P,2G13.5)"_f, what,
              at.layer, at.row, at.column, above, below);
  units.forgetLastRead();  // the elevations were read long before
  USTOP();
}

// Horizontal conductances of a layer; wets and dries its cells before.
void SGWF1LPF1HCOND(Lpf& lpf, int k, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  wetAndDry(lpf.wetting, lpf.WETDRY, lpf, k, time, flow, units);

  // Transmissivity, but conductivity alone where thickness has a mean of its own.
  const SaturatedLayer layer(lpf, k, flow);
  for (int t = 0; t < grid.plane(); ++t) {
    const double K = std::max(0.0, double{lpf.HK[k][t]}), b = lpf.thickness[t] = layer.thickness(t);
    lpf.conducted[t] = lpf.LAYAVG[k] != 2 ? K * b : b > 0 ? K : 0;
  }
  if (lpf.LAYAVG[k] == 0) SGWF1LPF1HARM(lpf, k, grid, flow);
  if (lpf.LAYAVG[k] == 1) SGWF1LPF1HLOG(lpf, k, grid, flow);
  if (lpf.LAYAVG[k] == 2) SGWF1LPF1HLOGA(lpf, k, grid, flow);
}

// Vertical conductances between layer k and the next: the lower half of the one, the confining bed, the upper half of
// the other, one after another. Whether the upper half counts, SaturatedLayer knows.
void SGWF1LPF1VCOND(Lpf& lpf, int k, const Grid& grid, Flow& flow, Units& units) {
  const int plane = grid.plane();
  const VerticalConductivity VK1(lpf, k), VK2(lpf, k + 1);
  const Real *TOP = grid.top(k).data(), *BOT = grid.bottom(k).data();
  const Real *TOP2 = grid.top(k + 1).data(), *BOT2 = grid.bottom(k + 1).data();
  const bool bed = grid.CBEDFLAG[k] != 0;
  const SaturatedLayer next(lpf, k + 1, flow);
  const bool isEased = flow.easing && next.convertible;  // that adds the upper half itself
  const int* IBOUND = flow.IBOUND.layer(k).data();
  const double* HNEW = flow.HNEW.layer(k).data();
  Real* CONDVERT = flow.CONDVERT.layer(k).data();

  for (int i = 1, t = 0; i <= grid.NROW; ++i)
    for (int j = 1; j <= grid.NCOL; ++j, ++t) {
      CONDVERT[t] = 0;
      const double K1 = VK1[t], K2 = VK2[t];
      if (IBOUND[t] == 0 || IBOUND[t + plane] == 0 || K1 <= 0 || K2 <= 0) continue;
      const double top = lpf.LAYTYP[k] != 0 && HNEW[t] < TOP[t] ? HNEW[t] : TOP[t];
      double resistance = (top - BOT[t]) / 2 / K1;
      if (bed) {
        if (lpf.VKCB[k][t] <= 0) continue;
        const double thickness = double{BOT[t]} - grid.bedBottom(k)[t];
        if (thickness < 0)
          stopAtThickness(grid.cell(j, i, k), "Negative confining bed thickness below cell (Layer,row,col)", BOT[t],
                          grid.bedBottom(k)[t], grid, units);
        resistance += thickness / lpf.VKCB[k][t];
      }
      if (!isEased) resistance += next.upperHalf(t) * (double{TOP2[t]} - BOT2[t]) / 2 / K2;
      CONDVERT[t] = double{grid.DELR[j]} * grid.DELC[i] / resistance;
    }
}

// No water can enter or leave the cell, whatever the heads.
bool isolated(const Lpf& lpf, int k, int t, const Grid& grid) {
  if (lpf.HK[k][t] > 0) return false;
  if (VerticalConductivity(lpf, k)[t] <= 0) return true;
  const auto closed = [&](int upper, int other) {  // between layer `upper` and the next, seen from the other cell
    return VerticalConductivity(lpf, other)[t] <= 0 || (grid.CBEDFLAG[upper] != 0 && lpf.VKCB[upper][t] <= 0);
  };
  return (k == grid.NLAY || closed(k, k + 1)) && (k == 1 || closed(k - 1, k - 1));
}

// Takes isolated cells out of the model; then conductances that depend on no head.
void SGWF1LPF1ELIM(Lpf& lpf, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  eliminateCells([&](int k, int t, bool) { return isolated(lpf, k, t, grid); }, lpf.WETDRY,
                 "(1X,'NODE (LAYER,ROW,COL) ',I3,2(1X,I5),' ELIMINATED BECAUSE ALL HYDRAULIC',/,"
                 "' CONDUCTIVITIES TO NODE ARE 0')"_f, grid, flow, units);
  for (int k = 1; k <= grid.NLAY; ++k)
    if (lpf.LAYTYP[k] == 0) SGWF1LPF1HCOND(lpf, k, grid, time, flow, units);
  for (int k = 1; k < grid.NLAY; ++k)
    if (lpf.LAYTYP[k] == 0 && lpf.LAYTYP[k + 1] == 0) SGWF1LPF1VCOND(lpf, k, grid, flow, units);
}

}  // namespace

void GWF1LPF1RPPA(Lpf& lpf, const Grid& grid, const Time& time, const Parameters& parameters, int ITERP, Flow& flow,
                  Units& units) {
  const auto build = [&](std::vector<Real>& A, const Property& what, int k) {
    const int code = lpf.LPFPRINTCODE[k][static_cast<std::size_t>(what.code)];
    UPARARRSUB1(A, k, what.type, units.LIST, what.label, code, grid, parameters, units);
    if (ITERP == 1) UPARARRCK(flow.IBOUND, units.LIST, k, grid, what.type, parameters, units);
  };
  const auto defined = [&](const Property& what) { return lpf.NLPFPAR > 0 && parameters.hasType(what.type); };

  for (int k = 1; k <= grid.NLAY; ++k) {
    if (defined(HK)) build(lpf.HK[k], HK, k);
    if (lpf.CHANI[k] <= 0 && defined(HANI)) build(lpf.HANI[k], HANI, k);
    if (defined(VK) || defined(VANI)) build(lpf.VKA[k], verticalProperty(lpf, k), k);
    if (time.anyTransient() && defined(SS)) {
      build(lpf.SSCAP[k], SS, k);
      multiplyByVolume(lpf.SSCAP[k], k, grid);
    }
    if (time.anyTransient() && lpf.LAYTYP[k] != 0 && defined(SY)) {
      build(lpf.SYCAP[k], SY, k);
      multiplyByArea(lpf.SYCAP[k], grid);
    }
    if (grid.CBEDFLAG[k] != 0 && defined(VKCB)) build(lpf.VKCB[k], VKCB, k);
  }
  lpf.thickness.resize(static_cast<std::size_t>(grid.plane()));
  lpf.conducted.resize(static_cast<std::size_t>(grid.plane()));
  SGWF1LPF1ELIM(lpf, grid, time, flow, units);
}

// ---- Time steps ----

void GWF1LPF1AD(Lpf& lpf, Flow& flow) { startFromBottom(lpf.wetting, lpf.grid, flow); }

// ---- What others may ask ----

namespace {

LayerStorage storageOf(const Lpf& lpf, int k, const Time& time, const Flow& flow) {
  return {lpf.SSCAP[k], lpf.SYCAP[k], lpf.headLimitedByTop(k), k, lpf.grid, time, flow};
}

}  // namespace

Inflow Lpf::storage(int cell, const Time& time, const Flow& flow) const {
  return storageOf(*this, grid.layerOf(cell), time, flow)(cell % grid.plane());
}

void Lpf::storageByOldHead(const Time& time, const Flow& flow, Cells<Real>& change) const {
  differentiateStorage([&](int k) { return storageOf(*this, k, time, flow); }, grid, flow, change);
}

Horizontal Lpf::transmissivity(int cell, const Flow& flow) const {
  const double b = saturatedThickness(cell, flow);
  const Horizontal K = *conductivity(cell);
  return {K.alongRow * b, K.alongColumn * b};
}

std::optional<Horizontal> Lpf::conductivity(int cell) const {
  const int k = grid.layerOf(cell), t = cell % grid.plane();
  const double K = HK[k][t];
  return Horizontal{K, K * (CHANI[k] > 0 ? CHANI[k] : HANI[k][t])};
}

std::optional<double> Lpf::verticalConductivity(int cell) const {
  return VerticalConductivity(*this, grid.layerOf(cell))[cell % grid.plane()];
}

std::optional<double> Lpf::conductanceFromAbove(int cell) const {
  const int k = grid.layerOf(cell), t = cell % grid.plane();
  const double half = *FlowPackage::conductanceFromAbove(cell);
  if (half <= 0 || k == 1 || grid.CBEDFLAG[k - 1] == 0) return half;
  const double thickness = double{grid.bottom(k - 1)[t]} - grid.topOf(cell), K = VKCB[k - 1][t];
  return K > 0 ? 1 / (1 / half + thickness / (K * grid.areaOf(cell))) : 0;
}

std::optional<double> Lpf::primaryStorage(int cell) const {
  const std::vector<Real>& S = SSCAP[grid.layerOf(cell)];
  if (S.empty()) return {};
  return S[cell % grid.plane()];
}

std::optional<double> Lpf::specificYield(int cell) const {
  const std::vector<Real>& S = SYCAP[grid.layerOf(cell)];
  if (S.empty()) return {};
  return S[cell % grid.plane()] / grid.areaOf(cell);
}

void Lpf::refuseThickness(int cell, Units& units) const {
  stopAtThickness(cell, "Negative cell thickness at (layer,row,col)", grid.topOf(cell), grid.bottomOf(cell), grid, units);
}

void Lpf::refuseDryConstantHead(int cell, const Time& time, const Flow& flow, Units& units) const {
  const Place at = grid.place(cell);
  const double top = SaturatedLayer(*this, at.layer, flow).top(cell % grid.plane()), bottom = grid.bottomOf(cell);
  units.write(units.LIST, "(1X,/1X,'CONSTANT-HEAD CELL WENT DRY',' -- SIMULATION ABORTED')"_f);
  units.writeFree(units.LIST, top, bottom, top - bottom);
  units.write(units.LIST,
              "(1X,'LAYER=',I3,' ROW=',I5,' COLUMN=',I5,' ITERATION=',I3,' TIME STEP=',I3,"
              "' STRESS PERIOD=',I4)"_f,
              at.layer, at.row, at.column, flow.KOUTER, time.KSTP, time.KPER);
  USTOP();
}

bool Lpf::canBecomeWet(int cell) const { return isWettable(WETDRY, cell, grid); }

void GWF1LPF1FM(Lpf& lpf, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  for (int k = 1; k <= grid.NLAY; ++k)
    if (lpf.LAYTYP[k] != 0) SGWF1LPF1HCOND(lpf, k, grid, time, flow, units);
  for (int k = 1; k < grid.NLAY; ++k)
    if (lpf.LAYTYP[k] != 0 || lpf.LAYTYP[k + 1] != 0) SGWF1LPF1VCOND(lpf, k, grid, flow, units);
  addStorage([&](int k) { return storageOf(lpf, k, time, flow); }, grid, time, flow);
  dropStoredWater(lpf, time, flow);
  if (flow.easing) easeConductances(lpf, flow);
  limitLeakage(lpf, flow);
}

// ---- What the driver asks ----

void Lpf::prepare(const Time& time, const Parameters& parameters, int ITERP, Flow& flow, Units& units) {
  GWF1LPF1RPPA(*this, grid, time, parameters, ITERP, flow, units);
}
void Lpf::advance(const Time&, Flow& flow) { GWF1LPF1AD(*this, flow); }
void Lpf::formulate(const Time& time, Flow& flow, Units& units) { GWF1LPF1FM(*this, grid, time, flow, units); }
