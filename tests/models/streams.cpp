#include <gtest/gtest.h>

#include "models/programs.h"
#include "streamrecords.h"

// Flows and heads specified in time, and streams, in whole models.

namespace {

// A row of 5 columns with the periods given, each as "length steps multiplier kind".
Model strip(const std::string& name, const Program& program, const std::vector<std::string>& periods,
            bool compact = false) {
  std::string dis = "1 1 5 " + std::to_string(periods.size()) +
                    " 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\n";
  for (const std::string& p : periods) dis += p + "\n";
  Model m(name);
  m.package("DIS", dis)
      .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 1 1 0 -1\n-999\nCONSTANT 17.3\n")
      .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 10\nCONSTANT 1\nCONSTANT 1e-4\n")
      .package("PCG", "200 50 1\n" + program.closure)
      .saveAll(compact);
  return m;
}

std::vector<Saved> flowsOf(const Model& m, const std::string& BUDNAM) {
  std::vector<Saved> records;
  for (const Saved& s : m.flowRecords())
    if (s.text == BUDNAM) records.push_back(s);
  return records;
}

}  // namespace

// A flow that jumps between the periods is a well with two rates, to the last bit.
TEST(SpecifiedInTime, FlowsAreWells) {
  for (const Program& program : programs) {
    const std::vector<std::string> periods = {"10. 3 1. TR", "10. 3 1.2 TR"};
    Model well = strip("flow-as-well", program, periods), flow = strip("flow-in-time", program, periods);
    well.package("WEL", "1 51\n1\n1 1 2 -50.7\n1\n1 1 2 30.1\n");
    flow.package("FHB", "4 1 0 0 51 0 0\n16 1 0\n0 10 10 20\n16 1 0\n1 1 2 0 -50.7 -50.7 30.1 30.1\n");
    ASSERT_EQ(well.run(program.name), 0) << well.screen << well.listing();
    ASSERT_EQ(flow.run(program.name), 0) << flow.screen << flow.listing();
    EXPECT_TRUE(flow.read("heads.bin") == well.read("heads.bin")) << program.name;
    const std::vector<Saved> wells = flowsOf(well, "WELLS"), flows = flowsOf(flow, "SPECIFIED FLOWS");
    ASSERT_EQ(flows.size(), 6u);
    for (std::size_t n = 0; n < 6; ++n) EXPECT_EQ(flows[n].values, wells[n].values);
  }
}

// A head that stands still can be given in three ways, one that moves in two.
TEST(SpecifiedInTime, HeadsAreConstantHeadCells) {
  for (const Program& program : programs) {
    const auto run = [&](const std::string& type, const std::string& text) {
      Model m = strip("head-as-" + type, program, {"100. 4 1. TR"});
      if (type == "BAS6") m.file("bas6.txt", text);
      else m.package(type, text);
      EXPECT_EQ(m.run(program.name), 0) << m.screen << m.listing();
      return m;
    };
    const Model cell = run("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 1 0 -1\n-999\n"
                                   "INTERNAL 1 (FREE) -1\n20.1 4*17.3\n");
    const Model chd = run("CHD", "1\n1\n1 1 1 20.1 20.1\n");
    const Model fhb = run("FHB", "1 0 1 0 0 0 0\n16 1 0\n0\n16 1 0\n1 1 1 0 20.1\n");
    for (const Model& m : {chd, fhb}) {
      EXPECT_TRUE(m.read("heads.bin") == cell.read("heads.bin")) << program.name;
      EXPECT_TRUE(m.read("flows.bin") == cell.read("flows.bin")) << program.name;
    }
    const Model chdMoves = run("CHD", "1\n1\n1 1 1 10 20\n");
    const Model fhbMoves = run("FHB", "2 0 1 0 0 0 0\n16 1 0\n0 100\n16 1 0\n1 1 1 0 10 20\n");
    EXPECT_TRUE(fhbMoves.read("heads.bin") == chdMoves.read("heads.bin")) << program.name;
    EXPECT_EQ(fhbMoves.headRecords().at(2).values.at(0), 17.5);
  }
}

// A head that jumps after 30 time steps of 0.1, after 60, and so on. Rounding moves no jump into another step.
TEST(SpecifiedInTime, JumpsBetweenSteps) {
  for (const Program& program : programs) {
    Model m = strip("jumps-between-steps", program, std::vector<std::string>(6, "10. 100 1. TR"));
    std::string times = "0", heads = "0";
    for (int n = 1; n < 20; ++n) {
      times += " " + std::to_string(30 * n) + " " + std::to_string(30 * n);
      heads += " " + std::to_string(n - 1) + " " + std::to_string(n);
    }
    m.package("FHB", "40 0 1 0 0 0 0\n16 0.1 0\n" + times + " 600\n16 1 0\n1 1 1 0 " + heads + " 19\n");
    ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
    const std::vector<Saved> steps = m.headRecords();
    ASSERT_EQ(steps.size(), 600u);
    for (int step = 0; step < 600; ++step) EXPECT_EQ(steps[step].values.at(0), step / 30) << program.name << step;
  }
}

// However time is divided, the same volume comes in: the area under a line through 0, 10, -5 and -5 at the times 0, 2,
// 5 and 6, which is 12.5.
TEST(SpecifiedInTime, VolumeOfASeries) {
  const std::vector<std::string> divisions[] = {
      {"1. 1 1. TR", "3. 1 1. TR", "2. 1 1. TR"},
      {"6. 1 1. TR"},
      {"6. 6 1. TR"},
      {"6. 7 1.3 TR"},
      {"3. 1 1. TR", "3. 4 1. TR"},
  };
  for (const auto& periods : divisions) {
    Model m = strip("volume-of-a-series", programs[0], periods, true);
    m.package("FHB", "4 1 0 0 51 0 0\n16 1 0\n0 2 5 6\n16 1 0\n1 1 2 0 0 10 -5 -5\n");
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    double volume = 0, before = 0;
    for (const Saved& s : flowsOf(m, "SPECIFIED FLOWS")) {
      volume += s.entries.at(0).value * (s.totalTime - before);
      before = s.totalTime;
    }
    EXPECT_NEAR(volume, 12.5, 1e-12) << periods[0];
    EXPECT_LT(m.worstBalance(), 1e-9) << periods[0];
  }
}

// Cells that are listed more than once, and cells that have no variable head. Column 4 is a no-flow cell.
TEST(SpecifiedInTime, CellsOfAllKinds) {
  for (const bool compact : {false, true}) {
    Model m = strip("cells-of-all-kinds", programs[0], {"1. 1 1. SS"}, compact);
    m.package("FHB", "1 5 3 0 51 0 0\n16 1 0\n0\n16 1 0\n1 1 1 0 7\n1 1 2 0 3\n1 1 2 0 4\n1 1 4 0 7\n1 1 5 0 7\n"
                     "16 1 0\n1 1 1 0 12\n1 1 4 0 13\n1 1 1 0 14\n");
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    EXPECT_TRUE(m.lists("\n SPECIFIED-HEAD VALUE IGNORED AT ROW    1, COLUMN    4, AND LAYER    1.\n")) << m.listing();
    EXPECT_EQ(m.heads().at(0), 14);
    EXPECT_NEAR(m.heads().at(2), 14.07, 1e-9);  // 7 flows from column 2 to column 1, where the conductance is 100
    const Saved flows = flowsOf(m, "SPECIFIED FLOWS").at(0);
    EXPECT_EQ(flows.values, (std::vector<double>{0, 7, 0, 0, 0}));
    EXPECT_EQ(flows.entries.size(), compact ? 5u : 0u);
    EXPECT_LT(m.worstBalance(), 1e-9);
  }
}

// A head for a dry cell is passed over, also after the cell has become wet: what is stored in it stays in it.
TEST(SpecifiedInTime, HeadsOfDryCells) {
  const auto heads = [](bool given) {
    Model m("head-of-a-dry-cell");
    m.package("DIS", "1 1 3 1 0 0\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 0\n3. 3 1. TR\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 0 1\n-999\nCONSTANT 10\n")
        .package("LPF", "51 -888 0\n1\n0\n1\n0\n1\n0.5 1 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1e-4\nCONSTANT 0.1\n"
                        "CONSTANT 1\n")
        .package("DE4", "50 0 0 0\n3 0 1 1e-9 0\n")
        .saveAll();
    if (given) m.package("FHB", "1 0 1 0 0 0 0\n16 1 0\n0\n16 1 0\n1 1 2 0 5\n");
    EXPECT_EQ(m.run(), 0) << m.screen << m.listing();
    EXPECT_GT(m.heads().at(1), 7);
    return m.read("heads.bin");
  };
  EXPECT_TRUE(heads(true) == heads(false));
}

// The flood of the guide. Water runs from the hills to the river through conductances of 200. River and inflow are
// given at the days 0, 2, 4 and 8.
TEST(SpecifiedInTime, FloodOfTheGuide) {
  Model m = Model::example("flood");
  ASSERT_EQ(m.command("flood.nam"), 0) << m.screen << m.read("flood.lst");
  const struct { double inflow, river; } days[] = {{100, 13}, {200, 13}, {250, 11.5}, {150, 10}};
  const std::vector<Saved> heads = m.headRecords("flood.hds");
  ASSERT_EQ(heads.size(), 4u);
  for (std::size_t step = 0; step < 4; ++step)
    for (int n = 0; n < 11; ++n)
      EXPECT_NEAR(heads[step].values.at(n), days[step].river + days[step].inflow / 200 * (10 - n), 1e-6) << step << n;
  EXPECT_LT(m.worstBalance("flood.flows"), 1e-7);
}

// A stream that is fed by the aquifer below the hills and loses water further down; half way some of it is diverted.
// Its stages are calculated. In the second period less water enters it, in the third it stays as it is.
//
// What leaves a reach is what left the one before it, less its own leakage: the two saved arrays must agree on that.
TEST(Streams, WaterBalance) {
  const std::string channel = fixedRecord({"4.", "0.002", "0.03"});
  const auto period = [&](const std::string& inflow) {
    std::string text = fixedRecord({"11", "0", "0"});
    const auto bed = [](int column) {  // the land falls by 1 m from column to column
      const std::string top = std::to_string(30 - column);
      return Bed{"0.", "60.", std::to_string(29 - column) + ".5", top};
    };
    for (int n = 1; n <= 4; ++n) text += streamReach(2, n, 1, n, inflow, bed(n));
    for (int n = 5; n <= 7; ++n) text += streamReach(1, n, 2, n - 4, "200.", bed(n));
    for (int n = 5; n <= 8; ++n) text += streamReach(2, n, 3, n - 4, "-1.", bed(n));
    for (int n = 0; n < 11; ++n) text += channel;
    return text + "    0\n    0\n    1\n" + fixedRecord({"0"}) + fixedRecord({"1"}) + fixedRecord({"0"});
  };
  for (const Program& program : programs)
    for (const bool compact : {false, true}) {
      Model m("stream-balance");
      m.package("DIS", "1 3 8 3 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 30\nCONSTANT 0\n"
                       "1 1 1 SS\n10 3 1.2 TR\n10 2 1 TR\n")
          .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n7*1 -1\n8*1\n7*1 -1\n-999\nCONSTANT 15\n")
          .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1e-4\n")
          .package("PCG", "200 50 1\n" + program.closure)
          .package("WEL", "3 51\n3\n1 1 1 150\n1 2 1 150\n1 3 1 150\n-1\n-1\n")
          .package("STR", fixedRecord({"11", "3", "1", "1", "1", "86400.", "51", "52"}) + period("1000.") +
                              period("300.") + fixedRecord({"-1"}))
          .entry("DATA(BINARY) 52 streams.bin REPLACE")
          .saveAll(compact);
      ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
      EXPECT_LT(m.worstBalance(), program.balance);
      const std::vector<Saved> leakage = flowsOf(m, "STREAM LEAKAGE"), out = m.flowRecords("streams.bin");
      ASSERT_EQ(leakage.size(), 6u);
      EXPECT_LT(leakage[0].values.at(8), 0);
      EXPECT_GT(leakage[0].values.at(14), 0);
      for (std::size_t step = 0; step < 6; ++step) {
        double Q = step == 0 ? 1000 : 300;
        for (int n = 8; n < 16; ++n) {
          Q -= leakage[step].values.at(n) + (n == 11 ? 200 : 0);
          EXPECT_NEAR(out[step].values.at(n), Q, 1000 * program.balance) << program.name << step << n;
        }
      }
    }
}

// More water comes to a stream in the second period. Its stages rise at once, whether it is described anew or not.
TEST(Streams, StagesOfThePresentFlows) {
  const std::string stream = fixedRecord({"2"}) + streamReach(1, 1, 1, 1, "50.", {"0.", "100.", "9.", "10."}) +
                             streamReach(1, 2, 1, 2, "0.", {"0.", "100.", "8.", "9."}) +
                             fixedRecord({"2.", "0.001", "0.03"}) + fixedRecord({"2.", "0.001", "0.03"});
  const auto heads = [&](const std::string& second) {
    Model m = strip("stages", programs[0], {"1. 1 1. SS", "1. 1 1. SS"});
    m.package("WEL", "1 51\n1\n1 1 3 100\n1\n1 1 3 400\n")
        .package("STR", fixedRecord({"2", "1", "0", "0", "1", "10.", "51", "0"}) + stream + second);
    EXPECT_EQ(m.run(), 0) << m.screen << m.listing();
    EXPECT_LT(m.worstBalance(), 1e-9);
    return m.heads();
  };
  const std::vector<double> same = heads(fixedRecord({"-1"})), anew = heads(stream);
  for (int n = 0; n < 3; ++n) EXPECT_NEAR(same.at(n), anew.at(n), 1e-8);
}

// A ditch wants 20 of 30. Served, it makes the stream lose more than 10 to the ground water; refused, much less. In the
// second stream, 9 above its bed, it is a reach that can be neither dry nor wet. They come to an end all the same, and both
// stream packages to the same one.
TEST(Streams, BetweenTooLittleAndEnough) {
  const struct { std::string wanted; Bed bed; std::string SFR, notice; } cases[] = {
      {"20.", {"15.", "10.", "14.", "14.9"}, ".09 .9 14.9 1 .1\n",
       "THE DIVERSION INTO STREAM SEGMENT     2 FINDS ENOUGH WATER AND TOO"},
      {"9.", {"15.", "10.", "5.", "6."}, ".1 1 6 1 9\n", "OF STREAM SEGMENT     3 IS WET AND DRY IN TURN"}};
  for (const auto& c : cases) {
    std::string stream = fixedRecord({"7", "3", "1", "1", "0", "0.", "51"}) + fixedRecord({"7"}), reaches = "7 3 0 0 1 1e-9 51 0\n";
    for (int n = 1; n <= 3; ++n) stream += streamReach(1, n, 1, n, "30.", c.bed);
    stream += streamReach(1, 8, 2, 1, c.wanted, c.bed);
    for (int n = 1; n <= 3; ++n) stream += streamReach(1, n + 3, 3, n, "-1.", c.bed);
    stream += "    0\n    0\n    1\n" + fixedRecord({"0"}) + fixedRecord({"1"}) + fixedRecord({"0"});
    for (const char* r : {"1 1 1", "2 1 2", "3 1 3", "8 2 1", "4 3 1", "5 3 2", "6 3 3"}) reaches += "1 1 " + std::string(r) + " 100\n";
    const std::string beds = c.SFR + c.SFR;
    reaches += "3 0 0\n1 0 3 0 30 0 0 0\n" + beds + "2 0 0 1 -1 " + c.wanted + " 0 0 0\n" + beds + "3 0 0 0 0 0 0 0\n" + beds;
    for (const Program& program : programs) {
      std::vector<double> heads;
      for (const auto& [type, input] : {std::pair("STR", stream), std::pair("SFR", reaches)}) {
        Model m("ditches-" + std::string(type));
        m.package("DIS", "1 1 8 1 0 0\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 20\nCONSTANT 0\n1. 1 1. SS\n")
            .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n7*1 -1\n-999\nCONSTANT 10\n")
            .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
            .package("PCG", "100 50 1\n" + program.closure)
            .package(type, input)
            .saveAll();
        ASSERT_EQ(m.run(program.name), 0) << type << m.screen << m.listing();
        EXPECT_TRUE(m.lists(c.notice)) << m.listing();
        EXPECT_TRUE(m.lists("Search above for \"NOTICE\"."));
        EXPECT_LT(m.worstBalance(), program.balance) << c.wanted;
        if (heads.empty()) heads = m.heads();
        for (std::size_t n = 0; n < 8; ++n) EXPECT_NEAR(m.heads().at(n), heads[n], 200 * program.balance) << type << n;
      }
    }
  }
}

// The brook of the guide runs high above the ground water: each reach loses its conductance times 1 m, and the ditch
// dries up in its fourth.
TEST(Streams, BrookOfTheGuide) {
  Model m = Model::example("brook");
  ASSERT_EQ(m.command("brook.nam"), 0) << m.screen << m.read("brook.lst");
  const std::string listing = m.read("brook.lst");
  for (const char* reach : {"         3         1         3      920.0000       40.00000       580.0000",
                            "         7         3         4      60.00000       60.00000       0.000000",
                            "         4         4         1      740.0000       40.00000       700.0000",
                            "         8         4         5      580.0000       40.00000       540.0000",
                            "STREAM LEAKAGE =         660.0000"})
    EXPECT_NE(listing.find(reach), std::string::npos) << reach << listing;
}
