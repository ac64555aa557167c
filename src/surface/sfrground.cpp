/*
 * Looks after the unsaturated ground between the bed and the water table: its soil, its starting
 * water content and the waves in which water sinks. The soil has to be described and checked
 * before fillGround builds the subcells from it, and these must exist before leakage can run down.
 * In a time step the leakage is divided among the subcells, and UZFLOW then moves the waves of
 * each. The infiltration left in the subcells outlasts the step, so that a later period can begin
 * with it.
 */
#include "surface/sfrground.h"

#include <cmath>

#include "state/downward.h"
#include "surface/alongsegment.h"

using Reach = Sfr::Reach;

int groundCell(const Reach& r, const Grid& grid, const Flow& flow) {
  // A result of grid.nodes() or more means that no cell further down is active.
  const int cell = firstActive(r.cell, grid, flow.IBOUND);
  return cell < grid.nodes() ? cell : r.cell;
}

// ---- Properties ----

void warnOfDeepWater(const Reach& r, int number, const Grid& grid, const Flow& flow, Units& units) {
  if (grid.bottomOf(r.cell) < flow.STRT[r.cell]) return;
  units.write(units.LIST, "(1X,/,1X,'**WARNING** CELL BENEATH STREAM REACH IS INACTIVE',/,"
                          "1X,'CELL BELOW MUST HAVE THE SAME SPECIFIC YIELD',/,"
                          "1X,'AND THE TOP ELEVATION OF ACTIVE CELL MUST EQUAL BOTTOM OF INACTIVE CELL',/,"
                          "1X,'INACTIVE CELL IS BELOW STREAM REACHAND SEGMENT:',2I5)"_f, number, r.segment);
}

void GWF1SFR2CK(Reach& r, const FlowPackage& flowPackage, const Flow& flow, Units& units) {
  const Grid& grid = flowPackage.grid;
  // The reach's own cell may be inactive, so the conductivity comes from the cell that the water
  // really reaches.
  const int cell = groundCell(r, grid, flow);
  if (!flowPackage.LAYFLOWTYPE(grid.layerOf(cell))) {
    units.writeFree(units.LIST, "PROGRAM TERMINATED-LAYTYP MUST BE GREATER THAN ZERO WHEN ISFROPT IS 2 OR 4.");
    USTOP();
  }
  const std::optional<double> K = flowPackage.verticalConductivity(cell);
  if (!K) {
    units.write(units.LIST,
                "(1X,'ERROR: THE FLOW PACKAGE HAS NO VERTICAL CONDUCTIVITIES, WHICH ISFROPT 2 AND 4 TAKE FROM IT: "
                "USE 3 OR 5')"_f);
    USTOP();
  }
  r.soil.KS = *K;
}

double residualContent(const Reach& r, const FlowPackage& flowPackage, const Time& time, Units& units) {
  // Without a transient period no specific yield is needed, and the residual content is simply 0.
  if (time.SIMTYPE() != 1) return 0;
  const std::optional<double> SY = flowPackage.specificYield(r.cell);
  // What doesn't drain stays behind: a THSAT of 0.35 and a specific yield of 0.2 leave 0.15. THSAT
  // must therefore be set before the call.
  if (SY) return r.soil.THSAT - *SY;
  units.write(units.LIST,
              "(1X,'ERROR: UNSATURATED FLOW BENEATH STREAMS NEEDS A SPECIFIC YIELD, WHICH LAYER',I4,' DOES NOT "
              "HAVE')"_f,
              flowPackage.grid.layerOf(r.cell));
  USTOP();
}

namespace {

void checkSoil(Reach& r, Units& units) {
  const int IOUT = units.LIST;
  const Soil& soil = r.soil;
  // Equal contents are refused too, because the difference between them is the porosity by which
  // infiltrationOfSection divides.
  if (!(soil.THRES < soil.THSAT)) {
    units.write(IOUT,
                "(1X,' RESIDUAL WATER CONTENT IS EQUAL OR GREATER THAN SATURATED WATER CONTENT. CHECK INPUT DATA FOR "
                "SPECIFIC YIELD AND SATURATED WATER CONTENT')"_f);
    USTOP();
  }
  if (r.THINIT > soil.THSAT) {
    units.write(IOUT, "(1X,' INITIAL WATER CONTENT IS GREATER THAN SATURATED WATER CONTENT. CHECK INPUT DATA')"_f);
    USTOP();
  }
  if (!(soil.BCEPS >= 1 && soil.KS >= 0)) {
    units.write(
        IOUT,
        "(1X,'ERROR: THE GROUND BENEATH SEGMENT',I6,' REACH',I6,' NEEDS A BROOKS-COREY EXPONENT OF 1 OR MORE AND "
        "A VERTICAL CONDUCTIVITY THAT IS NOT BELOW 0')"_f,
        r.segment, r.number);
    USTOP();
  }
  // Has to come before the next test, or a content typed as 0.15 against a computed 0.1500001
  // would bring a needless warning.
  if (std::abs(r.THINIT - soil.THRES) < 1e-6) r.THINIT = soil.THRES;  // as they were typed they are the same
  if (r.THINIT >= soil.THRES) return;
  units.write(IOUT,
              "(1X,' INITIAL WATER CONTENT IS LESS THAN RESIDUAL WATER CONTENT FOR STREAM SEGMENT: ',I5,' REACH: ',I5,"
              "' INITIAL WATER CONTENT RESET TO RESIDUAL OF ',E12.5)"_f,
              r.segment, r.number, soil.THRES);
  r.THINIT = soil.THRES;
}

}  // namespace

void describeGround(Sfr& sfr, const FlowPackage& flowPackage, const Time& time, Units& units) {
  for (Sfr::Segment& s : sfr.segments) {
    if (s.channel.ICALC != 1 && s.channel.ICALC != 2) continue;
    alongSegment(s, [&](Reach& r, double part) {
      // With lower options the soil of the reach is left as it is and only checked. Option 4 also
      // leaves KS alone, as only 5 reads it from the segment.
      if (sfr.ISFROPT >= 4) {
        r.soil.THSAT = between(s.up.THSAT, s.down.THSAT, part);
        r.soil.BCEPS = between(s.up.BCEPS, s.down.BCEPS, part);
        r.THINIT = between(s.up.THINIT, s.down.THINIT, part);
        if (sfr.ISFROPT == 5) r.soil.KS = between(s.up.UZK, s.down.UZK, part);
        r.soil.THRES = residualContent(r, flowPackage, time, units);
      }
      checkSoil(r, units);
    });
  }
}

// ---- Water on its way down ----

namespace {

// Below the cells in which the water stands under the bottom: they are about to go dry.
double waterTable(const Reach& r, const Grid& grid, const Flow& flow) {
  // Walks down the column one layer at a time. With bottoms at 50 and 20 and heads of 45 and 30
  // the first cell is passed over and the result is 30.
  int last = r.cell;
  for (int cell = r.cell; cell < grid.nodes(); cell += grid.plane()) {
    last = cell;
    if (flow.IBOUND[cell] != 0 && flow.HNEW[cell] > grid.bottomOf(cell)) return flow.HNEW[cell];
  }
  return grid.bottomOf(last);
}

}  // namespace

void fillGround(Sfr& sfr, const Grid& grid, const Time& time, const Flow& flow) {
  const bool first = time.KPER == 1;
  for (const Sfr::Segment& s : sfr.segments) {
    if (s.channel.ICALC != 1 && s.channel.ICALC != 2) continue;
    // A channel with a cross section gets a subcell for each part of its width. Others get a
    // single one, whose placeholder in this list is replaced by the width of the reach below.
    const std::vector<double> section =
        s.channel.ICALC == 2 ? SGWF1SFR2XSCELLS(s.channel, sfr.NUZCELLS) : std::vector<double>(1);
    for (Reach& r : s.reaches) {
      // Only the first period makes the subcells. Later ones must keep them, because their
      // infiltration is needed for the water content, and they rely on the section having as many
      // parts as before.
      if (first) r.subcells.assign(section.size(), {});
      const double thickness = std::max(r.bottom() - waterTable(r, grid, flow), 0.);
      for (std::size_t i = 0; i < section.size(); ++i) {
        Reach::Subcell& c = r.subcells[i];
        c.width = s.channel.ICALC == 2 ? section[i] : double{r.WIDTH};
        // Later periods begin with the water content that belongs to the last infiltration, as if
        // that had long been flowing.
        double theta = first ? r.THINIT : r.soil.theta(c.infiltration);
        // Steady periods hold no moving water in the ground, and without thickness there is no
        // ground to hold any.
        if (time.steady() || thickness == 0) theta = r.soil.THRES;
        c.waves = evenGround(thickness, theta, r.soil);
        c.storage = storedWater(c.waves, r.soil) * c.width * r.length;
      }
    }
  }
}

bool hasRoomForWaves(const Reach& r, const Sfr& sfr) {
  // With NWAVESETS 10 and NTRAILWAVES 5 the limit is 8 * 5 - 1 = 39 waves; a single subcell with
  // 40 makes the answer false.
  const double waves = (sfr.NWAVESETS - 2.) * sfr.NTRAILWAVES - 1;
  return std::ranges::all_of(r.subcells,
                             [&](const Reach::Subcell& c) { return static_cast<double>(c.waves.size()) <= waves; });
}

namespace {

// The most that a wet subcell takes up: ground that isn't saturated pulls the water out of the bed.
double infiltrationOfSection(const Reach& r) {
  const double theta = r.subcells.front().waves.back().theta, porosity = r.soil.THSAT - r.soil.THRES;
  // The share of the pores that is filled: 0.25 between contents of 0.15 and 0.35 gives 0.5. Dry
  // ground counts as slightly wet, here 0.01 / 0.2 = 0.05, because the negative power below has no
  // finite value at 0.
  const double wet = theta > r.soil.THRES ? (theta - r.soil.THRES) / porosity : 0.01 / porosity;
  const double suction = 0.15 * std::pow(wet, -1 / r.soil.BCEPS);
  // The flow through the bed under the water's depth and the suction, but no more than the ground
  // can conduct when saturated.
  return std::min(r.soil.KS, r.K * ((r.stage - r.top + suction) / r.thickness + 1));
}

}  // namespace

void spread(double leakage, std::vector<Reach::Subcell>& subcells, const Reach& r) {
  // A reach that gains water sends nothing down, so its subcells get an infiltration of 0.
  double left = std::max(leakage, 0.);
  if (subcells.size() == 1) {
    subcells.front().infiltration = left / (r.length * subcells.front().width);
    return;
  }
  const double most = left > 0 ? infiltrationOfSection(r) : 0;
  // The order of the subcells decides who gets water. If each can take 4, a leakage of 10 is
  // divided among three as 4, 4 and 2.
  for (Reach::Subcell& c : subcells) {
    const double area = r.length * c.width, taken = std::min(left, most * area);
    c.infiltration = area > 0 ? taken / area : 0;
    left -= taken;
  }
}

double SGWF1SFR2UZCELL(std::vector<Reach::Subcell>& subcells, const Reach& r, double leakage, double h, double DELT,
                       int NTRAILWAVES) {
  // Sets the infiltration that UZFLOW reads below. The subcells are passed apart from the reach,
  // which stays unchanged; renewing their storage is left to the caller.
  spread(leakage, subcells, r);
  // A head at or above the bottom of the bed leaves no unsaturated ground.
  const double thickness = std::max(r.bottom() - h, 0.);
  double recharge = 0;
  for (Reach::Subcell& c : subcells) {
    const double drained = UZFLOW(c.waves, r.soil, c.infiltration, thickness, DELT, NTRAILWAVES);
    recharge += drained * c.width * r.length;
  }
  return recharge;
}

std::vector<WaterContent> waterContents(const Reach& r) {
  constexpr int layers = 20;
  if (r.subcells.empty()) return {};
  // The first wave of the first subcell gives the depth of the whole profile: 10 makes twenty
  // layers of 0.5.
  const double step = r.subcells.front().waves.front().depth / layers;
  double width = 0;
  for (const Reach::Subcell& c : r.subcells) width += c.width;
  std::vector<WaterContent> contents;
  for (int n = 1; n <= layers; ++n) {
    WaterContent w{.depth = n * step, .theta = 0, .first = 0};
    for (const Reach::Subcell& c : r.subcells) {
      const double theta = meanTheta(c.waves, w.depth - step, w.depth);
      // Weighted by width: contents of 0.2 and 0.1 in subcells 1 and 3 wide give 0.125.
      w.theta += theta * c.width / width;
      if (&c == &r.subcells.front()) w.first = theta;
    }
    contents.push_back(w);
  }
  return contents;
}
