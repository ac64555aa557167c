#include "transport/state/sources.h"

Sources::Sources(const Subgrid& subgrid)
    : SRCFLO(subgrid.cells<double>()), SNKFLO(subgrid.cells<double>()), ETFLOW(subgrid.cells<double>()),
      SRCMASS(subgrid.cells<double>()), FHCONC(subgrid.cells<Real>()), CRCH(static_cast<std::size_t>(subgrid.plane())),
      CBDYLAT(subgrid.cells<Real>()), CBDYABOVE(static_cast<std::size_t>(subgrid.plane())),
      CBDYBELOW(static_cast<std::size_t>(subgrid.plane())) {}

void Sources::clear() {
  terms.clear();
  fallsOut.clear();
  for (Cells<double>* sum : {&SRCFLO, &SNKFLO, &ETFLOW, &SRCMASS}) sum->fill(0);
}

void Sources::add(const SourceTerm& term) {
  terms.push_back(term);
  if (term.term == SoluteTerm::Evapotranspiration) {
    ETFLOW[term.cell] += term.flow;
  } else if (term.flow > 0) {
    SRCFLO[term.cell] += term.flow;
    SRCMASS[term.cell] += term.flow * term.concentration;
  } else {
    SNKFLO[term.cell] += term.flow;
  }
}

void Sources::sumSolute() {
  SRCMASS.fill(0);
  for (SourceTerm& term : terms) {
    if (term.flow <= 0) continue;
    if (term.mixed) term.concentration = *term.mixed;
    SRCMASS[term.cell] += term.flow * term.concentration;
  }
}
