#pragma once
#include "sen/pes.h"

// How sure the estimates are: each with its standard deviation and the interval in which it lies with a probability of
// 95 percent, if the model is nearly linear near the estimates; and which parameters are correlated.

// DOF is the number of degrees of freedom: observations and prior information less parameters.
void SPES1BAS6PARSUM(const Pes& pes, const Sen& sen, const Observations& obs, int DOF, const Parameters& parameters,
                     Units& units);

// The critical value of Student's t for such an interval.
double studentsT(int DOF);

// Eigenvalues and eigenvectors of the variances, scaled by the parameter values: combinations of parameters about which
// the observations tell little have large ones. ITERCONV is the iteration in which the regression converged.
void SPES1BAS6EIG(const Pes& pes, const Sen& sen, int ITERCONV, const Parameters& parameters, Units& units);
