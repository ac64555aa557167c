/*
 * Reads the definitions of array parameters and builds model arrays from them. UPARARRRP and
 * UPARHUFRP give a parameter a run of records in PARCLUSTER, and findArrays turns the array names
 * in them into numbers, so multiplier and zone arrays must be defined before the parameters that
 * use them. UPARARRSUB1 and UPARARRSUB2 then build a layer as a sum, in which UPARARRADD puts the
 * share of one parameter on top of what the array holds. UPARARRCK compares the same clusters with
 * the active cells of a layer and stops the run where one is left out.
 */
#include "util/parameterarrays.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "util/printers.h"
#include "util/words.h"

using Parameter = Parameters::Parameter;
using Cluster = Parameters::Cluster;

// ---- Definitions ----

namespace {

constexpr std::string_view tooManyParameters = " The number of parameters has exceeded the maximum";

// Gives the parameter the next `count` cluster records.
void takeClusters(Parameter& p, long count, const Definition& d, int IOUT, Parameters& parameters, Units& units) {
  // `count` covers the clusters of all instances together, d.count those of one. With 12 records
  // taken and a count of 3 the parameter gets 13 to 15; a count of 0 gives 13 to 12, an empty
  // range.
  const long last = parameters.PARCLUSTER.size() + count;
  if (d.count < 0) {
    units.write(IOUT, "(1X,'The number of clusters of parameter \"',A,'\" is below 0:',I6)"_f, d.name, d.count);
    USTOP();
  }
  p.first = parameters.PARCLUSTER.size() + 1;
  p.last = static_cast<int>(std::min<long>(last, std::numeric_limits<int>::max()));
  p.NUMINST = d.NUMINST;
  if (last > Parameters::MXCLUSTER) {
    // Finds the parameter's number by its address, so `p` has to be an element of
    // parameters.table: the loop has no other end.
    int number = 1;
    while (&parameters.table[static_cast<std::size_t>(number) - 1] != &p) ++number;
    units.write(IOUT, "(1X,I5,' CLUSTERS WERE SPECIFIED, BUT THERE IS SPACE FOR ONLY',I5)"_f, last,
                Parameters::MXCLUSTER);
    units.writeFree(IOUT, number, d.count);
    units.write(IOUT, "(A)"_f, p.PARNAM);
    // Running start of each parameter's instances: counts of 2, 0 and 3 give 1, 3 and 3.
    int slot = 1;
    for (const Parameter& q : parameters.table) {
      units.write(IOUT, "(4I10)"_f, q.first, q.last, q.NUMINST, slot);
      slot += q.NUMINST;
    }
    USTOP();
  }
  parameters.PARCLUSTER.resize(p.last);
}

// At most 10 values; a 0 or anything that is no integer ends them.
std::vector<int> zoneValues(Words& record) {
  std::vector<int> zones;
  while (zones.size() < 10) {
    const std::optional<int> value = record.integerIfAny();
    // A missing number counts as the 0 that ends the list: 3 5 0 7 gives 3 and 5.
    if (value.value_or(0) == 0) break;
    zones.push_back(*value);
  }
  return zones;
}

template <class T>
int numberOf(const std::string& name, const Numbered<Parameters::NamedArray<T>>& arrays) {
  // Where a name occurs twice, the first array wins. Numbers start at 1, which leaves 0 for a name
  // that is not found.
  for (int n = 1; n <= arrays.size(); ++n)
    if (sameName(arrays[n].name, name)) return n;
  return 0;
}

// Finds the arrays that a cluster names.
void findArrays(Cluster& c, const std::string& multiplier, const std::string& zone, int IOUT,
                const Parameters& parameters, Units& units) {
  // forFactors takes a multiplier number of 0 as a factor of 1, so an unknown name has to stop the
  // run or it would pass for NONE.
  if (!sameName(multiplier, "NONE")) {
    c.multiplier = numberOf(multiplier, parameters.MULTARRAY);
    if (c.multiplier == 0) {
      units.write(IOUT, "(' Multiplier array has not been defined')"_f);
      USTOP();
    }
  }
  // ALL returns before the zone values are looked at. Those given have no effect then, as a
  // cluster without a zone array covers the whole layer.
  if (sameName(zone, "ALL")) return;
  if (c.zones.empty()) {
    units.write(IOUT, "(1X,'There were no zone values specified in the cluster',/,"
                      "1X,'At least one zone must be specified')"_f);
    USTOP();
  }
  units.write(IOUT, "(1X,'               ZONE VALUES:',10I5)"_f, std::span<const int>(c.zones));
  c.zone = numberOf(zone, parameters.ZONEARRAY);
  if (c.zone == 0) {
    units.write(IOUT, "(' Zone array has not been defined')"_f);
    USTOP();
  }
}

void checkLayer(int layer, const std::string& type, const Grid& grid, int IOUT, Units& units) {
  if (layer < 1 || layer > grid.NLAY) {
    units.write(IOUT, "(1X,'Layer',I6,' of the cluster is outside of the grid, which has',I4,' layers')"_f, layer,
                grid.NLAY);
    USTOP();
  }
  if (type == "VKCB" && layer == grid.NLAY) {
    units.write(IOUT, "(1X,'Layer',I4,' is the bottom layer: no confining bed can lie below it')"_f, layer);
    USTOP();
  }
}

Cluster readCluster(bool layers, const std::string& type, int IN, int IOUT, const Grid& grid,
                    const Parameters& parameters, Units& units) {
  Words record(IN, IOUT, units);
  Cluster c;
  if (layers) c.layer = record.integer();
  const std::string multiplier = record.word(), zone = record.word();
  c.zones = zoneValues(record);
  if (layers)
    units.write(IOUT, "(16X,'LAYER: ',I3,'    MULTIPLIER ARRAY: ',A,'    ZONE ARRAY: ',A)"_f, c.layer,
                nameColumns(multiplier), nameColumns(zone));
  else
    units.write(IOUT, "(16X,'MULTIPLIER ARRAY: ',A,'    ZONE ARRAY: ',A)"_f, nameColumns(multiplier),
                nameColumns(zone));
  if (layers) checkLayer(c.layer, type, grid, IOUT, units);
  findArrays(c, multiplier, zone, IOUT, parameters, units);
  return c;
}

// Number of the hydrogeologic unit that a cluster names; 0 for an unknown one, so that the cluster applies nowhere.
int readUnit(Words& record, const std::string& type, int IOUT, std::span<const std::string> HGUNAM, Units& units) {
  if (type == "LVDA") return record.integerIfAny().value_or(0);
  const std::string name = record.word();
  // The name has to be taken from the record before this return, or the caller would read it as
  // the multiplier.
  if (type == "SYTP") return 1;
  const auto unit = std::find_if(HGUNAM.begin(), HGUNAM.end(), [&](const auto& u) { return sameName(u, name); });
  if (unit == HGUNAM.end()) return 0;
  const int number = static_cast<int>(unit - HGUNAM.begin()) + 1;
  units.write(IOUT, "('UNIT ',A,'CORRESPONDS TO UNIT NO. ',I5)"_f, nameColumns(*unit), number);
  return number;
}

}  // namespace

Parameter& UPARARRRP(int IN, int IOUT, const Grid& grid, bool layers, int ITERP, Parameters& parameters, Units& units) {
  const Definition d = readDefinition(IN, IOUT, !layers, "UPARARRRP", units);
  Parameter& p = defineParameter(d, tooManyParameters, IOUT, parameters, units);
  if (ITERP == 1) {
    // Each instance has d.count clusters of its own; NUMINST 0 means a single set, hence the max.
    takeClusters(p, static_cast<long>(d.count) * std::max(d.NUMINST, 1), d, IOUT, parameters, units);
    units.write(IOUT, "(1X,/,1X,'PARAMETER NAME:',A,'   TYPE:',A,'   CLUSTERS:',I4)"_f, nameColumns(p.PARNAM),
                typeColumns(p.PARTYP), d.count);
    printValue(p, d.value, IOUT, units);
    if (d.NUMINST > 0) units.write(IOUT, "(3X,'NUMBER OF INSTANCES: ',I4)"_f, d.NUMINST);
    takeInstances(p, d.NUMINST, IOUT, parameters, units);
  }
  p.PARINST = 0;
  // Each pass goes through the same records. Later ones just read past them, so the clusters of
  // the first pass stand and the file is left behind the definition.
  for (int instance = 1; instance <= p.instances(); ++instance) {
    if (p.NUMINST > 0) UINSRP(p, instance, ITERP, IN, IOUT, units);
    for (int n = 0; n < p.perInstance(); ++n) {
      if (ITERP == 1)
        parameters.PARCLUSTER[p.firstOf(instance) + n] =
            readCluster(layers, p.PARTYP, IN, IOUT, grid, parameters, units);
      else
        readDataLine(IN, units);
    }
  }
  return p;
}

Parameter& UPARHUFRP(int IN, int IOUT, std::span<const std::string> HGUNAM, int ITERP, Parameters& parameters,
                     Units& units) {
  Definition d = readDefinition(IN, IOUT, false, "UPARHUFRP", units);
  UPCASE(d.name);
  Parameter& p = defineParameter(d, tooManyParameters, IOUT, parameters, units);
  // Asks whether the parameter has clusters yet, not which pass it is, so reading a definition
  // again does not use up more records. Instances do not enter into the count here.
  if (p.last < p.first) takeClusters(p, d.count, d, IOUT, parameters, units);

  units.write(IOUT, "(1X,/,1X,'PARAMETER NAME:',A,'   TYPE:',A,' UNITS:',I4)"_f, nameColumns(p.PARNAM),
              typeColumns(p.PARTYP), d.count);
  units.write(IOUT, "(1X,'The parameter value from the package file is:',1P,G13.5)"_f, d.value);
  // B is the value in force and need not be the one just read; the pass decides which source the
  // listing names for it.
  if (p.B != d.value && ITERP == 1)
    units.write(IOUT, "(1X,'This parameter value has been replaced by the value from the',/,"
                      "1X,'Sensitivity Process file:',1P,G13.5)"_f, p.B);
  if (p.B != d.value && ITERP > 1)
    units.write(IOUT, "(1X,'This parameter value has been replaced by the value estimated by',/,"
                      "1X,'the Parameter Estimation Process:',1P,G13.5)"_f, p.B);
  p.PARINST = 0;
  for (int n = p.first; n <= p.last; ++n) {
    Words record(IN, IOUT, units);
    Cluster c;
    // The `layer` member holds a unit number here, so forFactors finds these clusters when it is
    // given the unit in place of a layer.
    c.layer = readUnit(record, p.PARTYP, IOUT, HGUNAM, units);
    const std::string multiplier = record.keyword(), zone = record.keyword();
    c.zones = zoneValues(record);
    units.write(IOUT, "(1X,'               UNIT:',I3,'   MULTIPLIER:',A,'   ZONE ARRAY:',A)"_f, c.layer,
                nameColumns(multiplier), nameColumns(zone));
    findArrays(c, multiplier, zone, IOUT, parameters, units);
    parameters.PARCLUSTER[n] = c;
  }
  return p;
}

void printParameterCount(int NP, int IOUT, Units& units) {
  if (NP > 0) units.write(IOUT, "(1X,I5,' Named Parameters     ')"_f, NP);
  else units.write(IOUT, "(' No named parameters')"_f);
}

int UPARARRCOUNT(int IN, int IOUT, std::string& line, Units& units) {
  // Without a unit number above 0 nothing is read or printed, and `line` stays as it is.
  if (IN <= 0) return 0;
  Words record(line, IN, IOUT, units);
  int NP = 0;
  if (record.keyword() == "PARAMETER") {
    NP = std::max(record.integer(), 0);
    line = readDataLine(IN, units);
  }
  printParameterCount(NP, IOUT, units);
  return NP;
}

// ---- Model arrays ----

namespace {

// A zone value that a cluster lists twice counts twice.
long timesListed(const Cluster& c, int zone) { return std::count(c.zones.begin(), c.zones.end(), zone); }

}  // namespace

long UPARARRADD(std::span<Real> A, const Parameter& parameter, int layer, const Parameters& parameters) {
  long additions = 0;
  // Adds to what A holds, so clearing it is up to the caller. With B 2, a multiplier of 3 and a
  // zone listed twice, a cell gets 6 twice: 12 in all, counted as 2 additions.
  forFactors(parameter, layer, parameters, static_cast<int>(A.size()), [&](int spot, Real factor) {
    A[spot] += parameter.B * factor;
    ++additions;
  });
  return additions;
}

void UPARARRSUB1(std::span<Real> A, int layer, std::string_view type, int IOUT, std::string_view LABEL, int CODE,
                 const Grid& grid, const Parameters& parameters, Units& units) {
  units.write(IOUT, "(1X,/,1X,A,' is defined by the following parameters:')"_f, LABEL);
  bool first = true;
  for (const Parameter& p : parameters.table) {
    if (!sameName(p.PARTYP, type, 4)) continue;
    // Cleared at the first parameter of the type, so where there is none the array keeps the
    // values it came with.
    if (first) std::fill(A.begin(), A.end(), Real(0));
    first = false;
    if (UPARARRADD(A, p, layer, parameters) > 0) units.write(IOUT, "(1X,A)"_f, p.PARNAM);
  }
  printCalculated(A, LABEL, layer, CODE, grid.NCOL, grid.NROW, IOUT, units);
}

void UPARARRSUB2(std::span<Real> A, int layer, int NUMPAR, int IN, int IOUT, std::string_view type,
                 std::string_view LABEL, std::string_view package, int& CODE, const Grid& grid, Parameters& parameters,
                 Units& units) {
  // With no records to read, A keeps what it held and is still printed below.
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
    // Comes before the addition, because forFactors picks the clusters by PARINST when there are
    // several instances.
    activate(*p, record, type, package, "UPARARRSUB2", IOUT, units);
    UPARARRADD(A, *p, layer, parameters);
    // The print code at the end of a record is optional. The last one given holds for the array
    // and goes back to the caller.
    CODE = record.integerIfAny().value_or(CODE);
  }
  if (uniform(A)) units.write(IOUT, "(1X,A,' =',1P,G14.6,A)"_f, LABEL, A[0], forLayer(std::max(layer, 0)));
  else printCalculated(A, LABEL, layer, CODE, grid.NCOL, grid.NROW, IOUT, units);
}

namespace {

// A calculated multiplier array has 0/0 where a layer has no thickness: no harm in cells without flow.
void requireMultiplier(const Parameter& p, const Cluster& c, int spot, int IOUT, const Grid& grid,
                       const Parameters& parameters, Units& units) {
  if (c.multiplier == 0) return;
  const auto& M = parameters.MULTARRAY[c.multiplier];
  if (std::isfinite(M.values[static_cast<std::size_t>(spot)])) return;
  // `spot` counts within one layer, so place() gives the right row and column here, while the
  // layer has to come from the cluster.
  const Place at = grid.place(spot);
  units.write(IOUT, "(/,1X,'MULTIPLIER ARRAY ',A,' IS NOT A FINITE NUMBER IN ROW',I6,', COLUMN',I6,',',/,"
                    "1X,'WHERE PARAMETER ',A,' NEEDS IT FOR AN ACTIVE CELL OF LAYER',I4)"_f,
              M.name.substr(0, M.name.find_last_not_of(' ') + 1), at.row, at.column, p.PARNAM, c.layer);
  USTOP();
}

}  // namespace

void UPARARRCK(const Cells<int>& IBOUND, int IOUT, int layer, const Grid& grid, std::string_view type,
               const Parameters& parameters, Units& units) {
  if (isBlank(type)) {
    units.write(IOUT, "(1X,'ERROR: BLANK PARAMETER TYPE -- STOP EXECUTION (UPARARRCK)')"_f);
    USTOP();
  }
  std::vector<char> covered(static_cast<std::size_t>(grid.plane()));
  for (const Parameter& p : parameters.table) {
    if (!sameName(p.PARTYP, type, 4)) continue;
    // Goes through the clusters of every instance, not just those of the active one.
    for (int n = p.first; n <= p.last; ++n) {
      const Cluster& c = parameters.PARCLUSTER[n];
      if (c.layer != layer) continue;
      for (int i = 0; i < grid.plane(); ++i) {
        const auto spot = static_cast<std::size_t>(i);
        // A cluster without a zone array covers the whole layer; with one, the cell's zone value
        // must be among those listed.
        if (c.zone && timesListed(c, parameters.ZONEARRAY[c.zone].values[spot]) == 0) continue;
        covered[spot] = 1;
        // `i` counts from the first cell of the layer, while IBOUND runs over the whole grid.
        if (IBOUND[grid.cell(1, 1, layer) + i] != 0) requireMultiplier(p, c, i, IOUT, grid, parameters, units);
      }
    }
  }
  bool complete = true;
  for (int i = 1; i <= grid.NROW; ++i)
    for (int j = 1; j <= grid.NCOL; ++j) {
      // `covered` holds a single layer, so its index is taken as if the cell lay in layer 1.
      if (IBOUND[grid.cell(j, i, layer)] == 0 || covered[static_cast<std::size_t>(grid.cell(j, i, 1))]) continue;
      units.write(IOUT, "(1X,'ROW: ',I5,', COLUMN: ',I5,' IN LAYER ',I3,' NOT DEFINED FOR PARAMETER TYPE ',A)"_f, i, j,
                  layer, type);
      // The search goes on after a gap, so the listing names each uncovered cell before the run
      // stops.
      complete = false;
    }
  if (complete) return;
  units.write(IOUT, "(/,1X,'PARAMETER DEFINITIONS INCOMPLETE -- STOP EXECUTION (UPARARRCK)')"_f);
  USTOP();
}
