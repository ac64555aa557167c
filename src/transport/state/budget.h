#pragma once
#include <algorithm>
#include <array>
#include <cstddef>

#include "state/cells.h"

// The ways by which solute enters and leaves the subgrid, in the order of SOLUTEBUDGET.
enum class SoluteTerm {
  Decay,
  ConstantHead,
  SubgridBoundary,
  Recharge,
  Wells,
  Rivers,
  Drains,
  GeneralHeads,
  Evapotranspiration,
  SpecifiedFlow,
  ZeroOrderGrowth,
  FirstOrderDecay,
  ZeroOrderGrowthSorbed,
  FirstOrderDecaySorbed,
  AgeMass,
  ImmobileGrowth,
  ImmobileDecay,
  Streams,
  Lakes,
  DrainReturns,
  MultiNodeWells,
  ExternalMultiNodeWells,
  ConstantConcentration,
  DriedCells  // what comes down from cells that have fallen dry: it leaves them and enters others
};
constexpr std::size_t SOLUTETERMS = static_cast<std::size_t>(SoluteTerm::DriedCells) + 1;

// The solute budget of the subgrid since transport began. A mass is volume times concentration, below 0 when it leaves.
struct SoluteBudget {
  struct Stored {
    double initial = 0, present = 0;
  };
  Stored dissolved, sorbed, immobile;

  // What a falling water table leaves above it. A rising one takes it along again. What comes beyond that has been there from the start,
  // though no water had reached it yet. `room` is what is filled by a concentration of 1.
  struct AboveWater {
    struct Left {
      double room = 0, mass = 0;
      bool operator==(const Left&) const = default;
    };
    Cells<Left> left;
    double mass = 0;  // all of it

    void leave(int cell, double room, double solute) { left[cell].room += room, left[cell].mass += solute, mass += solute; }
    double take(int cell, double room, double C, Stored& stored) {  // C where no water has been
      Left& there = left[cell];
      const double known = std::min(room, there.room), back = known > 0 ? known / there.room * there.mass : 0, found = (room - known) * C;
      there.room -= known, there.mass -= back, mass -= back;
      stored.initial += found;
      return back + found;
    }
  };
  AboveWater rock;   // what clings to it counts as sorbed, too
  AboveWater pores;  // the immobile ones
  void leaveOnRock(int cell, double room, double mass) { rock.leave(cell, room, mass); }
  double takeFromRock(int cell, double room, double C) { return rock.take(cell, room, C, sorbed); }
  // Likewise what a new steady state finds in cells that had no water before.
  void find(double mass, double RF) {
    dissolved.initial += mass / RF;
    sorbed.initial += mass - mass / RF;
  }

  double MNWBH = 0;  // what multi-node wells carry from cell to cell in their boreholes

  struct Term {
    double in = 0, out = 0;
    void add(double mass) { (mass > 0 ? in : out) += mass; }
  };
  std::array<Term, SOLUTETERMS> terms;
  Term& operator[](SoluteTerm term) { return terms[static_cast<std::size_t>(term)]; }
  const Term& operator[](SoluteTerm term) const { return terms[static_cast<std::size_t>(term)]; }

  // What happens to the solute of a source before it enters: lost by decay (0 or below), and age gained.
  double SRCTERMDECAY = 0, SRCTERMAGE = 0;
};
