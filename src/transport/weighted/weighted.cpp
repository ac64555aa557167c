#include "transport/weighted/weighted.h"

WeightedParticles::WeightedParticles(const Subgrid& subgrid, const Cells<char>& IVBAL)
    : IVBAL(IVBAL), pools(subgrid), overlap(subgrid) {
  for (Cells<double>* array : {&CELVOL, &SUMWT, &WTDEFIC, &MNWDEFIC, &stored, &lately, &dues, &surplus, &SSDEFIC, &waiting,
                               &BDYSRC, &BDYSNK, &BDYMAS, &SNKMNW, &SNKMASBDY, &SNKMASINT, &SNKMASMNW})
    *array = subgrid.cells<double>();
  born = subgrid.cells<double>(0.5);
  for (Cells<int>* array : {&NPCELL0, &IBOUNDOLD, &ISSNUM}) *array = subgrid.cells<int>();
  outside = onward = subgrid.cells<std::uint8_t>();
  highest = reached = subgrid.cells<Real>();
  gathers = subgrid.cells<char>();
}
