/* The blocks of options for each kind of module, which are made from a host's export options. A block begins
 * with its size. Its texts belong to the system and are only valid during the call, so a module must copy
 * those that it needs later. Some texts are passwords. */
#pragma once

#include "object_records.h"

struct ExportNumberAndDateOptions {
    uint16_t size;
    uint32_t useReportNumberFormat;
    uint32_t useReportDateFormat;
};

struct ExportSeparatedValuesOptions {
    uint16_t size;
    uint32_t useReportNumberFormat;
    uint32_t useReportDateFormat;
    char16_t stringDelimiter; /* this and the next are only for the format with index 2 */
    ExportText fieldDelimiter;
    uint16_t unused;
};

struct ExportPaginatedTextOptions {
    uint16_t size;
    uint16_t linesPerPage;
    uint32_t useDefaultCharactersPerInch;
    uint32_t charactersPerInch;
};

/* For rich text and word processor files. */
struct ExportPageRangeOptions {
    uint16_t size;
    uint32_t hasPageRange;
    uint32_t firstPage;
    uint32_t lastPage;
};

struct ExportPdfOptions {
    uint16_t size;
    uint32_t hasPageRange;
    uint32_t unused[2];
    uint32_t firstPage;
    uint32_t lastPage;
};

struct ExportSheetOptions {
    uint16_t size;
    uint32_t hasColumnHeadings;
    uint32_t useConstantColumnWidth;
    double constantColumnWidth;
    uint32_t useTabularFormat;
    uint16_t areaKind; /* the area whose objects determine the column widths, numbered as in the automation
                          interfaces */
    uint16_t areaGroupNumber;
    uint32_t useWorksheetFunctions;
    uint32_t pageBreaks;
    uint32_t convertDateToString;
    uint32_t exportAllPages;
    uint16_t unused[2];
    uint32_t firstFixed; /* always 1 */
    uint32_t firstPage;
    uint32_t lastPage;
    uint32_t secondFixed; /* always 1 */
    uint32_t unusedAtEnd[3];
};

struct ExportOdbcOptions {
    uint16_t size;
    ExportText dataSourceName;
    ExportText userId;
    ExportText password;
    ExportText tableName;
    uint16_t unused;
};

struct ExportHtmlOptions {
    uint16_t size;
    ExportText fileName;
    uint32_t hasPageNavigator;
    uint32_t separatedPages;
    uint16_t unused[2];
    uint32_t unusedAtEnd[2];
};

struct ExportXmlOptions {
    uint16_t size;
    ExportText fileName;
    uint16_t allowMultipleFiles;
};

/* For files on disk and for applications that open the file. */
struct ExportFileOptions {
    uint16_t size;
    ExportText fileName;
};

struct ExportMailOptions {
    uint16_t size;
    ExportText toList;
    ExportText ccList;
    ExportText subject;
    ExportText message;
    uint16_t recipientCount; /* always 0 */
    const void* recipients;
    ExportText userName;
    ExportText password;
    uint16_t unused;
};

struct ExportExchangeOptions {
    uint16_t size;
    ExportText profile;
    ExportText password;
    uint16_t destinationType;
    ExportText folderPath;
    uint16_t unused;
};

struct ExportDominoOptions {
    uint16_t size;
    ExportText databaseName;
    ExportText formName;
    ExportText comments;
};
