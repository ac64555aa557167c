/*
 * Compares the records that the budget writers save, byte by byte, with ones put together by hand.
 * Each call of a writer goes to a new file on unit 40, which is closed and read back as one
 * string. The full form is a header and the values; the compact forms add a method number and
 * three times, then data in the method's own layout.
 */
#include "util/budgetrecords.h"

#include <cstring>

#include "files.h"

namespace {

// The bytes of numbers and texts, one after another.
template <class... T>
std::string bytes(const T&... values) {
  std::string all;
  const auto add = [&](const auto& v) {
    // Whatever converts to a string adds its characters, without a length or an end mark; numbers
    // add their bytes as they lie in memory.
    if constexpr (std::is_convertible_v<decltype(v), std::string>) all += v;
    else all.append(reinterpret_cast<const char*>(&v), sizeof v);
  };
  (add(values), ...);
  return all;
}

}  // namespace

// A grid of 2 columns, 1 row and 2 layers, in time step 3 of period 2.
TEST(BudgetRecords, ByteByByte) {
  Grid grid;
  grid.NCOL = 2, grid.NROW = 1, grid.NLAY = 2;
  Time time;
  time.KSTP = 3, time.KPER = 2, time.DELT = 0.5, time.PERTIME = 1.5, time.TOTIM = 11.5;
  Cells<Real> flow = grid.cells<Real>();
  for (int n = 0; n < 4; ++n) flow[n] = n + 1;
  // The compact form is marked by a negative number of layers.
  const std::string wells = "           WELLS", full = bytes(3, 2, wells, 2, 1, 2), compact = bytes(3, 2, wells, 2, 1, -2);
  const auto method = [](int m) { return bytes(m, Real(0.5), Real(1.5), Real(11.5)); };
  // 2 * 4 bytes, 16 of text and 3 * 4 make 36, so a label of another length shows up here.
  ASSERT_EQ(full.size(), 36u);

  Files files;
  Units& units = files.units;
  const auto written = [&](auto write) {
    units.open(40, files.path("flows.bin"), Form::Binary, Status::Replace, Action::ReadWrite);
    write();
    units.close(40);
    return files.read("flows.bin");
  };
  const std::string values = bytes(Real(1), Real(2), Real(3), Real(4));

  EXPECT_EQ(written([&] { UBUDSV(wells, 40, flow.all(), grid, time, units); }), full + values);
  EXPECT_EQ(written([&] { UBDSV1(wells, 40, flow.all(), grid, time, units); }), compact + method(1) + values);
  // The writer gives only the count, and saveEntry adds the entries. Cells are saved counting from
  // 1, so the last of the four, index 3, becomes 4.
  EXPECT_EQ(written([&] {
              UBDSV2(wells, 40, 1, grid, time, units);
              saveEntry(40, grid.cell(2, 1, 2), -7, units);
            }), compact + method(2) + bytes(1, 4, Real(-7)));
  const std::vector<Real> spots{3, 0};
  // The layer of each value comes before the values. With code 1, below, the layers are left out
  // and the method is 4.
  EXPECT_EQ(written([&] { UBDSV3(wells, 40, spots, std::vector<int>{2, 0}, 3, grid, time, units); }),
            compact + method(3) + bytes(2, 0, Real(3), Real(0)));
  EXPECT_EQ(written([&] { UBDSV3(wells, 40, flow.layer(1), std::vector<int>{1, 1}, 1, grid, time, units); }),
            compact + method(4) + bytes(Real(1), Real(2)));
  EXPECT_EQ(written([&] {
              // The 2 counts the values of an entry, the flow and one auxiliary value, whose name
              // is filled up to 16 characters. Without auxiliary names it is 1.
              UBDSV4(wells, 40, std::vector<std::string>{"IFACE"}, 1, grid, time, units);
              saveEntry(40, 0, 8, std::vector<Real>{6}, units);
            }), compact + method(5) + bytes(2, std::string("IFACE           "), 1, 1, Real(8), Real(6)));
  EXPECT_EQ(written([&] { UBDSV4(wells, 40, {}, 0, grid, time, units); }), compact + method(5) + bytes(1, 0));

  const std::string listing = files.listing();
  EXPECT_EQ(listing.substr(0, listing.find('\n', listing.find('\n') + 1)),
            " UBUDSV SAVING \"           WELLS\" ON UNIT 40 AT TIME STEP  3, STRESS PERIOD    2\n"
            " UBDSV1 SAVING \"           WELLS\" ON UNIT  40 AT TIME STEP  3, STRESS PERIOD   2");
}
