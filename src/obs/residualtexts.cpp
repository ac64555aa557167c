/*
 * Supplies the Fortran-style formats with which flow residuals are printed, one set for each kind
 * of boundary. A caller asks for a boundary's set once and takes from it the heading, the rows and
 * the closing statistics, so that the code that prints needs no cases of its own. The sets stand
 * in a constant table that is indexed with the boundary itself; nothing is computed and no state
 * changes. The wording and the column widths differ from set to set, so the formats of one set
 * belong together.
 */
#include "obs/residualtexts.h"

// The result refers into a table that lives until the program ends, so callers may keep the
// reference. The table is built at the first call; later calls only index it.
const FlowResidualTexts& residualTextsOf(BoundaryKind boundary) {  // in the order of the kinds
  // Within a set the widths depend on each other. A row that begins with 1X,I5,1X puts the name
  // behind 7 columns, and its heading has 7X before OBSERVATION; with I6 both are 8, and OBS#
  // moves from 2X to 3X. The heading `diagonal` names five values, `full` four without WEIGHT**.5,
  // and both share `row`, which has room for five. In `omitted` the 2X before the measured value
  // equals the two blanks in `row`, so measured values stay in one column. Whoever changes one
  // width must change the others of that set.
  static const FlowResidualTexts texts[] = {
      {.diagonal = "(/,' DATA FOR FLOWS REPRESENTED USING THE DRAIN PACKAGE',/,/,7X,'OBSERVATION',6X,"
                   "'MEAS.      CALC.',26X,'WEIGHTED',/,2X,'OBS#    NAME',10X,'FLOW',7X,'FLOW',5X,'RESIDUAL',2X,"
                   "'WEIGHT**.5',2X,'RESIDUAL',/)"_f,
       .full = "(/,' DATA FOR FLOWS REPRESENTED USING THE DRAIN PACKAGE',/,/,7X,"
               "'OBSERVATION      MEAS.      CALC.',14X,'WEIGHTED',/,2X,'OBS#    NAME',10X,'FLOW',7X,'FLOW',4X,"
               "'RESIDUAL',3X,'RESIDUAL',/)"_f,
       .row = "(1X,I5,1X,A,1X,5(1X,G10.3))"_f,
       .omitted = "(1X,I5,1X,A,2X,G10.3,'   DISCONNECTED')"_f,
       .title = "(/,' STATISTICS FOR DRAIN FLOW RESIDUALS :')"_f,
       .sum = "(' NUMBER OF RUNS: ',I6,'  IN ',I6,' OBSERVATIONS',/,/,"
              "' SUM OF SQUARED WEIGHTED RESIDUALS (DRAIN FLOWS ONLY)',2X,G11.5)"_f},
      {.diagonal = "(/,' DATA FOR FLOWS REPRESENTED USING THE RIVER PACKAGE',/,/,8X,'OBSERVATION',6X,"
                   "'MEAS.      CALC.',26X,'WEIGHTED',/,3X,'OBS#    NAME',10X,'FLOW',7X,'FLOW',5X,'RESIDUAL',2X,"
                   "'WEIGHT**.5',2X,'RESIDUAL',/)"_f,
       .full = "(/,' DATA FOR FLOWS REPRESENTED USING THE RIVER PACKAGE',/,/,8X,"
               "'OBSERVATION      MEAS.      CALC.',14X,'WEIGHTED',/,3X,'OBS#    NAME',10X,'FLOW',7X,'FLOW',4X,"
               "'RESIDUAL',3X,'RESIDUAL',/)"_f,
       .row = "(1X,I6,1X,A,1X,5(1X,G10.3))"_f,
       .omitted = "(1X,I6,1X,A,2X,G10.3,'   DISCONNECTED')"_f,
       .title = "(/,' STATISTICS FOR RIVER FLOW RESIDUALS :')"_f,
       .sum = "(' NUMBER OF RUNS: ',I6,'  IN ',I6,' OBSERVATIONS',/,/,"
              "' SUM OF SQUARED WEIGHTED RESIDUALS (RIVER FLOWS ONLY)',2X,G11.5)"_f},
      {.diagonal = "(/,' DATA FOR FLOWS REPRESENTED USING THE GENERAL-HEAD',' BOUNDARY PACKAGE',/,/,8X,"
                   "'OBSERVATION',6X,'MEAS.      CALC.',26X,'WEIGHTED',/,3X,'OBS#    NAME',10X,'FLOW',7X,'FLOW',"
                   "5X,'RESIDUAL',2X,'WEIGHT**.5',2X,'RESIDUAL',/)"_f,
       .full = "(/,' DATA FOR FLOWS REPRESENTED USING THE GENERAL-HEAD',' BOUNDARY PACKAGE',/,/,8X,"
               "'OBSERVATION      MEAS.      CALC.',14X,'WEIGHTED',/,3X,'OBS#    NAME',10X,'FLOW',7X,'FLOW',4X,"
               "'RESIDUAL',3X,'RESIDUAL',/)"_f,
       .row = "(1X,I6,1X,A,1X,5(1X,G10.3))"_f,
       .omitted = "(1X,I6,1X,A,2X,G10.3,'   DISCONNECTED')"_f,
       .title = "(/,' STATISTICS FOR GENERAL-HEAD BOUNDARY FLOW',' RESIDUALS :')"_f,
       .sum = "(' NUMBER OF RUNS: ',I6,'  IN ',I6,' OBSERVATIONS',/,/,' SUM OF SQUARED WEIGHTED RESIDUALS',/,"
              "'   (GENERAL-HEAD BOUNDARY FLOWS ONLY)  ',G11.5)"_f},
      {.diagonal = "(/,' DATA FOR FLOWS REPRESENTED USING THE STREAMFLOW',' ROUTING PACKAGE',/,/,8X,"
                   "'OBSERVATION',6X,'MEAS.      CALC.',26X,'WEIGHTED',/,3X,'OBS#    NAME',10X,'FLOW',7X,'FLOW',"
                   "5X,'RESIDUAL',2X,'WEIGHT**.5',2X,'RESIDUAL',/)"_f,
       .full = "(/,' DATA FOR FLOWS REPRESENTED USING THE STREAMFLOW',' ROUTING PACKAGE',/,/,8X,"
               "'OBSERVATION      MEAS.      CALC.',14X,'WEIGHTED',/,3X,'OBS#    NAME',10X,'FLOW',7X,'FLOW',4X,"
               "'RESIDUAL',3X,'RESIDUAL',/)"_f,
       .row = "(1X,I6,1X,A,1X,5(1X,G10.3))"_f,
       .omitted = "(1X,I6,1X,A,2X,G10.3,'   DISCONNECTED')"_f,
       .title = "(/,' STATISTICS FOR STREAMFLOW ROUTING FLOW RESIDUALS :')"_f,
       .sum = "(' NUMBER OF RUNS: ',I6,'  IN ',I6,' OBSERVATIONS',/,/,"
              "' SUM OF SQUARED WEIGHTED RESIDUALS (STREAMFLOW',' ROUTING FLOWS ONLY)  ',G11.5)"_f},
      {.diagonal = "(/,' DATA FOR FLOW OBSERVATIONS AT BOUNDARIES REPRESENTED',' AS CONSTANT-HEAD',/,/,7X,"
                   "'OBSERVATION',6X,'MEAS.      CALC.',26X,'WEIGHTED',/,2X,'OBS#    NAME',10X,'FLOW',7X,'FLOW',"
                   "5X,'RESIDUAL',2X,'WEIGHT**.5',2X,'RESIDUAL',/)"_f,
       .full = "(/,' DATA FOR FLOW OBSERVATIONS AT BOUNDARIES REPRESENTED',' AS CONSTANT-HEAD',/,/,7X,"
               "'OBSERVATION      MEAS.      CALC.',14X,'WEIGHTED',/,2X,'OBS#    NAME',10X,'FLOW',7X,'FLOW',4X,"
               "'RESIDUAL',3X,'RESIDUAL',/)"_f,
       .row = "(1X,I5,1X,A,1X,5(1X,G10.3))"_f,
       .omitted = "(1X,I5,1X,A,2X,G10.3,'   DISCONNECTED')"_f,
       .title = "(/,' STATISTICS FOR CONSTANT-HEAD BOUNDARY FLOW',' RESIDUALS :')"_f,
       .sum = "(' NUMBER OF RUNS  :',I5,'  IN',I5,' OBSERVATIONS',/,/,' SUM OF SQUARED WEIGHTED RESIDUALS',/,"
              "'   (CONSTANT-HEAD BOUNDARY FLOWS ONLY)  ',G11.5)"_f},
      {.diagonal = "(/,' DATA FOR FLOWS REPRESENTED USING THE DRAIN RETURN PACKAGE',/,/,8X,'OBSERVATION',6X,"
                   "'MEAS.      CALC.',26X,'WEIGHTED',/,3X,'OBS#    NAME',10X,'FLOW',7X,'FLOW',5X,'RESIDUAL',2X,"
                   "'WEIGHT**.5',2X,'RESIDUAL',/)"_f,
       .full = "(/,' DATA FOR FLOWS REPRESENTED USING THE DRAIN RETURN PACKAGE',/,/,8X,"
               "'OBSERVATION      MEAS.      CALC.',14X,'WEIGHTED',/,3X,'OBS#    NAME',10X,'FLOW',7X,'FLOW',4X,"
               "'RESIDUAL',3X,'RESIDUAL',/)"_f,
       .row = "(1X,I6,1X,A,1X,5(1X,G10.3))"_f,
       .omitted = "(1X,I6,1X,A,2X,G10.3,'   DISCONNECTED')"_f,
       .title = "(/,' STATISTICS FOR DRT PACKAGE FLOW RESIDUALS :')"_f,
       .sum = "(' NUMBER OF RUNS: ',I6,'  IN ',I6,' OBSERVATIONS',/,/,"
              "' SUM OF SQUARED WEIGHTED RESIDUALS (DRT FLOWS ONLY)',2X,G11.5)"_f},
  };
  // The index isn't checked: a boundary without a set would read past the end of the table. A new
  // kind therefore needs its set at the position of its value. Here counting starts with 0 for
  // drains, whereas kindOf() gives them 1, because heads come first in the list of observations;
  // the result of kindOf() is no index for this table.
  return texts[static_cast<std::size_t>(boundary)];
}
