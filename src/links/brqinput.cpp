#include <algorithm>

#include "links/brq.h"
#include "util/lists.h"

// ---- The network ----

namespace {

// `main` tells the file and the line that were read last.
[[noreturn]] void refuse(std::string_view what, Units& units) {
  units.write(units.LIST, "(/,' Something wrong in subroutine GWF1BRQ1AL',/,1X,A)"_f, what);
  USTOP();
}
void require(bool met, std::string_view what, Units& units) {
  if (!met) refuse(what, units);
}
void require(Outcome outcome, std::string_view wanted, Units& units) {
  if (outcome != Outcome::Read) refuse("WANTED: " + std::string(wanted), units);
}

// The network as it is read, with what only its first state and the listing need.
struct Draft {
  int IENGLISH = 0;
  std::vector<double> Q;  // by node: discharge at the beginning
  double UNITFACT() const { return IENGLISH ? 5280 : 1000; }
};

void readTimes(Brq& brq, Draft& draft, Units& units) {
  const int IN = brq.IN;
  units.write(units.LIST, "(1X,A,/)"_f, units.readLine(IN, 80));
  int NBRANCH = 0, NRUNSTEP = 0;
  double tolerance = 0;
  const struct { int* value; std::string_view wanted; } counts[] = {
      {&NBRANCH, "THE NUMBER OF BRANCHES, IN COLUMNS 21 TO 30"},
      {&brq.NJUNCT, "THE NUMBER OF JUNCTIONS WITHIN THE NETWORK, IN COLUMNS 21 TO 30"},
      {&NRUNSTEP, "THE NUMBER OF BRANCH STEPS, IN COLUMNS 21 TO 30"},
      {&brq.ISTARTSTEP, "THE BRANCH STEP AT THE START, IN COLUMNS 21 TO 30"},
      {&brq.NODEOUTINT, "AFTER HOW MANY BRANCH STEPS DISCHARGES ARE PRINTED, IN COLUMNS 21 TO 30"},
      {&draft.IENGLISH, "0 FOR METERS OR 1 FOR FEET, IN COLUMNS 21 TO 30"}};
  for (const auto& c : counts) require(units.tryRead(IN, "(20X,I10)"_f, *c.value), c.wanted, units);
  require(units.tryRead(IN, "(20X,F10.3)"_f, brq.BRANCHDT), "THE LENGTH OF A BRANCH STEP IN HOURS, IN COLUMNS 21 TO 30", units);
  require(units.tryRead(IN, "(20X,F10.3)"_f, tolerance), "THE TOLERANCE OF DISCHARGES, IN COLUMNS 21 TO 30", units);
  require(NBRANCH >= 1 && NBRANCH <= Brq::MXBRANCH, "A NETWORK HAS 1 TO 5 BRANCHES", units);
  require(brq.NJUNCT >= 0 && brq.NJUNCT <= Brq::MXJUNCTION, "A NETWORK HAS UP TO 5 JUNCTIONS WITHIN", units);
  require(brq.NODEOUTINT >= 1, "DISCHARGES CAN BE PRINTED AFTER 1 BRANCH STEP OR MORE", units);
  require(brq.BRANCHDT > 0, "THE LENGTH OF A BRANCH STEP MUST BE ABOVE 0", units);

  brq.branches.resize(static_cast<std::size_t>(NBRANCH));
  brq.QTOL = tolerance * 1e-5;
  brq.BRCLOCK = (brq.ISTARTSTEP - 0.5) * brq.BRANCHDT;
  const int IOUT = units.LIST;
  units.write(IOUT, "(' The',I3,' Branch Model with',I3,' Internal Junctions',' is run',I5,' Time Steps each',F5.2,"
                    "' hours long.')"_f, NBRANCH, brq.NJUNCT, NRUNSTEP, brq.BRANCHDT);
  units.write(IOUT, "('The Model starts at',F6.2,' hours past midnight.')"_f, brq.ISTARTSTEP * brq.BRANCHDT);
  units.write(IOUT, "('The node output is given in \"tmix.out\" every',I4,' time steps.')"_f, brq.NODEOUTINT);
}

void readNodes(Brq& brq, const Brq::Branch& b, Draft& draft, Units& units) {
  for (int record = 1; record <= b.NNODE; ++record) {
    int J = 0, IPRNODE = 0;
    double Q = 0;
    ChannelNode n;
    const Outcome outcome =
        record == b.NNODE ? units.tryReadFree(brq.IN, J, n.XNODE, IPRNODE)
                          : units.tryReadFree(brq.IN, J, n.XNODE, IPRNODE, Q, n.A1, n.A2, n.AO, n.SLOPE, n.W1, n.W2);
    require(outcome, record == b.NNODE ? "NODE, LOCATION AND PRINT FLAG OF THE LAST NODE"
                                       : "NODE, LOCATION, PRINT FLAG, DISCHARGE, A1, A2, AO, SLOPE, W1 AND W2", units);
    require(J >= 1 && J <= b.NNODE, "THE BRANCH HAS NO SUCH NODE", units);
    brq.nodes[b.node(J)] = n;
    brq.IPRNODE[b.node(J)] = IPRNODE == 1;
    draft.Q[b.node(J)] = Q;
  }
  const ChannelNodes nodes = brq.channel(b);
  for (std::size_t j = 0; j + 1 < nodes.size(); ++j) {
    require(nodes[j].XNODE < nodes[j + 1].XNODE,
            "EACH NODE OF A BRANCH MUST HAVE A GREATER LOCATION THAN THE ONE BEFORE IT", units);
    require(nodes[j].A1 > 0 && nodes[j].A2 > 0 && nodes[j].W1 > 0 && nodes[j].SLOPE > 0,
            "A1, A2, W1 AND THE SLOPE OF A NODE MUST BE ABOVE 0", units);
    require(nodes[j].AO >= 0 && draft.Q[b.first + j] >= 0, "AO AND THE DISCHARGE OF A NODE CANNOT BE BELOW 0", units);
  }
}

void readBranches(Brq& brq, Draft& draft, Units& units) {
  for (Brq::Branch& b : brq.branches) {
    require(units.tryRead(brq.IN, "(13X,I3,16X,F5.2,16X,I3,8X,I3)"_f, b.NNODE, b.FRACIN, b.IUPJ, b.IDNJ),
            "NODES OF A BRANCH IN COLUMNS 14 TO 16, ITS PART OF THE INFLOW IN 33 TO 37, JUNCTIONS IN 54 TO 56 AND 65 TO 67",
            units);
    require(b.NNODE >= 2 && b.NNODE <= Brq::MXNODE, "A BRANCH HAS 2 TO 300 NODES", units);
    b.first = static_cast<int>(brq.nodes.size());
    const std::size_t count = brq.nodes.size() + static_cast<std::size_t>(b.NNODE);
    brq.nodes.resize(count);
    brq.IPRNODE.resize(count);
    draft.Q.resize(count);
    units.readLine(brq.IN);
    readNodes(brq, b, draft, units);
  }
}

// Water can run through a branch once that of all branches which end at its upper junction is known.
void orderBranches(Brq& brq, Units& units) {
  const int NBRANCH = static_cast<int>(brq.branches.size());
  const auto placed = [&](int b) { return std::ranges::find(brq.order, b) != brq.order.end(); };
  const auto ready = [&](int b) {
    const int junction = brq.branches[b].IUPJ;
    if (junction < 1 || junction > brq.NJUNCT) return true;
    int feeders = 0;
    for (int c = 0; c < NBRANCH; ++c) {
      if (brq.branches[c].IDNJ != junction) continue;
      if (!placed(c)) return false;
      ++feeders;
    }
    return feeders > 0;
  };
  while (static_cast<int>(brq.order.size()) < NBRANCH) {
    int b = 0;
    while (b < NBRANCH && (placed(b) || !ready(b))) ++b;
    if (b == NBRANCH) {
      units.forgetLastRead();
      refuse("WATER RUNS IN A CIRCLE, OR COMES FROM A JUNCTION WITHIN THE NETWORK THAT NO BRANCH LEADS TO", units);
    }
    brq.order.push_back(b);
  }
}

// Shows where the water of a branch stands at the beginning, and keeps it as the first state.
void fill(Brq& brq, int number, const Draft& draft, Units& units) {
  const int IOUT = units.LIST;
  const Brq::Branch& b = brq.branches[static_cast<std::size_t>(number) - 1];
  Brq::State& start = brq.passage.end;
  std::vector<Parcel> parcels;
  units.write(IOUT, "(/,'Branch',I4,' Extends from JNCT',I3,' to JNCT',I3,' and receives',F5.2,' of flow at JNCT',I3,/)"_f,
              number, b.IUPJ, b.IDNJ, b.FRACIN, b.IUPJ);
  for (int J = 1; J < b.NNODE; ++J) {
    const int node = b.node(J);
    ChannelNode& n = brq.nodes[node];
    const double Q = draft.Q[node], length = (brq.nodes[node + 1].XNODE - n.XNODE) * draft.UNITFACT();
    units.write(IOUT, "(I5,F8.2,9G11.4)"_f, J, n.XNODE, Q, n.area(Q), n.width(Q), n.SLOPE, n.A1, n.A2, n.W1, n.W2, n.AO);
    if (J > 1) start.QLATPREV[node] = Q - draft.Q[node - 1];
    start.VSUB[node] = length * n.area(Q);
    units.write(brq.OUTUNIT, "(3I5,4E18.5)"_f, 0, number, J, Q, n.area(Q), n.width(Q), start.QLATPREV[node]);
    n.XNODE *= draft.UNITFACT();
    parcels.push_back({Q, n.XNODE});
  }
  const double last = draft.Q[b.last() - 1];
  units.write(IOUT, "(I5,F8.2,9G11.4)"_f, b.NNODE, brq.nodes[b.last()].XNODE, last);
  units.write(brq.OUTUNIT, "(3I5,4E18.5)"_f, 0, number, b.NNODE, last);
  brq.nodes[b.last()].XNODE *= draft.UNITFACT();
  start.parcels.push_back(std::move(parcels));
}

void SGWF1BRQ1RP(Brq& brq, Units& units) {
  const int IOUT = units.LIST;
  Draft draft;
  readTimes(brq, draft, units);
  readBranches(brq, draft, units);
  orderBranches(brq, units);
  units.write(IOUT, "(A)"_f, draft.IENGLISH ? "Input units are English (feet and river miles)"
                                            : "Input units are Metric (Meters & river kilometers");
  units.write(IOUT, "(' Cross sectional area = AO+A1(Q**A2)',/,' AO = Cross sectional area at zero flow.',/,"
                    "' Width=W1(Q)**W2',/,/,28X,'* * *  INITIAL CONDITIONS  * * *',/)"_f);
  units.write(IOUT, "(' node   Mi/km  Disch       Area      Width  ',' Slope           A1         A2         W1        ',"
                    "' W2         AO')"_f);
  brq.passage.end.QLATPREV.resize(brq.nodes.size());
  brq.passage.end.VSUB.resize(brq.nodes.size());
  for (std::size_t b = 1; b <= brq.branches.size(); ++b) fill(brq, static_cast<int>(b), draft, units);
  units.write(IOUT, "(/,25X,'* * *  OUTPUT  * * *',/)"_f);
}

}  // namespace

// ---- Beds and flags ----

namespace {

void readBed(Brq& brq, int IN, const Grid& grid, Units& units) {
  int branch = 0, J = 0;
  Place p{};
  Brq::Bed bed;
  require(units.tryReadFree(IN, branch, J, bed.BEDTOP, bed.BEDTHICK, bed.BEDK, p.layer, p.row, p.column),
          "BRANCH, NODE, TOP, THICKNESS AND CONDUCTIVITY OF THE BED, LAYER, ROW AND COLUMN", units);
  units.write(units.LIST, "(2I6,2F10.2,G15.3,3I6)"_f, branch, J, bed.BEDTOP, bed.BEDTHICK, bed.BEDK, p.layer, p.row, p.column);
  require(branch >= 1 && branch <= static_cast<int>(brq.branches.size()), "THE NETWORK HAS NO SUCH BRANCH", units);
  const Brq::Branch& b = brq.branches[static_cast<std::size_t>(branch) - 1];
  require(J >= 1 && J <= b.NNODE, "THE BRANCH HAS NO SUCH NODE", units);
  if (p.layer > 0) {
    requireInGrid(p, grid, units.LIST, units);
    require(bed.BEDTHICK > 0, "THE THICKNESS OF A BED MUST BE ABOVE 0", units);
    if (J > 1 && J < b.NNODE) bed.cell = grid.cell(p);
    else units.warn(units.LIST, "('NODE',I4,' IS AN END OF BRANCH',I2,': NO WATER SEEPS THERE')"_f, J, branch);
  }
  brq.beds[b.node(J)] = bed;
}

void readFlags(Brq& brq, int IN, Units& units) {
  const int IOUT = units.LIST;
  int IBRQDEBUG = 0, IBACKDIFF = 0;
  std::string line;
  units.tryReadLine(IN, line);
  if (units.tryReadFree(IN, brq.IBRQCB, IBRQDEBUG, IBACKDIFF) == Outcome::Bad)
    refuse("WANTED: UNIT OF CELL-BY-CELL FLOWS, 1 FOR DEBUGGING LINES, 1 FOR BACKWARD WEIGHTING", units);
  brq.IBRQDEBUG = IBRQDEBUG == 1;
  brq.IBACKDIFF = IBACKDIFF != 0;
  units.flowUnits.insert(brq.IBRQCB);
  if (brq.IBRQCB < 0) units.writeFree(IOUT, " CELL-BY-CELL FLOWS WILL BE PRINTED WHEN ICBCFL NOT 0");
  if (brq.IBRQCB > 0) units.writeFree(IOUT, " CELL-BY-CELL FLOWS WILL BE SAVED ON UNIT", brq.IBRQCB);
  units.writeFree(IOUT, brq.IBRQDEBUG ? " BRQ debugging is turned on" : " BRQ debugging is turned off");
  units.writeFree(IOUT, brq.IBACKDIFF ? " BRANQO is using backward differencing for ground-water head"
                                      : " BRANQO is using central differencing for ground-water head");
}

}  // namespace

std::unique_ptr<Brq> GWF1BRQ1AL(int IN, int GROUNDUNIT, const Grid& grid, Units& units) {
  const ReadingPhase reading(units);
  const int IOUT = units.LIST;
  units.forgetLastRead();
  if (GROUNDUNIT < 1) {
    units.write(IOUT, "(' The BRANQO ground-water file (file type BRQG) was',/,' not included in the name file')"_f);
    USTOP();
  }
  auto brq = std::make_unique<Brq>();
  brq->IN = IN;
  brq->OUTUNIT = GROUNDUNIT + 1;
  if (!units.isOpen(brq->OUTUNIT)) {
    units.write(IOUT, "(' The BRANQO output flow file was not included in',/,"
                      "' the name file.  This file must be specified as type',/,"
                      "' DATA and the unit must be one greater than the',/,' BRQG file.')"_f);
    USTOP();
  }
  SGWF1BRQ1RP(*brq, units);
  brq->beds.resize(brq->nodes.size());
  for (int line = 0; line < 3; ++line) units.write(IOUT, "(1X,A)"_f, units.readLine(GROUNDUNIT, 80));
  for (const Brq::Branch& b : brq->branches)
    for (int J = 2; J < b.NNODE; ++J) readBed(*brq, GROUNDUNIT, grid, units);
  readFlags(*brq, GROUNDUNIT, units);
  return brq;
}
