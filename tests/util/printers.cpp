/*
 * Compares printed arrays with the listing character by character, because the layout itself is
 * the result. The print code chooses the width, the decimals and how many columns fit on a line.
 * Rows that are too long either wrap under one heading or are cut into strips with a heading each,
 * and both put column numbers and a line of dots above the rows.
 */
#include "util/printers.h"

#include <numeric>

#include "files.h"

TEST(Printers, WrapLongRows) {
  Files files;
  std::vector<Real> a(2 * 16);
  std::iota(a.begin(), a.end(), Real(1));
  // Code 3 puts 15 values of 8 characters on a line, so column 16 wraps, in the heading as well as
  // in each row. The dots span 3 + 15 * 8 = 123 characters.
  UPRINT2DREAL(a, "            HEAD", 3, 2, 16, 2, 1, 3, 10, files.units);
  EXPECT_EQ(files.listing(),
            "1\n"
            "              HEAD IN LAYER   1 AT END OF TIME STEP   3 IN STRESS PERIOD    2\n"
            "  " + std::string(75, '-') + "\n"
            "\n"
            "           1       2       3       4       5       6       7       8       9      10      11      12      13"
            "      14      15\n"
            "          16\n"
            " " + std::string(123, '.') + "\n"
            "   1      1.0     2.0     3.0     4.0     5.0     6.0     7.0     8.0     9.0    10.0    11.0    12.0    13.0"
            "    14.0    15.0\n"
            "         16.0\n"
            "   2     17.0    18.0    19.0    20.0    21.0    22.0    23.0    24.0    25.0    26.0    27.0    28.0    29.0"
            "    30.0    31.0\n"
            "         32.0\n");
}

TEST(Printers, StripsRepeatTheirHeading) {
  Files files;
  const std::vector<Real> a{1, 2, 3, 4, 5, 6};
  // Code 19 fits 5 columns of 13 characters, so 6 columns make a strip of 5 and one of 1. The dots
  // follow the strip: 3 + 5 * 13 = 68, then 3 + 13 = 16. A layer of -1 makes the title speak of a
  // cross section.
  UPRINT2DSTRIP(a, "        DRAWDOWN", 1, 1, 6, 1, -1, 19, 10, files.units);
  const std::string title = "1\n         DRAWDOWN FOR CROSS SECTION AT END OF TIME STEP  1 IN STRESS PERIOD    1\n " +
                            std::string(79, '-') + "\n\n";
  EXPECT_EQ(files.listing(), title +
                                "                1            2            3            4            5\n"
                                " " + std::string(68, '.') + "\n"
                                "   1   1.0000       2.0000       3.0000       4.0000       5.0000\n" + title +
                                "                6\n"
                                " " + std::string(16, '.') + "\n"
                                "   1   6.0000\n");
}

// A row of one value in every layout: 0.5 as its descriptor writes it, 3 for integers.
TEST(Printers, EveryPrintCode) {
  // The last three codes lie outside the range of layouts and fall back to the row of code 12. For
  // integers, 0 falls back to that of code 6.
  const struct { int code; std::string row; } reals[] = {
      {1, "   1   0.500"}, {2, "   1   0.500000"}, {3, "   1      0.5"}, {4, "   1     0.50"}, {5, "   1    0.500"},
      {6, "   1   0.5000"}, {8, "   1    0.5"}, {9, "   1   0.50"}, {10, "   1  0.500"}, {11, "   1  .5000"},
      {12, "   1   0.5000"}, {14, "   1     0.5"}, {15, "   1    0.50"}, {16, "   1   0.500"}, {17, "   1  0.5000"},
      {18, "   1  .50000"}, {19, "   1   0.50000"}, {20, "   1   0.5000"}, {21, "   1   0.50"},
      {0, "   1   0.5000"}, {22, "   1   0.5000"}, {-3, "   1   0.5000"},
  };
  const struct { int code; std::string row; } integers[] = {
      {1, "   1  3"}, {2, "   1   3"}, {3, "   1    3"}, {4, "   1     3"}, {5, "   1      3"},
      {6, "   1            3"}, {7, "   1   3"}, {8, "   1     3"}, {9, "   1       3"}, {0, "   1            3"},
  };
  // Drops the final line break first; otherwise the search from the end would find that one and
  // return an empty text. The listing keeps growing over the cases, so only its last row belongs
  // to the current code.
  const auto lastLine = [](std::string text) {
    text.pop_back();
    return text.substr(text.rfind('\n') + 1);
  };
  Files files;
  for (const auto& c : reals) {
    UPRINT2DREAL(std::vector<Real>{0.5}, "", 0, 0, 1, 1, 0, c.code, 10, files.units);
    EXPECT_EQ(lastLine(files.listing()), c.row) << "print code " << c.code;
  }
  for (const auto& c : integers) {
    UPRINT2DINT(std::vector<int>{3}, 1, 1, c.code, 10, files.units);
    EXPECT_EQ(lastLine(files.listing()), c.row) << "integer print code " << c.code;
  }
}

TEST(Printers, ColumnNumbers) {
  Files files;
  // Three columns of 3 characters behind 4 spaces give 4 + 3 * 3 = 13 dots. The second call would
  // need 1 + 10 * 13 = 131 characters; its numbers are left out and the dots end at 130.
  UCOLNUMBERS(8, 12, 4, 3, 3, 10, files.units);
  UCOLNUMBERS(1, 10, 1, 10, 13, 10, files.units);  // wider than a line
  EXPECT_EQ(files.listing(), "\n       8  9 10\n      11 12\n .............\n\n " + std::string(130, '.') + "\n");
}
