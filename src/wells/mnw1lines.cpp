#include "wells/mnw1lines.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "records/numbers.h"
#include "util/words.h"

std::optional<std::string> Mnw1Lines::next(Units& units) {
  if (waiting) return std::exchange(waiting, std::nullopt);
  const auto has = [](const std::string& line, std::string_view word) { return line.find(word) != line.npos; };
  for (;;) {
    std::string line;
    bool ended = units.tryReadLine(redirected ? redirected : IN, line, 256) != Outcome::Read;
    if (!ended && line[0] == '#') continue;
    line.resize(std::min(line.size(), line.find('!')));
    const std::string capitals = upper(line);
    if (has(capitals, "REDIRECT") && has(line, ":")) {
      redirect(line, units);
      continue;
    }
    ended = ended || (has(capitals, "RETURN") && has(capitals, "CONTROL"));
    if (!ended) {
      const std::size_t end = capitals.find("<END>");
      return end == line.npos ? line : line.substr(0, end + 5);
    }
    if (!redirected) return std::nullopt;
    units.close(std::exchange(redirected, 0));
  }
}

void Mnw1Lines::redirect(const std::string& line, Units& units) {
  std::string file = line.substr(line.find(':') + 1, 128);
  file.erase(0, std::min(file.find_first_not_of(' '), file.size()));
  file.resize(std::min(file.size(), file.find("  ")));
  file.resize(file.find_last_not_of(' ') + 1);
  if (redirected) {
    units.write(units.LIST, "(/,' A FILE THAT MNW1 WAS REDIRECTED TO CAN''T REDIRECT IT AGAIN: ',A)"_f, file);
    USTOP();
  }
  const int unit = units.firstFree(69);
  if (!units.tryOpen(unit, file, Form::Formatted, Status::Old, Action::Read)) {
    units.write(0, "(/,'  ERROR opening auxillary input file  ',//,2X,' The file:',2X,A40,' does not exist.',/)"_f,
                file);
    USTOP();
  }
  redirected = unit;
}

Numbers SGWF1MNW1PARSE(std::string_view text, std::size_t wanted) {
  constexpr std::string_view separators = " \t,:=\r";
  Numbers found;
  int skipped = 0;
  while (found.values.size() < wanted) {
    const std::size_t first = text.find_first_not_of(separators, found.end);
    if (first == text.npos) break;
    const std::size_t end = std::min(text.find_first_of(separators, first), text.size());
    double number;
    if (getReal(text.substr(first, end - first), 0, 0, false, number) && std::isfinite(number)) {
      found.values.push_back(number);
      found.skipped = skipped;
    } else {
      ++skipped;
    }
    found.end = end;
  }
  return found;
}

int nearest(double number) { return static_cast<int>(std::round(std::clamp(number, -2e9, 2e9))); }

std::optional<std::string> from(std::string_view word, const std::string& line, const std::string& text) {
  const std::size_t at = line.find(word);
  return at == line.npos ? std::nullopt : std::optional(text.substr(at + word.size()));
}
std::string upToBlank(std::string_view text) { return std::string(text.substr(0, text.find_first_of(" \t\r"))); }
