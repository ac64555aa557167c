#pragma once
#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "state/real.h"

// How solute is moved. MOC: particles carry it, dispersion is explicit; IMP or I: dispersion is implicit; WT: particles
// have weights, the volumes of water that they stand for. ELLAM needs no particles.
enum class Method { MOC, MOCIMP, ELLAM, MOCWT, MOCWTI };

// What the user chose by number, as the listing names it. The first part is read once for a name file, the second one
// in every pass of the run.
struct TransportOptions {
  // ---- Name file, first records of the main input, option files ----

  std::array<std::string, 2> QSLTITLE;
  std::vector<std::string_view> waterTypes;  // file types of the packages that bring water to the flow model, and take it
  bool has(std::string_view type) const { return std::ranges::find(waterTypes, type) != waterTypes.end(); }
  Method method = Method::MOC;
  int IPERQSL = 1;           // first stress period in which solute moves
  bool NODISP = false;       // no mechanical dispersion
  Real DECAY = 0;            // rate of first-order decay, 1/time; 0 when the DK file has rates of its own
  Real DIFFUS = 0;           // coefficient of molecular diffusion, length²/time
  std::optional<Real> AGER;  // set with the AGE option: what moves is the age of the water, which grows at this rate

  int NPMAX = 0;     // particles, at the most
  int NPTPND = 0;    // particles that an active cell starts with; below 0 the user says where in the cell
  int MXVACANT = 0;  // vacated places in the table of particles, as the listing counts its room for them

  int NSC = 0, NSR = 0, NSL = 0;  // ELLAM: parts of a cell along its row, its column and downward
  int NT = 0;                     // and of a move in time
  bool refinesTime = false;  // into more where much water comes

  // Where water passes that comes from no other cell: spread over the cell, or through one of its faces.
  int IRCHTP = 0;  // recharge: 0 spread, else through the top
  int IEVTTP = 0;  // evapotranspiration
  int NCHNDS = 0;  // constant heads: 0 spread, -1 lateral faces, -2 all faces, -3 top, -4 bottom; above 0 so many cells
                   // have a face each

  int observationWells = 0;
  int observedCells = 0, observedSites = 0;  // of particles
  int MNWOBS = 0;  // observed wells through several layers
  bool observedInOneFile = false;  // on the unit of the first well; else each has a unit of its own

  // ---- Main input from record 7 on, the same order ----

  Real CELDIS = 0;  // part of a cell that solute crosses in one move, at the most; 0 (ELLAM alone) any
  Real FZERO = 0;   // part of the active cells that may be without particles
  int INTRPL = 1;   // velocity between the faces of a cell: 1 linear in its own direction, 2 bilinear in the layer

  Real FDTMTH = 1;  // implicit dispersion: weight of the new concentrations, 0.5 to 1
  int NCXIT = 2;    // solutions for each move; cross terms come from the one before
  int IDIREC = 1;   // order of the cells, 1 to 6
  Real EPSSLV = 0;  // closure criterion
  int MAXIT = 0;    // iterations, at the most

  double REMCRIT = 0, GENCRIT = 0;  // weighted particles: when light ones go, and what makes a source a strong one
  int IRAND = 0;                    // 1 the clock seeds random positions, above 1 this number does, else there are none
  int ISEEDPT = 0;                  // the seed in use
  int ISRCFIX = 0;                  // above 0 strong sources keep their volume

  // How often results are written (see schedule.h), and with which print code. Below 0 codes choose strips of columns.
  int NPNTCL = 0, ICONFM = 0;  // concentrations
  int NPNTVL = 0, IVELFM = 0;  // velocities
  int NPNTDL = 0, IDSPFM = 0;  // dispersion coefficients
  int NPNTPL = 0;              // particles
  int IPRTFM = 0;  // above 0 written particles lie within the saturated part of their cell, else anywhere in its height

  Real CONCINACT = 0;  // concentration shown where there is no ground water

  // ---- What follows from these ----

  bool PTWTFLAG() const { return method == Method::MOCWT || method == Method::MOCWTI; }
  int QSLMETHOD() const {  // 1 explicit dispersion, 2 implicit, 3 ELLAM
    return method == Method::ELLAM ? 3 : method == Method::MOCIMP || method == Method::MOCWTI ? 2 : 1;
  }
  bool particles() const { return method != Method::ELLAM; }
  bool disperses() const { return !NODISP || DIFFUS != 0; }
};
