/*
 * Reads the definitions of the wells and stops the run at the first value it refuses. defineWell
 * takes the records of one well in their fixed order: name and options, losses of the whole well,
 * nodes or intervals, pump, head limit and capacity table. A loss value that the whole well leaves
 * open comes from its nodes or intervals instead. The wells share the lists of nodes, openings and
 * intervals and each adds its own at the end, so one must be complete before the next begins.
 */
#include <algorithm>
#include <array>
#include <initializer_list>

#include "util/words.h"
#include "wells/mnw2input.h"

// The index byName has its keys in this form, so names that differ only in case are the same well,
// and a name has to pass through here before it is looked up.
std::string wellName(const std::string& typed) { return padded(upper(typed), 20); }

namespace {

[[noreturn]] void refuse(std::string_view stop, std::initializer_list<std::string_view> lines, Units& units) {
  for (std::string_view line : lines) units.writeFree(units.LIST, line);
  // Does not return, so code behind a refusal can rely on the value that was tested.
  USTOP(stop);
}

[[noreturn]] void refuse(std::string_view stop, std::string_view what, double value, std::string_view wanted,
                         Units& units) {
  units.writeFree(units.LIST, what, value, wanted);
  USTOP(stop);
}

// ---- Losses between the well and the aquifer ----

using Screen = Mnw2::Screen;

// The values of a loss type, in the order of its record. One that doesn't hold for the whole well is below 0 there (or
// 0, where 0 makes no sense), and stands in the record of each node or interval.
struct Item {
  double Screen::*value;
  bool canBeZero = false;
};
struct LossType {
  std::string_view name, before, behind;  // with the blanks around it in the listing
  std::vector<Item> items;
  std::string_view ofIntervals, ofNodes;  // headings of their columns
};
// LOSSTYPE is the index, so the rows must stand in the order of the enumeration. A new type needs
// its row at the same position, and defineWell ends its search for a name at SPECIFYCWC.
const LossType& typeOf(Mnw2::Loss LOSSTYPE) {
  static const std::array<LossType, 5> types = {{
      {"NONE", "      ", " ", {}, "  Row  Col", " Node  Lay  Row  Col"},
      {"THIEM", "      ", " ", {{&Screen::Rw}}, "  Row  Col      Rw     ", " Node  Lay  Row  Col      Rw     "},
      {"SKIN",
       "      ",
       " ",
       {{&Screen::Rw}, {&Screen::Rskin}, {&Screen::Kskin}},
       "  Row  Col      Rw     Rskin     Kskin ",
       " Node  Lay  Row  Col      Rw     Rskin     Kskin"},
      {"GENERAL",
       "     ",
       "  ",
       {{&Screen::Rw}, {&Screen::B, true}, {&Screen::C, true}, {&Screen::P, true}},
       "  Row  Col      Rw     B         C         P  ",
       " Node  Lay  Row  Col      Rw     B         C          P  "},
      {"SPECIFYCWC", "  ", "     ", {{&Screen::CWC}}, "  Row  Col      spec.CWC", " Node  Lay  Row  Col    spec.CWC"},
  }};
  return types[LOSSTYPE];
}

// The order is that of the record, which the column headings follow too.
std::vector<double> valuesOf(const Screen& s, Mnw2::Loss LOSSTYPE) {
  std::vector<double> values;
  for (const Item& item : typeOf(LOSSTYPE).items) values.push_back(s.*item.value);
  return values;
}

// The record of the whole well.
Screen readLosses(Mnw2::Loss LOSSTYPE, int IN, Units& units) {
  Screen s;
  const std::vector<Item>& items = typeOf(LOSSTYPE).items;
  // A well of type NONE has no such record. Reading one would swallow the record of its node.
  if (items.empty()) return s;
  std::vector<double> values(items.size());
  units.readFree(IN, std::span(values));
  for (std::size_t i = 0; i < items.size(); ++i) s.*items[i].value = values[i];
  if (LOSSTYPE == Mnw2::SPECIFYCWC) return s;
  // Only exact zeros stop the run here. A negative value passes, because it announces that the
  // nodes or intervals bring their own.
  if (s.Rw == 0) refuse("MNW2 ERROR - Rw", "***ERROR*** Rw=0.0; Rw read=", s.Rw, "", units);
  if (LOSSTYPE == Mnw2::SKIN && s.Rskin == 0)
    refuse("MNW2 ERROR", "***ERROR*** Rskin=0.0; Rskin read=", s.Rskin, "", units);
  if (LOSSTYPE == Mnw2::SKIN && s.Kskin == 0)
    refuse("MNW2 ERROR - Kskin", "***ERROR*** Kskin=0.0; Kskin read=", s.Kskin, "", units);
  // A P of 2 is accepted, 0.5 and 4 are refused. Zero passes for wells without a nonlinear loss,
  // and -1 leaves P to the nodes.
  if (s.P > 0 && (s.P < 1 || s.P > 3.5))
    refuse("MNW2 ERROR - P", "***ERROR*** P=", s.P, " exceeds 1 <= P <=3.5", units);
  return s;
}

// What is left for the records of nodes and intervals.
std::vector<double Screen::*> ownValues(const Screen& common, Mnw2::Loss LOSSTYPE) {
  std::vector<double Screen::*> own;
  for (const Item& item : typeOf(LOSSTYPE).items) {
    // A GENERAL record of 0.15, -1, 0, 0 leaves only B open, as 0 is a proper value for C and P.
    // Each node then has one loss value in its record.
    const double value = common.*item.value;
    if (value < 0 || (value == 0 && !item.canBeZero)) own.push_back(item.value);
  }
  return own;
}

// A node or interval with its own values, of which some would make its losses infinite.
Screen complete(Screen s, std::span<double Screen::*const> own, std::span<const double> values, Mnw2::Loss LOSSTYPE,
                Units& units) {
  // The values can be one longer than own, with PP at the end, which the caller takes itself.
  for (std::size_t i = 0; i < own.size(); ++i) s.*own[i] = values[i];
  if (LOSSTYPE == Mnw2::SKIN && s.Rskin <= 0)
    refuse("MNW2 ERROR", "***ERROR*** Rskin=0.0; Rskin read=", s.Rskin, "", units);
  // C and P can come from different records, so the pair can be judged only when both are in
  // place. This also finds a P of 0 that readLosses let through, if C is above 0.
  if (LOSSTYPE == Mnw2::GENERAL && s.C > 0 && s.P < 1)
    refuse("MNW2 ERROR - P", "***ERROR*** P=", s.P, " exceeds 1 <= P <=3.5", units);
  return s;
}

// ---- Nodes ----

void requireInGrid(const Place& p, const Grid& grid, Units& units) {
  // This has to be asked before a cell number is calculated from the place, since that number is
  // used as an index.
  if (grid.has(p.column, p.row, p.layer)) return;
  units.writeFree(units.LIST);
  units.writeFree(units.LIST, "MNW2 Node not in grid; Layer, Row, Col=");
  units.writeFree(units.LIST, p.layer, p.row, p.column);
  USTOP("MNW2 ERROR - Grid");
}

// A node and its opening are added together, which keeps both lists equally long. Growing may move
// the nodes, so a span or reference to them from before the call is no longer valid after it.
void addNode(Mnw2& mnw2, Mnw2::Well& w, const Place& place, const Mnw2::Opening& opening, Units& units) {
  if (static_cast<long>(mnw2.nodes.size()) == mnw2.MNW2NODEMAX)
    refuse("MNW2 ALLOCATION ERROR", {"", "MNW2 NODE ARRAY ALLOCATION INSUFFICIENT"}, units);
  mnw2.nodes.emplace_back().place = place;
  mnw2.openings.push_back(opening);
  ++w.NNODES;
}

void readNodes(Mnw2& mnw2, Mnw2::Well& w, int count, int PPFLAG, const Screen& common, Units& units) {
  const std::vector<double Screen::*> own = ownValues(common, w.LOSSTYPE);
  // Any PPFLAG but 0 puts one more column in the record. It must be read even where w.PPFLAG is
  // off and the value has no effect.
  std::vector<double> values(own.size() + (PPFLAG != 0));
  bool vertical = true;
  for (int n = 0; n < count; ++n) {
    Place p{};
    units.readFree(mnw2.IN, p.layer, p.row, p.column, std::span(values));
    const Screen screen = complete(common, own, values, w.LOSSTYPE, units);
    // One node with a C is enough: the flow of the whole well then has to be found together with
    // its conductances.
    w.nonlinear = w.nonlinear || screen.C != 0;
    addNode(mnw2, w, p, {.screen = screen}, units);
    w.open.push_back({.PP = PPFLAG != 0 ? values.back() : 1});
    // Asked for again at each node, because addNode may have moved the list.
    const Place first = mnw2.nodesOf(w)[0].place;
    vertical = vertical && p.row == first.row && p.column == first.column;
  }
  // One node outside the row and column of the first makes the whole well slanted, with one bend
  // per node. A well with a single node is always vertical.
  if (!vertical) w.bends.resize(static_cast<std::size_t>(w.NNODES));
}

void listNodes(const Mnw2& mnw2, const Mnw2::Well& w, bool withPP, Units& units) {
  std::string heading(typeOf(w.LOSSTYPE).ofNodes);
  // The headings end in different numbers of blanks. Cutting those off puts the PP at the same
  // distance behind each.
  if (withPP) heading = heading.substr(0, heading.find_last_not_of(' ') + 1) + "        PP";
  units.write(units.LIST, "(A)"_f, heading);
  // The colon ends the line after the four integers when no value follows.
  const Format& f = w.LOSSTYPE == Mnw2::NONE              ? "(4(1X,I4),:,G10.3)"_f
                    : w.LOSSTYPE == Mnw2::THIEM && withPP ? "(4(1X,I4),2X,1P,2G10.3)"_f
                                                          : "(4(1X,I4),2X,1P,5G10.4)"_f;
  for (int i = 0; i < w.NNODES; ++i) {
    const WellNode& n = mnw2.nodesOf(w)[static_cast<std::size_t>(i)];
    std::vector<double> values = valuesOf(mnw2.openingOf(n).screen, w.LOSSTYPE);
    if (withPP) values.push_back(w.open[static_cast<std::size_t>(i)].PP);
    units.write(units.LIST, f, i + 1, n.place.layer, n.place.row, n.place.column, std::span<const double>(values));
  }
}

// ---- Open intervals of a vertical well ----

// The node of the cell in layer k, opened by interval number I.
void openCell(Mnw2& mnw2, Mnw2::Well& w, int k, const Place& at, int I, Units& units) {
  // The screen stays empty since the losses stand in the interval. First and last are equal until
  // another interval reaches into the same cell.
  addNode(mnw2, w, {k, at.row, at.column}, {.screen = {}, .first = I, .last = I}, units);
  // Keeps one open part per node, as connectNode finds them by the number of the node.
  w.open.emplace_back();
}

// The first layer from above whose bottom is below z. With bottoms at 90, 70 and 50, a z of 120
// gives 1, 90 gives 2 as a boundary belongs to the layer beneath, and 50 gives 0.
int layerAt(double z, const Place& at, const Grid& grid) {  // 0 below the model
  for (int k = 1; k <= grid.NLAY; ++k)
    if (grid.bottomOf(grid.cell(at.column, at.row, k)) < z) return k;
  return 0;
}

void readIntervals(Mnw2& mnw2, Mnw2::Well& w, int NNODES, const Screen& common, const Grid& grid, const Flow& flow,
                   Units& units) {
  const std::vector<double Screen::*> own = ownValues(common, w.LOSSTYPE);
  std::vector<double> values(own.size());
  Place first{};
  // NNODES is the number of intervals with a minus sign: for -3, n takes the values 0, -1 and -2.
  for (int n = 0; n > NNODES; --n) {
    Mnw2::Interval interval{};
    Place at{.layer = 1, .row = 0, .column = 0};
    units.readFree(mnw2.IN, interval.Ztop, interval.Zbotm, at.row, at.column, std::span(values));
    interval.screen = complete(common, own, values, w.LOSSTYPE, units);
    w.nonlinear = w.nonlinear || interval.screen.C != 0;
    // The first interval isn't compared, because the last one in the list belongs to another well.
    // Later ones must go downwards but may touch the one before.
    if (n == 0)
      first = at;
    else if (interval.Ztop > mnw2.intervals.back().Zbotm)
      refuse("MNW2 ERROR - Intervals",
             {"***ERROR*** Top of interval is above bottom of last interval", "Well: " + w.WELLID}, units);
    if (at.row != first.row || at.column != first.column)
      refuse("MNW2 ERROR - Vertical", {"***ERROR*** Row,Col must be constant in a vertical well (NNODES < 0)"}, units);
    // The layer is still the 1 set above, so this tests row and column, before layerAt uses them.
    requireInGrid(at, grid, units);
    const int I = static_cast<int>(mnw2.intervals.size());
    mnw2.intervals.push_back(interval);

    const int k = layerAt(interval.Ztop, at, grid);
    if (k == 0) refuse("MNW2 ERROR - Ztop", {"***ERROR*** MNW: Ztop below bottom of model"}, units);
    // With bottoms at 90, 70 and 50, an interval from 95 to 60 opens layers 1 to 3. A next one
    // from 55 to 52 starts in layer 3, where the well has a node, so it only extends that opening.
    // A second node there would count the cell twice.
    if (w.NNODES > 0 && mnw2.nodes.back().place.layer == k) {
      mnw2.openings.back().last = I;
    } else {
      if (flow.IBOUND[grid.cell(at.column, at.row, k)] == 0)
        refuse("MNW2 - screen in no-flow node", {"***ERROR*** MNW2 screen in no-flow node"}, units);
      openCell(mnw2, w, k, at, I, units);
    }
    for (int below = k + 1; below <= grid.NLAY; ++below) {
      // The interval ends in the layer above, or just at its bottom, so this layer and those
      // beneath stay closed.
      if (grid.bottomOf(grid.cell(at.column, at.row, below - 1)) <= interval.Zbotm) break;
      openCell(mnw2, w, below, at, I, units);
    }
  }
}

void listIntervals(const Mnw2& mnw2, const Mnw2::Well& w, Units& units) {
  const int IOUT = units.LIST;
  const Place at = mnw2.nodesOf(w).front().place;
  // The intervals of a well are consecutive and each reaches into some node, so the first and last
  // node give the whole range.
  const int first = mnw2.openingOf(mnw2.nodesOf(w).front()).first, last = mnw2.openingOf(mnw2.nodesOf(w).back()).last;
  units.write(IOUT, "(' NNODES < 0: well defined using open intervals as described below')"_f);
  units.write(IOUT, "(' Interval      Ztop       Zbotm    ',A)"_f, typeOf(w.LOSSTYPE).ofIntervals);
  for (int I = first; I <= last; ++I) {
    const Mnw2::Interval& interval = mnw2.intervals[static_cast<std::size_t>(I)];
    const std::vector<double> values = valuesOf(interval.screen, w.LOSSTYPE);
    units.write(IOUT, "(1X,I4,6X,1P,2G12.5,2(1X,I4),:,2X,4G10.4)"_f, I - first + 1, interval.Ztop, interval.Zbotm,
                at.row, at.column, std::span<const double>(values));
  }
}

void listOpenedNodes(const Mnw2& mnw2, const Mnw2::Well& w, Units& units) {
  units.write(units.LIST,
              "(' The following nodes were assigned to this well based on above open interval information',/,"
              "' Node  Lay  Row  Col ')"_f);
  int number = 0;
  for (const WellNode& n : mnw2.nodesOf(w))
    units.write(units.LIST, "(4(1X,I4),2X,A)"_f, ++number, n.place.layer, n.place.row, n.place.column,
                mnw2.openingOf(n).composite() ? "COMPOSITE" : "");
}

// ---- Pump and limits ----

void readPump(Mnw2& mnw2, Mnw2::Well& w, const Grid& grid, Units& units) {
  if (w.PUMPLOC > 0) units.readFree(mnw2.IN, w.pump.layer, w.pump.row, w.pump.column);
  if (w.PUMPLOC >= 0) return;
  double PumpElev;
  units.readFree(mnw2.IN, PumpElev);
  // It becomes -1 again only if a cell holds the elevation between its top and bottom. One exactly
  // on the boundary of two cells is in neither, and the pump then counts as at the top node.
  w.PUMPLOC = 0;
  for (const WellNode& n : mnw2.nodesOf(w))
    if (grid.topOf(n.cell) > PumpElev && grid.bottomOf(n.cell) < PumpElev) w.PUMPLOC = -1, w.pump = n.place;
  if (w.PUMPLOC != 0) return;
  units.writeFree(units.LIST, "***WARNING*** Pump location specified but  not found within a MNW2 node");
  units.writeFree(units.LIST, " Pump assumed to be at top node");
}

// The table gets a row before and one behind those that are read, so a PUMPCAP of 3 makes 5 rows.
// Between neighbours the lift may not rise and the discharge may not fall, but equal values pass.
void readCapacity(Mnw2& mnw2, Mnw2::Well& w, Units& units) {
  double LiftAtZeroQ, LiftAtQdes, HWtol;  // level and discharge are found together: no tolerance ends a search for them
  units.readFree(mnw2.IN, w.LiftRef, LiftAtZeroQ, LiftAtQdes, HWtol);
  w.CapTable.push_back({LiftAtZeroQ, 0});
  for (int n = 0; n < w.PUMPCAP; ++n) {
    WellFlow::Capacity c{};
    units.readFree(mnw2.IN, c.lift, c.discharge);
    // The sign is dropped, so a discharge can be typed as a withdrawal, with a minus.
    w.CapTable.push_back({c.lift, std::abs(c.discharge)});
  }
  w.CapTable.push_back({std::abs(LiftAtQdes), 0});
  const auto disordered = [&](auto wrong) {
    return std::adjacent_find(w.CapTable.begin(), w.CapTable.end(), wrong) != w.CapTable.end();
  };
  if (disordered([](const WellFlow::Capacity& a, const WellFlow::Capacity& b) { return b.lift > a.lift; }))
    refuse("MNW2 ERROR - CapTable", {"***ERROR*** Lift values in capacity table must be in descending order"}, units);
  // Taken after the last row is added, since growing the table would leave the pointer behind. The
  // 0 in that row would otherwise look like a fall in discharge.
  const auto last = &w.CapTable.back();  // its discharge comes with the first stress period that wants water
  if (disordered([&](const WellFlow::Capacity& a, const WellFlow::Capacity& b) {
        return &b != last && b.discharge < a.discharge;
      }))
    refuse("MNW2 ERROR - CapTable", {"***ERROR*** Q values in capacity table must be in ascending order"}, units);
}

// ---- A whole well ----

// A well in a single cell gives what it is asked for, from whatever depth. Only where the water level can fall below its
// screen it draws no more than down to there.
double endOfScreen(const Mnw2& mnw2, const Mnw2::Well& w, const FlowPackage& aquifer) {
  // Looks at the first node alone, so it is meant for wells that have just one. Minus infinity
  // stands for no limit: with the cell's bottom at 50, a screen that ends at 60 gives 60, one that
  // ends at 45 gives none.
  const WellNode& n = mnw2.nodesOf(w)[0];
  if (!w.byIntervals || w.LOSSTYPE == Mnw2::SPECIFYCWC || !aquifer.LAYFLOWTYPE(n.place.layer)) return -INFINITY;
  const double end = mnw2.intervals[static_cast<std::size_t>(mnw2.openingOf(n).last)].Zbotm;
  return end > aquifer.grid.bottomOf(n.cell) ? end : -INFINITY;
}

void defineWell(Mnw2& mnw2, const FlowPackage& aquifer, const Flow& flow, Units& units) {
  const Grid& grid = aquifer.grid;
  const int IN = mnw2.IN, IOUT = units.LIST;
  units.writeFree(IOUT);
  units.writeFree(IOUT);
  units.writeFree(IOUT, "WELLID             NNODES    LOSSTYPE PUMPLOC  Qlimit  PPFLAG PUMPCAP");
  // The reference holds until the end, as nothing called from here adds another well.
  Mnw2::Well& w = mnw2.wells.emplace_back();
  std::string LOSSTYPE;
  int NNODES = 0, PPFLAG = 0;
  units.readFree(IN, w.WELLID, NNODES);
  units.readFree(IN, LOSSTYPE, w.PUMPLOC, w.Qlimit, PPFLAG, w.PUMPCAP);
  w.WELLID = wellName(w.WELLID);
  LOSSTYPE = upper(LOSSTYPE);
  // Goes through the types in the order of the enumeration. SPECIFYCWC is the last, so a name that
  // differs from it too is unknown.
  while (typeOf(w.LOSSTYPE).name != LOSSTYPE) {
    if (w.LOSSTYPE == Mnw2::SPECIFYCWC)
      refuse("MNW2 ERROR - LOSSTYPE", {"***ERROR*** LOSSTYPE Not Recognized; stopping."}, units);
    w.LOSSTYPE = static_cast<Mnw2::Loss>(w.LOSSTYPE + 1);
  }
  const LossType& type = typeOf(w.LOSSTYPE);
  units.write(IOUT, "(1X,A20,1X,I4,A,A10,A,I3,3(5X,I3))"_f, w.WELLID, NNODES, type.before, padded(LOSSTYPE, 10),
              type.behind, w.PUMPLOC, w.Qlimit, PPFLAG, w.PUMPCAP);
  // An index stays right when the list of wells grows and moves, unlike a pointer. For a name that
  // is already there, emplace adds nothing and reports false.
  if (!mnw2.byName.emplace(w.WELLID, mnw2.wells.size() - 1).second)
    refuse("MNW2 ERROR - WELLID", {"***ERROR*** (MNW2) non-unique MNWID:," + w.WELLID}, units);
  if (w.PUMPCAP > 25) refuse("MNW2 ERROR - PUMPCAP", {"***ERROR*** PUMPCAP cannot be greater than 25"}, units);
  if (w.LOSSTYPE == Mnw2::NONE && NNODES != 1) USTOP("MNW2 ERROR -  OPTION: NONE REQUIRES NNODES=1");
  // Steps further down take the first node for granted.
  if (NNODES == 0) refuse("MNW2 ERROR - NNODES", {"***ERROR*** A WELL NEEDS A NODE: NNODES IS 0"}, units);
  // From here on w.PPFLAG says whether penetration is calculated, while the number that was read
  // still says whether the records have a PP.
  w.PPFLAG = PPFLAG > 0 && w.LOSSTYPE != Mnw2::SPECIFYCWC;
  if (PPFLAG > 0 && !w.PPFLAG) {
    units.writeFree(IOUT);
    units.writeFree(IOUT, "***WARNING*** Partial penetration not calculated for LOSSTYPE = SPECIFYCWC");
    units.writeFree(IOUT);
  }

  const Screen common = readLosses(w.LOSSTYPE, IN, units);
  // Must be set before the first node is added, because nodesOf is already used while they are
  // read.
  w.firstNode = static_cast<int>(mnw2.nodes.size());
  w.byIntervals = NNODES < 0;
  if (w.byIntervals) {
    readIntervals(mnw2, w, NNODES, common, grid, flow, units);
    if (mnw2.MNWPRNT >= 1) listIntervals(mnw2, w, units);
  } else {
    readNodes(mnw2, w, NNODES, PPFLAG, common, units);
  }
  units.writeFree(IOUT);
  if (mnw2.MNWPRNT >= 1) w.byIntervals ? listOpenedNodes(mnw2, w, units) : listNodes(mnw2, w, PPFLAG != 0, units);
  // Not earlier, since the list of nodes above shows PP even when it has no effect.
  if (!w.PPFLAG) w.open.clear();

  for (WellNode& n : mnw2.nodesOf(w)) {
    requireInGrid(n.place, grid, units);
    n.cell = grid.cell(n.place);
    n.bottom = grid.bottomOf(n.cell);
  }
  // For a single node the bottom of the cell is replaced, in most cases by no limit at all.
  if (w.NNODES == 1) mnw2.nodes.back().bottom = endOfScreen(mnw2, w, aquifer);
  // Needs the cell numbers set in the loop above to compare elevations.
  readPump(mnw2, w, grid, units);
  if (w.Qlimit > 0) w.limit = readHeadLimit(IN, " Qlimit > 0 : this well will be constrained", units);
  if (w.PUMPCAP > 0) readCapacity(mnw2, w, units);
}

}  // namespace

Mnw2::HeadLimit readHeadLimit(int IN, std::string_view title, Units& units) {
  const int IOUT = units.LIST;
  Mnw2::HeadLimit limit;
  units.readFree(IN, limit.Hlim, limit.QCUT);
  // The two further values are in the record only if QCUT isn't 0, so it is read in its short form
  // first, and then once more from its start.
  if (limit.QCUT != 0) {
    units.backspace(IN);
    units.readFree(IN, limit.Hlim, limit.QCUT, limit.Qfrcmn, limit.Qfrcmx);
  }
  units.writeFree(IOUT);
  // Listed before the checks, so that a refused value can be seen above the message.
  units.write(IOUT, "(A,/,'     Hlim = ',1P,G13.5,/,'     QCUT = ',I4)"_f, title, limit.Hlim, limit.QCUT);
  if (limit.QCUT != 0) {
    const std::string_view unit = limit.QCUT > 0 ? " L**3/T" : "";
    units.write(IOUT, "('   Qfrcmn = ',1P,G13.5,A,/,'   Qfrcmx = ',G13.5,A)"_f, limit.Qfrcmn, unit, limit.Qfrcmx, unit);
  }
  // A QCUT below 0 makes both values fractions, for which 1 is the largest allowed. Above 0 they
  // are rates in L**3/T, which have no such bound.
  if (limit.QCUT < 0 && limit.Qfrcmn > 1)
    refuse("MNW2 ERROR - Qfrcmn", {"***ERROR*** Qfrcmn > 1 is out of range"}, units);
  if (limit.QCUT < 0 && limit.Qfrcmx > 1)
    refuse("MNW2 ERROR - Qfrcmx", {"***ERROR*** Qfrcmx > 1 is out of range"}, units);
  return limit;
}

void defineWells(Mnw2& mnw2, const FlowPackage& aquifer, const Flow& flow, Units& units) {
  units.writeFree(units.LIST);
  units.writeFree(units.LIST, "MNW2 Input:");
  // Reads exactly MNWMAX wells, and their order in the input becomes that of mnw2.wells.
  for (int n = 0; n < mnw2.MNWMAX; ++n) defineWell(mnw2, aquifer, flow, units);
}
