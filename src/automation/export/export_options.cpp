#include "automation/export/export_options.h"

#include <limits>

#include "automation/export/export_options_faces.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/member_rows.h"
#include "automation/report/hosted_report.h"

namespace varnock {

namespace {

struct OfExportOptions : OfHostedReport {
    using OfHostedReport::OfHostedReport;
    ExportOptionValues* subject() const {
        return document()->reportDefinition() ? &request().getExportOptionValues() : nullptr;
    }
};

// An option whose setter refuses the values that it can't have.
template <class Value>
struct CheckedExportOption {
    LONG operator()(const ExportOptionValues& values) const { return static_cast<LONG>(values.*member); }
    HRESULT operator()(ExportOptionValues& values, auto given) const {
        requireMember(given);
        return (values.*set)(given);
    }

    Value ExportOptionValues::*member;
    HRESULT (ExportOptionValues::*set)(LONG);
};

// One that takes effect only between these limits.
template <class Value>
struct LimitedExportOption {
    Value operator()(const ExportOptionValues& values) const { return values.*member; }
    void operator()(ExportOptionValues& values, Value given) const {
        requireBetween(given, least, most);
        values.*member = given;
    }

    Value ExportOptionValues::*member;
    double least;
    double most;
};

// 0 stands for the report's first or last page, and -1 for the last one, as in PrintOut.
struct FirstPageNumber : LimitedExportOption<LONG> {
    constexpr FirstPageNumber(LONG ExportOptionValues::*member)
        : LimitedExportOption{member, 0, std::numeric_limits<LONG>::max()} {}
};
struct LastPageNumber : LimitedExportOption<LONG> {
    constexpr LastPageNumber(LONG ExportOptionValues::*member)
        : LimitedExportOption{member, -1, std::numeric_limits<LONG>::max()} {}
};

// The sheet's module takes 16 bits of a page number.
struct SheetPageNumber {
    LONG operator()(const ExportOptionValues& values) const { return values.*member; }
    void operator()(ExportOptionValues& values, LONG value) const {
        values.*member = static_cast<WORD>(value);
    }

    WORD ExportOptionValues::*member;
};

void requireDelimiter(TextView delimiter) {
    require(delimiter.find_first_of(TextView(u"\r\n\0", 3)) == delimiter.npos, E_INVALIDARG,
            u"A delimiter can't have line breaks, which end records, nor the character 0.");
}

struct ExportOptionMembers {
    using Values = ExportOptionValues;

    static HostedReport& Parent(OfExportOptions& options) { return *options.document(); }
    static void Reset(Values& values) { values.reset(); }
    static HRESULT PromptForExportOptions(OfExportOptions& options) {
        return options.idleRequest().promptForExportOptions(IExportOptions::iid);
    }

    static constexpr CheckedExportOption FormatType{&Values::formatType, &Values::setFormatType};
    static constexpr CheckedExportOption DestinationType{&Values::destinationType,
                                                         &Values::setDestinationType};
    static constexpr CheckedExportOption ExchangeDestinationType{&Values::exchangeDestinationType,
                                                                 &Values::setExchangeDestinationType};
    static constexpr CheckedExportOption ExcelAreaType{&Values::excelAreaType, &Values::setExcelAreaType};
    static std::int16_t ExcelAreaGroupNumber(Values& values) { return values.excelAreaGroupNumber; }
    static void ExcelAreaGroupNumber(OfExportOptions& options, std::int16_t number) {
        const LONG groups = options.document()->reportDefinition()->getGroupCount();
        require(number >= 0 && number <= groups, refusal::invalidGroupNumber);
        options.subject()->excelAreaGroupNumber = number;
    }
    static constexpr SheetPageNumber ExcelFirstPageNumber{&Values::excelFirstPageNumber};
    static constexpr SheetPageNumber ExcelLastPageNumber{&Values::excelLastPageNumber};

    static constexpr Stored ExchangeProfile{&Values::exchangeProfile};
    static constexpr Stored DiskFileName{&Values::diskFileName};
    static constexpr Stored HTMLFileName{&Values::htmlFileName};
    static constexpr Stored XMLFileName{&Values::xmlFileName};
    static constexpr Stored UseReportDateFormat{&Values::useReportDateFormat};
    static constexpr Stored UseReportNumberFormat{&Values::useReportNumberFormat};
    static const CString& CharFieldDelimiter(Values& values) { return values.charFieldDelimiter; }
    static void CharFieldDelimiter(Values& values, TextView delimiter) {
        requireDelimiter(delimiter);
        values.charFieldDelimiter = delimiter;
    }
    static const CString& CharStringDelimiter(Values& values) { return values.charStringDelimiter; }
    static void CharStringDelimiter(Values& values, TextView delimiter) {
        requireDelimiter(delimiter);
        // Some hosts double it, as texts do that contain it.
        require(delimiter.empty() || delimiter.find_first_not_of(delimiter.front()) == delimiter.npos,
                E_INVALIDARG, u"One character stands before and behind each text.");
        values.charStringDelimiter = delimiter;
    }
    static constexpr LimitedExportOption NumberOfLinesPerPage{&Values::numberOfLinesPerPage, 0,
                                                              std::numeric_limits<std::int16_t>::max()};
    static constexpr Stored ODBCDataSourceName{&Values::odbcDataSourceName};
    static constexpr Stored ODBCDataSourceUserID{&Values::odbcDataSourceUserId};
    static constexpr Stored ODBCDataSourcePassword{&Values::odbcDataSourcePassword};
    static constexpr Stored ODBCExportTableName{&Values::odbcExportTableName};
    static constexpr Stored ExchangePassword{&Values::exchangePassword};
    static constexpr Stored ExchangeFolderPath{&Values::exchangeFolderPath};
    static constexpr Stored MailCcList{&Values::mailCcList};
    static constexpr Stored MailToList{&Values::mailToList};
    static constexpr Stored MailSubject{&Values::mailSubject};
    static constexpr Stored MailMessage{&Values::mailMessage};
    static constexpr Stored MailBccList{&Values::mailBccList};
    static constexpr Stored FormatDllName{&Values::formatDllName};
    static constexpr Stored DestinationDllName{&Values::destinationDllName};
    static constexpr Stored ExchangeTabHasColumnHeadings{&Values::tabHasColumnHeadings};
    static constexpr Stored ExcelTabHasColumnHeadings{&Values::tabHasColumnHeadings};
    static constexpr Stored ExcelUseWorksheetFunctions{&Values::excelUseWorksheetFunctions};
    static constexpr Stored ExcelUseConstantColumnWidth{&Values::excelUseConstantColumnWidth};
    // Columns of sheets have room for 1 to 255 digits.
    static constexpr LimitedExportOption ExcelConstantColumnWidth{&Values::excelConstantColumnWidth, 105,
                                                                  105 * 255};
    static bool isAlwaysTabular(const Values& values) {
        using enum ExportFormatType;
        return values.formatType == excel50Tabular || values.formatType == excel70Tabular ||
               values.formatType == excel80Tabular;
    }
    static bool ExcelUseTabularFormat(Values& values) {
        return values.excelUseTabularFormat || isAlwaysTabular(values);
    }
    static void ExcelUseTabularFormat(Values& values, bool on) {
        require(on || !isAlwaysTabular(values), E_INVALIDARG,
                u"The present FormatType is always tabular: set qvEFTExcel80 for a sheet that isn't.");
        values.excelUseTabularFormat = on;
    }
    static constexpr Stored ApplicationFileName{&Values::applicationFileName};
    static constexpr Stored LotusDominoDatabaseName{&Values::lotusDominoDatabaseName};
    static constexpr Stored LotusDominoFormName{&Values::lotusDominoFormName};
    static constexpr Stored LotusDominoComments{&Values::lotusDominoComments};
    static constexpr Stored HTMLEnableSeparatedPages{&Values::htmlEnableSeparatedPages};
    static constexpr Stored HTMLHasPageNavigator{&Values::htmlHasPageNavigator};
    static constexpr Stored PDFExportAllPages{&Values::pdfExportAllPages};
    static constexpr FirstPageNumber PDFFirstPageNumber{&Values::pdfFirstPageNumber};
    static constexpr LastPageNumber PDFLastPageNumber{&Values::pdfLastPageNumber};
    static constexpr Stored RTFExportAllPages{&Values::rtfExportAllPages};
    static constexpr FirstPageNumber RTFFirstPageNumber{&Values::rtfFirstPageNumber};
    static constexpr LastPageNumber RTFLastPageNumber{&Values::rtfLastPageNumber};
    static constexpr Stored XMLAllowMultipleFiles{&Values::xmlAllowMultipleFiles};
    static constexpr Stored WORDWExportAllPages{&Values::wordExportAllPages};
    static constexpr FirstPageNumber WORDWFirstPageNumber{&Values::wordFirstPageNumber};
    static constexpr LastPageNumber WORDWLastPageNumber{&Values::wordLastPageNumber};
    static constexpr Stored UseDefaultCharactersPerInch{&Values::useDefaultCharactersPerInch};
    static constexpr LimitedExportOption UserDefinedCharactersPerInch{&Values::userDefinedCharactersPerInch,
                                                                      0, 1440};
    static constexpr Stored ExcelPageBreaks{&Values::excelPageBreaks};
    static constexpr Stored ExcelConvertDateToString{&Values::excelConvertDateToString};
    static constexpr Stored ExcelExportAllPages{&Values::excelExportAllPages};
    static constexpr Stored MailUserName{&Values::mailUserName};
    static constexpr Stored MailPassword{&Values::mailPassword};
};

using CMExportOptions = Wrapper<OfExportOptions, IExportOptionsFace, ExportOptionMembers>;

}  // namespace

CountedPtr<CCmdTarget> createExportOptions(HostedReport& report) {
    return makeObject<CMExportOptions>(report);
}

}  // namespace varnock
