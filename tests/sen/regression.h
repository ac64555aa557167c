#pragma once
#include <cmath>

#include "files.h"
#include "sen/gaussnewton.h"

// A regression whose model is a function: heads are observed at places of its own.
struct Regression {
  Files files;
  Pes pes;
  Sen sen;
  Parameters parameters;
  Observations obs;
  std::unique_ptr<SimulatedValues> simulated;  // with the values of the last update but one
  Residuals residuals;

  explicit Regression(const std::vector<double>& observed, double weight) {
    pes.RMARM = 1.5;
    pes.IOSTAR = 1;
    for (const double value : observed) {
      obs.heads.emplace_back().OBSWT = static_cast<Real>(weight);
      addObservation({"H           ", static_cast<Real>(value), 1, {1, 0, 1}}, obs);
    }
    obs.NH = obs.ND();
  }
  void parameter(const std::string& name, const std::string& type, double B, int LN) {
    Parameters::Parameter& p = parameters.table.emplace_back();
    p.PARNAM = name, p.PARTYP = type, p.B = static_cast<Real>(B);
    sen.IESTLIST.push_back(static_cast<int>(sen.list.size()));
    sen.list.push_back({.ISENS = 1, .LN = LN, .BSTART = LN > 0 ? std::log(B) : B});
  }
  double B(int p = 0) const { return parameters.table[p].B; }

  // `model` fills the simulated values and their derivatives with respect to the parameters' own values. Returns the
  // values of the first parameter after each update, until the regression has converged.
  template <class Model>
  std::vector<double> run(int MAXITER, Model model) {
    std::vector<double> path;
    for (int ITERPE = 1; ITERPE <= MAXITER && pes.IFO == 0 && !pes.singular; ++ITERPE) {
      simulate(model);
      PES1GAU1AP(pes, sen, obs, *simulated, ITERPE, parameters, files.units);
      path.push_back(B());
    }
    return path;
  }

  template <class Model>
  void simulate(Model model) {
    simulated = std::make_unique<SimulatedValues>(obs);
    sen.OBSSENS = ObservationSensitivities(sen.NPE(), obs.ND());
    model(simulated->OBSSIM, sen.OBSSENS);
    for (int k = 0; k < sen.NPE(); ++k)
      for (int i = 0; i < obs.ND(); ++i)
        if (sen.list[k].LN > 0) sen.OBSSENS(k, i) *= B(k);
    residuals = SOBS1BAS6OH(obs, *simulated, priorResiduals(pes.prior, sen, parameters), false, files.units);
    pes.SSWRPASS.push_back(residuals.SSWR);
    pes.SSWRIT.push_back(residuals.SSWR);
    std::vector<Real>& values = pes.PARVALIT.emplace_back();
    for (const Parameters::Parameter& p : parameters.table) values.push_back(p.B);
  }
};
