/*
 * Keeps the table of named parameters: entering definitions, checking the finished table, and
 * putting parameters to use in a stress period. A definition goes through readDefinition and
 * defineParameter, then takeInstances and one UINSRP for each instance where there are any.
 * GLO1BAS6CK closes this phase by setting PARCHECKED, which changes how defineParameter treats a
 * known name. In a stress period deactivate has to come first, then namedParameter and activate,
 * which leave the chosen instance in PARINST. Errors in the input are written to unit IOUT and end
 * the run through USTOP.
 */
#include "util/parameters.h"

#include <algorithm>

using Parameter = Parameters::Parameter;

// Goes through the table in order and compares 10 characters, so names that differ only from the
// 11th on are one parameter.
Parameter* Parameters::find(std::string_view name) {
  for (Parameter& p : table)
    if (sameName(p.PARNAM, name)) return &p;
  return nullptr;
}

const Parameter* Parameters::find(std::string_view name) const { return const_cast<Parameters*>(this)->find(name); }

bool Parameters::hasType(std::string_view type) const {
  return std::any_of(table.begin(), table.end(), [&](const Parameter& p) { return sameName(p.PARTYP, type, 4); });
}

// Clears -1 as well as instance numbers. Without this call activate would find PARINST still above
// 0 from the period before and stop the run.
void Parameters::deactivate(std::string_view type) {
  for (Parameter& p : table)
    if (sameName(p.PARTYP, type, 4)) p.PARINST = 0;
}

// ---- Definitions ----

Definition readDefinition(int IN, int IOUT, bool instances, std::string_view routine, Units& units) {
  Words record(IN, IOUT, units);
  Definition d;
  d.name = record.word().substr(0, 10);
  d.type = record.keyword().substr(0, 4);
  d.value = record.real();
  d.count = record.integer();
  // `instances` is tested first, so for a package without instances the word behind the count
  // isn't read at all.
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
  // An entry without a type got its name and value from elsewhere, so it is completed here, not
  // refused. Once PARCHECKED is set an entry with a type passes too: its type is replaced and its
  // B stays.
  if (p && !p->PARTYP.empty() && !parameters.PARCHECKED) {
    units.write(IOUT, "(' Duplicate parameter name: ',A)"_f, upper(definition.name));
    USTOP();
  }
  if (!p) {
    // Tested before the entry is added, so the table never grows past MXPAR here; a known name
    // needs no room and passes even when the table is full.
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
  // Exact comparison is enough: defineParameter copies the package's value into a new entry
  // unchanged, so a difference means that B was there before.
  if (parameter.B != value)
    units.write(IOUT, "(1X,'This value has been changed to:',7X,1P,G13.5,', as read from',/,"
                      "' the Sensitivity Process file')"_f, parameter.B);
}

void takeInstances(Parameter& parameter, int NUMINST, int IOUT, Parameters& parameters, Units& units) {
  long names = NUMINST;
  // The parameter's own old count is left out because the new one replaces it. With 990 names held
  // by others, 10 more give 1000 and pass, while 11 give 1001 and stop the run.
  for (const Parameter& p : parameters.table)
    if (&p != &parameter) names += p.NUMINST;
  if (names > Parameters::MXINSTNAM) {
    units.write(IOUT, "(1X,'EXCEEDED THE MAXIMUM NUMBER OF INSTANCES:',/,1X,I5,' instances have been specified',/,"
                      "1X,'The maximum number of instances is',I5)"_f, names, Parameters::MXINSTNAM);
    USTOP();
  }
  parameter.NUMINST = NUMINST;
  parameter.INSTNAM.assign(static_cast<std::size_t>(NUMINST), "");
}

void UINSRP(Parameter& parameter, int instance, int ITERP, int IN, int IOUT, Units& units) {
  const std::string name = Words(IN, IOUT, units).word().substr(0, 10);
  // INSTNAM must have been sized by takeInstances, and `instance` must lie between 1 and NUMINST.
  const auto own = parameter.INSTNAM.begin() + (instance - 1);
  *own = name;
  if (ITERP == 1) units.write(IOUT, "(/,3X,'INSTANCE:  ',A)"_f, nameColumns(name));
  // Searches only the names before this one, for instance 3 those of 1 and 2. Getting `own` back,
  // the end of that range, means that none matched. Two blank names count as duplicates.
  const auto earlier =
      std::find_if(parameter.INSTNAM.begin(), own, [&](const std::string& other) { return sameName(other, name); });
  if (earlier == own) return;
  units.write(IOUT, "(/,1X,'*** ERROR: \"',A,'\" IS A DUPLICATE INSTANCE NAME FOR THIS PARAMETER',/,"
                    "' -- STOP EXECUTION (UINSRP)')"_f, nameColumns(*earlier));
  USTOP();
}

void GLO1BAS6CK(int IOUT, bool allUsed, Parameters& parameters, Units& units) {
  // Set before the return for an empty table, so that the definitions count as complete in that
  // case too.
  parameters.PARCHECKED = true;
  const int NPARDEF = static_cast<int>(parameters.table.size());
  if (NPARDEF == 0) return;
  units.write(IOUT, "(/,1X,I4,A,' DEFINED IN ALL PACKAGES.',/,' (SPACE IS ALLOCATED FOR ',I4,' PARAMETERS.)')"_f,
              NPARDEF, NPARDEF == 1 ? " PARAMETER HAS BEEN" : " PARAMETERS HAVE BEEN", Parameters::MXPAR);

  // The stop waits until the loop is through, so that one run lists every missing parameter.
  bool missing = false;
  for (const Parameter& p : parameters.table) {
    if (!allUsed || p.PARINST != -99) continue;
    units.write(IOUT, "(/,' *** ERROR: PARAMETER \"',A,'\" IS LISTED IN THE SEN FILE BUT IS NOT DEFINED')"_f,
                nameColumns(p.PARNAM));
    missing = true;
  }
  if (missing) {
    units.write(IOUT, "(/,' -- STOP EXECUTION (GLO1BAS6CK)')"_f);
    units.forgetLastRead();  // it is no fault of the package that was read last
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
  // An unknown name is no error here; the caller has to deal with nullptr.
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
  // The instance name is taken from the record before the test for double activation. A parameter
  // without instances gets 1, for which firstOf gives `first`.
  const int instance = parameter.NUMINST > 0 ? readInstance(parameter, record, package, IOUT, units) : 1;
  if (parameter.PARINST > 0) {
    units.write(IOUT, "(/,1X,'*** ERROR: PARAMETER \"',A,'\" HAS ALREADY BEEN ACTIVATED THIS STRESS PERIOD',/,"
                      "' -- STOP EXECUTION (',A,')')"_f, nameColumns(parameter.PARNAM), routine);
    USTOP();
  }
  // From here on firstOf finds the block in use: with `first` 11, `last` 40 and 3 instances, each
  // has 10 entries and instance 2 starts at 11 + 1 × 10 = 21.
  parameter.PARINST = instance;
}
