#include <gtest/gtest.h>

#include "fixedrecords.h"
#include "models/programs.h"

// Recharge, evapotranspiration and reservoirs in whole models.

// A rate of 1/1024 on cells of 100 by 50 is a well of 4.8828125 in each, to the last bit.
TEST(ArealModels, RechargeIsAWellInEveryCell) {
  std::string wells = "10 51\n10\n";
  for (int i = 1; i <= 2; ++i)
    for (int j = 2; j <= 6; ++j) wells += "1 " + std::to_string(i) + " " + std::to_string(j) + " 4.8828125\n";
  for (const Program& program : programs) {
    const auto run = [&](const std::string& type, const std::string& text) {
      Model m("rain-" + type);
      m.package("DIS", "1 2 6 1 0 0\n0\nCONSTANT 100\nCONSTANT 50\nCONSTANT 20\nCONSTANT 0\n1 1 1 SS\n")
          .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 5*1\n-1 5*1\n-999\nCONSTANT 12\n")
          .package("LPF", "51 -888 0\n1\n0\n1\n0\n0\nCONSTANT 3\nCONSTANT 1\n")
          .package("PCG", "200 50 1\n" + program.closure)
          .package(type, text)
          .saveAll();
      EXPECT_EQ(m.run(program.name), 0) << m.screen << m.listing();
      return m;
    };
    const Model rain = run("RCH", "3 51\n0\nCONSTANT 9.765625e-4\n"), well = run("WEL", wells);
    EXPECT_TRUE(rain.read("heads.bin") == well.read("heads.bin")) << program.name;
    EXPECT_EQ(rain.flowRecords().back().text, "RECHARGE");
    EXPECT_EQ(rain.flowRecords().back().values, well.flowRecords().back().values);
  }
}

// Two parameters over zones and multipliers, in three periods. F3 = (M1 + 2)·M1 with M1 = 1 to 12; cells have an area
// of 1. Period 1: 0.5·F3 in zone 1, 1·F3 in zone 3 (which is listed twice), and 0.01·M1.
TEST(ArealModels, RechargeFromParameters) {
  const std::vector<double> planes[] = {
      {1.51, 0.02, 15.03, 12.04, 0.05, 48.06, 31.57, 0.08, 99.09, 60.10, 0.11, 168.12},
      {0, 0.5, 0, 0, 0.5, 0, 0, 0.5, 0, 0, 0.5, 0},
      {0.01, 0.02, 0.03, 0.04, 0.05, 0.06, 0.07, 0.08, 0.09, 0.10, 0.11, 0.12},
  };
  for (const Program& program : programs)
    for (const std::string FREE : {"FREE", ""}) {
      Model m("rain-from-parameters");
      m.package("DIS", "1 3 4 3 0 0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 20\nCONSTANT 0\n"
                       "1 1 1 SS\n1 1 1 SS\n1 1 1 SS\n")
          .package("BAS6", FREE + "\nCONSTANT 1\n     -999.\nCONSTANT 12\n")
          .package("LPF", "51 -888 0\n0\n0\n1\n0\n0\nCONSTANT 30\nCONSTANT 1\n")
          .package("PCG", fixedRecord({"200", "50", "1"}) + program.closure)
          .package("GHB", fixedRecord({"1", "51"}) + fixedRecord({"1"}) + fixedRecord({"1", "1", "1", "5.", "100."}) +
                              fixedRecord({"-1"}) + fixedRecord({"-1"}))
          .package("MULT", "3\nM1\nINTERNAL 1 (FREE) -1\n1 2 3 4\n5 6 7 8\n9 10 11 12\nTWO\nCONSTANT 2\n"
                           "F3 FUNCTION\nM1 + TWO * M1\n")
          .package("ZONE", "1\nZ\nINTERNAL 1 (FREE) -1\n1 2 3 1\n2 3 1 2\n3 1 2 3\n")
          .package("RCH", "# rain\nPARAMETER 2\n" + fixedRecord({"1", "51"}) +
                              "RA RCH 0.5 1 INSTANCES 2\nspr\nF3 Z 1 3 3\naut\nNONE Z 2\nRB RCH 0.01 1\nM1 ALL\n" +
                              fixedRecord({"2"}) + "RA spr\nRB\n" + fixedRecord({"1"}) + "RA aut\n" + fixedRecord({"1"}) + "RB\n")
          .saveAll(true);
      ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
      EXPECT_LT(m.worstBalance(), program.balance);
      const double digits = program.name == "simulator" ? 1e-12 : 1e-5;
      for (const Saved& s : m.flowRecords()) {
        if (s.text != "RECHARGE") continue;
        for (std::size_t n = 0; n < 12; ++n) EXPECT_NEAR(s.values[n], planes[s.period - 1][n], digits) << s.period;
      }
    }
}

// All areal packages on three layers where some cells have no flow, some a constant head, and some go dry, with every
// option. What the saved flows bring into a cell leaves it again.
TEST(ArealModels, WaterBalanceOfEveryCell) {
  const std::string layer = "INTERNAL 1 (FREE) -1\n1 2 3 0 1\n2 2 2 2 2\n0 1 3 1 1\n";
  for (const Program& program : programs)
    for (const std::string option : {"1", "2", "3"})
      for (const bool compact : {false, true}) {
        SCOPED_TRACE(program.name + " option " + option + (compact ? " compact" : ""));
        const std::string given = option == "2" ? layer : "", curveOption = option == "3" ? "1" : option;
        Model m("areal-balance");
        m.package("DIS", "3 3 5 2 0 0\n0 0 0\nCONSTANT 100\nCONSTANT 50\n"
                         "CONSTANT 20\nCONSTANT 9\nCONSTANT 5\nCONSTANT 0\n10 2 1 TR\n0 1 1 SS\n")
            .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n1 1 1 1 0\n1 1 1 1 -1\n0 1 1 1 1\nINTERNAL 1 (FREE) -1\n"
                             "1 1 1 1 0\n0 1 1 1 1\n-1 1 1 1 1\nCONSTANT 1\n-999\nINTERNAL 1 (FREE) -1\n"
                             "12 12 8 12 12\n12 12 12 12 12\n12 12 12 12 8\nCONSTANT 12\nCONSTANT 12\n")
            .package("LPF", "51 -888 0\n1 1 0\n0 0 0\n1 1 1\n0 0 0\n0 0 0\n"
                            "CONSTANT 3\nCONSTANT 1\nCONSTANT 1e-5\nCONSTANT 0.1\n"
                            "CONSTANT 3\nCONSTANT 1\nCONSTANT 1e-5\nCONSTANT 0.1\n"
                            "CONSTANT 3\nCONSTANT 1\nCONSTANT 1e-5\n")
            .package("PCG", "500 50 1\n" + program.closure)
            .package("RCH", option + " 51\n0 0\nINTERNAL 1e-3 (FREE) -1\n1 2 3 4 5\n-1 0 1 2 3\n5 5 5 5 5\n" + given +
                                "-1 -1\n")
            .package("EVT", option + " 51\n0 0 0 0\nCONSTANT 13\nCONSTANT 4e-3\nCONSTANT 6\n" + given +
                                "-1 0 -1 -1\nCONSTANT 6e-3\n")
            .package("ETS", curveOption + " 51 0 2\n0 0 0 0 0\nCONSTANT 13\nCONSTANT 4e-3\nCONSTANT 6\n" + given +
                                "CONSTANT 0.25\nCONSTANT 0.5\n-1 -1 -1 -1 -1\n")
            .package("RES", fixedRecord({"2", "51", option, "1", "3"}) +
                                "INTERNAL 1 (FREE) -1\n1 1 0 2 2\n1 0 0 2 2\n1 0 0 0 0\n" +
                                (option == "2" ? "CONSTANT 2\n" : "") +
                                "INTERNAL 1 (FREE) -1\n12 13 13 10 10\n12 13 13 11 10\n12 13 13 11 10\n"
                                "CONSTANT 1e-3\nCONSTANT 0.5\n" +
                                fixedRecord({"12.", "14."}) + fixedRecord({"10.", "9."}) + fixedRecord({"14.", "13."}) +
                                fixedRecord({"12.", "12."}))
            .saveAll(compact);
        ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
        EXPECT_LT(m.worstBalance(), program.balance);
        for (const char* term : {"RECHARGE", "ET", "ET SEGMENTS", "RESERV. LEAKAGE"})
          EXPECT_NE(m.total(term), 0) << term;
      }
}

// Plants with roots 1 deep could drink 10 a day where it rains 4: the water comes to rest where they take 4/10 of what they could.
// Where it rains 20 they stand in water, and the lake beside them takes the rest.
TEST(ArealModels, PlantsDrinkDownToTheirRoots) {
  const std::string start = "\nCONSTANT 10\nCONSTANT 0.1\nCONSTANT 1\n";
  const struct { const char *what, *type; std::string plants; double rain, lake, head; } cases[] = {
      {"line", "EVT", "1 51\n0 0 0" + start, 4, 9.4, 9.4},
      {"bends up", "ETS", "1 51 0 2\n0 0 0 0 0" + start + "CONSTANT 0.5\nCONSTANT 0.2\n", 4, 9.625, 9.625},
      {"bends down", "ETS", "1 51 0 2\n0 0 0 0 0" + start + "CONSTANT 0.5\nCONSTANT 0.8\n", 4, 9.25, 9.25},
      {"in water", "EVT", "1 51\n0 0 0" + start, 20, 10, 10 + 10 / 0.5},
  };
  for (const auto& c : cases)
    for (const Program& program : programs)
      for (const char* calls : {"12 50 1\n", "1 50 1\n"}) {
        const bool once = calls[0] == '1';
        if (once && c.rain == 4) continue;
        SCOPED_TRACE(program.name + " " + c.what);
        Model m("plants");
        m.package("DIS", "1 1 1 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 12\nCONSTANT 0\n1 1 1 SS\n")
            .package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 12\n")
            .package("LPF", "51 -888 0\n" + std::string(once ? "0" : "1") + "\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n")
            .package("PCG", calls + program.closure)
            .package("WEL", "1 51\n1\n1 1 1 " + std::to_string(c.rain) + "\n")
            .package("GHB", "1 51\n1\n1 1 1 " + std::to_string(c.lake) + " 0.5\n")
            .package(c.type, c.plants)
            .saveAll();
        ASSERT_EQ(m.run(program.name), 0) << m.screen << m.listing();
        EXPECT_NEAR(m.heads()[0], c.head, 1e-5);
        EXPECT_LT(m.worstBalance(), program.balance);
      }
}

// Columns are joined by conductances of 200, and 20 a day rain on each: h[n] = n (10 − n) / 20. What plants take in the
// middle flows there from both sides and lowers the head by 1/80 of it. With a head h there the grass takes
// 40 (h − 0.5), so h = 1.25 − (h − 0.5)/2 = 1; the reeds take twice that, so h = 1.25 − (h − 0.5) = 0.875.
TEST(ArealModels, DuneAndReedsOfTheGuide) {
  const struct { std::string name; std::size_t step; double taken; } cases[] = {
      {"dune", 0, 0}, {"dune", 1, 20}, {"reeds", 0, 30}};
  for (const auto& c : cases) {
    Model m = Model::example(c.name);
    ASSERT_EQ(m.command(c.name + ".nam"), 0) << m.screen << m.read(c.name + ".lst");
    const std::vector<double> h = m.headRecords(c.name + ".hds").at(c.step).values;
    for (int n = 0; n <= 10; ++n)
      EXPECT_NEAR(h.at(n), n * (10 - n) / 20. - c.taken * (5 - std::abs(n - 5)) / 400, 1e-7) << c.name << " " << n;
    EXPECT_LT(m.worstBalance(c.name + ".flows"), 1e-7);
  }
}

// The bed leaks 40 for each meter between reservoir and aquifer, and what has leaked flows through conductances of 200.
// With one column under water the stage is x above the head there: 40 x = 20 (stage − x − 8). With two columns it is x
// and 1.2 x, since 40 x = 200 (1.2 x − x), and 88 x = 200/9 (stage − 1.2 x − 8).
TEST(ArealModels, ReservoirOfTheGuide) {
  Model m = Model::example("reservoir");
  ASSERT_EQ(m.command("reservoir.nam"), 0) << m.screen << m.read("reservoir.lst");
  const std::vector<Saved> heads = m.headRecords("reservoir.hds");
  const double stages[] = {12.5, 15, 17.5, 20};
  for (std::size_t step = 0; step < 4; ++step) {
    const double rise = stages[step] - 8, x = step < 2 ? rise / 3 : rise / (88 * 9 / 200. + 1.2);
    EXPECT_NEAR(heads.at(step).values.at(0), stages[step] - x, 1e-6);
    if (step < 2) continue;
    EXPECT_NEAR(heads.at(step).values.at(1), stages[step] - 1.2 * x, 1e-6);
  }
  EXPECT_LT(m.worstBalance("reservoir.flows"), 1e-7);
}
