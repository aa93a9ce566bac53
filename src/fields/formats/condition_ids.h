// The ids of the format options that a formula can set separately for each record.
#pragma once

#include "platform/base/types.h"

namespace varnock {

enum class ConditionId : LONG {
    none = 0,
    suppressIfDuplicated = 1,
    suppressIfZero = 2,
    negativeType = 3,
    thousandsSeparators = 4,
    useLeadingZero = 5,
    decimalPlaces = 6,
    roundingType = 7,
    currencySymbolType = 8,
    useOneSymbolPerPage = 9,
    currencyPosition = 10,
    thousandSymbol = 11,
    decimalSymbol = 12,
    currencySymbol = 13,
    allowFieldClipping = 14,
    booleanOutputType = 15,
    dateWindowsDefaultType = 16,
    dateOrder = 17,
    yearType = 18,
    monthType = 19,
    dayType = 20,
    dateFirstSeparator = 21,
    dateSecondSeparator = 22,
    dayOfWeekType = 23,
    dayOfWeekSeparator = 24,
    timeBase = 25,
    amPmType = 26,
    hourType = 27,
    minuteType = 28,
    secondType = 29,
    hourMinuteSeparator = 30,
    minuteSecondSeparator = 31,
    amString = 32,
    pmString = 33,
    dateTimeOrder = 34,
    dateTimeSeparator = 35,
    wordWrap = 36,
    firstLineIndent = 37,
    leftIndent = 38,
    rightIndent = 39,
    maxLines = 40,
    leftLineStyle = 41,
    rightLineStyle = 42,
    topLineStyle = 43,
    bottomLineStyle = 44,
    tightHorizontal = 45,
    tightVertical = 46,
    dropShadow = 47,
    borderColour = 48,
    backgroundColour = 49,
    lineWidth = 50,
    fillStyle = 51,
    objectVisibility = 52,
    horAlignment = 53,
    verAlignment = 54,
    keepObjectTogether = 55,
    splitAdornment = 56,
    expand = 57,
    toolTipText = 58,
    sectionVisibility = 59,
    showArea = 60,
    newPageBefore = 61,
    newPageAfter = 62,
    keepAreaOrSectionTogether = 63,
    suppressBlankSection = 64,
    resetPageNumberAfter = 65,
    printAtBottomOfPage = 66,
    underlaySection = 67,
    sectionBackgroundColour = 68,
    fontColour = 69,
    onDemandSubreport = 70,
    eraType = 71,
    calendarType = 72,
    datePrefixSeparator = 73,
    dateSuffixSeparator = 74,
    dayOfWeekPosition = 75,
    hyperlinkText = 76,
    textInterpretation = 77,
    dayOfWeekEnclosure = 78,
    displayReverseSign = 79,
    rotation = 80,
    fontSize = 81,
    fontStrikeOut = 82,
    fontUnderline = 83,
    fontStyle = 84,
    fontName = 85,
    subreportTabText = 86,
    cssClassText = 87,
    chartColour = 88,
    displayString = 89,
    // Despite its name, the horizontal offset of an area or section. Its formula is saved with the other
    // options, but files and hosts have no id for it.
    areaNumber = 0x7FFF
};

// The kinds of option sets that have formulas. Each accepts only formulas for its own options.
enum class FormatRecordKind : BYTE {
    none,
    sectionOptions,
    borderOptions,
    fontColour,
    reportObject,
    subreportObject,
    commonField,
    string,
    number,
    boolean,
    date,
    time,
    dateTime
};

struct ConditionDescription {
    const char16_t* name;     // of the formula
    WORD displayName;         // id in the string table
    FormatRecordKind record;  // the option set whose `setConditionFormula` accepts the formula
    BYTE attributeCode;       // what the formula computes, which determines its type
};

// Returns a description without a name if `id` is unknown.
const ConditionDescription& describeCondition(ConditionId id) noexcept;

}  // namespace varnock
