#include <gtest/gtest.h>

#include <numeric>

#include "models/model.h"

namespace {

// Three cells between constant heads of 20 and 10, once along a row and once along a column, in two layers that don't
// know of each other. A face of layer 1 conducts 10 · mean height of the water, one of layer 2 conducts 100. Layer 1 is
// convertible, layer 2 is confined and 10 thick.
Model strip(const std::string& name, bool alongRow, const std::string& type, const std::string& text) {
  Model m(name);
  const std::string length = "CONSTANT 100\n", width = "CONSTANT 50\n", three = alongRow ? "1 3" : "3 1";
  const auto array = [&](const char* a, const char* b, const char* c) {
    const char* next = alongRow ? " " : "\n";
    return std::string("INTERNAL 1 (FREE) -1\n") + a + next + b + next + c + "\n";
  };
  const std::string IBOUND = array("-1", "1", "-1"), heads = array("20", "15", "10");
  m.package("DIS", "2 " + three + " 1 0 0\n0 0\n" + (alongRow ? length + width : width + length) +
                       "CONSTANT 50\nCONSTANT 0\nCONSTANT -10\n1 1 1 SS\n")
      .package("BAS6", "FREE\n" + IBOUND + IBOUND + "-999\n" + heads + heads)
      .package(type, text)
      .package("PCG", "100 50 1\n1e-11 1e-9 1 0 0 1 1\n")
      .saveAll();
  return m;
}

}  // namespace

// A barrier between the second cell and the third.
//
// Layer 1, where it conducts as much as the sand, leaves half of the face's conductance:
//   10 (400 - h²)/2 = 5 (h² - 100)/2, so h² = 300 and the flow is 500.
// Layer 2, where it conducts 10, leaves 100·10/110 there:
//   100 (20 - h) = 9.0909 (h - 10), so the flow is 83.3333.
TEST(Barriers, StandInSeriesWithTheSand) {
  const struct { const char *name, *type, *text; } packages[] = {
      {"lpf", "LPF", "51 -888 0\n1 0\n2 0\n1 1\n0 0\n0 0\nCONSTANT 20\nCONSTANT 0\nCONSTANT 20\nCONSTANT 0\n"},
      {"bcf", "BCF6", "51 -888 0 0 1 0\n31 0\nCONSTANT 1\nCONSTANT 20\nCONSTANT 0\nCONSTANT 200\n"},
  };
  for (const auto& p : packages)
    for (const bool alongRow : {true, false})
      for (const bool byParameter : {false, true}) {
        const std::string upper = alongRow ? "1 1 2 1 3 " : "1 3 1 2 1 ", lower = alongRow ? "2 1 3 1 2 " : "2 2 1 3 1 ";
        Model m = strip(std::string("barrier-") + p.name, alongRow, p.type, p.text);
        m.package("HFB6", byParameter ? "1 2 0\nWALL HFB 0.1 2\n" + upper + "2\n" + lower + "0.2\n1\nWALL\n"
                                      : "0 0 2\n" + upper + "0.2\n" + lower + "0.02\n");
        ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
        EXPECT_NEAR(m.heads().at(1), std::sqrt(300), 1e-9) << p.name;
        EXPECT_NEAR(m.heads().at(4), 20 - 0.833333333333, 1e-9) << p.name;
        for (const Saved& s : m.flowRecords())
          if (s.text == (alongRow ? "FLOW RIGHT FACE" : "FLOW FRONT FACE")) {
            EXPECT_NEAR(s.values.at(1), 500, 1e-7);
            EXPECT_NEAR(s.values.at(4), 83.3333333333, 1e-7);
          }
        EXPECT_LT(m.worstBalance(), 1e-9);
      }
}

// The water reaches the pit through its 8 outer faces. Of the lengths that hinder it, 20 m of sand with a conductivity of
// 10 stand for 2 days and the piles for 1/0.05 = 20 days.
TEST(Barriers, PitOfTheGuide) {
  Model m = Model::example("pit");
  const auto pumped = [&] {
    for (const Saved& s : m.flowRecords("pit.flows"))
      if (s.text == "DRAINS") return -std::accumulate(s.values.begin(), s.values.end(), 0.0);
    return 0.0;
  };
  ASSERT_EQ(m.command("pit.nam"), 0) << m.screen;
  const std::vector<double> h = m.headRecords("pit.hds").back().values;
  double flow = 0;
  for (const int pit : {65, 66, 77, 78})
    for (const int beside : {pit - 12, pit - 1, pit + 1, pit + 12})
      if (h.at(beside) > 15) flow += (h[beside] - h.at(pit)) / (2 + 20) * 20 * (h[beside] + h[pit]) / 2;
  EXPECT_NEAR(pumped(), flow, 1e-4);
  EXPECT_NEAR(flow, 700, 5);
  EXPECT_LT(m.worstBalance("pit.flows"), 1e-6);

  std::string names = m.read("pit.nam");
  m.file("open.nam", names.insert(names.find("HFB6"), "#"));
  ASSERT_EQ(m.command("open.nam"), 0) << m.screen;
  EXPECT_NEAR(pumped(), 3200, 50);
}
