/*
 * Holds the pages of the guide against the repository and the programs: links, tables, commands
 * and shown blocks are pulled out of the Markdown text with regular expressions and compared with
 * files, or with what a run leaves behind. Runs take place in the folder of a model, so the
 * examples in the source tree are read but not changed. Blocks that belong to no example are
 * listed by their beginnings; the test that searches the examples passes over them, and other
 * tests fetch them from the page and feed them to a model or compare them with messages. A changed
 * page can therefore fail a test that runs a model.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <numeric>
#include <regex>
#include <set>

#include "models/model.h"

// The guide stays true: its links lead somewhere, and what it shows is what the examples hold and what comes out of
// them.

namespace {

namespace fs = std::filesystem;

// Takes whatever lies directly in docs, whatever its extension, so a file put there is checked as
// a page. Folders below docs are not searched, and the order of the pages is not fixed.
std::vector<fs::path> pages() {
  std::vector<fs::path> all = {SOURCE_DIR + "/README.md", SOURCE_DIR + "/examples/README.md"};
  for (const auto& file : fs::directory_iterator(SOURCE_DIR + "/docs")) all.push_back(file.path());
  return all;
}

// Returns the first group of each match, not the whole match, so a pattern needs parentheses
// around the part that is wanted. The strings are copies and outlive `in`, which lets callers pass
// a temporary text. A pattern that begins with a newline finds nothing on the first line of a
// text.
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
    // Each blank becomes a hyphen, letters are lowered, and other signs vanish without a
    // substitute: "Heads & flows, 2.0" gives "heads--flows-20", with two hyphens where the sign
    // stood between blanks.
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
      // A link that is an anchor alone, such as "#units", means the page itself. Otherwise the
      // part before the hash is taken from the page's own folder; without a hash, `hash` is npos
      // and substr gives the whole link.
      const fs::path to = hash == 0 ? page : page.parent_path() / link.substr(0, hash);
      EXPECT_TRUE(fs::exists(to)) << page << " links to " << link;
      if (hash == std::string::npos) continue;
      // The heading is looked for in the page that the link leads to, not in the one that holds
      // it.
      EXPECT_TRUE(anchors(fileText(to)).contains(link.substr(hash + 1))) << page << " links to " << link;
    }
}

TEST(Guide, ListsAllPagesAndExamples) {
  const std::string guide = fileText(SOURCE_DIR + "/docs/README.md"), examples = fileText(SOURCE_DIR + "/examples/README.md");
  for (const auto& page : fs::directory_iterator(SOURCE_DIR + "/docs")) {
    const std::string name = page.path().filename().string();
    // The first is the list itself, and the second is exempt from being listed.
    if (name == "README.md" || name == "architecture.md") continue;
    // The closing parenthesis belongs to what is searched, so a link to an anchor within the page
    // doesn't count as its entry.
    EXPECT_NE(guide.find("](" + name + ")"), std::string::npos) << name;
  }
  for (const auto& folder : fs::directory_iterator(SOURCE_DIR + "/examples")) {
    if (!folder.is_directory()) continue;
    const std::string name = folder.path().filename().string();
    // The newline ties the name to the beginning of a table row. What follows the name in the
    // search, " |" or "]", keeps a longer name with the same beginning from passing for it.
    const auto listed = [&](const std::string& row) { return examples.find("\n" + row) != std::string::npos; };
    EXPECT_TRUE(listed("| " + name + " |") || listed("| [" + name + "]")) << name;
  }
}

// Every type of a name file leads to a page that speaks of it, and every type of transport is explained.
TEST(Guide, HasAPageForEveryFileType) {
  const std::string types = fileText(SOURCE_DIR + "/docs/namefile.md");
  // The types come from the table in the source, so a type added there fails this test until the
  // guide has a row for it.
  for (const std::string& type : matches(fileText(SOURCE_DIR + "/src/driver/filetypes.h"), "\\{\"(\\w+)\",")) {
    if (type == "LMG" || type == "GMG" || type == "COB") continue;  // not in use
    // The group takes the file name only and leaves out an anchor behind it, because the name is
    // used as a path below.
    const std::vector<std::string> page = matches(types, "\\[`" + type + "`\\]\\((\\w+\\.md)[^)]*\\)");
    // This has to end the test, since page[0] is read next.
    ASSERT_FALSE(page.empty()) << "docs/namefile.md has no row for " << type;
    EXPECT_NE(fileText(SOURCE_DIR + "/docs/" + page[0]).find("`" + type + "`"), std::string::npos) << type;
  }
  const std::string transport = fileText(SOURCE_DIR + "/docs/qsl.md");
  // Any quoted word of capitals and digits in that header counts as a type. The pattern below
  // admits no bar before the name, so the type must stand in the first column of its row.
  for (const std::string& type : matches(fileText(SOURCE_DIR + "/src/transport/state/files.h"), "\"([A-Z0-9]+)\""))
    EXPECT_FALSE(matches(transport, "\n\\|([^\n|]*`" + type + "`)").empty()) << type;
}

// Applied to both sides of a comparison, because programs pad their lines and pages need not.
// Blanks at the very end of a text without a newline stay.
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
                              " HEADS CAN'T BE SAVED",
                              "./run ",
                              "simulator clay.nam",
                              "python3 examples/"};
// Gives the first block of a page in docs that begins this way. If there is none, the test is
// marked as failed but goes on with an empty text, so later failures in the same test may only
// follow from this one.
std::string piece(const char* page, const std::string& beginning) {
  for (const std::string& block : blocks(fs::path(SOURCE_DIR + "/docs") / page))
    if (block.starts_with(beginning)) return block;
  ADD_FAILURE() << page << " has no block that begins with " << beginning;
  return "";
}

// Runs a command that begins with "python3". Where that is a script which looks for the right version, as version managers
// have it, the search takes longer than all the rest, and is made only once.
int python(const fs::path& folder, const std::string& command) {
  // A static local is set at the first call and kept for the life of the process, so later calls
  // reuse the path.
  static const std::string interpreter = [] {
    // Preset so that a usable name remains when the pipe can't be opened or gives nothing: fgets
    // leaves the array alone if it meets the end at once.
    char path[4096] = "python3\n";
    if (FILE* found = popen("python3 -c 'import sys; print(sys.executable)'", "r")) {
      if (!std::fgets(path, sizeof path, found)) ADD_FAILURE() << "no python3";
      pclose(found);
    }
    return std::string(path, std::strcspn(path, "\n"));
  }();
  // substr(7) cuts off the word "python3" and keeps the blank behind it: "python3 map.py" becomes
  // "'<interpreter>' map.py". A command must therefore begin with that word. The result is the
  // status from std::system, of which callers use only whether it is zero.
  return std::system(("cd '" + folder.string() + "' && '" + interpreter + "'" + command.substr(7)).c_str());
}

// A drawing library that only writes down what it is asked for, so that nothing must be installed for the tests.
void addPyplot(const fs::path& folder) {
  // The folder must be the one that holds the scripts, since Python looks for modules beside a
  // script first and so finds this package before an installed one. The module's __getattr__
  // answers to any function name; it prints positional arguments and drops named ones.
  fs::create_directories(folder / "matplotlib");
  std::ofstream(folder / "matplotlib/__init__.py").close();
  std::ofstream(folder / "matplotlib/pyplot.py") << "def __getattr__(name):\n"
                                                    "    return lambda *what, **how: print(name, *what)\n";
}

// Runs all examples in a copy, and the Python programs as the pages call them. Every block must then be found in some
// file, line by line.
TEST(Guide, ShowsWhatExamplesHold) {
  const Model m("guide");
  fs::copy(SOURCE_DIR + "/examples", m.folder / "examples", fs::copy_options::recursive);
  // Joining an absolute path to m.folder gives that absolute path, so this takes folders relative
  // to the model as well as those from a directory iterator.
  const auto shell = [&](const fs::path& folder, const std::string& command) {
    EXPECT_EQ(std::system(("cd '" + (m.folder / folder).string() + "' && " + command).c_str()), 0) << command;
  };
  const std::string program = "'" + BUILD_DIR + "/simulator' ";

  // The first model as it is in the middle of its page, and then whole.
  shell("examples/first", "grep -v 'WEL\\|OC\\|DATA' first.nam >half.txt && " + program + "half.txt >screen.txt");
  // The whole model writes first.lst again, so the listing of the half must be moved away before
  // that. It stays in the folder, where the search below finds it. The half's name file ends in
  // .txt to keep it out of "*.nam".
  shell("examples/first", "mv first.lst half.lst");
  for (const auto& folder : fs::directory_iterator(m.folder / "examples"))
    if (folder.is_directory()) shell(folder.path(), program + "*.nam >screen.txt");
  std::ofstream(m.folder / "examples/first/map.py") << piece("first-model.md", "import struct");
  EXPECT_EQ(python(m.folder / "examples/first", "python3 map.py >map.txt"), 0);
  EXPECT_NE(fileText(m.folder / "examples/first/map.txt").find(" 14.36 "), std::string::npos);
  addPyplot(m.folder / "examples");
  // Each command gets an output file of its own, so that what it prints is kept and can be
  // searched for the blocks, too.
  int outputs = 0;
  for (const fs::path& page : pages())
    for (const std::string& command : matches(fileText(page), "(python3 examples/[^\n`]+)"))
      EXPECT_EQ(python(m.folder, command + " >examples/output" + std::to_string(++outputs) + ".txt"), 0) << command;
  // Without this, a pattern that no longer fits the pages would run nothing and still pass.
  EXPECT_GT(outputs, 0);

  // All texts are joined, each behind a newline, so that a block can also match at the top of a
  // file. Binary results are left out by their extensions.
  std::string found;
  for (const auto& file : fs::recursive_directory_iterator(m.folder / "examples"))
    if (file.is_regular_file() && file.path().extension() != ".hds" && file.path().extension() != ".flows")
      found += "\n" + fileText(file);
  found = withoutTrailingBlanks(found);
  for (const fs::path& page : pages())
    for (const std::string& block : blocks(page)) {
      if (page.filename() == "architecture.md" || block.starts_with("import struct")) continue;
      if (std::ranges::any_of(pieces, [&](const char* beginning) { return block.starts_with(beginning); })) continue;
      // The newline in front and the one that ends the block make whole lines match: a block "1 2"
      // is not found in a line "11 2". The lines must also follow each other without a gap.
      EXPECT_NE(found.find("\n" + withoutTrailingBlanks(block)), std::string::npos)
          << page << " shows what is no longer so:\n"
          << block;
    }
}

// Copies the Python programs of the examples beside a model.
void addPrograms(const Model& m) {
  // The programs are copied rather than called in place, so they find the small drawing library
  // beside them, and a test can change them.
  for (const auto& file : fs::directory_iterator(SOURCE_DIR + "/examples"))
    if (file.path().extension() == ".py") fs::copy(file, m.folder);
  addPyplot(m.folder);
}
// Takes the command without "python3". Errors go to the same file as the output, and m.screen is
// replaced, so what the simulator printed before is gone after this call.
int python(Model& m, const std::string& command) {
  const int status = python(m.folder, "python3 " + command + " >out.txt 2>&1");
  m.screen = m.read("out.txt");
  return status;
}

// What plot.py draws of the mine: the map of layer 2, and the head in its middle, which was dry for a while.
TEST(Guide, DrawsSavedHeads) {
  Model m = Model::example("mine");
  addPrograms(m);
  ASSERT_EQ(m.command("mine"), 0) << m.screen;
  ASSERT_EQ(python(m, "plot.py mine.hds 2 20 20"), 0) << m.screen;
  const auto drawn = [&](const std::string& what) {
    const std::size_t from = m.screen.find(what + " [") + what.size();
    std::string line = m.screen.substr(from, m.screen.find('\n', from) - from);
    std::ranges::replace_if(line, [](char c) { return std::strchr("[],o", c) != nullptr; }, ' ');
    std::istringstream words(line);
    std::vector<double> all;
    for (std::string word; words >> word && word != "-";) all.push_back(std::stod(word));
    return all;
  };
  // A dry cell is saved as -888 and must be drawn as NaN, which equals nothing and so needs a test
  // of its own. Other values may be compared exactly, because Python prints a float with enough
  // digits to read the same double again.
  const auto expectSame = [](const std::vector<double>& found, const std::vector<double>& expected) {
    ASSERT_EQ(found.size(), expected.size());
    for (std::size_t n = 0; n < found.size(); ++n)
      EXPECT_TRUE(expected[n] == -888 ? std::isnan(found[n]) : found[n] == expected[n]) << n;
  };
  const std::vector<Saved> records = m.headRecords("mine.hds");
  std::vector<double> times, heads;
  // Values run by layer, row and column. Layer 2 starts after 39 rows of 39, and row 20 and column
  // 20 are 19 counted from zero: (39 + 19) · 39 + 19 = 2281.
  for (const Saved& s : records) times.push_back(s.totalTime), heads.push_back(s.values[(39 + 19) * 39 + 19]);
  // The call prints the times and then the heads on one line, so they are expected as one list.
  times.insert(times.end(), heads.begin(), heads.end());
  // Makes sure that the second record has the cell dry; otherwise the check for NaN might never be
  // used here.
  EXPECT_EQ(heads.at(1), -888);
  expectSame(drawn("plot"), times);
  const auto layer = records.back().values.begin() + 39 * 39;
  expectSame(drawn("imshow"), std::vector<double>(layer, layer + 39 * 39));

  // With the real library, where it is installed, a picture comes out.
  fs::remove_all(m.folder / "matplotlib");
  // Python started with -c looks in the working folder first, so the small library had to go
  // before this asks for the real one. Where that is missing, the test ends here without a
  // failure.
  if (python(m, "-c 'import matplotlib'") != 0) return;
  EXPECT_EQ(python(m, "plot.py mine.hds 2 20 20"), 0) << m.screen;
  EXPECT_TRUE(m.read("mine.png").starts_with("\x89PNG"));
}

TEST(Guide, ProgramsRefuseInWords) {
  Model m = Model::example("wellfield");
  addPrograms(m);
  ASSERT_EQ(m.command("wellfield", "simulator-r4"), 0) << m.screen;
  // Both programs write the same names, so these results must be moved before the second run.
  fs::rename(m.folder / "wellfield.hds", m.folder / "r4.hds");
  fs::rename(m.folder / "wellfield.flows", m.folder / "r4.flows");
  ASSERT_EQ(m.command("wellfield"), 0) << m.screen;
  // A layer has 11 · 11 reals of 8 bytes, which is 968 bytes without its header, so 500 bytes
  // don't hold even one record.
  m.file("cut.hds", m.read("wellfield.hds").substr(0, 500));
  const struct {
    const char *command, *words;
  } wrong[] = {{"heads.py wellfield.hds 4 5 4", "wellfield.hds has no layer 4. Its layers: 1, 2, 3."},
               {"heads.py wellfield.hds 1 0 4", "wellfield.hds has no row 0, column 4. It has 11 rows and 11 columns."},
               {"heads.py wellfield.hds 1 5 12", "wellfield.hds has no row 5, column 12."},
               {"plot.py wellfield.hds 1 5 12", "wellfield.hds has no row 5, column 12."},
               {"heads.py wellfield.hds 1 5", "Needed are a file of heads, a layer, a row and a column."},
               {"heads.py welfield.hds 1 5 4", "welfield.hds: No such file or directory"},
               {"heads.py cut.hds 1 5 4", "cut.hds is cut off, or it has no heads with reals of 8 bytes."},
               {"heads.py r4.hds 1 5 4", "for those of `simulator-r4` REAL = \"f\"."},
               {"heads.py wellfield.flows 1 5 4", "it has no heads with reals of 8 bytes."},
               {"flows.py wellfield.hds", "it has no flows with reals of 8 bytes."},
               {"flows.py r4.flows", "for those of `simulator-r4` REAL = \"f\"."},
               {"gages.py none.gage 2", "none.gage: No such file or directory"},
               {"gages.py wellfield.dis 99", "wellfield.dis has no column 99 of a gage."}};
  // A refusal needs all three: a status other than zero, the words that help, and no trace of an
  // uncaught Python exception.
  for (const auto& [command, words] : wrong) {
    EXPECT_NE(python(m, command), 0) << command;
    EXPECT_NE(m.screen.find(words), std::string::npos) << command << '\n' << m.screen;
    EXPECT_EQ(m.screen.find("Traceback"), std::string::npos) << m.screen;
  }

  // What an interrupted run has saved can be read.
  m.file("cut.hds", m.read("wellfield.hds").substr(0, 1500));
  // 1500 bytes hold the first record but not a second one, as the values of two alone take 1936.
  // The whole one is used, and the cut is only reported.
  EXPECT_EQ(python(m, "heads.py cut.hds 1 5 4"), 0) << m.screen;
  EXPECT_NE(m.screen.find("cut.hds is cut off after 1 records."), std::string::npos) << m.screen;

  // A file with several results.
  m.file("two.hds", m.read("wellfield.hds") + std::regex_replace(m.read("wellfield.hds"), std::regex("    HEAD"), "DRAWDOWN"));
  // The file holds the same records twice, the second time under another name. "    HEAD" and
  // "DRAWDOWN" both have 8 characters, so the records keep their length. Without a name the
  // program must refuse; the beginning of one is enough.
  EXPECT_NE(python(m, "heads.py two.hds 3 6 6"), 0);
  EXPECT_NE(m.screen.find("two.hds has HEAD, DRAWDOWN. Name one of them"), std::string::npos) << m.screen;
  EXPECT_EQ(python(m, "heads.py two.hds 3 6 6 DRAW"), 0) << m.screen;

  // What they advise helps.
  for (const std::string program : {"heads.py", "flows.py"})
    m.file(program, std::regex_replace(m.read(program), std::regex("REAL = \"d\""), "REAL = \"f\""));
  // The copies now read reals of 4 bytes, so checks on files with reals of 8 bytes have to come
  // before this point.
  EXPECT_EQ(python(m, "flows.py r4.flows"), 0) << m.screen;
  ASSERT_EQ(python(m, "heads.py r4.hds 3 6 6"), 0) << m.screen;
  // The head is read from behind the first ten columns of the output.
  EXPECT_NEAR(std::stod(m.screen.substr(10)), -1.91, 0.005);
}

// What comes into a zone leaves it, and the hills give the gravel what rain they get. A second well lowers the heads.
TEST(Guide, ZonesAndComparisons) {
  Model dale = Model::example("dale");
  addPrograms(dale);
  ASSERT_EQ(dale.command("dale"), 0) << dale.screen;
  ASSERT_EQ(python(dale, "zones.py dale.flows dale.zone"), 0) << dale.screen;
  std::map<std::string, double> sums;
  double fromHills = 0;
  std::istringstream lines(dale.screen);
  for (std::string line; std::getline(lines, line);) {
    // The table is read by fixed columns: the zone's name takes 8 from 11 on, and the signed flow
    // starts at 37. A change in the layout of zones.py must be followed here.
    const double flow = std::stod(line.substr(37));
    sums[line.substr(11, 8)] += flow;
    if (line.find("1        ZONE 2 ") != line.npos) fromHills = flow;
  }
  ASSERT_EQ(sums.size(), 2u) << dale.screen;
  for (const auto& [zone, sum] : sums) EXPECT_NEAR(sum, 0, 0.01) << zone;
  double rain = 0;
  for (const Saved& s : dale.flowRecords("dale.flows"))
    if (s.text == "RECHARGE") rain += std::accumulate(s.values.begin(), s.values.end(), 0.);
  // The hills take 8 of the 12 rows, hence two thirds of the rain on the whole model, and all of
  // that must cross into the gravel.
  EXPECT_NEAR(fromHills, rain * 8 / 12, 0.01);  // rows of equal cells

  Model first = Model::example("first");
  addPrograms(first);
  ASSERT_EQ(first.command("first"), 0) << first.screen;
  // The next run writes first.hds again, so the earlier heads need another name.
  fs::rename(first.folder / "first.hds", first.folder / "before.hds");
  first.file("first.wel", "2 0\n2\n1 5 4 -1000.\n1 8 6 -1000.\n");
  ASSERT_EQ(first.command("first"), 0) << first.screen;
  ASSERT_EQ(python(first, "compare.py before.hds first.hds"), 0) << first.screen;
  const std::vector<double> before = first.headRecords("before.hds")[0].values, after = first.headRecords("first.hds")[0].values;
  // The new well is in row 8 and column 6 of rows with 10 cells: 7 · 10 + 5 = 75.
  const double lower = after[75] - before[75];  // in the cell of the new well
  std::istringstream words(first.screen);
  double time, layer, least, most;
  words >> time >> layer >> least >> most;
  // The well must matter, or the comparison below would hold for two equal files as well. The
  // greatest fall has to be in the well's own cell, and no head may rise.
  EXPECT_LT(lower, -0.5);
  EXPECT_NEAR(least, lower, 0.001);
  EXPECT_EQ(most, 0);
}

// The page on saved flows tells the form of each record that an example saves with COMPACT BUDGET.
TEST(Guide, FormsOfSavedFlows) {
  const std::string page = fileText(SOURCE_DIR + "/docs/results.md");
  std::set<std::string> seen;
  for (const auto& folder : fs::directory_iterator(SOURCE_DIR + "/examples")) {
    const std::string name = folder.path().filename().string(), flows = name + ".flows";
    if (!fs::exists(folder.path() / (name + ".oc"))) continue;
    Model m = Model::example(name);
    // The line goes in front of the example's own output control, which otherwise stays as it is.
    m.file(name + ".oc", "COMPACT BUDGET\n" + m.read(name + ".oc"));
    ASSERT_EQ(m.command(name), 0) << m.screen;
    if (!fs::exists(m.folder / flows)) continue;
    for (const Saved& s : m.flowRecords(flows)) {
      // Each kind of flow is checked once, in the first example that saves it.
      if (!seen.insert(s.text).second) continue;
      // Parentheses and dots in a name would act as operators in the pattern, so each gets a
      // backslash.
      const std::string text = std::regex_replace("`" + s.text + "`", std::regex("[().]"), "\\$&");
      // The group takes the last column of the table row that names the flow. Exactly one row may
      // do so.
      const std::vector<std::string> forms = matches(page, "\n\\|[^\n]*" + text + "[^\n]*\\| ([^|\n]+) \\|\n");
      ASSERT_EQ(forms.size(), 1u) << s.text << " of " << name;
      // The column begins with "full" for method 0 and with the number of the method for others.
      EXPECT_TRUE(forms[0].starts_with(s.method == 0 ? "full" : std::to_string(s.method))) << s.text << ": " << forms[0];
    }
  }
  // Guards against a loop that passes because hardly any flows were saved.
  EXPECT_GT(seen.size(), 12u);
}

// oc.py writes a file that the program takes: meadows has a period of 1 step and 8 of 13.
TEST(Guide, OutputControlOfManySteps) {
  Model m = Model::example("meadows");
  addPrograms(m);
  ASSERT_EQ(python(m, "oc.py 1 13 13 13 13 13 13 13 13"), 0) << m.screen;
  m.file("meadows.oc", m.screen);
  ASSERT_EQ(m.command("meadows"), 0) << m.screen;
  // One record for each step: 1 + 8 · 13 = 105.
  EXPECT_EQ(m.headRecords("meadows.hds").size(), 105u);
  EXPECT_EQ(m.read("meadows.lst").find("NONEXISTENT"), std::string::npos);
}

// The page on arrays shows one array in three forms, side by side.
TEST(Guide, ThreeFormsOfAnArray) {
  std::istringstream lines(piece("arrays.md", "INTERNAL 1. (FREE) -1          INTERNAL"));
  std::string forms[3];
  for (std::string line; std::getline(lines, line);) {
    // Short lines are filled up to 64 columns, since substr(31, 33) throws if a line ends before
    // column 31. Longer lines keep their length.
    line.resize(std::max<std::size_t>(line.size(), 64), ' ');
    forms[0] += line.substr(0, 31) + "\n", forms[1] += line.substr(31, 33) + "\n";
    // The third form may have fewer lines than the others, so it gets none where its column is
    // empty.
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
    // The first form sets the heads that the others must match exactly, not just closely: the same
    // array read in another way must lead to the same calculation.
    if (expected.empty()) expected = m.heads();
    EXPECT_EQ(m.heads(), expected) << form;
  }
}

// The other pieces make up one model. T2 is (THICK + EXTRA) · COARSE = (2 + 1) · 0.5 in every cell; it rains on all 28
// cells in winter and on those of zone 2, the last column, in summer.
TEST(Guide, PiecesOfInput) {
  // Only the starting heads differ between the two runs, so the second can begin with the heads
  // that the first has saved.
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
  // The parameter's value of 2 times the 1.5 of T2.
  EXPECT_TRUE(m.lists("HYD. COND. ALONG ROWS =   3.00000")) << m.listing();
  const std::vector<Saved> flows = m.flowRecords();
  double rain[2] = {0, 0};
  for (const Saved& s : flows)
    if (s.text == "RECHARGE")
      for (double q : s.values) rain[s.period - 1] += q;
  // A cell has 10 · 10 = 100 of area, so winter brings 0.002 · 28 · 100 = 5.6 and summer 0.002 · 4
  // · 100 = 0.8.
  EXPECT_NEAR(rain[0], 0.002 * 28 * 100, 1e-9);
  EXPECT_NEAR(rain[1], 0.002 * 4 * 100, 1e-9);

  // The saved heads become the file that the page's OPEN/CLOSE line names. That the run succeeds
  // is all that is asked of it.
  const std::string lastYear = m.read("heads.bin");
  Model next = model(piece("arrays.md", "OPEN/CLOSE last-year.hds"));
  next.file("last-year.hds", lastYear).saveAll();
  ASSERT_EQ(next.run(), 0) << next.screen << next.listing();
}

TEST(Guide, TellsWhereARunStopped) {
  Model m = Model::example("clay");
  std::istringstream lines(m.read("clay.dis"));
  std::string deck, line;
  // The ninth line gets a number with the letter O in place of a zero. The page shows the message
  // for just this mistake, so line and text must change together with it.
  for (int n = 1; std::getline(lines, line); ++n) deck += (n == 9 ? "CONSTANT 3O.\n" : line + "\n");
  m.file("clay.dis", deck);
  EXPECT_EQ(m.command("clay"), 1);
  const std::string told = piece("trouble.md", " FILE UNIT   12 : ERROR");
  EXPECT_NE(m.screen.find(told), std::string::npos) << m.screen;
}

TEST(Guide, TellsTheLineThatIsMissing) {
  Model m = Model::example("canal");
  // Takes the line of unit 30 out of the name file; the dot doesn't match a newline, so the lines
  // after it stay.
  m.file("canal.nam", std::regex_replace(m.read("canal.nam"), std::regex("\nDATA\\(BINARY\\) +30.*"), ""));
  EXPECT_EQ(m.command("canal"), 1);
  const std::string told = piece("oc.md", " HEADS CAN'T BE SAVED");
  EXPECT_NE(m.screen.find(told), std::string::npos) << m.screen;
  // The message contains the missing line itself, from "DATA" on. Appended to the name file, it
  // must make the same model run.
  m.file("canal.nam", m.read("canal.nam") + "\n" + told.substr(told.find("DATA")));  // what it advises helps
  EXPECT_EQ(m.command("canal"), 0) << m.screen;
  EXPECT_EQ(m.headRecords("canal.heads").size(), 3u);
}

}  // namespace
