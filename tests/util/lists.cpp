/*
 * Checks the reading of lists of cells and the list parameters that packages define and activate.
 * Lists holds what a package would: its files, a small grid, the parameters and the entries read
 * so far. UREADLIST hands over each entry through a callback, which stores it for comparison.
 * Parameters go through define and then activate, which read on from the same unit 11, so the
 * lines of an input must stand in the order of the calls.
 */
#include "util/lists.h"

#include "files.h"

namespace {

// A grid of 2 layers, 3 rows and 4 columns, and the lists of a package with two values, of which the second is scaled.
struct Lists {
  Files files;
  Grid grid;
  Parameters parameters;
  std::vector<std::string> AUXNAMES;
  std::vector<std::vector<double>> entries;  // cell from 0, then the values

  explicit Lists(const std::string& input) {
    grid.NCOL = 4, grid.NROW = 3, grid.NLAY = 2;
    files.input(11, input);
  }
  void read(int count, bool FREEFLAG = true) {
    // Two values follow the cell, in fields 4 and 5, and only field 5 is scaled. Auxiliary values
    // come after them.
    const ListForm form{"NO. LAYER ROW COL HEAD FACTOR", 2, 5, 5, AUXNAMES};
    UREADLIST(count, form, FREEFLAG, 11, 10, true, grid, files.units, [&](int cell, std::span<const Real> values) {
      // One row holds both, so the cell becomes a double. It counts from 0: layer 1, row 2, column
      // 3 is 1 * 4 + 2 = 6.
      entries.push_back({static_cast<double>(cell)});
      entries.back().insert(entries.back().end(), values.begin(), values.end());
    });
  }
  // Defines parameters of type DRN with numbers from 11 to `MXLST`, as a package does that has up to 10 active entries.
  Parameters::Parameter& define(int MXLST = 16) {
    // `next` is where the parameter's entries begin, and moves past them: after three entries for
    // each of two instances it goes from 11 to 17, where a second parameter starts.
    Parameters::Parameter& p = UPARLSTRP("DRN", "DRN", next, MXLST, 1, 11, 10, parameters, files.units);
    // Only the names of the instances are read, so the inputs here have no entries below them.
    for (int instance = 1; instance <= p.NUMINST; ++instance) UINSRP(p, instance, 1, 11, 10, files.units);
    return p;
  }
  // NLIST entries are in force already, and 10 is the most there may be.
  ActiveEntries activate(int NLIST) { return UPARLSTSUB("DRN", "DRN", NLIST, 10, 11, 10, parameters, files.units); }
  bool lists(const std::string& text) { return files.lists(text); }
  int next = 11;
};

}  // namespace

// The same two entries with one auxiliary value in every form; what stands behind the block stays unread.
TEST(Lists, EveryInputForm) {
  // The halves become the same as the rows under a factor of 2: 2 and 3 give 4 and 6, while the
  // heads and the auxiliary values stay as they are.
  const std::string rows = "1 2 3 7.5 4 -1 comment\n2,3,4\t-0.5,6 8\n", halves = "1 2 3 7.5 2 -1\n2 3 4 -.5 3 8\n";
  const std::string fixed = "         1         2         3       7.5         4 -1\n"
                            "         2         3         4        -5         6   8\n";  // -5 without a decimal point
  const struct { std::string name, input, file; bool FREEFLAG; double lastHead; } cases[] = {
      {"free", rows, "", true, -0.5},
      {"scaled", "sfac 2\n" + halves, "", true, -0.5},
      {"fixed", fixed, "", false, -5},
      {"external", "EXTERNAL 12\n", "", true, -0.5},
      {"file", "", rows, true, -0.5},
      {"scaled file", "", "SFAC 2.\n" + halves, true, -0.5},
  };
  for (const auto& c : cases) {
    Lists l("");
    const std::string path = l.files.path("a file of its own");
    std::ofstream(path) << c.file;
    // The name has blanks in it and needs its quotes. The line "next" shows that reading on unit
    // 11 stops right behind the list, or behind the record that names another source.
    l.files.input(11, (c.file.empty() ? c.input : "open/close '" + path + "'\n") + "next\n");
    l.files.input(12, rows + "and more\n");
    l.AUXNAMES = {"IFACE"};
    l.read(2, c.FREEFLAG);
    EXPECT_EQ(l.entries, (std::vector<std::vector<double>>{{6, 7.5, 4, -1}, {23, c.lastHead, 6, 8}})) << c.name;
    EXPECT_EQ(l.files.units.readLine(11, 4), "next") << c.name;
    EXPECT_FALSE(l.files.units.isOpen(99)) << c.name;
  }
}

TEST(Lists, InTheListing) {
  Lists l("SFAC 2\n1 2 3 7.5 4 -1 0\n");
  l.AUXNAMES = {"IFACE", "A NAME OF 16 CHA"};
  // Had this call taken the SFAC line, the factor 4 would not be listed as 8 below.
  l.read(0);  // reads nothing
  l.read(1);
  EXPECT_EQ(l.files.listing(),
            " LIST SCALING FACTOR=  2.0000\n (THE SCALE FACTOR WAS APPLIED TO FIELD 5)\n\n"
            " NO. LAYER ROW COL HEAD FACTOR         IFACE           A NAME OF 16 CHA\n"
            " ----------------------------------------------------------------------\n"
            "      1      1      2      3       7.500           8.000          -1.000           0.000\n");
}

// A river without a bottom takes more water than there is. Old files leave zeros out at the end of a line, so it goes on.
TEST(Lists, MissingNumbersAreToldOnce) {
  const std::string fixed = "         1         2         3       7.5";
  const struct { std::string name, input; bool FREEFLAG; int line; } cases[] = {
      {"all there", "1 2 3 7.5 4\n1 2 3 7.5 4\n1 2 3 7.5 4\n", true, 0},
      {"the last", "1 2 3 7.5 4\n1 2 3 7.5\n1 2 3\n", true, 2},
      {"all there in columns", fixed + "         4\n" + fixed + "        4.\n" + fixed + "4\n", false, 0},
      {"the last in columns", fixed + "         4\n" + fixed + "         4\n" + fixed + "\n", false, 3}};
  for (const auto& c : cases) {
    Lists l(c.input);
    l.read(3, c.FREEFLAG);
    const std::string listing = l.files.listing(), text = " HAS TOO FEW NUMBERS: THOSE THAT ARE MISSING COUNT AS 0\n";
    const auto at = listing.find("WARNING");
    // Both sides are truth values: there is a warning exactly when a line is expected in it.
    EXPECT_EQ(at == listing.npos, c.line == 0) << c.name;
    if (c.line == 0) continue;
    EXPECT_EQ(listing.find("WARNING", at + 1), listing.npos) << listing;
    EXPECT_EQ(listing.find("***  LINE " + std::to_string(c.line) + " OF FILE"), at + 7) << listing;
    EXPECT_NE(listing.find(text), listing.npos) << listing;
  }
}

// As many auxiliary variables as wells can have.
TEST(Lists, LongEntriesGoOnInTheListing) {
  // The numbers 7.5, 4 and 1 to 12 fill the first line of the listing, and 13 begins the next.
  Lists l("1 2 3 7.5 4 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20\n");
  l.AUXNAMES.assign(20, "A");
  l.read(1);
  EXPECT_EQ(l.entries.back().back(), 20);
  EXPECT_TRUE(l.lists("           11.00           12.00\n"
                      "                                   13.00           14.00")) << l.files.listing();
}

TEST(Lists, CellsOutsideTheGrid) {
  for (const auto& [entry, what] :
       {std::pair{"0 1 1", "Layer"}, {"3 0 1", "Layer"}, {"1 4 9", "Row"}, {"2 3 5", "Column"}}) {
    Lists l(std::string(entry) + " 1. 1.\n");
    EXPECT_THROW(l.read(1), Stop) << entry;
    EXPECT_TRUE(l.lists(std::string(what) + " number in list is outside of the grid")) << l.files.listing();
    // An entry outside the grid must never reach the callback.
    EXPECT_TRUE(l.entries.empty());
  }
}

TEST(ListParameters, OptionalCounts) {
  Lists l("# no comment here\n");
  // A negative count is taken as 0. The line is then replaced by the next one of the file, here
  // one that begins with #, so that the caller goes on from there. The second call finds no
  // PARAMETER in it and reports none.
  std::string line = "parameter -2 0";
  const ListCounts counts = UPARLSTCOUNT(line, 11, 10, l.files.units);
  EXPECT_EQ(counts.NP, 0);
  EXPECT_TRUE(line.starts_with("# no comment here"));
  EXPECT_EQ(UPARLSTCOUNT(line, 11, 10, l.files.units).MXL, 0);
  EXPECT_EQ(l.files.listing(), "     0 Named Parameters         0 List entries\n No named parameters\n");
}

// Entries 1 to 10 are those in force, so the first parameter has 11 to 16, three for each instance.
TEST(ListParameters, InstancesHaveTheirOwnEntries) {
  Lists l("Ditch drn 2.5 3 INSTANCES 2\nwet\ndry\nPIPE DRN 4 1\nditch DRY\nPipe\nPipe\n");
  l.define();
  EXPECT_TRUE(
      l.lists("\n PARAMETER NAME:Ditch        TYPE:DRN\n Parameter value from package file is:    2.5000\n"
              "   NUMBER OF ENTRIES:      3\n   NUMBER OF INSTANCES:    2\n\n   INSTANCE:  wet\n"))
      << l.files.listing();
  // One more entry is allowed so that PIPE, with a single one, fits at 17.
  l.define(17);
  const ActiveEntries ditch = l.activate(0), pipe = l.activate(3);
  // Adding 0. makes doubles of the integers, as braces allow no narrowing. "dry" is the second
  // instance, so its entries are 11 + 3 = 14 to 16.
  EXPECT_EQ((std::vector<double>{ditch.first + 0., ditch.last + 0., ditch.B}), (std::vector<double>{14, 16, 2.5}));
  EXPECT_EQ((std::vector<double>{pipe.first + 0., pipe.last + 0., pipe.B}), (std::vector<double>{17, 17, 4}));
  EXPECT_EQ(l.parameters.find("DITCH")->PARINST, 2);
  // Without this the second activation of Pipe would stop the run, as an active parameter may not
  // be activated again.
  l.parameters.deactivate("DRN");
  EXPECT_EQ(UPARLSTLOC("DRN", "DRN", 11, 10, l.parameters, l.files.units).last, 17);  // allowed in the next period
}

TEST(ListParameters, MistakesStopTheRun) {
  // The numbers in the messages follow from the limits in Lists: 3 entries in 3 instances from 11
  // on would end at 19, beyond 16, and 5 entries in force with 6 more make 11, beyond 10.
  const struct { std::string definition, activations, message; } cases[] = {
      {"A DRN 1 3 INSTANCES 3\n", "",
       "    19 list entries have been specified\n The maximum number of list entries is   16\n"},
      {"A Q 1 1\n", "", "Parameter type must be:DRN in the DRN Package"},
      {"A DRN 1 0\n", "",
       "ERROR:  DEFINITION FOR PARAMETER \"A         \" INCLUDES NO CELLS\n   -- STOP EXECUTION (UPARLSTRP)"},
      {"A DRN 1 6\n", "\n", "Blank parameter name in the DRN file."},
      {"A DRN 1 6\n", "B\n", "The DRN file specifies an undefined parameter:B"},
      {"A DRN 1 6\n", "A\nA\n", "HAS ALREADY BEEN ACTIVATED THIS STRESS PERIOD\n -- STOP EXECUTION (UPARLSTSUB)"},
      {"A DRN 1 6\n", "A\n",
       "THE NUMBER OF ACTIVE LIST ENTRIES (    11)\n IS GREATER THAN THE MAXIMUM ALLOWED (    10)"},
  };
  for (const auto& c : cases) {
    Lists l(c.definition + c.activations);
    // One block holds the whole sequence, since the cases stop at different calls; the message
    // tells which mistake it was. The second activation is reached only by the case that names A
    // twice.
    EXPECT_THROW({ l.define(); l.activate(c.activations == "A\n" ? 5 : 0); l.activate(0); }, Stop) << c.definition;
    EXPECT_TRUE(l.lists(c.message)) << c.message << "\nin\n" << l.files.listing();
  }
}
