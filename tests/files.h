#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "filetext.h"
#include "records/units.h"
#include "state/real.h"
#include "where.h"

// The files of a test of single routines: a listing, and input as the test writes it. They lie in a folder of their own.
//
//   Files files;
//   files.input(11, "1 2 3\n");
//   readSomething(11, files.units);
//   EXPECT_EQ(files.listing(), " THREE NUMBERS\n");
class Files {
 public:
  Units units;  // LIST and GLOBAL are unit 10

  Files() {
    const testing::TestInfo* test = testing::UnitTest::GetInstance()->current_test_info();
    std::string name = std::string(test->test_suite_name()) + "." + test->name();
    std::replace(name.begin(), name.end(), '/', '-');
    if (sizeof(Real) == 4) name += "-r4";
    folder = std::filesystem::path(BUILD_DIR) / "test-files" / name;
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    units.open(10, path("listing"), Form::Formatted, Status::Replace, Action::ReadWrite);
    units.LIST = units.GLOBAL = 10;
  }

  std::string path(const std::string& name) const { return (folder / name).string(); }
  // Writes a file and opens it for reading; returns the unit.
  int input(int unit, const std::string& text) {
    const std::string name = "input" + std::to_string(unit);
    std::ofstream(path(name), std::ios::binary) << text;
    units.open(unit, path(name), Form::Formatted, Status::Old, Action::Read);
    return unit;
  }
  std::string read(const std::string& name) const { return fileText(path(name)); }
  // What the listing holds so far, without the blanks at the ends of lines.
  std::string listing() {
    units.flush(10);
    std::istringstream in(read("listing"));
    std::string all;
    for (std::string line; std::getline(in, line);) all += line.substr(0, line.find_last_not_of(' ') + 1) + "\n";
    return all;
  }
  bool lists(const std::string& text) { return listing().find(text) != std::string::npos; }

 private:
  std::filesystem::path folder;
};
