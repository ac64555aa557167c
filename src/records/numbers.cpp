#include "records/numbers.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <string>

namespace {

// These powers of ten are doubles without rounding.
constexpr int exactPowers = 22;
constexpr double ten[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10, 1e11,
                          1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
constexpr double tenth[] = {1e0,   1e-1,  1e-2,  1e-3,  1e-4,  1e-5,  1e-6,  1e-7,  1e-8,  1e-9,  1e-10, 1e-11,
                            1e-12, 1e-13, 1e-14, 1e-15, 1e-16, 1e-17, 1e-18, 1e-19, 1e-20, 1e-21, 1e-22};
constexpr int quickDigits = 15;  // a whole number of so many digits is a double with room for its fraction

// The digits of a rounded number, which a field takes from the last one on. They come in two forms: a whole number
// nearly always, a text where that is too short.
struct Whole {
  std::uint64_t number;
  bool empty() const { return number == 0; }
  bool longerThan(int digits) const { return digits <= quickDigits && static_cast<double>(number) >= ten[digits]; }
  char take() {
    const char last = static_cast<char>('0' + number % 10);
    number /= 10;
    return last;
  }
};
struct Text {
  std::string_view digits;  // the first one is not 0
  bool empty() const { return digits.empty(); }
  bool longerThan(int n) const { return static_cast<int>(digits.size()) > n; }
  char take() {
    if (digits.empty()) return '0';
    const char last = digits.back();
    digits.remove_suffix(1);
    return last;
  }
};
using Room = char[512];  // for 309 digits before the point, FormatLimits::maxDigits and a scale factor behind it

// value × 10^power, rounded to a whole number; false when that is out of reach of double arithmetic.
// The product is off by half a unit in its last place at most, so its own rounding matters only when the fraction seems
// to be exactly one half.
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

// The first `count` digits of a value above 0, which is d.ddd × 10^exponent.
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

std::string_view slowLeading(double value, int count, Room& room, int& exponent) {
  const char* end = std::to_chars(room, room + sizeof room, value, std::chars_format::scientific, count - 1).ptr;
  const char* e = end;
  while (*--e != 'e') {}
  std::from_chars(e + 1 + (e[1] == '+'), end, exponent);
  if (count > 1) std::memmove(room + 1, room + 2, static_cast<std::size_t>(count) - 1);
  return {room, static_cast<std::size_t>(count)};
}

std::string_view slowRound(double value, int power, Room& room) {
  if (power < 0) {  // a scale factor that hides digits before the point of a huge number
    int exponent = 0;
    slowLeading(value, 17, room, exponent);
    return exponent + power < 0 ? std::string_view() : slowLeading(value, exponent + 1 + power, room, exponent);
  }
  char* end = std::to_chars(room, room + sizeof room, value, std::chars_format::fixed, power).ptr;
  if (power > 0) {
    std::memmove(end - power - 1, end - power, static_cast<std::size_t>(power));
    --end;
  }
  const char* first = room;
  while (first < end && *first == '0') ++first;
  return {first, static_cast<std::size_t>(end - first)};
}

// Calls put(digits of value × 10^power).
template <class Put>
void rounded(double value, int power, Put put) {
  std::uint64_t whole;
  if (quickRound(value, power, whole)) return put(Whole{whole});
  Room room;
  put(Text{slowRound(value, power, room)});
}
// Calls put(the first `count` digits, exponent of the first one); 0 has the exponent -1.
template <class Put>
void leading(double value, int count, Put put) {
  std::uint64_t digits;
  int exponent = 0;
  if (value == 0) return put(Whole{0}, -1);
  if (quickLeading(value, count, digits, exponent)) return put(Whole{digits}, exponent);
  Room room;
  const std::string_view text = slowLeading(value, count, room, exponent);
  put(Text{text}, exponent);
}

void asterisks(char* field, int width) { std::memset(field, '*', static_cast<std::size_t>(width)); }

// Sign, digits and point at the right end of the field, `decimals` digits behind the point. The zero before the point
// is left out when there is no room for it. False when there is no room for the rest.
template <class Digits>
bool putPoint(char* field, int width, bool negative, Digits digits, int decimals) {
  const int room = width - negative - 1;
  if (room < 1 || decimals > room || digits.longerThan(room)) return false;
  std::memset(field, ' ', static_cast<std::size_t>(width));
  char* to = field + width;
  for (int n = 0; n < decimals; ++n) *--to = digits.take();
  *--to = '.';
  if (digits.empty() && decimals < room) *--to = '0';
  while (!digits.empty()) *--to = digits.take();
  if (negative) *--to = '-';
  return true;
}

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

// The exponent with its letter: `digits` digits, or two; three push the letter out.
bool putPower(char* to, char letter, int digits, int exponent) {
  unsigned size = static_cast<unsigned>(std::abs(exponent));
  const bool pushed = digits == 0 && size > 99;
  if (!pushed) *to++ = letter;
  *to++ = exponent < 0 ? '-' : '+';
  const int count = pushed ? 3 : digits == 0 ? 2 : digits;
  for (int n = count; n > 0; --n, size /= 10) to[n - 1] = static_cast<char>('0' + size % 10);
  return size == 0;
}

int powerWidth(const Edit& e) { return e.exponent == 0 ? 4 : e.exponent + 2; }

// As many digits as asked for, without an exponent but with blanks in its place, for sizes from 0.1 up to where the
// digits end at the point. Other sizes are left to `exponent`.
template <class Exponent>
void general(char* field, const Edit& e, double value, Exponent exponent) {
  if (putSpecial(field, e.width, value)) return;
  if (e.digits == 0) return exponent();
  leading(std::fabs(value), e.digits, [&](auto digits, int power) {
    const int decimals = value == 0 ? e.digits - 1 : e.digits - 1 - power;
    if (decimals < 0 || decimals > e.digits) return exponent();
    const int blanks = std::min(powerWidth(e), e.width - 1);
    if (!putPoint(field, e.width - blanks, std::signbit(value), digits, decimals)) return asterisks(field, e.width);
    std::memset(field + e.width - blanks, ' ', static_cast<std::size_t>(blanks));
  });
}

}  // namespace

void putInteger(char* field, int width, int digits, long long value) {
  std::uint64_t size = value < 0 ? 0 - static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value);
  char* to = field + width;
  int left = digits < 0 ? 1 : digits;  // digits that must be there
  for (; size > 0 || left > 0; size /= 10, --left) {
    if (to == field) return asterisks(field, width);
    *--to = static_cast<char>('0' + size % 10);
  }
  if (value < 0) {
    if (to == field) return asterisks(field, width);
    *--to = '-';
  }
  while (to > field) *--to = ' ';
}

void putFixed(char* field, int width, int digits, int scale, double value) {
  if (putSpecial(field, width, value)) return;
  const bool huge = scale == 0 && width <= exactPowers && std::fabs(value) >= ten[width];  // such as 1E30 in dry cells
  if (huge) return asterisks(field, width);
  rounded(std::fabs(value), digits + scale, [&](auto d) {
    if (!putPoint(field, width, std::signbit(value), d, digits)) asterisks(field, width);
  });
}

// With a scale factor k above 0, k digits stand before the point and one digit more is shown; below 0, zeros follow the
// point and take the place of digits.
void putExponent(char* field, const Edit& e, int scale, double value) {
  if (putSpecial(field, e.width, value)) return;
  const int decimals = scale > 0 ? e.digits - scale + 1 : e.digits;
  const int shown = scale > 0 ? e.digits + 1 : e.digits + scale;
  const int width = e.width - powerWidth(e);
  const bool negative = std::signbit(value);
  const int needed = negative + std::max(scale, 0) + 1 + decimals;  // 0 has digits before the point, too
  if (decimals < 0 || shown < 1 || width < needed) return asterisks(field, e.width);
  leading(std::fabs(value), shown, [&](auto digits, int power) {
    if (!putPoint(field, width, negative, digits, decimals) ||
        !putPower(field + width, e.letter, e.exponent, value == 0 ? 0 : power + 1 - scale))
      asterisks(field, e.width);
  });
}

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
  while (!field.empty() && field[0] == ' ') field.remove_prefix(1);
  if (field.empty()) return value = 0, true;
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
    if (n > std::numeric_limits<int>::max()) return false;
  }
  if (!any) return false;
  value = static_cast<int>(negative ? -n : n);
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
  while (!field.empty() && field[0] == ' ') field.remove_prefix(1);
  if (field.empty()) return value = 0, true;
  // The usual case: a plain number up to the end of the field.
  if (blankZero || scale != 0) return getLooseReal(field, digits, scale, blankZero, value);
  const char* end = field.data() + field.size();
  T v;
  const auto [stop, error] = std::from_chars(field.data(), end, v);
  const char* rest = stop;
  while (rest < end && *rest == ' ') ++rest;
  const bool plain = digits == 0 || !std::isfinite(v) || std::find(field.data(), stop, '.') != stop;
  if (error != std::errc() || rest < end || !plain) return getLooseReal(field, digits, scale, blankZero, value);
  value = v;
  return true;
}
template bool getReal(std::string_view, int, int, bool, float&);
template bool getReal(std::string_view, int, int, bool, double&);
