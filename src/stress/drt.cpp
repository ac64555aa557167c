/*
 * Models drains that take water from a cell while its head stands above the drain, and that can
 * give a share back to another cell. GWF1DRT1AL reads sizes and options and creates the Drt.
 * GWF1DRT1RPPA then fills `defined` with parameter entries and GWF1DRT1RPSS fills `active` for a
 * stress period, both through SGWF1DRT1READLIST. GWF1DRT1FM puts the active drains into the
 * equations, and GWF1DRT1BD stores their flows in the entries before it prints, saves and budgets
 * them. The equations, budget and sensitivities share flowsOf, so a change there reaches all of
 * them.
 */
#include "stress/drt.h"

namespace {

constexpr ListTexts texts = {
    .package = "DRT", .PARTYP = "DRT",
    .ISCALE1 = 5, .ISCALE2 = 5,
    .MXAUX = 5,
    .BUDNAM = "    DRAINS (DRT)", .entry = "DRAIN ", .rate = "   RATE ",
    .MXACTNAME = "MXADRT", .maximum = " ACTIVE DRAINS WITH RETURN FLOW AT ONE TIME",
    .auxiliary = "AUXILIARY DRAIN-RETURN FLOW VARIABLE: ",
    .noPrint = "LISTS OF DRAIN-RETURN CELLS WILL NOT BE PRINTED",
    .parameters = " Drain-return parameters",
    .definedLABEL = "DRAIN NO.  LAYER   ROW   COL     DRAIN EL.  STRESS FACTOR",
    .reusing = "REUSING NON-PARAMETER DRAIN-RETURN CELLS FROM LAST STRESS PERIOD",
    .tooMany = "THE NUMBER OF ACTIVE DRT DRAINS (",
    .activeLABEL = "DRAIN NO.  LAYER   ROW   COL     DRAIN EL.  CONDUCTANCE  ",
};

void printReturnHeading(int IOUT, Units& units) {
  units.write(IOUT, "(1X,/,1X,'          ----DRAIN CELL----  --RECIPIENT CELL--   RETURN',/,"
                    "1X,'DRAIN NO.  LAYER   ROW   COL   LAYER   ROW   COL    PROP.')"_f);
}

// The widths match printReturnHeading: 6 for the number, 7 for each of the six cell indices, then
// 2 blanks and 8 for the proportion. A change to one has to be made in the other.
void printReturn(int number, const Place& drain, const Place& to, Real proportion, int IOUT, Units& units) {
  units.write(IOUT, "(1X,I6,3I7,3I7,2X,F8.6)"_f, number, drain.layer, drain.row, drain.column, to.layer, to.row,
              to.column, proportion);
}

// What an entry says of its return cell.
struct Return {
  Place to{};
  Real proportion = 0;
};

// Reads all of an entry but its auxiliary values.
void readDrain(const Drt& drt, int unit, Words& line, Place& drain, std::span<Real, 2> values, Return& back,
               Units& units) {
  if (!drt.FREEFLAG) {
    // The line has already been taken as text, so the unit steps back to read it again by fixed
    // columns.
    units.backspace(unit);
    if (drt.RETURNFLOW)
      units.read(unit, "(3I10,2F10.0,3I10,F10.0)"_f, drain.layer, drain.row, drain.column, std::span<Real>(values),
                 back.to.layer, back.to.row, back.to.column, back.proportion);
    else
      units.read(unit, "(3I10,2F10.0)"_f, drain.layer, drain.row, drain.column, std::span<Real>(values));
    // Three integers and two reals of 10 columns fill columns 1 to 50, so auxiliary values begin
    // at 51. A return cell and its proportion take 40 more, which moves the beginning to 91.
    line.goTo(drt.RETURNFLOW ? 91 : 51);
    return;
  }
  // Braces make the three calls run from left to right; as plain function arguments they could run
  // in another order and mix up the indices.
  drain = {line.integer(), line.integer(), line.integer()};
  for (Real& value : values) value = line.real();
  if (!drt.RETURNFLOW) return;
  back.to.layer = line.integer();
  if (back.to.layer == 0 && drt.AUXNAMES.empty()) return;  // the rest of the line may be missing
  // With auxiliary names these three must be on the line even for layer 0, because the auxiliary
  // values are the words after them.
  back.to.row = line.integer();
  back.to.column = line.integer();
  back.proportion = line.real();
}

// Names every number of a cell that is outside the grid.
bool isInGrid(const Place& p, const Grid& grid, int IOUT, Units& units) {
  if (p.layer < 1 || p.layer > grid.NLAY) units.writeFree(IOUT, " ERROR: Layer number is outside of the grid");
  if (p.row < 1 || p.row > grid.NROW) units.writeFree(IOUT, " ERROR: Row number is outside of the grid");
  if (p.column < 1 || p.column > grid.NCOL) units.writeFree(IOUT, " ERROR: Column number is outside of the grid");
  // Nothing stops here: the caller ends the run once the messages are out.
  return grid.has(p.column, p.row, p.layer);
}

// Fills in the return half of an entry that is already in the list. Layer 0 and a proportion of 0
// both leave returnCell at -1, so the rest of the code treats such a drain as one without a
// return. With proportion 0 the cell must still lie inside the grid.
void setReturn(ReturnDrain& d, const Return& back, const Grid& grid, int IOUT, Units& units) {
  if (back.to.layer == 0) return;
  // Both checks are made before the run stops, so a bad cell and a bad proportion are reported
  // together.
  const bool possible = back.proportion >= 0 && back.proportion <= 1, inside = isInGrid(back.to, grid, IOUT, units);
  if (!possible) units.writeFree(IOUT, " ERROR: Proportion must be between 0.0 and 1.0");
  if (!possible || !inside) USTOP();
  if (back.proportion == 0) return;
  d.returnCell = grid.cell(back.to);
  d.proportion = back.proportion;
}

// Appends `count` entries to `list`. The first pass reads and adds the drains and keeps what each
// line says of its return; the second prints the returns as a table of their own and completes the
// entries.
void SGWF1DRT1READLIST(const Drt& drt, Entries<ReturnDrain>& list, int count, int IOUT, bool print, const Grid& grid,
                       Units& units) {
  ListLines lines(drt.IN, IOUT, print, units);
  if (lines.SFAC && print) printScaling(*lines.SFAC, texts.ISCALE1, IOUT, units);
  if (print) printHeading(listHeading(texts.definedLABEL, drt.AUXNAMES), IOUT, units);

  // The list may hold entries already, so the new ones run from `before` on.
  const int before = list.size();
  std::vector<Return> returns;
  std::vector<Real> values(2 + drt.AUXNAMES.size());  // elevation, conductance, auxiliary values
  // A view into `values`, not a copy: what is read into `aux` is also what printEntry gets.
  // `values` must not be resized while it is in use.
  const std::span<Real> aux = std::span(values).subspan(2);
  for (int n = 1; n <= count; ++n) {
    Words line = lines.next();
    Place drain;
    // One Return is added per line, even without return flow, which keeps returns[n] in step with
    // list[before + n].
    readDrain(drt, lines.unit, line, drain, std::span(values).first<2>(), returns.emplace_back(), units);
    // The scale factor applies to the conductance only, not to the elevation: with SFAC 2, a
    // conductance of 5 becomes 10.
    values[1] *= lines.SFAC.value_or(1);
    for (Real& value : aux) value = line.real();
    lines.warnIf(line.lacks());
    if (print) printEntry(n, drain, values, IOUT, units);
    if (!isInGrid(drain, grid, IOUT, units)) USTOP();
    list.add({grid.cell(drain), values[0], values[1]}, aux);
  }
  lines.close();

  if (!drt.RETURNFLOW) return;
  if (print) printReturnHeading(IOUT, units);
  for (int n = 0; n < count; ++n) {
    ReturnDrain& d = list[before + n];
    const Return& back = returns[static_cast<std::size_t>(n)];
    if (print) printReturn(n + 1, grid.place(d.cell), back.to, back.proportion, IOUT, units);
    setReturn(d, back, grid, IOUT, units);
  }
}

// Brings the entries of a named parameter into `active` and lists their return cells. These are
// printed from the stored entries, so a drain whose proportion was read as 0 shows an empty place
// here.
void SGWF1DRT1LS(Drt& drt, const Grid& grid, Parameters& parameters, Units& units) {
  const int before = drt.active.size();
  const ActiveEntries named = UPARLSTSUB(texts.PARTYP, texts.package, before, drt.MXACT, drt.IN, units.LIST, parameters,
                                         units, "SGWF1DRT1LS");
  if (!drt.NOPRINT) units.write(units.LIST, "(1X)"_f);
  putToUse(drt, named, grid, units);
  if (!drt.RETURNFLOW || drt.NOPRINT) return;
  printReturnHeading(units.LIST, units);
  // Entries from before this call are skipped, and the printed numbers begin at 1 again.
  for (int n = before; n < drt.active.size(); ++n) {
    const ReturnDrain& d = drt.active[n];
    const Place to = d.returnCell >= 0 ? grid.place(d.returnCell) : Place{};
    printReturn(n - before + 1, grid.place(d.cell), to, d.proportion, units.LIST, units);
  }
}

}  // namespace

std::unique_ptr<Drt> GWF1DRT1AL(int IN, bool FREEFLAG, Space& space, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,/,1X,'DRT1 -- DRAIN RETURN PACKAGE, VERSION 1, 5/2/2000',/,1X,'INPUT READ FROM UNIT ',I4)"_f,
              IN);
  auto drt = std::make_unique<Drt>(texts, IN, FREEFLAG);
  Words record = readIntegers({&drt->MXACT, &drt->CBUNIT, &drt->NLISTPAR, &drt->NPARENTRIES},
                              UREADCOMMENT(IN, IOUT, units), FREEFLAG, IN, IOUT, units);
  if (drt->NLISTPAR < 0 || drt->NPARENTRIES < 0) {
    units.write(IOUT, "(1X,'ERROR: THE DRT PACKAGE CANNOT HAVE',I6,' PARAMETERS WITH',I6,' LIST ENTRIES')"_f,
                drt->NLISTPAR, drt->NPARENTRIES);
    USTOP();
  }
  announceList(*drt, units);
  if (drt->NLISTPAR == 0) units.write(IOUT, "(' No named parameters')"_f);
  else units.write(IOUT, "(1X,I5,' Named Parameters     ',I5,' List entries')"_f, drt->NLISTPAR, drt->NPARENTRIES);

  // RETURNFLOW is handled here and not in readOptions, so each time it turns up the loop goes back
  // for the options behind it. Anything else that comes back ends the loop.
  while (readOptions(record, *drt, units) == "RETURNFLOW") {
    drt->RETURNFLOW = true;
    units.write(IOUT, "(1X,'RETURN FLOW OPTION IS SELECTED')"_f);
  }
  // Columns per entry beyond the 5 basic ones: 4 for a return, one per auxiliary name, and slots
  // for flows when CBCALLOC is set. With return flow, 2 names and CBCALLOC that is 5 + 4 + 2 + 2 =
  // 13.
  const int NRETCOLS = drt->RETURNFLOW ? 4 : 0, NDRTSLOTS = !drt->CBCALLOC ? 0 : drt->RETURNFLOW ? 2 : 1;
  countList(*drt, 5 + NRETCOLS + static_cast<int>(drt->AUXNAMES.size()) + NDRTSLOTS, space, units);
  return drt;
}

// Parameter entries go to `defined` and are listed on units.GLOBAL, while those of a stress period
// go to `active` and units.LIST.
void GWF1DRT1RPPA(Drt& drt, const Grid& grid, int ITERP, Parameters& parameters, Units& units) {
  defineParameters(drt, ITERP, parameters, units, [&](int count, bool print) {
    SGWF1DRT1READLIST(drt, drt.defined, count, units.GLOBAL, print, grid, units);
  });
}

void GWF1DRT1RPSS(Drt& drt, const Grid& grid, Parameters& parameters, Units& units) {
  const auto read = [&](int count) {
    SGWF1DRT1READLIST(drt, drt.active, count, units.LIST, !drt.NOPRINT, grid, units);
  };
  readPeriod(drt, parameters, units, read, [&] { SGWF1DRT1LS(drt, grid, parameters, units); });
  units.write(units.LIST, "(1X,/,1X,I6,' DRAIN-RETURN CELLS')"_f, drt.active.size());
}

// The flow is slope × (level − h), so it is negative when water leaves. With conductance 10,
// elevation 5 and head 7 it is 10 × (5 − 7) = −20. At or below the elevation there is none.
Inflow inflow(const ReturnDrain& d, double h) {
  if (h <= d.elevation) return {};
  return {.slope = d.conductance, .level = d.elevation};
}

namespace {

// The flow into the drain's cell, which is 0 or below, and what of it comes into the return cell.
struct DrainAndReturn {
  double drain = 0, back = 0;
};
// Gives zeros for a drain whose own cell has no variable head or whose head isn't above the
// elevation. The water still leaves the drain's cell when the return cell is inactive; then just
// `back` is 0.
DrainAndReturn flowsOf(const ReturnDrain& d, const Flow& flow) {
  const double h = flow.HNEW[d.cell];
  if (flow.IBOUND[d.cell] <= 0 || h <= d.elevation) return {};
  const double Q = inflow(d, h).at(h);
  // Q is negative, so the minus sign makes the return an inflow: Q = −20 and a proportion of 0.25
  // give back 5.
  return {Q, d.returnCell >= 0 && flow.IBOUND[d.returnCell] > 0 ? -Q * d.proportion : 0};
}

}  // namespace

// The return flow follows the head of the last iteration: it adds nothing to the matrix.
void GWF1DRT1FM(const Drt& drt, Flow& flow) {
  formulate(drt, flow);
  // An inflow is subtracted from the right side. The test keeps −1 from being used as an index;
  // flowsOf itself sees to inactive cells.
  for (const ReturnDrain& d : drt.active)
    if (d.returnCell >= 0) flow.RIGHTSIDE[d.returnCell] -= flowsOf(d, flow).back;
}

namespace {

// Prints the flows stored in the entries, so GWF1DRT1BD has to set them first. The heading waits
// for the first drain in a variable-head cell, and without one nothing is printed. Numbers are
// places in `active`, so skipped drains leave gaps.
void printFlows(const Drt& drt, const Grid& grid, const Time& time, const Flow& flow, Units& units) {
  bool first = true;
  for (int n = 0; n < drt.active.size(); ++n) {
    const ReturnDrain& d = drt.active[n];
    if (flow.IBOUND[d.cell] <= 0) continue;
    if (first) printFlowsHeading(texts.BUDNAM, time, units);
    first = false;
    printFlow(texts, n + 1, "   LAYER ", grid.place(d.cell), d.flow, units);
    if (d.returnCell >= 0 && flow.IBOUND[d.returnCell] > 0)
      printFlow(texts, n + 1, " RETURN:  LAYER ", grid.place(d.returnCell), d.returnFlow, units);
  }
}

// A drain with a return cell has two records, whether water returns or not.
OutsideWater findWater(const Drt& drt) {
  OutsideWater water = waterOf(drt);
  // `by` is the drain's cell counted from 1, so that 0 can mean none. The auxiliary values are
  // added once for each flow, also for the second record of a drain, because `values` has to stay
  // in step with `flows`.
  const auto add = [&](int n, int cell, double Q, int by = 0) {
    const std::span<const Real> aux = drt.active.aux(n);
    water.flows.push_back({.cell = cell, .by = by, .flow = Q, .side = Side::Upper, .follows = true});
    water.values.insert(water.values.end(), aux.begin(), aux.end());
  };
  for (int n = 0; n < drt.active.size(); ++n) {
    const ReturnDrain& d = drt.active[n];
    add(n, d.cell, d.flow);
    if (d.returnCell >= 0) add(n, d.returnCell, d.returnFlow, d.cell + 1);
  }
  return water;
}

}  // namespace

void GWF1DRT1BD(Drt& drt, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  // The flows are stored before anything else, since findWater and printFlows read them from the
  // entries.
  for (ReturnDrain& d : drt.active) {
    const auto [drain, back] = flowsOf(d, flow);
    d.flow = drain;
    d.returnFlow = back;
  }
  OutsideWater water = findWater(drt);
  const FlowOutput output(drt.CBUNIT, budget.saving);
  if (output.print) printFlows(drt, grid, time, flow, units);
  if (output.saveList) saveList(water, drt.CBUNIT, budget.saving.AUXSAVEFLAG, grid, time, units);
  if (output.saveArray) saveByCell(water, drt.CBUNIT, grid, time, units);
  // The water is moved away here, so this has to stay behind both saves.
  budget.add(std::move(water), time.DELT);
}

// Adds what the return flow contributes to the derivative for one parameter. Entries in `defined`
// hold the factors as read, so flowsOf gives the flow for a parameter value of 1. That is the
// derivative, as the flow is proportional to the value.
void SEN1DRT1FM(const Drt& drt, const Parameters::Parameter& parameter, const Flow& flow, Cells<double>& rightSide) {
  differentiate(drt, parameter, flow, rightSide);
  if (parameter.PARINST < 1) return;
  // firstOf counts across the entries of more than this package; subtracting PARBEG turns it into
  // an index into `defined`.
  const int first = parameter.firstOf(parameter.PARINST) - drt.PARBEG();
  for (int n = first; n < first + parameter.perInstance(); ++n)
    if (const ReturnDrain& d = drt.defined[n]; d.returnCell >= 0) rightSide[d.returnCell] -= flowsOf(d, flow).back;
}

// The return is proportion × conductance × (h − elevation), so it changes by proportion ×
// conductance × s of the drain's cell. With 0.25, 10 and s = 0.4, the right side of the return
// cell falls by 1. A drain below its elevation has slope 0 and adds nothing.
void returnWithHeads(const Drt& drt, const Cells<double>& s, const Flow& flow, Cells<double>& rightSide) {
  for (const ReturnDrain& d : drt.active) {
    if (d.returnCell < 0 || flow.IBOUND[d.returnCell] <= 0 || flow.IBOUND[d.cell] <= 0) continue;
    rightSide[d.returnCell] -= d.proportion * inflow(d, flow.HNEW[d.cell]).slope * s[d.cell];
  }
}
