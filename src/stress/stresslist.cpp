/*
 * Does the work of a list package that doesn't depend on the type of its entries: the first
 * record, the definitions of parameters, the record that opens a stress period, and the printing
 * of flows. defineList runs the steps for the first record in the order they need. What differs
 * between packages comes in through ListTexts and, for the entries of parameters, through a
 * callback. MXACT and NPARENTRIES, set from the first record, fix the numbering on which the
 * templates of the header rely.
 */
#include "stress/stresslist.h"

#include <limits>

// ---- First record of the file ----

void defineList(ListPackage& list, int NFIXED, Space& space, Units& units) {
  std::string line = UREADCOMMENT(list.IN, units.LIST, units);
  const ListCounts counts = UPARLSTCOUNT(line, list.IN, units.LIST, units);
  list.NLISTPAR = counts.NP;
  // Has to be set before announceList, whose check of MXACT counts these entries too.
  list.NPARENTRIES = counts.MXL;

  // A package without a budget term has no CBUNIT in its record; it stays 0, and nothing is
  // announced about cell-by-cell flows.
  const bool hasFlows = !list.texts.BUDNAM.empty();
  const auto read = [&](std::initializer_list<int*> items) {
    return readIntegers(items, line, list.FREEFLAG, list.IN, units.LIST, units);
  };
  Words record = hasFlows ? read({&list.MXACT, &list.CBUNIT}) : read({&list.MXACT});
  announceList(list, units);
  readOptions(record, list, units);
  // Comes last because the options settle AUXNAMES and CBCALLOC. With NFIXED 4, two auxiliary
  // names and CBCALLOC an entry takes 4 + 2 + 1 = 7 numbers; with MXACT 100 and NPARENTRIES 50
  // that makes 1050.
  countList(list, NFIXED + static_cast<int>(list.AUXNAMES.size()) + list.CBCALLOC, space, units);
}

void requireMaximum(const ListPackage& list, Units& units) {
  // PARBEG and MXLIST add to MXACT as ints, so the sum must stay below the largest int. The limit
  // is reduced instead of forming the sum, which could itself overflow. 0 passes.
  if (list.MXACT >= 0 && list.MXACT <= std::numeric_limits<int>::max() - 1 - list.NPARENTRIES) return;
  units.write(units.LIST, "(1X,'ERROR: ',A,' OF THE ',A,' PACKAGE CANNOT BE',I11)"_f, list.texts.MXACTNAME,
              list.texts.package, list.MXACT);
  USTOP();
}

void announceList(const ListPackage& list, Units& units) {
  const int IOUT = units.LIST;
  requireMaximum(list, units);
  units.write(IOUT, "(1X,'MAXIMUM OF ',I6,A)"_f, list.MXACT, list.texts.maximum);
  units.flowUnits.insert(list.CBUNIT);
  if (list.CBUNIT < 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOWS WILL BE PRINTED WHEN ICBCFL NOT 0')"_f);
  if (list.CBUNIT > 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOWS WILL BE SAVED ON UNIT ',I4)"_f, list.CBUNIT);
}

std::string readOptions(Words& record, ListPackage& list, Units& units) {
  const bool hasFlows = !list.texts.BUDNAM.empty();
  for (;;) {
    const std::string option = record.keyword();
    if (hasFlows && (option == "CBCALLOCATE" || option == "CBC")) {
      list.CBCALLOC = true;
      units.write(units.LIST, "(1X,'MEMORY IS ALLOCATED FOR CELL-BY-CELL BUDGET TERMS')"_f);
    } else if (option == "AUXILIARY" || option == "AUX") {
      const std::string name = record.keyword().substr(0, 16);
      // A name beyond MXAUX is taken from the record and dropped, so that the options behind it
      // are still read.
      if (list.AUXNAMES.size() == list.texts.MXAUX) continue;
      list.AUXNAMES.push_back(name);
      units.write(units.LIST, "(1X,A,A)"_f, list.texts.auxiliary, name);
    } else if (option == "NOPRINT") {
      list.NOPRINT = true;
      units.write(units.LIST, "(1X,A)"_f, list.texts.noPrint);
    } else {
      // This word is already taken from the record, so a caller with more to read has to start
      // from it.
      return option;
    }
  }
}

void countList(const ListPackage& list, int NVALUES, Space& space, Units& units) {
  const long used = static_cast<long>(NVALUES) * list.MXLIST();
  space.RX += used;
  units.write(units.LIST, "(1X,I10,' ELEMENTS IN RX ARRAY ARE USED BY ',A)"_f, used, list.texts.package);
}

// ---- Parameters ----

void defineParameters(const ListPackage& list, int ITERP, Parameters& parameters, Units& units,
                      const std::function<void(int count, bool print)>& readEntries) {
  if (ITERP == 1) units.write(units.GLOBAL, "(1X,/,/,1X,I5,A)"_f, list.NLISTPAR, list.texts.parameters);
  // Entries are shown only when ITERP is 1, but the records are read whatever it is. NOPRINT
  // silences the entries and not the caption above.
  const bool print = ITERP == 1 && !list.NOPRINT;
  // With MXACT 100 the entries of parameters are numbered from 101; putToUse and sourceOf subtract
  // PARBEG again to get a place counted from 0.
  int next = list.PARBEG();
  for (int n = 0; n < list.NLISTPAR; ++n) {
    Parameters::Parameter& p = UPARLSTRP(list.texts.PARTYP, list.texts.package, next, list.MXLIST(), ITERP, list.IN,
                                         units.GLOBAL, parameters, units);
    for (int instance = 1; instance <= p.instances(); ++instance) {
      if (p.NUMINST > 0) UINSRP(p, instance, ITERP, list.IN, units.GLOBAL, units);
      readEntries(p.perInstance(), print);
    }
  }
}

// ---- Stress periods ----

PeriodRecord readPeriodRecord(ListPackage& list, Units& units) {
  PeriodRecord record;
  // Without parameters the record holds ITMP alone, and NPACT stays 0.
  const bool named = list.NLISTPAR > 0;
  if (list.FREEFLAG && named) units.readFree(list.IN, record.ITMP, record.NPACT);
  if (list.FREEFLAG && !named) units.readFree(list.IN, record.ITMP);
  if (!list.FREEFLAG && named) units.read(list.IN, "(2I10)"_f, record.ITMP, record.NPACT);
  if (!list.FREEFLAG && !named) units.read(list.IN, "(I10)"_f, record.ITMP);

  // NNONPAR keeps its value here, and readPeriod cuts the active entries back to that many. Those
  // of parameters go in any case, until NPACT puts some to use again.
  if (record.ITMP < 0) {
    units.write(units.LIST, "(1X,/,1X,A)"_f, list.texts.reusing);
    return record;
  }
  list.NNONPAR = record.ITMP;
  requireRoom(list, list.NNONPAR, units);
  return record;
}

void requireRoom(const ListPackage& list, int count, Units& units) {
  if (count <= list.MXACT) return;
  units.write(units.LIST, "(1X,/,1X,A,I6,') IS GREATER THAN ',A,'(',I6,')')"_f, list.texts.tooMany, count,
              list.texts.MXACTNAME, list.MXACT);
  USTOP();
}

// ---- Flows ----

void printFlowsHeading(std::string_view BUDNAM, const Time& time, Units& units) {
  units.write(units.LIST, "(1X,/,1X,A,'   PERIOD ',I4,'   STEP ',I3)"_f, BUDNAM, time.KPER, time.KSTP);
}

void printFlow(const ListTexts& texts, int number, std::string_view LAYER, const Place& place, Real flow,
               Units& units) {
  units.write(units.LIST, "(1X,A,I6,A,I3,'   ROW ',I5,'   COL ',I5,A,1P,G15.6)"_f, texts.entry, number, LAYER,
              place.layer, place.row, place.column, texts.rate, flow);
}

void printFlows(const ListTexts& texts, const OutsideWater& water, const Grid& grid, const Time& time, const Flow& flow,
                Units& units) {
  bool first = true;
  int number = 0;
  for (const OutsideFlow& f : water.flows) {
    // Counted before entries are passed over, so the number remains the place in the list: when
    // the second of three lies in a cell with IBOUND 0, numbers 1 and 3 are printed.
    ++number;
    if (flow.IBOUND[f.cell] <= 0) continue;
    // Waits for the first entry that is printed, so a list with none leaves no bare heading.
    if (first) printFlowsHeading(texts.BUDNAM, time, units);
    first = false;
    printFlow(texts, number, "   LAYER ", grid.place(f.cell), static_cast<Real>(f.flow), units);
  }
}
