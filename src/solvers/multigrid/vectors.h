#pragma once
#include <ostream>
#include <span>

#include "state/cells.h"

// The grid of one level: the model's own, or a coarser one.
struct MgDims {
  int columns = 0, rows = 0, layers = 0;
  int plane() const { return columns * rows; }
  int cells() const { return plane() * layers; }
  bool operator==(const MgDims&) const = default;
};

// A number for every cell of a level.
struct MgVector {
  MgDims dims;
  Cells<double> values;

  MgVector() = default;
  explicit MgVector(const MgDims& dims) : dims(dims), values(dims.plane(), dims.layers) {}
  double& operator[](int cell) { return values[cell]; }
  double operator[](int cell) const { return values[cell]; }
  int size() const { return values.size(); }
};

// Vectors of different sizes have nothing to do with each other: then these change nothing and return false.
void MGVECZERO(MgVector& y);
bool MGVECCOPY(MgVector& y, const MgVector& x);                     // y = x
bool MGVECADD(MgVector& y, const MgVector& x);                      // y = y + x
bool MGVECSUB(MgVector& y, const MgVector& x);                      // y = y − x
bool MGVECRSUB(MgVector& y, const MgVector& x);                     // y = x − y
bool MGVECAXPY(MgVector& y, double a, const MgVector& x);           // y = y + a·x
bool MGVECXPAY(MgVector& y, double a, const MgVector& x);           // y = a·y + x
void MGVECSCALE(MgVector& y, double a);                             // y = a·y
bool MGVECMULT(MgVector& y, const MgVector& x, const MgVector& w);  // y = x·w, number by number
double MGVECDOT(const MgVector& x, const MgVector& y);              // Σ x·y; 0 when sizes differ
double MGVECMAXABS(const MgVector& x);  // the number of largest size, with its sign; the first of equal ones
double MGVECMAXDIFF(const MgVector& x, const MgVector& y);                     // largest size of x − y
bool MGVECGATHER(MgVector& y, const MgVector& x, std::span<const int> index);  // y(i) = x(index(i)), from 1
// Numbers between lo and hi, always the same ones for a seed; with seed 0 the number hi − lo everywhere.
void MGVECFILL(MgVector& y, double lo, double hi, unsigned seed);

void MGVECWRITE(std::ostream& out, const MgVector& x);      // binary: columns, rows, layers, cells, then the numbers
void MGVECPRINTGRID(std::ostream& out, const MgVector& x);  // a line for every row, a blank one after every layer
void MGVECPRINTLIST(std::ostream& out, const MgVector& x);  // a line for every cell, from 0
