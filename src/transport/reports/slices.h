#pragma once
#include <span>
#include <string_view>

#include "state/time.h"
#include "transport/state/subgrid.h"
#include "util/printers.h"

// Prints a layer of the subgrid in the listing of transport, under the number that it has in the flow grid. A print
// code below 0 chooses strips of columns.
inline void printSlice(std::span<const Real> A, std::string_view TEXT, int CODE, int layer, const Time& time,
                       const Subgrid& subgrid, Units& units) {
  const auto print = CODE < 0 ? UPRINT2DSTRIP : UPRINT2DREAL;
  print(A, TEXT, time.KSTP, time.KPER, subgrid.NSCOL, subgrid.NSROW, layer, CODE < 0 ? -CODE : CODE, units.IOUTQSL,
        units);
}
