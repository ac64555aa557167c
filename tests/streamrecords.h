#pragma once
#include <string>
#include <vector>

// Records of the stream package, which are in fixed form whatever the model's other files are.

inline std::string fixedColumns(std::size_t width, const std::vector<std::string>& fields) {
  std::string line;
  for (const std::string& field : fields) line += std::string(width - field.size(), ' ') + field;
  return line;
}

// All records but those of reaches and tributaries have columns of 10.
inline std::string streamRecord(const std::vector<std::string>& fields) { return fixedColumns(10, fields) + "\n"; }

struct Bed {
  std::string stage, conductance, bottom, top;
};
inline std::string streamReach(int row, int column, int segment, int number, const std::string& flow, const Bed& bed) {
  return fixedColumns(5, {"1", std::to_string(row), std::to_string(column), std::to_string(segment),
                          std::to_string(number)}) +
         fixedColumns(15, {flow}) + fixedColumns(10, {bed.stage, bed.conductance, bed.bottom, bed.top}) + "\n";
}
