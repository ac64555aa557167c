#pragma once
#include <array>
#include <memory>
#include <vector>

#include "flow/flowpackage.h"
#include "flow/wetting.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"
#include "util/parameters.h"

// Layer-property flow: the aquifer described by hydraulic conductivity, anisotropy and storage, layer by layer.
//
// A layer is confined (its saturated thickness is that of the cell) or convertible (thickness follows the water table;
// cells can go dry). Conductances that depend on no head are made once in a pass, all others in every iteration.
struct Lpf final : FlowPackage {
  explicit Lpf(const Grid& grid);

  int IN = 0;       // unit of the package's file
  int NLPFPAR = 0;  // named parameters in it
  Wetting wetting;

  // By layer:
  Numbered<int> LAYTYP;  // 0 confined, else convertible
  Numbered<int> LAYAVG;  // mean between neighbours: 0 harmonic, 1 logarithmic, 2 arithmetic thickness × logarithmic HK
  Numbered<int> LAYVKA;  // VKA holds 0 the vertical conductivity, else the ratio of horizontal to vertical
  Numbered<int> LAYWET;  // 0 dry cells stay dry, else WETDRY says when they become wet
  Numbered<Real> CHANI;  // conductivity along columns over that along rows; 0 or below: HANI has it by cell

  Planes HK;      // hydraulic conductivity along rows, length/time
  Planes HANI;    // horizontal anisotropy, where CHANI is 0 or below
  Planes VKA;     // vertical conductivity or ratio, see LAYVKA
  Planes VKCB;    // vertical conductivity of the confining bed below the layer, where there is one
  Planes SSCAP;   // specific storage × thickness × area, length²; only when some stress period is transient
  Planes SYCAP;   // specific yield × area; in convertible layers, only when some stress period is transient
  Planes WETDRY;  // wetting threshold, in wettable layers; 0 also where a cell has been taken out of the model

  Numbered<std::array<int, 6>> LPFPRINTCODE;  // of the arrays that parameters define: HK, VKA, SS, SY, VKCB, HANI

  void prepare(const Time& time, const Parameters& parameters, int ITERP, Flow& flow, Units& units) override;
  void advance(const Time& time, Flow& flow) override;
  void formulate(const Time& time, Flow& flow, Units& units) override;

  bool LAYFLOWTYPE(int layer) const override { return LAYTYP[layer] != 0; }
  Mean meanOf(int layer) const override {
    return LAYAVG[layer] == 0 ? Mean::Harmonic : LAYAVG[layer] == 1 ? Mean::Logarithmic : Mean::Arithmetic;
  }
  bool atRest(const Flow& flow) const override { return flow.easing || wetting.atRest(WETDRY, grid, flow); }
  bool headLimitedByTop(int layer) const override { return LAYTYP[layer] != 0; }
  Inflow storage(int cell, const Time& time, const Flow& flow) const override;
  Horizontal transmissivity(int cell, const Flow& flow) const override;
  std::optional<Horizontal> conductivity(int cell) const override;
  std::optional<double> verticalConductivity(int cell) const override;
  std::optional<double> conductanceFromAbove(int cell) const override;
  std::optional<double> primaryStorage(int cell) const override;
  std::optional<double> specificYield(int cell) const override;
  bool canBecomeWet(int cell) const override;
  bool isReached(int cell, const Flow& flow) const override { return wetting.isReached(cell, WETDRY, grid, flow); }
  void conductancesByParameter(const Parameters::Parameter& p, const Parameters& parameters, const Flow& flow,
                               FaceValues& change) const override;
  void conductivitiesByParameter(const Parameters::Parameter& p, const Parameters& parameters, const Flow& flow,
                                 Cells<Conductivities>& change) const override;
  void refuseThickness(int cell, Units& units) const override;
  [[noreturn]] void refuseDryConstantHead(int cell, const Time& time, const Flow& flow, Units& units) const override;
  void conductancesByHead(const Flow& flow, FaceValues& first, FaceValues& other) const override;
  void storageByParameter(const Parameters::Parameter& p, const Parameters& parameters, const Time& time,
                          const Flow& flow, Cells<Real>& change) const override;
  void storageByOldHead(const Time& time, const Flow& flow, Cells<Real>& change) const override;

  std::vector<double> thickness;  // saturated thickness of the layer at hand: room for SGWF1LPF1HCOND
  std::vector<double> conducted;  // and what its mean is taken of
};

std::unique_ptr<Lpf> GWF1LPF1AL(int IN, const Grid& grid, const Time& time, bool sensitivities, Space& space,
                                Units& units);
void GWF1LPF1RPGD(Lpf& lpf, const Grid& grid, const Time& time, Parameters& parameters, Units& units);
void GWF1LPF1RPPA(Lpf& lpf, const Grid& grid, const Time& time, const Parameters& parameters, int ITERP, Flow& flow,
                  Units& units);  // in every pass: arrays from parameters, what depends on no head
void GWF1LPF1AD(Lpf& lpf, Flow& flow);
void GWF1LPF1FM(Lpf& lpf, const Grid& grid, const Time& time, Flow& flow, Units& units);

// Stops the run when the sensitivities to a parameter are asked for that the package doesn't know: those of conductances by
// a mean that isn't the harmonic one.
void requireHarmonicMean(const Lpf& lpf, const Parameters::Parameter& parameter, const Parameters& parameters, Units& units);
