#include "state/cells.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <fstream>

namespace {

long residentPages() {
  long size = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> size >> resident;
  return resident;
}

}  // namespace

// In a grid of one layer the planes beside it would take twice as much as the cells.
TEST(Cells, CopiesTakeRoomForCellsOnly) {
  constexpr int PLANE = 10'000;
  using Page = std::array<char, 4096>;
  const double pages = PLANE * double(sizeof(Page)) / double(sysconf(_SC_PAGESIZE));
  Cells<Page> cells(PLANE, 1, Page{'a'}), assigned(PLANE, 1);
  const long before = residentPages();
  const Cells<Page> copy = cells;
  assigned = cells;
  EXPECT_NEAR(double(residentPages() - before), 2 * pages, 0.3 * pages);
  EXPECT_EQ(copy[PLANE - 1], Page{'a'});
  EXPECT_EQ(assigned[0], Page{'a'});
  EXPECT_EQ(copy[PLANE], Page{});
}
