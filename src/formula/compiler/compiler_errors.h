// The errors that the compiler reports.
#pragma once

#include "formula/types.h"
#include "foundation/errors/error_number.h"

namespace varnock {

namespace compilerErrors {
inline constexpr ErrorNumber numberRequired{29185};
inline constexpr ErrorNumber currencyRequired{29186};
inline constexpr ErrorNumber booleanRequired{29187};
inline constexpr ErrorNumber dateRequired{29188};
// The numbers don't follow the type codes beyond date. String is six after number as a type, but
// its error 29189 is only four after 29185, and the error for time is 29244. An error can't be
// computed from a type, then.
inline constexpr ErrorNumber stringRequired{29189};
inline constexpr ErrorNumber numberArrayRequired{29194};
inline constexpr ErrorNumber booleanArrayRequired{29196};
inline constexpr ErrorNumber stringArrayRequired{29198};
inline constexpr ErrorNumber scalarRequired{29199};
inline constexpr ErrorNumber numberOrCurrencyRequired{29200};
inline constexpr ErrorNumber orderedValueRequired{29201};
inline constexpr ErrorNumber numberOrDateRequired{29202};
inline constexpr ErrorNumber stringOrArrayRequired{29203};
inline constexpr ErrorNumber numericArrayRequired{29204};
inline constexpr ErrorNumber numericFieldRequired{29206};
inline constexpr ErrorNumber fieldCannotBeSummarized{29207};
inline constexpr ErrorNumber fieldRequired{29208};
inline constexpr ErrorNumber noGroupField{29209};
inline constexpr ErrorNumber conditionNotAllowed{29210};
inline constexpr ErrorNumber conditionNoString{29211};
inline constexpr ErrorNumber conditionUnknown{29212};
inline constexpr ErrorNumber noSuchGroup{29213};
inline constexpr ErrorNumber summaryFailed{29214};
inline constexpr ErrorNumber specialVariableFailed{29215};
inline constexpr ErrorNumber tooManyArguments{29216};
inline constexpr ErrorNumber notEnoughArguments{29217};
inline constexpr ErrorNumber tooManyItems{29218};
// Reported for the result of a formula, but not of a custom function, whose result may be a range
// or an array.
inline constexpr ErrorNumber resultIsRange{29219};
// Separate from `resultNoBoolean`: this one comes from `compileSelection`, the other from
// `compileWithResultType` when a boolean is wanted.
inline constexpr ErrorNumber selectionNoBoolean{29220};
// `wrongTypeError` returns this if, for example, a number is wanted and the value is a
// `numberArray`. A `stringArray` in the same place isn't an array of the wanted type, so it gets
// `numberRequired`.
inline constexpr ErrorNumber subscriptRequired{29223};
inline constexpr ErrorNumber resultIsArray{29224};
// `run` returns this directly and not through `fail`, so it carries no position in the text.
inline constexpr ErrorNumber refersToItself{29226};
inline constexpr ErrorNumber errorInFormula{29227};
inline constexpr ErrorNumber blobField{29228};
inline constexpr ErrorNumber noPreviousOrNext{29229};
inline constexpr ErrorNumber variableRequired{29230};
inline constexpr ErrorNumber variableFailed{29231};
inline constexpr ErrorNumber redeclaredWithOtherType{29232};
inline constexpr ErrorNumber wrongTime{29233};
inline constexpr ErrorNumber fieldTooLate{29234};
inline constexpr ErrorNumber formulaTooLate{29235};
inline constexpr ErrorNumber functionTooLate{29236};
// Stands for a tree that fits none of the expected forms, such as a custom function without its
// definition node. It points to the parser or an earlier pass rather than to a mistake in the
// formula's text.
inline constexpr ErrorNumber badTree{29238};
inline constexpr ErrorNumber elseMissing{29239};
inline constexpr ErrorNumber attributeType{29242};
inline constexpr ErrorNumber groupNameFailed{29243};
inline constexpr ErrorNumber timeRequired{29244};
inline constexpr ErrorNumber dateTimeRequired{29245};
inline constexpr ErrorNumber dateTimeArrayRequired{29251};
// Also used when currency is wanted. The types are compared exactly, so a number in place of
// currency gives this error too.
inline constexpr ErrorNumber resultNoNumber{29253};
inline constexpr ErrorNumber resultNoBoolean{29254};
inline constexpr ErrorNumber resultNoString{29255};
inline constexpr ErrorNumber formattingOnly{29257};
inline constexpr ErrorNumber fieldFormattingOnly{29258};
inline constexpr ErrorNumber notFrom0To100{29259};
inline constexpr ErrorNumber notFrom1To100{29260};
inline constexpr ErrorNumber sharedVariableTooEarly{29261};
// Reported if the tree's type is `noValue` or `noValueArray`. Custom functions use
// `functionNotAssigned` instead, which also gets the function's name as its text.
inline constexpr ErrorNumber resultNotAssigned{29262};
inline constexpr ErrorNumber arrayRequired{29263};
inline constexpr ErrorNumber arrayVariableRequired{29264};
inline constexpr ErrorNumber noGridGroup{29265};
inline constexpr ErrorNumber notInCustomFunction{29266};
inline constexpr ErrorNumber noFieldsInCustomFunction{29267};
// `storeSignature` reports this at the default value of an optional parameter, not at the
// parameter itself.
inline constexpr ErrorNumber constantRequired{29268};
inline constexpr ErrorNumber functionNotAssigned{29269};
inline constexpr ErrorNumber errorInCustomFunction{29270};
inline constexpr ErrorNumber alertUnknown{29271};
inline constexpr ErrorNumber fieldNotConstant{29272};
inline constexpr ErrorNumber previousFieldNotConstant{29273};
inline constexpr ErrorNumber otherFormulaNotConstant{29274};
inline constexpr ErrorNumber otherFormulaFieldNotConstant{29275};
inline constexpr ErrorNumber alertVariablesLocal{29276};
inline constexpr ErrorNumber runningTotalUsesFormula{29277};
}  // namespace compilerErrors

// Returns the error that says which type is required, such as "A number is required here."
ErrorNumber requiredTypeError(FLType::Code type) noexcept;
// Like `requiredTypeError`, but if the value is an array of the wanted type, returns the error for a missing
// subscript.
ErrorNumber wrongTypeError(FLType::Code have, FLType::Code wanted) noexcept;

}  // namespace varnock
