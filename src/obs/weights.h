#pragma once
#include <string_view>
#include <vector>

#include "obs/matrix.h"
#include "records/units.h"

// Weights of the observations that aren't heads: the inverse of the matrix of their variances and covariances, and the
// square root of that. Only observations of one input file have covariances, so the matrix is a row of blocks; most
// blocks are a single number. Rows count from 0.
class WeightMatrix {
 public:
  void add(double variance);                 // another observation, by itself
  void add(const SquareMatrix& covariance);  // all observations of a file
  void invert(Units& units);                 // once all are there: variances become weights

  int size() const { return static_cast<int>(places.size()); }
  double WTQ(int i, int j) const { return element(&Block::WTQ, i, j); }  // before `invert`: the covariance
  double WTQSQRT(int i, int j) const { return element(&Block::WTQSQRT, i, j); }
  // The observations that share covariances with observation i, itself among them: `first` and those before `end`.
  struct Range {
    int first, end;
  };
  Range correlatedWith(int i) const {
    const Block& b = blocks[places[i]];
    return {b.first, b.first + b.WTQ.size};
  }
  double LOGDETWT = 0;      // logarithm of the determinant
  bool OBSFULLCOV = false;  // a file gave a full matrix

  // Row i of the square root times the values of all observations that are `used`.
  template <class Value, class Used>
  double weighted(int i, Value value, Used used) const {
    const Block& b = blocks[places[i]];
    double sum = 0;
    for (int j = 0; j < b.WTQSQRT.size; ++j)
      if (used(b.first + j)) sum += b.WTQSQRT(i - b.first, j) * value(b.first + j);
    return sum;
  }

 private:
  struct Block {
    int first;
    SquareMatrix WTQ, WTQSQRT;
  };
  double element(SquareMatrix Block::*matrix, int i, int j) const {
    const Block& b = blocks[places[i]];
    return places[i] == places[j] ? (b.*matrix)(i - b.first, j - b.first) : 0;
  }
  std::vector<Block> blocks;
  std::vector<int> places;  // by observation: its block
};

// Inverse and inverse square root of a symmetric matrix, both symmetric, and the logarithm of its determinant. `name`
// tells users which matrix can't be inverted: one of variances and covariances is positive definite, or it is wrong.
struct InverseRoot {
  SquareMatrix inverse, root;
  double logDeterminant;
};
InverseRoot UMATSQRT(const SquareMatrix& A, std::string_view name, Units& units);
