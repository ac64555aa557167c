#include "flow/wetting.h"

#include <cmath>

#include "flow/saturatedlayer.h"

bool waterEnters(int n, const Grid& grid, const Flow& flow) {
  const int below = n + grid.plane();
  return flow.IBOUND[below] != 0 && flow.HNEW[below] > grid.bottomOf(n);
}

std::optional<int> Wetting::reachedBy(int n, Real WETDRY, const Grid& grid, const Flow& flow) const {
  if (WETDRY == 0) return {};
  const double threshold = grid.bottomOf(n) + std::abs(WETDRY);
  const auto wets = [&](int neighbour) {
    return flow.IBOUND[neighbour] > 0 && flow.IBOUND[neighbour] != JUST_WET && flow.HNEW[neighbour] >= threshold;
  };
  if (const int below = n + grid.plane(); wets(below)) return below;
  if (WETDRY < 0) return {};
  const auto [layer, row, column] = grid.place(n);
  if (column > 1 && wets(n - 1)) return n - 1;
  if (column < grid.NCOL && wets(n + 1)) return n + 1;
  if (row > 1 && wets(n - grid.NCOL)) return n - grid.NCOL;
  if (row < grid.NROW && wets(n + grid.NCOL)) return n + grid.NCOL;
  return {};
}

std::optional<double> Wetting::newHead(int n, Real WETDRY, const Grid& grid, const Flow& flow) {
  const auto neighbour = reachedBy(n, WETDRY, grid, flow);
  if (!neighbour) return {};
  Wetted& w = wetted[n];
  if (flow.KOUTER < w.KOUTER + w.times) return {};
  if (w.times >= MOST) {
    if (!w.givenUp) givenUp.push_back(n);
    w.givenUp = true;
    return {};
  }
  ++w.times;
  w.KOUTER = flow.KOUTER;
  const double bottom = grid.bottomOf(n), head = flow.HNEW[*neighbour];
  const double ground = *neighbour == n + grid.plane() ? bottom : std::max<double>(bottom, grid.bottomOf(*neighbour));
  return bottom + WETFACTOR * (IHDWET == 0 ? head - ground : std::abs(WETDRY));
}

bool Wetting::atRest(const Planes& WETDRY, const Grid& grid, const Flow& flow) const {
  if (flow.MXITER == 1) return true;
  for (int k = 1; k <= grid.NLAY; ++k)
    for (std::size_t t = 0; t < WETDRY[k].size(); ++t) {
      const int n = grid.cell(1, 1, k) + static_cast<int>(t);
      if (flow.IBOUND[n] != 0) continue;
      const auto w = wetted.find(n);
      const bool isGivenUp = w != wetted.end() && w->second.givenUp;
      const auto neighbour = reachedBy(n, WETDRY[k][t], grid, flow);
      if (neighbour && !isGivenUp) return false;
    }
  return true;
}

// A warning in each time step is enough.
void Wetting::tellGivenUp(const Grid& grid, Units& units) {
  if (givenUp.empty()) return;
  const std::string text =
      formatText("(I8,' CELLS STAY DRY IN THIS TIME STEP: THEY HAVE GONE DRY AGAIN',I3,' TIMES')"_f, givenUp.size(), MOST);
  const Place at = grid.place(givenUp.front());
  if (told) units.write(units.LIST, "(1X,A)"_f, text);
  else units.warn(units.LIST, "(A,/,' THE FIRST IS IN LAYER',I4,', ROW',I6,', COLUMN',I6)"_f, text, at.layer, at.row, at.column);
  told = true;
  givenUp.clear();
}

void readWetting(Wetting& w, int layers, int IN, Units& units) {
  const int IOUT = units.GLOBAL;
  if (layers == 0) {
    units.write(IOUT, "(1X,/1X,'WETTING CAPABILITY IS NOT ACTIVE IN ANY LAYER')"_f);
    return;
  }
  units.write(IOUT, "(1X,/1X,'WETTING CAPABILITY IS ACTIVE IN',I4,' LAYERS')"_f, layers);
  units.readFree(IN, w.WETFACTOR, w.WETINTERVAL, w.IHDWET);
  w.WETINTERVAL = std::max(1, w.WETINTERVAL);
  units.writeFree(IOUT, " WETTING FACTOR=", w.WETFACTOR);
  units.writeFree(IOUT, " WETTING ITERATION INTERVAL=", w.WETINTERVAL);
  units.writeFree(IOUT, " IHDWET=", w.IHDWET);
}

void startFromBottom(Wetting& wetting, const Grid& grid, Flow& flow) {
  wetting.wetted.clear();
  wetting.told = false;
  for (int k = 1; k <= grid.NLAY; ++k) {
    const auto BOT = grid.bottom(k);
    const auto IBOUND = flow.IBOUND.layer(k);
    const auto HOLD = flow.HOLD.layer(k);
    for (int t = 0; t < grid.plane(); ++t)
      if (IBOUND[t] == 0) HOLD[t] = BOT[t];
  }
}

void wetAndDry(Wetting& wetting, const Planes& WETDRY, const FlowPackage& package, int k, const Time& time, Flow& flow, Units& units) {
  if (flow.easing) return;
  const Grid& grid = package.grid;
  const std::vector<Real>& W = WETDRY[k];
  const SaturatedLayer layer(package, k, flow);
  Conversions conversions(package, k, time, flow, units);
  const bool wets = !W.empty() && wetting.tried(flow.KOUTER);
  const int first = grid.cell(1, 1, k);

  const auto wet = [&](int t) {
    if (layer.IBOUND[t] != 0 || W[t] == 0) return;
    const auto head = wetting.newHead(first + t, W[t], grid, flow);
    if (!head) return;
    conversions.add("WET", first + t);
    flow.putBack(first + t, *head);
    flow.IBOUND[first + t] = Wetting::JUST_WET;
  };
  for (int t = 0; t < grid.plane() && wets && !wetting.inTurn; ++t) wet(t);

  for (int t = 0, n = first; t < grid.plane(); ++t, ++n) {
    if (wets && wetting.inTurn) wet(t);
    if (layer.IBOUND[t] == 0) continue;
    const double height = double{layer.TOP[t]} - layer.BOT[t];
    if (height < 0) package.refuseThickness(n, units);
    if (!isDry(layer.thickness(t), height, flow.IBOUND[n + grid.plane()])) continue;
    conversions.add("DRY", n);
    if (flow.IBOUND[n] < 0) package.refuseDryConstantHead(n, time, flow, units);
    flow.takeOut(n, package.HDRY);
  }
  conversions.print();
  wetting.tellGivenUp(grid, units);
  if (wets) std::ranges::replace(flow.IBOUND.layer(k), Wetting::JUST_WET, 1);
}

void Conversions::add(const char* marker, int cell) {
  const Place at = grid.place(cell);
  pending.push_back({marker, at.row, at.column});
  if (pending.size() == 5) print();
}

void Conversions::print() {
  if (pending.empty()) return;
  const int IOUT = units.LIST;
  if (!headed) units.write(IOUT, heading, flow.KOUTER, layer, time.KSTP, time.KPER);
  headed = true;

  const bool narrow = grid.NROW <= 999 && grid.NCOL <= 999;
  std::string line(narrow ? 4 : 1, ' ');
  for (std::size_t n = 0; n < pending.size(); ++n) {
    const Entry& e = pending[n];
    if (!narrow && n == 4) {
      units.write(IOUT, "(A)"_f, line);
      line.assign(1, ' ');
    }
    line += narrow ? formatText("(A3,'(',I3,',',I3,')   ')"_f, e.marker, e.row, e.column)
                   : formatText("(3X,A3,'(',I5,',',I5,')')"_f, e.marker, e.row, e.column);
  }
  units.write(IOUT, "(A)"_f, line);
  pending.clear();
}
