#pragma once
#include <cstddef>
#include <vector>

// A symmetric matrix that couples each equation to near ones only, and its elimination. Equations count from 0.
//
// Elimination fills an equation up to the last one that any equation before it is coupled to, and no further: each row
// is stored from its diagonal to there. Four neighbouring rows, a group, end in the same column, so that they can be
// used together. Numbers have 8 bytes in both programs: a direct solution has no later iterations to mend what rounding
// did.
class Band {
 public:
  // Starts a matrix of zeros. `last` tells for each equation the last one it is coupled to, itself if there is none.
  void start(const std::vector<int>& last);

  double& operator()(int row, int column) { return this->row(row)[column]; }  // row ≤ column

  // The matrix becomes Uᵀ·D·U: D on the diagonal, and U, whose diagonal is 1, beyond it. The diagonal's numbers have
  // come out of sums of the sizes given: that tells which pivots are nothing but rounding errors and in truth 0.
  void eliminate(const std::vector<double>& sizes);

  // An equation from which elimination has left no coefficient, and what it has left of its right side.
  struct Rest {
    int equation = -1;
    double value = 0;
  };
  // Replaces the right sides in x, which has room for size() numbers, by the solution. Equations without coefficients
  // get 0; the largest rest of theirs is returned.
  Rest solve(double* x) const;

  int size() const { return static_cast<int>(rows.size()); }  // a multiple of four
  std::size_t stored() const { return values.size(); }

 private:
  double* row(int e) { return values.data() + rows[static_cast<std::size_t>(e)]; }
  const double* row(int e) const { return values.data() + rows[static_cast<std::size_t>(e)]; }

  std::vector<double> values;
  std::vector<std::ptrdiff_t> rows;  // where column 0 of each row would be
  std::vector<int> ends;             // by group: the column after the last one
};
