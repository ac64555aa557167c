#pragma once
#include <string>
#include <vector>

// Records in fixed columns, each field at the right end of its own.

inline std::string fixedColumns(std::size_t width, const std::vector<std::string>& fields) {
  std::string line;
  for (const std::string& field : fields) line += std::string(width - field.size(), ' ') + field;
  return line;
}

// With columns of 10, as most records have them. Packages that read in free form understand it, too.
inline std::string fixedRecord(const std::vector<std::string>& fields) { return fixedColumns(10, fields) + "\n"; }
