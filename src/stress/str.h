#pragma once
#include <memory>
#include <span>
#include <vector>

#include "state/followingreach.h"
#include "stress/streamleaps.h"
#include "stress/stresslist.h"

// Streams carry water from cell to cell. A stream is made of segments, each a row of reaches, one reach to a cell.
// Water enters a segment at its upper end: as a flow that is given, as all that its tributaries bring, or as a
// diversion from another segment. On its way each reach exchanges water with its cell through the bed, at the rate
// C (stage − h), or C (stage − bottom) once the head h is below the bottom of the bed. It can't lose more than it
// carries.
struct StreamReach {
  int cell;
  int segment, number;  // its segment, and its number in it, from 1 at the upper end

  // As given. A parameter multiplies the conductance.
  Real flow;         // of a first reach: what enters the segment, or what is to be diverted into it; below 0 it takes
                     // all that its tributaries bring
  Real stage;        // head in the stream
  Real conductance;  // of the bed, length²/time
  Real bottom, top;  // elevations of the bed
  Real width = 0, slope = 0, roughness = 0;  // of the channel, where stages are calculated

  Swing drying{.down = true};

  // As routed last.
  Real inflow = 0, outflow = 0;  // from and to the stream; below the last reach of a segment what its diversions leave
  Real leakage = 0;              // from the stream into the cell
};

struct Str : ListPackage {
  using ListPackage::ListPackage;
  int OUTUNIT = 0;           // unit on which the flow out of each reach is saved
  int NSTRSEG = 0;           // segments
  int NSTRTRIB = 0;          // tributaries of a segment, at the most
  bool ISTRDIV = false;      // there are diversions
  bool ISTRSTAGE = false;    // stages are calculated from flows
  Real STRMANNING = 0;       // constant of Manning's equation: 1 for meters and seconds
  bool ISTRNOTABLE = false;  // the budget doesn't print the table of reaches in this stress period

  std::vector<StreamReach> active;   // in this stress period, as listed: the reaches of a segment in the order in which
                                     // water runs
  std::vector<StreamReach> defined;  // those of parameters; the first has number PARBEG

  struct Segment {
    int first = -1, last = -1;     // its reaches in `active`; -1 when it has none in this stress period
    std::vector<int> tributaries;  // numbers of segments
    int source = 0;                // the segment from which this one is diverted; 0 for none, or for one without reaches
    std::vector<int> diversions;   // the segments that are diverted from this one
    Swing refusal;
    double expected = 0;           // what its own diversions got in the last iteration

    // As routed last.
    bool refused = false;          // it wants more than its source has, and gets nothing
    double diverted = 0;           // what it got from its source
    double given = 0;              // what its own diversions got
    double outflow = 0;            // what leaves it at its lower end, without what is diverted there
  };
  Numbered<Segment> segments;
  std::vector<int> order;  // the segments that have reaches, in the order in which water runs
};

std::unique_ptr<Str> GWF1STR6AL(int IN, Space& space, Units& units);
void GWF1STR6RPPA(Str& str, const Grid& grid, int ITERP, Parameters& parameters, Units& units);
void GWF1STR6RPSS(Str& str, const Grid& grid, Parameters& parameters, Units& units);
void GWF1STR6AD(Str& str);
void GWF1STR6FM(Str& str, Flow& flow);
void learn(Str& str, const Flow& flow);  // once an iteration: the next one begins with what the streams carried
void GWF1STR6BD(Str& str, const Grid& grid, const Time& time, const Flow& flow, Budget& budget, int& NOTICECOUNT,
                Units& units);
// What the reaches answer to small changes, once a time step is solved; and what they lose for each unit of a parameter while
// inflows and heads stay.
std::vector<FollowingReach> followingReaches(const Str& str, const Flow& flow);
void SEN1STR6FM(const Str& str, const Parameters::Parameter& parameter, const Flow& flow, std::span<FollowingReach> reaches);
// Lets the changes of the heads below the reaches run down the streams.
void followDownstream(const Str& str, std::span<FollowingReach> reaches, std::span<const double> below);
