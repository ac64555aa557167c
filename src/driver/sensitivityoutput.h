#pragma once
#include "driver/run.h"

// What the user sees of the sensitivities of heads.

// Prints and saves those to estimated parameter IP, counted from 0: what every head changes with one percent of its value.
void SEN1BAS6OT(Run& run, int IP, bool equationPresent);

// Warns that a solution did not converge: that for the sensitivities to a parameter, or for the heads without one.
void SSEN1BAS6NCWARN(Run& run, const Parameters::Parameter* parameter);
