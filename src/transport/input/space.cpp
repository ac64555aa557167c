#include "transport/input/define.h"

// The listings tell how many array elements transport takes. Cells have many of them, and each array has its place here
// for as long as the listing counts it.

namespace {

struct Counts {
  long X = 0, IX = 0;
};

// A matrix row has room for 19 neighbours of every other cell, and the solver for a few directions.
Counts implicitDispersion(const Subgrid& s) {
  const long N = s.nodes(), H = N / 2 + 1;
  return {.X = 3 * N + 1 + 23 * H, .IX = 15 * N + 39 * H + (s.NSCOL + 2L) * (s.NSROW + 2L) * (s.NSLAY + 2L)};
}

long openFaces(const Subgrid& s) {  // beyond which the flow grid goes on
  const long faces[] = {long{s.NSROW} * s.NSLAY, long{s.NSCOL} * s.NSLAY, s.plane()};
  long open = 0;
  for (Side side : SIDES)
    if (s.opensTo(side)) open += faces[axisOf(side)];
  return open;
}

Counts particles(const Qsl& qsl) {
  const long N = qsl.subgrid.nodes(), NPMAX = qsl.options.NPMAX;
  const bool listed = qsl.files.has("IPDL") || qsl.files.has("IPDA");
  const long NPTCOORD = listed ? 2 : std::abs(long{qsl.options.NPTPND}) + 1;
  return {.X = 4 * NPMAX + N + 3 * NPTCOORD, .IX = NPMAX + qsl.options.MXVACANT + 3 * N};
}

// ELLAM has 27 coefficients for each node, twice, and their indices.
Counts ellam(const Qsl& qsl, const Grid& grid) {
  const Subgrid& s = qsl.subgrid;
  const long N = s.nodes(), NC = s.NSCOL, NR = s.NSROW, plane = s.plane(), nodes = grid.nodes();
  const long F = 2 * (NR * s.NSLAY + NC * s.NSLAY + plane), B = openFaces(s);
  return {.X = 3 * F + 56 * N + 45 * nodes + 32 * B + 2 * (NC + NR) + 2 * NR * (NC - 1) + 2 * NC * (NR - 1) + plane +
               3 * (2 * NC - 1) * (2 * NR - 1) + 2 * plane,
          .IX = F + 33 * B + 89 * N + 2 + 2 * plane + nodes};
}

Counts dispersion(const Qsl& qsl) {
  const long N = qsl.subgrid.nodes();
  if (!qsl.options.disperses()) return {};
  if (qsl.options.NODISP) return {.X = 3 * N};
  Counts counts{.X = 9 * N + 3L * qsl.subgrid.NSLAY};
  if (qsl.options.QSLMETHOD() != 2) return counts;
  const Counts solver = implicitDispersion(qsl.subgrid);
  return {counts.X + solver.X, solver.IX};
}

long reactions(const Qsl& qsl, Units& units) {
  const long N = qsl.subgrid.nodes();
  long DK = 0, DP = 0;
  if (qsl.dk) {
    DK = N * (qsl.dk->DKGROW + qsl.dk->DKDECAY + qsl.dk->DKGROWS + qsl.dk->DKDECAYS);
    units.write(units.IOUTQSL, "(1X,I8,' ELEMENTS IN X ARRAY ARE USED BY DK')"_f, DK);
  }
  if (qsl.dp) {
    DP = N * (3 + qsl.dp->DPZERO + qsl.dp->DPFIRST);
    for (int IOUT : {units.IOUTQSL, units.GLOBAL}) {
      units.writeFree(IOUT, " DP6AL");
      units.write(IOUT, "(1X,I8,' ELEMENTS IN X ARRAY ARE USED BY DP')"_f, DP);
    }
  }
  return DK + DP;
}

// Flows and concentrations of what enters and leaves, and the faces.
Counts exchange(const Qsl& qsl) {
  const Subgrid& s = qsl.subgrid;
  const long N = s.nodes(), plane = s.plane();
  const long open = openFaces(s), flows = 3 * N + (long{s.NSROW} + s.NSCOL) * s.NSLAY + plane;
  return {.X = 8 * N + 1 + open + 4 * plane + s.NCBDYARR() + flows + (qsl.options.has("MNW2") ? 2 * N : 0),
          .IX = 3 * open + N + 1};
}

}  // namespace

void QSL1BASAL(const Qsl& qsl, const Grid& grid, Space& space, Units& units) {
  const long N = qsl.subgrid.nodes();
  Counts all{.X = 6 * N + reactions(qsl, units)};
  for (const Counts& part : {qsl.options.particles() ? particles(qsl) : ellam(qsl, grid), dispersion(qsl), exchange(qsl)}) {
    all.X += part.X;
    all.IX += part.IX;
  }
  space.X += all.X;
  space.IX += all.IX;
  if (qsl.options.particles()) space.Z += N;
  for (int IOUT : {units.GLOBAL, units.IOUTQSL}) {
    units.write(IOUT, "(1X,I12,' ELEMENTS IN X ARRAY ARE USED BY QSL')"_f, all.X);
    units.write(IOUT, "(1X,I8,' ELEMENTS IN IX ARRAY ARE USED BY QSL')"_f, all.IX);
  }
}
