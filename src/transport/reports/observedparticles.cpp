/*
 * Writes the particles found in chosen cells, with the water and mass that sinks take from them.
 * Input comes in two steps: QSL1PTOBRP stores fixed cells and the names of wells, and QSL1PTMNWRP
 * turns those names into cells again in each stress period, as wells become active or not.
 * PTOBWRITE then compares the particle table with both lists, before and after advection, and
 * writeRow works out what each particle loses. Several entries may share a unit, so titles go out
 * once for each unit.
 */
#include "transport/reports/observedparticles.h"

#include <algorithm>

#include "transport/weighted/weighted.h"
#include "util/words.h"
#include "wells/mnw2.h"

// ---- Input ----

void QSL1PTOBDF(int IN, TransportOptions& options, Units& units) {
  units.readFree(IN, options.observedCells, options.observedSites);
  units.writeFree(units.IOUTQSL, "READING ", options.observedCells, " NON-MNW PARTICLE OBSERVATION LOCATIONS");
  units.writeFree(units.IOUTQSL, "READING ", options.observedSites, " MNW PARTICLE OBSERVATION LOCATIONS");
}

void QSL1PTOBAL(const Qsl& qsl, Space& space, Units& units) {
  const int cells = std::max(qsl.options.observedCells, 0), sites = std::max(qsl.options.observedSites, 0);
  // As soon as one site is named, the count also includes an element for every cell of the
  // subgrid.
  const long used = Space::elements(4, cells) + Space::elements(2, sites) + (sites > 0 ? qsl.subgrid.nodes() : 0);
  space.IX += used;
  units.write(units.IOUTQSL, "(1X,I8,' ELEMENTS IN IX ARRAY ARE USED BY PTOB')"_f, used);
}

namespace {

void writeColumns(int unit, Units& units) {
  units.write(unit, "(A)"_f, "\"  J,  I,  K,         TIME          PTWT        PCONC.      QSINK       QMNWSINK    "
                             "WT-REMV     MASS_OUT\"");
}

// Whether no entry before this one has its unit.
template <class Entries>
bool isFirstOfUnit(const Entries& entries, std::size_t i) {
  // For units 60, 61, 60 the answers are true, true, false, so the third entry adds no second
  // title to unit 60.
  return std::none_of(entries.begin(), entries.begin() + static_cast<std::ptrdiff_t>(i),
                      [&](const auto& e) { return e.unit == entries[i].unit; });
}

}  // namespace

void QSL1PTOBRP(int IN, const Subgrid& subgrid, const TransportOptions& options, TransportOutputs& outputs,
                Units& units) {
  const int IOUT = units.IOUTQSL;
  if (options.observedCells > 0) {
    units.write(IOUT, "(///,'COORDINATES FOR',I4,' NON-MNW PARTICLE OBSERVATIONS:')"_f, options.observedCells);
    units.write(IOUT, "(/,'  OBS #   LAYER     ROW  COLUMN    ','UNIT')"_f);
  }
  for (int i = 1; i <= options.observedCells; ++i) {
    Place p{};
    int unit = 0;
    units.readFree(IN, p.layer, p.row, p.column, unit);
    units.write(IOUT, "(5I8,5X,A40)"_f, i, p.layer, p.row, p.column, unit, "");
    if (subgrid.cell(p) < 0) {
      units.writeFree(IOUT, "***ERROR***   PARTICLE OBSERVATION LOCATION OUTSIDE SUBGRID");
      USTOP();
    }
    outputs.observedCells.push_back({subgrid.cell(p), unit});
    units.resultUnits[unit] = {"OBSERVED PARTICLES", Form::Formatted};
  }
  // A loop of its own, after all cells are read: a location outside the subgrid stops the run
  // before any title is written.
  for (std::size_t i = 0; i < outputs.observedCells.size(); ++i) {
    if (!isFirstOfUnit(outputs.observedCells, i)) continue;
    units.write(outputs.observedCells[i].unit, "(A)"_f, "\"PARTICLE OBSERVATION DATA\"");
    writeColumns(outputs.observedCells[i].unit, units);
  }
  for (int i = 0; i < options.observedSites; ++i) {
    Words words(IN, IOUT, units);
    // Padded to 32 characters because QSL1PTMNWRP compares it with well names padded to the same
    // length.
    const std::string SITEID = padded(words.keyword(), 32);
    outputs.sites.push_back({SITEID, words.integer()});
    units.resultUnits[outputs.sites.back().unit] = {"OBSERVED PARTICLES", Form::Formatted};
  }
  if (options.observedCells <= 0) return;
  units.writeFree(IOUT);
  units.writeFree(IOUT, "NON-MNW PARTICLE OBSERVATION DATA WILL BE WRITTEN ON UNIT NUMBERS LISTED ABOVE");
}

void QSL1PTMNWRP(const Mnw2* mnw2, const Subgrid& subgrid, TransportOutputs& outputs, Units& units) {
  const int IOUT = units.IOUTQSL;
  std::vector<TransportOutputs::Site>& sites = outputs.sites;
  // Cleared before the early return and filled anew below, so that cells of wells from the last
  // stress period don't stay observed.
  outputs.siteCells.clear();
  if (sites.empty()) return;
  units.write(IOUT, "(/,'SITE-IDS FOR',I4,' MNW PARTICLE OBSERVATIONS:')"_f, sites.size());
  units.write(IOUT, "(/,'  SITE-ID          UNIT')"_f);
  for (std::size_t i = 0; i < sites.size(); ++i) {
    bool active = false;
    const auto isNamed = [&](const Mnw2::Well& well) { return padded(upper(well.WELLID), 32) == sites[i].SITEID; };
    // Without MNW2 the span is empty, and each site is then reported as not active.
    for (const Mnw2::Well& well : mnw2 ? std::span(mnw2->wells) : std::span<const Mnw2::Well>()) {
      if (!well.active || !isNamed(well)) continue;
      active = true;
      // A well may reach beyond the subgrid; nodes outside it have a negative cell and are left
      // out.
      for (const WellNode& node : mnw2->nodesOf(well))
        if (const int cell = subgrid.cell(node.place); cell >= 0) outputs.siteCells.push_back({cell, sites[i].unit});
    }
    units.write(IOUT, "(I8,3X,A12,I8)"_f, i + 1, sites[i].SITEID.substr(0, 12), sites[i].unit);
    if (!active) {
      units.writeFree(IOUT, "  MNW PARTICLE OBSERVATION SITE " + sites[i].SITEID + "  NOT ACTIVE THIS STRESS PERIOD");
      units.writeFree(IOUT);
    }
    // `titled` outlasts the stress period, so later calls don't repeat the title in the middle of
    // the data. It is set even when another site has already titled the unit.
    if (sites[i].titled) continue;
    sites[i].titled = true;
    if (!isFirstOfUnit(sites, i)) continue;
    units.write(sites[i].unit, "(A)"_f, "\"PARTICLE OBSERVATION DATA, SITE: ");
    units.write(sites[i].unit, "(A)"_f, sites[i].SITEID);
    units.write(sites[i].unit, "(A)"_f, "\"");
    writeColumns(sites[i].unit, units);
  }
}

// ---- Rows ----

namespace {

void writeRow(int unit, const Particle& particle, double QSINK, double QMNWSINK, double SUMWT, const Transport& t,
              std::string_view tag, Units& units) {
  const Place p = t.subgrid.place(particle.cell);
  // Without weighted particles there is no weight to share the sink by, so the weight, the water
  // removed and the mass are shown as NA.
  if (!t.weighted) {
    constexpr std::string_view none = "     NA    ";
    units.write(unit, "(3I4,2X,1P,E18.10,A11,3E12.4,2A11,A)"_f, p.column, p.row, p.layer, t.moves.SUMTCH, none,
                particle.PCONC, QSINK, QMNWSINK, none, none, tag);
    return;
  }
  const double Q = QSINK + QMNWSINK;  // one of them is 0
  // The particle's share, by weight, of the water that the sink takes in this move. With PTWT 2, Q
  // -5, TIMV 0.1 and SUMWT 10 it is 0.1, and at a concentration of 30 the mass is 3. Sources, and
  // cells without weight, give 0.
  const double removed = Q < 0 && SUMWT > 0 ? -particle.PTWT * Q * t.moves.TIMV / SUMWT : 0;
  units.write(unit, "(3I4,2X,1P,E18.10,6E12.4,A)"_f, p.column, p.row, p.layer, t.moves.SUMTCH,
              particle.PTWT / t.solute.RF[particle.cell], particle.PCONC, QSINK, QMNWSINK, removed,
              particle.PCONC * removed, tag);
}

}  // namespace

void PTOBWRITE(const Transport& t, bool beforeAdvection, Units& units) {
  const TransportOutputs& outputs = t.outputs;
  const WeightedParticles* w = t.weighted.get();
  // Without weighted particles this is 0, so the call before advection writes no rows and the
  // whole sink is reported afterwards.
  const auto SNKMNW = [&](int n) { return w ? w->SNKMNW[n] : 0; };
  // SNKFLO includes the water of the multi-node wells. It is taken out here so that it doesn't
  // count in both calls: -8 in all with -5 for those wells leaves -3.
  const auto SNKFLO = [&](int n) { return t.sources.SNKFLO[n] - SNKMNW(n); };
  // The sum of weights must fit the moment of the call, so it comes from a different place before
  // advection than after it.
  const auto SUMWT = [&](int n) { return !w ? 0 : beforeAdvection ? w->SUMWT[n] : w->cells[n].SUMWT; };
  if (!beforeAdvection)
    for (const TransportOutputs::Well& place : outputs.observedCells)
      for (const Particle& particle : t.particles.table)
        if (particle.cell == place.cell)
          writeRow(place.unit, particle, SNKFLO(place.cell), 0, SUMWT(place.cell), t, "", units);

  if (outputs.siteCells.empty()) return;
  for (const Particle& particle : t.particles.table) {
    const int n = particle.cell;
    // Vacancy is tested first, so that the cell of an empty entry is never used as an index. Cells
    // without a net sink at this moment give no row.
    if (particle.vacant() || (beforeAdvection ? SNKMNW(n) : SNKFLO(n)) >= 0) continue;
    // Searched from the end: if two sites share a cell, the one named later in the input gets the
    // row.
    const auto site = std::ranges::find(outputs.siteCells.rbegin(), outputs.siteCells.rend(), n,
                                        &TransportOutputs::Well::cell);
    if (site == outputs.siteCells.rend() || site->unit <= 0) continue;
    if (beforeAdvection) writeRow(site->unit, particle, 0, SNKMNW(n), SUMWT(n), t, " before_advection", units);
    else writeRow(site->unit, particle, SNKFLO(n), 0, SUMWT(n), t, "  after_advection", units);
  }
}
