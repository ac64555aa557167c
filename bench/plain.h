#pragma once
#include <algorithm>
#include <cstdio>
#include <string>

// The input files of a large model: a plain that falls from the hills in the west to the sea in the east. It has every
// boundary package. Recharge and evapotranspiration are everywhere; the packages with lists take turns, row by row, so
// that each list is a tenth as long as a layer has cells. Arrays vary from cell to cell and are written as text.
class Plain {
 public:
  Plain(int columns, int rows, int layers) : columns(columns), rows(rows), layers(layers) {}
  int columns, rows, layers;
  bool bcf = false;        // BCF6 in place of LPF
  int convertible = 1;     // so many layers can have a water table, from the top on
  bool boundaries = true;  // without them canals take their place: constant heads in one row out of ten
  bool print = false;      // all arrays and lists in the listing
  bool saveFlows = true;   // in every time step, as heads are
  bool compact = true;     // flows of lists as lists
  std::string solver = "PCG", settings = "100 30 1\n0.001 1. 0.98 2 0 1 1.\n";
  int steps = 3;           // months, after a steady state

  void write();  // into the working folder; the name file is plain.nam

 private:
  // Properties; layers, rows and columns count from 1.
  static double uneven(int k, int i, int j) {  // between 0 and 1
    const unsigned n = 83492791u * k ^ 73856093u * i ^ 19349663u * j;
    return (n * 2654435761u >> 8) / 16777216.0;
  }
  double land(int i, int j) const { return 52 - 50.0 * j / columns + uneven(0, i, j); }
  double bottom(int k, int i, int j) const { return k == 0 ? land(i, j) : land(i, j) - 20 * k - uneven(k, i, j); }
  double thickness(int k, int i, int j) const { return bottom(k - 1, i, j) - bottom(k, i, j); }
  double HK(int k, int i, int j) const { return 5 + 20 * uneven(k, j, i); }
  double VK(int k, int i, int j) const { return HK(k, i, j) / 10; }
  double SS(int k, int i, int j) const { return 1e-5 * (1 + uneven(k, i, j)); }
  double SY(int k, int i, int j) const { return 0.1 * (1 + uneven(k, i, j)); }
  bool isSea(int k, int j) const { return k == 1 && j > columns - columns / 10; }
  bool isCanal(int k, int i) const { return !boundaries && k == 1 && i % 10 == 3; }

  // Forms of input. `put` writes to the file at work.
  std::FILE *names = nullptr, *in = nullptr;
  int unit = 10;
  void begin(const char* type) {
    const std::string name = std::string("plain.") + type;
    std::fprintf(names, "%s %d %s\n", type, ++unit, name.c_str());
    if (in) std::fclose(in);
    in = std::fopen(name.c_str(), "w");
  }
  template <class... Values>
  void put(const char* format, Values... values) { std::fprintf(in, format, values...); }

  template <class Value>
  void array(const char* format, Value value) {
    put("INTERNAL 1 (FREE) %d\n", print ? 0 : -1);
    for (int i = 1; i <= rows; ++i)
      for (int j = 1; j <= columns; ++j) {
        put(format, value(i, j));
        if (j % 20 == 0 || j == columns) put("\n");
      }
  }
  template <class Value>
  void byLayer(Value value) {
    for (int k = 1; k <= layers; ++k) put(" %d", value(k));
    put("\n");
  }
  // The rows whose number ends with `turn`.
  template <class Entry>
  void list(int turn, Entry entry) {
    for (int i = turn; i <= rows; i += 10)
      for (int j = 1; j <= columns; ++j) entry(i, j);
  }
  const char* NOPRINT() const { return print ? "" : " NOPRINT"; }
  int entries(int turn) const { return (rows + 10 - turn) / 10 * columns; }

  void writeGrid();
  void writeBasics();
  void writeLPF();
  void writeBCF();
  void writeLists();
  void writeMaps();
};

inline void Plain::write() {
  names = std::fopen("plain.nam", "w");
  std::fputs("LIST 10 plain.lst\nDATA(BINARY) 50 plain.hds REPLACE\nDATA(BINARY) 51 plain.flows REPLACE\n", names);
  writeGrid();
  writeBasics();
  bcf ? writeBCF() : writeLPF();
  if (boundaries) writeLists(), writeMaps();
  std::fclose(in);
  std::fclose(names);
}

inline void Plain::writeGrid() {
  begin("DIS");
  put("%d %d %d 2 4 2\n", layers, rows, columns);
  byLayer([](int) { return 0; });
  put("CONSTANT 25.\nCONSTANT 25.\n");
  for (int k = 0; k <= layers; ++k) array(" %.2f", [&](int i, int j) { return bottom(k, i, j); });
  put("1. 1 1. SS\n%d %d 1. TR\n", 30 * steps, steps);
}

inline void Plain::writeBasics() {
  begin("BAS6");
  put("# A plain between hills and sea\nFREE\n");
  for (int k = 1; k <= layers; ++k)
    array(" %d", [&](int i, int j) { return isSea(k, j) || isCanal(k, i) ? -1 : i + j > columns / 20; });
  put("-999.\n");
  for (int k = 1; k <= layers; ++k) array(" %.2f", [&](int i, int j) { return isSea(k, j) ? 8 : land(i, j) - 2; });

  begin("OC");
  put("HEAD SAVE UNIT 50\n%s", compact ? "COMPACT BUDGET\n" : "");
  for (int n = 0; n <= steps; ++n) {
    put("PERIOD %d STEP %d\nSAVE HEAD\nPRINT BUDGET\n", n == 0 ? 1 : 2, std::max(n, 1));
    if (saveFlows) put("SAVE BUDGET\n");
  }
  begin(solver.c_str());
  std::fputs(settings.c_str(), in);
}

inline void Plain::writeLPF() {
  begin("LPF");
  put("51 -888. 0\n");
  byLayer([&](int k) { return k <= convertible; });  // LAYTYP
  byLayer([](int) { return 0; });                    // LAYAVG
  byLayer([](int) { return 1; });                    // CHANI
  byLayer([](int) { return 0; });                    // LAYVKA
  byLayer([](int) { return 0; });                    // LAYWET
  for (int k = 1; k <= layers; ++k) {
    array(" %.3f", [&](int i, int j) { return HK(k, i, j); });
    array(" %.4f", [&](int i, int j) { return VK(k, i, j); });
    array(" %.3e", [&](int i, int j) { return SS(k, i, j); });
    if (k <= convertible) array(" %.4f", [&](int i, int j) { return SY(k, i, j); });
  }
}

inline void Plain::writeBCF() {
  begin("BCF6");
  put("51 -888. 0 1. 1 0\n");
  byLayer([&](int k) { return k <= convertible ? 3 : 0; });
  put("CONSTANT 1.\n");
  for (int k = 1; k <= layers; ++k) {
    const auto resistance = [&](int k, int i, int j) { return thickness(k, i, j) / 2 / VK(k, i, j); };
    array(" %.3e", [&](int i, int j) { return SS(k, i, j) * thickness(k, i, j); });
    array(" %.3f", [&](int i, int j) { return HK(k, i, j) * (k <= convertible ? 1 : thickness(k, i, j)); });
    if (k < layers) array(" %.3e", [&](int i, int j) { return 1 / (resistance(k, i, j) + resistance(k + 1, i, j)); });
    if (k <= convertible) array(" %.4f", [&](int i, int j) { return SY(k, i, j); });
  }
}

inline void Plain::writeLists() {
  const auto every = [&](const char* type, int turn, auto entry) {  // the same list in both periods
    begin(type);
    put("%d 51%s\n%d\n", entries(turn), NOPRINT(), entries(turn));
    list(turn, entry);
    put("-1\n");
  };
  every("WEL", 1, [&](int i, int j) { put("%d %d %d %.2f\n", layers, i, j, -1 - uneven(1, i, j)); });
  every("DRN", 2, [&](int i, int j) { put("1 %d %d %.2f 5.\n", i, j, land(i, j) - 2); });
  every("RIV", 3, [&](int i, int j) { put("1 %d %d %.2f 5. %.2f\n", i, j, land(i, j) - 1, land(i, j) - 3); });
  every("GHB", 4, [&](int i, int j) { put("%d %d %d %.2f 0.5\n", layers, i, j, land(i, j) - 1.5); });

  begin("DRT");
  put("%d 51 0 0 RETURNFLOW%s\n%d\n", entries(5), NOPRINT(), entries(5));
  list(5, [&](int i, int j) { put("1 %d %d %.2f 5. %d %d %d 0.5\n", i, j, land(i, j) - 2, layers, i, j); });
  put("-1\n");

  begin("STR");  // a stream along each row
  const int reaches = entries(6);
  put("%10d%10d%10d%10d%10d%10d%10d%10d\n%10d%10d%10d\n", reaches, reaches / columns, 0, 0, 0, 0, 51, 0, reaches, 1, 1);
  list(6, [&](int i, int j) {
    put("%5d%5d%5d%5d%5d%15.1f%10.2f%10.2f%10.2f%10.2f\n", 1, i, j, i / 10 + 1, j, j == 1 ? 50000. : 0., land(i, j), 5.,
        land(i, j) - 2, land(i, j) - 1);
  });
  put("%10d%10d%10d\n", -1, 1, 1);

  begin("FHB");
  put("3 %d 0 1 51 0 0\n%d 1. 0\n0. 10. 1000.\n%d 1. 0\n", entries(7), unit, unit);
  list(7, [&](int i, int j) { put("%d %d %d 0 1. %.2f 2.\n", layers, i, j, 1 + uneven(1, i, j)); });

  begin("HFB6");
  put("0 0 %d%s\n", entries(8), NOPRINT());
  list(8, [&](int i, int j) { put("1 %d %d %d %d %.4f\n", i, j, i - 1, j, 0.01 * uneven(1, i, j)); });

  begin("CHD");  // the tide
  const int sea = rows * (columns / 10);
  put("%d%s\n%d\n", sea, NOPRINT(), sea);
  for (int period = 1; period <= 2; ++period) {
    if (period == 2) put("%d\n", sea);
    for (int i = 1; i <= rows; ++i)
      for (int j = columns - columns / 10 + 1; j <= columns; ++j) put("1 %d %d 8. %d.\n", i, j, 7 + period);
  }
}

inline void Plain::writeMaps() {
  begin("RCH");
  put("3 51\n0\n");
  array(" %.3e", [&](int i, int j) { return 0.001 * uneven(1, i, j); });
  put("0\n");
  array(" %.3e", [&](int i, int j) { return 0.002 * uneven(2, i, j); });

  begin("EVT");
  put("3 51\n0 0 0\n");
  array(" %.2f", [&](int i, int j) { return land(i, j); });
  array(" %.3e", [&](int i, int j) { return 0.001 * uneven(3, i, j); });
  array(" %.2f", [&](int i, int j) { return 1 + 2 * uneven(4, i, j); });
  put("-1 -1 -1\n");

  begin("ETS");
  put("1 51 0 2\n0 0 0 0 0\n");
  array(" %.2f", [&](int i, int j) { return land(i, j) - 0.5; });
  array(" %.3e", [&](int i, int j) { return 0.001 * uneven(5, i, j); });
  put("CONSTANT 2.\nCONSTANT 0.5\nCONSTANT 0.7\n-1 -1 -1 -1 -1\n");

  begin("RES");  // in the rows that end with 9
  put("%10d%10d%10d%10d%10d\n", 1, 51, 1, 0, 0);
  array(" %d", [](int i, int) { return i % 10 == 9; });
  array(" %.2f", [&](int i, int j) { return land(i, j); });
  put("CONSTANT 0.002\nCONSTANT 1.\n%10.1f%10.1f\n%10.1f%10.1f\n", 20., 20., 20., 30.);
}
