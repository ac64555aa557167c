#pragma once
#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// Edit descriptors: how a formatted record is laid out, as in (1X,I4,' LAYERS',2F10.3).
//
//   units.write(IOUT, "(1X,I4,' LAYERS')"_f, NLAY);
//
// A format in the source is checked by the compiler. One that a user typed goes through the same reader at run time,
// with limits on repeats, nesting and length.

// One item of an output list: a number, a text, or a run of numbers that the descriptors take one after another.
struct OutItem {
  enum Kind { Int, Long, Float, Double, Text } kind;
  const void* data;
  std::size_t count;  // numbers in the run; characters of a text

  OutItem(const int& v) : kind(Int), data(&v), count(1) {}
  OutItem(const long& v) : kind(Long), data(&v), count(1) {}
  OutItem(const float& v) : kind(Float), data(&v), count(1) {}
  OutItem(const double& v) : kind(Double), data(&v), count(1) {}
  OutItem(const std::string& v) : kind(Text), data(v.data()), count(v.size()) {}
  OutItem(const std::string_view& v) : kind(Text), data(v.data()), count(v.size()) {}
  OutItem(const char* v) : OutItem(std::string_view(v)) {}
  OutItem(std::span<const int> v) : kind(Int), data(v.data()), count(v.size()) {}
  OutItem(std::span<const float> v) : kind(Float), data(v.data()), count(v.size()) {}
  OutItem(std::span<const double> v) : kind(Double), data(v.data()), count(v.size()) {}
  OutItem(std::span<int> v) : OutItem(std::span<const int>(v)) {}
  OutItem(std::span<float> v) : OutItem(std::span<const float>(v)) {}
  OutItem(std::span<double> v) : OutItem(std::span<const double>(v)) {}
};

// One item of an input list: where the value goes.
struct InItem {
  enum Kind { Int, Float, Double, Text } kind;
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

class Format {
 public:
  // The format of a text that a user typed; nothing when it isn't one.
  static std::optional<Format> fromUser(std::string_view text);

 private:
  // (to be settled with the format reader)
};

// Records on text buffers instead of files.
// std::string formatText(const Format& f, items...);   several records are joined by '\n'
// bool scanText(std::string_view text, const Format& f, items...);  false: the text doesn't fit the format
