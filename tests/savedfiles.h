#pragma once
#include <cmath>
#include <cstdint>
#include <fstream>
#include <stdexcept>
#include <string>
#include <vector>

// The binary files that a run saves, as a program reads them that knows nothing of this one.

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

// Heads of the whole grid, or drawdowns, at the end of each time step that saved them.
inline std::vector<Saved> readHeads(const std::string& path, int realBytes) {
  std::vector<Saved> all;
  BinaryReader in(path, realBytes);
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
