#include "util/parameters.h"

#include <algorithm>
#include <limits>

using Parameter = Parameters::Parameter;
using Cluster = Parameters::Cluster;

Parameter* Parameters::find(std::string_view name) {
  for (Parameter& p : table)
    if (sameName(p.PARNAM, name)) return &p;
  return nullptr;
}

const Parameter* Parameters::find(std::string_view name) const { return const_cast<Parameters*>(this)->find(name); }

bool Parameters::hasType(std::string_view type) const {
  return std::any_of(table.begin(), table.end(), [&](const Parameter& p) { return sameName(p.PARTYP, type, 4); });
}

void Parameters::deactivate(std::string_view type) {
  for (Parameter& p : table)
    if (sameName(p.PARTYP, type, 4)) p.PARINST = 0;
}

std::string nameColumns(std::string_view name) {
  std::string columns(name);
  columns.resize(10, ' ');
  return columns;
}

std::string typeColumns(std::string_view type) {
  std::string columns(type);
  columns.resize(4, ' ');
  return columns;
}

// ---- Definitions ----

Definition readDefinition(int IN, int IOUT, bool instances, std::string_view routine, Units& units) {
  Words record(IN, IOUT, units);
  Definition d;
  d.name = record.word().substr(0, 10);
  d.type = record.keyword().substr(0, 4);
  d.value = record.real();
  d.count = record.integer();
  if (!instances || record.keyword() != "INSTANCES") return d;
  d.NUMINST = record.integer();
  if (d.NUMINST < 1) {
    units.write(IOUT, "(/,1X,'*** ERROR: NUMINST SPECIFIED LESS THAN 1 FOR PARAMETER \"',A,'\"',/,"
                      "12X,'OF TYPE \"',A,'\" -- STOP EXECUTION (',A,')')"_f,
                nameColumns(d.name), typeColumns(d.type), routine);
    USTOP();
  }
  return d;
}

Parameter& defineParameter(const Definition& definition, std::string_view tooMany, int IOUT, Parameters& parameters,
                           Units& units) {
  Parameter* p = parameters.find(definition.name);
  if (p && !p->PARTYP.empty() && !parameters.PARCHECKED) {
    units.write(IOUT, "(' Duplicate parameter name: ',A)"_f, upper(definition.name));
    USTOP();
  }
  if (!p) {
    if (parameters.table.size() == Parameters::MXPAR) {
      units.write(IOUT, "(A)"_f, tooMany);
      USTOP();
    }
    p = &parameters.table.emplace_back();
    p->PARNAM = definition.name;
    p->B = definition.value;
  }
  p->PARTYP = definition.type;
  return *p;
}

void printValue(const Parameter& parameter, Real value, int IOUT, Units& units) {
  units.write(IOUT, "(1X,'Parameter value from package file is: ',1P,G13.5)"_f, value);
  if (parameter.B != value)
    units.write(IOUT, "(1X,'This value has been changed to:',7X,1P,G13.5,', as read from',/,"
                      "' the Sensitivity Process file')"_f, parameter.B);
}

void takeInstances(Parameter& parameter, int NUMINST, int IOUT, Parameters& parameters, Units& units) {
  const long names = static_cast<long>(parameters.instanceNames) + NUMINST;
  if (names > Parameters::MXINSTNAM) {
    units.write(IOUT, "(1X,'EXCEEDED THE MAXIMUM NUMBER OF INSTANCES:',/,1X,I5,' instances have been specified',/,"
                      "1X,'The maximum number of instances is',I5)"_f, names, Parameters::MXINSTNAM);
    USTOP();
  }
  parameters.instanceNames += NUMINST;
  parameter.NUMINST = NUMINST;
  parameter.INSTNAM.assign(static_cast<std::size_t>(NUMINST), "");
}

void UINSRP(Parameter& parameter, int instance, int ITERP, int IN, int IOUT, Units& units) {
  const std::string name = Words(IN, IOUT, units).word().substr(0, 10);
  const auto own = parameter.INSTNAM.begin() + (instance - 1);
  *own = name;
  if (ITERP == 1) units.write(IOUT, "(/,3X,'INSTANCE:  ',A)"_f, nameColumns(name));
  const auto earlier =
      std::find_if(parameter.INSTNAM.begin(), own, [&](const std::string& other) { return sameName(other, name); });
  if (earlier == own) return;
  units.write(IOUT, "(/,1X,'*** ERROR: \"',A,'\" IS A DUPLICATE INSTANCE NAME FOR THIS PARAMETER',/,"
                    "' -- STOP EXECUTION (UINSRP)')"_f, nameColumns(*earlier));
  USTOP();
}

// ---- Clusters of array parameters ----

namespace {

constexpr std::string_view tooManyParameters = " The number of parameters has exceeded the maximum";

// Gives the parameter the next `count` cluster records.
void takeClusters(Parameter& p, long count, const Definition& d, int IOUT, Parameters& parameters, Units& units) {
  const long last = parameters.PARCLUSTER.size() + count;
  if (d.count < 0) {
    units.write(IOUT, "(1X,'The number of clusters of parameter \"',A,'\" is below 0:',I6)"_f, d.name, d.count);
    USTOP();
  }
  p.first = parameters.PARCLUSTER.size() + 1;
  p.last = static_cast<int>(std::min<long>(last, std::numeric_limits<int>::max()));
  p.NUMINST = d.NUMINST;
  if (last > Parameters::MXCLUSTER) {
    int number = 1;
    while (&parameters.table[static_cast<std::size_t>(number) - 1] != &p) ++number;
    units.write(IOUT, "(1X,I5,' CLUSTERS WERE SPECIFIED, BUT THERE IS SPACE FOR ONLY',I5)"_f, last,
                Parameters::MXCLUSTER);
    units.writeFree(IOUT, number, d.count);
    units.write(IOUT, "(A)"_f, p.PARNAM);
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
    if (value.value_or(0) == 0) break;
    zones.push_back(*value);
  }
  return zones;
}

template <class T>
int numberOf(const std::string& name, const Numbered<Parameters::NamedArray<T>>& arrays) {
  for (int n = 1; n <= arrays.size(); ++n)
    if (sameName(arrays[n].name, name)) return n;
  return 0;
}

// Finds the arrays that a cluster names.
void findArrays(Cluster& c, const std::string& multiplier, const std::string& zone, int IOUT,
                const Parameters& parameters, Units& units) {
  if (!sameName(multiplier, "NONE")) {
    c.multiplier = numberOf(multiplier, parameters.MULTARRAY);
    if (c.multiplier == 0) {
      units.write(IOUT, "(' Multiplier array has not been defined')"_f);
      USTOP();
    }
  }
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
    units.write(IOUT, "(16X,'MULTIPLIER ARRAY: ',A,'    ZONE ARRAY: ',A)"_f, nameColumns(multiplier), nameColumns(zone));
  if (layers) checkLayer(c.layer, type, grid, IOUT, units);
  findArrays(c, multiplier, zone, IOUT, parameters, units);
  return c;
}

// Number of the hydrogeologic unit that a cluster names; 0 for an unknown one, so that the cluster applies nowhere.
int readUnit(Words& record, const std::string& type, int IOUT, std::span<const std::string> HGUNAM, Units& units) {
  if (type == "LVDA") return record.integerIfAny().value_or(0);
  const std::string name = record.word();
  if (type == "SYTP") return 1;
  const auto unit = std::find_if(HGUNAM.begin(), HGUNAM.end(), [&](const auto& u) { return sameName(u, name); });
  if (unit == HGUNAM.end()) return 0;
  const int number = static_cast<int>(unit - HGUNAM.begin()) + 1;
  units.write(IOUT, "('UNIT ',A,'CORRESPONDS TO UNIT NO. ',I5)"_f, nameColumns(*unit), number);
  return number;
}

}  // namespace

Parameter& UPARARRRP(int IN, int IOUT, const Grid& grid, bool layers, bool instances, int ITERP, Parameters& parameters,
                     Units& units) {
  const Definition d = readDefinition(IN, IOUT, instances, "UPARARRRP", units);
  Parameter& p = defineParameter(d, tooManyParameters, IOUT, parameters, units);
  if (ITERP == 1) {
    takeClusters(p, static_cast<long>(d.count) * std::max(d.NUMINST, 1), d, IOUT, parameters, units);
    units.write(IOUT, "(1X,/,1X,'PARAMETER NAME:',A,'   TYPE:',A,'   CLUSTERS:',I4)"_f, nameColumns(p.PARNAM),
                typeColumns(p.PARTYP), d.count);
    printValue(p, d.value, IOUT, units);
    if (d.NUMINST > 0) units.write(IOUT, "(3X,'NUMBER OF INSTANCES: ',I4)"_f, d.NUMINST);
    takeInstances(p, d.NUMINST, IOUT, parameters, units);
  }
  p.PARINST = 0;
  for (int instance = 1; instance <= p.instances(); ++instance) {
    if (p.NUMINST > 0) UINSRP(p, instance, ITERP, IN, IOUT, units);
    for (int n = 0; n < p.perInstance(); ++n) {
      if (ITERP == 1)
        parameters.PARCLUSTER[p.firstOf(instance) + n] =
            readCluster(layers, p.PARTYP, IN, IOUT, grid, parameters, units);
      else
        units.readLine(IN);
    }
  }
  return p;
}

Parameter& UPARHUFRP(int IN, int IOUT, std::span<const std::string> HGUNAM, int ITERP, Parameters& parameters,
                     Units& units) {
  Definition d = readDefinition(IN, IOUT, false, "UPARHUFRP", units);
  UPCASE(d.name);
  Parameter& p = defineParameter(d, tooManyParameters, IOUT, parameters, units);
  if (p.last < p.first) takeClusters(p, d.count, d, IOUT, parameters, units);

  units.write(IOUT, "(1X,/,1X,'PARAMETER NAME:',A,'   TYPE:',A,' UNITS:',I4)"_f, nameColumns(p.PARNAM),
              typeColumns(p.PARTYP), d.count);
  units.write(IOUT, "(1X,'The parameter value from the package file is:',1P,G13.5)"_f, d.value);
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

void GLO1BAS6CK(int IOUT, Parameters& parameters, Units& units) {
  const int NPARDEF = static_cast<int>(parameters.table.size());
  if (NPARDEF == 0) return;
  units.write(IOUT, "(/,1X,I4,A,' DEFINED IN ALL PACKAGES.',/,' (SPACE IS ALLOCATED FOR ',I4,' PARAMETERS.)')"_f, NPARDEF,
              NPARDEF == 1 ? " PARAMETER HAS BEEN" : " PARAMETERS HAVE BEEN", Parameters::MXPAR);

  bool missing = false;
  for (const Parameter& p : parameters.table) {
    if (p.PARINST != -99) continue;
    units.write(IOUT, "(/,' *** ERROR: PARAMETER \"',A,'\" IS LISTED IN THE SEN FILE BUT IS NOT DEFINED')"_f,
                nameColumns(p.PARNAM));
    missing = true;
  }
  if (missing) {
    units.write(IOUT, "(/,' -- STOP EXECUTION (GLO1BAS6CK)')"_f);
    USTOP();
  }
}

// ---- Activation in a stress period ----

Parameter* namedParameter(const std::string& name, std::string_view package, int IOUT, Parameters& parameters,
                          Units& units) {
  if (name.empty()) {
    units.writeFree(IOUT, " Blank parameter name in the ", package, " file.");
    USTOP();
  }
  return parameters.find(name);
}

namespace {

// Number of the instance that the next word of the record names.
int readInstance(const Parameter& p, Words& record, std::string_view package, int IOUT, Units& units) {
  const std::string name = record.word().substr(0, 10);
  if (name.empty()) {
    units.write(IOUT, "(/,1X,'Blank instance name in the ',A,' file for parameter ',A)"_f, package,
                nameColumns(p.PARNAM));
    USTOP();
  }
  units.write(IOUT, "(3X,'Instance:  ',A)"_f, nameColumns(name));
  for (int k = 1; k <= p.NUMINST; ++k)
    if (sameName(p.INSTNAM[static_cast<std::size_t>(k) - 1], name)) return k;
  units.write(IOUT, "(/,1X,'The ',A,' file specifies undefined instance \"',A,'\" for parameter ',A)"_f, package,
              nameColumns(upper(name)), nameColumns(p.PARNAM));
  USTOP();
}

}  // namespace

void activate(Parameter& parameter, Words& record, std::string_view type, std::string_view package,
              std::string_view routine, int IOUT, Units& units) {
  if (!sameName(parameter.PARTYP, type, 4)) {
    units.write(IOUT, "(1X,'Parameter type conflict:',/,1X,'Named parameter:',A,' was defined as type:',A,/,"
                      "1X,'However, this parameter is used in the ',A,' file, so it should be type:',A)"_f,
                nameColumns(parameter.PARNAM), typeColumns(parameter.PARTYP), package, type);
    USTOP();
  }
  const int instance = parameter.NUMINST > 0 ? readInstance(parameter, record, package, IOUT, units) : 1;
  if (parameter.PARINST > 0) {
    units.write(IOUT, "(/,1X,'*** ERROR: PARAMETER \"',A,'\" HAS ALREADY BEEN ACTIVATED THIS STRESS PERIOD',/,"
                      "' -- STOP EXECUTION (',A,')')"_f, nameColumns(parameter.PARNAM), routine);
    USTOP();
  }
  parameter.PARINST = instance;
}
