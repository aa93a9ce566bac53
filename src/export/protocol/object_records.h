/* The records that describe fields, formats and objects to export format modules. They are plain C, for
 * authors of modules.
 *
 * Every record begins with its size in bytes, because later versions may add members at the end. All records,
 * with their texts and lists, belong to the system. Texts are UTF-16 and end with a zero. A member named
 * `...Formula` is the text of the condition formula for the option before it, or null if there is none.
 * Lengths are in twips. Colours are 0x00BBGGRR, or have all bits set for none. Flags are 0 for false. */
#pragma once

#include <stdint.h>
#ifndef __cplusplus
#include <uchar.h>
#endif

typedef const char16_t* ExportText;
/* The number of an object in the handle table of the platform library; 0 for none. */
typedef int32_t ExportHandle;

#define EXPORT_RECORD_HEAD \
    uint16_t size;         \
    uint32_t reserved

struct ExportObjectRecord;
struct ExportReportRecord;

struct ExportEmptyRecord {
    EXPORT_RECORD_HEAD;
};

/* --- Fields */

/* The types of values, with the type that a pointer to the value points to. Numbers and amounts are
 * multiplied by 100. Dates are day numbers (the Julian day minus one), times are seconds since midnight; -1
 * means a missing date or time. */
enum ExportValueType {
    exportInt8 = 0, /* also for values without a type, such as pictures */
    exportUInt8 = 1,
    exportInt16 = 2,
    exportUInt16 = 3,
    exportInt32 = 4,
    exportUInt32 = 5,
    exportNumber = 6,   /* double */
    exportCurrency = 7, /* double */
    exportBoolean = 8,  /* int16_t */
    exportDate = 9,     /* int32_t */
    exportString = 10,  /* the characters */
    exportMemo = 11,    /* the characters */
    exportTime = 12,    /* int32_t */
    exportDateTime = 13 /* two int32_t: date, time */
};

enum ExportDescriptorKind {
    exportDatabaseField = 0, /* also running totals and others without their own kind */
    exportFormulaField = 1,
    exportSummaryField = 2,
    exportTextPiece = 3,
    exportSpecialVariable = 4,
    exportGroupNameField = 5,
    exportParameterField = 6
};

struct ExportDescriptorRecord {
    EXPORT_RECORD_HEAD;
    ExportText name; /* as in formulas, such as "{Orders.Amount}" */
    uint16_t kind;
    const void* kindRecord; /* a record below, an empty record for parameters, otherwise null */
    uint16_t valueType;
    uint16_t shortLength; /* at most 65535 */
    uint32_t length;
};

struct ExportFormulaRecord {
    EXPORT_RECORD_HEAD;
    ExportText text;
    uint16_t isConstant; /* whether it is evaluated before records are read */
};

struct ExportSummaryRecord {
    EXPORT_RECORD_HEAD;
    /* 0 sum, 1 average, 2 maximum, 3 minimum, 4 count, 5 sample variance, 6 sample standard deviation; from 7
     * on as in the automation interfaces. */
    uint16_t operation;
    const struct ExportDescriptorRecord* field;
};

struct ExportSpecialVariableRecord {
    EXPORT_RECORD_HEAD;
    /* 0 page number, 1 record number, 2 group number, 3 and 4 print date and time, 5 and 6 data date and
     * time, 7 total page count, 8 and 9 modification date and time; from 10 on as in the automation
     * interfaces. */
    uint16_t variable;
};

struct ExportGroupNameRecord {
    EXPORT_RECORD_HEAD;
    uint32_t group;
};

/* A text with fields in it. The length in its descriptor doesn't include the fields. */
struct ExportTextPieceRecord {
    EXPORT_RECORD_HEAD;
    ExportText text;
    uint32_t fieldCount;
    const struct ExportDescriptorRecord* const* fields;
};

/* --- Formats of values. The numbers of their options are those of the automation interfaces. */

struct ExportCommonFormatRecord {
    EXPORT_RECORD_HEAD;
    int32_t suppressIfDuplicated;
    ExportText suppressIfDuplicatedFormula;
    int32_t useSystemDefaults;
};

struct ExportNumberFormatRecord {
    EXPORT_RECORD_HEAD;
    int32_t suppressIfZero;
    ExportText suppressIfZeroFormula;
    uint16_t negativeType;
    ExportText negativeTypeFormula;
    int32_t thousandsSeparators;
    ExportText thousandsSeparatorsFormula;
    int32_t useLeadingZero;
    ExportText useLeadingZeroFormula;
    uint16_t decimalPlaces;
    ExportText decimalPlacesFormula;
    uint16_t rounding; /* 1 to 12: from five decimals to millions; 13 to 17: from six to ten decimals */
    ExportText roundingFormula;
    uint16_t currencySymbolType;
    ExportText currencySymbolTypeFormula;
    int32_t useOneSymbolPerPage;
    ExportText useOneSymbolPerPageFormula;
    uint16_t currencyPosition;
    ExportText currencyPositionFormula;
    ExportText thousandSymbol;
    ExportText thousandSymbolFormula;
    ExportText decimalSymbol;
    ExportText decimalSymbolFormula;
    ExportText currencySymbol;
    ExportText currencySymbolFormula;
    int32_t allowFieldClipping;
    ExportText allowFieldClippingFormula;
    int32_t displayReverseSign;
    ExportText displayReverseSignFormula;
    ExportText zeroValueString;
};

struct ExportBooleanFormatRecord {
    EXPORT_RECORD_HEAD;
    uint16_t outputType;
    ExportText outputTypeFormula;
};

struct ExportDateFormatRecord {
    EXPORT_RECORD_HEAD;
    uint16_t systemDefaultType;
    ExportText systemDefaultTypeFormula;
    uint16_t order;
    ExportText orderFormula;
    uint16_t yearType;
    ExportText yearTypeFormula;
    uint16_t monthType;
    ExportText monthTypeFormula;
    uint16_t dayType;
    ExportText dayTypeFormula;
    uint16_t leadingDayType;
    ExportText leadingDayTypeFormula;
    ExportText firstSeparator;
    ExportText firstSeparatorFormula;
    ExportText secondSeparator;
    ExportText secondSeparatorFormula;
    ExportText leadingDaySeparator;
    ExportText leadingDaySeparatorFormula;
    uint8_t unused[16];
};

struct ExportTimeFormatRecord {
    EXPORT_RECORD_HEAD;
    uint16_t timeBase;
    ExportText timeBaseFormula;
    uint16_t amPmType;
    ExportText amPmTypeFormula;
    uint16_t hourType;
    ExportText hourTypeFormula;
    uint16_t minuteType;
    ExportText minuteTypeFormula;
    uint16_t secondType;
    ExportText secondTypeFormula;
    ExportText amString;
    ExportText amStringFormula;
    ExportText pmString;
    ExportText pmStringFormula;
    ExportText hourMinuteSeparator;
    ExportText hourMinuteSeparatorFormula;
    ExportText minuteSecondSeparator;
    ExportText minuteSecondSeparatorFormula;
};

struct ExportDateTimeFormatRecord {
    EXPORT_RECORD_HEAD;
    uint16_t order;
    ExportText orderFormula;
    ExportText separator;
    ExportText separatorFormula;
};

struct ExportStringFormatRecord {
    EXPORT_RECORD_HEAD;
    int32_t wordWrap;
    ExportText wordWrapFormula;
    int16_t firstLineIndent;
    ExportText firstLineIndentFormula;
    int16_t leftIndent;
    ExportText leftIndentFormula;
    int16_t rightIndent;
    ExportText rightIndentFormula;
    uint16_t maxNumberOfLines;
    ExportText maxNumberOfLinesFormula;
    uint16_t textFormat; /* 0 plain, 1 RTF, 2 HTML */
    ExportText textFormatFormula;
};

/* The common record and the one for the value's type. A module may change them and then use them to format a
 * value. */
struct ExportRecordBlock {
    EXPORT_RECORD_HEAD;
    struct ExportCommonFormatRecord* common;
    struct ExportNumberFormatRecord* number;
    struct ExportBooleanFormatRecord* boolean;
    struct ExportDateFormatRecord* date;
    struct ExportTimeFormatRecord* time;
    struct ExportDateTimeFormatRecord* dateTime;
    struct ExportStringFormatRecord* string;
};

/* --- Appearance */

struct ExportLogicalFont {
    int32_t height;
    int32_t width;
    int32_t escapement;
    int32_t orientation;
    int32_t weight;
    uint8_t italic;
    uint8_t underline;
    uint8_t strikeOut;
    uint8_t charSet;
    uint8_t outPrecision;
    uint8_t clipPrecision;
    uint8_t quality;
    uint8_t pitchAndFamily;
    char16_t faceName[32];
};

struct ExportFontRecord {
    EXPORT_RECORD_HEAD;
    struct ExportLogicalFont font;
    ExportHandle fontHandle; /* the system closes it */
    uint32_t colour;
    ExportText colourFormula;
    int32_t sizeInTwips;
};

enum ExportAlignment {
    exportAlignDefault,
    exportAlignLeft,
    exportAlignCentre,
    exportAlignRight,
    exportAlignJustified
};

struct ExportObjectFormatRecord {
    EXPORT_RECORD_HEAD;
    int32_t shown;
    ExportText shownFormula; /* empty if the host program may decide, for sections as well */
    uint16_t alignment;
    ExportText alignmentFormula;
    uint16_t verticalAlignment; /* always 6: top */
    ExportText verticalAlignmentFormula;
    int32_t keepTogether;
    ExportText keepTogetherFormula;
    int32_t openAtPageBreak;
    ExportText openAtPageBreakFormula;
    int32_t canGrow;
    ExportText canGrowFormula;
    ExportText toolTip; /* this and the next two texts are null if they are empty */
    ExportText toolTipFormula;
    ExportText hyperlink;
    ExportText hyperlinkFormula;
    uint16_t rotation; /* degrees */
    ExportText rotationFormula;
    ExportText displayString; /* for a record, may be an empty text if a formula has computed it */
    ExportText displayStringFormula;
};

enum ExportLineStyle { exportNoLine, exportSingleLine, exportDoubleLine, exportDashedLine, exportDottedLine };

struct ExportBorderRecord {
    EXPORT_RECORD_HEAD;
    uint16_t top;
    uint16_t left;
    uint16_t right;
    uint16_t bottom;
    int32_t tightHorizontal;
    int32_t tightVertical; /* always 0 */
    int32_t dropShadow;
    uint32_t borderColour;
    uint32_t backColour;
    ExportText topFormula;
    ExportText leftFormula;
    ExportText rightFormula;
    ExportText bottomFormula;
    ExportText tightHorizontalFormula;
    ExportText tightVerticalFormula;
    ExportText dropShadowFormula;
    ExportText borderColourFormula;
    ExportText backColourFormula;
};

/* --- Tags, only for the module "x7fxml" */

struct ExportXmlAttributeRecord {
    EXPORT_RECORD_HEAD;
    const struct ExportObjectRecord* fieldObject; /* the object that supplies the value, or null */
    ExportText name;
    ExportText value;
    ExportText thirdText;
    uint16_t isFromField;
    uint16_t type;
};

struct ExportXmlTagRecord {
    EXPORT_RECORD_HEAD;
    uint16_t flag;
    ExportText name;
    uint16_t attributeCount;
    const struct ExportXmlAttributeRecord* const* attributes;
};

/* --- Objects */

/* A field object, or a field in a text. */
struct ExportFieldValueRecord {
    EXPORT_RECORD_HEAD;
    const struct ExportFontRecord* font;
    const struct ExportRecordBlock* formats;
    const struct ExportDescriptorRecord* field;
};

struct ExportTextRunRecord {
    EXPORT_RECORD_HEAD;
    const struct ExportFontRecord* font;
    ExportText text;
};

struct ExportTextElementRecord {
    EXPORT_RECORD_HEAD;
    uint16_t isField;
    const void* element; /* a field value record or a text run record */
};

struct ExportTabStopRecord {
    EXPORT_RECORD_HEAD;
    uint16_t position;
    uint16_t alignment;
};

/* The text of each paragraph except the last ends with a line feed. */
struct ExportParagraphRecord {
    EXPORT_RECORD_HEAD;
    uint16_t alignment;
    uint16_t firstLineIndent;
    uint16_t leftIndent;
    uint16_t rightIndent;
    uint32_t elementCount;
    const struct ExportTextElementRecord* const* elements;
    uint32_t tabStopCount;
    const struct ExportTabStopRecord* const* tabStops;
};

struct ExportTextRecord {
    EXPORT_RECORD_HEAD;
    uint32_t paragraphCount;
    const struct ExportParagraphRecord* const* paragraphs;
    int32_t suppressIfDuplicated;
    int32_t suppressBlankFieldLines;
};

struct ExportSectionPointRecord {
    EXPORT_RECORD_HEAD;
    uint16_t section; /* the index in the report's list of sections; all bits are set if it isn't there */
    uint16_t x;
    uint16_t y;
};

/* A line or box. It may start and end in different sections. */
struct ExportDrawingRecord {
    EXPORT_RECORD_HEAD;
    const struct ExportSectionPointRecord* start;
    const struct ExportSectionPointRecord* end;
    const struct ExportEmptyRecord* more;
};

struct ExportSubreportRecord {
    EXPORT_RECORD_HEAD;
    const struct ExportReportRecord* report; /* null if it is shown on demand */
    uint16_t isOnDemand;
    const struct ExportFontRecord* font; /* the font of the caption, if it is shown on demand */
};

/* The kinds of objects, with the type of their kind record. It is an empty record where no type is named. */
enum ExportObjectKind {
    exportFieldObject = 0, /* ExportFieldValueRecord */
    exportBlobObject = 1,
    exportTextObject = 2, /* ExportTextRecord */
    exportLineObject = 3, /* ExportDrawingRecord */
    exportBoxObject = 4,  /* ExportDrawingRecord */
    exportOleObject = 5,
    exportSubreportObject = 6, /* ExportSubreportRecord */
    exportGridObject = 7,      /* ExportGridRecord */
    exportChartObject = 8,
    exportMapObject = 9,
    exportGridHeadingObject = 10 /* ExportGridHeadingRecord */
};

struct ExportObjectRecord {
    EXPORT_RECORD_HEAD;
    uint16_t shortTop; /* the low 16 bits of the last four members */
    uint16_t shortLeft;
    uint16_t shortWidth;
    uint16_t shortHeight;
    const struct ExportObjectFormatRecord* format;
    const struct ExportBorderRecord* border;
    uint16_t kind;
    const void* kindRecord;
    const struct ExportXmlTagRecord* tag;
    ExportText name;
    int32_t top;
    int32_t left;
    int32_t width;
    int32_t height;
};
