/*
 * Solves the flow equations directly. Every second diagonal of the grid is eliminated first, cell
 * by cell, and a band matrix takes the remaining cells. DE45AL and then DE45RP read the input
 * before the first solve. Each call goes through DE45AP, where a D4Equations forms the residuals,
 * factors the matrix if it has changed, substitutes, and adds the changes to the heads. Numbering,
 * factors and the matrix's fingerprint stay in De4 between calls, so that an unchanged matrix
 * costs a substitution only. DE45AP also judges closure and decides when to report.
 */
#include "solvers/de4.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <tuple>

#include "solvers/cellequations.h"
#include "util/words.h"

namespace {

// A direction of the grid: how many cells it has, and how far apart they are numbered.
struct Axis {
  int cells, step;
};

// A diagonal is run through along the grid's shortest side first, then along the middle one.
struct Ordering {
  Axis outer, middle, inner;
};

// The longest side becomes the inner one, because a diagonal holds at most outer times middle
// cells, and that limits the band. With 10 columns, 20 rows and 3 layers the order is layer,
// column, row.
Ordering ordering(const Grid& grid) {
  const auto [NCOL, NROW, NLAY] = std::tie(grid.NCOL, grid.NROW, grid.NLAY);
  const Axis column{NCOL, 1}, row{NROW, NCOL}, layer{NLAY, grid.plane()};
  if (NCOL >= NLAY && NROW >= NLAY) return NCOL >= NROW ? Ordering{layer, row, column} : Ordering{layer, column, row};
  // From here on NLAY exceeds the smaller of NCOL and NROW. Where NLAY is below NROW, that smaller
  // one must be NCOL, so columns are the shortest side in both cases tested.
  if (NCOL < NROW || NLAY < NROW) return NROW >= NLAY ? Ordering{column, layer, row} : Ordering{column, row, layer};
  return NCOL >= NLAY ? Ordering{row, layer, column} : Ordering{row, column, layer};
}

}  // namespace

std::unique_ptr<De4> DE45AL(int IN, const Grid& grid, Space& space, Units& units) {
  auto de4 = std::make_unique<De4>();
  de4->IN = IN;
  const int IOUT = units.GLOBAL;
  units.write(IOUT, "(/,1X,'DE45 -- D4 DIRECT SOLUTION PACKAGE',', VERSION 5, 1/10/95  INPUT READ FROM UNIT ',I4)"_f,
              IN);
  Words words(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units);
  de4->ITERMAX = std::max(words.integer(), 1);
  // The comma operator runs from left to right, so the three limits are taken in the order in
  // which they stand in the input.
  de4->MXUP = words.integer(), de4->MXLOW = words.integer(), de4->MXBW = words.integer();

  const Ordering order = ordering(grid);
  const long N = grid.nodes();
  // The diagonal through the first cell belongs to the upper part, which therefore has the odd
  // cell: 27 cells in a cube of 3 give 14 upper and 13 lower ones.
  if (de4->MXUP < 1) de4->MXUP = N - N / 2;
  if (de4->MXLOW < 1) de4->MXLOW = N / 2;
  if (de4->MXBW < 1) de4->MXBW = static_cast<long>(order.outer.cells) * order.middle.cells + 1;
  units.write(IOUT, "(1X,'MAXIMUM ITERATIONS (EXTERNAL OR INTERNAL) =',I3)"_f, de4->ITERMAX);
  units.write(IOUT,
              "(1X,'MAXIMUM EQUATIONS IN UPPER PART OF [A]:',I7,/,1X,'MAXIMUM EQUATIONS IN LOWER PART OF [A]:',I7,/,"
              "1X,'MAXIMUM BAND WIDTH OF [AL] PLUS 1:',I5)"_f,
              de4->MXUP, de4->MXLOW, de4->MXBW);

  const long NENTRY = order.outer.cells == 1 ? 5 : 7;
  // These sums serve the listing and the count of space only. What is really allocated is two
  // fields of the grid's size in prepare and the band in shape; MXUP, MXLOW and MXBW still act as
  // limits there.
  const long X = de4->MXUP * NENTRY + de4->MXLOW * de4->MXBW + de4->MXUP + de4->MXLOW + de4->ITERMAX;
  const long IX = de4->MXUP * NENTRY + N + 3L * de4->ITERMAX;
  space.X += X, space.IX += IX;
  units.write(IOUT, "(1X,I10,' ELEMENTS IN X ARRAY ARE USED BY DE4')"_f, X);
  units.write(IOUT, "(1X,I10,' ELEMENTS IN IX ARRAY ARE USED BY DE4')"_f, IX);
  de4->prepare(grid);
  return de4;
}

void De4::prepare(const Grid& grid) {
  EQORDER = grid.cells<int>();
  change = grid.cells<double>();
}

void DE45RP(De4& de4, Units& units) {
  const int IOUT = units.GLOBAL;
  units.readFree(de4.IN, de4.IFREQ, de4.IQUIET, de4.ACCEL, de4.HCLOSE, de4.IPRTINT);
  if (de4.IFREQ < 1 || de4.IFREQ > 3) {
    units.write(IOUT, "(/,1X,'INVALID VALUE FOR IFREQ PARAMETER:',I8)"_f, de4.IFREQ);
    USTOP();
  }
  // A single solution must be added in full: any other factor would leave part of the change
  // undone, with no later iteration to make up for it.
  if (de4.ACCEL <= 0 || de4.ITERMAX < 2) de4.ACCEL = 1;
  if (de4.IPRTINT < 1) de4.IPRTINT = 999;
  if (de4.IQUIET < 0 || de4.IQUIET > 3) de4.IQUIET = 0;

  const bool external = de4.IFREQ == 3;
  // Only IFREQ 3 iterates outside, with the equations formulated anew each time. Otherwise the
  // caller gets one outer iteration, and any repetition takes place within DE45AP.
  de4.MXITER = external ? de4.ITERMAX : 1;
  if (de4.ITERMAX < 2) {
    units.write(IOUT, "(/,21X,'SOLUTION BY D4 DIRECT SOLVER WITH NO ITERATION',/,21X,46('-'),/)"_f);
    if (de4.IQUIET == 2) units.write(IOUT, "(1X,'PRINTOUT OF MAXIMUM HEAD CHANGE WILL BE SUPPRESSED')"_f);
  } else {
    units.write(IOUT, "(/,21X,'SOLUTION BY D4 DIRECT SOLVER WITH ',A,' ITERATION',/,21X,52('-'),/)"_f,
                external ? "EXTERNAL" : "INTERNAL");
    units.write(IOUT, "(1X,A45,I3)"_f, "MAXIMUM ITERATIONS =", de4.ITERMAX);
    units.write(IOUT, "(1X,A45,F10.6)"_f, "RELAXATION-ACCELERATION PARAMETER =", de4.ACCEL);
    units.write(IOUT, "(1X,A45,G15.5)"_f, "HEAD CHANGE CRITERION FOR CLOSURE =", de4.HCLOSE);
    units.write(IOUT, "(1X,A45,I4)"_f, "D4 PRINTOUT INTERVAL =", de4.IPRTINT);
    if (de4.IQUIET == 1) units.write(IOUT, "(1X,'CONVERGENCE PRINTOUT WILL SHOW ONLY THE NUMBER OF ITERATIONS')"_f);
    if (de4.IQUIET == 2) units.write(IOUT, "(1X,'CONVERGENCE PRINTOUT WILL BE SUPPRESSED')"_f);
  }
  if (external)
    units.write(IOUT, "(1X,'NON-LINEAR PROBLEM -- [A] MATRIX ELIMINATED',' EVERY TIME EQUATIONS ARE REFORMULATED')"_f);
  else
    units.write(IOUT, "(1X,'LINEAR PROBLEM -- [A] MATRIX ELIMINATED ONLY',' WHEN IT CHANGES -- IFREQ=',I1)"_f,
                de4.IFREQ);
}

namespace {

// The equations of one call.
class D4Equations : CellEquations {
 public:
  // An object serves one call and holds references only; whatever must outlast the call belongs in
  // de4.
  D4Equations(De4& de4, const SolveRequest& request, const Grid& grid, const Flow& flow, Units& units)
      : CellEquations{request, flow, grid}, de4(de4), EQORDER(de4.EQORDER), x(de4.change), units(units) {}

  // Solves the equations once and adds the changes to the heads; false when that can't be done, which is reported then.
  bool solve(Largest& largest) {
    const Fingerprint matrix = residuals();
    if (de4.matrix != matrix) {
      // The old fingerprint goes before the factors are touched. If elimination fails halfway, no
      // later call can take the spoilt band for a finished one.
      de4.matrix.reset();
      if (!eliminate()) return false;
      de4.matrix = matrix;
    }
    return substitute() && update(largest);
  }

 private:
  De4& de4;
  Cells<int>& EQORDER;
  Cells<double>& x;
  Units& units;

  // EQORDER is 0 where the head is not variable, 1 to NUPPER in the upper part, and beyond that in
  // the lower. With NUPPER 14, number 15 is equation 0 of the band.
  bool upper(int n) const { return EQORDER[n] > 0 && EQORDER[n] <= de4.NUPPER; }
  bool lower(int n) const { return EQORDER[n] > de4.NUPPER; }

  // Σ conductance · y over the neighbours of cell n
  double coupled(int n, const Cells<double>& y) const {
    // There is no test for the grid's edge: past the last column, n + 1 is a cell of the next row.
    // The sum relies on conductances across an edge being 0.
    return flow.CONDROW[n - 1] * y[n - 1] + flow.CONDROW[n] * y[n + 1] + flow.CONDCOL[n - row] * y[n - row] +
           flow.CONDCOL[n] * y[n + row] + flow.CONDVERT[n - layer] * y[n - layer] + flow.CONDVERT[n] * y[n + layer];
  }

  // What the heads leave of each equation, and which matrix it is that they are seen with.
  Fingerprint residuals() {
    Fingerprint matrix;
    for (int n = 0; n < grid.nodes(); ++n) {
      const bool variable = flow.IBOUND[n] > 0;
      // HUGE_VAL marks cells without a variable head, so a cell that changes its kind changes the
      // fingerprint even if all conductances stay. The numbering depends on nothing else and is
      // thus renewed in time.
      matrix.add(flow.CONDROW[n], flow.CONDCOL[n], flow.CONDVERT[n], variable ? flow.HCOEF[n] : HUGE_VAL);
      // The 0 matters later: coupled multiplies it by a conductance, and a head that is given adds
      // nothing to its neighbours' equations.
      x[n] = variable ? residual(n) : 0;
    }
    return matrix;
  }

  void number() {
    const Ordering order = ordering(grid);
    const Axis &outer = order.outer, &middle = order.middle, &inner = order.inner;
    EQORDER.fill(0);
    int e = 0;
    // As b falls, the inner position sum - a - b rises, so the loop over b can end at the first
    // one beyond the grid. Sum 5 gives, where the sides allow it, (3,1,1), (2,2,1), (2,1,2),
    // (1,3,1), (1,2,2), (1,1,3).
    const auto diagonals = [&](int first) {  // counted from the cell where all positions are 1
      for (int sum = first; sum <= grid.NCOL + grid.NROW + grid.NLAY; sum += 2)
        for (int a = std::min(outer.cells, sum - 2); a >= 1; --a)
          for (int b = std::min(middle.cells, sum - a - 1); b >= 1 && sum - a - b <= inner.cells; --b) {
            const int n = (a - 1) * outer.step + (b - 1) * middle.step + (sum - a - b - 1) * inner.step;
            if (flow.IBOUND[n] > 0) EQORDER[n] = ++e;
          }
    };
    // A step to a neighbour changes the sum of positions by one, from odd to even or back. Upper
    // cells therefore touch lower ones only, and each can be eliminated with its own diagonal as
    // pivot. The count e runs on into the second call, so lower numbers follow upper ones.
    diagonals(3);
    de4.NUPPER = e;
    diagonals(4);
    de4.NLOWER = e - de4.NUPPER;
  }

  // The lower equations that an upper one is coupled to, counted from 0.
  struct Neighbours {
    struct {
      int equation;
      double conductance;
    } list[6];
    int count = 0, first = 0, last = 0;
  };
  Neighbours neighbours(int n) const {
    Neighbours all;
    const auto add = [&](bool inside, int m, double conductance) {
      // The test of place keeps out the cell that merely follows in number across an edge, which
      // would widen the band. A neighbour with conductance 0 is kept, so the band's shape depends
      // on which heads are variable, not on conductances.
      if (!inside || EQORDER[m] == 0) return;
      const int e = EQORDER[m] - de4.NUPPER - 1;
      all.first = all.count == 0 ? e : std::min(all.first, e);
      all.last = std::max(all.last, e);
      all.list[all.count++] = {e, conductance};
    };
    const Place p = grid.place(n);
    add(p.column > 1, n - 1, flow.CONDROW[n - 1]);
    add(p.column < grid.NCOL, n + 1, flow.CONDROW[n]);
    add(p.row > 1, n - row, flow.CONDCOL[n - row]);
    add(p.row < grid.NROW, n + row, flow.CONDCOL[n]);
    add(p.layer > 1, n - layer, flow.CONDVERT[n - layer]);
    add(p.layer < grid.NLAY, n + layer, flow.CONDVERT[n]);
    return all;
  }

  // Factors the matrix anew.
  bool eliminate() {
    // The former counts are kept because number overwrites them; shape lists the sizes again only
    // if something differs.
    const int NUPPER = de4.NUPPER, NLOWER = de4.NLOWER;
    number();
    if (de4.NUPPER > de4.MXUP || de4.NLOWER > de4.MXLOW) {
      reportFailure(units,
                    "(1X,'INSUFFICIENT MEMORY FOR DE4 SOLVER:',/,1X,'MXUP MUST BE AT LEAST',I8,/,"
                    "1X,'MXLOW MUST BE AT LEAST',I8)"_f,
                    de4.NUPPER, de4.NLOWER);
      return false;
    }
    return shape(de4.NUPPER != NUPPER || de4.NLOWER != NLOWER) && assemble();
  }

  // Makes room for the band. It is as wide as the neighbours of one upper equation lie apart at the most. What the
  // listing tells is something else: the farthest that any of them lies ahead, less the nearest.
  bool shape(bool renumbered) {
    std::vector<int> last(static_cast<std::size_t>(de4.NLOWER));
    std::iota(last.begin(), last.end(), 0);
    int width = 1, farthest = std::numeric_limits<int>::min(), nearest = std::numeric_limits<int>::max();
    for (int n = 0; n < grid.nodes(); ++n) {
      if (!upper(n)) continue;
      const Neighbours m = neighbours(n);
      if (m.count == 0) continue;
      for (int i = 0; i < m.count; ++i) {
        // Eliminating an upper cell couples all its neighbours, so each of them must reach as far
        // as the last one.
        int& l = last[static_cast<std::size_t>(m.list[i].equation)];
        l = std::max(l, m.last);
      }
      width = std::max(width, m.last - m.first + 1);
      farthest = std::max(farthest, m.last - EQORDER[n]);
      nearest = std::min(nearest, m.first - EQORDER[n]);
    }
    // Without any coupling both extremes keep their starting values, and their difference would
    // overflow. An upper equation 5 with neighbours 2 to 4 and an equation 8 with 7 to 9 give 1 +
    // 3 + 1 = 5 here, but a width of only 3.
    const int NBAND = farthest < nearest ? 1 : farthest - nearest + 1;
    if (renumbered || de4.NBAND != NBAND)
      units.write(units.LIST, "(/,1X,I7,' UPPER PART EQS.',I10,' LOWER PART EQS.    BAND WIDTH + 1 =',I5)"_f,
                  de4.NUPPER, de4.NLOWER, NBAND);
    de4.NBAND = NBAND;
    if (width > de4.MXBW) {
      reportFailure(units, "(1X,'INSUFFICIENT MEMORY FOR DE4 SOLVER:',/,1X,'MXBW MUST BE AT LEAST',I5)"_f, width);
      return false;
    }
    de4.LOWERMAT.start(last);
    return true;
  }

  // Eliminates the upper equations, each of which couples its neighbours to one another, and then the lower ones.
  bool assemble() {
    Band& A = de4.LOWERMAT;
    std::vector<double> sizes(static_cast<std::size_t>(de4.NLOWER));
    for (int n = 0; n < grid.nodes(); ++n) {
      if (EQORDER[n] == 0) continue;
      const double pivot = diagonal(n);
      if (lower(n)) {
        const int e = EQORDER[n] - de4.NUPPER - 1;
        A(e, e) += pivot;
        // The diagonal before elimination is the measure by which Band tells a pivot that is only
        // rounding error.
        sizes[static_cast<std::size_t>(e)] = pivot;
        continue;
      }
      const Neighbours m = neighbours(n);
      for (int i = 0; i < m.count; ++i)
        for (int j = 0; j < m.count; ++j) {
          const auto &a = m.list[i], &b = m.list[j];
          const double product = a.conductance * b.conductance;
          // Only the half from the diagonal onwards is stored. Conductances 2 and 3 on a pivot of
          // -10 add 0.4 and 0.9 to the two diagonals and 0.6 to the coupling between them.
          if (a.equation > b.equation || product == 0) continue;
          // A zero pivot is refused only if something is coupled to it. A cell without couplings
          // passes here, and substitute refuses it if its residual is not 0.
          if (pivot == 0) return zeroPivot(n);
          A(a.equation, b.equation) -= product / pivot;
        }
    }
    A.eliminate(sizes);
    return true;
  }

  bool zeroPivot(int n) {
    reportZeroPivot("DE4", n, grid, units);
    return false;
  }

  bool substitute() {
    for (int n = 0; n < grid.nodes(); ++n) {
      // Skipping zeros avoids 0/0 in a cell without any coefficient, which then keeps its head.
      if (!upper(n) || x[n] == 0) continue;
      const double pivot = diagonal(n);
      // The comparison is false for a residual that is no number; it passes through the division
      // and is reported in update.
      if (pivot == 0 && std::abs(x[n]) > 0) return zeroPivot(n);
      x[n] /= pivot;
    }
    std::vector<double>& b = de4.D4VEC;
    // The band's size is rounded up to a multiple of four, so 13 lower equations need 16 places,
    // the last three being 0.
    b.assign(static_cast<std::size_t>(de4.LOWERMAT.size()), 0);
    // The upper values are already divided by their pivots, so this takes their share out of each
    // lower residual. Results go to b because x must keep the residuals until the band is solved.
    for (int n = 0; n < grid.nodes(); ++n)
      if (lower(n)) b[static_cast<std::size_t>(EQORDER[n] - de4.NUPPER - 1)] = x[n] - coupled(n, x);
    const Band::Rest rest = de4.LOWERMAT.solve(b.data());
    // A group of cells without a definite level is accepted as long as the water left over is
    // within rounding; a larger rest means that no heads can satisfy the equations.
    if (rest.value != 0 && std::abs(rest.value) > negligibleFlow()) {
      const auto all = EQORDER.all();
      return zeroPivot(static_cast<int>(std::ranges::find(all, de4.NUPPER + 1 + rest.equation) - all.begin()));
    }
    for (int n = 0; n < grid.nodes(); ++n)
      if (lower(n)) x[n] = b[static_cast<std::size_t>(EQORDER[n] - de4.NUPPER - 1)];
    for (int n = 0; n < grid.nodes(); ++n) {
      if (!upper(n)) continue;
      const double sum = coupled(n, x);
      // The lower changes are final now, and each upper one is corrected by them. A sum of 0 is
      // skipped so that a zero pivot is not divided by.
      if (sum != 0) x[n] -= sum / diagonal(n);
    }
    return true;
  }

  bool update(Largest& largest) {
    largest = {};
    for (int n = 0; n < grid.nodes(); ++n) {
      if (EQORDER[n] == 0) continue;
      // Relaxation comes before the largest change is noted, so closure is judged by what is
      // really added: with ACCEL 0.5 a solved change of 4 counts as 2.
      x[n] *= de4.ACCEL;
      if (largest.meet(x[n], n) && !std::isfinite(x[n])) {
        reportNotFinite(n, request, flow, grid, units);
        return false;
      }
      request.unknown[n] += x[n];
    }
    return true;
  }
};

// The largest change of each iteration, three to a line, or two when a place needs more room.
void reportD4Changes(const std::vector<Largest>& changes, const Grid& grid, Units& units) {
  // An entry takes 26 characters with three digits for row and column, and 30 with five, so three
  // or two of them fit within 80.
  const bool narrow = grid.NCOL <= 999 && grid.NROW <= 999;
  units.write(units.LIST, "(/,1X,'MAXIMUM HEAD CHANGE FOR EACH ITERATION:',/)"_f);
  if (narrow)
    units.write(units.LIST, "(1X,3('  HEAD CHANGE  LAY,ROW,COL'),/,1X,79('-'))"_f);
  else
    units.write(units.LIST, "(1X,2('    HEAD CHANGE  LAY,ROW,COL  '),/,1X,60('-'))"_f);
  const std::size_t perLine = narrow ? 3 : 2;
  for (std::size_t i = 0; i < changes.size(); i += perLine) {
    std::string line;
    for (std::size_t j = i; j < std::min(i + perLine, changes.size()); ++j) {
      const Place at = changes[j].place(grid);
      const Format& entry = narrow ? "(2X,1PG10.3,' (',I3,',',I3,',',I3,')')"_f
                                   : "(2X,1PG10.3,' (',I3,',',I5,',',I5,')')"_f;
      line += formatText(entry, changes[j].value, at.layer, at.row, at.column);
    }
    units.write(units.LIST, "(2X,A)"_f, line);
  }
  units.write(units.LIST, "(/)"_f);
}

Solved DE45AP(De4& de4, const SolveRequest& request, const Grid& grid, const Time& time, const Flow& flow,
              Units& units) {
  const bool internal = de4.ITERINT() > 1;
  // Outer iterations gather their changes over several calls: the third keeps two and adds its
  // own, while the first drops those of the step before. Inner ones start afresh in each call.
  de4.changes.resize(internal ? 0 : static_cast<std::size_t>(request.KOUTER - 1));
  D4Equations equations(de4, request, grid, flow, units);
  Largest change;
  bool closed = false;
  // The flow terms stay the same within a call, so the matrix is factored once at most; further
  // rounds only renew the residuals from the changed heads.
  for (int i = 1; i <= de4.ITERINT() && !closed; ++i) {
    if (!equations.solve(change)) return Solved::Failed;
    de4.changes.push_back(change);
    closed = std::abs(change.value) <= request.HCLOSE;
  }

  // A single direct solution counts as closed however large its change is. Inner iterations that
  // run out without meeting HCLOSE remain open.
  const bool onlyOne = !internal && de4.MXITER == 1;
  if (closed || internal || request.KOUTER == de4.MXITER) de4.report(request.KOUTER, request.IQUIET, closed, grid, time, units);
  return closed || onlyOne ? Solved::Closed : Solved::Open;
}

}  // namespace

Solved De4::solve(const SolveRequest& request, const Grid& grid, const Time& time, Flow& flow, Units& units) {
  return DE45AP(*this, request, grid, time, flow, units);
}

void De4::report(int, int IQUIET, bool closed, const Grid& grid, const Time& time, Units& units) const {
  const bool internal = ITERINT() > 1;
  // With one solution there is nothing to tabulate, and one line with its change takes the place
  // of the count and the table.
  if (!internal && MXITER == 1) {
    const Largest change = lastChange();
    const Place at = change.place(grid);
    if (IQUIET < 2)
      units.write(units.LIST,
                  "(/,1X,'MAXIMUM HEAD CHANGE IN TIME STEP ',I3,' OF STRESS PERIOD ',I4,' =',G15.5,' AT LAYER =',I3,"
                  "', ROW =',I5,', COL=',I5)"_f,
                  time.KSTP, time.KPER, change.value, at.layer, at.row, at.column);
    return;
  }
  if (IQUIET < 2)
    reportIterations(static_cast<int>(changes.size()),
                     internal ? " INTERNAL ITERATIONS FOR TIME STEP" : " EXTERNAL ITERATIONS FOR TIME STEP", time, units);
  if (tableWanted(*this, IQUIET, closed, time)) reportD4Changes(changes, grid, units);
}
