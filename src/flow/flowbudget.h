#pragma once
#include "flow/flowpackage.h"
#include "records/units.h"
#include "state/budget.h"

// What the water did in a time step, as far as the layer flow package knows: the same for all of them.

// Adds the term STORAGE: water released from storage is an inflow.
void storageBudget(const FlowPackage& package, const Time& time, const Flow& flow, Budget& budget, Units& units);

// Finds what constant-head cells give to and take from their neighbours, and adds the term CONSTANT HEAD.
void constantHeadBudget(FlowPackage& package, const Time& time, const Flow& flow, Budget& budget, Units& units);

// What flows through a face as budgets have it: nothing between two constant-head cells unless the user wants that.
inline double accountedFlow(const FlowPackage& package, Face face, int cell, const Flow& flow) {
  const int next = cell + stepTo(face, package.grid);
  const bool counts = flow.CHTOCHFLAG || flow.IBOUND[cell] >= 0 || flow.IBOUND[next] >= 0;
  return counts ? package.flowThrough(face, cell, flow) : 0;
}

// What constant-head cell n gives through its six faces, where through(face, cell) is what passes the face of a cell. What
// goes to another constant-head cell counts when the user says so. part(neighbour, Q) is called for each that counts.
template <class Through, class Part>
double sumOut(int n, const FlowPackage& package, const Flow& flow, Through through, Part part) {
  double total = 0;
  for (const Face face : FACES) {
    const int step = stepTo(face, package.grid);
    const auto pass = [&](int neighbour, int upper, int sign) {
      if (conductances(face, flow)[upper] == 0 || flow.IBOUND[neighbour] == 0) return;
      if (flow.IBOUND[neighbour] < 0 && !flow.CHTOCHFLAG) return;
      const double Q = sign * through(face, upper);
      total += Q;
      part(neighbour, Q);
    };
    pass(n - step, n - step, -1);
    pass(n + step, n, 1);
  }
  return total;
}

// Saves the flow through every face, if that is wanted in this step.
void saveFaceFlows(const FlowPackage& package, const Time& time, const Flow& flow, const Budget& budget, Units& units);
