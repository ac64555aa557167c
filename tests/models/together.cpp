/*
 * Builds one groundwater model as input text, runs it, and checks that its budgets close and that
 * repeated runs give the same files. The builders add their packages to one Model, and valley()
 * calls them in turn; their texts share cells, periods and names, so a change in one may need
 * another elsewhere. The first test runs the model alone, then within a parameter estimation, then
 * in a batch behind that estimation, and compares the results byte for byte. The second has other
 * clay and looks at the budgets only.
 */
#include <algorithm>

#include "models/plume.h"

// One model with all packages that may meet: a valley with a lake, a stream through it, brooks, wells, a reservoir and clay.
// Whatever they do to each other, water and solute add up, and nothing of one simulation is left in the next.

namespace {

// These only count repetitions. The sizes stand again in the text for DIS, and the 12 columns are
// written out in the rows, so a new value here doesn't resize the model.
constexpr int ROWS = 9, LAYERS = 3;

// The rows must end with a line break, since the next record is appended directly.
std::string array(const std::string& rows) { return "INTERNAL 1 (FREE) -1\n" + rows; }
std::string all(const std::string& value) { return "CONSTANT " + value + "\n"; }
std::string repeat(int count, const std::string& text) {
  std::string s;
  while (count-- > 0) s += text;
  return s;
}
// Text with a width for each item, as files in fixed columns want it.
std::string fixed(const std::vector<std::pair<int, std::string>>& items) {
  std::string line;
  // Blanks go in front, so {5, "8"} becomes four blanks and an 8. No text may be longer than its
  // width: the difference is unsigned and would wrap to a huge count.
  for (const auto& [width, text] : items) line += std::string(static_cast<std::size_t>(width) - text.size(), ' ') + text;
  return line + "\n";
}
std::string tens(const std::vector<std::string>& items) {
  std::vector<std::pair<int, std::string>> columns;
  for (const std::string& text : items) columns.emplace_back(10, text);
  return fixed(columns);
}

// Layer 1 has the lake in rows 4 to 6 and columns 5 to 7. Heads are given in the first and the last column.
void aquifer(Model& m) {
  // Each row has 12 values: in shore 1 + 3 + 3 + 4 + 1, where the three zeros take the cells of
  // the lake out of the aquifer. A -1 keeps the given head, here 107 on the left and 103 on the
  // right.
  const std::string row = "-1 10*1 -1\n", shore = "-1 3*1 3*0 4*1 -1\n", heads = array(repeat(ROWS, "107 10*105 103\n"));
  // One steady step of 40 days and six transient ones of 10 make 100 days in seven steps, which
  // other texts and checks rely on. Sand reaches from 110 down to 95 and rock from there to 75, so
  // the second layer, from 100 to 90, has half of each.
  m.package("DIS", "3 9 12 2 4 2\n0 0 0\n" + all("50") + all("50") + all("110") + all("100") + all("90") + all("75") +
                       "40 1 1 SS\n60 6 1 TR\n")
      .package("BAS6", "FREE\n" + array(repeat(3, row) + repeat(3, shore) + repeat(3, row)) + array(repeat(ROWS, row)) +
                           array(repeat(ROWS, row)) + "-999\n" + heads + heads + heads)
      .package("HUF2", "51 -888 2 6 0 0\n1 0 0\n0 0 0\nSAND\n" + all("110") + all("15") + "ROCK\n" + all("95") + all("20") +
                           "ALL 1 0\nHKS HK 24 1\nSAND NONE ALL\nHKR HK 8 1\nROCK NONE ALL\nVKS VK 1.5 1\nSAND NONE ALL\n"
                           "VKR VK .8 1\nROCK NONE ALL\nSS SS 1E-5 2\nSAND NONE ALL\nROCK NONE ALL\n"
                           "SY SY .15 2\nSAND NONE ALL\nROCK NONE ALL\n")
      .package("KDEP", "1 0\nLAMBDA KDEP .002 1\nROCK NONE ALL\n")
      .package("HFB6", "0 0 1\n2 8 6 8 7 .01\n")
      .package("PCG", "500 60 1\n1E-4 1E-2 1 0 0 0 1\n");
}

void surfaceWater(Model& m) {
  // The ones must cover just the cells that aquifer() makes inactive in layer 1.
  const std::string lake = repeat(3, "12*0\n") + repeat(3, "4*0 3*1 5*0\n") + repeat(3, "12*0\n");
  std::string reaches;
  // The stream follows row 5 and leaves out the lake: three reaches in columns 2 to 4, then four
  // in columns 8 to 11. Their sum is the 7 at the start of SFR.
  for (int n = 1; n <= 3; ++n) reaches += "1 5 " + std::to_string(n + 1) + " 1 " + std::to_string(n) + " 50\n";
  for (int n = 1; n <= 4; ++n) reaches += "1 5 " + std::to_string(n + 7) + " 2 " + std::to_string(n) + " 50\n";
  // Segment 1 flows into lake 1 and segment 2 out of it, which the -1 in each says. In STR the
  // columns of a reach are 5 * 5 + 15 = 40 wide; substr drops the line break behind them, so that
  // the four values from tens() stay on the same line.
  m.package("SFR", "7 2 0 0 86400 1E-4 51 0\n" + reaches +
                       "2 1 0\n1 1 -1 0 40000 0 0 0 .035\n.5 .5 106 10\n.5 .5 105 10\n9 0 0\n"
                       "2 1 0 -1 0 0 0 0 .035\n.5 .5 104.7 10\n.5 .5 103.2 10\n0 0\n-1 0 0\n")
      .package("LAK", "1 51\n1 0 0\n105 100 110 0\n1 1 0\n" + array(lake) + all("0") + all("0") + all(".05") + all("0") +
                          all("0") + "0\n.001 .002 0 100\n0 0\n-1 -1 0\n")
      .package("GAGE", "2\n-1 -81 1\n2 4 82 1\n").entry("DATA 81 lake.gage REPLACE").entry("DATA 82 stream.gage REPLACE")
      .package("STR", tens({"2", "1", "0", "0", "0", "0", "51", "0"}) + tens({"2", "0", "0"}) +
                          fixed({{5, "1"}, {5, "8"}, {5, "10"}, {5, "1"}, {5, "1"}, {15, "500"}}).substr(0, 40) +
                          tens({"105.5", "30", "103", "104"}) +
                          fixed({{5, "1"}, {5, "8"}, {5, "11"}, {5, "1"}, {5, "2"}, {15, "0"}}).substr(0, 40) +
                          tens({"105.5", "30", "103", "104"}) + tens({"-1", "0", "0"}))
      .package("RES", tens({"1", "51", "1", "0", "5"}) + array("12*0\n12*0\n9*0 1 1 0\n" + repeat(6, "12*0\n")) + all("105") +
                          all(".002") + all(".5") + tens({"106", "106"}) + tens({"106", "107"}));
}

// A brook of its own above row 3, in steps of 12 hours.
void channel(Model& m) {
  std::string brook = "A brook\n";
  for (const char* number : {"1", "0", "200", "1", "200", "0", "12.000", "1.000"}) brook += fixed({{30, number}});
  brook += fixed({{16, "5"}, {21, "1.00"}, {19, "11"}, {11, "12"}}) + "a heading\n";
  for (const char* node : {"1 0", "2 .05", "3 .1", "4 .15"}) brook += node + std::string(" 0 .05 2 .6 0 .002 6 .2\n");
  // The first step has an entry with values, the other 199 a zero. These 200 steps of 12 hours
  // last 100 days, as long as both periods in DIS together.
  brook += "5 .2 1\n" + fixed({{21, "1"}}) + fixed({{13, "1"}, {8, "1"}, {17, ".05"}}) + repeat(199, fixed({{21, "0"}}));
  m.package("BRQ", brook).entry("BRQG 60 beds.txt").entry("DATA 61 brook.out REPLACE");
  m.file("beds.txt", "a\nb\nc\n1 2 105.5 .5 2E-6 1 3 2\n1 3 105.5 .5 2E-6 1 3 3\n1 4 105.5 .5 2E-6 1 3 4\nd\n51 0 1\n");
}

void wellsAndRain(Model& m) {
  // Old pumps nothing but is open to layers 1 and 3, so water can pass through it from one to the
  // other. FHB reads its arrays from its own file, so the 85 within the text must be the unit of
  // its entry; its flow rises from 20 to 40 over the 100 days.
  m.package("MNW2", "2 51 0\nDeep 2\nTHIEM 0 0 0 0\n.3\n2 8 9\n3 8 9\nOld 2\nSKIN 0 0 0 0\n.2 .5 2\n1 3 9\n3 3 9\n"
                    "2\nDeep -300 0\nOld 0 0\n-1\n")
      .package("MNWI", "0 83 0\n1\nOld 84 1 1 3\n").entry("DATA 83 wells.txt REPLACE").entry("DATA 84 old.txt REPLACE")
      .package("MNW1", "4 51 1\nSKIN\n2\n2 8 3 -100 -1 .2 0\n3 8 3 0 -1 .2 0 MN\n-1\n")
      .package("WEL", "2 51 CBC AUX CONC\n1\n2 2 9 80 5\n2\n2 2 9 80 5\n3 7 5 -50 0\n")
      .package("RCH", "PARAMETER 1\n1 51\nRAIN RCH 5E-4 1\nNONE ALL\n1\nRAIN\n1\nRAIN\n")
      .package("ETS", "1 51 0 1\n0 0 0\n" + all("107") + all("1E-4") + all("3") + "-1 -1 -1\n")
      .package("RIV", "2 51 CBC AUX CONC\n2\n1 9 4 104 30 102 0\n1 9 5 104 30 102 0\n-1\n")
      .package("GHB", "1 51 CBC AUX CONC\n1\n3 9 8 105 20 1\n-1\n")
      .package("DRN", "1 51 CBC\n1\n1 9 10 103 20\n-1\n")
      .package("DRT", "1 51 0 0 RETURNFLOW CBC\n1\n1 2 10 103 20 1 2 4 .5\n-1\n")
      .package("CHD", "1 CBC AUX CONC\n1\n3 1 6 105 105 0\n1\n3 1 6 105 104 0\n")
      .entry("FHB 85 flows.txt").file("flows.txt", "2 1 0 0 51 1 0\nCONC 1\n85 1 0\n0 100\n85 1 0\n3 2 7 0 20 40\n85 1 0\n2 2\n");
}

// Any text but IBS selects the pair SUB and SWT.
void clay(Model& m, const std::string& method) {
  if (method == "IBS") {
    m.package("IBS", tens({"51", "0"}) + " 0 0 1\n" + all("104") + all("2E-4") + all("5E-3") + all("0"));
    return;
  }
  m.package("SUB", "51 0 1 1 1 10 0 1 0 0 0\n2\n3\n" + all("2") + all("104") + all("5E-5") + all("3E-3") + all("0") +
                       "2E-6 1E-5 1E-3\n" + all("105") + all("104") + all("0") + all("3") + all("1"))
      .package("SWT", "51 0 1 0 0 1 0\n2\n0 0 0 0 0 0 0 0 0 0\n" + all("0") + all("1.2") + all("1.4") + all("1") + all(".05") +
                          all(".8") + all("3") + all("0") + all(".2") + all("0") + all("0"));
}

// A measurement of each kind. The last ones are in the last time step: what comes later an estimation leaves out.
void observations(Model& m) {
  // Writes one group of cells with one measurement, 20 days into the second period. The type
  // serves both as the package and as the name of the measurement.
  const auto flow = [&](const std::string& type, const std::string& value, const std::vector<std::string>& cells) {
    const std::string count = std::to_string(cells.size());
    std::string text = "1 " + count + " 1\n1 1 0\n1 " + count + "\n" + type + " 2 20 " + value + " 5 1 2\n";
    for (const std::string& cell : cells) text += cell + " 1\n";
    m.package(type, text);
  };
  // HOB counts five heads: A, B, C and D at two times. C is half the head of layer 2 and half that
  // of layer 3. D2 is at day 59 of the second period, within its last step from 50 to 60.
  m.package("OBS", "out 1 ALLFILES\n")
      .package("HOB", "5 1 2\n1 1\nA 2 2 3 1 0 0 0 106.4 .1 1 1\nB 2 7 8 2 20 .1 .2 104.4 .1 1 1\n"
                      "C -2 3 8 2 30 0 0 104.6 .1 1 1\n2 .5 3 .5\nD 3 8 5 -2 0 0 0 0 0 0 0\n2\nD1 2 10 105 .1 .1 1 1\n"
                      "D2 2 59 104.9 .1 .05 1 1\n")
      .package("ADV2", "1 1 0 1 1 0 0\n" + repeat(LAYERS, all(".25")) + "1 2 7 3 0 0 0\nTRACER 2 7 4 0 0 0 5 1 5 1 1 1 30 3\n0\n");
  // The cells here must be those that the packages have: the river, drain, general head and return
  // flow cells of wellsAndRain(), the first reaches of STR, and constant heads in the first
  // column.
  flow("RVOB", "-20", {"1 9 4", "1 9 5"});
  flow("DROB", "-20", {"1 9 10"});
  flow("GBOB", "10", {"3 9 8"});
  flow("STOB", "20", {"1 1", "1 2"});
  flow("CHOB", "200", {"2 4 1", "2 5 1"});
  flow("DTOB", "-20", {"1 2 10"});
  m.package("HYD", "2 52 -999\nBAS HD C 2 325 225 head\nSTR SO C 1 1 2 brook\n").entry("DATA(BINARY) 52 hydrographs.bin REPLACE")
      .package("LMT6", "OUTPUT_FILE_NAME link.ftl\nOUTPUT_FILE_HEADER EXTENDED\n");
}

void solute(Model& m, const std::string& method) {
  MainInput input;
  input.method = method, input.subgrid = "1 3 1 9 1 12", input.reactions = "0 0 0", input.particles = "0 8", input.parts = "1 1 1 1";
  // ELLAM takes a single number in this record, the particle methods three.
  input.moves = method == "ELLAM" ? "5" : ".5 .1 1", input.solver = "1 1 0 1E-8 200", input.weights = "0 0 5 1";
  input.reports = "-1 0 0 0 0 0 0", input.strong = "CONSTANT 0\nCONSTANT 0\nCONSTANT 0";
  input.concentrations = "CONSTANT 2\nCONSTANT 2\nCONSTANT 2", input.zones = "1\n-1 1";
  input.dispersivities = "CONSTANT 3\nCONSTANT .3\nCONSTANT .03", input.porosity = "CONSTANT .25\nCONSTANT .25\nCONSTANT .25";
  Plume plume(m, input);
  // Both observations are at the well Deep of MNW2: one by its name, the other by its upper cell
  // in layer 2, row 8, column 9.
  plume.file("CRCH", "0\nCONSTANT 0\n-1\n").file("CHFB", "1 1 0 0 0 1E-5\n").file("OBS", "1 1\n2 8 9 90\n")
      .file("MNWO", "1\nDeep 91 3\n").entry("DATA 90 observed.out REPLACE").entry("DATA 91 well.out REPLACE");
  // The tests run the model and not the plume, which ends with this function, so the model must
  // get the transport's names here.
  m.package("QSL", plume.names);
}

Model valley(const std::string& method, const std::string& clayMethod) {
  Model m("together-" + method);
  aquifer(m), surfaceWater(m), channel(m), wellsAndRain(m), clay(m, clayMethod), observations(m), solute(m, method);
  m.saveAll(true, 2, 6);
  return m;
}

// All numbers behind a text of a listing, without their signs.
std::vector<double> numbersBehind(const std::string& listing, const std::string& text) {
  std::vector<double> found;
  // Each search goes on behind the last match, so two matches in one line both count. stod skips
  // blanks and stops behind the first number, whatever else the 30 characters hold; it throws if
  // there is none.
  for (std::size_t at = 0; (at = listing.find(text, at)) != listing.npos; at += text.size())
    found.push_back(std::abs(std::stod(listing.substr(at + text.size(), 30))));
  return found;
}
// Needs at least one number, since the maximum of an empty list can't be dereferenced.
double largest(const std::vector<double>& numbers) { return *std::ranges::max_element(numbers); }

// Only files named here are compared between runs, so a new output has to be added.
const char* const results[] = {"heads.bin", "flows.bin",   "lake.gage", "stream.gage", "brook.out", "wells.txt",    "old.txt",
                               "link.ftl",  "plume.cnc", "well.out",  "observed.out", "hydrographs.bin"};
std::map<std::string, std::string> resultsOf(const Model& m) {
  std::map<std::string, std::string> files;
  for (const char* name : results) {
    // The contents are kept in memory because the next run writes to the same names. An empty file
    // fails, as two of them would pass for equal.
    files[name] = m.read(name);
    EXPECT_FALSE(files[name].empty()) << name;
  }
  return files;
}
void expectSame(const std::map<std::string, std::string>& a, const std::map<std::string, std::string>& b, const std::string& what) {
  // Comparing inside EXPECT_TRUE keeps whole binary files out of the message, which just names the
  // one that differs.
  for (const auto& [name, text] : a) EXPECT_TRUE(b.at(name) == text) << what << ": " << name;
}

void expectBalances(const Model& m, const std::string& method) {
  EXPECT_LT(m.worstBalance(), 1e-4) << method;
  const std::vector<double> water = numbersBehind(m.listing(), "PERCENT DISCREPANCY =");
  EXPECT_EQ(water.size(), 14u);  // since the start and of the time step, in seven steps
  EXPECT_LT(largest(water), .01) << method;
  if (method == "MOC" || method == "MOCIMP") return;  // particles without weights lose and gain some solute
  // The blanks belong to the text that is searched for: they keep out labels with another word
  // right before RESIDUAL.
  const std::string rest = method == "ELLAM" ? "              RESIDUAL =" : "PARTICLE-BASED RESIDUAL =";
  const std::vector<double> solute = numbersBehind(m.read("plume.lst"), rest);
  EXPECT_GE(solute.size(), 7u);
  EXPECT_LT(largest(solute), .01) << method;  // of four million
}

}  // namespace

TEST(Together, EstimationAndBatchLeaveNothingBehind) {
  // The last case repeats a method with a second program, which is compared with itself but not
  // held to the limits for balances.
  const struct { std::string method, program; } cases[] = {{"MOC", "simulator"},    {"MOCIMP", "simulator"}, {"MOCWT", "simulator"},
                                                           {"MOCWTI", "simulator"}, {"ELLAM", "simulator"},  {"MOCWTI", "simulator-r4"}};
  for (const auto& [method, program] : cases) {
    Model m = valley(method, "IBS");
    ASSERT_EQ(m.run(program), 0) << method << m.screen;
    if (program == "simulator") expectBalances(m, method);
    const auto once = resultsOf(m);

    // An estimation that begins with 16, may add half of that, and is content then. Its last simulation has 24, too.
    m.file("once.nam", m.read("model.nam"));
    // once.nam was copied before these entries, so it still lists the model without an estimation.
    m.entry("SEN 86 sen.txt").entry("PES 87 pes.txt");
    // The result can only be the same because 16 * 1.5 = 24 is the value that aquifer() gives HKS.
    // Whoever changes that value, the start or the .5 must change the others.
    m.file("sen.txt", "1 0 0 1\n0 0 0 0\nHKS 1 0 16 1 100 .1\n")
        .file("pes.txt", "3 .5 100 0\n0 -1 0 0 0 0 .001 1.5 0\n1 0 0\n.08 0 0\n0 0 0\n");
    ASSERT_EQ(m.run(program), 0) << method << m.screen;
    // Without a second iteration the model would have run with 16 alone.
    EXPECT_TRUE(m.lists("ITERATION    2 OF PARAMETER-ESTIMATION LOOP"));
    expectSame(once, resultsOf(m), "estimation with " + method);

    // The estimation comes first and the plain model last, so the files compared are those of
    // once.nam, and anything left over from the estimation would show in them.
    m.file("aquilex.bf", "model.nam\nonce.nam\n");
    ASSERT_EQ(m.command("", program), 0) << method << m.screen;
    expectSame(once, resultsOf(m), "batch with " + method);
  }
}

// Clay that an estimation can't have.
TEST(Together, SubsidenceOfBothKinds) {
  // MOCWT has weighted particles, so expectBalances() checks the solute, too, and doesn't return
  // early.
  Model m = valley("MOCWT", "SUB and SWT");
  ASSERT_EQ(m.run(), 0) << m.screen;
  expectBalances(m, "MOCWT");
}
