#pragma once
#include <algorithm>
#include <cstddef>
#include <vector>

// A matrix that couples each equation to near ones only, and its elimination. Equations count from 0. Rows change places, so that
// no pivot is smaller than what it eliminates: a cell's own coefficient can be next to nothing.
class UnsymmetricBand {
 public:
  // Starts a matrix of zeros, in which no equations are coupled that are farther apart than `width`.
  void start(int equations, int width);
  double& operator()(int row, int column) { return this->row(row)[column]; }

  void eliminate();
  void solve(double* x) const;  // replaces the right sides by the solution; 0 where no coefficient is left

 private:
  double* row(int e) { return values.data() + rowAt(e); }
  const double* row(int e) const { return values.data() + rowAt(e); }
  std::ptrdiff_t rowAt(int e) const { return std::ptrdiff_t{e} * (3 * width + 1) + width - e; }  // where column 0 would be
  int below(int e) const { return std::min(size, e + width + 1); }      // the equation after the last one that has this unknown
  int beside(int e) const { return std::min(size, e + 2 * width + 1); }  // the unknown after its last one

  int size = 0, width = 0;
  std::vector<double> values;
  std::vector<int> places;  // by equation: the one it has changed places with
};
