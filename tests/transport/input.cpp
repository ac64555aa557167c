/*
 * Runs the readers of the transport input on small files written on the spot and checks what they
 * store, list and refuse. An Input holds a folder, a grid, flow data of one period and the text of
 * a name file, which grows with each package file written. define() reads the name file and the
 * first records; read() and prepare() call it and then go on to the rest, so files and changes to
 * the flow data have to come first. The three return an empty string when the run goes on, and
 * otherwise the stop message with listings and screen output.
 */
#include <optional>

#include "block.h"
#include "flow/plainflow.h"
#include "transport/input/define.h"
#include "transport/input/maininput.h"
#include "transport/input/pattern.h"
#include "transport/input/prepare.h"
#include "transport/reports/wells.h"

// What users write for solute transport, from the QSL name file to the last record of the main input.

namespace {

// A grid of cells 10 by 10 by 1, and the files of a transport run, in a folder where they have short names.
struct Input {
  Files files;
  Units& units = files.units;
  // Taken before the constructor body changes the current directory, so the destructor can go back
  // there.
  const std::filesystem::path home = std::filesystem::current_path();
  Grid grid;
  Time time;
  Flow flow;
  std::vector<std::string_view> waterTypes;
  std::unique_ptr<Qsl> qsl;
  std::optional<Transport> transport;
  std::string names = "CLST 20 out\n";

  Input(int columns, int rows, int layers) : grid(Block::gridOf(columns, rows, layers, 10)), flow(grid) {
    // The current directory belongs to the whole process. From here on bare names such as "data"
    // mean files in this folder, so a test makes its Input before it writes any.
    std::filesystem::current_path(files.path(""));
    flow.IBOUND.fill(1);
    time.NPER = 1;
    time.PERLEN = Numbered<Real>(1, 1);
    time.NSTEP = time.SSFLAG = Numbered<int>(1, 1);
  }
  ~Input() { std::filesystem::current_path(home); }

  // The part before the space serves as file name, too: "MOC 21" writes the file MOC and adds the
  // entry "MOC 21 MOC" to the name file.
  Input& file(const std::string& typeAndUnit, const std::string& text) {
    const std::string name = typeAndUnit.substr(0, typeAndUnit.find(' '));
    std::ofstream(name) << text;
    names += typeAndUnit + " " + name + "\n";
    return *this;
  }

  // What the user is told when the run stops; blank when it goes on.
  std::string define() {
    return told([&] { qsl = QSL1BASDF(files.input(15, names), waterTypes, grid, time, units); });
  }
  std::string read() {
    const std::string stop = define();
    if (!stop.empty()) return stop;
    return told([&] {
      transport.emplace(*qsl, grid);
      QSL1BASRP(grid, time, flow, *transport, units);
    });
  }
  // The same, and what the flow model says to it.
  std::string prepare(const FlowPackage& flowPackage) {
    const std::string stop = define();
    if (!stop.empty()) return stop;
    return told([&] {
      transport.emplace(*qsl, grid);
      QSL1RP(flowPackage, time, flow, *transport, units);
    });
  }
  // Flushes first, or lines still in the buffer would be missing. The name "out" is that of the
  // default CLST entry.
  std::string listing() {
    units.flush(units.IOUTQSL);
    return fileText("out");
  }

  // Screen output is captured during the work and added to the message of a Stop. When the work
  // ends without one, the captured text is dropped, so a warning on the screen doesn't count as a
  // stop.
  template <class Work>
  std::string told(Work work) {
    testing::internal::CaptureStdout();
    std::string stop;
    try {
      work();
    } catch (const Stop& s) {
      units.flush(0);
      stop = "STOP" + s.message + "\n" + (units.IOUTQSL > 0 ? listing() : "") + files.listing();
    }
    const std::string screen = testing::internal::GetCapturedStdout();
    return stop.empty() ? "" : stop + screen;
  }
};

// A row of five cells.
const std::string start = "title\nsecond title\n1 1 1 1 1 5\n1 0 0\n0 1\n";
// Continues start. CONSTANT 3 is the concentration, CONSTANT 1 is RF and CONSTANT .25 the
// porosity. One test cuts this text at its last CONSTANT to put in other porosities, so that
// record has to stay the last.
const std::string rest = "0.5 0 1\n0 0 0 0 0 0 0\n-1\nCONSTANT 3\n0\nCONSTANT 0\nCONSTANT 1\nCONSTANT .25\n";

void expectIn(const std::string& text, const std::string& part) {
  EXPECT_NE(text.find(part), std::string::npos) << "--- not found\n" << part << "\n--- in\n" << text;
}

}  // namespace

TEST(TransportNames, Faults) {
  const struct { std::string entries, told; } cases[] = {
      {"", " QSL NAME FILE IS EMPTY."},
      {"# no entry\n\n", " QSL NAME FILE IS EMPTY."},
      {"MOC 21 data", " FIRST ENTRY IN QSL NAME FILE MUST BE \"CLST\"."},
      {"CLST 20 out\nCNCA 22 new", " MAIN QSL INPUT FILE HAS NOT BEEN OPENED."},
      {"CLST 20 out\nMOC 21 data\nMOCIMP 22 data", "ILLEGAL FILE TYPE IN NAME FILE: MOCIMP"},
      {"CLST 20 out\nMOC 21 data\nMOD 22 data", "ILLEGAL FILE TYPE IN NAME FILE: MOD"},
      {"CLST 20 out\nMOC 21 missing", "THERE IS NO SUCH FILE"},
      {"CLST 20 out\nMOC 0 data", "UNITS BEGIN AT 1"},
      {"CLST 20 out\nMOC 10 data", "IS TAKEN BY THE FILE"},
      {"CLST 20 out\nMOC 21 data\nCNCA 21 new", "IS TAKEN BY THE FILE"},
      {"CLST 10 listing", "IS TAKEN BY THE FILE"},
      {"CLST 20 data\nMOC 21 data", "IS LISTED TWICE"},
      {"CLST 20 out\nMOC 21 data\nCNCA 22 data REPLACE", "IS LISTED TWICE"},
      {"CLST 20 out\nMOC 21 data\nIPDL 22 data", " IPDL AND IPDA PACKAGES ONLY COMPATIBLE WITH MOCWT OR MOCWTI OPTIONS."},
      {"CLST 20 out\nMOCWT 21 data\nIPDL 22 data\nIPDA 23 data", " IPDL AND IPDA PACKAGES CANNOT BE USED SIMULTANEOUSLY."},
      {"CLST 20 out\nELLAM 21 data\nDK 22 data", " ELLAM AND DK PACKAGE ARE NOT COMPATIBLE."},
      {"CLST 20 out\nMOC 21 data\nAGE 22 data\nCCBD 23 data", " AGE AND CCBD PACKAGES ARE NOT COMPATIBLE."},
  };
  for (const auto& c : cases) {
    Input in(5, 1, 1);
    std::ofstream("data") << start;
    in.names = c.entries;
    expectIn(in.define(), c.told);
    // Two cases name data as an output as well, for the listing or with REPLACE. It must come
    // through unchanged, so the fault has to be found before anything is written to it.
    EXPECT_EQ(fileText("data"), start) << c.entries;
  }
}

TEST(TransportNames, AreKeptWhole) {
  Input in(5, 1, 1);
  const std::string folder(100, 'f');
  std::filesystem::create_directory(folder);
  std::ofstream(folder + "/column") << start;
  // A path of more than 100 characters, types in lower case, an entry without a file and words
  // after a path must be accepted. The comment before the CLST entry isn't echoed, the one after
  // it is.
  in.names = "# not echoed\nclst 20 out\n\n# " + std::string(100, '-') + "\nPRTP 1\nmoc 21 " + folder + "/column\n" +
             "CNCB 22 " + folder + "/new any word\n";
  EXPECT_EQ(in.define(), "");
  expectIn(in.listing(), "\n# " + std::string(100, '-') + "\n");
  EXPECT_EQ(in.listing().find("not echoed"), std::string::npos);
  EXPECT_EQ(in.qsl->files.unit("PRTP"), 1);
  EXPECT_TRUE(in.units.isBinaryOutput(22));
  EXPECT_FALSE(in.units.isOpen(15));
}

// A pattern of 0 or 2 particles doesn't fit a subgrid of 4 rows by 5 columns. The entry
// -2000000000 asks for 2000000000 × 20 cells = 40000000000 particles, more than a 32-bit int
// holds.
TEST(TransportInput, FirstRecords) {
  const struct { std::string records, told; } cases[] = {
      {"0 1 1 1 1 5", "STOP ILLEGAL QSL SUBGRID (LAYER)"},
      {"1 1 3 2 1 5", "STOP ILLEGAL QSL SUBGRID (ROW)"},
      {"1 1 1 4 1 6", "STOP ILLEGAL QSL SUBGRID (COLUMN)"},
      {"1 1 1 4 1 5\n1 0 0\n0 0", " ***ERROR*** NPTPND NOT CONSISTENT WITH SUBGRID DIMENSIONS OR DEFAULT VALUES"},
      {"1 1 1 4 1 5\n1 0 0\n0 2", " ***ERROR*** NPTPND NOT CONSISTENT WITH SUBGRID DIMENSIONS OR DEFAULT VALUES"},
      {"1 1 1 4 1 5\n1 0 0\n0 -2000000000", " ***ERROR*** TOO MANY PARTICLES"},
      {"1 1 1 4 1 5\n1 0 0\n0", "IS WANTED"},
  };
  for (const auto& c : cases) {
    Input in(5, 4, 2);
    in.file("MOC 21", "title\nsecond title\n" + c.records + "\n");
    expectIn(in.define(), c.told);
  }

  Input in(5, 4, 2);
  // Numbers may be split over lines, separated by commas and followed by words: this is layer 2,
  // rows 1 to 4, columns 1 to 5. NPMAX is given as 0 and comes out as 4 × 20 cells × 4 = 320. A
  // decay rate of .1 makes a half life of ln 2 / .1 = 6.9315.
  in.file("MOC 21", "title\nsecond title\n2 2 1,4\n1 5 the subgrid\n1 .1 -3\n0 4\n");
  EXPECT_EQ(in.define(), "");
  EXPECT_EQ(in.qsl->subgrid.NCBDYARR(), 1);
  EXPECT_EQ(in.qsl->options.NPMAX, 4 * 20 * 4);
  EXPECT_EQ(in.qsl->options.MXVACANT, 500);
  EXPECT_EQ(in.qsl->options.DIFFUS, 0);
  expectIn(in.listing(), " DECAY HALF LIFE (T), THALF= 6.9315    \n NO MOLECULAR DIFFUSION\n");
}

// Zeros leave the exponents to the program: the listed 4 4 2 4 are 2 to the powers 2, 2, 1 and 2.
// In the last case each exponent is below 12, but 7 + 7 + 7 = 21 isn't, and it is refused, too.
TEST(TransportInput, PartsOfEllam) {
  const struct { std::string records, told; } cases[] = {
      {"0 0 0 0", ""}, {"13 0 0 0", "EXPONENTS CAN BE 12 AT THE MOST"}, {"7 7 7 0", "EXPONENTS CAN BE 12 AT THE MOST"}};
  for (const auto& c : cases) {
    Input in(5, 4, 1);
    in.file("ELLAM 21", "title\nsecond title\n1 1 1 4 1 5\n1 0 0\n" + c.records + "\n");
    expectIn(in.define(), c.told);
    if (c.told.empty()) expectIn(in.listing(), "  NSC, NSR, NSL,  NT (CALCULATED)\n    4    4    2    4\n");
  }
}

// Each cell has so many particles in a row along each direction that has more than one cell.
TEST(TransportInput, ParticlePatterns) {
  // Offsets are fractions of a cell from its middle, (i + 0.5) / n - 0.5 for n in a row: n = 4
  // gives -.375 to .375. NPTPND is n to the power of the number of directions with more than one
  // cell, so 16 in two directions means n = 4. With a single cell each way the offsets are 0.
  const struct { int columns, rows, layers, NPTPND; Particles::Offset first, last; } cases[] = {
      {5, 1, 1, 1, {}, {}},
      {5, 1, 1, 2, {-.25, 0, 0}, {.25, 0, 0}},
      {1, 5, 1, 3, {0, -1. / 3, 0}, {0, 1. / 3, 0}},
      {1, 1, 5, 4, {0, 0, -.375}, {0, 0, .375}},
      {5, 5, 1, 4, {-.25, -.25, 0}, {.25, .25, 0}},
      {5, 1, 5, 9, {-1. / 3, 0, -1. / 3}, {1. / 3, 0, 1. / 3}},
      {1, 5, 5, 16, {0, -.375, -.375}, {0, .375, .375}},
      {5, 5, 5, 8, {-.25, -.25, -.25}, {.25, .25, .25}},
      {5, 5, 5, 27, {-1. / 3, -1. / 3, -1. / 3}, {1. / 3, 1. / 3, 1. / 3}},
      {1, 1, 1, 3, {}, {}},
  };
  const auto expectSame = [](const Particles::Offset& a, const Particles::Offset& b) {
    for (auto offset : {&Particles::Offset::GENPTC, &Particles::Offset::GENPTR, &Particles::Offset::GENPTL})
      EXPECT_DOUBLE_EQ(a.*offset, b.*offset);
  };
  for (const auto& c : cases) {
    Block block(c.columns, c.rows, c.layers);
    block.transport.options.NPTPND = c.NPTPND;
    Particles& particles = block.transport.particles;
    makePattern(block.transport.files, block.transport.subgrid, block.transport.options, particles, block.units);
    // The pattern has one entry more than there are particles; the last is the middle of the cell.
    ASSERT_EQ(particles.pattern.size(), c.NPTPND + 1u);
    expectSame(particles.pattern.front(), c.first);
    expectSame(particles.pattern[c.NPTPND - 1], c.last);
    expectSame(particles.pattern.back(), {});
  }
}

// Values out of range are replaced and the run goes on: CELDIS 0 becomes 0.5, and the record 0.4 1
// 7 1e-8 5 becomes 1, 2, 1, 1e-5 and 100.
TEST(TransportInput, Corrections) {
  Input in(5, 1, 1);
  in.file("MOCIMP 21", "title\nsecond title\n1 1 1 1 1 5\n0 0 0\n0 1\n0 0 1\n0.4 1 7 1e-8 5\n0 0 -2 0 0 0 -1\n-1\nCONSTANT 3\n"
                       "0\nCONSTANT 0\nCONSTANT 1\nCONSTANT 2\nCONSTANT 3\nCONSTANT 0\nCONSTANT .25\n");
  ASSERT_EQ(in.read(), "");
  const TransportOptions& o = in.transport->options;
  EXPECT_EQ(o.CELDIS, 0.5);
  EXPECT_EQ(o.FDTMTH, 1);
  EXPECT_EQ(o.NCXIT, 2);
  EXPECT_EQ(o.IDIREC, 1);
  EXPECT_EQ(o.EPSSLV, static_cast<Real>(1e-5));
  EXPECT_EQ(o.MAXIT, 100);
  EXPECT_EQ(in.transport->solute.RF[0], 1);
  const std::string listing = in.listing();
  for (const char* line :
       {"\n  CELDIS=     0.000000\n", "\n  CELDIS MUST BE GREATER THAN 0, WILL BE SET TO 0.5\n",
        "\n***WARNING***NPNTVL=  -2: OUT OF RANGE\n",
        "\nNPNTPL=   -1: PARTICLE LOCATIONS WILL BE WRITTEN AT THE END OF EVERY FLOW TIME STEP\n",
        "\n*** NOTE ***   RF for subgrid layer   1 was input as 0.0 and redefined as RF = 1.0\n"})
    expectIn(listing, line);
}

TEST(TransportInput, MainRecordFaults) {
  const struct { std::string from, to, told; } cases[] = {
      {"0.5 0 1", "0.5 0 3", "****ERROR*****  INTRPL =      3 OUT OF RANGE"},
      {"CONSTANT 1\n", "CONSTANT .5\n", "0.0 < RF < 1.0 for subgrid layer   1"},
      {"CONSTANT 1\n", "CONSTANT -1\n", "RF for subgrid layer   1 read in as < 0.0"},
      {"CONSTANT .25\n", "", "IS WANTED"},
  };
  for (const auto& c : cases) {
    Input in(5, 1, 1);
    std::string records = rest;
    // The text to replace must occur in rest, or replace() throws for a position past the end. The
    // empty replacement drops the last record, so the reader runs out of input.
    records.replace(records.find(c.from), c.from.size(), c.to);
    in.file("MOC 21", start + records);
    expectIn(in.read(), c.told);
  }
  Input in(5, 1, 1);
  in.grid.DELR[4] = 11;
  in.file("MOC 21", start + rest);
  expectIn(in.read(), " TRANSPORT SUBGRID DOES NOT HAVE UNIFORM DELCOL");
}

// Concentrations around a subgrid that is smaller than the grid on all sides: as a list, and by cell.
TEST(TransportInput, Boundary) {
  // The subgrid is cells 2 to 3 each way, 8 nodes counted by column, then row, then layer: node 0
  // is grid cell (2, 2, 2), node 1 is (3, 2, 2), and node 4 begins the second layer.
  const std::string head = "title\nsecond title\n2 3 2 3 2 3\n1 0 0\n0 1\n0.5 0 1\n0 0 0 0 0 0 0\n-1\nCONSTANT 3\nCONSTANT 4\n";
  const std::string tail = "2\n-1 7\n-2 8\nCONSTANT 0\nCONSTANT 0\nCONSTANT 1\nCONSTANT .25\nCONSTANT .3\n";
  for (const bool byCell : {false, true}) {
    Input in(4, 4, 4);
    in.flow.IBOUND[in.grid.cell(2, 2, 2)] = -1;
    in.flow.IBOUND[in.grid.cell(3, 2, 2)] = 0;
    // By cell the order is above, the subgrid layers, below; the list has the layers first, then
    // above and below. The single 9, in the last row and column of the second layer, belongs to
    // node 7.
    if (byCell) in.file("CBDY 22", "CONSTANT 12\nCONSTANT 10\nINTERNAL 1 (FREE) -1\n11 11\n11 9\nCONSTANT 13\n");
    in.file("MOC 21", head + (byCell ? "" : "INTERNAL 1 (FREE) -1\n10 11 12 13\n") + tail);
    ASSERT_EQ(in.read(), "");
    const Transport& t = *in.transport;
    EXPECT_EQ(t.solute.CONC[0], 3);
    EXPECT_EQ(t.solute.CONC[1], -1);  // no water
    EXPECT_EQ(t.solute.CONC[4], 4);
    EXPECT_EQ(t.sources.FHCONC[0], 7);
    EXPECT_EQ(t.sources.FHCONC[2], 0);
    const struct { int cell; Side side; double C; } faces[] = {
        {0, Side::Left, 10}, {4, Side::Back, 11}, {7, Side::Right, byCell ? 9. : 11.}, {0, Side::Upper, 12}, {7, Side::Lower, 13}};
    for (const auto& f : faces) EXPECT_EQ(t.sources.CPRIME(f.cell, f.side, t.subgrid), f.C) << byCell << f.C;
  }
}

// Height 0 leaves the third column without thickness. That passes in a cell with IBOUND 0 and
// porosity 0; a constant head there stops the run, and so does porosity 0 where there is
// thickness.
TEST(TransportInput, AgreesWithTheFlowModel) {
  const struct { int IBOUND; double height, POROS; std::string told; } cases[] = {
      {1, 1, .25, ""},
      {0, 0, 0, ""},
      {-1, 0, .25, "THICKNESS = 0 and IBOUND VALUE < 0   AT NODE   3   1   1\n\n***WARNING***  THICKNESS = 0 and POROSITY > 0"},
      {1, 1, 0, "POROSITY  = 0 and THICKNESS > 0      AT NODE   3   1   1\n\n\n\n***FATAL ERROR*** SIMULATION TERMINATED"},
  };
  for (const auto& c : cases) {
    Input in(5, 1, 1);
    in.flow.IBOUND[2] = c.IBOUND;
    in.grid.BOTELEV[2] = c.height;
    std::ostringstream porosity;
    porosity << "INTERNAL 1 (FREE) -1\n2*.25 " << c.POROS << " 2*.25\n";
    in.file("MOC 21", start + rest.substr(0, rest.rfind("CONSTANT")) + porosity.str());
    const std::string told = in.prepare(PlainFlow(in.grid));
    // expectIn() finds an empty text anywhere, so runs that go on are compared exactly.
    if (c.told.empty()) EXPECT_EQ(told, "");
    else expectIn(told, c.told);
  }
}

// At a water table the pores that drain are those that hold solute. Transport tells when the two numbers differ, and
// which other packages it knows nothing of.
TEST(TransportInput, WarnsOfTheFlowModel) {
  Input in(5, 1, 1);
  in.time.SSFLAG[1] = 0;
  in.file("MOC 21", start + rest);
  PlainFlow flowPackage(in.grid);
  flowPackage.convertible = flowPackage.wettable = true;
  flowPackage.SY = 0.25 + 2e-5;
  in.waterTypes = {"STR"};
  ASSERT_EQ(in.prepare(flowPackage), "");
  const std::string listing = in.listing();
  for (const char* text : {"LAYER   1 POROSITY AND STORAGE COEF DO NOT MATCH", "WETTING OPTION NOT SUPPORTED IN QSL",
                           "STR PACKAGE NOT SUPPORTED BY QSL PROCESS", "TO REPRESENT STREAMS, USE SFR PACKAGE WITH QSL"})
    expectIn(listing, text);
}

// The files of transport stand in a name file of their own: nobody else takes them back for another pass.
TEST(TransportInput, IsReadAgain) {
  Input in(5, 1, 1);
  // The observation at layer 1, row 1, column 3 is cell 2, counted from 0.
  in.file("OBS 23", "1 0\n1 1 3 24\n").file("MOC 21", start + rest);
  ASSERT_EQ(in.read(), "");
  for (int pass = 2; pass < 4; ++pass) {
    QSL1REWIND(in.qsl->files, in.units);
    // A new Transport for each pass, so values left from an earlier one can't be taken for values
    // read in this one.
    Transport again(*in.qsl, in.grid);
    QSL1BASRP(in.grid, in.time, in.flow, again, in.units);
    QSL1OBSRP(23, again.subgrid, again.options, again.outputs, in.units);
    EXPECT_EQ(again.solute.CONC[4], 3);
    EXPECT_EQ(again.water.POROS[4], Real{0.25});
    EXPECT_EQ(again.outputs.wells.at(0).cell, 2);
  }
}
