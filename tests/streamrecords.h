#pragma once
#include "fixedrecords.h"

// A reach in the file of the stream package, which is in fixed form whatever the model's other files are.

struct Bed {
  std::string stage, conductance, bottom, top;
};
inline std::string streamReach(int row, int column, int segment, int number, const std::string& flow, const Bed& bed) {
  return fixedColumns(5, {"1", std::to_string(row), std::to_string(column), std::to_string(segment),
                          std::to_string(number)}) +
         fixedColumns(15, {flow}) + fixedColumns(10, {bed.stage, bed.conductance, bed.bottom, bed.top}) + "\n";
}
