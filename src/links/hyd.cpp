/*
 * Writes time series of heads, drawdowns, interbed and stream values at chosen points to a binary
 * file. GWF1HYDAL reads the first record of the input; then the routines for BAS, IBS and STR each
 * go through the same file again, pick the records of their package and append to hyd.points.
 * GWF1HYDOT writes one row of values per call, in the order of those points. The labels are
 * written once, ahead of the first row, so all points have to be there before that and must keep
 * their order.
 */
#include "links/hyd.h"

#include <algorithm>
#include <optional>

#include "stress/str.h"
#include "subsidence/ibs.h"
#include "util/words.h"

// Reads the number of points, the unit for the results and the value that stands for dry cells, in
// this order. NKEPL is an upper limit that add() enforces later, not the number of points that
// turn out valid.
std::unique_ptr<Hyd> GWF1HYDAL(int IN, Space& space, Units& units) {
  constexpr int MXPOINTS = 5000;
  const int IOUT = units.LIST;
  units.write(IOUT, "('0KEPL -- HYDROGRAPH PROGRAM, VERSION 1.0,',' 09/14/2000',' INPUT READ FROM UNIT',I3)"_f, IN);
  auto hyd = std::make_unique<Hyd>();
  hyd->IN = IN;
  Words record(IN, IOUT, units);
  hyd->NKEPL = record.integer();
  hyd->IHYDSAV = record.integer();
  hyd->HYDDRY = record.real();
  units.write(IOUT, "(1X,'      NUMBER OF HYDROGRAPH POINTS:',I4,/,1X,'HYDROGRAPHS WILL BE SAVED ON UNIT:',I4,/,"
                    "1X,'PERIODS FOR DRY/INACTIVE CELLS WILL USE',' THE NUMERIC FLAG:',F10.2)"_f,
              hyd->NKEPL, hyd->IHYDSAV, hyd->HYDDRY);
  if (hyd->NKEPL > 0) units.resultUnits[hyd->IHYDSAV] = {"HYDROGRAPHS"};
  if (hyd->NKEPL > MXPOINTS) {
    units.writeFree(IOUT, " PTSLBL is not dimensioned large enough in HYDROGRAPH Option");
    USTOP();
  }
  // For the account of space only, as the points themselves live in a vector that grows. 10 points
  // are listed as 180 elements and add 360 to RX; a negative NKEPL counts as none.
  const long elements = 18L * std::max(0, hyd->NKEPL);
  space.RX += 2 * elements;
  units.write(IOUT, "(1X,I8,' ELEMENTS IN RX ARRAY ARE USED FOR HYDROGRAPHS')"_f, elements);
  return hyd;
}

// ---- Points ----

namespace {

// A record of the file: package, type, interpolation, a number, two more, a name.
struct Record {
  std::string text, package, type;
  // Stays blank when the record ends early, which is neither 'C' nor 'I', so the record is refused
  // later.
  char interpolation = ' ';
  int number = 0;
  double x = 0, y = 0;
  std::string name;  // and what follows it
};

// Calls work(record) for the records of a package, and tells how many points they have added.
template <class Work>
void readRecords(Hyd& hyd, std::string_view package, Units& units, Work work) {
  const std::size_t before = hyd.points.size();
  // Each package starts from the top again, which makes the order of records in the file free. The
  // first line is skipped, since GWF1HYDAL has taken its numbers.
  units.rewind(hyd.IN);
  units.readLine(hyd.IN, 80);
  std::string line;
  while (units.tryReadLine(hyd.IN, line, 80) == Outcome::Read) {
    Words words(line, hyd.IN, units.LIST, units);
    Record r;
    r.text = line;
    r.package = words.keyword();
    // Records of other packages are passed over without a message; their own routine deals with
    // them.
    if (r.package != package) continue;
    r.type = words.keyword().substr(0, 2);
    const std::string interpolation = words.keyword();
    if (!interpolation.empty()) r.interpolation = interpolation[0];
    r.number = words.integer();
    r.x = words.real();
    r.y = words.real();
    // The name is the rest of the line after the last number, not a single word, so it can hold
    // blanks. Separators and one opening quote before it are dropped.
    std::size_t at = line.find_first_not_of(" ,\t", static_cast<std::size_t>(words.column()) - 1);
    if (at != std::string::npos && line[at] == '\'') ++at;
    if (at != std::string::npos) r.name = line.substr(at);
    work(r);
  }
  const int added = static_cast<int>(hyd.points.size() - before);
  if (added > 0)
    units.write(units.LIST, "(' A total of ',I3,' points have been added ','for the hydrographs of ',A,' arrays.')"_f, added,
                package);
}

// Ends the run as soon as there is one point more than NKEPL. Only accepted points count, not
// records that were ignored.
void add(Hyd& hyd, Hyd::Point point, Units& units) {
  hyd.points.push_back(std::move(point));
  if (static_cast<int>(hyd.points.size()) <= hyd.NKEPL) return;
  units.writeFree(units.LIST, " NKEPL is not large enough in HYDROGRAPH Option");
  USTOP();
}

// Leaves a warning and the record itself in the listing, and the run goes on. Callers return right
// after it, so that a record gets one reason only.
void ignore(const std::string& record, std::string_view why, Units& units, bool tell = true) {
  units.warn(units.LIST, "('A HYDROGRAPH IS MISSING')"_f);
  units.write(units.LIST, "(A,/,A)"_f, why, record);
  if (tell) units.writeFree(units.LIST, "Hydrograph Record will be ignored.");
}
constexpr auto outside = " Coordinates of the following record are outside of the model grid:";
constexpr auto wrongType = " Invalid array type was found on the following record:";
constexpr auto wrongInterpolation = " Invalid interpolation type was found on the following record:";

// Where a coordinate lies among widths that follow one another: its cell, and the one before and after the point with the
// point's place between their middles. Cells count from 1; 0 and beyond the last one are outside.
struct Between { int cell = 0, before = 0; double part = 0; };
// With widths 100, 200 and 100, x = 150 lies in cell 2 before its middle at 200: before is 1, and
// part is (150 - 50) / (200 - 50) = 0.67. At x = 250 before is 2 and part is 50 / 150 = 0.33. A
// point right on an edge belongs to the cell that ends there.
Between locate(double x, const std::vector<double>& widths) {
  if (x < 0) return {};
  const int count = static_cast<int>(widths.size());
  double left = 0;
  for (int j = 1; j <= count; ++j) {
    const double width = widths[static_cast<std::size_t>(j) - 1], middle = left + width / 2;
    if (left + width < x) {
      left += width;
      continue;
    }
    if (x >= middle) {
      // Past the middle of the last cell there is no next middle, and the outer edge takes its
      // place. Then before equals the count, which nodesOf refuses for interpolation.
      const double next = j < count ? left + width + widths[static_cast<std::size_t>(j)] / 2 : left + width;
      return {j, j, (x - middle) / (next - middle)};
    }
    // Ahead of the first middle the outer edge at 0 serves instead, and before is 0, which is
    // refused for interpolation as well.
    const double last = j > 1 ? left - widths[static_cast<std::size_t>(j) - 2] / 2 : 0;
    return {j, j - 1, (x - last) / (middle - last)};
  }
  return {count + 1, count + 1, 0};
}

// The cells that give a point its value; none when the record is wrong, which the listing then says.
std::vector<Hyd::Node> nodesOf(const Record& r, const Grid& grid, Units& units) {
  std::vector<double> columns(grid.DELR.begin(), grid.DELR.end()), rows(grid.DELC.begin(), grid.DELC.end());
  std::ranges::reverse(rows);  // y grows from the last row up
  const Between x = locate(r.x, columns), y = locate(r.y, rows);
  // Turns a row counted from below back into a grid row: of 10 rows, the first from below is row
  // 10. The index is that of layer 1; whoever uses it adds (layer - 1) * plane().
  const auto spot = [&](int column, int fromBelow) { return grid.cell(column, grid.NROW + 1 - fromBelow, 1); };
  const bool layer = r.number >= 1 && r.number <= grid.NLAY;
  if (r.interpolation == 'C') {
    if (layer && x.cell >= 1 && x.cell <= grid.NCOL && y.cell >= 1 && y.cell <= grid.NROW) return {{spot(x.cell, y.cell), 1}};
    ignore(r.text, outside, units);
    return {};
  }
  if (r.interpolation == 'I') {
    // The point must have four cell middles around it, so one in the outer half of a border cell
    // is refused although it is inside the grid. The weights add up to 1: parts 0.25 in x and 0.5
    // in y give 0.375, 0.125, 0.125 and 0.375.
    const int c = x.before, b = y.before;
    if (layer && c >= 1 && c < grid.NCOL && b >= 1 && b < grid.NROW)
      return {{spot(c, b), (1 - x.part) * (1 - y.part)},
              {spot(c + 1, b), x.part * (1 - y.part)},
              {spot(c + 1, b + 1), x.part * y.part},
              {spot(c, b + 1), (1 - x.part) * y.part}};
    ignore(r.text, outside, units, false);
    return {};
  }
  ignore(r.text, wrongInterpolation, units);
  return {};
}

// 2 + 1 + 3 + 14 characters make 20, the same length as the labels of streams with 2 + 6 + 12. A
// reader of the binary file depends on equal lengths.
std::string labelOf(const Record& r) {
  return r.type + r.interpolation + formatText("(I3.3)"_f, r.number) + padded(r.name, 14);
}

}  // namespace

void GWF1HYDBASRP(Hyd& hyd, const Grid& grid, const Flow& flow, Units& units) {
  readRecords(hyd, "BAS", units, [&](const Record& r) {
    if (r.type != "HD" && r.type != "DD") return ignore(r.text, wrongType, units);
    Hyd::Point p{labelOf(r), r.type == "HD" ? Hyd::Kind::Head : Hyd::Kind::Drawdown, r.number, nodesOf(r, grid, units)};
    if (p.nodes.empty()) return;
    // The starting head gets the same weights as later heads, so a drawdown is 0 as long as heads
    // are unchanged. STRT must be filled before this runs.
    for (const Hyd::Node& n : p.nodes) p.start += n.weight * flow.STRT[n.spot + (p.layer - 1) * grid.plane()];
    add(hyd, std::move(p), units);
  });
}

void GWF1HYDIBSRP(Hyd& hyd, const Ibs& ibs, const Grid& grid, Units& units) {
  readRecords(hyd, "IBS", units, [&](const Record& r) {
    const bool sum = r.type == "SB";
    if (!sum && r.type != "HC" && r.type != "CP") return ignore(r.text, wrongType, units);
    Hyd::Point p{labelOf(r), sum ? Hyd::Kind::Subsidence : r.type == "HC" ? Hyd::Kind::CriticalHead : Hyd::Kind::Compaction,
                 r.number, nodesOf(r, grid, units)};
    if (p.nodes.empty()) return;
    // Critical head and compaction need interbeds in the very layer of the point. Subsidence adds
    // up several layers and is accepted without them.
    if (!sum && std::ranges::none_of(ibs.layers, [&](const Interbeds& i) { return i.layer == p.layer; }))
      return ignore(r.text, " No interbeds are in the layer of the following record:", units);
    add(hyd, std::move(p), units);
  });
}

void GWF1HYDSTRRP(Hyd& hyd, const Str& str, const Grid& grid, Units& units) {
  using Kind = Hyd::Kind;
  readRecords(hyd, "STR", units, [&](const Record& r) {
    // For streams the two reals of a record are no coordinates but segment and reach, cut to
    // integers.
    const int segment = static_cast<int>(r.x), reach = static_cast<int>(r.y);
    const std::pair<const char*, Kind> kinds[] = {
        {"ST", Kind::Stage}, {"SO", Kind::StreamOut}, {"SI", Kind::StreamIn}, {"SA", Kind::StreamLeakage}};
    const auto kind = std::ranges::find(kinds, r.type, [](const auto& k) { return std::string(k.first); });
    if (kind == std::end(kinds))
      return ignore(r.text, str.active.empty() ? " No Active Streams in this Model:"
                                               : " Invalid streamflow feature was found on the following record:", units);
    // Looks among the reaches that are active now; one that only appears in a later stress period
    // is refused.
    const auto found = std::ranges::find_if(
        str.active, [&](const StreamReach& s) { return s.segment == segment && s.number == reach; });
    if (found == str.active.end()) {
      return ignore(r.text, " Hydrograph specified for non-existent strem reach", units);
    }
    if (r.interpolation != 'C') return ignore(r.text, wrongInterpolation, units);
    if (grid.layerOf(found->cell) != r.number)
      return ignore(r.text, " Layer for the following record aredoes not match the layer for the stream reach:", units);
    const std::string label = r.type + formatText("(2I3.3)"_f, segment, reach) + padded(r.name, 12);
    // A segment above 0 is what GWF1HYDOT knows a stream point by; points of the other packages
    // leave it unset. The start value has no use here.
    add(hyd, {label, kind->second, r.number, {{found->cell % grid.plane(), 1}}, 0, segment, reach}, units);
  });
}

// ---- Series ----

namespace {

// Head and drawdown need no Ibs. The other kinds read through the pointer without a test, so a
// caller with such points has to pass one.
double valueOf(const Hyd::Point& p, const Ibs* ibs, const Grid& grid, const Flow& flow) {
  const auto mean = [&](auto value) {
    double sum = 0;
    for (const Hyd::Node& n : p.nodes) sum += n.weight * value(n.spot);
    return sum;
  };
  const auto head = [&](int spot) { return flow.HNEW[spot + (p.layer - 1) * grid.plane()]; };
  if (p.kind == Hyd::Kind::Head) return mean(head);
  if (p.kind == Hyd::Kind::Drawdown) return p.start - mean(head);
  double sum = 0;
  for (const Interbeds& i : ibs->layers) {
    // Subsidence at layer 3 takes the interbeds of layers 1 to 3, compaction there those of layer
    // 3 alone.
    if (p.kind == Hyd::Kind::Subsidence ? i.layer > p.layer : i.layer != p.layer) continue;
    sum += mean([&](int spot) { return (p.kind == Hyd::Kind::CriticalHead ? i.IBCRIT : i.IBCOMP)[spot]; });
  }
  return sum;
}

// A stream has its reaches read anew in every stress period.
const StreamReach* reachOf(const Hyd::Point& p, const Str* str) {
  if (!str) return nullptr;
  const auto found = std::ranges::find_if(
      str->active, [&](const StreamReach& s) { return s.segment == p.segment && s.number == p.reach; });
  return found == str->active.end() ? nullptr : &*found;
}

std::optional<double> streamValue(const Hyd::Point& p, const StreamReach* r, const Flow& flow) {
  if (!r) return {};
  if (p.kind == Hyd::Kind::Stage) return r->stage;
  if (p.kind == Hyd::Kind::StreamOut) return r->outflow;
  if (p.kind == Hyd::Kind::StreamIn) return r->inflow;
  // Only leakage depends on the aquifer cell. Stage, inflow and outflow are given even where the
  // cell is inactive.
  if (flow.IBOUND[r->cell] == 0) return {};
  return r->leakage;
}

}  // namespace

void GWF1HYDOT(const Hyd& hyd, double TIME, const Ibs* ibs, const Str* str, const Grid& grid, const Time& time,
               const Flow& flow, Units& units) {
  const int NHYD = static_cast<int>(hyd.points.size());
  if (NHYD == 0) {
    // Told at time 0 only, so that later calls don't repeat it.
    if (TIME == 0)
      units.write(units.LIST, "(1X,'HYDROGRAPH OPTION CANCELLED BECAUSE NO VALID ','HYDROGRAPH POINTS EXIST.')"_f);
    return;
  }
  // The head of the file, written while it is still empty: the count, the time unit, then a label
  // for each column, with time first. The rows below must keep to this order.
  if (units.atStart(hyd.IHYDSAV)) {
    units.writeBinary(hyd.IHYDSAV, NHYD, time.ITIMEUNIT);
    units.write(units.LIST, "(1X,'A TOTAL OF ',I3,' HYDROGRAPH POINTS HAVE BEEN ','PREPARED.')"_f, NHYD);
    units.writeBinary(hyd.IHYDSAV, "TIME");
    for (const Hyd::Point& p : hyd.points) units.writeBinary(hyd.IHYDSAV, p.label);
  }
  std::vector<Real> values{static_cast<Real>(TIME)};
  for (const Hyd::Point& p : hyd.points) {
    if (p.segment > 0) {
      // A reach that is missing in this period still fills its column, with HYDDRY; leaving it out
      // would shift all values after it.
      values.push_back(streamValue(p, reachOf(p, str), flow).value_or(hyd.HYDDRY));
      continue;
    }
    // One inactive cell out of four makes the whole value HYDDRY, even if its weight is 0, because
    // its head can't be used in the mean.
    const auto dry = [&](const Hyd::Node& n) { return flow.IBOUND[n.spot + (p.layer - 1) * grid.plane()] == 0; };
    // Subsidence isn't tied to the state of one layer, so it keeps its value when the cells of the
    // point fall dry.
    const bool tested = p.kind != Hyd::Kind::Subsidence;
    values.push_back(tested && std::ranges::any_of(p.nodes, dry) ? double{hyd.HYDDRY} : valueOf(p, ibs, grid, flow));
  }
  units.writeBinary(hyd.IHYDSAV, std::span<const Real>(values));
}
