#pragma once
#include <string>

#include "records/units.h"

// Runs the model of every name file that the user asks for. Returns the exit status: 0 when each was found and ran to
// its end, 1 otherwise.
//
// The name files stand in the batch list aquilex.bf, when the working folder has one. Else there is one, named by the
// first argument of the command or, without an argument, typed by the user.
int runNameFiles(const std::string& argument, Units& units);
