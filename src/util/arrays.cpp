#include "util/arrays.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <optional>
#include <string>
#include <type_traits>

#include "util/printers.h"
#include "util/words.h"

namespace {

// What the control record of an array says.
template <class T>
struct Control {
  int unit = 0;                  // where the values are; 0 a constant, below 0 binary records
  T multiplier = 0;              // or the constant itself
  std::string format;            // 20 characters
  int CODE = 0;                  // print code
  std::optional<Format> layout;  // of formatted values; none for free format
  bool opened = false;           // the file is to be closed after the array
};

[[noreturn]] void refuse(std::string_view line, std::string_view wanted, std::string_view LABEL, int LAYERCODE,
                         int IOUT, Units& units) {
  units.write(IOUT, "(1X,/,1X,'ERROR READING ARRAY CONTROL RECORD FOR ',A,A,':')"_f, LABEL,
              forLayer(std::max(LAYERCODE, 0)));
  units.write(IOUT, "(1X,A,/,1X,A,' IS WANTED')"_f, line, wanted);
  USTOP();
}

// "BOUNDARY ARRAY FOR LAYER 3"
std::string nameOf(std::string_view LABEL, int LAYERCODE) {
  std::string name(LABEL.substr(std::min(LABEL.find_first_not_of(' '), LABEL.size())));
  name.resize(name.find_last_not_of(' ') + 1);
  return name + (LAYERCODE > 0 ? " FOR LAYER " + std::to_string(LAYERCODE) : forLayer(LAYERCODE));
}

// Old files can mean it.
void warnOfZero(const char* what, std::string_view LABEL, int LAYERCODE, int IOUT, Units& units) {
  units.warn(IOUT, "(A,A,': ',A,' IS 0')"_f, units.lastRead(), what, nameOf(LABEL, LAYERCODE));
}

// "0,8" is a list that begins with 0. Where there is but one number, it has a decimal comma.
void warnOfComma(const Words& record, std::string_view LABEL, int LAYERCODE, int IOUT, Units& units) {
  const std::string_view text = record.text();
  const auto comma = static_cast<std::size_t>(record.column()) - 2;  // the separator behind the number
  if (text[comma] != ',' || text[comma + 1] < '0' || text[comma + 1] > '9') return;
  const std::size_t number = text.find_last_of(" ,\t", comma - 1) + 1;
  units.warn(IOUT, "(A,': ',A,' IS ',A,'. A DECIMAL POINT IS WANTED, NO COMMA')"_f, units.lastRead(),
             nameOf(LABEL, LAYERCODE), text.substr(number, comma - number));
}

bool isPlace(std::string_view word) { return word == "INTERNAL" || word == "EXTERNAL" || word == "OPEN/CLOSE"; }

template <class T>
T number(Words& record) {
  if constexpr (std::is_same_v<T, int>) return record.integer();
  else return record.real();
}

// Reads the record and opens the file that it names. "(BINARY)" means something only where `binary` is set.
template <class T>
Control<T> readControl(std::string_view LABEL, int LAYERCODE, bool binary, int IN, int IOUT, Units& units) {
  Control<T> c;
  Words record(IN, IOUT, units);
  const std::string place = record.keyword();
  std::string file;
  if (place == "CONSTANT") {
    if (record.ended()) warnOfZero(" HAS NO VALUE BEHIND CONSTANT", LABEL, LAYERCODE, IOUT, units);
    c.multiplier = number<T>(record);
    warnOfComma(record, LABEL, LAYERCODE, IOUT, units);
    return c;
  }
  if (isPlace(place)) {
    if (place == "INTERNAL") c.unit = IN;
    if (place == "EXTERNAL") c.unit = std::max(record.integer(), -std::numeric_limits<int>::max());
    if (place == "OPEN/CLOSE") {
      c.opened = true;
      c.unit = Units::NAMEUNIT;
      file = record.word();
      units.write(IOUT, "(1X,/,1X,'OPENING FILE ON UNIT ',I4,':',/,1X,A)"_f, Units::NAMEUNIT, file);
    }
    c.multiplier = number<T>(record);
    if (c.unit == 0) return c;
    c.format = padded(record.keyword(), 20);
    binary = binary && c.format.starts_with("(BINARY) ");
    if (c.opened) units.open(Units::NAMEUNIT, file, binary ? Form::Binary : Form::Formatted, Status::Old, Action::Read);
    if (binary && c.unit > 0) c.unit = -c.unit;
    c.CODE = record.integer();
  } else {
    if (place.empty()) warnOfZero(" IS BLANK", LABEL, LAYERCODE, IOUT, units);
    const Format& fixed = std::is_same_v<T, int> ? "(I10,I10,A20,I10)"_f : "(I10,F10.0,A20,I10)"_f;
    if (!scanText(record.text(), fixed, c.unit, c.multiplier, c.format, c.CODE) || !std::isfinite(c.multiplier))
      refuse(record.text(), "CONSTANT, INTERNAL, EXTERNAL OR OPEN/CLOSE", LABEL, LAYERCODE, IOUT, units);
  }
  if (c.unit > 0 && !c.format.starts_with("(FREE) ")) {
    c.layout = Format::fromUser(c.format);
    if (!c.layout) refuse(record.text(), "A FORMAT, SUCH AS (FREE) OR (10F8.2),", LABEL, LAYERCODE, IOUT, units);
  }
  return c;
}

// The next values of a formatted file, beginning with a new record.
template <class T>
void readValues(std::span<T> values, const Control<T>& c, Units& units) {
  if (c.layout) return units.read(c.unit, *c.layout, values);
  std::fill(values.begin(), values.end(), T(0));  // for items left empty
  units.readFree(c.unit, values);
}

// False when the product is more than the type holds.
bool multiply(int& a, int factor) { return !__builtin_mul_overflow(a, factor, &a); }
bool multiply(Real& a, Real factor) { return std::isfinite(a *= factor); }

template <class T>
void multiply(std::span<T> A, T factor, std::string_view LABEL, int IOUT, Units& units) {
  if (factor == 0 || factor == 1) return;
  for (T& a : A) {
    if (multiply(a, factor)) continue;
    units.write(IOUT, "(1X,/,1X,'A VALUE TIMES THE MULTIPLIER OF ITS ARRAY IS TOO LARGE:',A)"_f, LABEL);
    USTOP();
  }
}

void readBinary(std::span<int> IA, int, int, int unit, int, Units& units) { units.readBinary(unit, IA); }

// Real arrays follow a header, as in the files of saved heads. Other programs may fill it as they like; but heads of
// another grid, or with reals of another width, would only look like heads.
void readBinary(std::span<Real> A, int NROWS, int NCOLS, int unit, int IOUT, Units& units) {
  constexpr std::size_t start = 8 + 2 * sizeof(Real), otherStart = 40 - start;  // of the text, for both widths
  std::string header(start + 28, ' ');
  units.readBinary(unit, header);
  const auto text = [&](std::size_t from) { return std::string_view(header).substr(from, 16); };
  const auto saved = [](std::string_view t) { return t == "            HEAD" || t == "        DRAWDOWN"; };
  const auto control = [](unsigned char c) { return c < ' ' || c == 127; };

  int columns, rows;
  std::memcpy(&columns, &header[start + 16], 4);
  std::memcpy(&rows, &header[start + 20], 4);
  if (saved(text(start)) && (columns != NCOLS || rows != NROWS)) {
    units.write(IOUT, "(/,1X,'THE SAVED ARRAY HAS',I6,' COLUMNS AND',I6,' ROWS;',I6,' AND',I6,' ARE WANTED')"_f,
                columns, rows, NCOLS, NROWS);
    USTOP();
  }
  const std::size_t end = text(start).find_last_not_of('\0') + 1;  // some programs fill up with NUL
  if (saved(text(otherStart)) || std::ranges::any_of(text(start).substr(0, end), control)) {
    units.write(IOUT, "(/,1X,'NO SAVED ARRAY BEGINS HERE. THE FILES OF simulator AND simulator-r4 CANNOT BE ',"
                      "'EXCHANGED')"_f);
    USTOP();
  }
  units.readBinary(unit, A);
}

template <class T>
void readPlane(std::span<T> A, std::string_view LABEL, int NROWS, int NCOLS, int LAYERCODE, int IN, int IOUT,
               Units& units) {
  constexpr bool integer = std::is_same_v<T, int>;
  Units::Array array(nameOf(LABEL, LAYERCODE), units);
  const Control<T> c = readControl<T>(LABEL, LAYERCODE, true, IN, IOUT, units);
  if (c.unit == 0) {
    std::fill(A.begin(), A.end(), c.multiplier);
    if (integer) units.write(IOUT, "(1X,/,1X,A,' =',I15,A)"_f, LABEL, c.multiplier, forLayer(std::max(LAYERCODE, 0)));
    else printConstant(c.multiplier, LABEL, std::max(LAYERCODE, 0), IOUT, units);
    return;
  }
  if (c.unit > 0) {
    units.write(IOUT, "(1X,/,/,/,11X,A,A,/,1X,'READING ON UNIT ',I4,' WITH FORMAT: ',A)"_f, LABEL, forLayer(LAYERCODE),
                c.unit, c.format);
    const auto columns = static_cast<std::size_t>(NCOLS);
    for (array.row = 1; array.row <= NROWS; ++array.row)
      readValues(A.subspan(columns * (static_cast<std::size_t>(array.row) - 1), columns), c, units);
  } else {
    units.write(IOUT, integer || LAYERCODE > 0 ? "(1X,/,/,/,11X,A,A,/,1X,'READING BINARY ON UNIT ',I4)"_f
                                               : "(1X,/,/,/,1X,A,A,/,1X,'READING BINARY ON UNIT ',I4)"_f,
                LABEL, forLayer(LAYERCODE), -c.unit);
    readBinary(A, NROWS, NCOLS, -c.unit, IOUT, units);
  }
  if (c.opened) units.close(Units::NAMEUNIT);
  multiply(A, c.multiplier, LABEL, IOUT, units);
  if (c.CODE < 0) return;
  if constexpr (integer) UPRINT2DINT(A, NCOLS, NROWS, c.CODE, IOUT, units);
  else UPRINT2DREAL(A, LABEL, 0, 0, NCOLS, NROWS, 0, c.CODE, IOUT, units);
}

}  // namespace

void UREAD2DREAL(std::span<Real> A, std::string_view LABEL, int NROWS, int NCOLS, int LAYERCODE, int IN, int IOUT,
                 Units& units) {
  readPlane(A, LABEL, NROWS, NCOLS, LAYERCODE, IN, IOUT, units);
}

void UREAD2DINT(std::span<int> IA, std::string_view LABEL, int NROWS, int NCOLS, int LAYERCODE, int IN, int IOUT,
                Units& units) {
  readPlane(IA, LABEL, NROWS, NCOLS, LAYERCODE, IN, IOUT, units);
}

void UREAD1DREAL(std::span<Real> A, std::string_view LABEL, int IN, int IOUT, Units& units) {
  const Units::Array array(nameOf(LABEL, 0), units);
  const Control<Real> c = readControl<Real>(LABEL, 0, false, IN, IOUT, units);
  if (c.unit <= 0) {
    std::fill(A.begin(), A.end(), c.multiplier);
    printConstant(c.multiplier, LABEL, 0, IOUT, units);
    return;
  }
  units.write(IOUT, "(1X,/,/,/,11X,A,/,1X,'READING ON UNIT ',I4,' WITH FORMAT: ',A20)"_f, LABEL, c.unit, c.format);
  readValues(A, c, units);
  if (c.opened) units.close(Units::NAMEUNIT);
  multiply(A, c.multiplier, LABEL, IOUT, units);
  if (c.CODE == 0) units.write(IOUT, "(1(1X,1P,G12.5,9(1X,G12.5)))"_f, A);
  if (c.CODE > 0) units.write(IOUT, "(1(1X,1P,G12.5,4(1X,G12.5)))"_f, A);
}

void warnOfArraysLeft(int IN, int IOUT, Units& units) {
  std::string line;
  while (units.tryReadLine(IN, line) == Outcome::Read) {
    const std::string place = Words(line, IN, IOUT, units).keyword();
    if (place != "CONSTANT" && !isPlace(place)) continue;
    return units.warn(IOUT, "(A,' IS NOT READ:',/,1X,A,/,' THE FILE HAS MORE ARRAYS THAN THE MODEL READS, SUCH AS STORAGE IN ',"
                            "'A STEADY STATE.',/,' THOSE BEFORE THIS LINE MAY HAVE BEEN TAKEN FOR OTHERS.')"_f,
                      units.lastRead(), line);
  }
}
