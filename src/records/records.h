#pragma once
#include <cstdio>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "records/format.h"

// Records as such, wherever they lie: put together in a Pen, taken apart from a Source.

// Why a record can't be written or read as asked.
struct BadRecord {
  std::string what;
  std::size_t column = 0;  // where in the record, from 1; 0 when there is no such place
};
struct EndOfRecords {
  const char* wanted;  // when the end came
};
BadRecord notWritten();  // of a file that doesn't take what it is given, for the reason that the system gives

// The buffer in which records are put together. With a file it passes finished records on when it grows large.
class Pen {
 public:
  std::FILE* file = nullptr;

  char* field(std::size_t columns) {  // the next columns of the record, for the caller to fill
    if (size - at < columns) grow(columns);
    char* f = room.get() + at;
    at += columns;
    if (at > end) end = at;
    return f;
  }
  void blanks(std::size_t columns) { toColumn(at - start + columns + 1); }  // keeps what stands there already
  void toColumn(std::size_t column);                                        // from 1
  char last() const { return at > start ? room[at - 1] : ' '; }             // the character written last
  void endRecord();
  void drop() { at = end = start; }  // the unfinished record
  std::string_view text() const { return {room.get(), start}; }  // all finished records
  std::span<char> finished() { return {room.get(), start}; }     // the same, to be changed
  std::size_t written() const { return passed + start; }         // their bytes, with those passed on
  void append(const void* bytes, std::size_t count);             // outside of any record
  void flush();                                                  // throws BadRecord when the file doesn't take it

 private:
  void grow(std::size_t columns);
  std::unique_ptr<char[]> room;
  std::size_t size = 0, passed = 0;
  std::size_t start = 0, at = 0, end = 0;  // of the record being written: its first column, the next one, its end
};

// What is read without an error, but may be a slip of whoever wrote it.
enum class Slip {
  Blank,     // a blank line where numbers have their columns: they are 0
  Empty,     // nothing between two commas, or a slash before the last value
  LeftOver,  // numbers behind the last value, and nothing else
};

// Where records are read from, line by line.
class Source {
 public:
  virtual ~Source() = default;
  virtual bool next(std::string_view& line) = 0;  // without its end; valid until the next call
  virtual void note(Slip) {}                      // in that line
};

class TextSource : public Source {
 public:
  explicit TextSource(std::string_view text) : rest(text) {}
  bool next(std::string_view& line) override;

 private:
  std::string_view rest;
  bool done = false;
};

void writeRecords(Pen& pen, const Format& f, std::span<const OutItem> items);
void writeFreeRecord(Pen& pen, std::span<const OutItem> items);
void readRecords(Source& source, const Format& f, std::span<const InItem> items);
void readFreeRecords(Source& source, std::span<const InItem> items);
