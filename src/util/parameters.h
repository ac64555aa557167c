#pragma once
#include <deque>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "records/units.h"
#include "state/cells.h"
#include "state/grid.h"
#include "state/real.h"
#include "util/words.h"

// Named parameters: single values from which model input is built, so that a value can be changed (and later estimated)
// in one place. An array parameter adds B × multiplier array to the cells of its zones; a list parameter multiplies the
// entries of a block of cells.
struct Parameters {
  static constexpr int MXPAR = 500;         // parameters
  static constexpr int MXCLUSTER = 5000;    // cluster records
  static constexpr int MXINSTNAM = 1000;    // instance names

  struct Parameter {
    std::string PARNAM;  // as typed, at most 10 characters; compared without regard to case
    std::string PARTYP;  // upper case, at most 4 characters; empty until a package defines the parameter
    Real B = 0;
    int first = 0, last = -1;  // its cluster records, or its entries in the package's list; all instances together
    int NUMINST = 0;           // instances; 0 for a parameter that has none
    std::vector<std::string> INSTNAM;
    int PARINST = 0;  // 0 not in use, above 0 the instance in use in this stress period (1 without instances),
                      // -1 in use for the whole run, -99 named for sensitivities but not defined yet

    int instances() const { return NUMINST > 1 ? NUMINST : 1; }
    int perInstance() const { return (last - first + 1) / instances(); }
    int firstOf(int instance) const { return first + (instance - 1) * perInstance(); }  // instances from 1
  };
  // Where an array parameter applies.
  struct Cluster {
    int layer = 0;       // 0 for parameters of packages without layers
    int multiplier = 0;  // number in MULTARRAY, 0 for none
    int zone = 0;        // number in ZONEARRAY, 0 for all cells
    std::vector<int> zones;
  };
  template <class T>
  struct NamedArray {
    std::string name;
    std::vector<T> values;  // one per column and row
  };

  std::deque<Parameter> table;              // in order of definition; a reference to one stays good as it grows
  Numbered<Cluster> PARCLUSTER;
  int NMULT = 0, NZONE = 0;                 // numbers of the arrays below, which grow as they are read
  Numbered<NamedArray<Real>> MULTARRAY;     // multiplier arrays
  Numbered<NamedArray<int>> ZONEARRAY;      // zone arrays
  int instanceNames = 0;                    // instance names in use, of all parameters together
  bool PARCHECKED = false;                  // definitions are complete: meeting a name again is no duplicate

  Parameter* find(std::string_view name);   // nullptr when none has that name
  const Parameter* find(std::string_view name) const;
  bool hasType(std::string_view type) const;
  void deactivate(std::string_view type);   // at the start of a period's input: PARINST = 0
};

// Zone and multiplier arrays, read once and echoed to GLOBAL.
void SGLO1BAS6ZONEMULTAL(int ZONE, int MULT, Parameters& parameters, Units& units);                // their numbers
void SGLO1BAS6ZONEMULTRP(int ZONE, int MULT, const Grid& grid, Parameters& parameters, Units& units);  // the arrays

// Reads the definition of one array parameter; clusters begin with a layer number where `layers` is set. The caller
// checks the type of the parameter returned. ITERP is the pass of the run, from 1.
Parameters::Parameter& UPARARRRP(int IN, int IOUT, const Grid& grid, bool layers, bool instances, int ITERP,
                                 Parameters& parameters, Units& units);
// The same for parameters whose clusters name hydrogeologic units, numbered by their place in HGUNAM from 1.
Parameters::Parameter& UPARHUFRP(int IN, int IOUT, std::span<const std::string> HGUNAM, int ITERP,
                                 Parameters& parameters, Units& units);

// The optional "PARAMETER" record of an array package: returns the number of parameters; `line` is left holding the
// package's own first record.
int UPARARRCOUNT(int IN, int IOUT, std::string& line, Units& units);
void printParameterCount(int NP, int IOUT, Units& units);  // for packages that give it in a record of their own

// Adds B × multiplier array to the cells of A that the parameter's clusters name in the layer (0 for packages without
// layers); of a parameter with several instances, the clusters of the active one. Returns the number of additions.
long UPARARRADD(std::span<Real> A, const Parameters::Parameter& parameter, int layer, const Parameters& parameters);

// Builds the array of a layer (0 for packages without layers) from all parameters of a type.
void UPARARRSUB1(std::span<Real> A, int layer, std::string_view type, int IOUT, std::string_view LABEL, int CODE,
                 const Grid& grid, const Parameters& parameters, Units& units);

// Reads NUMPAR activation records and builds a stress array from the parameters they name. CODE is the print code, which
// the records may change.
void UPARARRSUB2(std::span<Real> A, int layer, int NUMPAR, int IN, int IOUT, std::string_view type,
                 std::string_view LABEL, std::string_view package, int& CODE, const Grid& grid, Parameters& parameters,
                 Units& units);

// Stops the run when an active cell of the layer is in no zone of any parameter of the type.
void UPARARRCK(const Cells<int>& IBOUND, int IOUT, int layer, const Grid& grid, std::string_view type,
               const Parameters& parameters, Units& units);

// Called once, after every package has defined its parameters.
void GLO1BAS6CK(int IOUT, Parameters& parameters, Units& units);

// ---- What the definitions of array and list parameters have in common ----

// The first record of a definition: name, type, value, count [INSTANCES NUMINST].
struct Definition {
  std::string name, type;
  Real value = 0;
  int count = 0;    // clusters or list entries, of each instance
  int NUMINST = 0;  // 0 without the word INSTANCES, which is ignored where a package has no instances
};
Definition readDefinition(int IN, int IOUT, bool instances, std::string_view routine, Units& units);

// Finds the parameter of that name, or makes it. One that had a value already keeps it; one that had a type already is
// defined twice, which stops the run. `tooMany` is the message when MXPAR others are defined.
Parameters::Parameter& defineParameter(const Definition& definition, std::string_view tooMany, int IOUT,
                                       Parameters& parameters, Units& units);

// The value in the package's file, and the one that takes its place when the parameter had one before.
void printValue(const Parameters::Parameter& parameter, Real value, int IOUT, Units& units);

// Gives a parameter its NUMINST instances; their names follow with UINSRP. More than MXINSTNAM names stop the run.
void takeInstances(Parameters::Parameter& parameter, int NUMINST, int IOUT, Parameters& parameters, Units& units);

// Reads the name of an instance (from 1), which stands before its clusters or entries.
void UINSRP(Parameters::Parameter& parameter, int instance, int ITERP, int IN, int IOUT, Units& units);

// ---- What their activation in a stress period has in common ----

// The parameter that an activation record names; nullptr when there is none. `package` is the word for it in messages.
Parameters::Parameter* namedParameter(const std::string& name, std::string_view package, int IOUT,
                                      Parameters& parameters, Units& units);

// Puts the parameter to use until the package deactivates its type: checks the type, reads the instance name from the
// record where the parameter has instances, sets PARINST.
void activate(Parameters::Parameter& parameter, Words& record, std::string_view type, std::string_view package,
              std::string_view routine, int IOUT, Units& units);

// A name or type in the listing fills the columns of its table: 10 for names, 4 for types.
std::string nameColumns(std::string_view name);
std::string typeColumns(std::string_view type);
