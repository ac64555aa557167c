#pragma once
#include <algorithm>

#include "transport/state/particles.h"

// What every particle of a cell gains and loses, in weight and in solute. The steps of a move write it down one after
// the other, and in the end each particle gets it at once.
struct Share {
  double keepsWT = 1, keepsMASS = 1;  // the part that it keeps of its own
  double WT = 0, MASS = 0;            // what it gets then
  double each = 0;                    // solute for each unit of the weight that it had

  void keep(double partWT, double partMASS) {
    keepsWT *= partWT, WT *= partWT;
    keepsMASS *= partMASS, MASS *= partMASS, each *= partMASS;
  }
  // Concentrations go that part of the way to `C`.
  void approach(double C, double part) {
    keep(1, 1 - part);
    each += part * C * keepsWT, MASS += part * C * WT;
  }
  Share then(const Share& next) const {
    return {keepsWT * next.keepsWT, keepsMASS * next.keepsMASS, WT * next.keepsWT + next.WT,
            MASS * next.keepsMASS + WT * next.each + next.MASS, each * next.keepsMASS + keepsWT * next.each};
  }
  bool changesNothing() const { return keepsWT == 1 && keepsMASS == 1 && WT == 0 && MASS == 0 && each == 0; }
  void applyTo(Particle& particle) const {
    if (keepsWT == keepsMASS && WT == 0 && MASS == 0 && each == 0) {  // so its concentration stays what it is, to the last bit
      particle.PTWT *= keepsWT;
      return;
    }
    const double mass = (keepsMASS * particle.PCONC + each) * particle.PTWT + MASS;
    particle.PTWT = keepsWT * particle.PTWT + WT;
    if (particle.PTWT > 0) particle.PCONC = mass / particle.PTWT;
  }
};

// The account of a cell in a move: volumes, counted RF times, and the solute in them.
struct CellBalance {
  double SUMWT = 0, SUMMASS = 0;      // all its particles together, when they have got their share
  double least = 1e30, most = -1e30;  // concentrations of particles
  Share share, lastShare;             // newcomers get the last one alone

  double SRCWT = 0, SRCMASS = 0;    // comes from sources
  double RECVWT = 0, RECVMASS = 0;  // comes back from particles that couldn't leave
  double WTLEFT = 0, MASLEFT = 0;   // has left the subgrid with particles
  double DRYWT = 0, DRYMASS = 0;    // was found in a cell that has gone dry
  double decayed = 0;
  int NPNEW = 0;  // particles that take the place of those that have left: they get what comes from sources

  void add(double weight, double mass) {
    SUMWT += weight;
    SUMMASS += mass;
    if (weight > 0) see(mass / weight);
  }
  double meanConcentration() const { return SUMMASS / SUMWT; }
  void see(double C) { least = std::min(least, C), most = std::max(most, C); }

  // Takes water with the solute that is in it, from all particles alike. Returns the solute.
  double take(double weight, Share& from) {
    if (weight <= 0) return 0;
    const double part = std::min(weight / SUMWT, 1.0), mass = part * SUMMASS;
    from.keep(1 - part, 1 - part);
    SUMWT = std::max(SUMWT - weight, 0.0);
    SUMMASS -= mass;
    return mass;
  }
  // The same with a concentration of `C`, as far as others can make up for that without leaving the range of them all.
  double take(double weight, double C, Share& from) {
    const double mass = take(weight, from), more = weight * C - mass, end = more > 0 ? least : most;
    const double room = SUMMASS - end * SUMWT;
    if (more * room <= 0) return mass;
    const double part = std::min(more / room, 1.0);
    from.approach(end, part);
    SUMMASS -= part * room;
    return part < 1 ? weight * C : mass + room;  // clean water stays clean, to the last bit
  }
  // Gives all particles the same.
  void give(double weight, double mass, int NPCELL, Share& to) {
    to.WT += weight / NPCELL;
    to.MASS += mass / NPCELL;
    add(weight, mass);
  }
};
