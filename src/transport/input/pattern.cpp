/*
 * Fills particles.pattern with offsets from the node, as fractions of the cell, and writes them to
 * the listing. The sign of NPTPND chooses the way: a negative count has readPattern take that many
 * records from the main input, otherwise standardPattern looks for a layout that generate spreads
 * over the directions. Both ways end with one more default offset, which is not listed, so the
 * pattern holds the size of NPTPND plus one. Reading moves the main input on, so the call has to
 * come when the input stands at these records.
 */
#include "transport/input/pattern.h"

#include <cstdlib>

namespace {

// A standard pattern: its map in the listing, and the places in each direction that has more than one cell.
struct Standard {
  // The count is the number of offsets to the power of SGDIM: three offsets in 3 dimensions make
  // 27 particles.
  int NPTPND, SGDIM;
  std::vector<double> offsets;
  std::string_view map;
};

// Count and dimension must both fit: 4 particles in one dimension lie at -3/8, -1/8, 1/8 and 3/8,
// but in two dimensions at -1/4 and 1/4 each way. The offsets are the middles of equal parts of
// the cell. The table is static, so the pointer stays valid after the return.
const Standard* standardPattern(int NPTPND, int SGDIM) {
  const std::vector<double> two = {-0.25, 0.25}, three = {-1.0 / 3, 0, 1.0 / 3}, four = {-0.375, -0.125, 0.125, 0.375};
  static const Standard all[] = {
      {2, 1, two,
       "      o-----o    \n"
       "\n"
       "    -1/4   1/4  \n"},
      {4, 2, two,
       "  1/4 o-----o    \n"
       "      |     |    \n"
       "      |     |    \n"
       "      |     |    \n"
       " -1/4 o-----o    \n"
       "\n"
       "    -1/4   1/4  \n"},
      {8, 3, two,
       "        o-----o  \n"
       "       /|    /|  \n"
       "  1/4 o-----o |  \n"
       "      | |   | |  \n"
       "      | o---|-o  \n"
       "      |/    |/   \n"
       " -1/4 o-----o    \n"
       "\n"
       "    -1/4   1/4    \n"},
      {3, 1, three,
       "      o------o------o       \n"
       "\n"
       "    -1/3     0     1/3      \n"},
      {9, 2, three,
       "  1/3 o------o------o       \n"
       "      |      |      |       \n"
       "      |      |      |       \n"
       "      |      |      |       \n"
       "      |      |      |       \n"
       "    0 o------o------o       \n"
       "      |      |      |       \n"
       "      |      |      |       \n"
       "      |      |      |       \n"
       "      |      |      |       \n"
       " -1/3 o------o------o       \n"
       "\n"
       "    -1/3     0     1/3       \n"},
      {27, 3, three,
       "            o------o------o \n"
       "           /|     /|     /| \n"
       "          / |    / |    / | \n"
       "         o------o------o  | \n"
       "        /|  |  /|  |  /|  | \n"
       "       / |  o-/-|--o-/-|--o \n"
       "  1/3 o------o------o  | /| \n"
       "      |  |/ ||  |/ ||  |/ | \n"
       "      |  o---|--o---|--o  | \n"
       "      | /|  || /|  || /|  | \n"
       "      |/ |  o|/-|--o|/-|--o \n"
       "    0 o------o------o  | /  \n"
       "      |  |/  |  |/  |  |/   \n"
       "      |  o---|--o---|--o    \n"
       "      | /    | /    | /     \n"
       "      |/     |/     |/      \n"
       " -1/3 o------o------o       \n"
       "\n"
       "    -1/3     0     1/3       \n"},
      {4, 1, four,
       "      o----o----o----o        \n"
       "\n"
       "    -3/8 -1/8  1/8  3/8        \n"},
      {16, 2, four,
       "  3/8 o----o----o----o        \n"
       "      |    |    |    |        \n"
       "      |    |    |    |        \n"
       "  1/8 o----o----o----o        \n"
       "      |    |    |    |        \n"
       "      |    |    |    |        \n"
       " -1/8 o----o----o----o        \n"
       "      |    |    |    |        \n"
       "      |    |    |    |        \n"
       " -3/8 o----o----o----o        \n"
       "\n"
       "    -3/8 -1/8  1/8  3/8        \n"}};
  for (const Standard& s : all)
    if (s.NPTPND == NPTPND && s.SGDIM == SGDIM) return &s;
  return nullptr;
}

// Each map must end with a line break. Without one, find gives npos, end + 1 wraps to 0, nothing
// is removed and the loop does not end.
void printMap(std::string_view map, Units& units) {
  units.writeFree(units.IOUTQSL);
  while (!map.empty()) {
    const std::size_t end = map.find('\n');
    units.writeFree(units.IOUTQSL, map.substr(0, end));
    map.remove_prefix(end + 1);
  }
}

void print(std::size_t ip, const Particles::Offset& at, Units& units) {
  units.write(units.IOUTQSL, "(1X,I4,1X,3F10.5)"_f, ip, at.GENPTL, at.GENPTR, at.GENPTC);
}

void readPattern(int number, int IN, std::vector<Particles::Offset>& pattern, Units& units) {
  const int IOUT = units.IOUTQSL;
  units.writeFree(IOUT, " READ IN NONSTANDARD INITIAL PARTICLE COORDINATES");
  units.writeFree(IOUT);
  units.writeFree(IOUT, "INITIAL RELATIVE PARTICLE COORDINATES");
  units.writeFree(IOUT, "   IP    PNEWL     PNEWR      PNEWC");
  for (int n = 0; n < number; ++n) {
    Particles::Offset at;
    // A record has the layer offset first, then row and column, as the heading of the listing
    // does.
    units.readFree(IN, at.GENPTL, at.GENPTR, at.GENPTC);
    pattern.push_back(at);
    // Printed before the check, so that a refused offset can be seen in the listing above the
    // error.
    print(pattern.size(), at, units);
    // The faces belong to the cell: 0.5 is accepted, 0.51 stops the run.
    const auto isInside = [](double offset) { return std::abs(offset) <= 0.5; };
    if (isInside(at.GENPTL) && isInside(at.GENPTR) && isInside(at.GENPTC)) continue;
    units.write(IOUT, "(/,' ***ERROR*** A PARTICLE BEGINS IN ITS CELL: ITS COORDINATES ARE -0.5 TO 0.5')"_f);
    USTOP();
  }
}

// Columns change fastest, then rows, then layers.
void generate(const std::vector<double>& offsets, const Subgrid& s, std::vector<Particles::Offset>& pattern) {
  // A direction with a single cell gets the one offset 0, so its loop runs once and adds no
  // particles. With offsets -0.25 and 0.25, 5 columns, 1 row and 3 layers, 1 * 2 * 2 = 4 particles
  // result, the first two both at layer offset -0.25.
  const std::vector<double> node = {0};
  const auto& layers = s.NSLAY > 1 ? offsets : node;
  const auto& rows = s.NSROW > 1 ? offsets : node;
  const auto& columns = s.NSCOL > 1 ? offsets : node;
  for (double GENPTL : layers)
    for (double GENPTR : rows)
      for (double GENPTC : columns) pattern.push_back({GENPTC, GENPTR, GENPTL});
}

}  // namespace

void makePattern(const QslFiles& files, const Subgrid& subgrid, const TransportOptions& options, Particles& particles,
                 Units& units) {
  const int IOUT = units.IOUTQSL, NPTPND = options.NPTPND;
  std::vector<Particles::Offset>& pattern = particles.pattern;
  // The vector belongs to particles and outlives the call; without this a second call would append
  // to the first pattern.
  pattern.clear();
  units.write(IOUT, "(/,' NUMBER OF PARTICLES INITIALLY IN EACH ACTIVE CELL ','(NPTPND) = ',I5)"_f, NPTPND);
  if (NPTPND < 0) {
    readPattern(-NPTPND, files.INQSLBAS, pattern, units);
    pattern.push_back({});
    return;
  }
  if (const Standard* standard = standardPattern(NPTPND, subgrid.NSDIM())) {
    units.write(IOUT, "(1X,'PARTICLE MAP (\"o\" indicates particle location; shown ','as ',/,"
                      "14X,'fractions of cell distances relative to node ','location): ')"_f);
    printMap(standard->map, units);
    generate(standard->offsets, subgrid, pattern);
  }
  // Leaves a pattern alone that has its NPTPND offsets already. Where no standard fits, as for
  // NPTPND = 1, the empty pattern is filled with default offsets.
  pattern.resize(static_cast<std::size_t>(NPTPND));  // a single cell has them all at its node
  units.writeFree(IOUT);
  units.writeFree(IOUT, "INITIAL RELATIVE PARTICLE COORDINATES");
  for (std::size_t n = 0; n < pattern.size(); ++n) print(n + 1, pattern[n], units);
  pattern.push_back({});
}
