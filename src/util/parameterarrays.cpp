// Model arrays built from array parameters.
#include <algorithm>

#include "util/parameters.h"
#include "util/printers.h"
#include "util/words.h"

using Parameter = Parameters::Parameter;
using Cluster = Parameters::Cluster;

namespace {

// A zone value that a cluster lists twice counts twice.
long timesListed(const Cluster& c, int zone) { return std::count(c.zones.begin(), c.zones.end(), zone); }

bool uniform(std::span<const Real> A) {
  return std::all_of(A.begin(), A.end(), [&](Real a) { return a == A[0]; });
}

void printVaried(std::span<const Real> A, int layer, std::string_view LABEL, int CODE, const Grid& grid, int IOUT,
                 Units& units) {
  units.write(IOUT, "(1X,/,/,11X,A,A)"_f, LABEL, forLayer(layer));
  if (CODE >= 0) UPRINT2DREAL(A, LABEL, 0, 0, grid.NCOL, grid.NROW, 0, CODE, IOUT, units);
}

}  // namespace

long UPARARRADD(std::span<Real> A, const Parameter& parameter, int layer, const Parameters& parameters) {
  int first = parameter.first, last = parameter.last;
  if (parameter.NUMINST > 1) {
    first = parameter.firstOf(parameter.PARINST);
    last = first + parameter.perInstance() - 1;
  }
  long additions = 0;
  for (int n = first; n <= last; ++n) {
    const Cluster& c = parameters.PARCLUSTER[n];
    if (c.layer != layer) continue;
    const Real* M = c.multiplier ? parameters.MULTARRAY[c.multiplier].values.data() : nullptr;
    const int* Z = c.zone ? parameters.ZONEARRAY[c.zone].values.data() : nullptr;
    for (std::size_t i = 0; i < A.size(); ++i) {
      const Real term = M ? parameter.B * M[i] : parameter.B;
      const long times = Z ? timesListed(c, Z[i]) : 1;
      for (long t = 0; t < times; ++t) A[i] += term;
      additions += times;
    }
  }
  return additions;
}

void UPARARRSUB1(std::span<Real> A, int layer, std::string_view type, int IOUT, std::string_view LABEL, int CODE,
                 const Grid& grid, const Parameters& parameters, Units& units) {
  units.write(IOUT, "(1X,/,1X,A,' is defined by the following parameters:')"_f, LABEL);
  bool first = true;
  for (const Parameter& p : parameters.table) {
    if (!sameName(p.PARTYP, type, 4)) continue;
    if (first) std::fill(A.begin(), A.end(), Real(0));
    first = false;
    if (UPARARRADD(A, p, layer, parameters) > 0) units.write(IOUT, "(1X,A)"_f, p.PARNAM);
  }
  if (uniform(A)) printConstant(A[0], LABEL, layer, IOUT, units);
  else printVaried(A, layer, LABEL, CODE, grid, IOUT, units);
}

void UPARARRSUB2(std::span<Real> A, int layer, int NUMPAR, int IN, int IOUT, std::string_view type,
                 std::string_view LABEL, std::string_view package, int& CODE, const Grid& grid, Parameters& parameters,
                 Units& units) {
  if (NUMPAR > 0) std::fill(A.begin(), A.end(), Real(0));
  for (int n = 0; n < NUMPAR; ++n) {
    Words record(IN, IOUT, units);
    const std::string name = record.word();
    units.write(IOUT, "(' Parameter:  ',A)"_f, name);
    Parameter* p = namedParameter(name, package, IOUT, parameters, units);
    if (!p) {
      units.write(IOUT, "(1X,'Error in ',A,' file:',/,1X,'The above parameter must be defined prior to its use')"_f,
                  package);
      USTOP();
    }
    activate(*p, record, type, package, "UPARARRSUB2", IOUT, units);
    UPARARRADD(A, *p, layer, parameters);
    CODE = record.integerIfAny().value_or(CODE);
  }
  if (uniform(A)) units.write(IOUT, "(1X,A,' =',1P,G14.6,A)"_f, LABEL, A[0], forLayer(std::max(layer, 0)));
  else printVaried(A, layer, LABEL, CODE, grid, IOUT, units);
}

void UPARARRCK(const Cells<int>& IBOUND, int IOUT, int layer, const Grid& grid, std::string_view type,
               const Parameters& parameters, Units& units) {
  if (isBlank(type)) {
    units.write(IOUT, "(1X,'ERROR: BLANK PARAMETER TYPE -- STOP EXECUTION (UPARARRCK)')"_f);
    USTOP();
  }
  std::vector<char> covered(static_cast<std::size_t>(grid.plane()));
  for (const Parameter& p : parameters.table) {
    if (!sameName(p.PARTYP, type, 4)) continue;
    for (int n = p.first; n <= p.last; ++n) {
      const Cluster& c = parameters.PARCLUSTER[n];
      if (c.layer != layer) continue;
      for (std::size_t i = 0; i < covered.size(); ++i)
        if (!c.zone || timesListed(c, parameters.ZONEARRAY[c.zone].values[i]) > 0) covered[i] = 1;
    }
  }
  bool complete = true;
  for (int i = 1; i <= grid.NROW; ++i)
    for (int j = 1; j <= grid.NCOL; ++j) {
      if (IBOUND[grid.cell(j, i, layer)] == 0 || covered[static_cast<std::size_t>(grid.cell(j, i, 1))]) continue;
      units.write(IOUT, "(1X,'ROW: ',I5,', COLUMN: ',I5,' IN LAYER ',I3,' NOT DEFINED FOR PARAMETER TYPE ',A)"_f, i, j,
                  layer, type);
      complete = false;
    }
  if (complete) return;
  units.write(IOUT, "(/,1X,'PARAMETER DEFINITIONS INCOMPLETE -- STOP EXECUTION (UPARARRCK)')"_f);
  USTOP();
}
