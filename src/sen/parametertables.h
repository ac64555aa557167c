#pragma once
#include <span>

#include "obs/matrix.h"
#include "records/units.h"
#include "sen/sen.h"

// Tables of estimated parameters, in their order.

std::string nameOf(const Sen& sen, const Parameters& parameters, int k);  // of estimated parameter k, 10 characters
std::vector<double> estimates(const Sen& sen, const Parameters& parameters);

// Names, six in a line, and a value for each.
void printEstimates(const Sen& sen, const Parameters& parameters, std::span<const double> values, int IOUT,
                    Units& units);

// A matrix with names above its columns and before its rows. The format code chooses digits and values in a line.
void UPRINTPARMAT(const SquareMatrix& matrix, const Sen& sen, const Parameters& parameters, int IPRCOV, int IOUT,
                  Units& units);

// The same as a data set, which belongs to the extended set of output files.
void writeParameterMatrix(const SquareMatrix& matrix, std::string_view suffix, const Sen& sen, const Observations& obs,
                          const Parameters& parameters, Units& units);
