#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "records/units.h"
#include "state/grid.h"
#include "state/time.h"
#include "util/sheets.h"

// How an array is printed, and where it is saved.
struct ArrayFormat {
  int code = 0, unit = 0;
  bool told = false;  // that no unit is given
  void show(const Sheet& sheet, std::span<const Real> values, bool print, bool save, const Time& time, Units& units);
};

// Which arrays a subsidence package prints and saves, and in which time steps. Its records name spans of periods and steps;
// later ones prevail, flag by flag.
class ArrayOutputs {
 public:
  ArrayOutputs() = default;
  ArrayOutputs(const Time& time, int arrays, int flags);

  // The print code and the unit for saving of every array; `labels` has two texts for each of them, of which the second one
  // says "UNIT FOR SAVING ... IS".
  void readFormats(int IN, std::span<const std::string_view> labels, Units& units);
  void readRecords(int count, int IN, const Time& time, Units& units);  // per1 per2 step1 step2, then the flags

  bool wants(int flag, const Time& time) const;  // flags from 1
  // Array m has the flags 2m − 1 for printing and 2m for saving.
  bool prints(int m, const Time& time) const { return wants(2 * m - 1, time); }
  bool saves(int m, const Time& time) const { return wants(2 * m, time); }
  bool shows(int m, const Time& time) const { return prints(m, time) || saves(m, time); }

  // Shows a layer of array m, or what else has a number there: that is saved with it.
  void show(int m, std::string_view TEXT, int layer, int number, std::span<const Real> values, const Grid& grid,
            const Time& time, Units& units);

 private:
  struct Format : ArrayFormat { std::string what; };
  std::size_t column(int KPER, int KSTP) const { return static_cast<std::size_t>(STEPBASE[KPER] + KSTP - 1); }
  std::vector<Format> formats;               // by array
  Numbered<int> STEPBASE;                    // by period: time steps of all periods before it
  std::size_t flags = 0;
  std::vector<char> wanted;                  // by time step of the run, then by flag
};
