#pragma once
#include <algorithm>
#include <array>

#include "transport/state/particles.h"

// What every particle of a cell gains and loses, in weight and in solute. The steps of a move write it down one after
// the other, and in the end each particle gets it at once.
struct Share {
  double keepsWT = 1, keepsMASS = 1;  // the part that it keeps of its own
  double WT = 0, MASS = 0;            // what it gets then

  void keep(double partWT, double partMASS) {
    keepsWT *= partWT, WT *= partWT;
    keepsMASS *= partMASS, MASS *= partMASS;
  }
  void applyTo(Particle& particle) const {
    if (MASS == 0 && WT == 0 && keepsWT == keepsMASS) {  // so its concentration stays what it is, to the last bit
      particle.PTWT *= keepsWT;
      return;
    }
    const double mass = keepsMASS * particle.PTWT * particle.PCONC + MASS;
    particle.PTWT = keepsWT * particle.PTWT + WT;
    if (particle.PTWT > 0) particle.PCONC = mass / particle.PTWT;
  }
};

// The account of a cell in a move: volumes, counted RF times, and the solute in them.
struct CellBalance {
  double SUMWT = 0, SUMMASS = 0;  // all its particles together, when they have got their share
  Share share, lateShare;         // particles that are created late get the second one alone

  double SRCWT = 0, SRCMASS = 0;    // comes from sources
  double RECVWT = 0, RECVMASS = 0;  // comes back from particles that couldn't leave
  double WTLEFT = 0, MASLEFT = 0;   // has left the subgrid with particles
  double DRYWT = 0, DRYMASS = 0;    // was found in a cell that has gone dry
  double decayed = 0;
  int NPNEW = 0;          // particles that take the place of those that have left: they get what comes from sources
  bool LUMPFLAG = false;  // a strong source beside it makes more and more light particles here

  // Takes water with the solute that is in it, from all particles alike. Returns the solute.
  double take(double weight, Share& from) {
    if (weight <= 0) return 0;
    const double part = std::min(weight / SUMWT, 1.0), mass = part * SUMMASS;
    from.keep(1 - part, 1 - part);
    SUMWT = std::max(SUMWT - weight, 0.0);
    SUMMASS -= mass;
    return mass;
  }
  // Gives all particles the same.
  void give(double weight, double mass, int NPCELL, Share& to) {
    to.WT += weight / NPCELL;
    to.MASS += mass / NPCELL;
    SUMWT += weight;
    SUMMASS += mass;
  }
};
