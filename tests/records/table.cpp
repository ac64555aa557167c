// Every row of records.tsv: records written and read as another implementation of edit descriptors does it.
#include <gtest/gtest.h>

#include <cmath>
#include <deque>
#include <fstream>
#include <variant>

#include "records/records.h"
#include "where.h"

namespace {

// The list starts with one empty part, so an empty text gives one part, and separators side by
// side give empty ones between them: "a||b" has three.
std::vector<std::string> split(const std::string& text, char separator) {
  std::vector<std::string> parts{""};
  for (char c : text) c == separator ? parts.push_back("") : parts.back().push_back(c);
  return parts;
}

// A backslash with n or t becomes a newline or a tab, and with another character that character,
// so that two make one backslash. A backslash at the very end stays.
std::string unescaped(const std::string& text) {
  std::string s;
  for (std::size_t n = 0; n < text.size(); ++n)
    if (text[n] == '\\' && n + 1 < text.size()) s += text[++n] == 'n' ? '\n' : text[n] == 't' ? '\t' : text[n];
    else s += text[n];
  return s;
}

std::string withoutTrailingBlanks(const std::string& text) {
  std::string s;
  // In a line of blanks alone find_last_not_of returns npos, and npos + 1 is 0, so the line
  // becomes empty. The last line gets a newline too, even if the text has none.
  for (const std::string& line : split(text, '\n')) s += line.substr(0, line.find_last_not_of(' ') + 1) + '\n';
  return s;
}

std::string written(const std::string& format, const std::string& given) {
  std::deque<std::variant<int, float, double, std::string>> values;
  std::vector<OutItem> items;
  for (const std::string& item : split(given, '|')) {
    if (item.empty()) continue;
    const std::string value = item.substr(2);
    if (item[0] == 'i') values.emplace_back(std::stoi(value));
    if (item[0] == 'r') values.emplace_back(std::strtod(value.c_str(), nullptr));
    if (item[0] == 'q') values.emplace_back(std::strtof(value.c_str(), nullptr));
    if (item[0] == 's') values.emplace_back(value);
    // Takes the value that this item has just added, so its first letter must be i, r, q or s.
    items.push_back(std::visit([](const auto& v) { return OutItem(v); }, values.back()));
  }
  Pen pen;
  if (format == "*") writeFreeRecord(pen, items);
  else writeRecords(pen, Format::fromUser(format).value(), items);
  // The last character is cut off, so that expected texts are written without the end of their
  // last record.
  return std::string(pen.text().substr(0, pen.text().size() - 1));
}

// What is read, item by item, checked against the expected values.
void expectRead(const std::string& format, const std::string& given, const std::string& expected) {
  // One letter for each item, then one blank, then the text. Further blanks belong to the text,
  // where they count towards the width of a field.
  const std::string types = given.substr(0, given.find(' ')), text = given.substr(types.size() + 1);
  // Every item has a place in all three lists, though it reads into one. The others must still
  // hold -777 or "~" afterwards, and so must an item that the text leaves unset, as 2* does in
  // "2*,5".
  std::deque<int> integers(types.size(), -777);
  std::deque<double> reals(types.size(), -777);
  std::deque<std::string> texts(types.size(), "~");
  std::vector<InItem> items;
  for (std::size_t n = 0; n < types.size(); ++n)
    items.push_back(types[n] == 'i' ? InItem(integers[n]) : types[n] == 'r' ? InItem(reals[n]) : InItem(texts[n]));
  const std::span<const InItem> all(items);
  const bool good = format == "*" ? scanFree(text, all) : scanText(text, Format::fromUser(format).value(), all);
  ASSERT_EQ(good, expected != "error");
  if (!good) return;
  const std::vector<std::string> wanted = split(expected, '|');
  ASSERT_EQ(wanted.size(), types.size());
  for (std::size_t n = 0; n < wanted.size(); ++n) {
    const std::string value = wanted[n].substr(2);
    EXPECT_EQ(integers[n], types[n] == 'i' ? std::stoi(value) : -777);
    EXPECT_EQ(withoutTrailingBlanks(texts[n]), (types[n] == 's' ? value : "~") + "\n");
    const double r = types[n] == 'r' ? std::strtod(value.c_str(), nullptr) : -777;
    // A NaN equals nothing, not even itself, so a pair of them is let through here. The signs are
    // compared apart because -0.0 == 0.0 holds.
    EXPECT_TRUE(reals[n] == r || (std::isnan(reals[n]) && std::isnan(r))) << reals[n];
    EXPECT_EQ(std::signbit(reals[n]), std::signbit(r));
  }
}

// A time step beyond 999 is told, and so is the number of a row. Columns that stand side by side keep their width.
TEST(Records, NumbersOfTheListingAreWhole) {
  EXPECT_EQ(formatText("(1X,'TIME STEP',I3,' OF',I2,'; UNIT=',I2)"_f, 1000, -123, 7), " TIME STEP 1000 OF -123; UNIT= 7");
  EXPECT_EQ(formatText("(1X,'UNIT=',I2,/,1X,I3,2X,F4.1)"_f, 123, 1234, 0.5), " UNIT=123\n 1234   0.5");
  // The first I3 grows to hold 1234, while the second, right behind it, and the I2 in the repeated
  // group show asterisks.
  EXPECT_EQ(formatText("(1X,I3,I3,2(1X,I2))"_f, 1234, 1234, 123, 123), " 1234*** ** **");
  EXPECT_EQ(formatText(*Format::fromUser("('TIME STEP',I3)"), 1000), "TIME STEP***");
}

TEST(Records, Table) {
  std::ifstream table(SOURCE_DIR + "/tests/records/records.tsv");
  int rows = 0;
  for (std::string line; std::getline(table, line);) {
    if (line[0] == '#') continue;
    SCOPED_TRACE(line);
    // The line is split while its escapes are still in place, so \t inside a column isn't taken
    // for a separator.
    const std::vector<std::string> row = split(line, '\t');
    ASSERT_EQ(row.size(), 4u);
    if (row[0] == "read") {
      expectRead(row[1], unescaped(row[2]), row[3]);
    } else {
      EXPECT_EQ(withoutTrailingBlanks(written(row[1], row[2])), withoutTrailingBlanks(unescaped(row[3])));
    }
    ++rows;
  }
  EXPECT_GT(rows, 250);
}

// Rules that the table doesn't touch, worked out by hand.
TEST(Records, RareDescriptors) {
  // A nullptr marks a format that fromUser has to refuse. Blanks at the end count here, unlike in
  // the table.
  const char* const writes[][3] = {
      {"(G10.3)", "i:7", "         7"},                              // G takes integers as I does
      {"(I3.0,I3)", "i:0|i:5", "     5"},                            // no digit need be there
      {"(-2P,F10.3,0P,F8.2)", "r:12345|r:1.5", "   123.450    1.50"},
      {"(-1PE12.3)", "r:123.4", "   0.012E+04"},                     // a zero in place of a digit
      {"(2PE12.3)", "r:123.4", "   12.34E+01"},
      {"(-3P,F8.0,F8.0)", "r:2.5e23|r:500", "********      0."},     // 0.5 is a tie: to the even side
      {"(A,F16.0)", "s:x|r:999999999999999.6", "x****************"},  // rounding makes it a digit longer
      {"(T5,A,TL,I3)", "s:x", nullptr},
  };
  for (const auto& [format, given, expected] : writes) {
    if (expected) EXPECT_EQ(written(format, given), expected) << format;
    else EXPECT_FALSE(Format::fromUser(format)) << format;
  }
  // In F6.2 a comma ends the field early and digits without a point get two decimals, so 1234 is
  // 12.34 and -5 is -0.05.
  const char* const reads[][3] = {
      {"(1P,F5.0,F5.0)", "rr    15  1E1", "r:1.5|r:10.0"},           // scaled only without an exponent
      {"(I2/I2)", "ii 1 9\n2 9", "i:1|i:2"},
      {"(F6.2,F6.2)", "rr 1234,-5", "r:12.34|r:-0.05"},
      {"(A,I3)", "si ab", "s:ab|i:0"},                                  // A takes the whole record
      {"*", "iii 2*,5", "i:-777|i:-777|i:5"},
      {"*", "ss 'it''s'\"a b\"", "s:it's|s:a b"},
      {"*", "r 1e400", "error"},
      {"*", "rr 1e-400 -1e-400", "r:0.0|r:-0.0"},
  };
  for (const auto& [format, given, expected] : reads) {
    SCOPED_TRACE(given);
    expectRead(format, given, expected);
  }
}

TEST(Records, FormatsThatUsersType) {
  struct Case {
    const char* text;
    bool good;
  };
  // Lower case, a missing comma and words behind the last parenthesis are accepted.
  const Case cases[] = {
      {"(10F10.0)", true},
      {"(10f8.0 5x) heads", true},
      {" ( 1PE12.5 , //5X, 3(I5, 2( f10)))", true},
      {"(1000(1X,F10.3))", true},
      {"10F10.0", false},
      {"", false},
      {"(10F10.0", false},
      {"(%n%s)", false},
      {"(F)", false},
      {"(0F10.0)", false},
      {"(-3F10.0)", false},
      {"('text)", false},
      {"(99999999999F10.0)", false},
      {"(F999999.0)", false},
      {"(F20.500)", false},
      {"(100000(100000(100000X)))", false},  // would fill the disk without writing a number
      {"(100000(100000(/)))", false},
      {"(9999999(9999999()))", false},
      {"((((((((((((I5))))))))))))", false},
  };
  for (const Case& c : cases) EXPECT_EQ(Format::fromUser(c.text).has_value(), c.good) << c.text;
  // Without the blanks this would be (I5), so it's the length that is refused.
  EXPECT_FALSE(Format::fromUser('(' + std::string(5000, ' ') + "I5)"));
}

}  // namespace
