#include "driver/outputcontrol.h"

#include <array>
#include <optional>
#include <vector>

#include "util/words.h"

namespace {

using Layer = OutputControl::Layer;

[[noreturn]] void readError(const Words& words, Units& units) {
  units.write(units.LIST, "(1X,/,1X,'ERROR READING OUTPUT CONTROL INPUT DATA:',/,1X,A)"_f, padded(words.text(), 80));
  USTOP();
}

// The next line that isn't blank; nothing at the end of the file.
std::optional<Words> nextRecord(int IN, Units& units) {
  std::string line;
  while (units.tryReadLine(IN, line) == Outcome::Read)
    if (!isBlank(line)) return Words(line, IN, units.LIST, units);
  return {};
}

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
  if (next && isOption(next->keyword())) return next->text();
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
  if (!isBlank(format) && !Format::fromUser(format)) {
    units.write(units.LIST, "(1X,'THIS IS NOT A FORMAT OF AT MOST 20 CHARACTERS')"_f);
    readError(words, units);
  }
  if (words.keyword() != "LABEL") return;
  label = true;
  units.write(units.LIST, "(1X,'SAVED ',A,' WILL BE LABELED')"_f, what);
}

void readOption(OutputControl& oc, std::string option, Words& words, Units& units) {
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
    if (isBlank(oc.IBNDSAVEFMT)) readError(words, units);  // never saved as binary records
  } else if (option.starts_with("COMPACT BUDGET ")) {
    oc.CBCOPTION = 2;
    units.write(units.LIST, "(1X,'COMPACT CELL-BY-CELL BUDGET FILES WILL BE WRITTEN')"_f);
    if (option != "COMPACT BUDGET AUXILIARY" && option != "COMPACT BUDGET AUX") return;
    oc.saving.AUXSAVEFLAG = true;
    units.write(units.LIST, "(1X,'AUXILIARY DATA WILL BE SAVED IN CELL-BY-CELL BUDGET FILES')"_f);
  } else {
    readError(words, units);
  }
}

// "PERIOD" p "STEP" s ["DDREFERENCE"]: the time step of the block that begins.
void readPeriod(OutputControl& oc, Words& words, Units& units) {
  oc.OCPERIOD = words.integer();
  if (words.keyword() != "STEP") readError(words, units);
  oc.OCSTEP = words.integer();
  oc.DDREFNEXT = words.keyword() == "DDREFERENCE";
}

void SGWF1BAS6OCWORDS(OutputControl& oc, Words words, std::string first, Units& units) {
  units.write(units.LIST, "(1X,/,1X,'OUTPUT CONTROL IS SPECIFIED ONLY AT TIME STEPS',' FOR WHICH OUTPUT IS DESIRED')"_f);
  while (first != "PERIOD") {
    readOption(oc, first, words, units);
    std::optional<Words> next = nextRecord(oc.IN, units);
    if (!next) return;
    words = *next;
    first = words.keyword();
  }
  readPeriod(oc, words, units);
  echoUnits(oc, units);
}

std::array<int, 4> readFour(int IN, bool FREEFLAG, Units& units) {
  std::array<int, 4> n{};
  std::span<int> four(n);
  units.readEither(FREEFLAG, IN, "(4I10)"_f, four);
  return n;
}

// The numeric form: INCODE and the step's flags, then those of the layers unless they are used again.
void readFlags(OutputControl& oc, bool XSECFLAG, bool FREEFLAG, Units& units) {
  const int IOUT = units.LIST;
  const auto [INCODE, HDOUTFLAG, BUDPRFLAG, ICBCFL] = readFour(oc.IN, FREEFLAG, units);
  units.write(IOUT, "(1X,/,1X,'HEAD/DRAWDOWN PRINTOUT FLAG =',I2,5X,'TOTAL BUDGET PRINTOUT FLAG =',I2,/,"
                    "1X,'CELL-BY-CELL FLOW TERM FLAG =',I2)"_f, HDOUTFLAG, BUDPRFLAG, ICBCFL);
  oc.HDOUTFLAG = HDOUTFLAG != 0;
  oc.BUDPRFLAG = BUDPRFLAG != 0;
  oc.saving.ICBCFL = ICBCFL ? oc.CBCOPTION : 0;

  const auto readLayer = [&](Layer& layer) {
    const std::array<int, 4> flags = readFour(oc.IN, FREEFLAG, units);
    layer = {flags[0] != 0, flags[1] != 0, flags[2] != 0, flags[3] != 0, false};
    return flags;
  };
  const auto writeHead = [&](const char* title, const char* first) {
    units.write(IOUT, "(1X,/,1X,A,/,1X,'         HEAD    DRAWDOWN  HEAD  DRAWDOWN',/,"
                      "1X,A,'  PRINTOUT  PRINTOUT  SAVE    SAVE',/,1X,41('-'))"_f, title, first);
  };

  if (INCODE < 0) {
    units.write(IOUT, "(1X,'REUSING PREVIOUS VALUES OF IOFLG')"_f);
  } else if (INCODE == 0) {
    Layer all;
    const auto flags = readLayer(all);
    std::fill(oc.IOFLG.begin(), oc.IOFLG.end(), all);
    units.write(IOUT, "(1X,/,1X,'OUTPUT FLAGS FOR ALL LAYERS ARE THE SAME:',/,1X,'  HEAD    DRAWDOWN  HEAD  DRAWDOWN',/,"
                      "1X,'PRINTOUT  PRINTOUT  SAVE    SAVE',/,1X,34('-'),/,1X,I5,I10,I8,I8)"_f, std::span(flags));
  } else if (XSECFLAG) {
    const auto flags = readLayer(oc.IOFLG[1]);
    writeHead("OUTPUT FLAGS FOR CROSS SECTION:", "     ");
    units.write(IOUT, "(1X,I12,I10,I8,I8)"_f, std::span(flags));
  } else {
    writeHead("OUTPUT FLAGS FOR EACH LAYER:", "LAYER");
    for (int k = 1; k <= oc.IOFLG.size(); ++k) {
      const auto flags = readLayer(oc.IOFLG[k]);
      units.write(IOUT, "(1X,I4,I8,I10,I8,I8)"_f, k, std::span(flags));
    }
  }
}

// Layer numbers up to the first word that is none; no number at all stands for every layer.
void readLayers(OutputControl& oc, bool Layer::* wanted, const std::string& request, Words& words, Units& units) {
  std::vector<int> layers;
  for (auto k = words.integerIfAny(); k && *k >= 1 && *k <= oc.IOFLG.size(); k = words.integerIfAny()) {
    oc.IOFLG[*k].*wanted = true;
    layers.push_back(*k);
  }
  oc.HDOUTFLAG = true;
  if (!layers.empty()) {
    units.write(units.LIST, "(4X,A,' FOR LAYERS:',1(1X,15I3))"_f, request, std::span(layers));
    return;
  }
  for (Layer& layer : oc.IOFLG) layer.*wanted = true;
  units.write(units.LIST, "(4X,A,' FOR ALL LAYERS')"_f, request);
}

void readRequest(OutputControl& oc, const std::string& request, Words& words, Units& units) {
  if (request == "PRINT BUDGET") {
    oc.BUDPRFLAG = true;
    units.write(units.LIST, "(4X,'PRINT BUDGET')"_f);
  } else if (request == "SAVE BUDGET") {
    oc.saving.ICBCFL = oc.CBCOPTION;
    units.write(units.LIST, "(4X,'SAVE BUDGET')"_f);
  } else if (request == "PRINT HEAD") {
    readLayers(oc, &Layer::printHead, request, words, units);
  } else if (request == "PRINT DRAWDOWN") {
    readLayers(oc, &Layer::printDrawdown, request, words, units);
  } else if (request == "SAVE HEAD") {
    readLayers(oc, &Layer::saveHead, request, words, units);
  } else if (request == "SAVE DRAWDOWN") {
    readLayers(oc, &Layer::saveDrawdown, request, words, units);
  } else if (request == "SAVE IBOUND") {
    readLayers(oc, &Layer::saveIbound, request, words, units);
  } else {
    readError(words, units);
  }
}

// The word form: the block of this time step, if there is one.
void readBlock(OutputControl& oc, const Time& time, Units& units) {
  const int IOUT = units.LIST, KPER = time.KPER, KSTP = time.KSTP;
  if (oc.OCPERIOD < KPER || (oc.OCPERIOD == KPER && oc.OCSTEP < KSTP)) {
    units.write(IOUT, "(1X,/,1X,'OUTPUT CONTROL WAS SPECIFIED FOR A NONEXISTENT',' TIME STEP',/,"
                      "1X,'OR OUTPUT CONTROL DATA ARE NOT ENTERED IN ASCENDING ORDER',/,"
                      "1X,'OUTPUT CONTROL STRESS PERIOD ',I4,'   TIME STEP ',I3,/,"
                      "1X,'MODEL STRESS PERIOD ',I4,'   TIME STEP ',I3,/,"
                      "1X,'APPLYING THE SPECIFIED OUTPUT CONTROL TO THE CURRENT TIME',' STEP')"_f,
                oc.OCPERIOD, oc.OCSTEP, KPER, KSTP);
    oc.OCPERIOD = KPER;
    oc.OCSTEP = KSTP;
  }

  oc.HDOUTFLAG = oc.BUDPRFLAG = false;
  oc.saving.ICBCFL = 0;
  std::fill(oc.IOFLG.begin(), oc.IOFLG.end(), Layer{});
  if (oc.OCPERIOD != KPER || oc.OCSTEP != KSTP) {
    units.write(IOUT, "(1X,/,1X,'NO OUTPUT CONTROL FOR STRESS PERIOD ',I4,'   TIME STEP ',I3)"_f, KPER, KSTP);
    return;
  }

  units.write(IOUT, "(1X,/,1X,'OUTPUT CONTROL FOR STRESS PERIOD ',I4,'   TIME STEP ',I3)"_f, KPER, KSTP);
  oc.DDREFSTEP = oc.DDREFNEXT;
  oc.DDREFNEXT = false;
  while (std::optional<Words> words = nextRecord(oc.IN, units)) {
    const std::string first = words->keyword();
    if (first == "PERIOD") return readPeriod(oc, *words, units);
    readRequest(oc, first + ' ' + words->keyword(), *words, units);
  }
  oc.OCPERIOD = oc.OCSTEP = 9999;
}

}  // namespace

OutputControl SGWF1BAS6OCAL(int IN, int NLAY, bool FREEFLAG, Units& units) {
  const int IOUT = units.LIST;
  OutputControl oc;
  oc.IN = IN;
  oc.IOFLG = Numbered<Layer>(NLAY);
  if (IN <= 0) {
    units.write(IOUT, "(1X,/,1X,'DEFAULT OUTPUT CONTROL',/,"
                      "1X,'THE FOLLOWING OUTPUT COMES AT THE END OF EACH STRESS PERIOD:')"_f);
    units.write(IOUT, "(1X,'TOTAL VOLUMETRIC BUDGET')"_f);
    units.write(IOUT, "(1X,10X,'HEAD')"_f);
    for (Layer& layer : oc.IOFLG) layer.printHead = true;
    return oc;
  }

  const std::string line = firstLine(IN, units);
  Words words(line, IN, IOUT, units);
  const std::string first = words.keyword();
  if (isOption(first)) {
    SGWF1BAS6OCWORDS(oc, words, first, units);
    return oc;
  }

  units.write(IOUT, "(1X,/,1X,'OUTPUT CONTROL IS SPECIFIED EVERY TIME STEP')"_f);
  readIntegers({&oc.HEADPRFMT, &oc.DDNPRFMT, &oc.HEADSAVEUNIT, &oc.DDNSAVEUNIT}, line, FREEFLAG, IN, IOUT, units);
  echoUnits(oc, units);
  oc.everyStep = true;
  return oc;
}

void GWF1BAS6OCRP(OutputControl& oc, const Time& time, bool converged, bool XSECFLAG, bool FREEFLAG, Units& units) {
  const bool report = !converged || time.lastStep();
  if (oc.IN <= 0) {
    oc.HDOUTFLAG = oc.BUDPRFLAG = report;
    return;
  }
  const ReadingPhase reading(units);
  if (oc.everyStep)
    readFlags(oc, XSECFLAG, FREEFLAG, units);
  else
    readBlock(oc, time, units);
  if (report) oc.BUDPRFLAG = true;
}
