#pragma once
#include <cstddef>
#include <functional>
#include <iterator>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "records/units.h"
#include "state/budget.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/inflow.h"
#include "state/space.h"
#include "state/time.h"
#include "util/budgetrecords.h"
#include "util/lists.h"

// The engine of the list packages: it reads, activates, prints and budgets the entries of a list. What a package adds
// is a table of its texts, the fields of its entries, and the rule by which water flows.

// What a list package writes, and which of its fields are scaled. Some have no use for all of it.
struct ListTexts {
  std::string_view package;      // its word in messages
  std::string_view PARTYP;       // type of its parameters
  int ISCALE1 = 0, ISCALE2 = 0;  // fields that SFAC and a parameter's value multiply; 4 is the first one behind the cell
  std::size_t MXAUX = 0;         // auxiliary names that are kept
  std::string_view BUDNAM = "";  // its term in the budget; none for specified heads, whose flows the flow package finds
  std::string_view entry = "", rate = "";  // where flows are printed: what an entry is called, and its flow
  std::string_view MXACTNAME, maximum, auxiliary = "", noPrint = "";  // first record of the file
  std::string_view parameters, definedLABEL = "";                     // definitions: caption and column heading
  std::string_view reusing, tooMany, activeLABEL = "";                // stress periods
};

// What all list packages keep, whatever their entries are.
struct ListPackage {
  ListPackage(const ListTexts& texts, int IN, bool FREEFLAG) : texts(texts), IN(IN), FREEFLAG(FREEFLAG) {}

  const ListTexts& texts;
  int IN;                // unit of the package's file
  bool FREEFLAG;         // its records are in free form
  int MXACT = 0;         // entries in force at one time, at the most
  int CBUNIT = 0;        // cell-by-cell flows: above 0 the unit they are saved on, below 0 they are printed
  int NLISTPAR = 0;      // parameters
  int NPARENTRIES = 0;   // entries of all parameters together, at the most
  bool CBCALLOC = false; // later packages may ask for the flow of each entry
  bool NOPRINT = false;  // lists are not shown in the listing
  std::vector<std::string> AUXNAMES;  // upper case, at most 16 characters
  int NNONPAR = 0;       // entries in force that belong to no parameter; the next period can use them again
  std::vector<int> named;  // of the others, which stand behind them: the place of each among those of parameters

  int PARBEG() const { return MXACT + 1; }  // number of the first entry of a parameter
  int MXLIST() const { return MXACT + NPARENTRIES; }

  // The place among the entries of parameters from which entry n in force comes, when this parameter put it to use; else -1.
  int sourceOf(int n, const Parameters::Parameter& p) const {
    const int i = n - NNONPAR;
    if (p.PARTYP != texts.PARTYP || p.PARINST < 1 || i < 0 || i >= static_cast<int>(named.size())) return -1;
    const int source = named[static_cast<std::size_t>(i)], first = p.firstOf(p.PARINST) - PARBEG();
    return source >= first && source < first + p.perInstance() ? source : -1;
  }
};

// Entries, and beside them a value for each auxiliary name.
template <class Entry>
class Entries {
 public:
  void add(const Entry& entry, std::span<const Real> aux) {
    entries.push_back(entry);
    values.insert(values.end(), aux.begin(), aux.end());
    NAUX = aux.size();
  }
  void keep(int n) {  // the first n
    entries.resize(static_cast<std::size_t>(n));
    values.resize(static_cast<std::size_t>(n) * NAUX);
  }
  std::span<const Real> aux(int n) const {  // of entry n, from 0
    return std::span<const Real>(values).subspan(static_cast<std::size_t>(n) * NAUX, NAUX);
  }
  const std::vector<Real>& auxiliaries() const { return values; }  // of all entries
  Entry& operator[](int n) { return entries[static_cast<std::size_t>(n)]; }
  const Entry& operator[](int n) const { return entries[static_cast<std::size_t>(n)]; }
  int size() const { return static_cast<int>(entries.size()); }
  auto begin() { return entries.begin(); }
  auto end() { return entries.end(); }
  auto begin() const { return entries.begin(); }
  auto end() const { return entries.end(); }

 private:
  std::vector<Entry> entries;
  std::vector<Real> values;
  std::size_t NAUX = 0;
};

// The lists of a package. An entry has a cell, the package's values, a table of these in the order in which they are
// read. What flows into its cell is known by the function inflow(entry, h), and the side of the cell that this water passes by
// sideOf(entry, grid):
//
//   struct Drain {
//     int cell;
//     Real elevation, conductance;
//     static constexpr Real Drain::* VALUES[] = {&Drain::elevation, &Drain::conductance};
//   };
template <class Entry>
struct StressList : ListPackage {
  using ListPackage::ListPackage;
  Entries<Entry> active;   // in force in this stress period: NNONPAR of the period's own list, then those of parameters
  Entries<Entry> defined;  // those of all parameters, per unit of the parameter's value; the first has number PARBEG
};

// ---- First record of the file ----

// Reads it, and counts the numbers that the list takes: an entry has NFIXED besides the auxiliary ones and its flow.
void defineList(ListPackage& list, int NFIXED, Space& space, Units& units);

// The same in parts, for a package whose record has more to say.
void requireMaximum(const ListPackage& list, Units& units);               // stops the run when MXACT can't be one
void announceList(const ListPackage& list, Units& units);                 // MXACT and CBUNIT, once they are read
std::string readOptions(Words& record, ListPackage& list, Units& units);  // returns the first word that is no option
void countList(const ListPackage& list, int NVALUES, Space& space, Units& units);

// ---- Parameters ----

// Reads the definitions; `readEntries` reads the entries of one parameter or instance.
void defineParameters(const ListPackage& list, int ITERP, Parameters& parameters, Units& units,
                      const std::function<void(int count, bool print)>& readEntries);

// ---- Stress periods ----

// The first record of a period's input: how many entries follow (below 0: those of the last period stay in force), and
// how many parameters are put to use.
struct PeriodRecord { int ITMP = 0, NPACT = 0; };
PeriodRecord readPeriodRecord(ListPackage& list, Units& units);
void requireRoom(const ListPackage& list, int count, Units& units);  // stops the run when they are more than MXACT

template <class Entry>
void readEntries(const StressList<Entry>& list, Entries<Entry>& to, int count, std::string_view LABEL, int IOUT,
                 bool print, const Grid& grid, Units& units) {
  constexpr std::size_t own = std::size(Entry::VALUES);
  const ListForm form{LABEL, static_cast<int>(own), list.texts.ISCALE1, list.texts.ISCALE2, list.AUXNAMES};
  UREADLIST(count, form, list.FREEFLAG, list.IN, IOUT, print, grid, units, [&](int cell, std::span<const Real> values) {
    Entry entry{};
    entry.cell = cell;
    for (std::size_t i = 0; i < own; ++i) entry.*Entry::VALUES[i] = values[i];
    to.add(entry, values.subspan(own));
  });
}

template <class Entry>
void defineParameters(StressList<Entry>& list, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  defineParameters(list, ITERP, parameters, units, [&](int count, bool print) {
    readEntries(list, list.defined, count, list.texts.definedLABEL, units.GLOBAL, print, grid, units);
  });
}

template <class Entry>
void printEntry(const Entries<Entry>& entries, int n, const Grid& grid, Units& units) {
  std::vector<Real> values;
  for (const auto value : Entry::VALUES) values.push_back(entries[n].*value);
  values.insert(values.end(), entries.aux(n).begin(), entries.aux(n).end());
  printEntry(n + 1, grid.place(entries[n].cell), values, units.LIST, units);
}

// Puts the entries of a parameter behind those in force.
template <class Entry>
void putToUse(StressList<Entry>& list, const ActiveEntries& named, const Grid& grid, Units& units) {
  const ListTexts& texts = list.texts;
  if (!list.NOPRINT) printUnderlined(listHeading(texts.activeLABEL, list.AUXNAMES), units.LIST, units);
  for (int n = named.first - list.PARBEG(); n <= named.last - list.PARBEG(); ++n) {
    Entry entry = list.defined[n];
    for (int field = texts.ISCALE1; field <= texts.ISCALE2; ++field) entry.*Entry::VALUES[field - 4] *= named.B;
    list.active.add(entry, list.defined.aux(n));
    list.named.push_back(n);
    if (!list.NOPRINT) printEntry(list.active, list.active.size() - 1, grid, units);
  }
}

// The entries of the period that begins: read(count) reads its own, activate() puts those to use that the next record
// names.
template <class Entry, class Read, class Activate>
void readPeriod(StressList<Entry>& list, Parameters& parameters, Units& units, Read read, Activate activate) {
  const PeriodRecord record = readPeriodRecord(list, units);
  list.active.keep(record.ITMP < 0 ? list.NNONPAR : 0);
  list.named.clear();
  if (record.ITMP > 0) read(record.ITMP);
  parameters.deactivate(list.texts.PARTYP);
  for (int n = 0; n < record.NPACT; ++n) activate();
}

template <class Entry>
void readPeriod(StressList<Entry>& list, const Grid& grid, Parameters& parameters, Units& units) {
  const auto read = [&](int count) {
    readEntries(list, list.active, count, list.texts.activeLABEL, units.LIST, !list.NOPRINT, grid, units);
  };
  readPeriod(list, parameters, units, read, [&] {
    const ListTexts& texts = list.texts;
    putToUse(list, UPARLSTSUB(texts.PARTYP, texts.package, list.active.size(), list.MXACT, list.IN, units.LIST,
                              parameters, units), grid, units);
  });
}

// ---- Flows ----

template <class Entry>
void formulate(const StressList<Entry>& list, Flow& flow) {
  for (const Entry& e : list.active)
    if (flow.IBOUND[e.cell] > 0) addInflow(inflow(e, flow.HNEW[e.cell]), e.cell, flow);
}

void printFlowsHeading(std::string_view BUDNAM, const Time& time, Units& units);
void printFlow(const ListTexts& texts, int number, std::string_view LAYER, const Place& place, Real flow, Units& units);

// Without its flows as yet.
inline OutsideWater waterOf(const ListPackage& list) {
  return {list.texts.package, list.texts.BUDNAM, {}, list.AUXNAMES, {}, list.CBCALLOC, list.NOPRINT};
}
void printFlows(const ListTexts& texts, const OutsideWater& water, const Grid& grid, const Time& time, const Flow& flow,
                Units& units);

// Finds the flow of every entry and accounts for it: entry by entry, cell by cell, and as a term of the budget.
template <class Entry>
void accountFlows(const StressList<Entry>& list, const Grid& grid, const Time& time, const Flow& flow,
                  Budget& budget, Units& units) {
  OutsideWater water = waterOf(list);
  water.values = list.active.auxiliaries();
  for (const Entry& e : list.active) {
    const double h = flow.HNEW[e.cell];
    const Inflow Q = flow.IBOUND[e.cell] > 0 ? inflow(e, h) : Inflow{};
    const Real rate = Q.at(h);  // as it is saved
    water.flows.push_back({.cell = e.cell, .flow = rate, .slope = Q.slope, .side = sideOf(e, grid)});
  }
  const FlowOutput output(list.CBUNIT, budget.saving);
  if (output.print) printFlows(list.texts, water, grid, time, flow, units);
  if (output.saveList) saveList(water, list.CBUNIT, budget.saving.AUXSAVEFLAG, grid, time, units);
  if (output.saveArray && list.active.size() > 0) saveByCell(water, list.CBUNIT, grid, time, units);
  budget.add(std::move(water), time.DELT);
}

// ---- Sensitivities ----

// What the flows of a parameter's entries change with its value, heads being what they are: on the right-hand side of the
// sensitivity equation. The entries of a parameter are per unit of its value, and so are their flows.
template <class Entry>
void differentiate(const StressList<Entry>& list, const Parameters::Parameter& parameter, const Flow& flow,
                   Cells<double>& rightSide) {
  if (parameter.PARINST < 1) return;
  const int first = parameter.firstOf(parameter.PARINST) - list.PARBEG();
  for (int n = first; n < first + parameter.perInstance(); ++n) {
    const Entry& e = list.defined[n];
    const double h = flow.HNEW[e.cell];
    if (flow.IBOUND[e.cell] > 0) rightSide[e.cell] -= inflow(e, h).at(h);
  }
}
