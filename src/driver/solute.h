#pragma once
#include "driver/run.h"

// Solute transport in the phases of a run (see phases.h). Without the file type QSL none of these does anything.

void defineSolute(Run& run);    // once for a name file, as soon as the size of the grid is known
void countSolute(Run& run);     // its room among that of the solvers
void allocateSolute(Run& run);  // in each pass, when the packages of the flow model are there
void prepareSolute(Run& run);   // and when they have read what holds for all stress periods
void beginSolute(Run& run);     // at the start of a stress period
bool soluteMoves(const Run& run);  // in this stress period
void moveSolute(Run& run, bool converged);  // in each time step, when its flows are known
void endSolute(Run& run);       // after the last pass: the screen goes on below the last progress line
