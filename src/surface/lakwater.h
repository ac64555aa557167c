#pragma once
#include "surface/lak.h"

// The water balance of a lake, while the heads around it stay as they are.

// ---- Shape ----

double volumeAt(double stage, const Lak::Lake& lake, const Lak& lak);
double stageOf(double volume, const Lak::Lake& lake, const Lak& lak);
// What the lake holds at a time within the present time step: its flows are the same all through it.
double volumeAtTime(double TIME, const Lak::Lake& lake, const Time& time);

// ---- Seepage ----

// The stage that presses on the shore.
double weightedStage(double stage, const Lak::Lake& lake, double weight);

// Finds for every face what lies behind it.
void lookAtAquifer(Lak& lak, const Grid& grid, const Flow& flow);
Side sideOf(const Lak::Interface& face);  // of the cell, from which the lake reaches it
Lak::Interface withHead(Lak::Interface face, double h);  // the face, if the water behind it stood at h

// What seeps out of a lake through a face while the lake stands at `stage`, and how it depends on the head. `weight` is
// that of this stage, the rest that of the stage at the start of the time step.
Inflow seepage(const Lak::Interface& face, double stage, const Lak::Lake& lake, double weight, const Lak& lak);

// ---- Streams ----

// What runs out of a lake into all of them, at a stage.
LakeOutflow outflowAt(double stage, const Lak::Lake& lake, const Sfr* sfr, bool steady);
// What runs over the outlet into one that asks for nothing.
double overflow(const Lak::Lake& lake, const Sfr::Segment& outlet, const Sfr& sfr);

// ---- All water but that of streams ----

struct LakeWater {
  Lak::Flows rates;
  double slope = 0;  // of their gain, length²/time: how it changes with the stage
  double volume = 0, area = 0;
};
LakeWater waterAt(double stage, const Lak::Lake& lake, double weight, const Lak& lak);

// A lake that has come down to its bottom can't give more than it held, as a rate, and gets. Withdrawal comes first, then
// evaporation, then seepage. Returns the share of the seepage that is left.
double ration(Lak::Flows& rates, double held);
