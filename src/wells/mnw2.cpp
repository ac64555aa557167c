#include "wells/mnw2.h"

#include <cmath>

#include "util/words.h"
#include "wells/mnw2cwc.h"
#include "wells/mnw2input.h"

std::unique_ptr<Mnw2> GWF1MNW2AL(int IN, const Grid& grid, Space& space, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(/,' MNW2 -- MULTI-NODE WELL PACKAGE, VERSION 2, 04/05/2009.',/,4X,'INPUT READ FROM UNIT ',I3)"_f,
              IN);
  auto mnw2 = std::make_unique<Mnw2>();
  mnw2->IN = IN;
  Words record(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units);
  mnw2->MNWMAX = record.integer();
  mnw2->IMNWCB = record.integer();
  mnw2->MNWPRNT = record.integer();
  units.write(IOUT, "(' MAXIMUM OF',I5,' ACTIVE MULTI-NODE WELLS AT ONE TIME')"_f, mnw2->MNWMAX);
  units.writeFree(IOUT);
  if (mnw2->MNWMAX < 0) {
    units.writeFree(IOUT, "***ERROR*** MNWMAX IS BELOW 0");
    USTOP("MNW2 ERROR - MNWMAX");
  }
  units.flowUnits.insert(mnw2->IMNWCB);
  if (mnw2->IMNWCB > 0) units.write(IOUT, "(' CELL-BY-CELL FLOWS WILL BE RECORDED ON UNIT',I3)"_f, mnw2->IMNWCB);
  if (mnw2->IMNWCB < 0) {
    units.writeFree(IOUT, "IMNWCB = ", mnw2->IMNWCB);
    units.write(IOUT, "(' CELL-BY-CELL FLOWS WILL BE PRINTED WHEN ICBCFL NOT 0')"_f);
  }
  units.writeFree(IOUT, "MNWPRNT = ", mnw2->MNWPRNT);
  for (std::string word = record.keyword(); word == "AUX" || word == "AUXILIARY"; word = record.keyword()) {
    const std::string name = record.keyword().substr(0, 16);
    if (mnw2->AUXNAMES.size() == 5) continue;
    mnw2->AUXNAMES.push_back(name);
    units.write(IOUT, "(' AUXILIARY MNW2 VARIABLE: ',A)"_f, name);
  }

  const long rows = 32 + static_cast<long>(mnw2->AUXNAMES.size());
  mnw2->MNW2NODEMAX = (mnw2->MNWMAX + 10L) * grid.NLAY + 25;
  const long elements = (rows + 54) * mnw2->MNWMAX + 45 * mnw2->MNW2NODEMAX;
  space.RZ += elements;
  units.write(IOUT, "(1X,I6,' ELEMENTS IN Z ARRAY ARE USED FOR MNW2')"_f, elements);
  units.writeFree(IOUT);
  return mnw2;
}

// ---- Stress periods ----

namespace {

Mnw2::Well& find(Mnw2& mnw2, const std::string& WELLID, Units& units) {
  const auto found = mnw2.byName.find(WELLID);
  if (found != mnw2.byName.end()) return mnw2.wells[found->second];
  units.writeFree(units.LIST, "***ERROR*** Well name not found in list");
  USTOP("MNW2 ERROR - WELLID");
}

void findThresholds(Mnw2::Well& w) {
  const Mnw2::HeadLimit& limit = w.limit;
  w.partOff = -INFINITY, w.partOn = 0;
  if (limit.QCUT < 0) w.partOff = limit.Qfrcmn, w.partOn = limit.Qfrcmx;
  if (limit.QCUT > 0 && w.Qdes != 0)
    w.partOff = std::abs(limit.Qfrcmn / w.Qdes), w.partOn = std::abs(limit.Qfrcmx / w.Qdes);
}

// What the pump of a well can do in this period.
void preparePump(Mnw2::Well& w, Units& units) {
  const int IOUT = units.LIST;
  w.CAPACTIVE = w.Qdes < 0 && w.CapMultiplier > 0;
  if (w.Qdes >= 0) return;
  WellFlow::Capacity& last = w.CapTable.back();  // it belongs to the first discharge that was ever wanted
  if (last.discharge <= 0) last.discharge = -w.Qdes;
  units.writeFree(IOUT);
  units.write(IOUT, "('Reference head for calculating lift = ',1P,E12.4)"_f, w.LiftRef);
  units.write(IOUT, "('Pump Capacity Multiplier= ',1P,E12.4)"_f, w.CapMultiplier);
  units.writeFree(IOUT);
  units.writeFree(IOUT, "Well Capacity Table");
  units.writeFree(IOUT, " Lift     Discharge");
  for (const WellFlow::Capacity& c : w.CapTable) units.write(IOUT, "(1P,2G10.3)"_f, c.lift, c.discharge);
}

void readWell(Mnw2& mnw2, bool transport, int KPER, Units& units) {
  std::string WELLID;
  units.readFree(mnw2.IN, WELLID);
  Mnw2::Well& w = find(mnw2, wellName(WELLID), units);

  // Which items the record has depends on the well.
  std::vector<double> items(1 + (w.PUMPCAP != 0) + transport + mnw2.AUXNAMES.size());
  units.backspace(mnw2.IN);
  units.readFree(mnw2.IN, WELLID, std::span(items));
  auto item = items.begin();
  w.active = true;
  w.Qdes = *item++;
  if (w.PUMPCAP != 0) w.CapMultiplier = *item++;
  if (transport) w.Cinj = *item++;
  w.aux.assign(item, items.end());
  if (w.CapMultiplier < 0) {  // it would turn the pump round
    units.writeFree(units.LIST, "***ERROR*** CapMult IS BELOW 0:", w.CapMultiplier);
    USTOP("MNW2 ERROR - CapMult");
  }
  if (w.Qlimit < 0) w.limit = readHeadLimit(mnw2.IN, " Qlimit < 0 : this well will be constrained", units);

  w.limited = w.Qlimit != 0;
  w.Hlim = w.limit.Hlim;
  findThresholds(w);
  w.rule = WellFlow::Wanted;
  w.off = false;
  mnw2.nodes[static_cast<std::size_t>(w.firstNode)].QNODE = w.Qdes;
  units.write(units.LIST, "('MNW2 Well ',A20,' active, desired Q =',1P,E12.4,' for stress period ',I4)"_f, w.WELLID,
              w.Qdes, KPER);
  if (w.PUMPCAP > 0) preparePump(w, units);
}

}  // namespace

void GWF1MNW2RP(Mnw2& mnw2, bool transport, const FlowPackage& aquifer, const Time& time, const Flow& flow, Units& units) {
  const int IOUT = units.LIST, KPER = time.KPER;
  if (KPER == 1) defineWells(mnw2, aquifer, flow, units);
  int ITMP;
  units.readFree(mnw2.IN, ITMP);
  units.writeFree(IOUT);
  if (ITMP < 0) {
    units.write(IOUT, "('0REUSING MNW2 INFORMATION FROM LAST STRESS PERIOD')"_f);
    return;
  }
  for (Mnw2::Well& w : mnw2.wells) w.active = false;
  if (ITMP > 0)
    units.writeFree(IOUT, "MNW2: ", ITMP,
                    ITMP == 1 ? " active well in stress period " : " active wells in stress period ", KPER);
  units.writeFree(IOUT);
  for (int n = 0; n < ITMP; ++n) readWell(mnw2, transport, KPER, units);
  for (Mnw2::Well& w : mnw2.wells)
    if (!w.active)
      for (WellNode& n : mnw2.nodesOf(w)) n.QNODE = 0, n.term = {};
}

// ---- Time steps ----

namespace {

// The wells in force in this stress period.
std::vector<WellFlow*> activeWells(Mnw2& mnw2) {
  std::vector<WellFlow*> active;
  for (Mnw2::Well& w : mnw2.wells)
    if (w.active) active.push_back(&w);
  return active;
}

}  // namespace

void GWF1MNW2AD(Mnw2& mnw2, const FlowPackage& aquifer, const Time& time, const Flow& flow, Units& units) {
  beginStep(activeWells(mnw2));
  SGWF1MNW2CWC(mnw2, true, aquifer, time, flow, units);
  mnw2.toTell = true;
  for (WellFlow* w : activeWells(mnw2)) {
    if (!w->limited || w->partOff == -INFINITY || w->Qdes == 0) continue;
    const double share = shareAtLimit(*w, Borehole(nodesOf(*w, mnw2.nodes), flow));
    if (w->off && share > w->partOn)
      w->learnt.off = false;
    else if (!time.steady() && w->rule != WellFlow::Wanted && share < w->partOff)
      w->learnt.off = true;
  }
}

void GWF1MNW2FM(Mnw2& mnw2, const FlowPackage& aquifer, const Time& time, Flow& flow, Units& units) {
  SGWF1MNW2CWC(mnw2, false, aquifer, time, flow, units);
  formulateWells(activeWells(mnw2), mnw2.nodes, aquifer, flow);
}

void learn(Mnw2& mnw2) { learn(activeWells(mnw2)); }
