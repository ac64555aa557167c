#pragma once
#include <array>
#include <chrono>
#include <exception>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "records/format.h"
#include "records/stop.h"

class File;
class Pen;

enum class Form { Formatted, Binary };             // Binary: values one after another, without record markers
// Must exist; starts empty; either. A listing starts empty, too; what was there and is no listing gets another name.
enum class Status { Old, Replace, Unknown, Listing };
enum class Action { Read, ReadWrite };
enum class Outcome { Read, EndOfFile, Bad };       // of a read whose caller deals with failure itself

// The files of a run, each known by its unit number. Unit 0 is the screen and the keyboard.
//
// A call that fails ends the run with one report on the listing and the screen: what was wanted, the unit, the file,
// the line number and the line. The calls named `try...` leave that to their caller. Results that can't be written end
// the run with the next `flush`, so that the rest of the time step isn't lost with them.
//
// Files can be read or written from where they stand; the first write cuts the file there, so that nothing of an older,
// longer file stays behind the new records. What the run has read as input is never written over.
class Units {
 public:
  int LIST = 0;     // listing of the present pass; 0 before it is open, so that messages reach the screen
  int GLOBAL = 0;   // listing of what is read once; the same unit as LIST when the name file gives only one
  int IOUTQSL = 0;  // listing of solute transport; 0 without it
  bool isListing(int unit) const { return unit != 0 && (unit == LIST || unit == GLOBAL || unit == IOUTQSL); }

  // Units that no file of a model can have.
  static constexpr int ERRUNIT = 96;  // the error file: fatal errors of solvers are described there, too
  static constexpr const char* ERRORFILE = "aqlxerr.p00";  // its name; it is made when there is something to describe
  static constexpr int BATCHREPORT = 97, BATCHLIST = 98;
  static constexpr int NAMEUNIT = 99;  // the name file, and later every file that OPEN/CLOSE names in the input
  static constexpr bool isReserved(int unit) { return unit >= ERRUNIT && unit <= NAMEUNIT; }

  // The units that packages name for the flows of their cells; below 0 to print them. Each is added as soon as it is read,
  // so that the user hears before the first time step what is in the way of the results.
  std::set<int> flowUnits;
  struct Results {
    std::string what;
    std::optional<Form> form = Form::Binary;  // without one they are saved as heads are
    bool withFlows = false;  // saved only when output control asks for flows, otherwise in any case
  };
  std::map<int, Results> resultUnits;  // the same for others

  int ERRFLAG = 0;  // what the error file records: 0 nothing, 1 or more an error, -1 a warning

  Units();
  ~Units();
  Units(const Units&) = delete;

  // A unit that is open is closed first. A file can be on several units as long as none of them writes it; one that
  // must exist is taken for input until it is written.
  bool tryOpen(int unit, const std::string& path, Form form, Status status, Action action,
               const char** why = nullptr);  // gets the reason of a failure
  void open(int unit, const std::string& path, Form form, Status status, Action action);
  int openScratch(Form form);  // a file without a name that vanishes when it is closed, on the first free unit
  void rewind(int unit);
  void backspace(int unit);    // the record read last, with all of its lines, will be read again
  void close(int unit);        // nothing happens when the unit isn't open
  void closeAndDelete(int unit);
  void closeRun();             // all but the error file and those of a batch, which the next name file goes on using
  void abandonRun();           // the same after a run that has stopped: as far as that goes
  bool closeAll();             // false when a file could not be written to its end; the screen then says so
  bool isOpen(int unit) const;
  bool isBinaryOutput(int unit) const;  // a file that is open for binary results
  int unitOf(const std::string& path) const;  // 0 when no unit has that file
  int firstFree(int from = 1) const;
  std::string path(int unit) const;
  int line(int unit) const;    // number of the line read last, from 1
  bool atStart(int unit) const;  // nothing has been read or written since it was opened or rewound
  // A file in free form: where a record of data is wanted, its blank lines are passed over.
  void setFree(int unit);
  bool isFree(int unit) const;
  void flush(int unit);
  void flush();         // all files: whatever ends the run later, they keep what was written
  void giveBack(int unit);  // the run has taken over what it read there: its results may take that place
  // The first results are next. Up to here all files keep what an earlier run has left in them, but for listings: what has
  // been written waits, so that a slip in the input costs nothing.
  void replaceFiles();
  std::string obstacle(int unit, Form form) const;  // why results can't be written there; empty when they can

  // Formatted records. One call writes or reads at least one whole record.
  template <class... T>
  void write(int unit, const Format& f, const T&... items) { put(unit, f, OutItems<T...>(items...)); }
  // A warning: lines in the listing IOUT that users look for. The run goes on, and the error file has nothing of it.
  //   units.warn(IOUT, "('THE WELL IN COLUMN',I5,' IS DRY:',/,' IT GIVES NO WATER')"_f, column);
  template <class... T>
  void warn(int IOUT, const Format& f, const T&... items) {
    write(IOUT, "(1X,/,' ***WARNING***  ',A)"_f, formatText(f, items...));
  }
  template <class... T>
  void read(int unit, const Format& f, T&&... items) { get(unit, f, In<T...>(items...)); }
  template <class... T>
  Outcome tryRead(int unit, const Format& f, T&&... items) { return tryGet(unit, f, In<T...>(items...)); }

  // A line on the screen that doesn't end: the next one takes its place.
  void showProgress(std::string_view line);
  void endProgress();  // what comes next has a line of its own
  bool isWatched() const;      // the screen is a terminal, no file or pipe
  bool progressIsDue() const;  // the last such line has stood there for a tenth of a second

  // List-directed records: numbers and words in free form.
  template <class... T>
  void writeFree(int unit, const T&... items) { putFree(unit, OutItems<T...>(items...)); }
  template <class... T>
  void readFree(int unit, T&&... items) { getFree(unit, In<T...>(items...)); }
  template <class... T>
  Outcome tryReadFree(int unit, T&&... items) { return tryGetFree(unit, In<T...>(items...)); }

  // Many files of a model are in free form when the user says so, and formatted otherwise.
  template <class... T>
  void readEither(bool FREEFLAG, int unit, const Format& f, T&&... items) {
    FREEFLAG ? getFree(unit, In<T...>(items...)) : get(unit, f, In<T...>(items...));
  }

  // Values as they lie in memory; a text has its own length, and a std::string is read at the length it comes with.
  template <class... T>
  void writeBinary(int unit, const T&... items) { putBinary(unit, OutItems<T...>(items...)); }
  // The same as all that the file holds from now on. What it held stays until all of them are written.
  template <class... T>
  void rewriteBinary(int unit, const T&... items) { replaceBinary(unit, OutItems<T...>(items...)); }
  template <class... T>
  void readBinary(int unit, T&&... items) { getBinary(unit, In<T...>(items...)); }
  template <class... T>
  Outcome tryReadBinary(int unit, T&&... items) { return tryGetBinary(unit, In<T...>(items...)); }

  // The next line as text, cut or padded with blanks to `width` columns; a width of 0 leaves it as it is.
  std::string readLine(int unit, std::size_t width = 0);
  Outcome tryReadLine(int unit, std::string& line, std::size_t width = 0);

  // An array while its records are read. Errors and warnings name it, and there is only one warning of a kind in it.
  class Array {
   public:
    Array(std::string name, Units& units) : name(std::move(name)), units(units) { units.array = this; }
    ~Array() { units.array = nullptr; }
    Array(const Array&) = delete;
    int row = 0;  // that is being read, from 1; 0 when it has none

   private:
    friend class Units;
    std::string place() const { return row == 0 ? name : name + ", ROW " + std::to_string(row); }
    const std::string name;
    Units& units;
    std::array<bool, 3> warned{};  // of each kind of slip
  };

  // The file and the line that were read last: where the input is at fault when a check fails while reading.
  // Empty when a `ReadingPhase` has ended since.
  std::string lastRead() const;
  void forgetLastRead() { latest = before = nullptr; }  // for a stop within such a phase that is no line's fault

  // What the listing says since input was read last, or the end of that: its last lines, up to a blank one. They tell
  // why a run stops. Nothing when the screen has shown something since.
  std::string lastWords();
  std::string lastShown() const;  // the same of the screen
  int listing() const;            // the one written last; 0 when there is none yet

 private:
  static bool isOfRun(int unit) { return unit != 0 && (!isReserved(unit) || unit == NAMEUNIT); }
  bool finish(bool (*isMeant)(int unit));  // as closeAll
  void forgetRun();
  template <class... T>
  using In = InItems<std::remove_reference_t<T>...>;

  void put(int unit, const Format& f, std::span<const OutItem> items);
  void get(int unit, const Format& f, std::span<const InItem> items);
  Outcome tryGet(int unit, const Format& f, std::span<const InItem> items);
  void putFree(int unit, std::span<const OutItem> items);
  void getFree(int unit, std::span<const InItem> items);
  Outcome tryGetFree(int unit, std::span<const InItem> items);
  void putBinary(int unit, std::span<const OutItem> items);
  void replaceBinary(int unit, std::span<const OutItem> items);
  void getBinary(int unit, std::span<const InItem> items);
  Outcome tryGetBinary(int unit, std::span<const InItem> items);

  const char* connect(int unit, const std::string& path, Form form, Status status, Action action);  // why it failed
  std::string obstacle(const File& f) const;
  Pen& penOf(File& f);
  void showPart(const std::string& line);  // on the screen, of a line that goes on
  const File* fileOf(int unit) const;  // nullptr when the unit isn't open
  File& find(int unit);                // stops the run then
  File& find(int unit, Form form);
  File& findInput(int unit);
  template <class Work>
  void writing(File& f, Work work);
  template <class Work>
  void recording(int unit, Form form, Work work);
  template <class Work>
  void reading(File& f, Work work);
  template <class Work>
  Outcome tryReading(File& f, Work work);
  void report(const std::string& doing, const std::string& what, const std::string& line);
  [[noreturn]] void fail(const std::string& doing, const std::string& what, const std::string& line = "");
  [[noreturn]] void refuse(const std::string& doing, const std::string& what);  // what the line read last may ask for

  std::string inArray() const;  // where the error is, for the beginning of a message
  void warnOfSlips(const File& f);
  void show();

  void noteRead(const File& f);
  void noteClosed(const File& f);

  std::unordered_map<int, std::unique_ptr<File>> files;
  std::set<std::string> inputs;  // files that were read and closed
  struct Failure { std::string doing, what; };
  std::map<int, Failure> lost;   // by unit: results that couldn't be written since the last flush
  std::string shown;             // the end of what the screen has shown
  int told = 0;                  // the screen or a listing, whichever was written last
  bool heard = false;            // something was read since then
  bool started = false;          // `replaceFiles` has been called in this run
  Array* array = nullptr;        // that is being read
  bool inProgress = false;       // the screen shows a line that hasn't ended
  std::chrono::steady_clock::time_point lastProgress{};
  const File* latest = nullptr;  // the file that was read last
  const File* before = nullptr;  // the one before it: when a file is closed after reading, that one had named it
};

// A time in which input is read: it ends with the block that this object stands in, and what was read last is forgotten,
// so that no line gets the blame for what goes wrong later. A Stop that ends the block keeps the line for `main` to tell.
class ReadingPhase {
 public:
  explicit ReadingPhase(Units& units) : units(units) {}
  ~ReadingPhase() {
    if (std::uncaught_exceptions() == before) units.forgetLastRead();
  }
  ReadingPhase(const ReadingPhase&) = delete;

 private:
  Units& units;
  const int before = std::uncaught_exceptions();
};

// Binary files are taken for text now and then, and names can hold anything: their control characters would confuse the screen.
void hideControls(std::span<char> text);
