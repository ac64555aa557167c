#include "driver/phases.h"
#include "links/hyd.h"
#include "links/lmt.h"

namespace {

void beginLinkFile(Run& r, Pass& p) {
  const auto unit = [&](FileType type) { return r.names.unit(type); };
  const Lmt::Packages packages{unit("WEL"), unit("DRN"), unit("RCH"), unit("EVT"), unit("RIV"), unit("GHB"), unit("STR"),
                               unit("RES"), unit("FHB"), unit("DRT"), unit("ETS"), unit("IBS"), unit("LAK"), unit("MNW1")};
  p.lmt = std::make_unique<Lmt>(GWF1LMT6RP(unit("LMT6"), packages, p.ITERP == 1, p.time, p.flow, r.units));
  warnOfMissingWater(p.budget.water, r.units);
}

}  // namespace

void writeLinks(Run& r) {
  Pass& p = *r.pass;
  Units& units = r.units;
  if (p.hyd) GWF1HYDOT(*p.hyd, p.time.TOTIM, p.ibs.get(), p.str.get(), r.grid, p.time, p.flow, units);
  if (r.names.unit("LMT6") == 0) return;
  if (!p.lmt) beginLinkFile(r, p);
  const Lmt& lmt = *p.lmt;
  announceLink(lmt, p.time, units);
  GWF1LMT6FLOWS(lmt, *p.flowPackage, p.time, p.flow, units);
  writeWater(lmt, p.budget.water, r.grid, p.time, units);
}
