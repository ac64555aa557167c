#pragma once
#include <optional>
#include <string>
#include <vector>

#include "records/units.h"

// The lines of an MNW1 file: words and numbers in any order. "#" begins a comment line, "!" a comment behind a line,
// and REDIRECT: names another file that is read next, up to its end or a line with RETURN and CONTROL.
class Mnw1Lines {
 public:
  explicit Mnw1Lines(int IN) : IN(IN) {}
  std::optional<std::string> next(Units& units);               // nothing at the end of the package's file
  void again(std::string line) { waiting = std::move(line); }  // the next one is this

 private:
  void redirect(const std::string& line, Units& units);
  int IN;              // the package's file
  int redirected = 0;  // unit of the other one, while it is read
  std::optional<std::string> waiting;
};

// The first numbers of a text, as many as are wanted. Other words between them are passed over.
struct Numbers {
  std::vector<double> values;
  int skipped = 0;      // words in front of the last of them
  std::size_t end = 0;  // where they end
  double at(std::size_t i, double otherwise) const { return i < values.size() ? values[i] : otherwise; }
};
Numbers SGWF1MNW1PARSE(std::string_view text, std::size_t wanted);

int nearest(double number);  // integer
// The text from `word` on; nothing when it isn't there. `line` is in upper case, `text` as it was typed.
std::optional<std::string> from(std::string_view word, const std::string& line, const std::string& text);
std::string upToBlank(std::string_view text);
