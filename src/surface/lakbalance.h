#pragma once
#include "surface/lakwater.h"

// The balance of a lake with its streams, while they and the heads around it stay as they are.
class LakeBalance {
 public:
  LakeBalance(const Lak::Lake& lake, const Lak& lak, const Sfr* sfr, const Time& time);

  // What leaves the lake and stays in it at a stage beyond what it gets, and how that rises with the stage.
  struct Excess { double flow = 0, slope = 0; };
  Excess at(double stage) const;

  double fromStreams;
  double lower, upper;  // the stage lies between them

 private:
  const Lak::Lake& lake;
  const Lak& lak;
  const Sfr* sfr;
  const Time& time;
};

StageSearch findStage(const LakeBalance& balance, double stage, int NSSITR, double SSCNCR);

// Moves the stages to where the solver has let them follow the heads.
void followLast(Lak& lak, const Flow& flow);
