#pragma once
#include <cstddef>
#include <string_view>
#include <type_traits>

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
  bool widens = false;     // an integer that doesn't fit takes more columns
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
    if (peek() != '(') fail("a format begins with a parenthesis");
    ++at;
    list(0);
    return error;
  }
  constexpr std::size_t end() const { return at; }  // behind the last parenthesis

 private:
  // What a part of a format does by itself, and whether it takes items. Where it does, they end its repeats.
  struct Use {
    long idle = 0;
    bool items = false;
  };

  constexpr Use list(int depth) {  // up to the closing parenthesis; commas don't matter
    Use use;
    while (!error) {
      const char first = peek();
      if (first == ')' || first == ',') {
        ++at;
        if (first == ')') break;
        continue;
      }
      const bool sign = first == '-' || first == '+';
      at += sign;
      const bool counted = isDigit(peek());
      const int count = counted ? number(maxRepeat) : 1;
      const char c = upper(peek());
      if (c == 'P' && counted) {
        ++at;
        if (count > maxDigits) fail("the scale factor is too large");
        add(Edit{.kind = Edit::Scale, .width = first == '-' ? -count : count});
      } else if (sign) {
        fail("a sign belongs to a scale factor only");
      } else if (count == 0) {
        fail("a repeat of 0");
      } else if (c == '(') {
        ++at;
        if (depth == maxNesting) fail("too many parentheses within each other");
        if (error) break;
        add(Edit{.kind = Edit::Open, .repeat = count});
        const Use inside = list(depth + 1);
        add(Edit{.kind = Edit::Close});
        use.idle += inside.items ? inside.idle : (inside.idle + 1) * count;  // an empty group takes time, too
        use.items |= inside.items;
      } else {
        step(c, count, counted, use);
      }
      if (use.idle > maxIdle) fail("the format fills too many columns or lines by itself");
    }
    return use;
  }

  constexpr void step(char c, int count, bool counted, Use& use) {
    if (c == '\0') return fail("a parenthesis is not closed");
    ++at;
    if (counted && std::string_view("'\":TB").find(c) != std::string_view::npos) return fail("it can't be repeated so");
    switch (c) {
      case '\'':
      case '"': return constant(c, use);
      case ':': return add(Edit{.kind = Edit::Colon});
      case '/':
        use.idle += count;
        return add(Edit{.kind = Edit::Record, .repeat = count});
      case 'X':
        use.idle += count;
        return add(Edit{.kind = Edit::Blanks, .width = count});
      case 'T': {
        const int column = width();
        use.idle += column;
        return add(Edit{.kind = Edit::Column, .width = column});
      }
      case 'H':
        if (!counted || text.size() - at < static_cast<std::size_t>(count)) return fail("H needs a count");
        use.idle += count;
        add(Edit{.kind = Edit::Constant, .width = count, .start = at});
        at += static_cast<std::size_t>(count);
        return;
      case 'B': {
        const char blank = upper(peek());
        if (blank != 'N' && blank != 'Z') return fail("an unknown edit descriptor");
        ++at;
        return add(Edit{.kind = Edit::BlankZero, .width = blank == 'Z'});
      }
      case 'A':
        use.items = true;
        return add(Edit{.kind = Edit::Text, .repeat = count, .width = isDigit(peek()) ? width() : 0});
      case 'I':
      case 'F':
      case 'E':
      case 'D':
      case 'G': use.items = true; return field(c, count);
      default: return fail("an unknown edit descriptor");
    }
  }

  constexpr void field(char c, int count) {
    Edit e{.kind = c == 'I' ? Edit::Integer : c == 'F' ? Edit::Fixed : c == 'G' ? Edit::General : Edit::Exponent};
    e.letter = c == 'D' ? 'D' : 'E';
    e.repeat = count;
    e.width = width();
    if (c != 'I') e.digits = 0;
    if (peek() == '.') {
      ++at;
      e.digits = isDigit(peek()) ? number(maxDigits) : 0;
    }
    if ((c == 'E' || c == 'G') && upper(peek()) == 'E' && at + 1 < text.size() && isDigit(text[at + 1])) {
      ++at;
      e.exponent = number(9);
    }
    add(e);
  }

  // A doubled quote inside stands for one: the first of the two ends a piece of text, the second is passed over.
  constexpr void constant(char quote, Use& use) {
    for (;;) {
      const std::size_t start = at;
      while (at < text.size() && text[at] != quote) ++at;
      if (at == text.size()) return fail("a quote is not closed");
      const bool doubled = at + 1 < text.size() && text[at + 1] == quote;
      const int length = static_cast<int>(at - start) + doubled;
      use.idle += length;
      if (length > 0) add(Edit{.kind = Edit::Constant, .width = length, .start = start});
      at += 1 + doubled;
      if (!doubled) return;
    }
  }

  constexpr int width() {
    const int n = isDigit(peek()) ? number(maxWidth) : 0;
    if (n == 0) fail("a number of columns is missing");
    return n;
  }
  constexpr int number(int largest) {
    int n = 0;
    for (; at < text.size() && isDigit(text[at]) && !error; ++at) {
      n = 10 * n + (text[at] - '0');
      if (n > largest) fail("a number is too large");
    }
    return n;
  }

  constexpr char peek() {  // the next character that isn't a blank; '\0' at the end
    while (at < text.size() && (text[at] == ' ' || text[at] == '\t')) ++at;
    return at < text.size() ? text[at] : '\0';
  }
  static constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }
  static constexpr char upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }
  constexpr void fail(const char* what) {
    if (std::is_constant_evaluated()) throw what;  // the compiler's message then shows this call with its reason
    if (!error) error = what;
  }

  std::string_view text;
  Add add;
  std::size_t at = 0;
  const char* error = nullptr;
};
