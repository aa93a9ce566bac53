// Errors that name the failed step of record processing. Most have no message: the error that caused them
// tells what happened.
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock::sourceErrors {

inline constexpr ErrorNumber fetchingRecord{29697};
inline constexpr ErrorNumber formulaVariables{29699};
inline constexpr ErrorNumber readingRecord{29701};
inline constexpr ErrorNumber compiling{29706};
inline constexpr ErrorNumber firstPass{29717};
inline constexpr ErrorNumber backgroundProcessing{29718};
inline constexpr ErrorNumber recordLoop{29719};
inline constexpr ErrorNumber finishingTotals{29720};
inline constexpr ErrorNumber separatePass{29721};
inline constexpr ErrorNumber sorting{29722};
inline constexpr ErrorNumber totalling{29727};
inline constexpr ErrorNumber cannotOpenDatabase{29729};
inline constexpr ErrorNumber constantFormulas{29735};
inline constexpr ErrorNumber readTimeFormulas{29736};
inline constexpr ErrorNumber recordSelection{29738};
inline constexpr ErrorNumber groupSelection{29739};
inline constexpr ErrorNumber beginningToRead{29741};
inline constexpr ErrorNumber constantRecord{29743};
inline constexpr ErrorNumber checkingGroups{29745};
inline constexpr ErrorNumber makingTotaller{29747};
inline constexpr ErrorNumber savedData{29748};
inline constexpr ErrorNumber savedDrillDown{29749};
inline constexpr ErrorNumber creatingSource{29836};
inline constexpr ErrorNumber noSuchLevel{30347};
inline constexpr ErrorNumber searchNeedsOtherRecords{31443};
inline constexpr ErrorNumber viewIsElsewhere{31444};
inline constexpr ErrorNumber noRecordsToDrillInto{31635};
inline constexpr ErrorNumber groupTree{31636};
inline constexpr ErrorNumber groupObjects{31638};
inline constexpr ErrorNumber subreportSource{31639};
inline constexpr ErrorNumber subreportData{31640};
inline constexpr ErrorNumber findingGroup{31641};
inline constexpr ErrorNumber processingLimit{31822};

}  // namespace varnock::sourceErrors
