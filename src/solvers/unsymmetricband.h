#pragma once
#include <cstddef>
#include <vector>

// A matrix that isn't symmetric and couples each equation to near ones only, and its elimination. Equations count from 0. Rows
// aren't swapped: those of flow equations have what counts on their diagonals.
class UnsymmetricBand {
 public:
  // Starts a matrix of zeros. No equation is coupled to one that is farther than `width` away.
  void start(int equations, int width);

  double& operator()(int row, int column) { return this->row(row)[column]; }

  void eliminate();
  void solve(double* x) const;  // replaces the right sides, and has room for size() numbers

  int size() const { return rows; }  // a multiple of four

 private:
  double* row(int e) { return values.data() + static_cast<std::ptrdiff_t>(e) * (2 * reach + 1) + reach - e; }
  const double* row(int e) const { return values.data() + static_cast<std::ptrdiff_t>(e) * (2 * reach + 1) + reach - e; }

  int rows = 0, width = 0;
  std::ptrdiff_t reach = 0;  // of a row to both sides of its diagonal
  std::vector<double> values;
};
