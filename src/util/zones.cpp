/*
 * Fills MULTARRAY and ZONEARRAY in two steps. SGLO1BAS6ZONEMULTAL reads the counts NMULT and NZONE
 * from the head of the files, and SGLO1BAS6ZONEMULTRP, which has to come after it on the same
 * units, reads that many arrays. A multiplier array is either read as numbers or worked out by
 * calculate from those before it, so their order in the file matters. A zone array is read as
 * integers.
 */
#include "util/zones.h"

#include <algorithm>
#include <functional>

#include "util/arrays.h"
#include "util/printers.h"

namespace {

// The first record of a file, behind its comments: the number of its arrays.
int readCount(int IN, Units& units) {
  return Words(UREADCOMMENT(IN, units.GLOBAL, units), IN, units.GLOBAL, units).integer();
}

void combine(std::vector<Real>& a, char operation, const std::vector<Real>& b) {
  // The result is written back over a, so b needs at least as many values as a. Here both hold one
  // layer of the grid.
  const auto apply = [&](auto f) { std::transform(a.begin(), a.end(), b.begin(), a.begin(), f); };
  switch (operation) {
    case '-': return apply(std::minus<Real>());
    case '*': return apply(std::multiplies<Real>());
    case '/': return apply(std::divides<Real>());
    default: return apply(std::plus<Real>());
  }
}

// Computes array number n from those before it: A + B * C is (A + B)·C. Operand and operator words alternate; the word
// after the last operand is the print code.
void calculate(int n, std::string_view label, int IN, const Grid& grid, Parameters& parameters, Units& units) {
  const int IOUT = units.GLOBAL;
  auto& arrays = parameters.MULTARRAY;
  std::vector<Real>& result = arrays[n].values;
  units.write(IOUT, "(1X,/,1X,'Calculated multiplier array: ',A)"_f, arrays[n].name);

  Words expression(IN, IOUT, units);
  std::string operation = " ";
  // The blank operator adds, so the first operand lands unchanged on the zeros of the new array.
  // With 2, 3 and 4 in a cell, A + B * C goes 0 + 2 = 2, 2 + 3 = 5, 5 * 4 = 20.
  do {
    const std::string operand = expression.word();
    units.write(IOUT, "(1X,'                        ',A,' ARRAY ',A)"_f, operation, operand);
    int m = 1;
    while (m <= n && !sameName(arrays[m].name, operand)) ++m;
    if (m > n) {
      units.write(IOUT, "(1X,'ARRAY OPERAND HAS NOT BEEN PREVIOUSLY DEFINED:',A)"_f, operand);
      USTOP();
    }
    combine(result, operation[0], arrays[m].values);
    operation = expression.word();
  } while (operation == "+" || operation == "-" || operation == "*" || operation == "/");

  int CODE = 0;
  // A word that is no integer, or has 20 characters or more, counts as code 0. A negative code
  // leaves the array unprinted.
  if (operation.size() >= 20 || !scanText(operation, "(I20)"_f, CODE)) CODE = 0;
  if (CODE >= 0) printCalculated(result, label, 0, CODE, grid.NCOL, grid.NROW, IOUT, units);
}

}  // namespace

void SGLO1BAS6ZONEMULTAL(int ZONE, int MULT, Parameters& parameters, Units& units) {
  if (ZONE > 0) {
    units.write(units.GLOBAL, "(1X,/,1X,'ZONE OPTION, INPUT READ FROM UNIT ',I4)"_f, ZONE);
    parameters.NZONE = readCount(ZONE, units);
    units.write(units.GLOBAL, "(1X,I5,' ZONE ARRAYS')"_f, parameters.NZONE);
  }
  if (MULT > 0) {
    units.write(units.GLOBAL, "(1X,/,1X,'MULTIPLIER OPTION, INPUT READ FROM UNIT ',I4)"_f, MULT);
    parameters.NMULT = readCount(MULT, units);
    units.write(units.GLOBAL, "(1X,I3,' MULTIPLIER ARRAYS')"_f, parameters.NMULT);
  }
}

void SGLO1BAS6ZONEMULTRP(int ZONE, int MULT, const Grid& grid, Parameters& parameters, Units& units) {
  const auto plane = static_cast<std::size_t>(grid.plane());
  for (int n = 1; n <= parameters.NMULT; ++n) {
    parameters.MULTARRAY.resize(n);
    auto& array = parameters.MULTARRAY[n];
    array.values.resize(plane);
    Words record(MULT, units.GLOBAL, units);
    array.name = nameColumns(record.word());
    const std::string label = " MULT. ARRAY: " + array.name;
    // After FUNCTION the expression stands on a record of its own, which calculate reads from the
    // same unit.
    if (record.keyword() == "FUNCTION") calculate(n, label, MULT, grid, parameters, units);
    else UREAD2DREAL(array.values, label, grid.NROW, grid.NCOL, 0, MULT, units.GLOBAL, units);
  }
  for (int n = 1; n <= parameters.NZONE; ++n) {
    parameters.ZONEARRAY.resize(n);
    auto& array = parameters.ZONEARRAY[n];
    array.values.resize(plane);
    const std::string line = readDataLine(ZONE, units);
    // The name ends at a tab or after ten characters, whichever comes first. Without a tab find
    // gives npos, and the ten remain.
    array.name = nameColumns(line.substr(0, std::min<std::size_t>(line.find('\t'), 10)));
    UREAD2DINT(array.values, "  ZONE ARRAY: " + array.name, grid.NROW, grid.NCOL, 0, ZONE, units.GLOBAL, units);
  }
}
