#pragma once
#include "surface/sfr.h"

// Segment records of the SFR file: for a stress period they describe segments, for a parameter what it brings to them.

// Reads `count` records into their segments; `KPER` decides what they hold.
void readSegments(Sfr& sfr, int count, int KPER, Units& units);
// Reads the records of a parameter, or of one of its instances, and puts them behind those already defined.
void defineSegments(Sfr& sfr, int count, Units& units);

void printSegments(const Sfr& sfr, int KPER, Units& units);
void printDefinedSegments(const Sfr& sfr, int count, Units& units);  // the last ones

// Reads one activation record and describes segments as the parameter in it says.
void SGWF1SFR2PARMOV(Sfr& sfr, Parameters& parameters, Units& units);
