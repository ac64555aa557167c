#pragma once

// The water of a stream's reach: what it answers to small changes of the flow that comes into it, and of the head below it.
struct FollowingReach {
  int cell = -1;  // that it leaks into; -1 when it leaks into none with a variable head
  double leakageByInflow = 0, leakageByHead = 0;  // out of the stream
  double outflowByInflow = 1, outflowByHead = 0;
  double inMatrix = 0;  // what the cell gets less for each unit that its head rises, as the flow equation's matrix has it

  // With the parameter at hand:
  double own = 0;     // what the reach loses more while inflow and head stay
  double change = 0;  // what it loses more when they have followed

  // Takes their changes, and returns that of the outflow.
  double follow(double Q, double h) {
    change = own + leakageByInflow * Q + leakageByHead * h;
    return outflowByInflow * Q + outflowByHead * h - own;
  }
};
