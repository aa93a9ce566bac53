#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;

TEST_F(ModelTest, GroupsHaveTheSameNamesOnPagesInRecordExportsAndForFormatEvents) {
    runSqlite(database,
              "CREATE TABLE Shifts (Start DATETIME, Day DATE, Break TIME, Pay DECIMAL(8,2), Night BOOLEAN);"
              "INSERT INTO Shifts VALUES ('2024-01-08 06:30:00', '2024-01-08', '10:15:00', 1204.5, 0),"
              "('2024-02-29 22:00:00', '2024-02-29', '23:45:00', -12, 1)");
    // Prints the names from all files, but only once if the files agree.
    folder.write("reader.py", R"(
import csv, sys, xml.etree.ElementTree as tree, xlrd
comma, tab, xml, sheet = sys.argv[1:]
readings = [[row[0] for row in csv.reader(open(comma, newline=''))],
            [row[0] for row in csv.reader(open(tab, newline=''), 'excel-tab')],
            [value.text for value in tree.parse(xml).iter('Value')],
            [value.text for value in tree.parse(xml).iter('FormattedValue')],
            [row[0].value for row in xlrd.open_workbook(sheet).sheets()[0].get_rows()]]
print(*{'\n'.join(map(str, names)) for names in readings}, sep='\n\n'))");

    struct Case {
        const char* column;
        QVGroupCondition condition;
        std::vector<std::string> names;
        bool hasOthers = false;
    };
    const Case cases[] = {
        {"Day", qvGCMonthly, {"1/2024", "2/2024"}},    {"Start", qvGCDaily, {"1/8/2024", "2/29/2024"}},
        {"Break", qvGCByHour, {"10:00AM", "11:00PM"}}, {"Night", qvGCAnyValue, {"False", "True"}},
        {"Pay", qvGCAnyValue, {"-12.00", "1,204.50"}}, {"Pay", qvGCAnyValue, {"1,204.50", "Others"}, true}};
    for (const auto& [column, condition, names, hasOthers] : cases) {
        SCOPED_TRACE(column);
        const auto report = newReport({"Shifts"});
        report.AddGroup(0, columnOf(report, column), condition, qvAscendingOrder);
        if (hasOthers) {
            const auto sum = sectionOf(report, "GF1").AddSummaryFieldObject("{Shifts.Pay}", qvSTSum, 0, 0);
            areaOf(report, "GH1")
                .TopOrBottomNGroupSortOrder(qvTopNGroups)
                .TopOrBottomNSortField(sum.Field())
                .NumberOfTopOrBottomNGroups(1)
                .DiscardOtherGroups(false);
        }
        for (const char* hidden : {"D", "GF1"}) sectionOf(report, hidden).Suppress(true);
        const auto header = sectionOf(report, "GH1");
        const auto name = report.GroupNameFields().Item(1);
        const auto field = header.AddFieldObject(name, 0, 0);
        std::vector<std::string> heard;
        {
            const auto listener = header.format([&] { heard.push_back(field.Value().as<std::string>()); });
            EXPECT_EQ(printedRows(report), names);
        }
        EXPECT_EQ(heard, names);

        std::string files;
        for (const auto format :
             {qvEFTCommaSeparatedValues, qvEFTTabSeparatedValues, qvEFTXML, qvEFTExcel97}) {
            files += " " + folder.path(std::to_string(format));
            exportTo(report, folder.path(std::to_string(format)), format);
        }
        const std::string read = runShell("/usr/bin/python3 -X utf8 " + folder.path("reader.py") + files);
        EXPECT_EQ(rowsOfText(read), names);
    }
}

TEST_F(ModelTest, AGroupKeepsTheNameOfItsFirstRecordToItsEnd) {
    runSqlite(database,
              "CREATE TABLE Cups (Id INTEGER, Drink TEXT, Hot BOOLEAN);"
              "INSERT INTO Cups VALUES (1, 'Tea', 1), (2, 'tea', 0), (3, 'TEA', 0)");
    const struct {
        const char* column;
        QVGroupCondition condition;
        const char* call;
        const char* formula;
        const char* name;
    } cases[] = {{"Drink", qvGCAnyValue, "GroupName({Cups.Drink})", "", "Tea"},
                 {"Hot", qvGCToYes, "GroupName({Cups.Hot}, 'change to Yes')", "", "True"},
                 {"Drink", qvGCAnyValue, "GroupName({Cups.Drink})", "ToText({Cups.Id}, 0) + '.'", "1."}};
    for (const auto& [column, condition, call, formula, name] : cases) {
        const auto report = newReport({"Cups"});
        report.AddGroup(0, columnOf(report, column), condition, qvOriginalOrder);
        if (*formula) report.GroupNameFields()[1].GroupNameConditionFormula(formula);
        areaOf(report, "GH1").RepeatGroupHeader(true);
        // The details need an object, because an empty section starts no page.
        sectionOf(report, "D").NewPageAfter(true).AddLineObject(0, 0, 1000, 0);
        addFormula(report, "Name", call);
        sectionOf(report, "GH1").AddFieldObject(report.GroupNameFields()[1], 0, 0);
        sectionOf(report, "GF1").AddFieldObject(report.GroupNameFields()[1], 0, 0);
        sectionOf(report, "GF1").AddFieldObject("{@Name}", 4000, 0);
        const std::vector<std::string> rows = printedRows(report);
        EXPECT_GE(rows.size(), 4u);
        EXPECT_EQ(rows.back(), std::string(name) + '|' + name);
        EXPECT_EQ(std::ranges::count(rows, name), std::ssize(rows) - 1) << column << formula;
    }
}

TEST_F(ModelTest, FormulasFormatGroupNamesAndAskForTheUsersCurrencySymbol) {
    runSqlite(database,
              "CREATE TABLE T (N DECIMAL(8,2), Day DATE); INSERT INTO T VALUES (1000.5, '2024-03-01')");
    const struct {
        const char* column;
        int option;
        const char* formula;
        const char* asField;
        const char* asGroup;
    } cases[] = {{"N", qvNDecimalPlacesConditionFormulaType, "0", "1,001", "1,001"},
                 {"N", qvDecimalSymbolConditionFormulaType,
                  "if CurrentFieldValue = CurrentFieldValue then ':'", "1,000:50", "1,000:50"},
                 {"N", qvCurrencySymbolFormatConditionFormulaType, "qvFloatingCurrencySymbol", "$1,000.50",
                  "$1,000.50"},
                 {"N", qvCurrencySymbolConditionFormulaType, "'x'", "1,000.50", "1,000.50"},
                 {"Day", qvMonthFormatConditionFormulaType, "qvLongMonth", "March/1/2024", "March/1/2024"}};
    for (const auto& [column, option, formula, asField, asGroup] : cases) {
        const std::string name = std::string("{T.") + column + "}";
        const auto report = newReport({"T"});
        report.AddGroup(0, columnOf(report, column), *column == 'D' ? qvGCDaily : qvGCAnyValue,
                        qvAscendingOrder);
        for (const std::string& field : {name, "GroupName(" + name + ")"})
            sectionOf(report, "GF1")
                .AddFieldObject(field, 0, 0)
                .Width(3000)
                .ConditionFormula(option, formula);
        objectOf<FieldObject>(report, "GF1", 2).Left(4000);
        EXPECT_EQ(printedRows(report), std::vector{std::string(asField) + '|' + asGroup}) << formula;
    }
}

TEST_F(ModelTest, InRepeatedGroupHeaderIsTrueOnlyWhereAHeaderIsPrintedAgain) {
    const auto report = newReport({"Orders"});
    addFormula(report, "Again", "InRepeatedGroupHeader");
    for (const char* column : {"Product", "Id"}) {
        report.AddGroup(-1, columnOf(report, column), qvGCAnyValue, qvAscendingOrder);
    }
    for (const char* hidden : {"D", "GF1", "GF2"}) sectionOf(report, hidden).Suppress(true);
    // If a page ends between the inner header's two sections, the next page repeats the first one.
    const auto second = areaOf(report, "GH2").Sections().Add();
    for (const char* group : {"GH1", "GH2"}) {
        areaOf(report, group).RepeatGroupHeader(true).Sections()[1].AddFieldObject("{@Again}", 0, 0);
    }
    second.AddFieldObject("{Orders.Id}", 0, 0).ThousandsSeparators(false).DecimalPlaces(0);
    second.AddFieldObject("{@Again}", 2600, 0);
    second.ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, "{@Again}");
    std::vector<std::string> rows = printedRows(report);
    EXPECT_GT(std::erase(rows, "True"), 0u);
    std::erase(rows, "False");
    EXPECT_EQ(rows, sqlRows("SELECT Id || '|False' FROM Orders ORDER BY Product, Id"));
}

}  // namespace
}  // namespace varnock
