#include <filesystem>
#include <map>
#include <regex>

#include "driver/phases.h"
#include "files.h"

// A run that estimates parameters simulates its model again and again. Each time it must be as if it were the first: all that
// is written then is compared with what a run writes that has a single pass.

namespace fs = std::filesystem;

namespace {

using Written = std::map<std::string, std::string>;  // by path

// The listing of the pass, from the first heading that doesn't speak of the run, without what a run says only once.
std::string ofPass(const std::string& listing) {
  static const std::regex once(
      "\n *[0-9]+ PARAMETERS? (HAS|HAVE) BEEN DEFINED IN ALL PACKAGES\\.\n.*\n"
      "|\n AVERAGE SEED(.*\n){6}"                   // SIP's weights
      "|\n *[0-9]+ UPPER PART EQS\\..*\n");        // DE4's order of equations
  std::string pass = listing.substr(listing.find("BAS6 -- BASIC PACKAGE"));
  // Paths are shown in the first pass only.
  const std::size_t paths = pass.find("\n\n       ENTERING PARTICLE TRACKING ROUTINE"),
                    end = pass.find("\n DATA AT HEAD LOCATIONS");
  if (paths < end) pass.erase(paths, end - paths);
  return std::regex_replace(pass, once, "");
}

struct Deck {
  fs::path example, folder, names;

  // Copies an example, with a listing of the pass beside that of the run.
  Deck(const fs::path& example, const std::string& name) : example(example), folder(fs::path(BUILD_DIR) / "test-files" / name) {
    fs::remove_all(folder);
    fs::copy(example, folder, fs::copy_options::recursive);
    for (const fs::directory_entry& file : fs::directory_iterator(folder))
      if (file.path().extension() == ".nam") names = file.path();
    std::istringstream in(fileText(names.string()));
    std::ofstream out(names);
    out << "GLOBAL 901 run.lst\nLIST 902 pass.lst\n";
    for (std::string line; std::getline(in, line);)
      if (!line.starts_with("LIST")) out << line << "\n";
  }

  // Runs the model so many times in one run. `start` sets parameter values before any file is read, `between` does so
  // before the second pass.
  template <class Start, class Between>
  Written run(int passes, Start start, Between between) {
    const fs::path home = fs::current_path();
    fs::current_path(folder);
    std::string transport;       // its listing, which holds all passes
    std::size_t lastPass = 0;    // where the last one begins
    {
      Units units;
      units.open(Units::NAMEUNIT, names.filename().string(), Form::Formatted, Status::Old, Action::Read);
      Run r(units);
      start(r.parameters);
      define(r);
      r.severalPasses = true;
      for (int ITERP = 1; ITERP <= passes; ++ITERP) {
        if (ITERP == 2) between(r.parameters);
        if (ITERP > 1) SGLO1BAS6REWIND(r.names, {.iteration = ITERP, .pass = ITERP}, r.parameters, units);
        if (units.IOUTQSL > 0) {
          units.flush(units.IOUTQSL);
          transport = units.path(units.IOUTQSL);
          lastPass = fs::file_size(transport);
        }
        runPass(r, ITERP);
      }
      units.closeAll();
    }
    fs::current_path(home);
    Written files;
    for (const fs::directory_entry& file : fs::directory_iterator(folder)) {
      const std::string name = file.path().filename().string();
      if (name.ends_with("._b")) continue;  // it has the parameters of all passes
      const std::string text = fileText(file.path());
      if (name != "run.lst") files[name] = name == "pass.lst" ? ofPass(text) : name == transport ? text.substr(lastPass) : text;
    }
    return files;
  }
};

void keep(Parameters&) {}

std::vector<fs::path> examples() {
  std::vector<fs::path> all;
  for (const fs::directory_entry& e : fs::directory_iterator(fs::path(SOURCE_DIR) / "examples"))
    if (e.is_directory()) all.push_back(e.path());
  return all;
}

// From the line of the first difference on.
std::string rest(const std::string& text, const std::string& other) {
  const auto at = std::ranges::mismatch(text, other).in1 - text.begin();
  return text.substr(text.rfind('\n', static_cast<std::size_t>(at)) + 1, 200);
}

void expectSame(const Written& a, const Written& b, const fs::path& example) {
  for (const auto& [name, text] : a)
    EXPECT_TRUE(b.at(name) == text) << example.filename() << ": " << name << "\n--- first\n" << rest(text, b.at(name))
                                    << "\n--- second\n" << rest(b.at(name), text);
}

}  // namespace

TEST(Passes, TheSecondIsLikeTheFirst) {
  for (const fs::path& example : examples()) {
    const Written once = Deck(example, "once").run(1, keep, keep);
    expectSame(once, Deck(example, "twice").run(2, keep, keep), example);
  }
}

// Files for other programs begin anew, too.
TEST(Passes, HandFlowsOverOnlyOnce) {
  const fs::path example = fs::path(SOURCE_DIR) / "examples/freshet";  // with channels and hydrographs
  const auto deck = [&](const std::string& name) {
    Deck d(example, name);
    std::ofstream(d.folder / "link.lmt") << "#\n";
    std::ofstream(d.names, std::ios::app) << "LMT6 903 link.lmt\n";
    return d;
  };
  const Written once = deck("handed-once").run(1, keep, keep);
  EXPECT_GT(once.at("link.FTL").size(), 1000u);
  expectSame(once, deck("handed-twice").run(2, keep, keep), example);
}

// A package whose parameters have no sensitivities yet would seem to depend on nothing.
TEST(Passes, StopWithATypeOfParameterThatNobodyDifferentiates) {
  Deck d(fs::path(SOURCE_DIR) / "examples/bog", "unknown-type");
  const fs::path home = fs::current_path();
  fs::current_path(d.folder);
  Units units;
  units.open(Units::NAMEUNIT, d.names.filename().string(), Form::Formatted, Status::Old, Action::Read);
  ::Run r(units);
  define(r);
  runPass(r, 1);
  r.parameters.table[0].PARTYP = "NEW";
  testing::internal::CaptureStdout();
  EXPECT_THROW(solveSensitivities(r), Stop);
  testing::internal::GetCapturedStdout();
  fs::current_path(home);
}

// Values that change between two passes give what a run gives that starts with them.
TEST(Passes, TakeNewParameterValues) {
  int tried = 0;
  for (const fs::path& example : examples()) {
    if (fs::exists(example / (example.filename().string() + ".sen"))) continue;  // values come from there
    std::vector<std::pair<std::string, Real>> values;
    Deck(example, "values").run(2, keep, [&](Parameters& parameters) {
      for (const Parameters::Parameter& p : parameters.table) values.emplace_back(p.PARNAM, p.B * 0.9);
    });
    if (values.empty()) continue;
    ++tried;
    const Written from = Deck(example, "from").run(1, [&](Parameters& parameters) {
      for (const auto& [name, B] : values) {
        Parameters::Parameter& p = parameters.table.emplace_back();
        p.PARNAM = name, p.B = B;
      }
    }, keep);
    const Written changed = Deck(example, "changed").run(2, keep, [&](Parameters& parameters) {
      for (const auto& [name, B] : values) parameters.find(name)->B = B;
    });
    expectSame(from, changed, example);
  }
  EXPECT_GE(tried, 2);
}
