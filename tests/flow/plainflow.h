/*
 * A test sets conductivities, storage and wetting as plain fields, and the queries answer from
 * them whatever cell or layer is asked for. Preparing, advancing and formulating do nothing, so
 * the fields keep what the test put there. Storage and transmissivity also use the state in Flow.
 */
#pragma once
#include "flow/flowpackage.h"

// A flow package that answers what a test tells it to: the same for all cells.
struct PlainFlow : FlowPackage {
  explicit PlainFlow(const Grid& grid)
      : FlowPackage(grid, {"(1X,A,2I4)"_f, "(1X,3I4,G15.6)"_f, "(' CONVERSIONS',4I2)"_f}) {}

  bool convertible = false;  // all layers, unless a test overrides the questions
  std::optional<Horizontal> K = Horizontal{1, 1};
  // Only KV starts with a value; the other three are empty until a test sets them.
  std::optional<double> KV = 1, fromAbove, S1, SY;
  bool wettable = false;

  void prepare(const Time&, const Parameters&, int, Flow&, Units&) override {}
  void advance(const Time&, Flow&) override {}
  void formulate(const Time&, Flow&, Units&) override {}
  bool LAYFLOWTYPE(int) const override { return convertible; }
  bool headLimitedByTop(int) const override { return convertible; }
  Inflow storage(int cell, const Time& time, const Flow& flow) const override {
    return {.slope = S1.value_or(0) / time.DELT, .level = flow.HOLD[cell]};
  }
  Horizontal transmissivity(int cell, const Flow& flow) const override {
    const double b = saturatedThickness(cell, flow);
    // Without K the bare thickness comes back, as if K were 1, while conductivity() still answers
    // that there is none.
    return K ? Horizontal{K->alongRow * b, K->alongColumn * b} : Horizontal{b, b};
  }
  std::optional<Horizontal> conductivity(int) const override { return K; }
  std::optional<double> verticalConductivity(int) const override { return KV; }
  std::optional<double> conductanceFromAbove(int) const override { return fromAbove; }
  std::optional<double> primaryStorage(int) const override { return S1; }
  std::optional<double> specificYield(int) const override { return SY; }
  void refuseDryConstantHead(int, const Time&, const Flow&, Units&) const override { USTOP(); }
  bool canBecomeWet(int) const override { return wettable; }
  // Must agree with the slope in storage(): S1 = 50 and DELT = 10 give 5 in both.
  void storageByOldHead(const Time& time, const Flow&, Cells<Real>& change) const override {
    change.fill(S1.value_or(0) / time.DELT);
  }
};
