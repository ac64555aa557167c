/*
 * Reads the text input of MNW1 wells and builds their tables. GWF1MNW1AL takes the lines at the
 * head of the file, opens the output files and hands back the first line that isn't its own.
 * GWF1MNW1RP starts there in each stress period: readNode appends wells, nodes and rows,
 * completeWells settles what depends on a whole well, and only then are conductances found,
 * checked and printed. Nodes and rows grow together and share their index, and the nodes of a well
 * lie one after another; the rest of the package finds its rows by that.
 */
#include "wells/mnw1.h"

#include <algorithm>
#include <cmath>

#include "util/words.h"

// ---- Definition ----

namespace {

void readSizes(Mnw1& mnw1, std::string line, Units& units) {
  const int IOUT = units.LIST;
  line = upper(line);
  // REF and what follows it are cut off before the sizes are parsed, or its number could pass for
  // one of them.
  if (const auto REF = from("REF", line, line)) {
    mnw1.REFPERIOD = nearest(SGWF1MNW1PARSE(*REF, 1).at(0, 1));
    line.resize(line.find("REF"));
  }
  const Numbers sizes = SGWF1MNW1PARSE(line, 4);
  mnw1.mxwel2 = nearest(sizes.at(0, 0));
  mnw1.MNW1CB = nearest(sizes.at(1, 0));
  mnw1.MNW1NOPRINT = nearest(sizes.at(2, 0));
  mnw1.QFREEZEITER = nearest(sizes.at(3, 9999));
  units.write(IOUT, "(' MAXIMUM OF',I5,' WELLS')"_f, mnw1.mxwel2);
  units.flowUnits.insert(mnw1.MNW1CB);
  if (mnw1.MNW1CB > 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOWS WILL BE RECORDED ON UNIT',I3)"_f, mnw1.MNW1CB);
  if (mnw1.MNW1CB < 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOWS WILL BE PRINTED WHEN ICBCFL NOT 0')"_f);
  units.write(IOUT, "(2X,'The heads at the beginning of SP:',I4,1X,'will be the default reference elevations.',/)"_f,
              mnw1.REFPERIOD);
  units.write(IOUT, "(1X,'Flow rates will not be estimated after the',I4,'th',' iteration')"_f, mnw1.QFREEZEITER);
}

void readLosses(Mnw1& mnw1, std::string line, Units& units) {
  line = upper(line);
  if (line.find("LINEAR") == line.npos) return;
  const std::size_t colon = line.find(':');
  // The exponent is looked for from the first colon on and is 1 if none is given. NONLINEAR holds
  // the word LINEAR too, so the one test finds both. Without the word LOSSEXP stays as it was.
  mnw1.LOSSEXP = SGWF1MNW1PARSE(colon == line.npos ? line : line.substr(colon), 1).at(0, 1);
  if (mnw1.LOSSEXP <= 3.6) return;
  for (int unit : {0, units.LIST}) units.writeFree(unit, "Power term of", mnw1.LOSSEXP, " exceeds maximum of", 3.6);
  USTOP();
}

// The prefix is taken from the line, which is none of the others then.
bool readPrefix(Mnw1& mnw1, const std::string& line, const std::string& nameFile) {
  // The default is set first, so it also holds when the line turns out to be no prefix line and
  // goes on to openOutput.
  mnw1.MNW1PREFIX = "OUTput_MNW";
  const auto prefix = from("PREFIX:", upper(line), line);
  if (!prefix) return false;
  mnw1.MNW1PREFIX = upToBlank(*prefix);
  // FILEPREFIX stands for the name file up to its first dot: run.nam gives run.
  if (upper(mnw1.MNW1PREFIX).find("FILEPREFIX") != std::string::npos)
    mnw1.MNW1PREFIX = nameFile.substr(0, nameFile.find('.'));
  return true;
}

// Opens the file that a line asks for. Its unit must not be that of another file.
bool openOutput(Mnw1& mnw1, const std::string& line, Units& units) {
  const auto file = from("FILE:", upper(line), line);
  if (!file) return false;
  // The file name is taken out before the tags are searched, since it may contain one. In
  // FILE:bynode.txt QSUM:31 the name would otherwise match BYNODE, and the file would go to the
  // wrong output.
  const std::string name = upToBlank(*file),
                    others = line.substr(0, line.size() - file->size()) + file->substr(name.size());
  struct Tag {
    std::string_view word;
    Mnw1::Output& output;
  };
  for (const Tag& tag : {Tag{"WEL1", mnw1.WEL1}, {"BYNODE", mnw1.BYNODE}, {"QSUM", mnw1.QSUM}}) {
    const auto rest = from(tag.word, upper(others), others);
    if (!rest) continue;
    const Numbers number = SGWF1MNW1PARSE(*rest, 1);
    // A tag without a number opens nothing, but the line still counts as used, so the caller goes
    // on to the next.
    if (number.values.empty()) return true;
    const int unit = nearest(std::abs(number.values[0]));
    // A unit that is already open on the same path may be opened again.
    if (Units::isReserved(unit) || (units.isOpen(unit) && units.path(unit) != name)) {
      units.write(units.LIST, "(/,' MNW1 WANTS TO WRITE ',A,' ON UNIT',I5,', WHICH HAS ANOTHER FILE')"_f, name, unit);
      USTOP();
    }
    units.open(unit, name, Form::Formatted, Status::Replace, Action::ReadWrite);
    tag.output = {unit, rest->find("ALLTIME") != rest->npos};
    units.write(units.LIST, "(/,'  A ',A6,' data input file will be written to ',A,' on unit ',I4)"_f,
                padded(tag.word, 6), name, unit);
    // The WEL1 file begins with the sizes, so readSizes must have run before.
    if (&tag.output == &mnw1.WEL1) units.write(unit, "(3I10)"_f, mnw1.mxwel2, mnw1.MNW1CB, mnw1.MNW1NOPRINT);
    return true;
  }
  return true;
}

}  // namespace

// The order of the lines is fixed: sizes, losses, an optional prefix, then any number of FILE
// lines. At the end of the file next gives empty lines, and an empty line ends the FILE loop.
std::unique_ptr<Mnw1> GWF1MNW1AL(int IN, const std::string& nameFile, const Grid& grid, Space& space, Units& units) {
  const int IOUT = units.LIST;
  units.write(
      IOUT, "(/,1X,'MNW1 -- MULTI-NODE WELL PACKAGE, VERSION 1,',' 8/13/2002.',/,4X,'INPUT READ FROM UNIT ',I3)"_f, IN);
  auto mnw1 = std::make_unique<Mnw1>(IN);
  const auto next = [&] { return mnw1->lines.next(units).value_or(""); };
  readSizes(*mnw1, next(), units);
  readLosses(*mnw1, next(), units);
  std::string line = next();
  if (readPrefix(*mnw1, line, nameFile)) line = next();
  while (openOutput(*mnw1, line, units)) line = next();
  // The line that ended the loop is the control line of the first stress period, so it is put back
  // for GWF1MNW1RP.
  mnw1->lines.again(line);

  // This is a count for the listing, since the vectors grow by themselves: 18 columns for each row
  // and one spare, and a value for each cell. 10 rows and 1000 cells give 18 · 11 + 1000 = 1198.
  const long elements = 18 * (mnw1->mxwel2 + 1L) + grid.nodes();
  space.RZ += elements;
  units.write(IOUT, "(1X,I6,' ELEMENTS IN X ARRAY ARE USED FOR MNW1')"_f, elements);
  if (int unit = mnw1->BYNODE.unit)
    units.write(unit, "('SiteID',26X,' Entry','  NODE',5X,'Total_Time',8X,'Q',5X,'H-Well',5X,'H-Cell',5X,'QW-Avg')"_f);
  if (int unit = mnw1->QSUM.unit)
    units.write(unit,
                "('SiteID',30X,' Entry',5X,'Total_Time',10X,'Qin',10X,'Qout',10X,'Qsum',5X,'H-Well',5X,'QW-Avg')"_f);
  return mnw1;
}

// ---- Stress periods ----

namespace {

// What a line says of the well that it begins. The signs of some depend on the discharge of the whole well.
struct WellLine {
  // Empty means not given: completeWells then puts in a limit that is out of reach, or the
  // reference head of the first cell.
  std::optional<double> HLIM, HREF;
  bool drawdown = false;          // HLIM is one
  std::optional<double> off, on;  // where the pump is turned off and on
  bool rates = false;             // both are rates, not parts of the desired one
  bool DEFAULT = false;           // the wells behind it have the same parts
};

// The list of a stress period while it is read.
struct PeriodList {
  std::vector<WellLine> wells;
  // It begins as false, so the first accepted node starts a well whatever its keywords say.
  bool joinable = false;  // the next node can belong to the well that was read last
  int rejected = 0;
  double rejectedRate = 0;
};

struct Leading {
  Place place{};
  double QDES = 0;
  std::size_t end = 0;  // where the rest of the line begins
};
Leading readLeading(const std::string& line, Units& units) {
  // Free format is tried first and needs four numbers with nothing skipped between them. Otherwise
  // the line is read in four fields of ten columns, and the keywords begin behind column 40 or at
  // the end of a shorter line.
  const Numbers n = SGWF1MNW1PARSE(line, 4);
  if (n.values.size() == 4 && n.skipped == 0)
    return {{nearest(n.values[0]), nearest(n.values[1]), nearest(n.values[2])}, n.values[3], n.end};
  Leading l{.end = std::min<std::size_t>(line.size(), 40)};
  if (isBlank(line) || !scanText(line, "(3I10,F10.0)"_f, l.place.layer, l.place.row, l.place.column, l.QDES) ||
      !std::isfinite(l.QDES)) {
    units.write(units.LIST, "(/,' LAYER, ROW, COLUMN AND RATE OF AN MNW1 WELL ARE WANTED, BUT THE LINE IS:',/,1X,A)"_f,
                line);
    USTOP();
  }
  return l;
}

// The name of the site as it was typed. It leaves the line, where it might look like a keyword.
std::string takeSite(std::string& line, std::string_view typed) {
  // The line is in upper case and typed is the same stretch as it was entered, so a position in
  // one holds in the other. Both must have been cut at the same place.
  const std::size_t at = line.find("SITE");
  if (at == line.npos) return "NO-PRINT";
  const std::string name = at + 5 < typed.size() ? upToBlank(typed.substr(at + 5)) : "";
  // The whole name is blanked, even beyond the 32 characters that are kept, and the length stays
  // the same. A site called MN-7 would otherwise join its node to the well before.
  line.replace(at, name.size() + 5, name.size() + 5, ' ');
  return name.substr(0, 32);
}

void readCut(const std::string& line, WellLine& well) {
  // QCUT goes before %CUT, and once one has given limits the other is passed over. %CUT: 10 20
  // gives the parts 0.1 and 0.2; with a single number the pump turns on where it turns off.
  for (const std::string_view word : {"QCUT", "%CUT"}) {
    const auto text = from(word, line, line);
    if (!text || well.off) continue;
    const Numbers limits = SGWF1MNW1PARSE(*text, 2);
    if (limits.values.empty()) continue;
    well.rates = word == "QCUT";
    const double unit = well.rates ? 1 : 100;
    well.off = limits.values[0] / unit, well.on = limits.at(1, limits.values[0]) / unit;
    well.DEFAULT = text->find("DEFAULT") != text->npos;
  }
}

void addNode(Mnw1& mnw1, const Mnw1::Row& row, const Place& place, const Grid& grid, Units& units) {
  // The node and its row are appended in the same call, because rowOf finds a row by the position
  // of its node. The well must already be the last one in the table, since its NNODES is counted
  // up here.
  WellNode& n = mnw1.nodes.emplace_back();
  n.place = place;
  n.cell = grid.cell(place);
  // No level lies below this bottom, so tests against it never shut the node.
  n.bottom = -INFINITY;
  n.QNODE = row.rate;
  mnw1.rows.push_back(row);
  const int nwell2 = static_cast<int>(mnw1.rows.size());
  // A row without a group gets its own number, so row 7 is in group 7.
  if (row.QWGROUP == 0) mnw1.rows.back().QWGROUP = nwell2;
  ++mnw1.wells.back().NNODES;
  // The limit is for the rows of all wells together, including those kept from earlier periods by
  // ADD.
  if (nwell2 <= mnw1.mxwel2) return;
  units.write(units.LIST, "('0','nwell2(',I4,') IS GREATER THAN mxwel2(',I4,')')"_f, nwell2, mnw1.mxwel2);
  USTOP();
}

// The cells from the last node of a well to its end, which lies straight above, below or beside it.
void addNodesTo(const Place& end, Mnw1& mnw1, Mnw1::Row row, const Grid& grid, Units& units) {
  Place at = mnw1.nodes.back().place;
  const int dk = end.layer - at.layer, di = end.row - at.row, dj = end.column - at.column;
  // Two differences that are not 0 would mean a slanted line, and the sum of the three below would
  // be no distance.
  if ((dk != 0) + (di != 0) + (dj != 0) > 1) {
    units.write(units.LIST,
                "(/,' A MULTI WELL GOES ALONG LAYERS, ROWS OR COLUMNS, NOT FROM (',I3,',',I5,',',I5,') TO (',I3,"
                "',',I5,',',I5,')')"_f,
                at.layer, at.row, at.column, end.layer, end.row, end.column);
    USTOP();
  }
  // The rate goes to the node that the line starts from, and the new nodes get 0. So it counts
  // once in the sum for the well, however many cells are added.
  mnw1.rows.back().rate += std::exchange(row.rate, 0);
  const auto sign = [](int distance) { return (distance > 0) - (distance < 0); };
  // The starting node exists already and is left out: from layer 1 to layer 4 the distance is 3,
  // and the nodes are in layers 2, 3 and 4. If both places are the same, nothing is added.
  for (int n = std::abs(dk + di + dj); n > 0; --n) {
    at = {at.layer + sign(dk), at.row + sign(di), at.column + sign(dj)};
    addNode(mnw1, row, at, grid, units);
  }
}

void readNode(Mnw1& mnw1, PeriodList& list, const FlowPackage& aquifer, const Flow& flow, Units& units) {
  const Grid& grid = aquifer.grid;
  const std::optional<std::string> typed = mnw1.lines.next(units);
  if (!typed) {
    units.write(units.LIST, "(/,' THE MNW1 FILE ENDS, BUT A WELL IS WANTED')"_f);
    USTOP();
  }
  const std::string line = upper(*typed);
  const auto [place, QDES, end] = readLeading(line, units);
  std::string keywords = line.substr(end);
  Mnw1::Row row{.site = takeSite(keywords, std::string_view(*typed).substr(end)), .rate = QDES};
  // Numbers and the words MULTI and MN count only in front of ZONE. The site has been blanked by
  // now.
  const std::string options = keywords.substr(0, keywords.find("ZONE"));
  const Numbers numbers = SGWF1MNW1PARSE(options, 6);
  row.QWVAL = numbers.at(0, -1), row.RW = numbers.at(1, 0), row.SKIN = numbers.at(2, 0);
  row.QWGROUP = nearest(numbers.at(5, 0));
  // CP is read only where the loss grows faster than the flow. It stays 0 otherwise, even if the
  // line has one.
  if (const auto CP = from("CP:", keywords, keywords); CP && mnw1.LOSSEXP > 1.001)
    row.CP = SGWF1MNW1PARSE(*CP, 1).at(0, 0);

  const bool MULTI = options.find("MULTI") != options.npos, further = MULTI || options.find("MN") != options.npos;
  // A node with a radius of 0 doesn't join. A negative one does, as it gives a conductance.
  const bool joins = further && std::abs(row.RW) > 1e-25;
  // The grid is asked first, because the cell number has no meaning for a place outside it. A cell
  // with an IBOUND of 0 is still accepted if it is dry.
  const bool accepted = grid.has(place.column, place.row, place.layer) &&
                        (flow.IBOUND[grid.cell(place)] != 0 || isDry(grid.cell(place), aquifer, flow));
  if (!accepted) {
    ++list.rejected;
    list.rejectedRate += QDES;
    // A rejected node that would have joined leaves the well before open, and later nodes can
    // still join that one.
    if (!joins) list.joinable = false;  // what follows it isn't part of the well before
    return;
  }
  if (joins && list.joinable && MULTI) return addNodesTo(place, mnw1, row, grid, units);
  // A joining node also starts a well when there is none to join, for instance after the first
  // node of its well was rejected. Its own line then gives the limits.
  if (!joins || !list.joinable) {
    WellLine& well = list.wells.emplace_back();
    if (numbers.values.size() > 3) well.HLIM = numbers.values[3];
    // A reference level beyond the largest head in size is ignored: with a REFHEADMAX of 120, 95
    // is taken and 1000 is not.
    if (numbers.values.size() > 4 && std::abs(numbers.values[4]) <= mnw1.REFHEADMAX) well.HREF = numbers.values[4];
    well.drawdown = keywords.find("DD") != keywords.npos;
    readCut(keywords, well);
    // firstNode is the index that addNode will fill next, so it has to be set before the node is
    // appended.
    mnw1.wells.emplace_back().firstNode = static_cast<int>(mnw1.nodes.size());
    list.joinable = true;
  }
  addNode(mnw1, row, place, grid, units);
}

// What is known when all nodes of the wells are.
void completeWells(Mnw1& mnw1, std::size_t first, const PeriodList& list) {
  // They start out empty in each call, so a DEFAULT reaches only the later wells of the same list.
  std::optional<double> off, on;  // parts for wells that say nothing
  for (std::size_t i = 0; i < list.wells.size(); ++i) {
    const WellLine& line = list.wells[i];
    // readNode appends to both lists at once, so line i belongs to well first + i.
    Mnw1::Well& w = mnw1.wells[first + i];
    const std::span<Mnw1::Row> rows = ::nodesOf(w, mnw1.rows);
    std::string site = "NO-PRINT";
    for (const Mnw1::Row& row : rows) {
      w.Qdes += row.rate;
      // If several rows name a site, the last name wins and is then given to all rows of the well.
      if (row.site != "NO-PRINT") site = row.site;
    }
    for (Mnw1::Row& row : rows) row.site = site;
    w.active = true;
    w.WELLNUM = static_cast<int>(first + i) + 1;
    w.HREF = line.HREF.value_or(mnw1.REFHEADS[static_cast<std::size_t>(mnw1.nodesOf(w)[0].cell)]);
    w.limited = line.HLIM.has_value();
    // The sign of Qdes tells the direction, which is why the sum over the rows comes first.
    // Without a limit the level may go down to −1e26 when pumping, or up to 1e26.
    w.Hlim = line.HLIM.value_or(w.Qdes < 0 ? -1e26 : 1e26);
    // A drawdown is counted from HREF in the direction of the flow: with an HREF of 100, 20
    // becomes 80 for a pumping well and 120 for an injecting one.
    if (w.limited && line.drawdown) w.Hlim = w.HREF + (w.Qdes < 0 ? -w.Hlim : w.Hlim);

    // Rates become parts of Qdes: −50 with a Qdes of −500 is 0.1. A Qdes of 0 can't be divided by,
    // so such a well falls back on the default parts, if there are any.
    const double unit = line.rates ? w.Qdes : 1;
    const bool own = line.off && unit != 0;
    w.cut = own || off;
    if (w.cut) w.QOFFFRAC = own ? *line.off / unit : *off, w.QONFRAC = own ? *line.on / unit : *on;
    if (own && line.DEFAULT) off = w.QOFFFRAC, on = w.QONFRAC;
  }
}

void warnOfWideWells(const Mnw1& mnw1, const FlowPackage& aquifer, const Flow& flow, Units& units) {
  for (const WellNode& n : mnw1.nodes) {
    // CWC is 0 as a matter of course where a cell is inactive or passes no water, so those cells
    // give no warning. The conductances must have been found before.
    const bool conducts = flow.IBOUND[n.cell] != 0 && aquifer.transmissivity(n.cell, flow).alongRow > 1e-25;
    if (n.CWC == 0 && conducts)
      units.write(units.LIST,
                  "(/,' ***WARNING***  THE MNW1 WELL IN CELL (',I3,',',I5,',',I5,') IS TOO WIDE FOR IT:',/,"
                  "' NO WATER FLOWS BETWEEN THEM')"_f,
                  n.place.layer, n.place.row, n.place.column);
  }
}

void printWells(const Mnw1& mnw1, const PeriodList& list, Units& units) {
  const int IOUT = units.LIST;
  // This also drops the message on rejected wells.
  if (mnw1.MNW1NOPRINT != 0) {
    units.writeFree(IOUT, "WELLS WILL NOT BE PRINTED");
    return;
  }
  if (list.rejected > 0) {
    units.write(IOUT, "('0',5X,I5,A50)"_f, list.rejected, " wells were outside of the model domain.");
    units.write(IOUT, "('0',A34,G14.5)"_f, "The rejected pumpage totaled: ", list.rejectedRate);
  }
  units.write(IOUT, "('0',10X,I5,' MNW WELLS')"_f, mnw1.rows.size());
  units.write(IOUT,
              "(3X,' No.',3X,'Lay',3X,'Row',3X,'Col',4X,'Stress',3X,'QW param',6X,'Rw',7X,'Skin',4X,'WL Limit',4X,"
              "'WL Refer',3X,'NonLinear Cp',2X,'QW Group',2X,'Cell-To-Well',2X,'Min-Qoff',2X,'Min-Qon',2X,"
              "'Site Identifier ')"_f);
  int k = 0;
  for (const Mnw1::Well& w : mnw1.wells)
    for (const WellNode& n : mnw1.nodesOf(w)) {
      const Mnw1::Row& row = mnw1.rowOf(n);
      // The parts belong to the whole well, so only its first row shows them, in percent.
      const bool first = &n == &mnw1.nodesOf(w)[0];
      units.write(IOUT, "(1X,4I6,6(1X,G10.4),G13.6,I10,G13.6,2F10.3,2X,A32)"_f, ++k, n.place.layer, n.place.row,
                  n.place.column, row.rate, row.QWVAL, row.RW, row.SKIN, w.Hlim, w.HREF, row.CP, row.QWGROUP, n.CWC,
                  first ? 100 * w.QOFFFRAC : 0, first ? 100 * w.QONFRAC : 0, padded(row.site, 32));
    }
}

// The files of nodes and wells begin with a list of them.
void writeIndex(const Mnw1& mnw1, Units& units) {
  for (const Mnw1::Well& w : mnw1.wells) {
    const std::string& site = mnw1.rowOf(mnw1.nodesOf(w)[0]).site;
    // Rows and cells are numbered from 1 in the file, but from 0 in the tables.
    int k = w.firstNode;
    for (const WellNode& n : mnw1.nodesOf(w))
      if (int unit = mnw1.BYNODE.unit) units.write(unit, "(A32,1X,2I8)"_f, padded(site, 32), ++k, n.cell + 1);
    // A well with one node has no sum to report. With a firstNode of 4 and 3 nodes the range reads
    // 00005-00007.
    if (int unit = mnw1.QSUM.unit; unit && w.NNODES > 1)
      units.write(unit, "(A32,1X,I5.5,'-',I5.5)"_f, padded(site, 32), w.firstNode + 1, w.lastRow());
  }
}

}  // namespace

void GWF1MNW1RP(Mnw1& mnw1, const FlowPackage& aquifer, const Time& time, const Flow& flow, Units& units) {
  // The reference heads are renewed at the start of each period up to REFPERIOD and then stay.
  // This comes before the nodes are read, since readNode tests levels against REFHEADMAX.
  if (time.KPER == 1 || time.KPER <= mnw1.REFPERIOD) {
    mnw1.REFHEADS.assign(flow.HNEW.all().begin(), flow.HNEW.all().end());
    mnw1.REFHEADMAX = 0;
    for (const double h : mnw1.REFHEADS) mnw1.REFHEADMAX = std::max(mnw1.REFHEADMAX, std::abs(h));
  }
  const std::optional<std::string> control = mnw1.lines.next(units);
  if (!control) {
    units.write(units.LIST, "(/,' THE MNW1 FILE ENDS, BUT THE WELLS OF STRESS PERIOD',I5,' ARE WANTED')"_f, time.KPER);
    USTOP();
  }
  const double ITMP = SGWF1MNW1PARSE(*control, 1).at(0, 0);
  // A negative count keeps the tables as they are, conductances included, and reads no further
  // lines.
  if (ITMP <= -1) {
    units.write(units.LIST, "('0','REUSING MNW1  FROM LAST STRESS PERIOD')"_f);
    return;
  }
  // Without ADD all three tables are emptied together, or their indices would no longer match.
  if (upper(*control).find("ADD") == std::string::npos) {
    mnw1.wells.clear();
    mnw1.nodes.clear();
    mnw1.rows.clear();
  }
  // Wells from here on are new. completeWells must leave the older ones alone, because it adds to
  // their Qdes.
  const std::size_t first = mnw1.wells.size();
  PeriodList list;
  // ITMP counts lines, not nodes: a MULTI line can add several rows, and a rejected one adds none.
  for (int n = 1; n <= ITMP; ++n) readNode(mnw1, list, aquifer, flow, units);
  completeWells(mnw1, first, list);
  // Wells kept by ADD are connected again along with the new ones.
  for (Mnw1::Well& w : mnw1.wells) connectMnw1Well(mnw1, w, aquifer, flow);
  warnOfWideWells(mnw1, aquifer, flow, units);
  printWells(mnw1, list, units);
  // The index is written in the first period only, so wells that come later are not in it.
  if (time.KPER == 1) writeIndex(mnw1, units);
}
