/*
 * Follows parameters from their definition records to the arrays they produce, mostly on one small
 * grid with known multipliers and zones. A Plane loads those arrays when it is made. Each call of
 * define then takes one definition from unit 11, and what is left there serves as the records of
 * the stress periods, so the calls must match the definitions that stand ahead of them. Results
 * are compared as numbers or as text of the listing, and a mistake in the input has to end in
 * Stop.
 */
#include "util/parameterarrays.h"

#include <cmath>

#include "files.h"
#include "util/zones.h"

namespace {

// One layer of 3 rows and 4 columns. Multiplier arrays M1 (1 to 12 row by row), TWO (2) and F3 = (M1 + TWO) * M1; one zone
// array.
struct Plane {
  Files files;
  Grid grid;
  Parameters parameters;

  explicit Plane(const std::string& input) {
    grid.NCOL = 4, grid.NROW = 3, grid.NLAY = 1;
    files.input(11, input);
    // The function has no operator precedence: it works from left to right. In the second cell M1
    // is 2, so F3 is (2 + 2) * 2 = 8, not 2 + 2 * 2 = 6. Names are found whatever their case, as
    // "two" and "m1" show.
    files.input(21, "# arrays\n3\nM1\nINTERNAL 1 (FREE) -1\n1 2 3 4\n5 6 7 8\n9 10 11 12\n"
                           "two\nCONSTANT 2\nF3 FUNCTION\nm1 + TWO * M1 -1\n");
    files.input(22, "1\nZ\tsoils\nINTERNAL 1 (FREE) -1\n1 2 3 1\n2 3 1 2\n3 1 2 3\n");
    // Both calls take the zone unit first and the multiplier unit second. Swapped numbers would
    // still compile but read the wrong text.
    SGLO1BAS6ZONEMULTAL(22, 21, parameters, files.units);
    SGLO1BAS6ZONEMULTRP(22, 21, grid, parameters, files.units);
  }
  // Reads the next definition from unit 11 and returns its parameter. With layers true, each
  // cluster record starts with a layer number ("1 NONE Z 3"); with false it starts with the
  // multiplier name ("M1 ALL"). A wrong flag shifts the words of the record.
  Parameters::Parameter& define(bool layers) {
    return UPARARRRP(11, 10, grid, layers, 1, parameters, files.units);
  }
};

}  // namespace

// Recharge from a parameter with two instances and from one without, in three stress periods. The numbers are
// 0.5·F3 in zone 1, 1.0·F3 in zone 3 (which is listed twice) and 0.01·M1 everywhere.
TEST(ParameterArrays, ZonesMultipliersAndInstances) {
  Plane p("RA RCH 0.5 1 INSTANCES 2\nspr\nF3 Z 1 3 3\naut\nNONE Z 2\n"
          "RB RCH 0.01 1\nM1 ALL\n"
          "RA spr\nRB\n"
          "ra AUT 3\n"
          "RB\n");
  p.define(false);
  p.define(false);
  // First period, instance SPR plus RB: cell 1 lies in zone 1 and gets 0.5 * 3 + 0.01 * 1 = 1.51.
  // Cell 3 lies in zone 3, which counts twice, and gets 2 * 0.5 * 15 + 0.03 = 15.03. The second
  // period has instance AUT alone, so the cells outside zone 2 are 0.
  const struct { int parameters; std::vector<double> plane; } periods[] = {
      {2, {1.51, 0.02, 15.03, 12.04, 0.05, 48.06, 31.57, 0.08, 99.09, 60.10, 0.11, 168.12}},
      {1, {0, 0.5, 0, 0, 0.5, 0, 0, 0.5, 0, 0, 0.5, 0}},
      {1, {0.01, 0.02, 0.03, 0.04, 0.05, 0.06, 0.07, 0.08, 0.09, 0.10, 0.11, 0.12}},
  };
  int CODE = -1;
  for (const auto& period : periods) {
    // Without this, RA and RB would still be active from the period before, and naming them again
    // would stop the run.
    p.parameters.deactivate("RCH");
    // The 7 must vanish: the call replaces what the array held, also in cells that no cluster
    // covers.
    std::vector<Real> RECH(12, 7);
    UPARARRSUB2(RECH, 0, period.parameters, 11, 10, "RCH", "                RECHARGE", "RCH", CODE, p.grid,
                p.parameters, p.files.units);
    for (std::size_t n = 0; n < 12; ++n) EXPECT_NEAR(RECH[n], period.plane[n], 1e-12) << n;
  }
  EXPECT_EQ(CODE, 3);  // from the record of the second period
}

TEST(ParameterArrays, OneValueTakesOneLine) {
  // NONE and ALL give the same 0.5 in all cells, so the listing needs no table. The name is echoed
  // as the record writes it, in lower case.
  Plane p("R RCH 0.5 1\nNONE ALL\nr\n");
  p.define(false);
  const std::size_t before = p.files.listing().size();
  std::vector<Real> RECH(12);
  int CODE = 0;
  UPARARRSUB2(RECH, 0, 1, 11, 10, "RCH", "                RECHARGE", "RCH", CODE, p.grid, p.parameters, p.files.units);
  EXPECT_EQ(p.files.listing().substr(before), " Parameter:  r\n                 RECHARGE =  0.500000\n");
}

// Two parameters of a type add up; a third one belongs to another type.
TEST(ParameterArrays, OfALayer) {
  // Zones 1 and 2 get 2 * 2 from the first cluster of H1 and 2 from its second, together 6. Zone 3
  // gets 2 from H1 and 10 from H2, together 12.
  Plane p("H1 HK 2 2\n1 TWO Z 1 2\n1 NONE ALL\nH2 HK 10 1\n1 NONE Z 3\nS SS 1 0\n");
  for (int n = 0; n < 3; ++n) p.define(true);
  std::vector<Real> HK(12);
  UPARARRSUB1(HK, 1, "HK", 10, "  HYD. COND. ALONG ROWS ", -1, p.grid, p.parameters, p.files.units);
  EXPECT_EQ(HK, (std::vector<Real>{6, 6, 12, 6, 6, 12, 6, 6, 12, 6, 6, 12}));
}

// Zone 3 is left without a value; row 1, column 3 is no-flow.
TEST(ParameterArrays, MustCoverActiveCells) {
  Plane p("H1 HK 2 1\n1 NONE Z 1 2\n");
  p.define(true);
  Cells<int> IBOUND = p.grid.cells<int>(1);
  // Cells count from 0 along the rows, so index 2 is row 1, column 3. Of the four cells in zone 3
  // this one must be missing from the messages below.
  IBOUND[2] = 0;
  EXPECT_THROW(UPARARRCK(IBOUND, 10, 1, p.grid, "HK", p.parameters, p.files.units), Stop);
  const std::string listing = p.files.listing();
  EXPECT_NE(listing.find(" ROW:     2, COLUMN:     2 IN LAYER   1 NOT DEFINED FOR PARAMETER TYPE HK\n"
                         " ROW:     3, COLUMN:     1 IN LAYER   1 NOT DEFINED FOR PARAMETER TYPE HK\n"
                         " ROW:     3, COLUMN:     4 IN LAYER   1 NOT DEFINED FOR PARAMETER TYPE HK\n"
                         "\n PARAMETER DEFINITIONS INCOMPLETE -- STOP EXECUTION (UPARARRCK)\n"), std::string::npos) << listing;
}

// 0/0 does no harm in a cell without flow, nor where no cluster uses it.
TEST(ParameterArrays, MultipliersMustBeFiniteInActiveCells) {
  Plane p("H1 HK 2 2\n1 M1 Z 1 2\n1 TWO Z 3\n");
  p.define(true);
  const auto check = [&](const Cells<int>& IBOUND) {
    UPARARRCK(IBOUND, 10, 1, p.grid, "HK", p.parameters, p.files.units);
  };
  Cells<int> IBOUND = p.grid.cells<int>(1);
  // Multiplier arrays count from 1, so this is M1. Index 2 lies in zone 3, where H1 multiplies by
  // TWO, so the NaN is never needed.
  p.parameters.MULTARRAY[1].values[2] = NAN;
  check(IBOUND);
  p.parameters.MULTARRAY[1].values[4] = INFINITY;
  IBOUND[4] = 0;
  check(IBOUND);
  // A negative IBOUND counts as active too. Index 4 is row 2, column 1 in zone 2, where the first
  // cluster does use M1.
  IBOUND[4] = -1;
  EXPECT_THROW(check(IBOUND), Stop);
  EXPECT_TRUE(p.files.lists("\n MULTIPLIER ARRAY M1 IS NOT A FINITE NUMBER IN ROW     2, COLUMN     1,\n"
                            " WHERE PARAMETER H1 NEEDS IT FOR AN ACTIVE CELL OF LAYER   1\n")) << p.files.listing();
}

TEST(Parameters, DefinitionsInTheListing) {
  // The zone list ends at the 0, so the 7 behind it is not taken and the listing shows zone 3
  // alone.
  Plane p("HK_1 HK 2.5 1\n1 NONE Z 3 0 7\n");
  p.define(true);
  const std::string listing = p.files.listing();
  EXPECT_NE(listing.find("\n PARAMETER NAME:HK_1         TYPE:HK     CLUSTERS:   1\n"
                         " Parameter value from package file is:    2.5000\n"
                         "                LAYER:   1    MULTIPLIER ARRAY: NONE          ZONE ARRAY: Z\n"
                         "                ZONE VALUES:    3\n"), std::string::npos) << listing;
}

// Clusters name units (SAND is number 2, an unknown one gets 0) or, for two types, a layer or any number.
TEST(Parameters, OfHydrogeologicUnits) {
  Plane p("a HK 2 2\nsand NONE Z 1\nPEAT M1 ALL\nb LVDA 2 1\n7 NONE ALL\nc SYTP 2 1\n7 NONE ALL\n");
  const std::vector<std::string> units{"CLAY", "SAND"};
  for (int n = 0; n < 3; ++n) UPARHUFRP(11, 10, units, 1, p.parameters, p.files.units);
  // In order: SAND is the second unit, PEAT is not among the units, LVDA keeps its 7 as a layer,
  // and SYTP stores 1 whatever number it was given. Clusters count from 1, while the parameter
  // table counts from 0.
  const int numbers[] = {2, 0, 7, 1};
  for (int n = 1; n <= 4; ++n) EXPECT_EQ(p.parameters.PARCLUSTER[n].layer, numbers[n - 1]) << n;
  EXPECT_EQ(p.parameters.PARCLUSTER[2].multiplier, 1);
  EXPECT_EQ(p.parameters.table[0].PARNAM, "A");
}

TEST(Parameters, KeepAValueTheyHadBefore) {
  Plane p("hk_1 HK 2.5 0\n");
  auto& listed = p.parameters.table.emplace_back();
  // An entry that exists before its definition is filled in rather than added again. Its value 4
  // wins over the 2.5 of the record, while PARINST starts at -99 so that its reset to 0 can be
  // seen.
  listed.PARNAM = "HK_1", listed.B = 4, listed.PARINST = -99;
  EXPECT_EQ(&p.define(true), &listed);
  EXPECT_EQ(listed.B, 4);
  EXPECT_EQ(listed.PARINST, 0);
  EXPECT_NE(p.files.listing().find(" This value has been changed to:          4.0000    , as read from\n"),
            std::string::npos) << p.files.listing();
}

TEST(Parameters, AreLimitedTo500) {
  std::string definitions;
  for (int n = 1; n <= 501; ++n) definitions += "P" + std::to_string(n) + " HK 1 0\n";
  Plane p(definitions);
  for (int n = 1; n <= 500; ++n) p.define(true);
  // Exactly 500 parameters are still allowed; only the definition of number 501 stops the run.
  EXPECT_NO_THROW(GLO1BAS6CK(10, true, p.parameters, p.files.units));
  EXPECT_THROW(p.define(true), Stop);
  EXPECT_NE(p.files.listing().find(" The number of parameters has exceeded the maximum\n"), std::string::npos);
}

TEST(Parameters, MistakesStopTheRun) {
  // In the case with 5001 clusters, A takes 1 and B takes 2500 for each of its 2 instances. 1 +
  // 5000 is one more than the space holds, and B is listed with clusters 2 to 5001.
  const struct { std::string definitions, message; } cases[] = {
      {"A HK 1 0\na HK 1 0\n", "Duplicate parameter name: A"},
      {"A HK 1 1\n2 NONE ALL\n", "Layer     2 of the cluster is outside of the grid"},
      {"A VKCB 1 1\n1 NONE ALL\n", "no confining bed can lie below it"},
      {"A HK 1 1\n1 MX ALL\n", "Multiplier array has not been defined"},
      {"A HK 1 1\n1 NONE ZX 1\n", "Zone array has not been defined"},
      {"A HK 1 1\n1 NONE Z\n", "There were no zone values specified in the cluster"},
      {"A HK 1 -1\n", "is below 0"},
      {"A HK 1 1\nNONE ALL\nB HK 1 2500 INSTANCES 2\n",  // with the records of each parameter
       " 5001 CLUSTERS WERE SPECIFIED, BUT THERE IS SPACE FOR ONLY 5000\n           2        2500\nB\n"
       "         1         1         0         1\n         2      5001         2         1\n"},
      {"A HK 1 0 INSTANCES 0\n", "*** ERROR: NUMINST SPECIFIED LESS THAN 1 FOR PARAMETER \"A         \""},
      {"A HK 1 0 INSTANCES 1001\n", "1001 instances have been specified"},
      {"A HK 1 0 INSTANCES 2\none\nONE\n", "*** ERROR: \"one       \" IS A DUPLICATE INSTANCE NAME"},
  };
  for (const auto& c : cases) {
    Plane p(c.definitions);
    const bool layers = c.definitions.find("INSTANCES") == std::string::npos;
    // The mistake may stand in the first definition or a later one, so definitions are read until
    // one stops. The message then tells whether it stopped for the expected reason.
    EXPECT_THROW(while (true) p.define(layers), Stop) << c.definitions;
    EXPECT_NE(p.files.listing().find(c.message), std::string::npos) << c.definitions << p.files.listing();
  }
}

TEST(Parameters, MistakesInAPeriodStopTheRun) {
  const struct { std::string records, message; } cases[] = {
      {"\n", " Blank parameter name in the RCH file."},
      {"NEW\n", "The above parameter must be defined prior to its use"},
      {"E\n", " Named parameter:E          was defined as type:EVT\n"},
      {"R\n", "Blank instance name in the RCH file for parameter R"},
      {"R three\n", "The RCH file specifies undefined instance \"THREE     \" for parameter R"},
      {"R one\nR two\n", "*** ERROR: PARAMETER \"R         \" HAS ALREADY BEEN ACTIVATED THIS STRESS PERIOD"},
  };
  for (const auto& c : cases) {
    // Both definitions have 0 clusters, so only the instance names follow R, and two calls of
    // define leave unit 11 right at the records of the period.
    Plane p("R RCH 1 0 INSTANCES 2\none\ntwo\nE EVT 1 0\n" + c.records);
    p.define(false);
    p.define(false);
    std::vector<Real> RECH(12);
    int CODE = -1;
    // Two parameters are asked for, so that the second record of "R one, R two" is reached; the
    // other cases stop at their first.
    EXPECT_THROW(UPARARRSUB2(RECH, 0, 2, 11, 10, "RCH", "                RECHARGE", "RCH", CODE, p.grid,
                             p.parameters, p.files.units), Stop) << c.records;
    EXPECT_NE(p.files.listing().find(c.message), std::string::npos) << c.records << p.files.listing();
  }
}
