/*
 * Prints and saves heads, drawdowns and cell status at the end of a time step. GWF1BAS6OT steers
 * it: partsOf cuts the arrays into layers or takes a section whole, and print and save go through
 * these parts, asking a small function for the values of each. The flags in OutputControl must be
 * set for the step beforehand; here they are only read, except DDREFSTEP, which is used up. A time
 * summary and a page feed close the listing's output if anything was printed.
 */
#include "driver/output.h"

#include <type_traits>
#include <vector>

#include "util/sheets.h"

namespace {

using Layer = OutputControl::Layer;

// What is printed or saved as one array: a layer or, with XSECTION, the whole section, whose rows are the layers.
struct Part {
  int number;  // of the layer, -1 for the section
  int rows, columns;
  Layer wanted;

  template <class T>
  std::span<const T> of(const Cells<T>& cells) const { return number < 0 ? cells.all() : cells.layer(number); }
  Sheet named(const char* TEXT) const { return {TEXT, columns, rows, number}; }
};

std::vector<Part> partsOf(const Basic& basic, const Grid& grid, const OutputControl& oc) {
  // A section is one part: 5 layers of 40 columns make a sheet of 5 rows and 40 columns. Its flags
  // are those of layer 1.
  if (basic.XSECFLAG) return {{-1, grid.NLAY, grid.NCOL, oc.IOFLG[1]}};
  std::vector<Part> layers;
  for (int k = 1; k <= grid.NLAY; ++k) layers.push_back({k, grid.NROW, grid.NCOL, oc.IOFLG[k]});
  return layers;
}

// Prints the parts that are wanted; tells whether there were any.
template <class Values>
bool print(const char* TEXT, bool Layer::* wanted, int code, const std::vector<Part>& parts, const Values& values,
           const Time& time, Units& units) {
  bool printed = false;
  for (const Part& part : parts) {
    // wanted picks the flag of Layer that counts, so that one template serves heads and drawdowns.
    if (!(part.wanted.*wanted)) continue;
    // The values may lie in a buffer that the next call of values() fills anew, so each sheet is
    // finished before the next part.
    printSheet(code, part.named(TEXT), values(part), time, units);
    printed = true;
  }
  return printed;
}

// Saves the parts that are wanted, and says so in the listing once.
template <class Values>
void save(const char* what, const char* TEXT, bool Layer::* wanted, const SheetFile& file,
          const std::vector<Part>& parts, const Values& values, const Time& time, Units& units) {
  // Without a unit nothing is saved, whatever the flags of the layers say.
  if (file.unit <= 0) return;
  bool told = false;
  for (const Part& part : parts) {
    if (!(part.wanted.*wanted)) continue;
    // Waits for the first wanted part, so that a step that saves nothing doesn't announce it.
    if (!told)
      units.write(units.LIST, "(1X,/,1X,A,' WILL BE SAVED ON UNIT ',I4,' AT END OF TIME STEP ',I3,"
                              "', STRESS PERIOD ',I4)"_f, what, file.unit, time.KSTP, time.KPER);
    told = true;
    saveSheet(file, part.named(TEXT), values(part), time, units);
  }
}

// Values in the width of R: as they lie there, or rounded into `room`.
template <class R>
std::span<const R> inWidthOf(std::span<const double> values, std::vector<R>& room) {
  // When Real is double the cells are used without a copy. Otherwise the span points into room and
  // holds until room is filled again.
  if constexpr (std::is_same_v<R, double>) {
    return values;
  } else {
    room.assign(values.begin(), values.end());
    return room;
  }
}

// The routines for heads and drawdowns tell whether they printed anything.

bool SGWF1BAS6HEADOT(const StepResult& result, const std::vector<Part>& parts, const Time& time, const Flow& flow,
                     const OutputControl& oc, Units& units) {
  std::vector<Real> room;
  const auto heads = [&](const Part& part) { return inWidthOf(part.of(flow.HNEW), room); };
  const char* TEXT = "            HEAD";
  // Without an equation nothing is printed, since GWF1BAS6OT says in one line that all heads are
  // 0. Saving below goes on regardless.
  const bool printed = result.equationPresent &&
                       print(TEXT, &Layer::printHead, oc.HEADPRFMT, parts, heads, time, units);
  save("HEAD", TEXT, &Layer::saveHead, {oc.HEADSAVEUNIT, oc.CHEDFM, oc.HEADSAVELABEL}, parts, heads, time, units);
  return printed;
}

bool SGWF1BAS6DRAWDOWNOT(const StepResult& result, const std::vector<Part>& parts, const Time& time, const Flow& flow,
                         const OutputControl& oc, Units& units) {
  std::vector<Real> room;
  const auto drawdowns = [&](const Part& part) -> std::span<const Real> {
    const auto h = part.of(flow.HNEW);
    const auto start = part.of(flow.STRT);
    const auto status = part.of(flow.IBOUND);
    room.resize(h.size());
    // Where the status is 0 the head itself is kept, so a marker such as -999 stays readable.
    // Elsewhere a start of 100 and a head of 97.5 give 2.5.
    for (std::size_t n = 0; n < h.size(); ++n) room[n] = status[n] == 0 ? h[n] : start[n] - h[n];
    return room;
  };
  const char* TEXT = "        DRAWDOWN";
  const bool printed = result.equationPresent &&
                       print(TEXT, &Layer::printDrawdown, oc.DDNPRFMT, parts, drawdowns, time, units);
  save("DRAWDOWN", TEXT, &Layer::saveDrawdown, {oc.DDNSAVEUNIT, oc.DDNSAVEFMT, oc.DDNSAVELABEL}, parts, drawdowns, time,
       units);
  return printed;
}

void SGWF1BAS6IBOUNDOT(const std::vector<Part>& parts, const Time& time, const Flow& flow, const OutputControl& oc,
                       Units& units) {
  // The status is only saved, so there is nothing to report back about printing.
  save("IBOUND", "          IBOUND", &Layer::saveIbound, {oc.IBNDSAVEUNIT, oc.IBNDSAVEFMT, oc.IBNDSAVELABEL}, parts,
       [&](const Part& part) { return part.of(flow.IBOUND); }, time, units);
}

}  // namespace

void UPROGRESS(std::string_view solving, std::string_view what, Units& units) {
  units.write(units.LIST, "(/,1X,A,/,1X,A)"_f, solving, what);
}

void GWF1BAS6OT(const StepResult& result, const Basic& basic, const Grid& grid, const Time& time, Flow& flow,
                OutputControl& oc, const Budget& budget, Units& units) {
  const int IOUT = units.LIST;
  // True from the start when one of the messages below or the budget table is sure to be written.
  bool printed = !result.equationPresent || !result.converged || oc.BUDPRFLAG;
  if (!result.equationPresent)
    units.write(IOUT, "(1X,/,11X,'NO FLOW EQUATION TO SOLVE IN TIME STEP',I3,' OF STRESS PERIOD',I3,/,"
                      "1X,'ALL HEADS ARE 0.0')"_f, time.KSTP, time.KPER);
  if (!result.converged)
    units.write(IOUT, "(1X,/,11X,'****FAILED TO CONVERGE IN TIME STEP',I3,' OF STRESS PERIOD ',I4,'****')"_f, time.KSTP,
                time.KPER);

  // This flag stands above those of the layers: without it arrays aren't saved either.
  if (oc.HDOUTFLAG) {
    const std::vector<Part> parts = partsOf(basic, grid, oc);
    // With |= both routines run. A || would skip the drawdowns once heads were printed.
    printed |= SGWF1BAS6HEADOT(result, parts, time, flow, oc, units);
    printed |= SGWF1BAS6DRAWDOWNOT(result, parts, time, flow, oc, units);
    SGWF1BAS6IBOUNDOT(parts, time, flow, oc, units);
  }
  if (oc.DDREFSTEP) {
    units.write(IOUT, "(/,1X,'DDREFERENCE option selected:  Resetting STRT',' array to heads calculated for',/,"
                      "1X,'Stress Period ',I5,',    Time Step ',I5,'.','  Subsequent drawdowns will be',/,"
                      "' calculated',' relative to heads calculated this time step.',/)"_f, time.KPER, time.KSTP);
    // Comes after the output above, so this step's drawdowns still refer to the old STRT.
    std::copy_n(flow.HNEW.data(), flow.HNEW.size(), flow.STRT.data());
    // Cleared here because a step without a block leaves the flag as it is, and STRT would be
    // reset again.
    oc.DDREFSTEP = false;
  }

  if (oc.BUDPRFLAG) SGWF1BAS6BUDGETOT(budget, time, IOUT, units);
  if (!printed) return;
  SGWF1BAS6TIMEOT(time, IOUT, units);
  // A 1 in the first column is Fortran's carriage control for a new page.
  units.write(IOUT, "('1')"_f);
}
