#include "driver/resultfiles.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "records/records.h"
#include "sen/sen.h"
#include "util/words.h"

namespace {

// Heads, for one: where they go, and whether they do so in any time step.
struct Results {
  std::string what, ending;  // the ending of a file name
  int unit;
  Form form;
  bool wanted;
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

// Why the results of a layer can't be written with their format; empty when they can.
std::string obstacle(const std::string& format, const Grid& grid, bool integers) {
  if (isBlank(format)) return "";
  return integers ? obstacle<int>(format, grid.NCOL) : obstacle<Real>(format, grid.NCOL);
}

// Results that won't be there when the run is over.
struct Faults {
  std::vector<std::string> texts;
  std::map<int, std::string> entries;  // by unit: what to add to the name file
  std::set<int> units;                 // that these lines open
  std::set<std::string> paths;
};

// A line of the name file that gives the results a file: the one that their unit has, when only its type is wrong, or one of
// their own.
std::string entryFor(const Results& r, Faults& faults, Units& units) {
  const Form other = r.form == Form::Binary ? Form::Formatted : Form::Binary;
  int unit = r.unit;
  std::filesystem::path path = units.path(r.unit);
  if (!units.obstacle(r.unit, other).empty()) {
    while ((unit = units.firstFree(unit)), faults.units.contains(unit)) ++unit;
    path = std::filesystem::path(units.path(units.LIST)).replace_extension(r.ending);
    if (units.unitOf(path.string()) != 0 || faults.paths.contains(path.string()))
      path.replace_filename(path.stem().string() + '-' + std::to_string(unit) + r.ending);
  }
  faults.units.insert(unit);
  faults.paths.insert(path.string());
  const std::string name = path.string();
  return (r.form == Form::Binary ? "DATA(BINARY)  " : "DATA  ") + std::to_string(unit) + "  " +
         (name.find(' ') == name.npos ? name : '\'' + name + '\'') + "  REPLACE";
}

// `why` is in the way of results that have a file.
void check(const Results& r, std::string why, Faults& faults, Units& units) {
  if (r.unit <= 0) {
    if (r.wanted) units.warn(units.LIST, "('OUTPUT CONTROL SAVES ',A,', BUT NO UNIT IS GIVEN FOR THEM')"_f, r.what);
    return;
  }
  const std::string missing = units.obstacle(r.unit, r.form);
  if (!missing.empty()) why = missing;
  if (why.empty()) return;
  const std::string text = r.what + " CAN'T BE SAVED ON UNIT " + std::to_string(r.unit) + ": " + why;
  if (!r.wanted) return units.warn(units.LIST, "(A)"_f, text);
  faults.texts.push_back(text);
  if (!missing.empty()) faults.entries.emplace(r.unit, entryFor(r, faults, units));
}

}  // namespace

void requireResultFiles(const OutputControl& oc, const Grid& grid, const Time& time, Units& units, const Sen* sen) {
  const SavedLater saved = savedLater(oc, time);
  Faults faults;
  const auto checkLayers = [&](const char* what, const char* ending, int unit, const std::string& format, bool wanted,
                               bool integers = false) {
    const Form form = isBlank(format) ? Form::Binary : Form::Formatted;
    check({what, ending, unit, form, wanted}, obstacle(format, grid, integers), faults, units);
  };
  checkLayers("HEADS", ".heads", oc.HEADSAVEUNIT, oc.CHEDFM, saved.heads);
  checkLayers("DRAWDOWNS", ".drawdowns", oc.DDNSAVEUNIT, oc.DDNSAVEFMT, saved.drawdowns);
  checkLayers("IBOUND", ".ibound", oc.IBNDSAVEUNIT, oc.IBNDSAVEFMT, saved.status, true);
  const auto checkFlows = [&](int CBUNIT) {
    check({"CELL-BY-CELL FLOWS", ".flows", CBUNIT, Form::Binary, saved.flows}, "", faults, units);
  };
  if (std::ranges::all_of(units.flowUnits, [](int CBUNIT) { return CBUNIT == 0; })) checkFlows(0);
  for (const int CBUNIT : units.flowUnits)
    if (CBUNIT > 0) checkFlows(CBUNIT);
  if (sen && sen->computes() && !sen->estimates) {
    const bool always = sen->IPRINTS == 1;
    if (sen->ISENSU > 0)
      checkLayers("SENSITIVITIES", ".sensitivities", sen->ISENSU, oc.CHEDFM, always || saved.heads);
    if (sen->ISENPU > 0)
      check({"PRINTED SENSITIVITIES", ".sensitivities", sen->ISENPU, Form::Formatted, true}, "", faults, units);
  }
  for (const auto& [unit, results] : units.resultUnits) {
    const Form form = results.form.value_or(isBlank(oc.CHEDFM) ? Form::Binary : Form::Formatted);
    check({results.what, form == Form::Binary ? ".results" : ".txt", unit, form, !results.withFlows || saved.flows}, "", faults,
          units);
  }
  if (!faults.texts.empty()) {
    units.write(units.LIST, "()"_f);
    for (const std::string& text : faults.texts) units.write(units.LIST, "(1X,A)"_f, text);
    if (!faults.entries.empty()) units.write(units.LIST, "(' THE NAME FILE NEEDS:')"_f);
    for (const auto& [unit, entry] : faults.entries) units.write(units.LIST, "(1X,A)"_f, entry);
    USTOP();
  }
  units.flush(units.LIST);
}
