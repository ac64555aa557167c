#include <gtest/gtest.h>

#include <iomanip>
#include <numeric>

#include "models/model.h"

// The layer flow packages, on models whose answers are known: the same aquifer through BCF and LPF, means between
// neighbours, storage and leakage at the top of a cell, cells that go dry and become wet.

namespace {

const char* const tightPcg = "100 50 1\n1e-11 1e-9 1 0 0 1 1\n";

// An array of the rows and columns of a grid, or one row of numbers.
std::string array(const std::vector<double>& values, std::size_t columns = 1000) {
  std::ostringstream s;
  s << std::setprecision(17) << "INTERNAL 1 (FREE) -1";
  for (std::size_t n = 0; n < values.size(); ++n) s << (n % columns == 0 ? '\n' : ' ') << values[n];
  return s.str() + "\n";
}
std::string constant(double value) {
  std::ostringstream s;
  s << std::setprecision(17) << "CONSTANT " << value << "\n";
  return s.str();
}

void expectSame(const std::vector<Saved>& a, const std::vector<Saved>& b) {
  ASSERT_EQ(a.size(), b.size());
  for (std::size_t r = 0; r < a.size(); ++r) {
    EXPECT_EQ(a[r].text, b[r].text);
    for (std::size_t n = 0; n < a[r].values.size(); ++n)
      EXPECT_NEAR(a[r].values[n], b[r].values.at(n), 1e-9 * std::max(1.0, std::abs(a[r].values[n]))) << a[r].text;
  }
}

// Three confined layers of 4 columns and 3 rows with other widths, conductivities and storage everywhere, water
// entering at one corner and leaving at another.
TEST(LayerFlow, ConfinedTwins) {
  const std::vector<double> DELR{100, 30, 60, 200}, DELC{50, 80, 20}, thickness{10, 4, 25};
  const auto K = [](int k, int n) { return 1 + (7 * k + 5 * n) % 11; };  // along rows; a tenth of it vertically
  std::string lpf = "51 -888 0\n0 0 0\n0 1 0\n0.25 2 1\n0 1 0\n0 0 0\n", bcf = "51 -888 0 0 0 0\n0 20 0\n";
  bcf += array({0.25, 2, 1});
  std::string status, heads, elevations = constant(0);
  double bottom = 0;
  for (int k = 0; k < 3; ++k) {
    std::vector<double> HK, VKA, SS, T, leakance, S, IBOUND(12, 1), STRT(12, 15);
    for (int n = 0; n < 12; ++n) {
      HK.push_back(K(k, n));
      VKA.push_back(k == 1 ? 10 : K(k, n) / 10.0);  // layer 2 gives the ratio
      SS.push_back(1e-5 * (n + 1));
      T.push_back(HK[n] * thickness[k]);
      S.push_back(SS[n] * thickness[k]);
      if (k < 2)
        leakance.push_back(1 / (thickness[k] / 2 / (K(k, n) / 10.0) + thickness[k + 1] / 2 / (K(k + 1, n) / 10.0)));
    }
    if (k == 0) IBOUND[0] = -1, STRT[0] = 20, IBOUND[5] = 0;
    if (k == 2) IBOUND[11] = -1, STRT[11] = 10;
    status += array(IBOUND, 4), heads += array(STRT, 4), elevations += constant(bottom -= thickness[k]);
    lpf += array(HK, 4) + array(VKA, 4) + array(SS, 4);
    bcf += array(S, 4) + array(T, 4) + (k < 2 ? array(leakance, 4) : "");
  }
  const auto run = [&](const std::string& type, const std::string& text) {
    Model m("confined-" + type);
    m.package("DIS", "3 3 4 2 0 0\n0 0 0\n" + array(DELR) + array(DELC) + elevations + "0.1 2 2 TR\n1 1 1 SS\n")
        .package("BAS6", "FREE\n" + status + "-999\n" + heads)
        .package(type, text)
        .package("PCG", tightPcg)
        .saveAll();
    EXPECT_EQ(m.run(), 0) << m.screen << m.listing();
    EXPECT_LT(m.worstBalance(), 1e-8);
    return m;
  };
  const Model a = run("LPF", lpf), b = run("BCF6", bcf);
  expectSame(a.headRecords(), b.headRecords());
  expectSame(a.flowRecords(), b.flowRecords());
}

// A row of columns of 100 by 100 between two constant heads, steady.
Model row(const std::string& name, int columns, double top, double bottom, double left, double right,
          const std::string& type, const std::string& text) {
  std::vector<double> IBOUND(columns, 1), STRT(columns, (left + right) / 2);
  IBOUND.front() = IBOUND.back() = -1, STRT.front() = left, STRT.back() = right;
  Model m(name);
  m.package("DIS", "1 1 " + std::to_string(columns) + " 1 0 0\n0\nCONSTANT 100\nCONSTANT 100\n" + constant(top) +
                       constant(bottom) + "1 1 1 SS\n")
      .package("BAS6", "FREE\n" + array(IBOUND) + "-999\n" + array(STRT))
      .package(type, text)
      .package("PCG", tightPcg)
      .saveAll();
  return m;
}

// T = 100 200 300 400 500. The flow is 10 over the sum of the resistances of the four faces.
TEST(LayerFlow, MeansBetweenNeighbours) {
  struct Case {
    const char *type, *text;
    std::vector<double> heads;
    double flow;
  };
  const std::vector<double> logarithmic{10, 5.69323442, 3.17393806, 1.38646884, 0},
      harmonic{10, 5.54455446, 3.06930693, 1.33663366, 0};
  const std::string T = "INTERNAL 1 (FREE) -1\n100 200 300 400 500\n",
                    K = "INTERNAL 0.1 (FREE) -1\n100 200 300 400 500\n";
  for (const Case& c : {Case{"BCF6", "51 0 0 0 0 0\n20\n", logarithmic, 621.334935},
                        {"BCF6", "51 0 0 0 0 0\n0\n", harmonic, 594.059406},
                        {"LPF", "51 0 0\n0\n1\n1\n0\n0\n", logarithmic, 621.334935},
                        {"LPF", "51 0 0\n0\n0\n1\n0\n0\n", harmonic, 594.059406}}) {
    const bool bcf = std::string(c.type) == "BCF6";
    Model m = row("means", 5, 10, 0, 10, 0, c.type, c.text + (bcf ? "CONSTANT 1\n" + T : K + "CONSTANT 1\n"));
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    for (int j = 0; j < 5; ++j) EXPECT_NEAR(m.heads().at(j), c.heads[j], 1e-8) << c.type << " column " << j + 1;
    EXPECT_NEAR(m.flowRecords().front().values.at(0), c.flow, 1e-6) << c.type;
    EXPECT_LT(m.worstBalance(), 1e-9);
  }
}

// Ten columns with a water table above a flat bottom, and a recharge of 1e-3 between the ends. With thickness averaged
// arithmetically the squares of the heads lie exactly on the parabola of the differential equation; the other means come
// close to it.
TEST(LayerFlow, WaterTableUnderRain) {
  struct Case {
    const char *type, *text;
    double column2;
  };
  const double exact = std::sqrt(400 - 300 / 9. + 1e-3 / 5 * 100 * 800);
  for (const Case& c : {Case{"BCF6", "51 0 0 0 0 0\n31\nCONSTANT 1\nCONSTANT 5\n", exact},
                        {"LPF", "51 0 0\n1\n2\n1\n0\n0\nCONSTANT 5\nCONSTANT 5\n", exact},
                        {"LPF", "51 0 0\n1\n0\n1\n0\n0\nCONSTANT 5\nCONSTANT 5\n", 19.564382},
                        {"LPF", "51 0 0\n1\n1\n1\n0\n0\nCONSTANT 5\nCONSTANT 5\n", 19.562701}}) {
    Model m = row("water-table-rain", 10, 50, 0, 20, 10, c.type, c.text);
    m.package("RCH", "1 51\n0\nCONSTANT 1e-3\n");
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    const std::vector<double> h = m.heads();
    EXPECT_NEAR(h.at(1), c.column2, 1e-6) << c.text;
    for (int j = 0; j < 10 && c.column2 == exact; ++j)
      EXPECT_NEAR(h.at(j) * h.at(j), 400 - 300 * j / 9. + 1e-3 / 5 * 100 * j * (900 - 100 * j), 1e-7)
          << "column " << j + 1;
    EXPECT_LT(m.worstBalance(), 1e-9);
  }
}

// Two equal columns of 100 by 100 with the same wells or heads, so that water moves only up and down.
Model twoColumns(const std::string& name, int layers, const std::string& bedsAndElevations, const std::string& periods,
                 const std::string& basic) {
  const auto NPER = std::count(periods.begin(), periods.end(), '\n');
  const std::size_t beds = bedsAndElevations.find('\n') + 1;
  Model m(name);
  m.package("DIS", std::to_string(layers) + " 1 2 " + std::to_string(NPER) + " 0 0\n" +
                       bedsAndElevations.substr(0, beds) + "CONSTANT 100\nCONSTANT 100\n" +
                       bedsAndElevations.substr(beds) + periods)
      .package("BAS6", "FREE\n" + basic)
      .package("PCG", tightPcg)
      .saveAll();
  return m;
}

// The head falls from 0.5 above the top of the cells to 0.1 below: 0.5·1e-3·1e4 + 0.1·0.1·1e4 = 105 from each. The next
// period brings it back.
TEST(LayerFlow, StorageAcrossTheTop) {
  struct Case {
    const char *type, *text;
  };
  for (const Case& c : {Case{"BCF6", "51 0 0 0 0 0\n2\nCONSTANT 1\nCONSTANT 1e-3\nCONSTANT 500\nCONSTANT 0.1\n"},
                        {"BCF6", "51 0 0 0 0 0\n3\nCONSTANT 1\nCONSTANT 1e-3\nCONSTANT 5\nCONSTANT 0.1\n"},
                        {"LPF", "51 0 0\n1\n0\n1\n0\n0\nCONSTANT 5\nCONSTANT 5\nCONSTANT 1e-5\nCONSTANT 0.1\n"}}) {
    Model m = twoColumns("across-the-top", 1, "0\nCONSTANT 10\nCONSTANT -90\n", "1 1 1 TR\n1 1 1 TR\n",
                         "CONSTANT 1\n-999\nCONSTANT 10.5\n");
    m.package(c.type, c.text).package("WEL", "2 51\n2 0\n1 1 1 -105\n1 1 2 -105\n2 0\n1 1 1 105\n1 1 2 105\n");
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    const auto heads = m.headRecords();
    for (int j = 0; j < 2; ++j) {
      EXPECT_NEAR(heads[0].values.at(j), 9.9, 1e-9) << c.text;
      EXPECT_NEAR(heads[1].values.at(j), 10.5, 1e-9) << c.text;
    }
    for (const Saved& s : m.flowRecords())
      if (s.text == "STORAGE") {
        EXPECT_NEAR(s.values[0], s.period == 1 ? 105 : -105, 1e-7);
      }
    EXPECT_LT(m.worstBalance(), 1e-9);
  }
}

// Water stands in layer 1 on a layer whose head is below its top: it drains as if that head were at the top.
TEST(LayerFlow, PerchedWater) {
  struct Case {
    const char *type, *text, *layers;
    double rate, head;
  };
  for (const Case& c : {
           Case{"BCF6", "51 0 0 0 0 0\n1 3\nCONSTANT 1\nCONSTANT 5\nCONSTANT 1e-3\nCONSTANT 5\n",
                "0 0\nCONSTANT 60\nCONSTANT 50\nCONSTANT 0\n", 20, 52},  // 20 = 1e-3·1e4·(h − 50)
           {"LPF",
            "51 0 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 5\nCONSTANT 0.1\nCONSTANT 0.002\nCONSTANT 5\nCONSTANT 0.1\n",
            "1 0\nCONSTANT 60\nCONSTANT 40\nCONSTANT 38\nCONSTANT 0\n", 40,
            41.2 / 0.98},  // 4e-3 = (h − 38) / ((h − 40)/2/0.1 + 2/0.002)
       }) {
    Model m =
        twoColumns("perched", 2, c.layers, "1 1 1 SS\n", "CONSTANT 1\nCONSTANT -1\n-999\nCONSTANT 55\nCONSTANT 30\n");
    m.package(c.type, c.text).package("RCH", "1 51\n0\n" + constant(c.rate / 1e4));
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    for (int j = 0; j < 2; ++j) EXPECT_NEAR(m.heads().at(j), c.head, 1e-8) << c.type;
    EXPECT_NEAR(m.total("CONSTANT HEAD"), -2 * c.rate, 1e-7);
    EXPECT_LT(m.worstBalance(), 1e-9);
  }
}

// Layer 1, from 20 to 10, starts dry above a layer with a head of 14. It becomes wet when the threshold is 2 above its
// bottom, and stays dry when it is 5.
TEST(LayerFlow, WettingFromBelow) {
  const auto lpf = [](const std::string& WETDRY) {
    return "51 -888 0\n1 0\n0 0\n1 1\n0 0\n1 0\n1 1 0\nCONSTANT 5\nCONSTANT 1\nCONSTANT " + WETDRY +
           "\nCONSTANT 5\nCONSTANT 1\n";
  };
  const auto bcf = [](const std::string& WETDRY) {
    return "51 -888 1 1 1 0\n1 0\nCONSTANT 1\nCONSTANT 5\nCONSTANT 0.1\nCONSTANT " + WETDRY + "\nCONSTANT 50\n";
  };
  struct Case {
    const char* type;
    std::string text;
    double head;
  };
  for (const Case& c :
       {Case{"LPF", lpf("-2"), 14}, {"LPF", lpf("-5"), -888}, {"BCF6", bcf("-2"), 14}, {"BCF6", bcf("-5"), -888}}) {
    Model m = twoColumns("wetting", 2, "0 0\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n", "1 1 1 SS\n",
                         "CONSTANT 1\nCONSTANT 1\n-999\nCONSTANT 5\nCONSTANT 14.5\n");
    m.package(c.type, c.text).package("GHB", "2 51\n2 0\n2 1 1 14 100\n2 1 2 14 100\n");
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    const std::vector<double> h = m.heads();
    for (int j = 0; j < 2; ++j) {
      EXPECT_NEAR(h.at(j), c.head, 1e-9) << c.type;
      EXPECT_NEAR(h.at(2 + j), 14, 1e-9) << c.type;
    }
    const std::string listing = m.listing();
    const auto conversion = [&](int iteration, const std::string& marker) {
      const std::string period = std::string(c.type) == "LPF" ? "   1" : "  1";
      return listing.find("ITER.=  " + std::to_string(iteration) + "  LAYER=  1  STEP=  1  PERIOD=" + period +
                          "   (ROW,COL)\n    " + marker + "(  1,  1)   " + marker + "(  1,  2)") != std::string::npos;
    };
    EXPECT_TRUE(conversion(1, "DRY")) << listing;
    EXPECT_EQ(conversion(2, "WET"), c.head == 14) << listing;
  }
}

// A river beside a polder. In the sand the excess e over the ditches meets
// e(n+1) + e(n-1) = (2 + leakance·100²/T) e(n), and nothing passes the far end.
TEST(LayerFlow, PolderOfTheGuide) {
  Model m = Model::example("polder");
  ASSERT_EQ(m.command("polder.nam"), 0) << m.screen;
  const std::vector<double> h = m.headRecords("polder.hds").back().values;
  const double r = 1.02 - std::sqrt(1.02 * 1.02 - 1);
  for (int n = 0; n < 30; ++n)
    EXPECT_NEAR(h.at(30 + n), -2 + 3 * (std::pow(r, n) + std::pow(r, 59 - n)) / (1 + std::pow(r, 59)), 1e-5) << n;
  EXPECT_LT(m.worstBalance("polder.flows"), 1e-6);
}

TEST(LayerFlow, RidgeOfTheGuide) {
  Model m = Model::example("ridge");
  ASSERT_EQ(m.command("ridge.nam"), 0) << m.screen;
  const std::vector<double> h = m.headRecords("ridge.hds").back().values;
  for (int j = 1; j <= 12; ++j) EXPECT_EQ(h.at(j - 1) == -888, j > 9) << "column " << j;
  EXPECT_NE(m.read("ridge.lst").find("WET(  1,  9)"), std::string::npos);
  EXPECT_LT(m.worstBalance("ridge.flows"), 1e-6);
}

// Water seeps down to constant heads far below faster than it comes: the layer drains. Its last film would conduct without
// limit, and the budget would lose what flows through it.
TEST(LayerFlow, DrainedOntoConstantHeads) {
  const struct { std::string program, recharge, closure; } cases[] = {{"simulator", ".1", "1e-6 1e-3"},
                                                                      {"simulator-r4", ".5", "1e-4 100"}};
  for (const auto& [program, recharge, closure] : cases) {
    Model m("drained-" + program);
    m.package("DIS", "2 1 5 1 4 2\n0 0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 20\nCONSTANT 10\nCONSTANT 0\n1 1 1 SS\n")
        .package("BAS6", "FREE\nCONSTANT 1\nINTERNAL 1 (FREE) -1\n1 1 1 -1 -1\n-999\nCONSTANT 18\nCONSTANT 3\n")
        .package("LPF", "51 -999 0\n1 1\n0 0\n1 1\n0 0\n0 0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1\nCONSTANT .1\n")
        .package("RCH", "3 51\n0\nCONSTANT " + recharge + "\n")
        .package("PCG", "100 50 1\n" + closure + " 1 0 0 1 1\n")
        .saveAll();
    EXPECT_EQ(m.run(program), 0) << m.screen;
    EXPECT_LT(m.worstBalance(), 1e-4) << program;
  }
}

}  // namespace
