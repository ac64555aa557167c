#include "transport/flowstep/barriers.h"

void QSL1CHFBAL(const Hfb& hfb, const QslFiles& files, const Subgrid& subgrid, Space& space, Units& units) {
  if (!files.has("CHFB")) return;
  const long barriers = hfb.MXHFBACT(), RX = 4 * barriers, IR = 2L * subgrid.nodes() + barriers;
  space.RX += RX;
  space.IR += IR;
  for (int IOUT : {units.IOUTQSL, units.LIST})
    units.write(IOUT, "(1X,I10,' ELEMENTS IN RX AND IR ARRAYS ARE USED BY CHFB')"_f, RX + IR);
}

namespace {

// Each line has properties for barriers IRANGE1 to IRANGE2. The last one is that with the last barrier. Returns which
// barriers have any.
std::vector<char> readProperties(int IN, std::vector<Dispersion::Barrier>& CHFBPROP, Units& units) {
  const int IOUT = units.IOUTQSL, count = static_cast<int>(CHFBPROP.size());
  std::vector<char> defined(CHFBPROP.size());
  int IRANGE2 = 0;
  for (int line = 1; IRANGE2 != count; ++line) {
    int IRANGE1;
    Dispersion::Barrier p;
    units.readFree(IN, IRANGE1, IRANGE2, p.ALPHAL, p.ALPHATH, p.ALPHATV, p.DIFFUS);
    if (line == 1 && IRANGE1 != 1) {
      units.writeFree(IOUT, "***ERROR***  CHFB INPUT: IRANGE1 ON FIRST LINE MUST BE SET TO 1");
      USTOP();
    }
    if (IRANGE1 < 1) {
      units.writeFree(IOUT, "***ERROR***  CHFB INPUT: IRANGE1 < ZERO  ON LINE ", line);
      USTOP();
    }
    if (IRANGE2 > count) {
      units.writeFree(IOUT, "***ERROR***  CHFB INPUT: IRANGE2 > TOTAL  NUMBER OF BARRIERS ON LINE ", line);
      USTOP();
    }
    for (int b = IRANGE1 - 1; b < IRANGE2; ++b) {
      CHFBPROP[b] = p;
      defined[b] = 1;
    }
    units.write(IOUT, "(' HFB RANGE:',I4,' TO',I4,/,'  LONGITUDINAL DISPERSIVITY = ',1P,E13.4,/,"
                      "'  TRANSVERSE HORIZ DISP     = ',E13.4,/,'  TRANSVERSE VERT DISP      = ',E13.4,/,"
                      "'  DIFFUSION COEFFICIENT     = ',E13.4)"_f,
                IRANGE1, IRANGE2, p.ALPHAL, p.ALPHATH, p.ALPHATV, p.DIFFUS);
  }
  return defined;
}

}  // namespace

void QSL1CHFBRP(const Hfb& hfb, const Grid& grid, const Flow& flow, const QslFiles& files, const Subgrid& subgrid,
                Dispersion& dispersion, Units& units) {
  const int IOUT = units.IOUTQSL;
  if (!files.has("CHFB")) {
    units.write(IOUT, "(/,' ***WARNING*** CHFB INACTIVE!  USE OF CHFB PACKAGE IS STRONGLY RECOMMENDED WHEN USING ',"
                      "'QSL AND HFB')"_f);
    return;
  }
  const auto& barriers = hfb.active;
  dispersion.CHFBPROP.resize(barriers.size());
  units.write(IOUT, "(/,'CHFB: NUMBER OF BARRIERS = ',I4)"_f, barriers.size());
  const std::vector<char> defined = readProperties(files.unit("CHFB"), dispersion.CHFBPROP, units);
  for (std::size_t b = 0; b < barriers.size(); ++b)
    if (!defined[b])
      units.write(IOUT, "('***WARNING***  PROPERTIES OF BARRIER ',I4,' NOT DEFINED; ASSUME ALL = 0.0')"_f, b + 1);

  for (Cells<char>& IHFB : dispersion.IHFB) IHFB = subgrid.cells<char>();
  for (std::size_t b = 0; b < barriers.size(); ++b) {
    const Axis axis = barriers[b].inRow ? COLUMN : ROW;
    const int n = subgrid.cell(grid.place(barriers[b].cell));
    if (n < 0 || !subgrid.has(n, highSide(axis))) continue;
    const int next = n + subgrid.step(highSide(axis));
    if (flow.IBOUND[subgrid.inGrid[n]] == 0 || flow.IBOUND[subgrid.inGrid[next]] == 0) continue;
    dispersion.IHFB[axis][n] = 1;
    dispersion.CHFBPROP[b].cell = n;
    dispersion.CHFBPROP[b].axis = axis;
  }
}
