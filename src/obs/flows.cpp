/*
 * Adds what the boundaries bring in the current time step to the simulated values of the flow
 * observations. The function for each package describes its list as a Boundaries, and GroupFlows
 * looks up each cell of a group there with a Finder, computes the flow from the present head and
 * sums it with the cell's factor. Constant heads go another way, as their flows are already
 * computed and only need to be looked up. Results are added to OBSSIM with the weight of the step,
 * so the shares of several steps build up one value.
 */
#include "obs/flows.h"

#include <algorithm>
#include <optional>

namespace {

// What the messages of one kind of boundary say.
struct Texts {
  BoundaryKind boundary;
  const Format& notFound;                       // takes a cell's place in its group, and the observation's number and name
  // May stay empty only where no entry can be disconnected or limited by inflow, because report()
  // and observe() use both texts without a test.
  std::optional<FormatText> disconnected = {};  // heading of the boundaries that the head has no hold on
  std::optional<FormatText> affected = {};      // how many there are, of how many
};

// Where in the list of a package the cells of observations are. They often have the same order, so the entry behind the
// one found last is tried first; otherwise a sorted index helps.
class Finder {
 public:
  Finder(int entries, const std::function<long(int)>& keyOf) : entries(entries), keyOf(keyOf) {}
  // Makes the search begin at the first entry. Each observation of a group thus finds the same
  // entries, even where a cell stands in the list more than once.
  void startAnew() { last = -1; }

  std::optional<int> find(long key) {
    if (entries == 0) return {};
    const int next = last + 1 < entries ? last + 1 : 0;
    if (keyOf(next) == key) return last = next;
    if (index.empty()) makeIndex();
    // The pairs are sorted by key and then by entry, so this finds the next entry with the key.
    // For the keys 7, 9, 7 and entry 0 found last, a search for 7 starts at (7, 1) and comes to
    // entry 2, so two boundaries in one cell are found in turn. After the last of them the search
    // wraps to the first.
    auto found = std::ranges::lower_bound(index, std::pair(key, next));  // behind the last one, or else from the start
    if (found == index.end() || found->first != key) found = std::ranges::lower_bound(index, std::pair(key, 0));
    if (found == index.end() || found->first != key) return {};
    return last = found->second;
  }

 private:
  void makeIndex() {
    for (int n = 0; n < entries; ++n) index.push_back({keyOf(n), n});
    std::ranges::sort(index);
  }
  const int entries;
  const std::function<long(int)> keyOf;
  int last = -1;
  std::vector<std::pair<long, int>> index;
};

// What flows at an entry into its cell while the head there is h.
struct CellFlow {
  double Q;
  bool disconnected = false;     // the head is below the bed or the drain: it has no influence
  bool limitedByInflow = false;  // a reach of stream loses all it has
};

// A list package as the observations see it.
struct Boundaries {
  int count;
  std::function<long(int)> keyOf;
  std::function<int(int)> cellOf;
  std::function<CellFlow(int, double)> flow;
};

// Joins two numbers into one key, the first in the upper half of a 64-bit long. Segment 2 and
// reach 5 give 2 * 4294967296 + 5 = 8589934597.
long keyOf(int a, int b) { return (static_cast<long>(a) << 32) + b; }

class GroupFlows {
 public:
  GroupFlows(const Texts& texts, const Boundaries& entries, const FlowStep& now)
      : texts(texts), entries(entries), now(now), finder(entries.count, entries.keyOf) {}

  void add() {
    for (std::size_t g = 0; g < now.obs.flowGroups.size(); ++g) {
      const FlowGroup& group = now.obs.flowGroups[g];
      if (group.boundary != texts.boundary) continue;
      // Keeps the entry found for each cell. Observations of one group share this list and write
      // the same entries into it; a group without an observation in this step leaves its old ones
      // untouched.
      now.simulated.entries[g].resize(group.cells.size());
      for (int k = group.first; k < group.first + group.count; ++k)
        if (const double weight = now.obs.list[k].when.weightOf(now.time.stepCount))
          observe(group, k, weight, now.simulated.entries[g]);
    }
  }

 private:
  void observe(const FlowGroup& group, int k, double weight, std::vector<int>& found) {
    finder.startAnew();
    std::size_t inactive = 0;
    int constant = 0;
    int reported = 0;
    double sum = 0;
    for (std::size_t c = 0; c < group.cells.size(); ++c) {
      // The entry is stored before the cell is tested, so inactive cells have theirs recorded too.
      const int entry = found[c] = find(group.cells[c].place, static_cast<int>(c) + 1, k);
      const int cell = entries.cellOf(entry);
      if (now.flow.IBOUND[cell] <= 0) {  // constant heads get no water from packages
        inactive += now.flow.IBOUND[cell] == 0;
        constant += now.flow.IBOUND[cell] < 0;
        continue;
      }
      const CellFlow flow = entries.flow(entry, now.flow.HNEW[cell]);
      // Such an entry is only reported; its flow still goes into the sum.
      if (flow.disconnected || flow.limitedByInflow) report(group.cells[c].place, flow, k, reported++ == 0);
      sum += flow.Q * group.cells[c].factor;
    }
    // A weight of 0.25 and a sum of -40 add -10.
    now.simulated.OBSSIM[k] += weight * sum;
    if (reported > 0) now.units.write(now.units.LIST, *texts.affected, reported, group.cells.size());
    if (constant > 0)
      now.units.warn(now.units.LIST, "('OBS#',I5,', ID ',A,', HAS',I5,' CELLS WITH CONSTANT HEADS, TO WHICH THE PACKAGE',"
                                     "' BRINGS NO WATER')"_f,
                     k + 1, now.obs.list[k].OBSNAM, constant);
    // Cells with constant heads don't count as inactive, so a single one keeps the observation in.
    // A group without cells gets past this test and is omitted.
    if (inactive < group.cells.size()) return;
    now.simulated.omitted[k] = true;
    now.units.write(now.units.LIST,
                    "(' ALL CELLS INCLUDED IN THIS OBSERVATION ARE INACTIVE.  ','THE OBSERVATION WILL',/,"
                    "' BE OMITTED FROM THIS PARAMETER-ESTIMATION ITERATION')"_f);
  }

  int find(const Place& p, int c, int k) {
    const bool isStream = texts.boundary == BoundaryKind::Stream;
    // A place outside of the grid gets -1 instead of a number that might belong to another cell.
    // This matters for layers, which the input leaves unchecked for these packages.
    const long key = isStream ? keyOf(p.layer, p.row) : now.grid.has(p.column, p.row, p.layer) ? now.grid.cell(p) : -1;
    if (const std::optional<int> entry = finder.find(key)) return *entry;
    now.units.write(now.units.LIST, texts.notFound, c, k + 1, now.obs.list[k].OBSNAM);
    // Ends the run, as an observation with a missing cell would have a wrong sum.
    USTOP();
  }

  void report(const Place& p, const CellFlow& flow, int k, bool isFirst) {
    Units& units = now.units;
    const bool isStream = texts.boundary == BoundaryKind::Stream;
    // The general heading comes once for each GroupFlows, that is once for a package and time
    // step; the line with the observation's number comes once for each observation with affected
    // entries.
    if (!headed) units.write(units.LIST, *texts.disconnected);
    headed = true;
    if (isFirst)
      units.write(units.LIST, "(/,' OBS# ',I6,', ID ',A,', TIME STEP ',I5,/,A)"_f, k + 1, now.obs.list[k].OBSNAM,
                  now.time.stepCount, isStream ? "   SEGMENT REACH" : "    LAYER   ROW  COLUMN");
    if (!isStream)
      units.write(units.LIST, "(3I7)"_f, p.layer, p.row, p.column);
    else if (flow.limitedByInflow)
      units.write(units.LIST, "(' *',I5,I7)"_f, p.layer, p.row);
    else
      units.write(units.LIST, "(2I7)"_f, p.layer, p.row);
  }

  const Texts& texts;
  const Boundaries& entries;
  const FlowStep& now;
  Finder finder;
  bool headed = false;
};

// For the packages whose entries stand in a StressList.
template <class List, class IsDisconnected>
void addFlows(const List& list, const Texts& texts, const FlowStep& now, IsDisconnected isDisconnected) {
  // The functions below hold references to this list and to the predicate. They are used up by
  // add() before this call returns, so nothing outlives what it refers to.
  const auto& active = list.active;
  const Boundaries boundaries{.count = active.size(),
                              .keyOf = [&](int n) { return long{active[n].cell}; },
                              .cellOf = [&](int n) { return active[n].cell; },
                              .flow =
                                  [&](int n, double h) {
                                    return CellFlow{inflow(active[n], h).at(h), isDisconnected(active[n], h)};
                                  }};
  GroupFlows(texts, boundaries, now).add();
}

constexpr FormatText affectedCellsOrReaches =
    "(I7,' OF THE',I7,' REACHES OR CELLS USED TO SIMULATE THE',' GAIN OR LOSS ARE',/,22X,'AFFECTED.')"_f;

}  // namespace

void OBS1DRN6FM(const Drn& drn, const FlowStep& now) {
  static const Texts texts{
      BoundaryKind::Drain,
      "(' CELL # ',I6,' OF HEAD-DEP. BOUNDARY GAIN OR LOSS OBS# ',I6,' ID=',A,/,"
      "' NOT FOUND IN CELLS LISTED FOR DRAIN PACKAGE',/,' -- STOP EXECUTION (OBS1DRN6FM)')"_f,
      "(/,' HEADS AT DRAIN CELLS ARE BELOW THE',' BOTTOM OF THE DRAIN AT THE CELLS LISTED',/,"
      "' BELOW.  THESE CONDITIONS DIMINISH THE IMPACT',' OF THE OBSERVATION ON ESTIMATES',/,"
      "' OF ALL PARAMETERS.  (SEE TEXT FOR MORE INFORMATION).')"_f,
      affectedCellsOrReaches};
  // A head exactly at the elevation counts as disconnected, and so does one that is not a number.
  addFlows(drn, texts, now, [](const Drain& d, double h) { return !(h > d.elevation); });
}

void OBS1RIV6FM(const Riv& riv, const FlowStep& now) {
  static const Texts texts{
      BoundaryKind::River,
      "(' CELL OR REACH # ',I6,' OF HEAD-DEP. BOUNDARY GAIN OR LOSS OBS#',I5,' ID=',A,/,"
      "' NOT FOUND IN CELLS LISTED FOR RIVER PACKAGE',/,' -- STOP EXECUTION (OBS1RIV6FM)')"_f,
      "(/,' HEADS AT RIVER CELLS ARE BELOW THE',' BOTTOM OF THE RIVER BED AT THE CELLS LISTED',/,"
      "' BELOW.  THESE CONDITIONS DIMINISH THE IMPACT',' OF THE OBSERVATION ON ESTIMATES OF',/,"
      "' ALL PARAMETERS EXCEPT THOSE THAT CONTROL THE HYDRAULIC',' CONDUCTIVITY OF THE',/,"
      "' RIVER BED.  (SEE TEXT FOR MORE INFORMATION).')"_f,
      "(I7,' OF THE',I7,' CELLS USED TO SIMULATE THE',' GAIN OR LOSS ARE',/,22X,'AFFECTED.')"_f};
  // The test is against the bottom of the bed and not the stage: below it the head no longer
  // matters, though the river can still lose water.
  addFlows(riv, texts, now, [](const RiverReach& r, double h) { return !(h > r.bottom); });
}

void OBS1GHB6FM(const Ghb& ghb, const FlowStep& now) {
  static const Texts texts{BoundaryKind::GeneralHead,
                           "(' CELL # ',I6,' OF HEAD-DEP. BOUNDARY GAIN OR LOSS OBS# ',I6,' ID=',A,/,"
                           "' NOT FOUND IN CELLS LISTED FOR GHB PACKAGE',/,' -- STOP EXECUTION (OBS1GHB6FM)')"_f};
  // This kind of boundary has no level at which the head loses its hold, so the predicate is
  // constantly false and the texts for disconnected entries are left out.
  addFlows(ghb, texts, now, [](const auto&, double) { return false; });
}

void OBS1DRT1FM(const Drt& drt, const FlowStep& now) {
  static const Texts texts{
      BoundaryKind::ReturnDrain,
      "(' CELL # ',I6,' OF HEAD-DEP. BOUNDARY GAIN OR LOSS OBS# ',I6,' ID=',A,/,"
      "' NOT FOUND IN CELLS LISTED FOR DRAIN RETURN PACKAGE',/,' -- STOP EXECUTION (OBS1DRT1FM)')"_f,
      "(/,' HEADS AT DRAIN-RETURN CELLS ARE BELOW THE',' BOTTOM OF THE DRAIN AT THE CELLS LISTED',/,"
      "' BELOW.  THESE CONDITIONS DIMINISH THE IMPACT',' OF THE OBSERVATION ON ESTIMATES',/,' OF ALL PARAMETERS.')"_f,
      affectedCellsOrReaches};
  addFlows(drt, texts, now, [](const ReturnDrain& d, double h) { return !(h > d.elevation); });
}

void OBS1STR6FM(const Str& str, const FlowStep& now) {
  static const Texts texts{
      BoundaryKind::Stream,
      "(' CELL OR REACH # ',I6,' OF HEAD-DEP. BOUNDARY GAIN OR LOSS OBS# ',I6,' ID=',A,/,"
      "' NOT FOUND IN CELLS LISTED FOR STREAM PACKAGE',/,' -- STOP EXECUTION (OBS1STR6FM)')"_f,
      "(/,' HEADS AT STREAM CELLS ARE BELOW THE',' BOTTOM OF THE STREAM BED AT THE CELLS LISTED',/,"
      "' BELOW.  THESE CONDITIONS DIMINISH THE IMPACT',' OF THE OBSERVATION ON ESTIMATES OF',/,"
      "' ALL PARAMETERS EXCEPT THOSE THAT CONTROL THE HYDRAULIC',' CONDUCTIVITY OF THE',/,"
      "' STREAM BED.  (SEE TEXT FOR MORE INFORMATION).')"_f,
      "(I7,' OF THE ',I6,' REACHES OR CELLS USED TO SIMULATE THE',' GAIN OR LOSS ARE',/,22X,'AFFECTED.')"_f};
  const Boundaries boundaries{
      .count = static_cast<int>(str.active.size()),
      .keyOf = [&](int n) { return keyOf(str.active[n].segment, str.active[n].number); },
      .cellOf = [&](int n) { return str.active[n].cell; },
      .flow =
          [&](int n, double h) {
            const StreamReach& r = str.active[n];
            // The reach passes nothing on, so all its inflow goes into the cell, whatever the
            // head. Inflow 5 with leakage 5 gives Q = 5.
            if (!(r.inflow - r.leakage > 0)) return CellFlow{.Q = r.inflow, .limitedByInflow = true};
            // Without inflow a reach gets this far only when its leakage is negative, as with 0 -
            // (-2) = 2; the top of the bed then stands in for the stage.
            const double stage = r.inflow > 0 ? r.stage : r.top;
            return CellFlow{throughBed(r.conductance, stage, r.bottom, h).at(h), !(h > r.bottom)};
          }};
  GroupFlows(texts, boundaries, now).add();
}

void OBS1BAS6FFM(const FlowPackage& package, const FlowStep& now) {
  const auto given = [&](const Place& p) {
    const int cell = now.grid.cell(p);
    // The binary search needs constantHeads in ascending order of cell. Since it returns the first
    // cell that is not smaller, the test for equality below is needed as well.
    const auto found = std::ranges::lower_bound(package.constantHeads, cell, {}, &FlowPackage::ConstantHead::cell);
    if (found != package.constantHeads.end() && found->cell == cell) return found->flow;
    now.units.write(
        now.units.LIST,
        "(/,' *** ERROR: CONSTANT-HEAD FLOW OBSERVATION SPECIFIED FOR CELL (',I3,',',I5,',',I5,'),',/,"
        "12X,'BUT THIS CELL IS NOT CONSTANT-HEAD IN STRESS PERIOD ',I4,/,12X,'-- STOP EXECUTION (OBS1BAS6FFM)')"_f,
        p.layer, p.row, p.column, now.time.KPER);
    // A cell can be missing because it has no constant head in this stress period; the run ends
    // rather than count it as 0.
    USTOP();
  };
  // No entries are recorded and no observation is marked as omitted on this way. The factor can't
  // be 0 by input, as readCell() turns that into 1 for constant heads.
  for (const FlowGroup& group : now.obs.flowGroups) {
    if (group.boundary != BoundaryKind::ConstantHead) continue;
    for (int k = group.first; k < group.first + group.count; ++k)
      if (const double weight = now.obs.list[k].when.weightOf(now.time.stepCount))
        for (const FlowGroup::Part& part : group.cells)
          now.simulated.OBSSIM[k] += weight * part.factor * given(part.place);
  }
}
