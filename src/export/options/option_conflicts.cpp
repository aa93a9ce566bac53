/*
 * Explains why a set of export options can't be carried out together. conflictIn checks the
 * destination first and then hands the options of the chosen format to one of three helpers, for
 * page ranges, delimiters or workbooks. An empty text means no conflict at each level, so a
 * helper's result is returned unchanged, and the first conflict found hides later ones.
 */
#include "export/options/option_conflicts.h"

#include "foundation/text/number_text.h"

namespace varnock {

namespace {

// A last page of 0 or less sets no upper limit here, so first 5 with last 0 passes, whereas first
// 5 with last 3 is a conflict. `format` is the prefix of the option names in the message: PDF
// gives PDFFirstPageNumber.
CString conflictOfPages(TextView format, bool allPages, LONG first, LONG last) {
    if (allPages || last <= 0 || first <= last) return {};
    const CString name(format);
    return name + u"FirstPageNumber is " + formatShortDecimal(first) + u", and " + name +
           u"LastPageNumber only " + formatShortDecimal(last) +
           u": set that, too. 0 is the report's last page.";
}

CString conflictOfDelimiters(const ExportOptionValues& options) {
    // Uses the default for a delimiter that isn't set.
    const CString between = options.charFieldDelimiter.empty() ? CString(u",") : options.charFieldDelimiter;
    // Only the first character encloses texts, but the whole field delimiter is searched for it
    // below: a string delimiter of ; conflicts with a field delimiter of ;;.
    const CString around(1, options.charStringDelimiter.empty() ? u'"' : options.charStringDelimiter[0]);
    if (around == u"\r" || around == u"\n")
        return u"A line break ends a record, so it can't enclose texts: set another CharStringDelimiter.";
    if (between.find(around) < 0) return {};
    return u"If " + around + u" encloses texts, " + between +
           u" can't separate fields: set another CharStringDelimiter or CharFieldDelimiter.";
}

// Refuses a range of pages: workbooks have no pages, and a host that wants one page must not get all records.
CString conflictOfSheets(const ExportOptionValues& options) {
    constexpr WORD lastOfReport = 0xFFFF;
    // First pages 0 and 1 both mean the beginning: 1 to 65535 passes as the whole report, but 1 to
    // 1 and 2 to 0 are refused.
    const bool hasAll = options.excelExportAllPages ||
                        (options.excelFirstPageNumber <= 1 &&
                         (options.excelLastPageNumber == 0 || options.excelLastPageNumber == lastOfReport));
    if (hasAll) return {};
    return u"A workbook is made of records and has no pages: set ExcelExportAllPages to true, and select "
           u"records instead.";
}

}  // namespace

CString conflictIn(const ExportOptionValues& options) {
    if (options.destinationType == ExportDestinationType::eMailMapi && !options.mailBccList.empty())
        return u"Mails can't have hidden recipients: empty MailBccList.";
    using enum ExportFormatType;
    switch (options.formatType) {
        case portableDocFormat:
            return conflictOfPages(u"PDF", options.pdfExportAllPages, options.pdfFirstPageNumber,
                                   options.pdfLastPageNumber);
        case richText:
        case exactRichText:
            return conflictOfPages(u"RTF", options.rtfExportAllPages, options.rtfFirstPageNumber,
                                   options.rtfLastPageNumber);
        case wordForWindows:
            return conflictOfPages(u"WORDW", options.wordExportAllPages, options.wordFirstPageNumber,
                                   options.wordLastPageNumber);
        case charSeparatedValues:
            return conflictOfDelimiters(options);
        case excel50:
        case excel50Tabular:
        case excel70:
        case excel70Tabular:
        case excel80:
        case excel80Tabular:
        case excel97:
            return conflictOfSheets(options);
        default:
            return {};
    }
}

}  // namespace varnock
