// Exports of records and workbooks, with the events, options and files that hosts choose.
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;

using HostedExports = ModelTest;

TEST_F(HostedExports, KeepAColumnForWhatOnlyAnEventShows) {
    const Report report = newReport({"Orders"});
    report.RecordSelectionFormula("{Orders.Id} <= 10003");
    show(report, "D", {"{Orders.Id}", "{Orders.Product}", "{Orders.CustomerId}"});
    const auto id = objectOf<FieldObject>(report, "D", 1);
    const auto product = objectOf<FieldObject>(report, "D", 2).Suppress(true);
    int footers = 0;
    const auto details = sectionOf(report, "D").format([&](const Object&) {
        if (id.Value().as<int>() == 10002) product.Suppress(false);
    });
    report.Areas().Item("RF").Suppress(true);
    const auto footer = sectionOf(report, "RF").format([&](const Object&) { ++footers; });
    const std::string file = folder.path("values");
    exportTo(report, file, qvEFTCommaSeparatedValues);
    EXPECT_EQ(runShell("tr -d '\"\r' <" + file),
              runSqlite(database,
                        "SELECT Id || ',' || iif(Id = 10002, Product, '') || ',' || CustomerId FROM Orders "
                        "WHERE Id <= 10003"));
    EXPECT_EQ(footers, 1);
    exportTo(report, file, qvEFTRecordStyle);
    EXPECT_THAT(rowsOfText(folder.read("values")),
                testing::ElementsAre("10001|3\r", "10002 Olive oil, 5 l|10\r", "10003|11\r"));
    exportTo(report, file, qvEFTExcel97);
    EXPECT_EQ(runShell("/usr/bin/python3 -c 'import xlrd; print(xlrd.open_workbook(\"" + file +
                       "\").sheets()[0].ncols)'"),
              "3\n");
}

TEST_F(HostedExports, GiveEachAmountInAWorkbookItsOwnCurrency) {
    const Report report = newReport({"Orders"});
    report.RecordSelectionFormula("{Orders.Id} <= 10002");
    show(report, "D", {"{Orders.Price}"});
    objectOf<FieldObject>(report, "D", 1)
        .CurrencySymbolType(qvCSTFloatingSymbol)
        .ConditionFormula(qvCurrencySymbolConditionFormulaType,
                          "if {Orders.Id} = 10001 then 'EUR' else 'CHF'");
    exportTo(report, folder.path("book"), qvEFTExcel97);
    EXPECT_EQ(
        runShell("/usr/bin/python3 -c 'import xlrd; book = xlrd.open_workbook(\"" + folder.path("book") +
                 "\", formatting_info=True); print(*(book.format_map[book.xf_list[row[0].xf_index]."
                 "format_key].format_str for row in book.sheets()[0].get_rows()))'"),
        "\\E\\U\\R#,##0.00 \\C\\H\\F#,##0.00\n");
}

// The column may have longer texts, but declares 30 characters, so the formula gets room for 30, too.
TEST_F(HostedExports, GiveAFormulaTheRoomOfItsColumn) {
    runSqlite(database, "CREATE TABLE Places (City VARCHAR(30)); INSERT INTO Places VALUES ('Leeds')");
    const Report report = newReport({"Places"});
    report.FormulaFields().Add("F", "UpperCase({Places.City})");
    show(report, "D", {"{@F}", "{Places.City}"});
    exportTo(report, folder.path("values"), qvEFTRecordStyle);
    const std::string line = folder.read("values");
    EXPECT_EQ(line.find("LEEDS"), 0u);
    EXPECT_EQ(line.find("Leeds"), 31u);
}

TEST_F(HostedExports, RefuseOptionsOnlyWhereTheFileWouldBeWrong) {
    const Report report = newReport({"Orders"});
    report.RecordSelectionFormula("{Orders.Id} <= 10003");
    show(report, "D", {"{Orders.Product}", "{Orders.Id}"});
    const auto options = report.ExportOptions();
    const std::string file = folder.path("out");
    const struct {
        QVExportFormatType format;
        std::function<void()> mistake;
        const char* advice;
        std::function<void()> correction;
    } refused[] = {{qvEFTCharSeparatedValues, [&] { options.CharStringDelimiter(","); }, "set another",
                    [&] { options.CharFieldDelimiter(";"); }},
                   {qvEFTCharSeparatedValues, [&] { options.CharFieldDelimiter("\""); }, "set another",
                    [&] { options.CharStringDelimiter("''"); }},
                   {qvEFTCharSeparatedValues, [&] { options.CharStringDelimiter("\n"); }, "set another",
                    [&] { options.CharStringDelimiter(""); }},
                   {qvEFTPortableDocFormat, [&] { options.PDFExportAllPages(false).PDFFirstPageNumber(2); },
                    "PDFLastPageNumber only 1", [&] { options.PDFFirstPageNumber(0); }},
                   {qvEFTExcel97, [&] { options.ExcelExportAllPages(false).ExcelLastPageNumber(1); },
                    "has no pages", [&] { options.ExcelLastPageNumber(-1); }},
                   {qvEFTExcel50, [&] { options.ExcelExportAllPages(false).ExcelLastPageNumber(1); },
                    "has no pages", [&] { options.ExcelLastPageNumber(-1); }}};
    for (const auto& [format, mistake, advice, correction] : refused) {
        options.Reset();
        mistake();
        EXPECT_THAT(failureOf([&] { exportTo(report, file, format); }).text, testing::HasSubstr(advice));
        EXPECT_FALSE(std::filesystem::exists(file));
        correction();
        exportTo(report, file, format);
        EXPECT_TRUE(std::filesystem::remove(file)) << advice;
    }

    const std::pair<QVExportFormatType, std::function<void()>> idle[] = {
        {qvEFTExcel97, [&] { options.ExcelUseWorksheetFunctions(true).ExcelConstantColumnWidth(0); }},
        {qvEFTExcel80Tabular, [&] { options.ExcelUseTabularFormat(false); }},
        {qvEFTPaginatedText,
         [&] { options.UseDefaultCharactersPerInch(false).UserDefinedCharactersPerInch(-1); }},
        {qvEFTPortableDocFormat, [&] { options.PDFFirstPageNumber(-1).NumberOfLinesPerPage(-1); }},
        {qvEFTCharSeparatedValues, [&] { options.CharStringDelimiter("\"<>"); }}};
    const auto contentsOf = [&](QVExportFormatType format) {
        exportTo(report, file, format);
        if (format == qvEFTPortableDocFormat) return textOfPdf(file);
        if (format != qvEFTExcel97 && format != qvEFTExcel80Tabular) return folder.read("out");
        return runShell("/usr/bin/python3 -c 'import xlrd; print(list(xlrd.open_workbook(\"" + file +
                        "\").sheets()[0].get_rows()))'");
    };
    for (const auto& [format, call] : idle) {
        options.Reset();
        const std::string usual = contentsOf(format);
        call();
        EXPECT_EQ(contentsOf(format), usual);
    }
    options.Reset();
    options.CharFieldDelimiter("\r\n");
    EXPECT_THAT(contentsOf(qvEFTCharSeparatedValues), testing::HasSubstr("kg\r\n10001"));
}

TEST_F(HostedExports, HaveTheFormatsOfTheReportOnlyForTheTypesThatTheHostNames) {
    const Report report = newReport({"Orders"});
    report.RecordSelectionFormula("{Orders.Id} = 10001");
    addFormula(report, "Time", "CTime (10, 20, 30)");
    const auto details = sectionOf(report, "D");
    details.AddFieldObject("{Orders.Id}", 0, 0).ThousandsSeparators(false).DecimalPlaces(1);
    details.AddFieldObject("{@Time}", 3000, 0).HourMinuteSeparator("h").AmString("");
    const auto options = report.ExportOptions().CharFieldDelimiter(";");
    const struct {
        bool numbers, dates;
        const char* line;
    } cases[] = {
        {false, false, "10001;10:20:30"}, {true, false, "10001.0;10:20:30"}, {false, true, "10001;10h20:30"}};
    for (const auto& [numbers, dates, line] : cases) {
        options.UseReportNumberFormat(numbers).UseReportDateFormat(dates);
        exportTo(report, folder.path("values"), qvEFTCharSeparatedValues);
        EXPECT_THAT(rowsOfText(runShell("tr -d '\"\r' <" + folder.path("values"))),
                    testing::ElementsAre(line));
    }
}

TEST_F(HostedExports, FailOnAFullDisk) {
    const Report report = newReport({"Orders"});
    show(report, "D", {"{Orders.Id}"});
    EXPECT_THAT(failureOf([&] { exportTo(report, "/dev/full", qvEFTText); }).text,
                testing::HasSubstr("No space left"));
}

// Batches of records have a limit in bytes, so these long records end them before they have their usual
// number.
TEST_F(HostedExports, HaveLongRecordsInTheirOrder) {
    runSqlite(database,
              "CREATE TABLE Notes AS SELECT value AS Id, hex(zeroblob(value % 500)) AS Note "
              "FROM generate_series(1, 3000)");
    const Report report = newReport({"Notes"});
    show(report, "D", {"{Notes.Id}", "{Notes.Note}"});
    report.RecordSortFields().Add("{Notes.Id}", qvDescendingOrder);
    const std::string file = folder.path("values");
    exportTo(report, file, qvEFTCommaSeparatedValues);
    EXPECT_EQ(runShell("tr -d '\"\r' <" + file),
              runSqlite(database, "SELECT Id || ',' || Note FROM Notes ORDER BY Id DESC"));
}

TEST_F(HostedExports, MakeTheFileThatWasNamedForTheFormat) {
    const Report report = newReport({"Orders"});
    show(report, "D", {"{Orders.Id}"});
    const auto options = report.ExportOptions();
    const auto expectFile = [&](const std::string& name) {
        report.Export(false);
        EXPECT_TRUE(std::filesystem::remove(folder.path(name))) << name;
    };
    options.FormatType(qvEFTHTML40).DestinationType(qvEDTDiskFile);
    options.DiskFileName(folder.path("any.html"));
    expectFile("any.html");
    options.HTMLEnableSeparatedPages(true);
    expectFile("any.html");
    expectFile("any2.html");
    options.HTMLFileName(folder.path("own.html")).DiskFileName(folder.path("later"));
    expectFile("own.html");
    expectFile("own2.html");
    options.FormatType(qvEFTXML);
    expectFile("later");
}

}  // namespace
}  // namespace varnock
