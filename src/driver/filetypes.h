#pragma once
#include <array>
#include <cstddef>
#include <string_view>

// The types of files that packages and processes read, as name files list them, and what the driver must know of each.

// A model has one package for the flow between cells, and a solver. Those with the role of Water bring it to cells from
// outside, or take it.
enum class FileRole { Other, LayerFlow, Solver, Water };

struct FileTypeRow {
  std::string_view type;
  bool rewound;  // for another pass; not when the file is read whole before the first one and never again
  FileRole role = FileRole::Other;
  bool freeForm = false;  // whatever the option FREE says
};

inline constexpr auto CUNIT = std::to_array<FileTypeRow>({
    // type  rewound
    {"BCF6", true,  FileRole::LayerFlow},
    {"WEL",  true,  FileRole::Water},
    {"DRN",  true,  FileRole::Water},
    {"RIV",  true,  FileRole::Water},
    {"EVT",  true,  FileRole::Water},
    {"GHB",  true,  FileRole::Water},
    {"RCH",  true,  FileRole::Water},
    {"SIP",  false, FileRole::Solver},
    {"DE4",  false, FileRole::Solver, true},
    {"SOR",  false, FileRole::Solver},
    {"OC",   true},
    {"PCG",  false, FileRole::Solver},
    {"LMG",  true,  FileRole::Solver},
    {"QSL",  false},
    {"FHB",  true,  FileRole::Water, true},
    {"RES",  true,  FileRole::Water},
    {"STR",  true,  FileRole::Water},
    {"IBS",  true,  FileRole::Water},
    {"CHD",  true},
    {"HFB6", true,  FileRole::Other, true},
    {"LAK",  true,  FileRole::Water},
    {"LPF",  false, FileRole::LayerFlow, true},
    {"DIS",  true,  FileRole::Other, true},
    {"SEN",  false, FileRole::Other, true},
    {"PES",  false, FileRole::Other, true},
    {"OBS",  true,  FileRole::Other, true},
    {"HOB",  true,  FileRole::Other, true},
    {"ADV2", true,  FileRole::Other, true},
    {"COB",  true},
    {"ZONE", true,  FileRole::Other, true},
    {"MULT", true,  FileRole::Other, true},
    {"DROB", true,  FileRole::Other, true},
    {"RVOB", true,  FileRole::Other, true},
    {"GBOB", true,  FileRole::Other, true},
    {"STOB", true,  FileRole::Other, true},
    {"HUF2", false, FileRole::LayerFlow, true},
    {"CHOB", true,  FileRole::Other, true},
    {"ETS",  true,  FileRole::Water},
    {"DRT",  true,  FileRole::Water},
    {"DTOB", true,  FileRole::Other, true},
    {"GMG",  true},
    {"HYD",  true,  FileRole::Other, true},
    {"SFR",  true,  FileRole::Water, true},
    {"GAGE", true,  FileRole::Other, true},
    {"LVDA", false, FileRole::Other, true},
    {"LMT6", true,  FileRole::Other, true},
    {"MNW1", true,  FileRole::Water},
    {"BRQ",  true,  FileRole::Water},
    {"BRQG", true},
    {"KDEP", false, FileRole::Other, true},
    {"SUB",  true,  FileRole::Water, true},
    {"SWT",  true,  FileRole::Water, true},
    {"MNW2", true,  FileRole::Water},
    {"MNWI", true},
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
