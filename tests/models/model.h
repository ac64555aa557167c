#pragma once
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

// A small model for a test: its files are written to a folder of its own, a program runs it as a user would, and what came
// out can be asked for.
//
//   Model m("two-columns");
//   m.package("DIS", "...").package("BAS6", "...").package("LPF", "...").package("PCG", "...").saveAll();
//   ASSERT_EQ(m.run(), 0) << m.screen << m.listing();
//   EXPECT_NEAR(m.heads().at(3), 12.5, 1e-9);
//   EXPECT_LT(m.worstBalance(), 1e-6);

// One saved array of heads, or one term of a cell-by-cell file spread over all cells.
struct Saved {
  int step, period;
  std::string text;       // without leading and trailing blanks
  double periodTime = 0, totalTime = 0;
  int columns, rows, layers;
  std::vector<double> values;
  // compact lists only, entry by entry: cell from 1, value, auxiliary values
  struct Entry { int cell; double value; std::vector<double> aux; };
  std::vector<Entry> entries;
  std::vector<std::string> auxNames;
  int method = 0;         // 0 full array
};

// Binary files of either program, value by value.
class BinaryReader {
 public:
  BinaryReader(const std::string& path, int realBytes) : in(path, std::ios::binary), width(realBytes) {
    if (!in) throw std::runtime_error("cannot open " + path);
  }
  bool more() { return in.peek() != std::char_traits<char>::eof(); }
  int integer() { std::int32_t v; get(&v, 4); return v; }
  double real() {
    if (width == 8) { double v; get(&v, 8); return v; }
    float v; get(&v, 4); return v;
  }
  std::string text() {
    char c[16]; get(c, 16);
    std::string s(c, 16);
    const auto first = s.find_first_not_of(' ');
    return first == std::string::npos ? "" : s.substr(first, s.find_last_not_of(' ') - first + 1);
  }

 private:
  void get(void* to, int n) { if (!in.read(static_cast<char*>(to), n)) throw std::runtime_error("binary file ends early"); }
  std::ifstream in;
  int width;
};

// The terms of a cell-by-cell file.
inline std::vector<Saved> readFlows(const std::string& path, int realBytes) {
  std::vector<Saved> all;
  BinaryReader in(path, realBytes);
  while (in.more()) {
    Saved s;
    s.step = in.integer(), s.period = in.integer();
    s.text = in.text();
    s.columns = in.integer(), s.rows = in.integer(), s.layers = in.integer();
    const bool compact = s.layers < 0;
    s.layers = std::abs(s.layers);
    const int plane = s.columns * s.rows, cells = plane * s.layers;
    s.values.assign(static_cast<std::size_t>(cells), 0);
    if (compact) {
      s.method = in.integer();
      in.real(), s.periodTime = in.real(), s.totalTime = in.real();
    }
    if (s.method <= 1) for (double& v : s.values) v = in.real();
    if (s.method == 2 || s.method == 5) {
      const int more = s.method == 5 ? in.integer() - 1 : 0;
      for (int a = 0; a < more; ++a) s.auxNames.push_back(in.text());
      const int count = in.integer();
      for (int n = 0; n < count; ++n) {
        Saved::Entry e{in.integer(), in.real(), {}};
        for (int a = 0; a < more; ++a) e.aux.push_back(in.real());
        s.values.at(static_cast<std::size_t>(e.cell) - 1) += e.value;
        s.entries.push_back(e);
      }
    }
    if (s.method == 3) {
      std::vector<int> layer;
      for (int n = 0; n < plane; ++n) layer.push_back(in.integer());
      for (int n = 0; n < plane; ++n) {
        const double v = in.real();
        if (layer[static_cast<std::size_t>(n)] > 0)
          s.values.at(static_cast<std::size_t>((layer[static_cast<std::size_t>(n)] - 1) * plane + n)) = v;
      }
    }
    if (s.method == 4) for (int n = 0; n < plane; ++n) s.values[static_cast<std::size_t>(n)] = in.real();
    all.push_back(s);
  }
  return all;
}

class Model {
 public:
  explicit Model(const std::string& name) : folder(std::filesystem::path(BUILD_DIR) / "models" / name) {
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
  }

  // A copy of the files of examples/NAME, to be run with `command`.
  static Model example(const std::string& name) {
    Model m(name);
    std::filesystem::copy(SOURCE_DIR "/examples/" + name, m.folder, std::filesystem::copy_options::recursive);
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
    file("model.nam", "LIST 10 model.lst\n" + names);
    return command("model.nam", program);
  }
  // The same with a command line of one's own, and with what the user types when asked.
  int command(const std::string& arguments, const std::string& program = "simulator", const std::string& typed = "") {
    realBytes = program == "simulator-r4" ? 4 : 8;
    file("typed.txt", typed);
    const std::string line = "cd '" + folder.string() + "' && '" BUILD_DIR "/" + program + "' " + arguments +
                             " > screen.txt 2>&1 < typed.txt";
    const int status = std::system(line.c_str());
    screen = read("screen.txt");
    return status == -1 ? -1 : (status & 0x7f) ? 128 + (status & 0x7f) : status >> 8;
  }

  std::string read(const std::string& name) const {
    std::ifstream in(folder / name, std::ios::binary);
    std::stringstream s;
    s << in.rdbuf();
    return s.str();
  }
  std::string listing() const { return read("model.lst"); }
  bool lists(const std::string& text) const { return listing().find(text) != std::string::npos; }

  // Heads of the whole grid at the end of each time step that saved them.
  std::vector<Saved> headRecords(const std::string& name = "heads.bin") const {
    std::vector<Saved> all;
    BinaryReader in((folder / name).string(), realBytes);
    while (in.more()) {
      Saved s;
      s.step = in.integer(), s.period = in.integer();
      s.periodTime = in.real(), s.totalTime = in.real();
      s.text = in.text();
      s.columns = in.integer(), s.rows = in.integer();
      const int layer = in.integer();
      s.layers = 1;
      for (int n = 0; n < s.columns * s.rows; ++n) s.values.push_back(in.real());
      if (layer > 1 && !all.empty() && all.back().step == s.step && all.back().period == s.period) {
        all.back().layers = layer;
        all.back().values.insert(all.back().values.end(), s.values.begin(), s.values.end());
      } else {
        all.push_back(s);
      }
    }
    return all;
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
