#pragma once
#include "fixedrecords.h"
#include "models/model.h"

// The two programs, and how closely each can solve a model: the last record of PCG, and the imbalance that is left.
struct Program {
  std::string name, closure;
  double balance;
};
const Program programs[] = {{"simulator", fixedRecord({"1e-10", "1e-9", "1.", "0", "0", "1", "1."}), 1e-9},
                            {"simulator-r4", fixedRecord({"1e-5", "1e-4", "1.", "0", "0", "1", "1."}), 1e-4}};
