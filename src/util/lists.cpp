/*
 * Reads lists of cells from model input, and keeps track of which entry numbers belong to which
 * list parameter. UREADLIST draws its lines from a ListLines, which settles where the list stands
 * and whether it is scaled, then fills a buffer for each entry and passes it to the caller's
 * `store`. For parameters, UPARLSTRP gives out consecutive entry numbers at definition; UPARLSTLOC
 * and UPARLSTSUB later turn the name in an activation record into such a range.
 */
#include "util/lists.h"

#include <algorithm>
#include <utility>
#include <vector>

using Parameter = Parameters::Parameter;

// Reads ahead to learn whether the list stands elsewhere and whether it is scaled. A line that
// turns out to be the first entry is kept in `waiting` for next(), since it is already gone from
// the unit.
ListLines::ListLines(int IN, int IOUT, bool print, Units& units) : unit(IN), IOUT(IOUT), units(units) {
  Words line(IN, IOUT, units);
  const std::string place = line.keyword();
  if (place == "EXTERNAL") {
    unit = line.integer();
    if (print) units.write(IOUT, "(1X,'Reading list on unit ',I4)"_f, unit);
    line = Words(unit, IOUT, units);
  } else if (place == "OPEN/CLOSE") {
    unit = Units::NAMEUNIT;
    const std::string file = line.word();
    if (print) units.write(IOUT, "(1X,/,1X,'OPENING FILE ON UNIT ',I4,':',/,1X,A)"_f, unit, file);
    units.open(unit, file, Form::Formatted, Status::Old, Action::Read);
    if (units.isFree(IN)) units.setFree(unit);
    line = Words(unit, IOUT, units);
  }
  // keyword() has moved past the first word. Where there was no redirection, that same word has to
  // be looked at again for SFAC.
  line.goTo(1);
  if (line.keyword() == "SFAC") SFAC = line.real();
  else waiting = std::move(line);
}

Words ListLines::next() {
  if (!waiting) return Words(unit, IOUT, units);
  Words line = std::move(*waiting);
  waiting.reset();
  line.goTo(1);
  return line;
}

void ListLines::warnIf(bool lacksNumbers) {
  // The test for lacking numbers comes first, so a complete line does not use up the one warning.
  if (!lacksNumbers || std::exchange(warned, true)) return;
  units.warn(IOUT, "(A,' HAS TOO FEW NUMBERS: THOSE THAT ARE MISSING COUNT AS 0')"_f, units.lastRead());
}

void ListLines::close() {
  // Closes what OPEN/CLOSE opened, so that NAMEUNIT can serve the next list; an EXTERNAL unit
  // stays open behind the lines read.
  if (unit == Units::NAMEUNIT) units.close(unit);
}

void printScaling(Real SFAC, int field, int IOUT, Units& units) {
  units.write(IOUT, "(1X,'LIST SCALING FACTOR= ',1P,G12.5,/,1X,'(THE SCALE FACTOR WAS APPLIED TO FIELD ',I2,')')"_f,
              SFAC, field);
}

std::string listHeading(std::string_view LABEL, std::span<const std::string> AUXNAMES) {
  std::string heading = std::string(LABEL) + "         ";
  for (const std::string& name : AUXNAMES) heading += padded(name, 16);
  return heading;
}

void printHeading(std::string_view heading, int IOUT, Units& units) {
  units.write(IOUT, "(1X)"_f);
  printUnderlined(heading, IOUT, units);
}

void printUnderlined(std::string_view heading, int IOUT, Units& units) {
  heading = heading.substr(0, 160);
  units.write(IOUT, "(1X,A,/,1X,A)"_f, heading, std::string(heading.size(), '-'));
}

void printEntry(int number, const Place& place, std::span<const Real> values, int IOUT, Units& units) {
  // One blank, I6 and three I7 take 28 columns, which is the indent of the lines that follow. 16
  // values thus give a line of 14 and one of 2; the colon ends the output when no value is left.
  units.write(IOUT, "(1X,I6,I7,I7,I7,14G16.4,:,/,(28X,14G16.4))"_f, number, place.layer, place.row, place.column,
              values);
}

void requireInGrid(const Place& place, const Grid& grid, int IOUT, Units& units) {
  const auto stop = [&](std::string_view message) {
    units.writeFree(IOUT, message);
    USTOP();
  };
  if (place.layer < 1 || place.layer > grid.NLAY) stop(" Layer number in list is outside of the grid");
  if (place.row < 1 || place.row > grid.NROW) stop(" Row number in list is outside of the grid");
  if (place.column < 1 || place.column > grid.NCOL) stop(" Column number in list is outside of the grid");
}

void UREADLIST(int NLIST, const ListForm& form, bool FREEFLAG, int IN, int IOUT, bool print, const Grid& grid,
               Units& units, const StoreEntry& store) {
  // An empty list has no lines, not even a redirection, so nothing may be read from IN.
  if (NLIST == 0) return;
  ListLines lines(IN, IOUT, print, units);
  if (lines.SFAC && print) {
    units.write(IOUT, "(1X,'LIST SCALING FACTOR=',1P,G12.5)"_f, *lines.SFAC);
    if (form.ISCALE1 == form.ISCALE2)
      units.write(IOUT, "(1X,'(THE SCALE FACTOR WAS APPLIED TO FIELD',I2,')')"_f, form.ISCALE1);
    else
      units.write(IOUT, "(1X,'(THE SCALE FACTOR WAS APPLIED TO FIELDS',I2,'-',I2,')')"_f, form.ISCALE1, form.ISCALE2);
  }
  if (print) printHeading(listHeading(form.LABEL, form.AUXNAMES), IOUT, units);

  const auto own = static_cast<std::size_t>(form.values);
  // One buffer serves each entry in turn: `store` has to copy what it wants to keep.
  std::vector<Real> values(own + form.AUXNAMES.size());
  const std::span<Real> packageValues(values.data(), own);
  for (int n = 1; n <= NLIST; ++n) {
    Words line = lines.next();
    Place place;
    if (FREEFLAG) {
      // Braces fix the order of these calls from left to right, which the parentheses of a
      // function call would not.
      place = {line.integer(), line.integer(), line.integer()};
      for (Real& value : packageValues) value = line.real();
    } else {
      // next() has already taken this line, so the unit steps back to read its fixed columns. That
      // works for the waiting first line too, as nothing was read after it.
      units.backspace(lines.unit);
      units.read(lines.unit, "(3I10,9F10.0)"_f, place.layer, place.row, place.column, packageValues);
      // The auxiliary values come behind the fixed fields: with two package values those end at
      // column 50, and reading goes on at 51.
      line.goTo(10 * (3 + form.values) + 1);
      lines.warnIf(isBlank(std::string_view(line.text()).substr(10 * (2 + own), 10)));
    }
    // Field 4 is values[0], so ISCALE1 has to be at least 4. The auxiliary values are read after
    // this and stay unscaled.
    for (int field = form.ISCALE1; field <= form.ISCALE2; ++field)
      values[static_cast<std::size_t>(field) - 4] *= lines.SFAC.value_or(1);
    for (std::size_t a = own; a < values.size(); ++a) values[a] = line.real();
    lines.warnIf(line.lacks());
    if (print) printEntry(n, place, values, IOUT, units);
    requireInGrid(place, grid, IOUT, units);
    store(grid.cell(place.column, place.row, place.layer), values);
  }
  lines.close();
}

// ---- List parameters ----

ListCounts UPARLSTCOUNT(std::string& line, int IN, int IOUT, Units& units) {
  Words record(line, IN, IOUT, units);
  if (record.keyword() != "PARAMETER") {
    units.write(IOUT, "(' No named parameters')"_f);
    return {};
  }
  ListCounts counts;
  counts.NP = std::max(record.integer(), 0);
  counts.MXL = std::max(record.integer(), 0);
  units.write(IOUT, "(1X,I5,' Named Parameters     ',I5,' List entries')"_f, counts.NP, counts.MXL);
  line = readDataLine(IN, units);
  return counts;
}

namespace {

// Gives a new parameter its entries and instances, shows it, and checks it.
void takeEntries(Parameter& p, const Definition& d, std::string_view type, std::string_view package, int LSTSUM,
                 int MXLST, int IOUT, Parameters& parameters, Units& units) {
  // With LSTSUM 101, 5 entries and 3 instances this is 115; with NUMINST 0 the entries count once,
  // which gives 105.
  const long last = LSTSUM - 1 + static_cast<long>(d.count) * std::max(d.NUMINST, 1);
  units.write(IOUT, "(1X,/,1X,'PARAMETER NAME:',A,'   TYPE:',A)"_f, nameColumns(p.PARNAM), typeColumns(p.PARTYP));
  printValue(p, d.value, IOUT, units);
  units.write(IOUT, "('   NUMBER OF ENTRIES: ',I6)"_f, d.count);
  if (d.NUMINST > 0) units.write(IOUT, "('   NUMBER OF INSTANCES: ',I4)"_f, d.NUMINST);
  if (last > MXLST) {
    units.write(IOUT,
                "(1X,'EXCEEDED THE MAXIMUM NUMBER OF LIST ENTRIES:',/,1X,I5,' list entries have been specified',/,"
                "1X,'The maximum number of list entries is',I5)"_f,
                last, MXLST);
    USTOP();
  }
  takeInstances(p, d.NUMINST, IOUT, parameters, units);
  if (!sameName(p.PARTYP, type, 4)) {
    units.write(IOUT, "(1X,'Parameter type must be:',A,' in the ',A,' Package')"_f, type, package);
    USTOP();
  }
  if (d.count < 1) {
    units.write(IOUT, "(' ERROR:  DEFINITION FOR PARAMETER \"',A,'\" INCLUDES NO CELLS',/,"
                      "'   -- STOP EXECUTION (UPARLSTRP)')"_f, nameColumns(p.PARNAM));
    USTOP();
  }
  // Set in the first pass alone; UPARLSTRP relies on `last` in the later ones. The value fits an
  // int, being at most MXLST.
  p.first = LSTSUM;
  p.last = static_cast<int>(last);
}

// The parameter, and the instance where it has some, that the next record names.
ActiveEntries activateEntries(std::string_view type, std::string_view package, std::string_view routine, int IN,
                              int IOUT, Parameters& parameters, Units& units) {
  Words record(IN, IOUT, units);
  const std::string name = record.word();
  units.write(IOUT, "(' Parameter:  ',A)"_f, name);
  Parameter* p = namedParameter(name, package, IOUT, parameters, units);
  if (!p) {
    units.writeFree(IOUT, " The ", package, " file specifies an undefined parameter:", name);
    USTOP();
  }
  activate(*p, record, type, package, routine, IOUT, units);
  // Has to come after activate(), which deals with the rest of the record. With 5 entries per
  // instance, a first one of 106 gives 106 to 110.
  const int first = p->firstOf(p->PARINST);
  return {first, first + p->perInstance() - 1, p->B};
}

}  // namespace

Parameter& UPARLSTRP(std::string_view type, std::string_view package, int& LSTSUM, int MXLST, int ITERP, int IN,
                     int IOUT, Parameters& parameters, Units& units) {
  const Definition d = readDefinition(IN, IOUT, true, "UPARLSTRP", units);
  Parameter& p = defineParameter(d, " Number of parameters exceeds MXPAR -- STOP EXECUTION", IOUT, parameters, units);
  // Later passes read the definition again to get past it in the file, but keep the range given in
  // the first.
  if (ITERP == 1) takeEntries(p, d, type, package, LSTSUM, MXLST, IOUT, parameters, units);
  p.PARINST = 0;
  LSTSUM = p.last + 1;
  return p;
}

ActiveEntries UPARLSTLOC(std::string_view type, std::string_view package, int IN, int IOUT, Parameters& parameters,
                         Units& units) {
  return activateEntries(type, package, "UPARLSTLOC", IN, IOUT, parameters, units);
}

ActiveEntries UPARLSTSUB(std::string_view type, std::string_view package, int NLIST, int MXACT, int IN, int IOUT,
                         Parameters& parameters, Units& units, std::string_view routine) {
  units.write(IOUT, "()"_f);
  const ActiveEntries a = activateEntries(type, package, routine, IN, IOUT, parameters, units);
  // 8 entries in force and a range of 101 to 105 make 13. Reaching MXACT exactly is still allowed.
  const long active = static_cast<long>(NLIST) + a.last - a.first + 1;
  if (active <= MXACT) return a;
  units.write(IOUT, "(1X,/,1X,'THE NUMBER OF ACTIVE LIST ENTRIES (',I6,')',/,"
                    "1X,'IS GREATER THAN THE MAXIMUM ALLOWED (',I6,')')"_f, active, MXACT);
  USTOP();
}
