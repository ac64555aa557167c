/*
 * Runs whole models to check how arrays are read. Heads that cannot change are saved just as they
 * came in, and a first run's saved file then serves as binary input for later models, so that run
 * has to succeed before the others start. The last test instead compares two runs of one example,
 * with and without blank lines in its input.
 */
#include <gtest/gtest.h>

#include "models/model.h"

namespace {

const char* pcg = "10 20 1\n1e-9 1e-9 1 0 0 0 1\n";

// Every cell keeps its starting head, so that the saved heads are the array that was read.
Model constantHeads(const std::string& name, const std::string& startingHeads) {
  Model m(name);
  m.package("DIS", "1 3 4 1 0 0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT -1\n-999\n" + startingHeads)
      .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
      .package("PCG", pcg)
      .saveAll();
  return m;
}

}  // namespace

// Each form brings the same numbers into the model, bit for bit: 0.1, 0.2 and so on, but 0.3 in the first three cells.
TEST(Arrays, EveryInputForm) {
  const std::string rows = "0.3 0.3 0.3 0.4\n0.5 0.6 0.7 0.8\n0.9 1.0 1.1 1.2\n";
  const std::vector<double> heads{0.3, 0.3, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9, 1.0, 1.1, 1.2};
  const std::vector<double> same(12, 0.3);
  // With F3.1 a field without a point has its last digit as a decimal: the row " 9  10 1112 "
  // splits into " 9 ", " 10", " 11" and "12 ", which give 0.9 to 1.2. A point in the field
  // overrides the format. A multiplier of 0 leaves the numbers as they are, and 2 keeps them
  // exact, since doubling loses no bits. A negative unit number reads binary.
  const struct { std::string name, input; std::vector<double> heads; } cases[] = {
      {"constant", "CONSTANT 0.3\n", same},
      {"constant-fixed", "         0       0.3\n", same},
      {"internal", "INTERNAL 1 (FREE) 3\n" + rows, heads},
      {"no-multiplier", "INTERNAL 0 (FREE) 3\n" + rows, heads},
      {"repeats", "internal 1.0 (free) -1\n3*.3, 4E-1\n5D-1 0.6\n0.7\n0.8\n+.9 1 1.1 1.2\n", heads},
      {"multiplier", "INTERNAL 2 (FREE) -1\n3*0.15 0.2\n0.25 0.3 0.35 0.4\n0.45 0.5 0.55 0.6\n", heads},
      {"format", "INTERNAL 1 (4F3.1) -1\n  3  3  3  4\n0.5 .6 .7 .8\n 9  10 1112 \n", heads},
      {"format-fixed", "        12       1.0(2F4.0)                     -1\n 0.3 0.3\n 0.3 0.4\n 0.5 0.6\n 0.7 0.8\n"
                       " 0.9 1.0\n 1.1 1.2\n", heads},
      {"external", "EXTERNAL 40 1 (FREE) -1\n", heads},
      {"external-fixed", "        40        1.(FREE)                      -1\n", heads},
      {"open-close", "OPEN/CLOSE 'the heads.txt' 1 (FREE) -1\n", heads},
      {"binary", "OPEN/CLOSE saved.bin 1 (BINARY) -1\n", heads},
      {"external-binary", "EXTERNAL 41 1 (BINARY) -1\n", heads},
      {"binary-fixed", "       -41        1.                              -1\n", heads},
  };
  Model first = constantHeads("arrays", "INTERNAL 1 (FREE) 3\n" + rows);
  ASSERT_EQ(first.run(), 0) << first.screen << first.listing();
  const std::string saved = first.read("heads.bin");  // saved heads are a binary array
  for (const auto& c : cases) {
    Model m = constantHeads("arrays-" + c.name, c.input);
    m.file("the heads.txt", rows).file("saved.bin", saved).file("unit40.txt", rows).file("unit41.bin", saved);
    m.entry("DATA 40 unit40.txt").entry("DATA(BINARY) 41 unit41.bin");
    ASSERT_EQ(m.run(), 0) << c.name << m.screen << m.listing();
    // Compared without a tolerance: 3 times 0.1 in doubles is not 0.3, so a reader that scales
    // this way would fail here.
    EXPECT_EQ(m.heads(), c.heads) << c.name;
  }
}

TEST(Arrays, SavedHeadsOfTheSmallProgram) {
  const std::string program = "simulator-r4";
  Model first = constantHeads("arrays-r4", "INTERNAL 1 (FREE) -1\n0.1 0.2 0.3 0.4\n4*5\n4*6\n");
  ASSERT_EQ(first.run(program), 0) << first.screen << first.listing();
  Model second = constantHeads("arrays-r4-again", "OPEN/CLOSE saved.bin 1 (BINARY) -1\n");
  second.file("saved.bin", first.read("heads.bin"));
  ASSERT_EQ(second.run(program), 0) << second.screen << second.listing();
  EXPECT_EQ(second.heads(), first.heads());
  // A header of 44 bytes and 12 heads of 4 bytes each, 92 in all, show that the heads were saved
  // in single precision.
  EXPECT_EQ(second.read("heads.bin").size(), 44 + 12 * 4u);
}

// In free form a blank line means nothing, wherever it stands.
TEST(Arrays, BlankLinesInEveryFile) {
  const Model plain = Model::example("gravel-parameters");
  Model m("arrays-blank-lines");
  for (const auto& file : std::filesystem::directory_iterator(plain.folder)) {
    std::string text = fileText(file.path());
    // Blank lines go in only after the line with FREE, because free form is not in force before
    // it.
    const std::size_t start = file.path().extension() == ".bas" ? text.find("FREE") : 0;  // the options have their line
    // The insertion puts a line of a space and a tab before the old line end, which moves to at +
    // 3. Searching from at + 4 skips it; from at + 1 the loop would find it again and never end.
    for (std::size_t at = text.find('\n', start); at != text.npos; at = text.find('\n', at + 4))
      text.insert(at, "\n \t");
    m.file(file.path().filename().string(), text);
  }
  Model other = plain;
  ASSERT_EQ(other.command("gravel.nam"), 0) << other.screen;
  ASSERT_EQ(m.command("gravel.nam"), 0) << m.screen;
  EXPECT_EQ(m.read("gravel.flows"), other.read("gravel.flows"));
  EXPECT_EQ(m.read("gravel.lst").find("***WARNING***"), std::string::npos);
}
