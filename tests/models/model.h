#pragma once
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "filetext.h"
#include "savedfiles.h"
#include "where.h"

// A small model for a test: its files are written to a folder of its own, a program runs it as a user would, and what came
// out can be asked for.
//
//   Model m("two-columns");
//   m.package("DIS", "...").package("BAS6", "...").package("LPF", "...").package("PCG", "...").saveAll();
//   ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
//   EXPECT_NEAR(m.heads().at(3), 12.5, 1e-9);
//   EXPECT_LT(m.worstBalance(), 1e-6);
class Model {
 public:
  explicit Model(const std::string& name) {
    const auto* test = testing::UnitTest::GetInstance()->current_test_info();  // tests run side by side
    folder = std::filesystem::path(BUILD_DIR) / "models" / (name + "-of-" + test->test_suite_name() + "." + test->name());
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
  }

  // A copy of the files of examples/NAME, to be run with `command`.
  static Model example(const std::string& name) {
    Model m(name);
    std::filesystem::copy(SOURCE_DIR + "/examples/" + name, m.folder, std::filesystem::copy_options::recursive);
    return m;
  }

  // Writes a file and lists it in the name file under its type. Units are given out from 11 on, in order.
  Model& package(const std::string& type, const std::string& text) {
    file(lower(type) + ".txt", text);
    names += type + " " + std::to_string(nextUnit++) + " " + lower(type) + ".txt\n";
    return *this;
  }
  Model& entry(const std::string& line) { names += line + "\n"; return *this; }
  Model& file(const std::string& name, const std::string& text) {
    std::ofstream(folder / name, std::ios::binary) << text;
    return *this;
  }
  // Saves heads on unit 50 and cell-by-cell flows on unit 51 in the time steps given (all periods' steps up to 20 × 100 by
  // default); packages name unit 51 themselves.
  Model& saveAll(bool compact = false, int periods = 20, int steps = 100) {
    std::string oc = "HEAD SAVE UNIT 50\n" + std::string(compact ? "COMPACT BUDGET AUX\n" : "");
    for (int p = 1; p <= periods; ++p)
      for (int s = 1; s <= steps; ++s)
        oc += "PERIOD " + std::to_string(p) + " STEP " + std::to_string(s) + "\nSAVE HEAD\nSAVE BUDGET\nPRINT BUDGET\n";
    entry("DATA(BINARY) 50 heads.bin REPLACE").entry("DATA(BINARY) 51 flows.bin REPLACE");
    return package("OC", oc);
  }

  // Runs the model and returns the exit status; `screen` gets what the program wrote to the screen.
  int run(const std::string& program = "simulator") {
    writeNames();
    return command("model.nam", program);
  }
  void writeNames() { file("model.nam", "LIST 10 model.lst\n" + names); }
  // The same with a command line of one's own, and with what the user types when asked.
  int command(const std::string& arguments, const std::string& program = "simulator", const std::string& typed = "") {
    realBytes = program == "simulator-r4" ? 4 : 8;
    file("typed.txt", typed);
    const std::string line = "cd '" + folder.string() + "' && '" + BUILD_DIR + "/" + program + "' " + arguments +
                             " > screen.txt 2>&1 < typed.txt";
    const int status = std::system(line.c_str());
    screen = read("screen.txt");
    return status == -1 ? -1 : (status & 0x7f) ? 128 + (status & 0x7f) : status >> 8;
  }

  std::string read(const std::string& name) const { return fileText(folder / name); }
  std::string listing() const { return read("model.lst"); }
  bool lists(const std::string& text) const { return listing().find(text) != std::string::npos; }

  // Heads of the whole grid at the end of each time step that saved them.
  std::vector<Saved> headRecords(const std::string& name = "heads.bin") const {
    return readHeads((folder / name).string(), realBytes);
  }
  std::vector<double> heads() const { return headRecords().back().values; }  // of the last step

  std::vector<Saved> flowRecords(const std::string& name = "flows.bin") const {
    return readFlows((folder / name).string(), realBytes);
  }
  // Total of a term over all cells in the last step that saved it.
  double total(const std::string& text) const {
    double sum = 0;
    for (const Saved& s : flowRecords())
      if (s.text == text) { sum = 0; for (double v : s.values) sum += v; }
    return sum;
  }

  // The water balance of every cell, rebuilt from the saved flows alone: what comes through the six faces, from storage and
  // from all packages adds up to 0. Returns the largest imbalance of any cell in any step, relative to the largest flow of
  // that step. Constant-head cells take part with their own term.
  double worstBalance(const std::string& name = "flows.bin") const {
    struct Step { std::vector<double> sum; double largest = 0; };
    std::map<std::pair<int, int>, Step> steps;
    for (const Saved& s : flowRecords(name)) {
      Step& step = steps[{s.period, s.step}];
      step.sum.resize(s.values.size());
      const int next = s.text == "FLOW RIGHT FACE" ? 1 : s.text == "FLOW FRONT FACE" ? s.columns
                     : s.text == "FLOW LOWER FACE" ? s.columns * s.rows : 0;
      for (std::size_t n = 0; n < s.values.size(); ++n) {
        const double q = s.values[n];
        step.largest = std::max(step.largest, std::abs(q));
        if (next == 0) { step.sum[n] += q; continue; }
        step.sum[n] -= q;
        if (q != 0) step.sum.at(n + static_cast<std::size_t>(next)) += q;
      }
    }
    double worst = steps.empty() ? INFINITY : 0;  // nothing saved is no balance
    for (const auto& [when, step] : steps)
      for (double q : step.sum) worst = std::max(worst, std::abs(q) / (step.largest > 0 ? step.largest : 1));
    return worst;
  }

  std::string screen;
  std::filesystem::path folder;

 private:
  static std::string lower(std::string s) {
    for (char& c : s) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    return s;
  }
  std::string names;
  int nextUnit = 11, realBytes = 8;
};
