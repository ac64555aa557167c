#pragma once
#include <algorithm>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "records/units.h"
#include "state/grid.h"
#include "state/real.h"
#include "util/parameters.h"
#include "util/words.h"

// Lists of cells in model input: one entry a line, with layer, row and column, the package's values, and a value for
// each of its auxiliary names.

// What a list looks like, in a file and in the listing. Fields count along the line: 1 layer, 2 row, 3 column, 4 the
// package's first value.
struct ListForm {
  std::string_view LABEL;  // column heading
  int values = 0;          // the package's values
  int ISCALE1 = 0, ISCALE2 = 0;  // first and last field that a scale factor multiplies
  std::span<const std::string> AUXNAMES;
};

// Reads NLIST entries, hands each to `store` (its package values first, the auxiliary ones behind them) and shows them
// on unit IOUT when `print` is set.
using StoreEntry = std::function<void(int cell, std::span<const Real> values)>;
void UREADLIST(int NLIST, const ListForm& form, bool FREEFLAG, int IN, int IOUT, bool print, const Grid& grid,
               Units& units, const StoreEntry& store);

// ---- What lists with a reader of their own use, too ----

// The lines of a block of entries. Its first line can send the reader elsewhere: EXTERNAL with a unit, OPEN/CLOSE with
// a file. The next one can hold the word SFAC and a factor for some of the values.
class ListLines {
 public:
  ListLines(int IN, int IOUT, bool print, Units& units);
  std::optional<Real> SFAC;
  Words next();  // the line of the next entry
  void warnIf(bool lacksNumbers);  // which are 0 then; once for the list
  void close();  // after the last one
  int unit;      // where they stand

 private:
  std::optional<Words> waiting;  // the first entry, when there was no SFAC line before it
  bool warned = false;
  int IOUT;
  Units& units;
};

void printScaling(Real SFAC, int field, int IOUT, Units& units);  // field as in ListForm
std::string listHeading(std::string_view LABEL, std::span<const std::string> AUXNAMES);  // nine blanks between the two
void printHeading(std::string_view heading, int IOUT, Units& units);     // behind a blank line
void printUnderlined(std::string_view heading, int IOUT, Units& units);  // at most 160 characters of it
void printEntry(int number, const Place& place, std::span<const Real> values, int IOUT, Units& units);
void requireInGrid(const Place& place, const Grid& grid, int IOUT, Units& units);

// ---- List parameters ----
//
// A package's list has MXACT entries for those in force in a stress period; the entries of its parameters have the
// numbers from MXACT + 1 on, parameter after parameter, instance after instance.

// The optional "PARAMETER" record of a list package: the number of its parameters and of all their entries. `line` is
// left holding the package's own first record.
struct ListCounts { int NP = 0, MXL = 0; };
ListCounts UPARLSTCOUNT(std::string& line, int IN, int IOUT, Units& units);

// Reads the definition of one list parameter and gives it the entries from LSTSUM on, which moves behind them. Its
// entries follow in the file, those of each instance behind a record that UINSRP reads. `type` is the type that the
// package's parameters must have, ITERP the pass of the run, from 1.
Parameters::Parameter& UPARLSTRP(std::string_view type, std::string_view package, int& LSTSUM, int MXLST, int ITERP,
                                 int IN, int IOUT, Parameters& parameters, Units& units);

// Reads one activation record. What it names is put to use for the stress period: entries first to last, with their
// scaled fields multiplied by B.
struct ActiveEntries { int first, last; Real B; };
ActiveEntries UPARLSTLOC(std::string_view type, std::string_view package, int IN, int IOUT, Parameters& parameters,
                         Units& units);
// The same for a package that adds them to the NLIST entries already in force, of at most MXACT. `routine` stands in
// messages.
ActiveEntries UPARLSTSUB(std::string_view type, std::string_view package, int NLIST, int MXACT, int IN, int IOUT,
                         Parameters& parameters, Units& units, std::string_view routine = "UPARLSTSUB");

// Cells can be no-flow cells that nobody meant to be: dry ones, and those without any conductance. A warning tells how many
// entries are in such cells, as lost(entry) says, and which is the first. `many` and `one` are what they are called.
template <class Entries, class Lost>
void warnOfLostWater(const Entries& entries, Lost lost, std::string_view many, std::string_view one, const Grid& grid,
                     Units& units) {
  const auto first = std::find_if(entries.begin(), entries.end(), lost);
  if (first == entries.end()) return;
  const Place p = grid.place(first->cell);
  units.warn(units.LIST, "('NUMBER OF ',A,' IN NO-FLOW OR DRY CELLS:',I6,'. THE FIRST IS ',A,I6,' IN LAYER',I4,', ROW',I6,"
                         "', COLUMN',I6)"_f,
             many, std::count_if(first, entries.end(), lost), one, first - entries.begin() + 1, p.layer, p.row, p.column);
}
