#include "transport/sources/streams.h"

#include "surface/lak.h"
#include "surface/sfr.h"
#include "transport/sources/packages.h"

using Reach = Sfr::Reach;
using Segment = Sfr::Segment;

namespace {

// What runs together, and the solute in it.
struct Mixture {
  double Q = 0, mass = 0;
  void add(double flow, double CONC) {
    if (flow > 0) Q += flow, mass += flow * CONC;
  }
};

double inflowConcentration(const Segment& s, const Sfr& sfr, const std::function<double(int)>& lakeConcentration) {
  if (s.SEGDIVFROM > sfr.NSS) return 0;  // it gets no water
  if (s.SEGDIVFROM > 0) return sfr.segments[s.SEGDIVFROM].SEGCOUT();
  if (s.SEGDIVFROM < 0) return lakeConcentration(-s.SEGDIVFROM);
  if (s.headwater()) return s.SEGCONCIN;
  Mixture inflow;
  for (const int n : s.tributaries) inflow.add(sfr.segments[n].outflow, sfr.segments[n].SEGCOUT());
  inflow.add(s.QINFLOW, s.SEGCONCIN);
  return inflow.Q > 0 ? inflow.mass / inflow.Q : 0;
}

// Whatever is taken out of the reach takes solute along, but for evaporation.
double outflowConcentration(const Reach& r, const Segment& s, double inflow, double groundWater) {
  Mixture water;
  water.add(r.inflow, inflow);
  water.add(-r.leakage, groundWater);
  water.add(r.runoff, s.SEGCONCRUN);
  water.add(r.precipitation, s.SEGCONCPPT);
  const double left = water.Q - r.evaporation, dry = 1e-10 * water.Q;
  return left > dry && left + std::min(r.runoff, 0.) > dry ? water.mass / left : 0;
}

}  // namespace

void routeSolute(Sfr& sfr, const std::function<double(int)>& lakeConcentration, const Grid& grid, const Transport& t) {
  for (Segment& s : sfr.segments) {
    double C = inflowConcentration(s, sfr, lakeConcentration);
    for (Reach& r : s.reaches) {
      const int n = r.leakage < 0 ? t.subgrid.cell(grid.place(r.ground)) : -1;
      C = r.COUT = outflowConcentration(r, s, C, n < 0 ? C : double{t.solute.CONC[n]});
    }
  }
}

// ---- Flow time step ----

namespace {

// Solute must know where it comes from before it runs on.
void requireSources(const Sfr& sfr, bool lakes, Units& units) {
  const int IOUT = units.IOUTQSL;
  for (const Segment& s : sfr.segments) {
    if (s.SEGDIVFROM > s.NSEG && s.SEGDIVFROM <= sfr.NSS) {
      units.writeFree(IOUT, "***ERROR***  STREAM SEGMENT NUMBER ", s.SEGDIVFROM, " OUT OF ORDER; PROCESSING STOPPED");
      USTOP();
    }
    if (s.SEGDIVFROM < 0 && !lakes) {
      units.write(IOUT, "(1X,'*** ERROR *** NEG. FLAG INDICATES ','LAKE DIVERSION FOR STREAM SEGMENT ',I3,"
                        "' BUT LAKE PACKAGE INACTIVE; PROCESSING STOPPED')"_f, s.NSEG);
      USTOP();
    }
  }
}

}  // namespace

void QSL1SFR2RT(Sfr& sfr, const Lak* lak, const Grid& grid, Transport& t, Units& units) {
  requireSources(sfr, lak != nullptr, units);
  routeSolute(sfr, [&](int lake) { return lak->lakes[lake].LAKCONC; }, grid, t);
  for (const Reach& r : sfr.reaches) {
    const int n = t.subgrid.cell(grid.place(r.ground));
    if (n >= 0 && r.leakage != 0) t.sources.add({SoluteTerm::Streams, n, r.leakage, r.COUT, Leaves::WithCell, &r.COUT});
  }
}

// ---- Listing ----

void printStreams(const Sfr& sfr, const Grid& grid, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.write(IOUT, "(///,6X,'STREAM PACKAGE INFORMATION: ',/,/,"
                    "11X,'LAYER',5X,'ROW',4X,'COLUMN',3X,'STREAM',3X,'REACH',5X,'FLOW INTO',4X,'FLOW OUT OF',4X,"
                    "'CONC. OUT OF',/,"
                    "37X,'NUMBER',3X,'NUMBER',3X,'STREAM REACH',2X,'STREAM REACH',3X,'STREAM REACH',/)"_f);
  for (const Reach& r : sfr.reaches) {
    const Place p = grid.place(r.cell);
    units.write(IOUT, "(6X,5I9,5X,1P,E10.3,4X,E10.3,5X,E10.3)"_f, p.layer, p.row, p.column, r.segment, r.number,
                r.inflow, r.outflow, r.COUT);
  }
  units.write(IOUT, "(/)"_f);
}
