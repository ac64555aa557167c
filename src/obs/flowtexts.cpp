/*
 * Supplies the wording, as Fortran-style formats, with which the input of flow observations is
 * reported in the listing. One table holds a full set of texts for each of six boundaries: drains,
 * rivers, general heads, streams, constant heads and drain return. A caller asks textsOf for the
 * set of its boundary and picks a format from it by field, so the same reading code can serve the
 * six kinds and needs no wording of its own. Nothing is read or written here. The caller supplies
 * the values, and they must agree in number, order and type with the fields of the chosen format.
 */
#include "obs/flowtexts.h"

// Hands out a reference to an entry of the table, so nothing is copied and a caller may keep the
// result for the rest of the run. Since the sets are used interchangeably, a format has to take
// the same values in each of them: banner takes one integer, counts and group three integers,
// multipliers two reals, zero and weight the number of the observation, and notListed, notOpen,
// cell, covariance and stop nothing. A text that gains or loses a field in one set therefore needs
// the same change in the other five and in the code that writes it.
const FlowInputTexts& textsOf(BoundaryKind boundary) {  // in the order of the kinds
  // Static, because the returned reference must outlive the call; the table is built once, on the
  // first call. The members of an entry are references, so each has to be bound: an entry that
  // lacks a text does not compile, and the names must keep the order in which FlowInputTexts
  // declares them. That is why constant heads, which have no package to be opened, still carry a
  // notOpen text, a mere blank line. Widths may differ between the sets as long as the columns
  // stay put: 1X,I5 for constant heads fills the same six columns as I6 elsewhere.
  static const FlowInputTexts texts[] = {
      {.banner = "(/,' OBS1DRN6 -- OBSERVATION PROCESS (DRAIN FLOW ','OBSERVATIONS)',/,' VERSION 1.0, 10/15/98',/,"
                 "' INPUT READ FROM UNIT ',I4)"_f,
       .notListed = "(/,1X,'WARNING: OBSERVATION (OBS) FILE IS NOT LISTED BUT',' THE DRN OBSERVATION',/,"
                    "' FILE (DROB) IS',' LISTED -- TURNING OFF DRN OBSERVATIONS (OBS1DRN6AL)')"_f,
       .counts = "(/,' NUMBER OF FLOW-OBSERVATION DRAIN-CELL GROUPS.....: ',I6,/,"
                 "'   NUMBER OF CELLS IN DRAIN-CELL GROUPS...........: ',I6,/,"
                 "'   NUMBER OF DRAIN-CELL FLOWS.....................: ',I6)"_f,
       .multipliers = "(/,' DRAIN-CELL FLOW OBSERVATION VARIANCES ARE',' MULTIPLIED BY: ',G15.4,/,/,"
                      "' OBSERVED DRAIN-CELL FLOW DATA',/,' -- TIME OFFSETS ARE MULTIPLIED BY: ',G12.5)"_f,
       .group = "(/,' GROUP NUMBER: ',I6,'    BOUNDARY TYPE: DRN    NUMBER OF CELLS IN GROUP: ',I6,/,"
                "' NUMBER OF FLOW OBSERVATIONS: ',I6,/,/,20X,'REFER.',14X,'OBSERVED',/,7X,'OBSERVATION',2X,"
                "'STRESS',4X,'TIME',5X,'DRAIN FLOW',15X,'STATISTIC   PLOT',/,2X,'OBS#    NAME',6X,"
                "'PERIOD   OFFSET',5X,'GAIN (-)',4X,'STATISTIC     TYPE      SYM.')"_f,
       .observation = "(I6,1X,A12,2X,I4,2X,G11.4,1X,G11.4,1X,G11.4,2X,A10,1X,I5)"_f,
       .zero = "(/,' OBSERVATION ',I6,' EQUALS ZERO, THE STATISTIC ','CAN NOT BE A',/,"
               "' COEFFICIENT OF VARIATION (ISTAT=2)',' -- STOP EXECUTION(OBS1DRN6RP)')"_f,
       .weight = "(/,' FOR OBS ',I6,' STATISTIC RELATED TO WEIGHT < OR =0',/,' -- STOP EXECUTION (OBS1DRN6RP)',/)"_f,
       .notOpen = "(/,' DRAIN PACKAGE',' IS NOT OPEN -- STOP EXECUTION (OBS1DRN6RP)')"_f,
       .cell = "(/,' ROW OR COLUMN NUMBER INVALID',' -- STOP EXECUTION (OBS1DRN6RP)',/)"_f,
       .covariance = "(/,/,1X,'COVARIANCE OF DRAIN-CELL FLOW OBSERVATIONS',/,1X,42('-'))"_f,
       .stop = "(/,' ERROR: SEARCH ABOVE FOR ERROR MESSAGE(S)',/,' -- STOP EXECUTION (OBS1DRN6RP)')"_f},
      {.banner = "(/,' OBS1RIV6 -- OBSERVATION PROCESS (RIVER FLOW ','OBSERVATIONS)',/,' VERSION 1.0, 10/15/98',/,"
                 "' INPUT READ FROM UNIT ',I4)"_f,
       .notListed = "(/,1X,'WARNING: OBSERVATION (OBS) FILE IS NOT LISTED BUT',' THE RIV OBSERVATION',/,"
                    "' FILE (RVOB) IS',' LISTED -- TURNING OFF RIV OBSERVATIONS (OBS1RIV6AL)')"_f,
       .counts = "(/,' NUMBER OF FLOW-OBSERVATION RIVER-CELL GROUPS.....: ',I6,/,"
                 "'   NUMBER OF CELLS IN RIVER-CELL GROUPS...........: ',I6,/,"
                 "'   NUMBER OF RIVER-CELL FLOWS.....................: ',I6)"_f,
       .multipliers = "(/,' RIVER-CELL FLOW OBSERVATION VARIANCES ARE',' MULTIPLIED BY: ',G15.4,/,/,"
                      "' OBSERVED RIVER-CELL FLOW DATA',/,' -- TIME OFFSETS ARE MULTIPLIED BY: ',G12.5)"_f,
       .group = "(/,'   GROUP NUMBER: ',I6,'   BOUNDARY TYPE: RIV   NUMBER OF CELLS IN GROUP: ',I6,/,"
                "'   NUMBER OF FLOW OBSERVATIONS: ',I6,/,/,40X,'OBSERVED',/,20X,'REFER.',13X,'RIVER FLOW',/,7X,"
                "'OBSERVATION',2X,'STRESS',4X,'TIME',5X,'GAIN (-) OR',14X,'STATISTIC   PLOT',/,2X,'OBS#    NAME',"
                "6X,'PERIOD   OFFSET',5X,'LOSS (+)',4X,'STATISTIC     TYPE      SYM.')"_f,
       .observation = "(I6,1X,A12,2X,I4,2X,G11.4,1X,G11.4,1X,G11.4,2X,A10,1X,I5)"_f,
       .zero = "(/,' OBSERVATION ',I6,' EQUALS ZERO, THE STATISTIC ','CAN NOT BE A',/,"
               "' COEFFICIENT OF VARIATION (ISTAT=2)',' -- STOP EXECUTION(OBS1RIV6RP)')"_f,
       .weight = "(/,' FOR OBS ',I6,' STATISTIC RELATED TO WEIGHT < OR =0 --',' STOP EXECUTION (OBS1RIV6RP)',/)"_f,
       .notOpen = "(/,' RIVER PACKAGE',' IS NOT OPEN -- STOP EXECUTION (OBS1RIV6RP)')"_f,
       .cell = "(/,' ROW OR COLUMN NUMBER INVALID',' -- STOP EXECUTION (OBS1RIV6RP)',/)"_f,
       .covariance = "(/,/,1X,'COVARIANCE OF RIVER-CELL FLOW OBSERVATIONS',/,1X,42('-'))"_f,
       .stop = "(/,' ERROR: SEARCH ABOVE FOR ERROR MESSAGE(S)',/,' -- STOP EXECUTION (OBS1RIV6RP)')"_f},
      {.banner = "(/,' OBS1GHB6 -- OBSERVATION PROCESS (GENERAL HEAD',' BOUNDARY FLOW OBSERVATIONS)',/,"
                 "' VERSION 1.0, 10/15/98',/,' INPUT READ FROM UNIT ',I4)"_f,
       .notListed = "(/,1X,'WARNING: OBSERVATION (OBS) FILE IS NOT LISTED BUT',' THE GHB OBSERVATION',/,"
                    "' FILE (GBOB) IS',' LISTED -- TURNING OFF GHB OBSERVATIONS (OBS1GHB6AL)')"_f,
       .counts = "(/,' NUMBER OF FLOW-OBSERVATION GENERAL-HEAD-CELL GROUPS: ',I6,/,"
                 "'   NUMBER OF CELLS IN GENERAL-HEAD-CELL GROUPS......: ',I6,/,"
                 "'   NUMBER OF GENERAL-HEAD-CELL FLOWS................: ',I6)"_f,
       .multipliers = "(/,' GENERAL-HEAD-CELL FLOW OBSERVATION VARIANCES ARE',' MULTIPLIED BY: ',G15.4,/,/,"
                      "' OBSERVED GENERAL-HEAD-CELL FLOW DATA',/,' -- TIME OFFSETS ARE MULTIPLIED BY: ',G12.5)"_f,
       .group = "(/,'   GROUP NUMBER: ',I6,'   BOUNDARY TYPE: GHB   NUMBER OF CELLS IN GROUP: ',I6,/,"
                "'   NUMBER OF FLOW OBSERVATIONS: ',I6,/,/,40X,'OBSERVED',/,20X,'REFER.',12X,'BOUNDARY FLOW',/,7X,"
                "'OBSERVATION',2X,'STRESS',4X,'TIME',5X,'GAIN (-) OR',14X,'STATISTIC   PLOT',/,2X,'OBS#    NAME',"
                "6X,'PERIOD   OFFSET',5X,'LOSS (+)',4X,'STATISTIC     TYPE      SYM.')"_f,
       .observation = "(I6,1X,A12,2X,I4,2X,G11.4,1X,G11.4,1X,G11.4,2X,A10,1X,I5)"_f,
       .zero = "(/,' OBSERVATION ',I6,' EQUALS ZERO, THE STATISTIC ','CAN NOT BE A',/,"
               "' COEFFICIENT OF VARIATION (ISTAT=2)',' -- STOP EXECUTION (OBS1GHB6RP)')"_f,
       .weight = "(/,' FOR OBS ',I6,' STATISTIC RELATED TO WEIGHT < OR =0',/,' -- STOP EXECUTION (OBS1GHB6RP)',/)"_f,
       .notOpen = "(/,' GENERAL HEAD BOUNDARY PACKAGE',' IS NOT OPEN -- STOP EXECUTION (OBS1GHB6RP)')"_f,
       .cell = "(/,' ROW OR COLUMN NUMBER INVALID',' -- STOP EXECUTION (OBS1GHB6RP)',/)"_f,
       .covariance = "(/,/,1X,'COVARIANCE OF GERERAL-HEAD-CELL FLOW OBSERVATIONS',/,1X,42('-'))"_f,
       .stop = "(/,' ERROR: SEARCH ABOVE FOR ERROR MESSAGE(S)',/,' -- STOP EXECUTION (OBS1GHB6RP)')"_f},
      {.banner = "(/,' OBS1STR6 -- OBSERVATION PROCESS (STREAMFLOW-ROUTING',' FLOW OBSERVATIONS)',/,"
                 "' VERSION 1.0, 10/15/98',/,' INPUT READ FROM UNIT ',I4)"_f,
       .notListed = "(/,1X,'WARNING: OBSERVATION (OBS) FILE IS NOT LISTED BUT',' THE STR OBSERVATION',/,"
                    "' FILE (STOB) IS',' LISTED -- TURNING OFF STR OBSERVATIONS (OBS1STR6AL)')"_f,
       .counts = "(/,' NUMBER OF FLOW-OBSERVATION STREAM-REACH GROUPS...: ',I6,/,"
                 "'   NUMBER OF CELLS IN STREAM-REACH GROUPS.........: ',I6,/,"
                 "'   NUMBER OF STREAM-REACH FLOWS...................: ',I6)"_f,
       .multipliers = "(/,' STREAMFLOW-ROUTING FLOW OBSERVATION VARIANCES ARE',' MULTIPLIED BY: ',G15.4,/,/,"
                      "' OBSERVED STREAMFLOW-ROUTING FLOW DATA',/,' -- TIME OFFSETS ARE MULTIPLIED BY: ',G12.5)"_f,
       .group = "(/,'   GROUP NUMBER: ',I6,'   BOUNDARY TYPE: STR   NUMBER OF CELLS IN GROUP: ',I6,/,"
                "'   NUMBER OF FLOW OBSERVATIONS: ',I6,/,/,40X,'OBSERVED',/,20X,'REFER.',13X,'STREAM FLOW',/,7X,"
                "'OBSERVATION',2X,'STRESS',4X,'TIME',5X,'GAIN (-) OR',14X,'STATISTIC   PLOT',/,2X,'OBS#    NAME',"
                "6X,'PERIOD   OFFSET',5X,'LOSS (+)',4X,'STATISTIC     TYPE      SYM.')"_f,
       .observation = "(I6,1X,A12,2X,I4,2X,G11.4,1X,G11.4,1X,G11.4,2X,A10,1X,I5)"_f,
       .zero = "(/,' OBSERVATION ',I6,' EQUALS ZERO, THE STATISTIC ','CAN NOT BE A',/,"
               "' COEFFICIENT OF VARIATION (ISTAT=2)',' -- STOP EXECUTION(OBS1STR6RP)')"_f,
       .weight = "(/,' FOR OBS ',I6,' STATISTIC RELATED TO WEIGHT < OR =0',/,' -- STOP EXECUTION (OBS1STR6RP)',/)"_f,
       .notOpen = "(/,' STREAMFLOW-ROUTING PACKAGE',' IS NOT OPEN -- STOP EXECUTION (OBS1STR6RP)')"_f,
       .cell = "(/,' ROW OR COLUMN NUMBER INVALID',' -- STOP EXECUTION (OBS1STR6RP)',/)"_f,
       .covariance = "(/,/,1X,'COVARIANCE OF STREAMFLOW-ROUTING FLOW OBSERVATIONS',/,1X,50('-'))"_f,
       .stop = "(/,' ERROR: SEARCH ABOVE FOR ERROR MESSAGE(S)',/,' -- STOP EXECUTION (OBS1STR6RP)')"_f},
      {.banner = "(/,' OBS1BAS6F -- OBSERVATION PROCESS (CONSTANT-HEAD',' BOUNDARY FLOW OBSERVATIONS)',/,"
                 "' VERSION 1.0, 12/03/99',/,' INPUT READ FROM UNIT ',I3)"_f,
       .notListed = "(/,1X,'WARNING: OBSERVATION (OBS) FILE IS NOT LISTED BUT',' THE CHD OBSERVATION',/,"
                    "' FILE (CHOB) IS',' LISTED -- TURNING OFF CHD OBSERVATIONS (OBS1BAS6FAL)')"_f,
       .counts = "(/,' NUMBER OF FLOW-OBSERVATION CONSTANT-HEAD-CELL GROUPS:',I5,/,"
                 "'   NUMBER OF CELLS IN CONSTANT-HEAD-CELL GROUPS......:',I5,/,"
                 "'   NUMBER OF CONSTANT-HEAD-CELL FLOWS................:',I5)"_f,
       .multipliers = "(/,' CONSTANT-HEAD-CELL FLOW OBSERVATION VARIANCES ARE',' MULTIPLIED BY: ',G15.4,/,/,"
                      "' OBSERVED CONSTANT-HEAD-CELL FLOW DATA',/,' -- TIME OFFSETS ARE MULTIPLIED BY: ',G12.5)"_f,
       .group = "(/,'   GROUP NUMBER: ',I3,'   BOUNDARY TYPE: CHD   NUMBER OF CELLS IN GROUP: ',I5,/,"
                "'   NUMBER OF FLOW OBSERVATIONS: ',I5,/,/,40X,'OBSERVED',/,20X,'REFER.',12X,'BOUNDARY FLOW',/,7X,"
                "'OBSERVATION',2X,'STRESS',4X,'TIME',5X,'GAIN (-) OR',14X,'STATISTIC   PLOT',/,2X,'OBS#    NAME',"
                "6X,'PERIOD   OFFSET',5X,'LOSS (+)',4X,'STATISTIC     TYPE      SYM.')"_f,
       .observation = "(1X,I5,1X,A12,2X,I4,2X,G11.4,1X,G11.4,1X,G11.4,2X,A10,1X,I5)"_f,
       .zero = "(/,' OBSERVATION',I5,' EQUALS ZERO, THE STATISTIC ','CAN NOT BE A',/,"
               "' COEFFICIENT OF VARIATION (ISTAT=2)',' -- STOP EXECUTION (OBS1BAS6FRP)')"_f,
       .weight = "(/,' FOR OBS',I5,' STATISTIC RELATED TO WEIGHT < OR =0 -- ','STOP EXECUTION (OBS1BAS6FRP)',/)"_f,
       .notOpen = "(1X)"_f,
       .cell = "(/,' ROW OR COLUMN NUMBER INVALID',' -- STOP EXECUTION (OBS1BAS6FRP)',/)"_f,
       .covariance = "(/,/,1X,'COVARIANCE OF CONSTANT-HEAD-CELL FLOW OBSERVATIONS',/,1X,42('-'))"_f,
       .stop = "(/,' ERROR:  SEE ABOVE FOR ERROR MESSAGE AND \"STOP EXECUTION\" (OBS1BAS6FRP)')"_f},
      {.banner = "(/,' OBS1DRT1 -- OBSERVATION PROCESS (DRAIN FLOW ','OBSERVATIONS: DRAIN RETURN PACKAGE)',/,"
                 "' VERSION 1.0, 5/2/2000',/,' INPUT READ FROM UNIT ',I4)"_f,
       .notListed = "(/,1X,'WARNING: OBSERVATION (OBS) FILE IS NOT LISTED BUT',' THE DRT OBSERVATION',/,"
                    "' FILE (DTOB) IS',' LISTED -- TURNING OFF DRT OBSERVATIONS (OBS1DRT1AL)')"_f,
       .counts = "(/,' FOR DRAIN RETURN PACKAGE:',/,' NUMBER OF FLOW-OBSERVATION DRAIN-CELL GROUPS.....: ',I6,/,"
                 "'   NUMBER OF CELLS IN DRAIN-CELL GROUPS...........: ',I6,/,"
                 "'   NUMBER OF DRAIN-CELL FLOWS.....................: ',I6)"_f,
       .multipliers = "(/,' DRT-PACKAGE FLOW OBSERVATION VARIANCES ARE',' MULTIPLIED BY: ',G15.4,/,/,"
                      "' OBSERVED DRT-PACKAGE FLOW DATA',/,' -- TIME OFFSETS ARE MULTIPLIED BY: ',G12.5)"_f,
       .group = "(/,' GROUP NUMBER: ',I6,'    BOUNDARY TYPE: DRT    NUMBER OF CELLS IN GROUP: ',I6,/,"
                "' NUMBER OF FLOW OBSERVATIONS: ',I6,/,/,20X,'REFER.',14X,'OBSERVED',/,7X,'OBSERVATION',2X,"
                "'STRESS',4X,'TIME',5X,'DRAIN FLOW',15X,'STATISTIC   PLOT',/,2X,'OBS#    NAME',6X,"
                "'PERIOD   OFFSET',5X,'GAIN (-)',4X,'STATISTIC     TYPE      SYM.')"_f,
       .observation = "(I6,1X,A12,2X,I4,2X,G11.4,1X,G11.4,1X,G11.4,2X,A10,1X,I5)"_f,
       .zero = "(/,' OBSERVATION ',I6,' EQUALS ZERO, THE STATISTIC ','CAN NOT BE A',/,"
               "' COEFFICIENT OF VARIATION (ISTAT=2)',' -- STOP EXECUTION(OBS1DRT1RP)')"_f,
       .weight = "(/,' FOR OBS ',I6,' STATISTIC RELATED TO WEIGHT < OR =0',/,' -- STOP EXECUTION (OBS1DRT1RP)',/)"_f,
       .notOpen = "(/,' DRAIN RETURN (DRT) PACKAGE',' IS NOT OPEN -- STOP EXECUTION (OBS1DRT1RP)')"_f,
       .cell = "(/,' ROW OR COLUMN NUMBER INVALID',' -- STOP EXECUTION (OBS1DRT1RP)',/)"_f,
       .covariance = "(/,/,1X,'COVARIANCE OF DRT-PACKAGE FLOW OBSERVATIONS',/,1X,42('-'))"_f,
       .stop = "(/,' ERROR: SEARCH ABOVE FOR ERROR MESSAGE(S)',/,' -- STOP EXECUTION (OBS1DRT1RP)')"_f},
  };
  // The value of the kind is the index, so the enumerators have to run from 0 to 5 without gaps,
  // in the order of the entries: 0 gives the drain texts, 1 river, 2 general head, 3 stream, 4
  // constant head and 5 drain return. The index is used as it comes, so a new kind needs its entry
  // at the same position; one put in the middle of only the enumeration or only the table would
  // give the later kinds the texts of a neighbour.
  return texts[static_cast<std::size_t>(boundary)];
}
