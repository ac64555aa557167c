/*
 * Takes working example models, alters their input, runs them and checks what a user would then
 * see: exit status, listing, standard error or saved heads. Most tests get their model from
 * changed, which edits files by regular expression, and some read budget terms back with numbers;
 * hillside writes its input from nothing. A model must run before its listing or heads are looked
 * at.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <regex>

#include "models/model.h"

// What the guide says about troubles, brought about in its examples.

namespace {

struct Change {
  // from is a regular expression, so its dots are escaped, while to is a replacement format in
  // which $& puts the matched text back.
  const char *file, *from, *to;
};

Model changed(const char* example, const std::vector<Change>& changes) {
  Model m = Model::example(example);
  for (const auto& [file, from, to] : changes) {
    // Every match is replaced, so a pattern has to hit just the intended lines. The file is read
    // anew for each change, which lets several changes to one file build on each other.
    const std::string before = m.read(file), after = std::regex_replace(before, std::regex(from), to);
    // A pattern that matches nothing would leave the example as it was and test the wrong thing.
    EXPECT_NE(before, after) << example << ": " << from;
    m.file(file, after);
  }
  return m;
}

// Numbers behind a name, in the order of the listing.
std::vector<double> numbers(const std::string& listing, const std::string& name) {
  // A budget line gives the cumulative volume first and the rate second, inflows before outflows,
  // so for a budget term at(1) is the first rate in and back() the last rate out.
  const std::regex number(name + " *= +(\\S+)");
  std::vector<double> all;
  for (std::sregex_iterator found(listing.begin(), listing.end(), number), end; found != end; ++found)
    all.push_back(std::stod((*found)[1]));
  return all;
}

// Each change has the status and the line of the listing that the page on troubles tells.
TEST(Troubles, SaidInTheListing) {
  const struct {
    const char* example;
    std::vector<Change> changes;
    int status;
    const char* line;
  } troubles[] = {
      {"first", {{"first.dis", "1\\. 1 1\\. SS", "1. 1 1. TR"}}, 1, "THE FILE ENDS"},
      {"clay", {{"clay.dis", " TR", " SS"}}, 0, "clay.lpf\" ON UNIT 14 IS NOT READ:"},
      {"polder", {{"polder.bcf", "CONSTANT 10\\.", "CONSTANT 1.E-4\n$&"}}, 0, "polder.bcf\" ON UNIT 14 IS NOT READ:"},
      {"island", {{"island.bas", "CONSTANT 12\\.", "CONSTANT -1."}}, 1, "CONSTANT-HEAD CELL WENT DRY"},
      {"valley", {{"valley.riv", "10\\. 40\\. 5\\.", "5. 40. 10."}}, 0,
       "RIVER REACHES WHOSE BOTTOM IS ABOVE THEIR STAGE:     1. THE FIRST IS REACH     1 IN LAYER   1, ROW     1, COLUMN    11"},
      {"terrace", {{"terrace.bas", "CONSTANT 35\\.", "CONSTANT 29."}}, 0, "CONVERSIONS FOR ITER.=  1  LAYER=  1"},
      {"first", {{"first.bas", "-1 1 1 1 1 1 1 1 1 -1", "10*1"}}, 1, "PERCENT DISCREPANCY =        -200.00"},
  };
  // In the last case the well pumps but no constant head is left to feed it: with nothing flowing
  // in, the discrepancy is 100·(0 − Q)/((0 + Q)/2) = −200 percent, whatever Q is.
  for (const auto& t : troubles) {
    Model m = changed(t.example, t.changes);
    EXPECT_EQ(m.command(t.example), t.status) << t.line << '\n' << m.screen;
    EXPECT_NE(m.read(std::string(t.example) + ".lst").find(t.line), std::string::npos) << t.line;
  }
}

// Standard error has the reason, from its first line on.
TEST(Troubles, ReasonsThatLeadToTheCure) {
  const struct {
    const char* example;
    std::vector<Change> changes;
    const char* reason;
  } troubles[] = {
      {"dale", {{"dale.sen", "GRAVEL", "GRAVL "}},
       " *** ERROR: PARAMETER \"GRAVL     \" IS LISTED IN THE SEN FILE BUT IS NOT DEFINED\n"},
      {"town", {{"town.mnw2", "3 8 8", "3 8 80"}},
       " MNW2 ERROR - Grid\n MNW2 Node not in grid; Layer, Row, Col=\n           3           8          80\n"},
      {"town", {{"town.mnw2", "Old 0", "Odd 0"}}, " MNW2 ERROR - WELLID\n ***ERROR*** Well name not found in list\n"},
      {"fissures", {{"fissures.qsl", "DP ", "DPP"}},
       " ILLEGAL FILE TYPE IN NAME FILE: DPP\nStopped while reading LINE 3 OF FILE \"fissures.qsl\""}};
  for (const auto& t : troubles) {
    Model m = changed(t.example, t.changes);
    // The shell keeps just standard error, and "true" replaces the exit status, so the text alone
    // is judged here.
    m.command(std::string(t.example) + " > /dev/null 2> error.txt; true");
    EXPECT_TRUE(m.read("error.txt").starts_with(t.reason)) << m.read("error.txt");
  }
  Model freshet = changed("freshet", {{"freshet.hyd", " 560\\.", " 56000."}});
  EXPECT_EQ(freshet.command("freshet"), 0);
  EXPECT_NE(freshet.screen.find("\n Warnings: 1 in freshet.lst\n"), std::string::npos) << freshet.screen;
}

TEST(Troubles, HeadsThatAreSignsOrImpossible) {
  const struct {
    const char* example;
    std::vector<Change> changes;
    std::size_t cell;
    // Equal bounds pin a marker: -999 for a cell out of the model, -888 for a dry one. The comma
    // in 0,5 separates values, so the conductivity is read as 0.
    double lowest, highest;
  } troubles[] = {
      {"first", {{"first.lpf", "CONSTANT 10\\.", "CONSTANT 0,5"}}, 44, -999, -999},
      {"island", {{"island.wel", "-200\\.", "-1000."}}, 20 * 41 + 20, -888, -888},
      {"island", {{"island.rch", "0\\.001", "1."}}, 20 * 41 + 20, 200, 1000},
  };
  for (const auto& t : troubles) {
    Model m = changed(t.example, t.changes);
    ASSERT_EQ(m.command(t.example), 0) << m.screen;
    const double head = m.headRecords(std::string(t.example) + ".hds").back().values[t.cell];
    EXPECT_GT(head, t.lowest - 0.01) << t.example;
    EXPECT_LT(head, t.highest + 0.01) << t.example;
    // A dry cell takes its well out of the model, so the last rate out must be 0 instead of the
    // 1000 asked for.
    if (t.lowest == -888) {  // the well rests
      EXPECT_EQ(numbers(m.read("island.lst"), " WELLS").back(), 0);
    }
  }
}

TEST(Troubles, NothingMovesTheWater) {
  // With the well commented out in the name file, nothing flows in or out, so a level water table
  // is a valid answer even without constant heads.
  Model m = changed("first", {{"first.bas", "-1 1 1 1 1 1 1 1 1 -1", "10*1"}, {"first.nam", "WEL", "#WEL"}});
  ASSERT_EQ(m.command("first"), 0) << m.screen;
  const std::vector<double> heads = m.headRecords("first.hds").at(0).values;
  EXPECT_NEAR(*std::ranges::min_element(heads), *std::ranges::max_element(heads), 0.01);
}

// The budget tells when heads closed too soon.
TEST(Troubles, HeadsThatAreNotGoodEnough) {
  // Criteria this loose let the solver stop long before the flows balance. The status is still 0,
  // so it takes the budget to show it.
  Model m = changed("first", {{"first.pcg", "1.E-5 1.E-3", "100 1.E6"}});
  ASSERT_EQ(m.command("first"), 0) << m.screen;
  EXPECT_GT(std::abs(numbers(m.read("first.lst"), "PERCENT DISCREPANCY").back()), 1);
  EXPECT_NE(m.read("first.lst").find("***WARNING***  THE VOLUMETRIC BUDGET DOES NOT ADD UP"), std::string::npos);
  EXPECT_NE(m.screen.find("\n Warnings: 1 in first.lst\n"), std::string::npos) << m.screen;
}

// Rain on a hillside of 20 cells: a thin water table runs down to a river.
Model hillside(const std::string& LAYAVG, const std::string& DAMPFAC, bool wettable) {
  std::string tops, bottoms, heads;
  for (int j = 0; j < 20; ++j) {
    tops += std::to_string(35 - j) + " ", bottoms += std::to_string(20 - j) + " ";
    heads += std::to_string(j < 19 ? 35 - j : 6) + " ";
  }
  const auto array = [](const std::string& values) { return "INTERNAL 1 (FREE) -1\n" + values + "\n"; };
  Model m("hillside");
  m.package("DIS", "1 1 20 1 4 2\n0\nCONSTANT 50\nCONSTANT 50\n" + array(tops) + array(bottoms) + "1 1 1 SS\n")
      .package("BAS6", "FREE\n" + array("19*1 -1") + "-999\n" + array(heads))
      .package("LPF", "0 -888 0\n1\n" + LAYAVG + "\n1\n0\n" + (wettable ? "1\n0.5 1 0\n" : "0\n") +
                          "CONSTANT 5\nCONSTANT 1\nCONSTANT 0.1\n")
      .package("PCG", "200 20 1\n1e-5 1e-3 0.98 0 0 3 " + DAMPFAC + "\n")
      .package("RCH", "1 0\n0\nCONSTANT 0.001\n")
      .saveAll();
  return m;
}

TEST(Troubles, HillsideKeepsItsRain) {
  const struct {
    const char *LAYAVG, *DAMPFAC;
    bool wettable;
  } ways[] = {{"2", "1", false}, {"0", "1", false}, {"2", "0.5", false}, {"2", "1", true}};
  for (const auto& way : ways) {
    Model m = hillside(way.LAYAVG, way.DAMPFAC, way.wettable);
    ASSERT_EQ(m.run(), 0) << m.screen;
    const std::vector<double> heads = m.heads();
    EXPECT_EQ(std::count(heads.begin(), heads.end(), -888), 0);
    // Recharge of 0.001 on 50 · 50 is 2.5 a cell, and 19 of the 20 cells have variable heads,
    // which makes 47.5. A cell that fell dry would take its rain out of this sum.
    EXPECT_NEAR(numbers(m.listing(), " RECHARGE").at(1), 2.5 * 19, 1e-3);
  }
}

// Wetting is tried in iterations that are a multiple of WETINTERVAL: a step whose heads close before goes on until then.
TEST(Troubles, NoStepEndsBeforeWettingIsTried) {
  for (const char* WETINTERVAL : {"0.5 5 0", "0.5 20 0"}) {
    Model m = changed("ridge", {{"ridge.lpf", "0\\.5 1 0", WETINTERVAL}});
    ASSERT_EQ(m.command("ridge"), 0) << m.screen;
    EXPECT_NE(m.headRecords("ridge.hds").at(0).values[8], -888);
  }
}

// Two water tables with loam between them, and the ways to describe it.
TEST(Troubles, TwoWaterTables) {
  // Turns the loam from a layer into a confining bed below the first of two layers. The lines of
  // the middle layer have to leave the other files too, or later arrays would be read for the
  // wrong layer.
  const std::vector<Change> bed = {{"terrace.dis", "\n3 1 20", "\n2 1 20"},
                                   {"terrace.dis", "\n0 0 0", "\n1 0"},
                                   {"terrace.bas", "CONSTANT 1 +status of the loam\n", ""},
                                   {"terrace.bas", "CONSTANT 30\\.\n", ""},
                                   {"terrace.lpf", "1 0 1", "1 1"},
                                   {"terrace.lpf", "CONSTANT 0\\.002 .*\n", ""}};
  // [^]+ also matches line ends, so the whole file is swapped for BCF input under its old file
  // name.
  const std::vector<Change> leakances = {
      {"terrace.nam", "LPF ", "BCF6"},
      {"terrace.lpf", "[^]+", "31 -888 0 1 1 0\n1 3 3\nCONSTANT 1\nCONSTANT 10\nCONSTANT 7.9968E-5\n"
                              "CONSTANT 0.002\nCONSTANT 7.9976E-5\nCONSTANT 20\n"}};
  const std::vector<Change> convertible = {{"terrace.lpf", "1 0 1", "1 1 1"}}, confined = {{"terrace.lpf", "1 0 1", "1 0 0"}};
  const struct {
    const std::vector<Change>& changes;
    double seepage;
  } ways[] = {{{}, 44.4}, {convertible, 45.4}, {bed, 44.4}, {leakances, 43.4}, {confined, 65.2}};
  for (const auto& way : ways) {
    Model m = changed("terrace", way.changes);
    ASSERT_EQ(m.command("terrace"), 0) << m.screen;
    EXPECT_NEAR(numbers(m.read("terrace.lst"), "  CONSTANT HEAD").back(), way.seepage, 0.05);
  }
}

}  // namespace
