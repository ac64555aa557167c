#include "flow/huf.h"

#include <algorithm>

#include "util/arrays.h"
#include "util/parameterarrays.h"
#include "util/words.h"

// ---- Definition ----

Huf::Huf(const Grid& grid)
    : FlowPackage(grid, {"(1X,/,1X,A,'   PERIOD',I3,'   STEP',I3)"_f,
                         "(1X,'LAYER',I3,'   ROW',I4,'   COL',I4,'   RATE',1P,G15.6)"_f,
                         "(1X,/,1X,'CELL CONVERSIONS FOR ITER.=',I3,'  LAYER=',I3,'  STEP=',I3,'  PERIOD=',I3,'   (ROW,COL)')"_f}),
      LTHUF(grid.NLAY), LAYWT(grid.NLAY), WETDRY(grid.NLAY) {}

std::vector<std::string> Huf::names() const {
  std::vector<std::string> all;
  for (const Unit& u : HGU) all.push_back(u.HGUNAM);
  return all;
}

namespace {

constexpr auto DASHES = "---------------------------------------------------------------------------";

void readFirstRecord(Huf& huf, Units& units) {
  const int IOUT = units.GLOBAL;
  Words words(UREADCOMMENT(huf.IN, IOUT, units), huf.IN, IOUT, units);
  huf.CBUNIT = words.integer();
  huf.HDRY = words.real();
  const int NHGU = words.integer();
  huf.NPHGU = words.integer();
  huf.IOHUFHEADS = words.integer();
  const std::optional<int> IOHUFFLWS = words.integerIfAny();
  huf.IOHUFFLWS = IOHUFFLWS.value_or(0);

  units.flowUnits.insert({huf.CBUNIT, huf.IOHUFFLWS});
  if (huf.IOHUFHEADS > 0) units.resultUnits[huf.IOHUFHEADS] = {"HEADS IN HYDROGEOLOGIC UNITS", {}};
  if (huf.CBUNIT < 0)
    units.write(IOUT, "(1X,'CONSTANT-HEAD CELL-BY-CELL FLOWS WILL BE PRINTED',' WHEN ICHUFL IS NOT 0')"_f);
  if (huf.CBUNIT > 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOWS WILL BE SAVED ON UNIT',I3)"_f, huf.CBUNIT);
  units.write(IOUT, "(1X,'HEAD AT CELLS THAT CONVERT TO DRY=',1P,G13.5)"_f, huf.HDRY);
  if (NHGU < 1) {
    units.write(IOUT, "(/,1X,'THE AQUIFER NEEDS AT LEAST ONE HYDROGEOLOGIC UNIT; NHGU IS',I11)"_f, NHGU);
    USTOP();
  }
  units.write(IOUT, "(1X,'Hydrogeologic-Unit Flow Package Active with ',I3,' units and ',I3,' parameters')"_f, NHGU,
              huf.NPHGU);
  if (huf.IOHUFHEADS > 0)
    units.write(IOUT, "(1X,'HEADS IN HYDROGEOLOGIC UNITS WILL BE SAVED',' ON UNIT',I3)"_f, huf.IOHUFHEADS);
  if (!IOHUFFLWS) units.write(IOUT, "(/,1X,'IOHUFFLWS NOT FOUND AND WILL BE SET TO BE ZERO',/)"_f);
  if (huf.IOHUFFLWS > 0)
    units.write(IOUT, "(1X,'FLOWS IN HYDROGEOLOGIC UNITS WILL BE SAVED',' ON UNIT',I3)"_f, huf.IOHUFFLWS);
  huf.NPHGU = std::max(0, huf.NPHGU);
  printParameterCount(huf.NPHGU, IOUT, units);
  huf.HGU.resize(static_cast<std::size_t>(NHGU));
}

// Flags other than 0 become the numbers of the layers that have them.
void readLayerFlags(Huf& huf, Units& units) {
  const int IOUT = units.GLOBAL;
  units.readFree(huf.IN, huf.LTHUF.all());
  units.readFree(huf.IN, huf.LAYWT.all());
  units.write(IOUT, "(1X,/,3X,'INTERPRETATION OF LAYER FLAGS:',/,"
                    "1X,'LAYER     LTHUF    LAYER TYPE     LAYWT WETTABILITY',/,1X,75('-'))"_f);
  int convertible = 0, wettable = 0;
  for (int k = 1; k <= huf.grid.NLAY; ++k) {
    int &LTHUF = huf.LTHUF[k], &LAYWT = huf.LAYWT[k];
    if (LTHUF != 0) LTHUF = ++convertible;
    if (LAYWT != 0 && LTHUF == 0) {
      units.write(IOUT, "(1X,/,' LAYWT is not 0 and LTHUF is 0 for layer:',I4,/,' LAYWT must be 0 if LTHUF is 0')"_f, k);
      USTOP();
    }
    if (LAYWT != 0) LAYWT = ++wettable;
    units.write(IOUT, "(1X,I4,I10,A,I10,A)"_f, k, LTHUF, LTHUF == 0 ? "      CONFINED" : "   CONVERTIBLE", LAYWT,
                LAYWT == 0 ? "  NON-WETTABLE" : "      WETTABLE");
  }
}

void countSpace(const Huf& huf, Space& space, Units& units) {
  const long plane = huf.grid.plane(), nodes = huf.grid.nodes(), NHGU = static_cast<long>(huf.HGU.size());
  const long wettable = std::ranges::max(huf.LAYWT.all());
  const long X = nodes * (huf.ISIMTYPE != 0 ? 4 : 3) + plane * (wettable + 3 * NHGU), IX = 5 * NHGU;
  space.X += X;
  space.IX += IX;
  units.write(units.GLOBAL, "(1X,/,1X,I10,' ELEMENTS IN X ARRAY ARE USED BY HUF')"_f, X);
  units.write(units.GLOBAL, "(1X,I10,' ELEMENTS IN IX ARRAY ARE USED BY HUF')"_f, IX);
}

}  // namespace

std::unique_ptr<Huf> GWF1HUF2AL(int IN, const Grid& grid, const Time& time, Space& space, Units& units) {
  const int IOUT = units.GLOBAL;
  units.write(IOUT, "(1X,/,1X,'HUF2 -- HYDROGEOLOGIC-UNIT FLOW PACKAGE, VERSION 2.0, 07/02/2003',/,"
                    "1X,' INPUT READ FROM UNIT',I3,/)"_f, IN);
  auto huf = std::make_unique<Huf>(grid);
  huf->IN = IN;
  readFirstRecord(*huf, units);
  huf->ISIMTYPE = time.SIMTYPE();
  units.write(IOUT, "(1X,A)"_f, huf->ISIMTYPE == 0   ? "STEADY-STATE SIMULATION"
                                : huf->ISIMTYPE == 1 ? "TRANSIENT SIMULATION"
                                                     : "COMBINED STEADY-STATE AND TRANSIENT SIMULATION");
  if (grid.NCBED > 0) {
    units.write(IOUT, "(/,1X,'CONFINING BEDS THAT ARE NO LAYERS CANNOT BE USED WITH HYDROGEOLOGIC UNITS:',/,"
                      "1X,'DEFINE THE BED AS A UNIT -- STOP EXECUTION (GWF1HUF2AL)')"_f);
    USTOP();
  }
  readLayerFlags(*huf, units);
  countSpace(*huf, space, units);
  return huf;
}

void GWF1HUF2KDEP1AL(Huf& huf, int IN, Space& space, Units& units) {
  if (IN <= 0) return;
  const int IOUT = units.GLOBAL;
  units.write(IOUT, "(1X,/,1X,'KDEP1 -- HYDRAULIC CONDUCTIVITY DEPTH-DECAY VERSION 2.0, 07/02/2003',/,"
                    "1X,' INPUT READ FROM UNIT',I3,/)"_f, IN);
  Kdep& kdep = huf.kdep.emplace();
  kdep.IN = IN;
  Words words(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units);
  kdep.NPKDEP = std::max(0, words.integer());
  kdep.IFSKDEP = words.integer();
  printParameterCount(kdep.NPKDEP, IOUT, units);
  const long elements = huf.grid.plane();
  space.X += elements;
  units.write(IOUT, "(1X,/,1X,I10,' ELEMENTS IN X ARRAY ARE USED BY KDEP')"_f, elements);
}

void GWF1HUF2LVDA1AL(Huf& huf, int IN, Space& space, Units& units) {
  if (IN <= 0) return;
  const int IOUT = units.GLOBAL;
  units.write(IOUT, "(1X,/,1X,'LVDA1 -- MODEL-LAYER VARIABLE-DIRECTION HORIZONTAL ANISOTROPY CAPABILITY, VERSION 2.0,',"
                    "' 07/02/2003',/,1X,' INPUT READ FROM UNIT',I3,/)"_f, IN);
  Lvda& lvda = huf.lvda.emplace(huf.grid);
  lvda.IN = IN;
  Words words(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units);
  lvda.NPLVDA = std::max(0, words.integer());
  printParameterCount(lvda.NPLVDA, IOUT, units);
  const long elements = 12L * huf.grid.nodes();
  space.X += elements;
  units.write(IOUT, "(1X,/,1X,I10,' ELEMENTS IN X ARRAY ARE USED BY LVDA')"_f, elements);
  units.write(IOUT, "(1X,I10,' ELEMENTS IN IX ARRAY ARE USED BY LVDA')"_f, 0);
}

// ---- Input ----

namespace {

void readThresholds(Huf& huf, Units& units) {
  const Grid& grid = huf.grid;
  for (int k = 1; k <= grid.NLAY; ++k) {
    if (huf.LAYWT[k] == 0) continue;
    huf.WETDRY[k].resize(grid.plane());
    UREAD2DREAL(huf.WETDRY[k], "        WETDRY PARAMETER", grid.NROW, grid.NCOL, k, huf.IN, units.GLOBAL, units);
  }
}

void readGeometry(Huf& huf, Units& units) {
  const Grid& grid = huf.grid;
  for (Huf::Unit& u : huf.HGU) {
    u.HGUNAM = Words(huf.IN, units.GLOBAL, units).word().substr(0, 10);
    const auto read = [&](std::vector<Real>& A, std::string_view what) {
      A.resize(grid.plane());
      UREAD2DREAL(A, padded(std::string(what) + u.HGUNAM, 24), grid.NROW, grid.NCOL, 0, huf.IN, units.GLOBAL, units);
    };
    read(u.top, " TOP ELEVATN: ");
    read(u.thickness, "   THICKNESS: ");
  }
}

Huf::Unit* find(Huf& huf, const std::string& name) {
  const auto u = std::ranges::find_if(huf.HGU, [&](const Huf::Unit& unit) { return sameName(unit.HGUNAM, name); });
  return u == huf.HGU.end() ? nullptr : &*u;
}

void printCorrespondence(const Huf& huf, const Huf::Unit& u, Units& units) {
  units.write(units.GLOBAL, "(1X,'UNIT ',A,'CORRESPONDS TO UNIT NO. ',I5)"_f, padded(u.HGUNAM, 10),
              static_cast<int>(&u - huf.HGU.data()) + 1);
}

void readUnitFlags(Huf& huf, Units& units) {
  const int IOUT = units.GLOBAL;
  for (std::size_t n = 0; n < huf.HGU.size(); ++n) {
    Words record(huf.IN, IOUT, units);
    const std::string name = record.word();
    const Real HANI = record.real(), VANI = record.real();
    if (sameName(name, "ALL")) {
      for (Huf::Unit& u : huf.HGU) u.HGUHANI = HANI, u.HGUVANI = VANI;
      break;
    }
    Huf::Unit* u = find(huf, name);
    if (!u) {
      units.write(IOUT, "(1X,'UNIT ',A,' NOT FOUND (STOP EXECUTION(GWF1HUF2RPGD))')"_f, name);
      USTOP();
    }
    printCorrespondence(huf, *u, units);
    u->HGUHANI = HANI, u->HGUVANI = VANI;
  }
  units.write(IOUT, "(/,/,3X,'INTERPRETATION OF UNIT FLAGS:',/,1X,'    UNIT      HANI           VK/VANI',/,1X,A)"_f,
              DASHES);
  for (const Huf::Unit& u : huf.HGU)
    units.write(IOUT, "(1X,3A)"_f, padded(u.HGUNAM, 10),
                u.HGUHANI <= 0 ? "      VARIABLE" : formatText("(G14.7)"_f, u.HGUHANI),
                u.isRatio() ? "    ANISOTROPY" : "    VERTICAL K");
}

// A cluster that names no unit applies nowhere: more often than not its name is misspelt.
void warnOfUnknownUnits(const Parameters::Parameter& p, const Parameters& parameters, Units& units) {
  if (p.PARTYP == "SYTP") return;
  for (int c = p.first; c <= p.last; ++c)
    if (parameters.PARCLUSTER[c].layer < 1)
      units.warn(units.GLOBAL, "('PARAMETER ',A,' NAMES A HYDROGEOLOGIC UNIT THAT DOES NOT EXIST: IT APPLIES NOWHERE THERE')"_f,
                 p.PARNAM);
}

bool isOneOf(std::string_view type, std::initializer_list<std::string_view> types) {
  return std::ranges::find(types, type) != types.end();
}

Parameters::Parameter& defineParameter(const Huf& huf, int IN, std::initializer_list<std::string_view> types,
                                       std::string_view where, Parameters& parameters, Units& units) {
  Parameters::Parameter& p = UPARHUFRP(IN, units.GLOBAL, huf.names(), 1, parameters, units);
  if (!isOneOf(p.PARTYP, types)) {
    units.write(units.GLOBAL, "(' Invalid parameter type for ',A)"_f, where);
    USTOP();
  }
  p.PARINST = -1;
  return p;
}

void defineParameters(Huf& huf, Parameters& parameters, Units& units) {
  const int IOUT = units.GLOBAL;
  for (int n = 0; n < huf.NPHGU; ++n) {
    const Parameters::Parameter& p =
        defineParameter(huf, huf.IN, {"HK", "HANI", "VK", "VANI", "SS", "SY", "SYTP"}, "HUF Package", parameters, units);
    warnOfUnknownUnits(p, parameters, units);
    if (p.PARTYP != "VK") continue;
    for (int c = p.first; c <= p.last; ++c) {
      const int u = parameters.PARCLUSTER[c].layer;
      if (u > 0 && huf.HGU[u - 1].isRatio())
        units.warn(IOUT, "('PARAMETER ',A,' OF TYPE VK IS TAKEN FOR A RATIO IN UNIT ',A,', AS ITS FLAG SAYS')"_f, p.PARNAM,
                   huf.HGU[u - 1].HGUNAM);
    }
  }
}

// Storage is given just when something is stored.
void checkStorage(const Huf& huf, const Parameters& parameters, Units& units) {
  const int IOUT = units.GLOBAL;
  const bool SS = parameters.hasType("SS"), SY = parameters.hasType("SY"), SYTP = parameters.hasType("SYTP");
  const bool convertible = std::ranges::any_of(huf.LTHUF, [](int type) { return type != 0; });
  const auto refuse = [&](std::string_view text) {
    units.write(IOUT, "(/,/,3X,A)"_f, text);
    units.forgetLastRead();
    USTOP();
  };
  if (huf.ISIMTYPE != 0 && !SS && !SY)
    refuse("Simulation is transient and no storage parameters are defined in the HUF Package (STOP GWF1HUF2RPGD)");
  if (huf.ISIMTYPE != 0 && convertible && SS != SY)
    refuse("Simulation is transient and has convertible layers and only one storage parameter is defined in the HUF"
           " Package (STOP GWF1HUF2RPGD)");
  if (huf.ISIMTYPE == 0 && (SS || SY))
    refuse("Simulation is steady state and storage parameters are defined in the HUF Package (STOP GWF1HUF2RPGD)");
  if (convertible && SYTP)
    units.write(IOUT, "(/,/,3X,'Simulation has SYTP parameter(s) defined but has a ',"
                      "'convertible layer.  SYTP will be disregarded (GWF1HUF2RPGD)')"_f);
  if (huf.ISIMTYPE == 0 && SYTP)
    refuse("Simulation is steady state and SYTP parameter(s) are defined in the HUF Package (STOP GWF1HUF2RPGD)");
  if (huf.ISIMTYPE != 0 && !convertible && !SS && !SYTP)
    units.warn(IOUT, "('CONFINED LAYERS STORE NOTHING: NO PARAMETER OF TYPE SS OR SYTP IS DEFINED')"_f);
}

// The properties that a print-code record names, behind the code.
std::array<int, Huf::PROPERTIES> printCodes(const Huf& huf, Words& record, int code) {
  constexpr std::string_view names[] = {"HK", "HANI", "VK", "SS", "SY"};
  const std::size_t count = huf.ISIMTYPE != 0 ? 5 : 3;
  std::array<int, Huf::PROPERTIES> codes{};
  for (std::string word = record.word(); !word.empty(); word = record.word()) {
    if (word == "ALL") {
      std::fill_n(codes.begin(), count, code);
      break;
    }
    for (std::size_t m = 0; m < count; ++m)
      if (word == names[m]) codes[m] = code;
  }
  return codes;
}

void readPrintCodes(Huf& huf, Units& units) {
  const int IOUT = units.GLOBAL;
  std::string line;
  while (units.tryReadLine(huf.IN, line) == Outcome::Read) {
    Words record(line, huf.IN, IOUT, units);
    if (record.keyword() != "PRINT") {
      if (!isBlank(line))
        units.warn(IOUT, "('THE HUF2 FILE IS READ NO FURTHER THAN THIS LINE, WHICH DOES NOT BEGIN WITH PRINT:',/,1X,A)"_f,
                   line);
      break;
    }
    const std::string name = record.word();
    const int code = record.integer();
    const std::array<int, Huf::PROPERTIES> codes = printCodes(huf, record, code);
    units.write(IOUT, "(/,1X,'Reading PRINTCODE information')"_f);
    if (sameName(name, "ALL")) {
      for (Huf::Unit& u : huf.HGU) u.HGUPRN = codes;
      continue;
    }
    Huf::Unit* u = find(huf, name);
    if (!u) {
      units.write(IOUT, "(1X,'UNIT ',A,' NOT FOUND (STOP EXECUTION)')"_f, name);
      USTOP();
    }
    printCorrespondence(huf, *u, units);
    u->HGUPRN = codes;
  }
  units.write(IOUT, "(/,/,1X,'PRINTCODE FLAGS ARE SET AS FOLLOWS',/,1X,'   UNIT       HK   HANI   VK    SS    SY',/,"
                    "1X,42('-'))"_f);
  for (const Huf::Unit& u : huf.HGU)
    units.write(IOUT, "(1X,A,5I6)"_f, padded(u.HGUNAM, 10), std::span<const int>(u.HGUPRN));
}

void heading(std::string_view text, Units& units) {
  units.write(units.GLOBAL, "(/,/,1X,A,/,1X,A)"_f, text, DASHES);
}

}  // namespace

void GWF1HUF2RPGD(Huf& huf, Parameters& parameters, Units& units) {
  readWetting(huf.wetting, std::ranges::max(huf.LAYWT.all()), huf.IN, units);
  readThresholds(huf, units);
  heading("HUF2 -- HYDROGEOLOGIC-UNIT FLOW PACKAGE", units);
  readGeometry(huf, units);
  readUnitFlags(huf, units);
  defineParameters(huf, parameters, units);
  checkStorage(huf, parameters, units);
  readPrintCodes(huf, units);
}

void GWF1HUF2KDEP1RPGD(Huf& huf, Parameters& parameters, Units& units) {
  if (!huf.kdep) return;
  const int IOUT = units.GLOBAL;
  const Grid& grid = huf.grid;
  Kdep& kdep = *huf.kdep;
  heading("KDEP1 -- KDEP CAPABILITY", units);
  if (kdep.IFSKDEP < 1) {
    units.writeFree(IOUT, "Transferring ground surface from TOP");
    kdep.GRNDSURF.assign(grid.top(1).begin(), grid.top(1).end());
  } else {
    units.writeFree(IOUT, "Reading ground surface");
    kdep.GRNDSURF.resize(grid.plane());
    UREAD2DREAL(kdep.GRNDSURF, "GROUND SURFACE          ", grid.NROW, grid.NCOL, 0, kdep.IN, IOUT, units);
  }
  for (int n = 0; n < kdep.NPKDEP; ++n)
    warnOfUnknownUnits(defineParameter(huf, kdep.IN, {"KDEP"}, "KDEP capability", parameters, units), parameters, units);
}

void GWF1HUF2LVDA1RPGD(Huf& huf, bool sensitivities, Parameters& parameters, Units& units) {
  if (!huf.lvda) return;
  if (sensitivities && std::ranges::any_of(huf.LTHUF, [](int type) { return type != 0; })) {
    units.writeFree(units.GLOBAL, "LVDA cannot calculate sensitivities for convertible layers!");
    units.writeFree(units.GLOBAL, "STOP EXECUTION - GWF1HUF2LVDA1RPGD");
    USTOP();
  }
  heading("LVDA1 -- LVDA CAPABILITY", units);
  if (huf.IOHUFFLWS > 0)
    units.warn(units.GLOBAL, "('FLOWS IN HYDROGEOLOGIC UNITS DO NOT KNOW THE ANGLES OF LVDA: THEY ARE THOSE OF ANGLE 0')"_f);
  for (int n = 0; n < huf.lvda->NPLVDA; ++n) {
    const Parameters::Parameter& p = defineParameter(huf, huf.lvda->IN, {"LVDA"}, "LVDA capability", parameters, units);
    for (int c = p.first; c <= p.last; ++c) {
      const int k = parameters.PARCLUSTER[c].layer;
      if (k >= 1 && k <= huf.grid.NLAY) continue;
      units.write(units.GLOBAL, "(/,1X,'PARAMETER ',A,' NAMES LAYER',I6,'; THE GRID HAS',I4,' LAYERS')"_f, p.PARNAM, k,
                  huf.grid.NLAY);
      USTOP();
    }
  }
}
