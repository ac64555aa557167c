#pragma once
#include <vector>

#include "solvers/largest.h"
#include "solvers/slabs.h"
#include "state/flow.h"

// Conjugate gradients on the equations A·h = b of one outer iteration. With r = b − A·h, an inner iteration is
//
//   z = M⁻¹·r         M resembles A, but is easily solved for
//   p = z + β·p       β: r·z over the r·z of the iteration before
//   w = A·p
//   h += α·p          α = r·z / p·w
//   r −= α·w
//
// On all but small grids the time goes into bringing the vectors to the processor, not into the arithmetic. So an
// iteration is two sweeps over the grid that do all they can with a part of it before they go on; α and β, which need
// sums over all cells, are what separates the sweeps. The second one runs backwards and finds in the cache what the
// first one left there. The matrix is that of the flow equation, without a copy. Cells that aren't solved for have
// zeros in all vectors, so no loop asks for them.
class Gradients : protected Slabs {
 public:
  struct Step {
    double rz = 0;
    Largest change, residual;
  };

  virtual ~Gradients() = default;

  // Takes over the equations. False when no M can be made of them.
  virtual bool start(const Cells<double>& h, const Cells<double>& rightSide, Flow& flow) = 0;
  // Moves h and r by α, prepares z.
  virtual Step advance(double alpha, Cells<double>& h, const Flow& flow) = 0;
  // Completes z, makes p and w; returns p·w.
  virtual double turn(double beta, const Flow& flow) = 0;

  // Bound of the largest eigenvalue that M has been made with; 0 when it needs none.
  virtual double bound() const { return 0; }

 protected:
  explicit Gradients(const Grid& grid);

  // Adds to w what the levels that cells share make of p, and returns its part of p·w. `scale` is that of p.
  double followLevels(const Flow& flow, const Cells<double>* scale = nullptr);
  void findResidual(const Cells<double>& h, const Cells<double>& rightSide, const Flow& flow);
  void subtractRow(int n, const Cells<double>& h, const Cells<double>& rightSide, const Flow& flow);

  Cells<double> r, p, w;
};

// What eliminating its neighbours before it takes from the diagonal of a cell, for each unit of their PIVOT. It couples the
// cell to the two other later neighbours of each, too: RELAXFAC times these couplings go from the diagonal.
struct Elimination {
  double diagonal, fromColumn, fromRow, fromLayer;

  Elimination(int n, const Slabs& grid, double RELAXFAC, const Flow& flow) {
    const Cells<Real>&CONDROW = flow.CONDROW, &CONDCOL = flow.CONDCOL, &CONDVERT = flow.CONDVERT;
    const int a = n - 1, b = n - grid.NCOL, c = n - grid.plane;
    const double A = CONDROW[a], B = CONDCOL[b], C = CONDVERT[c];
    diagonal = flow.HCOEF[n] - (A + B + C + CONDROW[n] + CONDCOL[n] + CONDVERT[n]);
    fromColumn = A * (A + RELAXFAC * (0. + CONDCOL[a] + CONDVERT[a]));
    fromRow = B * (B + RELAXFAC * (0. + CONDROW[b] + CONDVERT[b]));
    fromLayer = C * (C + RELAXFAC * (0. + CONDROW[c] + CONDCOL[c]));
  }
};

// M is the modified incomplete Cholesky factor: M = (D + L)·D⁻¹·(D + Lᵀ), with L the part of A before the diagonal. The
// product couples cells that A doesn't couple.
// z has no storage of its own: w holds it, and what the first substitution made of r, until A·p takes its place.
class CholeskyGradients : public Gradients {
 public:
  CholeskyGradients(const Grid& grid, double RELAXFAC);
  bool start(const Cells<double>& h, const Cells<double>& rightSide, Flow& flow) override;
  Step advance(double alpha, Cells<double>& h, const Flow& flow) override;
  double turn(double beta, const Flow& flow) override;

 private:
  bool factor(Flow& flow);
  bool factor(double raise, const Flow& flow);
  // Along the row that begins with cell n:
  void move(int n, double alpha, Cells<double>& h);
  double substituteForward(int n, const Flow& flow);
  void substituteBackward(int n, double beta, const Flow& flow);
  double multiply(int n, const Flow& flow);

  const double RELAXFAC;
  Cells<double> PIVOT;                     // 1/D, 0 in cells that aren't solved for; 4 bytes would not tell a weak
                                           // connection from a rounding error
  std::vector<int> given;                  // constant-head cells
  std::vector<double> Dx, known, factors;  // of the row that is being substituted
};

// M⁻¹ is a polynomial of A: c₃ + c₂·A + c₁·A² + A³. A is scaled so that its diagonal is −1; h stays as it is.
class PolynomialGradients : public Gradients {
 public:
  PolynomialGradients(const Grid& grid, int POLYOPT);
  bool start(const Cells<double>& h, const Cells<double>& rightSide, Flow& flow) override;
  Step advance(double alpha, Cells<double>& h, const Flow& flow) override;
  double turn(double beta, const Flow& flow) override;

  double bound() const override { return BPOLY; }

 private:
  void multiply(int slab, double c, const Cells<double>& from, Cells<double>& to);
  void multiplyRow(int n, double c, const double* x, double* y);

  const int POLYOPT;
  double BPOLY = 2;     // bound of the largest eigenvalue of −A
  Cells<double> scale;  // 1/√(−diagonal)
  // Scaled couplings to the next column, row and layer. They are no round numbers: with 4 bytes a cell whose neighbour
  // is a strong one would lose water.
  Cells<double> toColumn, toRow, toLayer;
  Cells<double> z;
};
