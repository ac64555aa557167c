#pragma once
#include <array>
#include <vector>

#include "state/real.h"

// How the water of a stream fills its bed: flow, width and wetted perimeter follow the depth.
struct Channel {
  int ICALC = 0;  // 0 depth and width are given, whatever flows; 1 a wide rectangular channel; 2 a cross section; 3
                  // powers of the flow; 4 a table

  Real ROUGHCHAN = 0, ROUGHBANK = 0;  // Manning's n of the channel (1 and 2), and of the banks beside it (2)
  // Eight points across the stream, from the left bank as one looks downstream. The channel lies between the third and
  // the sixth. Z counts from the streambed.
  std::array<Real, 8> X{}, Z{};
  Real CDPTH = 0, FDPTH = 0;          // depth = CDPTH · flow^FDPTH
  Real AWDTH = 0, BWDTH = 0;          // width = AWDTH · flow^BWDTH
  struct Point { Real flow, depth, width; };
  std::vector<Point> table = {};      // NTABPTS points, from the lowest flow up

  struct Water {
    double flow = 0, width = 0, perimeter = 0;
  };
};

// Water of the given depth. K is what Manning's equation takes from the place, MANNCONST · √slope; WIDTH is that of a
// channel with a given one.
Channel::Water waterAt(double depth, const Channel& channel, double K, double WIDTH);

// The water of an eight-point section up to a level in the coordinates of Z.
Channel::Water SGWF1SFR2XSAREA(double level, const Channel& channel, double K);

// Width of the bed that gets wet at any flow, for evaporation, rain and seepage where there is no water now.
double widthOfDryBed(const Channel& channel, double WIDTH);

// The bed of an eight-point section in steps of equal height: what each of them adds to the wetted perimeter.
std::vector<double> SGWF1SFR2XSCELLS(const Channel& channel, int NUZCELLS);
