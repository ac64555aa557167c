#pragma once
#include <bit>
#include <cstdint>

// Tells whether a matrix is still the one that a factor was made from, without a copy of it: the same numbers in the
// same order give the same fingerprint, others practically never do.
class Fingerprint {
 public:
  // The numbers of one equation.
  void add(double a, double b, double c, double d) {
    const std::uint64_t mixed = std::rotl(bits(a) * 0x9e3779b97f4a7c15, 32) ^
                                std::rotl(bits(b) * 0xc2b2ae3d27d4eb4f, 24) ^
                                std::rotl(bits(c) * 0x165667b19e3779f9, 40) ^ bits(d) * 0x27d4eb2f165667c5;
    state = std::rotl(state ^ mixed, 29) * 0x9fb21c651e98df25;
  }
  bool operator==(const Fingerprint&) const = default;

 private:
  // Numbers such as 2 or 30 have all their ones in front, where a multiplication can't spread them.
  static std::uint64_t bits(double x) {
    const auto all = std::bit_cast<std::uint64_t>(x);
    return all ^ all >> 32;
  }
  std::uint64_t state = 1;
};
