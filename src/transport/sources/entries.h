#pragma once
#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "transport/transport.h"

// What transport does with the entries of a package's list: it takes those in the subgrid as sources and sinks, and
// shows them in a table when a stress period begins.

struct EntryTexts {
  SoluteTerm term;

  std::string_view label;        // of an entry, in warnings about faces
  std::string_view noCONC = "";  // its package has no such auxiliary variable
  std::string_view noIFACE;
  std::optional<FormatText> unknown = {};      // so many sources need a concentration; none for drains
  std::optional<FormatText> intoAquifer = {};  // this drain gives water, which shouldn't be
  const Format& skipped;                       // so many are in cells where no solute can enter

  // The table. Further headings are for neither of the two variables, for concentrations, for faces, and for both.
  const Format& title;
  std::string_view columns;
  std::array<std::string_view, 4> further;
  std::array<std::size_t, 4> dashes;
  const Format& entry;        // number, layer, row, column; a text with the rest
  std::string_view gap = "";  // before the numbers that follow
  bool showsRate = false;     // rate and, with a concentration, mass
  const Format& face = "(I10)"_f;
};

inline bool isConcentration(const std::string& name) { return name == "CONCENTRATION" || name == "CONC"; }  // an auxiliary variable

class EntriesInSubgrid {
 public:
  // NAMES are those of the auxiliary variables. CONCENTRATION or CONC is that of the water that comes, IFACE the face
  // that the water passes.
  EntriesInSubgrid(const EntryTexts& texts, std::span<const std::string> NAMES, const Grid& grid, const Flow& flow,
                   Transport& transport, Units& units);

  void announceColumns() const;  // tells which variables are missing
  void take(int number, const OutsideFlow& entry, std::span<const Real> aux, bool print);  // numbers count from 1
  void finish() const;  // tells how many were left out, and stops the run where a concentration is missing

 private:
  void print(int number, const OutsideFlow& entry, std::span<const Real> aux);
  void placeOnFaces(int number, const OutsideFlow& entry, int n, double IFACE);

  const EntryTexts& texts;
  const Grid& grid;
  const Flow& flow;
  Transport& t;
  Units& units;
  int CONC = -1, IFACE = -1;  // numbers of the variables, below 0 for none
  bool titled = false;
  int skipped = 0, unknown = 0;
};
