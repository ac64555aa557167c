#pragma once
#include "obs/observations.h"

// What the input files of flows have in the listing.
struct FlowInputTexts {
  const Format& banner;       // takes the unit
  const Format& notListed;    // the OBS file
  const Format& counts;       // groups, cells, flows
  const Format& multipliers;  // of variances and of time offsets
  const Format& group;        // its number, cells, flows; and the heading of the flows
  const Format& observation;
  const Format &zero, &weight, &notOpen, &cell;  // errors
  const Format& covariance;                      // heading of the matrix
  const Format& stop;                            // after errors
};
const FlowInputTexts& textsOf(BoundaryKind boundary);
