#pragma once
#include <optional>
#include <vector>

#include "transport/ellam/track.h"

// The points from which water is tracked. Each stands for a part of its cell, and together they are the cell.
class Points {
 public:
  Points(const TransportOptions& options, const Water& water) : water(water), counts{options.NSC, options.NSR, options.NSL} {}

  // Calls use(point, part) for each of them. On a face there is one layer of points, which stands for the face.
  template <class Use>
  void forEach(int cell, Use use, std::optional<Side> face = {}) {
    for (Axis axis : AXES) {
      if (face && axisOf(*face) == axis) pieces[axis] = {{isHigh(*face) ? 1.0 : 0.0, 1}};
      else divide(cell, axis);
    }
    for (const Piece& z : pieces[LAYER])
      for (const Piece& y : pieces[ROW])
        for (const Piece& x : pieces[COLUMN])
          use(TrackedPoint{.cell = cell, .at = {x.at, y.at, z.at}, .size = {x.length, y.length, z.length}},
              x.length * y.length * z.length);
  }

 private:
  struct Piece {
    double at, length;
  };
  void divide(int cell, Axis axis);

  const Water& water;
  const std::array<int, 3> counts;
  std::array<std::vector<Piece>, 3> pieces;
};
