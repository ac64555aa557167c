#include <gtest/gtest.h>

#include <iterator>
#include <numbers>
#include <regex>

#include "models/model.h"

// The complete models of the guide, against closed forms and against sums made by hand.

namespace {

const double pi = std::numbers::pi;

Model solved(const std::string& name) {
  Model m = Model::example(name);
  EXPECT_EQ(m.command(name), 0) << m.screen;
  EXPECT_LT(m.worstBalance(name + ".flows"), 1e-4) << name;
  return m;
}

// What came in and went out under a name of the budget table since the start, at the end of each stress period.
struct Volume {
  double in, out;
};
std::vector<Volume> volumes(const Model& m, const std::string& name, const std::string& BUDNAM) {
  const std::string listing = m.read(name + ".lst");
  const std::regex line("\\n *" + BUDNAM + " = +(\\S+) ");
  std::vector<Volume> all;
  for (std::sregex_iterator in(listing.begin(), listing.end(), line), end; in != end; ++in) {
    const double entered = std::stod((*in)[1]);
    all.push_back({entered, std::stod((*++in)[1])});
  }
  return all;
}

// Around a well the heads of a grid are those of the theory, and the head in its own cell is the one at 0.1985 =
// exp(−γ)/√8 widths from it.
const double ownRadius = 0.1985;

// The integral of exp(−x)/x from u to infinity, as a series.
double W(double u) {
  double sum = -0.5772156649 - std::log(u), term = 1;
  for (int n = 1; n < 100; ++n) term *= -u / n, sum -= term / n;
  return sum;
}

// Drawdown is Q/(4πT)·W(r²S/(4Tt)); after the pump stops, a well that gives the water back is added. A step knows the
// time since the pump was turned on or off no better than to half its own length, and drawdown changes by at most
// Q/(4πT) while the logarithm of that time changes by 1: that is the error to expect.
TEST(Examples, PumpingTest) {
  const Model m = solved("pumptest");
  const double T = 500, S = 5e-4, part = 1000 / (4 * pi * T);
  const auto drawdown = [&](double r, double t) { return t > 0 ? part * W(r * r * S / (4 * T * t)) : 0; };
  struct Place {
    int column;
    double r;
  };
  const std::vector<Saved> records = m.headRecords("pumptest.hds");
  ASSERT_EQ(records.size(), 10u);
  for (const Saved& s : records) {
    const double step = 0.2 * std::pow(1.2, s.step - 1) / (std::pow(1.2, 30) - 1);
    for (const Place& p : {Place{26, ownRadius * 20}, {28, 40}, {31, 100}, {35, 190.5}})
      EXPECT_NEAR(-s.values[25 * 51 + p.column - 1], drawdown(p.r, s.totalTime) - drawdown(p.r, s.totalTime - 1),
                  part * step / 2 / s.periodTime)
          << p.r << " m from the well, after " << s.totalTime << " days";
  }
}

// The same in slate, whose fissures conduct T along the cleavage and a fifth of it across: drawdown is Q/(4π√(T·T/5))·W(u) with
// u = S/(4t)·(x²/T + 5y²/T), x and y along and across. T is the mean of 10^(−0.02·depth) over 60 m. Cells are 20 m wide.
TEST(Examples, PumpingFromSlate) {
  const Model m = solved("slate");
  const double T = (1 - std::pow(10, -1.2)) / (0.02 * std::log(10)), S = 60e-4, t = 3, angle = pi / 6;
  const std::vector<double> heads = m.headRecords("slate.hds").at(0).values;
  for (const auto& [row, column] : {std::pair{24, 26}, {16, 24}, {21, 31}, {26, 21}, {26, 30}}) {
    const double east = 20 * (column - 21), south = 20 * (row - 21);
    const double x = east * std::cos(angle) + south * std::sin(angle), y = south * std::cos(angle) - east * std::sin(angle);
    const double u = S / (4 * t) * (x * x + 5 * y * y) / T;
    EXPECT_NEAR(-heads[(row - 1) * 41 + column - 1], 100 / (4 * pi * T / std::sqrt(5)) * W(u), 0.05) << row << " " << column;
  }
}

// Recharge w on a round island with a well Q in the middle: h² = 12² + w/(2K)·(500² − r²) − Q/(πK)·ln(500/r).
//
// In squares of heads the equations are linear, and a parabola solves them exactly. Without the well h² + w/(2K)·r² is
// therefore nowhere on the island higher or lower than in the cells of the lake around it, where the head is 12.
TEST(Examples, Island) {
  const Model m = solved("island");
  const double K = 5, w = 0.001, Q = 200;
  const std::vector<Saved> records = m.headRecords("island.hds");
  ASSERT_EQ(records.size(), 2u);
  const auto head = [&](std::size_t n, int row, int column) { return records[n].values[(row - 1) * 41 + column - 1]; };
  const auto square = [&](int row, int column) {
    const double r2 = 625. * ((row - 21) * (row - 21) + (column - 21) * (column - 21));
    return std::pow(head(0, row, column), 2) + w / (2 * K) * r2;
  };
  const auto island = [&](int row, int column) { return head(0, row, column) > 12.0001; };
  double lowest = INFINITY, highest = 0;
  for (int i = 2; i <= 40; ++i)
    for (int j = 2; j <= 40; ++j) {
      if (!island(i, j)) continue;
      for (const auto& [row, column] : {std::pair{i - 1, j}, {i + 1, j}, {i, j - 1}, {i, j + 1}}) {
        if (island(row, column)) continue;
        lowest = std::min(lowest, square(row, column)), highest = std::max(highest, square(row, column));
      }
    }
  ASSERT_LT(highest - lowest, 3);  // the shore runs between circles of 487 and 515 m
  for (int i = 2; i <= 40; ++i)
    for (int j = 2; j <= 40; ++j)
      if (island(i, j)) {
        EXPECT_GT(square(i, j), lowest - 1e-3) << i << ' ' << j;
        EXPECT_LT(square(i, j), highest + 1e-3) << i << ' ' << j;
      }

  // So a head is off by as much as the parabola changes from the true shore to that of the cells.
  EXPECT_NEAR(head(0, 21, 21), 13, 0.05);
  EXPECT_NEAR(head(1, 21, 21), std::sqrt(169 - Q / (pi * K) * std::log(500 / (ownRadius * 25))), 0.05);
  // The well takes the rain of a circle whose radius is √(Q/(πw)) = 252 m. There the water table is highest.
  for (int column = 22; column <= 41; ++column) EXPECT_LE(head(1, 21, column), head(1, 21, 31)) << column;
  EXPECT_NEAR(volumes(m, "island", "RECHARGE").at(0).in, w * pi * 500 * 500, 10);  // a day's rain

  // The guide's figures.
  EXPECT_NEAR(head(0, 21, 21), 13.03, 0.005);
  EXPECT_NEAR(head(1, 21, 21), 10.53, 0.005);
  EXPECT_NEAR(head(1, 21, 31), 12.43, 0.005);
}

// What rained on the valley in a season and didn't leave it through ditches and river has filled pores.
TEST(Examples, SeasonsOfTheMeadows) {
  Model m = solved("meadows");
  const double rain[] = {0.0014, 0.0005, 0, 0.0007}, area = 2e6, days = 91;
  const std::vector<Saved> heads = m.headRecords("meadows.hds");
  const auto drains = volumes(m, "meadows", "DRAINS"), river = volumes(m, "meadows", "RIVER LEAKAGE");
  ASSERT_EQ(heads.size(), 9u);
  ASSERT_EQ(drains.size(), 9u);
  for (std::size_t n = 1; n < 9; ++n) {
    double stored = 0;
    for (std::size_t cell = 0; cell < 400; ++cell)
      stored += (heads[n].values[cell] - heads[n - 1].values[cell]) * 1e4 * (cell < 200 ? 0.15 : 1e-5 * 15);
    const double left =
        drains[n].out - drains[n - 1].out + river[n].out - river[n - 1].out - river[n].in + river[n - 1].in;
    EXPECT_NEAR(rain[(n - 1) % 4] * area * days, left + stored, 2) << "season " << n;
  }

  // The guide's figures: how deep the ground water stands at the foot of the hills, in row 5, column 11, where the land
  // is 21.3 m high; first with the ditches, then without them.
  const auto expectDepths = [&](std::initializer_list<double> depths) {
    std::size_t season = 0;
    for (const double depth : depths)
      EXPECT_NEAR(21.3 - m.headRecords("meadows.hds").at(++season).values[4 * 20 + 10], depth, 0.005) << season;
  };
  expectDepths({0.51, 0.71, 1.02, 0.89});
  m.file("meadows.nam", std::regex_replace(m.read("meadows.nam"), std::regex("\nDRN"), "\n#DRN"));
  ASSERT_EQ(m.command("meadows"), 0) << m.screen;
  expectDepths({0.08, 0.30, 0.68, 0.59});
}

// What the parameters of rain and wells say for each season, by hand: 4 km² of land, a multiplier for the season, and the
// wells of the parameters that are named.
TEST(Examples, OrchardThroughTheSeasons) {
  Model m = solved("orchard");
  const auto rain = volumes(m, "orchard", "RECHARGE"), wells = volumes(m, "orchard", "WELLS");
  const auto river = volumes(m, "orchard", "RIVER LEAKAGE");
  const double factor[] = {2, 0.9, 0.1, 1}, pumped[] = {400, 400 + 6 * 200, 400 + 6 * 500, 400}, days = 91;
  const std::vector<Saved> heads = m.headRecords("orchard.hds");
  ASSERT_EQ(heads.size(), 13u);
  ASSERT_EQ(rain.size(), 13u);
  for (std::size_t n = 1; n < 13; ++n) {
    const double rained = rain[n].in - rain[n - 1].in, taken = wells[n].out - wells[n - 1].out;
    EXPECT_NEAR(rained, 0.0006 * factor[(n - 1) % 4] * 4e6 * days, 0.1) << n;
    EXPECT_NEAR(taken, pumped[(n - 1) % 4] * days, 0.1) << n;
    double stored = 0;
    for (std::size_t cell = 0; cell < 400; ++cell)
      stored += (heads[n].values[cell] - heads[n - 1].values[cell]) * 1e4 * 0.15;
    const double left = river[n].out - river[n - 1].out - river[n].in + river[n - 1].in;
    EXPECT_NEAR(rained - taken - left, stored, 2) << n;
  }
  EXPECT_NEAR((river[12].out - river[8].out - river[12].in + river[8].in) / 4 / days, 1180, 5);  // the guide's figure

  // The guide's figures: the village well at the end of each summer, in row 14, column 12.
  const struct {
    const char *file, *from, *to;
    double summers[3];
  } years[] = {{"orchard.wel", "Q -500\\.", "Q -500.", {18.44, 18.10, 17.92}},
               {"orchard.rch", "RCH 0.0006", "RCH 0.0004", {17.84, 17.50, 17.32}},
               {"orchard.rch", "RCH 0.0004", "RCH 0.0006", {18.44, 18.10, 17.92}},
               {"orchard.wel", "Q -500\\.", "Q -250.", {18.67, 18.48, 18.38}},
               {"orchard.wel", "Q -250\\.", "Q 0.", {18.91, 18.87, 18.84}}};
  for (const auto& [file, from, to, summers] : years) {
    m.file(file, std::regex_replace(m.read(file), std::regex(from), to));
    ASSERT_EQ(m.command("orchard"), 0) << m.screen;
    for (std::size_t n = 0; n < 3; ++n)
      EXPECT_NEAR(m.headRecords("orchard.hds").at(4 * n + 3).values[13 * 20 + 11], summers[n], 0.005) << to << n;
  }
}

// Below the loam there is air: water seeps through it by its own weight and that of the water on top. The lower half of the
// water in the sand resists, too.
TEST(Examples, SeepageThroughTheTerrace) {
  const Model m = solved("terrace");
  const std::vector<double> heads = m.headRecords("terrace.hds").at(0).values;
  double seepage = 0;
  for (std::size_t j = 0; j < 20; ++j)
    seepage += 50 * 100 * (heads[j] - 25) / (5 / 0.0002 + (heads[j] - 30) / 2 / 1);
  const auto river = volumes(m, "terrace", "CONSTANT HEAD"), springs = volumes(m, "terrace", "DRAINS");
  EXPECT_NEAR(river.at(0).out, 44.4, 0.05);  // the guide's figures
  EXPECT_NEAR(springs.at(0).out, 55.6, 0.05);
  EXPECT_NEAR(river.at(0).out, seepage, 1e-3);
}

// A square of side a takes as much as a circle with a radius of 0.590 a, and a square far around it gives as much as
// one of 0.539 a. Between them flow πK(H² − h²)/ln(R/r). The drained heads lie between cell centres 200 m apart.
TEST(Examples, Mine) {
  const Model m = solved("mine");
  const auto drains = volumes(m, "mine", "DRAINS"), edges = volumes(m, "mine", "CONSTANT HEAD");
  ASSERT_EQ(drains.size(), 8u);
  const auto inflow = [](double h) { return pi * 10 * (28 * 28 - h * h) / std::log(0.5394 * 4000 / (0.5902 * 200)); };
  // Harmonic means count the thickness of two neighbours for less than its mean: the more, the steeper the water table.
  EXPECT_NEAR(drains[0].out / inflow(19.5), 1, 0.02);
  EXPECT_NEAR((drains[1].out - drains[0].out) / inflow(9.5), 1, 0.02);
  EXPECT_NEAR(drains[0].out, 4360, 5);  // the guide's figures
  EXPECT_NEAR(drains[1].out - drains[0].out, 7420, 5);

  // While the water returns, what comes from the edges fills a fifth of the gravel and all of the mine. Water that is
  // squeezed in below the water table, 0.1 % of its rise, isn't counted here.
  std::vector<double> width = {200, 375, 305, 245, 195, 155, 125, 100, 80, 65, 50, 40, 30, 25};
  width.insert(width.end(), 11, 20);
  for (std::size_t n = 14; n > 0; --n) width.push_back(width[n - 1]);
  const std::vector<Saved> heads = m.headRecords("mine.hds");
  const auto water = [&](std::size_t n) {
    double sum = 0;
    for (std::size_t k = 0; k < 3; ++k)
      for (std::size_t i = 0; i < 39; ++i)
        for (std::size_t j = 0; j < 39; ++j) {
          const double h = heads[n].values[(k * 39 + i) * 39 + j], bottom = 20 - 10 * static_cast<double>(k);
          const bool mine = k < 2 && i >= 14 && i < 25 && j >= 14 && j < 25;
          if (h > bottom) sum += std::min(h - bottom, 10.) * width[i] * width[j] * (mine ? 1 : 0.2);
        }
    return sum;
  };
  for (std::size_t n = 2; n < 8; ++n) {
    const double came = edges[n].in - edges[1].in;
    EXPECT_NEAR((water(n) - water(1)) / came, 1, 0.005) << n;
  }
}

// What the guide says of the residuals: with one conductivity they are large and have an order, with two they are what errors
// of measurement make them.
TEST(Examples, GlenAndItsResiduals) {
  const auto residuals = [](const Model& m) {
    std::vector<double> all;
    std::istringstream lines(m.read("glen._w"));
    std::string symbol, name;
    for (double w; lines >> w >> symbol >> name;) all.push_back(w);
    return all;
  };
  const auto squares = [](const std::vector<double>& all) {
    double sum = 0;
    for (const double w : all) sum += w * w;
    return sum;
  };
  Model m = solved("glen");
  const std::vector<double> one = residuals(m);
  EXPECT_EQ(one.size(), 23u);
  EXPECT_NEAR(squares(one), 163, 0.5);
  EXPECT_NE(m.screen.find("SQUARED, WEIGHTED RESIDUALS:  163."), std::string::npos) << m.screen;
  for (int well = 0; well < 19; ++well) EXPECT_EQ(one[well] < 0, well < 13) << well;  // from west to east

  std::string lpf = std::regex_replace(m.read("glen.lpf"), std::regex("WEST HK 9.5"), "WEST HK 15.");
  m.file("glen.lpf", std::regex_replace(lpf, std::regex("EAST HK 9.5"), "EAST HK 3.2"));
  ASSERT_EQ(m.command("glen"), 0) << m.screen;
  EXPECT_NEAR(squares(residuals(m)), 13, 0.5);
}

// Its measurements were made from a model with errors of the size that they tell. What was put in lies between the limits that
// come out. Without the gain of the brook nothing tells how much water there is; a rain gauge does, as the guide says.
TEST(Examples, DaleFindsItsParameters) {
  struct Estimate {
    std::string name;
    double LN, value, smallest, largest, lower, upper;
  };
  const auto estimates = [](const Model& m) {
    std::istringstream in(m.read("dale._pc"));
    std::vector<Estimate> all;
    for (Estimate e; in >> e.name >> e.LN >> e.value >> e.smallest >> e.largest >> e.lower >> e.upper;) all.push_back(e);
    return all;
  };
  Model m = solved("dale");
  const std::vector<Estimate> found = estimates(m);
  const double truth[] = {12, 1.4, .8, 6e-4};
  ASSERT_EQ(found.size(), 4u);
  for (int i = 0; i < 4; ++i) EXPECT_TRUE(found[i].lower < truth[i] && truth[i] < found[i].upper) << found[i].name;

  m.file("dale.nam", std::regex_replace(m.read("dale.nam"), std::regex("\nRVOB[^\n]*"), ""));
  EXPECT_EQ(m.command("dale"), 1);
  EXPECT_NE(m.read("dale.lst").find(" LEAST SQUARES COEFFICIENT MATRIX SINGULAR -- STOP EXECUTION (PES1BAS6OT)"), std::string::npos);
  const std::string gauge = "\n0 0 1\nRAINGAUGE 5E-4 = RAIN STAT .2 2 3\n";
  m.file("dale.pes", std::regex_replace(m.read("dale.pes"), std::regex("\n0 0 0[^\n]*\n$"), gauge));
  ASSERT_EQ(m.command("dale"), 0) << m.screen;
  EXPECT_NEAR(estimates(m).at(3).value, 5e-4, 1e-8);
}

// The lines of a well in a file of time series, number by number.
std::vector<std::vector<double>> linesOf(const Model& m, const std::string& file, const std::string& well) {
  std::istringstream lines(m.read(file));
  std::vector<std::vector<double>> all;
  for (std::string line; std::getline(lines, line);) {
    if (!line.starts_with(well)) continue;
    std::istringstream numbers(line.substr(well.size()));
    all.emplace_back(std::istream_iterator<double>(numbers), std::istream_iterator<double>());
  }
  return all;
}

// From a lift of 25 m on the town's pump does 100 m³ a day less for each meter, and 60 below that.
TEST(Examples, WellsOfTheTown) {
  Model m = solved("town");
  enum { Totim, Qin, Qout, Qnet, hwell };
  const auto town = linesOf(m, "wells.txt", "TOWN"), farm = linesOf(m, "wells.txt", "FARM"),
             old = linesOf(m, "wells.txt", "OLD");
  ASSERT_EQ(town.size(), 16u);
  ASSERT_EQ(farm.size(), 15u);
  EXPECT_EQ(town[0][Qnet], -1500);
  for (std::size_t n = 1; n < 16; ++n) {
    const double lift = 65 - town[n][hwell];
    EXPECT_NEAR(-town[n][Qnet], 2600 - (lift > 25 ? 100 : 60) * (lift - 25), 0.01) << n;
    EXPECT_GE(farm[n - 1][hwell], 45) << n;
    EXPECT_TRUE(farm[n - 1][Qnet] == -400 || farm[n - 1][hwell] == 45) << n;
    EXPECT_EQ(old.at(n)[Qnet], 0) << n;
  }
  EXPECT_NEAR(town[15][Qnet], -2534, 0.5);  // the guide's figures
  EXPECT_NEAR(farm[14][Qnet], -331, 0.5);
  EXPECT_NEAR(old[15][Qout], 367, 0.5);
  m.file("town.mnw2", std::regex_replace(m.read("town.mnw2"), std::regex("\n3  ([^]+)\nOld 0\\."), "\n2  $1"));
  ASSERT_EQ(m.command("town"), 0) << m.screen;
  EXPECT_EQ(linesOf(m, "wells.txt", "OLD").size(), 1u);
  EXPECT_NEAR(linesOf(m, "wells.txt", "TOWN").at(15)[Qnet] - town[15][Qnet], 19, 0.5);
}

// Salt mixes with the water that brings it. Smith's pump stands still in the steps after those in which it got too little.
TEST(Examples, WellsOfTheFields) {
  const Model m = solved("fields");
  enum { TIME, Discharge, level, quality, in, out, sand, gravel };
  int stops = 0;
  for (const std::string farm : {"Miller", "Weber", "Smith"}) {
    const auto lines = linesOf(m, "fields." + farm + ".txt", " ");
    ASSERT_EQ(lines.size(), 24u) << farm;
    for (std::size_t n = 0; n < 24; ++n) {
      const std::vector<double>& l = lines[n];
      const bool off = n > 0 && lines[n - 1][Discharge] > -0.85 * 1500 && lines[n - 1][Discharge] < -1;
      stops += off;
      if (off) {
        EXPECT_NEAR(l[Discharge], 0, 1e-6) << farm << n;
        continue;
      }
      EXPECT_TRUE(l[Discharge] == -1500 || l[level] == 17) << farm << n;
      EXPECT_NEAR(l[quality], (l[sand] * 900 + l[gravel] * 150) / l[Discharge], 1e-3) << farm << n;
    }
  }
  EXPECT_EQ(stops, 2);
}

}  // namespace
