#include "driver/phases.h"
#include "flow/huf.h"

void showResults(Run& r, const StepResult& result) {
  Pass& p = *r.pass;
  GWF1BAS6OT(result, p.basic, r.grid, p.time, p.flow, p.output, p.budget, r.units);
  if (!result.converged || !result.equationPresent) return;
  if (r.huf) GWF1HUF2OT(*r.huf, {p.output.HEADPRFMT, p.output.CHEDFM}, p.time, p.flow, p.budget, r.units);
}
