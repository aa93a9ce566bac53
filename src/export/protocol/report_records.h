/* The records that describe a report, its areas and its sections to export format modules. */
#pragma once

#include "grid_records.h"

struct ExportSectionOptionsRecord {
    EXPORT_RECORD_HEAD;
    int32_t shown;
    int32_t newPageBefore;
    int32_t newPageAfter;
    int32_t keepTogether;
    int32_t suppressIfBlank;
    int32_t resetPageNumberAfter;
    int32_t printAtBottomOfPage;
    int32_t shownWithoutDrillDown; /* if 0, the area is hidden until the user drills down to it */
    int32_t underlay;
    uint32_t backColour;
    ExportText shownFormula;
    ExportText newPageBeforeFormula;
    ExportText newPageAfterFormula;
    ExportText keepTogetherFormula;
    ExportText suppressIfBlankFormula;
    ExportText resetPageNumberAfterFormula;
    ExportText printAtBottomOfPageFormula;
    ExportText shownWithoutDrillDownFormula;
    ExportText underlayFormula;
    ExportText backColourFormula;
};

struct ExportSectionRecord {
    EXPORT_RECORD_HEAD;
    uint16_t height;
    const struct ExportSectionOptionsRecord* options;
    uint32_t objectCount;
    const struct ExportObjectRecord* const* objects;
    const struct ExportXmlTagRecord* tag;
};

enum ExportSortDirection { exportAscending, exportDescending, exportOriginalOrder, exportSpecifiedOrder };

struct ExportGroupRecord {
    EXPORT_RECORD_HEAD;
    uint16_t level; /* from 1 */
    const struct ExportDescriptorRecord* field;
    uint16_t condition;
    uint16_t direction;
    int32_t repeatHeader;
    int32_t keepTogether;
};

struct ExportDetailsRecord {
    EXPORT_RECORD_HEAD;
    uint16_t level; /* always 1 */
    uint32_t isMultiColumn;
    uint8_t unused[22];
    const struct ExportGridRecord* leadingGrid; /* only for modules that get lines and columns; may be null */
};

enum ExportAreaPairKind {
    exportReportPair,
    exportPagePair,
    exportGroupPair,
    exportDetailsPair,
    exportOtherPair
};

struct ExportAreaPairRecord {
    EXPORT_RECORD_HEAD;
    uint16_t kind;
    const struct ExportXmlTagRecord* tag;
};

enum ExportAreaCode {
    exportPageHeader = 0,
    exportReportHeader = 1,
    exportGroupHeader = 2,
    exportDetails = 3,
    exportGroupFooter = 4,
    exportFirstPageFooter = 5, /* only in lines and columns */
    exportReportFooter = 6,
    exportPageFooter = 7
};

struct ExportAreaRecord {
    EXPORT_RECORD_HEAD;
    uint16_t code;
    const void* kindRecord; /* a group record or a details record; null for other areas */
    const struct ExportSectionOptionsRecord* options;
    uint32_t sectionCount;
    const struct ExportSectionRecord* const* sections;
    const struct ExportAreaPairRecord* pair;
    const struct ExportXmlTagRecord* tag;
};

/* --- Lines and columns: the form in which modules of versions below 0x0500 get the areas. A module may
 * change a value format record and then use it to format a value. */

struct ExportNumberValueRecord {
    EXPORT_RECORD_HEAD;
    uint16_t alignment;
    int32_t suppressIfZero;
    uint16_t negativeType;
    int32_t thousandsSeparators;
    int32_t useLeadingZero;
    uint16_t decimalPlaces;
    uint16_t rounding;
    uint16_t currencySymbolType;
    uint8_t unused[4];
    int32_t useOneSymbolPerPage;
    int32_t symbolLeads;
    int32_t symbolIsInsideSign;
    char16_t thousandSymbol;
    char16_t decimalSymbol;
    ExportText currencySymbol;
    uint8_t unusedAtEnd[8];
};

struct ExportBooleanValueRecord {
    EXPORT_RECORD_HEAD;
    uint16_t alignment;
    uint16_t outputType;
};

struct ExportDateValueRecord {
    EXPORT_RECORD_HEAD;
    uint16_t alignment;
    uint16_t order;
    uint16_t dayType;
    uint16_t monthType;
    uint16_t yearType;
    ExportText firstSeparator;
    ExportText secondSeparator;
};

struct ExportStringValueRecord {
    EXPORT_RECORD_HEAD;
    uint16_t alignment;
    int32_t canGrow;
    uint16_t unused;
};

/* A field object or text object in a line. */
struct ExportFieldDescriptor {
    EXPORT_RECORD_HEAD;
    uint16_t shortLeft; /* the low 16 bits of `left` */
    uint16_t width;
    const struct ExportFontRecord* font;
    int32_t suppressIfDuplicated;
    int32_t suppressed; /* for all records */
    int32_t useSystemDefaults;
    void* valueFormat; /* one of the four records above, depending on the value's type (dates include times),
                          or null */
    const struct ExportDescriptorRecord* field;
    const struct ExportBorderRecord* border;
    int32_t left;
};

struct ExportLineRecord {
    EXPORT_RECORD_HEAD;
    uint16_t height;
    uint16_t pitch; /* the same as the height */
    uint8_t unused[6];
    uint32_t fieldCount;
    const struct ExportFieldDescriptor* const* fields;
    uint8_t unusedAtEnd[12];
};

enum ExportPictureKind { exportOlePicture, exportChartPicture, exportBlobPicture, exportMapPicture };

struct ExportObjectPositionRecord {
    EXPORT_RECORD_HEAD;
    uint16_t top;
    uint16_t left;
    uint16_t width;
    uint16_t height;
    uint16_t kind;
    const struct ExportEmptyRecord* kindRecord;
};

struct ExportLineAreaRecord {
    EXPORT_RECORD_HEAD;
    uint16_t code;
    const void* kindRecord;
    uint16_t height;
    const struct ExportSectionOptionsRecord* options;
    uint32_t lineCount;
    const struct ExportLineRecord* const* lines;
    uint32_t pictureCount;
    const struct ExportObjectPositionRecord* const* pictures;
};

/* --- The whole report */

struct ExportSortRecord {
    EXPORT_RECORD_HEAD;
    const struct ExportDescriptorRecord* field;
    uint16_t direction;
};

/* The layout of the details on a page, for labels and for reports with several columns. */
struct ExportDefinitionHeaderRecord {
    EXPORT_RECORD_HEAD;
    ExportText firstText;
    ExportText secondText;
    uint16_t detailWidth;
    uint16_t detailHeight;
    uint16_t horizontalGap;
    uint16_t verticalGap;
    uint16_t downThenAcross;
};

/* The areas are in pairs, each header before its footer: first the report's, then those of the page and of
 * the groups, then the details. Areas that are always suppressed are left out, unless their formulas set
 * variables or a host listens. */
struct ExportReportRecord {
    EXPORT_RECORD_HEAD;
    ExportText path;
    ExportText title; /* the name, if this is a subreport */
    ExportText comments;
    uint16_t documentValue; /* 3 tells modules of lines and columns that the report has a grid */
    ExportText printerName; /* this and the next three are null for subreports */
    ExportText printerDriver;
    ExportText printerPort;
    const void* pageSettings; /* a DEVMODEW */
    uint16_t topMargin;
    uint16_t leftMargin;
    uint16_t bottomMargin;
    uint16_t rightMargin;
    uint16_t lineAreaCount;
    uint16_t groupCount;
    const struct ExportLineAreaRecord* const* lineAreas;
    const struct ExportDescriptorRecord* recordSelection;
    const struct ExportDescriptorRecord* groupSelection;
    uint16_t recordSortCount;
    const struct ExportDescriptorRecord* const* recordSortFields;
    uint16_t groupSortCount;
    const struct ExportDescriptorRecord* const* groupSortFields;
    uint16_t areaCount;
    const struct ExportAreaRecord* const* areas;
    const struct ExportDefinitionHeaderRecord* definitionHeader;
    uint32_t documentVersion; /* major times 65536 plus minor */
    const struct ExportSortRecord* const* recordSorts;
    const struct ExportSortRecord* const* groupSorts;
    uint32_t hasXmlSettings; /* always 1 */
    int32_t xmlPlainNames;
    int32_t xmlSecondSetting;
    const struct ExportXmlTagRecord* tag;
    uint32_t hasMoreXmlSettings; /* always 1 */
    uint16_t xmlThirdSetting;
    ExportText xmlText;
    uint32_t locale;    /* always 1024, the user's locale */
    int32_t paperWidth; /* depends on the orientation */
    int32_t paperHeight;
};
