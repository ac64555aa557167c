#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "records/units.h"

namespace {

namespace fs = std::filesystem;

// Files in a folder of its own for each test.
class Files : public testing::Test {
 protected:
  Files() : folder(fs::path(BUILD_DIR) / "records" / testing::UnitTest::GetInstance()->current_test_info()->name()) {
    fs::remove_all(folder);
    fs::create_directories(folder);
  }
  std::string in(const std::string& name) const { return (folder / name).string(); }
  std::string file(const std::string& name, const std::string& text) const {
    std::ofstream(in(name), std::ios::binary) << text;
    return in(name);
  }
  std::string content(const std::string& name) const {
    std::ostringstream s;
    s << std::ifstream(in(name), std::ios::binary).rdbuf();
    return s.str();
  }

  fs::path folder;
  Units units;
};

TEST_F(Files, FirstWriteCutsTheFile) {
  units.open(11, file("a.txt", "one\ntwo\nthree\nfour\n"), Form::Formatted, Status::Unknown, Action::ReadWrite);
  EXPECT_EQ(units.readLine(11, 0), "one");
  units.write(11, "('2')"_f);
  units.flush(11);
  EXPECT_EQ(content("a.txt"), "one\n2\n");
  units.rewind(11);
  EXPECT_EQ(units.readLine(11, 0), "one");
  units.rewind(11);
  units.write(11, "(I3)"_f, 7);
  units.close(11);
  EXPECT_EQ(content("a.txt"), "  7\n");
}

}  // namespace
