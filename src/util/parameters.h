#pragma once
#include <deque>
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
  bool PARCHECKED = false;                  // definitions are complete: meeting a name again is no duplicate

  Parameter* find(std::string_view name);   // nullptr when none has that name
  const Parameter* find(std::string_view name) const;
  bool hasType(std::string_view type) const;
  void deactivate(std::string_view type);   // at the start of a period's input: PARINST = 0
};

// Called once, after every package has defined its parameters. allUsed: those that the SEN file lists must be among them.
void GLO1BAS6CK(int IOUT, bool allUsed, Parameters& parameters, Units& units);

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
inline std::string nameColumns(std::string_view name) { return padded(name, 10); }
inline std::string typeColumns(std::string_view type) { return padded(type, 4); }
