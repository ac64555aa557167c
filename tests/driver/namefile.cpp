/*
 * Checks what SGLO1BAS6REWIND does to the open files between two passes. Each input file has one
 * line read beforehand, so the next line shows whether the file was rewound. The listing of the
 * pass is looked at twice: first as a file of its own, then as the same unit as the listing of the
 * run.
 */
#include "driver/namefile.h"

#include "files.h"

// For another pass the data of packages are read again; files that are read once, or written for the whole run, go on.
TEST(NameFile, RewindsForAnotherPass) {
  Files files;
  const std::pair<const char*, const char*> listed[] = {{"DIS", "again"},  {"LPF", "on"},     {"WEL", "again"},
                                                        {"BAS6", "again"}, {"DATA", "again"}, {"DATAGLO", "on"}};
  NameFile names;
  names.entries = {{"GLOBAL", 10, "listing"}, {"LIST", 9, "list"}};
  files.units.open(9, files.path("list"), Form::Formatted, Status::Replace, Action::ReadWrite);
  files.units.LIST = 9;
  files.units.write(9, "('from the first pass')"_f);
  int unit = 20;
  for (const auto& [type, next] : listed) {
    // Units run from 21 in the order of the list, which makes WEL unit 23 in the text expected
    // below. A rewound file gives "again" once more, any other gives "on".
    names.entries.push_back({type, files.input(++unit, "again\non\n"), std::string("file of ") + type});
    files.units.readLine(unit);
  }
  Parameters parameters;
  parameters.table.resize(2);
  parameters.table[0].PARNAM = "Hk_sand", parameters.table[0].PARTYP = "HK", parameters.table[0].B = 12.5;
  parameters.table[1].PARNAM = "RCH_1", parameters.table[1].PARTYP = "RCH", parameters.table[1].B = 0.03125;
  PassHeading heading;
  // Iteration and pass differ so that the headings show which number they take: 2 with a listing
  // of its own, 3 with a shared one. ISENS puts the asterisk behind the first parameter only.
  heading.iteration = 2, heading.pass = 3, heading.ISENS = {1, 0};

  SGLO1BAS6REWIND(names, heading, parameters, files.units);
  unit = 20;
  for (const auto& [type, next] : listed) EXPECT_EQ(files.units.readLine(++unit, 0), next) << type;
  files.units.flush(9);
  const std::string list = files.read("list");
  EXPECT_EQ(list.find("from the first pass"), std::string::npos);
  for (const char* text : {"\n THIS FILE CONTAINS OUTPUT UNIQUE TO PARAMETER-ESTIMATION ITERATION     2\n",
                           "\n Hk_sand        HK        12.500        *\n RCH_1          RCH      3.12500E-02     \n",
                           "\n REWOUND file of WEL\n FILE TYPE:WEL   UNIT   23\n"})
    EXPECT_NE(list.find(text), std::string::npos) << text << list;

  files.units.LIST = 10;  // one listing for all passes
  names.entries = {{"LIST", 10, "listing"}};
  SGLO1BAS6REWIND(names, heading, parameters, files.units);
  EXPECT_NE(files.listing().find("                ITERATION    3 OF PARAMETER-ESTIMATION LOOP\n"), std::string::npos);
}
