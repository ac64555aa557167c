#pragma once
#include <span>
#include <string_view>

#include "records/units.h"
#include "state/real.h"
#include "state/time.h"

// Where the arrays of a time step are saved, such as heads: as binary records, or as text.
struct SheetFile {
  int unit;                 // 0 for none
  std::string_view format;  // of saved text; all blank for binary records
  bool label = true;        // a line before each array of saved text
};

// An array of columns and rows: a layer, a whole section (number −1), or what else has a number. TEXT has 16 characters.
struct Sheet {
  std::string_view TEXT;
  int columns, rows, number;
};

// Shows one in the listing, or in another file; a print code below 0 chooses strips.
void printSheet(int IOUT, int code, const Sheet& sheet, std::span<const Real> values, const Time& time, Units& units);
void printSheet(int code, const Sheet& sheet, std::span<const Real> values, const Time& time, Units& units);

void saveSheet(const SheetFile& file, const Sheet& sheet, std::span<const float> values, const Time& time, Units& units);
void saveSheet(const SheetFile& file, const Sheet& sheet, std::span<const double> values, const Time& time, Units& units);
void saveSheet(const SheetFile& file, const Sheet& sheet, std::span<const int> values, const Time& time, Units& units);
