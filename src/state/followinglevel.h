#pragma once
#include <vector>

#include "state/flow.h"

// A water level that is found out besides the heads, that of a lake or of a well, as the sensitivity equation needs it: what
// it answers to a small change, and what the cells around it get then. All of it holds at the heads that were found.
struct FollowingLevel {
  struct Face {
    int cell;
    double byLevel;       // what the cell gets more for each unit that the level rises, length²/time
    double byHead;        // what it gets less for each unit that its own head rises
    double inMatrix;      // so much of byHead the matrix has
    double byK, byVK;     // what it gets more when it conducts better, horizontally or vertically: for ln K, length³/time
  };
  std::vector<Face> faces;
  double stiffness;       // what the body of water loses for each unit that its level rises
  double weight = 1;      // of the level at the end of the time step in the one that presses on the cells
  double byOld = 0;       // what it loses less for each unit that it stood higher at the start of the time step
  int lake = 0;           // 0 for a well, which has no past

  double own = 0;         // what the level changes with the parameter at hand while all heads stay
  double streams = 0;     // what streams bring more, length³/time, in the present iteration
  double change(const Cells<double>& s) const { return own + (gain(s) + streams) / stiffness; }
  double gain(const Cells<double>& s) const {
    double sum = 0;
    for (const Face& f : faces) sum += f.byHead * s[f.cell];
    return sum;
  }
};

// Tells a solver that can let levels follow.
inline void shareLevels(const std::vector<FollowingLevel>& levels, Flow& flow) {
  flow.levels.clear(), flow.members.clear();
  for (const FollowingLevel& l : levels) {
    const std::size_t first = flow.members.size();
    for (const FollowingLevel::Face& f : l.faces)
      if (f.byLevel > 0 && f.inMatrix > 0) flow.members.push_back({f.cell, f.byLevel});
    if (flow.members.size() > first && l.stiffness < 1e30) flow.levels.push_back({flow.members.size(), l.stiffness / l.weight});
    else flow.members.resize(first);
  }
}

// What cells get, beyond what the matrix and the shared levels have.
inline void followHeads(const std::vector<FollowingLevel>& levels, const Cells<double>& s, Cells<Real>& rightSide) {
  for (const FollowingLevel& l : levels) {
    double shared = 0;
    for (const FollowingLevel::Face& f : l.faces)
      if (f.byLevel > 0 && f.inMatrix > 0) shared += f.byLevel * s[f.cell];
    const double scale = l.stiffness < 1e30 ? l.weight / l.stiffness : 0, rise = (l.gain(s) + l.streams) * scale;
    for (const FollowingLevel::Face& f : l.faces)
      rightSide[f.cell] -= f.byLevel * rise - (f.byLevel > 0 && f.inMatrix > 0 ? f.byLevel * shared * scale : 0) -
                           (f.byHead - f.inMatrix) * s[f.cell];
  }
}
