#include "wells/mnwi.h"

#include <algorithm>
#include <string>

#include "wells/mnw2input.h"
#include "wells/mnw2report.h"

namespace {

[[noreturn]] void refuse(std::string_view text, std::string_view stop, Units& units) {
  units.writeFree(units.LIST, text);
  USTOP(stop);
}

}  // namespace

std::unique_ptr<Mnwi> GWF1MNWIAL(int IN, const Mnw2* mnw2, Space& space, Units& units) {
  const int IOUT = units.LIST;
  if (!mnw2) refuse("***ERROR*** : MNWI PACKAGE CAN ONLY BE USED IF MNW2 PACKAGE IS ACTIVE", "MNWI ERROR", units);
  auto mnwi = std::make_unique<Mnwi>();
  mnwi->IN = IN;
  units.readFree(IN, mnwi->Wel1flag, mnwi->QSUMflag, mnwi->BYNDflag);
  units.writeFree(IOUT, "MNWI Package input:");
  units.writeFree(IOUT, "Wel1flag = ", mnwi->Wel1flag);
  units.writeFree(IOUT, "QSUMflag = ", mnwi->QSUMflag);
  units.writeFree(IOUT, "BYNDflag = ", mnwi->BYNDflag);
  units.writeFree(IOUT);
  for (const int unit : {mnwi->Wel1flag, mnwi->QSUMflag, mnwi->BYNDflag})
    if (unit > 0) units.resultUnits[unit] = {"WELLS", Form::Formatted};
  units.readFree(IN, mnwi->MNWOBS);
  if (mnwi->MNWOBS < 0) refuse("MNWOBS MUST BE > 0", "", units);
  const long elements = 6L * mnwi->MNWOBS + 7L * mnw2->MNWMAX;
  space.RZ += elements + 1;
  units.write(IOUT, "(1X,I8,' ELEMENTS IN RZ ARRAY ARE USED BY MNWI')"_f, elements);
  return mnwi;
}

void GWF1MNWIRP(Mnwi& mnwi, const Mnw2& mnw2, bool transport, Units& units) {
  const int IOUT = units.LIST, MNWOBS = mnwi.MNWOBS;
  if (MNWOBS == 0) return;
  if (MNWOBS == 1)
    units.write(IOUT, "(///,'SITE ID FOR',I4,' MNW2 WELL DESIGNATED FOR OBSERVATION:')"_f, MNWOBS);
  else
    units.write(IOUT, "(///,'SITE IDS FOR',I4,' MNW2 WELLS DESIGNATED FOR OBSERVATION:')"_f, MNWOBS);
  units.write(IOUT, "(/,'  WELL #   SITE ID         UNIT  QNDflag QBHflag')"_f);
  if (MNWOBS > mnw2.MNWMAX) refuse("***ERROR*** MNWOBS > MNWMAX", "MNWI ERROR", units);
  for (int i = 1; i <= MNWOBS; ++i) {
    std::string site;
    Mnwi::Observed o{};
    if (transport)
      units.readFree(mnwi.IN, site, o.unit, o.QNDflag, o.QBHflag, o.solute);
    else
      units.readFree(mnwi.IN, site, o.unit, o.QNDflag, o.QBHflag);
    site = wellName(site);
    units.write(IOUT, "(I8,3X,A12,3I8)"_f, i, site, o.unit, o.QNDflag, o.QBHflag);
    const auto found = mnw2.byName.find(site);
    if (found == mnw2.byName.end())
      refuse("***ERROR***   SITE FOR MNWI WELL DESIGNATED FOR OBSERVATION NOT FOUND", "MNWI ERROR", units);
    o.well = found->second;
    units.resultUnits[o.unit] = {"WELL " + site.substr(0, site.find_last_not_of(' ') + 1), Form::Formatted};
    mnwi.observed.push_back(o);
  }
  units.write(IOUT,
              "('DATA FOR MNW WELLS DESIGNATED FOR OBSERVATION WILL BE WRITTEN ON UNIT NUMBERS LISTED ABOVE',/)"_f);
}

// ---- Files with all wells ----

namespace {

// The flows of all nodes in the form of a list of wells.
void writeWellFile(const Mnwi& mnwi, const Mnw2& mnw2, const Time& time, Units& units) {
  const int UNIT = mnwi.Wel1flag;
  if (!mnwi.begun) units.write(UNIT, "(2I10)"_f, mnw2.MNW2NODEMAX, 0);
  if (!time.lastStep()) return;
  units.write(UNIT, "(I10)"_f, mnw2.nodes.size());
  for (const WellNode& n : mnw2.nodes)
    units.write(UNIT, "(I9,2I10,1X,G15.6)"_f, n.place.layer, n.place.row, n.place.column, n.QNODE);
}

void writeTotals(const Mnwi& mnwi, const Mnw2& mnw2, bool transport, const Time& time, Units& units) {
  const int UNIT = mnwi.QSUMflag;
  if (!mnwi.begun)
    units.write(UNIT,
                "('WELLID                    Totim            Qin           Qout           Qnet          hwell',A)"_f,
                transport ? "       Conc" : "");
  for (const Mnw2::Well& w : mnw2.wells) {
    if (!w.active) continue;
    const WellTotals t = totalsOf(mnw2.nodesOf(w));
    const std::string line =
        formatText("(A20,5(1X,1P,G14.6))"_f, w.WELLID, double{time.TOTIM}, t.Qin, t.Qout, t.Qnet, w.hwell);
    if (!transport)
      units.write(UNIT, "(A)"_f, line);
    else if (w.routed)
      units.write(UNIT, "(A,1X,1P,G14.6)"_f, line, w.concentration);
    else
      units.write(UNIT, "(A,A11)"_f, line, " N/A");
  }
}

// ---- Files of observed wells ----

// What stands above the columns of solutes, by what stands before them: neither kind of flows, those of nodes, those in
// the borehole, both; and by Observed::solute.
struct SoluteHeading {
  std::string_view first, second;
};
constexpr std::string_view atNodes = "   Well-Conc    CONCENTRATION AT NODES IN WELL...";
constexpr std::string_view massAtNodes =
    "     Well-Conc   NET MASS FLUX TO/FROM WELL   MASS INTO BOREHOLE          MASS OUT OF BOREHOLE"
    "      CONCENTRATION AT NODES IN WELL...";
constexpr SoluteHeading soluteHeadings[4][4] = {
    {{"   Well-Conc", ""},
     {"      Well-Conc    NET MASS FLUX TO/FROM WELL   MASS INTO BOREHOLE         MASS OUT OF BOREHOLE",
      "PRESENT  t      CUM.        PRESENT t      CUM.         PRESENT t      CUM. "},
     {atNodes, "NODE No.=1"},
     {"   Well-Conc    NET MASS FLUX TO/FROM WELL     MASS INTO BOREHOLE          MASS OUT OF BOREHOLE"
      "     CONCENTRATION AT NODES IN WELL...",
      "PRESENT  t      CUM.         PRESENT t      CUM.         PRESENT t      CUM.      NODE No.=1"}},
    {{"   Well-Conc", ""},
     {"     Well-Conc     NET MASS  FLUX IN WELL     MASS INTO BOREHOLE         MASS OUT OF BOREHOLE",
      "PRESENT  t      CUM.     PRESENT t      CUM.         PRESENT t      CUM. "},
     {atNodes, "NODE No.=1"},
     {massAtNodes, "PRESENT  t      CUM.      PRESENT t      CUM.         PRESENT t      CUM.         NODE No.=1"}},
    {{"     Well-Conc", ""},
     {"     Well-Conc      NET MASS  FLUX IN WELL    MASS INTO BOREHOLE        MASS OUT OF BOREHOLE",
      "PRESENT  t      CUM.     PRESENT t      CUM.        PRESENT t      CUM. "},
     {atNodes, "NODE No.=1"},
     {massAtNodes, "PRESENT  t      CUM.      PRESENT t      CUM.         PRESENT t      CUM.         NODE No.=1"}},
    {{"     Well-Conc", ""},
     {"     Well-Conc    NET MASS  FLUX IN WELL     MASS INTO BOREHOLE           MASS OUT OF BOREHOLE",
      "PRESENT  t      CUM.     PRESENT t      CUM.          PRESENT t      CUM."},
     {atNodes, "NODE No.=1"},
     {massAtNodes, "PRESENT  t      CUM.       PRESENT t      CUM.         PRESENT t      CUM.       NODE No.=1"}},
};

std::string numbers(int N) {  // 2 to N
  std::string all;
  for (int n = 2; n <= N; ++n) all += formatText("(I12)"_f, n);
  return all;
}

void writeHeading(const Mnwi::Observed& o, int N, bool transport, Units& units) {
  const bool nodes = o.QNDflag > 0 && N > 1, borehole = o.QBHflag > 0 && N > 1;
  std::string first = "WELLID                       TOTIM           Qin          Qout          Qnet";
  first += transport || nodes || borehole || N == 1 ? "         QCumu" : "      Cum.Vol.";
  first += "         hwell";
  if (nodes) first += " Flow@Nd-->1" + numbers(N);
  if (borehole) first += " QBH_seg-->1" + numbers(N);
  if (!transport) {
    units.write(o.unit, "(A,A)"_f, first, N > 1 && !nodes && !borehole ? "   " : "");
    return;
  }
  if (N == 1) {
    units.write(o.unit, "(A,'    Well-Conc')"_f, first);
    return;
  }
  const int solute = std::clamp(o.solute, 0, 3);
  const SoluteHeading& heading = soluteHeadings[2 * borehole + nodes][solute];
  units.write(o.unit, "(A,A)"_f, first, heading.first);
  if (heading.second.empty()) return;
  const std::size_t before = 118 + 12u * static_cast<std::size_t>(N) * (static_cast<std::size_t>(nodes) + borehole);
  units.write(o.unit, "(A,A,A)"_f, std::string(before, ' '), heading.second, solute >= 2 ? numbers(N) : "");
}

void writeRecord(const Mnwi::Observed& o, const Mnw2& mnw2, const Mnw2::Well& w, bool transport, double TIME,
                 Units& units) {
  const auto nodes = mnw2.nodesOf(w);
  const WellTotals t = totalsOf(nodes);
  const bool several = nodes.size() > 1, byNode = several && (o.QNDflag > 0 || o.QBHflag > 0);
  std::string line = w.WELLID + (byNode ? "" : " ") +
                     formatText("(1P,6E14.6)"_f, TIME, t.Qin, t.Qout, t.Qnet, o.QCumu, w.hwell);
  const auto add = [&](double WellNode::*value, bool wide) {
    for (const WellNode& n : nodes)
      line += formatText(wide ? "(1P,E14.6)"_f : "(1P,E12.4)"_f, n.*value);
  };
  if (several && o.QNDflag > 0) add(&WellNode::QNODE, false);
  if (several && o.QBHflag > 0) add(&WellNode::QBH, false);
  if (transport) line += formatText("(1P,E14.6)"_f, w.concentration);
  if (transport && several && (o.solute == 1 || o.solute == 3))
    for (const Mnw2::Mass& mass : {w.net, w.intoBorehole, w.outOfBorehole})
      line += formatText("(1P,2E14.6)"_f, mass.present, mass.total);
  if (transport && several && o.solute >= 2) add(&WellNode::concentration, !byNode);
  units.write(o.unit, "(A)"_f, line);
}

}  // namespace

void GWF1MNWIOT(Mnwi& mnwi, const Mnw2& mnw2, bool transport, const FlowPackage& aquifer, const Time& time,
                const Flow& flow, Units& units) {
  if (mnwi.Wel1flag > 0) writeWellFile(mnwi, mnw2, time, units);
  if (mnwi.QSUMflag > 0) writeTotals(mnwi, mnw2, transport, time, units);
  if (mnwi.BYNDflag > 0) {
    if (!mnwi.begun) units.write(mnwi.BYNDflag, "(A)"_f, nodeHeading(transport));
    for (const Mnw2::Well& w : mnw2.wells)
      if (w.active) writeNodes(mnwi.BYNDflag, mnw2, w, transport, aquifer, time, flow, units);
  }
  mnwi.begun = true;
  writeObserved(mnwi.observed, mnw2, transport, time.TOTIM, time.DELT, units);
}

void writeObserved(std::vector<Mnwi::Observed>& observed, const Mnw2& mnw2, bool transport, double TIME, double DELT,
                   Units& units) {
  for (Mnwi::Observed& o : observed) {
    const Mnw2::Well& w = mnw2.wells[o.well];
    if (!o.begun) writeHeading(o, w.NNODES, transport, units);
    o.begun = true;
    if (!w.active) continue;
    o.QCumu += DELT * w.Qact;
    writeRecord(o, mnw2, w, transport, TIME, units);
  }
}
