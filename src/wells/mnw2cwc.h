#pragma once
#include <cmath>
#include <optional>
#include <vector>

#include "wells/mnw2.h"

// The conductances between the nodes of MNW2 wells and their cells.

// A cell as the water level in it leaves it.
struct Surroundings {
  double top, bottom;  // of the saturated part, in a layer whose conductances follow the head
  double DX, DY;       // widths
  Horizontal T;        // transmissivity
  std::optional<double> Kv;  // vertical conductivity, where it isn't that of the horizontal
  double b() const { return top - bottom; }
  double Kh() const { return std::sqrt(T.alongRow * T.alongColumn) / b(); }
  double Kz() const { return Kv.value_or(Kh()); }
};
Surroundings surroundings(int cell, const FlowPackage& aquifer, const Flow& flow);

// A well that goes straight through a cell. Q is the flow of the node, which nonlinear losses depend on.
struct Connection {
  double CWC = 0;
  double S = 0, B = 0;  // SKIN: the coefficient of the skin, and the loss that it causes
};
Connection connect(const Mnw2::Screen& screen, Mnw2::Loss LOSSTYPE, const Surroundings& cell, double Q,
                   const std::string& WELLID, bool tell, Units& units);

// Finds the conductances of all nodes in use, when a time step begins and for each equation. The first equation tells them to the
// listing, and what is special: `tell` has this meaning everywhere here.
void SGWF1MNW2CWC(Mnw2& mnw2, bool begins, const FlowPackage& aquifer, const Time& time, const Flow& flow, Units& units);
// The same for a well that isn't vertical; `print` asks for its lines in the table.
void SGWF1MNW2SLANT(Mnw2& mnw2, Mnw2::Well& well, bool tell, bool print, const FlowPackage& aquifer, const Flow& flow, Units& units);
// Its part between the middles of its cells: sets the conductances of its bends. `cells` are those around its nodes.
void connectBends(const Mnw2& mnw2, Mnw2::Well& well, const std::vector<Surroundings>& cells, bool tell, const Grid& grid,
                  Units& units);
