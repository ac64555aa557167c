#pragma once
#include <cmath>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "state/outside.h"
#include "state/real.h"

// What of the present time step goes to the cell-by-cell budget files, as output control wants it.
struct BudgetSaving {
  int ICBCFL = 0;            // 0 nothing, 1 full arrays, 2 compact records
  bool AUXSAVEFLAG = false;  // compact lists carry the auxiliary values, too
};

// The volumetric budget of the whole model. Every package in use calls `add` once in every time step, always in the
// same order, so each term keeps its line in the table and its volumes grow from step to step.
struct Budget {
  BudgetSaving saving;  // of this time step

  struct Term {
    std::string BUDNAM;             // 16 characters, right-justified
    Real volumeIn = 0, volumeOut = 0;  // since the start of the simulation, length³
    Real rateIn = 0, rateOut = 0;      // in this time step, length³/time
  };
  std::vector<Term> BUDVAL;
  std::size_t BUDCOUNT = 0;  // terms written in this time step

  std::vector<OutsideWater> water;  // of the packages that have had their turn in this time step

  // The time step in which most water came from nowhere or was lost, among those that are off by more than 1 percent.
  struct Gap {
    double missing = 0, percent = 0;
    int KSTP = 0, KPER = 0;
  } worst;
  double largest = 0;  // flow through the model in a time step so far

  void startStep(const BudgetSaving& wanted) {
    saving = wanted;
    BUDCOUNT = 0;
    water.clear();
  }
  void add(OutsideWater&& from, const Rates& rates, Real DELT) {
    add(from.BUDNAM, rates, DELT);
    water.push_back(std::move(from));
  }
  void add(OutsideWater&& from, Real DELT) {
    const Rates rates = from.rates();
    add(std::move(from), rates, DELT);
  }
  void add(std::string_view name, const Rates& rates, Real DELT) {
    if (BUDCOUNT == BUDVAL.size()) BUDVAL.emplace_back();
    Term& t = BUDVAL[BUDCOUNT++];
    t.BUDNAM = name;
    t.rateIn = static_cast<Real>(rates.in);
    t.rateOut = static_cast<Real>(rates.out);
    t.volumeIn = static_cast<Real>(t.volumeIn + rates.in * DELT);
    t.volumeOut = static_cast<Real>(t.volumeOut + rates.out * DELT);
  }
};
