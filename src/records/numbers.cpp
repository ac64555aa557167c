#include "records/numbers.h"

#include <bit>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <string>

namespace {

// These powers of ten are doubles without rounding.
constexpr int exactPowers = 22;
constexpr double ten[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10, 1e11,
                          1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
constexpr double tenth[] = {1e0,   1e-1,  1e-2,  1e-3,  1e-4,  1e-5,  1e-6,  1e-7,  1e-8,  1e-9,  1e-10, 1e-11,
                            1e-12, 1e-13, 1e-14, 1e-15, 1e-16, 1e-17, 1e-18, 1e-19, 1e-20, 1e-21, 1e-22};
constexpr int quickDigits = 15;  // a whole number of so many digits is a double with room for its fraction

// Decimal digits of a rounded number, the first one not 0; none at all for 0.
struct Digits {
  char text[512];  // 309 before the point, FormatReader::maxDigits and a scale factor behind it
  int count = 0;
  int point = 0;  // digits before the point; may lie outside of the digits
};

// value × 10^power, rounded to a whole number; false when that is out of reach of double arithmetic.
// The product is off by less than half a unit in its last place, so its rounding error matters only when the fraction
// seems to be exactly one half.
bool quickRound(double value, int power, std::uint64_t& whole) {
  if (power < -exactPowers || power > exactPowers) return false;
  const double scaled = power >= 0 ? value * ten[power] : value / ten[-power];
  if (!(scaled < ten[quickDigits])) return false;
  whole = static_cast<std::uint64_t>(scaled);
  const double fraction = scaled - static_cast<double>(whole);
  if (fraction == 0.5) {
    const double rest = power >= 0 ? std::fma(value, ten[power], -scaled) : std::fma(-scaled, ten[-power], value);
    whole += rest > 0 || (rest == 0 && (whole & 1));
  } else {
    whole += fraction > 0.5;
  }
  return true;
}

// The first `count` digits of a value above 0, which is digits × 10^(exponent + 1 - count).
bool quickLeading(double value, int count, std::uint64_t& digits, int& exponent) {
  const int binary = static_cast<int>(std::bit_cast<std::uint64_t>(value) >> 52) - 1023;
  exponent = (binary * 78913) >> 18;  // of 2^binary, so at most one too small
  const int next = exponent + 1;
  if (count > quickDigits || next < -exactPowers || next > exactPowers) return false;
  exponent += value >= (next >= 0 ? ten[next] : tenth[-next]);
  if (!quickRound(value, count - 1 - exponent, digits)) return false;
  if (digits >= static_cast<std::uint64_t>(ten[count])) {  // 9.99 became 10.0
    digits /= 10;
    ++exponent;
  }
  return true;
}

void setDigits(std::uint64_t number, Digits& d) {
  d.count = number == 0 ? 0 : static_cast<int>(std::to_chars(d.text, d.text + sizeof d.text, number).ptr - d.text);
}

// The first `count` digits (at least 1) of a value above 0.
void leading(double value, int count, Digits& d) {
  std::uint64_t number;
  int exponent = 0;
  if (quickLeading(value, count, number, exponent)) {
    setDigits(number, d);
    d.point = exponent + 1;
    return;
  }
  const char* end = std::to_chars(d.text, d.text + sizeof d.text, value, std::chars_format::scientific, count - 1).ptr;
  const char* e = end;
  while (*--e != 'e') {}
  std::from_chars(e + 1 + (e[1] == '+'), end, exponent);
  if (count > 1) std::memmove(d.text + 1, d.text + 2, static_cast<std::size_t>(count) - 1);
  d.count = count;
  d.point = exponent + 1;
}

// All digits of value × 10^decimals, rounded to a whole number.
void whole(double value, int decimals, Digits& d) {
  std::uint64_t number;
  if (quickRound(value, decimals, number)) {
    setDigits(number, d);
  } else if (decimals >= 0) {
    char* end = std::to_chars(d.text, d.text + sizeof d.text, value, std::chars_format::fixed, decimals).ptr;
    if (decimals > 0) {
      std::memmove(end - decimals - 1, end - decimals, static_cast<std::size_t>(decimals));
      --end;
    }
    const char* first = d.text;
    while (first < end && *first == '0') ++first;
    d.count = static_cast<int>(end - first);
    std::memmove(d.text, first, static_cast<std::size_t>(d.count));
  } else {  // a scale factor that hides digits before the point of a huge number
    leading(value, 17, d);
    const int keep = d.point + decimals;
    if (keep > 0) leading(value, keep, d);
    else d.count = 0;
  }
  d.point = d.count - decimals;
}

void asterisks(char* field, int width) { std::memset(field, '*', static_cast<std::size_t>(width)); }

// Text at the right end of a field.
void putRight(char* field, int width, std::string_view text) {
  const int blanks = width - static_cast<int>(text.size());
  if (blanks < 0) return asterisks(field, width);
  std::memset(field, ' ', static_cast<std::size_t>(blanks));
  std::memcpy(field + blanks, text.data(), text.size());
}

bool putSpecial(char* field, int width, double value) {
  if (std::isfinite(value)) return false;
  if (std::isnan(value)) putRight(field, width, "NaN");
  else if (value < 0) putRight(field, width, width >= 9 ? "-Infinity" : "-Inf");
  else putRight(field, width, width >= 8 ? "Infinity" : "Inf");
  return true;
}

// Sign, digits, point and `decimals` digits behind it, at the right end of the field. The zero before the point is left
// out when there is no room for it.
void putPoint(char* field, int width, bool negative, const Digits& d, int decimals) {
  const int before = d.point > 0 && d.count > 0 ? d.point : 0;
  int needed = negative + before + 1 + decimals;
  const bool zero = before == 0 && (needed < width || decimals == 0);
  needed += zero;
  if (needed > width) return asterisks(field, width);
  char* to = field;
  for (int blanks = width - needed; blanks > 0; --blanks) *to++ = ' ';
  if (negative) *to++ = '-';
  if (zero) *to++ = '0';
  int next = 0;
  for (int n = 0; n < before; ++n) *to++ = next < d.count ? d.text[next++] : '0';
  *to++ = '.';
  for (int place = 1; place <= decimals; ++place)
    *to++ = next < d.count && place > -d.point ? d.text[next++] : '0';
}

}  // namespace

void putInteger(char* field, int width, int digits, long long value) {
  char text[32];
  const std::uint64_t size = value < 0 ? 0 - static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value);
  int count = size == 0 && digits == 0 ? 0 : static_cast<int>(std::to_chars(text, text + sizeof text, size).ptr - text);
  const int zeros = digits > count ? digits - count : 0;
  const int blanks = width - count - zeros - (value < 0);
  if (blanks < 0) return asterisks(field, width);
  std::memset(field, ' ', static_cast<std::size_t>(blanks));
  field += blanks;
  if (value < 0) *field++ = '-';
  std::memset(field, '0', static_cast<std::size_t>(zeros));
  std::memcpy(field + zeros, text, static_cast<std::size_t>(count));
}

void putFixed(char* field, int width, int digits, int scale, double value) {
  if (putSpecial(field, width, value)) return;
  Digits d;
  whole(std::fabs(value), digits + scale, d);
  d.point += scale;
  putPoint(field, width, std::signbit(value), d, digits);
}

// With a scale factor k above 0, k digits stand before the point and one digit more is shown; below 0, zeros follow the
// point and take the place of digits.
void putExponent(char* field, const Edit& e, int scale, double value) {
  if (putSpecial(field, e.width, value)) return;
  const int decimals = scale > 0 ? e.digits - scale + 1 : e.digits;
  const int shown = scale > 0 ? e.digits + 1 : e.digits + scale;
  if (decimals < 0 || shown < 1) return asterisks(field, e.width);
  Digits d;
  int exponent = 0;
  if (value != 0) {
    leading(std::fabs(value), shown, d);
    exponent = d.point - scale;
  } else if (scale > 0) {
    d.text[d.count++] = '0';
  }
  d.point = scale;

  char tail[16];
  const int size = std::abs(exponent);
  int length = e.exponent ? e.exponent + 2 : 4;
  if (e.exponent == 0 && size > 99) {  // the letter makes room for the third digit
    tail[0] = exponent < 0 ? '-' : '+';
    putInteger(tail + 1, 3, 3, size);
  } else {
    tail[0] = e.letter;
    tail[1] = exponent < 0 ? '-' : '+';
    putInteger(tail + 2, length - 2, length - 2, size);
    if (tail[2] == '*') return asterisks(field, e.width);
  }
  const int width = e.width - length;
  if (width <= 0) return asterisks(field, e.width);
  putPoint(field, width, std::signbit(value), d, decimals);
  if (field[0] == '*') return asterisks(field, e.width);
  std::memcpy(field + width, tail, static_cast<std::size_t>(length));
}

namespace {

// As many digits as asked for, in the form of Fixed with blanks in place of an exponent, for sizes from 0.1 up to where
// the digits end at the point. Other sizes are left to `exponent`.
template <class Exponent>
void general(char* field, const Edit& e, double value, Exponent exponent) {
  if (putSpecial(field, e.width, value)) return;
  Digits d;
  int decimals = e.digits - 1;
  if (value != 0 && e.digits > 0) {
    leading(std::fabs(value), e.digits, d);
    decimals = e.digits - d.point;
  }
  if (decimals < 0 || decimals > e.digits) return exponent();
  const int blanks = std::min(e.exponent ? e.exponent + 2 : 4, e.width - 1);
  const int width = e.width - blanks;
  putPoint(field, width, std::signbit(value), d, decimals);
  std::memset(field + width, field[0] == '*' ? '*' : ' ', static_cast<std::size_t>(blanks));
}

}  // namespace

void putGeneral(char* field, const Edit& e, int scale, double value) {
  general(field, e, value, [&] { putExponent(field, e, scale, value); });
}

void putFree(char* field, double value) {
  constexpr Edit form{.kind = Edit::General, .width = 25, .digits = 17, .exponent = 3};
  constexpr Edit other{.kind = Edit::Exponent, .width = 25, .digits = 16, .exponent = 3};
  general(field, form, value, [&] { putExponent(field, other, 1, value); });
}
void putFree(char* field, float value) {
  constexpr Edit form{.kind = Edit::General, .width = 16, .digits = 9, .exponent = 2};
  constexpr Edit other{.kind = Edit::Exponent, .width = 16, .digits = 8, .exponent = 2};
  general(field, form, value, [&] { putExponent(field, other, 1, value); });
}

bool getInteger(std::string_view field, bool blankZero, int& value) {
  const std::size_t first = field.find_first_not_of(' ');
  if (first == field.npos) return value = 0, true;
  field.remove_prefix(first);
  const bool negative = field[0] == '-';
  if (negative || field[0] == '+') field.remove_prefix(1);
  long long n = 0;
  bool any = false;
  for (char c : field) {
    if (c == ' ' && !blankZero) continue;
    if (c == ' ') c = '0';
    if (c < '0' || c > '9') return false;
    any = true;
    n = 10 * n + (c - '0');
    if (n > 2147483648LL) return false;
  }
  if (negative) n = -n;
  if (!any || n > 2147483647LL) return false;
  value = static_cast<int>(n);
  return true;
}

namespace {

bool isDigit(char c) { return c >= '0' && c <= '9'; }

// Any way of writing a real number: rebuilt in the one form that std::from_chars knows.
template <class T>
bool getLooseReal(std::string_view field, int digits, int scale, bool blankZero, T& value) {
  std::string text;
  for (char c : field)
    if (c != ' ' || blankZero) text += c == ' ' ? '0' : c;
  if (text.empty()) return value = 0, true;

  std::string number;
  std::size_t at = text[0] == '-' || text[0] == '+';
  if (text[0] == '-') number = "-";
  long exponent = 0, before = 0;  // `before`: digits before the point, leading zeros aside
  bool point = false, any = false, nonzero = false;
  for (; at < text.size() && (isDigit(text[at]) || text[at] == '.'); ++at) {
    if (text[at] == '.' && point) return false;
    point |= text[at] == '.';
    any |= text[at] != '.';
    nonzero |= text[at] > '0';
    if (nonzero && !point) ++before;
    if (!nonzero && point && text[at] == '0') --before;
    number += text[at];
  }
  if (!any) return false;
  if (!point) exponent -= digits;
  if (at == text.size()) {
    exponent -= scale;
  } else {
    if (std::string_view("eEdDqQ").find(text[at]) != std::string_view::npos) ++at;
    else if (text[at] != '+' && text[at] != '-') return false;
    if (at < text.size() && text[at] == '+' && at + 1 < text.size() && isDigit(text[at + 1])) ++at;
    int written = 0;
    const auto [end, error] = std::from_chars(text.data() + at, text.data() + text.size(), written);
    if (end != text.data() + text.size() || error == std::errc::invalid_argument) return false;
    exponent += error == std::errc() ? written : text[at] == '-' ? -100'000'000 : 100'000'000;
  }
  if (!nonzero) return value = number[0] == '-' ? -T(0) : T(0), true;
  number += 'e' + std::to_string(exponent);
  if (std::from_chars(number.data(), number.data() + number.size(), value).ec == std::errc()) return true;
  if (exponent + before > 0) return false;
  value = number[0] == '-' ? -T(0) : T(0);  // too small to be told from 0
  return true;
}

}  // namespace

template <class T>
bool getReal(std::string_view field, int digits, int scale, bool blankZero, T& value) {
  const std::size_t first = field.find_first_not_of(' ');
  if (first == field.npos) return value = 0, true;
  field.remove_prefix(first);
  // The usual case: a plain number up to the end of the field.
  const char* end = field.data() + field.size();
  T v;
  const auto [stop, error] = std::from_chars(field.data(), end, v);
  if (error == std::errc() && !blankZero) {
    const char* rest = stop;
    while (rest < end && *rest == ' ') ++rest;
    const bool plain = digits == 0 || !std::isfinite(v) || std::memchr(field.data(), '.', static_cast<std::size_t>(stop - field.data()));
    if (rest == end && plain && scale == 0) return value = v, true;
  }
  return getLooseReal(field, digits, scale, blankZero, value);
}
template bool getReal(std::string_view, int, int, bool, float&);
template bool getReal(std::string_view, int, int, bool, double&);
