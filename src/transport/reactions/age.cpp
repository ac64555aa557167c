#include "transport/reactions/age.h"

void QSL1AGEDF(int IN, TransportOptions& options, Units& units) {
  Real AGER;
  units.readFree(IN, AGER);
  options.AGER = AGER;
  const int IOUT = units.IOUTQSL;
  units.write(IOUT, "(/,/,' **************',/,'   AGE OPTION   ',/,' **************',/,/,"
                    "'  CONCENTRATION OUTPUT IS GROUND-WATER AGE;',/,"
                    "'  SOURCE CONCENTRATIONS WILL BE USED AS SOURCE AGES AND SHOULD BE CHECKED',/,"
                    "'   GENERALLY SOURCE AGES SHOULD BE SET TO ZERO',/,"
                    "'  INITIAL CONCENTRATION WILL BE USED AS INITIAL AGE AND SHOULD BE CHECKED',/,"
                    "'  RETARDATION FACTOR (RF) WILL BE USED AND SHOULD BE CHECKED',/,"
                    "'   GENERALLY, RF=1.0 FOR AGE SIMULATION')"_f);
  units.write(IOUT, "(' AGING RATE =',1P,G11.4,/,"
                    "'   (RATIO OF OUTPUT AGE UNITS TO MODEL TIME UNITS, USUALLY 1.0)',/)"_f, AGER);
}

void QSL1AGEMOC(double increment, const Subgrid& subgrid, const Water& water, Solute& solute, Particles& particles,
                SoluteBudget& budget) {
  for (Particles::Exchange& e : particles.exchange)
    for (Particles::Account* a : {&e.inside, &e.entered}) a->MASS += increment * a->WT;
  for (int n = 0; n < subgrid.nodes(); ++n) {
    if (water.IBOUND[n] == 0) continue;
    particles.change(n, 1, {1, increment});
    solute.CONC[n] += increment;
    budget[SoluteTerm::AgeMass].in += increment * solute.RF[n] * water.poreVolume(n, subgrid);
  }
}

void QSL1AGEMOCWT(double increment, const Water& water, Solute& solute, Particles& particles, SoluteBudget& budget) {
  for (Particle& particle : particles.table) {
    if (particle.vacant()) continue;
    particle.PCONC += increment;
    particles.SUMMASS[particle.cell] += increment * particle.PTWT;
    budget[SoluteTerm::AgeMass].in += increment * particle.PTWT;
  }
  for (int n = 0; n < solute.CONC.size(); ++n)
    if (water.IBOUND[n] != 0) solute.CONC[n] += increment;
}
