// Arrays in formatted and free-form files against bare std::from_chars and std::to_chars loops over the same numbers.
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "records/units.h"
#include "side.h"

namespace {

constexpr std::size_t rowLength = 1000, rows = 500, count = rowLength * rows;

std::vector<double> heads() {  // as of a model: most sizes alike, some dry cells, some small flows
  std::mt19937 random(7);
  std::uniform_real_distribution<double> head(0, 250);
  std::vector<double> v(count);
  for (std::size_t n = 0; n < count; ++n) v[n] = n % 50 == 0 ? -1e30 : n % 10 == 0 ? head(random) * 1e-6 : head(random);
  return v;
}

void writing(const char* what, const Format& format, const std::vector<double>& v, std::chars_format form, int digits) {
  const std::string path = (std::filesystem::temp_directory_path() / "aquilex-bench.txt").string();
  std::vector<char> text(40 * count);
  SideBySide(
      [&] {
        Units units;
        units.open(1, path, Form::Formatted, Status::Replace, Action::ReadWrite);
        for (std::size_t row = 0; row < rows; ++row) units.write(1, format, std::span(&v[row * rowLength], rowLength));
        units.close(1);
      },
      [&] {
        char* to = text.data();
        for (double value : v) {
          to = std::to_chars(to, text.data() + text.size(), value, form, digits).ptr;
          *to++ = ' ';
        }
      })
      .print(what, count, 0.5);
  std::filesystem::remove(path);
}

template <class Read>
void reading(const char* what, const std::string& text, Read read) {
  const std::string path = (std::filesystem::temp_directory_path() / "aquilex-bench.txt").string();
  std::ofstream(path, std::ios::binary) << text;
  std::vector<double> ours(count), bare(count);
  SideBySide(
      [&] {
        Units units;
        units.open(1, path, Form::Formatted, Status::Old, Action::Read);
        for (std::size_t row = 0; row < rows; ++row) read(units, std::span(&ours[row * rowLength], rowLength));
      },
      [&] {
        const char* from = text.data();
        for (double& value : bare) {
          while (*from == ' ' || *from == '\n') ++from;
          from = std::from_chars(from, text.data() + text.size(), value).ptr;
        }
      })
      .print(what, count, 1.0 / 3);
  if (ours != bare) std::abort();
  std::filesystem::remove(path);
}

}  // namespace

int main() {
  std::printf("%-44s %10s %10s\n", "a number of an array", "records", "bare loop");
  const std::vector<double> v = heads();
  writing("writing 10G11.4", "(10G11.4)"_f, v, std::chars_format::general, 4);
  writing("writing 1P,10(1X,G11.4)", "(1P,10(1X,G11.4))"_f, v, std::chars_format::general, 5);
  writing("writing 10(1X,F10.3)", "(10(1X,F10.3))"_f, v, std::chars_format::fixed, 3);
  writing("writing 5E17.9", "(5E17.9)"_f, v, std::chars_format::scientific, 8);

  const auto free = [](Units& units, std::span<double> row) { units.readFree(1, row); };
  const auto fixed = [](Units& units, std::span<double> row) { units.read(1, "(10(1X,F10.3))"_f, row); };
  std::string text;
  for (std::size_t n = 0; n < count; ++n) {
    text += formatText("(1X,F10.3)"_f, std::fmod(v[n], 1000));
    if (n % 10 == 9) text += '\n';
  }
  reading("reading free form, 10 to a line", text, free);
  reading("reading 10(1X,F10.3)", text, fixed);
  text.clear();
  for (std::size_t n = 0; n < count; ++n) {
    text += formatText("(1PE17.8)"_f, v[n]);
    if (n % rowLength == rowLength - 1) text += '\n';
  }
  reading("reading free form, exponents, long lines", text, free);
}
