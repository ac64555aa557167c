/*
 * Feeds control records to the array readers and compares the values, the listing and the errors
 * that come back. Each case writes its records to unit 11 through a new Files, adds saved arrays
 * where they are needed, and then calls UREAD2DREAL, UREAD2DINT or UREAD1DREAL with unit 10 for
 * the listing. Files named in OPEN/CLOSE records are found because the test's folder is made the
 * current one first. New Files for each case keep the read positions and the listing of one case
 * out of the next.
 */
#include "util/arrays.h"

#include "files.h"

namespace {

const std::string label = "  HYD. COND. ALONG ROWS ";

// Columns 1-10, 11-20, 21-40 and 41-50 of a control record in fixed form.
std::string fixed(const std::string& place, const std::string& multiplier, const std::string& format,
                  const std::string& code) {
  // Texts must fit their columns: the difference is unsigned, so a longer text would ask for a
  // huge number of blanks.
  const auto right = [](const std::string& text, std::size_t width) { return std::string(width - text.size(), ' ') + text; };
  return right(place, 10) + right(multiplier, 10) + format + std::string(20 - format.size(), ' ') + right(code, 10) + "\n";
}

template <class... T>
void saveBinary(Files& files, const std::string& name, const T&... values) {
  // Unit 50 is closed again so that the bytes are in the file before a reader opens it by name,
  // and so that the next call can use the unit.
  files.units.open(50, name, Form::Binary, Status::Replace, Action::ReadWrite);
  files.units.writeBinary(50, values...);
  files.units.close(50);
}

}  // namespace

// Two rows of three values, however they come.
TEST(Arrays, EveryFormOfTheControlRecord) {
  const std::vector<Real> values{1.5, 2.5, 3.5, 4.5, 5.5, 6.5}, same(6, 2.5);
  // The multiplier is already part of the expected values: 3, 5 and 7 times 0.5 give 1.5, 2.5 and
  // 3.5. In (2F2.1) the digits 15 mean 1.5, and a record holds two values, so the third of a row
  // stands on the next record and a new row begins a new one. In fixed form, unit 0 makes the
  // multiplier the constant, 11 reads on in the same file, and a negative unit is read as binary
  // whatever the format says.
  const struct { std::string input; std::vector<Real> array; } reals[] = {
      {"constant 2.5\n", same},
      {"INTERNAL 1.0 (FREE) -1\n1.5 2.5 3.5\n4.5,5.5\n6.5 the rest of a record is skipped\n", values},
      {"internal 0 (free) -1\n1.5 2.5 3.5\n4.5 5.5 6.5\n", values},  // multiplier 0: none
      {"INTERNAL 2.5 (FREE) -1\n3*1\n3*1\n", same},
      {"INTERNAL 0.5 (3F4.0) -1\n  3.  5.  7.\n  9. 11. 13.\n", values},
      {"INTERNAL 1 (2F2.1) -1\n1525\n35\n4555\n65\n", values},
      {"EXTERNAL 40 1 (FREE) -1\n", values},
      {"OPEN/CLOSE 'two rows.txt' 1 (FREE) -1\n", values},
      {"OPEN/CLOSE real.bin 1 (BINARY) -1\n", values},
      {"EXTERNAL 41 1 (BINARY) -1\n", values},
      {fixed("0", "2.5", "", ""), same},
      {fixed("11", "1.0", "(FREE)", "-1") + "1.5 2.5 3.5\n4.5 5.5 6.5\n", values},
      {fixed("40", "", "(3F4.0)", "-1"), values},
      {fixed("-41", "1.", "anything", "-1"), values},
  };
  const std::vector<int> counts{1, 2, 3, 4, 5, 6}, sevens(6, 7);
  const struct { std::string input; std::vector<int> array; } integers[] = {
      {"CONSTANT 7\n", sevens},
      {"INTERNAL 7 (FREE) -1\n3*1\n3*1\n", sevens},
      {"OPEN/CLOSE integer.bin 1 (BINARY) -1\n", counts},
      {fixed("0", "7", "", ""), sevens},
      {fixed("11", "1", "(3I1)", "-1") + "123\n456\n", counts},
  };
  const auto prepare = [&](Files& files) {
    std::filesystem::current_path(files.path(""));
    // Each number takes four columns with its blank, so that the same file can be read both as
    // (FREE) and as (3F4.0).
    std::ofstream("two rows.txt") << " 1.5 2.5 3.5\n 4.5 5.5 6.5\n";
    // The header is two integers, two reals, a text of 16 characters, then columns, rows and
    // layer. The array of integers below is saved without one, and is read that way.
    saveBinary(files, "real.bin", 1, 1, Real(1), Real(1), "            HEAD", 3, 2, 1, values);
    saveBinary(files, "integer.bin", counts);
    files.units.open(40, "two rows.txt", Form::Formatted, Status::Old, Action::Read);
    files.units.open(41, "real.bin", Form::Binary, Status::Old, Action::Read);
  };
  for (const auto& c : reals) {
    Files files;
    files.input(11, c.input);
    prepare(files);
    std::vector<Real> a(6);
    UREAD2DREAL(a, label, 2, 3, 1, 11, 10, files.units);
    EXPECT_EQ(a, c.array) << c.input;
    // OPEN/CLOSE reads through unit 99, which must be free again for the next array.
    EXPECT_FALSE(files.units.isOpen(99)) << c.input;
  }
  for (const auto& c : integers) {
    Files files;
    files.input(11, c.input);
    prepare(files);
    std::vector<int> a(6);
    UREAD2DINT(a, label, 2, 3, 1, 11, 10, files.units);
    EXPECT_EQ(a, c.array) << c.input;
  }
}

TEST(Arrays, OfOneDimension) {
  const std::vector<Real> widths{100, 100, 50};
  // In one dimension a negative unit gives a constant, like 0, and not a binary file as it does in
  // two. Print code 0 has the values listed: 2*10. and 5 times 10 are 100, 100 and 50.
  const struct { std::string input; std::vector<Real> array; std::string listing; } cases[] = {
      {"INTERNAL 10 (FREE) 0\n2*10.\n5\n", widths,
       "\n\n\n             HYD. COND. ALONG ROWS\n READING ON UNIT   11 WITH FORMAT: (FREE)\n"
       "   100.00       100.00       50.000\n"},
      {fixed("-5", "3.5", "", ""), std::vector<Real>(3, 3.5), "\n   HYD. COND. ALONG ROWS  =   3.50000\n"},
  };
  for (const auto& c : cases) {
    Files files;
    files.input(11, c.input);
    std::vector<Real> a(3);
    UREAD1DREAL(a, label, 11, 10, files.units);
    EXPECT_EQ(a, c.array) << c.input;
    EXPECT_EQ(files.listing(), c.listing);
  }
}

TEST(Arrays, AreEchoedUnderTheirLabel) {
  const std::string layout = "\n           1       2\n ...................\n   1      1.0     2.0\n";
  // The layer number chooses the heading: above 0 it is named, 0 leaves the label alone, and -1
  // stands for a cross section, which is told for an array that is read but not for a constant.
  const struct { std::string input; int layer; std::string listing; } cases[] = {
      {"CONSTANT 2\n", 3, "\n   HYD. COND. ALONG ROWS  =   2.00000     FOR LAYER   3\n"},
      {"CONSTANT 2\n", -1, "\n   HYD. COND. ALONG ROWS  =   2.00000\n"},
      {"INTERNAL 1 (FREE) 3\n1 2\n", -1,
       "\n\n\n             HYD. COND. ALONG ROWS  FOR CROSS SECTION\n READING ON UNIT   11 WITH FORMAT: (FREE)\n" + layout},
      {"OPEN/CLOSE real.bin 1 (BINARY) 3\n", 3,
       "\n OPENING FILE ON UNIT   99:\n real.bin\n\n\n\n             HYD. COND. ALONG ROWS  FOR LAYER   3\n"
       " READING BINARY ON UNIT   99\n" + layout},
      {"OPEN/CLOSE real.bin 1 (BINARY) 3\n", 0,
       "\n OPENING FILE ON UNIT   99:\n real.bin\n\n\n\n   HYD. COND. ALONG ROWS\n READING BINARY ON UNIT   99\n" + layout},
  };
  for (const auto& c : cases) {
    Files files;
    files.input(11, c.input);
    std::filesystem::current_path(files.path(""));
    saveBinary(files, "real.bin", 1, 1, Real(1), Real(1), "            HEAD", 2, 1, 1, std::vector<Real>{1, 2});
    std::vector<Real> a(2);
    UREAD2DREAL(a, label, 1, 2, c.layer, 11, 10, files.units);
    EXPECT_EQ(files.listing(), c.listing) << c.input;
  }
}

TEST(Arrays, BadControlRecordsStopTheRun) {
  const std::string place = " CONSTANT, INTERNAL, EXTERNAL OR OPEN/CLOSE IS WANTED\n";
  const std::string format = " A FORMAT, SUCH AS (FREE) OR (10F8.2), IS WANTED\n";
  // Lower case (free) is accepted behind INTERNAL but refused in the fixed form. (3F) is refused
  // because it has no width.
  const struct { std::string input, wanted; } cases[] = {{"HEADS\n", place},
                                                         {"INTERNAL 1\n1 2 3\n", format},
                                                         {"INTERNAL 1 (3F) -1\n1 2 3\n", format},
                                                         {fixed("11", "1", "(free)", "-1") + "1 2 3\n", format}};
  for (const auto& [input, wanted] : cases) {
    Files files;
    files.input(11, input);
    std::vector<Real> a(3);
    EXPECT_THROW(UREAD2DREAL(a, label, 1, 3, 2, 11, 10, files.units), Stop) << input;
    // The message repeats the control record itself, without the values behind it, so the input is
    // cut after its first line end.
    EXPECT_EQ(files.listing(), "\n ERROR READING ARRAY CONTROL RECORD FOR   HYD. COND. ALONG ROWS  FOR LAYER   2:\n " +
                                  input.substr(0, input.find('\n') + 1) + wanted);
  }
}

// Old files can mean a 0 where nothing stands; in free form a blank line means nothing.
TEST(Arrays, ControlRecordsWithoutAValue) {
  const struct { std::string input; bool free; Real value; std::string warning; } cases[] = {
      {"CONSTANT\n", true, 0, "LINE 1 OF FILE \"PATH\" ON UNIT 11 HAS NO VALUE BEHIND CONSTANT"},
      {"\nCONSTANT 3\n", false, 0, "LINE 1 OF FILE \"PATH\" ON UNIT 11 IS BLANK"},
      {"\n \t\nCONSTANT 3\n", true, 3, ""},
  };
  for (const auto& c : cases) {
    Files files;
    files.input(11, c.input);
    if (c.free) files.units.setFree(11);
    // Filled with 7 so that a 0 in the result must have been written by the reader.
    std::vector<Real> a(2, 7);
    UREAD2DREAL(a, label, 1, 2, 3, 11, 10, files.units);
    EXPECT_EQ(a, std::vector<Real>(2, c.value));
    std::string warning = c.warning;
    // The path is known only once Files exists, so it is put into the expected text here.
    if (!warning.empty()) warning.replace(warning.find("PATH"), 4, files.path("input11"));
    if (!warning.empty()) warning = "\n ***WARNING***  " + warning + ": HYD. COND. ALONG ROWS FOR LAYER 3 IS 0\n";
    // With no warning expected, the listing must begin with the echo of the constant, so this also
    // shows that nothing was told before it.
    EXPECT_TRUE(files.listing().starts_with(warning + "\n   HYD. COND. ALONG ROWS  =")) << files.listing();
  }
}

TEST(Arrays, ADecimalCommaIsTold) {
  // Only a comma with a digit right behind it is told: a blank or the end of the line after it
  // makes it a plain separator.
  for (const auto& [input, told] : {std::pair{"CONSTANT 0,8\n", true}, {"CONSTANT 0, 8 days\n", false}, {"CONSTANT 0.8,\n", false}}) {
    Files files;
    files.input(11, input);
    std::vector<Real> a(2);
    UREAD2DREAL(a, label, 1, 2, 3, 11, 10, files.units);
    EXPECT_EQ(files.lists("HYD. COND. ALONG ROWS FOR LAYER 3 IS 0. A DECIMAL POINT IS WANTED, NO COMMA\n"), told) << files.listing();
  }
}

// What an array held before has no part in a new one.
TEST(Arrays, EmptyItemsAreZeros) {
  Files files;
  // A comma with nothing before it leaves an item empty: the second of row 1 and the first of row
  // 2. Then 2*4 fills the other two. The warning names row 1 only, although row 2 has an empty
  // item too.
  files.input(11, "INTERNAL 1 (FREE) -1\n1,,3\n,2*4\n");
  std::vector<Real> a(6, 7);
  UREAD2DREAL(a, label, 2, 3, 1, 11, 10, files.units);
  EXPECT_EQ(a, (std::vector<Real>{1, 0, 3, 0, 4, 4}));
  EXPECT_TRUE(files.lists("HAS EMPTY ITEMS: THEY COUNT AS 0 (HYD. COND. ALONG ROWS FOR LAYER 1, ROW 1)\n"));
  EXPECT_FALSE(files.lists("ROW 2)"));
}

// Heads saved for another grid, or by the other program, would pass for heads. Other headers are nobody's business.
TEST(Arrays, SavedOnAnotherGrid) {
  using Other = std::conditional_t<sizeof(Real) == 8, float, double>;
  const std::vector<Real> values{1, 2};
  const struct { std::function<void(Files&)> save; std::string message; } cases[] = {
      {[&](Files& f) { saveBinary(f, "a.bin", 1, 1, Real(1), Real(1), "            HEAD", 1, 2, 1, values); },
       "THE SAVED ARRAY HAS     1 COLUMNS AND     2 ROWS;     2 AND     1 ARE WANTED"},
      {[&](Files& f) {
         const std::vector<Other> others(20, 1);
         // In the other precision the two times have another length, so the text is looked for in
         // the wrong bytes. The 20 values make the file long enough that the header is what stops
         // the run, not the end of the file.
         saveBinary(f, "a.bin", 1, 1, Other(1.1), Other(1.1), "            HEAD", 2, 1, 1, others);
       }, "NO SAVED ARRAY BEGINS HERE"},
      {[&](Files& f) { saveBinary(f, "a.bin", 1, 1, "           WELLS", 2, 1, 1, std::vector<Real>(9, 1)); },
       "NO SAVED ARRAY BEGINS HERE"},
      {[&](Files& f) {
         // The zeros must come from a std::string, since a literal would end at the first of them.
         // This header and those below it are accepted: text filled up with zeros, a letter beyond
         // ASCII, and sizes of 0, which are not held against the grid.
         saveBinary(f, "a.bin", 1, 1, Real(1), Real(1), "HEAD" + std::string(12, '\0'), 2, 1, 1, values);
       }, ""},
      {[&](Files& f) { saveBinary(f, "a.bin", 1, 1, Real(1), Real(1), " DURCHL\xC4SSIGKEIT", 2, 1, 1, values); }, ""},
      {[&](Files& f) { saveBinary(f, "a.bin", 0, 0, Real(0), Real(0), std::string(16, '\0'), 0, 0, 0, values); }, ""},
      {[&](Files& f) { saveBinary(f, "a.bin", 0, 0, Real(0), Real(0), "    CONDUCTIVITY", 0, 0, 0, values); }, ""},
  };
  for (const auto& c : cases) {
    Files files;
    files.input(11, "OPEN/CLOSE a.bin 1 (BINARY) -1\n");
    std::filesystem::current_path(files.path(""));
    c.save(files);
    std::vector<Real> a(2);
    // An empty message marks a header that must be accepted, and then the values behind it must
    // arrive unshifted.
    if (c.message.empty()) {
      UREAD2DREAL(a, label, 1, 2, 1, 11, 10, files.units);
      EXPECT_EQ(a, values);
    } else {
      EXPECT_THROW(UREAD2DREAL(a, label, 1, 2, 1, 11, 10, files.units), Stop) << c.message;
      EXPECT_NE(files.listing().find(c.message), std::string::npos) << files.listing();
    }
  }
}
