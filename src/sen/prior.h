#pragma once
#include <string>
#include <vector>

#include "obs/inputerrors.h"
#include "obs/matrix.h"
#include "obs/residuals.h"
#include "sen/sen.h"

// What is known about parameters from elsewhere, such as a pumping test. It takes part in the regression as if
// parameters had been observed: in regression space, where a parameter that is estimated by its logarithm stands as
// that.
struct PriorInformation {
  // A sum of parameters and the value that it should have.
  struct Equation {
    std::string EQNAM;        // 10 characters
    std::vector<double> PRM;  // by listed parameter: its coefficient
    double value = 0;
    bool isLogarithm = false;
    double WTPRI = 0;  // weight: 1 / variance
    int PLOTSYM = 0;

    double residual(const std::vector<double>& b) const;  // b has the values of all listed parameters
  };
  std::vector<Equation> equations;

  // Parameters whose known values are correlated.
  struct Value {
    std::string name;  // 10 characters
    int IPLPTR = -1;   // position of the parameter in the list, from 0
    double PRIORVAL = 0;
    int PLOTSYM = 0;
  };
  std::vector<Value> values;
  SquareMatrix WTPRIC, WTPRICS;  // their weights, and the square root of that
  double PRIORLOGDET = 0;        // logarithm of the determinant of their variances

  int MPR() const { return static_cast<int>(equations.size()); }
  int IPR() const { return static_cast<int>(values.size()); }
  int count() const { return MPR() + IPR(); }
};

// The values of all listed parameters in regression space.
std::vector<double> regressionValues(const Sen& sen, const Parameters& parameters);
// How far the parameters are from what is known of them.
PriorResiduals priorResiduals(const PriorInformation& prior, const Sen& sen, const Parameters& parameters);

// Items 7 and 8 of the PES file. Mistakes in the first are collected, and tell themselves when all has been read.
void SPES1BAS6WR(PriorInformation& prior, int IPR, int IN, const Sen& sen, const Parameters& parameters,
                 InputErrors& errors, Units& units);
void SPES1BAS6PI(PriorInformation& prior, int MPR, int IN, const Sen& sen, const Parameters& parameters, Units& units);
