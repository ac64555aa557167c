#include <numbers>

#include "models/leaky.h"
#include "streamrecords.h"

// Wells, drains, rivers, general heads, specified heads and return-flow drains.

namespace {

// Numbers in columns of 10, which are good for free and for fixed form.
std::string columns(const std::vector<double>& values) {
  std::string line;
  for (double v : values) {
    char field[20];
    std::snprintf(field, sizeof field, "%10g", v);
    line += field;
  }
  return line + "\n";
}

std::string fixed(double value, int width, int decimals) {
  char text[40];
  std::snprintf(text, sizeof text, "%*.*f", width, decimals, value);
  return text;
}

// A package with two entries, in columns 3 and 5 of row 2. SFAC and parameters multiply its values `scaled` to `last`.
struct Package {
  std::string type, PARTYP;
  std::size_t scaled, last;
  std::vector<double> first, second;

  std::string a(double factor) const { return entry(3, first, factor); }
  std::string b(double factor) const { return entry(5, second, factor); }
  std::string both(double factor) const { return a(factor) + b(factor); }
  // The first records: at most 9 entries are active, flows are saved on unit 51.
  std::string head(int parameters, int entries) const {
    if (type == "DRT") return columns({9, 51, parameters + 0., entries + 0.});
    const std::string counts = "PARAMETER " + std::to_string(parameters) + " " + std::to_string(entries) + "\n";
    return (parameters > 0 ? counts : "") + columns({9, 51});
  }

 private:
  std::string entry(double column, std::vector<double> values, double factor) const {
    for (std::size_t n = scaled; n <= last; ++n) values[n] *= factor;
    values.insert(values.begin(), {1, 2, column});
    return columns(values);
  }
};

// 3 rows and 6 columns between constant heads of 20 and 10; two steady stress periods.
Model valley(const std::string& name, const Package& p, const std::string& text, bool FREE = true,
             bool compact = true) {
  Model m(name);
  m.package("DIS", "1 3 6 2 0 0\n0\nCONSTANT 100\nCONSTANT 50\nCONSTANT 0\nCONSTANT -10\n1 1 1 SS\n1 1 1 SS\n")
      .package("BAS6", std::string(FREE ? "FREE" : "") +
                           "\nINTERNAL 1 (FREE) -1\n-1 4*1 -1\n-1 4*1 -1\n-1 4*1 -1\n     -999.\n"
                           "INTERNAL 1 (FREE) -1\n20 4*15 10\n20 4*15 10\n20 4*15 10\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 2\nCONSTANT 1\n")
      .package("PCG", columns({200, 50, 1}) + columns({1e-8, 1e-6, 1, 0, 0, 1, 1}))
      .package(p.type, text)
      .saveAll(compact);
  return m;
}

const Package packages[] = {
    {"WEL", "Q", 0, 0, {-8}, {20}},           {"DRN", "DRN", 1, 1, {12, 4}, {9, 8}},
    {"RIV", "RIV", 1, 1, {20, 4, 18}, {9, 8, 8}}, {"GHB", "GHB", 1, 1, {30, 4}, {9, 8}},
    {"CHD", "CHD", 0, 1, {14, 16}, {8, 10}},  {"DRT", "DRT", 1, 1, {12, 4}, {9, 8}},
};

}  // namespace

// Every way to write the same two entries gives the same heads and flows, byte for byte. All factors are powers of 2.
TEST(ListPackages, EqualInputsEqualOutputs) {
  for (const Package& p : packages) {
    const std::string one = columns({1}), two = columns({2}), again = columns({-1}), type = " " + p.PARTYP + " ";
    const std::string typed = p.head(0, 0) + two + p.both(1) + two + p.both(1);
    Model first = valley("lists-" + p.type, p, typed);
    ASSERT_EQ(first.run(), 0) << first.screen << first.listing();
    EXPECT_LT(first.worstBalance(), 1e-6) << p.type;
    Model small = valley("lists-" + p.type + "-r4", p, typed);
    ASSERT_EQ(small.run("simulator-r4"), 0) << small.screen << small.listing();
    for (std::size_t n = 0; n < 18; ++n) EXPECT_NEAR(small.heads().at(n), first.heads().at(n), 2e-5) << p.type;

    const auto parameter = [&](int entries, const std::string& definition, const std::string& use) {
      return p.head(1, entries) + definition + use + use;
    };
    const struct { std::string name, text; bool FREE = true; } forms[] = {
        {"fixed", typed, false},
        {"kept", p.head(0, 0) + two + p.both(1) + again},
        {"scaled", p.head(0, 0) + two + "SFAC 2\n" + p.both(0.5) + again},
        {"external", p.head(0, 0) + two + "EXTERNAL 60\n" + two + "EXTERNAL 60\n"},
        {"file", p.head(0, 0) + two + "OPEN/CLOSE list.txt\n" + two + "OPEN/CLOSE list.txt\n"},
        {"parameter", parameter(2, "P" + type + "4 2\n" + p.both(0.25), columns({0, 1}) + "P\n")},
        {"parameter-fixed", parameter(2, "P" + type + "4 2\n" + p.both(0.25), columns({0, 1}) + "P\n"), false},
        {"instances", parameter(4, "P" + type + "4 2 INSTANCES 2\nDRY\n" + p.both(1) + "WET\n" + p.both(0.25),
                                columns({0, 1}) + "p wet\n")},
        {"two-parameters", p.head(2, 2) + "P" + type + "4 1\n" + p.a(0.25) + "Q" + type + "2 1\n" + p.b(0.5) +
                               columns({0, 2}) + "P\nQ\n" + columns({0, 2}) + "P\nQ\n"},
        {"both", p.head(1, 1) + "Q" + type + "2 1\n" + p.b(0.5) + columns({1, 1}) + p.a(1) + "Q\n" + columns({-1, 1}) +
                     "Q\n"},
    };
    for (const auto& form : forms) {
      Model m = valley("lists-" + p.type + "-" + form.name, p, form.text, form.FREE);
      m.entry("DATA 60 lists.txt").file("list.txt", p.both(1)).file("lists.txt", p.both(1) + p.both(1));
      ASSERT_EQ(m.run(), 0) << p.type << " " << form.name << m.screen << m.listing();
      EXPECT_TRUE(m.read("heads.bin") == first.read("heads.bin")) << p.type << " " << form.name;
      EXPECT_TRUE(m.read("flows.bin") == first.read("flows.bin")) << p.type << " " << form.name;
    }
  }
}

TEST(ListPackages, OneLeakyAquifer) {
  const auto list = [](const std::string& header, const std::string& values) {
    std::string text = header + "\n9\n";
    for (int n = 2; n <= 10; ++n) text += "1 1 " + std::to_string(n) + " " + values + "\n";
    return text;
  };
  const auto stream = [] {
    std::string text = columns({9, 1, 0, 0, 0, 0, 51, 0}) + columns({9, 0, 0});
    for (int n = 2; n <= 10; ++n) text += streamReach(1, n, 1, n - 1, "1000.", {"0.", "1.", "-100.", "-50."});
    return text;
  };
  const struct { std::string type, text, BUDNAM; } spellings[] = {
      {"GHB", list("9 51", "0. 1."), "HEAD DEP BOUNDS"},
      {"RIV", list("9 51", "0. 1. -100."), "RIVER LEAKAGE"},
      {"DRN", list("9 51", "0. 1."), "DRAINS"},
      {"DRT", list("9 51 0 0", "0. 1."), "DRAINS (DRT)"},
      // Surface 20, rate 2e-3 · 1e4, depth 20: 20 (1 − (20 − h)/20) = h.
      {"EVT", "1 51\n0 0 0\nCONSTANT 20\nCONSTANT 2e-3\nCONSTANT 20\n", "ET"},
      {"ETS", "1 51 0 2\n0 0 0 0 0\nCONSTANT 20\nCONSTANT 2e-3\nCONSTANT 20\nCONSTANT 0.5\nCONSTANT 0.5\n",
       "ET SEGMENTS"},
      // Stage 0 on land at -5, under it 1 of a bed with conductivity 1e-4.
      {"RES", columns({1, 51, 1, 0, 0}) + "CONSTANT 1\nCONSTANT -5\nCONSTANT 1e-4\nCONSTANT 1\n" + columns({0, 0}),
       "RESERV. LEAKAGE"},
      // Stage 0, a bed from -100 to -50, and water enough.
      {"STR", stream(), "STREAM LEAKAGE"},
  };
  for (const auto& s : spellings)
    for (const bool compact : {false, true}) {
      Model m = leakyStrip("leaky-" + s.type, compact);
      m.package(s.type, s.text);
      expectLeakyStrip(m, s.BUDNAM);
    }
}

// A well pumps from column 3. In period 2 the aquifer fills and empties through storage, too. The heads 30607/3190 and
// 29201/3190 and the rates follow from the equations of two cells, solved by hand.
TEST(ListPackages, BudgetTable) {
  Model m("budget-table");
  m.package("DIS", "1 1 3 2 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\n1. 1 1. SS\n7. 3 2. TR\n")
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 1\n-999\nCONSTANT 10\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\nCONSTANT 1e-3\n")
      .package("PCG", "200 50 1\n1e-12 1e-11 1 0 0 1 1\n")
      .package("WEL", "1 51\n0\n1\n1 1 3 -50\n")
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  EXPECT_NEAR(m.heads().at(1), 30607 / 3190., 1e-9);
  EXPECT_NEAR(m.heads().at(2), 29201 / 3190., 1e-9);
  EXPECT_LT(m.worstBalance(), 1e-9);
  const std::string listing = m.listing(), table = listing.substr(listing.rfind("VOLUMETRIC BUDGET"));
  for (const char* line : {"STORAGE =         125.1411               STORAGE =           9.4671",
                           "CONSTANT HEAD =         224.8589         CONSTANT HEAD =          40.5329",
                           "WELLS =         350.0000                 WELLS =          50.0000"})
    EXPECT_NE(table.find(line), std::string::npos) << table;
}

// A drain in column 3 (elevation 10, conductance 50) gives its water back in column 5. All conductances between cells
// are 100, column 1 stays at 20. What doesn't return flows in from column 1, so for a proportion p the drain takes
// q = 50 (h3 − 10) with h3 = 20 − 2 (1 − p) q / 100, and h5 = h3 + 2 p q / 100.
TEST(ListPackages, ReturnFlow) {
  const struct { std::string proportion, FREE; std::vector<double> heads; double out, in; } cases[] = {
      {"1.", "FREE", {20, 20, 20, 25, 30}, 500, 500},
      {"0.5", "FREE", {20, 55 / 3., 50 / 3., 55 / 3., 20}, 1000 / 3., 500 / 3.},
      {"0.5", "", {20, 55 / 3., 50 / 3., 55 / 3., 20}, 1000 / 3., 500 / 3.},
      {"0.", "FREE", {20, 17.5, 15, 15, 15}, 250, 0},
  };
  for (const auto& c : cases)
    for (const bool compact : {false, true}) {
      Model m("return-flow");
      std::string fields = "         1         1         3       10.       50.         1         1         5";
      fields += std::string(10 - c.proportion.size(), ' ') + c.proportion + " 7.5\n";
      m.package("DIS", "1 1 5 1 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\n1 1 1 SS\n")
          .package("BAS6", c.FREE + "\nINTERNAL 1 (FREE) -1\n-1 4*1\n     -999.\nCONSTANT 20\n")
          .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\n")
          .package("PCG", columns({500, 50, 1}) + columns({1e-11, 1e-10, 1, 0, 0, 1, 1}))
          .package("DRT", columns({2, 51, 0, 0}).substr(0, 40) + " RETURNFLOW AUX DEPTH CBC\n" + columns({1}) + fields)
          .saveAll(compact);
      ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
      for (int n = 0; n < 5; ++n)
        EXPECT_NEAR(m.heads().at(n), c.heads.at(n), 1e-8) << c.proportion << " column " << n + 1;
      EXPECT_NEAR(m.total("DRAINS (DRT)"), c.in - c.out, 1e-7);
      for (double rate : {c.in, c.out}) EXPECT_TRUE(m.lists(" DRAINS (DRT) =" + fixed(rate, 17, 4) + "\n")) << rate;
      EXPECT_LT(m.worstBalance(), 1e-9);
      const Saved drains = m.flowRecords().back();
      if (!compact) continue;
      ASSERT_EQ(drains.entries.size(), c.in > 0 ? 2u : 1u);
      EXPECT_NEAR(drains.entries[0].value, -c.out, 1e-7);
      EXPECT_EQ(drains.entries.back().aux, std::vector<double>{7.5});
    }
}

// Column 2 runs from 10 to 20 in 4 equal steps; two entries of column 3 add up. In the second period the listed cells
// are others, and these two stay where they were. The last period has no length: heads jump to their end.
TEST(ListPackages, SpecifiedHeadsInTime) {
  Model m("specified-heads");
  m.package("DIS",
            "1 1 5 3 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\n100 4 1 TR\n10 1 1 TR\n0 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 10\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\nCONSTANT 1e-5\n")
      .package("PCG", "200 50 1\n1e-12 1e-11 1 0 0 1 1\n")
      .package("CHD", "3\n3\n1 1 2 10 20\n1 1 3 4 4\n1 1 3 1 3\n1\n1 1 5 8 6\n1\n1 1 5 5 7\n")
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  const double expected[][3] = {{12.5, 5.5, 0}, {15, 6, 0}, {17.5, 6.5, 0}, {20, 7, 0}, {20, 7, 6}, {20, 7, 7}};
  const std::vector<Saved> heads = m.headRecords();
  ASSERT_EQ(heads.size(), 6u);
  for (std::size_t n = 0; n < 6; ++n) {
    EXPECT_DOUBLE_EQ(heads[n].values.at(1), expected[n][0]) << n;
    EXPECT_DOUBLE_EQ(heads[n].values.at(2), expected[n][1]) << n;
    if (n < 4) continue;
    EXPECT_DOUBLE_EQ(heads[n].values.at(4), expected[n][2]) << n;
  }
  EXPECT_LT(m.worstBalance(), 1e-9);
  EXPECT_TRUE(m.lists(" ***WARNING***  FOR CHD CELL (  1,    1,    5), START HEAD AND END HEAD DIFFER")) << m.listing();
}

// The tunnel of the guide, 100 m below a lake. In the ground below a plane of constant head, water comes to a line at a depth d with
// 2π K h / ln(2 d / r) for each unit of length.
TEST(ListPackages, TunnelBelowALake) {
  const auto times = [](int count, const std::string& text) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
  };
  std::string bottoms;
  for (int k = 1; k <= 40; ++k) bottoms += "CONSTANT " + std::to_string(-20 * k) + "\n";
  const std::string none = times(40, "0 ") + "\n";
  Model m("tunnel");
  m.package("DIS", "40 1 81 1 4 2\n" + none + "CONSTANT 20\nCONSTANT 50\nCONSTANT 0\n" + bottoms + "1 1 1 SS\n")
      .package("BAS6", "FREE\nCONSTANT -1\n" + times(39, "CONSTANT 1\n") + "-999\n" + times(40, "CONSTANT 100\n"))
      .package("LPF", "0 -888 0\n" + none + none + times(40, "1 ") + "\n" + none + none + times(80, "CONSTANT .1\n"))
      .package("PCG", "20 500 1\n1e-8 1e-6 .99 0 0 1 1\n")
      .package("DRN", "1 51\n1\n6 1 41 0 46\n")
      .saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen;
  EXPECT_NEAR(m.total("DRAINS") / -50, 2 * std::numbers::pi * 0.1 * 100 / std::log(2 * 100 / 2.), 0.1);
}

// An entry in a cell without a variable head keeps its place in the saved list, with a flow of 0.
TEST(ListPackages, InactiveCellsInCompactLists) {
  for (const Package& p : packages) {
    if (p.type == "CHD") continue;
    std::string entries = p.both(1) + p.a(1) + p.a(1);
    entries[entries.size() / 2 + 29] = '1';      // column 1 has a constant head
    entries[3 * entries.size() / 4 + 29] = '4';  // column 4 of row 2 is no-flow
    Model m = valley("inactive-" + p.type, p, p.head(0, 0) + columns({4}) + entries + columns({-1}));
    m.file("bas6.txt", "FREE\nINTERNAL 1 (FREE) -1\n-1 4*1 -1\n-1 1 1 0 1 -1\n-1 4*1 -1\n-999\nCONSTANT 15\n");
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    const Saved flows = m.flowRecords().back();
    ASSERT_EQ(flows.entries.size(), 4u) << p.type;
    EXPECT_NE(flows.entries[0].value, 0) << p.type;
    EXPECT_EQ(flows.entries[2].cell, 7);
    EXPECT_EQ(flows.entries[2].value, 0) << p.type;
    EXPECT_EQ(flows.entries[3].cell, 10);
    EXPECT_EQ(flows.entries[3].value, 0) << p.type;
    EXPECT_LT(m.worstBalance(), 1e-6) << p.type;
  }
}

// Columns are joined by conductances of 200. The lake in the hills (24), the drain (15) and the river (10) have 40
// each, and heads fall evenly between them. Without wells the heads at their cells are 20, 16 and 13: the lake gives
// 160, the drain takes 40, the river 120. The wells lower column 8 to 6: 300 comes from the hills through 1/40 + 7/200,
// 100 from the river through 1/40 + 3/200, and the drain is dry.
TEST(ListPackages, ValleyOfTheGuide) {
  Model m = Model::example("valley");
  ASSERT_EQ(m.command("valley.nam"), 0) << m.screen << m.read("valley.lst");
  const std::vector<Saved> saved = m.headRecords("valley.hds");
  for (int n = 0; n < 11; ++n) {
    EXPECT_NEAR(saved.at(0).values.at(n), n < 5 ? 20 - 0.8 * n : 16 - 0.6 * (n - 5), 1e-6) << n;
    EXPECT_NEAR(saved.at(1).values.at(n), n < 7 ? 16.5 - 1.5 * n : 6 + 0.5 * (n - 7), 1e-6) << n;
  }
  EXPECT_LT(m.worstBalance("valley.flows"), 1e-7);
}

// The drain (elevation 10, conductance 40) takes q, half of it comes back in column 11. The other half comes from the
// lake, so 40 (lake − h6) = q/2 = 20 (h6 − 10), and column 11 stands as high as the lake.
TEST(ListPackages, QuarryOfTheGuide) {
  Model m = Model::example("quarry");
  ASSERT_EQ(m.command("quarry.nam"), 0) << m.screen << m.read("quarry.lst");
  const std::vector<Saved> saved = m.headRecords("quarry.hds");
  for (const std::size_t step : {0u, 1u}) {
    const double lake = step == 0 ? 19 : 16, drain = (2 * lake + 10) / 3;
    for (int n = 0; n < 11; ++n)
      EXPECT_NEAR(saved.at(step).values.at(n), drain + (lake - drain) * std::abs(n - 5) / 5, 1e-6) << n;
  }
  EXPECT_LT(m.worstBalance("quarry.flows"), 1e-7);
}
