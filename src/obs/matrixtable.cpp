#include "obs/matrixtable.h"

#include <algorithm>
#include <cmath>

#include "util/words.h"

namespace {

const MatrixForm& formOf(int CODE) {
  static const MatrixForm forms[] = {
      {10, "(1X,1P,G12.3)"_f, 13}, {10, "(1X,1P,G12.4)"_f, 13}, {9, "(1X,1P,G12.5)"_f, 13}, {8, "(1X,1P,G13.6)"_f, 14},
      {8, "(1X,1P,G14.7)"_f, 15},  {5, "(1X,1P,G12.3)"_f, 13},  {5, "(1X,1P,G12.4)"_f, 13}, {5, "(1X,1P,G12.5)"_f, 13},
      {4, "(1X,1P,G13.6)"_f, 14},  {4, "(1X,1P,G14.7)"_f, 15}};
  return forms[CODE >= 1 && CODE <= 10 ? CODE - 1 : 0];
}

// Names above the columns, and a line of periods below them.
void UCOLLBLDAT(std::span<const std::string> names, const MatrixForm& form, int IOUT, Units& units) {
  units.write(IOUT, "(1X)"_f);
  const int count = static_cast<int>(names.size()), length = static_cast<int>(names.front().size());
  for (int first = 0; first < count; first += form.perLine) {
    std::string line;
    for (int j = 0; j < std::min(form.perLine, count - first); ++j) {
      line.resize(static_cast<std::size_t>(length + 1 + (form.width - length - 1) / 2 + form.width * j), ' ');
      line += names[first + j];
    }
    units.write(IOUT, "(1X,A)"_f, line);
  }
  const int periods = form.width * std::min(form.perLine, count) + length;
  units.write(IOUT, "(1X,A)"_f, std::string(static_cast<std::size_t>(periods), '.'));
}

}  // namespace

void printMatrix(const SquareMatrix& matrix, std::span<const std::string> names, std::size_t nameColumns,
                 const MatrixForm& form, int IOUT, Units& units) {
  UCOLLBLDAT(names, form, IOUT, units);
  for (int i = 0; i < matrix.size; ++i) {
    std::string line = " " + padded(names[i], nameColumns);
    for (int j = 0; j < matrix.size; ++j) {
      if (j > 0 && j % form.perLine == 0) {
        units.write(IOUT, "(A)"_f, line);
        line.assign(11, ' ');
      }
      line += formatText(form.value, matrix(j, i));
    }
    units.write(IOUT, "(A)"_f, line);
  }
}

void UPRMATDAT(const SquareMatrix& matrix, std::span<const std::string> names, int CODE, int IOUT, Units& units) {
  printMatrix(matrix, names, 12, formOf(CODE), IOUT, units);
}

std::vector<std::string> names(const Observations& obs, int first, int count) {
  std::vector<std::string> all;
  for (int k = first; k < first + count; ++k) all.push_back(obs.list[k].OBSNAM);
  return all;
}

SquareMatrix readCovarianceMatrix(int IN, int count, double multiplier, Observations& obs, Units& units) {
  std::string FMTIN(20, ' ');
  units.readFree(IN, FMTIN, obs.IPRN);
  const std::optional<Format> format = Format::fromUser(FMTIN);
  if (!format) {
    units.write(units.GLOBAL, "(/,1X,'ERROR: THE FORMAT OF THE COVARIANCE MATRIX IS NONE: ',A)"_f, FMTIN);
    USTOP();
  }
  SquareMatrix covariance(count);
  std::vector<Real> row(static_cast<std::size_t>(count));
  for (int i = 0; i < count; ++i) {
    units.read(IN, *format, std::span<Real>(row));
    covariance(i, i) = std::abs(multiplier * row[i]);
    for (int j = i + 1; j < count; ++j) covariance(i, j) = covariance(j, i) = multiplier * row[j];
  }
  return covariance;
}
