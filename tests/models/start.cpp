// How a run begins and ends: what the user can ask for, what can be wrong with it, and what the exit status says.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <regex>

#include "models/model.h"

namespace {

// Three cells in a row between the constant heads 10 and 0; the listing is m.lst.
void writeDeck(Model& m) {
  m.file("m.nam", "LIST 10 m.lst\nBAS6 11 bas.txt\nDIS 12 dis.txt\nLPF 13 lpf.txt\nPCG 14 pcg.txt\n");
  m.file("bas.txt", "FREE\nINTERNAL 1 (FREE) 0\n-1 1 -1\n999.\nINTERNAL 1 (FREE) 0\n10 5 0\n");
  m.file("dis.txt", "1 1 3 1 4 2\n0\nCONSTANT 100\nCONSTANT 100\nCONSTANT 0\nCONSTANT -10\n1 1 1 SS\n");
  m.file("lpf.txt", "0 -1E30 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\n");
  m.file("pcg.txt", "20 30 1\n1E-6 1E-6 1 2 0 0 1\n");
}

// Only the first occurrence is changed, so `from` must be long enough to hit the right place. A
// text that isn't found marks the test as failed, but the assertion leaves only this function: the
// caller goes on with the file as it was.
void replace(Model& m, const std::string& file, const std::string& from, const std::string& to) {
  std::string text = m.read(file);
  const auto at = text.find(from);
  ASSERT_NE(at, text.npos) << from;
  m.file(file, text.replace(at, from.size(), to));
}

// One change to a good deck and the words it must bring. An empty text is found in any output, so
// it asks for nothing.
struct Fault {
  std::string what, file, from, to;  // the change to the deck
  std::string screen, listing;       // texts that must be there
};

}  // namespace

TEST(Start, FindsTheNameFile) {
  const std::string ended = " Normal termination of AQUILEX-2000\n";
  // The arguments pass through a shell, so "' '" reaches the program as one argument that holds a
  // single blank. A blank line as the answer to the question is a normal end with status 0; an
  // input that ends without any line is a failure with status 1.
  struct { std::string arguments, typed; int status; std::string screen; } cases[] = {
      {"m.nam", "", 0, " Using NAME file: m.nam\n"},
      {"m", "", 0, " Using NAME file: m.nam\n"},
      {"", "m\n", 0, "  Enter the name of the NAME FILE: \n Using NAME file: m.nam\n"},
      {"' '", "'my model' m\n", 0, " Using NAME file: my model.nam\n"},
      {"", "\n", 0, "  Enter the name of the NAME FILE: \n"},
      {"", "", 1, "  Enter the name of the NAME FILE: \n"},  // a script without an argument and without a keyboard
      {"nix", "", 1, " Can't find name file nix or nix.nam\n"},
      {"folder", "", 1, " Can't find name file folder or folder.nam\n"}};
  for (const auto& c : cases) {
    SCOPED_TRACE("'" + c.arguments + "', typed '" + c.typed + "'");
    Model m("start-names");
    writeDeck(m);
    // The copy has a blank in its name, so it is found only if the quotes in the typed answer are
    // respected and the word behind them is left out.
    m.file("my model.nam", m.read("m.nam"));
    // A folder can exist under the name asked for and still be no name file; the last case wants
    // the same message as for a name that isn't there.
    std::filesystem::create_directory(m.folder / "folder");
    EXPECT_EQ(m.command(c.arguments, "simulator", c.typed), c.status);
    EXPECT_NE(m.screen.find(c.screen), std::string::npos) << m.screen;
    // Two truth values are compared: the closing line must be the last thing on the screen where
    // status 0 is expected, and must not be last where 1 is.
    EXPECT_EQ(m.screen.ends_with(ended), c.status == 0) << m.screen;
    EXPECT_FALSE(std::filesystem::exists(m.folder / "aqlxerr.p00"));
  }
}

// Whoever keeps the output in a file, or throws it away, still reads on standard error why there are no results.
TEST(Start, TheReasonIsOnStandardError) {
  struct { std::string name, file, from, to, reason; } cases[] = {
      {"no name file", "", "", "", " Can't find name file nix or nix.nam\n"},
      {"no unit", "m.nam", "PCG 14", "PCG x", "ERROR CONVERTING \"x\" TO AN INTEGER IN LINE:\n PCG x"},
      {"no file", "m.nam", "pcg.txt", "pcg.tx", " *** ERROR OPENING FILE \"pcg.tx\" ON UNIT    14\n"},
      {"no number", "bas.txt", "10 5 0", "10 5 O", " A REAL NUMBER IS WANTED, NOT \"O\"\n 10 5 O\n      ^\n"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Model m("start-standard-error");
    writeDeck(m);
    // The case without a file leaves the deck alone and asks for a name file that doesn't exist.
    if (!c.file.empty()) replace(m, c.file, c.from, c.to);
    const std::string name = c.file.empty() ? "nix" : "m.nam";
    // The redirections travel inside the argument string and work because a shell reads it. Behind
    // "; true", anything that follows on the command line belongs to `true` and can't redirect the
    // simulator's own output.
    m.command(name + " > /dev/null 2> error.txt; true");
    EXPECT_NE(m.read("error.txt").find(c.reason), std::string::npos) << m.read("error.txt");
    EXPECT_EQ(m.command(name), 1);  // both on one screen: once is enough
    // The first 25 characters stay within the first line of each reason: for the missing name file
    // they are exactly " Can't find name file nix". The second search starts one character behind
    // the first hit, so any later copy is found.
    const auto first = m.screen.find(c.reason.substr(0, 25));
    EXPECT_NE(first, std::string::npos) << m.screen;
    EXPECT_EQ(m.screen.find(c.reason.substr(0, 25), first + 1), std::string::npos) << m.screen;
  }
}

// Each case spoils one spot of a deck that otherwise runs. The run must end with status 1, without
// the words of a normal end, and with the reason on the screen, in the listing, or in both.
TEST(Start, StopsWhenTheInputIsWrong) {
  // The cases show the order of the numbers. In `grid` they are layers, rows, columns and stress
  // periods, then two more; in `period` they are length, time steps, multiplier and kind.
  const std::string grid = "1 1 3 1 4 2", period = "1 1 1 SS";
  // Some values sit just past a limit. 3 x 30000 x 30000 is 2.7e9 cells, more than a signed 32-bit
  // number holds, while 20000 x 20000 is 4e8, which gets as far as the allocation. "Inf" is
  // refused as it is read, but 1E308 is a valid number and overflows only when multiplied by the
  // thickness of 10. With a length of 1e308 the flow of 50 between the heads gives a volume of
  // 5e309, beyond the largest double of about 1.8e308.
  const Fault cases[] = {
      {"first entry", "m.nam", "LIST 10", "DATA 10", "FIRST ENTRY IN NAME FILE MUST BE \"GLOBAL\" OR \"LIST\".", ""},
      {"unknown type", "m.nam", "PCG 14", "PCJ 14", "LINE 5 OF FILE \"m.nam\"", "ILLEGAL FILE TYPE IN NAME FILE: PCJ"},
      {"no basic package", "m.nam", "BAS6 11 bas.txt\n", "", "m.nam", "BAS PACKAGE FILE HAS NOT BEEN OPENED."},
      {"no grid", "m.nam", "DIS 12 dis.txt\n", "", "m.nam", "DIS file must be specified for AQUILEX to run"},
      {"no flow", "m.nam", "LPF 13", "OC 13", "m.nam", "ONE LAYER FLOW PACKAGE (BCF6, LPF OR HUF2); IT LISTS 0"},
      {"two flows", "m.nam", "LPF", "BCF6 15 lpf.txt\nLPF", "m.nam", "(BCF6, LPF OR HUF2); IT LISTS 2"},
      {"no solver", "m.nam", "PCG 14", "GMG 14", "m.nam", "THE NAME FILE MUST LIST A SOLVER: SIP, DE4, SOR OR PCG"},
      {"multigrid", "m.nam", "PCG 14", "LMG 14", "THE ALGEBRAIC MULTIGRID SOLVER IS NOT AVAILABLE",
       "THE ALGEBRAIC MULTIGRID SOLVER IS NOT AVAILABLE"},
      {"unit of the name file", "m.nam", "PCG 14", "PCG 99", "m.nam", "UNIT    99 CANNOT BE GIVEN TO A FILE"},
      {"unit 0", "m.nam", "PCG 14", "PCG 0", "m.nam", "UNIT     0 CANNOT BE GIVEN TO A FILE"},
      {"unit of the listing", "m.nam", "PCG 14", "PCG 10", "m.nam", "UNIT    10 IS THE LISTING"},
      {"unit of a package", "m.nam", "PCG 14", "PCG 13", "m.nam", "UNIT    13 IS GIVEN TO TWO FILES: lpf.txt AND pcg.txt"},
      {"missing file", "m.nam", "pcg.txt", "pcg.tx", "*** ERROR OPENING FILE \"pcg.tx\" ON UNIT    14",
       "*** ERROR OPENING FILE \"pcg.tx\" ON UNIT    14\n       SPECIFIED FILE STATUS: OLD\n"},
      {"one file read and written", "m.nam", "PCG", "DATA 20 ./bas.txt\nPCG", "ERROR OPENING FILE \"./bas.txt\"", ""},
      {"1001 periods", "dis.txt", grid, "1 1 3 1001 4 2", "LINE 1 OF FILE \"dis.txt\"",
       " THE MAXIMUM NUMBER OF STRESS PERIODS IS: 1000\n ABORTING BECAUSE THE MAXIMUM IS EXCEEDED\n"},
      {"1000 layers", "dis.txt", grid, "1000 1 3 1 4 2", "", "YOU HAVE SPECIFIED MORE THAN 999 MODEL LAYERS\n"},
      {"no columns", "dis.txt", grid, "1 1 0 1 4 2", "", "A GRID HAS AT LEAST ONE LAYER, ONE ROW AND ONE COLUMN"},
      {"negative periods", "dis.txt", grid, "1 1 3 -1 4 2", "", "AND NO FEWER THAN 0 STRESS PERIODS"},
      {"too many cells", "dis.txt", grid, "3 30000 30000 1 4 2", "", "MORE CELLS THAN AN ARRAY CAN HOLD"},
      {"too little memory", "dis.txt", grid, "1 20000 20000 1 4 2", "ALLOCATION OF ARRAYS GX, GZ, AND IG FAILED,", ""},
      {"negative width", "dis.txt", "CONSTANT 100", "CONSTANT -100", "COLUMNS AND ROWS MUST BE WIDER THAN 0", ""},
      {"endless volume", "dis.txt", period, "1e308 1 1 SS", "Its listing is m.lst",
       " THE BUDGET TERM \"   CONSTANT HEAD\" IS NOT A FINITE NUMBER AT THE END OF TIME STEP   1 IN STRESS PERIOD    1"},
      {"no step", "dis.txt", period, "1 0 1 SS", "LINE 7 OF FILE \"dis.txt\"",
       "\n\n THERE MUST BE AT LEAST ONE TIME STEP IN EVERY STRESS PERIOD\n"},
      {"no state", "dis.txt", period, "1 1 1", "", " SSFLAG MUST BE EITHER \"SS\" OR \"TR\" -- STOP EXECUTION"},
      {"no length", "dis.txt", period, "0 1 1 TR", "", "PERLEN MUST NOT BE 0.0 FOR TRANSIENT STRESS PERIODS"},
      {"no multiplier", "dis.txt", period, "1 1 0 SS", "", "TSMULT MUST BE GREATER THAN 0.0"},
      {"negative length", "dis.txt", period, "-1 1 1 SS", "", "PERLEN CANNOT BE LESS THAN 0.0"},
      {"infinite conductivity", "lpf.txt", "CONSTANT 1", "CONSTANT Inf", "LINE 7 OF FILE \"lpf.txt\"",
       "ERROR CONVERTING \"Inf\" TO A REAL NUMBER"},
      {"infinite transmissivity", "lpf.txt", "CONSTANT 1", "CONSTANT 1E308", "NOT A FINITE NUMBER", "NOT A FINITE NUMBER"}};
  for (const Fault& c : cases) {
    SCOPED_TRACE(c.what);
    Model m("start-wrong");
    writeDeck(m);
    replace(m, c.file, c.from, c.to);
#ifdef __SANITIZE_ADDRESS__
    if (c.what == "too little memory") continue;  // the sanitizer takes more than the limit for itself
    EXPECT_EQ(m.command("m.nam"), 1);
#else
    // Limits are inherited by the processes a program starts, so the limit is set here for the
    // simulator and taken back right after it. The hard limit stays as it was, because an ordinary
    // process that lowers it can't raise it again.
    rlimit before;
    getrlimit(RLIMIT_AS, &before);
    const rlimit limited{rlim_t(4) << 30, before.rlim_max};  // 4 GB, whatever this machine has
    setrlimit(RLIMIT_AS, &limited);
    EXPECT_EQ(m.command("m.nam"), 1);
    setrlimit(RLIMIT_AS, &before);
#endif
    EXPECT_NE(m.screen.find(c.screen), std::string::npos) << m.screen;
    EXPECT_EQ(m.screen.find("Normal termination"), std::string::npos) << m.screen;
    // Blanks at the ends of lines are removed first, so that expected texts that run over several
    // lines match a listing whose lines are padded.
    const std::string all = std::regex_replace(m.read("m.lst"), std::regex(" +\n"), "\n");
    EXPECT_NE(all.find(c.listing), std::string::npos) << all;
  }
}

// A listing of its own for each pass leaves the reason in the other one: the screen tells it all the same.
TEST(Start, TheScreenSaysWhyARunStops) {
  Model m("start-reason");
  writeDeck(m);
  replace(m, "m.nam", "LIST 10 m.lst", "GLOBAL 10 m.glo\nLIST 20 m.lst");
  replace(m, "m.nam", "PCG 14 pcg.txt", "PCG 14 pcg.txt\nWELL 15 wells.txt");
  EXPECT_EQ(m.command("m.nam"), 1);
  // Reason and place are searched as one text, so the place must follow the reason directly.
  EXPECT_NE(m.screen.find(" ILLEGAL FILE TYPE IN NAME FILE: WELL\nStopped while reading LINE 7 OF FILE \"m.nam\""),
            std::string::npos) << m.screen;
}

// A name file that gives one file to read and to replace is refused before the file is empty.
TEST(Start, InputIsNotReplaced) {
  // In the first case the listing itself would replace dis.txt, in the second a data file would,
  // under another spelling of the same path. Both entries stand before the DIS line, so opening
  // files one by one while reading would empty the grid before the clash is seen.
  for (const std::string first : {"LIST 10 dis.txt\n", "LIST 10 m.lst\nDATA 30 ./dis.txt REPLACE\n"}) {
    Model m("start-replaced");
    writeDeck(m);
    const std::string grid = m.read("dis.txt");
    replace(m, "m.nam", "LIST 10 m.lst\n", first);
    EXPECT_EQ(m.command("m.nam"), 1);
    EXPECT_NE(m.screen.find("IS LISTED TWICE, AND ONE ENTRY WOULD REPLACE IT"), std::string::npos) << m.screen;
    EXPECT_EQ(m.read("dis.txt"), grid);
  }
}

// Numbers without sense end in a message, whatever has to deal with them.
TEST(Start, EverySolverReportsSenselessEquations) {
  Model gravel = Model::example("gravel");
  // The search text includes the exact blanks and the word CHANI from the example's file; if that
  // line is laid out anew there, this replacement no longer finds it.
  replace(gravel, "gravel.lpf", "1.                       CHANI", "1E308");
  EXPECT_EQ(gravel.command("gravel"), 1);
  for (const std::string solver : {"SIP", "SOR", "DE4"}) {
    SCOPED_TRACE(solver);
    // Each solver reads its own layout. The last branch serves DE4 and whatever else is added to
    // the list, so a new solver needs a branch here.
    const std::string input = solver == "SIP"   ? "50 5\n1 1E-6 1 0 0\n"
                              : solver == "SOR" ? "50\n1 1E-6 0\n"
                                                : "50 0 0 0\n1 0 1 1E-6 0\n";
    Model m("start-senseless");
    writeDeck(m);
    replace(m, "m.nam", "PCG 14 pcg.txt", solver + " 14 solver.txt");
    m.file("solver.txt", input);
    // The first run shows that the solver's input is good. Only the conductivity changes before
    // the second, so the failure there comes from the numbers and not from the deck.
    EXPECT_EQ(m.command("m.nam"), 0) << m.read("m.lst");
    replace(m, "lpf.txt", "CONSTANT 1", "CONSTANT 1E308");
    EXPECT_EQ(m.command("m.nam"), 1) << m.read("m.lst");
  }
}

// A full disk is a failure, at whatever moment it shows; a screen that nobody reads is none.
TEST(Start, ResultsThatCannotBeWritten) {
  Model m("start-full");
  writeDeck(m);
  const std::string deck = m.read("m.nam");
  // `true` ends without reading, so the simulator may find its screen closed. The status of a
  // pipeline is that of its last command and says nothing about the simulator; the time summary in
  // the listing shows that the run went on to its end.
  m.command("m.nam | true");
  EXPECT_NE(m.read("m.lst").find("TIME SUMMARY"), std::string::npos);
  // On Linux every write to /dev/full fails as if the disk had no room left, although opening it
  // succeeds.
  m.file("m.nam", std::regex_replace(deck, std::regex("m.lst"), "/dev/full"));
  EXPECT_EQ(m.command("m.nam"), 1) << m.screen;
}

namespace {

// Many steps on a small grid, or a few on a larger one. Heads are saved in the first nine, and flows on the unit given.
Model longRun(const std::string& name, int side, int steps, const std::string& flows) {
  Model m(name);
  const std::string n = std::to_string(side);
  // The length of the period equals the number of its steps and the multiplier is 1, so each step
  // has length 1 however many are asked for.
  m.package("DIS", "1 " + n + " " + n + " 1 4 2\n0\nCONSTANT 10\nCONSTANT 10\nCONSTANT 0\nCONSTANT -10\n" +
                       std::to_string(steps) + " " + std::to_string(steps) + " 1 TR\n");
  m.package("BAS6", "FREE\nCONSTANT 1\n999.\nCONSTANT 5\n").package("PCG", "20 30 1\n1E-6 1E-6 1 2 0 0 1\n");
  m.package("LPF", flows + " -1E30 0\n0\n0\n1\n0\n0\nCONSTANT 1\nCONSTANT 1\nCONSTANT 1E-5\n").saveAll(false, 1, 9);
  return m;
}

}  // namespace

TEST(Start, AKilledRunKeepsWhatItSaved) {
  // Ten million steps keep the first run busy until it is killed; a run that ended by itself would
  // prove nothing here.
  Model m = longRun("start-killed", 3, 10'000'000, "51");
  m.writeNames();
  // The first run works in the background until its listing reaches step 10, when nine steps have
  // been saved; `kill -0` ends the waiting if that run has died. The second run must come before
  // the kill, since it is to be refused while the first still holds the files. `kill -9` leaves a
  // process no chance to write out what it holds in memory, so whatever is read below was already
  // in the files.
  m.file("run.sh", BUILD_DIR + "/simulator model.nam > screen.txt &\n"
                   "while kill -0 $! && ! grep -q 'NO OUTPUT CONTROL.*STEP  10$' model.lst; do sleep 0.01; done\n" +
                   BUILD_DIR + "/simulator model.nam > second.txt\n"
                   "kill -9 $!\n");
  // The shell's error output is thrown away, because grep complains as long as the listing doesn't
  // exist yet.
  std::system(("cd '" + m.folder.string() + "' && sh run.sh 2> /dev/null").c_str());
  EXPECT_NE(m.read("second.txt").find("ANOTHER RUN IS WRITING THE FILE"), std::string::npos) << m.read("second.txt");
  EXPECT_TRUE(m.lists("TIME SUMMARY AT END OF TIME STEP   9")) << m.listing();
  EXPECT_EQ(m.headRecords().size(), 9u);
  EXPECT_LT(m.worstBalance(), 1e-9);
}

// The file of heads has room for one time step. The rest of the second one is there all the same.
TEST(Start, AFileThatCannotGrowEndsTheRunInWords) {
  Model m = longRun("start-limit", 100, 3, "0");
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // A record of heads takes 52 bytes and 8 for each cell, here 52 + 10000 x 8 = 80052. One fits
  // into 100000 bytes, and the second would end at 160104.
  const rlimit small{100'000, usual.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  const int status = m.run();
  // The limit also holds for files this test process writes, so it is lifted before anything else
  // is done. A process that goes past it is by default killed by a signal; status 1 and a message
  // show that the simulator survives that and reports the failed write.
  setrlimit(RLIMIT_FSIZE, &usual);
  EXPECT_EQ(status, 1) << m.listing();
  EXPECT_NE(m.screen.find("ERROR WRITING FILE \"heads.bin\" ON UNIT 50:\n THE FILE CAN'T BE WRITTEN TO ITS END: File too"),
            std::string::npos) << m.screen;
  EXPECT_TRUE(m.lists("TIME SUMMARY AT END OF TIME STEP   2")) << m.listing();
}

// Until there are new results, nothing costs the user the old ones.
TEST(Start, AMistakeInTheInputKeepsTheLastResults) {
  Model m("start-keeps");
  writeDeck(m);
  // The match starts at the second line of lpf.txt, not at the 0 that ends the first, because two
  // more zeros follow that one before the 1.
  replace(m, "lpf.txt", "0\n0\n1\n", "1\n0\n1\n");  // a water table
  m.file("oc.txt", "HEAD SAVE UNIT 50\nPERIOD 1 STEP 1\nSAVE HEAD\n");
  m.file("m.nam", m.read("m.nam") + "OC 15 oc.txt\nDATA(BINARY) 50 heads.bin REPLACE\n");
  ASSERT_EQ(m.command("m.nam"), 0) << m.screen;
  const std::string heads = m.read("heads.bin");
  // One record for three cells: 52 bytes of header and three numbers of 8 bytes, 76 in all. This
  // makes sure that there are results to lose before the mistakes begin.
  ASSERT_EQ(heads.size(), 52 + 3 * 8u);
  // The mistakes show at different moments: while text is read, when a file is opened for a second
  // use, and when the cells are checked. The bottom of 10 lies above the top of 0, and the given
  // head of -20 lies below the bottom of -10. The last one saves on unit 51, which has no file,
  // and the message offers the line to add to the name file.
  const Fault mistakes[] = {{"a typing error", "lpf.txt", "CONSTANT 1", "CONSTNAT 1", "CONSTNAT", ""},
                            {"a restart from them", "bas.txt", "INTERNAL 1 (FREE) 0\n10 5 0",
                             "OPEN/CLOSE heads.bin 1 (BINARY) 0", "ANOTHER UNIT USES THE FILE", ""},
                            {"the same by unit", "bas.txt", "INTERNAL 1 (FREE) 0\n10 5 0", "EXTERNAL 50 1 (BINARY) 0",
                             "THE FILE IS OPEN TO BE REPLACED, NOT TO BE READ", ""},
                            {"a bottom above its top", "dis.txt", "-10", "10", "Negative cell thickness", ""},
                            {"a given head below its cell", "bas.txt", "10 5 0", "10 5 -20", "CONSTANT-HEAD", ""},
                            {"results without a file", "oc.txt", "50", "51", " DATA(BINARY)  51  m.heads  REPLACE\n", ""}};
  for (const Fault& c : mistakes) {
    SCOPED_TRACE(c.what);
    // The text is kept and put back after the run, so that each case has one mistake only and the
    // run behind the loop has none.
    const std::string right = m.read(c.file);
    replace(m, c.file, c.from, c.to);
    EXPECT_EQ(m.command("m.nam"), 1);
    EXPECT_NE(m.screen.find(c.screen), std::string::npos) << m.screen;
    EXPECT_TRUE(m.read("heads.bin") == heads);
    m.file(c.file, right);
  }
  EXPECT_EQ(m.command("m.nam"), 0);
  EXPECT_TRUE(m.read("heads.bin") == heads);

  // In a batch each model has results of its own to lose.
  m.file("low.txt", std::regex_replace(m.read("dis.txt"), std::regex("-10"), "10")).file("low.bin", "old");
  // The pattern is in small letters, so "DIS 12 dis.txt" becomes "DIS 12 low.txt" and the file
  // type stays. The second model thus reads a grid whose bottom is above its top and stops: its
  // low.bin must still say "old", while the model before it has replaced heads.bin.
  m.file("low.nam", std::regex_replace(std::regex_replace(m.read("m.nam"), std::regex("dis"), "low"), std::regex("heads.bin"), "low.bin"));
  m.file("heads.bin", "old").file("aquilex.bf", "m.nam\nlow.nam\n");
  EXPECT_EQ(m.command(""), 1);
  EXPECT_TRUE(m.read("heads.bin") == heads);
  EXPECT_EQ(m.read("low.bin"), "old");
}

// Where no water moves there is no equation to solve, but a result.
TEST(Start, HeadsOfZeroReplaceOlderOnes) {
  Model m("start-zero");
  writeDeck(m);
  // Both constant heads and the starting head are now 0, so there is no difference that could
  // drive a flow.
  replace(m, "bas.txt", "10 5 0", "0 0 0");
  m.file("oc.txt", "HEAD SAVE UNIT 50\nPERIOD 1 STEP 1\nSAVE HEAD\n").file("heads.bin", "old").file("flows.bin", "old");
  m.file("m.nam", m.read("m.nam") + "OC 15 oc.txt\nDATA(BINARY) 50 heads.bin REPLACE\nDATA(BINARY) 51 flows.bin REPLACE\n");
  ASSERT_EQ(m.command("m.nam"), 0) << m.screen;
  EXPECT_NE(m.read("m.lst").find("NO FLOW EQUATION TO SOLVE"), std::string::npos);
  EXPECT_EQ(m.headRecords()[0].values, std::vector<double>(3));
  // Nothing is saved on unit 51, but the run succeeds, so the file listed with REPLACE must be
  // emptied all the same; otherwise older flows would pass for results of this run.
  EXPECT_EQ(m.read("flows.bin"), "");
}

TEST(Start, NameFileListsTwoListingsCommentsAndData) {
  Model m("start-entries");
  writeDeck(m);
  const std::string longName = std::string(150, 'x') + "/" + std::string(150, 'y');  // lines aren't cut at 200 columns
  std::filesystem::create_directory(m.folder / std::string(150, 'x'));
  m.file("old.txt", "left over\n");
  // The entries mix capitals and small letters, and hold a quoted name with a blank. The comment
  // before the first entry comes when no listing is open yet and must not appear in it; the one
  // between the entries must.
  m.file("m.nam",
         "\n# before the first entry\nglobal 9 m.glo\nList 10 m.lst\nbas6 11 bas.txt\n# Source: well logs\n"
         "DIS 12 dis.txt\nlpf 13 lpf.txt\npcg 14 pcg.txt\n"
         "data(binary) 50 'my heads.bin' new\nDATA 51 " + longName + " replace\nDATA 52 old.txt REPLACE\n");
  ASSERT_EQ(m.command("m"), 0) << m.screen;
  const std::string global = std::regex_replace(m.read("m.glo"), std::regex(" +\n"), "\n");
  EXPECT_EQ(global.find("before the first entry"), std::string::npos);
  for (const char* text : {"\n This model run produced both GLOBAL and LIST files.  This is the GLOBAL file.\n",
                           "\n GLOBAL LISTING FILE: m.glo\n                         UNIT    9\n\n OPENING m.lst\n",
                           "\n# Source: well logs\n",
                           "STATUS:UNKNOWN\n FORMAT:BINARY                 ACCESS:SEQUENTIAL\n",
                           "TOP ELEVATION OF LAYER 1"})
    EXPECT_NE(global.find(text), std::string::npos) << text;
  const std::string list = m.read("m.lst");
  EXPECT_NE(list.find("GLOBAL and LIST files.  This is the LIST file.\n"), std::string::npos);
  EXPECT_NE(list.find("SOLVING FOR HEAD"), std::string::npos);
  EXPECT_TRUE(std::filesystem::exists(m.folder / "my heads.bin"));
  EXPECT_TRUE(std::filesystem::exists(m.folder / longName));
  // Replacing a file that the run never writes to leaves it empty.
  EXPECT_EQ(m.read("old.txt"), "");
}

TEST(Start, BatchGoesOnBehindAMissingNameFile) {
  Model m("start-batch");
  writeDeck(m);
  m.file("n.nam", std::regex_replace(m.read("m.nam"), std::regex("m.lst"), "n.lst"));
  // Lines that are empty or hold only blanks are passed over and leave no trace in the report.
  // With this file in the folder the argument isn't looked at: "ignored" appears neither in the
  // report nor among the missing names.
  m.file("aquilex.bf", "\nm.nam\n   \nnix\nn.nam\n");
  EXPECT_EQ(m.command("ignored"), 1);  // one name file was not there
  EXPECT_EQ(m.screen.find("Normal termination"), std::string::npos) << m.screen;
  EXPECT_NE(m.screen.find("\n Name files in aquilex.bf that do not exist: nix\n"), std::string::npos) << m.screen;
  EXPECT_EQ(m.read("aqlbatch.rpt"),
            "  Runs: AQUILEX MODEL BATCH-MODE REPORT\n\n m.nam\n\n nix\n  Specified name file does not exist.\n"
            "  Processing will continue with the next name file in aquilex.bf.\n\n n.nam\n");
  // Apart from its own name, the listing behind the missing model must be the same as the one
  // before it.
  EXPECT_EQ(m.read("n.lst"), std::regex_replace(m.read("m.lst"), std::regex("m.lst"), "n.lst"));

  m.file("aquilex.bf", "m.nam\n");
  EXPECT_EQ(m.command(""), 0);
  EXPECT_TRUE(m.screen.ends_with(" Normal termination of AQUILEX-2000\n")) << m.screen;
  EXPECT_EQ(m.read("aqlbatch.rpt"), "  Runs: AQUILEX MODEL BATCH-MODE REPORT\n\n m.nam\n");  // the longer one is gone
}

TEST(Start, BatchGoesOnBehindAModelThatStops) {
  Model m("start-batch-stop");
  writeDeck(m);
  ASSERT_EQ(m.command("m.nam"), 0);
  const std::string alone = m.read("m.lst");
  // This model lists no DIS file and stops after its second line, the last one read, which is the
  // line the report names.
  m.file("n.nam", "LIST 10 n.lst\nBAS6 11 bas.txt\n");
  m.file("aquilex.bf", "n.nam\nnix\nm.nam\n");
  EXPECT_EQ(m.command(""), 1);
  // The listing of a single run is the measure: a model that stopped earlier in the batch must not
  // change a byte of it.
  EXPECT_TRUE(m.read("m.lst") == alone);
  EXPECT_TRUE(m.screen.ends_with("\n Name files in aquilex.bf that do not exist: nix\n"
                                 " Models of aquilex.bf that have stopped: n.nam\n")) << m.screen;
  EXPECT_TRUE(m.read("aqlbatch.rpt").starts_with("  Runs: AQUILEX MODEL BATCH-MODE REPORT\n\n n.nam\n The run has stopped:\n"
                                                 "  DIS file must be specified for AQUILEX to run\n"
                                                 "Stopped while reading LINE 2 OF FILE \"n.nam\" ON UNIT 99\n\n nix\n"))
      << m.read("aqlbatch.rpt");
}

// No model leaves anything behind for the next: a batch brings the same files as single runs, byte for byte.
TEST(Start, BatchBringsWhatSingleRunsBring) {
  namespace fs = std::filesystem;
  Model m("start-batch-identity");
  // The four examples share one folder, so their file names must not collide. The folder
  // gravel-parameters brings the model that is run as "gravel".
  for (const char* name : {"clay", "gravel-parameters", "polder", "ridge"})
    fs::copy(SOURCE_DIR + "/examples/" + std::string(name), m.folder, fs::copy_options::recursive);

  std::map<std::string, std::string> results;
  for (const char* name : {"clay", "gravel", "polder", "ridge"}) {
    EXPECT_EQ(m.command(name), 0) << m.screen;
    for (const char* ending : {".lst", ".hds", ".flows"}) {
      const std::string file = name + std::string(ending);
      results[file] = m.read(file);
    }
  }
  // The results of the single runs are deleted once they are in memory. If they stayed, a batch
  // that wrote nothing would pass the comparison.
  for (const auto& [name, text] : results) {
    EXPECT_FALSE(text.empty()) << name;
    fs::remove(m.folder / name);
  }

  // ridge runs first and last, so its final files come from a run behind all the others, and
  // replace those its own first run wrote.
  m.file("aquilex.bf", "ridge.nam\ngravel.nam\nclay.nam\npolder.nam\nridge.nam\n");
  EXPECT_EQ(m.command(""), 0) << m.screen;
  for (const auto& [name, text] : results) EXPECT_TRUE(m.read(name) == text) << name;
}
