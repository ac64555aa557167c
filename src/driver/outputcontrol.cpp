/*
 * Reads what output a run wants and sets the flags for it step by step. SGWF1BAS6OCAL reads the
 * whole file in advance, either as blocks of words for chosen time steps or as numbers for every
 * step; without a file a default holds. GWF1BAS6OCRP then takes the entry that is due, reports it
 * and moves oc.next on, so it has to be called once for each time step, in order. savedLater goes
 * through the same entries on a copy to find out what will be saved.
 */
#include "driver/outputcontrol.h"

#include <array>
#include <optional>
#include <vector>

#include "util/words.h"

namespace {

using Layer = OutputControl::Layer;
using Request = OutputControl::Request;
using Block = OutputControl::Block;
using Flags = OutputControl::Flags;

[[noreturn]] void readError(const Words& words, Units& units) {
  // Doesn't return, so callers go on below it without a test of their own.
  units.write(units.LIST, "(1X,/,1X,'ERROR READING OUTPUT CONTROL INPUT DATA:',/,1X,A)"_f, padded(words.text(), 80));
  USTOP();
}

// The next line that isn't blank; nothing at the end of the file.
std::optional<Words> nextRecord(int IN, Units& units) {
  std::string line;
  // Any outcome but Read ends the search, just like the end of the file.
  while (units.tryReadLine(IN, line) == Outcome::Read)
    if (!isBlank(line)) return Words(line, IN, units.LIST, units);
  return {};
}

// Tells the form with words from the one with numbers. PRINT and SAVE aren't among them, as they
// can only follow a PERIOD line.
bool isOption(const std::string& word) {
  for (const char* known : {"PERIOD", "HEAD", "DRAWDOWN", "COMPACT", "IBOUND"})
    if (word == known) return true;
  return false;
}

// The first line of the file that is no comment. Blank lines mean nothing before an option; before numbers they are zeros.
std::string firstLine(int IN, Units& units) {
  std::string line = UREADCOMMENT(IN, units.LIST, units);
  if (!isBlank(line)) return line;
  std::optional<Words> next = nextRecord(IN, units);
  while (next && next->text()[0] == '#') next = nextRecord(IN, units);
  // The file now stands behind the option, where SGWF1BAS6OCWORDS reads on.
  if (next && isOption(next->keyword())) return next->text();
  // No option follows, so the blank line counts: before "1 1 1 1" it stands for four zeros. The
  // file is read from the top again, with 0 for the listing's unit because the first reading has
  // already passed the comments there.
  units.rewind(IN);
  return UREADCOMMENT(IN, 0, units);
}

void echoUnits(const OutputControl& oc, Units& units) {
  units.write(units.LIST, "(1X,'HEAD PRINT FORMAT CODE IS',I4,'    DRAWDOWN PRINT FORMAT CODE IS',I4)"_f, oc.HEADPRFMT,
              oc.DDNPRFMT);
  units.write(units.LIST, "(1X,'HEADS WILL BE SAVED ON UNIT ',I4,'    DRAWDOWNS WILL BE SAVED ON UNIT ',I4)"_f,
              oc.HEADSAVEUNIT, oc.DDNSAVEUNIT);
}

// format ["LABEL"]
void readSaveFormat(Words& words, const char* what, std::string& format, bool& label, Units& units) {
  format = padded(words.word(), 20);
  units.write(units.LIST, "(1X,A,' WILL BE SAVED WITH FORMAT: ',A)"_f, what, format);
  // A blank format is let through, as it asks for binary records; IBOUND refuses it in readOption.
  if (!isBlank(format) && !Format::fromUser(format)) {
    units.write(units.LIST, "(1X,'THIS IS NOT A FORMAT OF AT MOST 20 CHARACTERS')"_f);
    readError(words, units);
  }
  if (words.keyword() != "LABEL") return;
  label = true;
  units.write(units.LIST, "(1X,'SAVED ',A,' WILL BE LABELED')"_f, what);
}

void readOption(OutputControl& oc, std::string option, Words& words, Units& units) {
  // Two more words complete the name, as in HEAD SAVE UNIT. What is left in words is the value,
  // which the branch for that name reads.
  option += ' ' + words.keyword();
  option += ' ' + words.keyword();
  if (option == "HEAD PRINT FORMAT") {
    oc.HEADPRFMT = words.integer();
  } else if (option == "HEAD SAVE UNIT") {
    oc.HEADSAVEUNIT = words.integer();
  } else if (option == "HEAD SAVE FORMAT") {
    readSaveFormat(words, "HEADS", oc.CHEDFM, oc.HEADSAVELABEL, units);
  } else if (option == "DRAWDOWN PRINT FORMAT") {
    oc.DDNPRFMT = words.integer();
  } else if (option == "DRAWDOWN SAVE UNIT") {
    oc.DDNSAVEUNIT = words.integer();
  } else if (option == "DRAWDOWN SAVE FORMAT") {
    readSaveFormat(words, "DRAWDOWN", oc.DDNSAVEFMT, oc.DDNSAVELABEL, units);
  } else if (option == "IBOUND SAVE UNIT") {
    oc.IBNDSAVEUNIT = words.integer();
    units.write(units.LIST, "(1X,'IBOUND WILL BE SAVED ON UNIT ',I4)"_f, oc.IBNDSAVEUNIT);
  } else if (option == "IBOUND SAVE FORMAT") {
    readSaveFormat(words, "IBOUND", oc.IBNDSAVEFMT, oc.IBNDSAVELABEL, units);
    // Heads and drawdowns may leave the format blank, the status may not.
    if (isBlank(oc.IBNDSAVEFMT)) readError(words, units);  // never saved as binary records
  } else if (option.starts_with("COMPACT BUDGET ")) {
    // Only the choice is kept here; take() copies it to ICBCFL for the steps that save the budget.
    oc.CBCOPTION = 2;
    units.write(units.LIST, "(1X,'COMPACT CELL-BY-CELL BUDGET FILES WILL BE WRITTEN')"_f);
    // The third word is already part of option. When it is missing the name ends in a blank, which
    // the test above allows for, and auxiliary data stay out.
    if (option != "COMPACT BUDGET AUXILIARY" && option != "COMPACT BUDGET AUX") return;
    oc.saving.AUXSAVEFLAG = true;
    units.write(units.LIST, "(1X,'AUXILIARY DATA WILL BE SAVED IN CELL-BY-CELL BUDGET FILES')"_f);
  } else {
    readError(words, units);
  }
}

// "PERIOD" p "STEP" s ["DDREFERENCE"]: the time step of the block that begins.
void readPeriod(OutputControl& oc, Words& words, Units& units) {
  // Requests on the following lines go to this block until the next PERIOD line adds another.
  Block& block = oc.blocks.emplace_back();
  // Period and step aren't compared with those of the model here. A step that doesn't exist shows
  // up in report() or reportUnused().
  block.OCPERIOD = words.integer();
  if (words.keyword() != "STEP") readError(words, units);
  block.OCSTEP = words.integer();
  block.DDREFERENCE = words.keyword() == "DDREFERENCE";
}

// Layer numbers up to the first word that is none; no number at all stands for every layer.
std::vector<int> readLayers(int NLAY, Words& words) {
  std::vector<int> layers;
  // A number outside 1 to NLAY ends the list, too: with 3 layers "1 3 7 2" gives 1 and 3. So the
  // numbers kept are fit to index IOFLG.
  for (auto k = words.integerIfAny(); k && *k >= 1 && *k <= NLAY; k = words.integerIfAny()) layers.push_back(*k);
  return layers;
}

void readRequest(OutputControl& oc, const std::string& text, Words& words, Units& units) {
  // The budget has no flag in Layer, hence the null pointers. take() knows these two requests by
  // their text.
  const std::pair<const char*, bool Layer::*> known[] = {
      {"PRINT HEAD", &Layer::printHead}, {"PRINT DRAWDOWN", &Layer::printDrawdown}, {"PRINT BUDGET", nullptr},
      {"SAVE HEAD", &Layer::saveHead},   {"SAVE DRAWDOWN", &Layer::saveDrawdown},   {"SAVE BUDGET", nullptr},
      {"SAVE IBOUND", &Layer::saveIbound}};
  for (const auto& [name, wanted] : known) {
    if (text != name) continue;
    oc.blocks.back().requests.push_back({text, wanted, {}});
    // The size of IOFLG is the number of layers, so it must be set before the file is read.
    if (wanted) oc.blocks.back().requests.back().layers = readLayers(oc.IOFLG.size(), words);
    return;
  }
  readError(words, units);
}

void SGWF1BAS6OCWORDS(OutputControl& oc, int IN, Words words, std::string first, Units& units) {
  units.write(units.LIST, "(1X,/,1X,'OUTPUT CONTROL IS SPECIFIED ONLY AT TIME STEPS',' FOR WHICH OUTPUT IS DESIRED')"_f);
  for (;;) {
    // Options count only before the first PERIOD line. After it every line that isn't PERIOD is
    // read as a request, so a late HEAD SAVE UNIT stops the run.
    if (first == "PERIOD") readPeriod(oc, words, units);
    else if (oc.blocks.empty()) readOption(oc, first, words, units);
    else readRequest(oc, first + ' ' + words.keyword(), words, units);
    // From the first block on formats and units can't change any more, so this is the time to list
    // them, once.
    if (first == "PERIOD" && oc.blocks.size() == 1) echoUnits(oc, units);
    std::optional<Words> next = nextRecord(IN, units);
    if (!next) return;
    words = *next;
    first = words.keyword();
  }
}

std::array<int, 4> readFour(int IN, bool FREEFLAG, Units& units) {
  std::array<int, 4> n{};
  std::span<int> four(n);
  // In fixed format each number has ten columns.
  units.readEither(FREEFLAG, IN, "(4I10)"_f, four);
  return n;
}

// The numeric form: for each time step INCODE and the step's flags, then those of the layers unless they stay as they are.
void readFlags(OutputControl& oc, int IN, const Time& time, bool XSECFLAG, bool FREEFLAG, Units& units) {
  // Gives one entry for every time step of the run: periods of 2 and 3 steps give five. That lets
  // oc.next serve as the index of the current step.
  for (const int NSTEP : time.NSTEP) {
    for (int step = 1; step <= NSTEP; ++step) {
      const auto [INCODE, HDOUTFLAG, BUDPRFLAG, ICBCFL] = readFour(IN, FREEFLAG, units);
      Flags& f = oc.flags.emplace_back(Flags{INCODE, HDOUTFLAG, BUDPRFLAG, ICBCFL, {}});
      // With 3 layers a positive INCODE reads three lines, or one for a section; 0 reads one for
      // all layers, and a negative one reads none.
      const int rows = INCODE < 0 ? 0 : INCODE == 0 || XSECFLAG ? 1 : oc.IOFLG.size();
      for (int row = 1; row <= rows; ++row) f.layers.push_back(readFour(IN, FREEFLAG, units));
    }
  }
}

// ---- What a time step wants ----

// The next block, unless it is for a later time step.
const Block* blockOf(const OutputControl& oc, const Time& time) {
  if (oc.next == oc.blocks.size()) return nullptr;
  const Block& block = oc.blocks[oc.next];
  // Pairs compare the period first, then the step. A block for step 5 of period 1, which has only
  // 3 steps, is therefore due at step 1 of period 2, as (1,5) is below (2,1). Only the next block
  // is looked at, so one for a later step holds back those behind it.
  return std::pair(block.OCPERIOD, block.OCSTEP) <= std::pair(time.KPER, time.KSTP) ? &block : nullptr;
}

void take(OutputControl& oc, const Block* block) {
  // Requests hold for one step only, so everything is switched off first. Without a block it stays
  // that way.
  oc.HDOUTFLAG = oc.BUDPRFLAG = false;
  oc.saving.ICBCFL = 0;
  std::fill(oc.IOFLG.begin(), oc.IOFLG.end(), Layer{});
  if (!block) return;
  // One block is used up per time step. A second one for the same step comes into force at the
  // step after.
  ++oc.next;
  oc.DDREFSTEP = block->DDREFERENCE;
  for (const Request& r : block->requests) {
    if (r.text == "PRINT BUDGET") oc.BUDPRFLAG = true;
    if (r.text == "SAVE BUDGET") oc.saving.ICBCFL = oc.CBCOPTION;
    // Requests for the budget end here: they have no layers and don't need HDOUTFLAG.
    if (!r.wanted) continue;
    oc.HDOUTFLAG = true;
    for (int k : r.layers) oc.IOFLG[k].*r.wanted = true;
    if (r.layers.empty())
      for (Layer& layer : oc.IOFLG) layer.*r.wanted = true;
  }
}

void take(OutputControl& oc, const Flags& f) {
  ++oc.next;
  oc.HDOUTFLAG = f.HDOUTFLAG != 0;
  oc.BUDPRFLAG = f.BUDPRFLAG != 0;
  // The number in the file only says yes or no; how the budget is saved depends on CBCOPTION.
  oc.saving.ICBCFL = f.ICBCFL != 0 ? oc.CBCOPTION : 0;
  // After a negative INCODE IOFLG keeps the flags of the step before, so steps can't be skipped or
  // taken out of order.
  if (f.layers.empty()) return;
  for (int k = 1; k <= oc.IOFLG.size(); ++k) {
    const auto [printHead, printDrawdown, saveHead, saveDrawdown] =
        f.layers.size() == 1 ? f.layers[0] : f.layers[static_cast<std::size_t>(k) - 1];
    // The numeric form has no column for the cell status, so its flag is false.
    oc.IOFLG[k] = {printHead != 0, printDrawdown != 0, saveHead != 0, saveDrawdown != 0, false};
  }
}

// ---- What the listing says of it ----

void report(const Block* block, const Time& time, Units& units) {
  const int IOUT = units.LIST, KPER = time.KPER, KSTP = time.KSTP;
  if (!block) {
    units.write(IOUT, "(1X,/,1X,'NO OUTPUT CONTROL FOR STRESS PERIOD ',I4,'   TIME STEP ',I3)"_f, KPER, KSTP);
    return;
  }
  // blockOf gives no block for a later step, so a difference means that the block's own step is
  // already past.
  if (block->OCPERIOD != KPER || block->OCSTEP != KSTP)
    units.write(IOUT, "(1X,/,1X,'OUTPUT CONTROL WAS SPECIFIED FOR A NONEXISTENT',' TIME STEP',/,"
                      "1X,'OR OUTPUT CONTROL DATA ARE NOT ENTERED IN ASCENDING ORDER',/,"
                      "1X,'OUTPUT CONTROL STRESS PERIOD ',I4,'   TIME STEP ',I3,/,"
                      "1X,'MODEL STRESS PERIOD ',I4,'   TIME STEP ',I3,/,"
                      "1X,'APPLYING THE SPECIFIED OUTPUT CONTROL TO THE CURRENT TIME',' STEP')"_f,
                block->OCPERIOD, block->OCSTEP, KPER, KSTP);
  units.write(IOUT, "(1X,/,1X,'OUTPUT CONTROL FOR STRESS PERIOD ',I4,'   TIME STEP ',I3)"_f, KPER, KSTP);
  for (const Request& r : block->requests) {
    if (!r.wanted) units.write(IOUT, "(4X,A)"_f, r.text);
    else if (r.layers.empty()) units.write(IOUT, "(4X,A,' FOR ALL LAYERS')"_f, r.text);
    else units.write(IOUT, "(4X,A,' FOR LAYERS:',1(1X,15I3))"_f, r.text, std::span(r.layers));
  }
}

void report(const Flags& f, bool XSECFLAG, Units& units) {
  const int IOUT = units.LIST;
  units.write(IOUT, "(1X,/,1X,'HEAD/DRAWDOWN PRINTOUT FLAG =',I2,5X,'TOTAL BUDGET PRINTOUT FLAG =',I2,/,"
                    "1X,'CELL-BY-CELL FLOW TERM FLAG =',I2)"_f, f.HDOUTFLAG, f.BUDPRFLAG, f.ICBCFL);
  const auto writeHead = [&](const char* title, const char* first) {
    units.write(IOUT, "(1X,/,1X,A,/,1X,'         HEAD    DRAWDOWN  HEAD  DRAWDOWN',/,"
                      "1X,A,'  PRINTOUT  PRINTOUT  SAVE    SAVE',/,1X,41('-'))"_f, title, first);
  };

  // The same cases in the same order as in readFlags, which decide how many rows f.layers has. The
  // first row exists in all but the negative case.
  if (f.INCODE < 0) {
    units.write(IOUT, "(1X,'REUSING PREVIOUS VALUES OF IOFLG')"_f);
  } else if (f.INCODE == 0) {
    units.write(IOUT, "(1X,/,1X,'OUTPUT FLAGS FOR ALL LAYERS ARE THE SAME:',/,1X,'  HEAD    DRAWDOWN  HEAD  DRAWDOWN',/,"
                      "1X,'PRINTOUT  PRINTOUT  SAVE    SAVE',/,1X,34('-'),/,1X,I5,I10,I8,I8)"_f, std::span(f.layers[0]));
  } else if (XSECFLAG) {
    writeHead("OUTPUT FLAGS FOR CROSS SECTION:", "     ");
    units.write(IOUT, "(1X,I12,I10,I8,I8)"_f, std::span(f.layers[0]));
  } else {
    writeHead("OUTPUT FLAGS FOR EACH LAYER:", "LAYER");
    for (int k = 1; const std::array<int, 4>& flags : f.layers)
      units.write(IOUT, "(1X,I4,I8,I10,I8,I8)"_f, k++, std::span(flags));
  }
}

// At the last time step: blocks that are left are for steps that never come.
void reportUnused(const OutputControl& oc, Units& units) {
  // Called after take(), so the block of the last step no longer counts as left over.
  if (oc.next == oc.blocks.size()) return;
  const Block& first = oc.blocks[oc.next];
  // With 6 blocks and next at 3, the block at 3 is named and 2 are behind it.
  const std::size_t behind = oc.blocks.size() - oc.next - 1;
  const std::string others = behind == 0 ? "" : ", NOR ARE " + std::to_string(behind) + " BLOCKS BEHIND IT";
  units.warn(units.LIST, "('OUTPUT CONTROL FOR STRESS PERIOD',I5,', TIME STEP',I5,' IS NOT USED',A,':',/,"
                         "' THE MODEL ENDS BEFORE IT COMES')"_f,
             first.OCPERIOD, first.OCSTEP, others);
}

}  // namespace

OutputControl SGWF1BAS6OCAL(int IN, int NLAY, const Time& time, bool XSECFLAG, bool FREEFLAG, Units& units) {
  const int IOUT = units.LIST;
  OutputControl oc;
  // Comes before any reading, since the readers take the number of layers from its size.
  oc.IOFLG = Numbered<Layer>(NLAY);
  if (IN <= 0) {
    units.write(IOUT, "(1X,/,1X,'DEFAULT OUTPUT CONTROL',/,"
                      "1X,'THE FOLLOWING OUTPUT COMES AT THE END OF EACH STRESS PERIOD:')"_f);
    units.write(IOUT, "(1X,'TOTAL VOLUMETRIC BUDGET')"_f);
    units.write(IOUT, "(1X,10X,'HEAD')"_f);
    // Set once for the whole run: the default form doesn't go through take(), which would clear
    // it. HDOUTFLAG decides at which steps it counts.
    for (Layer& layer : oc.IOFLG) layer.printHead = true;
    return oc;
  }

  const std::string line = firstLine(IN, units);
  Words words(line, IN, IOUT, units);
  const std::string first = words.keyword();
  if (isOption(first)) {
    oc.form = OutputControl::Blocks;
    SGWF1BAS6OCWORDS(oc, IN, words, first, units);
    return oc;
  }

  units.write(IOUT, "(1X,/,1X,'OUTPUT CONTROL IS SPECIFIED EVERY TIME STEP')"_f);
  // Starts from the line itself, because words has already used up its first number.
  readIntegers({&oc.HEADPRFMT, &oc.DDNPRFMT, &oc.HEADSAVEUNIT, &oc.DDNSAVEUNIT}, line, FREEFLAG, IN, IOUT, units);
  echoUnits(oc, units);
  oc.form = OutputControl::EveryStep;
  readFlags(oc, IN, time, XSECFLAG, FREEFLAG, units);
  return oc;
}

void GWF1BAS6OCRP(OutputControl& oc, const Time& time, bool converged, bool XSECFLAG, Units& units) {
  // A step that failed to converge is treated like the last one of its period.
  const bool atEnd = !converged || time.lastStep();
  if (oc.form == OutputControl::Default) {
    // Heads and the budget come together, at the end of a period or after a failure.
    oc.HDOUTFLAG = oc.BUDPRFLAG = atEnd;
    return;
  }
  if (oc.form == OutputControl::Blocks) {
    // Found before take() moves oc.next, and reported first. The pointer leads into oc.blocks,
    // which doesn't change here.
    const Block* block = blockOf(oc, time);
    report(block, time, units);
    take(oc, block);
    if (time.lastStep() && time.KPER == time.NPER) reportUnused(oc, units);
  } else {
    // Each step has its own entry, so a second call for the same step would take the flags of the
    // next one.
    const Flags& flags = oc.flags[oc.next];
    report(flags, XSECFLAG, units);
    take(oc, flags);
  }
  // The budget is printed at the end of a period and after a failure even if the file doesn't ask
  // for it.
  if (atEnd) oc.BUDPRFLAG = true;
}

// Both are copies, so the run's own flags and oc.next stay as they are. oc must not have been used
// for a step yet, or the loop would go past the end of oc.flags.
SavedLater savedLater(OutputControl oc, Time time) {
  SavedLater saved;
  // The default prints but saves nothing.
  if (oc.form == OutputControl::Default) return saved;
  for (time.KPER = 1; time.KPER <= time.NPER; ++time.KPER)
    for (time.KSTP = 1; time.KSTP <= time.NSTEP[time.KPER]; ++time.KSTP) {
      if (oc.form == OutputControl::Blocks) take(oc, blockOf(oc, time));
      else take(oc, oc.flags[oc.next]);
      saved.flows |= oc.saving.ICBCFL != 0;
      // GWF1BAS6OT saves no arrays without this flag, so flags that IOFLG still holds from an
      // earlier step must not count.
      if (!oc.HDOUTFLAG) continue;
      for (const Layer& layer : oc.IOFLG) {
        saved.heads |= layer.saveHead;
        saved.drawdowns |= layer.saveDrawdown;
        saved.status |= layer.saveIbound;
      }
    }
  return saved;
}
