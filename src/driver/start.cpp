#include "driver/start.h"

#include <filesystem>
#include <optional>

#include "driver/run.h"
#include "driver/runstamps.h"
#include "util/words.h"

namespace {

bool exists(const std::string& path) {
  std::error_code ignored;
  return std::filesystem::exists(path, ignored) && !std::filesystem::is_directory(path, ignored);
}

std::string trimmed(const std::string& line) {
  const auto first = line.find_first_not_of(" \t\r");
  return first == std::string::npos ? "" : line.substr(first, line.find_last_not_of(" \t\r") - first + 1);
}

void normalTermination(Units& units) { units.write(0, "(1X,'Normal termination of AQUILEX-2000')"_f); }

// A name without a file is reported, and the batch goes on.
void runBatch(Units& units) {
  units.open(Units::BATCHLIST, "aquilex.bf", Form::Formatted, Status::Old, Action::Read);
  units.open(Units::BATCHREPORT, "aqlbatch.rpt", Form::Formatted, Status::Unknown, Action::ReadWrite);
  units.writeFree(Units::BATCHREPORT, " Runs: AQUILEX MODEL BATCH-MODE REPORT");
  std::string missing;
  std::string line;
  while (units.tryReadLine(Units::BATCHLIST, line, 0) == Outcome::Read) {
    const std::string name = trimmed(line);
    if (name.empty()) continue;
    units.write(Units::BATCHREPORT, "(/,1X,A)"_f, name);
    if (exists(name)) {
      simulate(name, units);
    } else {
      units.writeFree(Units::BATCHREPORT, " Specified name file does not exist.");
      units.writeFree(Units::BATCHREPORT, " Processing will continue with the next name file in aquilex.bf.");
      missing += ' ' + name;
    }
  }
  units.close(Units::BATCHLIST);
  units.close(Units::BATCHREPORT);
  if (missing.empty()) return normalTermination(units);
  units.write(0, "(/,1X,'Name files in aquilex.bf that do not exist:',A)"_f, missing);
  USTOP();
}

// Nothing when the keyboard is closed: a script that left out the name.
std::optional<std::string> askForName(Units& units) {
  units.writeFree(0, " Enter the name of the NAME FILE: ");
  std::string answer;
  if (units.tryReadLine(0, answer, 0) != Outcome::Read) return std::nullopt;
  return Words(answer, 0, 0, units).word();
}

void runOne(std::string name, Units& units) {
  if (trimmed(name).empty()) {
    const std::optional<std::string> answer = askForName(units);
    if (!answer) USTOP("There is no answer: give the name file as an argument.");
    if (answer->empty()) return normalTermination(units);
    name = *answer;
  }
  if (!exists(name)) {
    const std::string longer = trimmed(name) + ".nam";
    if (!exists(longer)) {
      units.write(0, "(1X,'Can''t find name file ',A,' or ',A)"_f, name, longer);
      USTOP();
    }
    name = longer;
  }

  simulate(name, units);
  UERRCHECK(units);
  if (units.ERRFLAG < 0) return errorFileReport(units);  // only warnings: the results are there
  UERRFILEDEL(units);
  normalTermination(units);
}

}  // namespace

void runNameFiles(const std::string& argument, Units& units) {
  std::error_code ignored;
  std::filesystem::remove(Units::ERRORFILE, ignored);  // of a run that is over
  units.write(0, "(/,34X,'AQUILEX-2000',/,4X,A,/,29X,'Version ',A,/)"_f, TITLE, VERSION);
  exists("aquilex.bf") ? runBatch(units) : runOne(argument, units);
}
