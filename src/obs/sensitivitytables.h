#pragma once
#include <span>
#include <vector>

#include "obs/sensitivities.h"

// The sensitivities of all observations, in tables and data sets. Scaled, those to different parameters can be compared:
// a dimensionless one tells how much of its standard error an observation would change while the parameter changes by all
// of its value; a one-percent sensitivity, what the simulated value changes with one percent of it.

// The composite scaled sensitivity of each parameter: how much the observations together tell about it. Data sets that
// can't be written turn off all later ones of the run.
std::vector<double> OBS1BAS6ST(Observations& obs, const SimulatedValues& simulated, std::span<const SoughtParameter> sought,
                               const ObservationSensitivities& OBSSENS, int ITERP, int IOUT, Units& units);

// Names the parameters that BSCAL scales instead of their value.
void SOBS1BAS6BSCAL(std::span<const SoughtParameter> sought, int IOUT, Units& units);
