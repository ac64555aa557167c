/*
 * Cuts input lines into words and converts them to numbers. readDataLine supplies a line with a
 * spare blank at its end, findWord finds the next word, and UPARSEWORD upper-cases or converts it
 * in place. Words holds the line and the column ICOL between calls, so its methods must be called
 * in the order of the items on the record.
 */
#include "util/words.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "records/numbers.h"

namespace {

bool separates(char c) { return c == ' ' || c == ',' || c == '\t'; }
char upperLetter(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }

// First and last column of the next word, or twice the last column of the line when there is none.
void findWord(const std::string& line, int& ICOL, int& ISTART, int& ISTOP) {
  const int length = static_cast<int>(line.size()), end = length - 1;  // the last column holds a blank
  const auto at = [&](int column) { return line[static_cast<std::size_t>(column) - 1]; };
  // This result stands for "no word". It can't be mistaken for one, since a word ends at column
  // length - 1 at the latest.
  ISTART = ISTOP = length;
  if (ICOL < 1 || ICOL > end) return;
  while (ICOL <= end && separates(at(ICOL))) ++ICOL;
  if (ICOL > end) return;

  // In "HK, 'my zone' 5 " the words are columns 1 to 2, 6 to 12 and 15. Several separators in a
  // row count as one, and a word without its closing apostrophe runs to the end of the line.
  const bool quoted = at(ICOL) == '\'';
  const int first = quoted ? ICOL + 1 : ICOL;
  int next = first;
  while (next <= end && (quoted ? at(next) != '\'' : !separates(at(next)))) ++next;
  ICOL = next + 1;
  // Reported like a missing word, but ICOL has already moved on, so the next call finds what
  // follows.
  if (next == first) return;  // two apostrophes side by side
  ISTART = first;
  ISTOP = next - 1;
}

}  // namespace

void UPARSEWORD(std::string& LINE, int& ICOL, int& ISTART, int& ISTOP, int NCODE, int& N, Real& R, int IOUT, int IN,
                Units& units) {
  // Also removes the 'E' that an earlier failed conversion left. LINE must not be empty.
  LINE.back() = ' ';
  findWord(LINE, ICOL, ISTART, ISTOP);
  // Without a word this range is the single blank in the last column, and that blank is what gets
  // converted.
  const auto first = LINE.begin() + ISTART - 1, last = LINE.begin() + ISTOP;
  if (NCODE == 1) std::transform(first, last, first, upperLetter);
  if (NCODE != 2 && NCODE != 3) return;

  const std::string_view word(first, last);
  const bool converted =  // as the descriptors I30 and F30.0 do
      word.size() <= 30 &&
      (NCODE == 2 ? getInteger(word, false, N) : getReal(word, 0, 0, false, R) && std::isfinite(R));
  if (converted) return;
  // The caller must look for the 'E' before its next call, which blanks the column again.
  if (IOUT < 0) {
    N = 0;
    R = 0;
    LINE.back() = 'E';
    return;
  }
  const std::string_view wanted = NCODE == 2 ? "AN INTEGER" : "A REAL NUMBER";
  if (IN > 0)
    units.write(IOUT, "(1X,/,1X,'FILE UNIT ',I4,' : ERROR CONVERTING \"',A,'\" TO ',A,' IN LINE:',/,1X,A)"_f, IN, word,
                wanted, LINE);
  else
    units.write(IOUT, "(1X,/,1X,'KEYBOARD INPUT : ERROR CONVERTING \"',A,'\" TO ',A,' IN LINE:',/,1X,A)"_f, word,
                wanted, LINE);
  USTOP();
}

std::string UREADCOMMENT(int IN, int IOUT, Units& units) {
  for (;;) {
    std::string line = readDataLine(IN, units);
    if (line[0] != '#') return line;
    // readDataLine returns at least 200 columns, so 79 are there to show.
    const std::string_view shown(line.data(), 79);
    if (IOUT > 0) units.write(IOUT, "(1X,A)"_f, shown.substr(0, shown.find_last_not_of(' ') + 1));
  }
}

void UPCASE(std::string& word) { std::transform(word.begin(), word.end(), word.begin(), upperLetter); }

std::string upper(std::string_view word) {
  std::string copy(word);
  UPCASE(copy);
  return copy;
}

std::string padded(std::string_view text, std::size_t columns) {
  std::string copy(text);
  copy.resize(columns, ' ');
  return copy;
}

bool isBlank(std::string_view text) { return text.find_first_not_of(" \t\r") == std::string_view::npos; }

bool sameName(std::string_view a, std::string_view b, std::size_t length) {
  for (std::size_t i = 0; i < length; ++i) {
    // A name that has ended counts as filled with blanks, so "HK" equals "HK  ". Whatever lies
    // beyond `length` is ignored.
    const char x = i < a.size() ? a[i] : ' ', y = i < b.size() ? b[i] : ' ';
    if (upperLetter(x) != upperLetter(y)) return false;
  }
  return true;
}

std::string readDataLine(int IN, Units& units) {
  std::string line = units.readLine(IN);
  while (isBlank(line) && units.isFree(IN)) line = units.readLine(IN);
  hideControls(line);
  // Adds at least one blank, because UPARSEWORD overwrites the last column: a line of 250
  // characters grows to 251, one of 12 to 200.
  line.resize(std::max<std::size_t>(line.size() + 1, 200), ' ');
  return line;
}

std::string Words::word() { return next(0); }
std::string Words::keyword() { return next(1); }

std::string Words::next(int NCODE) {
  int first, last, n;
  Real r;
  UPARSEWORD(line, ICOL, first, last, NCODE, n, r, IOUT, IN, *units);
  if (first == static_cast<int>(line.size())) return {};
  return line.substr(static_cast<std::size_t>(first) - 1, static_cast<std::size_t>(last - first) + 1);
}

int Words::integer() {
  int first, last, n = 0;
  Real r;
  UPARSEWORD(line, ICOL, first, last, 2, n, r, IOUT, IN, *units);
  // Stays set once a number was missing, whatever is read later.
  if (first == static_cast<int>(line.size())) lacking = true;
  return n;
}

Real Words::real() {
  int first, last, n;
  Real r = 0;
  UPARSEWORD(line, ICOL, first, last, 3, n, r, IOUT, IN, *units);
  if (first == static_cast<int>(line.size())) lacking = true;
  return r;
}

std::optional<int> Words::integerIfAny() {
  int first, last, n = 0;
  Real r;
  // The -1 turns a failed conversion into an 'E' in the last column, tested below. The word is
  // used up even when it is no integer.
  UPARSEWORD(line, ICOL, first, last, 2, n, r, -1, IN, *units);
  if (first == static_cast<int>(line.size()) || line.back() == 'E') return std::nullopt;
  return n;
}

Words readIntegers(std::initializer_list<int*> items, std::string line, bool FREEFLAG, int IN, int IOUT, Units& units) {
  Words record(std::move(line), IN, IOUT, units);
  if (FREEFLAG) {
    for (int* item : items) *item = record.integer();
    return record;
  }
  std::vector<int> values(items.size());
  // The record has been read already, so the unit goes back one for the formatted read. This holds
  // only while `line` is the last record read from IN.
  units.backspace(IN);
  units.read(IN, "(10I10)"_f, std::span(values));
  std::size_t n = 0;
  for (int* item : items) *item = values[n++];
  // Three items fill columns 1 to 30, so reading goes on at 31. Up to ten items fit on the one
  // record.
  record.goTo(10 * static_cast<int>(n) + 1);
  return record;
}
