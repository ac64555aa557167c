#pragma once
#include <vector>

#include "obs/matrix.h"

// Symmetric equations with 1, or a little more, on the diagonal: the normal equations of a regression, scaled.

// Turns A into factors L D Lᵀ: D on the diagonal, L below it. Returns how many rows that went well with: all of them, unless the
// parameter of the next row can't be told from those before it.
int factor(SquareMatrix& A);
std::vector<double> solve(const SquareMatrix& factors, std::vector<double> g);
SquareMatrix inverse(const SquareMatrix& factors);
