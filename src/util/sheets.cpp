/*
 * Prints the arrays of a time step through the functions of util/printers.h and saves them to a
 * file. The sign of the print code decides between strips and wrapped rows; a blank format decides
 * between binary records and text. The overloads of saveSheet share one template for the three
 * element types.
 */
#include "util/sheets.h"

#include <algorithm>

#include "util/printers.h"
#include "util/words.h"

namespace {

template <class T>
void save(const SheetFile& file, const Sheet& s, std::span<const T> values, const Time& time, Units& units) {
  if (isBlank(file.format)) {
    // Two writes: first the times, text and dimensions, then all values together.
    units.writeBinary(file.unit, time.KSTP, time.KPER, time.PERTIME, time.TOTIM, s.TEXT, s.columns, s.rows, s.number);
    units.writeBinary(file.unit, values);
    return;
  }
  if (file.label)
    units.write(file.unit, "(1X,2I5,1P,2E15.6,1X,A,3I6,1X,A)"_f, time.KSTP, time.KPER, time.PERTIME, time.TOTIM, s.TEXT,
                s.columns, s.rows, s.number, file.format);
  const auto columns = static_cast<std::size_t>(s.columns);
  const Format format = *Format::fromUser(file.format);
  // `row` is the index of a row's first value: 0, 3, 6 for three columns. Each row is a write of
  // its own, so values.size() has to be a multiple of s.columns.
  for (std::size_t row = 0; row < values.size(); row += columns)
    units.write(file.unit, format, values.subspan(row, columns));
}

}  // namespace

void printSheet(int code, const Sheet& s, std::span<const Real> values, const Time& time, Units& units) {
  printSheet(units.LIST, code, s, values, time, units);
}

void printSheet(int IOUT, int code, const Sheet& s, std::span<const Real> values, const Time& time, Units& units) {
  const auto print = code < 0 ? UPRINT2DSTRIP : UPRINT2DREAL;
  // The print functions take positive codes, so -3 becomes 3. The limit also keeps the negation of
  // the smallest int from overflowing.
  const int layout = code < 0 ? -std::max(code, -99) : code;  // beyond the last one they are all the same
  print(values, s.TEXT, time.KSTP, time.KPER, s.columns, s.rows, s.number, layout, IOUT, units);
}

void saveSheet(const SheetFile& file, const Sheet& sheet, std::span<const float> values, const Time& time, Units& units) {
  save(file, sheet, values, time, units);
}
void saveSheet(const SheetFile& file, const Sheet& sheet, std::span<const double> values, const Time& time, Units& units) {
  save(file, sheet, values, time, units);
}
void saveSheet(const SheetFile& file, const Sheet& sheet, std::span<const int> values, const Time& time, Units& units) {
  save(file, sheet, values, time, units);
}
