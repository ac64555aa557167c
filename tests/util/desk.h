#pragma once
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "records/units.h"

// A routine at its desk: an input file on unit IN, a listing on unit IOUT, and other files by name. The folder of the test
// becomes the current one.
class Desk {
 public:
  static constexpr int IN = 11, IOUT = 12;
  Units units;

  explicit Desk(const std::string& input = "") {
    const auto* test = testing::UnitTest::GetInstance()->current_test_info();
    const auto folder = std::filesystem::path(BUILD_DIR) / "desks" / test->test_suite_name() / test->name();
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    std::filesystem::current_path(folder);
    file("in.txt", input);
    units.open(IN, "in.txt", Form::Formatted, Status::Old, Action::Read);
    units.open(IOUT, "out.txt", Form::Formatted, Status::Replace, Action::ReadWrite);
    units.LIST = units.GLOBAL = IOUT;
  }

  static void file(const std::string& name, const std::string& text) { std::ofstream(name, std::ios::binary) << text; }
  static std::string read(const std::string& name) {
    std::stringstream text;
    text << std::ifstream(name, std::ios::binary).rdbuf();
    return text.str();
  }
  // The listing so far, without blanks at the ends of lines.
  std::string listing() {
    units.flush(IOUT);
    std::istringstream in(read("out.txt"));
    std::string text;
    for (std::string line; std::getline(in, line);) text += line.substr(0, line.find_last_not_of(' ') + 1) + '\n';
    return text;
  }
};
