#pragma once
#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/time.h"
#include "transport/transport.h"

// Cells whose water has no particles, or particles that don't fit it.

// New steady stresses change the water of cells with a water table at once. Their particles follow; their solute stays.
// `before` is what the cells held until now.
void PTWT1SSUP(const FlowPackage& flowPackage, const Cells<double>& before, Transport& transport, Units& units);

// Once for cells that go dry, while the accounts of their faces are still there: they give what is late to the cells around, and get
// back what is early. So their particles weigh what the cell had.
void settleDriedCells(Transport& transport, Units& units);

// After that their water takes its solute along to the cells below.
void letWaterFall(const Time& time, Transport& transport);

// In transient steps rock comes into the water, or leaves it, with all that clings to it.
void shiftRock(const Cells<double>& before, Transport& transport, Units& units);

// Dry cells that have become wet get particles, with water and solute of the cells that have wetted them. With new
// steady stresses they are full at once, and what is there besides has the same concentration; in transient steps more
// water flows in.
void PTWT1IPD(const Time& time, Transport& transport, Units& units);

// Active cells that have lost all their particles get one each, made of water from the neighbour that gives them most.
void PTWT1CREATE(Transport& transport, Units& units);
