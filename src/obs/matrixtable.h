#pragma once
#include <span>
#include <string>
#include <vector>

#include "obs/observations.h"

// Tables of values for each pair of names. The format code chooses digits and values in a line.
void UPRMATDAT(const SquareMatrix& matrix, std::span<const std::string> names, int CODE, int IOUT, Units& units);

std::vector<std::string> names(const Observations& obs, int first, int count);

// Reads the covariances of `count` observations: a record with their format and a print code, which goes to `obs`, then
// a row for each observation. What stands left of the diagonal is passed over.
SquareMatrix readCovarianceMatrix(int IN, int count, double multiplier, Observations& obs, Units& units);
