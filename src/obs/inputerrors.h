#pragma once
#include <string>

#include "records/units.h"

// Errors in an input file of observations are collected: whoever lists hundreds of them wants to see all mistakes at
// once. The first one is told on the screen, too.
class InputErrors {
 public:
  explicit InputErrors(Units& units) : units(units) {}

  template <class... T>
  void add(const Format& f, const T&... items) {
    const std::string text = formatText(f, items...);
    units.write(units.GLOBAL, "(A)"_f, text);
    if (first.empty()) first = text + "\n Found while reading " + units.lastRead() + "\n";
  }
  bool any() const { return !first.empty(); }
  [[noreturn]] void stop() const {
    units.forgetLastRead();  // the end of the file is not to blame
    USTOP("", first);
  }

 private:
  Units& units;
  std::string first;
};
