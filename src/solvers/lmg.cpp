#include "solvers/lmg.h"

void LMGAL(Units& units) {
  units.write(units.GLOBAL,
              "(/,1X,'LMG -- ALGEBRAIC MULTIGRID SOLUTION PACKAGE',/,"
              "' THE ALGEBRAIC MULTIGRID SOLVER IS NOT AVAILABLE IN THIS PROGRAM.',/,"
              "' CHOOSE ANOTHER SOLVER PACKAGE: SIP, DE4, SOR OR PCG.',/,' -- STOP EXECUTION (LMGAL)')"_f);
  units.forgetLastRead();  // no line that was read is at fault
  USTOP();
}
