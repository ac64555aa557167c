#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "records/units.h"
#include "state/budget.h"
#include "state/grid.h"
#include "state/time.h"

// Records of the cell-by-cell budget files, which post-processing programs read. Each writer first notes the saving in
// the listing. TEXT has 16 characters. Cells are numbered from 1 in the files.
//
// header            KSTP KPER TEXT NCOL NROW NLAY            (-NLAY in compact records, which go on with:)
//                   method DELT PERTIME TOTIM
// full, method 1    a value for every cell
// method 2          count, then count × (cell, value)
// method 3          by column and row the layer, then by column and row the value of the cell in that layer
// method 4          the values of layer 1
// method 5          1 + NAUX, the NAUX names (16 characters each), count, then count × (cell, value, NAUX values)

void UBUDSV(std::string_view TEXT, int UNIT, std::span<const Real> BUFF, const Grid& grid, const Time& time,
            Units& units);
void UBDSV1(std::string_view TEXT, int UNIT, std::span<const Real> BUFF, const Grid& grid, const Time& time,
            Units& units);
void UBDSV2(std::string_view TEXT, int UNIT, int NLIST, const Grid& grid, const Time& time, Units& units);
// `flows` and INDICATOR, their layers, have one value for each column and row.
void UBDSV3(std::string_view TEXT, int UNIT, std::span<const Real> flows, std::span<const int> INDICATOR, int OPTION,
            const Grid& grid, const Time& time, Units& units);
void UBDSV4(std::string_view TEXT, int UNIT, std::span<const std::string> AUXNAMES, int NLIST, const Grid& grid,
            const Time& time, Units& units);

// What packages that act on the map show beside their flows: the layer of each spot, 0 for none.
inline std::vector<int> layersOf(const OutsideWater& water, const Grid& grid) {
  std::vector<int> layers;
  for (const OutsideFlow& f : water.flows) layers.push_back(f.cell < 0 ? 0 : grid.layerOf(f.cell));
  return layers;
}

// The entries that follow UBDSV2 and UBDSV4, one call each; `cell` counts from 0 as everywhere in the program.
inline void saveEntry(int UNIT, int cell, double value, Units& units) {
  units.writeBinary(UNIT, cell + 1, static_cast<Real>(value));
}
inline void saveEntry(int UNIT, int cell, double value, std::span<const Real> aux, Units& units) {
  units.writeBinary(UNIT, cell + 1, static_cast<Real>(value), aux);
}

// What a package does with the flows of its cells in this time step: above 0 CBUNIT is the unit they are saved on,
// below 0 they are printed.
struct FlowOutput {
  bool print = false, saveArray = false, saveList = false;
  bool saves() const { return saveArray || saveList; }
  FlowOutput(int CBUNIT, const BudgetSaving& saving)
      : print(CBUNIT < 0 && saving.ICBCFL != 0), saveArray(CBUNIT > 0 && saving.ICBCFL == 1),
        saveList(CBUNIT > 0 && saving.ICBCFL == 2) {}
};

// A value for every cell, the sum of what comes into it.
template <class Flows>
Cells<Real> sumByCell(const Flows& flows, const Grid& grid) {
  Cells<Real> sum = grid.cells<Real>();
  for (const auto& f : flows)
    if (f.flow != 0) sum[f.cell] += f.flow;
  return sum;
}

// The water of a package in each of its forms: a value for every cell; a record for each entry; that with its auxiliary values,
// where the user wants them.
void saveByCell(const OutsideWater& water, int UNIT, const Grid& grid, const Time& time, Units& units);
void saveList(const OutsideWater& water, int UNIT, const Grid& grid, const Time& time, Units& units);
void saveList(const OutsideWater& water, int UNIT, bool AUXSAVEFLAG, const Grid& grid, const Time& time, Units& units);

// Saves a term that has a value for every cell, in whichever form, if at all.
inline void saveCells(std::string_view TEXT, int CBUNIT, const BudgetSaving& saving, const Cells<Real>& flows,
                      const Grid& grid, const Time& time, Units& units) {
  const FlowOutput output(CBUNIT, saving);
  if (output.saveArray) UBUDSV(TEXT, CBUNIT, flows.all(), grid, time, units);
  if (output.saveList) UBDSV1(TEXT, CBUNIT, flows.all(), grid, time, units);
}
