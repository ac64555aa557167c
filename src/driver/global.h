#pragma once
#include "driver/namefile.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"
#include "util/parameters.h"

// What is read once for a name file: its entries, the grid and the stress periods. All of it is echoed to GLOBAL.

// Opens the listed files; reads the options and the header of the discretization file.
void GLO1BAS6DF(NameFile& names, Grid& grid, Time& time, Units& units);
// Reads the confining-bed flags and the numbers of zone and multiplier arrays; counts the space of the flow grid.
void GLO1BAS6AL(const NameFile& names, Grid& grid, Parameters& parameters, Space& space, Units& units);
// Reads widths, elevations, stress periods, then zone and multiplier arrays.
void GLO1BAS6RP(const NameFile& names, Grid& grid, Time& time, Parameters& parameters, Units& units);

void USPACEGX(const Space& space, Units& units);  // flow grid
void USPACEX(const Space& space, Units& units);   // packages defined once
void USPACERX(const Space& space, Units& units);  // packages defined in every pass
