#pragma once

// Cells are counted in three directions: from column to column, from row to row, and downward from layer to layer.
// A formula that holds for all three stands once, and not three times.
enum Axis { COLUMN, ROW, LAYER };
constexpr Axis AXES[] = {COLUMN, ROW, LAYER};

// The sides of a cell: toward the column before it and the next one, and the same for rows and layers.
enum class Side : signed char { Left, Right, Back, Front, Upper, Lower };
constexpr Side SIDES[] = {Side::Left, Side::Right, Side::Back, Side::Front, Side::Upper, Side::Lower};

constexpr Axis axisOf(Side side) { return static_cast<Axis>(static_cast<int>(side) / 2); }
constexpr bool isHigh(Side side) { return static_cast<int>(side) % 2 == 1; }  // it faces the next cell
constexpr Side lowSide(Axis axis) { return static_cast<Side>(2 * axis); }
constexpr Side highSide(Axis axis) { return static_cast<Side>(2 * axis + 1); }
constexpr Side opposite(Side side) { return static_cast<Side>(static_cast<int>(side) ^ 1); }
