#include "sen/pes.h"

#include <algorithm>
#include <array>

#include "util/words.h"

namespace {

[[noreturn]] void refuse(std::string_view error, Units& units) {
  units.write(units.GLOBAL, "(/,1X,'ERROR: ',A,' -- STOP EXECUTION (PES1BAS6AL)')"_f, error);
  USTOP();
}

// Returns whether a single iteration was asked for, by a MAX-ITER of 0.
bool readIterations(Pes& pes, Words record, Units& units) {
  const int IOUT = units.GLOBAL;
  pes.MAXITER = record.integer();
  pes.MAXCHANGE = record.real();
  pes.TOL = record.real();
  pes.SOSC = record.real();
  units.write(IOUT,
              "(/,' MAXIMUM NUMBER OF PARAMETER-ESTIMATION ITERATIONS (MAX-ITER)  = ',I5,/,"
              "' MAXIMUM PARAMETER CORRECTION (MAX-CHANGE) ------------------- = ',G11.5,/,"
              "' CLOSURE CRITERION (TOL) ------------------------------------- = ',G11.5,/,"
              "' SUM OF SQUARES CLOSURE CRITERION (SOSC) --------------------- = ',G11.5)"_f,
              pes.MAXITER, pes.MAXCHANGE, pes.TOL, pes.SOSC);
  if (pes.MAXITER < 0) refuse("MAX-ITER IS LESS THAN ZERO", units);
  if (pes.MAXITER > 0 && pes.MAXCHANGE <= 0) refuse("MAX-CHANGE MUST BE > 0", units);
  if (pes.MAXITER > 0) return false;
  pes.MAXITER = 1;
  pes.MAXCHANGE = 1e-6;
  pes.TOL = 1e35;
  units.write(IOUT,
              "(/,1X,'MAX-ITER SPECIFIED AS ZERO -- MAX-CHANGE HAS BEEN SET TO ',1P,G8.1,' AND TOL HAS',/,"
              "' BEEN SET TO ',G8.1,' TO FORCE CONVERGENCE IN ONE PARAMETER-ESTIMATION ITERATION')"_f,
              pes.MAXCHANGE, pes.TOL);
  return true;
}

void readMethod(Pes& pes, Words record, bool oneIteration, Units& units) {
  const int IOUT = units.GLOBAL;
  for (int* setting : {&pes.IBEFLG, &pes.IYCFLG, &pes.IOSTAR, &pes.NOPT, &pes.NFIT}) *setting = record.integer();
  for (double* setting : {&pes.SOSR, &pes.RMAR, &pes.RMARM}) *setting = record.real();
  pes.IAP = record.integer();
  units.write(IOUT,
              "(/,' FLAG TO GENERATE INPUT NEEDED BY NOLIN-2000 (IBEFLG) -------- = ',I5,/,"
              "' FLAG TO GENERATE INPUT NEEDED BY LIMRA-2000 (IYCFLG) -------- = ',I5,/,"
              "' OMIT PRINTING TO SCREEN (IF = 1) (IOSTAR) ------------------- = ',I5,/,"
              "' ADJUST GAUSS-NEWTON MATRIX WITH NEWTON UPDATES (IF = 1)(NOPT) = ',I5,/,"
              "' NUMBER OF FLETCHER-REEVES ITERATIONS (NFIT) ----------------- = ',I5)"_f,
              pes.IBEFLG, pes.IYCFLG, pes.IOSTAR, pes.NOPT, pes.NFIT);
  units.write(IOUT,
              "(' CRITERION FOR ADDING MATRIX R (SOSR) ------------------------ = ',G11.5,/,"
              "' VALUE USED TO INCREMENT MARQUARDT PARAMETER (RMAR) ---------- = ',G11.5,/,"
              "' MARQUARDT PARAMETER MULTIPLIER (RMARM) ---------------------- = ',G11.5,/,"
              "' APPLY MAX-CHANGE IN REGRESSION SPACE (IF = 1) (IAP) --------- = ',I5)"_f,
              pes.SOSR, pes.RMAR, pes.RMARM, pes.IAP);
  if (pes.IBEFLG < 0 || pes.IBEFLG > 2) refuse("IBEFLG MUST BE 0, 1, OR 2", units);
  if (pes.IYCFLG < -1 || pes.IYCFLG > 2) refuse("IYCFLG MUST BE -1, 0, 1, OR 2", units);
  if (pes.IYCFLG > 0 && !oneIteration) refuse("MAX-ITER MUST BE SET TO 0 WHEN IYCFLG > 0", units);
  if (pes.RMAR <= 0) {
    pes.RMAR = 0.001;
    units.write(IOUT, "(/,1X,'*** RMAR MUST BE > 0.  IT HAS BEEN SET TO',F6.3)"_f, pes.RMAR);
  }
  if (pes.RMARM <= 1)
    units.warn(IOUT, "('RMARM IS NOT ABOVE 1: THE MARQUARDT PARAMETER MAY END BEFORE IT HELPS. USE 1.5')"_f);
  if (pes.IAP != 0 && pes.IAP != 1) refuse("IAP MUST BE 0 OR 1", units);
}

void readOutput(Pes& pes, Words record, Units& units) {
  for (int* setting : {&pes.IPRCOV, &pes.IPRINT, &pes.LPRINT}) *setting = record.integer();
  units.write(units.GLOBAL,
              "(' FORMAT CODE FOR COVARIANCE AND CORRELATION MATRICES (IPRCOV)  = ',I5,/,"
              "' PRINT PARAMETER-ESTIMATION STATISTICS',/,"
              "'     EACH ITERATION (IF > 0)  (IPRINT) ----------------------- = ',I5,/,"
              "' PRINT EIGENVALUES AND EIGENVECTORS OF',/,"
              "'     COVARIANCE MATRIX (IF > 0)  (LPRINT) -------------------- = ',I5)"_f,
              pes.IPRCOV, pes.IPRINT, pes.LPRINT);
}

void readEnd(Pes& pes, Words record, Units& units) {
  pes.CSA = record.real();
  pes.FCONV = record.real();
  pes.LASTX = record.integer();
  units.write(units.GLOBAL,
              "(' SEARCH DIRECTION ADJUSTMENT PARAMETER (CSA) ----------------- = ',G11.5,/,"
              "' MODIFY CONVERGENCE CRITERIA (IF > 0) (FCONV) ---------------- = ',G11.5,/,"
              "' CALCULATE SENSITIVITIES USING FINAL',/,"
              "'     PARAMETER ESTIMATES (IF > 0) (LASTX) -------------------- = ',I5)"_f,
              pes.CSA, pes.FCONV, pes.LASTX);
}

void readCounts(Pes& pes, Words record, Units& units) {
  for (int* count : {&pes.NPNG, &pes.IPR, &pes.MPR}) *count = record.integer();
  units.write(units.GLOBAL,
              "(' NUMBER OF USUALLY POS. PARAMETERS THAT MAY BE NEGATIVE (NPNG) = ',I5,/,"
              "' NUMBER OF PARAMETERS WITH CORRELATED PRIOR INFORMATION (IPR)  = ',I5,/,"
              "' NUMBER OF PRIOR-INFORMATION EQUATIONS (MPR) ----------------- = ',I5)"_f,
              pes.NPNG, pes.IPR, pes.MPR);
}

// The sets of parameter values that an earlier run has written are simulated, nothing else.
void prepareReplay(Pes& pes, Units& units) {
  pes.IPES = false;
  pes.MAXITER = 1;
  pes.LASTX = pes.IOSTAR = pes.IPRINT = pes.LPRINT = 0;
  pes.IYCFLG = -1;
  units.write(units.GLOBAL,
              "(/,' SEN AND PES PROCESSES ARE DEACTIVATED BECAUSE IBEFLG = 2 -- SECOND INPUT',/,"
              "' FILE FOR NOLIN-2000 WILL BE GENERATED')"_f);
}

void countSpace(const Pes& pes, int NPLIST, Space& space, Units& units) {
  const long iterations = pes.MAXITER + 1L, n = NPLIST, MPR = std::max(pes.MPR, 1), IPR = std::max(pes.IPR, 1);
  const long X = Space::elements(n + 2, MPR) + Space::elements(IPR, 2 * IPR + 1) + Space::elements(iterations, n + 5) +
                 Space::elements(n, n + 9);
  const long Z = Space::elements(n, 2 * n + 6) + iterations, IX = iterations + std::max(pes.NPNG, 1) + MPR + 2 * IPR;
  space.X += X;
  space.Z += Z;
  space.IX += IX;
  units.write(units.GLOBAL,
              "(/,1X,I10,' ELEMENTS IN X ARRAY ARE USED FOR PARAMETER ESTIMATION',/,"
              "1X,I10,' ELEMENTS IN Z ARRAY ARE USED FOR PARAMETER ESTIMATION',/,"
              "1X,I10,' ELEMENTS IN IX ARRAY ARE USED FOR PARAMETER ESTIMATION')"_f,
              X, Z, IX);
}

}  // namespace

int SPES1BAS6DEFAULTS(int IN, Units& units) {
  if (IN == 0) return 0;
  const ReadingPhase reading(units);
  const int MAXITER = Words(UREADCOMMENT(IN, 0, units), IN, units.GLOBAL, units).integer();
  units.rewind(IN);
  return MAXITER;
}

std::unique_ptr<Pes> PES1BAS6AL(int IN, int NPLIST, Space& space, Units& units) {
  const int IOUT = units.GLOBAL;
  auto pes = std::make_unique<Pes>();
  pes->IN = IN;
  units.write(IOUT,
              "(/,' PES1BAS6 -- PARAMETER-ESTIMATION PROCESS, VERSION 1.0, 07/22/99',/,' INPUT READ FROM UNIT ',I4)"_f,
              IN);
  const bool oneIteration = readIterations(*pes, Words(UREADCOMMENT(IN, IOUT, units), IN, IOUT, units), units);
  readMethod(*pes, Words(IN, IOUT, units), oneIteration, units);
  readOutput(*pes, Words(IN, IOUT, units), units);
  readEnd(*pes, Words(IN, IOUT, units), units);
  readCounts(*pes, Words(IN, IOUT, units), units);
  if (pes->IBEFLG == 2) prepareReplay(*pes, units);
  countSpace(*pes, NPLIST, space, units);
  return pes;
}

// ---- Parameters that may be negative, and prior information ----

namespace {

// The names may stand on several lines.
std::vector<std::string> readNames(int count, int IN, Units& units) {
  std::vector<std::string> names;
  while (static_cast<int>(names.size()) < count) {
    Words line(IN, units.GLOBAL, units);
    for (std::string name = line.word(); !name.empty() && static_cast<int>(names.size()) < count; name = line.word())
      names.push_back(name);
  }
  return names;
}

void readIPNG(Pes& pes, const Sen& sen, const Parameters& parameters, Units& units) {
  const int IOUT = units.GLOBAL;
  const std::vector<std::string> names = readNames(pes.NPNG, pes.IN, units);
  for (const std::string& name : names) {
    const auto end = parameters.table.begin() + static_cast<long>(sen.list.size());
    const auto p =
        std::find_if(parameters.table.begin(), end, [&](const auto& other) { return sameName(other.PARNAM, name); });
    if (p == end) {
      units.write(IOUT, "(/,' ERROR: PARAMETER NAME \"',A,'\" NOT DEFINED',/,' -- STOP EXECUTION (PES1BAS6RP)')"_f,
                  name);
      USTOP();
    }
    pes.IPNG.push_back(static_cast<int>(p - parameters.table.begin()));
  }
  units.write(IOUT,
              "(/,' PARAMETERS FOR WHICH PARTYP = HK, VK, VANI, VKCB, SS, SY, OR EVT,',/,"
              "' BUT FOR WHICH PARAMETERS CAN BE NEGATIVE:')"_f);
  for (const std::string& name : names) units.write(IOUT, "(3X,A)"_f, name);
}

void checkObservations(const Pes& pes, int NPE, int ND, Units& units) {
  if (pes.IYCFLG >= 1 || !pes.IPES) return;
  if (NPE >= ND) {
    units.write(units.GLOBAL,
                "(/,' NUMBER OF OBSERVATIONS MUST BE GREATER THAN NUMBER OF PARAMETERS BEING',/,"
                "' ESTIMATED -- STOP EXECUTION (PES1BAS6RP)')"_f);
    USTOP();
  }
  if (NPE > ND / 3)
    units.write(units.GLOBAL,
                "(/,' WARNING -- NPE > ND/3 : YOU MAY BE TRYING TO ESTIMATE TOO MANY',/,"
                "4X,'PARAMETERS FOR THE DATA (PES1BAS6RP)',/)"_f);
}

}  // namespace

void PES1BAS6RP(Pes& pes, const Sen& sen, const Parameters& parameters, int ND, Units& units) {
  const ReadingPhase reading(units);
  InputErrors errors(units);
  if (pes.NPNG > 0) readIPNG(pes, sen, parameters, units);
  if (pes.IPR > 0) SPES1BAS6WR(pes.prior, pes.IPR, pes.IN, sen, parameters, errors, units);
  if (pes.MPR > 0) SPES1BAS6PI(pes.prior, pes.MPR, pes.IN, sen, parameters, units);
  if (errors.any()) {
    units.write(units.GLOBAL, "(/,' ERROR: SEARCH ABOVE FOR ERROR MESSAGE(S)',/,' -- STOP EXECUTION (PES1BAS6RP)')"_f);
    errors.stop();
  }
  units.forgetLastRead();
  checkObservations(pes, sen.NPE(), ND, units);
  const int NU2 = ND + pes.prior.count() - sen.NPE();
  if (pes.IBEFLG > 0 && sen.NPE() >= 1 && NU2 >= 1) {
    pes.FSTAT = SPES1BAS6FSTAT(sen.NPE(), NU2);
    units.write(units.GLOBAL, "(/,' F STATISTIC FOR THE LINEARITY MEASURE SET TO (FSTAT) -------------- = ',G11.5)"_f,
                pes.FSTAT);
  }
  units.close(pes.IN);
}

// ---- Every pass ----

bool canBeNegative(std::string_view PARTYP) {
  constexpr std::array types{"Q", "RCH", "CHD", "KDEP", "LVDA"};
  return std::ranges::find(types, PARTYP) != types.end();
}
bool canBeNegativeInSum(std::string_view PARTYP) {
  constexpr std::array types{"ETS", "EVT", "HK", "PRCB", "PRST", "SS", "SY", "VANI", "VK", "VKCB"};
  return std::ranges::find(types, PARTYP) != types.end();
}

namespace {

// Far from the end of a regression, sensitivities needn't be exact.
void relaxCriteria(const Pes& pes, Sen& sen, Units& units) {
  if (!(pes.FCONV > 0)) return;
  sen.SENSCONVMULT = std::min(pes.DAMP * 10 * pes.FCONV / pes.TOL, 1000.);
  if (!(sen.SENSCONVMULT >= 10)) sen.SENSCONVMULT = 1;
  units.write(units.GLOBAL, "(/,/,' CONVERGENCE CRITERIA INCREASED BY FACTOR OF',G14.5,/,/)"_f, sen.SENSCONVMULT);
}

void checkIPNG(const Pes& pes, const Parameters& parameters, Units& units) {
  for (std::size_t k = 0; k < pes.IPNG.size(); ++k) {
    const int p = pes.IPNG[k];
    const std::string& PARTYP = parameters.table[p].PARTYP;
    if (canBeNegativeInSum(PARTYP)) continue;
    units.write(units.GLOBAL,
                "(/,' IPNG(',I3,')=',I3,'; PARTYP(',I3,')= ',A,/,"
                "' INCLUSION OF THIS PARAMETER IN IPNG IS WRONG OR UNNECESSARY   -- STOP EXECUTION (PES1BAS6CK)')"_f,
                k + 1, p + 1, p + 1, typeColumns(PARTYP));
    USTOP();
  }
}

}  // namespace

void writeParameterValues(const Sen& sen, const Parameters& parameters, int unit, Units& units) {
  for (std::size_t p = 0; p < sen.list.size(); ++p) {
    const Sen::Listed& l = sen.list[p];
    units.write(unit, "(A,2(2X,I3),4(2X,G13.6))"_f, nameColumns(parameters.table[p].PARNAM), l.ISENS, l.LN,
                parameters.table[p].B, l.BLOWLIM, l.BUPLIM, l.BSCAL);
  }
}

void PES1BAS6CK(Pes& pes, Sen& sen, const Parameters& parameters, bool convertible, int ITERP, int PARVALUNIT,
                Units& units) {
  relaxCriteria(pes, sen, units);
  std::vector<Real>& values = pes.PARVALIT.emplace_back();
  for (std::size_t p = 0; p < sen.list.size(); ++p) values.push_back(parameters.table[p].B);
  if (PARVALUNIT > 0) {
    units.write(PARVALUNIT, "(' PARAMETER-VALUE SET ',I4,':')"_f, ITERP);
    writeParameterValues(sen, parameters, PARVALUNIT, units);
  }
  if (ITERP > 1) return;
  if (convertible)
    units.write(units.GLOBAL,
                "(/,' ***SUGGESTION FOR CONVERTIBLE LAYERS:',/,"
                "' PERFORM INITIAL PARAMETER ESTIMATION RUNS WITH THE LAYERS',/,"
                "' DESIGNATED AS CONFINED WITH ASSIGNED APPROXIMATE THICKNESSES',/,"
                "' TO AVOID LONG EXECUTION TIMES AND EXCESSIVE FRUSTRATION.',/,"
                "' CONVERT TO UNCONFINED AND CONVERTIBLE FOR FINAL PARAMETER ',/,"
                "' ESTIMATION RUNS WHEN PARAMETERS ARE ALREADY CLOSE TO ',/,' OPTIMAL.')"_f);
  checkIPNG(pes, parameters, units);
}
