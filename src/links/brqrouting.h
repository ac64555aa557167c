#pragma once
#include <cmath>
#include <span>
#include <vector>

#include "records/units.h"

// How water runs down one branch of a channel network, in lengths of the network (meters or feet) and seconds.
//
// The water is held in parcels. Each has one discharge, and reaches down to where the next one begins. What lies between two
// parcels is a wave: it travels as fast as the discharges on its two sides have it. A wave that catches the one ahead merges
// with it. Water that enters a node, or is taken there, changes the discharge of what is below.

struct Parcel {
  double PARCELQ;  // discharge where it begins
  double PARCELX;  // where that is
};

// A node of a branch, and the shape of the channel from there to the next one.
struct ChannelNode {
  double XNODE = 0;               // where it is: it grows downstream
  double AO = 0, A1 = 0, A2 = 0;  // cross section: AO + A1 · Q^A2
  double W1 = 0, W2 = 0;          // width at the surface: W1 · Q^W2
  double SLOPE = 0;

  double area(double Q) const { return Q > 0 ? AO + A1 * std::pow(Q, A2) : AO; }
  double width(double Q) const { return Q > 0 ? W1 * std::pow(Q, W2) : 0; }
  double discharge(double area) const { return area > AO ? std::pow((area - AO) / A1, 1 / A2) : 0; }
};

// Nodes 0 to NNODE - 1 here, from the upper end down. The last one has no shape.
using ChannelNodes = std::span<const ChannelNode>;

constexpr std::size_t MXPARCEL = 1200;  // in a branch

struct BranchStep {
  double seconds;  // its length
  double QTOL;     // discharges that differ by less are the same
  Units& units;
  bool debug = false;          // what happens is told in the listing
  int branch = 1, number = 1;  // for messages
};

enum class Routed { Smooth, Rough, TooManyWaves };  // Rough: the step is too short for how widely water mixes

// Moves the water of a branch through one step. QLATK has what enters at each node: the inflow of the branch at node 0, below
// 0 what is to be taken from the others. It becomes what really did, as a mean over the step. QLATPREV is that at its end.
Routed SGWF1BRQ1WAVE(ChannelNodes nodes, const BranchStep& step, std::vector<Parcel>& parcels, std::span<double> QLATK,
                     std::span<double> QLATPREV);

// What leaves the subreach below node J, from the balance of its water. VSUB is its volume, and becomes the new one.
double SGWF1BRQ1CHK(ChannelNodes nodes, const BranchStep& step, int J, std::span<const Parcel> parcels,
                    std::span<const double> QLATK, std::span<const double> QLATPREV, double QNODE, double& VSUB);
