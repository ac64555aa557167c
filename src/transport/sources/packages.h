#pragma once
#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"
#include "transport/transport.h"

struct ArealPackage;
struct Chd;
struct Drn;
struct Drt;
struct Fhb;
struct Ghb;
struct Rch;
struct Riv;
struct Wel;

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
// them on faces of cells where the user says so. The first clears what the step before has left.

void QSL1FHB1HD(const Fhb& fhb, const Grid& grid, const Time& time, Transport& transport, Units& units);
void QSL1SRCINIT(const FlowPackage& flowPackage, Transport& transport);
void QSL1CHBFLX(const Grid& grid, const Flow& flow, Transport& transport, Units& units);
void QSL1WEL6BD(const Wel& wel, const Grid& grid, const Time& time, const Flow& flow, Transport& transport,
                Units& units);
void QSL1DRN6BD(const Drn& drn, const Grid& grid, const Time& time, const Flow& flow, Transport& transport,
                Units& units);
void QSL1RIV6BD(const Riv& riv, const Grid& grid, const Time& time, const Flow& flow, Transport& transport,
                Units& units);
void QSL1GHB6BD(const Ghb& ghb, const Grid& grid, const Time& time, const Flow& flow, Transport& transport,
                Units& units);
void QSL1RCH6BD(const Rch& rch, const Grid& grid, Transport& transport);
void QSL1FHB1BD(const Fhb& fhb, const Grid& grid, const Time& time, const Flow& flow, Transport& transport,
                Units& units);
void QSL1DRT1BD(const Drt& drt, const Grid& grid, const Time& time, const Flow& flow, Transport& transport,
                Units& units);
void QSL1EVT6BD(const ArealPackage& evapotranspiration, const Grid& grid, const Flow& flow, Transport& transport,
                Units& units);  // EVT or ETS

// Streams, lakes and wells through several layers mix what they take and bring it to other cells.
void QSL1SFR2RT(Sfr& sfr, const Lak* lak, const Grid& grid, Transport& transport, Units& units);
void QSL1LAK3BD(const Lak& lak, const Grid& grid, const Flow& flow, Transport& transport, Units& units);
void QSL1MNW1BD(Mnw1& mnw1, const Time& time, Transport& transport, Units& units);
void QSL1MNW2BD(Mnw2& mnw2, const Time& time, Transport& transport, Units& units);
