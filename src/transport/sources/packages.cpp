#include "transport/sources/packages.h"

#include <algorithm>

namespace {

struct Taker {
  std::string_view type;
  TakeWater* take;
};

constexpr Taker TAKERS[] = {
    {"WEL", QSL1WEL6BD}, {"DRN", QSL1DRN6BD}, {"RIV", QSL1RIV6BD}, {"EVT", QSL1EVT6BD}, {"GHB", QSL1GHB6BD},
    {"RCH", QSL1RCH6BD}, {"FHB", QSL1FHB1BD}, {"ETS", QSL1EVT6BD}, {"DRT", QSL1DRT1BD},
    {"SFR", [](const OutsideWater&, const Grid& grid, const Time&, const Flow&, Transport& t, Units& units) {
       QSL1SFR2RT(*t.others.sfr, t.others.lak, grid, t, units);
     }},
    {"LAK", [](const OutsideWater&, const Grid& grid, const Time&, const Flow& flow, Transport& t, Units& units) {
       QSL1LAK3BD(*t.others.lak, grid, flow, t, units);
     }},
    {"MNW1", [](const OutsideWater&, const Grid&, const Time& time, const Flow&, Transport& t, Units& units) {
       QSL1MNW1BD(*t.others.mnw1, time, t, units);
     }},
    {"MNW2", [](const OutsideWater&, const Grid&, const Time& time, const Flow&, Transport& t, Units& units) {
       QSL1MNW2BD(*t.others.mnw2, time, t, units);
     }}};

const Taker* takerOf(std::string_view type) {
  const auto found = std::ranges::find(TAKERS, type, &Taker::type);
  return found != std::end(TAKERS) ? found : nullptr;
}

}  // namespace

bool takesWaterOf(std::string_view type) { return takerOf(type) != nullptr; }

void takeWater(const OutsideWater& water, const Grid& grid, const Time& time, const Flow& flow, Transport& t, Units& units) {
  if (const Taker* taker = takerOf(water.type)) taker->take(water, grid, time, flow, t, units);
}
