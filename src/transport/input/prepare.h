#pragma once
#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/time.h"
#include "transport/transport.h"

// The input of a pass: the rest of the main input and of the option files, checked against the flow model.
void QSL1RP(const FlowPackage& flowPackage, const Time& time, const Flow& flow, Transport& transport, Units& units);
