// The export options that a host has set: the format, the destination, and the options of each. They exist as
// long as the document, and aren't saved with it.
#pragma once

#include "platform/base/results.h"
#include "platform/text/string.h"

namespace varnock {

// The formats with the numbers that hosts use. Hosts can also set 15 to 17, for which there is no module.
enum class ExportFormatType : LONG {
    noFormat = 0,
    report = 1,
    dataInterchange = 2,
    recordStyle = 3,
    richText = 4,
    commaSeparatedValues = 5,
    tabSeparatedValues = 6,
    charSeparatedValues = 7,
    text = 8,
    tabSeparatedText = 9,
    paginatedText = 10,
    lotusWks = 11,
    lotusWk1 = 12,
    lotusWk3 = 13,
    wordForWindows = 14,
    excel21 = 18,
    excel30 = 19,
    excel40 = 20,
    excel50 = 21,
    excel50Tabular = 22,
    odbc = 23,
    html32Standard = 24,
    explorer32Extend = 25,
    netScape20 = 26,
    excel70 = 27,
    excel70Tabular = 28,
    excel80 = 29,
    excel80Tabular = 30,
    portableDocFormat = 31,
    html40 = 32,
    report70 = 33,
    reportDefinition = 34,
    exactRichText = 35,
    excel97 = 36,
    xml = 37,
};

enum class ExportDestinationType : LONG {
    noDestination = 0,
    diskFile = 1,
    eMailMapi = 2,
    eMailVim = 3,
    exchange = 4,
    application = 5,
    lotusDomino = 6,
};

// Each member stores the export option that hosts set by the property of the same name. Setters return
// E_INVALIDARG for an invalid number and then change nothing.
struct ExportOptionValues {
    // `setFormatType` and `setDestinationType` also set the name of the type's module. Formats 11 to 13 are
    // stored, but return E_NOTIMPL.
    HRESULT setFormatType(LONG type);
    HRESULT setDestinationType(LONG type);
    HRESULT setExchangeDestinationType(LONG type);
    HRESULT setExcelAreaType(LONG areaKind);
    void reset() { *this = {}; }

    ExportFormatType formatType = ExportFormatType::noFormat;
    CString formatDllName;
    bool useReportNumberFormat = false;
    bool useReportDateFormat = false;

    CString charStringDelimiter;
    CString charFieldDelimiter;

    std::int16_t numberOfLinesPerPage = 0;
    LONG userDefinedCharactersPerInch = 0;
    bool useDefaultCharactersPerInch = true;

    bool tabHasColumnHeadings = true;  // for both Excel and Exchange
    bool excelUseWorksheetFunctions = false;
    bool excelUseConstantColumnWidth = true;
    double excelConstantColumnWidth = 720;
    WORD excelAreaType = 4;
    std::int16_t excelAreaGroupNumber = 1;
    bool excelUseTabularFormat = false;
    bool excelPageBreaks = true;
    bool excelConvertDateToString = false;
    bool excelExportAllPages = true;
    WORD excelFirstPageNumber = 0;
    WORD excelLastPageNumber = 0;

    CString odbcDataSourceName;
    CString odbcDataSourceUserId;
    CString odbcDataSourcePassword;
    CString odbcExportTableName;

    CString htmlFileName;  // if set, replaces diskFileName for HTML
    bool htmlEnableSeparatedPages = false;
    bool htmlHasPageNavigator = false;

    bool pdfExportAllPages = true;
    LONG pdfFirstPageNumber = 1;
    LONG pdfLastPageNumber = 1;
    bool rtfExportAllPages = true;
    LONG rtfFirstPageNumber = 1;
    LONG rtfLastPageNumber = 1;
    bool wordExportAllPages = true;
    LONG wordFirstPageNumber = 1;
    LONG wordLastPageNumber = 1;

    CString xmlFileName;  // the file for XML; if empty, `diskFileName`
    bool xmlAllowMultipleFiles = true;

    ExportDestinationType destinationType = ExportDestinationType::noDestination;
    CString destinationDllName;
    CString diskFileName;
    CString applicationFileName;

    CString mailToList;
    CString mailCcList;
    CString mailBccList;
    CString mailSubject;
    CString mailMessage;
    CString mailUserName;
    CString mailPassword;

    CString exchangeProfile;
    CString exchangePassword;
    LONG exchangeDestinationType = 0;
    CString exchangeFolderPath;

    CString lotusDominoDatabaseName;
    CString lotusDominoFormName;
    CString lotusDominoComments;
};

}  // namespace varnock
