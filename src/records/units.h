#pragma once
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "records/format.h"
#include "records/stop.h"

enum class Form { Formatted, Binary };             // Binary: values one after another, without record markers
enum class Status { Old, Replace, Unknown };       // must exist; starts empty; either
enum class Action { Read, ReadWrite };
enum class Outcome { Read, EndOfFile, Bad };       // of a read whose caller deals with failure itself

// The files of a run, each known by its unit number. Unit 0 is the screen and the keyboard.
//
// A call that fails ends the run with one report on the listing and the screen: what was wanted, the unit, the file,
// the line number and the line. The calls named `try...` leave that to their caller.
class Units {
 public:
  int LIST = 0;    // listing of the present pass; 0 before it is open, so that messages reach the screen
  int GLOBAL = 0;  // listing of what is read once; the same unit as LIST when the name file gives only one

  static constexpr int ERRUNIT = 96;  // the error file: fatal errors of solvers are described there, too
  int ERRFLAG = 0;  // 0 nothing recorded in it, 1 or more an error, -1 a warning

  Units();
  ~Units();
  Units(const Units&) = delete;

  bool tryOpen(int unit, const std::string& path, Form form, Status status, Action action);
  void open(int unit, const std::string& path, Form form, Status status, Action action);
  int openScratch(Form form);  // on the first free unit; the file vanishes when it is closed
  void rewind(int unit);       // the next write cuts the file there
  void close(int unit);        // nothing happens when the unit isn't open
  void closeAndDelete(int unit);
  void closeAll();
  void closeRun();             // every unit but 96 to 98, which the next name file of a batch goes on using
  bool isOpen(int unit) const;
  int unitOf(const std::string& path) const;  // 0 when no unit has that file
  int firstFree() const;
  std::string path(int unit) const;
  int line(int unit) const;    // number of the line read last, from 1
  void flush(int unit);

  // Formatted records. One call writes or reads at least one whole record.
  template <class... T>
  void write(int unit, const Format& f, const T&... items) { put(unit, f, pack(items...)); }
  template <class... T>
  void read(int unit, const Format& f, T&&... items) { get(unit, f, unpack(items...)); }
  template <class... T>
  Outcome tryRead(int unit, const Format& f, T&&... items) { return tryGet(unit, f, unpack(items...)); }

  // List-directed records: numbers and words in free form.
  template <class... T>
  void writeFree(int unit, const T&... items) { putFree(unit, pack(items...)); }
  template <class... T>
  void readFree(int unit, T&&... items) { getFree(unit, unpack(items...)); }
  template <class... T>
  Outcome tryReadFree(int unit, T&&... items) { return tryGetFree(unit, unpack(items...)); }

  // Values as they lie in memory; a text has its own length, and a std::string is read at the length it comes with.
  template <class... T>
  void writeBinary(int unit, const T&... items) { putBinary(unit, pack(items...)); }
  template <class... T>
  void readBinary(int unit, T&&... items) { getBinary(unit, unpack(items...)); }

  // The next line as text, cut or padded with blanks to `width` columns; a width of 0 leaves it as it is.
  std::string readLine(int unit, std::size_t width = 200);
  Outcome tryReadLine(int unit, std::string& line, std::size_t width = 200);

  // The file and the line that were read last: where the input is at fault when a check fails while reading.
  // Empty once `forgetLastRead` has said that the reading is over.
  std::string lastRead() const;
  void forgetLastRead();

 private:
  template <class... T>
  struct Pack {
    OutItem items[sizeof...(T) + 1];
    operator std::span<const OutItem>() const { return {items, sizeof...(T)}; }
  };
  template <class... T>
  struct Unpack {
    InItem items[sizeof...(T) + 1];
    operator std::span<const InItem>() const { return {items, sizeof...(T)}; }
  };
  static inline int none = 0;
  template <class... T>
  static Pack<T...> pack(const T&... items) { return {{OutItem(items)..., OutItem(none)}}; }
  template <class... T>
  static Unpack<T...> unpack(T&... items) { return {{InItem(items)..., InItem(none)}}; }

  void put(int unit, const Format& f, std::span<const OutItem> items);
  void get(int unit, const Format& f, std::span<const InItem> items);
  Outcome tryGet(int unit, const Format& f, std::span<const InItem> items);
  void putFree(int unit, std::span<const OutItem> items);
  void getFree(int unit, std::span<const InItem> items);
  Outcome tryGetFree(int unit, std::span<const InItem> items);
  void putBinary(int unit, std::span<const OutItem> items);
  void getBinary(int unit, std::span<const InItem> items);

  struct File;
  std::unique_ptr<File[]> files;
};
