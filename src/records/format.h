#pragma once
#include <algorithm>
#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "records/formatreader.h"

// Edit descriptors: how a formatted record is laid out, as in (1X,I4,' LAYERS',2F10.3).
//
//   units.write(IOUT, "(1X,I4,' LAYERS')"_f, NLAY);
//
// A format in the source is checked by the compiler. One that a user typed goes through the same reader at run time,
// with limits on repeats, nesting and length.

// One item of an output list: a number, a text, or a run of numbers that the descriptors take one after another.
struct OutItem {
  enum Kind { Int, Long, Float, Double, Text } kind;  // integers come before Float
  const void* data;
  std::size_t count;  // numbers in the run; characters of a text

  OutItem(const int& v) : kind(Int), data(&v), count(1) {}
  OutItem(const long& v) : kind(Long), data(&v), count(1) {}
  OutItem(const std::size_t& v) : kind(Long), data(&v), count(1) {}  // sizes stay far below 2^63
  OutItem(const float& v) : kind(Float), data(&v), count(1) {}
  OutItem(const double& v) : kind(Double), data(&v), count(1) {}
  OutItem(const std::string& v) : kind(Text), data(v.data()), count(v.size()) {}
  OutItem(const std::string_view& v) : kind(Text), data(v.data()), count(v.size()) {}
  OutItem(const char* v) : OutItem(std::string_view(v)) {}
  OutItem(std::span<const int> v) : kind(Int), data(v.data()), count(v.size()) {}
  OutItem(std::span<const float> v) : kind(Float), data(v.data()), count(v.size()) {}
  OutItem(std::span<const double> v) : kind(Double), data(v.data()), count(v.size()) {}
  OutItem(bool) = delete;
  OutItem(char) = delete;
};

// One item of an input list: where the value goes.
struct InItem {
  enum Kind { Int, Float, Double, Text } kind;  // in the same order
  void* data;
  std::size_t count;

  InItem(int& v) : kind(Int), data(&v), count(1) {}
  InItem(float& v) : kind(Float), data(&v), count(1) {}
  InItem(double& v) : kind(Double), data(&v), count(1) {}
  InItem(std::string& v) : kind(Text), data(&v), count(1) {}
  InItem(std::span<int> v) : kind(Int), data(v.data()), count(v.size()) {}
  InItem(std::span<float> v) : kind(Float), data(v.data()), count(v.size()) {}
  InItem(std::span<double> v) : kind(Double), data(v.data()), count(v.size()) {}
};

// The items of one call, as the spans that the record layer takes.
template <class... T>
struct OutItems {
  OutItem items[sizeof...(T) + 1];
  OutItems(const T&... v) : items{OutItem(v)..., OutItem("")} {}
  operator std::span<const OutItem>() const { return {items, sizeof...(T)}; }
};
template <class... T>
struct InItems {
  std::string none;
  InItem items[sizeof...(T) + 1];
  InItems(T&... v) : items{InItem(v)..., InItem(none)} {}
  operator std::span<const InItem>() const { return {items, sizeof...(T)}; }
};

class Format {
 public:
  // The format of a text that a user typed; nothing when it isn't one. What follows the last parenthesis is comment.
  static std::optional<Format> fromUser(std::string_view text);

  // Of a text that has been checked; see ""_f. In the source's own sentences, such as "TIME STEP" and its number, an
  // integer is shown whole even when it outgrows its field. Columns that stand side by side keep their width, and so do
  // the fields of users.
  explicit Format(std::string_view text, bool ofSource = true);

  std::string text;
  std::vector<Edit> steps;
  std::size_t again = 0;  // the step to go on from when the items outlast the format: its last group
};

// Clang before 17 forgets in templates that nothing is left to call of a consteval function: it gets a constexpr one, and there a
// wrong format is found when it is first used.
#if defined(__clang__) && __clang_major__ < 17
#define AQUILEX_CONSTEVAL constexpr
#else
#define AQUILEX_CONSTEVAL consteval
#endif

// The text of a format in the source: a value, since a type for each would cost the compiler dearly. One that isn't right does
// not compile, and the message of the compiler has the reason.
class FormatText {
 public:
  AQUILEX_CONSTEVAL FormatText(const char* text, std::size_t size) : text(text), size(size) {
    FormatReader reader(std::string_view(text, size), [](const Edit&) {});
    reader.read();
    if (reader.end() != size) throw "something follows the last parenthesis";
  }
  operator const Format&() const;  // taken apart when it is first used, and kept

 private:
  const char* text;
  std::size_t size;
};
AQUILEX_CONSTEVAL FormatText operator""_f(const char* text, std::size_t size) { return {text, size}; }

// Records on texts instead of files. Several records are joined by '\n'.
std::string formatText(const Format& f, std::span<const OutItem> items);
bool scanText(std::string_view text, const Format& f, std::span<const InItem> items);
bool scanFree(std::string_view text, std::span<const InItem> items);

template <class... T>
std::string formatText(const Format& f, const T&... items) {
  return formatText(f, std::span<const OutItem>(OutItems<T...>(items...)));
}
// False when the text doesn't hold what the format asks for. Items already read keep their new values.
template <class... T>
bool scanText(std::string_view text, const Format& f, T&&... items) {
  return scanText(text, f, std::span<const InItem>(InItems<std::remove_reference_t<T>...>(items...)));
}
// The same in free form.
template <class... T>
bool scanFree(std::string_view text, T&&... items) {
  return scanFree(text, std::span<const InItem>(InItems<std::remove_reference_t<T>...>(items...)));
}
