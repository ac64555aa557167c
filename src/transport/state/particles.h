#pragma once
#include <array>
#include <optional>
#include <vector>

#include "state/cells.h"
#include "state/real.h"
#include "transport/dispersion/redblack.h"
#include "transport/state/range.h"
#include "transport/state/subgrid.h"

// A particle carries solute along with the water. It knows its cell, and where in the cell it is: both in one number
// would need a rounding that always agrees.
struct Particle {
  int cell = -1;               // below 0 this place in the table is vacant
  int IPTPND = AWAY;           // with weights: where in its cell it was created, an entry of the pattern, until it leaves
  Real PCONC = 0;              // concentration
  std::array<double, 3> at{};  // by Axis: 0 at the face toward lower numbers, below 1 at the other one
  double PTWT = 0;             // the volume of water that it stands for; with MOC and MOCIMP when it began

  static constexpr int AWAY = -2;
  bool vacant() const { return cell < 0; }
};

// Coordinates of a particle as files have them: the node of a cell of the flow grid has whole numbers, its faces lie
// half a cell away. All are 0 in vacant places.
struct Coordinates {
  double PNEWC = 0, PNEWR = 0, PNEWL = 0;
};
Coordinates coordinates(const Particle& particle, const Subgrid& subgrid);

// How many particles each cell starts with, when the IPDL or IPDA file says so: a lattice of NPTCOLCELL by NPTROWCELL
// by NPTLAYCELL; or, with that one below 0, so many on a circle in the middle of the layer.
struct Densities {
  Cells<int> NPTLAYCELL, NPTROWCELL, NPTCOLCELL;

  double count(int cell) const {
    const double n = NPTLAYCELL[cell];
    return n < 0 ? -n : n * NPTROWCELL[cell] * NPTCOLCELL[cell];
  }
  std::array<double, 3> at(int cell, int IPTPND) const;
};

struct Particles {
  std::vector<Particle> table;  // at most NPMAX
  std::vector<int> IVACANT;     // places that were vacated, to be filled from the end of the table; -1 for none
  Cells<int> NPCELL;            // by cell: its particles
  Cells<int> NPOLD;             // those at the start of the move
  Cells<double> SUMWT;          // without weights: the water that they stand for
  Cells<double> SUMMASS;        // sum of weight times concentration
  int NZCRIT = 0;               // active cells without particles that are put up with

  // Where in its cell each particle begins, as parts of the cell counted from the node: one entry for each that a cell
  // starts with, and the node itself behind them.
  struct Offset {
    double GENPTC = 0, GENPTR = 0, GENPTL = 0;
    std::array<double, 3> at() const { return {0.5 + GENPTC, 0.5 + GENPTR, 0.5 + GENPTL}; }  // as particles have it
  };
  std::vector<Offset> pattern;
  std::optional<Densities> densities;  // in place of the pattern

  int startsWith(int cell) const {  // so many particles
    return densities ? static_cast<int>(densities->count(cell)) : static_cast<int>(pattern.size()) - 1;
  }
  double weighs(int cell) const { return 1 / (S[cell] * startsWith(cell)); }  // without weights: the water of each
  std::array<double, 3> startingPlace(int cell, int IPTPND) const {  // of the one with this number, from 0
    return densities ? densities->at(cell, IPTPND) : pattern[IPTPND].at();
  }

  // By cell: 1 where the water of a strong source mixes with all of the cell. Without weights users can say so, too.
  Cells<int> ISRCFLAG;

  // Without weights. By face toward higher numbers: what passes it between cells with water, length³/time; and for how much water of the
  // next cell particles of this one stand, below 0 the other way round (shares.h).
  std::array<Cells<Real>, 3> passes;
  std::array<Cells<double>, 3> late;
  Cells<Real> lateBy;  // by cell: times from which it follows
  Cells<double> through;  // by cell: what passes all its faces, and a little more
  Cells<double> ofOwn;  // by cell: part of its own water that it gives for each unit of all that it gives
  std::vector<int> passing;  // cells that also pass on what they get, in the order of that
  std::optional<RedBlackEquations> lateness;
  // Solute that particles of a cell still have to get, since at once it wouldn't have suited them.
  Cells<double> owed;

  // What has happened to the water that particles of a cell stand for: so many times as much of it is left, and its concentration has
  // changed. They follow when they are carried on.
  struct Change {
    double weighs = 1;
    Range::Change C;
  };
  std::vector<Change> changes;
  void change(int cell, double weighs, const Range::Change& C);
  double concentration(const Particle& particle) const { return changes[particle.cell].C(particle.PCONC); }
  // Gives them so much more water and solute, as far as it suits them. The rest is owed.
  void give(int cell, double WT, double MASS, const Range& possible);

  struct Account {
    double WT = 0, MASS = 0;  // water, and its solute
    void add(double water, double C) { WT += water, MASS += water * C; }
    bool operator==(const Account&) const = default;
  };

  // Without weights, by cell: how particles come and go with water that comes from elsewhere than the cells around, or goes
  // there. The first group holds for a flow time step.
  struct Exchange {
    // Water that enters across the boundary of the subgrid, where the flow grid goes on, drives the particles before it, and new ones
    // follow with its concentration: a front that enters stays sharp. It does so as far as the cell has no other
    // inflow, and as the water flows on. This is so much in a move.
    Account boundary;
    double mixedIn = 0;     // the solute of such water that mixes with the cell as that of a source does, mass/time
    double comes = 0;       // particles that it brings in a move
    double goes = 0;        // part of those in the cell that it takes along in a move
    double leaves = 0;      // water that goes with them, and with those that leave through outer faces, length³ in a move
    double evaporates = 0;  // part of that whose solute stays
    double carried = 0;     // part of what sinks take that goes with them
    double begins = 0;      // water of sources that new particles stand for, length³ in a move
    double replaced = 0;    // that for which sinks take other water of the cell, likewise
    bool mixes = false;     // all particles of the cell have the same concentration

    double replaces = 0;  // the concentration of the water that leaves for that of sources, in this move
    double takes = 0;     // that of what sinks take
    // Particles come and go one by one, but water does all the time. So this water has no particle, or below 0 one too many.
    Account inside;   // the others in the cell take it
    Account entered;  // across the boundary of the subgrid: the next new particle takes it
    double born = 0.5, taken = 0.5;  // so many until now
  };
  std::vector<Exchange> exchange;
  Cells<char> exchanges;       // it does so here
  Cells<double> gains;         // water that storage gains in a move
  bool mixes(int cell) const { return exchanges[cell] && exchange[cell].mixes; }
  Cells<char> losesParticles;  // sinks take some of those that stay here

  // What moves need of each cell, made anew in each flow time step:
  Cells<double> S;        // rate of solute, in cells/time, for a unit of flow through a face; 0 in dry cells
  Cells<double> REMAINS;  // part of the solute that first-order decay leaves in a move
  bool decays = false;    // it leaves less than all somewhere
  Cells<double> decaying;  // by cell: solute of which that part decays in this move
  // Most particles stay in their cell for a whole move. There the rate is linear between the faces, and so where a particle
  // ends is linear in where it begins.
  struct alignas(64) WholeMove {  // a line of the cache
    std::array<double, 3> shift{}, stretch{};
    double margin = 1;  // from the faces: whoever comes closer may cross one. In dry cells that is everybody
  };
  std::vector<WholeMove> whole;

  Particles() = default;
  explicit Particles(const Subgrid& subgrid)
      : NPCELL(subgrid.cells<int>()), NPOLD(NPCELL), SUMWT(subgrid.cells<double>()), SUMMASS(SUMWT), ISRCFLAG(NPCELL),
        lateBy(subgrid.cells<Real>()), ofOwn(SUMWT), owed(SUMWT), changes(static_cast<std::size_t>(subgrid.nodes())),
        exchanges(subgrid.cells<char>()), gains(SUMWT), losesParticles(exchanges), S(SUMWT), REMAINS(SUMWT), decaying(SUMWT) {
    passes.fill(lateBy), late.fill(SUMWT);
  }

  int NP() const { return static_cast<int>(table.size()); }

  void vacate(int ip);        // takes a particle out and notes its place
  void vacateCells(std::vector<int> cells);  // takes out all of theirs
  std::size_t unlisted = 0;  // entries of IVACANT before this one are in use
};
