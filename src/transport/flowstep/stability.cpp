#include "transport/flowstep/stability.h"

#include <algorithm>

namespace {

// The shortest time of all cells, and the first cell that has it.
struct Shortest {
  double T;
  int cell = -1;
  void look(int n, double time) {
    if (time < T) T = time, cell = n;
  }
  Place place(const Subgrid& subgrid) const { return cell < 0 ? Place{} : subgrid.place(cell); }
};

// How long sources need to replace the water of their cell, and the solute that clings to the rock there.
Shortest injection(const Time& time, const Transport& t) {
  Shortest result{1e5 * time.DELT};
  for (int n = 0; n < t.subgrid.nodes(); ++n)
    if (const double Q = t.sources.SRCFLO[n]; Q > 0)
      result.look(n, t.water.poreVolume(n, t.subgrid) * t.solute.RF[n] / Q);
  return result;
}

// A source, which brings Q, and explicit dispersion, which exchanges D with the cells around, change the same concentration.
// Each may replace all of it in a move. Both together may do so one and a half times: then it swings, but less each time.
DispersionLimit besideSources(DispersionLimit limit, const Time& time, const Transport& t) {
  for (int n = 0; n < t.subgrid.nodes(); ++n) {
    const double Q = t.sources.SRCFLO[n];
    if (Q <= 0) continue;
    const double D = t.dispersion.throughFaces(n, t.subgrid) * t.subgrid.areaOf(n);
    limit.TIMD = std::min(limit.TIMD, 1.5 * t.water.poreVolume(n, t.subgrid) * t.solute.RF[n] / (Q + D));
  }
  limit.NTIMD = wholeParts(time.DELT, limit.TIMD) + 1;
  return limit;
}

// How long the exchange with immobile pores takes.
Shortest QSL1TIMDP(const Transport& t) {
  Shortest result{1e30};
  if (!t.dp || t.options.QSLMETHOD() != 1) return result;
  for (int n = 0; n < t.subgrid.nodes(); ++n)
    if (t.water.IBOUND[n] != 0 && t.dp->DPPOR[n] != 0 && t.dp->DPEXCH[n] != 0)
      result.look(n, double{t.water.POROS[n]} * t.solute.RF[n] / t.dp->DPEXCH[n]);
  return result;
}

void printVelocities(const Velocities& v, const CeldisLimit& celdis, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.write(IOUT, "(' ',/,/,/,10X,'STABILITY CRITERIA --- M.O.C.')"_f);
  units.write(IOUT, "(/,5X,'MAXIMUM FLUID VELOCITIES:  C-VEL = ',1P,E9.2,5X,'R-VEL = ',E9.2,'     L-VEL = ',E9.2,/,"
                    "' MINIMUM TIME TO TRAVEL THCK = ',E9.2)"_f, v.CVELMX, v.RVELMX, v.LVEL, v.TTHCK);
  units.write(IOUT, "(/,' TIMV = ',1P,E9.2,5X,'NTIMV  =  ',I5,/)"_f, celdis.TIMV, celdis.NTIMV);

  const struct { const char* name; Place at; } limits[] = {{"C", v.CVELLOC}, {"R", v.RVELLOC}, {"L", v.TTHCKLOC}};
  const auto& [name, at] = limits[celdis.LIMDIR];
  const int column = celdis.LIMDIR == COLUMN, row = celdis.LIMDIR == ROW, layer = celdis.LIMDIR == LAYER;
  units.write(IOUT, "(5X,'MAX. ',A,'-VEL. IS CONSTRAINT AND OCCURS BETWEEN NODES (',I4,',',I4,',',I4,') AND (',"
                    "I4,',',I4,',',I4,')')"_f, name, at.column, at.row, at.layer, at.column - column, at.row - row,
              at.layer - layer);
}

void printInjection(const Shortest& TMV, int NTIMIJ, const Subgrid& subgrid, Units& units) {
  if (TMV.cell < 0) return units.writeFree(units.IOUTQSL, "THERE ARE NO FLUID SOURCES IN THE TRANSPORT", " SUBGRID");
  const Place p = TMV.place(subgrid);
  units.write(units.IOUTQSL, "(/,' MAXIMUM INJECTION OCCURS IN J,I,K=',3I4,/,/,"
                             "' TMV  = ',1P,E9.2,5X,'NTIMIJ =  ',I5,/)"_f, p.column, p.row, p.layer, TMV.T, NTIMIJ);
}

void printExchange(const Shortest& TIMDP, int NTIMDP, const Subgrid& subgrid, Units& units) {
  const Place p = TIMDP.place(subgrid);
  units.write(units.IOUTQSL, "(/,' MAXIMUM POTENTIAL DOUBLE POROSITY EXCHANGE',/,' OCCURS IN J,I,K=',3I4,/,/,"
                             "' TIMDP= ',1P,E9.2,5X,'NTIMDP = ',I5,/)"_f, p.column, p.row, p.layer, TIMDP.T, NTIMDP);
}

void printLimits(int NTIMV, int NTIMD, int NTIMIJ, Units& units) {
  units.write(units.IOUTQSL, "(/,' NUMBER OF MOVES FOR ALL STABILITY CRITERIA:',/,"
                             "'    CELDIS  DISPERSION   INJECTION',/,I10,2X,I10,2X,I10,/)"_f, NTIMV, NTIMD, NTIMIJ);
}

// Particles may not go farther than CELDIS, explicit dispersion may not spread more than is there, and no cell may get
// more water than it holds.
int movesOfParticles(const Time& time, const CeldisLimit& celdis, const DispersionLimit& dispersion, const Transport& t,
                     Units& units) {
  const int IOUT = units.IOUTQSL, NTIMV = celdis.NTIMV;
  const bool isExplicit = t.options.QSLMETHOD() == 1;
  const Shortest TMV = injection(time, t), TIMDP = QSL1TIMDP(t);
  int NTIMD = isExplicit && t.options.disperses() ? dispersion.NTIMD : 0;
  int NTIMIJ = wholeParts(time.DELT, isExplicit ? TMV.T : 2 * TMV.T) + 1;
  const int NTIMDP = t.dp ? wholeParts(time.DELT, TIMDP.T) : 0;

  printVelocities(t.moves.velocities, celdis, units);
  if (isExplicit) units.write(IOUT, "(/,' TIMD = ',1P,E9.2,5X,'NTIMD  =  ',I5,/)"_f, dispersion.TIMD, dispersion.NTIMD);
  printInjection(TMV, NTIMIJ, t.subgrid, units);
  if (t.dp) printExchange(TIMDP, NTIMDP, t.subgrid, units);

  if (!isExplicit) {
    units.write(IOUT, "(/,' NUMBER OF MOVES FOR ALL STABILITY CRITERIA:',/,'    CELDIS   INJECTION',/,I10,2X,I10,/)"_f,
                NTIMV, NTIMIJ);
  } else {
    printLimits(NTIMV, NTIMD, NTIMIJ, units);
    if (t.dp) units.write(IOUT, "(' DOUBLE POROSITY EXCHANGE ',I10)"_f, NTIMDP);
    if (NTIMDP > 0) {
      NTIMD += NTIMDP;
      NTIMIJ += NTIMDP;
      units.write(IOUT, "(' NUMBER OF REQUIRED DISPERSION AND INJECTION STEPS ARE INCREASED',/,"
                        "'  BY DOUBLE POROSITY STEPS FOR STABILITY LIMIT.')"_f);
      printLimits(NTIMV, NTIMD, NTIMIJ, units);
    }
  }

  const int NMOV = std::max({NTIMV, NTIMD, NTIMIJ});
  const auto tell = [&](bool limits, const char* text) {
    if (limits) units.write(IOUT, "(A)"_f, text);
  };
  tell(NMOV == NTIMV, " CELDIS IS LIMITING");
  tell(NMOV == NTIMD, " DISPERSION IS LIMITING");
  tell(NMOV == NTIMIJ, " INJECTION IS LIMITING");
  tell(t.dp && NMOV == NTIMDP, " DOUBLE POROSITY ALONE IS LIMITING");
  return NMOV;
}

void warnOfDecay(Real DECAY, double TIMV, Units& units) {
  if (DECAY <= 0 || 0.6931471 / DECAY >= TIMV) return;
  units.write(units.IOUTQSL, "(' ',/,5X,'*** CAUTION ***  DECAY HALF-LIFE IS LESS THAN TIMV',/,"
                             "1X,'ACCURACY MAY BE AFFECTED',/,1X,'(REDUCE TIMV BY DECREASING CELDIS)')"_f);
}

}  // namespace

void QSL1STABCK(const Time& time, const CeldisLimit& celdis, const DispersionLimit& dispersion, Transport& t,
                Units& units) {
  const int IOUT = units.IOUTQSL;
  Moves& moves = t.moves;
  if (t.options.particles()) {
    const bool both = dispersion.NTIMD > 0 && !t.weighted;
    moves.NMOV = movesOfParticles(time, celdis, both ? besideSources(dispersion, time, t) : dispersion, t, units);
  } else {
    moves.NMOV = std::max(celdis.NTIMV, dispersion.NTIMD);
    units.write(IOUT, "(/,' NUMBER OF MOVES FOR CELDIS CRITERIA:',/,I10,/)"_f, celdis.NTIMV);
    if (moves.NMOV > celdis.NTIMV) units.write(IOUT, "(' DISPERSION IS LIMITING')"_f);
  }
  if (moves.NMOV > MXMOVES) {
    units.write(IOUT, "(/,' *** ERROR *** TIME STEP',I5,' OF STRESS PERIOD',I5,' WOULD TAKE MORE THAN',I10,' MOVES:',/,"
                      "' THE CRITERIA ABOVE TELL WHERE SOLUTE IS TOO FAST')"_f, time.KSTP, time.KPER, MXMOVES);
    USTOP();
  }
  if (moves.NMOV == 1)
    units.write(IOUT, "(/,10X,'*TIME INCREMENT FOR SOLUTE-TRANSPORT EQUALS TIME STEP FOR FLOW*')"_f);
  moves.TIMV = double{time.DELT} / moves.NMOV;
  units.write(IOUT, "(' ',/,10X,'TIME STEP ',I4,' IN STRESS PERIOD ',I4)"_f, time.KSTP, time.KPER);
  units.write(IOUT, "(' ',/,10X,'NO. OF PARTICLE MOVES REQUIRED TO COMPLETE THIS TIME STEP  = ',I6,/,"
                    "11X,' MOVE TIME STEP (TIMV)=',1P,E20.12,/)"_f, moves.NMOV, moves.TIMV);
  warnOfDecay(t.options.DECAY, moves.TIMV, units);
  units.write(IOUT, "(/)"_f);
  moves.SUMTCH = double{time.TOTIM} - time.DELT;
}
