#include "transport/weighted/weighted.h"

WeightedParticles::WeightedParticles(const Subgrid& subgrid, const Cells<char>& IVBAL)
    : IVBAL(IVBAL), late(subgrid), overlap(subgrid) {
  for (Cells<double>* array : {&CELVOL, &SUMWT, &WTDEFIC, &MNWDEFIC, &rockLacks, &stored, &dues, &SSDEFIC, &waiting,
                               &BDYSRC, &BDYSNK, &BDYMAS, &SNKMNW, &SNKMASBDY, &SNKMASINT, &SNKMASMNW})
    *array = subgrid.cells<double>();
  born = subgrid.cells<double>(0.5);
  for (Cells<int>* array : {&NPCELL0, &IBOUNDOLD, &ISSNUM}) *array = subgrid.cells<int>();
  outside = subgrid.cells<std::uint8_t>();
  notes = subgrid.cells<char>();
  lowest = highest = subgrid.cells<Real>();
}
