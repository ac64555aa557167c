#pragma once
#include <cmath>

#include "obs/residuals.h"
#include "sen/prior.h"
#include "sen/sen.h"

// Finds the values of parameters that fit best what was measured: the model is simulated again and again, and after
// each pass the values follow the gradient of the squared weighted residuals.
struct Pes {
  int IN = 0;

  // The file's settings, in its order.
  bool IPES = true;                         // parameters are estimated; not when their sets are only simulated anew
  int MAXITER = 1;                          // iterations at the most
  double MAXCHANGE = 0, TOL = 0, SOSC = 0;  // largest change of a parameter, and when the values are at rest
  int IBEFLG = 0, IYCFLG = -1;              // data sets for judging how linear the model is, and its predictions
  int IOSTAR = 0;                           // 1 leaves the screen alone
  int NOPT = 0, NFIT = 0;                   // 1 adds second derivatives, from iteration NFIT + 1 on
  double SOSR = 0;                          // or when the sum of squares changes by less; negative once it has
  double RMAR = 0.001, RMARM = 0;           // the Marquardt parameter grows to RMARM times itself + RMAR
  int IAP = 0;                              // 1 applies MAXCHANGE to logarithms, too
  int IPRCOV = 0, IPRINT = 0, LPRINT = 0;   // format of matrices; tables of each iteration; eigenvectors
  double CSA = 0, FCONV = 0;
  int LASTX = 0;                   // above 0: sensitivities with the final values, too
  int NPNG = 0, IPR = 0, MPR = 0;  // how many there are of the following
  std::vector<int> IPNG;           // positive parameters that may become negative, by position in the list

  PriorInformation prior;
  double FSTAT = 0;  // of the F distribution: how far parameters may go before the model counts as nonlinear

  // Where the regression stands.
  int ITERPE = 1;         // iteration: a simulation for each, and one more with the final values
  int IFO = 0;            // 0 iterating, 1 converged by TOL, 2 by SOSC
  bool singular = false;  // the parameters can't be told apart
  int mixed = 0;          // then the estimated one that those before it can stand for, by position; 0 when it has another reason

  // What each simulation had and gave, and what changed after it.
  std::vector<std::vector<Real>> PARVALIT;  // values of all listed parameters
  std::vector<SumsOfSquares> SSWRPASS;      // as the simulation ended
  std::vector<SumsOfSquares> SSWRIT;        // the same with the parameters as they were when residuals were shown last
  struct Update {
    double DMX = 0;   // largest fractional change that was asked for, with its sign
    int largest = 0;  // the parameter that it was asked of, by position in the list
    int NPAR = 0;     // and the one that controlled how much of it was made
    double AMPIT = 0, DMXALLOW = 0, DAMPIT = 0;
    bool swings = false;  // that one goes to and fro, and so it was slowed down
  };
  std::vector<Update> updates;  // none after the last simulation

  // The normal equations, scaled, and their solution. The next ones need what changed last.
  SquareMatrix LSQMAT;
  std::vector<double> GRADVEC, SCLVEC, PARCHG;
  std::vector<int> untold;      // estimated parameters of which the fit tells nothing now: they keep their values
  double AMP = 0;               // Marquardt parameter
  double DAMP = 1, OSCCHG = 0;  // part of the last change that was made, and the change before damping
  SquareMatrix RMAT;            // second derivatives
  std::vector<double> GRADPREV;
  ObservationSensitivities SENSPREV;

  // What the fit tells about the parameters, in regression space, once it has converged.
  double ERRVAR = 0;              // calculated error variance
  SquareMatrix VCOVMAT, PARCORR;  // variances and covariances; correlations
  double PARSD(int k) const { return std::sqrt(VCOVMAT(k, k)); }
};

// What the mode of the run depends on, before the file is read: MAX-ITER.
int SPES1BAS6DEFAULTS(int IN, Units& units);
std::unique_ptr<Pes> PES1BAS6AL(int IN, int NPLIST, Space& space, Units& units);
// ND is the number of observations.
void PES1BAS6RP(Pes& pes, const Sen& sen, const Parameters& parameters, int ND, Units& units);

// At the start of every pass, once the packages have defined their parameters.
void PES1BAS6CK(Pes& pes, Sen& sen, const Parameters& parameters, bool convertible, int ITERP, int PARVALUNIT,
                Units& units);
// A set of values in the data set "._b".
void writeParameterValues(const Sen& sen, const Parameters& parameters, int unit, Units& units);

// For estimations that go astray among dry cells.
constexpr std::string_view WETTERGUESS = "WHERE CELLS ARE DRY, A WETTER FIRST GUESS HELPS: SMALLER CONDUCTIVITIES, OR MORE RECHARGE";

double SPES1BAS6FSTAT(int NU1, int NU2);

// Which values can be found for a type of parameter. Rates, heads, angles and the like can be 0 or less. What else there is,
// conductivities or porosities, stays positive; but arrays are sums, and a part of one can be negative where the file says so.
bool canBeNegative(std::string_view PARTYP);
bool canBeNegativeInSum(std::string_view PARTYP);
