#include "surface/lak.h"

#include "util/words.h"

namespace {

// The record that says how the stage is found. Models with a steady-state period always have all of it.
void readStageSolution(Lak& lak, bool allTransient, Units& units) {
  const bool FREE = lak.FREEFLAG;
  if (allTransient) units.readEither(FREE, lak.IN, "(F10.2)"_f, lak.THETA);
  else units.readEither(FREE, lak.IN, "(F10.2,I10,F10.2)"_f, lak.THETA, lak.NSSITR, lak.SSCNCR);
  if (lak.THETA < 0) {
    units.backspace(lak.IN);
    units.readEither(FREE, lak.IN, "(F10.2,I10,2F10.2)"_f, lak.THETA, lak.NSSITR, lak.SSCNCR, lak.SURFDEPTH);
    lak.THETA = -lak.THETA;
  } else if (lak.NSSITR == 0) {
    lak.NSSITR = 100;
    lak.SSCNCR = 0.0001;
  }
  lak.THETA = std::min(std::max<Real>(lak.THETA, 0.5), Real{1});
}

void announce(const Lak& lak, bool allTransient, long MXLKND, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,'SPACE ALLOCATION FOR',I7,' GRID CELL FACES ADJACENT TO LAKES')"_f, MXLKND);
  units.write(IOUT, "(1X,'MAXIMUM NUMBER OF LAKES IS',I3,' FOR THIS SIMULATION')"_f, lak.NLAKES);
  units.flowUnits.insert(lak.CBUNIT);
  if (lak.CBUNIT > 0) units.write(IOUT, "(1X,'CELL-BY-CELL FLOWS WILL BE RECORDED ON UNIT',I5)"_f, lak.CBUNIT);
  else units.write(IOUT, "(1X,'CELL-BY-CELL SEEPAGES WILL NOT BE PRINTED OR SAVED')"_f);
  if (!allTransient) {
    units.write(IOUT,
                "(/,/,1X,'NEWTON ITERATION METHOD FOR COMPUTING LAKE STAGE DURING STEADY-STATE STRESS PERIODS HAS BEEN "
                "MODIFIED:',/,1X,'SPECIFIED THETA OF ',F6.3,' WILL BE AUTOMATICALLY CHANGED TO 1.0 FOR ALL STEADY STATE "
                "STRESS PERIODS.',/,1X,'MAXIMUM NUMBER OF STEADY-STATE ITERATIONS (NSSITR) = ',I5,/,"
                "1X,'CLOSURE CRITERIA FOR STEADY-STATE LAKE STAGE (SSCNCR) = ',1PE12.6,1X,"
                "'MAGNITUDE OF LAKEBED UNDULATIONS (SURFDEPTH) = ',1PE12.6,/,/)"_f,
                lak.THETA, lak.NSSITR, lak.SSCNCR, lak.SURFDEPTH);
    return;
  }
  units.write(IOUT,
              "(/,1X,'THETA = ',F6.3,/,"
              "1X,'THETA IS THE TIME WEIGHTING FACTOR FOR COMPUTING LAKE STAGE DURING TRANSIENT AQUILEX TIME STEPS AND "
              "ITS DEFINITION HAS BEEN MODIFIED.',/,"
              "1X,'THETA CANNOT BE LESS THAN 0.5 NOR GREATER THAN 1.0 AND VALUES OUTSIDE THIS RANGE ARE AUTOMATICALLY "
              "RESET TO 0.5 AND 1.0, RESPECTIVELY.',/,"
              "1X,'A THETA OF 0.5 REPRESENTS THE AVERAGE LAKE STAGE DURING A TIME STEP.',/,"
              "1X,'A THETA OF 1.0 REPRESENTS THE LAKE STAGE AT THE END OF THE TIME STEP.',/,/)"_f,
              lak.THETA);
  units.write(IOUT,
              "(/,/,1X,'LAKE PACKAGE HAS BEEN MODIFIED TO ITERATIVELY SOLVE FOR LAKE STAGE DURING TRANSIENT STRESS "
              "PERIODS:',/,1X,'MAXIMUM NUMBER OF ITERATIONS (NSSITR) = ',I5,/,"
              "1X,'CLOSURE CRITERIA FOR LAKE STAGE (SSCNCR) = ',1PE12.6,/,"
              "1X,'MAGNITUDE OF SURFACE UNDULATIONS OF LAKE BED (SURFDEPTH) = ',1PE12.6,/,"
              "1X,'DEFAULT VALUES FOR TRANSIENT ONLY SIMULATIONS ARE: NSSITR = 100, SSCNCR = 0.0001, AND SURFDEPTH = "
              "1.0',/,1X,'VALUES OTHER THAN DEFAULT CAN BE READ BY SPECIFYING A THETA LESS THAN ZERO THEN ADDING NSSITR "
              "AND SSCNCR PER ORIGINAL INSTRUCTIONS AND SURFDEPTH TO APPROXIMATE UNDULATIONS IN THE LAKEBED',/,"
              "1X,'NEGATIVE THETA MUST BE LESS THAN ZERO BUT NOT MORE THAN ONE. THETA IS CONVERTED TO A POSITIVE "
              "VALUE.',/,1X,'MINIMUM AND MAXIMUM LAKE STAGES FOR TRANSIENT SIMULATIONS ARE SET TO BOTTOM AND TOP "
              "ELEVATIONS USED TO COMPUTE LAKE VOLUME, RESPECTIVELY.',/,/)"_f,
              lak.NSSITR, lak.SSCNCR, lak.SURFDEPTH);
}

void countSpace(const Lak& lak, long MXLKND, const Grid& grid, Space& space, Units& units) {
  const long lakes = lak.NLAKES, nodes = grid.nodes(), table = 151;
  const long solutes = lak.solute ? 5 * lakes : 0;
  const long RX = nodes + 3 * MXLKND + lakes * (2 * table + 24) + Space::elements(lakes, lakes) + solutes;
  const long RZ = 9 * lakes, IR = nodes + 5 * MXLKND + lakes + Space::elements(lakes, lakes);
  space.RX += RX;
  space.RZ += RZ;
  space.IR += IR;
  units.write(units.LIST, "(1X,I10,' ELEMENTS IN RX ARRAY ARE USED BY LAK')"_f, RX);
  units.write(units.LIST, "(1X,I10,' ELEMENTS IN RZ ARRAY ARE USED BY LAK')"_f, RZ);
  units.write(units.LIST, "(1X,I10,' ELEMENTS IN IR ARRAY ARE USED BY LAK')"_f, IR);
}

}  // namespace

std::unique_ptr<Lak> GWF1LAK3ALP(int IN, bool FREEFLAG, bool solute, const Grid& grid, const Time& time, Space& space,
                                 Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,/,1X,'LAK3 -- LAKE PACKAGE, VERSION 3.02, 3/15/2009 INPUT READ FROM UNIT',I3)"_f, IN);
  auto lak = std::make_unique<Lak>();
  lak->IN = IN;
  lak->FREEFLAG = FREEFLAG;
  lak->solute = solute;
  lak->SURFDEPTH = 1;
  readIntegers({&lak->NLAKES, &lak->CBUNIT}, UREADCOMMENT(IN, IOUT, units), FREEFLAG, IN, IOUT, units);
  const bool allTransient = time.SIMTYPE() == 1;
  readStageSolution(*lak, allTransient, units);
  if (lak->NLAKES <= 0) {
    units.write(IOUT, "(1X,' NUMBER OF LAKES=0,  SO LAKE PACKAGE IS BEING TURNED OFF')"_f);
    return nullptr;
  }
  const long MXLKND = grid.nodes() / 2;
  announce(*lak, allTransient, MXLKND, units);
  countSpace(*lak, MXLKND, grid, space, units);
  return lak;
}

void SGWF1LAK3FLAG(const Lak& lak, ArealPackage& package, const Grid& grid) {
  if (package.OPTION != 3) return;
  package.underLake.assign(grid.plane(), false);
  for (const Lak::Interface& f : lak.interfaces)
    if (f.isBed() && lak.lakes[f.lake].LAKSTGOLD > f.bottom) package.underLake[f.cell % grid.plane()] = true;
}
