// Fields of real numbers against the C library, which rounds the exact value, too.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <random>

#include "records/format.h"

namespace {

std::string printed(const char* form, int digits, double value) {
  char text[400];
  std::snprintf(text, sizeof text, form, digits, value);
  return text;
}

// Exponents as descriptors write them with E3: 1.5E+007 for 1.5e+07.
std::string exponential(int digits, double value) {
  const std::string text = printed("%.*e", digits, value);
  const std::size_t e = text.find('e');
  char power[8];
  std::snprintf(power, sizeof power, "E%+04d", std::stoi(text.substr(e + 1)));
  return text.substr(0, e) + power;
}

std::vector<double> trickyNumbers() {
  std::mt19937_64 random(1);
  std::vector<double> v{0, 5e-324, 1.7976931348623157e308, 1e22, 1e23, 9007199254740993.0};
  for (int n = 0; n < 500; ++n) {
    const double size = std::pow(10, std::uniform_real_distribution<double>(-25, 25)(random));
    const double odd = static_cast<double>(random() % 2'000'000) / 2;  // halves, quarters, ...: ties of a rounding
    v.insert(v.end(), {size, odd, odd / 4, odd / 64, odd * 1e9});
  }
  for (int n = -30; n <= 30; ++n) {  // powers of ten and their neighbours
    const double power = std::pow(10, n);
    v.insert(v.end(), {power, std::nextafter(power, 0), std::nextafter(power, 1e300), power * 0.99995, power * 9.9995});
  }
  for (std::size_t n = 1; n < v.size(); n += 2) v[n] = -v[n];
  return v;
}

std::string trimmed(const std::string& text) {
  const std::size_t first = text.find_first_not_of(' ');
  return text.substr(first, text.find_last_not_of(' ') + 1 - first);
}

TEST(Numbers, RoundedExactly) {
  for (int digits : {0, 1, 3, 6, 12, 17}) {
    const std::string d = std::to_string(digits);
    const Format fixed = *Format::fromUser("(F400." + d + ")"), exponent = *Format::fromUser("(1PE60." + d + "E3)");
    const Format general = *Format::fromUser("(1PG60." + std::to_string(digits + 1) + "E3)");
    for (double v : trickyNumbers()) {
      const std::string point = digits == 0 ? "." : "", f = printed("%.*f", digits, v) + point;
      EXPECT_EQ(trimmed(formatText(fixed, v)), f);

      // One digit, a point, the others. G shows them with one more digit behind the point in place of an exponent.
      std::string e = exponential(digits, v);
      e.insert(e.find('E'), point);
      EXPECT_EQ(trimmed(formatText(exponent, v)), e);
      const int power = v == 0 ? 0 : std::stoi(e.substr(e.find('E') + 1));
      if (power < -1 || power > digits) {
        EXPECT_EQ(trimmed(formatText(general, v)), exponential(digits + 1, v));
      } else {
        const int decimals = digits - power;
        EXPECT_EQ(trimmed(formatText(general, v)), printed("%.*f", decimals, v) + (decimals == 0 ? "." : "")) << e;
      }
    }
  }
}

// A field shows what a wide one shows, without the zero before the point if need be, or nothing but asterisks.
TEST(Numbers, FitOrAsterisks) {
  std::vector<double> numbers = trickyNumbers();
  for (int n = 0; n < 18; ++n)
    for (double part : {0.4, 0.5, 0.96, 0.9996})
      numbers.insert(numbers.end(), {std::pow(10, n) - part, part - std::pow(10, n)});
  for (int width : {1, 2, 3, 5, 9, 16, 17})
    for (int digits = 0; digits < width; digits += 1 + digits / 2)
      for (const char* letter : {"F", "E"}) {
        if (letter[0] == 'E' && digits == 0) continue;
        const std::string d = '.' + std::to_string(digits);
        const Format narrow = *Format::fromUser("('<'," + (letter + std::to_string(width)) + d + ",'>')");
        const Format wide = *Format::fromUser("(" + (letter + ("400" + d)) + ")");
        for (double v : numbers) {
          std::string expected = trimmed(formatText(wide, v));
          const std::size_t size = static_cast<std::size_t>(width), zero = expected[0] == '-';
          if (expected.size() > size && expected[zero] == '0' && expected.size() > zero + 2) expected.erase(zero, 1);
          if (expected.size() > size) expected.assign(size, '*');
          expected.insert(0, size - expected.size(), ' ');
          ASSERT_EQ(formatText(narrow, v), '<' + expected + '>') << v;
        }
      }
}

TEST(Numbers, ReadBackAsTheyWere) {
  for (double v : trickyNumbers()) {
    double again = -1, free = -1;
    float small = -1;
    EXPECT_TRUE(scanText(formatText("(1PE30.16E3)"_f, v), "(F30.0)"_f, again));
    EXPECT_TRUE(scanFree(formatText("(1PE30.16)"_f, v), free));
    EXPECT_EQ(again, v);
    EXPECT_EQ(free, std::abs(v) < 1e-99 ? 0 : v);  // no letter would fit before the exponent
    const float f = static_cast<float>(v);
    if (!std::isfinite(f)) continue;
    EXPECT_TRUE(scanFree(formatText("(1PE30.8)"_f, f), small));
    EXPECT_EQ(small, f);
  }
}

}  // namespace
