#pragma once
#include <memory>
#include <vector>

#include "flow/flowpackage.h"
#include "flow/wetting.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"

// Block-centred flow: the aquifer described by transmissivities, and by leakances between layers.
//
// Layer types: 0 confined; 1 unconfined, only at the top; 2 confined or unconfined with a transmissivity that stays the
// same; 3 confined or unconfined. In types 1 and 3 the transmissivity follows the head and cells can go dry; in types 2
// and 3 storage changes at the top of the cell, and so does the leakage from above. A cell of type 1 has no top.
struct Bcf final : FlowPackage {
  explicit Bcf(const Grid& grid);

  int IN = 0;        // unit of the package's file
  int IWETFLAG = 0;  // 0 dry cells stay dry
  Wetting wetting;

  // By layer:
  Numbered<int> LTBCF;       // type, see above
  Numbered<int> LAVBCF;      // mean between neighbours: 0 harmonic, 10 arithmetic, 20 logarithmic, 30 arithmetic
                             // thickness × logarithmic conductivity
  Numbered<Real> ANICOLROW;  // transmissivity along columns over that along rows

  Planes TRANSMIS;      // transmissivity along rows, length²/time: types 0 and 2
  Planes HYDCONDR;      // hydraulic conductivity along rows, length/time: types 1 and 3
  Planes STORCAP1;      // primary storage coefficient × area; only when some stress period is transient
  Planes STORCAP2;      // secondary storage coefficient × area: types 2 and 3, likewise
  Planes WETDRY;        // wetting threshold: types 1 and 3, when dry cells may become wet
  Planes CONDVERTSAVE;  // conductances to the next layer while no cell is dry

  void prepare(const Time& time, const Parameters& parameters, int ITERP, Flow& flow, Units& units) override;
  void advance(const Time& time, Flow& flow) override;
  void formulate(const Time& time, Flow& flow, Units& units) override;

  bool atRest(const Flow& flow) const override { return flow.easing || wetting.atRest(WETDRY, grid, flow); }

  bool LAYFLOWTYPE(int layer) const override { return LTBCF[layer] == 1 || LTBCF[layer] == 3; }
  bool headLimitedByTop(int layer) const override { return LTBCF[layer] >= 2; }
  Mean meanOf(int layer) const override {
    return LAVBCF[layer] == 0 ? Mean::Harmonic : LAVBCF[layer] == 20 ? Mean::Logarithmic : Mean::Arithmetic;
  }
  Inflow storage(int cell, const Time& time, const Flow& flow) const override;
  Horizontal transmissivity(int cell, const Flow& flow) const override;
  std::optional<Horizontal> conductivity(int cell) const override;  // not in types 0 and 2
  std::optional<double> verticalConductivity(int) const override { return {}; }
  std::optional<double> conductanceFromAbove(int cell) const override;
  std::optional<double> primaryStorage(int cell) const override;
  std::optional<double> specificYield(int cell) const override;
  bool canBecomeWet(int cell) const override;
  bool isReached(int cell, const Flow& flow) const override { return wetting.isReached(cell, WETDRY, grid, flow); }
  void refuseThickness(int cell, Units& units) const override;
  [[noreturn]] void refuseDryConstantHead(int cell, const Time& time, const Flow& flow, Units& units) const override;
  void conductancesByHead(const Flow& flow, FaceValues& first, FaceValues& other) const override;
  void storageByOldHead(const Time& time, const Flow& flow, Cells<Real>& change) const override;

  std::vector<double> thickness;  // saturated thickness of the layer at hand
  std::vector<double> conducted;  // and what its mean is taken of
};

std::unique_ptr<Bcf> GWF1BCF6AL(int IN, bool FREEFLAG, const Grid& grid, const Time& time, Space& space, Units& units);
void GWF1BCF6RP(Bcf& bcf, const Grid& grid, const Time& time, Flow& flow, Units& units);
void GWF1BCF6AD(Bcf& bcf, Flow& flow);
void GWF1BCF6FM(Bcf& bcf, const Grid& grid, const Time& time, Flow& flow, Units& units);
