#include "records/records.h"

#include <cctype>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <limits>

#include "records/numbers.h"

BadRecord notWritten() {
  return {std::string("THE FILE CAN'T BE WRITTEN TO ITS END: ") + std::strerror(errno)};
}

void Pen::grow(std::size_t columns) {
  const std::size_t wanted = std::max(2 * size, std::max<std::size_t>(1024, at + columns));
  std::unique_ptr<char[]> larger(new char[wanted]);
  if (end > 0) std::memcpy(larger.get(), room.get(), end);
  room = std::move(larger);
  size = wanted;
}

void Pen::toColumn(std::size_t column) {
  const std::size_t target = start + column - 1;
  if (target > end) {
    at = end;
    const std::size_t columns = target - end;
    std::memset(field(columns), ' ', columns);
  }
  at = target;
}

void Pen::endRecord() {
  at = end;
  *field(1) = '\n';
  start = at;
  if (file && start > (1 << 16)) flush();
}

void Pen::append(const void* bytes, std::size_t count) {
  if (count > (1 << 16) && file) {
    flush();
    passed += count;
    if (std::fwrite(bytes, 1, count, file) != count) throw notWritten();
    return;
  }
  if (count > 0) std::memcpy(field(count), bytes, count);
  start = at;
  if (file && start > (1 << 16)) flush();
}

void Pen::flush() {
  const std::size_t count = start;
  start = at = end = 0;
  passed += count;
  if (count > 0 && std::fwrite(room.get(), 1, count, file) != count) throw notWritten();
}

bool TextSource::next(std::string_view& line) {
  if (done) return false;
  const std::size_t end = std::min(rest.find('\n'), rest.size());
  line = rest.substr(0, end);
  done = end == rest.size();
  rest.remove_prefix(done ? end : end + 1);
  return true;
}

namespace {

// The steps of a format in the order in which they are carried out, groups as often as they say.
class Walk {
 public:
  explicit Walk(const Format& f) : f(f) {}
  const Edit* next() {  // nullptr at the end of the format
    while (at < f.steps.size()) {
      const Edit& e = f.steps[at++];
      if (e.kind == Edit::Open) left[depth++] = e.repeat;
      else if (e.kind != Edit::Close) return &e;
      else if (--left[depth - 1] > 0) at = e.start;
      else --depth;
    }
    return nullptr;
  }
  void again() { at = f.again; }

 private:
  const Format& f;
  std::size_t at = 0;
  int depth = 0;
  int left[FormatLimits::maxNesting];
};

bool takesItem(const Edit& e) { return e.kind <= Edit::Text; }

// The items of a call, one value after another.
template <class Item>
class Items {
 public:
  explicit Items(std::span<const Item> items) : item(items.data()), last(items.data() + items.size()) { settle(); }
  bool none() const { return item == last; }
  const Item& run() const { return *item; }
  template <class T>
  T* numbers() const { return static_cast<T*>(item->data) + used; }
  int atMost(int wanted) const {  // of the values left in this run; a text is one
    if (item->kind == Item::Text) return 1;
    return static_cast<int>(std::min<std::size_t>(static_cast<std::size_t>(wanted), item->count - used));
  }
  void pass(int values) {
    used += static_cast<std::size_t>(values);
    if (item->kind == Item::Text || used == item->count) ++item, used = 0;
    settle();
  }

 private:
  void settle() { while (item != last && item->count == 0 && item->kind != Item::Text) ++item; }
  const Item* item;
  const Item* last;
  std::size_t used = 0;
};

[[noreturn]] void noField(const Format& f, const char* what) {
  throw BadRecord{"THE FORMAT " + f.text.substr(0, 200) + " HAS NO FIELD FOR " + what};
}

// Integers go into I and G, reals into F, E, D and G, texts into A.
template <class Item>
void checkField(const Format& f, const Edit& e, const Item& item) {
  const bool text = item.kind == Item::Text, integer = item.kind < Item::Float;
  if (text && e.kind != Edit::Text) noField(f, "A TEXT");
  if (integer && e.kind != Edit::Integer && e.kind != Edit::General) noField(f, "AN INTEGER");
  if (!text && !integer && (e.kind == Edit::Text || e.kind == Edit::Integer)) noField(f, "A REAL NUMBER");
}

// An integer with all its digits, apart from the word before it.
template <class T>
void putWhole(Pen& pen, const Edit& e, T v) {
  const int length = static_cast<int>(std::to_string(v).size()), width = std::max(e.width, length);
  if (length > e.width && std::isalnum(static_cast<unsigned char>(pen.last()))) pen.blanks(1);
  putInteger(pen.field(static_cast<std::size_t>(width)), width, e.digits, v);
}

template <class T>
void putNumbers(Pen& pen, const Edit& e, int scale, const T* v, int count) {
  if constexpr (std::is_integral_v<T>)
    if (e.widens) return putWhole(pen, e, *v);
  const std::size_t width = static_cast<std::size_t>(e.width);
  char* to = pen.field(width * static_cast<std::size_t>(count));
  for (int n = 0; n < count; ++n, to += width) {
    if constexpr (std::is_integral_v<T>) putInteger(to, e.width, e.kind == Edit::Integer ? e.digits : -1, v[n]);
    else if (e.kind == Edit::Fixed) putFixed(to, e.width, e.digits, scale, v[n]);
    else {
      // An exponent below -99 has no room for its letter, and other programs can't read the number. So little is nothing.
      const double value = e.exponent == 0 && std::abs(v[n]) < 1e-99 ? 0 : v[n];
      e.kind == Edit::General ? putGeneral(to, e, scale, value) : putExponent(to, e, scale, value);
    }
  }
}

void putText(Pen& pen, int columns, std::string_view text) {
  const std::size_t width = columns > 0 ? static_cast<std::size_t>(columns) : text.size();
  if (width == 0) return;  // the pen may have no room yet
  const std::size_t shown = std::min(width, text.size());
  char* to = pen.field(width);
  std::memset(to, ' ', width - shown);
  if (shown > 0) std::memcpy(to + width - shown, text.data(), shown);
}

void putItems(Pen& pen, const Format& f, const Edit& e, int scale, Items<OutItem>& items) {
  for (int left = e.repeat; left > 0 && !items.none();) {
    const OutItem& run = items.run();
    checkField(f, e, run);
    const int count = items.atMost(left);
    switch (run.kind) {
      case OutItem::Int: putNumbers(pen, e, scale, items.numbers<const int>(), count); break;
      case OutItem::Long: putNumbers(pen, e, scale, items.numbers<const long>(), count); break;
      case OutItem::Float: putNumbers(pen, e, scale, items.numbers<const float>(), count); break;
      case OutItem::Double: putNumbers(pen, e, scale, items.numbers<const double>(), count); break;
      case OutItem::Text: putText(pen, e.width, {static_cast<const char*>(run.data), run.count}); break;
    }
    items.pass(count);
    left -= count;
  }
}

}  // namespace

void writeRecords(Pen& pen, const Format& f, std::span<const OutItem> list) {
  Items<OutItem> items(list);
  Walk walk(f);
  int scale = 0;
  bool used = false;  // an item since the format began anew
  for (;;) {
    const Edit* e = walk.next();
    if (!e) {
      pen.endRecord();
      if (items.none()) return;
      if (!used) noField(f, "THE VALUES");
      used = false;
      walk.again();
      continue;
    }
    if (items.none() && (takesItem(*e) || e->kind == Edit::Colon)) return pen.endRecord();
    switch (e->kind) {
      case Edit::Constant:
        std::memcpy(pen.field(static_cast<std::size_t>(e->width)), f.text.data() + e->start,
                    static_cast<std::size_t>(e->width));
        break;
      case Edit::Blanks: pen.blanks(static_cast<std::size_t>(e->width)); break;
      case Edit::Column: pen.toColumn(static_cast<std::size_t>(e->width)); break;
      case Edit::Record:
        for (int n = 0; n < e->repeat; ++n) pen.endRecord();
        break;
      case Edit::Scale: scale = e->width; break;
      default:
        if (!takesItem(*e)) break;
        putItems(pen, f, *e, scale, items);
        used = true;
    }
  }
}

void writeFreeRecord(Pen& pen, std::span<const OutItem> list) {
  bool afterText = false;
  for (const OutItem& item : list) {
    const bool text = item.kind == OutItem::Text;
    if (text && !afterText) pen.blanks(1);
    if (text) putText(pen, 0, {static_cast<const char*>(item.data), item.count});
    afterText = text;
    for (std::size_t n = 0; n < item.count && !text; ++n) {
      if (item.kind >= OutItem::Float) pen.blanks(1);
      switch (item.kind) {
        case OutItem::Int: putInteger(pen.field(12), 12, -1, static_cast<const int*>(item.data)[n]); break;
        case OutItem::Long: putInteger(pen.field(21), 21, -1, static_cast<const long*>(item.data)[n]); break;
        case OutItem::Float: putFree(pen.field(16), static_cast<const float*>(item.data)[n]); break;
        default: putFree(pen.field(25), static_cast<const double*>(item.data)[n]);
      }
    }
  }
  pen.endRecord();
}

namespace {

// At least one number, and nothing else.
bool onlyNumbers(std::string_view text) {
  constexpr std::string_view separators = " \t\r,;";
  bool any = false;
  for (;;) {
    text.remove_prefix(std::min(text.find_first_not_of(separators), text.size()));
    if (text.empty()) return any;
    std::string_view word = text.substr(0, text.find_first_of(separators));
    text.remove_prefix(word.size());
    const std::size_t digits = word.find_first_not_of("0123456789");
    if (digits > 0 && digits < word.size() && word[digits] == '*') word.remove_prefix(digits + 1);  // its repeats
    double number;
    if (!getReal(word, 0, 0, false, number)) return false;
    any = true;
  }
}

// The record being read, column by column.
struct Line {
  std::string_view text;
  std::size_t at = 0;
  bool commas = false, blank = false;

  explicit Line(Source& source) {
    if (!source.next(text)) throw EndOfRecords{"A LINE"};
    commas = text.find(',') != text.npos;
    blank = text.find_first_not_of(" \t") == text.npos;
  }

  // The next columns; fewer where the line is shorter. A comma ends the field of a number early.
  std::string_view field(int width, bool number) {
    std::string_view f = at < text.size() ? text.substr(at, static_cast<std::size_t>(width)) : std::string_view();
    const std::size_t comma = number && commas ? f.find(',') : f.npos;
    if (comma == f.npos) {
      at += static_cast<std::size_t>(width);
      return f;
    }
    at += comma + 1;
    return f.substr(0, comma);
  }
};

template <class T>
constexpr const char* nameOf = std::is_integral_v<T> ? "AN INTEGER" : "A REAL NUMBER";

[[noreturn]] void badValue(const std::string& wanted, std::string_view found, std::size_t column,
                           const std::string& where = "") {
  const std::size_t blanks = std::min(found.find_first_not_of(' '), found.size());
  found = found.substr(blanks, found.find_last_not_of(' ') + 1 - blanks);
  throw BadRecord{wanted + " IS WANTED" + where + ", NOT \"" + std::string(found.substr(0, 50)) + '"', column + blanks};
}

template <class T>
void getNumbers(Line& line, const Edit& e, int scale, bool blankZero, T* v, int count) {
  for (int n = 0; n < count; ++n) {
    const std::size_t column = line.at + 1;
    const std::string_view field = line.field(e.width, true);
    bool good;
    if constexpr (std::is_integral_v<T>) good = getInteger(field, blankZero, v[n]);
    else good = getReal(field, e.digits, scale, blankZero, v[n]);
    if (good) continue;
    const std::size_t last = column + static_cast<std::size_t>(e.width) - 1;
    badValue(nameOf<T>, field, column, " IN COLUMNS " + std::to_string(column) + " TO " + std::to_string(last) +
                                           (field.find('\t') == field.npos ? "" : " (A TAB IS ONE COLUMN)"));
  }
}

void getText(Line& line, int width, std::string& text) {
  if (width == 0) width = static_cast<int>(line.text.size() - std::min(line.at, line.text.size()));
  text = line.field(width, false);
  text.resize(static_cast<std::size_t>(width), ' ');
}

void getItems(Source& source, Line& line, const Format& f, const Edit& e, int scale, bool blankZero,
              Items<InItem>& items) {
  if (line.blank && e.kind != Edit::Text) source.note(Slip::Blank);
  int left = e.repeat;
  while (left > 0 && !items.none()) {
    const InItem& run = items.run();
    checkField(f, e, run);
    const int count = items.atMost(left);
    switch (run.kind) {
      case InItem::Int: getNumbers(line, e, scale, blankZero, items.numbers<int>(), count); break;
      case InItem::Float: getNumbers(line, e, scale, blankZero, items.numbers<float>(), count); break;
      case InItem::Double: getNumbers(line, e, scale, blankZero, items.numbers<double>(), count); break;
      case InItem::Text: getText(line, e.width, *static_cast<std::string*>(run.data)); break;
    }
    items.pass(count);
    left -= count;
  }
  if (left == 0 || e.kind == Edit::Text || line.at >= line.text.size()) return;
  const std::size_t unread = static_cast<std::size_t>(left) * static_cast<std::size_t>(e.width);
  if (onlyNumbers(line.text.substr(line.at, unread))) source.note(Slip::LeftOver);
}

}  // namespace

void readRecords(Source& source, const Format& f, std::span<const InItem> list) {
  Items<InItem> items(list);
  Walk walk(f);
  int scale = 0;
  bool blankZero = false, used = false;
  Line line(source);
  for (;;) {
    const Edit* e = walk.next();
    if (!e) {
      if (items.none()) return;
      if (!used) noField(f, "THE VALUES");
      used = false;
      walk.again();
      line = Line(source);
      continue;
    }
    if (items.none() && (takesItem(*e) || e->kind == Edit::Colon)) return;
    switch (e->kind) {
      case Edit::Constant:
      case Edit::Blanks: line.at += static_cast<std::size_t>(e->width); break;
      case Edit::Column: line.at = static_cast<std::size_t>(e->width) - 1; break;
      case Edit::Record:
        for (int n = 0; n < e->repeat; ++n) line = Line(source);
        break;
      case Edit::Scale: scale = e->width; break;
      case Edit::BlankZero: blankZero = e->width; break;
      default:
        if (!takesItem(*e)) break;
        getItems(source, line, f, *e, scale, blankZero, items);
        used = true;
    }
  }
}

namespace {

// Free-form input: values separated by blanks, tabs, line ends, or one comma (or semicolon) among them. Two commas with
// nothing between leave an item as it was, r*value stands for r values, and a slash ends the reading.
class FreeReader {
 public:
  explicit FreeReader(Source& source) : source(source) {}

  template <class T>
  void numbers(T* v, std::size_t count) {
    wanted = nameOf<T>;
    for (T* last = v + count; v < last; ++v) {
      if (repeats == 0) {
        if (!toValue()) return source.note(Slip::Empty);
        if (quick(*v)) continue;
        word();
      }
      --repeats;
      if (value.empty()) source.note(Slip::Empty);
      else if (!convert(*v)) badValue(nameOf<T>, value, column);
    }
  }
  void text(std::string& t) {
    wanted = "A TEXT";
    if (repeats == 0) {
      if (!toValue()) return;
      word();
    }
    --repeats;
    if (quoted || !value.empty()) t = value;
  }
  void finish() {
    if (!first) return nextLine();  // a read without items passes over one line
    if (repeats > 0 || onlyNumbers({at, end})) source.note(Slip::LeftOver);
  }

 private:
  static bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\r'; }
  static bool isComma(char c) { return c == ',' || c == ';'; }
  static bool isSeparator(char c) { return isBlank(c) || isComma(c) || c == '/'; }

  void nextLine() {
    std::string_view line;
    if (!source.next(line)) throw EndOfRecords{wanted};
    first = at = line.data();
    end = at + line.size();
  }

  // Goes to where the next value begins; false when a slash ends the reading.
  bool toValue() {
    for (;;) {
      while (at < end && isBlank(*at)) ++at;
      if (at == end) nextLine();
      else if (*at == '/') return false;
      else if (!isComma(*at) || comma) return true;
      else ++at, comma = true;
    }
  }

  // The usual case: a plain number that ends at a separator.
  template <class T>
  bool quick(T& v) {
    T number;
    const auto [stop, error] = std::from_chars(at, end, number);
    if (error != std::errc() || (stop < end && !isSeparator(*stop))) return false;
    if (std::is_integral_v<T> && number == std::numeric_limits<T>::min()) return false;  // see getInteger
    v = number;
    at = stop;
    comma = false;
    return true;
  }

  // The value that begins here, with its repeats. At a comma it is missing.
  void word() {
    column = static_cast<std::size_t>(at - first) + 1;
    repeats = 1;
    quoted = false;
    const char* digits = at;
    while (digits < end && *digits >= '0' && *digits <= '9') ++digits;
    if (digits > at && digits < end && *digits == '*') {
      const bool good = std::from_chars(at, digits, repeats).ec == std::errc() && repeats > 0;
      if (!good) badValue("A COUNT", {at, digits}, column);
      at = digits + 1;
    }
    if (at < end && (*at == '\'' || *at == '"')) {
      quotedText();
    } else {
      const char* start = at;
      while (at < end && !isSeparator(*at)) ++at;
      value.assign(start, at);
    }
    comma = at < end && isComma(*at);
    at += comma;
  }

  void quotedText() {
    const char quote = *at++;
    quoted = true;
    value.clear();
    for (; at < end; ++at) {
      if (*at == quote) {
        ++at;
        if (at == end || *at != quote) return;
      }
      value += *at;
    }
    throw BadRecord{"THE QUOTE THAT BEGINS HERE HAS NO END IN THIS LINE", column};
  }

  bool convert(int& v) const { return !quoted && getInteger(value, false, v); }
  template <class T>
  bool convert(T& v) const { return !quoted && getReal(value, 0, 0, false, v); }

  Source& source;
  const char* wanted = "A LINE";
  const char* first = nullptr;  // of the line, which goes on at `at`
  const char* at = nullptr;
  const char* end = nullptr;
  bool comma = true;   // one was met since the last value; a record that begins with a comma leaves out its first value
  long repeats = 0;    // of `value` still to come
  std::string value;   // empty: the item keeps what it had
  bool quoted = false;
  std::size_t column = 0;
};

}  // namespace

void readFreeRecords(Source& source, std::span<const InItem> items) {
  FreeReader reader(source);
  for (const InItem& item : items) {
    switch (item.kind) {
      case InItem::Int: reader.numbers(static_cast<int*>(item.data), item.count); break;
      case InItem::Float: reader.numbers(static_cast<float*>(item.data), item.count); break;
      case InItem::Double: reader.numbers(static_cast<double*>(item.data), item.count); break;
      case InItem::Text: reader.text(*static_cast<std::string*>(item.data)); break;
    }
  }
  reader.finish();
}
