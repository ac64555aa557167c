#pragma once
#include <cstddef>
#include <string_view>

// One step of a format.
struct Edit {
  enum Kind : char {
    Integer,   // Iw.m
    Fixed,     // Fw.d
    Exponent,  // Ew.d, Ew.dEe, Dw.d
    General,   // Gw.d: as Fixed where the digits allow it
    Text,      // A, Aw
    Constant,  // 'text' or 4Htext: `width` characters of the format from `start` on
    Blanks,    // nX
    Column,    // Tn
    Record,    // /
    Colon,     // : ends the output when no item is left
    Scale,     // kP
    BlankZero, // BZ: blanks inside a number are zeros when it is read; BN: they are nothing (`width` 1 or 0)
    Open,      // a group, done `repeat` times
    Close      // its end; `start` is the first step inside
  };
  Kind kind;
  char letter = 'E';       // of the exponent
  int repeat = 1;
  int width = 0;           // columns; 0 where the item decides. The number that belongs to X, T and P
  int digits = -1;         // behind the point, or the least number of digits of an integer
  int exponent = 0;        // digits of the exponent; 0: two, or three without the letter
  std::size_t start = 0;
};

// These keep a slip of the finger from filling the memory or the disk.
struct FormatLimits {
  static constexpr int maxRepeat = 10'000'000, maxWidth = 10'000, maxDigits = 100, maxNesting = 10;
  static constexpr long maxIdle = 100'000;  // columns and records that a format may fill without using up an item
};

// Takes the text of a format apart. The compiler runs it over every format in the source, the program over those that
// users type.
template <class Add>  // called with each step
class FormatReader : FormatLimits {
 public:
  constexpr FormatReader(std::string_view text, Add add) : text(text), add(add) {}

  // Nothing when all is well, otherwise what is wrong.
  constexpr const char* read() {
    if (peek() != '(') return "a format begins with a parenthesis";
    ++at;
    long idle = 0;
    bool usesItems = false;
    list(0, idle, usesItems);
    return error;
  }
  constexpr std::size_t end() const { return at; }  // behind the last parenthesis

 private:
  constexpr void list(int depth, long& idle, bool& usesItems) {
    while (!error) {
      const char c = peek();
      if (c == '\0') return fail("a parenthesis is not closed");
      ++at;
      if (c == ')') return;
      if (c == ',') continue;
      if (c == '/' || c == ':' || c == '\'' || c == '"') {
        --at;
        step(1, false, idle, usesItems);
        continue;
      }
      --at;
      const bool negative = c == '-';
      if (c == '-' || c == '+') ++at;
      const bool counted = isDigit(peek());
      const int count = counted ? number() : 1;
      if (error) return;
      if (upper(peek()) == 'P' && counted) {
        ++at;
        if (count > maxDigits) return fail("the scale factor is too large");
        add(Edit{.kind = Edit::Scale, .width = negative ? -count : count});
        continue;
      }
      if (c == '-' || c == '+') return fail("a sign belongs to a scale factor only");
      if (count == 0) return fail("a repeat of 0");
      if (peek() != '(') {
        step(count, counted, idle, usesItems);
        continue;
      }
      ++at;
      if (depth == maxNesting) return fail("too many parentheses within each other");
      long inside = 0;
      bool takes = false;
      add(Edit{.kind = Edit::Open, .repeat = count});
      list(depth + 1, inside, takes);
      add(Edit{.kind = Edit::Close});
      spend(takes ? inside : inside * count, idle);
      usesItems |= takes;
    }
  }

  constexpr void step(int count, bool counted, long& idle, bool& usesItems) {
    const char c = upper(peek());
    ++at;
    switch (c) {
      case '/':
        spend(count, idle);
        return add(Edit{.kind = Edit::Record, .repeat = count});
      case ':': return add(Edit{.kind = Edit::Colon});
      case '\'':
      case '"': return constant(c, idle);
      case 'H':
        if (!counted || text.size() - at < static_cast<std::size_t>(count)) return fail("H needs its count of characters");
        spend(count, idle);
        add(Edit{.kind = Edit::Constant, .width = count, .start = at});
        at += static_cast<std::size_t>(count);
        return;
      case 'X':
        spend(count, idle);
        return add(Edit{.kind = Edit::Blanks, .width = count});
      case 'T': {
        const int column = width("T needs a column");
        if (column == 0) return fail("T needs a column");
        spend(column, idle);
        return add(Edit{.kind = Edit::Column, .width = column});
      }
      case 'B': {
        const char blank = upper(peek());
        if (blank != 'N' && blank != 'Z') return fail("an unknown edit descriptor");
        ++at;
        return add(Edit{.kind = Edit::BlankZero, .width = blank == 'Z'});
      }
      case 'A':
        usesItems = true;
        return add(Edit{.kind = Edit::Text, .repeat = count, .width = isDigit(peek()) ? width("") : 0});
      case 'I':
      case 'F':
      case 'E':
      case 'D':
      case 'G': break;
      default: return fail("an unknown edit descriptor");
    }
    usesItems = true;
    Edit e{.kind = c == 'I' ? Edit::Integer : c == 'F' ? Edit::Fixed : c == 'G' ? Edit::General : Edit::Exponent};
    e.letter = c == 'D' ? 'D' : 'E';
    e.repeat = count;
    e.width = width("a number needs its columns");
    if (e.width == 0) return fail("a number needs its columns");
    if (c != 'I') e.digits = 0;
    if (peek() == '.') {
      ++at;
      e.digits = isDigit(peek()) ? number() : 0;
      if (e.digits > maxDigits) return fail("too many digits");
    }
    if ((c == 'E' || c == 'G') && upper(peek()) == 'E' && isDigit(after())) {
      ++at;
      e.exponent = number();
      if (e.exponent > 9) return fail("too many digits in the exponent");
    }
    add(e);
  }

  // A doubled quote inside stands for one: the first of the two ends a piece of text, the second is passed over.
  constexpr void constant(char quote, long& idle) {
    for (;;) {
      const std::size_t start = at;
      while (at < text.size() && text[at] != quote) ++at;
      if (at == text.size()) return fail("a quote is not closed");
      const bool doubled = at + 1 < text.size() && text[at + 1] == quote;
      const std::size_t length = at - start + doubled;
      if (length > static_cast<std::size_t>(maxIdle)) return fail("a text is too long");
      spend(static_cast<long>(length), idle);
      if (length > 0) add(Edit{.kind = Edit::Constant, .width = static_cast<int>(length), .start = start});
      at += 1 + doubled;
      if (!doubled) return;
    }
  }

  constexpr int width(const char* missing) {
    if (!isDigit(peek())) return fail(missing), 0;
    const int n = number();
    if (n > maxWidth) fail("too many columns");
    return n;
  }
  constexpr int number() {
    int n = 0;
    for (; at < text.size() && isDigit(text[at]); ++at) {
      n = 10 * n + (text[at] - '0');
      if (n > maxRepeat) return fail("a number is too large"), 0;
    }
    return n;
  }
  constexpr void spend(long columns, long& idle) {
    idle += columns;
    if (idle > maxIdle) fail("the format fills too many columns or lines by itself");
  }

  constexpr char peek() {  // the next character that isn't a blank; '\0' at the end
    while (at < text.size() && (text[at] == ' ' || text[at] == '\t')) ++at;
    return at < text.size() ? text[at] : '\0';
  }
  constexpr char after() const { return at + 1 < text.size() ? text[at + 1] : '\0'; }
  static constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }
  static constexpr char upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }
  constexpr void fail(const char* what) {
    if (!error) error = what;
  }

  std::string_view text;
  Add add;
  std::size_t at = 0;
  const char* error = nullptr;
};
