/*
 * Numbers the rooms in the order in which CMakeLists.txt lists them, then walks the files of each
 * under src and expects a quoted include to name a room with the same number or a lower one. The
 * room is what stands between the quote and the first slash.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>

#include "where.h"

// A room uses only those that CMakeLists.txt lists before it. An include from below would build, since all rooms share one
// folder of headers.
TEST(Rooms, LookUpOnly) {
  namespace fs = std::filesystem;
  const fs::path home = SOURCE_DIR;
  std::map<std::string, int> place;
  std::ifstream lists(home / "CMakeLists.txt");
  for (std::string line; std::getline(lists, line);) {
    if (!line.starts_with("set(rooms ")) continue;
    // Both ends go: the ten characters of the prefix and the closing parenthesis, which must end
    // the line.
    std::istringstream rooms(line.substr(10, line.size() - 11));
    for (std::string room; rooms >> room;) place.emplace(room, static_cast<int>(place.size()));
  }
  ASSERT_GT(place.size(), 5u);

  int includes = 0;
  for (const auto& [room, own] : place) {
    if (!fs::exists(home / "src" / room)) continue;
    for (const fs::directory_entry& file : fs::recursive_directory_iterator(home / "src" / room)) {
      std::ifstream source(file.path());
      for (std::string line; std::getline(source, line);) {
        if (!line.starts_with("#include \"")) continue;
        const std::string used = line.substr(10, line.find('/') - 10);
        ASSERT_TRUE(place.contains(used)) << file.path() << ": " << line;
        EXPECT_LE(place[used], own) << file.path() << ": " << line;
        ++includes;
      }
    }
  }
  EXPECT_GT(includes, 100);
}
