#pragma once
#include <algorithm>
#include <array>
#include <vector>

#include "transport/state/subgrid.h"

// ELLAM has a node in the middle of each cell, and an equation for it.

// A node and those around it that it exchanges solute with: 19 places, since nothing passes a corner, or 9 or 3 where the subgrid has a
// single column, row or layer. The node itself is the middle one.
class Around {
 public:
  struct NodePlace {
    std::array<int, 3> d;  // steps along the axes, -1 to 1
    int step;              // to the number of its cell
  };

  explicit Around(const Subgrid& subgrid) {
    far = {subgrid.NSCOL > 1, subgrid.NSROW > 1, subgrid.NSLAY > 1};
    for (int k = -far[LAYER]; k <= far[LAYER]; ++k)
      for (int i = -far[ROW]; i <= far[ROW]; ++i)
        for (int j = -far[COLUMN]; j <= far[COLUMN]; ++j) {
          if (i * j * k != 0) continue;
          numbers[number({j, i, k})] = size();
          places.push_back({{j, i, k}, (k * subgrid.NSROW + i) * subgrid.NSCOL + j});
        }
  }

  int size() const { return static_cast<int>(places.size()); }
  int middle() const { return size() / 2; }
  const NodePlace& operator[](int place) const { return places[place]; }
  int at(const std::array<int, 3>& d) const { return numbers[number(d)]; }
  bool spans(Axis axis) const { return far[axis]; }  // there are nodes along it

  // Calls visit(place, cell) for a cell and all around it that the subgrid has.
  template <class Visit>
  void forEach(const Subgrid& s, int cell, Visit visit) const {
    const Place p = s.own(cell);
    for (int place = 0; place < size(); ++place) {
      const auto& [d, step] = places[place];
      const int column = p.column + d[COLUMN], row = p.row + d[ROW], layer = p.layer + d[LAYER];
      if (column >= 1 && column <= s.NSCOL && row >= 1 && row <= s.NSROW && layer >= 1 && layer <= s.NSLAY)
        visit(place, cell + step);
    }
  }

 private:
  static int number(const std::array<int, 3>& d) { return 13 + d[COLUMN] + 3 * d[ROW] + 9 * d[LAYER]; }

  std::array<int, 3> far;
  std::vector<NodePlace> places;
  std::array<int, 27> numbers{};
};

// A value for every node. All places around a node can be read: those outside of the subgrid are 0, or belong to
// another row, and their coefficients are 0.
class NodeValues {
 public:
  explicit NodeValues(const Subgrid& s)
      : count(s.nodes()), margin(s.plane() + s.NSCOL + 1), values(static_cast<std::size_t>(count) + 2 * margin) {}
  double& operator[](int n) { return data()[n]; }
  double operator[](int n) const { return data()[n]; }
  double* data() { return values.data() + margin; }
  const double* data() const { return values.data() + margin; }
  int size() const { return count; }

 private:
  int count, margin;
  std::vector<double> values;
};

// The coefficients of each node's equation, place by place: those of one place lie side by side for all nodes.
class NodeMatrix {
 public:
  explicit NodeMatrix(const Around& around, int nodes)
      : around(&around), nodes(nodes), values(static_cast<std::size_t>(nodes) * around.size()) {}
  double* operator[](int place) { return values.data() + static_cast<std::size_t>(nodes) * place; }
  const double* operator[](int place) const { return values.data() + static_cast<std::size_t>(nodes) * place; }
  void clear() { std::fill(values.begin(), values.end(), 0.0); }
  void multiply(const NodeValues& x, NodeValues& product) const;

 private:
  const Around* around;
  int nodes;
  std::vector<double> values;
};
