#pragma once
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "records/units.h"
#include "state/real.h"

// Input lines are taken apart into words: separated by blanks, commas or tabs, or standing between apostrophes.

// Finds the next word of LINE from column ICOL on (columns from 1) and, as NCODE asks, leaves it alone (0), upper-cases
// it in the line (1), or converts it to the integer N (2) or the real R (3). ISTART and ISTOP get its first and last
// column, ICOL the column to go on from. The last column of the line is taken for a blank. A word that can't be
// converted ends the run with a message on unit IOUT; with IOUT below 0 it gives 0 and puts an E into the last column.
void UPARSEWORD(std::string& LINE, int& ICOL, int& ISTART, int& ISTOP, int NCODE, int& N, Real& R, int IOUT, int IN,
                Units& units);

// Echoes the lines that begin with "#" to unit IOUT (none when it is 0 or below) and returns the first other line.
std::string UREADCOMMENT(int IN, int IOUT, Units& units);

void UPCASE(std::string& word);
std::string upper(std::string_view word);
std::string padded(std::string_view text, std::size_t columns);  // with blanks, or cut
bool isBlank(std::string_view text);
bool sameName(std::string_view a, std::string_view b, std::size_t length = 10);  // whatever the case of letters

// The next line of unit IN that holds data: whole, and with blanks at its end up to column 200 at least. In files in
// free form blank lines are passed over.
std::string readDataLine(int IN, Units& units);

// A line being read word by word: the everyday way to use UPARSEWORD.
class Words {
 public:
  // The next data line of unit IN; conversion errors are reported on unit IOUT.
  Words(int IN, int IOUT, Units& units) : line(readDataLine(IN, units)), IN(IN), IOUT(IOUT), units(&units) {}
  Words(std::string text, int IN, int IOUT, Units& units) : line(std::move(text)), IN(IN), IOUT(IOUT), units(&units) {
    if (line.empty() || line.back() != ' ') line += ' ';  // the column that UPARSEWORD doesn't read
    hideControls(line);
  }

  std::string word();          // as typed; empty when none is left
  std::string keyword();       // upper-cased
  int integer();               // 0 when no word is left
  Real real();
  std::optional<int> integerIfAny();  // nothing when no word is left or it is no integer; never stops the run
  bool ended() const { return Words(*this).word().empty(); }  // no word is left
  bool lacks() const { return lacking; }  // a number was wanted behind the last word
  void goTo(int column) { ICOL = column; }
  int column() const { return ICOL; }
  const std::string& text() const { return line; }

 private:
  std::string next(int NCODE);
  std::string line;
  int ICOL = 1, IN, IOUT;
  bool lacking = false;
  Units* units;
};

// Reads the integers that a package's first record begins with: one after another in free form, otherwise each in 10
// columns. `line` is that record, the one that unit IN has read last. Returns what follows them.
Words readIntegers(std::initializer_list<int*> items, std::string line, bool FREEFLAG, int IN, int IOUT, Units& units);
