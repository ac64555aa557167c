// What happens around a run: closed screens, full disks, other runs, names that mean something else. Nothing is lost, and nothing
// goes wrong in silence.
#include <gtest/gtest.h>
#include <sys/file.h>
#include <unistd.h>

#include "models/model.h"

namespace {

namespace fs = std::filesystem;

const char* const both[] = {"simulator", "simulator-r4"};

void replace(const Model& m, const std::string& file, const std::string& from, const std::string& to) {
  std::string text = m.read(file);
  const auto at = text.find(from);
  ASSERT_NE(at, text.npos) << from;
  std::ofstream(m.folder / file, std::ios::binary) << text.replace(at, from.size(), to);
}

void expectShown(const Model& m, const std::string& text) { EXPECT_NE(m.screen.find(text), std::string::npos) << m.screen; }

}  // namespace

// The next file that a program opens gets the number of a closed one, and what is meant for the screen would go there.
TEST(Surroundings, AClosedScreenWritesIntoNoFile) {
  for (const char* program : both) {
    Model m = Model::example("handover");
    ASSERT_EQ(m.command("handover.nam", program), 0) << m.screen;
    const std::string link = m.read("handover.ftl");
    EXPECT_EQ(m.command("handover.nam >&- && echo well", program), 0);
    EXPECT_EQ(m.screen, "well\n");
    EXPECT_TRUE(m.read("handover.ftl") == link);

    m.file("numbers.txt", "1 2 3\n");
    replace(m, "handover.nam", "DIS", "DATA 80 numbers.txt\nDIS");
    replace(m, "handover.nam", "handover.lpf", "nix");
    m.command("handover.nam <&- >&- 2>&- || echo stopped", program);
    EXPECT_EQ(m.screen, "stopped\n");
    EXPECT_EQ(m.read("numbers.txt"), "1 2 3\n");
  }
}

// Somebody corrects a model and starts it while the first run still goes on.
TEST(Surroundings, TwoRunsDoNotWriteOneFile) {
  Model m = Model::example("first");
  ASSERT_EQ(m.command("first"), 0) << m.screen;
  for (const std::string file : {"first.lst", "first.hds"}) {
    const std::string before = m.read(file);
    const int other = ::open((m.folder / file).c_str(), O_RDWR);
    ASSERT_EQ(flock(other, LOCK_EX), 0);
    EXPECT_EQ(m.command("first"), 1) << file;
    expectShown(m, "*** ERROR OPENING FILE \"" + file + "\"");
    expectShown(m, "ANOTHER RUN IS WRITING THE FILE");
    EXPECT_TRUE(m.read(file) == before);
    ::close(other);
  }

  // Each run says on its own screen what is wrong, but only one can describe it in the error file.
  m.file("aqlxerr.p00", "of another run\n");
  const int errors = ::open((m.folder / "aqlxerr.p00").c_str(), O_RDWR);
  ASSERT_EQ(flock(errors, LOCK_EX), 0);
  const std::string solver = m.read("first.pcg");
  m.file("first.pcg", "1 1 1\n1.E-9 1.E-9 1. 0 0 0 1.\n");
  EXPECT_EQ(m.command("first"), 1);
  expectShown(m, "did not converge");
  EXPECT_EQ(m.read("aqlxerr.p00"), "of another run\n");
  ::close(errors);
  m.file("first.pcg", solver);

  // What is no ordinary file has room for all.
  replace(m, "first.nam", "first.lst", "/dev/null");
  const int null = ::open("/dev/null", O_RDWR);
  ASSERT_EQ(flock(null, LOCK_EX | LOCK_NB), 0);
  EXPECT_EQ(m.command("first"), 0) << m.screen;
  ::close(null);
}

// The files of wells, brooks and parameter values get their headings before all input is read. Transport asks for files and flows
// that only a later time step needs. And some slips show only when the first heads are sought.
TEST(Surroundings, ASlipInTheInputCostsNoResults) {
  const struct { std::string name, file, from, to; } slips[] = {{"fields", "fields.rch", "0.0005", "0.OOO5"},
                                                                {"freshet", "freshet.hyd", "500.", "5OO."},
                                                                {"dale", "dale.rch", "\nRAIN\n", "\nRAIM\n"},
                                                                {"lagoon", "lagoon.qsl", "DATA   48", "#      48"},
                                                                {"nitrate", "nitrate.wel", "31 CBC", "31"},
                                                                {"dale", "dale.lpf", "\n1.\n", "\n1E308\n"}};
  for (const auto& [name, file, from, to] : slips) {
    Model m = Model::example(name);
    ASSERT_EQ(m.command(name), 0) << m.screen;
    replace(m, file, from, to);
    std::map<std::string, std::string> before;
    for (const auto& f : fs::directory_iterator(m.folder)) before[f.path().filename().string()] = fileText(f.path());
    EXPECT_EQ(m.command(name), 1);
    before.erase(name + ".lst"), before.erase(name + ".out"), before.erase("screen.txt");
    for (const auto& [path, text] : before) EXPECT_TRUE(m.read(path) == text) << path;
  }
}

// Tables for plots: the disk is full, or something else has the name of one.
TEST(Surroundings, TablesOfObservationsThatCannotBeWritten) {
  for (const char* program : both) {
    Model m = Model::example("glen");
    fs::create_symlink("/dev/full", m.folder / "glen._os");
    EXPECT_EQ(m.command("glen", program), 1);
    expectShown(m, " ERROR WRITING FILE \"glen._os\"");
    expectShown(m, "THE FILE CAN'T BE WRITTEN TO ITS END: No space left on device");
    fs::remove(m.folder / "glen._os");

    ASSERT_EQ(m.command("glen", program), 0) << m.screen;
    fs::remove(m.folder / "glen._ws");
    fs::create_directory(m.folder / "glen._ws");
    EXPECT_EQ(m.command("glen", program), 0) << m.screen;
    expectShown(m, "\n WARNING: glen._ws CAN'T BE WRITTEN: THIS IS A FOLDER\n");
    for (const std::string ending : {"._os", "._ww", "._r", "._w", "._nm"}) EXPECT_EQ(m.read("glen" + ending), "") << ending;
  }
}

// The name of a listing is a slip of the finger away from that of an input file.
TEST(Surroundings, NoListingTakesThePlaceOfInput) {
  Model fissures = Model::example("fissures");
  const std::string input = fissures.read("fissures.moc");
  replace(fissures, "fissures.nam", "fissures.lst", "fissures.moc");
  EXPECT_EQ(fissures.command("fissures"), 1);
  expectShown(fissures, "FILE \"fissures.moc\" IS LISTED TWICE, AND ONE ENTRY WOULD REPLACE IT");
  EXPECT_EQ(fissures.read("fissures.moc"), input);

  Model meadows = Model::example("meadows");
  const std::string land = meadows.read("land.txt");
  replace(meadows, "meadows.nam", "meadows.lst", "land.txt");
  for (const std::string name : {"land.txt.before", "land.txt.before2"}) {
    EXPECT_EQ(meadows.command("meadows"), 1);
    expectShown(meadows, " land.txt was no listing. It is now " + name + "\n");
    EXPECT_EQ(meadows.read(name), land);
    EXPECT_EQ(meadows.command("meadows"), 1);  // now it is one
    EXPECT_EQ(meadows.screen.find("was no listing"), std::string::npos) << meadows.screen;
    meadows.file("land.txt", land);
  }
}

TEST(Surroundings, NamesThatMeanSomethingElse) {
  Model fields = Model::example("fields");
  replace(fields, "fields.mnw1", "SITE:Weber", "SITE:Weber/2");
  replace(fields, "fields.mnw1", "SITE:Smith", "SITE:Weber_2");
  EXPECT_EQ(fields.command("fields"), 0) << fields.screen;
  for (const char* name : {"fields.Weber_2.txt", "fields.Weber_2_.txt"}) EXPECT_TRUE(fs::exists(fields.folder / name)) << name;

  Model first = Model::example("first");
  first.file("aquilex.bf", "nix\x1B]0;owned\a\xC2\x9B" "5m-\xC3\x9C\n");  // would rename the window; \xDC is a letter
  EXPECT_EQ(first.command("first.nam"), 1);
  expectShown(first, " Not used: first.nam. This folder has a list of models, aquilex.bf.\n");
  expectShown(first, " Name files in aquilex.bf that do not exist: nix?]0;owned???5m-\xC3\x9C\n");
  fs::remove(first.folder / "aquilex.bf");

  first.command("nix; cat first.nam | '" + BUILD_DIR + "/simulator' /dev/stdin > piped.txt; cat piped.txt");
  expectShown(first, "IT COMES THROUGH A PIPE, BUT IS WANTED ONCE MORE FROM ITS BEGINNING: KEEP IT IN A FILE");

  replace(first, "first.nam", "first.lpf", "my first.lpf");
  EXPECT_EQ(first.command("first"), 1);
  expectShown(first, "THERE IS NO SUCH FILE. A NAME WITH A BLANK STANDS BETWEEN APOSTROPHES\n");
  replace(first, "first.nam", "my first.lpf", "first.lpf");
  replace(first, "first.nam", "first.hds", "my first.hds");
  EXPECT_EQ(first.command("first"), 0) << first.screen;
  expectShown(first, "\n Warnings: 1 in first.lst\n");
  EXPECT_NE(first.read("first.lst").find("THE FILE my IS MEANT"), std::string::npos);
}
