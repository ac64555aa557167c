#pragma once
#include <algorithm>
#include <cstddef>
#include <vector>

// A matrix that couples each equation to near ones only, and its elimination. Equations count from 0. A cell's own
// coefficient can be next to nothing: then rows change places, so that no pivot is much smaller than what it eliminates. They reach
// farther after that.
class UnsymmetricBand {
 public:
  // Starts a matrix of zeros, in which no equations are coupled that are farther apart than `width`.
  void start(int equations, int width);
  double& operator()(int row, int column) { return this->row(row)[column]; }

  void eliminate();
  void solve(double* x) const;  // replaces the right sides by the solution; 0 where no coefficient is left. Has room for size()

  int size() const { return rows; }  // a multiple of four: so many pivots are used together

 private:
  int choosePivots(int first);  // returns the column after the last one that they reach

  double* row(int e) { return values.data() + rowAt(e); }
  const double* row(int e) const { return values.data() + rowAt(e); }
  std::ptrdiff_t rowAt(int e) const { return std::ptrdiff_t{e} * (3 * width + 7) + width + 3 - e; }  // where column 0 would be
  int below(int e) const { return std::min(rows, e + width + 4); }       // of four pivots: the row after the last one that has them

  int rows = 0, width = 0;
  std::vector<double> values;
  std::vector<int> places;  // by row: the one it has changed places with
  std::vector<int> ends;    // the column after the last one that a row reaches
};
