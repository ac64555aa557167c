#include "driver/phases.h"
#include "links/hyd.h"
#include "links/lmt.h"
#include "stress/drn.h"
#include "stress/drt.h"
#include "stress/ets.h"
#include "stress/evt.h"
#include "stress/fhb.h"
#include "stress/ghb.h"
#include "stress/rch.h"
#include "stress/res.h"
#include "stress/riv.h"
#include "stress/str.h"
#include "stress/wel.h"
#include "subsidence/ibs.h"
#include "wells/mnw1.h"

namespace {

void beginLinkFile(Run& r, Pass& p) {
  const auto unit = [&](FileType type) { return r.names.unit(type); };
  const Lmt::Packages packages{unit("WEL"), unit("DRN"), unit("RCH"), unit("EVT"), unit("RIV"), unit("GHB"), unit("STR"),
                               unit("RES"), unit("FHB"), unit("DRT"), unit("ETS"), unit("IBS"), unit("LAK"), unit("MNW1")};
  p.lmt = std::make_unique<Lmt>(GWF1LMT6RP(unit("LMT6"), packages, p.ITERP == 1, p.time, p.flow, r.units));
  for (const char* type : {"LAK", "IBS", "SUB", "SWT", "SFR", "BRQ", "MNW2"})
    if (r.names.IUNIT[rowOf(type)] > 0)
      r.units.warn(r.units.LIST, "('THE LINK-TRANSPORT FILE HAS NOTHING OF THE WATER THAT ',A,' BRINGS AND TAKES')"_f, type);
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
  if (p.wel) GWF1LMT6WEL(lmt, *p.wel, r.grid, p.time, units);
  if (p.drn) GWF1LMT6DRN(lmt, *p.drn, r.grid, p.time, units);
  if (p.rch) GWF1LMT6RCH(lmt, *p.rch, r.grid, p.time, units);
  if (p.evt) GWF1LMT6EVT(lmt, *p.evt, r.grid, p.time, units);
  if (p.ets) GWF1LMT6ETS(lmt, *p.ets, r.grid, p.time, units);
  if (p.riv) GWF1LMT6RIV(lmt, *p.riv, r.grid, p.time, units);
  if (p.str && !lmt.LINKHEADER) GWF1LMT6STR(lmt, *p.str, r.grid, p.time, units);
  if (p.ghb) GWF1LMT6GHB(lmt, *p.ghb, r.grid, p.time, units);
  if (p.str && lmt.LINKHEADER) GWF1LMT6STR(lmt, *p.str, r.grid, p.time, units);
  if (p.res) GWF1LMT6RES(lmt, *p.res, r.grid, p.time, units);
  if (p.fhb) GWF1LMT6FHB(lmt, *p.fhb, r.grid, p.time, units);
  if (p.mnw1) GWF1LMT6MNW(lmt, *p.mnw1, r.grid, p.time, p.flow, units);
  if (p.drt) GWF1LMT6DRT(lmt, *p.drt, r.grid, p.time, units);
}
