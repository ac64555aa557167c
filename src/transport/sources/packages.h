#pragma once
#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/outside.h"
#include "state/space.h"
#include "state/time.h"
#include "transport/transport.h"

struct Chd;
struct Fhb;
struct Rch;

// What the packages of the flow model mean to solute.

// ---- Input ----

// The BFLX file tells through which faces water passes that comes from no other cell. Its first records are read once,
// the faces of single constant-head cells in each pass.
void QSL1BFLXDF(const QslFiles& files, TransportOptions& options, Units& units);
void QSL1BFLXAL(const QslFiles& files, const TransportOptions& options, Space& space, Units& units);
void QSL1BFLXRP(const Grid& grid, const Flow& flow, Transport& transport, Units& units);

// Recharge wants the concentrations of a CRCH file. Their room.
void QSL1CRCH5AL(const Rch& rch, const QslFiles& files, const Subgrid& subgrid, Space& space, Units& units);

// At the start of a stress period: the concentrations that specified heads have beside them, and those of recharge.
void QSL1CHD6RP(const Chd& chd, const Grid& grid, const Time& time, Transport& transport, Units& units);
void QSL1CRCH5RP(const Rch& rch, const Time& time, Transport& transport, Units& units);

// ---- Flow time step ----
//
// Each routine takes the flows that its package has found, adds them to `sources` with their concentrations, and places
// them on faces of cells where the user says so. QSL1SRCINIT clears what the step before has left.

void QSL1FHB1HD(const Fhb& fhb, const Grid& grid, const Time& time, Transport& transport, Units& units);
void QSL1SRCINIT(const FlowPackage& flowPackage, Transport& transport);
void QSL1CHBFLX(const Grid& grid, const Flow& flow, Transport& transport, Units& units);
// Stops a run when a list doesn't let others have the flow of each entry. `input` names its package.
void requireFlows(bool CBCALLOC, std::string_view input, Units& units);
// Takes the water that a package has brought.
void takeWater(const OutsideWater& water, const Grid& grid, const Time& time, const Flow& flow, Transport& transport,
               Units& units);
// Whether a package of this type is known here. The solute of others isn't accounted for.
bool takesWaterOf(std::string_view type);

using TakeWater = void(const OutsideWater& water, const Grid& grid, const Time& time, const Flow& flow, Transport& transport,
                       Units& units);
TakeWater QSL1WEL6BD, QSL1DRN6BD, QSL1RIV6BD, QSL1GHB6BD, QSL1FHB1BD, QSL1RCH6BD, QSL1DRT1BD;
TakeWater QSL1EVT6BD;  // EVT or ETS

// Streams, lakes and wells through several layers mix what they take and bring it to other cells.
void QSL1SFR2RT(Sfr& sfr, const Lak* lak, const Grid& grid, Transport& transport, Units& units);
void QSL1LAK3BD(const Lak& lak, const Grid& grid, const Flow& flow, Transport& transport, Units& units);
void QSL1MNW1BD(Mnw1& mnw1, const Time& time, Transport& transport, Units& units);
void QSL1MNW2BD(Mnw2& mnw2, const Time& time, Transport& transport, Units& units);
