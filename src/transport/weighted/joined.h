#pragma once
#include <algorithm>
#include <numeric>
#include <vector>

// What belongs together, by way of others too.
class Joined {
 public:
  explicit Joined(int count) : before(static_cast<std::size_t>(count)) { std::iota(before.begin(), before.end(), 0); }

  void join(int a, int b) {
    a = firstOf(a), b = firstOf(b);
    before[std::max(a, b)] = std::min(a, b);
  }

  // A number from 0 for each; those that belong together have the same.
  struct Numbers {
    std::vector<int> of;
    int count = 0;
  };
  Numbers numbers() {
    Numbers all{before};
    for (int n = 0; n < static_cast<int>(before.size()); ++n)  // the first one comes before all others
      all.of[n] = firstOf(n) == n ? all.count++ : all.of[firstOf(n)];
    return all;
  }

 private:
  int firstOf(int n) {
    while (before[n] != n) n = before[n] = before[before[n]];
    return n;
  }

  std::vector<int> before;  // one of the same, or itself
};
