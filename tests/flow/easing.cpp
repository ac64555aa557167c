#include "aquifer.h"
#include "flow/easing.h"

namespace {

// Sand on loam in two rows of four cells. Below the sand are water tables, a cell that is just getting full, and full ones.
struct SandOnLoam : Aquifer {
  Easing easing;

  SandOnLoam() : Aquifer(4, 2, {20, 10, 0}) {
    readLpf("0 -999 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 5\nCONSTANT .1\nCONSTANT 1\nCONSTANT .02\n");
    flow.easing = &easing;
    easing.upstream = 0;
    flow.HNEW.fill(20);
    formulate(1);
    easing.fullRow = flow.CONDROW, easing.fullColumn = flow.CONDCOL;
    const double heads[] = {10.01, 12, 19, 21, 13, 10.4, 17, 15, 4, 9.9, 10.05, 14, 10.02, 6, 8, 11.5};
    for (int n = 0; n < 16; ++n) flow.HNEW[n] = heads[n];
  }
};

}  // namespace

TEST(Easing, ChangesWithHeads) {
  for (const auto& [part, upstream] : {std::pair{1., 1.}, {0.1, 1.}, {0.01, 0.3}, {0.01, 0.}}) {
    SandOnLoam at;
    at.easing.part = part, at.easing.upstream = upstream;
    at.formulate(2);
    ConductanceChanges changes(at.grid);
    at.lpf->conductancesByHead(at.flow, changes.byHead, changes.byOtherHead);
    easeChanges(*at.lpf, at.flow, changes);
    double sum = 0;
    for (int cell = 0; cell < 16; ++cell) {
      constexpr double STEP = 1e-5;
      SandOnLoam above, below;
      for (SandOnLoam* moved : {&above, &below}) {
        moved->easing.part = part, moved->easing.upstream = upstream;
        moved->flow.HNEW[cell] += moved == &above ? STEP : -STEP;
        moved->formulate(2);
      }
      for (const Face face : FACES) {
        const auto expect = [&, part = part, upstream = upstream](int first, double change) {
          const double slope = (conductances(face, above.flow)[first] - conductances(face, below.flow)[first]) / (2 * STEP);
          EXPECT_NEAR(change, slope, 1e-4 * std::abs(slope) + 1e-6) << part << ' ' << upstream << " cell " << cell << " face " << int(face);
          sum += std::abs(slope);
        };
        expect(cell, changes.byHead[face][cell]);
        if (const int before = cell - stepTo(face, at.grid); before >= 0) expect(before, changes.byOtherHead[face][before]);
      }
    }
    EXPECT_GT(sum, 1);
  }
}
