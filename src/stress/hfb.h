#pragma once
#include <memory>
#include <vector>

#include "flow/derivatives.h"
#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/space.h"
#include "util/parameters.h"

// Flow barriers: walls, too thin to be cells, that stand between two neighbouring cells of a layer and hinder the flow
// from one to the other. They bring no water and have no term in the budget. A barrier stands in series with the
// conductance of its face; whenever the flow package makes that anew, the barrier is put in again.
struct Hfb {
  struct Barrier {
    int cell;              // the one with the smaller column or row
    bool inRow;            // the other cell is the next one in the row, else the next one in the column
    Real HYDCHR;           // conductivity of the barrier over its thickness, 1/time
    Real conductance = 0;  // of the face without the barrier, when it was put in last
    int defined = 0;       // number of the parameter's entry that it comes from

    int other(const Grid& grid) const { return cell + (inRow ? 1 : grid.NCOL); }
  };

  explicit Hfb(int IN) : IN(IN) {}

  int IN;               // unit of the package's file
  int NHFBPAR = 0;      // named parameters
  int MXHFBPAR = 0;     // barriers of all parameters together, at the most
  int NHFBNONPAR = 0;   // barriers that belong to no parameter
  bool NOPRINT = false; // barriers are not listed

  std::vector<Barrier> active;   // for the whole run: first NHFBNONPAR of their own, then those of parameters
  std::vector<Barrier> defined;  // those of all parameters, per unit of the parameter's value

  // Parameters and messages number the barriers through: those in force first, then the defined ones.
  int MXHFBACT() const { return MXHFBPAR + NHFBNONPAR; }
  int IHFBPARBEG() const { return MXHFBACT() + 1; }
  int HFBLISTLEN() const { return MXHFBACT() + MXHFBPAR; }
};

std::unique_ptr<Hfb> GWF1HFB6AL(int IN, Space& space, Units& units);
// Reads all barriers, and puts in those whose faces have conductances that stay the same. The run stops without a flow
// package that knows which these are.
void GWF1HFB6RPPA(Hfb& hfb, const FlowPackage* flowPackage, const Grid& grid, int ITERP, Parameters& parameters,
                  Flow& flow, Units& units);
// Puts in those whose faces have new conductances in this iteration.
void GWF1HFB6FM(Hfb& hfb, const FlowPackage& flowPackage, Flow& flow);
// What conductances change with a parameter, be it one of barriers or not; and with heads. What the flow package says comes
// in, as if there were no barriers.
void SEN1HFB6FM(const Hfb& hfb, const Parameters::Parameter& parameter, const FlowPackage& flowPackage, const Flow& flow,
                FaceValues& byParameter);
void differentiateBarriersByHead(const Hfb& hfb, const FlowPackage& flowPackage, const Flow& flow,
                                 ConductanceChanges& changes);
