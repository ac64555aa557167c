/*
 * Lets water leak from reservoirs through their beds into the ground water. GWF1RES1AL reads sizes
 * and options and prepares the arrays, GWF1RES1RPSS reads the geometry in the first stress period
 * and the stages in each one, and GWF1RES1AD turns those stages into the one of the time step.
 * inflow() depends on that stage, so GWF1RES1AD has to run before the leakage of a step is
 * formulated or budgeted. RSVNUM ties the parts together: a spot with 0 there takes no part in
 * tables, printed conditions or leakage.
 */
#include "stress/res.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "util/arrays.h"
#include "util/budgetrecords.h"

// ---- Definition ----

std::unique_ptr<Res> GWF1RES1AL(int IN, const Grid& grid, Space& space, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,/,'RES1 -- RESERVOIR PACKAGE, VERSION 1, 1/15/95 INPUT READ FROM UNIT',I3)"_f, IN);
  auto res = std::make_unique<Res>(IN);
  int NRSVOP, RSVPRINT;
  units.read(IN, "(5I10)"_f, res->NRSV, res->CBUNIT, NRSVOP, RSVPRINT, res->RSVTABPTS);
  if (res->NRSV < 1) {
    units.write(IOUT, "(1X,'ABORTING, NUMBER OF RESERVOIRS LESS THAN 1...')"_f);
    USTOP();
  }
  units.write(IOUT, "(1X,'TOTAL NUMBER OF RESERVOIRS: ',I3)"_f, res->NRSV);
  // A spot holds one reservoir number and readLocations() demands a spot for each reservoir, so
  // more reservoirs than spots could not work. 99999 is the largest number that fits the I5 of the
  // message about table points.
  if (res->NRSV > grid.plane() || res->RSVTABPTS > 99999) {
    units.write(IOUT, "(1X,'ERROR: THERE CANNOT BE MORE RESERVOIRS THAN CELLS IN A LAYER,',I10,"
                      "', NOR MORE THAN 99999 POINTS IN A TABLE')"_f, grid.plane());
    USTOP();
  }
  units.flowUnits.insert(res->CBUNIT);
  if (res->CBUNIT > 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOWS WILL BE RECORDED ON UNIT',I3)"_f, res->CBUNIT);
  if (!chooseOption(*res, NRSVOP,
                    {"RESERVOIR CONNECTED TO TOP LAYER",
                     "RESERVOIR CONNECTED TO ONE SPECIFIED NODE IN EACH VERTICAL COLUMN",
                     "RESERVOIR CONNECTED TO HIGHEST ACTIVE NODE IN EACH VERTICAL COLUMN"},
                    grid, units)) {
    units.write(IOUT, "(1X,'ILLEGAL OPTION CODE. SIMULATION ABORTING')"_f);
    USTOP();
  }
  res->RSVPRINT = RSVPRINT > 0;
  if (res->RSVPRINT)
    units.write(IOUT, "(1X,'RESERVOIR HEADS, AREAS, AND VOLUMES WILL BE PRINTED EACH TIME STEP')"_f);
  if (res->RSVTABPTS < 1)
    units.writeFree(IOUT, " Table of reservoir areas and volumes ", "will not be calculated.");
  else
    units.write(IOUT, "(1X,I5,' points will be used in constructing table of reservoir areas and volumes.')"_f,
                res->RSVTABPTS);

  // Only a count for the listing. The reals are three arrays by spot and three stages per
  // reservoir (start, end, current), the integers RSVNUM and LAYER: 100 spots and 2 reservoirs
  // give RX = 306 and IR = 200.
  const long spots = grid.plane(), RX = 3 * spots + 3L * res->NRSV, IR = 2 * spots;
  space.RX += RX;
  space.IR += IR;
  units.write(IOUT, "(1X,I8,' ELEMENTS IN RX ARRAY ARE USED FOR RESERVOIRS')"_f, RX);
  units.write(IOUT, "(1X,I8,' ELEMENTS IN IR ARRAY ARE USED FOR RESERVOIRS')"_f, IR);
  res->RSVNUM.resize(spots);
  for (auto* array : {&res->RSVLAND, &res->RSVCOND, &res->RSVBOT}) array->resize(spots);
  res->RSVSTAGES = Numbered<Res::Stages>(res->NRSV);
  res->RSVSTAGE = Numbered<Real>(res->NRSV);
  return res;
}

// ---- Stress periods ----

namespace {

// A spot belongs to a reservoir for good, or never: what counts is whether its cell in layer 1 has a variable head now.
void readLocations(Res& res, const Grid& grid, const Cells<int>& IBOUND, Units& units) {
  UREAD2DINT(res.RSVNUM, "      RESERVOIR LOCATION", grid.NROW, grid.NCOL, 1, res.IN, units.LIST, units);
  Numbered<int> spots(res.NRSV);
  for (int spot = 0; spot < grid.plane(); ++spot) {
    int& n = res.RSVNUM[spot];
    // Setting all unusable numbers to 0 here lets the rest of the code index by RSVNUM after
    // testing for 0 alone.
    if (n < 1 || n > res.NRSV || IBOUND[spot] <= 0) n = 0;
    else ++spots[n];
  }
  for (int n = 1; n <= res.NRSV; ++n) {
    // printTables() relies on this, too: a reservoir without a spot would keep the placeholder
    // range it starts with.
    if (spots[n] == 0) {
      units.write(units.LIST, "(1X,'NO ACTIVE CELLS FOUND FOR RESERVOIR ',I2,'.  ABORTING...')"_f, n);
      USTOP();
    }
    units.write(units.LIST, "(1X,'NUMBER OF CELLS IN RESERVOIR ',I2,':',I6)"_f, n, spots[n]);
  }
}

// Needs the RSVNUM that readLocations() has cleaned, because a layer number is checked only where
// there is a reservoir. Elsewhere whatever the input holds becomes 0.
void readLayers(Res& res, const Grid& grid, Units& units) {
  UREAD2DINT(res.LAYER, "   RESERVOIR LAYER INDEX", grid.NROW, grid.NCOL, 0, res.IN, units.LIST, units);
  for (int spot = 0; spot < grid.plane(); ++spot) {
    if (res.RSVNUM[spot] == 0) res.LAYER[spot] = 0;
    else if (res.LAYER[spot] < 1 || res.LAYER[spot] > grid.NLAY) refuseLayer(res, spot, "RSVLAYER", grid, units);
  }
}

// RSVCOND and RSVBOT change their meaning here: they are read as conductivity and thickness and
// then overwritten with conductance and bottom elevation. The conversion must therefore run just
// once per reading. With K = 0.1, an area of 10000, a thickness of 2 and land at 50, the
// conductance becomes 500 and the bottom 48.
void readBeds(Res& res, const Grid& grid, Units& units) {
  const auto read = [&](std::vector<Real>& A, std::string_view LABEL) {
    UREAD2DREAL(A, LABEL, grid.NROW, grid.NCOL, 1, res.IN, units.LIST, units);
  };
  read(res.RSVLAND, "RESERVOIR LAND SURF ELEV");
  read(res.RSVCOND, "  RES. BED VERT HYD COND");
  read(res.RSVBOT, " RESERVOIR BED THICKNESS");
  for (int spot = 0; spot < grid.plane(); ++spot) {
    if (res.RSVNUM[spot] == 0) continue;
    const double K = res.RSVCOND[spot], thickness = res.RSVBOT[spot];
    // Tested before the division below. Spots without a reservoir are skipped above, so their
    // thickness may be anything, and they keep the raw input.
    if (thickness <= 0) {
      const Place at = grid.place(spot);
      units.write(units.LIST, "(1X,/,1X,'THE THICKNESS OF A RESERVOIR BED MUST BE ABOVE 0: IN ROW',I5,', COLUMN',I5,"
                              "' IT IS',G13.5)"_f, at.row, at.column, thickness);
      USTOP();
    }
    res.RSVCOND[spot] = K * grid.areaOf(spot) / thickness;
    res.RSVBOT[spot] = res.RSVLAND[spot] - thickness;
  }
}

// ---- Areas and volumes ----

double stageAt(const Res::Stages& range, double part) { return std::lerp(range.start, range.end, part); }

// The depth of the water over the land at a stage in the range between two others. One that misses the land by rounding
// only stands on it.
double depth(double stage, const Res::Stages& range, double land) {
  // The tolerance grows with the larger end of the range, since stages are rounded relative to
  // their size. With a Real of 4 bytes and a range from 100 to 200 it is about 0.0001, so a stage
  // 0.00005 above the land counts as depth 0.
  constexpr double rounding = 4 * std::numeric_limits<Real>::epsilon();
  return stage - land > rounding * std::max(std::abs(range.start), std::abs(range.end)) ? stage - land : 0;
}

// How far a reservoir extends at a stage.
struct Extent {
  // measure() adds to area and volume, so they have to be 0 when it starts; only the stage is set
  // beforehand.
  double stage = 0, area = 0, volume = 0;
};

// Finds the areas and volumes of all reservoirs, each at a stage in its range.
void measure(Numbered<Extent>& reservoirs, const Numbered<Res::Stages>& ranges, const Res& res, const Grid& grid) {
  // One pass over the grid serves all reservoirs. With two spots of area 100 and land at 10 and
  // 12, a stage of 13 gives area 200 and volume 300 + 100 = 400, while a stage of 11 wets only the
  // first: area 100, volume 100.
  for (int spot = 0; spot < grid.plane(); ++spot) {
    if (res.RSVNUM[spot] == 0) continue;
    Extent& r = reservoirs[res.RSVNUM[spot]];
    const double y = depth(r.stage, ranges[res.RSVNUM[spot]], res.RSVLAND[spot]), area = grid.areaOf(spot);
    if (y == 0) continue;
    r.area += area;
    r.volume += y * area;
  }
}

// Of every reservoir, from its lowest to its highest land.
void printTables(const Res& res, const Grid& grid, Units& units) {
  const int IOUT = units.LIST;
  // The range starts inside out, so that the first spot of a reservoir replaces both ends.
  Numbered<Res::Stages> lands(res.NRSV, {9.99E10, -9.99E10});
  for (int spot = 0; spot < grid.plane(); ++spot) {
    const int n = res.RSVNUM[spot];
    if (n == 0) continue;
    lands[n].start = std::min(lands[n].start, res.RSVLAND[spot]);
    lands[n].end = std::max(lands[n].end, res.RSVLAND[spot]);
  }
  // A negative RSVTABPTS counts as 0 and leaves no rows.
  Numbered<Numbered<Extent>> rows(std::max(res.RSVTABPTS, 0), Numbered<Extent>(res.NRSV));
  for (int k = 1; k <= rows.size(); ++k) {
    // Rows divide the range evenly and leave out its lower end: 4 rows for land from 10 to 18 have
    // the stages 12, 14, 16 and 18.
    for (int n = 1; n <= res.NRSV; ++n) rows[k][n].stage = stageAt(lands[n], double(k) / rows.size());
    measure(rows[k], lands, res, grid);
  }

  for (int n = 1; n <= res.NRSV; ++n) {
    units.write(IOUT, "(1X,'STAGE-VOLUME TABLE FOR RESERVOIR',I2,/,"
                      "6X,'STAGE       VOLUME         AREA',/,3X,36('-'))"_f, n);
    // At the lowest land no spot has any depth, so this row needs no measuring. It is printed even
    // if there are no other rows.
    units.write(IOUT, "(1X,G10.5,2(11X,'0.0'))"_f, lands[n].start);
    for (const Numbered<Extent>& row : rows)
      units.write(IOUT, "(1X,G10.5,2G14.5)"_f, row[n].stage, row[n].volume, row[n].area);
    if (res.RSVTABPTS >= 1) units.write(IOUT, "(1X)"_f);
  }
}

void printConditions(const Res& res, const Grid& grid, const Time& time, Units& units) {
  const int IOUT = units.LIST;
  Numbered<Extent> reservoirs(res.NRSV);
  for (int n = 1; n <= res.NRSV; ++n) reservoirs[n].stage = res.RSVSTAGE[n];
  // Takes the same stages and ranges as inflow(), so the printed area covers just the spots that
  // can leak.
  measure(reservoirs, res.RSVSTAGES, res, grid);
  units.write(IOUT, "(1X,'RESERVOIR CONDITIONS FOR STRESS PERIOD ',I3,', STEP ',I3,' TIME ',G12.5,/,"
                    "2X,'RESERVOIR   HEAD',9X,'AREA',8X,'VOLUME',/,2X,46('-'))"_f, time.KPER, time.KSTP, time.TOTIM);
  for (int n = 1; n <= res.NRSV; ++n)
    units.write(IOUT, "(3X,I5,3X,3G12.5)"_f, n, reservoirs[n].stage, reservoirs[n].area, reservoirs[n].volume);
}

}  // namespace

void GWF1RES1RPSS(Res& res, const Grid& grid, const Time& time, const Cells<int>& IBOUND, Units& units) {
  // The order is that of the input, and both later readers need the RSVNUM of readLocations().
  if (time.KPER == 1) {
    readLocations(res, grid, IBOUND, units);
    if (res.OPTION == 2) readLayers(res, grid, units);
    readBeds(res, grid, units);
    printTables(res, grid, units);
  }
  // One record per reservoir in every stress period, the first included; earlier stages are not
  // carried over.
  for (Res::Stages& s : res.RSVSTAGES) units.read(res.IN, "(2F10.0)"_f, s.start, s.end);
}

// Interpolates between the ends of the period: from 10 to 20, a quarter of the way gives 12.5.
// Rounding the result to Real is one reason why depth() needs a tolerance.
void GWF1RES1AD(Res& res, const Grid& grid, const Time& time, Units& units) {
  for (int n = 1; n <= res.NRSV; ++n)
    res.RSVSTAGE[n] = static_cast<Real>(stageAt(res.RSVSTAGES[n], time.partOfPeriod()));
  if (res.RSVPRINT) printConditions(res, grid, time, units);
}

// ---- Leakage ----

Inflow inflow(const Res& res, int spot, double h) {
  // The test for 0 comes first because reservoirs are numbered from 1. A spot whose land is not
  // under water exchanges nothing, even if the head is above the stage. With conductance 500,
  // stage 55 and bottom 48, a head of 50 brings in 2500, and any head below 48 brings in 3500.
  const int n = res.RSVNUM[spot];
  if (n == 0 || depth(res.RSVSTAGE[n], res.RSVSTAGES[n], res.RSVLAND[spot]) == 0) return {};
  return throughBed(res.RSVCOND[spot], res.RSVSTAGE[n], res.RSVBOT[spot], h);
}

void GWF1RES1FM(const Res& res, const Grid& grid, Flow& flow) { formulate(res, grid, flow); }

void GWF1RES1BD(Res& res, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  OutsideWater water{"RES", " RESERV. LEAKAGE", findFlows(res, grid, flow)};
  // Has to come before the budget takes over the water by the move below.
  if (FlowOutput(res.CBUNIT, budget.saving).saves()) saveByCell(water, res.CBUNIT, grid, time, units);
  budget.add(std::move(water), time.DELT);
}
