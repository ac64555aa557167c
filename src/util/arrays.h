#pragma once
#include <span>
#include <string_view>

#include "records/units.h"
#include "state/real.h"

// Arrays of model input. Each begins with a control record that says where the values are (CONSTANT, INTERNAL,
// EXTERNAL, OPEN/CLOSE), how they are written, by what they are multiplied and how they are echoed on unit IOUT. LABEL
// has 24 characters. LAYERCODE is a layer number, -1 for a cross-section whose rows are the layers, 0 for neither.

void UREAD2DREAL(std::span<Real> A, std::string_view LABEL, int NROWS, int NCOLS, int LAYERCODE, int IN, int IOUT,
                 Units& units);
void UREAD2DINT(std::span<int> IA, std::string_view LABEL, int NROWS, int NCOLS, int LAYERCODE, int IN, int IOUT,
                Units& units);
void UREAD1DREAL(std::span<Real> A, std::string_view LABEL, int IN, int IOUT, Units& units);

// Where other files decide how many arrays a file has, one too many shifts those behind it: each is taken for the one before.
// Nothing shows that but the control record of an array that is left over. A warning names it. IN is read to its end.
void warnOfArraysLeft(int IN, int IOUT, Units& units);
