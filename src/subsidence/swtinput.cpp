
/*
 * Reads the input of a subsidence package and builds a Swt from it. GWF1SWT1ALRP makes the object
 * and passes it through the readers, which share swt.IN and so must run in the order in which the
 * records stand in the input. What is read early steers what follows: the number of systems sizes
 * the list, the layer of a system picks the cells to check, and the options choose between arrays.
 * Input that cannot be used ends the run with a message in the listing.
 */
#include "subsidence/swt.h"
#include "subsidence/swtstress.h"
#include "util/arrays.h"
#include "util/words.h"

namespace {

// Serves messages without values. The callers go on without a return of their own, so USTOP must
// not come back.
[[noreturn]] void refuse(const Format& text, Units& units) {
  units.write(units.LIST, text);
  USTOP();
}

void checkProcesses(const Time& time, bool sensitivities, Units& units) {
  // Starts at 2 because the first period may be steady. With NPER 3 and SSFLAG 1, 0, 1 the run
  // stops at p = 3.
  for (int p = 2; p <= time.NPER; ++p)
    if (time.SSFLAG[p] != 0)
      refuse("(' SUBSIDENCE CANNOT BE USED IN SIMULATIONS IN WHICH STRESS PERIODS OTHER THAN THE ',/,"
             "1X,' FIRST ARE STEADY-STATE. SIMULATION ABORTED.')"_f, units);
  if (sensitivities)
    refuse("('0***ERROR*** THE SUB PACKAGE CANNOT BE USED WITH THE ',/,'SENSITIVITY PROCESS. SIMULATION ABORTED. ')"_f,
           units);
}

void readOptions(Swt& swt, Units& units) {
  const int IOUT = units.LIST;
  Words words(UREADCOMMENT(swt.IN, IOUT, units), swt.IN, IOUT, units);
  // The calls follow the order of the seven numbers in the input. THICKOPT and VOIDOPT need a
  // number above zero, PCSOPT and INDEXOPT one that is not zero: -1 leaves the first two off and
  // turns the others on.
  swt.SWCBUNIT = words.integer();
  swt.SWOCCOUNT = words.integer();
  const int NSYSTEMS = words.integer();
  swt.THICKOPT = words.integer() > 0;
  swt.VOIDOPT = words.integer() > 0;
  swt.PCSOPT = words.integer() != 0;
  swt.INDEXOPT = words.integer() != 0;

  const auto tell = [&](std::string_view text) { units.write(IOUT, "(A)"_f, text); };
  units.flowUnits.insert(swt.SWCBUNIT);
  if (swt.SWCBUNIT > 0) units.write(IOUT, "(' CELL-BY-CELL FLOW TERMS WILL BE SAVED ON UNIT',I3)"_f, swt.SWCBUNIT);
  if (swt.SWOCCOUNT > 0)
    units.write(IOUT, "(1X,I4,' OUTPUT CONTROL RECORDS FOR SUB-WT PACKAGE WILL BE READ.',/,"
                      "1X,I4,'OUTPUT CONTROL RECORDS FOR SWT PACKAGE WILL BE READ.')"_f, swt.SWOCCOUNT, swt.SWOCCOUNT);
  units.write(IOUT, "(/,'      NUMBER OF SYSTEMS OF INTERBEDS FOR WT SUBSIDENCE:',I3)"_f, NSYSTEMS);
  tell(swt.THICKOPT
           ? " THICKNESS OF INTERBEDS FOR SUB-WT PACKAGE WILL BE TREATED AS A FUNCTION OF SATURATED THICKNESS."
           : " THICKNESS OF INTERBEDS FOR SUB-WT PACKAGE WILL BE TREATED AS A CONSTANT.");
  tell(swt.VOIDOPT ? " VOID RATIO FOR SUB-WT PACKAGE WILL BE TREATED AS A VARIABLE."
                   : " VOID RATIO FOR SUB-WT PACKAGE WILL BE TREATED AS A CONSTANT.");
  if (swt.PCSOPT) {
    tell(" ARRAYS OF OFFSET VALUES WILL BE READ AND ADDED TO INITIAL");
    tell(" EFFECTIVE STRESS TO GET INITIAL PRECONSOLIDATION STRESS.");
  } else {
    tell(" ARRAYS OF PRECONSOLIDATION STRESS WILL BE READ.");
  }
  tell(swt.INDEXOPT ? " RECOMPRESSION AND COMPRESSION INDICIES WILL BE COMPUTED FROM"
                    : " RECOMPRESSION AND COMPRESSION INDICES WILL BE READ");
  tell(swt.INDEXOPT ? " INITIAL SPECIFIC STORAGE, VOID RATIO, AND EFFECTIVE STRESS." : " DIRECTLY INTO ARRAYS.");
  // Must come before the resize, as a negative count cast to size_t would become a huge one.
  if (NSYSTEMS < 1)
    refuse("(' NO LAYERS WITH INTERBED STORAGE WERE SPECIFIED IN INPUT.',/,' SIMULATION ABORTED.')"_f, units);
  swt.systems.resize(static_cast<std::size_t>(NSYSTEMS));
}

void readLayers(Swt& swt, const Grid& grid, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(/,' MODEL LAYER ASSIGNMENTS FOR EACH OF',I3,' SUB-WT SYSTEMS OF INTERBEDS:')"_f,
              static_cast<int>(swt.systems.size()));
  Words record(UREADCOMMENT(swt.IN, IOUT, units), swt.IN, IOUT, units);
  std::vector<int> layers;
  // The numbers go to the systems and to a list, which is printed before the check so that a wrong
  // layer can be seen in the listing. checkThickness finds its cells by these numbers, so they
  // have to lie in 1 to NLAY.
  for (Swt::System& s : swt.systems) layers.push_back(s.layer = record.integer());
  units.write(IOUT, "(1X,25I4)"_f, std::span<const int>(layers));
  for (int k : layers)
    if (k < 1 || k > grid.NLAY)
      refuse("(/,' IMPROPER LAYER ASSIGNMENT FOR SUB-WT SYSTEM OF INTERBEDS.',/,' ABORTING...')"_f, units);
  if (grid.NCBED > 0)
    refuse("(' SUB-WT CANNOT BE USED IN CONJUNCTION WITH QUASI-3D CONFINING UNITS.',/,' ABORTING...')"_f, units);
}

void checkThickness(const Swt& swt, const Grid& grid, const Flow& flow, Units& units) {
  for (const Swt::System& s : swt.systems)
    for (int n = grid.cell(1, 1, s.layer); n < grid.cell(1, 1, s.layer) + grid.plane(); ++n) {
      // Inactive cells may lack thickness. Among the others, the first whose top is not above its
      // bottom stops the run; equal elevations count as zero thickness.
      if (flow.IBOUND[n] <= 0 || grid.topOf(n) > grid.bottomOf(n)) continue;
      const Place at = grid.place(n);
      units.write(units.LIST, "(' STOPPING-- zero or negative layer thickness ',/,' found at (row, column, layer):',3I5,/,"
                              "'  Check layer elevation arrays in DIS input.')"_f, at.row, at.column, at.layer);
      USTOP();
    }
}

void readPrintControls(Swt& swt, Units& units) {
  Words record(UREADCOMMENT(swt.IN, units.LIST, units), swt.IN, units.LIST, units);
  // The record holds five pairs, flag then code, in the order of this list.
  for (Swt::Print* p : {&swt.center, &swt.geostatic, &swt.effective, &swt.preconsolidation, &swt.storage}) {
    p->flag = record.integer();
    p->code = record.integer();
  }
}

void readArrays(Swt& swt, const Grid& grid, Units& units) {
  const auto readInto = [&](std::span<Real> A, std::string_view LABEL, int layer) {
    UREAD2DREAL(A, LABEL, grid.NROW, grid.NCOL, layer, swt.IN, units.LIST, units);
  };
  const auto read = [&](std::vector<Real>& A, std::string_view LABEL, int layer) {
    A.resize(grid.plane());
    readInto(A, LABEL, layer);
  };
  read(swt.LOAD, "        GEOSTATIC STRESS", 1);
  read(swt.SGMOIST, "  MOIST SPECIFIC GRAVITY", 1);
  read(swt.SGSAT, "   SAT. SPECIFIC GRAVITY", 1);
  for (Swt::System& s : swt.systems) {
    read(s.THICK, " SILT AND CLAY THICKNESS", s.layer);
    // With INDEXOPT the input gives specific storages, and CR and CC hold those after reading
    // instead of indices. The number of arrays in the input stays the same.
    read(s.CR, swt.INDEXOPT ? "ELASTIC SPECIFIC STORAGE" : "     RECOMPRESSION INDEX", s.layer);
    read(s.CC, swt.INDEXOPT ? "INELAS. SPECIFIC STORAGE" : "       COMPRESSION INDEX", s.layer);
    read(s.VOID, "              VOID RATIO", s.layer);
    read(s.SYSCOMP, "     STARTING COMPACTION", s.layer);
    s.flow.resize(grid.plane());
  }
  // Gives these arrays their storage for the whole grid. The loop below needs it, because readInto
  // fills a layer in place and does not resize.
  for (Cells<Real>* A : {&swt.CENTERELEV, &swt.GEOSTRESS, &swt.EFFSTRESS, &swt.EFFSTRESSOLD, &swt.PCSTRESS,
                         &swt.PCSOFFSET, &swt.GEOSTRESS0, &swt.EFFSTRESS0, &swt.PCSTRESS0})
    *A = grid.cells<Real>();
  swt.known = grid.cells<char>();
  // Reads one array per model layer, also for layers without a system. PCSOPT decides whether it
  // is an offset or the stress itself; the other array stays as allocated.
  for (int k = 1; k <= grid.NLAY; ++k)
    readInto((swt.PCSOPT ? swt.PCSOFFSET : swt.PCSTRESS).layer(k), "     PRECONSOL.   STRESS", k);
}

// Two labels for each of 13 arrays, print format before unit, which makes the 26 given to
// ArrayOutputs below.
constexpr std::string_view labels[] = {
    "             SUBSIDENCE PRINT FORMAT IS NUMBER", "                 UNIT FOR SAVING SUBSIDENCE IS",
    "    COMPACTION BY LAYER PRINT FORMAT IS NUMBER", "        UNIT FOR SAVING COMPACTION BY LAYER IS",
    "   COMPACTION BY SYSTEM PRINT FORMAT IS NUMBER", "       UNIT FOR SAVING COMPACTION BY SYSTEM IS",
    "  VERTICAL DISPLACEMENT PRINT FORMAT IS NUMBER", "      UNIT FOR SAVING VERTICAL DISPLACEMENT IS",
    "PRECONSOLIDATION STRESS PRINT FORMAT IS NUMBER", "    UNIT FOR SAVING PRECONSOLIDATION STRESS IS",
    "CHANGE IN PRECON STRESS PRINT FORMAT IS NUMBER", " UNIT FOR SAVING CHANGE IN PRECONSOL STRESS IS",
    "       GEOSTATIC STRESS PRINT FORMAT IS NUMBER", "           UNIT FOR SAVING GEOSTATIC STRESS IS",
    "CHNGE IN GEOSTATIC STRS PRINT FORMAT IS NUMBER", " UNIT FOR SAVING CHANGE IN GEOSTATIC STRESS IS",
    "       EFFECTIVE STRESS PRINT FORMAT IS NUMBER", "           UNIT FOR SAVING EFFECTIVE STRESS IS",
    "  CHANGE IN EFF. STRESS PRINT FORMAT IS NUMBER", " UNIT FOR SAVING CHANGE IN EFFECTIVE STRESS IS",
    "             VOID RATIO PRINT FORMAT IS NUMBER", "                 UNIT FOR SAVING VOID RATIO IS",
    "              THICKNESS PRINT FORMAT IS NUMBER", "                  UNIT FOR SAVING THICKNESS IS",
    "       CENTER ELEVATION PRINT FORMAT IS NUMBER", "           UNIT FOR SAVING CENTER ELEVATION IS"};

}  // namespace

std::unique_ptr<Swt> GWF1SWT1ALRP(int IN, const Grid& grid, const Time& time, bool sensitivities, const Flow& flow,
                                  Units& units) {
  checkProcesses(time, sensitivities, units);
  auto swt = std::make_unique<Swt>();
  swt->IN = IN;
  readOptions(*swt, units);
  readLayers(*swt, grid, units);
  checkThickness(*swt, grid, flow, units);
  readPrintControls(*swt, units);
  readArrays(*swt, grid, units);
  // With a steady first period the stresses are not worked out here. Otherwise startStresses runs
  // at once, so readArrays must come before it.
  if (time.SSFLAG[1] != 0)
    units.write(units.LIST, "(' Calculated arrays for SUBWT will be printed after initial steady-state stress period.')"_f);
  else
    startStresses(*swt, "SUB-WT array at the start of the simulation:", grid, time, flow, units);

  swt->outputs = ArrayOutputs(time, 13, 26);
  if (swt->SWOCCOUNT <= 0) return swt;
  swt->outputs.readFormats(IN, labels, units);
  swt->outputs.readRecords(swt->SWOCCOUNT, IN, time, units);
  return swt;
}
