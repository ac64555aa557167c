#include "subsidence/arrayoutputs.h"

#include <algorithm>

#include "util/words.h"

void ArrayFormat::show(const Sheet& sheet, std::span<const Real> values, bool print, bool save, const Time& time,
                       Units& units) {
  if (print) printSheet(code, sheet, values, time, units);
  if (!save) return;
  if (unit > 0) return saveSheet({unit, ""}, sheet, values, time, units);
  if (!told) units.warn(units.LIST, "('NO UNIT IS GIVEN ON WHICH \"',A,'\" COULD BE SAVED')"_f, sheet.TEXT);
  told = true;
}

ArrayOutputs::ArrayOutputs(const Time& time, int arrays, int flags)
    : formats(static_cast<std::size_t>(arrays)), STEPBASE(time.NPER), flags(static_cast<std::size_t>(flags)) {
  int steps = 0;
  for (int p = 1; p <= time.NPER; ++p) {
    STEPBASE[p] = steps;
    steps += time.NSTEP[p];
  }
  wanted.resize(static_cast<std::size_t>(steps) * this->flags);
}

void ArrayOutputs::readFormats(int IN, std::span<const std::string_view> labels, Units& units) {
  Words record(UREADCOMMENT(IN, units.LIST, units), IN, units.LIST, units);
  units.write(units.LIST, "()"_f);
  for (std::size_t m = 0; m < formats.size(); ++m) {
    const std::string_view saving = labels[2 * m + 1], from = saving.substr(saving.find("SAVING ") + 7);
    formats[m].what = from.substr(0, from.rfind(" IS"));
    formats[m].code = record.integer();
    formats[m].unit = record.integer();
    units.write(units.LIST, "(A,I4,/,A,I4)"_f, labels[2 * m], formats[m].code, labels[2 * m + 1], formats[m].unit);
  }
}

namespace {

// A span of numbers from 1 to `last`, whatever was typed. A model without stress periods has none.
struct Span { int from, to; };
Span within(int from, int to, int last) {
  if (last < 1) return {1, 0};
  to = std::clamp(to, 1, last);
  return {std::min(std::clamp(from, 1, last), to), to};
}

}  // namespace

void ArrayOutputs::readRecords(int count, int IN, const Time& time, Units& units) {
  std::vector<int> asked(flags);
  for (int n = 0; n < count; ++n) {
    Words record(UREADCOMMENT(IN, units.LIST, units), IN, units.LIST, units);
    const int period1 = record.integer(), period2 = record.integer(), step1 = record.integer(), step2 = record.integer();
    for (int& flag : asked) flag = record.integer();
    const Span periods = within(period1, period2, time.NPER);
    for (int p = periods.from; p <= periods.to; ++p) {
      const Span steps = within(step1, step2, time.NSTEP[p]);
      for (int s = steps.from; s <= steps.to; ++s)
        for (std::size_t f = 0; f < flags; ++f)
          if (asked[f] >= 0) wanted[column(p, s) * flags + f] = asked[f] > 0;
    }
  }
  for (std::size_t m = 0; m < formats.size(); ++m)
    for (std::size_t at = 2 * m + 1; at < wanted.size() && formats[m].unit > 0; at += flags)
      if (wanted[at]) units.resultUnits[formats[m].unit] = {std::string(formats[m].what)};
}

bool ArrayOutputs::wants(int flag, const Time& time) const {
  return wanted[column(time.KPER, time.KSTP) * flags + static_cast<std::size_t>(flag) - 1];
}

void ArrayOutputs::show(int m, std::string_view TEXT, int layer, int number, std::span<const Real> values,
                        const Grid& grid, const Time& time, Units& units) {
  Format& format = formats[static_cast<std::size_t>(m) - 1];
  format.show({TEXT, grid.NCOL, grid.NROW, layer}, values, prints(m, time), false, time, units);
  format.show({TEXT, grid.NCOL, grid.NROW, number}, values, false, saves(m, time), time, units);
}
