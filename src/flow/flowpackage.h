#pragma once
#include <array>
#include <optional>
#include <vector>

#include "records/units.h"
#include "state/cells.h"
#include "state/flow.h"
#include "state/followinglevel.h"
#include "state/grid.h"
#include "state/inflow.h"
#include "state/time.h"
#include "util/parameters.h"

using Planes = Numbered<std::vector<Real>>;  // by layer, one value per column and row; empty where not needed

// Faces of a cell: each cell has those to the next column, the next row and the next layer.
enum class Face { Right, Front, Lower };
constexpr Face FACES[] = {Face::Right, Face::Front, Face::Lower};

// A value for every face, kept at its first cell as its conductance is.
class FaceValues {
 public:
  FaceValues() = default;
  explicit FaceValues(const Grid& grid) : of{grid.cells<Real>(), grid.cells<Real>(), grid.cells<Real>()} {}
  Cells<Real>& operator[](Face face) { return of[static_cast<std::size_t>(face)]; }
  const Cells<Real>& operator[](Face face) const { return of[static_cast<std::size_t>(face)]; }
  bool empty() const { return of[0].empty(); }
  void clear() {
    for (Cells<Real>& values : of) values.fill(0);
  }

 private:
  std::array<Cells<Real>, 3> of;
};

// How two neighbors in a layer conduct together: by which mean of their transmissivities. Where thickness has a mean of its own,
// that is the arithmetic one.
enum class Mean { Harmonic, Arithmetic, Logarithmic };

// What one says of a cell's water along its row and along its column.
struct Horizontal {
  double alongRow = 0, alongColumn = 0;
};

// What the rest of the program may ask the layer flow package in use, whatever that package stores. Nobody else reads a
// flow package's arrays: who needs another property adds a question here, and every flow package answers it. Layers count
// from 1, cells from 0. An empty answer means that the package doesn't know the property: its user didn't have to give it.
class FlowPackage {
 public:
  // How the flows of constant-head cells are listed: the heading takes name, period and step; a line takes layer, row,
  // column and rate. The heading of cells that went dry or became wet takes iteration, layer, step and period.
  struct Texts {
    const Format& constantHeads;
    const Format& constantHead;
    const Format& conversions;
  };
  FlowPackage(const Grid& grid, const Texts& texts) : grid(grid), texts(texts) {}
  virtual ~FlowPackage() = default;

  const Grid& grid;
  const Texts texts;
  int CBUNIT = 0;  // cell-by-cell budget unit: above 0 save there, below 0 print constant-head flows, 0 neither
  Real HDRY = 0;   // head given to a cell that goes dry

  // What every constant-head cell gave to its neighbours in this time step, length³/time; below 0 it took water.
  struct ConstantHead { int cell; double flow; };
  std::vector<ConstantHead> constantHeads;

  // ---- Phases ----
  // Its data that hold for a whole pass: what the run has read before, with the present values of parameters.
  virtual void prepare(const Time& time, const Parameters& parameters, int ITERP, Flow& flow, Units& units) = 0;
  virtual void advance(const Time& time, Flow& flow) = 0;                 // at the start of a time step
  // Conductances and storage, in each outer iteration. Others may have made cells wet or dry since the last one: all conductances of
  // layers with a water table are made anew.
  virtual void formulate(const Time& time, Flow& flow, Units& units) = 0;

  // ---- Layers ----
  // Two different sets of layers in BCF: transmissivity can follow the head without the head being limited by the top.
  virtual bool LAYFLOWTYPE(int layer) const = 0;       // the layer conducts less as its head sinks
  virtual bool headLimitedByTop(int layer) const = 0;  // storage changes at the top; a head below it draws no more
                                                       // water from the layer above
  virtual Mean meanOf(int /*layer*/) const { return Mean::Harmonic; }
  // The layer's horizontal conductances were made anew in this iteration: what others had done to them is gone.
  virtual bool rebuiltConductances(int layer) const { return LAYFLOWTYPE(layer); }

  // ---- Once an iteration is solved ----
  // Water that comes down between layers is that of the equation, though the heads have changed since.
  virtual bool atRest(const Flow&) const { return true; }

  // Why the run can't go on, in the package's own words. One that needs no bottom below the top returns from the first.
  virtual void refuseThickness(int /*cell*/, Units&) const {}
  [[noreturn]] virtual void refuseDryConstantHead(int cell, const Time& time, const Flow& flow, Units& units) const = 0;

  // ---- Cells ----
  // What the cell gives from storage in a time step of a transient period.
  virtual Inflow storage(int cell, const Time& time, const Flow& flow) const = 0;
  // The same at the heads of the step, as a rate. Cells that fell dry have released all that they had.
  double fromStorage(int cell, const Time& time, const Flow& flow) const;
  // What flows from the cell through one of its faces to the next column, row or layer, length³/time. Both heads count as
  // the equation of the cells has them: one below the top of its cell draws no more water from above.
  virtual double flowThrough(Face face, int cell, const Flow& flow) const;

  double saturatedThickness(int cell, const Flow& flow) const;  // of the full cell where the layer isn't LAYFLOWTYPE
  virtual Horizontal transmissivity(int cell, const Flow& flow) const = 0;         // length²/time
  virtual std::optional<Horizontal> conductivity(int cell) const = 0;              // length/time
  // What a cell's water conducts sideways, as a part of what the full cell does, and what that changes with the head.
  struct ConductingPart {
    double part, byHead;
  };
  virtual ConductingPart conductingPart(int cell, const Flow& flow) const;
  // A water table that moves from one head to another in a cell: where it meets the next body of rock on its way, and a little beyond. What
  // the cell conducts turns there.
  virtual double stopAtBody(int /*cell*/, double /*from*/, double to) const { return to; }
  virtual std::optional<double> verticalConductivity(int cell) const = 0;          // length/time
  // Between the middle of a cell and what lies on it, with the confining bed above it, where there is one: length²/time.
  virtual std::optional<double> conductanceFromAbove(int cell) const;
  virtual std::optional<double> conductanceOfUpperHalf(int cell) const { return FlowPackage::conductanceFromAbove(cell); }
  virtual std::optional<double> primaryStorage(int cell) const = 0;  // volume per unit of head while full, length²
  virtual std::optional<double> specificYield(int cell) const = 0;   // part of the volume that drains
  virtual bool canBecomeWet(int cell) const = 0;                     // once it is dry
  virtual bool isReached(int /*cell*/, const Flow&) const { return false; }  // such a cell: the water around it makes it wet

  // ---- Derivatives ----
  // What conductances and storage change with the value of one of the package's parameters while all heads stay, and with
  // the heads: taken at the heads of this time step, and set in `change`, which comes as zeros. Barriers are not counted
  // (see hfb.h).
  virtual void conductancesByParameter(const Parameters::Parameter&, const Parameters&, const Flow&, FaceValues&) const {}
  // What `conductivity`, `verticalConductivity` and `conductanceFromAbove` of every cell change, as parts of themselves.
  virtual void conductivitiesByParameter(const Parameters::Parameter&, const Parameters&, const Flow&,
                                         Cells<Conductivities>&) const {}
  // With the head of a face's first cell, and with that of the other: where thickness follows the water table.
  virtual void conductancesByHead(const Flow&, FaceValues& /*first*/, FaceValues& /*other*/) const {}
  // What cells give from storage, length³/time, in a transient period.
  virtual void storageByParameter(const Parameters::Parameter&, const Parameters&, const Time&, const Flow&,
                                  Cells<Real>&) const {}
  virtual void storageByOldHead(const Time& time, const Flow& flow, Cells<Real>& change) const = 0;

  // ---- Cross flows ----
  // Where anisotropy varies its direction, more flows through a horizontal face than its conductance × difference of heads:
  // that part follows from the heads all around (see lvda.h). It can be had for any heads, sensitivities among them.
  virtual bool hasCrossFlows() const { return false; }
  virtual double crossFlow(Face, int /*cell*/, const Cells<double>& /*heads*/, const Flow&) const { return 0; }
  virtual void addCrossFlows(const Cells<double>& /*heads*/, const Flow&, Cells<double>& /*rightSide*/) const {}
  // What all of the flow through horizontal faces changes with a parameter while the heads stay: it takes the place of
  // conductancesByParameter. `usual` is the size of its value where that is 0.
  virtual void crossFlowsByParameter(const Parameters::Parameter&, double /*usual*/, const Parameters&, const Flow&,
                                     FaceValues&) const {}
};

// The conductances of all faces in one direction.
inline const Cells<Real>& conductances(Face face, const Flow& flow) {
  return face == Face::Right ? flow.CONDROW : face == Face::Front ? flow.CONDCOL : flow.CONDVERT;
}
// How far the cell at the other side of a face is in the numbering.
inline int stepTo(Face face, const Grid& grid) {
  return face == Face::Right ? 1 : face == Face::Front ? grid.NCOL : grid.plane();
}
