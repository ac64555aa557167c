/*
 * Finds how the flows of a solved well answer to small changes of its level, of the heads and of
 * the conductivities of its cells. followingLevel goes through the open nodes, takes derivatives
 * of ln CWC from the conductance callback by central differences, and gathers a face for each. The
 * stiffness is the slope of the well plus what the faces add.
 */
#include "wells/followingwell.h"

FollowingLevel followingLevel(const WellFlow& w, std::span<const WellNode> nodes, const FlowPackage& aquifer, const Flow& flow,
                              const std::function<double(int, const NodeChange&)>& conductance) {
  FollowingLevel level{.stiffness = w.slope};
  const Borehole hole(nodes, flow);
  const bool alone = takesFromItsCell(w, nodes[0]);
  if (alone && w.slope == 0) return level;
  for (int i = 0; i < static_cast<int>(nodes.size()); ++i) {
    const WellNode& n = nodes[i];
    if (!hole.isOpen(n)) continue;
    const double e = 1e-4, h = hole.head(n), Q = n.QNODE, b = aquifer.saturatedThickness(n.cell, flow);
    const auto by = [&](auto member) {  // what ln CWC changes with it
      NodeChange more, less;
      member(more) = e, member(less) = -e;
      return (conductance(i, more) - conductance(i, less)) / (2 * e * n.CWC);
    };
    // Losses can grow faster than the flow.
    const double answers = Q == 0 ? 1 : 1 / (1 - by([](NodeChange& c) -> double& { return c.flow; }));
    // From Q = CWC · (level − head), a change of Q alters CWC in turn, which answers takes in: if
    // CWC goes with |Q|^−0.5, by gives −0.5 and answers is 1 / 1.5.
    FollowingLevel::Face f{.cell = n.cell, .byHead = answers * n.CWC, .inMatrix = n.term.slope};
    if (n.HNODE > n.bottom) f.byLevel = f.byHead;
    if (aquifer.LAYFLOWTYPE(n.place.layer) && h < aquifer.grid.topOf(n.cell))
      f.byHead -= answers * Q / b * by([](NodeChange& c) -> double& { return c.height; });
    f.byConductivity.alongRow = answers * Q * by([](NodeChange& c) -> double& { return c.part.alongRow; });
    f.byConductivity.alongColumn = answers * Q * by([](NodeChange& c) -> double& { return c.part.alongColumn; });
    f.byConductivity.vertical = answers * Q * by([](NodeChange& c) -> double& { return c.part.vertical; });
    level.stiffness += f.byLevel;
    level.faces.push_back(f);
  }
  if (alone)  // its level is in the matrix
    for (FollowingLevel::Face& f : level.faces) {
      // The level is eliminated from the faces: with a slope of 1 and a face of 3 the stiffness is
      // 4, and a quarter of the answer remains.
      const double part = w.slope / level.stiffness;
      f.byLevel = 0, f.byHead *= part;
      for (double* K : {&f.byConductivity.alongRow, &f.byConductivity.alongColumn, &f.byConductivity.vertical}) *K *= part;
    }
  if (alone || w.rule == WellFlow::AtLimit || !(level.stiffness > 0)) level.stiffness = INFINITY;
  return level;
}
