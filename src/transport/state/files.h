#pragma once
#include <array>
#include <string_view>
#include <vector>

#include "records/units.h"

// The types of files that the QSL name file lists, besides its listing and the main input.
constexpr std::array<std::string_view, 28> QSLTYPES = {
    "CRCH", "CNCA", "CNCB", "PRTA", "PRTB", "VELA", "VELB", "OBS",  "AGE", "DP",    //
    "DK",   "CHFB", "IPDL", "IPDA", "BFLX", "CBDY", "SSTR", "MNWO", "PCT", "GAM0",  //
    "GAM1", "MEAN", "PTOB", "PRTP", "CCBD", "MBRP", "MBIT", "VBAL"};

// A type named in the source: a misspelt one doesn't compile.
struct QslType {
  std::size_t slot = 0;
  consteval QslType(const char* type) {
    while (QSLTYPES[slot] != type) ++slot;  // running off the table is an error that the compiler reports
  }
};

// The files of transport. They are opened once and stay open to the end of the name file; the listing is
// Units::IOUTQSL.
struct QslFiles {
  int INQSLBAS = 0;                            // unit of the main input
  std::array<int, QSLTYPES.size()> QSLUNIT{};  // unit of each type, 0 when it isn't listed. PRTP has no file.

  // Weighted particles that become one are told on unit 55 when that is a DATA file of transport, which nothing else uses.
  static constexpr int LUMPED = 55;
  bool tellsLumped = false;

  int unit(QslType type) const { return QSLUNIT[type.slot]; }
  bool has(QslType type) const { return unit(type) > 0; }

  // How far the define phase has read the input files. Every pass of the run goes on from there.
  struct Mark {
    int unit, line;
  };
  std::vector<Mark> marks;
};
