#include "driver/start.h"

#include <sys/stat.h>

#include <cstdio>
#include <filesystem>
#include <optional>
#include <set>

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

// Whether standard output and standard error lead to one place, such as a terminal: there nothing is said twice.
bool showTogether() {
  struct stat out, err;
  return fstat(1, &out) == 0 && fstat(2, &err) == 0 && out.st_dev == err.st_dev && out.st_ino == err.st_ino;
}

// The models of a batch have nothing to do with each other: one that stops, or isn't found, is reported, and the next follows.
bool runInBatch(const std::string& name, Units& units) {
  try {
    simulate(name, units);
    return true;
  } catch (const Stop& stop) {
    tellWhyStopped(stop, units);
  } catch (const std::exception& fault) {
    tellWhyStopped(Stop(fault.what()), units);
  }
  units.abandonRun();
  return false;
}

void runBatch(Units& units) {
  units.open(Units::BATCHLIST, "aquilex.bf", Form::Formatted, Status::Old, Action::Read);
  units.open(Units::BATCHREPORT, "aqlbatch.rpt", Form::Formatted, Status::Unknown, Action::ReadWrite);
  units.writeFree(Units::BATCHREPORT, " Runs: AQUILEX MODEL BATCH-MODE REPORT");
  std::string missing, stopped;
  std::string line;
  while (units.tryReadLine(Units::BATCHLIST, line, 0) == Outcome::Read) {
    const std::string name = trimmed(line);
    if (name.empty()) continue;
    units.write(Units::BATCHREPORT, "(/,1X,A)"_f, name);
    if (exists(name)) {
      if (!runInBatch(name, units)) stopped += ' ' + name;
    } else {
      units.writeFree(Units::BATCHREPORT, " Specified name file does not exist.");
      units.writeFree(Units::BATCHREPORT, " Processing will continue with the next name file in aquilex.bf.");
      missing += ' ' + name;
    }
  }
  units.close(Units::BATCHLIST);
  units.close(Units::BATCHREPORT);
  std::string faults;
  if (!missing.empty()) faults = "Name files in aquilex.bf that do not exist:" + missing;
  if (!stopped.empty()) faults += (missing.empty() ? "" : "\n ") + ("Models of aquilex.bf that have stopped:" + stopped);
  if (!faults.empty()) USTOP(faults);
  normalTermination(units);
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

void tellWhyStopped(const Stop& stop, Units& units) {
  const int listing = units.listing();
  const std::string where = units.lastRead();
  std::string told = stop.reason;
  if (told.empty() && (stop.message.empty() || !where.empty())) told = units.lastWords();  // before the screen says more
  units.endProgress();
  if (!stop.message.empty()) units.write(0, "(1X,A)"_f, stop.message);
  if (!showTogether() && !stop.message.empty()) told = ' ' + stop.message + '\n' + told;
  if (!showTogether() && told.empty()) told = units.lastShown();
  if (!where.empty()) {
    for (int unit : std::set{listing, units.GLOBAL})
      if (unit > 0) units.write(unit, "(/,1X,'STOPPED WHILE READING ',A)"_f, where);
    told += "Stopped while reading " + where + '\n';
  } else if (stop.reason.empty() && !units.path(listing).empty()) {
    told += "The run has stopped. Its listing is " + units.path(listing) + '\n';
  }
  hideControls(told);
  std::fputs(told.c_str(), stderr);
  if (units.isOpen(Units::BATCHREPORT))
    units.write(Units::BATCHREPORT, "(' The run has stopped:',/,A)"_f, told.substr(0, told.find_last_not_of('\n') + 1));
}

void runNameFiles(const std::string& argument, Units& units) {
  if (exists(Units::ERRORFILE) &&  // of a run that is over: one that goes on has it for itself
      units.tryOpen(Units::ERRUNIT, Units::ERRORFILE, Form::Formatted, Status::Replace, Action::ReadWrite))
    UERRFILEDEL(units);
  units.write(0, "(/,34X,'AQUILEX-2000',/,4X,A,/,29X,'Version ',A,/)"_f, TITLE, VERSION);
  if (!exists("aquilex.bf")) return runOne(argument, units);
  if (!trimmed(argument).empty())
    units.write(0, "(1X,'Not used: ',A,'. This folder has a list of models, aquilex.bf.')"_f, argument);
  runBatch(units);
}
