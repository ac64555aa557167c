#include "wells/partialpenetration.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

// ---- Bessel functions: Abramowitz and Stegun, Handbook of Mathematical Functions, 9.8 ----

namespace {

// c0 + c1 x + c2 x² + ...
template <class... T>
double polynomial(double x, double c0, T... c) {
  if constexpr (sizeof...(c) == 0)
    return c0;
  else
    return c0 + x * polynomial(x, c...);
}

}  // namespace

double UBESSELI0(double x) {
  if (std::abs(x) < 3.75) {
    const double t = x / 3.75;
    return polynomial(t * t, 1, 3.5156229, 3.0899424, 1.2067492, 0.2659732, 0.0360768, 0.0045813);
  }
  x = std::abs(x);
  return std::exp(x) / std::sqrt(x) *
         polynomial(3.75 / x, 0.39894228, 0.01328592, 0.00225319, -0.00157565, 0.00916281, -0.02057706, 0.02635537,
                    -0.01647633, 0.00392377);
}

double UBESSELI1(double x) {
  if (std::abs(x) < 3.75) {
    const double t = x / 3.75;
    return x * polynomial(t * t, 0.5, 0.87890594, 0.51498869, 0.15084934, 0.02658733, 0.00301532, 0.00032411);
  }
  x = std::abs(x);
  return std::exp(x) / std::sqrt(x) *
         polynomial(3.75 / x, 0.39894228, -0.03988024, -0.00362018, 0.00163801, -0.01031555, 0.02282967, -0.02895312,
                    0.01787654, -0.00420059);
}

namespace {

double K0(double x) {  // up to 2
  return -std::log(x / 2) * UBESSELI0(x) +
         polynomial(x * x / 4, -0.57721566, 0.42278420, 0.23069756, 0.03488590, 0.00262698, 0.00010750, 0.00000740);
}

// K0(x) / (x K1(x))
double ratio(double x) {
  if (x > 2)  // both decrease as exp(−x)/√x
    return polynomial(2 / x, 1.25331414, -0.07832358, 0.02189568, -0.01062446, 0.00587872, -0.00251540, 0.00053208) /
           (x *
            polynomial(2 / x, 1.25331414, 0.23498619, -0.03655620, 0.01504268, -0.00780353, 0.00325614, -0.00068245));
  return K0(x) / (x * std::log(x / 2) * UBESSELI1(x) + polynomial(x * x / 4, 1, 0.15443144, -0.67278579, -0.18156897,
                                                                  -0.01919402, -0.00110404, -0.00004686));
}

// ---- From the Laplace domain back into time ----

constexpr int N = 8;
std::array<double, N> stehfest() {
  const auto factorial = [](int n) { return std::tgamma(n + 1); };
  std::array<double, N> V{};
  for (int i = 1; i <= N; ++i) {
    for (int k = (i + 1) / 2; k <= std::min(i, N / 2); ++k)
      V[i - 1] += std::pow(k, N / 2) * factorial(2 * k) /
                  (factorial(N / 2 - k) * factorial(k) * factorial(k - 1) * factorial(i - k) * factorial(2 * k - i));
    if ((i + N / 2) % 2 != 0) V[i - 1] = -V[i - 1];
  }
  return V;
}

// The function of time whose transform is F(p).
template <class Transform>
double invert(double t, Transform F) {
  static const std::array<double, N> V = stehfest();
  const double ln2 = std::numbers::ln2;
  double sum = 0;
  for (int i = 1; i <= N; ++i) sum += V[i - 1] * F(i * ln2 / t);
  return ln2 / t * sum;
}

// Mean drawdown along the screen at the time t, both without dimension.
double SGWF1MNW2PPSUM(double t, const PartialScreen& s) {
  const double dD = s.dtop / s.b, lD = s.dbot / s.b;
  const double beta = s.Kz / s.Kh * (s.Rw / s.b) * (s.Rw / s.b);
  const double drawdown = invert(t, [&](double p) {
    double sum = 0;
    for (int n = 1; n < 200; ++n) {
      const double e = n * std::numbers::pi;
      const double wave = std::sin((1 - dD) * e) - std::sin((1 - lD) * e);
      const double term = 2 * wave * wave * ratio(std::sqrt(beta * e * e + p)) / ((lD - dD) * e * e);
      sum += term;
      if (n >= 25 && term < 1e-7 * sum) break;
    }
    return ((lD - dD) * ratio(std::sqrt(p)) + sum) / p;
  });
  return 2 * drawdown / (lD - dD);
}

}  // namespace

PenetrationLoss SGWF1MNW2PP(const PartialScreen& s) {
  const auto counted = [](double drawdown) { return drawdown < 0.01 ? 0 : drawdown; };
  PenetrationLoss loss;
  for (double t = 1e5; t < 2e14 && !loss.converged; t *= 10) {
    const double whole = 2 * invert(t, [](double p) { return K0(std::sqrt(p)) / p; });
    const double last = loss.perFlow;
    loss.perFlow = (counted(SGWF1MNW2PPSUM(t, s)) - counted(whole)) / (4 * std::numbers::pi * s.Kh * s.b);
    loss.converged = std::abs(loss.perFlow - last) < 1e-5 * std::abs(loss.perFlow);
  }
  return loss;
}
