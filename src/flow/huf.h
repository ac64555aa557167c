#pragma once
#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "flow/flowpackage.h"
#include "flow/lvda.h"
#include "flow/wetting.h"
#include "records/units.h"
#include "state/budget.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"
#include "util/parameters.h"

// Conductivity falls with depth below the ground surface, as 10^(−λ·depth), where a parameter of KDEP gives λ.
struct Kdep {
  int IN = 0, NPKDEP = 0, IFSKDEP = 0;
  std::vector<Real> GRNDSURF;
};

// Hydrogeologic-unit flow: the aquifer described by bodies of rock, which cut across the layers of the model.
//
// A unit has a top and a thickness at every column and row. Its properties come from named parameters. What a cell conducts
// and stores is put together from the parts of units that lie in it. A layer is confined, or convertible: then its
// saturated thickness follows the water table, and so does the choice of units that conduct.
struct Huf final : FlowPackage {
  explicit Huf(const Grid& grid);

  int IN = 0;           // unit of the package's file
  int NPHGU = 0;        // named parameters in it
  int IOHUFHEADS = 0;   // above 0 the unit on which heads in hydrogeologic units are saved
  int IOHUFFLWS = 0;    // the same for the flows through them
  int ISIMTYPE = 0;     // 0 when all stress periods are steady state: nothing is stored
  Wetting wetting;

  Numbered<int> LTHUF;   // by layer: 0 confined, else the number of the layer among the convertible ones
  Numbered<int> LAYWT;   // 0 dry cells stay dry, else the number of the layer among the wettable ones
  Planes WETDRY;  // wetting threshold, in wettable layers; 0 also where a cell has been taken out of the model

  // Properties that parameters give; the vertical one is a ratio where HGUVANI isn't 0.
  enum class Property { HK, HANI, VK, SS, SY };
  static constexpr std::size_t PROPERTIES = 5;
  struct Unit {
    std::string HGUNAM;
    Real HGUHANI = 0;  // conductivity along columns over that along rows, where no parameter says it
    Real HGUVANI = 0;  // 0: parameters give the vertical conductivity. Else they give the ratio of horizontal to vertical
                       // conductivity; it is HGUVANI where none does
    std::array<int, PROPERTIES> HGUPRN{};  // print codes
    std::vector<Real> top, thickness;      // by column and row
    bool isRatio() const { return HGUVANI != 0; }
  };
  std::vector<Unit> HGU;
  std::vector<std::string> names() const;
  static constexpr double ABSENT = 1e-4;  // a unit that is thinner isn't there

  std::optional<Kdep> kdep;  // when its file is listed
  std::optional<Lvda> lvda;  // likewise: anisotropy whose direction varies

  // ---- In this pass ----

  // What parameters say of a unit: one value per column and row for each property, and λ. Empty where none speaks.
  struct Values {
    std::array<std::vector<Real>, PROPERTIES> of;
    std::vector<Real> decay;
    std::vector<char> hasSY;  // by column and row: some parameter gives the specific yield, be it 0
  };
  std::vector<Values> values;  // by unit

  // The part of a unit that lies in a cell.
  struct Part {
    int unit;
    Real top, bottom;
    Real HK, HKCOL;        // conductivity along rows and columns, before decay
    Real resistivity;      // 1 / vertical conductivity; NaN when that isn't known
    Real SY;
    Real decay;            // λ
    bool hasSY;            // some parameter gives SY, be it 0
  };
  std::vector<Part> parts;      // cell after cell
  std::vector<std::size_t> first;  // of each cell, and one more
  std::span<const Part> partsOf(int cell) const {
    return std::span(parts).subspan(first[cell], first[cell + 1] - first[cell]);
  }

  Cells<Real> HK, HKCOL;  // conductivity of the saturated part of each cell
  Cells<Real> VRES;       // vertical resistance from the middle of the cell to that of the one below
  // When these were found: most cells need no other values in the next iteration.
  Cells<double> waterTop, lowerEnd;
  Cells<Real> SCAP;       // specific storage × thickness × area, length²; only when ISIMTYPE isn't 0

  void prepare(const Time& time, const Parameters& parameters, int ITERP, Flow& flow, Units& units) override;
  void advance(const Time& time, Flow& flow) override;
  void formulate(const Time& time, Flow& flow, Units& units) override;

  bool LAYFLOWTYPE(int layer) const override { return LTHUF[layer] != 0; }
  bool atRest(const Flow& flow) const override { return flow.easing || wetting.atRest(WETDRY, grid, flow); }
  bool headLimitedByTop(int layer) const override { return LTHUF[layer] != 0; }
  Inflow storage(int cell, const Time& time, const Flow& flow) const override;
  double flowThrough(Face face, int cell, const Flow& flow) const override;
  Horizontal transmissivity(int cell, const Flow& flow) const override;
  std::optional<Horizontal> conductivity(int cell) const override;
  ConductingPart conductingPart(int cell, const Flow& flow) const override;
  double stopAtBody(int cell, double from, double to) const override;
  std::optional<double> verticalConductivity(int cell) const override;
  std::optional<double> conductanceOfUpperHalf(int cell) const override;
  std::optional<double> primaryStorage(int cell) const override;
  std::optional<double> specificYield(int) const override { return {}; }  // each unit has its own
  bool canBecomeWet(int cell) const override;
  bool isReached(int cell, const Flow& flow) const override { return wetting.isReached(cell, WETDRY, grid, flow); }
  void conductancesByParameter(const Parameters::Parameter& parameter, const Parameters& parameters, const Flow& flow,
                               FaceValues& change) const override;
  void conductivitiesByParameter(const Parameters::Parameter& parameter, const Parameters& parameters, const Flow& flow,
                                 Cells<Conductivities>& change) const override;
  [[noreturn]] void refuseDryConstantHead(int cell, const Time& time, const Flow& flow, Units& units) const override;
  void conductancesByHead(const Flow& flow, FaceValues& first, FaceValues& other) const override;
  void storageByParameter(const Parameters::Parameter& parameter, const Parameters& parameters, const Time& time,
                          const Flow& flow, Cells<Real>& change) const override;
  void storageByOldHead(const Time& time, const Flow& flow, Cells<Real>& change) const override;
  bool hasCrossFlows() const override { return lvda.has_value(); }
  double crossFlow(Face face, int cell, const Cells<double>& heads, const Flow& flow) const override;
  void addCrossFlows(const Cells<double>& heads, const Flow& flow, Cells<double>& rightSide) const override;
  void crossFlowsByParameter(const Parameters::Parameter& parameter, double usual, const Parameters& parameters,
                             const Flow& flow, FaceValues& change) const override;
};

// The flow package in use, when it is made of hydrogeologic units.
inline const Huf* hufOf(const FlowPackage& package) { return dynamic_cast<const Huf*>(&package); }

// The mean of 10^(−λ·d) over the depths from d1 to d2, the deeper one.
double UHUF2KDEPF(double decay, double d1, double d2);
double UHUF2KDEPD(double decay, double d1, double d2);  // what it changes with λ

std::unique_ptr<Huf> GWF1HUF2AL(int IN, const Grid& grid, const Time& time, Space& space, Units& units);
void GWF1HUF2LVDA1AL(Huf& huf, int IN, Space& space, Units& units);
void GWF1HUF2KDEP1AL(Huf& huf, int IN, Space& space, Units& units);
void GWF1HUF2RPGD(Huf& huf, Parameters& parameters, Units& units);
void GWF1HUF2LVDA1RPGD(Huf& huf, bool sensitivities, Parameters& parameters, Units& units);
void GWF1HUF2KDEP1RPGD(Huf& huf, Parameters& parameters, Units& units);

void GWF1HUF2RPPA(Huf& huf, const Time& time, const Parameters& parameters, Flow& flow, Units& units);  // in every pass
void GWF1HUF2AD(Huf& huf, Flow& flow);
void GWF1HUF2FM(Huf& huf, const Time& time, Flow& flow, Units& units);

// What one unit conducts from a cell to one beside it, in the next or the last column or row.
double SGWF1HUF2HKUNIT(const Huf& huf, int u, int cell, int next, const Flow& flow);

// Heads and flows by unit, after a time step that converged. Formats are those of output control for heads.
struct HeadFormats {
  int HEADPRFMT = 0;       // print code, below 0 for strips
  std::string_view CHEDFM;  // save format; blank for binary records
};
void GWF1HUF2OT(const Huf& huf, const HeadFormats& formats, const Time& time, const Flow& flow, const Budget& budget,
                Units& units);
