#pragma once
#include "obs/matrix.h"

// Replaces a symmetric matrix by its eigenvectors, one in each column, and puts the eigenvalues into d. False when they
// don't come.
bool findEigenvectors(SquareMatrix& V, std::vector<double>& d);
