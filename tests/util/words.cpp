/*
 * Takes input lines apart into words and numbers. UPARSEWORD is tested directly on a line of 200
 * columns, where the caller carries the column to go on from; Words and UREADCOMMENT are tested on
 * top of files, where lines are also chosen, skipped and echoed.
 */
#include "util/words.h"

#include "files.h"

namespace {

// Pads with blanks, or cuts, to the 200 columns that UPARSEWORD expects.
std::string columns200(std::string text) { text.resize(200, ' '); return text; }

}  // namespace

TEST(Words, AreFoundBetweenSeparatorsAndApostrophes) {
  struct Case {
    std::string line;
    int from, first, last, next;  // column to search from; columns of the word; column to go on from
  };
  const std::string end(194, ' ');
  // Columns count from 1. The next search starts behind the separator or apostrophe that ends the
  // word, so it is last + 2. Several separators in a row make no empty word. With no word found,
  // first and last are both 200, and a start at 0 or 200 is handed back unchanged.
  const Case cases[] = {
      {"1,,2", 1, 1, 1, 3},
      {"1,,2", 3, 4, 4, 6},
      {" \tA b", 1, 3, 3, 5},
      {"'Head file.dat' 7", 1, 2, 14, 16},
      {"'' 7", 1, 200, 200, 3},
      {"x 'never closed", 2, 4, 199, 201},
      {end + "abcdef", 1, 195, 199, 201},  // column 200 is not read
      {" ,\t ", 1, 200, 200, 200},
      {"abc", 0, 200, 200, 0},
      {"abc", 200, 200, 200, 200},
  };
  Units units;
  for (const Case& c : cases) {
    std::string line = columns200(c.line);
    int next = c.from, first, last, n;
    Real r;
    UPARSEWORD(line, next, first, last, 0, n, r, -1, 0, units);
    EXPECT_EQ(first, c.first) << c.line;
    EXPECT_EQ(last, c.last) << c.line;
    EXPECT_EQ(next, c.next) << c.line;
  }
}

TEST(Words, Convert) {
  struct Case { std::string word; int mode; bool good; double value; };
  const Case cases[] = {
      {"-12", 2, true, -12}, {"+7", 2, true, 7},      {"12.5", 2, false, 0},  {"", 2, true, 0},
      {"7", 3, true, 7},     {"1E3", 3, true, 1000},  {"1.5D2", 3, true, 150}, {".5", 3, true, 0.5},
      {"1.0.0", 3, false, 0}, {"ten", 3, false, 0},   {"", 3, true, 0},
      {"0.00000000000000000000000000005", 3, false, 0},  // 31 characters
  };
  Units units;
  for (const Case& c : cases) {
    std::string line = columns200(c.word);
    // Starting at 99 shows that the number is written in each case: a bad word gives 0, and so
    // does an empty one, which is no mistake.
    int next = 1, first, last, n = 99;
    Real r = 99;
    UPARSEWORD(line, next, first, last, c.mode, n, r, -1, 0, units);
    // With unit -1 a bad word doesn't stop the run but leaves an E in the last column of the line.
    EXPECT_EQ(line.back() == 'E', !c.good) << c.word;
    EXPECT_EQ(c.mode == 2 ? n : r, c.value) << c.word;
  }
}

TEST(Words, ThatAreNoNumberStopTheRun) {
  Files files;
  files.input(11, "LAYER x1 'a b'\n");
  Words record(11, 10, files.units);
  EXPECT_EQ(record.keyword(), "LAYER");
  EXPECT_THROW(record.integer(), Stop);
  EXPECT_EQ(files.listing(), "\n FILE UNIT   11 : ERROR CONVERTING \"x1\" TO AN INTEGER IN LINE:\n LAYER x1 'a b'\n");
}

TEST(Words, CommentsAreEchoed) {
  Files files;
  // Only a # in column 1 marks a comment, so " # data" is returned as data. The echo loses
  // trailing blanks and is cut to 79 characters.
  files.input(11, "# model A  \n#" + std::string(100, '-') + "\n # data\n");
  EXPECT_EQ(UREADCOMMENT(11, 10, files.units), columns200(" # data"));
  EXPECT_EQ(files.listing(), " # model A\n #" + std::string(78, '-') + "\n");
}

TEST(Words, OfLongLines) {
  Files files;
  // The second number fills columns 193 to 200, and Words reads it to its last digit. The last
  // line has no line break and still counts.
  files.input(11, "1" + std::string(190, ' ') + " 23456789\n" + std::string(198, ' ') + "12");
  Words line(11, 10, files.units);
  EXPECT_EQ(line.integer(), 1);
  EXPECT_EQ(line.integer(), 23456789);
  EXPECT_EQ(line.integerIfAny(), std::nullopt);
  EXPECT_EQ(Words(11, 10, files.units).integer(), 12);
}

// Blank lines hold no data in files in free form, whether among the comments or behind them.
TEST(Words, BlankLines) {
  const std::string text = "\n# comment\n \t\r\n5\n\n6\n";
  Files files;
  // Unit 11 is not in free form, so its blank first line is already the data.
  files.input(11, text);
  files.units.setFree(files.input(12, text));
  EXPECT_TRUE(isBlank(UREADCOMMENT(11, 0, files.units)));
  EXPECT_EQ(UREADCOMMENT(12, 0, files.units), columns200("5"));
  EXPECT_EQ(Words(12, 10, files.units).integer(), 6);
}
