#pragma once
#include <span>
#include <string>
#include <vector>

#include "obs/observations.h"

// How a matrix is printed that has names above its columns and before its rows.
struct MatrixForm {
  int perLine;          // values
  const Format& value;  // with the blank before it
  int width;            // columns of a value, and of the name above it
};
// The names have the same length; before a row they take so many columns.
void printMatrix(const SquareMatrix& matrix, std::span<const std::string> names, std::size_t nameColumns,
                 const MatrixForm& form, int IOUT, Units& units);

// A matrix of observations. The format code chooses digits and values in a line.
void UPRMATDAT(const SquareMatrix& matrix, std::span<const std::string> names, int CODE, int IOUT, Units& units);

std::vector<std::string> names(const Observations& obs, int first, int count);

// Reads the covariances of `count` observations: a record with their format and a print code, which goes to `obs`, then
// a row for each observation. What stands left of the diagonal is passed over.
SquareMatrix readCovarianceMatrix(int IN, int count, double multiplier, Observations& obs, Units& units);
