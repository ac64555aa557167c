#pragma once
#include "sen/pes.h"

// Updates the values of the estimated parameters by the modified Gauss-Newton method, once after each simulation. When
// the parameters can't be told apart it sets `singular` and leaves them alone; once the regression has converged it
// only forms the matrix, from which the statistics of the parameters are made.
void PES1GAU1AP(Pes& pes, const Sen& sen, const Observations& obs, const SimulatedValues& simulated, int ITERPE,
                Parameters& parameters, Units& units);
