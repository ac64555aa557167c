#pragma once
#include "transport/state/subgrid.h"
#include "util/sheets.h"

// Prints a layer of the subgrid in the listing of transport, under the number that it has in the flow grid. A print
// code below 0 chooses strips of columns.
inline void printSlice(std::span<const Real> A, std::string_view TEXT, int CODE, int layer, const Time& time,
                       const Subgrid& subgrid, Units& units) {
  printSheet(units.IOUTQSL, CODE, {TEXT, subgrid.NSCOL, subgrid.NSROW, layer}, A, time, units);
}
