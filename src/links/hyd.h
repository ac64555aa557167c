#pragma once
#include <memory>
#include <string>
#include <vector>

#include "records/units.h"
#include "state/flow.h"
#include "state/grid.h"
#include "state/space.h"
#include "state/time.h"

struct Ibs;
struct Str;

// Hydrographs: time series at points that the user chose, in a file that is easily plotted.
struct Hyd {
  enum class Kind { Head, Drawdown, CriticalHead, Compaction, Subsidence, Stage, StreamOut, StreamIn, StreamLeakage };
  // A value at a point is that of its cell, or a mean of the four cells around it.
  struct Node { int spot = 0; double weight = 0; };  // a column and row, numbered as the cells of layer 1
  struct Point {
    std::string label;  // 20 characters
    Kind kind;
    int layer = 0;
    std::vector<Node> nodes;
    double start = 0;   // starting head, from which drawdown is counted
    int segment = 0, reach = 0;
  };

  int IN = 0;       // unit of the package's file
  int NKEPL = 0;    // points at the most
  int IHYDSAV = 0;  // unit that the series are saved on
  Real HYDDRY = 0;  // value of a point that is dry
  std::vector<Point> points;
};

std::unique_ptr<Hyd> GWF1HYDAL(int IN, Space& space, Units& units);
void GWF1HYDBASRP(Hyd& hyd, const Grid& grid, const Flow& flow, Units& units);
void GWF1HYDIBSRP(Hyd& hyd, const Ibs& ibs, const Grid& grid, Units& units);
void GWF1HYDSTRRP(Hyd& hyd, const Str& str, const Grid& grid, Units& units);
// A record of all values; ibs and str are nullptr when they aren't in the run.
void GWF1HYDOT(const Hyd& hyd, double TIME, const Ibs* ibs, const Str* str, const Grid& grid, const Time& time,
               const Flow& flow, Units& units);
