#pragma once
#include <string>

#include "records/units.h"

// Runs the model of every name file that the user asks for. Stops when one isn't found or doesn't run to its end; a batch
// goes on behind a name without a file, and stops after the others.
//
// The name files stand in the batch list aquilex.bf, when the working folder has one. Else there is one, named by the
// first argument of the command or, without an argument, typed by the user.
void runNameFiles(const std::string& argument, Units& units);

// Writes to standard error, the listing and the report of a batch why a run ends before its time.
void tellWhyStopped(const Stop& stop, Units& units);
