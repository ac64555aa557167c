#include <algorithm>

#include "obs/eigen.h"
#include "sen/parametersummary.h"
#include "util/printers.h"

namespace {

// Variances of logarithms are relative already. Those of values are made so; only values of 0 can't scale anything.
std::vector<double> scaleFactors(const Sen& sen, int ITERCONV, const Parameters& parameters, Units& units) {
  std::vector<double> factors;
  for (const int p : sen.IESTLIST) {
    double s = sen.list[p].LN > 0 ? 1 : ITERCONV <= 1 ? sen.list[p].BSTART : double{parameters.table[p].B};
    if (s == 0) {
      s = 1;
      units.write(units.GLOBAL, "(/,' THE SCALE OF PARAMETER \"',A,'\" WOULD BE 0: 1 IS USED')"_f,
                  nameColumns(parameters.table[p].PARNAM));
    }
    factors.push_back(s);
  }
  return factors;
}

struct Eigen {
  double value;
  std::vector<double> vector;
};

// In increasing order.
std::vector<Eigen> eigenvectors(SquareMatrix A, Units& units) {
  std::vector<double> values;
  if (!findEigenvectors(A, values))
    units.write(units.GLOBAL, "(/,' WARNING:  TOO MANY ITERATIONS IN SPES1BAS6TQ',/)"_f);
  std::vector<Eigen> all;
  for (int k = 0; k < A.size; ++k) {
    all.push_back({values[k], {}});
    for (int i = 0; i < A.size; ++i) all.back().vector.push_back(A(i, k));
  }
  std::ranges::stable_sort(all, {}, &Eigen::value);
  return all;
}

void printTest(const SquareMatrix& A, const std::vector<Eigen>& all, Units& units) {
  units.write(units.GLOBAL, "(/,' EIGENVECTOR TEST')"_f);
  for (std::size_t k = 0; k < all.size(); ++k) {
    const std::vector<double>& v = all[k].vector;
    units.write(units.GLOBAL, "(/,' VECTOR NUMBER',I3,/,/,6X,'VECTOR',5X,'MTRX*VEC ',4X,'RATIO')"_f, k + 1);
    for (int i = 0; i < A.size; ++i) {
      double product = 0;
      for (int j = 0; j < A.size; ++j) product += A(i, j) * v[j];
      units.write(units.GLOBAL, "(1X,3G12.5)"_f, v[i], product, v[i] == 0 ? 0. : product / v[i]);
    }
  }
}

}  // namespace

void SPES1BAS6EIG(const Pes& pes, const Sen& sen, int ITERCONV, const Parameters& parameters, Units& units) {
  const int IOUT = units.GLOBAL, NPE = sen.NPE();
  const std::vector<double> s = scaleFactors(sen, ITERCONV, parameters, units);
  SquareMatrix A = pes.VCOVMAT;
  for (int i = 0; i < NPE; ++i)
    for (int j = 0; j < NPE; ++j) A(i, j) /= s[i] * s[j];
  units.write(IOUT, "(/,10X,'SCALED W/ PARAM.',/,10X,16('-'))"_f);
  UPRINT2DREAL(std::vector<Real>(A.values.begin(), A.values.end()), "SCALED W/ PARAM.", 1, 1, NPE, NPE, -1, pes.IPRCOV,
               IOUT, units);

  const std::vector<Eigen> all = eigenvectors(A, units);
  std::vector<double> row;
  for (const Eigen& e : all) row.push_back(e.value);
  const Format& values = "(/,4X,1P,8E13.4,10(:,/,4X,8E13.4))"_f;
  units.write(IOUT, "(/,' EIGENVALUES')"_f);
  units.write(IOUT, values, std::span<const double>(row));
  units.write(IOUT, "(/,' EIGENVECTORS')"_f);
  for (int i = 0; i < NPE; ++i) {
    for (int k = 0; k < NPE; ++k) row[k] = all[k].vector[i];
    units.write(IOUT, "(/,A,1P,8E13.4,10(:,/,4X,8E13.4))"_f, typeColumns(parameters.table[sen.IESTLIST[i]].PARTYP),
                std::span<const double>(row));
  }
  printTest(A, all, units);
}
