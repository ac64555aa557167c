#pragma once
#include <memory>
#include <vector>

#include "solvers/pcg.h"
#include "state/followinglevel.h"
#include "state/followingreach.h"
#include "state/outside.h"
#include "driver/fixedpoint.h"

struct Run;

// What packages find out besides the heads answers to them, and the heads to it: the levels of lakes and wells, the water of
// streams, how far clay was ever compressed. So sensitivities are more than those of the heads.
//
// Once a time step is solved, each of these packages says what its water answers to small changes. The matrix of the flow
// equation has a part of that; the rest goes to the right-hand side of the sensitivity equation, anew in each iteration.
struct Answers {
  std::vector<FollowingLevel> levels;
  std::vector<FollowingReach> str, sfr;  // by reach

  // A head that stays at the top of its cell: the one above gives what the cell asks for.
  struct Held { int cell, above; double stiffness; };
  std::vector<Held> held;

  // What was found in the last time step, by estimated parameter.
  struct Past {
    std::vector<double> stages;                 // of lakes
    std::vector<std::vector<double>> critical;  // heads of interbeds, by their layer and by column and row
  };
  std::vector<Past> pasts;

  // What the rest follows from goes step by step: changes of the heads below streams, of the stages of lakes, of held heads.
  std::vector<double> followed;
  FixedPoint steps;

  Cells<Conductivities> conductivities;  // what the parameter at hand changes of them
  std::unique_ptr<Pcg> solver;           // where the chosen solver can't let levels follow

  bool any() const { return !levels.empty() || !str.empty() || !sfr.empty() || !held.empty(); }
};

// Once a time step is solved.
void findAnswers(Run& run);
// Once a parameter, from 0: what changes while all heads stay. SNEW still has the sensitivities of the last time step.
void beginAnswers(Run& run, int IP, Cells<double>& rightSide);
// In each iteration of its equation.
void addAnswers(Run& run, bool first, Cells<double>& rightSide);
// Whether what the rest follows from has come to rest, too.
bool answersAtRest(const Run& run, double HCLOSE);
// With the sensitivities that were found.
void keepAnswers(Run& run, int IP);
// How much more of this water then comes into each cell.
std::vector<OutsideFlow> changesOfWater(const Run& run);
