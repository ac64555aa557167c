#include "surface/lakwater.h"

#include "state/downward.h"

using Interface = Lak::Interface;
using Lake = Lak::Lake;
using Flows = Lak::Flows;

// ---- Shape ----

namespace {

template <class Work>
void forBeds(const Lake& lake, const Lak& lak, Work work) {
  for (const int n : lake.interfaces)
    if (lak.interfaces[n].isBed()) work(lak.interfaces[n]);
}

// How much of a part of the bed is covered with water. That grows while a thin film rises over it, so that the balance of
// the lake has no jumps. The deepest part always catches the rain.
constexpr double film = 0.001;
double covered(const Interface& f, double stage, const Lake& lake) {
  return f.bottom <= lake.LAKBOTTOM ? 1 : std::clamp((stage - f.bottom) / film, 0., 1.);
}

}  // namespace

double volumeAt(double stage, const Lake& lake, const Lak& lak) {
  double sum = 0;
  forBeds(lake, lak, [&](const Interface& f) { sum += f.area * std::max(stage - f.bottom, 0.); });
  return sum;
}

// The volume is a curve of straight pieces that gets steeper: from above, each step ends on the right one or above it.
double stageOf(double volume, const Lake& lake, const Lak& lak) {
  if (volume <= 0) return lake.LAKBOTTOM;
  double stage = lake.LAKBOTTOM;
  forBeds(lake, lak, [&](const Interface& f) { stage = std::max(stage, f.bottom); });
  stage += volume / lake.LAKAREA;
  for (;;) {
    double wet = 0;
    forBeds(lake, lak, [&](const Interface& f) { wet += f.bottom < stage ? f.area : 0; });
    const double lower = stage - (volumeAt(stage, lake, lak) - volume) / wet;
    if (!(lower < stage)) return stage;
    stage = lower;
  }
}

double volumeAtTime(double TIME, const Lake& lake, const Time& time) {
  if (time.steady()) return lake.LAKVOL;
  return lake.LAKVOL - (double{time.TOTIM} - TIME) / time.DELT * (lake.LAKVOL - lake.LAKVOLOLD);
}

// ---- Seepage ----

namespace {

// A dry cell below the lake lets its water down to the next one that has some, and none up.
void lookBelow(Interface& f, const Grid& grid, const Flow& flow) {
  f.ground = firstActive(f.cell, grid, flow.IBOUND);
  f.h = f.ground == f.cell ? flow.HNEW[f.cell] : f.bottom;
  f.C = f.ground < grid.nodes() ? f.conductance : 0;
}

void lookBeside(Interface& f, const Flow& flow) {
  f.ground = f.cell;
  f = withHead(f, flow.HNEW[f.cell]);
  if (flow.IBOUND[f.cell] <= 0) f.C = 0;
}

// Once the lake has left its bed, that drains the aquifer. It isn't even: a rising head reaches more and more of it.
double drainingPart(const Interface& f, double SURFDEPTH) {
  return SURFDEPTH > 0 ? std::min(0.5 + (f.h - f.bottom) / SURFDEPTH, 1.) : 1;
}

// Through the lakebed below a stage. A film of water connects all of it, so that this has no jumps either.
Inflow throughLakebed(const Interface& f, double stage, double SURFDEPTH) {
  if (stage > f.bottom && (stage >= f.bottom + film || f.h <= f.bottom)) return throughBed(f.C, stage, f.bottom, f.h);
  if (f.h <= f.bottom) return {};
  const double part = drainingPart(f, SURFDEPTH), wet = std::max(stage - f.bottom, 0.) / film;
  return {.slope = f.C * (part + (1 - part) * wet), .level = std::max(stage, f.bottom)};
}

Inflow mean(const Inflow& a, const Inflow& b, double weight) {
  const double slope = weight * a.slope + (1 - weight) * b.slope;
  const double pull = weight * a.slope * a.level + (1 - weight) * b.slope * b.level;
  return {.rate = weight * a.rate + (1 - weight) * b.rate, .slope = slope, .level = slope > 0 ? pull / slope : 0};
}

}  // namespace

double weightedStage(double stage, const Lake& lake, double weight) {
  return weight * stage + (1 - weight) * lake.LAKSTGOLD;
}

Interface withHead(Interface f, double h) {
  f.h = h;
  if (!f.isBed()) f.C = f.conductance * std::max(std::min(h, f.top) - f.bottom, 0.);
  return f;
}

Side sideOf(const Lak::Interface& f) {
  switch (f.type) {
    case Lak::COLUMN_BEFORE: return Side::Left;
    case Lak::NEXT_COLUMN: return Side::Right;
    case Lak::NEXT_ROW: return Side::Front;
    case Lak::ROW_BEFORE: return Side::Back;
    default: return Side::Upper;
  }
}

void lookAtAquifer(Lak& lak, const Grid& grid, const Flow& flow) {
  for (Interface& f : lak.interfaces) f.isBed() ? lookBelow(f, grid, flow) : lookBeside(f, flow);
}

Inflow seepage(const Interface& f, double stage, const Lake& lake, double weight, const Lak& lak) {
  if (!f.isBed()) return {.slope = f.C, .level = std::max(weightedStage(stage, lake, weight), f.bottom)};
  const Inflow now = throughLakebed(f, stage, lak.SURFDEPTH);
  return weight == 1 ? now : mean(now, throughLakebed(f, lake.LAKSTGOLD, lak.SURFDEPTH), weight);
}

// ---- All water but that of streams ----

void Lak::Flows::add(const Flows& rate, double DELT) {
  precipitation += rate.precipitation * DELT;
  evaporation += rate.evaporation * DELT;
  runoff += rate.runoff * DELT;
  fromAquifer += rate.fromAquifer * DELT;
  toAquifer += rate.toAquifer * DELT;
  fromStreams += rate.fromStreams * DELT;
  toStreams += rate.toStreams * DELT;
  withdrawal += rate.withdrawal * DELT;
  fromLakes += rate.fromLakes * DELT;
}

LakeWater waterAt(double stage, const Lake& lake, double weight, const Lak& lak) {
  LakeWater w;
  double growth = 0;
  for (const int n : lake.interfaces) {
    const Interface& f = lak.interfaces[n];
    const double Q = seepage(f, stage, lake, weight, lak).at(f.h);
    (Q > 0 ? w.rates.toAquifer : w.rates.fromAquifer) += std::abs(Q);
    const double level = f.isBed() ? stage : weightedStage(stage, lake, weight);
    if (level > f.bottom) w.slope -= weight * f.C;
    if (!f.isBed()) continue;
    const double part = covered(f, stage, lake);
    w.area += part * f.area;
    w.volume += f.area * std::max(stage - f.bottom, 0.);
    if (part > 0 && part < 1) growth += f.area / film;
    if (stage > f.bottom && stage < f.bottom + film && f.h > f.bottom)
      w.slope += weight * f.C * (1 - drainingPart(f, lak.SURFDEPTH)) * (f.h + f.bottom + film - 2 * stage) / film;
  }
  w.rates.precipitation = lake.PRECIP * w.area;
  w.rates.evaporation = lake.EVAP * w.area;
  w.rates.runoff = lake.RUNOFF >= 0 ? lake.RUNOFF : -double{lake.RUNOFF} * lake.PRECIP * lake.LAKAREA;
  w.rates.withdrawal = lake.WITHDRAW;
  w.slope += (double{lake.PRECIP} - lake.EVAP) * growth;
  return w;
}

double ration(Flows& w, double held) {
  double left = std::max(held + w.received() - w.toStreams, 0.);
  const auto give = [&](double& wanted) {
    wanted = std::min(wanted, left);
    left -= wanted;
  };
  if (w.withdrawal > 0) give(w.withdrawal);
  give(w.evaporation);
  const double seeping = w.toAquifer;
  give(w.toAquifer);
  return seeping > 0 ? w.toAquifer / seeping : 1;
}
