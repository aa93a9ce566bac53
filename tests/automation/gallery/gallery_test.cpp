// With GALLERY=<folder> the files stay there, to be looked at.
#include "automation/gallery/gallery.h"

#include <ranges>

namespace varnock {
namespace {

// poppler puts the marks of their direction around texts that run from the right.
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
    report.call(&IReport::get_ExportOptions).call(&IExportOptions::put_HTMLFileName, base + ".html");
    exportTo(report, base + ".html", host::qvEFTHTML40);
    report.call(&IReport::Save, base + ".rpt");

    EXPECT_EQ(faultsOfPdf(base + ".pdf"), "");
    const std::string text = textOfPdf(base + ".pdf");
    EXPECT_EQ(std::ranges::count(text, '\f'), sample.pages);
    const std::vector<std::string> printed = rowsOfText(withoutDirectionMarks(text));
    const std::string html = askReader("xmllint --html --xpath 'string(//body)' " + base + ".html").text;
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
    exportTo(application.call(&IApplication::OpenReport, base + ".rpt"), pdf);
    EXPECT_EQ(textOfPdf(pdf), text);
}

INSTANTIATE_TEST_SUITE_P(, GallerySample, testing::ValuesIn(Gallery::samples()),
                         [](const auto& one) { return one.param.name; });

}  // namespace
}  // namespace varnock
