#pragma once
#include <array>
#include <cstddef>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "records/records.h"
#include "records/units.h"

// A file at work: what a unit number stands for. It is read through a buffer of its own, line by line or as bytes, and
// written through a Pen. Reading and writing take turns at one place in the file, as a tape does.
class File : public Source {
 public:
  File(int unit, std::FILE* stream, std::string path, Form form, bool readOnly);
  ~File() { finish(); }
  File(const File&) = delete;

  bool next(std::string_view& text) override;
  void note(Slip slip) override;
  void bytes(void* to, std::size_t count);
  Pen& write();  // the pen, with the file cut where it stands
  Pen& writeLater();  // the pen of a file that begins anew: its text waits for `replace`, and goes with a run that stops before
  bool isWriting() const { return state == Writing; }
  const char* claim();  // for this run alone, or else why that can't be
  void replace();  // what is to be replaced goes now, whether something is written or not
  void flush();
  void keep() { if (state == Writing) kept = std::ftell(stream); }  // what is written so far, whatever fails later
  void dropRest();  // of a file that took only a part of what came since then
  void show();   // at once, for whoever looks at the screen
  void rewind();
  void beginRecord();  // the one that backspace goes back to
  void backspace();
  std::string finish();  // why the file didn't take all that was written; empty when it did
  std::string tail();  // what was written last, from `answer` on; nothing of a file that can't be read again

  bool atStart() const { return state == Ready && offset == 0; }
  bool isScreen() const { return unit == 0; }
  std::string name() const;
  std::string place() const;  // of the line read last

  const int unit;
  const std::string path;  // empty for the screen and scratch files
  const Form form;
  const bool readOnly;
  // What is in it: something that was there before, which is going to be replaced, or which this run has read as input;
  // or what this run has written. Input isn't written over, and what is to be replaced isn't read.
  enum Content { Found, ToReplace, Input, Own } content;
  bool written = false;      // or going to be, as far as one can tell when it is opened
  std::size_t answer = 0;    // of a listing: what stood in it when input was read last
  int line = 0;              // number of the line read last, from 1
  std::string_view current;  // that line
  std::array<int, 3> slips{};  // of each kind in the record read last: the number of a line that has it, 0 for none
  bool freeForm = false;     // blank lines hold no data
  Pen pen;

 private:
  bool typed(std::string_view& text);
  void take(std::string_view& text);
  void startReading();
  bool fill();
  void cut(std::size_t size);
  void cutScratch(std::size_t size);

  std::FILE* stream;
  enum { Ready, Reading, Writing } state = Ready;
  std::vector<char> room;
  std::size_t from = 0, full = 0;  // room[from .. full) is read ahead
  std::size_t offset = 0;          // of room[full] in the file
  long kept = 0;
  bool gone = false;               // what was read of a pipe, and is to be read again
  struct { std::size_t offset; int line; } record = {0, 0};  // where the record read last begins
  std::string keyboard;            // the line typed last
};
