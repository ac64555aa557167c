#include "transport/weighted/seeding.h"

#include <algorithm>
#include <array>
#include <limits>

#include "transport/input/define.h"
#include "util/arrays.h"
#include "util/words.h"

// ---- Input ----

namespace {

struct Density {
  int NPTLAY = 0, NPTROW = 0, NPTCOL = 0;
};

// Every direction with a single cell in the whole flow grid has one particle. Returns by direction what was changed.
std::array<bool, 3> flatten(Density& d, const Grid& grid) {
  std::array<bool, 3> changed{};
  const auto reset = [&](int cells, int& number, Axis axis) {
    changed[axis] = cells == 1 && number != 1;
    if (changed[axis]) number = 1;
  };
  reset(grid.NLAY, d.NPTLAY, LAYER);
  reset(grid.NROW, d.NPTROW, ROW);
  reset(grid.NCOL, d.NPTCOL, COLUMN);
  return changed;
}

void flattenAndTell(Density& d, const Grid& grid, Units& units) {
  const std::array<bool, 3> changed = flatten(d, grid);
  if (changed[LAYER]) units.writeFree(units.IOUTQSL, "NLAY=1, RE-SETTING NPTLAY=1");
  if (changed[ROW]) units.writeFree(units.IOUTQSL, "NROW=1, RE-SETTING NPTROW=1");
  if (changed[COLUMN]) units.writeFree(units.IOUTQSL, "NCOL=1, RE-SETTING NPTCOL=1");
}

void store(int cell, const Density& d, Densities& densities) {
  densities.NPTLAYCELL[cell] = d.NPTLAY;
  densities.NPTROWCELL[cell] = d.NPTROW;
  densities.NPTCOLCELL[cell] = d.NPTCOL;
}

[[noreturn]] void refuseNumbers(Units& units) {
  units.write(units.IOUTQSL, "(/,' ***ERROR*** TOO MANY PARTICLES, OR NUMBERS OF THEM BELOW 0')"_f);
  USTOP("ERROR IN PTWT");
}

// Room for more particles than at the start, unless the file gives another number.
void sizeTable(const Densities& densities, const Subgrid& subgrid, TransportOptions& options, Units& units) {
  double all = 0, most = 0;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    const double count = densities.count(n);
    if (densities.NPTLAYCELL[n] >= 0 && std::min(densities.NPTROWCELL[n], densities.NPTCOLCELL[n]) < 0)
      refuseNumbers(units);
    all += std::max(count, 1.0);  // a cell that starts without any gets one as soon as water comes
    most = std::max(most, count);
  }
  if (2 * all > std::numeric_limits<int>::max() || options.NPMAX < 0) refuseNumbers(units);
  options.MXVACANT = std::max(500, static_cast<int>(all) / 25);
  if (options.NPMAX != 0) return;
  options.NPMAX = roomForParticles(all, subgrid.nodes(), options);
  units.writeFree(units.IOUTQSL, "NPMAX=0, USING DEFAULT CALCULATION");
  units.writeFree(units.IOUTQSL, "MAXIPTS= ", static_cast<int>(most), "; NPMAX= ", options.NPMAX);
}

// A cell with a density of its own.
void readListedCell(int IN, const Grid& grid, const Subgrid& subgrid, Density& d, Densities& densities, Units& units) {
  const int IOUT = units.IOUTQSL;
  Words words(IN, IOUT, units);
  Place p;
  p.layer = words.integer(), p.row = words.integer(), p.column = words.integer();
  d.NPTLAY = words.integer();
  if (d.NPTLAY >= 1) d.NPTROW = words.integer(), d.NPTCOL = words.integer();
  if (d.NPTLAY == 0) {
    d.NPTLAY = 1;
    units.writeFree(IOUT, "NPTLAY READ AS 0, RE-SETTING NPTLAY=1");
  }
  if (d.NPTROW == 0) d.NPTROW = 1;
  if (d.NPTCOL == 0) d.NPTCOL = 1;
  if (d.NPTLAY > 0) flattenAndTell(d, grid, units);
  if (d.NPTLAY < 0 && subgrid.NSDIM() == 1) {
    units.writeFree(IOUT, "NPTLAY<0 NOT COMPATIBLE WITH ONE-D PROBLEM");
    USTOP("ERROR IN PTWT; SEE QSL OUTPUT FILE");
  }
  if (d.NPTLAY == -1) {
    d.NPTLAY = -4;
    units.writeFree(IOUT, "***WARNING*** NPTLAY OUT OF RANGE, RE-SETTING NPTLAY=-4");
  }
  const int cell = subgrid.cell(p);
  if (cell < 0) {
    units.writeFree(IOUT, " ***ERROR*** IPDL CELL OUTSIDE SUBGRID");
    units.writeFree(IOUT, " CELL J,I,K", p.column, p.row, p.layer);
    USTOP("ERROR IN PTWT");
  }
  store(cell, d, densities);
  if (d.NPTLAY < 0) units.writeFree(IOUT, "CIRCLE OF ", static_cast<long>(densities.count(cell)), " PARTICLES");
}

void PTWT1IPDLDF(int IN, const Grid& grid, const Subgrid& subgrid, TransportOptions& options, Densities& densities,
                 Units& units) {
  const int IOUT = units.IOUTQSL;
  Words words(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units);
  Density d;
  d.NPTLAY = words.integer(), d.NPTROW = words.integer(), d.NPTCOL = words.integer();
  const int NPTLIST = words.integer();
  options.NPMAX = words.integer();
  units.writeFree(IOUT, "IPDL FILE PARAMETERS:");
  units.writeFree(IOUT, "NPTLAY  = ", d.NPTLAY);
  units.writeFree(IOUT, "NPTROW  = ", d.NPTROW);
  units.writeFree(IOUT, "NPTCOL  = ", d.NPTCOL);
  units.writeFree(IOUT, "NPTLIST = ", NPTLIST);
  units.writeFree(IOUT, "NPMAX   = ", options.NPMAX);
  units.write(IOUT, "(/)"_f);
  flattenAndTell(d, grid, units);
  for (int n = 0; n < subgrid.nodes(); ++n) store(n, d, densities);
  for (int i = 0; i < NPTLIST; ++i) readListedCell(IN, grid, subgrid, d, densities, units);
  units.write(IOUT, "(/)"_f);
  sizeTable(densities, subgrid, options, units);
}

void PTWT1IPDADF(int IN, const Grid& grid, const Subgrid& subgrid, TransportOptions& options, Densities& densities,
                 Units& units) {
  const int IOUT = units.IOUTQSL;
  options.NPMAX = Words(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units).integer();
  units.writeFree(IOUT, "IPDA FILE PARAMETERS");
  units.writeFree(IOUT, "NPMAX   = ", options.NPMAX);
  for (int k = 1; k <= subgrid.NSLAY; ++k) {
    const auto read = [&](Cells<int>& A, std::string_view LABEL) {
      UREAD2DINT(A.layer(k), LABEL, subgrid.NSROW, subgrid.NSCOL, subgrid.SGLAY1 + k - 1, IN, IOUT, units);
    };
    read(densities.NPTLAYCELL, " PARTICLE DENSITY--LAYER");
    read(densities.NPTROWCELL, "   PARTICLE DENSITY--ROW");
    read(densities.NPTCOLCELL, "   PARTICLE DENSITY--COL");
  }
  std::array<int, 3> changes{};
  for (int n = 0; n < subgrid.nodes(); ++n) {
    Density d{densities.NPTLAYCELL[n], densities.NPTROWCELL[n], densities.NPTCOLCELL[n]};
    const std::array<bool, 3> changed = flatten(d, grid);
    for (Axis axis : AXES) changes[axis] += changed[axis];
    store(n, d, densities);
  }
  const auto tell = [&](Axis axis, std::string_view text) {
    if (changes[axis] > 0) units.writeFree(IOUT, text, changes[axis], " CELLS");
  };
  tell(LAYER, "NLAY=1, RE-SET NPTLAY=1 AT ");
  tell(ROW, "NROW=1, RE-SET NPTROW=1 AT ");
  tell(COLUMN, "NCOL=1, RE-SET NPTCOL=1 AT ");
  sizeTable(densities, subgrid, options, units);
}

}  // namespace

void readDensities(const Grid& grid, Qsl& qsl, Units& units) {
  const int IPDL = qsl.files.unit("IPDL"), IPDA = qsl.files.unit("IPDA");
  if (IPDL <= 0 && IPDA <= 0) return;
  const Cells<int> none(qsl.subgrid.plane(), qsl.subgrid.NSLAY);
  qsl.densities = Densities{none, none, none};
  const auto read = IPDL > 0 ? PTWT1IPDLDF : PTWT1IPDADF;
  read(IPDL > 0 ? IPDL : IPDA, grid, qsl.subgrid, qsl.options, *qsl.densities, units);
}

// ---- New particles ----

void append(const Particle& particle, const TransportOptions& options, Particles& particles, Units& units) {
  if (particles.NP() >= options.NPMAX) {
    units.writeFree(units.IOUTQSL, particles.NP() + 1);
    units.writeFree(units.IOUTQSL, " ** ERROR ** -- NPMAX EXCEEDED, STOPPING");
    units.writeFree(units.IOUTQSL, " INCREASE NPMAX AND RERUN (SUBR: ADDPTS)");
    USTOP("NPMAX EXCEEDED IN MOVEWT");
  }
  particles.table.push_back(particle);
}

void ADDPTS(int cell, double CONC, double weight, const TransportOptions& options, Particles& particles, Units& units) {
  const int number = particles.startsWith(cell);
  if (number == 0) return addParticle(cell, CONC, weight, options, particles, units);
  particles.NPCELL[cell] = number;
  for (int i = 0; i < number; ++i)
    append({cell, i, static_cast<Real>(CONC), particles.startingPlace(cell, i), weight / number}, options,
           particles, units);
}

void addParticle(int cell, double CONC, double weight, const TransportOptions& options, Particles& particles,
                 Units& units) {
  const int IPTPND = particles.densities ? -1 : particles.startsWith(cell);  // the node
  append({cell, IPTPND, static_cast<Real>(CONC), particles.startingPlace(cell, IPTPND), weight}, options,
         particles, units);
  ++particles.NPCELL[cell];
}
