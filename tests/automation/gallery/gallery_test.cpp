// Checks the exports of all sample reports against SQL. GALLERY=<folder> keeps the files for you to look at.
#include "automation/gallery/gallery.h"

#include <ranges>

namespace varnock {
namespace {

// Removes the direction marks that poppler puts around right-to-left text.
std::string withoutDirectionMarks(std::string text) {
    for (const char* mark : {"\u202A", "\u202B", "\u202C"}) {
        for (std::size_t at; (at = text.find(mark)) != text.npos;) text.erase(at, std::strlen(mark));
    }
    return text;
}

class GallerySample : public Gallery, public testing::WithParamInterface<Gallery::Sample> {};

TEST_P(GallerySample, ShowsWhatSqlSaysAsPdfAndHtmlAndAgainFromItsFile) {
    const Sample& sample = GetParam();
    const char* const kept = std::getenv("GALLERY");
    const std::string base = (kept ? kept : folder.path()) + "/" + sample.name;
    const auto report = (this->*sample.make)();
    exportTo(report, base + ".pdf");
    report.ExportOptions().HTMLFileName(base + ".html");
    exportTo(report, base + ".html", host::qvEFTHTML40);
    report.Save(base + ".rpt");

    EXPECT_EQ(faultsOfPdf(base + ".pdf"), "");
    EXPECT_EQ(complaintsAboutPdf(base + ".pdf"), "");
    const std::string text = textOfPdf(base + ".pdf");
    EXPECT_EQ(std::ranges::count(text, '\f'), sample.pages);
    const std::vector<std::string> printed = rowsOfText(withoutDirectionMarks(text));
    const std::string html = runShell("xmllint --html --xpath 'string(//body)' " + base + ".html");
    const std::vector<std::string> expected = sqlRows(sample.rows);
    ASSERT_FALSE(expected.empty());
    auto place = printed.begin();
    for (const std::string& row : expected) {
        place = std::find(place, printed.end(), row);
        ASSERT_NE(place++, printed.end()) << row << " is missing from\n" << text;
        for (const auto cell : std::views::split(row, '|'))
            EXPECT_NE(html.find(std::string_view(cell.begin(), cell.end())), html.npos) << row;
    }

    std::filesystem::remove(database);
    exportTo(application.OpenReport(base + ".rpt"), pdf);
    EXPECT_EQ(textOfPdf(pdf), text);
}

TEST_P(GallerySample, TakesItsDataIntoAnExportedReportFileWithoutAQuestion) {
    const auto report = (this->*GetParam().make)();
    testing::internal::CaptureStderr();
    exportTo(report, folder.path("copy.rpt"), host::qvEFTVarnockReport);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    const std::vector<std::string> rows = printedRows(report);
    std::filesystem::remove(database);
    EXPECT_EQ(printedRows(application.OpenReport(folder.path("copy.rpt"))), rows);
}

// Each Python reader prints the texts of an exported file. The one for workbooks formats numbers as the
// report does.
TEST_P(GallerySample, HasTheSameValuesInTheOtherFormats) {
    const std::pair<host::QVExportFormatType, const char*> readers[] = {
        {host::qvEFTText, "print(open(path).read())"},
        {host::qvEFTCommaSeparatedValues,
         "import csv\nfor row in csv.reader(open(path, newline=''), strict=True): print(*row)"},
        {host::qvEFTXML,
         "import xml.etree.ElementTree as tree\nprint(*tree.parse(path).getroot().itertext())"},
        {host::qvEFTExcel97, R"(
import xlrd
for row in xlrd.open_workbook(path).sheet_by_index(0).get_rows():
    for cell in row:
        v = cell.value
        if cell.ctype == xlrd.XL_CELL_DATE: v = xlrd.xldate_as_datetime(v, 0).strftime('%-m/%-d/%Y')
        if cell.ctype == xlrd.XL_CELL_NUMBER: v = f'{v:.0f} {100 * v:.1f}% ' + (f'${v:,.2f}' if v >= 0 else f'(${-v:,.2f})')
        print(v))"}};
    const auto report = (this->*GetParam().make)();
    report.ExportOptions().UseReportNumberFormat(true).UseReportDateFormat(true);
    const std::vector<std::string> expected = sqlRows(GetParam().rows);
    for (const auto& [format, script] : readers) {
        exportTo(report, folder.path("out"), format);
        folder.write("reader.py", "path = '" + folder.path("out") + "'\n" + script);
        const std::string text = runShell("/usr/bin/python3 -X utf8 " + folder.path("reader.py"));
        for (const std::string& row : expected) {
            // Exports of records have no page numbers.
            if (row.starts_with("Page ")) continue;
            for (const auto cell : std::views::split(row, '|'))
                ASSERT_THAT(text, testing::HasSubstr(std::string(cell.begin(), cell.end()))) << format;
        }
    }
}

INSTANTIATE_TEST_SUITE_P(, GallerySample, testing::ValuesIn(Gallery::samples()),
                         [](const auto& one) { return one.param.name; });

}  // namespace
}  // namespace varnock
