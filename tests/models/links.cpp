/*
 * Runs small and example models and checks the flows, hydrographs and channel discharges they
 * write. The link file tests hand the raw text to LinkFile, a cursor that reads text and binary
 * alike, and balance() moves it through the records while it sums the flows by cell. A value read
 * too many or too few there shifts all that follows, so the reads must keep the order of the file.
 * The hydrograph tests take their binary files apart by byte offsets. The channel tests build
 * their input from strings, where edits must keep the column widths, and compare heads and budgets
 * with numbers worked by hand.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "models/model.h"

// Files for other programs, read as these would read them.

namespace {

// The link file as it is documented: a header, then records one after another.
struct LinkFile {
  // The callers fill the fields by position, as {data, 0, formatted}, so their order matters.
  std::string data;
  std::size_t at = 0;
  bool formatted;

  int integer() { return formatted ? std::stoi(word()) : take<int>(); }
  double real() { return formatted ? std::stod(word()) : take<double>(); }
  std::string text(std::size_t length) {
    // The position is advanced first and the old one is taken for the substring: with at = 44 and
    // length 16 this reads bytes 44 to 59 and leaves at = 60.
    if (!formatted) return data.substr((at += length) - length, length);
    // In a formatted file texts stand between apostrophes, and the length asked for plays no part.
    // The position ends behind the closing apostrophe, so the next number is found from there.
    const std::size_t start = data.find('\'', at) + 1;
    at = data.find('\'', start) + 1;
    return data.substr(start, at - start - 1);
  }
  // Blanks and line ends after the last number of a formatted file don't count as another record.
  // A binary file has no such padding: it ends exactly at its last byte.
  bool more() { return formatted ? data.find_first_not_of(" \n", at) != std::string::npos : at < data.size(); }

 private:
  template <class T>
  T take() {
    T value;
    // Numbers follow one another without padding, so a double may begin at an address that isn't a
    // multiple of 8; copying bytes avoids a misaligned read.
    std::memcpy(&value, data.data() + at, sizeof value);
    at += sizeof value;
    return value;
  }
  std::string word() {
    const std::size_t start = data.find_first_not_of(" \n", at);
    // If the file ends right behind the word, this becomes npos. The substring then runs to the
    // end of the data, and more() returns false from there.
    at = data.find_first_of(" \n", start);
    return data.substr(start, at - start);
  }
};

// What balance() finds: worst is the largest net flow, in absolute value, left over in a cell at
// the end of a time step, and largest is the biggest single flow, the scale by which callers judge
// it. The header holds the integers behind the version text.
struct Balance {
  double worst = 0, largest = 0;  // length³/time
  std::vector<int> header;
  std::map<std::string, std::vector<double>> entries;  // of the lists in the last time step: by name, sums by cell
};

// Adds up what flows into each cell in each time step. Constant heads have theirs, too.
Balance balance(LinkFile file, bool extended, const std::vector<Saved>& status) {
  // The file comes by value, so reading moves a copy of the position. Of status only the size
  // counts, as the expected number of time steps; callers may pass empty elements.
  Balance b;
  EXPECT_EQ(file.text(11), extended ? "MT3D4.00.00" : "MT3D3.00.99");
  for (int n = 0; n < (extended ? 21 : 9); ++n) b.header.push_back(file.integer());
  // Net inflow of each cell in the current time step, indexed by layer, row and column with the
  // column fastest.
  std::vector<double> sum;
  std::size_t step = 0;
  // Takes what is left in the cells of the step just read into worst. It has to run before sum is
  // cleared for the next step, and once more after the last record, since no THKSAT follows that
  // one.
  const auto close = [&] {
    for (const double Q : sum) b.worst = std::max(b.worst, std::abs(Q));
  };
  while (file.more()) {
    // Two integers open each record and aren't needed here, but they must be read to reach the
    // size of the grid.
    file.integer(), file.integer();
    // Declarators are evaluated from left to right, which keeps the order of the file: columns,
    // rows, layers. As arguments of one function call the reads could come in another order.
    const int columns = file.integer(), rows = file.integer(), layers = file.integer(), plane = columns * rows;
    const std::string label = file.text(16), name = label.substr(0, label.find(' '));
    const auto add = [&](int cell, double Q) {
      // The checked access throws if a flow is directed outside of the grid, or if a flow comes
      // before the first THKSAT has given sum its size.
      sum.at(static_cast<std::size_t>(cell)) += Q;
      b.largest = std::max(b.largest, std::abs(Q));
    };
    // The saturated thickness opens a time step: the step before is closed, and the sums start
    // from zero. The first time, sum is still empty and closing it changes nothing. The values
    // themselves are read only to get past them.
    if (name == "THKSAT") {
      close();
      sum.assign(static_cast<std::size_t>(plane * layers), 0);
      for (std::size_t n = 0; n < sum.size(); ++n) file.real();
      ++step;
    } else if (name == "QXX" || name == "QYY" || name == "QZZ" || name == "STO") {
      // Distance in the array to the neighbour that receives the flow. With 6 columns and 5 rows
      // it is 1 to the next column, 6 to the next row and 30 to the next layer.
      const int next = name == "QXX" ? 1 : name == "QYY" ? columns : plane;
      for (int n = 0; n < plane * layers; ++n) {
        const double Q = file.real();
        // Cells at the far edge have no neighbour. Their flow is zero, and skipping it keeps n +
        // next from pointing into the next row or behind the last cell.
        if (Q == 0) continue;
        // A positive flow through a face leaves cell n and enters the next one, so it counts twice
        // with opposite signs. Storage has no other side, and is positive where it gives water to
        // the cell.
        add(n, name == "STO" ? Q : -Q);
        if (name != "STO") add(n + next, Q);
      }
    } else if (name == "RCH" || name == "EVT" || name == "ETS") {
      // These records have one value for each vertical column of cells, preceded by the layer it
      // applies to. With 30 cells in a layer, layer 2 and t = 7 give cell 37. The layer isn't used
      // where the flow is zero.
      std::vector<int> layer(static_cast<std::size_t>(plane));
      for (int& k : layer) k = file.integer();
      for (int t = 0; t < plane; ++t) {
        const double Q = file.real();
        if (Q != 0) add((layer[static_cast<std::size_t>(t)] - 1) * plane + t, Q);
      }
    } else {
      std::vector<double>& entries = b.entries[name];
      // Each record of the same name starts afresh, so after the last one the entries are those of
      // the last time step. Several entries in one cell add up.
      entries.assign(sum.size(), 0);
      for (int count = file.integer(); count > 0; --count) {
        // Layer, row and column count from 1. With 5 rows and 6 columns, layer 2, row 4, column 4
        // becomes ((1 · 5) + 3) · 6 + 3 = 51.
        const int k = file.integer(), i = file.integer(), j = file.integer(), cell = ((k - 1) * rows + i - 1) * columns + j - 1;
        const double Q = file.real();
        // Entries of these two lists are longer by an integer and a real. They don't enter the
        // balance, but left unread they would be taken for the next entry.
        if (name == "DRT" || name == "MNW") file.integer(), file.real();
        add(cell, Q);
        entries.at(static_cast<std::size_t>(cell)) += Q;
      }
    }
  }
  close();
  EXPECT_EQ(step, status.size());
  return b;
}

}  // namespace

// Whatever a model has, the flows of the link file add up to nothing in every cell.
TEST(LinkFiles, HaveTheBalanceOfEveryCell) {
  // The field is the index of a header integer that has to be positive for this example.
  const struct { const char* example; int field; } cases[] = {
      {"valley", 0}, {"valley", 1}, {"dune", 2}, {"dune", 3}, {"valley", 4}, {"valley", 5}, {"brook", 9}, {"reservoir", 10},
      {"flood", 11}, {"quarry", 12}, {"reeds", 13}, {"fields", 17}, {"island", 2}};
  for (const auto& c : cases)
    for (const bool formatted : {false, true}) {
      Model m = Model::example(c.example);
      const std::string name = c.example;
      // No output name is given, so the flows are expected in x.FTL, after the name of this input
      // file. Keywords are written in both cases on purpose of the test's coverage.
      m.file("x.lmt", std::string("# all of it\noutput_file_header extended\nOUTPUT_FILE_FORMAT ") +
                          (formatted ? "FORMATTED" : "UNFORMATTED") + "\n");
      m.file("link.nam", m.read(name + ".nam") + "\nLMT6 91 x.lmt\n");
      ASSERT_EQ(m.command("link.nam"), 0) << m.screen;
      const std::string listing = m.read(name + ".lst");
      std::size_t steps = 0;
      // The listing tells how many times flows were written, independently of the link file.
      // Moving on by one character keeps the same line from being found again.
      for (std::size_t at = 0; (at = listing.find("BY THE LINK-TRANSPORT PACKAGE", at)) != std::string::npos; ++at) ++steps;
      const Balance b = balance({m.read("x.FTL"), 0, formatted}, true, std::vector<Saved>(steps));
      // Without any flow the balance would hold trivially. The limit below is relative, because
      // the examples differ in the size of their flows.
      EXPECT_GT(b.largest, 0) << name;
      EXPECT_LT(b.worst, 1e-3 * b.largest) << name;
      EXPECT_GT(b.header[static_cast<std::size_t>(c.field)], 0) << name;
    }
}

// All packages at once, in three layers with a water table. Plants take water along a line or a curve.
TEST(LinkFiles, OfAModelWithEverything) {
  for (const bool curve : {false, true}) {
    Model m(curve ? "link-ets" : "link-evt");
    m.package("DIS", "3 5 6 1 4 2\n0 0 0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 15\nCONSTANT 8\nCONSTANT 0\n40 4 1.2 TR\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n4*1 0 1\n6*1\n6*1\n6*1\n6*1\nCONSTANT 1\nINTERNAL 1 (FREE) -1\n"
                         "6*1\n6*1\n6*1\n6*1\n5*1 -1\n-999\nCONSTANT 17\nCONSTANT 17\nCONSTANT 17\n")
        .package("LPF", "0 -888 0\n1 1 1\n0 0 0\n1 1 1\n0 0 0\n0 0 0\n" + [] {
          // Each of the three layers needs the same four arrays, so the text is repeated instead
          // of written out.
          std::string layer = "CONSTANT 10\nCONSTANT 1\nCONSTANT 1e-4\nCONSTANT .2\n";
          return layer + layer + layer;
        }())
        .package("PCG", "300 50 1\n1e-8 1e-4 1 0 0 0 1\n")
        .package("WEL", "2 0\n2 0\n3 3 3 -500\n2 4 4 100\n").package("DRN", "1 0\n1 0\n1 2 4 16 40\n")
        .package("RIV", "2 0\n2 0\n1 5 2 19 30 17.5\n1 5 3 19 30 16\n").package("GHB", "1 0\n1 0\n2 1 6 18 25\n")
        .package("RCH", "3 0\n0\nCONSTANT .001\n")
        .package("STR", "         2         1         0         0         0        0.         0         0\n         2         0         0\n"
                        "    1    1    1    1    1           100.       19.       10.       17.       18.\n"
                        "    1    1    2    1    2             0.       19.       10.       17.       18.\n")
        .package("RES", "         1         0         1         0         0\nINTERNAL 1 (FREE) -1\n6*0\n6*0\n6*0\n6*0\n1 5*0\nCONSTANT 18\nCONSTANT .002\n"
                        "CONSTANT .5\n       18.5       20.\n")
        .package("FHB", "1 1 0 0 0 0 0\n22 1 1\n0\n22 1 1\n2 2 2 0 60\n")
        .package("MNW1", "2 0\nSKIN\n2\n2 3 5 -200 1 .2 0 1.\n3 3 5 0 1 .2 0 MN\n")
        .package("DRT", "1 0 0 0 RETURNFLOW\n1\n1 4 6 16 40 2 4 1 .5\n")
        .package(curve ? "ETS" : "EVT", (curve ? "1 0 0 2\n0 0 0 0 0\n" : "1 0\n0 0 0\n") +
                 std::string("CONSTANT 20\nCONSTANT .002\nCONSTANT 4\n") + (curve ? "CONSTANT .5\nCONSTANT .8\n" : ""))
        .package("LMT6", "OUTPUT_FILE_HEADER EXTENDED\n");
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    // The stress period has 4 time steps, and the binary format is the default when the input
    // doesn't name one.
    const Balance b = balance({m.read("lmt6.FTL"), 0, false}, true, std::vector<Saved>(4));
    EXPECT_LT(b.worst, 1e-3);
    EXPECT_GT(b.largest, 100);
    // A missing list makes at() throw, and a list of zeros fails, so no package can drop out
    // unnoticed. CNH comes from no package: it is the constant head in layer 3, row 5, column 6.
    for (const char* name : {"WEL", "DRN", "RIV", "GHB", "STR", "RES", "FHB", "MNW", "DRT", "CNH"})
      EXPECT_TRUE(std::ranges::any_of(b.entries.at(name), [](double Q) { return Q != 0; })) << name;
  }
}

// Lists have the same flows as the budget file. A short header does for models without newer packages.
TEST(LinkFiles, AgreeWithTheBudget) {
  for (const char* format : {"UNFORMATTED", "FORMATTED"}) {
    Model m = Model::example("valley");
    m.file("x.lmt", std::string("OUTPUT_FILE_FORMAT ") + format + "\nOUTPUT_FILE_UNIT 77\nOUTPUT_FILE_NAME flows.ftl\n");
    m.file("link.nam", m.read("valley.nam") + "\nLMT6 91 x.lmt\n");
    ASSERT_EQ(m.command("link.nam"), 0) << m.screen;
    const std::vector<Saved> records = m.flowRecords("valley.flows");
    // Heads are saved once in each time step of this example, so their records count the steps.
    const std::size_t steps = m.headRecords("valley.hds").size();
    const Balance b = balance({m.read("flows.ftl"), 0, format[0] == 'F'}, false, std::vector<Saved>(steps));
    EXPECT_LT(b.worst, 1e-3 * b.largest);
    const struct { const char *text, *name; } terms[] = {
        {"WELLS", "WEL"}, {"DRAINS", "DRN"}, {"RIVER LEAKAGE", "RIV"}, {"HEAD DEP BOUNDS", "GHB"}};
    for (const auto& term : terms) {
      // Searched from the end, because the entries of the balance are those of the last time step.
      const auto saved = std::find_if(records.rbegin(), records.rend(), [&](const Saved& s) { return s.text == term.text; });
      ASSERT_NE(saved, records.rend()) << term.text;
      // Compared exactly, cell by cell. For the formatted file this means that its text has enough
      // digits to give back the same doubles.
      EXPECT_EQ(saved->values, b.entries.at(term.name)) << term.text;
    }
  }
}

// A point between four cells of a plane of heads, and the head of a cell; the file begins with a header.
TEST(Hydrographs, OfPoints) {
  Model m("hydrographs");
  // The head is 100 − 3j − 4i in row i and column j, and each cell is held constant. Along a
  // plane, interpolation between cell centres is exact, so the expected value can be worked out by
  // hand.
  std::string heads = "INTERNAL 1 (FREE) -1\n";
  for (int i = 1; i <= 5; ++i)
    for (int j = 1; j <= 5; ++j) heads += std::to_string(100 - 3 * j - 4 * i) + (j < 5 ? " " : "\n");
  m.package("DIS", "1 5 5 1 4 2\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 10\nCONSTANT 0\n2 2 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT -1\n-999\n" + heads)
      .package("LPF", "0 -999 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n").package("PCG", "50 30 1\n1e-9 1e-9 1 0 0 1 1\n")
      .package("HYD", "3 40 -999.\nBAS HD I 1 2.2 3.1 point_A\nbas hd c 1 0.5 4.5 corner\nBAS HD C 7 1. 1. nowhere\n")
      .entry("DATA(BINARY) 40 series.bin REPLACE").saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  const std::string file = m.read("series.bin");
  // A record is the time and two points of 8 bytes each; the third point lies in layer 7 of a
  // model with one layer and is left out. The header has 8 bytes, 4 for TIME and 20 for each
  // point's label.
  const std::size_t record = 3 * 8, header = 8 + 4 + 2 * 20;
  ASSERT_EQ(file.size(), header + 3 * record);
  EXPECT_EQ(file.substr(8, 24), "TIMEHDI001point_A       ");
  for (std::size_t r = 0; r < 3; ++r) {
    double values[3];
    std::memcpy(values, file.data() + header + r * record, sizeof values);
    // The first record is the state at time 0, followed by two steps of length 1.
    EXPECT_EQ(values[0], static_cast<double>(r));
    // Distances run from the left and from the bottom. At 2.2 and 3.1 the point lies at column 2.7
    // and row 5 − 3.1 + .5 = 2.4, which gives 100 − 8.1 − 9.6 = 82.3. The corner is the centre of
    // row 1, column 1: 100 − 3 − 4 = 93.
    EXPECT_NEAR(values[1], 82.3, 1e-9);
    EXPECT_EQ(values[2], 93);
  }

  // Two models in a batch: the second one's file has a header, too.
  std::string second = m.read("model.nam");
  // The second model needs files of its own, or it would write over the series and the listing of
  // the first.
  second.replace(second.find("series.bin"), 10, "second.bin").replace(second.find("model.lst"), 9, "again.lst");
  m.file("second.nam", second).file("aquilex.bf", "model.nam\nsecond.nam\n");
  // Without a name on the command line the models come from the batch file. The first one runs
  // again, so its series has to be replaced, not extended.
  ASSERT_EQ(m.command(""), 0) << m.screen;
  EXPECT_TRUE(m.read("series.bin") == file);
  EXPECT_TRUE(m.read("second.bin") == file);
}

// Clay and streams have hydrographs, too; what can't be shown is left out.
TEST(Hydrographs, OfClayAndStreams) {
  // Runs an example with the given points added and returns the last record of the series: the
  // time at index 0, then the points in the order of the file.
  const auto last = [](const char* example, const std::string& points) {
    Model m = Model::example(example);
    const std::string name = example;
    m.file("x.hyd", "9 45 -999\n" + points).file("x.nam", m.read(name + ".nam") + "\nHYD 91 x.hyd\nDATA(BINARY) 45 x.series REPLACE\n");
    EXPECT_EQ(m.command("x.nam"), 0) << m.screen;
    const std::string file = m.read("x.series");
    int count;
    // The file begins with the number of points that are shown, not counting the time, so a record
    // has one value more.
    std::memcpy(&count, file.data(), sizeof count);
    std::vector<double> values(static_cast<std::size_t>(count) + 1);
    std::memcpy(values.data(), file.data() + file.size() - values.size() * 8, values.size() * 8);
    return values;
  };
  const std::vector<double> clay = last("lenses", "IBS SB C 1 900 100 land\nIBS CP C 1 900 100 layer\nIBS HC C 1 900 100 lowest\n"
                                                  "IBS CP C 2 900 100 nowhere\nBAS DD C 1 900 100 drawdown\n");
  ASSERT_EQ(clay.size(), 5u);  // the points of heads come first
  EXPECT_NEAR(clay[1], 0, 1e-3);
  // The head falls from 10 to its lowest and comes back to 10. Down to 8 the clay gives 2e-4 per
  // unit of head, below that 5e-3, and on the way back only 2e-4 is regained. With a lowest head
  // of 2.03 that is .0004 + .02985 − .00159 = .0287.
  EXPECT_NEAR(clay[2], 2e-4 * (10 - 8) + 5e-3 * (8 - clay[4]) - 2e-4 * (10 - clay[4]), 1e-6);
  EXPECT_EQ(clay[3], clay[2]);
  EXPECT_NEAR(clay[4], 2.03, .01);
  const std::vector<double> brook = last("brook", "STR SI C 1 1 1 head\nSTR SO C 1 1 3 end\nSTR SA C 1 1 3 lost\nSTR ST C 1 1 3 stage\nSTR SO C 1 1 9 none\n");
  ASSERT_EQ(brook.size(), 5u);
  EXPECT_EQ(brook[1], 1000);
  EXPECT_NEAR(brook[2], 580, 1e-6);  // of 880: a ditch takes 300
  EXPECT_NEAR(brook[3], 40, 1e-6);
  EXPECT_EQ(brook[4], 33);
}

namespace {

// A channel of two subreaches of 1 km, which carries 9 m³ a second, 0.3 m deep, and from the second hour on `later`.
std::string channelOfTwo(const std::string& later) {
  // The text has fixed columns: `later` must be 8 characters wide, as in " 9.00000", to end in the
  // same column as the discharge of the first hour. The area is 1 · Q^.5 and the width 10, so 9 m³
  // a second make 3 m² and a depth of 0.3 m.
  return "Channel over a cell\nbranches                     1\ninternal junctions           0\nbranch steps                 2\n"
         "first step                   1\nprint every                  1\n0 metric 1 English           0\n"
         "branch step, hours       1.000\ntolerance x 1E5          1.000\n"
         "Branch nodes   3  fraction in    1.00  from junction   1  to      2\nnode  km  print  Q  A1  A2  A0  slope  W1  W2\n"
         "1 0.0 1 9. 1. .5 0. 1.E4 10. 0.\n2 1.0 1 9. 1. .5 0. 1.E4 10. 0.\n3 2.0 1\n"
         "records this step   1\n  branch    1 node  1 Q       9.00000\n"
         "records this step   1\n  branch    1 node  1 Q      " + later + "\n";
}

}  // namespace

// Two cells, and a channel over the first; the second has a general head: the same as a river with the stage of the channel. The
// numbers are worked by hand. With 16 m³ a second the channel is 0.4 m deep, and gives 360 · 1.4 to ground water below its bed.
TEST(Channels, ExchangeWaterLikeARiver) {
  // Bed, aquifer and boundary each have a conductance of 360. In the first case the drop from 5.3
  // to 3 is shared equally, .76667 each, which gives 276. In the others the head is below the
  // bottom of the bed at 4, so the flow is 360 · 1.3 = 468 or 360 · 1.4 = 504, whatever the head.
  const struct { double boundary, h1, h2, Q; const char* later; double stage; } cases[] = {
      {3, 4.53333, 3.76667, 276, " 9.00000", 5.3}, {0, 2.6, 1.3, 468, " 9.00000", 5.3}, {0, 2.8, 1.4, 504, "16.00000", 5.4}};
  for (const auto& c : cases)
    for (const bool river : {false, true}) {
      Model m(river ? "channel-river" : "channel");
      m.package("DIS", "1 1 2 1 3 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n2 2 1 TR\n")
          .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 4\n")
          .package("LPF", "51 -1e30 0\n0\n0\n1\n0\n0\nCONSTANT 36\nCONSTANT 1\nCONSTANT 0\n")
          .package("PCG", "200 30 1\n1e-9 1e-6 1 2 1 0 1\n")
          .package("GHB", "1 51\n1 0\n1 1 2 " + std::to_string(c.boundary) + " 360\n-1\n");
      // The river that matches the channel: 1e-5 m a second through a bed 1 m thick, 10 m wide and
      // 1000 m long is .1 m² a second, or 360 an hour. The bed's top at 5 plus the depth gives the
      // stage, and 5 − 1 the bottom.
      if (river) m.package("RIV", "1 51\n1 0\n1 1 1 " + std::to_string(c.stage) + " 360 4\n-1\n");
      else
        m.file("channel.brq", channelOfTwo(c.later)).file("channel.brg", "exchange\nof the\nchannel\n1 2 5.0 1.0 1.E-5 1 1 1\nflags\n51 0 1\n")
            .entry("BRQ 30 channel.brq").entry("BRQG 31 channel.brg").entry("DATA 32 nodes.txt");
      m.saveAll();
      ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
      EXPECT_NEAR(m.heads()[0], c.h1, 1e-4);
      EXPECT_NEAR(m.heads()[1], c.h2, 1e-4);
      EXPECT_NEAR(m.total(river ? "RIVER LEAKAGE" : "BRANQO"), c.Q, 1e-2);
      EXPECT_LT(m.worstBalance(), 1e-6);
    }
}

namespace {

// A row of a cell or two over which a channel lies.
struct ChannelModel : Model {
  // The constructor writes all the files, so a test can run the model at once. The periods begin
  // with the time unit, followed by grid and the lines of the stress periods. LPF gets an array
  // for storage only if a period is transient, since a steady model doesn't read one.
  ChannelModel(const std::string& name, const std::string& periods, const std::string& network, const std::string& beds)
      : Model("channel-" + name) {
    package("DIS", "1 1 2 1 " + periods).package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 4\n")
        .package("LPF", "51 -1e30 0\n0\n0\n1\n0\n0\nCONSTANT 36\nCONSTANT 1\n" +
                 std::string(periods.find("TR") != std::string::npos ? "CONSTANT 0\n" : ""))
        .package("PCG", "200 30 1\n1e-9 1e-6 1 2 1 0 1\n").package("GHB", "1 51\n1 0\n1 1 2 3 360\n-1\n")
        .file("channel.brq", network).file("channel.brg", "exchange\nof the\nchannel\n" + beds)
        .entry("BRQ 30 channel.brq").entry("BRQG 31 channel.brg").entry("DATA 32 nodes.txt").saveAll(true);
  }
};
const std::string grid = "2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\n";

}  // namespace

// In a steady period there is no head at its start that could count, however it is weighted otherwise.
TEST(Channels, SteadyPeriodsForgetWhereTheyBegan) {
  ChannelModel m("steady", "3 " + grid + "1 1 1 SS\n1 1 1 SS\n", channelOfTwo(" 9.00000"), "1 2 5.0 1.0 1.E-5 1 1 1\nflags\n51 0 0\n");
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  // The same as the first case of the river above, with a boundary of 3. The heads begin at 4,
  // which would show if the start had any weight.
  for (const Saved& s : m.headRecords()) EXPECT_NEAR(s.values[0], 4.53333, 1e-4);
  EXPECT_LT(m.worstBalance(), 1e-6);
}

// A trickle of 0.01 m³ a second, 36 an hour, is all that a thirsty bed gets; who pumps there goes short first.
TEST(Channels, GiveNoMoreThanTheyCarry) {
  for (const bool pump : {false, true}) {
    std::string network = channelOfTwo(" 0.01000");
    // Puts the trickle in place of the initial discharge at both nodes. The loop ends because the
    // new text no longer contains the old.
    for (std::size_t at; (at = network.find(" 9. ")) != std::string::npos;) network.replace(at, 4, " .01 ");
    network.replace(network.find("9.00000"), 7, "0.01000");
    if (pump) {
      // The first step now announces two records, so the second has to be inserted before the last
      // "records" line, which opens the next step.
      network.replace(network.find("step   1"), 8, "step   2");
      network.insert(network.rfind("records"), "  branch    1 node  2 Q      -0.00500\n");
    }
    ChannelModel m("trickle", "3 " + grid + "2 2 1 TR\n", network, "1 2 5.0 1.0 1.E-5 1 1 1\nflags\n51 0 1\n");
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    // At a stage of 5.01 the bed could pass 360 · (5.01 − 3) / 3 = 241 an hour, far more than the
    // 36 that arrive. Pumping half of the trickle must not lessen what the bed gets.
    EXPECT_NEAR(m.total("BRANQO"), 36, 1e-6);
    EXPECT_LT(m.worstBalance(), 1e-6);
    const std::string nodes = m.read("nodes.txt");
    EXPECT_NE(nodes.find("    2    1    2       0.00000E+00"), std::string::npos) << nodes;
  }
}

// Two brooks join, and their water parts again. The file lists branches as they come; a day has 24 branch steps.
TEST(Channels, JoinAndPart) {
  const auto branch = [](const char* part, const char* from, const char* to, const std::string& Q) {
    return std::string("Branch nodes   3  fraction in    ") + part + "  from junction " + from + "  to    " + to + "\nnodes\n" +
           "1 0.0 1 " + Q + " 3. .6 0. 1.E-3 10. .2\n2 5.0 1 " + Q + " 3. .6 0. 1.E-3 10. .2\n3 9.0 1\n";
  };
  // Inflows are given once and hold on: the other 47 steps list no records, but each still needs
  // its line.
  std::string steps = "records this step   2\n  branch    3 node  1 Q       5.00000\n  branch    4 node  1 Q       7.00000\n";
  for (int n = 1; n < 48; ++n) steps += "records this step   0\n";
  const std::string beds = "1 2 5.0 1.0 1.E-12 0 0 0\n2 2 5.0 1.0 1.E-12 1 1 1\n3 2 5.0 1.0 1.E-12 0 0 0\n4 2 5.0 1.0 1.E-12 1 1 2\n";
  // Branches 1 and 2 begin at junction 1 but are listed before branches 3 and 4, which feed it, so
  // the order of routing can't be the order of the file.
  ChannelModel m("network", "4 " + grid + "2 2 1 TR\n",
                 "Four branches\nbranches                     4\ninternal junctions           1\nbranch steps                48\n"
                 "first step                   6\nprint every                  4\n0 metric 1 English           0\n"
                 "branch step, hours       1.000\ntolerance x 1E5          1.000\n" +
                     branch("0.25", "  1", " 11", "0.") + branch("0.75", "  1", " 12", "1.") + branch("0.00", " 13", "  1", "1.") +
                     branch("0.00", " 14", "  1", "1.") + steps,
                 beds + "flags\n51\n");
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  std::istringstream nodes(m.read("nodes.txt"));
  std::map<std::pair<int, int>, double> last;  // by branch and node
  int step = 0, count = 0;
  for (std::string line; std::getline(nodes, line); ++count) {
    std::istringstream words(line);
    int b, J;
    double Q;
    words >> step >> b >> J >> Q;
    // Later steps overwrite earlier ones, so the map ends with the discharges of the last step.
    last[{b, J}] = Q;
  }
  EXPECT_EQ(step, 48);
  // Four branches of three nodes, at the start and after each of the 48 steps.
  EXPECT_EQ(count, 49 * 12);
  // The inflows of 5 and 7 meet as 12, of which a quarter and three quarters go on. Beds of 1e-12
  // take too little to matter within the tolerance.
  EXPECT_NEAR((last[{1, 3}]), 3, 1e-4);
  EXPECT_NEAR((last[{2, 3}]), 9, 1e-4);
  EXPECT_TRUE(m.lists(" Day   1  Hour  9.50 Branch  node  Discharge"));
  EXPECT_LT(m.worstBalance(), 1e-6);
}

// What can't be routed stops the run, and tells why.
TEST(Channels, SayWhatIsWrong) {
  const std::string good = channelOfTwo(" 9.00000"), bed = "1 2 5.0 1.0 1.E-5 1 1 1\nflags\n51 0 0\n";
  // Changes the first occurrence in a copy. The old text has to be there: otherwise replace()
  // throws, and a case can't quietly run with unchanged input.
  const auto with = [&](std::string text, const std::string& old, const std::string& changed) {
    return text.replace(text.find(old), old.size(), changed);
  };
  // Each case spoils one thing in a model that works otherwise: for example, 2 hours in 3 steps
  // don't fit branch steps of an hour, and the last bed points at column 3 of a grid with two.
  const struct { std::string periods, network, beds, message; } cases[] = {
      {"3 " + grid + "2 3 1 TR\n", good, bed, "time step is not an even multiple of"},
      {"0 " + grid + "2 2 1 TR\n", good, bed, "The time unit of the model is undefined"},
      {"3 " + grid + "2 2 1 TR\n", with(good, "node  1 Q", "node  7 Q"), bed, "THE NETWORK HAS NO NODE   7 IN A BRANCH   1"},
      {"3 " + grid + "3 3 1 TR\n", good, bed, "Format error on number of boundary condition for time    1"},
      {"3 " + grid + "2 2 1 TR\n", with(good, "print every                  1", "print every                  0"), bed, "1 BRANCH STEP OR MORE"},
      {"3 " + grid + "2 2 1 TR\n", with(good, "2 1.0 1 9.", "2 0.0 1 9."), bed, "GREATER LOCATION"},
      {"3 " + grid + "2 2 1 TR\n", with(good, "junctions           0", "junctions           1"), bed, "THAT NO BRANCH LEADS TO"},
      {"3 " + grid + "2 2 1 TR\n", good, "1 4 5.0 1.0 1.E-5 1 1 1\n", "THE BRANCH HAS NO SUCH NODE"},
      {"3 " + grid + "2 2 1 TR\n", good, "1 2 5.0 1.0 1.E-5 1 1 3\n", "Column number in list is outside of the grid"}};
  for (const auto& c : cases) {
    ChannelModel m("wrong", c.periods, c.network, c.beds);
    EXPECT_EQ(m.run(), 1) << c.message;
    EXPECT_TRUE(m.lists(c.message)) << c.message << "\n" << m.screen;
  }
  // 3 days in 40 steps are not quite 1.8 hours each.
  std::string steps = with(good, "hours       1.000", "hours       0.200");
  for (int n = 2; n < 360; ++n) steps += "records this step   0\n";
  ChannelModel m("fractions", "4 " + grid + "3 40 1 TR\n", steps, bed);
  EXPECT_EQ(m.run(), 0) << m.screen << m.listing();
}
