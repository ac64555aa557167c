#include "subsidence/ibs.h"

#include <algorithm>

#include "util/arrays.h"
#include "util/budgetrecords.h"

std::unique_ptr<Ibs> GWF1IBS6AL(int IN, int SUB, const Grid& grid, Space& space, int& NOTICECOUNT, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "('0IBS -- INTERBED STORAGE PACKAGE, VERSION 6, 09/15/2000 INPUT READ FROM UNIT',I3)"_f, IN);
  units.write(IOUT, "('0***NOTICE*** AS OF SEPTEMBER 2003, THE INTERBED STORAGE PACKAGE HAS ',/,"
                    "'BEEN SUPERSEDED BY THE SUBSIDENCE AND AQUIFER-SYSTEM COMPACTION PACKAGE.',/,"
                    "' SUPPORT FOR IBS MAY BE DISCONTINUED IN THE FUTURE.')"_f);
  ++NOTICECOUNT;
  if (SUB > 0) {
    units.write(IOUT, "('0***ERROR*** THE IBS AND SUB PACKAGE SHOULD NOT BOTH BE USED IN ',/,"
                      "'THE SAME SIMULATION. ********STOPPING******** ')"_f);
    USTOP();
  }
  auto ibs = std::make_unique<Ibs>();
  ibs->IN = IN;
  int IBOCFLAG;
  units.read(IN, "(2I10)"_f, ibs->IBCBUNIT, IBOCFLAG);
  ibs->IBOCFLAG = IBOCFLAG > 0;
  units.flowUnits.insert(ibs->IBCBUNIT);
  if (ibs->IBCBUNIT > 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOW TERMS WILL BE SAVED ON UNIT',I3)"_f, ibs->IBCBUNIT);
  if (ibs->IBOCFLAG)
    units.write(IOUT, "(1X,'OUTPUT CONTROL RECORDS FOR IBS PACKAGE WILL BE READ EACH TIME STEP.')"_f);

  Numbered<int> IBLAYFLAG(grid.NLAY);
  units.read(IN, "(40I2)"_f, IBLAYFLAG.all());
  std::vector<int> IBLAYLIST;
  for (int k = 1; k <= grid.NLAY; ++k)
    if (IBLAYFLAG[k] > 0) IBLAYLIST.push_back(k);
  units.write(IOUT, "(1X,'INTERBED STORAGE IN LAYER(S) ',80I2)"_f, std::span<const int>(IBLAYLIST));
  for (int k : IBLAYLIST) ibs->layers.emplace_back().layer = k;

  const long elements = 4L * grid.plane() * std::max<long>(1, static_cast<long>(IBLAYLIST.size()));
  space.RX += elements;
  units.write(IOUT, "(1X,I8,' ELEMENTS OF X ARRAY USED FOR INTERBED STORAGE')"_f, elements);
  return ibs;
}

namespace {

// All of them before the first time step, so that the user hears then what is in the way of the results.
void readFlags(Ibs& ibs, const Time& time, Units& units) {
  for (int p = 1; p <= time.NPER; ++p)
    for (int s = 0; time.SSFLAG[p] == 0 && s < time.NSTEP[p]; ++s) {
      std::array<int, 6>& flags = ibs.flags.emplace_back();
      units.read(ibs.IN, "(6I10)"_f, std::span<int>(flags));
      const struct { const ArrayFormat& format; int flag; std::string_view what; } saved[] = {
          {ibs.subsidence, flags[3], "SUBSIDENCE"}, {ibs.compaction, flags[4], "COMPACTION"},
          {ibs.criticalHead, flags[5], "CRITICAL HEADS"}};
      for (const auto& [format, flag, what] : saved)
        if (flag > 0 && format.unit > 0) units.resultUnits[format.unit] = {std::string(what)};
    }
}

}  // namespace

void GWF1IBS6RP(Ibs& ibs, const FlowPackage& package, const Time& time, const Flow& flow, Units& units) {
  const Grid& grid = package.grid;
  const int IOUT = units.LIST;
  for (Interbeds& i : ibs.layers) {
    const auto read = [&](std::vector<Real>& A, std::string_view LABEL) {
      A.resize(grid.plane());
      UREAD2DREAL(A, LABEL, grid.NROW, grid.NCOL, i.layer, ibs.IN, IOUT, units);
    };
    readInterbeds(i, read, grid);
    lowerCriticalHeads(i, package, flow);
  }
  if (!ibs.IBOCFLAG) return;
  units.read(ibs.IN, "(6I10)"_f, ibs.subsidence.code, ibs.compaction.code, ibs.criticalHead.code, ibs.subsidence.unit,
             ibs.compaction.unit, ibs.criticalHead.unit);
  units.write(IOUT, "('0    SUBSIDENCE PRINT FORMAT IS NUMBER',I4,/,'     COMPACTION PRINT FORMAT IS NUMBER',I4,/,"
                    "'  CRITICAL HEAD PRINT FORMAT IS NUMBER',I4)"_f,
              ibs.subsidence.code, ibs.compaction.code, ibs.criticalHead.code);
  if (ibs.subsidence.unit > 0) units.write(IOUT, "('0    UNIT FOR SAVING SUBSIDENCE IS',I4)"_f, ibs.subsidence.unit);
  if (ibs.compaction.unit > 0) units.write(IOUT, "('     UNIT FOR SAVING COMPACTION IS',I4)"_f, ibs.compaction.unit);
  if (ibs.criticalHead.unit > 0)
    units.write(IOUT, "('  UNIT FOR SAVING CRITICAL HEAD IS',I4)"_f, ibs.criticalHead.unit);
  readFlags(ibs, time, units);
}

void GWF1IBS6RPSS(Ibs& ibs, const FlowPackage& package, const Time& time, const Flow& flow, Units& units) {
  if (time.KPER == 1) return;
  if (time.steady()) {
    units.write(units.LIST, "(1X,'INTERBED STORAGE INAPPROPRIATE FOR A STEADY-STATE',/,"
                            "1X,'STRESS PERIOD AFTER PERIOD 1 -- SIMULATION STOPPING.')"_f);
    USTOP();
  }
  if (time.KPER != 2 || time.SSFLAG[1] == 0) return;
  for (Interbeds& i : ibs.layers) lowerCriticalHeads(i, package, flow);
}

void GWF1IBS6FM(Ibs& ibs, const Grid& grid, const Time& time, Flow& flow) {
  if (time.steady()) return;
  for (Interbeds& i : ibs.layers) formulateInterbeds(i, grid, time, flow);
}

void GWF1IBS6BD(Ibs& ibs, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, Units& units) {
  Rates rates;
  if (!time.steady())
    for (Interbeds& i : ibs.layers) compress(i, grid, time, flow, rates);
  OutsideWater water = waterOf(ibs.layers, "IBS", "INTERBED STORAGE", grid);
  if (FlowOutput(ibs.IBCBUNIT, budget.saving).saves()) saveByCell(water, ibs.IBCBUNIT, grid, time, units);
  budget.add(std::move(water), rates, time.DELT);
}

void GWF1IBS6OT(Ibs& ibs, const Grid& grid, const Time& time, Units& units) {
  if (time.steady()) return;
  std::array<int, 6> flags{time.lastStep()};
  if (ibs.IBOCFLAG) {
    flags = ibs.flags[ibs.shown++];
    units.write(units.LIST, "('0FLAGS FOR PRINTING AND STORING SUBSIDENCE, COMPACTION, AND CRITICAL HEAD:',/,"
                            "'   ISUBPR    ICOMPR    IHCPR     ISUBSV    ICOMSV    IHCSV   ',/,1X,60('-'),/,I6,5I10)"_f,
                std::span<const int>(flags));
  }
  const auto show = [&](ArrayFormat& format, std::string_view TEXT, int layer, const std::vector<Real>& values, int m) {
    format.show({TEXT, grid.NCOL, grid.NROW, layer}, values, flags[m] > 0, flags[m + 3] > 0, time, units);
  };
  if (flags[0] > 0 || flags[3] > 0) {
    std::vector<Real> sum(grid.plane());
    for (const Interbeds& i : ibs.layers)
      for (std::size_t t = 0; t < sum.size(); ++t) sum[t] += i.IBCOMP[t];
    show(ibs.subsidence, "      SUBSIDENCE", 1, sum, 0);
  }
  for (const Interbeds& i : ibs.layers) show(ibs.compaction, "      COMPACTION", i.layer, i.IBCOMP, 1);
  for (const Interbeds& i : ibs.layers) show(ibs.criticalHead, "   CRITICAL HEAD", i.layer, i.IBCRIT, 2);
}
