/* The functions that export modules offer, and those that the system offers them. This header is for the
 * authors of modules; it is plain C, so that modules of any origin fit.
 *
 * A format module ("x7f*.so") turns a report into files, a destination module ("x7d*.so") delivers them. One
 * export calls InitExportFormat, InitExportDestination, StartJob, the entry points for records or pages,
 * EndJob, ExportToDestination, TermExportDestination and TermExportFormat. After a failure only the last two
 * are sure to come. A module that offers "IsThreadSafe", "InitPerThread" and "UninitPerThread" is called on
 * the host's threads, any other on one thread of the system. */
#pragma once

#include "option_blocks.h"
#include "report_records.h"

#define EXPORT_ENTRY __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

typedef int32_t ExportStatus;
enum {
    exportMessage = -1, /* GetErrorText tells */
    exportDone = 0,
    exportNotImplemented = 1,
    exportOutOfMemory = 2, /* from a service also: the answer can't be worked out */
    exportDiskFull = 3,
    exportInvalid = 5,
    exportCancelled = 6,
    exportFailed = 7
};

/* --- What a module offers */

/* What the format wants to be fed with; told by modules of version 0x0800 and above. */
enum ExportKind {
    exportKindDefinition = 0,
    exportKindRecords = 1,
    exportKindPages = 2,
    exportKindReportFile = 3,
    exportKindRecordsWithLayout = 9,
    exportKindPagesInBlocks = 10
};

struct ExportFormat {
    uint16_t size;
    ExportText name;
    uint32_t index;
    uint16_t columnOrder; /* the fields of a line are wanted from left to right */
    uint16_t unused;
    uint16_t kind;
};

struct ExportDestination {
    uint16_t size;
    ExportText name;
    uint32_t index;
};

struct ExportFormatList {
    uint16_t size;
    uint16_t count;
    const struct ExportFormat* const* entries;
};

struct ExportDestinationList {
    uint16_t size;
    uint16_t count;
    const struct ExportDestination* const* entries;
};

/* --- The files of a job */

struct ExportFileEntry {
    uint16_t size;
    uint32_t isWrittenByModule; /* under its name; all others go through `write` */
    ExportText fileName;
    ExportText formatName;
    ExportText description;
    ExportText contentType;
    ExportText extension;
};

enum ExportPageOption {
    exportPagesWithValues = 0x01, /* this and the next count above version 0x0800 */
    exportPagesWithStyleNames = 0x02,
    exportPagesWithLines = 0x08, /* wrapped strings keep their lines */
    exportPagesWithUncountedStrings = 0x20,
    exportPagesWithoutData = 0x10000,   /* the module has each page printed, and gets no page data */
    exportPagesWithTextsOnly = 0x20000, /* without pictures, names and the groups of sections */
    exportPagesWithEmptyCells = 0x40000 /* of what shows nothing in this record alone; fields are whole */
};
enum ExportImageOption { exportImagesSecondSetting = 0x100 };

/* What a format module tells of a job; it lasts until TermExportFormat. */
struct ExportFormatJobInfo {
    uint16_t size;
    uint16_t fileCount;
    const struct ExportFileEntry* const* files;
    uint32_t pageOptions;
    uint16_t imageOptions;
};

struct ExportOutputEntry {
    uint16_t size;
    uint32_t isWrittenByModule;
    ExportText fileName;
    ExportText formatName;
    ExportText description;
    ExportText contentType;
    ExportText temporaryFolder;
    ExportText fileMask;
    ExportText extension;
};

/* What a destination module learns of a job. */
struct ExportOutputDescription {
    uint16_t size;
    uint32_t formatIndex;
    void* formatJob;
    uint16_t entryCount;
    const struct ExportOutputEntry* const* entries;
    ExportText reportPath;
    ExportText title;
    ExportText comments;
    uint32_t isComplete; /* always 1 */
};

enum ExportSeekOrigin { exportFromStart, exportFromPosition, exportFromEnd };

typedef ExportStatus ExportStreamEntry(void* job, uint32_t unused);
typedef ExportStatus ExportWriteEntry(void* context, uint16_t file, uint32_t count, uint32_t* written,
                                      const void* bytes);
typedef ExportStatus ExportSeekEntry(void* context, uint16_t file, uint16_t origin, int64_t offset,
                                     uint64_t* position);

/* What a destination module tells of a job, if anything. With `openStream` it takes the files as streams, and
 * that entry and one of the next two are called once for each file. Without, a file is written under the name
 * that stands here at its place, or else as a temporary file. */
struct ExportDestinationJobInfo {
    uint16_t size;
    uint16_t fileNameCount;
    const ExportText* fileNames;
    ExportStreamEntry* openStream;
    ExportStreamEntry* closeStream;
    ExportStreamEntry* abortStream;
    ExportWriteEntry* write;
    ExportSeekEntry* seek;
};

/* The finished files. The entries are there when the system named a file, and all answer "not implemented".
 */
struct ExportHandOver {
    uint16_t size;
    uint16_t fileCount;
    const ExportText* paths; /* null for a stream */
    void* context;
    ExportStatus (*openData)(void* context, uint32_t file);
    ExportStatus (*closeData)(void* context, uint32_t file);
    ExportStatus (*abortData)(void* context, uint32_t file);
    ExportStatus (*readData)(void* context, uint16_t file, uint32_t count, uint32_t* done, void* bytes);
    ExportSeekEntry* seekData;
};

/* --- What a format module may ask between StartJob and EndJob */

/* A value as it is shown. Fixed symbols stand at the edges of the field, floating ones beside the text. Each
 * `...Room` is all that a value of this format may show there, so that numbers can line up. */
struct ExportFormattedValue {
    uint16_t size;
    ExportText leadingFixedRoom;
    ExportText leadingFixed;
    int32_t leadingSignIsInside;
    ExportText leadingFill; /* always empty */
    ExportText leadingFloatingRoom;
    ExportText leadingFloating;
    ExportText text;
    uint16_t alignment;
    ExportText trailingFloatingRoom;
    ExportText trailingFloating;
    ExportText trailingFill; /* always empty */
    ExportText trailingFixedRoom;
    ExportText trailingFixed;
    int32_t trailingSignIsInside;
};

/* For ProcessRecordEx the counts say how many group headers come before the record and how many footers
 * behind it, the innermost groups being meant. */
struct ExportRecordPosition {
    uint16_t size;
    uint32_t recordNumber; /* from 1; 0 where there are no details */
    uint16_t headerCount;
    uint16_t footerCount;
    uint32_t isLast;
};

struct ExportGroupPath {
    uint16_t count;
    uint32_t numbers[25];
};

/* What a service hands out lasts until that service is called again. Pictures are the exception: the module
 * closes their handles. Where `record` has no type, any record of the object, field or section will do that
 * the system gave. `shown` is 0 for a value that its format suppresses, and a null value has no pointer. Page
 * exports get the services for files, grids, texts, names of subreports, the position, and `printPage`. */
struct ExportCallbacks {
    uint16_t size;
    void* context;
    ExportHandle measuringContext; /* a device context like that of the report's printer */

    /* With `check` the print-time formulas of the sections are evaluated. Those of an area's later
     * sections wait until the module first asks about them: ask in the order of the sections. */
    ExportStatus (*pushSections)(void* context, const struct ExportLineAreaRecord* area, int32_t check);
    ExportStatus (*popSections)(void* context);
    ExportStatus (*checkSections)(void* context);
    ExportStatus (*getObjectText)(void* context, const struct ExportFieldDescriptor* object,
                                  const struct ExportFormattedValue** text, int32_t* shown);
    ExportStatus (*getObjectValue)(void* context, const struct ExportFieldDescriptor* object,
                                   const void** value, int32_t* shown);
    /* With `applyFormat` the value format record counts as the module has changed it. */
    ExportStatus (*formatObjectValue)(void* context, const struct ExportFieldDescriptor* object,
                                      int32_t applyFormat, int32_t unused, const void* value,
                                      const struct ExportFormattedValue** text);
    ExportStatus (*getGridRecord)(void* context, const struct ExportGridRecord** grid);
    ExportWriteEntry* write;
    ExportSeekEntry* seek;
    /* A memory block with a packed bitmap or with a blob's own bytes; for a chart, and a picture without
     * a bitmap, an enhanced metafile. None where there is nothing to show. */
    ExportStatus (*getObjectPicture)(void* context, const void* record, ExportHandle* picture);
    ExportStatus (*pushSection)(void* context, const struct ExportSectionRecord* section, int32_t check);
    ExportStatus (*getElementText)(void* context, const struct ExportFieldValueRecord* field,
                                   const struct ExportFormattedValue** text, int32_t* shown);
    ExportStatus (*getElementValue)(void* context, const struct ExportFieldValueRecord* field,
                                    const void** value, int32_t* shown);
    ExportStatus (*formatElementValue)(void* context, const struct ExportFieldValueRecord* field,
                                       int32_t applyFormat, int32_t unused, const void* value,
                                       const struct ExportFormattedValue** text);
    /* Null for a grid without values. */
    ExportStatus (*getGridCells)(void* context, const struct ExportGridRecord* grid,
                                 const struct ExportGridCellTable** cells);
    ExportStatus (*getBlobPicture)(void* context, const void* record, ExportHandle* picture);

    /* Options as their condition formulas make them at the present record. */
    ExportStatus (*getFontRecord)(void* context, const void* record, const struct ExportFontRecord** font);
    ExportStatus (*getBorderRecord)(void* context, const void* record,
                                    const struct ExportBorderRecord** border);
    ExportStatus (*getFormatRecord)(void* context, const void* record, int32_t unused,
                                    const struct ExportRecordBlock** formats);
    ExportStatus (*getObjectFormatRecord)(void* context, const void* record,
                                          const struct ExportObjectFormatRecord** format);
    ExportStatus (*getSectionRecord)(void* context, const void* record,
                                     const struct ExportSectionOptionsRecord** options);

    /* Calls StartJob, ProcessRecord and EndJob with `job` for the subreport's records. */
    ExportStatus (*exportSubreport)(void* context, const struct ExportSubreportRecord* subreport, void* job);
    /* Here the counts are the levels of the outermost groups that begin and end with the record. */
    ExportStatus (*getRecordPosition)(void* context, struct ExportRecordPosition* position);
    ExportStatus (*getGroupPath)(void* context, uint16_t level, struct ExportGroupPath* path);

    /* Options as they are at another record. */
    ExportStatus (*getFontRecordAt)(void* context, const void* record, const struct ExportFontRecord** font,
                                    uint32_t recordNumber);
    ExportStatus (*getBorderRecordAt)(void* context, const void* record,
                                      const struct ExportBorderRecord** border, uint32_t recordNumber);
    ExportStatus (*getFormatRecordAt)(void* context, const void* record, int32_t unused,
                                      const struct ExportRecordBlock** formats, uint32_t recordNumber);
    ExportStatus (*getObjectFormatRecordAt)(void* context, const void* record,
                                            const struct ExportObjectFormatRecord** format,
                                            uint32_t recordNumber);

    ExportStatus (*getTextLayout)(void* context, const struct ExportFieldValueRecord* field,
                                  const struct ExportTextRecord** text, int32_t* shown);
    ExportStatus (*getTextObjectLayout)(void* context, const struct ExportTextRecord* object,
                                        const struct ExportTextRecord** text);
    ExportStatus (*getSubreportName)(void* context, const void* record, ExportText* name);
    ExportStatus (*getGridCellsWithLabels)(void* context, const struct ExportGridRecord* grid,
                                           const struct ExportGridCellTable** cells);
    /* Prints the present page on a device context whose print job is started; a wide page takes several
     * sheets. */
    ExportStatus (*printPage)(void* context, ExportHandle deviceContext);
};

/* --- Entry points of format modules. Versions: 0x0100 and 0x0452 take lines and columns; 0x0500, 0x0800,
 * 0x0801 and 0x0806 take areas. */

EXPORT_ENTRY ExportStatus OXFInitializeW(uint32_t systemVersion);
EXPORT_ENTRY ExportStatus OXFTerminateW(void);
EXPORT_ENTRY uint16_t OXFGetVersionW(void);
EXPORT_ENTRY const struct ExportFormatList* OXFGetExportFormatsW(void);
/* The options are a block of option_blocks.h, one that the module has encoded, or null. */
EXPORT_ENTRY ExportStatus OXFInitExportFormatW(ExportHandle parentWindow,
                                               const struct ExportReportRecord* report, uint32_t index,
                                               const void* options, void** job,
                                               const struct ExportFormatJobInfo** info);
EXPORT_ENTRY ExportStatus OXFTermExportFormatW(void* job, int32_t failed);
/* The job's options as bytes that can be copied, and as a block. FreeFormatOptions frees the block; the bytes
 * last as long as the job, unless CallerFreesEncodedOptions is there and answers 0: then it frees them too.
 */
EXPORT_ENTRY ExportStatus OXFEncodeFormatOptionsW(void* job, void** bytes, uint16_t* length);
EXPORT_ENTRY ExportStatus OXFDecodeFormatOptionsW(void* job, void** options);
EXPORT_ENTRY ExportStatus OXFFreeFormatOptionsW(uint32_t index, void* options);
EXPORT_ENTRY ExportStatus OXFStartJobW(void* job, const struct ExportCallbacks* callbacks);
EXPORT_ENTRY ExportStatus OXFEndJobW(void* job);
EXPORT_ENTRY ExportStatus OXFProcessRecordW(void* job, uint16_t footerCount, int32_t isLast);
/* The page that the module is writing, for fields that show it. */
EXPORT_ENTRY uint32_t OXFGetPageNW(void* job);
/* Without a job: why InitExportFormat failed on this thread. */
EXPORT_ENTRY ExportText OXFGetErrorTextW(void* job);

/* These may be left out. */
EXPORT_ENTRY ExportStatus OXFA2WFormatOptions(const void* options, void** converted);
EXPORT_ENTRY ExportStatus OXFW2AFormatOptions(const void* options, void** converted);
EXPORT_ENTRY ExportStatus OXFProcessRecordExW(void* job, const struct ExportRecordPosition* position);
/* Without ranges the module is asked page by page. A last page of 0 is the report's last. */
EXPORT_ENTRY ExportStatus OXFPageNeededW(void* job, uint32_t page, int32_t* needed);
EXPORT_ENTRY uint16_t OXFGetNPageRangesW(void* job);
EXPORT_ENTRY ExportStatus OXFGetNthPageRangeW(void* job, uint16_t range, uint32_t* first, uint32_t* last);
EXPORT_ENTRY ExportStatus OXFProcessPageW(void* job, uint32_t page, int32_t isLast, ExportText dataFile);
/* The memory is the system's: the handle of a block for exportKindPagesInBlocks, else an address. */
EXPORT_ENTRY ExportStatus OXFProcessMemPageW(void* job, uint32_t page, int32_t isLast, uintptr_t memory,
                                             uint32_t size);
EXPORT_ENTRY int32_t OXFCallerFreesEncodedOptionsW(void);

/* --- Entry points of destination modules, versions 0x0100 and 0x0500. A narrow module has the same without
 * the last "W", and both converters; every text that it gets or gives is in the narrow code page. */

EXPORT_ENTRY ExportStatus OXDInitializeW(uint32_t systemVersion);
EXPORT_ENTRY ExportStatus OXDTerminateW(void);
EXPORT_ENTRY uint16_t OXDGetVersionW(void);
EXPORT_ENTRY const struct ExportDestinationList* OXDGetExportDestinationsW(void);
EXPORT_ENTRY ExportStatus OXDInitExportDestinationW(ExportHandle parentWindow, uint32_t index,
                                                    const void* options,
                                                    const struct ExportOutputDescription* output, void** job,
                                                    const struct ExportDestinationJobInfo** info);
EXPORT_ENTRY ExportStatus OXDTermExportDestinationW(void* job, int32_t failed);
EXPORT_ENTRY ExportStatus OXDEncodeDestinationOptionsW(void* job, void** bytes, uint16_t* length);
EXPORT_ENTRY ExportStatus OXDDecodeDestinationOptionsW(void* job, void** options);
EXPORT_ENTRY ExportStatus OXDFreeDestinationOptionsW(uint32_t index, void* options);
EXPORT_ENTRY ExportStatus OXDExportToDestinationW(void* job, const struct ExportHandOver* files);
EXPORT_ENTRY ExportText OXDGetErrorTextW(void* job);

/* A wide module may leave these out. FreeDestinationOptions frees what they make. */
EXPORT_ENTRY ExportStatus OXDA2WDestinationOptions(const void* options, void** converted, uint32_t* length);
EXPORT_ENTRY ExportStatus OXDDestinationOptionsW2A(const void* options, void** converted, uint32_t* length);

#ifdef __cplusplus
}
#endif
