#pragma once
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "records/units.h"
#include "state/real.h"

// Arrays in the listing, in the layout that a print code chooses. TEXT has 16 characters. ILAY is a layer number, -1
// for a cross-section, 0 for an array without a title.

void UPRINT2DREAL(std::span<const Real> A, std::string_view TEXT, int KSTP, int KPER, int NCOL, int NROW, int ILAY,
                  int CODE, int IOUT, Units& units);  // long rows wrap
void UPRINT2DSTRIP(std::span<const Real> A, std::string_view TEXT, int KSTP, int KPER, int NCOL, int NROW, int ILAY,
                   int CODE, int IOUT, Units& units);  // in strips as wide as a line
// The same with a title of one's own, which each strip has.
void printStrips(std::span<const Real> A, const std::function<void()>& title, int NCOL, int NROW, int CODE, int IOUT,
                 Units& units);
void UPRINT2DINT(std::span<const int> IA, int NCOL, int NROW, int CODE, int IOUT, Units& units);

// An array whose values are all the same takes one line.
void printConstant(double value, std::string_view LABEL, int LAYERCODE, int IOUT, Units& units);
bool uniform(std::span<const Real> A);
// An array that the program has calculated. A print code below 0 leaves out values that differ.
void printCalculated(std::span<const Real> A, std::string_view LABEL, int LAYERCODE, int CODE, int NCOL, int NROW,
                     int IOUT, Units& units);
// What follows the label of an array: " FOR LAYER   3", " FOR CROSS SECTION" or nothing.
std::string forLayer(int LAYERCODE);
void UCOLNUMBERS(int FIRST, int LAST, int SPACES, int PERLINE, int WIDTH, int IOUT, Units& units);
