/*
 * Checks Units, which reads and writes files by unit number, as text or as binary values. Each
 * test starts with new Units and an empty folder, puts its input there, works through the units
 * and compares the files on the disk with what they should hold. Many errors of writing are kept
 * back until a flush or close, which then throws Stop, so the order of write, flush and content
 * matters. Reports go to the screen as well, which is why standard output is captured around
 * expected errors.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <optional>

#include "filetext.h"
#include "records/units.h"
#include "where.h"

namespace {

namespace fs = std::filesystem;

// Files in a folder of its own for each test.
class UnitsOfFiles : public testing::Test {
 protected:
  // The folder bears the name of the running test and is emptied at the start, not at the end:
  // nothing of an earlier run can disturb the test, and its files can be looked at afterwards.
  UnitsOfFiles() : folder(fs::path(BUILD_DIR) / "records" / testing::UnitTest::GetInstance()->current_test_info()->name()) {
    fs::remove_all(folder);
    fs::create_directories(folder);
  }
  std::string in(const std::string& name) const { return (folder / name).string(); }
  std::string file(const std::string& name, const std::string& text) const {
    // Binary mode keeps line ends, zero bytes and marks as given. The stream is a temporary that
    // closes at the end of this statement, so the text is on the disk before a unit opens it.
    std::ofstream(in(name), std::ios::binary) << text;
    return in(name);
  }
  // Goes past the units to the disk, so text that a unit still holds back doesn't show.
  std::string content(const std::string& name) const { return fileText(in(name)); }

  // For tests that expect a refusal: tryOpen answers false where open would throw Stop. The status
  // comes before the form here, unlike in Units.
  bool open(int unit, const std::string& name, Status status, Action action = Action::ReadWrite,
            Form form = Form::Formatted) {
    return units.tryOpen(unit, in(name), form, status, action);
  }

  fs::path folder;
  Units units;
};

TEST_F(UnitsOfFiles, FirstWriteCutsTheFile) {
  units.open(11, file("a.txt", "left over from\nanother run\n"), Form::Formatted, Status::Unknown, Action::ReadWrite);
  units.write(11, "('one',/,'two',/,'three')"_f);
  units.rewind(11);
  EXPECT_EQ(units.readLine(11, 0), "one");
  // A write after a read puts its record behind the line just read and drops the rest, here two
  // and three.
  units.write(11, "('2')"_f);
  units.flush(11);
  EXPECT_EQ(content("a.txt"), "one\n2\n");
  units.rewind(11);
  EXPECT_EQ(units.readLine(11, 0), "one");
  units.rewind(11);
  // At the start of the file the same rule leaves nothing of the old lines.
  units.write(11, "(I3)"_f, 7);
  units.close(11);
  EXPECT_EQ(content("a.txt"), "  7\n");
}

// A slip in a unit number must not cost the user a file of input, whichever way the run has read it.
TEST_F(UnitsOfFiles, InputIsNotWrittenOver) {
  const std::string text = "one\ntwo\n";
  file("a.txt", text), file("b.txt", text);
  // Both units may write. Unit 11 will read its file itself, while b.txt will be read through
  // another unit.
  ASSERT_TRUE(open(11, "a.txt", Status::Unknown) && open(12, "b.txt", Status::Old));
  EXPECT_EQ(units.obstacle(11, Form::Formatted), "");
  units.readLine(11);
  units.rewind(11);
  ASSERT_TRUE(open(13, "b.txt", Status::Old, Action::Read));
  // As long as unit 13 is open it is the obstacle; after it closes, the file is still known as
  // input that was read.
  EXPECT_EQ(units.obstacle(12, Form::Formatted), "UNIT 13 USES THE SAME FILE");
  units.readLine(13);
  units.close(13);
  for (const int unit : {11, 12}) {
    EXPECT_EQ(units.obstacle(unit, Form::Formatted), "THE FILE HOLDS INPUT THAT THIS RUN HAS READ");
    testing::internal::CaptureStdout();
    units.write(unit, "('results')"_f);
    // The write before is accepted without an exception; the refusal comes with the flush.
    EXPECT_THROW(units.flush(), Stop);
    testing::internal::GetCapturedStdout();
  }
  // Ends the run and with it the memory of what was read: the same file has no obstacle when it is
  // opened again below.
  units.closeRun();
  EXPECT_EQ(content("a.txt") + content("b.txt"), text + text);
  EXPECT_TRUE(open(12, "b.txt", Status::Old));  // another run
  EXPECT_EQ(units.obstacle(12, Form::Formatted), "");
}

// The results of the last run outlive whatever goes wrong before this one has any.
TEST_F(UnitsOfFiles, ReplacedFilesKeepTheirContentForAWhile) {
  file("a.txt", "old\n"), file("b.txt", "old\n");
  // Replace leaves the old content on the disk until replaceFiles is called, even when something
  // has been written.
  ASSERT_TRUE(open(11, "a.txt", Status::Replace) && open(12, "b.txt", Status::Replace));
  int n = 0;
  // Refused as Bad while the old text is still there; after replaceFiles the same read finds the
  // end of an empty file.
  EXPECT_EQ(units.tryReadFree(12, n), Outcome::Bad);  // it will be empty
  EXPECT_EQ(content("a.txt") + content("b.txt"), "old\nold\n");
  units.write(11, "('new')"_f);
  EXPECT_EQ(content("a.txt"), "old\n");
  units.replaceFiles();
  EXPECT_TRUE(units.atStart(12));
  units.write(11, "('newer')"_f);
  units.flush();
  EXPECT_EQ(content("a.txt"), "new\nnewer\n");
  // Unit 12 was not written to, but must not keep results of the last run.
  EXPECT_EQ(content("b.txt"), "");
  EXPECT_EQ(units.tryReadFree(12, n), Outcome::EndOfFile);
}

// What can't be written takes nothing else with it: the run ends when the rest is on the disk.
TEST_F(UnitsOfFiles, OtherResultsAreKept) {
  // Both listings are one file here, so the report is expected in it once.
  units.LIST = units.GLOBAL = 10;
  ASSERT_TRUE(open(10, "list.txt", Status::Replace) && open(11, "a.txt", Status::Replace));
  // Unit 30 was not opened. The slip is noted and the run goes on until the flush.
  units.write(30, "('heads')"_f);
  units.writeBinary(11, 7);
  units.write(11, "('flows')"_f);  // the file has lost its record and gets no more
  // Writing to this device fails as on a full disk. Where a system lacks it, full is false and the
  // check of the message below expects none.
  const bool full = units.tryOpen(12, "/dev/full", Form::Formatted, Status::Replace, Action::ReadWrite);
  if (full) units.write(12, "('budget')"_f);
  ASSERT_TRUE(open(13, "b.txt", Status::Replace));
  units.write(13, "('drawdowns')"_f);
  units.write(10, "('the end of the time step')"_f);
  testing::internal::CaptureStdout();
  EXPECT_THROW(units.flush(), Stop);
  const std::string screen = testing::internal::GetCapturedStdout(), list = content("list.txt");
  // The flush puts the results on the disk first and the report behind them, in the same words as
  // on the screen.
  EXPECT_EQ(list, "the end of the time step\n" + screen);
  EXPECT_NE(screen.find("WRITING ON UNIT 30:\n NO FILE IS OPEN ON THIS UNIT"), std::string::npos) << screen;
  EXPECT_NE(screen.find("ON UNIT 11:\n THE FILE IS TEXT, BUT"), std::string::npos) << screen;
  EXPECT_EQ(screen.find("ITS END: No space left on device") != std::string::npos, full) << screen;
  EXPECT_EQ(content("b.txt"), "drawdowns\n");
  EXPECT_EQ(content("a.txt"), "");
  EXPECT_NO_THROW(units.flush());  // told once
}

TEST_F(UnitsOfFiles, LinesEndAsAnySystemEndsThem) {
  // The length 16 is given because a string made from the literal alone would end at the zero
  // byte.
  file("a.txt", std::string("one\r\n\ntw\0o\r\nlast", 16));
  ASSERT_TRUE(open(11, "a.txt", Status::Old, Action::Read));
  EXPECT_EQ(units.readLine(11, 0), "one");
  // The second argument is a least width: the empty line is filled up to two blanks, and last to
  // six characters below, while 0 adds nothing.
  EXPECT_EQ(units.readLine(11, 2), "  ");
  units.backspace(11);
  EXPECT_EQ(units.readLine(11, 0), "");
  EXPECT_EQ(units.readLine(11, 0), std::string("tw\0o", 4));
  EXPECT_EQ(units.readLine(11, 6), "last  ");
  // The last line counts although no line end follows it.
  EXPECT_EQ(units.line(11), 4);
  std::string line;
  int n = 0;
  EXPECT_EQ(units.tryReadLine(11, line), Outcome::EndOfFile);
  EXPECT_EQ(units.tryReadFree(11, n), Outcome::EndOfFile);
  units.backspace(11);  // to the end of the file, not to its last line
  EXPECT_EQ(units.tryReadLine(11, line), Outcome::EndOfFile);
  units.rewind(11);
  // A failed read has used up its line, so the backspace below is needed to get one again.
  EXPECT_EQ(units.tryReadFree(11, n), Outcome::Bad);
  units.backspace(11);
  EXPECT_EQ(units.readLine(11, 0), "one");
}

// However long it is, and however many lines it takes.
TEST_F(UnitsOfFiles, RecordsAreReadAgain) {
  const std::string wide(200000, ' ');
  // Five numbers take four lines: 1 and 2, then 3, a blank line that is skipped, then 4 and 5.
  file("a.txt", "1 2" + wide + "\n3" + wide + "\n\n4 5\n6\n");
  ASSERT_TRUE(open(11, "a.txt", Status::Old, Action::Read));
  int v[5] = {};
  // One number is taken, but the whole line is used up; the backspace returns to its start.
  units.readFree(11, v[0]);
  units.backspace(11);
  for (int again = 0; again < 2; ++again) {
    units.readFree(11, std::span(v));
    EXPECT_EQ(v[4], 5);
    EXPECT_EQ(units.line(11), 4);
    // Goes back over the whole record of four lines, not just one. Otherwise the second pass would
    // begin at 4 5.
    if (again == 0) units.backspace(11);
  }
  units.readFree(11, v[0]);
  EXPECT_EQ(v[0], 6);
}

// Old DOS programs wrote Ctrl-Z behind the last line.
TEST_F(UnitsOfFiles, EndMarkOfDos) {
  file("a.txt", "one\r\ntwo\x1A");
  // A mark with text behind it belongs to its line. Marks alone at the end of the file are no
  // line, so the count stays at 1 below.
  file("b.txt", "\x1A one\r\n\x1A\x1A");
  ASSERT_TRUE(open(11, "a.txt", Status::Old, Action::Read) && open(12, "b.txt", Status::Old, Action::Read));
  std::string line;
  EXPECT_EQ(units.readLine(11), "one");
  EXPECT_EQ(units.readLine(11), "two");
  EXPECT_EQ(units.readLine(12), "\x1A one");
  for (int unit : {11, 12}) EXPECT_EQ(units.tryReadLine(unit, line), Outcome::EndOfFile);
  EXPECT_EQ(units.line(12), 1);
}

// Some editors begin a file with a mark of its encoding. It is no part of the first line, but tells of one that can't be read.
TEST_F(UnitsOfFiles, MarksOfEditors) {
  file("a.txt", "\xEF\xBB\xBF 7\n\xEF\xBB\xBF\n");
  file("b.txt", std::string("\xFF\xFE\67\0\n\0", 6));
  ASSERT_TRUE(open(11, "a.txt", Status::Old, Action::Read) && open(12, "b.txt", Status::Old, Action::Read));
  for (int pass = 1; pass <= 2; ++pass) {
    EXPECT_EQ(units.readLine(11, 0), " 7");
    EXPECT_EQ(units.readLine(11, 0), "\xEF\xBB\xBF");
    units.rewind(11);
  }
  std::string line;
  testing::internal::CaptureStdout();
  // Throws although it is a try function: a file in this encoding is no outcome the caller could
  // go on with.
  EXPECT_THROW(units.tryReadLine(12, line), Stop);
  EXPECT_NE(testing::internal::GetCapturedStdout().find("UTF-16: SAVE IT AS UTF-8"), std::string::npos);
}

TEST_F(UnitsOfFiles, OpeningAsAsked) {
  file("old.txt", "text\n");
  fs::create_directory(folder / "folder");
  // Longer than file systems allow for a name, so that opening has to fail.
  const std::string longName(5000, 'x');
  EXPECT_TRUE(open(11, "old.txt", Status::Old, Action::Read));
  EXPECT_FALSE(open(13, "old.txt", Status::Unknown));  // a writer beside a reader
  EXPECT_TRUE(open(12, "old.txt", Status::Old));       // may write, but two readers don't disturb each other
  EXPECT_EQ(units.readLine(12, 0), units.readLine(11, 0));
  EXPECT_NE(units.obstacle(12, Form::Formatted), "");
  // Another spelling of the same path is recognized as the file in use, and the refused Replace
  // leaves its text alone.
  EXPECT_FALSE(open(13, "./folder/../old.txt", Status::Replace));
  EXPECT_EQ(content("old.txt"), "text\n");
  EXPECT_FALSE(open(13, "none.txt", Status::Old));
  // Unknown makes a new file where writing is allowed, as new.txt below, but has nothing to offer
  // a reader.
  EXPECT_FALSE(open(13, "none.txt", Status::Unknown, Action::Read));
  EXPECT_FALSE(open(13, "none/none.txt", Status::Replace));
  EXPECT_FALSE(open(13, "folder", Status::Old, Action::Read));
  EXPECT_FALSE(open(13, longName, Status::Replace));
  EXPECT_FALSE(open(0, "none.txt", Status::Replace));
  EXPECT_FALSE(units.tryOpen(13, "", Form::Formatted, Status::Replace, Action::ReadWrite));
  EXPECT_FALSE(units.isOpen(13));
  // The unit is found by the file and not by the spelling; path gives the name it was opened with.
  EXPECT_EQ(units.path(units.unitOf(in("folder/../old.txt"))), in("old.txt"));

  EXPECT_TRUE(open(13, "new.txt", Status::Unknown));
  EXPECT_FALSE(open(14, "new.txt", Status::Old, Action::Read));  // a reader beside a writer
  units.closeAndDelete(13);
  EXPECT_FALSE(fs::exists(folder / "new.txt"));
  // Unit 12 must let go first, or it would stand in the way of replacing the file on unit 11.
  units.close(12);
  EXPECT_TRUE(open(11, "old.txt", Status::Replace));  // the unit's own file, closed first
  EXPECT_EQ(units.firstFree(11), 12);
}

TEST_F(UnitsOfFiles, ScratchFile) {
  const int unit = units.openScratch(Form::Formatted);
  for (int pass = 1; pass <= 2; ++pass) {  // the second pass writes less
    // 30 lines in the first pass and 15 in the second.
    for (int n = 0; n < 30 / pass; ++n) units.write(unit, "(I5)"_f, n);
    units.rewind(unit);
    int first = -1, second = -1;
    units.read(unit, "(I5,/,I5)"_f, first, second);
    EXPECT_EQ(first, 0);
    EXPECT_EQ(second, 1);
    // Cuts off the 28 or 13 lines that were not read, so that the end of the file follows the
    // third line.
    units.write(unit, "('third')"_f);  // behind what was read
    units.rewind(unit);
    units.readLine(unit), units.readLine(unit);
    std::string line;
    EXPECT_EQ(units.readLine(unit, 0), "third");
    EXPECT_EQ(units.tryReadLine(unit, line), Outcome::EndOfFile);
    units.rewind(unit);
  }
}

TEST_F(UnitsOfFiles, BinaryValuesWithoutMarkers) {
  const std::vector<double> many(100'000, 1.25);  // more than a buffer holds
  ASSERT_TRUE(open(11, "a.bin", Status::Replace, Action::ReadWrite, Form::Binary));
  units.writeBinary(11, 7, "            HEAD", 2.5f);
  units.writeBinary(11, many, 8);
  units.rewind(11);
  // An integer, 16 characters, a float, 100,000 doubles of 8 bytes and an integer: nothing is
  // added for records or lengths.
  EXPECT_EQ(fs::file_size(folder / "a.bin"), 4u + 16 + 4 + 800'000 + 4);
  int first = 0, last = 0;
  // As the file holds no lengths, text and values must have their sizes before the read.
  std::string text(16, ' ');
  float single = 0;
  std::vector<double> values(many.size());
  units.readBinary(11, first, text);
  // The calls divide the values in another way than the writes did, since the border between two
  // writes leaves no trace.
  units.readBinary(11, single, values, last);
  EXPECT_EQ(first, 7);
  EXPECT_EQ(text, "            HEAD");
  EXPECT_EQ(single, 2.5f);
  EXPECT_EQ(values, many);
  EXPECT_EQ(last, 8);
  EXPECT_EQ(units.tryReadBinary(11, last), Outcome::EndOfFile);
}

TEST_F(UnitsOfFiles, OneLongLine) {
  std::string text;
  // Makes one line of more than two million characters, with a comma or a tab, and a blank, behind
  // each number.
  for (int n = 0; n < 300'000; ++n) text += std::to_string(n) + (n % 3 == 0 ? ", " : "\t ");
  file("a.txt", "1\n" + text);
  ASSERT_TRUE(open(11, "a.txt", Status::Old, Action::Read));
  std::vector<int> values(300'000);
  units.readLine(11);
  units.readFree(11, values);
  for (int n = 0; n < 300'000; ++n) ASSERT_EQ(values[static_cast<std::size_t>(n)], n);
}

// What a fatal error tells, on the screen and in the listing alike.
TEST_F(UnitsOfFiles, ReportOfAnError) {
  file("a.txt", "1 2 3\n4 x5 6\n7 'x\n8\n");
  file("b.txt", "   1.0 1.0.0\n   1.0\t2.0 3\n");
  ASSERT_TRUE(open(10, "list.txt", Status::Replace));
  units.LIST = 10;
  struct Case {
    const char* expected;  // FOLDER stands for the test's own
    std::function<void()> act;
  };
  int n = 0;
  double r = 0;
  std::vector<int> six(6);
  // The line is shown with one blank in front, and the caret is moved along with it. In 4 x5 6 the
  // item begins in column 3, so the caret stands in column 4. A tab is shown as a single blank to
  // keep the columns in step.
  const Case cases[] = {
      {"READING LINE 2 OF FILE \"FOLDER/a.txt\" ON UNIT 11:\n AN INTEGER IS WANTED, NOT \"x5\"\n 4 x5 6\n   ^\n",
       [&] { units.readFree(11, six); }},
      {"READING LINE 1 OF FILE \"FOLDER/b.txt\" ON UNIT 12:\n A REAL NUMBER IS WANTED IN COLUMNS 7 TO 12, NOT \"1.0.0\"\n"
       "    1.0 1.0.0\n        ^\n",
       [&] { units.read(12, "(2F6.0)"_f, r, r); }},
      {"READING LINE 2 OF FILE \"FOLDER/b.txt\" ON UNIT 12:\n"
       " A REAL NUMBER IS WANTED IN COLUMNS 7 TO 12 (A TAB IS ONE COLUMN), NOT \" 2.0 3\"\n    1.0 2.0 3\n       ^\n",
       [&] { units.readLine(12), units.read(12, "(2F6.0)"_f, r, r); }},
      {"READING FILE \"FOLDER/b.txt\" ON UNIT 12:\n THE FILE ENDS AFTER LINE 2, BUT AN INTEGER IS WANTED\n",
       [&] { units.readLine(12), units.readLine(12), units.readFree(12, n); }},
      {"READING LINE 1 OF FILE \"FOLDER/a.txt\" ON UNIT 11:\n THE FORMAT (10I2) HAS NO FIELD FOR A REAL NUMBER\n"
       " 1 2 3\n",
       [&] { units.read(11, *Format::fromUser("(10I2)"), r); }},
      {"READING LINE 2 OF FILE \"FOLDER/a.txt\" ON UNIT 11:\n HEADS, ROW 2: AN INTEGER IS WANTED, NOT \"x5\"\n"
       " 4 x5 6\n   ^\n",
       [&] {
         // The name and the row appear in the message because this object is still alive when the
         // read fails.
         Units::Array array("HEADS", units);
         array.row = 2;
         units.readFree(11, six);
       }},
      {"READING LINE 3 OF FILE \"FOLDER/a.txt\" ON UNIT 11:\n THE QUOTE THAT BEGINS HERE HAS NO END IN THIS LINE\n"
       " 7 'x\n   ^\n",
       [&] { units.readLine(11), units.readLine(11), units.readFree(11, n, r); }},
      {"USING UNIT 13:\n NO FILE IS OPEN ON THIS UNIT\n", [&] { units.readFree(13, n); }},
      {"USING FILE \"FOLDER/a.txt\" ON UNIT 11:\n THE FILE IS TEXT, BUT BINARY VALUES ARE READ OR WRITTEN\n",
       [&] { units.readBinary(11, n); }},
      {"WRITING FILE \"FOLDER/a.txt\" ON UNIT 11:\n THE FILE CAN ONLY BE READ\n",
       [&] { units.write(11, "(I3)"_f, n), units.flush(); }},
      {"OPENING FILE \"FOLDER/none\" ON UNIT 13:\n THERE IS NO SUCH FILE\n",
       [&] { units.open(13, in("none"), Form::Formatted, Status::Old, Action::Read); }},
  };
  for (const Case& c : cases) {
    // Opened again for each case, so that the line numbers expected above count from the start of
    // the files.
    ASSERT_TRUE(open(11, "a.txt", Status::Old, Action::Read) && open(12, "b.txt", Status::Old, Action::Read));
    std::string expected = std::string("\n ERROR ") + c.expected;
    if (const std::size_t at = expected.find("FOLDER"); at != expected.npos) expected.replace(at, 6, folder.string());
    // The next report then writes over the one before, and the listing holds a single report to
    // compare.
    units.rewind(10);
    testing::internal::CaptureStdout();
    EXPECT_THROW(c.act(), Stop);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), expected);
    EXPECT_EQ(content("list.txt"), expected);
    EXPECT_EQ(units.lastRead(), "");  // the report has said it
  }
}

TEST_F(UnitsOfFiles, LastRead) {
  file("a.txt", "1\n2\n3\n");
  ASSERT_TRUE(open(11, "a.txt", Status::Old, Action::Read));
  int a = 0, b = 0;
  const std::string line = "LINE 2 OF FILE \"" + in("a.txt") + "\" ON UNIT 11";
  {
    // lastRead names a line while such an object lives. Leaving the block in the normal way clears
    // it; leaving by an exception, as below, keeps it for whoever reports the stop.
    const ReadingPhase reading(units);
    units.readFree(11, a, b);
    EXPECT_EQ(units.lastRead(), line);
  }
  EXPECT_EQ(units.lastRead(), "");
  units.rewind(11);
  try {
    const ReadingPhase reading(units);
    units.readFree(11, a, b);
    USTOP();
  } catch (const Stop&) {
    EXPECT_EQ(units.lastRead(), line);
  }
}

// Why a run stops stands at the end of a listing, and the screen hears it from there unless it knows already.
TEST_F(UnitsOfFiles, LastWords) {
  // Hides the open of the fixture, as these files are for writing and must open.
  const auto open = [&](int unit, const char* name) {
    units.open(unit, in(name), Form::Formatted, Status::Replace, Action::ReadWrite);
  };
  EXPECT_EQ(units.lastWords(), "");
  open(10, "global.txt");
  open(11, "list.txt");
  open(12, "results.txt");
  units.GLOBAL = 10, units.LIST = 11;
  units.write(11, "('A TABLE',/,/,' NO WELL:   ',/,' ROW 7',/)"_f);
  units.write(12, "('RESULTS')"_f);
  // The last lines behind a blank one, without the blanks at their ends and the empty line that
  // follows. What went to unit 12, which is no listing, doesn't count.
  EXPECT_EQ(units.lastWords(), " NO WELL:\n ROW 7\n");
  // The colon ends the format when the numbers run out, so there are eight lines of one number.
  // Seven of them are returned, without the 1.
  units.write(10, "(9(I5,:,/))"_f, std::vector<int>{1, 2, 3, 4, 5, 6, 7, 8});
  EXPECT_EQ(units.lastWords(), "    2\n    3\n    4\n    5\n    6\n    7\n    8\n");
  units.write(10, "('THE END')"_f);
  testing::internal::CaptureStdout();
  // Unit 0 is the screen. Once it has shown the same text, there is nothing left to tell.
  units.write(0, "('THE END')"_f);
  testing::internal::GetCapturedStdout();
  EXPECT_EQ(units.lastWords(), "");
  file("input.txt", "1\n");
  units.open(13, in("input.txt"), Form::Formatted, Status::Old, Action::Read);
  units.readLine(13);
  units.write(10, "('NO WELL')"_f);  // the answer to that line
  // THE END stands directly above in the file, but was written before the line was read and is
  // left out.
  EXPECT_EQ(units.lastWords(), "NO WELL\n");
  units.close(10);
  EXPECT_TRUE(content("global.txt").ends_with("    8\nTHE END\nNO WELL\n"));  // reading the end has moved nothing
}

// What may be a slip of whoever wrote a record of three numbers. Outside of arrays only blank lines are told, but each time.
TEST_F(UnitsOfFiles, SlipsInRecords) {
  // Four fields for records of three numbers: the fourth, columns 10 to 12, is where a number too
  // many is noticed.
  const Format& fixed = "(4F3.0)"_f;
  const std::string many = " HAS TOO MANY NUMBERS", empty = " HAS EMPTY ITEMS: THEY COUNT AS 0",
                    blank = " IS BLANK: ITS NUMBERS ARE 0";
  // A line of 0 means that no warning is due. Words and trailing commas may follow the numbers,
  // but a further number may not, and 4*1 counts as four. In 1,,3,4 5 x the empty item is told
  // rather than the extra number.
  const struct { std::string text; const Format* format; int line; std::string what; } cases[] = {
      {"1 2 3\n", nullptr, 0, ""},
      {"1 2\n3 east 4\n", nullptr, 0, ""},
      {"1 2 3 , ,\n", nullptr, 0, ""},
      {"1 2 3 4 5\n", nullptr, 1, many},
      {"1 2\n\n 3, -4.E-3,2*5\n", nullptr, 3, many},
      {"4*1\n", nullptr, 1, many},
      {"1,,3,4 5 x\n", nullptr, 1, empty},
      {"1,\n2*\n", nullptr, 2, empty},
      {"1 2 / 3\n", nullptr, 1, empty},
      {"  1  2  3\n", &fixed, 0, ""},
      {"  1  2  3  N\n", &fixed, 0, ""},
      {"  1  2  3     7\n", &fixed, 0, ""},  // behind the columns of the format
      {"  1  2  3  4\n", &fixed, 1, many},
      {"  \n", &fixed, 1, blank},
  };
  for (const auto& c : cases) {
    file("a.txt", c.text);
    for (const bool inArray : {true, false}) {
      ASSERT_TRUE(open(10, "list.txt", Status::Replace) && open(11, "a.txt", Status::Old, Action::Read));
      units.LIST = 10;
      // Optional, because the mere existence of the object makes the reads count as reads of an
      // array.
      std::optional<Units::Array> array;
      if (inArray) array.emplace("HEADS", units).row = 7;
      std::vector<double> values(3);
      // Reading the same record twice shows that an array warns once for it, while a blank line
      // outside of arrays is told both times.
      for (int time = 1; time <= 2; ++time) {
        if (c.format) units.read(11, *c.format, values);
        else units.readFree(11, values);
        units.rewind(11);
      }
      // Else a listing without a warning would keep the text of the case before.
      units.replaceFiles();  // without a warning the listing is empty
      units.close(10);
      const std::string warning = " \n ***WARNING***  LINE " + std::to_string(c.line) + " OF FILE \"" + in("a.txt") +
                                  "\" ON UNIT 11" + c.what;
      if (c.what.empty() || (!inArray && c.what != blank)) EXPECT_EQ(content("list.txt"), "") << c.text;
      else EXPECT_EQ(content("list.txt"), inArray ? warning + " (HEADS, ROW 7)\n" : warning + '\n' + warning + '\n');
    }
  }
}

// Users and scripts look for the word.
TEST_F(UnitsOfFiles, Warning) {
  units.open(10, in("list.txt"), Form::Formatted, Status::Replace, Action::ReadWrite);
  // The label and the blank line above it come from warn, and just the first line of the format
  // gets the label.
  units.warn(10, "('WELL',I3,' IS DRY:',/,' IT GIVES NO WATER')"_f, 7);
  units.close(10);
  EXPECT_EQ(content("list.txt"), " \n ***WARNING***  WELL  7 IS DRY:\n IT GIVES NO WATER\n");
}

// A file that may grow no larger ends with the time step before, so that others can read it.
TEST_F(UnitsOfFiles, WholeStepsStay) {
  units.open(10, in("list.txt"), Form::Formatted, Status::Replace, Action::ReadWrite);
  units.LIST = 10;
  units.open(11, in("heads"), Form::Binary, Status::Replace, Action::ReadWrite);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // A write past the limit would otherwise end the process by this signal instead of failing with
  // an error.
  const auto ignored = std::signal(SIGXFSZ, SIG_IGN);
  // The hard limit stays as it was, so that the old soft limit can be set again below.
  const rlimit limited{100'000, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &limited);
  const std::vector<double> heads(5000);
  testing::internal::CaptureStdout();
  for (int step = 1; step <= 2; ++step) {
    units.writeBinary(11, step, heads);
    // Marks the end of a whole step. Each one takes 4 + 40,000 bytes, so two fit into the limit of
    // 100,000.
    units.flush();
  }
  // Two more parts without a flush between them, which would bring the file to 160,016 bytes.
  for (const int part : {1, 2}) units.writeBinary(11, part, heads);
  EXPECT_THROW(units.flush(), Stop);
  testing::internal::GetCapturedStdout();
  // The limit holds for the whole process, so it must go before other tests write their files.
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, ignored);
  // Cut back to 80,008 bytes, the state of the last flush that succeeded, although part of a third
  // step would have fitted.
  EXPECT_EQ(fs::file_size(in("heads")), 2 * (4 + 40'000u));
}

// A disk without room must not pass for success.
TEST_F(UnitsOfFiles, FullDisk) {
  if (!fs::exists("/dev/full")) GTEST_SKIP();
  testing::internal::CaptureStdout();
  ASSERT_TRUE(units.tryOpen(11, "/dev/full", Form::Formatted, Status::Replace, Action::ReadWrite));
  units.write(11, "('text')"_f);
  // The text is still held back at this point, so close is the first to learn that it can't be
  // written, and must say so.
  EXPECT_THROW(units.close(11), Stop);
  ASSERT_TRUE(units.tryOpen(11, "/dev/full", Form::Formatted, Status::Replace, Action::ReadWrite));
  units.replaceFiles();  // a run that ends before has no results
  units.write(11, "('text')"_f);
  // Reports the failure by its result and not by an exception, unlike close above.
  EXPECT_FALSE(units.closeAll());
  testing::internal::GetCapturedStdout();
}

}  // namespace
