#include "records/format.h"

#include <unordered_map>

#include "records/records.h"
#include "records/stop.h"

Format::Format(std::string_view t, bool ofSource) : text(t) {
  std::vector<std::size_t> open;
  FormatReader reader(std::string_view(text), [&](Edit e) {
    if (e.kind == Edit::Open) {
      if (open.empty()) again = steps.size();
      open.push_back(steps.size());
    } else if (e.kind == Edit::Close) {
      e.start = open.back() + 1;
      open.pop_back();
    }
    const bool alone = steps.empty() || steps.back().kind > Edit::Text;  // nothing else ends where it begins
    e.widens = ofSource && e.kind == Edit::Integer && e.repeat == 1 && open.empty() && alone;
    steps.push_back(e);
  });
  reader.read();
}

FormatText::operator const Format&() const {
  static std::unordered_map<const char*, const Format> formats;  // by where the text stands: that never changes
  const auto found = formats.find(text);
  return found != formats.end() ? found->second : formats.emplace(text, std::string_view(text, size)).first->second;
}

std::optional<Format> Format::fromUser(std::string_view text) {
  constexpr std::size_t longest = 2000;
  if (text.size() > longest) return std::nullopt;
  FormatReader reader(text, [](const Edit&) {});
  if (reader.read()) return std::nullopt;
  return Format(text.substr(0, reader.end()), false);
}

std::string formatText(const Format& f, std::span<const OutItem> items) {
  Pen pen;
  try {
    writeRecords(pen, f, items);
  } catch (const BadRecord& bad) {
    USTOP(bad.what);
  }
  return std::string(pen.text().substr(0, pen.text().size() - 1));
}

bool scanText(std::string_view text, const Format& f, std::span<const InItem> items) {
  TextSource source(text);
  try {
    readRecords(source, f, items);
    return true;
  } catch (const BadRecord&) {
  } catch (const EndOfRecords&) {
  }
  return false;
}

bool scanFree(std::string_view text, std::span<const InItem> items) {
  TextSource source(text);
  try {
    readFreeRecords(source, items);
    return true;
  } catch (const BadRecord&) {
  } catch (const EndOfRecords&) {
  }
  return false;
}
