#include "sen/parametertables.h"

#include "obs/matrixtable.h"

std::string nameOf(const Sen& sen, const Parameters& parameters, int k) {
  return nameColumns(parameters.table[sen.IESTLIST[k]].PARNAM);
}

std::vector<double> estimates(const Sen& sen, const Parameters& parameters) {
  std::vector<double> values;
  for (const int p : sen.IESTLIST) values.push_back(parameters.table[p].B);
  return values;
}

void printEstimates(const Sen& sen, const Parameters& parameters, std::span<const double> values, int IOUT,
                    Units& units) {
  std::string line;
  for (int k = 0; k < sen.NPE(); ++k) {
    line += "   " + nameOf(sen, parameters, k);
    if (k % 6 < 5 && k + 1 < sen.NPE()) continue;
    units.write(IOUT, "(A)"_f, line);
    line.clear();
  }
  units.write(IOUT, "(1X)"_f);
  units.write(IOUT, "(6(2X,1P,G11.4))"_f, values);
}

namespace {

const MatrixForm& formOf(int IPRCOV) {
  static const MatrixForm forms[] = {
      {11, "(1X,1P,G10.3)"_f, 11}, {10, "(1X,1P,G11.4)"_f, 12}, {9, "(1X,1P,G12.5)"_f, 13}, {8, "(1X,1P,G13.6)"_f, 14},
      {8, "(1X,1P,G14.7)"_f, 15},  {6, "(1X,1P,G10.3)"_f, 11},  {5, "(1X,1P,G11.4)"_f, 12}, {5, "(1X,1P,G12.5)"_f, 13},
      {4, "(1X,1P,G13.6)"_f, 14},  {4, "(1X,1P,G14.7)"_f, 15}};
  return forms[IPRCOV >= 1 && IPRCOV <= 10 ? IPRCOV - 1 : 0];
}

}  // namespace

void UPRINTPARMAT(const SquareMatrix& matrix, const Sen& sen, const Parameters& parameters, int IPRCOV, int IOUT,
                  Units& units) {
  std::vector<std::string> names;
  for (int k = 0; k < sen.NPE(); ++k) names.push_back(nameOf(sen, parameters, k));
  printMatrix(matrix, names, 11, formOf(IPRCOV), IOUT, units);
}

void writeParameterMatrix(const SquareMatrix& matrix, std::string_view suffix, const Sen& sen, const Observations& obs,
                          const Parameters& parameters, Units& units) {
  if (!obs.OBSALLFILES) return;
  const int unit = openDataSet(obs, suffix, 7, units);
  if (unit == 0) return;
  std::string names;
  for (int k = 0; k < sen.NPE(); ++k) names += "  " + nameOf(sen, parameters, k) + "   ";
  units.write(unit, "(A)"_f, names);
  const auto n = static_cast<std::size_t>(matrix.size);
  for (std::size_t i = 0; i < n; ++i)  // it is symmetric
    units.write(unit, "(500(G14.7,1X))"_f, std::span(matrix.values).subspan(i * n, n));
  units.close(unit);
}
