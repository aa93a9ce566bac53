// Workbooks and separated values: their rows and columns, and the look of their cells.
#include "support/host_report.h"

namespace varnock {
namespace {

class HostSheets : public HostTest {
protected:
    HostSheets() {
        report.PaperSize(host::qvPaperA4)
            .PaperOrientation(host::qvLandscape)
            .LeftMargin(1440)
            .TopMargin(720)
            .BottomMargin(360)
            .RightMargin(1080);
        const auto top = sectionOf(report, "RH");
        addText(top, "Orders", 0, 0).TextColor(0xFFFFFF);
        top.BackColor(0x804000);

        // The lines of the header overlap a little, because their texts are 223 twips high, but only 200
        // apart.
        const auto header = sectionOf(report, "PH");
        addText(header, "Harbour Lane 5\nPortsmouth", 0, 0).Height(600);
        addText(header, "Invoice", 5200, 0);
        addText(header, "Our terms", 5200, 200);
        addText(header, "30 days", 7800, 200);
        int left = -2600;
        for (const char* heading : {"Number", "Product", "Quantity", "Price"})
            addText(header, heading, left += 2600, 700).TextColor(0xFFFFFF);
        header.AddBoxObject(0, 680, 10000, 940).FillColor(0x404040);

        show(report, "D", {"{Orders.Id}", "{Orders.Product}", "{Orders.Quantity}", "{Orders.Price}"});
        sectionOf(report, "D")
            .ConditionFormula(host::qvSectionAreaBackgroundColorConditionFormulaType,
                              "If {Orders.Id} = 10002 Then Color(255, 255, 0) Else DefaultAttribute");
        report.RecordSelectionFormula("{Orders.Id} < 10004");

        // These texts end at the same height, so they belong in the same row.
        const auto end = sectionOf(report, "RF");
        addText(end, "Thank you", 0, 0).Height(1000);
        addText(end, "Page 1", 2600, 777);
    }
    static host::TextObject addText(host::Section to, const char* text, int left, int top) {
        return to.AddTextObject(text, left, top).Width(2200).Height(223);
    }

    host::Report report = newReport({"Orders"});
};

TEST_F(HostSheets, HaveARowForEachLineOfTheirHeaders) {
    exportTo(report, folder.path("out"), host::qvEFTCommaSeparatedValues);
    EXPECT_EQ(
        runShell("tr -d '\"\r' <" + folder.path("out")),
        "Orders\nHarbour Lane 5\nPortsmouth,,Invoice,\n,,Our terms,30 days\nNumber,Product,Quantity,Price\n" +
            runSqlite(database,
                      "SELECT Id || ',' || Product || ',' || Quantity || ',' || Price FROM Orders "
                      "WHERE Id < 10004") +
            "Thank you,Page 1\n");
}

TEST_F(HostSheets, HaveOnlyHeadingsAboveTheirDetailsInTheTabularForm) {
    sectionOf(report, "PH").AddSpecialVarFieldObject(host::qvSVTPrintDate, 7800, 0);
    sectionOf(report, "PH").AddTextObject("Prices in pounds", 0, 1000);
    exportTo(report, folder.path("out"), host::qvEFTExcel80Tabular);
    folder.write("reader.py", "import xlrd\nfor row in xlrd.open_workbook('" + folder.path("out") +
                                  "').sheet_by_index(0).get_rows(): print(row[0].value, row[3].value)");
    EXPECT_EQ(runShell("/usr/bin/python3 " + folder.path("reader.py")),
              "Number Price\n10001.0 71.4\n10002.0 58.75\n10003.0 46.2\n");
}

TEST_F(HostSheets, HaveTheColoursAndThePageOfTheReport) {
    folder.write("reader.py", "path = '" + folder.path("out") + R"('
import struct, xlrd
book = xlrd.open_workbook(path, formatting_info=True)
for row in book.sheet_by_index(0).get_rows():
    fills = [book.colour_map[book.xf_list[cell.xf_index].background.pattern_colour_index] for cell in row]
    print(*['%02X%02X%02X' % fill if fill else '-' for fill in fills], row[0].value, sep='|')

data = xlrd.compdoc.CompDoc(open(path, 'rb').read()).get_named_stream('Workbook')
at = 0
while at < len(data):
    kind, size = struct.unpack_from('<HH', data, at)
    body = data[at + 4:at + 4 + size]
    if kind == 0x81: print('one page wide' if struct.unpack('<H', body)[0] & 0x100 else 'any width')
    if 0x26 <= kind <= 0x29: print('margin', *struct.unpack('<d', body))
    if kind == 0xA1: print('paper', *struct.unpack('<6H', body[:12]))
    at += 4 + size
)");
    const auto read = [&] {
        exportTo(report, folder.path("out"), host::qvEFTExcel97);
        return runShell("/usr/bin/python3 -X utf8 " + folder.path("reader.py"));
    };
    EXPECT_EQ(read(),
              "004080|004080|004080|004080|Orders\n"
              "-|-|-|-|Harbour Lane 5\nPortsmouth\n"
              "-|-|-|-|\n"
              "404040|404040|404040|404040|Number\n"
              "-|-|-|-|10001.0\n"
              "FFFF00|FFFF00|FFFF00|FFFF00|10002.0\n"
              "-|-|-|-|10003.0\n"
              "-|-|-|-|Thank you\n"
              "one page wide\nmargin 1.0\nmargin 0.75\nmargin 0.5\nmargin 0.25\npaper 9 100 1 1 0 0\n");

    // A wide cross-tab takes several pages, so the sheet must no longer be fitted to the width of one.
    report.RecordSelectionFormula("{Orders.Id} < 10040");
    const auto crossTab = sectionOf(report, "RF").AddCrossTabObject(0, 0);
    crossTab.ColumnGroups().Add("{Orders.Id}");
    crossTab.SummaryFields().Add("{Orders.Quantity}");
    crossTab.BackColor(0x00C0FF);
    EXPECT_THAT(read(),
                testing::AllOf(testing::HasSubstr("any width"), testing::HasSubstr("\nFFC000|FFC000|")));
}

TEST_F(HostSheets, HaveTheNearestColoursOfALongScale) {
    const host::Report scale = newReport({"Orders"});
    scale.RecordSelectionFormula("{Orders.Id} <= 10250");
    sectionOf(scale, "D")
        .AddFieldObject("{Orders.Id}", 0, 0)
        .ConditionFormula(host::qvBackgroundColorConditionFormulaType,
                          "Color(255, 10255 - {Orders.Id}, 10255 - {Orders.Id})");
    exportTo(scale, folder.path("out"), host::qvEFTExcel97);
    folder.write("reader.py", "path = '" + folder.path("out") + R"('
import xlrd
book = xlrd.open_workbook(path, formatting_info=True)
cells = [cell for row in book.sheet_by_index(0).get_rows() for cell in row if cell.ctype == 2]
fills = [book.colour_map[book.xf_list[cell.xf_index].background.pattern_colour_index] for cell in cells]
print(len(cells) > 100, max(abs(fill[1] - (10255 - cell.value)) for cell, fill in zip(cells, fills)) < 6)
)");
    EXPECT_EQ(runShell("/usr/bin/python3 " + folder.path("reader.py")), "True True\n");
}

class SheetCells : public HostTest {
protected:
    SheetCells() { report.RecordSelectionFormula("{Orders.Id} = 10001"); }

    // Adds a field with this formula to the details, to the right of the one added before.
    host::FieldObject add(const std::string& formula, int width = 1400) {
        const std::string name = "F" + std::to_string(left_);
        report.FormulaFields().Add(name, formula);
        const auto made = sectionOf(report, "D").AddFieldObject("{@" + name + "}", left_, 0).Width(width);
        left_ += width;
        return made;
    }
    std::string read(const std::string& script) {
        report.ExportOptions().ExcelUseConstantColumnWidth(false);
        exportTo(report, folder.path("out"), host::qvEFTExcel97);
        folder.write("reader.py", "import xlrd\nbook = xlrd.open_workbook('" + folder.path("out") +
                                      "', formatting_info=True)\nsheet = book.sheet_by_index(0)\n" + script);
        return runShell("/usr/bin/python3 -X utf8 " + folder.path("reader.py"));
    }

    host::Report report = newReport({"Orders"});

private:
    int left_ = 0;
};

TEST_F(SheetCells, ShowNumbersAndDatesAsTheirFieldsDo) {
    add("-5").NegativeType(host::qvNotNegative);
    add("0").ZeroValueString("-").NegativeType(host::qvBracketed);
    for (const auto position :
         {host::qvLeadingCurrencyInsideNegative, host::qvTrailingCurrencyOutsideNegative}) {
        add("-5")
            .CurrencySymbol("€")
            .CurrencySymbolType(host::qvCSTFloatingSymbol)
            .CurrencyPositionType(position);
    }
    add("-5").CurrencySymbol("€").CurrencySymbolType(host::qvCSTFixedSymbol);
    // Cells contain unrounded numbers, percentages as fractions and Booleans as 1 or 0, so that spreadsheets
    // can calculate with them.
    add("0.007").DisplayReverseSign(true);
    add("348.1506").DecimalPlaces(3);
    add("348.1506").RoundingType(host::qvRoundToTenth);
    // No number format of a spreadsheet rounds to hundreds, so the cell contains the rounded value.
    add("-12345.67").RoundingType(host::qvRoundToHundred);
    add("31.66")
        .CurrencySymbol(" %")
        .CurrencySymbolType(host::qvCSTFloatingSymbol)
        .CurrencyPositionType(host::qvTrailingCurrencyOutsideNegative);
    add("1 = 1").BooleanOutputType(host::qvYesOrNo);
    add("1 = 2").BooleanOutputType(host::qvTOrF);
    const std::string moment = "CDateTime(2025, 3, 7, 9, 5, 6)";
    add(moment);
    add(moment)
        .DateOrder(host::qvDayMonthYear)
        .DateFirstSeparator(".")
        .DateSecondSeparator(".")
        .TimeBase(host::qv24Hour)
        .HourType(host::qvNumericHour);
    EXPECT_EQ(read("for cell in sheet.row(0): "
                   "print(cell.value, book.format_map[book.xf_list[cell.xf_index].format_key].format_str)"),
              "-5.0 #,##0.00;#,##0.00\n"
              "0.0 #,##0.00;\\(#,##0.00\\);\\-\n"
              "-5.0 \\€#,##0.00;\\€\\-#,##0.00\n"
              "-5.0 #,##0.00\\€\n"
              "-5.0 \\€* #,##0.00\n"
              "-0.007 #,##0.00\n"
              "348.1506 #,##0.000\n"
              "348.1506 #,##0.00\n"
              "-12300.0 #,##0.00\n"
              "0.3166 #,##0.00\\ %\n"
              "1.0 \\Y\\e\\s;\\Y\\e\\s;\\N\\o\n"
              "0.0 \\T;\\T;\\F\n"
              "45723.378541666665 m\\/d\\/yyyy\\ \\ h:mm:ss AM/PM\n"
              "45723.378541666665 d\\.m\\.yyyy\\ \\ hh:mm:ss\n");
}

TEST_F(SheetCells, HaveThePartsOfDatesAndTimesThatTheirFieldsShow) {
    const auto addDate = [&] { return add("CDate(2025, 3, 7)"); };
    const auto addTime = [&] { return add("CTime(9, 5, 6)").TimeBase(host::qv24Hour); };
    const auto addInOrder = [&](const char* order) {
        const auto field = add("CDateTime(2025, 3, 7, 9, 5, 6)");
        field.ConditionFormula(host::qvDateTimeOrderConditionFormulaType, order);
        return field;
    };
    addDate().DateWindowsDefaultType(host::qvUseWindowsLongDate);
    addDate().DayType(host::qvNoDay).DateFirstSeparator(".");
    addDate().ConditionFormula(host::qvYearFormatConditionFormulaType, "qvNoYear");
    add("CDateTime(2025, 3, 7, 0, 0, 0)")
        .ConditionFormula(host::qvYearFormatConditionFormulaType, "qvShortYear")
        .ConditionFormula(host::qvDateTimeOrderConditionFormulaType, "qvDateOnly");
    addDate().DateOrder(host::qvDayMonthYear).LeadingDayType(host::qvShortLeadingDay);
    const auto weekday = addDate().YearType(host::qvNoYear).MonthType(host::qvNoMonth).DayType(host::qvNoDay);
    weekday.LeadingDayType(host::qvLongLeadingDay);
    addDate().DateOrder(host::qvYearMonthDay).DateSuffixSeparator(".");
    addDate()
        .LeadingDayType(host::qvShortLeadingDay)
        .LeadingDaySeparator(", ")
        .LeadingDayPosition(host::qvTrailingDayOfWeek);
    addTime().HourType(host::qvNoHour);
    addInOrder("qvDateOnly");
    addInOrder("qvTimeOnly").SecondType(host::qvNumericNoSecond);
    // In a number format, "m" after an hour means minutes, and elsewhere the month. These two fields would be
    // misread, so they become texts.
    addInOrder("qvTimeThenDate")
        .TimeBase(host::qv24Hour)
        .MinuteType(host::qvNoMinute)
        .SecondType(host::qvNumericNoSecond);
    addTime().HourType(host::qvNoHour).SecondType(host::qvNumericNoSecond);
    EXPECT_EQ(read(R"(
for cell in sheet.row(0):
    form = book.format_map[book.xf_list[cell.xf_index].format_key].format_str
    print(repr(cell.value) if cell.ctype == xlrd.XL_CELL_TEXT else form.replace('\\', '')))"),
              "dddd, mmmm d, yyyy\nm.yyyy\nm/d\nm/d/yy\nddd\"\"d/m/yyyy\ndddd\nyyyy/m/d.\nm/d/yyyy, "
              "ddd\nmm:ss\nm/d/yyyy\nh:mm AM/PM\n' 9  "
              "3/7/2025'\n'05'\n");
}

TEST_F(SheetCells, HaveRoomForTheLinesOfTheirTexts) {
    const auto title =
        sectionOf(report, "PH").AddTextObject("A title that is wider than the first column", 0, 0);
    title.Width(8000).ConditionFormula(host::qvEnableCanGrowConditionFormulaType, "True");
    add("'Ann' + Chr(13) + 'Europe' + Chr(13) + Chr(10) + 'West'").Height(800);
    // Each line has room for two words, so this text needs six lines.
    add("Trim(ReplicateString('WOMAN ', 12))", 2000)
        .ConditionFormula(host::qvEnableCanGrowConditionFormulaType, "True");
    add("'This field is one line high'");
    // The row has room for three lines, because not all spreadsheets break a line after a slash.
    sectionOf(report, "RF").AddTextObject("Go AAAA/BBBB CC", 0, 0).Width(1400).Height(500);
    EXPECT_EQ(read(R"(
for row in range(sheet.nrows):
    print(sheet.rowinfo_map[row].height if row in sheet.rowinfo_map else 'usual height')
    for cell in sheet.row(row):
        if cell.value: print(repr(cell.value)[:19], book.xf_list[cell.xf_index].alignment.text_wrapped))"),
              "usual height\n'A title that is wi 0\n"
              "1500\n'Ann\\nEurope\\nWest' 1\n'WOMAN WOMAN WOMAN  1\n'This field is one  0\n750\n'Go "
              "AAAA/BBBB CC' 1\n");
}

TEST_F(SheetCells, AreAlignedAndBrokenAsOnPagesWhereverTheyStand) {
    const auto title = sectionOf(report, "PH").AddTextObject("Wider than the first column", 0, 0);
    title.Width(8000).HorAlignment(host::qvJustified);
    add("CDate(2025, 3, 7)");
    add("'Below'", 4000);
    add("'عسل'", 6000);
    // All objects of the details share one row, so this text gets a column beside the date that is above it.
    const auto below =
        sectionOf(report, "D").AddTextObject("One, two, three, four, five, six, seven", 0, 400);
    below.Width(1400).Height(800).HorAlignment(host::qvJustified);
    EXPECT_EQ(read(R"(
for row in range(sheet.nrows):
    for cell in sheet.row(row):
        look = book.xf_list[cell.xf_index].alignment
        if cell.value: print(str(cell.value)[:5], look.hor_align, look.text_wrapped))"),
              "Wider 1 0\n45723 1 0\nOne,  5 1\nBelow 0 0\nعسل 1 0\n");
}

TEST_F(SheetCells, AreMergedForLinesThatNeedMoreThanTheirColumn) {
    for (const char* field : {"1", "2", "3"}) add(field);
    const auto addText = [&](const char* text, int left, int top, int width) {
        return sectionOf(report, "PH").AddTextObject(text, left, top).Width(width).Height(500);
    };
    addText("Harbour Lane 5\nPortsmouth", 0, 0, 2500).ConditionFormula("Suppress", "{Orders.Id} = 0");
    addText("In its place\nfor others", 0, 0, 2500).ConditionFormula("Suppress", "{Orders.Id} > 0");
    addText("Delivered to\nthe back door", 2800, 0, 2500);
    addText("A title", 0, 600, 4200);
    addText("Please pay\nwithin a month", 1400, 1200, 2800).HorAlignment(host::qvRightAlign);
    addText("Thank you", 1400, 1800, 2800).HorAlignment(host::qvRightAlign);
    EXPECT_EQ(read("print(sheet.merged_cells, *(sheet.row_values(row)[:3] for row in range(4)))"),
              "[(0, 1, 0, 2), (0, 1, 2, 4), (2, 3, 1, 3)] "
              "['Harbour Lane 5\\nPortsmouth', '', 'Delivered to\\nthe back door'] ['A title', '', ''] "
              "['', 'Please pay\\nwithin a month', ''] ['', '', 'Thank you']\n");
}

TEST_F(SheetCells, BreakTheirTextsAlsoWithLessRoomThanOnPaper) {
    for (const char* field : {"1", "2"}) add(field);
    const auto header = sectionOf(report, "PH");
    header.AddTextObject("Delivered to the back door on Monday", 0, 0).Width(2000).Height(700);
    header.AddTextObject("By hand", 2050, 0).Width(700);
    EXPECT_EQ(
        read("print(*(book.xf_list[cell.xf_index].alignment.text_wrapped for cell in sheet.row(0)[:2]))"),
        "1 0\n");
}

TEST_F(SheetCells, HaveTheLinesAroundTheirObjects) {
    add("1");
    add("2").TopLineStyle(host::qvLSSingleLine).BottomLineStyle(host::qvLSDoubleLine).BorderColor(0x0000FF);
    const auto title = sectionOf(report, "PH").AddTextObject("Two columns", 0, 0).Width(2800);
    title.LeftLineStyle(host::qvLSDotLine).RightLineStyle(host::qvLSDashLine);
    // The title is as wide as two cells. They must be merged, or its text would be at the right end of the
    // first one.
    title.HorAlignment(host::qvRightAlign);
    EXPECT_EQ(read(R"(
print(sheet.merged_cells)
for row in sheet.get_rows():
    for cell in row:
        lines = book.xf_list[cell.xf_index].border
        print(lines.left_line_style, lines.right_line_style, lines.top_line_style, lines.bottom_line_style,
              book.colour_map[lines.top_colour_index]))"),
              "[(0, 1, 0, 2)]\n4 0 0 0 (0, 0, 0)\n0 3 0 0 (0, 0, 0)\n"
              "0 0 0 0 (0, 0, 0)\n0 0 1 6 (255, 0, 0)\n");
}

TEST_F(SheetCells, OfSuppressedTextsKeepTheColourOfTheBoxAroundThem) {
    add("1");
    const auto header = sectionOf(report, "PH");
    header.AddBoxObject(1500, 0, 7000, 300).FillColor(0x0000FF);
    for (const int left : {0, 2000, 4000, 6000}) {
        header.AddTextObject("Word", left, 0)
            .Width(900)
            .ConditionFormula("Suppress", left % 4000 == 0 ? "" : "{Orders.Id} > 0");
    }
    EXPECT_EQ(read("for cell in sheet.row(0): "
                   "print(cell.value, "
                   "book.colour_map[book.xf_list[cell.xf_index].background.pattern_colour_index])"),
              "Word None\n (255, 0, 0)\nWord (255, 0, 0)\n");
}

TEST_F(SheetCells, OfTotalsStandBelowTheirValues) {
    report.AddGroup(0, "{Orders.Product}", host::qvGCAnyValue, host::qvAscendingOrder);
    for (const char* field : {"{Orders.Product}", "{Orders.Quantity}", "{Orders.Id}"}) add(field);
    sectionOf(report, "PH").AddTextObject("Sold", 2300, 0).Width(400);
    const auto footer = sectionOf(report, "GF1");
    footer.AddTextObject("Total of", 0, 0).Width(600);
    footer.AddFieldObject(report.GroupNameFields()[1], 600, 0).Width(800);
    footer.AddSummaryFieldObject("{Orders.Quantity}", host::qvSTSum, 1400, 0).Width(1400);
    // This total is to the right of all columns of the details.
    footer.AddSummaryFieldObject("Sum({Orders.Quantity}, {Orders.Product})", host::qvSTDPercentage, 4200, 0,
                                 0);
    sectionOf(report, "PF").AddTextObject("Page", 0, 0).Width(300);
    sectionOf(report, "PF").AddSpecialVarFieldObject(host::qvSVTPageNumber, 300, 0).Width(300);
    const std::string columns = "for row in sheet.get_rows(): print(*(cell.ctype for cell in row))";
    for (const auto area : {host::qvDetail, host::qvGroupFooter}) {
        report.ExportOptions().ExcelAreaType(area);
        EXPECT_EQ(read(columns), "0 0 1 0 0\n0 1 2 2 0\n1 1 2 0 2\n1 2 0 0 0\n");
    }

    exportTo(report, folder.path("out"), host::qvEFTCommaSeparatedValues);
    EXPECT_EQ(folder.read("out"),
              ",,\"Sold\"\r\n,\"Wildflower honey, 6 kg\",21,10001\r\n"
              "\"Total of\",\"Wildflower honey, 6 kg\",21,,100\r\n\"Page\",1\r\n");
    exportTo(report, folder.path("out"), host::qvEFTTabSeparatedText);
    EXPECT_THAT(folder.read("out"),
                testing::HasSubstr("Total\tWildflower honey, 6 kg\t21.00\t\t100.00%\r\n"));

    // Hidden details have no columns.
    report.Areas().Item("D").HideForDrillDown(true);
    EXPECT_EQ(read(columns), "0 0 1 0\n1 1 2 2\n1 2 0 0\n");
}

TEST_F(SheetCells, AreAsWideAsTheObjectsOfTheNamedArea) {
    for (const char* field : {"{Orders.Id}", "{Orders.Quantity}", "{Orders.Price}"}) add(field);
    const auto footer = sectionOf(report, "RF");
    footer.AddTextObject("Total", 0, 0).Width(600);
    footer.AddSummaryFieldObject("{Orders.Price}", host::qvSTSum, 2200, 0).Width(2000);
    report.ExportOptions().ExcelAreaType(host::qvReportFooter);
    EXPECT_EQ(read("print(*(sheet.colinfo_map[column].width * 105 // 256 for column in range(3)))"),
              "599 1399 1999\n");
}

// The first column must not get the width of the short label beside the report's total.
TEST_F(SheetCells, AreAsWideAsGroupNamesWhereTheDetailsAreEmpty) {
    report.AddGroup(0, "{Orders.Product}", host::qvGCAnyValue, host::qvAscendingOrder);
    sectionOf(report, "GF1").AddFieldObject(report.GroupNameFields()[1], 0, 0).Width(4000);
    sectionOf(report, "RF").AddTextObject("All", 0, 0).Width(600);
    for (const char* footer : {"GF1", "RF"})
        sectionOf(report, footer).AddSummaryFieldObject("{Orders.Quantity}", host::qvSTSum, 4500, 0);
    EXPECT_EQ(read("print(sheet.colinfo_map[0].width * 105 // 256)"), "3999\n");
}

TEST_F(SheetCells, AreAsWideAsInTheSubreportThatAloneHasTheirColumn) {
    sectionOf(report, "RF").AddSubreportObject("Inside", 0, 0);
    const auto inside = report.OpenSubreport("Inside");
    tablesOf(inside).Add(database, "Orders");
    sectionOf(inside, "D").AddFieldObject("{Orders.Id}", 0, 0);
    sectionOf(inside, "D").AddFieldObject("{Orders.Product}", 2000, 0).Width(4000);
    EXPECT_EQ(read("print(sheet.colinfo_map[1].width * 105 // 256)"), "3999\n");
}

TEST_F(SheetCells, OfTheTabularFormAreTheDetailsBelowTheirHeadingsWhereverTheseStand) {
    report.RecordSelectionFormula("{Orders.Id} < 10003");
    report.AddGroup(0, "{Orders.Id}", host::qvGCAnyValue, host::qvAscendingOrder);
    sectionOf(report, "RH").AddTextObject("Orders", 0, 0);
    sectionOf(report, "GH1").AddTextObject("Number", 0, 0).Width(1400);
    sectionOf(report, "GH1").AddTextObject("Sold", 1400, 0).Width(1400);
    sectionOf(report, "GH1").AddTextObject("Of a total", 1050, 0).Width(700);
    for (const char* field : {"{Orders.Id}", "{Orders.Quantity}", "{Orders.Price}"}) add(field);
    sectionOf(report, "D").AddSubreportObject("Inside", 0, 400);
    const auto inside = report.OpenSubreport("Inside");
    tablesOf(inside).Add(database, "Orders");
    show(inside, "D", {"{Orders.Id}"});
    report.ExportOptions().ExcelUseTabularFormat(true);
    EXPECT_EQ(read("for row in sheet.get_rows(): print(*(cell.value for cell in row))"),
              "Number Sold \n10001.0 21.0 71.4\n10002.0 37.0 58.75\n");

    // With hidden details, the totals become the rows of the table.
    const auto footer = sectionOf(report, "GF1");
    footer.AddSummaryFieldObject("{Orders.Id}", host::qvSTMaximum, 0, 0).Width(1400);
    footer.AddSummaryFieldObject("{Orders.Quantity}", host::qvSTSum, 1400, 0).Width(1400);
    report.Areas().Item("D").HideForDrillDown(true);
    EXPECT_EQ(read("for row in sheet.get_rows(): print(*(cell.value for cell in row))"),
              "Number Sold\n10001.0 21.0\n10002.0 37.0\n");
}

TEST_F(SheetCells, OfTheTabularFormAreTheTotalsWhereTheDetailsAreEmpty) {
    sectionOf(report, "RH").AddTextObject("Sales", 0, 0);
    const auto end = sectionOf(report, "RF");
    const auto table = end.AddCrossTabObject(0, 300);
    table.RowGroups().Add("{Orders.Id}");
    table.SummaryFields().Add("{Orders.Quantity}");
    report.ExportOptions().ExcelUseTabularFormat(true);
    const std::string script = "for row in sheet.get_rows(): print([cell.value for cell in row])";
    EXPECT_EQ(read(script), "['', 'Total']\n['10,001.00', 21.0]\n['Total', 21.0]\n");

    report.AddGroup(0, "{Orders.Product}", host::qvGCAnyValue, host::qvAscendingOrder);
    show(report, "GF1", {"{Orders.Id}", "{Orders.Quantity}"});
    const auto field = sectionOf(report, "GH1").AddFieldObject("{Orders.Product}", 0, 0);
    EXPECT_EQ(read(script), "['Wildflower honey, 6 kg', 10001.0, 21.0]\n");
    field.Suppress(true);
    const auto group = report.Areas().Item("GH1");
    group.GroupConditionField("{Orders.Ordered}").GroupCondition(host::qvGCMonthly);
    const auto day = sectionOf(report, "GH1").AddFieldObject("{Orders.Ordered}", 0, 0);
    EXPECT_EQ(read(script), "[10001.0, 21.0]\n");
    day.Suppress(true);
    group.GroupConditionField("{Orders.Product}");
    sectionOf(report, "GH1").AddFieldObject(report.GroupNameFields()[1], 0, 0);
    EXPECT_EQ(read(script), "['Wildflower honey, 6 kg', 10001.0, 21.0]\n");
    sectionOf(report, "GF1").ReportObjects().Item(1).as<host::FieldObject>().Left(200);
    const auto number = sectionOf(report, "PH").AddTextObject("Number", 0, 0);
    const auto quantity = sectionOf(report, "PH").AddTextObject("Quantity", 2600, 0);
    EXPECT_EQ(read(script), "['', 'Number', 'Quantity']\n['Wildflower honey, 6 kg', 10001.0, 21.0]\n");
    for (const host::TextObject& heading : {number, quantity}) heading.Suppress(true);

    // The group's name stays above the cross-tab, because it says which group the cross-tab is about.
    sectionOf(report, "GF1").Suppress(true);
    const auto ofGroup = sectionOf(report, "GH1").AddCrossTabObject(0, 300);
    ofGroup.RowGroups().Add("{Orders.Id}");
    ofGroup.SummaryFields().Add("{Orders.Quantity}");
    EXPECT_THAT(read(script),
                testing::StartsWith("['Wildflower honey, 6 kg', '']\n['', 'Total']\n['10,001.00', 21.0]\n"));

    // If group headers have several values with headings, they become the table, in place of the cross-tabs.
    sectionOf(report, "PH").AddTextObject("Product", 0, 0).Width(1400);
    sectionOf(report, "PH").AddTextObject("Sold on", 1400, 0).Width(1400);
    sectionOf(report, "GH1").AddFieldObject("{Orders.Product}", 1400, 0);
    EXPECT_EQ(read(script), "['Product', 'Sold on']\n['Wildflower honey, 6 kg', 'Wildflower honey, 6 kg']\n");
}

TEST_F(SheetCells, OfTheTabularFormHaveTotalsBesideTheValuesOfGroupHeaders) {
    report.RecordSelectionFormula("{Orders.Id} < 10003");
    report.AddGroup(0, "{Orders.Ordered}", host::qvGCMonthly, host::qvAscendingOrder);
    report.ExportOptions().ExcelUseTabularFormat(true);
    sectionOf(report, "GF1").AddSummaryFieldObject("{Orders.Quantity}", host::qvSTSum, 6000, 0);
    // The group's header shows the product of its first record.
    sectionOf(report, "GH1").AddFieldObject("{Orders.Product}", 0, 0);
    const std::string script = "for row in sheet.get_rows(): print([cell.value for cell in row])";
    EXPECT_EQ(read(script), "['Wildflower honey, 6 kg', 58.0]\n");
    // A text above the total is its heading, so the table consists of the totals alone.
    sectionOf(report, "GH1").AddTextObject("Sold", 6000, 400);
    EXPECT_EQ(read(script), "['Sold']\n[58.0]\n");
}

TEST_F(SheetCells, OfTheTabularFormHaveAllLinesOfTheirHeadings) {
    const auto header = sectionOf(report, "PH");
    auto addLine = [&, top = 0](std::initializer_list<std::pair<const char*, int>> texts) mutable {
        int left = 0;
        for (const auto& [text, width] : texts) {
            if (*text) header.AddTextObject(text, left, top).Width(width).Height(240);
            left += width;
        }
        top += 240;
    };
    addLine({{"Orders of March", 2000}, {"", 5000}, {"Millbrook", 1400}});
    addLine({{"Order", 1400}, {"One piece", 2800}});
    addLine({{"", 1400}, {"Quantity", 1400}, {"Price", 1400}, {"Total", 1400}});
    for (const char* field : {"{Orders.Id}", "{Orders.Quantity}", "{Orders.Price}", "1"}) add(field);
    report.ExportOptions().ExcelUseTabularFormat(true);
    EXPECT_EQ(read("print(sheet.row_values(0), sheet.nrows)"),
              "['Order', 'One piece\\nQuantity', 'One piece\\nPrice', 'Total'] 2\n");

    // A text that contains a field, such as a page number, can't be in a heading, and neither can the texts
    // beside it.
    header.AddTextObject("Page ", 4200, 240).Width(1400).Height(240).FieldElements().Add(5, "{Orders.Id}");
    EXPECT_EQ(read("print(sheet.row_values(0))"), "['', 'Quantity', 'Price', 'Total']\n");
}

TEST_F(SheetCells, OfTheTabularFormHaveAHeadingForEachOfTheValuesBelowEachOther) {
    for (const auto& [left, top, column] :
         {std::tuple(0, 0, "Id"), std::tuple(2000, 0, "Quantity"), std::tuple(0, 240, "Product"),
          std::tuple(2000, 240, "Price"), std::tuple(2000, 480, "CustomerId")}) {
        sectionOf(report, "PH").AddTextObject(column, left, top).Width(1800).Height(240);
        const std::string field = "{Orders." + std::string(column) + "}";
        sectionOf(report, "D").AddFieldObject(field, left, top).Width(1800);
    }
    report.ExportOptions().ExcelUseTabularFormat(true);
    EXPECT_EQ(read("print(sheet.row_values(0), sheet.row_values(1))"),
              "['Id', 'Product', 'Quantity', 'Price', 'CustomerId'] [10001.0, 'Wildflower honey, 6 kg', "
              "21.0, 71.4, 3.0]\n");

    // A title over the whole record isn't the heading of its first value.
    const auto header = sectionOf(report, "PH");
    for (const host::Object heading : header.ReportObjects()) header.DeleteObject(heading);
    header.AddTextObject("Orders", 0, 0).Width(4000);
    EXPECT_EQ(read("print(sheet.row_values(0))"), "[10001.0, 'Wildflower honey, 6 kg', 21.0, 71.4, 3.0]\n");
}

TEST_F(HostSheets, LeaveTheColumnOfAPictureEmpty) {
    runSqlite(database,
              "CREATE TABLE Photos (Id INTEGER, Photo BLOB, Price REAL);"
              "INSERT INTO Photos VALUES (1, x'00', 5.5), (2, NULL, 7)");
    const auto photos = newReport({"Photos"});
    const auto details = sectionOf(photos, "D").Height(1400);
    details.AddFieldObject("{Photos.Id}", 0, 600).Width(1400);
    details.AddBlobFieldObject("{Photos.Photo}", 1400, 0)
        .Width(1400)
        .Height(1400)
        .ConditionFormula(host::qvEnableSuppressConditionFormulaType, "{Photos.Id} = 1");
    details.AddFieldObject("{Photos.Price}", 2800, 600).Width(1400);
    details.AddFieldObject("{Photos.Price}", 2800, 900).Width(1400);
    details.AddFieldObject("{Photos.Price}", 1400, 0).Width(1400).Suppress(true);
    // A picture behind texts has no column.
    details.AddBlobFieldObject("{Photos.Photo}", 0, 0).Width(2800).Height(1400);
    for (const auto& [format, rows] :
         {std::pair(host::qvEFTCommaSeparatedValues, "1,,5.5,5.5\r\n2,,7,7\r\n"),
          {host::qvEFTTabSeparatedText, "1.00\t\t5.50\r\n\t\t5.50\r\n2.00\t\t7.00\r\n\t\t7.00\r\n"}}) {
        exportTo(photos, folder.path("out"), format);
        EXPECT_EQ(folder.read("out"), rows);
    }
}

TEST_F(SheetCells, OfSeparatedValuesStayBelowTheHeadings) {
    for (const char* field : {"1", "2"}) add(field);
    const auto addTexts = [&](const char* section, int count) {
        for (int i = 0; i < count; ++i)
            sectionOf(report, section).AddTextObject("Text", i * 700, 0).Width(600);
    };
    addTexts("RH", 2);
    addTexts("PH", 3);
    addTexts("RF", 4);
    exportTo(report, folder.path("out"), host::qvEFTCommaSeparatedValues);
    EXPECT_EQ(folder.read("out"),
              "\"Text\",\"Text\",,\r\n\"Text\",\"Text\",\"Text\",\r\n1,2\r\n"
              "\"Text\",\"Text\",\"Text\",\"Text\"\r\n");
}

TEST_F(SheetCells, OfCrossTabsBeginInAColumnForTheirLabelsBelowATitleAndHaveRoomForLongNames) {
    sectionOf(report, "RH").AddTextObject("Products and what they cost", 0, 0).Width(9000);
    const auto crossTab = sectionOf(report, "RF").AddCrossTabObject(0, 0);
    crossTab.RowGroups().Add("{Orders.Product}");
    crossTab.SummaryFields().Add("{Orders.Price}");
    // The width of the name depends on the installed font.
    const int name = sectionOf(newReport({}), "D").AddTextObject("Wildflower honey, 6 kg", 0, 0).Width();
    const std::string widths =
        "first, second = (sheet.colinfo_map[column].width * 105 // 256 for column in (0, 1))\n"
        "print(first, 1 <= second / " +
        std::to_string(name) + " < 2)";
    EXPECT_EQ(read(widths), "2879 False\n");
    crossTab.RowGroups().Add("{Orders.Product}");
    EXPECT_EQ(read(widths), "2879 True\n");
}

}  // namespace
}  // namespace varnock
