#include "records/file.h"

#include <sys/file.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <utility>

namespace fs = std::filesystem;

File::File(int unit, std::FILE* stream, std::string path, Form form, bool readOnly)
    : unit(unit), path(std::move(path)), form(form), readOnly(readOnly), content(this->path.empty() ? Own : Found),
      stream(stream) {
  if (!isScreen()) std::setvbuf(stream, nullptr, _IONBF, 0);
  pen.file = stream;
}

std::string File::finish() {
  if (!stream) return "";
  std::string why;
  try {
    if (content != ToReplace) pen.flush();
  } catch (const BadRecord& bad) {
    why = bad.what;
  }
  if (!isScreen() && std::fclose(stream) != 0 && why.empty()) why = notWritten().what;
  stream = nullptr;
  return why;
}

std::string File::name() const {
  if (isScreen()) return "THE SCREEN OR KEYBOARD";
  return (path.empty() ? "THE SCRATCH FILE" : "FILE \"" + path + '"') + " ON UNIT " + std::to_string(unit);
}
std::string File::place() const {
  return (form == Form::Formatted && line > 0 ? "LINE " + std::to_string(line) + " OF " : "") + name();
}

void File::rewind() {
  if (state == Writing) flush();
  if (std::fseek(stream, 0, SEEK_SET) != 0 && state == Reading) gone = true;
  state = Ready;
  from = full = offset = 0;
  line = 0;
}
void File::beginRecord() {
  slips = {};
  if (isScreen()) return;
  startReading();
  record = {offset - (full - from), line};
}
void File::backspace() {
  if (state != Reading) return;
  const std::size_t ahead = offset - full;  // where room[0] is in the file
  if (record.offset >= ahead) {
    from = record.offset - ahead;
  } else {
    std::fseek(stream, static_cast<long>(record.offset), SEEK_SET);
    offset = record.offset;
    from = full = 0;
  }
  line = record.line;
}

// ---- Writing ----

Pen& File::write() {
  if (state == Writing) return pen;
  if (!isScreen()) cut(state == Reading ? offset - (full - from) : 0);
  state = Writing;
  content = Own;
  return pen;
}

Pen& File::writeLater() {
  state = Writing;
  content = ToReplace;
  pen.file = nullptr;
  return pen;
}

void File::replace() {
  if (content != ToReplace) return;
  cut(0);
  content = Own;
  pen.file = stream;
}

void File::flush() {
  replace();
  pen.flush();
}

void File::dropRest() {
  if (!std::ferror(stream) || path.empty()) return;
  std::error_code ignored;  // whatever fails now, the first failure is the one to tell
  if (fs::is_regular_file(path, ignored)) fs::resize_file(path, static_cast<std::uintmax_t>(kept), ignored);
}

void File::show() {
  flush();
  std::fflush(stream);
}

std::string File::tail() {
  flush();
  const long size = std::fseek(stream, 0, SEEK_END) == 0 ? std::ftell(stream) : 0;
  const long count = std::clamp(size, 0L, std::min(4096L, static_cast<long>(pen.written() - answer)));
  std::string text(static_cast<std::size_t>(count), ' ');
  std::fseek(stream, -count, SEEK_END);
  text.resize(std::fread(text.data(), 1, text.size(), stream));
  std::fseek(stream, 0, SEEK_END);
  return text;
}

// Two runs at once would mix their results in one file. Where the system has no locks, nobody is kept out.
const char* File::claim() {
  std::error_code error;
  if (!fs::is_regular_file(path, error) || flock(fileno(stream), LOCK_EX | LOCK_NB) == 0) return nullptr;
  return errno == EWOULDBLOCK ? "ANOTHER RUN IS WRITING THE FILE" : nullptr;
}

void File::cut(std::size_t size) {
  if (path.empty()) return cutScratch(size);
  std::error_code error;
  if (!fs::is_regular_file(path, error)) return;
  if (const char* why = claim()) throw BadRecord{why};
  fs::resize_file(path, size, error);
  if (error || std::fseek(stream, static_cast<long>(size), SEEK_SET)) throw BadRecord{"THE FILE CAN'T BE CUT"};
  kept = static_cast<long>(size);
}

// A scratch file has no name to cut it by.
void File::cutScratch(std::size_t size) {
  std::string kept(size, ' ');
  std::rewind(stream);
  std::FILE* fresh = std::tmpfile();
  if (!fresh || std::fread(kept.data(), 1, size, stream) != size || std::fwrite(kept.data(), 1, size, fresh) != size)
    throw BadRecord{"THE SCRATCH FILE CAN'T BE WRITTEN"};
  std::fclose(stream);
  pen.file = stream = fresh;
  std::setvbuf(stream, nullptr, _IONBF, 0);
}

// ---- Reading ----

void File::note(Slip slip) {
  int& first = slips[static_cast<std::size_t>(slip)];
  if (first == 0) first = line;
}

bool File::next(std::string_view& text) {
  current = {};
  if (isScreen()) return typed(text);
  startReading();
  ++line;
  std::size_t searched = 0;
  const char* end = nullptr;
  do {
    end = static_cast<const char*>(std::memchr(room.data() + from + searched, '\n', full - from - searched));
    searched = full - from;
  } while (!end && fill());
  const char* first = room.data() + from;
  text = {first, end ? static_cast<std::size_t>(end - first) : full - from};
  from += text.size() + (end != nullptr);
  while (!end && text.ends_with('\x1A')) text.remove_suffix(1);  // old DOS programs mark the end of a file with it
  if (!end && text.empty()) return --line, false;
  take(text);
  return true;
}

bool File::typed(std::string_view& text) {
  std::fflush(stdout);
  keyboard.clear();
  int c;
  while ((c = std::getchar()) != EOF && c != '\n') keyboard += static_cast<char>(c);
  if (c == EOF && keyboard.empty()) return false;
  ++line;
  text = keyboard;
  take(text);
  return true;
}

// Some editors mark the encoding at the beginning of a file.
static void passMark(std::string_view& text) {
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  if (text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF"))
    throw BadRecord{"THE FILE IS TEXT IN UTF-16: SAVE IT AS UTF-8"};
}

void File::take(std::string_view& text) {
  if (line == 1) passMark(text);
  if (!text.empty() && text.back() == '\r') text.remove_suffix(1);
  current = text;
}

void File::bytes(void* to, std::size_t count) {
  startReading();
  char* out = static_cast<char*>(to);
  while (count > 0) {
    if (from == full && !fill()) throw EndOfRecords{"MORE"};
    const std::size_t part = std::min(count, full - from);
    std::memcpy(out, room.data() + from, part);
    from += part, out += part, count -= part;
  }
}

void File::startReading() {
  if (state == Reading) return;
  if (state == Writing) flush();
  if (content == ToReplace) throw BadRecord{"THE FILE IS OPEN TO BE REPLACED, NOT TO BE READ"};
  if (gone) throw BadRecord{"IT COMES THROUGH A PIPE, BUT IS WANTED ONCE MORE FROM ITS BEGINNING: KEEP IT IN A FILE"};
  if (state == Writing) {  // nothing stands behind the record written last
    std::fseek(stream, 0, SEEK_CUR);
    offset = static_cast<std::size_t>(std::ftell(stream));
  }
  state = Reading;
  from = full = 0;
  record = {offset, line};
  if (room.empty()) room.resize(1 << 17);
}

// More bytes behind those not yet read, which move to the front. False at the end of the file.
bool File::fill() {
  constexpr std::size_t longestLine = std::size_t(1) << 27;
  if (from > 0) std::memmove(room.data(), room.data() + from, full - from);
  full -= from, from = 0;
  if (full == room.size()) {
    if (full >= longestLine) throw BadRecord{"A LINE HAS NO END"};
    room.resize(2 * full);
  }
  const std::size_t count = std::fread(room.data() + full, 1, room.size() - full, stream);
  if (count == 0 && std::ferror(stream)) throw BadRecord{"THE FILE CAN'T BE READ"};
  full += count, offset += count;
  if (count > 0 && content == Found) content = Input;
  return count > 0;
}
