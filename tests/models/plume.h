#pragma once
#include "models/programs.h"

// Whole models with solute transport.

// Concentrations as CNCB has them: a record for each layer of the subgrid. With double porosity those of the immobile
// water stand between them, under a label of their own.
struct Concentrations {
  int step, period, columns, rows, layer;
  double moveTime, stepTime;
  std::vector<double> values;
};
inline std::vector<Concentrations> readConcentrations(const std::filesystem::path& path, int realBytes = 8,
                                                      const std::string& label = "CONCENTRATIONS") {
  std::vector<Concentrations> all;
  BinaryReader in(path.string(), realBytes);
  while (in.more()) {
    Concentrations c;
    c.step = in.integer(), c.period = in.integer();
    c.moveTime = in.real(), c.stepTime = in.real();
    const std::string text = in.text();
    c.columns = in.integer(), c.rows = in.integer(), c.layer = in.integer();
    for (int n = 0; n < c.columns * c.rows; ++n) c.values.push_back(in.real());
    if (text == label) all.push_back(c);
  }
  return all;
}

// The main input, record by record, with what most models want. A test changes what it is about.
struct MainInput {
  std::string method = "MOC";
  std::string subgrid{};                      // layers, rows, columns: first and last
  std::string reactions = "1 0 0";            // no dispersion, decay, diffusion
  std::string particles = "0 4", pattern{};   // the pattern when it isn't a standard one
  std::string moves = "0.45 0.05 1";
  std::string solver = "0.5 2 1 1E-9 200";    // MOCIMP, MOCWTI
  std::string weights = "0 0 0 0";            // MOCWT, MOCWTI: REMCRIT GENCRIT IRAND ISRCFIX
  std::string reports = "0 0 0 0 0 0 0";
  std::string inactive = "-1";
  std::string concentrations = "CONSTANT 0";  // all layers
  std::string boundary{};                     // C'
  std::string zones = "0";
  std::string strong = "CONSTANT 0";          // all layers; MOC, MOCIMP
  std::string dispersivities{};
  std::string retardation = "CONSTANT 1";
  std::string porosity = "CONSTANT 0.25";     // all layers

  std::string text() const {
    const bool weighted = method.starts_with("MOCWT"), implicit = method == "MOCIMP" || method == "MOCWTI";
    std::string t = "a test\nof solute transport\n";
    for (const std::string& record :
         {subgrid, reactions, particles, pattern, moves, implicit ? solver : "", weighted ? weights : "", reports,
          inactive, concentrations, boundary, zones, weighted ? "" : strong, dispersivities, retardation, porosity})
      if (!record.empty()) t += record + "\n";
    return t;
  }
};

// Adds solute transport to a model, and after a run tells of it.
struct Plume {
  Model& m;
  std::string names = "CLST 70 plume.lst\nCNCB 71 plume.cnc\n";

  Plume(Model& m, const MainInput& input) : m(m) {
    m.file("main.txt", input.text());
    names += input.method + " 72 main.txt\n";
  }
  Plume& file(const std::string& type, const std::string& text) {
    m.file("plume." + type, text);
    names += type + " " + std::to_string(next++) + " plume." + type + "\n";
    return *this;
  }
  Plume& entry(const std::string& line) { names += line + "\n"; return *this; }
  int run(const std::string& program = "simulator") {
    m.package("QSL", names);
    realBytes = program == "simulator-r4" ? 4 : 8;
    return m.run(program);
  }

  std::string listing() const { return m.read("plume.lst"); }
  std::vector<Concentrations> records() const { return readConcentrations(m.folder / "plume.cnc", realBytes); }
  // Of the whole subgrid at the end of the run.
  std::vector<double> last() const {
    std::vector<double> all;
    const std::vector<Concentrations> layers = records();
    for (const Concentrations& c : layers)
      if (c.step == layers.back().step && c.period == layers.back().period && c.moveTime == layers.back().moveTime)
        all.insert(all.end(), c.values.begin(), c.values.end());
    return all;
  }
  // The numbers that the last budget shows behind a label: once for what comes in, and once for what goes out.
  std::vector<double> budget(const std::string& label) const {
    const std::string text = listing();
    std::vector<double> numbers;
    for (std::size_t at = text.rfind("CHEMICAL MASS IN STORAGE"); (at = text.find(label, at)) != text.npos;) {
      at += label.size();
      numbers.push_back(std::stod(text.substr(text.find('=', at) + 1)));
    }
    return numbers;
  }

 private:
  int next = 73, realBytes = 8;
};
