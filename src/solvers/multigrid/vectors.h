#pragma once
#include <ostream>
#include <span>

#include "state/cells.h"

// The grid of one level: the model's own, or a coarser one.
struct MGDIMS {
  int columns = 0, rows = 0, layers = 0;
  int plane() const { return columns * rows; }
  int cells() const { return plane() * layers; }
  bool operator==(const MGDIMS&) const = default;
};

// A number for every cell of a level.
struct MGVECTOR {
  MGDIMS dims;
  Cells<double> values;

  MGVECTOR() = default;
  explicit MGVECTOR(const MGDIMS& dims) : dims(dims), values(dims.plane(), dims.layers) {}
  double& operator[](int cell) { return values[cell]; }
  double operator[](int cell) const { return values[cell]; }
  int size() const { return values.size(); }
};

// Vectors of different sizes have nothing to do with each other: then these change nothing and return false, and so
// they do when there are no cells.
bool MGVECZERO(MGVECTOR& y);
bool MGVECCOPY(MGVECTOR& y, const MGVECTOR& x);                     // y = x
bool MGVECADD(MGVECTOR& y, const MGVECTOR& x);                      // y = y + x
bool MGVECSUB(MGVECTOR& y, const MGVECTOR& x);                      // y = y − x
bool MGVECRSUB(MGVECTOR& y, const MGVECTOR& x);                     // y = x − y
bool MGVECAXPY(MGVECTOR& y, double a, const MGVECTOR& x);           // y = y + a·x
bool MGVECXPAY(MGVECTOR& y, double a, const MGVECTOR& x);           // y = a·y + x
bool MGVECSCALE(MGVECTOR& y, double a);                             // y = a·y
bool MGVECMULT(MGVECTOR& y, const MGVECTOR& x, const MGVECTOR& w);  // y = x·w, number by number
double MGVECDOT(const MGVECTOR& x, const MGVECTOR& y);              // Σ x·y; 0 when sizes differ
double MGVECMAXABS(const MGVECTOR& x);  // the number of largest size, with its sign; the first of equal ones
double MGVECMAXDIFF(const MGVECTOR& x, const MGVECTOR& y);                     // largest size of x − y
bool MGVECGATHER(MGVECTOR& y, const MGVECTOR& x, std::span<const int> index);  // y(i) = x(index(i)), from 1
// Numbers between lo and hi, always the same ones for a seed; with seed 0 the number hi − lo everywhere.
void MGVECFILL(MGVECTOR& y, double lo, double hi, unsigned seed);

void MGVECWRITE(std::ostream& out, const MGVECTOR& x);      // binary: columns, rows, layers, cells, then the numbers
void MGVECPRINTGRID(std::ostream& out, const MGVECTOR& x);  // a line for every row, a blank one after every layer
void MGVECPRINTLIST(std::ostream& out, const MGVECTOR& x);  // a line for every cell, from 0
