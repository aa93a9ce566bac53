// The errors that running formulas raise.
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock::evaluationErrors {

inline constexpr ErrorNumber numericOverflow{29313};
inline constexpr ErrorNumber divisionByZero{29314};
inline constexpr ErrorNumber dateOutOfRange{29315};
inline constexpr ErrorNumber monthOutOfRange{29316};
inline constexpr ErrorNumber dayOutOfRange{29317};
inline constexpr ErrorNumber daysOutOfRange{29318};
inline constexpr ErrorNumber stringTooLong{29319};
inline constexpr ErrorNumber stringSubscript{29320};
inline constexpr ErrorNumber arraySubscript{29321};
inline constexpr ErrorNumber tooComplex{29322};
inline constexpr ErrorNumber decimalPlaces{29324};
inline constexpr ErrorNumber notNumeric{29325};
inline constexpr ErrorNumber numberWordsMissing{29326};
inline constexpr ErrorNumber numberWordsDamaged{29327};
inline constexpr ErrorNumber copiesOutOfRange{29328};
inline constexpr ErrorNumber libraryMessage{29329};
inline constexpr ErrorNumber badCode{29331};
inline constexpr ErrorNumber hourOutOfRange{29334};
inline constexpr ErrorNumber minuteOutOfRange{29335};
inline constexpr ErrorNumber secondOutOfRange{29336};
inline constexpr ErrorNumber numberFormat{29337};
inline constexpr ErrorNumber dateFormat{29338};
inline constexpr ErrorNumber timeFormat{29339};
inline constexpr ErrorNumber dateTimeFormat{29340};
inline constexpr ErrorNumber compareCondition{29341};
inline constexpr ErrorNumber stringLength{29342};
inline constexpr ErrorNumber startPosition{29343};
inline constexpr ErrorNumber byteOutOfRange{29345};
inline constexpr ErrorNumber noBusinessCalendar{29346};
inline constexpr ErrorNumber businessCalendarFailed{29347};
inline constexpr ErrorNumber outsideBusinessCalendar{29348};
inline constexpr ErrorNumber logArgument{29349};
inline constexpr ErrorNumber squareRootArgument{29350};
inline constexpr ErrorNumber noConvergence{29351};
inline constexpr ErrorNumber tooManyLoopPasses{29352};
inline constexpr ErrorNumber arraySize{29353};
inline constexpr ErrorNumber argumentOutOfRange{29354};
inline constexpr ErrorNumber argumentMessage{29355};
inline constexpr ErrorNumber argumentCombination{29356};
inline constexpr ErrorNumber needsBothSigns{29357};
inline constexpr ErrorNumber customFunctionFailed{29358};
inline constexpr ErrorNumber argumentNotEarlier{29359};
inline constexpr ErrorNumber argumentNotSmaller{29360};
inline constexpr ErrorNumber arraySizesDiffer{29361};
inline constexpr ErrorNumber numericMethodFailed{29362};
inline constexpr ErrorNumber formType{29363};
// The function has a result only while a field or its attributes are formatted.
inline constexpr ErrorNumber notFormatting{29257};

}  // namespace varnock::evaluationErrors
