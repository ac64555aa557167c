#pragma once
#include <array>
#include <string>
#include <vector>

#include "driver/filetypes.h"
#include "records/units.h"
#include "util/parameters.h"

// The name file lists the files of a run: type, unit, name. A package takes part when its type is listed.
struct NameFile {
  struct Entry {
    std::string type;
    int unit = 0;
    std::string path;
  };
  std::string path;
  std::vector<Entry> entries;
  int BAS = 0;                          // unit of the basic package's file
  std::array<int, CUNIT.size()> IUNIT{};  // unit of each type, 0 when it isn't listed

  int unit(FileType type) const { return IUNIT[type.row]; }

  // Options of the basic package's file that others need before it is read itself.
  bool FREEFLAG = false;       // free-format input wherever a package offers it
  bool PRINTTIMEFLAG = false;  // dates and times go to the listing, too
  bool SHOWPROGFLAG = false;   // a line on the screen for every time step
};

// Reads the name file, which is open on Units::NAMEUNIT, opens every listed file and writes the headings of the listings.
// Stops the run when a type isn't known, and when the layer flow package or the solver is missing.
void SGLO1BAS6OPEN(NameFile& names, Units& units);

// What the head of the listing says about a pass of the parameter estimation.
struct PassHeading {
  int iteration = 1;   // regression iteration
  int pass = 1;        // passes begun since the start of the run
  bool final = false;  // the pass with the final parameter values
  bool LASTX = false;  // which calculates the sensitivities anew
  std::vector<int> ISENS = {};  // by parameter listed for sensitivities: above 0 when its value is estimated
};
// Takes the listed files back to their beginning for another pass.
void SGLO1BAS6REWIND(const NameFile& names, const PassHeading& heading, const Parameters& parameters, Units& units);

// Closes the files of the run, those that packages opened themselves included.
void SGLO1BAS6CLOSE(Units& units);
