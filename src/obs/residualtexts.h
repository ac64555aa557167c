#pragma once
#include "obs/observations.h"

// What the tables of flow residuals say.
struct FlowResidualTexts {
  const Format &diagonal, &full;  // headings: with a column for the weight, or without
  const Format& row;              // with fewer values it ends earlier
  const Format& omitted;
  const Format& title;  // of the statistics
  const Format& sum;    // runs, observations, sum of squares
};
const FlowResidualTexts& residualTextsOf(BoundaryKind boundary);
