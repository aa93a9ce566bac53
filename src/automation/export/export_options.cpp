#include "automation/export/export_options.h"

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

// An option whose setter refuses invalid values.
template <class Value>
struct CheckedExportOption {
    LONG operator()(const ExportOptionValues& values) const { return static_cast<LONG>(values.*member); }
    HRESULT operator()(ExportOptionValues& values, auto given) const {
        const HRESULT result = (values.*set)(given);
        if (result == E_INVALIDARG) requireMember(given);
        return result;
    }

    Value ExportOptionValues::*member;
    HRESULT (ExportOptionValues::*set)(LONG);
};

// Stores only 16 bits of a page number, as many as the module for workbooks takes.
struct SheetPageNumber {
    LONG operator()(const ExportOptionValues& values) const { return values.*member; }
    void operator()(ExportOptionValues& values, LONG value) const {
        values.*member = static_cast<WORD>(value);
    }

    WORD ExportOptionValues::*member;
};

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
    static constexpr Stored CharFieldDelimiter{&Values::charFieldDelimiter};
    static constexpr Stored CharStringDelimiter{&Values::charStringDelimiter};
    static constexpr Stored NumberOfLinesPerPage{&Values::numberOfLinesPerPage};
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
    static constexpr Stored ExcelConstantColumnWidth{&Values::excelConstantColumnWidth};
    static constexpr Stored ExcelUseTabularFormat{&Values::excelUseTabularFormat};
    static constexpr Stored ApplicationFileName{&Values::applicationFileName};
    static constexpr Stored LotusDominoDatabaseName{&Values::lotusDominoDatabaseName};
    static constexpr Stored LotusDominoFormName{&Values::lotusDominoFormName};
    static constexpr Stored LotusDominoComments{&Values::lotusDominoComments};
    static constexpr Stored HTMLEnableSeparatedPages{&Values::htmlEnableSeparatedPages};
    static constexpr Stored HTMLHasPageNavigator{&Values::htmlHasPageNavigator};
    static constexpr Stored PDFExportAllPages{&Values::pdfExportAllPages};
    static constexpr Stored PDFFirstPageNumber{&Values::pdfFirstPageNumber};
    static constexpr Stored PDFLastPageNumber{&Values::pdfLastPageNumber};
    static constexpr Stored RTFExportAllPages{&Values::rtfExportAllPages};
    static constexpr Stored RTFFirstPageNumber{&Values::rtfFirstPageNumber};
    static constexpr Stored RTFLastPageNumber{&Values::rtfLastPageNumber};
    static constexpr Stored XMLAllowMultipleFiles{&Values::xmlAllowMultipleFiles};
    static constexpr Stored WORDWExportAllPages{&Values::wordExportAllPages};
    static constexpr Stored WORDWFirstPageNumber{&Values::wordFirstPageNumber};
    static constexpr Stored WORDWLastPageNumber{&Values::wordLastPageNumber};
    static constexpr Stored UseDefaultCharactersPerInch{&Values::useDefaultCharactersPerInch};
    static constexpr Stored UserDefinedCharactersPerInch{&Values::userDefinedCharactersPerInch};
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
