#include "transport/weighted/weighted.h"

WeightedParticles::WeightedParticles(const Subgrid& subgrid, const Cells<char>& IVBAL)
    : IVBAL(IVBAL), accounts(subgrid), overlap(subgrid) {
  for (Cells<double>* array : {&CELVOL, &SUMWT, &WTDEFIC, &MNWDEFIC, &rockLacks, &stored, &dues,
                               &BDYSRC, &BDYSNK, &BDYMAS, &SNKMNW, &SNKMASBDY, &SNKMASINT, &SNKMASMNW})
    *array = subgrid.cells<double>();
  for (Cells<int>* array : {&NPCELL0, &IBOUNDOLD}) *array = subgrid.cells<int>();
  keepsVolume = subgrid.cells<char>();
  outside = subgrid.cells<std::uint8_t>();
  lowest = highest = subgrid.cells<Real>();
}
