#include "driver/phases.h"
#include "flow/huf.h"
#include "subsidence/ibs.h"
#include "subsidence/sub.h"
#include "subsidence/swt.h"

void showResults(Run& r, const StepResult& result) {
  Pass& p = *r.pass;
  GWF1BAS6OT(result, p.basic, r.grid, p.time, p.flow, p.output, p.budget, r.units);
  if (p.ibs) GWF1IBS6OT(*p.ibs, r.grid, p.time, r.units);
  if (p.sub) GWF1SUB1OT(*p.sub, r.grid, p.time, r.units);
  if (p.swt) GWF1SWT1OT(*p.swt, r.grid, p.time, r.units);
  if (!result.converged || !result.equationPresent) return;
  if (const Huf* huf = hufOf(*p.flowPackage))
    GWF1HUF2OT(*huf, {p.output.HEADPRFMT, p.output.CHEDFM}, p.time, p.flow, p.budget, r.units);
}
