#pragma once
#include <algorithm>
#include <span>
#include <string>
#include <string_view>

#include "records/units.h"
#include "state/cells.h"
#include "state/grid.h"
#include "state/real.h"
#include "util/parameters.h"

// Array parameters: their definitions, and the model arrays that are built from them.

// Reads the definition of one array parameter. Of a package with `layers` each cluster begins with the number of one; of
// others the parameter can have instances. The caller checks the type of the parameter returned. ITERP is the pass of the
// run, from 1.
Parameters::Parameter& UPARARRRP(int IN, int IOUT, const Grid& grid, bool layers, int ITERP, Parameters& parameters,
                                 Units& units);
// The same for parameters whose clusters name hydrogeologic units, numbered by their place in HGUNAM from 1.
Parameters::Parameter& UPARHUFRP(int IN, int IOUT, std::span<const std::string> HGUNAM, int ITERP,
                                 Parameters& parameters, Units& units);

// The optional "PARAMETER" record of an array package: returns the number of parameters; `line` is left holding the
// package's own first record.
int UPARARRCOUNT(int IN, int IOUT, std::string& line, Units& units);
void printParameterCount(int NP, int IOUT, Units& units);  // for packages that give it in a record of their own

// Calls work(spot, factor) for the columns and rows of a layer (0 for packages without layers) where a parameter applies,
// with what its value is multiplied by there; of a parameter with several instances, for the active one. A spot can come
// several times: its factors add.
template <class Work>
void forFactors(const Parameters::Parameter& parameter, int layer, const Parameters& parameters, int plane, Work work) {
  int first = parameter.first, last = parameter.last;
  if (parameter.NUMINST > 1) {
    first = parameter.firstOf(parameter.PARINST);
    last = first + parameter.perInstance() - 1;
  }
  for (int n = first; n <= last; ++n) {
    const Parameters::Cluster& c = parameters.PARCLUSTER[n];
    if (c.layer != layer) continue;
    const Real* M = c.multiplier ? parameters.MULTARRAY[c.multiplier].values.data() : nullptr;
    const int* Z = c.zone ? parameters.ZONEARRAY[c.zone].values.data() : nullptr;
    for (int i = 0; i < plane; ++i) {
      const auto times = Z ? std::ranges::count(c.zones, Z[i]) : 1;  // a zone that is listed twice counts twice
      for (auto t = times; t > 0; --t) work(i, M ? M[i] : Real(1));
    }
  }
}

// Adds B × multiplier array to the cells of A that the parameter's clusters name in the layer (0 for packages without
// layers); of a parameter with several instances, the clusters of the active one. Returns the number of additions.
long UPARARRADD(std::span<Real> A, const Parameters::Parameter& parameter, int layer, const Parameters& parameters);

// Builds the array of a layer (0 for packages without layers) from all parameters of a type.
void UPARARRSUB1(std::span<Real> A, int layer, std::string_view type, int IOUT, std::string_view LABEL, int CODE,
                 const Grid& grid, const Parameters& parameters, Units& units);

// Reads NUMPAR activation records and builds a stress array from the parameters they name. CODE is the print code,
// which the records may change.
void UPARARRSUB2(std::span<Real> A, int layer, int NUMPAR, int IN, int IOUT, std::string_view type,
                 std::string_view LABEL, std::string_view package, int& CODE, const Grid& grid, Parameters& parameters,
                 Units& units);

// Stops the run when an active cell of the layer is in no zone of any parameter of the type, or has a multiplier that is
// no finite number.
void UPARARRCK(const Cells<int>& IBOUND, int IOUT, int layer, const Grid& grid, std::string_view type,
               const Parameters& parameters, Units& units);
