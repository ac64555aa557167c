#pragma once
#include <algorithm>
#include <chrono>
#include <cstdio>

// Two ways of doing the same work, measured in turns, so that both see the same machine. The best round of each counts.
struct SideBySide {
  double ours = 1e30, other = 1e30;  // seconds

  template <class Ours, class Other>
  SideBySide(Ours doOurs, Other doOther, int rounds = 9) {
    for (int n = 0; n < rounds; ++n) {
      ours = std::min(ours, seconds(doOurs));
      other = std::min(other, seconds(doOther));
    }
  }
  void print(const char* what, double pieces, double atLeast) const {
    std::printf("%-44s %7.1f ns %7.1f ns   %5.2f times as fast (%.2f or more wanted)\n", what, 1e9 * ours / pieces,
                1e9 * other / pieces, other / ours, atLeast);
  }

 private:
  template <class Work>
  static double seconds(Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  }
};
