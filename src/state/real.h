#pragma once

// The width of every stored real number and of every real number in a binary file: 8 bytes in the program
// `simulator`, 4 bytes in `simulator-r4`. Arithmetic is double in both; a Real is rounded when it is stored.
#ifdef AQUILEX_REAL4
using Real = float;
#else
using Real = double;
#endif
