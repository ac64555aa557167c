#pragma once
#include <array>
#include <string>
#include <string_view>

#include "records/units.h"

// The name file lists the files of a run: type, unit, name. A package takes part when its type is listed.
struct NameFile {
  std::string path;
  int BAS = 0;  // unit of the basic package's file
  // Options of the basic package's file that others need before it is read itself.
  bool FREEFLAG = false;       // free-format input wherever a package offers it
  bool PRINTTIMEFLAG = false;  // dates and times go to the listing, too
  bool SHOWPROGFLAG = false;   // a line on the screen for every time step

  // Unit of a file type, 0 when it isn't listed.
  int unit(std::string_view type) const;
  void setUnit(std::string_view type, int unit);  // a package that has nothing to do switches itself off with 0

  std::array<int, 100> IUNIT{};  // by place in the table of file types
};

// Reads the name file, opens every listed file and writes the headings of the listing files.
void SGLO1BAS6OPEN(NameFile& names, Units& units);
void SGLO1BAS6CLOSE(const NameFile& names, Units& units);
