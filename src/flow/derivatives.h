#pragma once
#include "flow/flowpackage.h"

// How the flow between cells answers to a parameter: by the conductances of their faces, barriers included.
//
// The first part is made for each parameter and time step, the others once in a time step: they hold for all parameters.
struct ConductanceChanges {
  explicit ConductanceChanges(const Grid& grid) : byParameter(grid), byHead(grid), byOtherHead(grid) {}
  FaceValues byParameter;  // while all heads stay
  FaceValues byHead;       // with the head of the face's first cell
  FaceValues byOtherHead;  // with that of the other
  FaceValues crossFlows;   // flows by parameter, while all heads stay; empty without cross flows

  // With the parameter, whose sensitivities the heads have: s is that of each cell.
  double total(Face face, int cell, int other, const Cells<double>& s) const {
    return byParameter[face][cell] + byHead[face][cell] * s[cell] + byOtherHead[face][cell] * s[other];
  }
};

// What FlowPackage::flowThrough changes with the parameter, when s has what every head changes.
double flowThroughByParameter(Face face, int cell, const FlowPackage& package, const ConductanceChanges& changes,
                              const Cells<double>& s, const Flow& flow);
