#include <gtest/gtest.h>

#include <algorithm>
#include <regex>
#include <set>

#include "models/model.h"

// The guide stays true: its links lead somewhere, and what it shows is what the examples hold and what comes out of
// them.

namespace {

namespace fs = std::filesystem;

std::vector<fs::path> pages() {
  std::vector<fs::path> all = {SOURCE_DIR "/README.md", SOURCE_DIR "/examples/README.md"};
  for (const auto& file : fs::directory_iterator(SOURCE_DIR "/docs")) all.push_back(file.path());
  return all;
}

std::vector<std::string> matches(const std::string& in, const std::string& pattern) {
  const std::regex regex(pattern);
  std::vector<std::string> all;
  for (std::sregex_iterator match(in.begin(), in.end(), regex), end; match != end; ++match) all.push_back((*match)[1]);
  return all;
}

// The anchors of a page's headings, as they are made from their words.
std::set<std::string> anchors(const std::string& page) {
  std::set<std::string> all;
  for (const std::string& heading : matches(page, "\n#+ ([^\n]+)")) {
    std::string anchor;
    for (const char c : heading) {
      if (c == ' ') anchor += '-';
      if (std::isalnum(c) || c == '-') anchor += static_cast<char>(std::tolower(c));
    }
    all.insert(anchor);
  }
  return all;
}

TEST(Guide, LinksLeadSomewhere) {
  for (const fs::path& page : pages())
    for (const std::string& link : matches(fileText(page), "\\]\\(([^)]+)\\)")) {
      const std::size_t hash = link.find('#');
      const fs::path to = hash == 0 ? page : page.parent_path() / link.substr(0, hash);
      EXPECT_TRUE(fs::exists(to)) << page << " links to " << link;
      if (hash == std::string::npos) continue;
      EXPECT_TRUE(anchors(fileText(to)).contains(link.substr(hash + 1))) << page << " links to " << link;
    }
}

TEST(Guide, ListsAllPagesAndExamples) {
  const std::string guide = fileText(SOURCE_DIR "/docs/README.md"), examples = fileText(SOURCE_DIR "/examples/README.md");
  for (const auto& page : fs::directory_iterator(SOURCE_DIR "/docs")) {
    const std::string name = page.path().filename().string();
    if (name == "README.md" || name == "architecture.md") continue;
    EXPECT_NE(guide.find("](" + name + ")"), std::string::npos) << name;
  }
  for (const auto& folder : fs::directory_iterator(SOURCE_DIR "/examples")) {
    if (!folder.is_directory()) continue;
    const std::string name = folder.path().filename().string();
    const auto listed = [&](const std::string& row) { return examples.find("\n" + row) != std::string::npos; };
    EXPECT_TRUE(listed("| " + name + " |") || listed("| [" + name + "]")) << name;
  }
}

std::string withoutTrailingBlanks(const std::string& s) { return std::regex_replace(s, std::regex(" +\n"), "\n"); }

// The blocks of lines that a page shows.
std::vector<std::string> blocks(const fs::path& page) { return matches(fileText(page), "\n```(?:python)?\n([^`]*\n)```"); }

// Blocks that are no part of an example. The tests below try them by themselves.
const char* const pieces[] = {"INTERNAL 1. (FREE) -1          INTERNAL",
                              "OPEN/CLOSE last-year.hds",
                              "1 3 7  12.5 40.",
                              "T2 FUNCTION",
                              "RAIN RCH 0.002",
                              " FILE UNIT   12 : ERROR",
                              "./run ",
                              "simulator clay.nam",
                              "python3 examples/"};
std::string piece(const char* page, const std::string& beginning) {
  for (const std::string& block : blocks(fs::path(SOURCE_DIR "/docs") / page))
    if (block.starts_with(beginning)) return block;
  ADD_FAILURE() << page << " has no block that begins with " << beginning;
  return "";
}

// Runs all examples in a copy, and the Python programs as the pages call them. Every block must then be found in some
// file, line by line.
TEST(Guide, ShowsWhatExamplesHold) {
  const Model m("guide");
  fs::copy(SOURCE_DIR "/examples", m.folder / "examples", fs::copy_options::recursive);
  const auto shell = [&](const fs::path& folder, const std::string& command) {
    EXPECT_EQ(std::system(("cd '" + (m.folder / folder).string() + "' && " + command).c_str()), 0) << command;
  };
  const std::string program = "'" BUILD_DIR "/simulator' ";

  // The first model as it is in the middle of its page, and then whole.
  shell("examples/first", "grep -v 'WEL\\|OC\\|DATA' first.nam >half.txt && " + program + "half.txt >screen.txt");
  shell("examples/first", "mv first.lst half.lst");
  for (const auto& folder : fs::directory_iterator(m.folder / "examples"))
    if (folder.is_directory()) shell(folder.path(), program + "*.nam >screen.txt");
  std::ofstream(m.folder / "examples/first/map.py") << piece("first-model.md", "import struct");
  shell("examples/first", "python3 map.py >map.txt");
  EXPECT_NE(fileText(m.folder / "examples/first/map.txt").find(" 14.36 "), std::string::npos);
  int outputs = 0;
  for (const fs::path& page : pages())
    for (const std::string& command : matches(fileText(page), "(python3 examples/[^\n`]+)"))
      shell("", command + " >examples/output" + std::to_string(++outputs) + ".txt");
  EXPECT_GT(outputs, 0);

  std::string found;
  for (const auto& file : fs::recursive_directory_iterator(m.folder / "examples"))
    if (file.is_regular_file() && file.path().extension() != ".hds" && file.path().extension() != ".flows")
      found += "\n" + fileText(file);
  found = withoutTrailingBlanks(found);
  for (const fs::path& page : pages())
    for (const std::string& block : blocks(page)) {
      if (page.filename() == "architecture.md" || block.starts_with("import struct")) continue;
      if (std::ranges::any_of(pieces, [&](const char* beginning) { return block.starts_with(beginning); })) continue;
      EXPECT_NE(found.find("\n" + withoutTrailingBlanks(block)), std::string::npos)
          << page << " shows what is no longer so:\n"
          << block;
    }
}

// The page on arrays shows one array in three forms, side by side.
TEST(Guide, ThreeFormsOfAnArray) {
  std::istringstream lines(piece("arrays.md", "INTERNAL 1. (FREE) -1          INTERNAL"));
  std::string forms[3];
  for (std::string line; std::getline(lines, line);) {
    line.resize(std::max<std::size_t>(line.size(), 64), ' ');
    forms[0] += line.substr(0, 31) + "\n", forms[1] += line.substr(31, 33) + "\n";
    if (line.size() > 64) forms[2] += line.substr(64) + "\n";
  }
  std::vector<double> expected;
  for (const std::string& form : forms) {
    Model m("three-forms");
    m.package("DIS", "1 2 3 1 0 0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n1 1 1 SS\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\n1 1 1\n-999\nINTERNAL 1 (FREE) -1\n1 2 3\n2 2 2\n")
        .package("LPF", "0 -888 0\n0\n0\n1\n0\n0\n" + form + "CONSTANT 1\n")
        .package("PCG", "50 50 1\n1e-12 1e-12 1 0 0 1 1\n")
        .file("conductivity.txt", "1.5 1.5 2.\n3. 3. 4.\n")
        .saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    if (expected.empty()) expected = m.heads();
    EXPECT_EQ(m.heads(), expected) << form;
  }
}

// The other pieces make up one model. T2 is (THICK + EXTRA) · COARSE = (2 + 1) · 0.5 in every cell; it rains on all 28
// cells in winter and on those of zone 2, the last column, in summer.
TEST(Guide, PiecesOfInput) {
  const auto model = [](const std::string& startingHeads) {
    Model m("pieces");
    m.package("DIS", "1 4 7 2 0 0\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 0\n1 1 1 SS\n1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\n" + startingHeads)
        .package("MULT", "4\nTHICK\nCONSTANT 2\nEXTRA\nCONSTANT 1\nCOARSE\nCONSTANT 0.5\n" +
                             piece("parameters.md", "T2 FUNCTION"))
        .package("ZONE", "1\nSOIL\nINTERNAL 1 (FREE) -1\n6*1 2\n6*1 2\n6*1 2\n6*1 2\n")
        .package("LPF", "51 -888 1\n0\n0\n1\n0\n0\nSAND HK 2. 1\n1 T2 ALL\n4\nCONSTANT 1\n")
        .package("RCH",
                 "PARAMETER 1\n1 51\n" + piece("parameters.md", "RAIN RCH 0.002") + "1\nRAIN WINTER\n1\nRAIN SUMMER\n")
        .package("RIV", "2 51 AUX SALT\n2\n" + piece("arrays.md", "1 3 7  12.5 40.") + "-1\n")
        .package("PCG", "50 50 1\n1e-12 1e-10 1 0 0 1 1\n");
    return m;
  };
  Model m = model("CONSTANT 12\n");
  m.saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  EXPECT_TRUE(m.lists("HYD. COND. ALONG ROWS =   3.00000")) << m.listing();
  const std::vector<Saved> flows = m.flowRecords();
  double rain[2] = {0, 0};
  for (const Saved& s : flows)
    if (s.text == "RECHARGE")
      for (double q : s.values) rain[s.period - 1] += q;
  EXPECT_NEAR(rain[0], 0.002 * 28 * 100, 1e-9);
  EXPECT_NEAR(rain[1], 0.002 * 4 * 100, 1e-9);

  const std::string lastYear = m.read("heads.bin");
  Model next = model(piece("arrays.md", "OPEN/CLOSE last-year.hds"));
  next.file("last-year.hds", lastYear).saveAll();
  ASSERT_EQ(next.run(), 0) << next.screen << next.listing();
}

TEST(Guide, TellsWhereARunStopped) {
  Model m = Model::example("clay");
  std::istringstream lines(m.read("clay.dis"));
  std::string deck, line;
  for (int n = 1; std::getline(lines, line); ++n) deck += (n == 9 ? "CONSTANT 3O.\n" : line + "\n");
  m.file("clay.dis", deck);
  EXPECT_EQ(m.command("clay"), 1);
  const std::string told = piece("namefile.md", " FILE UNIT   12 : ERROR");
  EXPECT_NE(m.screen.find(told), std::string::npos) << m.screen;
}

}  // namespace
