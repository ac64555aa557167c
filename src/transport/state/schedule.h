#pragma once
#include "state/time.h"
#include "transport/state/moves.h"

// How often results are written. Codes look alike and differ: -1 is every time step for what changes with each move,
// and every stress period for velocities.

inline bool lastOfPeriod(const Moves& moves, const Time& time) { return moves.last() && time.lastStep(); }
inline bool lastOfRun(const Moves& moves, const Time& time) {
  return lastOfPeriod(moves, time) && time.KPER == time.NPER;
}

// NPNTCL and NPNTPL: concentrations, particles, statistics, asked after each move. Above 0 every so many moves, -1 at
// the end of each time step, -2 of each stress period; whatever the code, at the end of the simulation. (Particles
// alone have a code for never, which is any below -2.)
inline bool due(int code, const Moves& moves, const Time& time) {
  if (lastOfRun(moves, time)) return true;
  if (code > 0) return moves.IMOV % code == 0;
  if (code == -1) return moves.last();
  return code == -2 && lastOfPeriod(moves, time);
}

// NPNTVL: velocities, asked in each time step. Above 0 every so many steps and at the end of the simulation, 0 then
// alone, -1 at the end of each stress period, below never.
inline bool velocitiesDue(int NPNTVL, const Time& time) {
  if (NPNTVL < -1) return false;
  if (time.lastStep() && (NPNTVL == -1 || time.KPER == time.NPER)) return true;
  return NPNTVL > 0 && time.KSTP % NPNTVL == 0;
}

// NPNTDL: dispersion coefficients. Above 0 every so many time steps, 0 never, -1 at the end of the simulation, -2 of
// each stress period.
inline bool dispersionDue(int NPNTDL, const Time& time) {
  if (NPNTDL > 0) return time.KSTP % NPNTDL == 0;
  return time.lastStep() && (NPNTDL == -2 || (NPNTDL == -1 && time.KPER == time.NPER));
}
