/*
 * Reads the first part of the transport input: the name file, the main input up to the particle
 * limits or the ELLAM parts, and the first records of the option files. QSL1BASDF builds the Qsl
 * object step by step, and the order is fixed, both by the records in the files and because later
 * steps use the method, the subgrid and the decay rate found by earlier ones. At the end it notes
 * how far each marked file was read, and QSL1REWIND uses these marks to start another pass from
 * the same place. Illegal input stops the run with a message.
 */
#include "transport/input/define.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "transport/input/namefile.h"
#include "transport/reactions/age.h"
#include "transport/reactions/dk.h"
#include "transport/reactions/dp.h"
#include "transport/reports/mnwo.h"
#include "transport/reports/observedparticles.h"
#include "transport/reports/wells.h"
#include "transport/sources/packages.h"
#include "transport/weighted/input.h"
#include "transport/weighted/seeding.h"

namespace {

[[noreturn]] void illegalSubgrid(std::string_view direction) {
  USTOP(" ILLEGAL QSL SUBGRID (" + std::string(direction) + ")");
}

// Needs the method in qsl.options already, for the text about uniform widths. The input gives
// layers first, then rows, then columns, each as first and last number in the flow grid.
Subgrid readSubgrid(const Qsl& qsl, const Grid& grid, Units& units) {
  const int IOUT = units.IOUTQSL;
  Place first{}, last{};
  units.readFree(qsl.files.INQSLBAS, first.layer, last.layer, first.row, last.row, first.column, last.column);
  // One layer, row or column is enough: 3 to 3 is legal, 3 to 2 is not.
  const auto isLegal = [](int from, int to, int size) { return from >= 1 && to >= from && to <= size; };
  if (!isLegal(first.layer, last.layer, grid.NLAY)) illegalSubgrid("LAYER");
  if (!isLegal(first.row, last.row, grid.NROW)) illegalSubgrid("ROW");
  if (!isLegal(first.column, last.column, grid.NCOL)) illegalSubgrid("COLUMN");

  const Subgrid s(first, last, grid);
  units.write(IOUT, "(5X,' MAPPING OF SOLUTE-TRANSPORT SUBGRID IN FLOW GRID:',/,"
                    "' FIRST LAYER FOR SOLUTE TRANSPORT =',I4,5X,' LAST LAYER FOR SOLUTE TRANSPORT  =',I4,/,"
                    "' FIRST ROW FOR SOLUTE TRANSPORT   =',I4,5X,' LAST ROW FOR SOLUTE TRANSPORT    =',I4,/,"
                    "' FIRST COLUMN FOR SOLUTE TRANSPORT=',I4,5X,' LAST COLUMN FOR SOLUTE TRANSPORT =',I4)"_f,
              s.SGLAY1, s.SGLAY2, s.SGROW1, s.SGROW2, s.SGCOL1, s.SGCOL2);
  if (qsl.options.particles())
    units.write(IOUT, "(/,1X,'UNIFORM DELCOL AND DELROW IN SUBGRID FOR SOLUTE ','TRANSPORT')"_f);
  else
    units.write(IOUT, "(/,1X,'NONUNIFORM DELCOL AND DELROW ALLOWED ','IN SUBGRID FOR SOLUTE ','TRANSPORT')"_f);
  units.write(IOUT, "(/,1X,'NO. OF LAYERS = ',I4,'   NO. OF ROWS = ',I4,'   NO. OF COLUMNS = ',I4)"_f, s.NSLAY,
              s.NSROW, s.NSCOL);
  return s;
}

void readDispersion(const QslFiles& files, TransportOptions& options, Units& units) {
  const int IOUT = units.IOUTQSL;
  int NODISP = 0;
  units.readFree(files.INQSLBAS, NODISP, options.DECAY, options.DIFFUS);
  // Any number but 1 leaves dispersion on.
  options.NODISP = NODISP == 1;
  if (options.NODISP && options.QSLMETHOD() == 2) {
    units.writeFree(IOUT, "***ERROR***  NODISP MUST = 0 FOR QSL MOC IMPLICIT SOLVER");
    USTOP();
  }
  if (options.NODISP) units.write(IOUT, "(' NO SOLUTE DISPERSION')"_f);

  if (options.DECAY != 0) {
    units.write(IOUT, "(' SOLUTE DECAY RATE (1/T), DECAY=',1P,G11.5)"_f, options.DECAY);
    // The numerator is the natural logarithm of 2: a decay rate of 0.1 gives a half-life of 6.93.
    units.write(IOUT, "(' DECAY HALF LIFE (T), THALF=',1P,G11.5)"_f, 0.6931471 / options.DECAY);
    if (files.has("DK")) units.write(IOUT, "('  DK PACKAGE ACTIVE, DECAY MAY BE RESET BELOW')"_f);
  } else {
    units.write(IOUT, "(' NO SOLUTE DECAY')"_f);
  }
  if (options.DIFFUS > 0) {
    units.write(IOUT, "(' MOLECULAR DIFFUSION CONSTANT, DIFFUS=',1P,G11.5)"_f, options.DIFFUS);
  } else {
    // A negative constant counts as no diffusion.
    options.DIFFUS = 0;
    units.write(IOUT, "(' NO MOLECULAR DIFFUSION')"_f);
  }
}

void readParticleLimits(const Qsl& qsl, TransportOptions& options, Units& units) {
  const int IOUT = units.IOUTQSL, SGDIM = qsl.subgrid.NSDIM();
  int& NPTPND = options.NPTPND;
  units.readFree(qsl.files.INQSLBAS, options.NPMAX, NPTPND);
  // Multiplied as double, since the product of two int values could overflow before it is checked.
  // A negative NPTPND counts by its size.
  const double all = double{1} * qsl.subgrid.nodes() * std::abs(double{1} * NPTPND);  // in every cell
  constexpr int most = std::numeric_limits<int>::max();
  // Leaves room for twice the particles at the start, so `all` is at most 1073741823 and its
  // conversion to int below can't overflow.
  if (2 * all > most) {
    units.write(IOUT, "(/,' ***ERROR*** TOO MANY PARTICLES: NPTPND =',I11,' IN EACH OF',I11,' CELLS')"_f, NPTPND,
                qsl.subgrid.nodes());
    USTOP();
  }
  if (options.NPMAX == 0) options.NPMAX = roomForParticles(all, qsl.subgrid.nodes(), options);
  // One for every 25 particles at the start, but at least 500: 20000 particles give 800, and up to
  // 12500 the minimum holds.
  options.MXVACANT = std::max(500, static_cast<int>(all) / 25);
  units.write(IOUT, "(' MAXIMUM NUMBER OF PARTICLES (NPMAX) = ',I8)"_f, options.NPMAX);

  const auto isOneOf = [&](std::initializer_list<int> numbers) { return std::ranges::count(numbers, NPTPND) > 0; };
  // Negative numbers and 1 pass in any subgrid. Others must fit its dimensions, so 4 is right in
  // one or two of them but not in three, and 0 is refused.
  if (NPTPND < 0 || NPTPND == 1) return;
  if (SGDIM == 1 ? isOneOf({2, 3, 4}) : SGDIM == 2 ? isOneOf({4, 9, 16}) : isOneOf({8, 27})) return;
  units.write(IOUT, "(' ***ERROR*** NPTPND NOT CONSISTENT WITH SUBGRID ','DIMENSIONS OR DEFAULT VALUES')"_f);
  USTOP();
}

// ELLAM divides cells and moves into parts, whose numbers are powers of 2.
void readParts(const Qsl& qsl, TransportOptions& options, Units& units) {
  const int IOUT = units.IOUTQSL;
  int NSCEXP = 0, NSREXP = 0, NSLEXP = 0, NTEXP = 0;
  units.readFree(qsl.files.INQSLBAS, NSCEXP, NSREXP, NSLEXP, NTEXP);
  units.writeFree(IOUT);
  units.writeFree(IOUT, "ELLAM INPUT PARAMETERS:");
  units.write(IOUT, "('  NSCEXP, NSREXP, NSLEXP, NTEXP ',/,I7,2I8,I7)"_f, NSCEXP, NSREXP, NSLEXP, NTEXP);
  constexpr int most = 12, mostOfCell = 18;
  // Checked before the shifts below, which would overflow with large exponents. Exponents of 0 or
  // less don't lower the sum: 12, 6 and -5 add up to 18 and pass, 12, 7 and -5 don't.
  if (std::max({NSCEXP, NSREXP, NSLEXP, NTEXP}) > most ||
      std::max(NSCEXP, 0) + std::max(NSREXP, 0) + std::max(NSLEXP, 0) > mostOfCell) {
    units.write(IOUT, "(/,' ***ERROR*** EXPONENTS CAN BE',I3,' AT THE MOST, THE SUM OF THE FIRST THREE',I3)"_f, most,
                mostOfCell);
    USTOP();
  }
  // An exponent of 3 gives 8 parts. One of 0 or less asks for the default, 2 parts along an axis
  // with a single cell and 4 otherwise. NT passes 0 cells and so gets 4.
  const auto parts = [](int exponent, int cells) { return exponent > 0 ? 1 << exponent : cells == 1 ? 2 : 4; };
  options.NSC = parts(NSCEXP, qsl.subgrid.NSCOL);
  options.NSR = parts(NSREXP, qsl.subgrid.NSROW);
  options.NSL = parts(NSLEXP, qsl.subgrid.NSLAY);
  options.NT = parts(NTEXP, 0);
  options.refinesTime = NTEXP <= 0;
  units.write(IOUT, "('  NSC, NSR, NSL,  NT (CALCULATED)',/,4I5,/)"_f, options.NSC, options.NSR, options.NSL,
              options.NT);
}

// The first stress period of transport.
void QSL1SSTRDF(const QslFiles& files, const Time& time, TransportOptions& options, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.writeFree(IOUT);
  if (files.has("SSTR")) {
    units.writeFree(IOUT, "SSTR PACKAGE ACTIVATED ");
    units.readFree(files.unit("SSTR"), options.IPERQSL);
    units.writeFree(IOUT, "FIRST STRESS PERIOD FOR TRANSPORT (IPERQSL) =", options.IPERQSL);
    if (options.IPERQSL < 1 || options.IPERQSL > time.NPER) {
      units.warn(IOUT, "('THERE IS NO SUCH STRESS PERIOD: SOLUTE WILL NOT MOVE')"_f);
      // One past the last period, a number the run doesn't reach.
      options.IPERQSL = time.NPER + 1;
    }
  }
  units.writeFree(IOUT);
}

// Comes after readDispersion, because QSL1DKDF is given the decay rate read there.
void readOptionFiles(Qsl& qsl, const Time& time, Units& units) {
  const QslFiles& files = qsl.files;
  TransportOptions& options = qsl.options;
  if (files.has("AGE")) QSL1AGEDF(files.unit("AGE"), options, units);
  if (files.has("DP")) qsl.dp = QSL1DP6DF(files.unit("DP"), units);
  if (files.has("DK")) qsl.dk = QSL1DKDF(files.unit("DK"), options.DECAY, units);
  if (files.has("VBAL")) {
    units.writeFree(units.IOUTQSL);
    units.writeFree(units.IOUTQSL, "VBAL PACKAGE");
    if (options.PTWTFLAG()) QSL1VBALRP(qsl, units);
    else units.writeFree(units.IOUTQSL, "***WARNING*** VBAL PACKAGE IS NOT BEING READ  "
                                        "BECAUSE IT IS ONLY USED WITH THE MOCWT OR MOCWTI OPTIONS.");
  }
  QSL1BFLXDF(files, options, units);
  QSL1SSTRDF(files, time, options, units);
  if (files.has("OBS")) QSL1OBSDF(files.unit("OBS"), options, units);
  if (files.has("PTOB")) QSL1PTOBDF(files.unit("PTOB"), options, units);
  if (files.has("MNWO")) QSL1MNWODF(files.unit("MNWO"), options, units);
}

}  // namespace

int roomForParticles(double atStart, int cells, const TransportOptions& options) {
  // Computed as double and cut off at the largest int. With 100 cells and 900 particles at the
  // start, weighted particles get 22500 + 10000 = 32500, others 3600.
  constexpr double most = std::numeric_limits<int>::max();
  return static_cast<int>(std::min(options.PTWTFLAG() ? 25 * atStart + 100.0 * cells : 4 * atStart, most));
}

std::unique_ptr<Qsl> QSL1BASDF(int IN, const std::vector<std::string_view>& waterTypes, const Grid& grid, const Time& time,
                               Units& units) {
  // Has a name so that it lasts until the function returns; a nameless object would be gone before
  // the first read.
  const ReadingPhase reading(units);
  auto qsl = std::make_unique<Qsl>();
  QslFiles& files = qsl->files;
  TransportOptions& options = qsl->options;
  options.waterTypes = waterTypes;
  // Must come first: it opens the files and sets the method, on which particles() and PTWTFLAG()
  // below depend.
  QSL1NAMDF(IN, files, options.method, units);
  units.write(units.GLOBAL, "(' ',//,14X,'AQUILEX-2000',/,'       Solute-Transport Process (QSL)',/,"
                            "'         QSL (Version 1.10) 8/2/2017',///,' QSL BASIC INPUT READ FROM UNIT',I4)"_f,
              files.INQSLBAS);
  units.write(units.IOUTQSL, "(' ',//,' QSL BASIC INPUT READ FROM UNIT',I4)"_f, files.INQSLBAS);
  units.write(units.GLOBAL, "(' QSL OUTPUT ON FILE UNIT ',I3,/)"_f, units.IOUTQSL);

  for (std::string& title : options.QSLTITLE) title = units.readLine(files.INQSLBAS, 80);
  units.write(units.IOUTQSL, "(1X,/,1X,A)"_f, options.QSLTITLE[0]);
  units.write(units.IOUTQSL, "(1X,A,/)"_f, options.QSLTITLE[1]);
  qsl->subgrid = readSubgrid(*qsl, grid, units);
  readDispersion(files, options, units);
  if (!options.particles()) readParts(*qsl, options, units);
  else if (!files.has("IPDL") && !files.has("IPDA")) readParticleLimits(*qsl, options, units);
  readOptionFiles(*qsl, time, units);
  if (options.PTWTFLAG()) readDensities(grid, *qsl, units);
  // Only now have all readers of this phase gone through their files, so the line numbers are
  // those where the next phase goes on.
  for (QslFiles::Mark& mark : files.marks) mark.line = units.line(mark.unit);
  return qsl;
}

// Reads each file again from its start and drops as many lines as were marked: after a mark of 7
// the next read gets the eighth line. The marks stay as they are, so this can be repeated.
void QSL1REWIND(const QslFiles& files, Units& units) {
  std::string line;
  for (const QslFiles::Mark& mark : files.marks) {
    units.rewind(mark.unit);
    for (int n = 0; n < mark.line; ++n) units.tryReadLine(mark.unit, line);
  }
}
