#pragma once
#include <array>
#include <cstddef>
#include <string_view>

// The types of files that packages and processes read, as name files list them, and what the driver must know of each.

enum class FileRole { Other, LayerFlow, Solver };  // a model has one package for the flow between cells, and a solver

struct FileTypeRow {
  std::string_view type;
  bool built;    // whoever builds a package makes this true; until then a run that lists the type stops
  bool rewound;  // for another pass; not when the file is read whole before the first one and never again
  FileRole role = FileRole::Other;
};

inline constexpr auto CUNIT = std::to_array<FileTypeRow>({
    // type   built  rewound
    {"BCF6",  true,  true,  FileRole::LayerFlow},
    {"WEL",   true,  true},
    {"DRN",   true,  true},
    {"RIV",   true,  true},
    {"EVT",   true,  true},
    {"GHB",   true,  true},
    {"RCH",   true,  true},
    {"SIP",   true,  false, FileRole::Solver},
    {"DE4",   true,  false, FileRole::Solver},
    {"SOR",   true,  false, FileRole::Solver},
    {"OC",    true,  true},
    {"PCG",   true,  false, FileRole::Solver},
    {"LMG",   true,  true,  FileRole::Solver},
    {"QSL",   false, true},
    {"FHB",   true,  true},
    {"RES",   true,  true},
    {"STR",   true,  true},
    {"IBS",   true , true},
    {"CHD",   true,  true},
    {"HFB6",  true,  true},
    {"LAK",   false, true},
    {"LPF",   true,  false, FileRole::LayerFlow},
    {"DIS",   true,  true},
    {"SEN",   false, false},
    {"PES",   false, false},
    {"OBS",   false, true},
    {"HOB",   false, true},
    {"ADV2",  false, true},
    {"COB",   true,  true},
    {"ZONE",  true,  true},
    {"MULT",  true,  true},
    {"DROB",  false, true},
    {"RVOB",  false, true},
    {"GBOB",  false, true},
    {"STOB",  false, true},
    {"HUF2",  true,  false, FileRole::LayerFlow},
    {"CHOB",  false, true},
    {"ETS",   true,  true},
    {"DRT",   true,  true},
    {"DTOB",  false, true},
    {"GMG",   true,  true},
    {"HYD",   false, true},
    {"SFR",   true,  true},
    {"GAGE",  false, true},
    {"LVDA",  true,  false},
    {"LMT6",  false, true},
    {"MNW1",  true,  true},
    {"BRQ",   false, true},
    {"BRQG",  false, true},
    {"KDEP",  true,  false},
    {"SUB",   true , true},
    {"SWT",   true , true},
    {"MNW2",  true , true},
    {"MNWI",  true , true},
});

// The row of a type, CUNIT.size() when there is none.
constexpr std::size_t rowOf(std::string_view type) {
  std::size_t row = 0;
  while (row < CUNIT.size() && CUNIT[row].type != type) ++row;
  return row;
}

// A type named in the source: a misspelt one doesn't compile.
struct FileType {
  std::size_t row;
  consteval FileType(const char* type) : row(rowOf(type)) {
    if (row == CUNIT.size()) throw "no such file type";  // an error that the compiler reports
  }
};
