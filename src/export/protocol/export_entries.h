/* The protocol of export modules: what the system calls in them, and what they can ask for.
 *
 * This header is for authors of modules. It is plain C, so that modules can be written in any language. This
 * text leaves out the prefix and suffix of entry points: StartJob is declared below as OXFStartJobW.
 *
 * A format module ("x7f*.so") converts a report to files, and a destination module ("x7d*.so") delivers them.
 * Formats need very different things: a table needs values, a PDF file needs finished pages. Each format
 * therefore names the kind of data that it needs (ExportKind). The system then calls the module for each
 * record or page, and the module asks for all details through a table of functions (ExportCallbacks). For
 * example, a module exports the records of a report with three orders, two from Berlin and one from Paris:
 *
 *     the system calls                                        the module calls
 *
 *     InitExportFormat, with the design of the report
 *     InitExportDestination
 *     StartJob, with the table of functions
 *     ProcessRecordEx: record 1, 1 header, 0 footers          pushSection, for the report header
 *                                                             popSections
 *                                                             pushSection, for the group header
 *                                                             getElementText, which returns "Berlin"
 *                                                             write, to the file
 *                                                             popSections
 *                                                             pushSection, for the details, and so on
 *     ProcessRecordEx: record 2, 0 headers, 1 footer          ...
 *     ProcessRecordEx: record 3, 1 header, 1 footer, last     ...
 *     EndJob
 *     ExportToDestination, with the path of the file
 *     TermExportDestination, TermExportFormat
 *
 * For pages, the system calls ProcessMemPage or ProcessPage, usually with everything that is on the page
 * (docs/page-data.md). If a format needs only the design of the report, or the report file itself, the module
 * gets neither records nor pages.
 *
 * What must always hold:
 * - A module pushes all sections in the order of printing, even hidden ones, because their formulas may set
 *   variables that later sections show.
 * - Modules that are already built must keep working, so new members are only added at the end of a
 *   structure, and new entry points are optional.
 * - After a failure, only TermExportDestination and TermExportFormat are certain to be called, each if the
 *   Init function of the same module has succeeded.
 *
 * A module is called on the host's threads if it provides "InitPerThread" and "UninitPerThread", and its
 * "IsThreadSafe" returns 1. All other modules are called on one thread of the system. */
#pragma once

#include "option_blocks.h"
#include "report_records.h"

#define EXPORT_ENTRY __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

typedef int32_t ExportStatus;
enum {
    exportMessage = -1, /* GetErrorText returns the message */
    exportDone = 0,
    exportNotImplemented = 1,
    exportOutOfMemory = 2, /* services also return it if they can't compute the result */
    exportDiskFull = 3,
    exportInvalid = 5,
    exportCancelled = 6,
    exportFailed = 7
};

/* --- The formats and destinations of a module */

/* The kind of data that a format needs. Only modules of version 0x0800 and above set it. */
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
    uint16_t columnOrder; /* whether the fields of a line are passed from left to right */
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
    uint32_t isWrittenByModule; /* under `fileName`; all other files are written by `write` */
    ExportText fileName;
    ExportText formatName;
    ExportText description;
    ExportText contentType;
    ExportText extension;
};

enum ExportPageOption {
    exportPagesWithValues = 0x01, /* this and the next option need a version above 0x0800 */
    exportPagesWithStyleNames = 0x02,
    exportPagesWithLines = 0x08, /* wrapped strings keep their lines */
    exportPagesWithUncountedStrings = 0x20,
    exportPagesWithoutData = 0x10000,   /* the module calls `printPage` and gets no page data */
    exportPagesWithTextsOnly = 0x20000, /* without pictures, names and the groups of sections */
    exportPagesWithEmptyCells = 0x40000 /* also objects that are blank only here, and whole texts of fields */
};
enum ExportImageOption { exportImagesSecondSetting = 0x100 };

/* Describes a job of a format module. It must exist until TermExportFormat. */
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

/* Describes a job to a destination module. */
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

/* Describes a job of a destination module, which may also return null. With `openStream`, the module gets the
 * files as streams: `openStream` and one of the next two functions are called once for each file. Without it,
 * each file is written under its name in `fileNames` or, if it has none, as a temporary file. */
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

/* The finished files. The functions are null unless the system has named a file; then they all return
 * exportNotImplemented. */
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

/* --- The services that a format module can call between StartJob and EndJob */

/* A value as it is shown. Fixed symbols are at the edges of the field, floating ones next to the text. Each
 * `...Room` has all symbols that a value of this format can show there, so that numbers can be aligned. */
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

/* For ProcessRecordEx, the counts are the numbers of group headers before the record and of group footers
 * after it, counted from the innermost group. */
struct ExportRecordPosition {
    uint16_t size;
    uint32_t recordNumber; /* from 1; 0 if there are no details */
    uint16_t headerCount;
    uint16_t footerCount;
    uint32_t isLast;
};

struct ExportGroupPath {
    uint16_t count;
    uint32_t numbers[25];
};

/* The result of a service is valid until that service is called again. Only pictures stay valid: the module
 * must close their handles. Where `record` is a void pointer, pass any record of the object, field or
 * section that came from the system. `shown` is 0 for a value that its format suppresses. The pointer to a
 * null value is null. Page exports can only call the services for files, grids, texts, names of subreports
 * and the position, and `printPage`. */
struct ExportCallbacks {
    uint16_t size;
    void* context;
    ExportHandle measuringContext; /* a device context that measures like the report's printer */

    /* With `check`, evaluates the sections' formulas that run while printing. The formulas of the second and
     * later sections wait until the module calls a service for the section, so call services in the order of
     * the sections. */
    ExportStatus (*pushSections)(void* context, const struct ExportLineAreaRecord* area, int32_t check);
    ExportStatus (*popSections)(void* context);
    ExportStatus (*checkSections)(void* context);
    ExportStatus (*getObjectText)(void* context, const struct ExportFieldDescriptor* object,
                                  const struct ExportFormattedValue** text, int32_t* shown);
    ExportStatus (*getObjectValue)(void* context, const struct ExportFieldDescriptor* object,
                                   const void** value, int32_t* shown);
    /* With `applyFormat`, uses the value format record as the module has changed it. */
    ExportStatus (*formatObjectValue)(void* context, const struct ExportFieldDescriptor* object,
                                      int32_t applyFormat, int32_t unused, const void* value,
                                      const struct ExportFormattedValue** text);
    ExportStatus (*getGridRecord)(void* context, const struct ExportGridRecord** grid);
    ExportWriteEntry* write;
    ExportSeekEntry* seek;
    /* Returns a memory block with a packed bitmap or with the original bytes of a blob. For a chart or a
     * picture without a bitmap, returns an enhanced metafile. `picture` is 0 if there is nothing to show. */
    ExportStatus (*getObjectPicture)(void* context, const void* record, ExportHandle* picture);
    ExportStatus (*pushSection)(void* context, const struct ExportSectionRecord* section, int32_t check);
    ExportStatus (*getElementText)(void* context, const struct ExportFieldValueRecord* field,
                                   const struct ExportFormattedValue** text, int32_t* shown);
    ExportStatus (*getElementValue)(void* context, const struct ExportFieldValueRecord* field,
                                    const void** value, int32_t* shown);
    ExportStatus (*formatElementValue)(void* context, const struct ExportFieldValueRecord* field,
                                       int32_t applyFormat, int32_t unused, const void* value,
                                       const struct ExportFormattedValue** text);
    /* `cells` is null for a grid without values. */
    ExportStatus (*getGridCells)(void* context, const struct ExportGridRecord* grid,
                                 const struct ExportGridCellTable** cells);
    ExportStatus (*getBlobPicture)(void* context, const void* record, ExportHandle* picture);

    /* Return options as evaluated by their condition formulas for the current record. */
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
    /* Here, the counts are the levels of the outermost groups that begin and end with the record. */
    ExportStatus (*getRecordPosition)(void* context, struct ExportRecordPosition* position);
    ExportStatus (*getGroupPath)(void* context, uint16_t level, struct ExportGroupPath* path);

    /* Return options as evaluated for another record. */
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
    /* Prints the current page on a device context whose print job has been started. A large page needs
     * several sheets. */
    ExportStatus (*printPage)(void* context, ExportHandle deviceContext);
};

/* --- Entry points of format modules. Modules of versions 0x0100 and 0x0452 get lines and columns; those of
 * 0x0500, 0x0800, 0x0801 and 0x0806 get areas. */

EXPORT_ENTRY ExportStatus OXFInitializeW(uint32_t systemVersion);
EXPORT_ENTRY ExportStatus OXFTerminateW(void);
EXPORT_ENTRY uint16_t OXFGetVersionW(void);
EXPORT_ENTRY const struct ExportFormatList* OXFGetExportFormatsW(void);
/* `options` is a block of option_blocks.h, a block that the module has encoded, or null. */
EXPORT_ENTRY ExportStatus OXFInitExportFormatW(ExportHandle parentWindow,
                                               const struct ExportReportRecord* report, uint32_t index,
                                               const void* options, void** job,
                                               const struct ExportFormatJobInfo** info);
EXPORT_ENTRY ExportStatus OXFTermExportFormatW(void* job, int32_t failed);
/* Return the job's options as bytes that can be copied, and as a block. FreeFormatOptions frees the block.
 * The bytes must exist as long as the job, unless CallerFreesEncodedOptions exists and returns 0: then
 * FreeFormatOptions frees them as well. */
EXPORT_ENTRY ExportStatus OXFEncodeFormatOptionsW(void* job, void** bytes, uint16_t* length);
EXPORT_ENTRY ExportStatus OXFDecodeFormatOptionsW(void* job, void** options);
EXPORT_ENTRY ExportStatus OXFFreeFormatOptionsW(uint32_t index, void* options);
EXPORT_ENTRY ExportStatus OXFStartJobW(void* job, const struct ExportCallbacks* callbacks);
EXPORT_ENTRY ExportStatus OXFEndJobW(void* job);
EXPORT_ENTRY ExportStatus OXFProcessRecordW(void* job, uint16_t footerCount, int32_t isLast);
/* Returns the number of the page that the module is writing, for fields that show it. */
EXPORT_ENTRY uint32_t OXFGetPageNW(void* job);
/* If `job` is null, returns why InitExportFormat has failed on this thread. */
EXPORT_ENTRY ExportText OXFGetErrorTextW(void* job);

/* The following functions are optional. */
EXPORT_ENTRY ExportStatus OXFA2WFormatOptions(const void* options, void** converted);
EXPORT_ENTRY ExportStatus OXFW2AFormatOptions(const void* options, void** converted);
EXPORT_ENTRY ExportStatus OXFProcessRecordExW(void* job, const struct ExportRecordPosition* position);
/* Called for each page, unless the page range has a last page. A last page of 0 means the report's last. */
EXPORT_ENTRY ExportStatus OXFPageNeededW(void* job, uint32_t page, int32_t* needed);
EXPORT_ENTRY uint16_t OXFGetNPageRangesW(void* job);
EXPORT_ENTRY ExportStatus OXFGetNthPageRangeW(void* job, uint16_t range, uint32_t* first, uint32_t* last);
EXPORT_ENTRY ExportStatus OXFProcessPageW(void* job, uint32_t page, int32_t isLast, ExportText dataFile);
/* `memory` belongs to the system. It is the handle of a block for exportKindPagesInBlocks, otherwise an
 * address. */
EXPORT_ENTRY ExportStatus OXFProcessMemPageW(void* job, uint32_t page, int32_t isLast, uintptr_t memory,
                                             uint32_t size);
EXPORT_ENTRY int32_t OXFCallerFreesEncodedOptionsW(void);

/* --- Entry points of destination modules, versions 0x0100 and 0x0500. A narrow module has the same functions
 * without the last "W", and both converters. All its texts are in the narrow code page. */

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

/* Optional for a module that isn't narrow. FreeDestinationOptions frees the converted options. */
EXPORT_ENTRY ExportStatus OXDA2WDestinationOptions(const void* options, void** converted, uint32_t* length);
EXPORT_ENTRY ExportStatus OXDDestinationOptionsW2A(const void* options, void** converted, uint32_t* length);

#ifdef __cplusplus
}
#endif
