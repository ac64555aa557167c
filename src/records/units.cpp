#include "records/units.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <set>
#include <utility>
#include <vector>

#include "records/file.h"

namespace fs = std::filesystem;

namespace {

bool isFile(const std::string& path) {
  std::error_code error;
  return fs::is_regular_file(path, error);
}
bool sameFile(const std::string& a, const std::string& b) {
  std::error_code error;
  return isFile(a) && isFile(b) && fs::equivalent(a, b, error);
}

const char* const notOpen = "NO FILE IS OPEN ON THIS UNIT";
const char* otherForm(Form wanted) {
  return wanted == Form::Formatted ? "THE FILE IS BINARY, BUT TEXT IS READ OR WRITTEN"
                                   : "THE FILE IS TEXT, BUT BINARY VALUES ARE READ OR WRITTEN";
}

// The part of a record around a column, for people to read, with a mark below that column.
std::string excerpt(std::string_view record, std::size_t column) {
  constexpr std::size_t width = 200;
  if (record.empty()) return "";
  const std::size_t first = column > width ? column - width / 2 : 0;
  const std::string text = " " + std::string(record.substr(std::min(first, record.size()), width)) + '\n';
  return column == 0 ? text : text + std::string(column - first, ' ') + "^\n";
}

// The last lines of a text, up to a blank one. What a stop routine says of itself is not enough.
std::string lastParagraph(std::string_view text) {
  constexpr std::size_t most = 7;  // lines
  TextSource source(text);
  std::vector<std::string_view> paragraph;
  bool ended = false;
  for (std::string_view line; source.next(line);) {
    line = line.substr(0, line.find_last_not_of(' ') + 1);
    if (!line.empty() && ended && !line.starts_with(" -- STOP")) paragraph.clear();
    ended = line.empty();
    if (!ended) paragraph.push_back(line);
  }
  std::string words;
  for (std::size_t n = paragraph.size() - std::min(paragraph.size(), most); n < paragraph.size(); ++n)
    words.append(paragraph[n]) += '\n';
  return words;
}

// Another file than a listing where a listing is to be: input, most likely. Returns why it can't get out of the way.
const char* moveAside(const std::string& path, Units& units) {
  if (!isFile(path)) return nullptr;
  std::string word;
  std::ifstream(path) >> std::setw(12) >> word;
  if (word.empty() || word == "AQUILEX-2000") return nullptr;
  std::error_code error;
  std::string aside = path + ".before";
  for (int n = 2; fs::exists(aside, error); ++n) aside = path + ".before" + std::to_string(n);
  fs::rename(path, aside, error);
  if (error) return "THE FILE IS NO LISTING, AND CAN'T BE RENAMED";
  units.write(0, "(1X,A,' was no listing. It is now ',A)"_f, path, aside);
  return nullptr;
}

}  // namespace

Units::Units() { files.emplace(0, new File(0, stdout, "", Form::Formatted, false)); }
Units::~Units() { closeAll(); }

const char* Units::connect(int unit, const std::string& path, Form form, Status status, Action action) {
  std::error_code error;
  if (unit < 1) return "UNITS ARE NUMBERED FROM 1";
  if (path.empty() || path.find('\0') != path.npos) return "THIS IS NO FILE NAME";
  if (fs::is_directory(path, error)) return "THIS IS A FOLDER";
  const bool exists = fs::exists(path, error);
  if (!exists && (status == Status::Old || action == Action::Read)) return "THERE IS NO SUCH FILE";
  close(unit);
  const bool written = action == Action::ReadWrite && status != Status::Old;
  for (const auto& [number, other] : files)
    if ((written || other->written) && sameFile(path, other->path))
      return "ANOTHER UNIT USES THE FILE, AND ONE OF THEM WRITES IT";
  if (status == Status::Listing) {
    if (const char* why = moveAside(path, *this)) return why;
    status = Status::Replace;
  }

  std::FILE* stream = nullptr;
  if (action == Action::ReadWrite) {
    stream = std::fopen(path.c_str(), "r+b");
    if (!stream && (status == Status::Replace || (status == Status::Unknown && !fs::exists(path, error))))
      stream = std::fopen(path.c_str(), "w+b");
  }
  const bool readOnly = !stream && exists && status != Status::Replace;  // a protected file, too, can be read
  if (readOnly) stream = std::fopen(path.c_str(), "rb");
  const char* const reason = std::strerror(errno);
  if (!stream && !fs::exists(fs::absolute(path, error).parent_path(), error)) return "THERE IS NO SUCH FOLDER";
  if (!stream) return reason;
  auto file = std::make_unique<File>(unit, stream, path, form, readOnly);
  file->written = written;
  if (status == Status::Replace) {
    if (const char* why = file->claim()) return why;
    file->content = File::ToReplace;
  }
  files[unit] = std::move(file);
  return nullptr;
}

std::string Units::obstacle(const File& f) const {
  const char* const isInput = "THE FILE HOLDS INPUT THAT THIS RUN HAS READ";
  if (f.content == File::Own) return "";
  if (f.readOnly) return "THE FILE CAN ONLY BE READ";
  if (f.content == File::Input) return isInput;
  for (const auto& [unit, other] : files)
    if (unit != f.unit && sameFile(f.path, other->path)) return "UNIT " + std::to_string(unit) + " USES THE SAME FILE";
  const auto isIt = [&](const std::string& path) { return sameFile(f.path, path); };
  return std::ranges::any_of(inputs, isIt) ? isInput : "";
}
std::string Units::obstacle(int unit, Form form) const {
  const File* f = fileOf(unit);
  return !f ? notOpen : f->form != form ? otherForm(form) : obstacle(*f);
}

// The pen of a file that is going to be written.
Pen& Units::penOf(File& f) {
  if (f.isScreen() || isListing(f.unit)) {
    if (heard) f.answer = f.pen.written();
    if (heard && f.isScreen()) shown.clear();
    heard = false;
    told = f.unit;
  }
  if (f.isWriting()) return f.pen;
  if (const std::string why = obstacle(f); !why.empty()) throw BadRecord{why};
  f.written = true;
  const bool waits = !started && f.atStart() && !f.path.empty() && !isListing(f.unit) && !isReserved(f.unit);
  return waits ? f.writeLater() : f.write();
}

bool Units::tryOpen(int unit, const std::string& path, Form form, Status status, Action action, const char** why) {
  const char* failure = connect(unit, path, form, status, action);
  if (why) *why = failure;
  return !failure;
}

void Units::open(int unit, const std::string& path, Form form, Status status, Action action) {
  if (const char* why = connect(unit, path, form, status, action))
    refuse("OPENING FILE \"" + path + "\" ON UNIT " + std::to_string(unit), why);
}

int Units::openScratch(Form form) {
  const int unit = firstFree();
  std::FILE* stream = std::tmpfile();
  if (!stream) refuse("OPENING A SCRATCH FILE", "THE SYSTEM DOES NOT OPEN IT");
  files[unit] = std::make_unique<File>(unit, stream, "", form, false);
  return unit;
}

void Units::rewind(int unit) {
  writing(find(unit), [](File& f) { f.rewind(); });
}
void Units::flush(int unit) {
  writing(find(unit), [](File& f) { f.flush(); });
}
void Units::flush() {
  for (const auto& [unit, file] : files) {
    if (isListing(unit) || file->isScreen() || !file->isWriting()) continue;
    recording(unit, file->form, [](File& f) {
      f.flush();
      f.keep();
    });
  }
  for (const auto& [unit, failure] : lost) report(failure.doing, failure.what, "");
  for (const auto& [unit, file] : files)  // listings last: they tell of the others
    if (isListing(unit)) flush(unit);
  if (lost.empty()) return;
  lost.clear();
  forgetLastRead();
  USTOP();
}
void Units::giveBack(int unit) {
  File& f = find(unit);
  if (f.content == File::Input) f.content = File::Found;
}
void Units::replaceFiles() {
  started = true;
  for (const auto& [unit, file] : files) recording(unit, file->form, [](File& f) { f.replace(); });
}
void Units::backspace(int unit) { find(unit).backspace(); }

void Units::close(int unit) {
  const auto found = files.find(unit);
  if (unit == 0 || found == files.end()) return;
  recording(unit, found->second->form, [](File& f) { f.replace(); });  // even when this run had nothing to write there
  const std::unique_ptr<File> file = std::move(found->second);
  files.erase(found);
  noteClosed(*file);
  if (const std::string why = file->finish(); !why.empty()) fail("WRITING " + file->name(), why);
}

void Units::closeAndDelete(int unit) {
  const auto found = files.find(unit);
  if (unit == 0 || found == files.end()) return;
  noteClosed(*found->second);
  const std::string name = found->second->path;
  files.erase(found);
  std::error_code error;
  if (isFile(name)) fs::remove(fs::canonical(name, error), error);  // a link stays
}

void Units::closeRun() {
  replaceFiles();
  flush();
  std::vector<int> open;
  for (const auto& [unit, file] : files)
    if (isOfRun(unit)) open.push_back(unit);
  // Listings last: they tell what goes wrong.
  std::partition(open.begin(), open.end(), [&](int unit) { return !isListing(unit); });
  for (int unit : open) close(unit);
  forgetRun();
}
void Units::abandonRun() {
  finish(isOfRun);
  forgetRun();
}
bool Units::closeAll() {
  return finish([](int unit) { return unit != 0; });
}

void Units::forgetRun() {
  inputs.clear();
  flowUnits.clear();
  resultUnits.clear();
  lost.clear();
  GLOBAL = LIST = IOUTQSL = told = 0;
  started = false;
}

bool Units::finish(bool (*isMeant)(int unit)) {
  bool good = true;
  forgetLastRead();
  for (auto& [unit, file] : files) {
    const std::string why = isMeant(unit) ? file->finish() : "";
    if (why.empty()) continue;
    std::printf(" ERROR WRITING %s:\n %s\n", file->name().c_str(), why.c_str());
    good = false;
  }
  std::erase_if(files, [&](const auto& f) { return isMeant(f.first); });
  return good;
}

const File* Units::fileOf(int unit) const {
  const auto found = files.find(unit);
  return found == files.end() ? nullptr : found->second.get();
}

bool Units::isOpen(int unit) const { return fileOf(unit); }
bool Units::isBinaryOutput(int unit) const {
  const File* f = fileOf(unit);
  return f && f->form == Form::Binary && f->written;
}

int Units::unitOf(const std::string& path) const {
  for (const auto& [unit, file] : files)
    if (!file->path.empty() && (file->path == path || sameFile(file->path, path))) return unit;
  return 0;
}

int Units::firstFree(int from) const {
  int unit = std::max(from, 1);
  while (isOpen(unit) || isReserved(unit)) ++unit;
  return unit;
}

std::string Units::path(int unit) const {
  const File* f = fileOf(unit);
  return f ? f->path : "";
}

bool Units::atStart(int unit) const {
  const File* f = fileOf(unit);
  return f && f->atStart();
}

int Units::line(int unit) const {
  const File* f = fileOf(unit);
  return f ? f->line : 0;
}

void Units::setFree(int unit) { find(unit).freeForm = true; }
bool Units::isFree(int unit) const {
  const File* f = fileOf(unit);
  return f && f->freeForm;
}

std::string Units::lastRead() const { return latest ? latest->place() : ""; }
std::string Units::lastWords() {
  if (!isListing(told) || !isOpen(told)) return "";
  std::string text;
  writing(find(told), [&](File& listing) { text = listing.tail(); });
  return lastParagraph(text);
}
std::string Units::lastShown() const { return lastParagraph(shown); }

std::string Units::inArray() const { return array ? array->place() + ": " : ""; }

int Units::listing() const {
  if (told != 0 && isOpen(told)) return told;
  return LIST != 0 ? LIST : GLOBAL;
}

void Units::warnOfSlips(const File& f) {
  constexpr std::string_view what[] = {" IS BLANK: ITS NUMBERS ARE 0", " HAS EMPTY ITEMS: THEY COUNT AS 0",
                                       " HAS TOO MANY NUMBERS"};
  for (std::size_t kind = 0; kind < f.slips.size(); ++kind) {
    if (f.slips[kind] == 0) continue;
    if (array ? std::exchange(array->warned[kind], true) : kind != static_cast<std::size_t>(Slip::Blank)) continue;
    warn(listing(), "('LINE ',A,' OF ',A,A,A)"_f, std::to_string(f.slips[kind]), f.name(), what[kind],
         array ? " (" + array->place() + ')' : "");
  }
}

void Units::noteRead(const File& f) {
  heard = true;
  if (f.path.empty() || latest == &f) return;
  before = latest;
  latest = &f;
}
void Units::noteClosed(const File& f) {
  if (latest == &f) latest = std::exchange(before, nullptr);
  if (before == &f) before = nullptr;
  if (f.content == File::Input) inputs.insert(f.path);
}

File& Units::find(int unit) {
  const auto found = files.find(unit);
  if (found == files.end()) refuse("USING UNIT " + std::to_string(unit), notOpen);
  return *found->second;
}

File& Units::find(int unit, Form form) {
  File& f = find(unit);
  if (f.form == form) return f;
  refuse("USING " + f.name(), otherForm(form));
}

// A model doesn't wait for the keyboard: only `tryReadLine` asks it.
File& Units::findInput(int unit) {
  if (unit == 0) refuse("USING UNIT 0", "FILES HAVE UNITS FROM 1 ON");
  return find(unit, Form::Formatted);
}

template <class Work>
void Units::writing(File& f, Work work) {
  try {
    work(f);
  } catch (const BadRecord& bad) {
    f.pen.drop();
    fail("WRITING " + f.name(), bad.what);
  }
}

// Writes results, or notes why that can't be done: `flush` ends the run then. A file that has lost some gets no more. The
// listings and the screen can't wait, since nothing else tells the user what is wrong.
template <class Work>
void Units::recording(int unit, Form form, Work work) {
  if (!lost.empty() && lost.contains(unit)) return;
  if (unit == ERRUNIT && !isOpen(unit) && !tryOpen(unit, ERRORFILE, Form::Formatted, Status::Replace, Action::ReadWrite))
    return;  // another run in this folder has it; the listing says the same
  const auto found = files.find(unit);
  File* const f = found == files.end() ? nullptr : found->second.get();
  std::string what;
  try {
    if (f && f->form == form) return work(*f);
    what = obstacle(unit, form);
  } catch (const BadRecord& bad) {
    f->pen.drop();
    f->dropRest();
    what = bad.what;
  }
  const std::string doing = "WRITING " + (f ? f->name() : "ON UNIT " + std::to_string(unit));
  if (unit == 0 || isListing(unit)) fail(doing, what);
  lost[unit] = {doing, what};
}

template <class Work>
void Units::reading(File& f, Work work) {
  noteRead(f);
  try {
    f.beginRecord();
    work(f);
  } catch (const EndOfRecords& end) {
    const std::string after = f.form == Form::Formatted ? " AFTER LINE " + std::to_string(f.line) : "";
    fail("READING " + f.name(), inArray() + "THE FILE ENDS" + after + ", BUT " + end.wanted + " IS WANTED");
  } catch (const BadRecord& bad) {
    fail("READING " + f.place(), inArray() + bad.what, excerpt(f.current, bad.column));
  }
  warnOfSlips(f);
}

template <class Work>
Outcome Units::tryReading(File& f, Work work) {
  noteRead(f);
  try {
    f.beginRecord();
    work(f);
    return Outcome::Read;
  } catch (const EndOfRecords&) {
    return Outcome::EndOfFile;
  } catch (const BadRecord&) {
    return Outcome::Bad;
  }
}

void hideControls(std::span<char> text) {
  for (std::size_t n = 0; n < text.size(); ++n) {
    char& c = text[n];
    const bool high = n > 0 && text[n - 1] == '\xC2' && (c & 0xE0) == 0x80;  // U+0080 to U+009F have two bytes
    if (high) text[n - 1] = '?';
    if (high || (c >= 0 && c < ' ' && c != '\n' && c != '\t') || c == 127) c = '?';
  }
}

void Units::report(const std::string& doing, const std::string& what, const std::string& line) {
  std::string report = "\n ERROR " + doing + ":\n " + what + '\n' + line;
  hideControls(report);
  std::ranges::replace(report, '\t', ' ');  // a tab would move the mark below the line
  for (int unit : std::set{0, LIST != 0 ? LIST : GLOBAL}) {
    const auto found = files.find(unit);
    if (found == files.end()) continue;
    try {
      Pen& pen = found->second->write();
      pen.append(report.data(), report.size());
      unit == 0 ? show() : pen.flush();
    } catch (const BadRecord&) {  // the listing itself may be what can't be written
    }
  }
  told = 0;
}

// What was written to the screen is seen at once, and kept for `lastShown`.
void Units::show() {
  constexpr std::size_t enough = 4096;
  File& screen = *files.at(0);
  hideControls(screen.pen.finished());
  shown += screen.pen.text();
  if (shown.size() > 2 * enough) shown.erase(0, shown.size() - enough);
  screen.show();
}
void Units::fail(const std::string& doing, const std::string& what, const std::string& line) {
  report(doing, what, line);
  forgetLastRead();
  USTOP();
}
void Units::refuse(const std::string& doing, const std::string& what) {
  report(doing, inArray() + what, "");
  USTOP();
}

namespace {

void bytesOf(Pen& pen, std::span<const OutItem> items) {
  for (const OutItem& item : items) {
    const bool four = item.kind == OutItem::Int || item.kind == OutItem::Float;
    pen.append(item.data, item.count * (item.kind == OutItem::Text ? 1 : four ? 4 : 8));
  }
}

// What isn't a finite number is no input: 0 conductances times NaN would spread it over the whole model.
template <class T>
void requireFinite(const T* v, std::size_t count) {
  if (!std::all_of(v, v + count, [](T x) { return std::isfinite(x); })) throw BadRecord{"A FINITE NUMBER IS WANTED"};
}
void requireFinite(std::span<const InItem> items) {
  for (const InItem& item : items) {
    if (item.kind == InItem::Float) requireFinite(static_cast<const float*>(item.data), item.count);
    if (item.kind == InItem::Double) requireFinite(static_cast<const double*>(item.data), item.count);
  }
}

void takeRecords(Source& source, const Format& f, std::span<const InItem> items) {
  readRecords(source, f, items);
  requireFinite(items);
}

void takeFreeRecords(Source& source, std::span<const InItem> items) {
  readFreeRecords(source, items);
  requireFinite(items);
}

void takeBytes(auto& file, std::span<const InItem> items) {
  for (const InItem& item : items) {
    if (item.kind == InItem::Text) {
      std::string& text = *static_cast<std::string*>(item.data);
      file.bytes(text.data(), text.size());
    } else {
      file.bytes(item.data, item.count * (item.kind == InItem::Double ? 8 : 4));
    }
  }
  requireFinite(items);
}

void takeLine(Source& source, std::string& line, std::size_t width) {
  std::string_view text;
  if (!source.next(text)) throw EndOfRecords{"A LINE"};
  line = width == 0 ? text : text.substr(0, width);
  if (width > 0) line.resize(width, ' ');
}

}  // namespace

void Units::showPart(const std::string& text) {
  writing(*files.at(0), [&](File& screen) {
    screen.write().append(text.data(), text.size());
    screen.show();
  });
}
void Units::showProgress(std::string_view line) {
  std::string text(line);
  text.resize(std::max<std::size_t>(text.size(), 78), ' ');  // over the whole of the line before
  showPart('\r' + text);
  inProgress = true;
  lastProgress = std::chrono::steady_clock::now();
}
bool Units::isWatched() const { return isatty(STDOUT_FILENO) != 0; }
bool Units::progressIsDue() const { return std::chrono::steady_clock::now() - lastProgress >= std::chrono::milliseconds(100); }
void Units::endProgress() {
  if (std::exchange(inProgress, false)) showPart("\n");
}

void Units::put(int unit, const Format& f, std::span<const OutItem> items) {
  if (unit == 0) endProgress();
  recording(unit, Form::Formatted, [&](File& file) {
    writeRecords(penOf(file), f, items);
    if (unit == 0) show();
  });
}
void Units::putFree(int unit, std::span<const OutItem> items) {
  if (unit == 0) endProgress();
  recording(unit, Form::Formatted, [&](File& file) {
    writeFreeRecord(penOf(file), items);
    if (unit == 0) show();
  });
}
void Units::putBinary(int unit, std::span<const OutItem> items) {
  recording(unit, Form::Binary, [&](File& file) { bytesOf(penOf(file), items); });
}

void Units::replaceBinary(int unit, std::span<const OutItem> items) {
  std::error_code error;
  const std::string old = fs::canonical(path(unit), error).string(), fresh = old + ".new";
  const int beside = firstFree();
  const bool possible = isFile(old) && obstacle(unit, Form::Binary).empty();
  if (!possible || !tryOpen(beside, fresh, Form::Binary, Status::Replace, Action::ReadWrite)) {  // a folder can be protected
    rewind(unit);
    return putBinary(unit, items);
  }
  putBinary(beside, items);
  flush();  // the run ends here when there is no room
  close(beside);
  fs::rename(fresh, old, error);
  if (error) refuse("RENAMING FILE \"" + fresh + '"', error.message());
}

void Units::get(int unit, const Format& f, std::span<const InItem> items) {
  reading(findInput(unit), [&](File& file) { takeRecords(file, f, items); });
}
void Units::getFree(int unit, std::span<const InItem> items) {
  reading(findInput(unit), [&](File& file) { takeFreeRecords(file, items); });
}
void Units::getBinary(int unit, std::span<const InItem> items) {
  reading(find(unit, Form::Binary), [&](File& file) { takeBytes(file, items); });
}
std::string Units::readLine(int unit, std::size_t width) {
  std::string line;
  reading(findInput(unit), [&](File& file) { takeLine(file, line, width); });
  return line;
}

Outcome Units::tryGet(int unit, const Format& f, std::span<const InItem> items) {
  return tryReading(find(unit, Form::Formatted), [&](File& file) { takeRecords(file, f, items); });
}
Outcome Units::tryGetFree(int unit, std::span<const InItem> items) {
  return tryReading(find(unit, Form::Formatted), [&](File& file) { takeFreeRecords(file, items); });
}
Outcome Units::tryGetBinary(int unit, std::span<const InItem> items) {
  return tryReading(find(unit, Form::Binary), [&](File& file) { takeBytes(file, items); });
}
Outcome Units::tryReadLine(int unit, std::string& line, std::size_t width) {
  Outcome outcome = Outcome::Read;
  reading(find(unit, Form::Formatted), [&](File& file) {  // any line is text: one that can't be read is no answer
    try {
      takeLine(file, line, width);
    } catch (const EndOfRecords&) {
      outcome = Outcome::EndOfFile;
    }
  });
  return outcome;
}
