#include "driver/fixedpoint.h"

#include <cmath>
#include <numeric>

namespace {

using Vector = std::vector<double>;

double dot(const Vector& a, const Vector& b) { return std::inner_product(a.begin(), a.end(), b.begin(), 0.); }
void add(double factor, const Vector& b, Vector& to) {
  for (std::size_t i = 0; i < to.size(); ++i) to[i] += factor * b[i];
}
Vector difference(Vector a, const Vector& b) {
  add(-1, b, a);
  return a;
}

}  // namespace

std::vector<double> FixedPoint::next(const Vector& x, const Vector& found) {
  constexpr std::size_t remembered = 10;
  if (last.x.size() != x.size()) restart();
  const Point here{x, difference(found, x)};
  if (!last.x.empty()) {
    steps.push_back({difference(x, last.x), difference(here.rest, last.rest)});
    if (steps.size() > remembered) steps.erase(steps.begin());
    if (dot(here.rest, here.rest) > dot(last.rest, last.rest)) steps.clear();  // they led astray
  }
  last = here;

  // The steps are combined to some that change the rest in directions at right angles: each then removes its own part.
  Vector best = found;
  std::vector<Point> directions;
  for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
    Point p = *step;
    const double whole = std::sqrt(dot(p.rest, p.rest));
    for (const Point& d : directions) {
      const double part = dot(p.rest, d.rest);
      add(-part, d.x, p.x);
      add(-part, d.rest, p.rest);
    }
    const double left = std::sqrt(dot(p.rest, p.rest));
    if (left <= 0.01 * whole) continue;  // little new, and noise
    for (Vector* v : {&p.x, &p.rest})
      for (double& value : *v) value /= left;
    const double part = dot(here.rest, p.rest);
    add(-part, p.x, best);
    add(-part, p.rest, best);
    directions.push_back(std::move(p));
  }
  return best;
}
