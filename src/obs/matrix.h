#pragma once
#include <cstddef>
#include <vector>

// A square matrix of a few rows, row after row.
struct SquareMatrix {
  explicit SquareMatrix(int size = 0)
      : size(size), values(static_cast<std::size_t>(size) * static_cast<std::size_t>(size)) {}
  int size;
  std::vector<double> values;
  double& operator()(int i, int j) { return values[static_cast<std::size_t>(i) * size + j]; }
  double operator()(int i, int j) const { return values[static_cast<std::size_t>(i) * size + j]; }
};
