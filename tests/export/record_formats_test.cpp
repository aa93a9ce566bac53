// Export formats that are made from records.
#include "export/exported_sales.h"
#include "platform/com/safe_array.h"
#include "platform/drawing/jpeg_files.h"
#include "support/photograph.h"

namespace varnock {
namespace {

using enum ExportFormatType;

// Returns the file's rows as lines with "|" between the values, which is how the database answers queries.
std::string rowsOfCsv(const TempFolder& folder, const std::string& path) {
    return askPython(folder, path, R"(
import csv
for row in csv.reader(open(path, newline=''), strict=True): print('|'.join(row)))");
}

void showOrders(ExportedSales& sales, std::initializer_list<const char16_t*> names) {
    for (const char16_t* name : names)
        sales.addField(sales.field(name), sales.details(),
                       designs::column(static_cast<LONG>(sales.details().objects().size())));
}

TEST(SeparatedValues, EqualTheResultsOfSqlWithARowForEachHeaderAndFooter) {
    ExportedSales sales(200, 1);
    sales.query("UPDATE Orders SET City = 'Köln, \"Süd\"' || char(10) || 'below' WHERE Id % 5 = 0");
    sales.addText(u"Title", sales.header(0), designs::column(0));
    sales.addText(u"Heading", sales.pageHeader(), designs::column(0));
    sales.addField(sales.field(u"Orders.Region"), sales.header(1), designs::column(0));
    showOrders(sales, {u"Orders.Id", u"Orders.City", u"Orders.Day", u"Orders.Note"});
    sales.addField(sales.total(1, u"Orders.Id"), sales.footer(1), designs::column(0));
    sales.addField(sales.total(0, u"Orders.Id"), sales.footer(0), designs::column(0));
    std::string expected = "Title\nHeading\n";
    for (const std::string region : {"East", "North", "South", "West"}) {
        const std::string rows = " FROM Orders WHERE Region = '" + region + "';";
        expected += region + "\n" +
                    sales.query("SELECT Id, ifnull(City, ''), Day, ifnull(Note, '')" + rows +
                                "SELECT sum(Id)" + rows);
    }
    EXPECT_EQ(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)), expected + "20100\n");
}

TEST(SeparatedValues, TakeTheHostsDelimitersAndTheReportsFormats) {
    ExportedSales sales(1);
    sales.query("UPDATE Orders SET Amount = 1234.5, City = 'it''s'");
    showOrders(sales, {u"Orders.City", u"Orders.Amount"});
    sales.options.charFieldDelimiter = u";";
    sales.options.charStringDelimiter = u"'";
    EXPECT_EQ(sales.textAs(charSeparatedValues), "'it''s';1234.5\r\n");
    sales.options.useReportNumberFormat = true;
    EXPECT_EQ(sales.textAs(commaSeparatedValues), "\"it's\",\"1,234.50\"\r\n");
}

TEST(RecordExports, RunPrintTimeFormulasAndLeaveOutWhatIsSuppressed) {
    ExportedSales sales(6);
    const CString sum = u"WhilePrintingRecords; NumberVar sum";
    sales.addField(sales.addFormula(u"Add", sum + u"; sum := sum + {Orders.Id}"), sales.details(),
                   designs::column(0));
    sales.addField(sales.addFormula(u"Show", sum), sales.footer(0), designs::column(0));
    sales.details().setConditionFormula(
        addCondition(sales.fields(), ConditionId::sectionVisibility, u"{Orders.Id} Mod 2 = 0"),
        ConditionId::sectionVisibility);
    EXPECT_EQ(sales.textAs(commaSeparatedValues), "1\r\n6\r\n15\r\n21\r\n");
    sales.select(u"{Orders.Id} < 0");
    EXPECT_EQ(sales.textAs(commaSeparatedValues), "0\r\n");
}

TEST(RecordExports, RunTheFormulasOfSuppressedAreas) {
    const CString sum = u"WhilePrintingRecords; NumberVar sum";
    const CString add = sum + u" := sum + {Orders.Id}";
    const std::function<void(ExportedSales&)> cases[] = {
        [&](auto& sales) {
            sales.addText(u"", sales.details(), designs::column(0))
                .insertFieldElement(&sales.addFormula(u"Add", add), sales.font(), 0, 0);
        },
        [&](auto& sales) {
            sales.addFormula(u"Add", add);
            sales.addField(sales.addFormula(u"Twice", u"2 * {@Add}"), sales.details(), designs::column(0));
        },
        [&](auto& sales) {
            sales.details().setConditionFormula(
                addCondition(sales.fields(), ConditionId::newPageAfter, add + u"; False"),
                ConditionId::newPageAfter);
        },
    };
    for (const auto& design : cases) {
        ExportedSales sales(6);
        design(sales);
        sales.details().area()->options().visible = false;
        sales.addField(sales.addFormula(u"Show", sum), sales.footer(0), designs::column(0));
        EXPECT_EQ(sales.texts(), std::vector<std::string>{"21.00\n"});
        EXPECT_EQ(sales.textAs(commaSeparatedValues), "21\r\n");
    }
}

TEST(RecordExports, ChangeVariablesAsPagesDo) {
    const CString count = u"WhilePrintingRecords; NumberVar count";
    const auto begin = [&](ExportedSales& sales) {
        sales.addField(sales.addFormula(u"Begin", count + u" := 10"), sales.pageHeader(), designs::column(0));
        sales.pageHeader().ownOptions().visible = false;
    };
    const auto goOn = [&](ExportedSales& sales) {
        sales.details().setConditionFormula(
            addCondition(sales.fields(), ConditionId::sectionVisibility, count + u" := count + 1; False"),
            ConditionId::sectionVisibility);
    };
    const std::pair<std::function<void(ExportedSales&)>, std::vector<std::string>> cases[] = {
        {begin, {"11", "12", "13"}}, {goOn, {"1", "3", "5"}}};
    for (const auto& [design, values] : cases) {
        ExportedSales sales(3);
        design(sales);
        sales.addField(sales.addFormula(u"Sum", count + u"; count + {Orders.Id}"), sales.details(),
                       designs::column(0));
        std::string ofPages, ofRows;
        for (const std::string& value : values) ofPages += value + ".00\n";
        EXPECT_EQ(sales.texts(), std::vector{ofPages});
        const std::multiset<std::string> words(values.begin(), values.end());
        EXPECT_EQ(wordsOf(sales.textAs(commaSeparatedValues)), words);
        EXPECT_EQ(wordsOf(sales.textAs(recordStyle)), words);

        Variant rows;
        LONG rowCount = 3;
        ASSERT_EQ(sales.request.getNextRows(1, rowCount, rows,
                                            [](auto&) { return std::vector<RDFieldDefinition*>(); }),
                  S_OK);
        const SafeArrayAccess<VARIANT> cells(*rows.array);
        for (std::uint64_t sum = rows.array->elementCount() - 3; sum < rows.array->elementCount(); ++sum) {
            Variant cell;
            variantChangeType(cell, cells.elements()[sum], 0, VT_BSTR);
            ofRows += toUtf8(cell.textView()) + " ";
        }
        EXPECT_EQ(wordsOf(ofRows), words);
    }
}

TEST(RecordExports, RunTheFormatsOfObjectsAsPagesDo) {
    ExportedSales sales(3);
    for (const LONG column : {1, 0}) {
        RDTextObject& text =
            sales.addText(column ? u"right" : u"left", sales.details(), designs::column(column));
        text.formatToChange().setConditionFormula(
            addCondition(sales.fields(), ConditionId::objectVisibility,
                         u"NumberVar count; count := count + 1; count Mod 3 = 1"),
            ConditionId::objectVisibility);
        text.borderToChange().setConditionFormula(
            addCondition(sales.fields(), ConditionId::borderColour,
                         u"NumberVar drawn := drawn + {Orders.Id}; Black"),
            ConditionId::borderColour);
    }
    sales.addField(sales.addFormula(u"Drawn", u"WhilePrintingRecords; NumberVar drawn"), sales.footer(0),
                   designs::column(0));
    EXPECT_EQ(sales.textAs(tabSeparatedText), "left\t\r\n\tright\r\nleft\tright\r\n12.00\r\n");
    EXPECT_EQ(sales.textAs(commaSeparatedValues), "\"left\",\r\n,\"right\"\r\n\"left\",\"right\"\r\n12\r\n");
}

TEST(RecordExports, UseSharedVariablesOfSubreportsThatTheFormatLeavesOut) {
    ExportedSales sales(2);
    const CString total = u"WhilePrintingRecords; Shared NumberVar total";
    const PageDesigner inner = sales.addSubreportOfOrders(sales.header(0), {0, 0, 6000, 300});
    inner.addField(inner.addFormula(u"Add", total + u" := total + {Orders.Id}"), inner.details(),
                   designs::column(0));
    sales.addField(sales.addFormula(u"Share", total + u"; {Orders.Id} / total * 3"), sales.details(),
                   designs::column(0));
    EXPECT_EQ(wordsOf(sales.textAs(recordStyle)), (std::multiset<std::string>{"1", "2"}));
    EXPECT_EQ(askPython(sales.folder, sales.exportAs(excel80Tabular),
                        "import xlrd\nprint(xlrd.open_workbook(path).sheets()[0].col_values(0))"),
              "[1.0, 2.0]\n");
}

TEST(RecordExports, HaveOnlyTheTotalsOfHiddenGroups) {
    ExportedSales sales(300, 2);
    showOrders(sales, {u"Orders.Id"});
    sales.addField(sales.field(u"Orders.Region"), sales.header(1), designs::column(0));
    for (const LONG level : {1, 2})
        sales.addField(sales.total(level, u"Orders.Id"), sales.footer(level), designs::column(0));
    sales.details().area()->options().showArea = false;
    const std::string ofRegions = "SELECT Region || char(10) || sum(Id) FROM Orders GROUP BY Region;";
    EXPECT_EQ(wordsOf(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues))),
              wordsOf(sales.query(ofRegions + "SELECT sum(Id) FROM Orders GROUP BY Region, City")));
    for (RDSection* hidden : {&sales.header(2), &sales.footer(2)}) hidden->area()->options().showArea = false;
    sales.report().setModified();
    EXPECT_EQ(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)), sales.query(ofRegions));
}

TEST(RecordExports, SuppressDuplicatesOnlyAmongTheDetailsOfAGroupAsPagesDo) {
    ExportedSales sales(4, 1);
    sales.query("UPDATE Orders SET Region = Id > 2, City = 'Oslo'");
    const auto addCity = [&](RDSection& to, WORD column) {
        sales.addField(sales.field(u"Orders.City"), to, designs::column(column))
            .fieldFormatToChange()
            .common()
            .suppressIfDuplicated = true;
    };
    addCity(sales.header(1), 0);
    addCity(sales.footer(1), 0);
    showOrders(sales, {u"Orders.Id"});
    addCity(sales.details(), 1);
    // The details have two sections, so both show the city in the first record of a group.
    RDAreaPair& details = *sales.details().area()->areaPair();
    sales.report().addSection(details.createSection(true, 1));
    addCity(*sales.details().area()->sections().back(), 0);
    EXPECT_EQ(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)),
              "Oslo\n1|Oslo\nOslo\n2|\n\nOslo\nOslo\n3|Oslo\nOslo\n4|\n\nOslo\n");
    EXPECT_EQ(sales.texts(), std::vector<std::string>{"Oslo\n1.00|Oslo\nOslo\n2.00\nOslo\nOslo\n3.00|Oslo\n"
                                                      "Oslo\n4.00\nOslo\n"});
}

TEST(RecordExports, CompareDuplicatesWithTheLastShownRecordAsPagesDo) {
    ExportedSales sales(5);
    sales.query("UPDATE Orders SET City = CASE Id WHEN 1 THEN 'Oslo' ELSE 'Rome' END");
    showOrders(sales, {u"Orders.City", u"Orders.Id"});
    static_cast<RDFieldObject&>(*sales.details().objects()[0])
        .fieldFormatToChange()
        .common()
        .suppressIfDuplicated = true;
    sales.details().setConditionFormula(
        addCondition(sales.fields(), ConditionId::sectionVisibility, u"{Orders.Id} in [2, 4]"),
        ConditionId::sectionVisibility);
    EXPECT_EQ(sales.texts(), std::vector<std::string>{"Oslo|1.00\nRome|3.00\n5.00\n"});
    EXPECT_EQ(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)), "Oslo|1\nRome|3\n|5\n");
}

TEST(RecordExports, HaveFifteenDigitsWithoutRoundingErrors) {
    ExportedSales sales(1);
    sales.query(
        "CREATE TABLE Sums (Sum REAL); INSERT INTO Sums VALUES (99999999999.9999), (-981532772662.289), "
        "(0.1 + 0.2), (-0.5)");
    sales.addTable(sales.folder.text("sales.db"), u"Sums");
    showOrders(sales, {u"Sums.Sum"});
    EXPECT_EQ(sales.textAs(commaSeparatedValues), "99999999999.9999\r\n-981532772662.289\r\n0.3\r\n-0.5\r\n");
}

TEST(RecordExports, ShowAValueAgainAfterABlankLineAsPagesDo) {
    ExportedSales sales(5);
    sales.query("UPDATE Orders SET City = CASE WHEN Id IN (1, 3) THEN NULL ELSE 'Oslo' END");
    showOrders(sales, {u"Orders.City"});
    static_cast<RDFieldObject&>(*sales.details().objects()[0])
        .fieldFormatToChange()
        .common()
        .suppressIfDuplicated = true;
    // The label is hidden in the first row, so the second row is the first to show it.
    RDTextObject& label = sales.addText(u"from", sales.details(), designs::column(1));
    label.setSuppressIfDuplicated(true);
    label.formatToChange().setConditionFormula(
        addCondition(sales.fields(), ConditionId::objectVisibility, u"IsNull({Orders.City})"),
        ConditionId::objectVisibility);
    sales.details().ownOptions().suppressIfBlank = true;
    EXPECT_EQ(sales.texts(), std::vector<std::string>{"Oslo|from\nOslo\n"});
    EXPECT_EQ(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)),
              "Oslo|from\nOslo|from\n|from\n");  // each row contains the label
}

TEST(RecordExports, HaveKeysOfSixteenDigitsInFull) {
    ExportedSales sales(1);
    sales.query(
        "CREATE TABLE Keys (Key BIGINT); INSERT INTO Keys VALUES (1735300000123456), (-5764607523034234), "
        "(9007199254740993)");
    sales.addTable(sales.folder.text("sales.db"), u"Keys");
    showOrders(sales, {u"Keys.Key"});
    EXPECT_EQ(sales.textAs(commaSeparatedValues),
              "1735300000123456\r\n-5764607523034234\r\n9.00719925474099e+15\r\n");
    EXPECT_EQ(askPython(sales.folder, sales.exportAs(excel97),
                        "import xlrd\nprint(xlrd.open_workbook(path).sheets()[0].cell_value(0, 0))"),
              "1735300000123456.0\n");
}

TEST(RecordExports, TellWhyAFormulaFails) {
    ExportedSales sales(6);
    sales.addField(sales.addFormula(u"Ratio", u"WhilePrintingRecords; 1 / (4 - {Orders.Id})"),
                   sales.details(), designs::column(0));
    EXPECT_TRUE(failed(sales.tryExport(commaSeparatedValues, "out")));
    EXPECT_THAT(lastErrorChain(), HasSubstr("Division by zero"));
    EXPECT_TRUE(sales.files().empty());
}

TEST(RecordExports, HaveSubreportsInPlaceWithTheirSharedVariables) {
    ExportedSales sales(8);
    designs::subreports(sales);
    sales.exportAs(portableDocFormat);
    sales.exportAs(commaSeparatedValues);
    EXPECT_EQ(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)),
              "East\n4|1\n8|2\n2\nNorth\n3|3\n7|4\n4\nSouth\n2|5\n6|6\n6\nWest\n1|7\n5|8\n8\n");
}

TEST(RecordExports, HaveTheDetailsOfReportsWithoutColumns) {
    ExportedSales sales(3);
    const CString sum = u"WhilePrintingRecords; Shared NumberVar sum";
    sales.addField(sales.addFormula(u"Sum", sum + u"; sum := sum + {Orders.Id}"), sales.details(),
                   designs::column(0));
    const PageDesigner inner = sales.addSubreportOfOrders(sales.footer(0), {0, 0, 6000, 300});
    inner.addField(inner.addFormula(u"Sum", sum), inner.details(), designs::column(0));
    EXPECT_EQ(sales.textAs(commaSeparatedValues), "1\r\n3\r\n6\r\n6\r\n");

    ExportedSales letter(3);
    letter.addField(letter.addFormula(u"Dear", u"'Dear reader'"), letter.details(), designs::column(0));
    EXPECT_EQ(letter.textAs(commaSeparatedValues), "\"Dear reader\"\r\n");
    EXPECT_THAT(letter.textAs(recordStyle), HasSubstr("Dear reader"));
    letter.select(u"1 = 2");
    EXPECT_EQ(letter.textAs(commaSeparatedValues), "");
}

// Adds a cross-tab that sums up the numbers of the orders by region and by two cities.
RDCrossTabObject& addSumsByCity(ExportedSales& sales) {
    sales.query("UPDATE Orders SET Amount = Id, City = iif(Id <= 4, 'A', 'B')");
    RDCrossTabObject& grid =
        designs::addCrossTab(sales, sales.header(0), {u"Orders.Region"}, {u"Orders.City"});
    grid.style().totalsFirst = {false, false};
    return grid;
}

TEST(RecordExports, HaveTheCellsOfCrossTabs) {
    ExportedSales sales(8);
    sales.query("DELETE FROM Orders WHERE Id = 8");
    RDCrossTabObject& grid = addSumsByCity(sales);
    EXPECT_EQ(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)),
              "|A|B|Total\nEast|4|0|4\nNorth|3|7|10\nSouth|2|6|8\nWest|1|5|6\nTotal|10|18|28\n");
    EXPECT_THAT(sales.textAs(reportDefinition), HasSubstr("Summary: Sum of Orders.Amount"));

    sales.query("UPDATE Orders SET Amount = NULL WHERE Region = 'South'");
    sales.request.discardSavedData();
    grid.style().suppressEmpty.rows = true;
    EXPECT_THAT(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)),
                testing::AllOf(HasSubstr("North"), testing::Not(HasSubstr("South"))));

    sales.query("DELETE FROM Orders WHERE Region > 'North'");
    ASSERT_EQ(grid.addRow(sales.field(u"Orders.City")), errors::none);
    sales.request.discardSavedData();
    EXPECT_EQ(
        rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)),
        "||A|B|Total\nEast|A|4|0|4\nEast|Total|4|0|4\nNorth|A|3|0|3\nNorth|B|0|7|7\nNorth|Total|3|7|10\n"
        "Total||7|7|14\n");

    // Suppressing the labels removes the column of the outer group. The innermost group keeps its labels,
    // because its column also shows the labels of totals.
    for (const WORD group : {1, 2}) {
        auto& of = static_cast<RDCrossTabGroup&>(*grid.getEntry(GridAxis::rows, group));
        RDGroupOptions options = of.groupOptions();
        options.suppressLabel = true;
        of.setGroupOptions(options);
    }
    EXPECT_EQ(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)),
              "|A|B|Total\nA|4|0|4\nTotal|4|0|4\nA|3|0|3\nB|0|7|7\nTotal|3|7|10\nTotal|7|7|14\n");

    ASSERT_EQ(grid.addSummary({.field = &sales.field(u"Orders.Id"), .operation = QVSummaryType::maximum}),
              errors::none);
    ASSERT_EQ(grid.setSummaryOrientation(FieldArrangement::sideBySide), errors::none);
    sales.request.discardSavedData();
    EXPECT_EQ(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)),
              "|A|A|B|B|Total|Total\nA|4|4|0||4|4\nTotal|4|4|0||4|4\nA|3|3|0||3|3\nB|0||7|7|7|7\n"
              "Total|3|3|7|7|10|7\nTotal|7|4|7|7|14|7\n");
}

// Sets a condition of an object in a cross-tab. Its formula can use the value of the cell.
void setCellCondition(ExportedSales& sales, RDReportObject& object, auto& format, ConditionId id,
                      const CString& text) {
    RDFormulaFieldDefinition* const formula = addCondition(sales.fields(), id, text);
    EXPECT_EQ(formula->setFormattedObjectAndCompile(&object, object.getFieldDefinition()), errors::none);
    format.setConditionFormula(formula, id);
}

TEST(RecordExports, ShowTheCellsOfCrossTabsAsTheirFormulasSay) {
    ExportedSales sales(3);
    sales.query("UPDATE Orders SET Amount = Id");
    RDCrossTabObject& grid = designs::addCrossTab(sales, sales.header(0), {u"Orders.Region"}, {});
    const auto setCondition = [&](RDReportObject* object, auto& format, ConditionId id, const CString& text) {
        setCellCondition(sales, *object, format, id, text);
    };
    RDFieldObject* const cell = grid.getCell(1, 0)->getObjectAt(0);
    setCondition(cell, cell->fontColourToChange(), ConditionId::fontColour,
                 u"If GridRowColumnValue('Orders.Region') = 'West' Then Red Else Blue");
    setCondition(cell, cell->fieldFormatToChange().number(), ConditionId::decimalPlaces,
                 u"CurrentFieldValue");
    setCondition(cell, cell->formatToChange(), ConditionId::objectVisibility, u"CurrentFieldValue = 2");
    auto* const region = static_cast<RDFieldObject*>(grid.getEntry(GridAxis::rows, 1)->headerObject());
    setCondition(region, region->fontColourToChange(), ConditionId::fontColour,
                 u"If CurrentFieldValue = 'North' Then Red Else Blue");
    setCondition(region, region->formatToChange(), ConditionId::objectVisibility,
                 u"CurrentFieldValue = 'South'");
    RDTextObject* const total = grid.getEntry(GridAxis::rows, 0)->totalHeaderObject();
    setCondition(total, total->content().firstElement()->fontColour(), ConditionId::fontColour, u"Red");

    sales.options.useReportNumberFormat = true;
    EXPECT_EQ(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)),
              "|Total\nNorth|3.000\n|\nWest|1.0\nTotal|6.00\n");
    EXPECT_THAT(sales.textAs(xml), HasSubstr("<FormattedValue>3.000</FormattedValue>"));
    EXPECT_EQ(askPython(sales.folder, sales.exportAs(excel97), R"(
import xlrd
book = xlrd.open_workbook(path, formatting_info=True)
for row in list(book.sheets()[0].get_rows())[1:]:
    looks = [book.xf_list[cell.xf_index] for cell in row]
    print(*(book.colour_map[book.font_list[look.font_index].colour_index] for look in looks),
          book.format_map[looks[1].format_key].format_str))"),
              "(255, 0, 0) (0, 0, 255) #,##0.000\nNone None General\n"
              "(0, 0, 255) (255, 0, 0) #,##0.0\n(255, 0, 0) (0, 0, 0) #,##0.00\n");
}

TEST(RecordExports, ShowInTheCellsOfCrossTabsWhatPagesShow) {
    struct Case {
        std::function<void(ExportedSales&, RDFieldObject& cell, RDFieldObject& header)> design;
        std::string rows;
    };
    const Case cases[] = {
        {[](auto&, auto& cell, auto&) { cell.fieldFormatToChange().number().suppressIfZero = true; },
         "East|4|\nNorth|3|7\n"},
        {[](auto& sales, auto& cell, auto&) {
             setCellCondition(sales, cell, cell.fieldFormatToChange().number(), ConditionId::suppressIfZero,
                              u"GridRowColumnValue('Orders.Region') = 'East'");
         },
         "East|4|\nNorth|3|7\n"},
        {[](auto& sales, auto& cell, auto& header) {
             setCellCondition(sales, cell, cell.formatToChange(), ConditionId::displayString,
                              u"If CurrentFieldValue > 3 Then 'many' Else ''");
             setCellCondition(sales, header, header.formatToChange(), ConditionId::displayString,
                              u"UpperCase(CurrentFieldValue)");
         },
         "EAST|many|\nNORTH||many\n"},
    };
    for (const Case& c : cases) {
        ExportedSales sales(7);
        sales.query("DELETE FROM Orders WHERE Region > 'North'");
        RDCrossTabObject& grid = addSumsByCity(sales);
        grid.style().suppressRowGrandTotals = grid.style().suppressColumnGrandTotals = true;
        c.design(sales, *grid.getCell(1, 1)->getObjectAt(0),
                 static_cast<RDFieldObject&>(*grid.getEntry(GridAxis::rows, 1)->headerObject()));
        EXPECT_EQ(rowsOfCsv(sales.folder, sales.exportAs(commaSeparatedValues)), "|A|B\n" + c.rows);
    }
}

// Returns the background colours of the first sheet's cells: R, G, B, or W for none.
std::string coloursInWorkbook(ExportedSales& sales) {
    return askPython(sales.folder, sales.exportAs(excel97), R"(
import xlrd
book = xlrd.open_workbook(path, formatting_info=True)
letters = {(255, 0, 0): 'R', (0, 255, 0): 'G', (0, 0, 255): 'B', None: 'W'}
for row in book.sheets()[0].get_rows():
    looks = [book.xf_list[cell.xf_index].background for cell in row]
    print(''.join(letters[book.colour_map[look.pattern_colour_index] if look.fill_pattern else None] for look in looks)))");
}

TEST(SheetExport, ColoursOnlyObjectsThatAreShown) {
    ExportedSales sales(3);
    sales.query("UPDATE Orders SET City = NULL WHERE Id = 2");
    showOrders(sales, {u"Orders.Id", u"Orders.City"});
    for (const auto& object : sales.details().objects()) object->borderToChange().backColor = 0x0000FF;
    sales.details().objects()[0]->formatToChange().setConditionFormula(
        addCondition(sales.fields(), ConditionId::objectVisibility, u"{Orders.Id} = 3"),
        ConditionId::objectVisibility);
    EXPECT_EQ(coloursInWorkbook(sales), "RR\nRW\nWR\n");
}

TEST(SheetExport, ColoursTheCellsOfCrossTabsLikePages) {
    constexpr COLORREF red = 0x0000FF, green = 0x00FF00, blue = 0xFF0000;
    ExportedSales sales(7);
    sales.query("DELETE FROM Orders WHERE Region > 'North'");
    RDCrossTabObject& grid = addSumsByCity(sales);
    RDFieldObject& cell = *grid.getCell(1, 1)->getObjectAt(0);
    cell.fieldFormatToChange().number().suppressIfZero = true;
    grid.getEntry(GridAxis::columns, 1)->setBackColor(green);
    EXPECT_EQ(coloursInWorkbook(sales), "WGGW\nWGGW\nWGGW\nWGGW\n");
    grid.getEntry(GridAxis::rows, 0)->setBackColor(blue);
    EXPECT_EQ(coloursInWorkbook(sales), "WGGW\nWGGW\nWGGW\nBBBB\n");
    cell.borderToChange().backColor = red;
    EXPECT_EQ(coloursInWorkbook(sales), "WGGW\nWRGW\nWRRW\nBBBB\n");
    setCellCondition(sales, cell, cell.borderToChange(), ConditionId::backgroundColour,
                     u"If CurrentFieldValue = 7 Then Blue Else NoColor");
    EXPECT_EQ(coloursInWorkbook(sales), "WGGW\nWGGW\nWGBW\nBBBB\n");
}

TEST(SheetExport, HasTypedCellsAndContinuesOnASecondSheet) {
    ExportedSales sales(70000);
    sales.query("UPDATE Orders SET City = '=1+1', Note = printf('%.40000c', 'ä') WHERE Id = 70000");
    showOrders(sales, {u"Orders.Id", u"Orders.City", u"Orders.Day", u"Orders.Amount", u"Orders.Note"});
    designs::addCrossTab(sales, sales.header(0), {u"Orders.Region"}, {});
    sales.addText(u"Number", sales.pageHeader(), designs::column(0));
    EXPECT_EQ(askPython(sales.folder, sales.exportAs(excel97), R"(
import xlrd
book = xlrd.open_workbook(path, formatting_info=True)
first, second = book.sheets()
id, city, day, amount, note = second.row(second.nrows - 1)
print(first.nrows, second.nrows, [cell.ctype for cell in (id, city, day, amount, note)])
print(first.cell_value(1, 0), first.cell_value(1, 1), sep='|')
print(second.cell_value(0, 0))
print(int(id.value), city.value, xlrd.xldate_as_datetime(day.value, book.datemode).date(), amount.value, note.value.count('ä'), note.value[-1], sep='|'))"),
              "65536 4472 [2, 1, 3, 2, 1]\n" +
                  sales.query("SELECT Region, sum(Amount) FROM Orders WHERE Region = 'East';"
                              "SELECT 'Number';"
                              "SELECT Id, City, Day, Amount, 32766, '…' FROM Orders WHERE Id = 70000"));
}

TEST(RecordExports, CutLongTextsOnlyWhereTheFormatDoes) {
    ExportedSales sales(1);
    sales.query("UPDATE Orders SET Note = printf('%.200000c', '~')");
    RDFieldObject& note = sales.addField(sales.field(u"Orders.Note"), sales.details(), designs::column(0));
    for (const TextFormat format : {TextFormat::standard, TextFormat::html}) {
        note.fieldFormatToChange().string().textFormat = format;
        EXPECT_EQ(std::ranges::count(sales.textAs(commaSeparatedValues), '~'), 200000);
        // XML contains each text twice: as the database has it, and as it is shown.
        EXPECT_EQ(std::ranges::count(sales.textAs(xml), '~'), 400000);
        EXPECT_EQ(askPython(sales.folder, sales.exportAs(excel97),
                            "import xlrd\nprint(xlrd.open_workbook(path).sheets()[0].cell_value(0, 0)[-2:])"),
                  "~…\n");
    }
    // Formulas can't return texts of this length, so the second column is cut.
    sales.addField(sales.addFormula(u"Trimmed", u"Trim({Orders.Note})"), sales.details(), designs::column(1));
    EXPECT_EQ(std::ranges::count(sales.textAs(commaSeparatedValues), '~'), 200000 + 65534);
}

TEST(RecordExports, PutTotalsUnderTheirValues) {
    ExportedSales sales(3);
    showOrders(sales, {u"Orders.Region", u"Orders.Day", u"Orders.Id", u"Orders.Amount"});
    sales.addText(u"Region", sales.pageHeader(), designs::column(0));
    sales.addText(u"Number", sales.pageHeader(), designs::column(2));
    sales.addText(u"Total", sales.footer(0), designs::column(0));
    sales.addField(sales.total(0, u"Orders.Id"), sales.footer(0), designs::column(2));
    const PageDesigner inner = sales.addSubreportOfOrders(sales.footer(0), {0, 300, 6000, 300});
    inner.addField(inner.field(u"Orders.Region"), inner.details(), designs::column(0));
    inner.addField(inner.field(u"Orders.Id"), inner.details(), designs::column(1));
    inner.addField(inner.total(0, u"Orders.Id"), inner.footer(0), designs::column(1));
    EXPECT_EQ(askPython(sales.folder, sales.exportAs(excel97), R"(
import xlrd
sheet = xlrd.open_workbook(path).sheets()[0]
print(sheet.row_values(4), sheet.row_values(sheet.nrows - 1)))"),
              "['Total', '', 6.0, ''] ['', 6.0, '', '']\n");
    EXPECT_THAT(sales.textAs(commaSeparatedValues),
                AllOf(testing::StartsWith("\"Region\",,\"Number\",\r\n"), HasSubstr("\r\n\"Total\",,6\r\n"),
                      testing::EndsWith("\r\n,6\r\n")));
}

TEST(RecordExports, PutTheLabelOfATotalBesideIt) {
    ExportedSales sales(1);
    const auto addLine = [&](RDSection& section, LONG top, const char16_t* label, RDFieldDefinition& value) {
        sales.addText(label, section, {0, top, 900, top + 240});
        sales.addField(value, section, {1000, top, 3000, top + 240});
    };
    addLine(sales.details(), 0, u"Number", sales.field(u"Orders.Id"));
    addLine(sales.details(), 300, u"Amount", sales.field(u"Orders.Amount"));
    addLine(sales.footer(0), 0, u"Total", sales.total(0, u"Orders.Amount"));
    EXPECT_THAT(sales.textAs(commaSeparatedValues), HasSubstr("\r\n,,\"Total\","));
}

TEST(RecordExports, PutTheNameOfAGroupIntoItsColumnOfTheDetails) {
    ExportedSales sales(1, 1);
    sales.query("UPDATE Orders SET Region = 'North', City = 'Rome'");
    showOrders(sales, {u"Orders.City", u"Orders.Region"});
    sales.addField(sales.field(u"Orders.Region"), sales.header(1), designs::column(1));
    EXPECT_EQ(sales.textAs(commaSeparatedValues), ",\"North\"\r\n\"Rome\",\"North\"\r\n");
    EXPECT_EQ(sales.textAs(tabSeparatedText), "\tNorth\r\nRome\tNorth\r\n");
}

TEST(RecordExports, PutHeadingsAndWideTotalsIntoTheColumnOfTheirValues) {
    ExportedSales sales(1, 1);
    LONG column = 2;
    for (const char16_t* name : {u"Orders.City", u"Orders.Id", u"Orders.Amount"})
        sales.addField(sales.field(name), sales.details(), designs::column(column++));
    sales.query("UPDATE Orders SET Region = 'North', City = 'Rome', Amount = 5");
    for (column = 0; const char16_t* heading : {u"Area", u"Region", u"City", u"Number"})
        sales.addText(heading, sales.pageHeader(), designs::column(column++));
    sales.addField(sales.field(u"Orders.Region"), sales.header(1), designs::column(1));
    sales.addText(u"In", sales.footer(0), {0, 0, 600, 300});
    sales.addText(u"all:", sales.footer(0), {700, 0, 1400, 300});
    sales.addField(sales.total(0, u"Orders.Id"), sales.footer(0), {4500, 0, 7200, 300});
    EXPECT_EQ(
        sales.textAs(commaSeparatedValues),
        "\"Region\",\"City\",\"Number\",,\"Area\"\r\n\"North\"\r\n,\"Rome\",1,5\r\n\"In\",\"all:\",1\r\n");
    EXPECT_EQ(sales.textAs(tabSeparatedText),
              "Region\tCity\tNumber\t\tArea\r\nNorth\r\n\tRome\t1.00\t5.00\r\nIn\tall:\t1.00\r\n");
    EXPECT_EQ(rowsOfSheet(sales.folder, sales.exportAs(excel97)),
              "Region|City|Number||Area\nNorth||||\n|Rome|1.0|5.0|\nIn|all:|1.0||\n");
}

TEST(RecordExports, MoveHeadingsWithoutValuesBehindColumnsWithValues) {
    ExportedSales sales(1, 1);
    sales.query("UPDATE Orders SET Region = 'North', City = 'Rome', Amount = 5");
    for (LONG column = 0; const char16_t* heading : {u"Region", u"City", u"Paid", u"Number", u"Signed"})
        sales.addText(heading, sales.pageHeader(), designs::column(column++));
    sales.addField(sales.addFormula(u"Heading", u"'Amount'"), sales.pageHeader(), designs::column(5));
    sales.addField(sales.field(u"Orders.Region"), sales.header(1), designs::column(0));
    sales.addField(sales.field(u"Orders.City"), sales.details(), designs::column(1));
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(3));
    sales.addField(sales.field(u"Orders.Amount"), sales.details(), designs::column(5));
    sales.addField(sales.total(0, u"Orders.Id"), sales.footer(0), designs::column(3));
    sales.addText(u"Sum:", sales.footer(0), designs::column(4));
    sales.addField(sales.total(0, u"Orders.Amount"), sales.footer(0), designs::column(5));
    EXPECT_EQ(sales.textAs(commaSeparatedValues),
              "\"Region\",\"City\",\"Number\",\"Signed\",\"Amount\",\"Paid\"\r\n\"North\"\r\n"
              ",\"Rome\",1,,5\r\n,,1,\"Sum:\",5\r\n");
    EXPECT_EQ(sales.textAs(tabSeparatedText),
              "Region\tCity\tNumber\tSigned\tAmount\tPaid\r\nNorth\r\n"
              "\tRome\t1.00\t\t5.00\r\n\t\t1.00\tSum:\t5.00\r\n");
    EXPECT_EQ(rowsOfSheet(sales.folder, sales.exportAs(excel97)),
              "Region|City|Number|Signed|Amount|Paid\nNorth|||||\n|Rome|1.0||5.0|\n||1.0|Sum:|5.0|\n");
}

TEST(RecordExports, KeepThePlaceOfAColumnThatOnlyTotalsFill) {
    ExportedSales sales(1, 1);
    sales.query("UPDATE Orders SET Region = 'North', City = 'Rome', Amount = 5");
    for (LONG column = 0; const char16_t* heading : {u"City", u"Count", u"Number", u"Amount"})
        sales.addText(heading, sales.pageHeader(), designs::column(column++));
    sales.addField(sales.field(u"Orders.City"), sales.details(), designs::column(0));
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(2));
    sales.addField(sales.field(u"Orders.Amount"), sales.details(), designs::column(3));
    sales.addField(sales.field(u"Orders.Region"), sales.footer(1), designs::column(0));
    sales.addField(sales.total(1, u"Orders.City", QVSummaryType::count), sales.footer(1), designs::column(1));
    sales.addField(sales.total(1, u"Orders.Amount"), sales.footer(1), designs::column(3));
    EXPECT_EQ(sales.textAs(commaSeparatedValues),
              "\"City\",\"Count\",\"Number\",\"Amount\"\r\n"
              "\"Rome\",,1,5\r\n\"North\",1,,5\r\n");
    EXPECT_EQ(sales.textAs(tabSeparatedText),
              "City\tCount\tNumber\tAmount\r\nRome\t\t1.00\t5.00\r\nNorth\t1\t\t5.00\r\n");
    EXPECT_EQ(rowsOfSheet(sales.folder, sales.exportAs(excel97)),
              "City|Count|Number|Amount\nRome||1.0|5.0\nNorth|1.0||5.0\n");
}

TEST(RecordExports, ShowADisplayStringInPlaceOfItsValue) {
    ExportedSales sales(1);
    sales.addField(sales.field(u"Orders.Region"), sales.details(), designs::column(0))
        .formatToChange()
        .setConditionFormula(addCondition(sales.fields(), ConditionId::displayString, u"'***'"),
                             ConditionId::displayString);
    EXPECT_EQ(sales.textAs(commaSeparatedValues), "\"***\"\r\n");
    EXPECT_THAT(sales.textAs(xml),
                testing::AllOf(HasSubstr("<FormattedValue>***<"), testing::Not(HasSubstr(">West<"))));
    EXPECT_THAT(sales.textAs(recordStyle), testing::StartsWith("*** "));
}

TEST(RecordExports, EvaluateEachFormatOnceForARecord) {
    ExportedSales sales(3);
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(0))
        .formatToChange()
        .setConditionFormula(addCondition(sales.fields(), ConditionId::displayString,
                                          u"WhilePrintingRecords; NumberVar n := n + 1; ToText(n, 0)"),
                             ConditionId::displayString);
    sales.details().ownOptions().suppressIfBlank = true;
    EXPECT_EQ(sales.texts(), std::vector<std::string>{"1\n2\n3\n"});
    EXPECT_EQ(sales.textAs(commaSeparatedValues), "\"1\"\r\n\"2\"\r\n\"3\"\r\n");
    EXPECT_THAT(sales.textAs(xml), HasSubstr("<FormattedValue>3<"));
}

TEST(XmlExport, HasBitmapsOfBlobsAsPicturesAndOtherBytesUnchanged) {
    ExportedSales sales(1);
    const GlobalBlockPtr packed = designs::flag()->toPacked();
    std::string bitmap = "0102424D" + std::string(24, '0');
    for (const BYTE byte : packed->bytes())
        bitmap += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    sales.query(
        "CREATE TABLE Photos (Photo BLOB); INSERT INTO Photos VALUES (NULL), (CAST('No BM in these bytes is "
        "a bitmap' AS BLOB)), (x'" +
        bitmap + "')");
    sales.addTable(sales.folder.text("sales.db"), u"Photos");
    sales.add(std::make_unique<RDBlobFieldObject>(&sales.details(), &sales.field(u"Photos.Photo")),
              sales.details(), {0, 0, 900, 600});
    EXPECT_EQ(askPython(sales.folder, sales.exportAs(xml), R"(
import base64, xml.etree.ElementTree as tree
for blob in tree.parse(path).iterfind('.//*[@Kind="Blob"]'): print(base64.b64decode(''.join(blob.itertext()))[:5]))"),
              "b''\nb'No BM'\nb'\\x89PNG\\r'\n");
}

TEST(XmlExport, ContainsNoHiddenPartsOfPictures) {
    ExportedSales sales(1);
    const std::vector<BYTE> picture = encodeJpeg(*Bitmap::create(200, 100));
    std::string photo(picture.begin(), picture.end());
    const std::string another = photo;
    const std::vector<BYTE> upright = photograph(6);
    photo.insert(2, std::string(upright.begin() + 2, upright.begin() + 38) + "\xFF\xFE" +
                        std::string("\0\x08"
                                    "At sea",
                                    8));
    sales.folder.write("photo", photo + another);
    sales.query("CREATE TABLE Photos (Photo BLOB); INSERT INTO Photos VALUES (readfile('" +
                sales.folder.path("photo") + "'))");
    sales.addTable(sales.folder.text("sales.db"), u"Photos");
    for (const LONG cut : {0, 1000}) {
        auto object = std::make_unique<RDBlobFieldObject>(&sales.details(), &sales.field(u"Photos.Photo"));
        object->setCropAndScale({.left = cut});
        sales.add(std::move(object), sales.details(), {0, cut, 900, cut + 600});
    }
    EXPECT_EQ(askPython(sales.folder, sales.exportAs(xml), R"(
import base64, struct, xml.etree.ElementTree as tree
whole, cut = (base64.b64decode(''.join(blob.itertext())) for blob in tree.parse(path).iterfind('.//*[@Kind="Blob"]'))
print(whole.count(b'\xff\xd9'), b'At sea' in whole, b'Exif' in whole, struct.unpack('>2I', cut[16:24])))"),
              "1 False True (33, 200)\n");
}

TEST(RecordStyle, HasDetailLinesOfOneWidth) {
    ExportedSales sales(3, 1);
    showOrders(sales, {u"Orders.Region", u"Orders.Day", u"Orders.Id"});
    std::istringstream lines(sales.textAs(recordStyle));
    std::set<std::size_t> widths;
    std::string regions;
    for (std::string line; std::getline(lines, line); widths.insert(line.size()))
        regions += line.substr(0, 6);
    EXPECT_EQ(regions, "North South West  ");
    EXPECT_EQ(widths.size(), 1u);
}

TEST(RecordStyle, HidesWhatPagesHideAndHasRoomForFieldsInTexts) {
    ExportedSales sales(2);
    sales.query("UPDATE Orders SET Day = '2024-01-15'");
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(0))
        .formatToChange()
        .setConditionFormula(addCondition(sales.fields(), ConditionId::objectVisibility, u"{Orders.Id} = 2"),
                             ConditionId::objectVisibility);
    sales.addText(u"Due ", sales.details(), designs::column(1))
        .insertFieldElement(&sales.field(u"Orders.Day"), sales.font(), 0, 4);
    std::istringstream lines(sales.textAs(recordStyle));
    std::string first, second;
    std::getline(lines, first);
    std::getline(lines, second);
    EXPECT_EQ(wordsOf(first), (std::multiset<std::string>{"1", "Due", "1/15/2024"}));
    EXPECT_EQ(wordsOf(second), (std::multiset<std::string>{"Due", "1/15/2024"}));
    EXPECT_EQ(first.size(), second.size());
}

TEST(RecordStyle, KeepsThePlacesOfSectionsThatAFormulaHides) {
    ExportedSales sales(4);
    RDArea& details = *sales.details().area();
    sales.report().addSection(details.areaPair()->createSection(true, 1));
    const char16_t* const hidden[] = {u"{Orders.Id} > 2", u"{Orders.Id} Mod 2 = 1"};
    for (std::size_t index : {0, 1}) {
        RDSection& section = *details.sections()[index];
        sales.addText(index ? u"even" : u"any", section, designs::column(0));
        section.setConditionFormula(
            addCondition(sales.fields(), ConditionId::sectionVisibility, hidden[index]),
            ConditionId::sectionVisibility);
    }
    EXPECT_EQ(sales.textAs(recordStyle), "any     \r\nany even\r\n    even\r\n");
}

TEST(RecordStyle, UsesSharedVariablesOfTheSubreportsAboveASection) {
    ExportedSales sales(3);
    const CString count = u"WhilePrintingRecords; Shared NumberVar n";
    const PageDesigner inner = sales.addSubreportOfOrders(sales.details(), {0, 0, 6000, 300});
    inner.addField(inner.addFormula(u"Count", count + u" := n + 1"), inner.footer(0), designs::column(0));
    RDArea& details = *sales.details().area();
    sales.report().addSection(details.areaPair()->createSection(true, 1));
    RDSection& below = *details.sections()[1];
    RDFormulaFieldDefinition& shared = sales.addFormula(u"Shared", count + u"; ToText(n, 0)");
    for (RDSection* section : {&sales.details(), &below})
        sales.addField(shared, *section, designs::column(1));
    sales.addField(sales.field(u"Orders.Id"), below, designs::column(2));
    below.setConditionFormula(
        addCondition(sales.fields(), ConditionId::sectionVisibility, u"Shared NumberVar n; n = 2"),
        ConditionId::sectionVisibility);
    std::istringstream lines(sales.textAs(recordStyle));
    std::string shown;
    for (std::string line; std::getline(lines, line); shown += '\n') {
        std::istringstream words(line);
        for (std::string word; words >> word;) shown += word + ' ';
    }
    EXPECT_EQ(shown, "0 1 1 \n1 \n2 3 3 \n");
}

TEST(RecordExports, AcceptEveryKindOfObject) {
    for (const designs::Design& design : designs::all) {
        SCOPED_TRACE(design.name);
        ExportedSales sales(40);
        design.apply(sales);
        EXPECT_EQ(runShell("xmllint --noout " + sales.exportAs(xml)), "");
        EXPECT_EQ(askPython(sales.folder, sales.exportAs(excel80),
                            "import xlrd\nprint(xlrd.open_workbook(path).sheets()[0].nrows > 0)"),
                  "True\n");
        EXPECT_THAT(sales.textAs(reportDefinition), HasSubstr("Details"));
        const bool hasGrid = design.apply == designs::crossTab || design.apply == designs::indentedCrossTabs;
        EXPECT_EQ(failed(sales.tryExport(recordStyle, "out")), hasGrid) << lastErrorChain();
    }
}

}  // namespace
}  // namespace varnock
