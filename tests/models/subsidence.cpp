#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>

#include "models/model.h"

// Clay that is squeezed when the head falls: interbeds without and with delay, and below a water table.

namespace {

const std::string tight = "200 30 1\n1e-9 1e-6 1 2 1 0 1\n";

// Two equal cells of 10 · 10 with equal wells, so that nothing flows between them: a model of one cell, to be worked by hand.
// Each of the three periods is a day long.
struct Twins : Model {
  Twins(const std::string& name, double rate3) : Model("subsidence-" + name) {
    package("DIS", "1 1 2 3 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -10\n1 1 1 TR\n1 1 1 TR\n1 1 1 TR\n");
    package("BAS6", "FREE\nCONSTANT 1\n-999\nCONSTANT 10\n");
    package("LPF", "51 -1e30 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 0\n").package("PCG", tight);
    const std::string well = "2 0\n1 1 1 -1\n1 1 2 -1\n", last = std::to_string(rate3);
    package("WEL", "2 51\n" + well + well + "2 0\n1 1 1 " + last + "\n1 1 2 " + last + "\n");
    entry("DATA(BINARY) 60 sinking.bin REPLACE").entry("DATA(BINARY) 61 more.bin REPLACE");
  }
  // A value of the first cell in each record of a file.
  std::vector<double> first(const std::string& file) const {
    std::vector<double> all;
    for (const Saved& s : headRecords(file)) all.push_back(s.values[0]);
    return all;
  }
};

void expectNear(const std::vector<double>& values, const std::vector<double>& expected, double error, const char* what) {
  ASSERT_EQ(values.size(), expected.size()) << what;
  for (std::size_t n = 0; n < expected.size(); ++n) EXPECT_NEAR(values[n], expected[n], error) << what << " " << n;
}

const std::string clay = "CONSTANT 8\nCONSTANT 1e-3\nCONSTANT 1e-2\nCONSTANT 0\n";
// The flags of an output record, those that are wanted set.
std::string flags(std::initializer_list<int> wanted, int count) {
  std::string s;
  for (int n = 1; n <= count; ++n) s += std::ranges::find(wanted, n) != wanted.end() ? " 1" : " 0";
  return s + "\n";
}
const std::string subOnly = "0 60 0 0 0 0 0 0 0 0 0 0\n1 3 1 1" + flags({2}, 13);

}  // namespace

// The clay has borne a head of 8. It gives 0.1 for a meter above that and 1 below: 0.1 · 2 + 1 · 0.8 is the first day's water.
TEST(Subsidence, InterbedsByHand) {
  for (const bool sub : {false, true}) {
    Twins m(sub ? "sub" : "ibs", 1);
    if (sub) m.package("SUB", "51 1 1 0 0 0 0 0 0 0 0\n1\n" + clay + subOnly);
    else
      m.package("IBS", "        51         1\n 1\n" + clay + "         0         0         0        60         0         0\n" +
                           "         0         0         0         1         0         0\n"
                           "         0         0         0         1         0         0\n"
                           "         0         0         0         1         0         0\n");
    m.saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
    expectNear(m.first("heads.bin"), {7.2, 6.2, 16.2}, 1e-7, "heads");
    expectNear(m.first("sinking.bin"), {.01, .02, .01}, 1e-9, "subsidence");
    EXPECT_LT(m.worstBalance(), 1e-6);
  }
}

// Stress grows as the head falls, and storage falls as stress grows. The numbers are worked by hand.
TEST(Subsidence, WaterTableStresses) {
  const std::string arrays = "CONSTANT 30\nCONSTANT 1.7\nCONSTANT 2\nCONSTANT 5\n";
  const std::string output = "0 60 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 61 0 0 0 0 0 0 0 0\n1 3 1 1" + flags({2, 18}, 26);
  const std::string controls = "\n1\n0 0 0 0 0 0 0 0 0 0\n";
  Twins m("swt", -1);
  m.package("SWT", "51 1 1 0 0 1 0" + controls + arrays + "CONSTANT .01\nCONSTANT .1\nCONSTANT 1\nCONSTANT 0\nCONSTANT 0\n" + output).saveAll();
  ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
  expectNear(m.first("heads.bin"), {7.697413, 5.182751, 2.436479}, 2e-6, "heads");
  expectNear(m.first("sinking.bin"), {.01, .02, .03}, 1e-8, "subsidence");
  expectNear(m.first("more.bin"), {32.302587, 34.817249, 37.563521}, 2e-6, "effective stress");
  EXPECT_LT(m.worstBalance(), 1e-6);

  Twins storages("swt-storages", -1);
  storages.package("SWT", "0 1 1 0 0 1 1" + controls + arrays + "CONSTANT 1e-4\nCONSTANT 1e-3\nCONSTANT 1\nCONSTANT 0\nCONSTANT 0\n" + output).saveAll();
  ASSERT_EQ(storages.run(), 0) << storages.screen;
  expectNear(storages.first("heads.bin"), {8, 5.84, 3.5072}, 1e-6, "heads from storages");

  Twins voids("swt-voids", -1);
  voids.package("SWT", "0 1 1 0 1 1 0" + controls + arrays + "CONSTANT .01\nCONSTANT .1\nCONSTANT 1\nCONSTANT 0\nCONSTANT 0\n" +
                "0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 60 0 61 0 0\n1 3 1 1" + flags({22, 24}, 26)).saveAll();
  ASSERT_EQ(voids.run(), 0) << voids.screen;
  expectNear(voids.first("sinking.bin"), {.996, .992, .988}, 1e-9, "void ratio");
  expectNear(voids.first("more.bin"), {4.99, 4.98, 4.97}, 1e-9, "thickness");
}

// A bed of clay, 10 m thick, in a stiff aquifer whose head is 10 m lower at once. It sinks as the theory of consolidation has
// it. A loose closure criterion makes no difference: beds have their own balance.
TEST(Subsidence, ThickBedsDrainSlowly) {
  for (const std::string closure : {"1e-9 1e-6", ".01 1"}) {
    Model m("subsidence-delay");
    m.package("DIS", "1 1 3 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\n250 100 1 TR\n")
        .package("BAS6", "FREE\nINTERNAL 1 (FREE) -1\n-1 1 -1\n-999\nCONSTANT 0\n")
        .package("LPF", "51 -1e30 0\n0\n0\n1\n0\n0\nCONSTANT 1e5\nCONSTANT 1\nCONSTANT 0\n")
        .package("PCG", "200 30 1\n" + closure + " 1 2 1 0 1\n")
        .package("SUB", "51 1 0 1 1 20 0 1 1 0 0\n1\nINTERNAL 1 (FREE) -1\n0 1 0\n1e-4 1e-5 1e-3\nCONSTANT 10\nCONSTANT 10\n"
                        "CONSTANT 0\nCONSTANT 10\nCONSTANT 1\n0 60 0 0 0 0 0 0 0 0 0 0\n1 1 1 100" + flags({2}, 13))
        .entry("DATA(BINARY) 60 sinking.bin REPLACE").saveAll();
    ASSERT_EQ(m.run(), 0) << m.screen;
    const auto records = m.headRecords("sinking.bin");
    ASSERT_EQ(records.size(), 100u);
    for (const auto& [step, error] : {std::pair{5, .03}, {20, .009}, {100, .003}}) {
      const double T = 1e-4 * 2.5 * step / (1e-3 * 25);
      double U = 1;
      for (int n = 0; n < 100; ++n) {
        const double a = (2 * n + 1) * std::numbers::pi / 2;
        U -= 2 / (a * a) * std::exp(-a * a * T);
      }
      EXPECT_NEAR(records[static_cast<std::size_t>(step) - 1].values[1], .1 * U, error * .1 * U) << closure << " step " << step;
    }
    EXPECT_LT(m.worstBalance(), 1e-3);
  }
}

// Ten steps, or five, then five more that begin with what the first have saved.
TEST(Subsidence, RunsGoOnFromRestartRecords) {
  const auto run = [](const std::string& name, int steps, const std::string& heads, const std::string& units,
                      const std::string& beds, const std::string& more) {
    Model m("subsidence-" + name);
    m.package("DIS", "1 1 2 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -10\n" + std::to_string(steps) + " " +
              std::to_string(steps) + " 1 TR\n")
        .package("BAS6", "FREE\nCONSTANT 1\n-999\n" + heads).package("LPF", "0 -1e30 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1e-2\n")
        .package("PCG", tight).package("WEL", "2 0\n2\n1 1 1 -5\n1 1 2 -1\n")
        .package("SUB", "0 1 0 1 1 5 0 1 1 " + units + "\n1\nCONSTANT 2\n1e-3 1e-4 1e-3\n" + beds + "CONSTANT 2\nCONSTANT 1\n"
                        "0 60 0 0 0 0 0 0 0 0 0 0\n1 1 1 100" + flags({2}, 13))
        .entry("DATA(BINARY) 60 sinking.bin REPLACE").entry(more).saveAll();
    EXPECT_EQ(m.run(), 0) << m.screen;
    return m;
  };
  const std::string start = "CONSTANT 10\nCONSTANT 8\nCONSTANT 0\n";
  const Model whole = run("whole", 10, "CONSTANT 10\n", "0 0", start, "DATA(BINARY) 70 beds.bin REPLACE");
  const Model half = run("half", 5, "CONSTANT 10\n", "70 0", start, "DATA(BINARY) 70 beds.bin REPLACE");
  const std::string last = "INTERNAL 1 (FREE) -1\n" ;
  const auto row = [&](const std::vector<double>& v) {
    std::ostringstream s;
    s.precision(17);
    s << last << v[0] << " " << v[1] << "\n";
    return s.str();
  };
  Model rest = run("rest", 5, row(half.heads()), "0 70", row(half.headRecords("sinking.bin").back().values),
                   "DATA(BINARY) 70 ../subsidence-half/beds.bin OLD");
  expectNear(rest.heads(), whole.heads(), 1e-9, "heads");
  expectNear(rest.headRecords("sinking.bin").back().values, whole.headRecords("sinking.bin").back().values, 1e-12, "subsidence");
}
