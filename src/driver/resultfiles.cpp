#include "driver/resultfiles.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "records/records.h"
#include "sen/sen.h"
#include "util/words.h"

namespace {

// Heads, for one: where output control sends them, and whether it does so in any time step.
struct Results {
  std::string what, ending;  // the ending of a file name
  int unit;
  std::string format;        // of text; all blank for binary records
  bool wanted, integers = false;

  Form form() const { return isBlank(format) ? Form::Binary : Form::Formatted; }
};

// Why a row of the grid can't be written with a format that the user gave; empty when it can.
template <class T>
std::string obstacle(const std::string& format, int NCOL) {
  const std::vector<T> row(static_cast<std::size_t>(NCOL));
  Pen pen;
  try {
    writeRecords(pen, *Format::fromUser(format), OutItems<std::span<const T>>(row));
    return "";
  } catch (const BadRecord& bad) {
    return bad.what;
  }
}

// A line of the name file that gives the results a file: the one that their unit has, when only its type is wrong, or one of
// their own.
std::string entryFor(const Results& r, Units& units) {
  const Form form = r.form(), other = form == Form::Binary ? Form::Formatted : Form::Binary;
  const bool keepsFile = units.obstacle(r.unit, other).empty();
  const int unit = keepsFile ? r.unit : units.firstFree(r.unit);
  const auto own = std::filesystem::path(units.path(units.LIST)).replace_extension(r.ending);
  std::string path = keepsFile ? units.path(r.unit) : own.string();
  if (path.find(' ') != path.npos) path = '\'' + path + '\'';
  return (form == Form::Binary ? "DATA(BINARY)  " : "DATA  ") + std::to_string(unit) + "  " + path + "  REPLACE";
}

// Results that won't be there when the run is over.
struct Faults {
  std::vector<std::string> texts;
  std::map<int, std::string> entries;  // by unit: what to add to the name file
};

void check(const Results& r, const Grid& grid, Faults& faults, Units& units) {
  if (r.unit <= 0) {
    if (r.wanted) units.warn(units.LIST, "('OUTPUT CONTROL SAVES ',A,', BUT NO UNIT IS GIVEN FOR THEM')"_f, r.what);
    return;
  }
  std::string why = units.obstacle(r.unit, r.form());
  const bool fits = why.empty();
  if (fits && r.form() == Form::Formatted)
    why = r.integers ? obstacle<int>(r.format, grid.NCOL) : obstacle<Real>(r.format, grid.NCOL);
  if (why.empty()) return;
  const std::string text = r.what + " CAN'T BE SAVED ON UNIT " + std::to_string(r.unit) + ": " + why;
  if (!r.wanted) return units.warn(units.LIST, "(A)"_f, text);
  faults.texts.push_back(text);
  if (!fits) faults.entries.emplace(r.unit, entryFor(r, units));
}

}  // namespace

void startResults(const OutputControl& oc, const Grid& grid, const Time& time, Units& units, const Sen* sen) {
  const SavedLater saved = savedLater(oc, time);
  Faults faults;
  check({"HEADS", ".heads", oc.HEADSAVEUNIT, oc.CHEDFM, saved.heads}, grid, faults, units);
  check({"DRAWDOWNS", ".drawdowns", oc.DDNSAVEUNIT, oc.DDNSAVEFMT, saved.drawdowns}, grid, faults, units);
  check({"IBOUND", ".ibound", oc.IBNDSAVEUNIT, oc.IBNDSAVEFMT, saved.status, true}, grid, faults, units);
  const auto checkFlows = [&](int CBUNIT) {
    check({"CELL-BY-CELL FLOWS", ".flows", CBUNIT, "", saved.flows}, grid, faults, units);
  };
  if (std::ranges::all_of(units.flowUnits, [](int CBUNIT) { return CBUNIT == 0; })) checkFlows(0);
  for (const int CBUNIT : units.flowUnits)
    if (CBUNIT > 0) checkFlows(CBUNIT);
  for (const auto& [unit, what] : units.resultUnits) check({what, ".results", unit, "", true}, grid, faults, units);
  if (sen && sen->computes() && !sen->estimates) {
    const bool always = sen->IPRINTS == 1;
    if (sen->ISENSU > 0)
      check({"SENSITIVITIES", ".sensitivities", sen->ISENSU, oc.CHEDFM, always || saved.heads}, grid, faults, units);
    if (sen->ISENPU > 0)
      check({"PRINTED SENSITIVITIES", ".sensitivities", sen->ISENPU, "(G12.4)", true}, grid, faults, units);
  }
  if (!faults.texts.empty()) {
    units.write(units.LIST, "()"_f);
    for (const std::string& text : faults.texts) units.write(units.LIST, "(1X,A)"_f, text);
    if (!faults.entries.empty()) units.write(units.LIST, "(' THE NAME FILE NEEDS:')"_f);
    for (const auto& [unit, entry] : faults.entries) units.write(units.LIST, "(1X,A)"_f, entry);
    USTOP();
  }
  units.replaceFiles();
  units.flush();
}
