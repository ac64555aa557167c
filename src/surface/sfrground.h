#pragma once
#include "surface/sfr.h"

// The ground beneath the reaches, between the bed and the water table.

// The cell that a reach exchanges water with: the first active one from its own cell downward. Its own when there is
// none.
int groundCell(const Sfr::Reach& reach, const Grid& grid, const Flow& flow);

// ---- Properties, once in a pass ----

void warnOfDeepWater(const Sfr::Reach& reach, int number, const Grid& grid, const Flow& flow, Units& units);
// Gives the ground the vertical conductivity of the aquifer.
void GWF1SFR2CK(Sfr::Reach& reach, const FlowPackage& flowPackage, const Flow& flow, Units& units);
double residualContent(const Sfr::Reach& reach, const FlowPackage& flowPackage, const Time& time, Units& units);
// What the first segment records say of it, and checks.
void describeGround(Sfr& sfr, const FlowPackage& flowPackage, const Time& time, Units& units);

// ---- Water on its way down ----

// At the start of a stress period: the first one, or a transient one behind a steady one.
void fillGround(Sfr& sfr, const Grid& grid, const Time& time, const Flow& flow);

// Whether its waves leave room for those of another change.
bool hasRoomForWaves(const Sfr::Reach& reach, const Sfr& sfr);

// Divides the leakage of a reach among its subcells: the lower ones of a cross section get wet first.
void spread(double leakage, std::vector<Sfr::Reach::Subcell>& subcells, const Sfr::Reach& reach);
// Lets it run down for a time step, while the water table moves to the head h. Returns the volume that gets
// there.
double SGWF1SFR2UZCELL(std::vector<Sfr::Reach::Subcell>& subcells, const Sfr::Reach& reach, double leakage, double h,
                       double DELT, int NTRAILWAVES);
