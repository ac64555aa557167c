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
  bool freeForm = false;  // whatever the option FREE says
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
    {"DE4",   true,  false, FileRole::Solver, true},
    {"SOR",   true,  false, FileRole::Solver},
    {"OC",    true,  true},
    {"PCG",   true,  false, FileRole::Solver},
    {"LMG",   true,  true,  FileRole::Solver},
    {"QSL",   true,  false},
    {"FHB",   true,  true,  FileRole::Other, true},
    {"RES",   true,  true},
    {"STR",   true,  true},
    {"IBS",   true,  true},
    {"CHD",   true,  true},
    {"HFB6",  true,  true,  FileRole::Other, true},
    {"LAK",   true,  true},
    {"LPF",   true,  false, FileRole::LayerFlow, true},
    {"DIS",   true,  true,  FileRole::Other, true},
    {"SEN",   true,  false, FileRole::Other, true},
    {"PES",   true,  false, FileRole::Other, true},
    {"OBS",   true,  true,  FileRole::Other, true},
    {"HOB",   true,  true,  FileRole::Other, true},
    {"ADV2",  true,  true,  FileRole::Other, true},
    {"COB",   true,  true},
    {"ZONE",  true,  true,  FileRole::Other, true},
    {"MULT",  true,  true,  FileRole::Other, true},
    {"DROB",  true,  true,  FileRole::Other, true},
    {"RVOB",  true,  true,  FileRole::Other, true},
    {"GBOB",  true,  true,  FileRole::Other, true},
    {"STOB",  true,  true,  FileRole::Other, true},
    {"HUF2",  true,  false, FileRole::LayerFlow, true},
    {"CHOB",  true,  true,  FileRole::Other, true},
    {"ETS",   true,  true},
    {"DRT",   true,  true},
    {"DTOB",  true,  true,  FileRole::Other, true},
    {"GMG",   true,  true},
    {"HYD",   true,  true,  FileRole::Other, true},
    {"SFR",   true,  true,  FileRole::Other, true},
    {"GAGE",  true,  true,  FileRole::Other, true},
    {"LVDA",  true,  false, FileRole::Other, true},
    {"LMT6",  true,  true,  FileRole::Other, true},
    {"MNW1",  true,  true},
    {"BRQ",   false, true},
    {"BRQG",  false, true},
    {"KDEP",  true,  false, FileRole::Other, true},
    {"SUB",   true,  true,  FileRole::Other, true},
    {"SWT",   true,  true,  FileRole::Other, true},
    {"MNW2",  true,  true},
    {"MNWI",  true,  true},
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
