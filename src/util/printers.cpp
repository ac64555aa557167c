/*
 * Writes two-dimensional arrays as tables, with numbered columns above and the row number before
 * each row. A print code picks a Layout, which UCOLNUMBERS uses for the heading and the print
 * functions for the rows, so both break at the same columns. Rows either wrap onto further lines
 * or, through printStrips, are cut into blocks of columns printed one below the other. Arrays are
 * stored row by row, and `part` cuts the wanted columns out of them.
 */
#include "util/printers.h"

#include <algorithm>

namespace {

// How a print code lays out an array: values on a line, blanks before and width of the columns in the heading, a row
// that wraps, and a row of a strip where that differs.
struct Layout {
  // These must agree with the formats: perLine is the number of values on a line, and width is the
  // field plus the blank before it, as in 1X,F7.1 with width 8. Otherwise the heading drifts away
  // from the columns.
  int perLine, spaces, width;
  const Format& row;
  const Format& strip;
  int stripSpaces;

  Layout(int perLine, int spaces, int width, const Format& row) : Layout(perLine, spaces, width, row, row, spaces) {}
  Layout(int perLine, int spaces, int width, const Format& row, const Format& strip, int stripSpaces)
      : perLine(perLine), spaces(spaces), width(width), row(row), strip(strip), stripSpaces(stripSpaces) {}
};

const Layout& realLayout(int CODE) {
  // The colon ends a row when its values run out, so a row that just fills its line leaves no
  // empty line behind it. Longer rows go on with the group in the last parentheses, which puts
  // blanks where the row number stood.
  static const Layout layouts[] = {
      {11, 0, 11, "(1X,I3,2X,1P,G10.3,10(1X,G10.3),:/(5X,11(1X,G10.3)))"_f},
      {9, 0, 14, "(1X,I3,2X,1P,G13.6,8(1X,G13.6),:/(5X,9(1X,G13.6)))"_f},
      {15, 3, 8, "(1X,I3,1X,15(1X,F7.1),:/(5X,15(1X,F7.1)))"_f},
      {15, 3, 8, "(1X,I3,1X,15(1X,F7.2),:/(5X,15(1X,F7.2)))"_f},
      {15, 3, 8, "(1X,I3,1X,15(1X,F7.3),:/(5X,15(1X,F7.3)))"_f},
      {15, 3, 8, "(1X,I3,1X,15(1X,F7.4),:/(5X,15(1X,F7.4)))"_f},
      {20, 3, 6, "(1X,I3,1X,20(1X,F5.0),:/(5X,20(1X,F5.0)))"_f},
      {20, 3, 6, "(1X,I3,1X,20(1X,F5.1),:/(5X,20(1X,F5.1)))"_f},
      {20, 3, 6, "(1X,I3,1X,20(1X,F5.2),:/(5X,20(1X,F5.2)))"_f},
      {20, 3, 6, "(1X,I3,1X,20(1X,F5.3),:/(5X,20(1X,F5.3)))"_f},
      {20, 3, 6, "(1X,I3,1X,20(1X,F5.4),:/(5X,20(1X,F5.4)))"_f},
      {10, 0, 12, "(1X,I3,2X,1P,G11.4,9(1X,G11.4),:/(5X,10(1X,G11.4)))"_f},
      {10, 3, 7, "(1X,I3,1X,10(1X,F6.0),:/(5X,10(1X,F6.0)))"_f},
      {10, 3, 7, "(1X,I3,1X,10(1X,F6.1),:/(5X,10(1X,F6.1)))"_f},
      {10, 3, 7, "(1X,I3,1X,10(1X,F6.2),:/(5X,10(1X,F6.2)))"_f},
      {10, 3, 7, "(1X,I3,1X,10(1X,F6.3),:/(5X,10(1X,F6.3)))"_f},
      {10, 3, 7, "(1X,I3,1X,10(1X,F6.4),:/(5X,10(1X,F6.4)))"_f},
      {10, 3, 7, "(1X,I3,1X,10(1X,F6.5),:/(5X,10(1X,F6.5)))"_f},
      {5, 0, 13, "(1X,I3,2X,1P,G12.5,4(1X,G12.5),:/(5X,5(1X,G12.5)))"_f, "(1X,I3,1X,1P,G12.5,4(1X,G12.5))"_f, 3},
      {6, 0, 12, "(1X,I3,2X,1P,G11.4,5(1X,G11.4),:/(5X,6(1X,G11.4)))"_f, "(1X,I3,1X,1P,G11.4,5(1X,G11.4))"_f, 3},
      {7, 0, 10, "(1X,I3,2X,1P,G9.2,6(1X,G9.2),:/(5X,7(1X,G9.2)))"_f, "(1X,I3,1X,1P,G9.2,6(1X,G9.2))"_f, 3},
  };
  // Codes 1 to 21 are the entries in order; any other code, 0 and negative ones included, gets the
  // layout of code 12.
  return layouts[CODE >= 1 && CODE <= 21 ? CODE - 1 : 11];
}

const Layout& integerLayout(int CODE) {
  static const Layout layouts[] = {
      {60, 4, 2, "(1X,I3,1X,60(1X,I1),:/(5X,60(1X,I1)))"_f},
      {40, 4, 3, "(1X,I3,1X,40(1X,I2),:/(5X,40(1X,I2)))"_f},
      {30, 4, 4, "(1X,I3,1X,30(1X,I3),:/(5X,30(1X,I3)))"_f},
      {25, 4, 5, "(1X,I3,1X,25(1X,I4),:/(5X,25(1X,I4)))"_f},
      {20, 4, 6, "(1X,I3,1X,20(1X,I5),:/(5X,20(1X,I5)))"_f},
      {10, 4, 12, "(1X,I3,1X,10(1X,I11),:/(5X,10(1X,I11)))"_f},
      {25, 4, 3, "(1X,I3,1X,25(1X,I2),:/(5X,25(1X,I2)))"_f},
      {15, 4, 5, "(1X,I3,1X,15(1X,I4),:/(5X,15(1X,I4)))"_f},
      {10, 4, 7, "(1X,I3,1X,10(1X,I6),:/(5X,10(1X,I6)))"_f},
  };
  // Codes outside 1 to 9 get the layout of code 6, whose fields are the widest.
  return layouts[CODE >= 1 && CODE <= 9 ? CODE - 1 : 5];
}

void title(std::string_view TEXT, int KSTP, int KPER, int ILAY, int IOUT, Units& units) {
  // The '1' in the first column is the Fortran carriage control for a new page. With ILAY 0
  // neither branch writes anything.
  if (ILAY > 0)
    units.write(IOUT, "('1',/,2X,A,' IN LAYER ',I3,' AT END OF TIME STEP ',I3,' IN STRESS PERIOD ',I4,/,2X,75('-'))"_f,
                TEXT, ILAY, KSTP, KPER);
  if (ILAY < 0)
    units.write(IOUT, "('1',/,1X,A,' FOR CROSS SECTION AT END OF TIME STEP',I3,' IN STRESS PERIOD ',I4,/,1X,79('-'))"_f,
                TEXT, KSTP, KPER);
}

// Columns `from` to `to` of a row, all counted from 1.
template <class T>
std::span<const T> part(std::span<const T> array, int NCOL, int row, int from, int to) {
  // With NCOL 10, row 3 and columns 6 to 8, the row starts at index 20 and the part at 20 + 6 - 1
  // = 25, with 3 values. `from` must be at least 1 and `to` no less than `from`.
  const std::size_t start = static_cast<std::size_t>(row - 1) * static_cast<std::size_t>(NCOL);
  return array.subspan(start + static_cast<std::size_t>(from) - 1, static_cast<std::size_t>(to - from) + 1);
}

}  // namespace

void UPRINT2DREAL(std::span<const Real> A, std::string_view TEXT, int KSTP, int KPER, int NCOL, int NROW, int ILAY,
                  int CODE, int IOUT, Units& units) {
  const Layout& layout = realLayout(CODE);
  title(TEXT, KSTP, KPER, ILAY, IOUT, units);
  // The heading wraps as the rows do: 25 columns with 11 on a line take three heading lines, and
  // each row takes three lines as well.
  UCOLNUMBERS(1, NCOL, layout.spaces, layout.perLine, layout.width, IOUT, units);
  for (int i = 1; i <= NROW; ++i) units.write(IOUT, layout.row, i, part(A, NCOL, i, 1, NCOL));
}

void UPRINT2DSTRIP(std::span<const Real> A, std::string_view TEXT, int KSTP, int KPER, int NCOL, int NROW, int ILAY,
                   int CODE, int IOUT, Units& units) {
  printStrips(A, [&] { title(TEXT, KSTP, KPER, ILAY, IOUT, units); }, NCOL, NROW, CODE, IOUT, units);
}

void printStrips(std::span<const Real> A, const std::function<void()>& title, int NCOL, int NROW, int CODE, int IOUT,
                 Units& units) {
  // CODE has to be positive here to choose a layout; the sign that asks for strips is taken off in
  // printSheet.
  const Layout& layout = realLayout(CODE);
  // With 25 columns and 11 on a line the strips are columns 1 to 11, 12 to 22 and 23 to 25. No
  // strip is longer than perLine, so its rows never wrap.
  for (int from = 1; from <= NCOL; from += layout.perLine) {
    const int to = std::min(from + layout.perLine - 1, NCOL);
    title();
    UCOLNUMBERS(from, to, layout.stripSpaces, layout.perLine, layout.width, IOUT, units);
    for (int i = 1; i <= NROW; ++i) units.write(IOUT, layout.strip, i, part(A, NCOL, i, from, to));
  }
}

void UPRINT2DINT(std::span<const int> IA, int NCOL, int NROW, int CODE, int IOUT, Units& units) {
  const Layout& layout = integerLayout(CODE);
  UCOLNUMBERS(1, NCOL, layout.spaces, layout.perLine, layout.width, IOUT, units);
  for (int i = 1; i <= NROW; ++i) units.write(IOUT, layout.row, i, part(IA, NCOL, i, 1, NCOL));
}

void printConstant(double value, std::string_view LABEL, int LAYERCODE, int IOUT, Units& units) {
  units.write(IOUT, "(1X,/,1X,A,' =',1P,G14.6,A)"_f, LABEL, value, forLayer(LAYERCODE));
}

bool uniform(std::span<const Real> A) {
  // Compares exactly, without a tolerance. A NaN makes the result false even if all values are
  // NaN, since it doesn't equal itself.
  return std::all_of(A.begin(), A.end(), [&](Real a) { return a == A[0]; });
}

void printCalculated(std::span<const Real> A, std::string_view LABEL, int LAYERCODE, int CODE, int NCOL, int NROW,
                     int IOUT, Units& units) {
  if (uniform(A)) return printConstant(A[0], LABEL, LAYERCODE, IOUT, units);
  units.write(IOUT, "(1X,/,/,11X,A,A)"_f, LABEL, forLayer(LAYERCODE));
  // ILAY 0 suppresses the title, so the two zeros for time step and stress period are never
  // printed; the label line above stands in for it.
  if (CODE >= 0) UPRINT2DREAL(A, LABEL, 0, 0, NCOL, NROW, 0, CODE, IOUT, units);
}

std::string forLayer(int LAYERCODE) {
  if (LAYERCODE > 0) return formatText("(' FOR LAYER',I4)"_f, LAYERCODE);
  return LAYERCODE < 0 ? " FOR CROSS SECTION" : "";
}

// Each number stands over its column. Numbers too long for the width cover the ones before them.
void UCOLNUMBERS(int FIRST, int LAST, int SPACES, int PERLINE, int WIDTH, int IOUT, Units& units) {
  constexpr int widest = 130;
  units.write(IOUT, "(1X)"_f);
  // Width of the longest heading line, not of the whole array: columns beyond PERLINE go onto
  // further lines.
  const int lineWidth = SPACES + WIDTH * std::min(LAST - FIRST + 1, PERLINE);
  // A wider heading loses its numbers and keeps only the dots, cut to 130. The layouts above stay
  // within the limit; the widest, integer code 4, takes 4 + 25 × 5 = 129.
  if (lineWidth <= widest)
    for (int from = FIRST; from <= LAST; from += PERLINE) {
      std::string line(static_cast<std::size_t>(SPACES), ' ');
      for (int column = from; column <= std::min(from + PERLINE - 1, LAST); ++column) {
        // Makes room for one column, then writes the number flush right over the end of the line.
        // With WIDTH 2, column 100 needs three places and covers the last digit of 99.
        line.append(static_cast<std::size_t>(WIDTH), ' ');
        const std::string number = std::to_string(column);
        // Keeps the copy inside the line when the number has more digits than the line has
        // characters so far; its last digits are the ones shown.
        const std::size_t shown = std::min(number.size(), line.size());
        std::copy(number.end() - shown, number.end(), line.end() - shown);
      }
      units.write(IOUT, "(1X,A)"_f, line);
    }
  units.write(IOUT, "(1X,A)"_f, std::string(static_cast<std::size_t>(std::min(lineWidth, widest)), '.'));
}
