#pragma once
#include <array>
#include <span>
#include <vector>

#include "flow/huf.h"
#include "obs/observations.h"
#include "state/outside.h"

// Advective transport: where the water took a tracer, or where it came from. Particles are released at places where the
// tracer was put in, and follow the flow of the first steady-state period; where they are at certain times is compared
// with where they were found.
//
// Coordinates: x grows with the columns and y with the rows, both from the outer edge of the first one; z is elevation.

using Axes = std::array<double, 3>;  // x, y, z

struct Paths {
  int IN = 0;
  int NPARTICLES = 0, NADVOBS = 0;  // particles, and places where they were found
  int IADVOUT = 0;                  // above 0 the unit of a table of all points
  int KTFLG = 1;  // 1 from face to face; 2 also stops after every TRACKSTEP and shows that point alone, 3 shows both,
                  // above 3 nothing but the observations
  int KTREV = 1;  // 1 with the flow, -1 against it
  Real TRACKSTEP = 0;  // time
  Real WEAKSINK = 0;   // of the water that comes in through the faces of a cell this part leaves through wells and the
                       // like before they take the particle, too; 0 they never do, below 0 always
  int IPATHUNIT = 0;   // above 0 the unit of a file of path lines
  bool IPATHOFFSETS = false;  // places in a cell are given from its corner, as in that file
  bool IADVHUF = false;       // hydrogeologic units have their own porosity and flow
  int KTDIM = 2;              // coordinates of a place: 2 in a single layer

  int NPPOROSITY = 0, IPRPOROSITY = 0;         // parameters that define porosity, and their print code
  std::vector<std::vector<Real>> ADVPOROSITY;  // by plane of Grid::BOTELEV, or by hydrogeologic unit

  struct Offsets {
    Real LOFF, ROFF, COFF;
  };  // from the middle of a cell, as parts of its size
  struct Found {
    int first;  // its x in the list of observations
    Real time;  // since the release
  };
  struct Particle {
    Place start;
    Offsets within;
    std::vector<Found> found;  // in the order of time
  };
  std::vector<Particle> particles;
  double TOTALDELC = 0;  // of all rows: files of path lines count y from the last one
  int ITRACKPER = 0;     // the stress period whose flow moves them, 0 for none
};

// The flow that moves the particles, and what it is made of.
struct TrackedFlow {
  const FlowPackage& package;
  const Flow& flow;
  std::span<const OutsideWater> water;  // what comes from outside and goes there
  const Huf* huf;  // only for particles that follow hydrogeologic units
};

// The coordinate of a place in cell n of a row or column, at the offset from its middle.
double coordinate(const Numbered<Real>& widths, int n, double offset);

// `obs` is missing when the run has no observation process.
struct UnitsInUse {
  bool HUF, LVDA;
};
void OBS1ADV2AL(int IN, Observations* obs, const UnitsInUse& inUse, const Grid& grid, Space& space, Units& units);
// `huf` is missing when the particles follow layers.
void OBS1ADV2RP(Observations& obs, const Huf* huf, const Grid& grid, const Time& time, Parameters& parameters,
                Units& units);

// Tracks all particles. `print` shows their paths.
void OBS1ADV2P(Observations& obs, const TrackedFlow& water, const Grid& grid, const Parameters& parameters, bool print,
               SimulatedValues& simulated, Units& units);
// What a parameter changes of the water from outside.
struct OutsideChanges {
  const Cells<double>& byParameter;     // how much less comes into each cell while all heads stay
  std::vector<OutsideFlow> following;  // how much more comes of that which also answers to other heads
};
// The same for what the places change with a parameter.
struct SensitivityStep;
void OBS1ADV2P(const TrackedFlow& water, const SensitivityStep& now, const Parameters& parameters,
               const OutsideChanges& outside, bool print, Units& units);
