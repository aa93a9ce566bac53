// Ready-made styles, applied to reports as people design them.
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::Contains;
using testing::HasSubstr;

class ReadyMadeLooks : public ModelTest {
protected:
    // Makes a report with three columns side by side, and a group with an empty footer.
    Report newGroupedList() const {
        const Report list = newReport({"Orders"});
        for (const auto& [column, left] : {std::pair("Product", 0), {"Id", 2600}, {"Price", 4100}})
            sectionOf(list, "D").AddFieldObject("{Orders." + std::string(column) + "}", left, 0);
        list.AddGroup(0, "{Orders.Product}", qvGCAnyValue, qvAscendingOrder);
        return list;
    }

    Report report = ordersByProduct();
};

TEST_F(ReadyMadeLooks, GiveEachTotalAPlaceOfItsOwn) {
    const auto footer = sectionOf(report, "RF");
    const auto sum = footer.AddSummaryFieldObject("{Orders.Quantity}", qvSTSum, 0, 0);
    const auto mean = footer.AddSummaryFieldObject("{Orders.Quantity}", qvSTAverage, 3000, 0);
    for (int style = qvRFStandardStyle; style <= qvRFMartoonTealBoxStyle; ++style) {
        report.ReportFormatStyle(QVReportFormatStyle{style});
        EXPECT_GE(std::abs(sum.Left() - mean.Left()), std::min(sum.Width(), mean.Width())) << style;
    }
}

TEST_F(ReadyMadeLooks, LeaveRoomForANameThatASubreportCovers) {
    report = newReport({"Orders"});
    for (const char* by : {"{Orders.Product}", "{Orders.CustomerId}"})
        report.AddGroup(-1, by, qvGCAnyValue, qvAscendingOrder);
    for (int column = 0; column < 7; ++column)
        sectionOf(report, "D").AddFieldObject("{Orders.Id}", column * 1500, 0);
    const auto inner = sectionOf(report, "GH2");
    const auto name = inner.AddFieldObject(report.GroupNameFields()[2], 500, 0);
    inner.AddSubreportObject("Inner", 300, 100);
    report.ReportFormatStyle(qvRFShadingStyle);
    EXPECT_GT(name.Width(), 1000);
}

TEST_F(ReadyMadeLooks, KeepAHeadingWithAFieldWhole) {
    const auto heading = sectionOf(report, "PH").AddTextObject("From  on", 0, 0);
    heading.FieldElements().Add(6, "{Orders.Product}");
    heading.Width(5000);
    for (int column = 0; column < 7; ++column)
        sectionOf(report, "D").AddFieldObject("{Orders.Id}", column * 1500, 0);
    const auto headingOf = [&] { return printedRows(report).front(); };
    const std::string whole = headingOf();
    EXPECT_THAT(whole, testing::EndsWith(" on"));
    report.ReportFormatStyle(qvRFShadingStyle);
    EXPECT_THAT(printedRows(report), testing::Contains(whole));
    // The line below the heading must move down when the heading grows.
    EXPECT_TRUE(objectOf<LineObject>(report, "PH", 4).ExtendToBottomOfSection());
}

TEST_F(ReadyMadeLooks, KeepSentencesWithTotalsWholeAndInOrder) {
    const Report list = newGroupedList();
    const auto footer = sectionOf(list, "GF1");
    footer.AddSummaryFieldObject("{Orders.Id}", qvSTCount, 0, 0).Width(600);
    footer.AddTextObject("orders", 700, 0);
    footer.AddTextObject("Sum of all deliveries", 1500, 0);
    footer.AddSummaryFieldObject("{Orders.Price}", qvSTSum, 4100, 0);
    for (int style = qvRFStandardStyle; style <= qvRFMartoonTealBoxStyle; ++style) {
        list.ReportFormatStyle(QVReportFormatStyle{style});
        exportTo(list, pdf);
        EXPECT_THAT(textOfPdf(pdf), testing::ContainsRegex("[0-9] +orders +Sum of all deliveries +[0-9]"))
            << style;
    }
    // Each frame must enclose the whole cell, not only the narrow total in it.
    list.ReportFormatStyle(qvRFDropTableStyle);
    for (const auto object : footer.ReportObjects()) {
        if (object.as<ReportObject>().Kind() != qvBoxObject) continue;
        EXPECT_GT(object.as<BoxObject>().Right(), object.as<BoxObject>().Left() + 600);
    }
}

TEST_F(ReadyMadeLooks, FrameATotalInItsOwnColumn) {
    const Report list = newReport({"Orders"});
    const auto narrow = sectionOf(list, "D").AddFieldObject("{Orders.Id}", 0, 0).Width(600);
    const auto wide = sectionOf(list, "D").AddFieldObject("{Orders.Product}", 700, 0).Width(3000);
    list.AddGroup(0, "{Orders.Product}", qvGCAnyValue, qvAscendingOrder);
    sectionOf(list, "GF1").AddSummaryFieldObject("{Orders.Product}", qvSTMaximum, 700, 0).Width(3000);
    list.ReportFormatStyle(qvRFDropTableStyle);
    const auto inFooter = sectionOf(list, "GF1").ReportObjects();
    const auto frame = inFooter.Item(inFooter.Count()).as<BoxObject>();
    EXPECT_GT(frame.Left(), narrow.Left() + narrow.Width());
    EXPECT_LT(frame.Left(), wide.Left());
}

TEST_F(ReadyMadeLooks, ShowTotalsBesideNamesAndNotes) {
    const Report list = newGroupedList();
    const auto footer = sectionOf(list, "GF1");
    footer.AddFieldObject(list.GroupNameFields()[1], 0, 0).Width(1500);
    const auto count = footer.AddSummaryFieldObject("{Orders.Product}", qvSTCount, 1600, 0).Width(900);
    const auto end = sectionOf(list, "RF");
    end.AddTextObject(
           "All prices are without taxes, and are valid until the end of the year unless a new "
           "list comes earlier than anybody has thought.",
           0, 0)
        .Width(2000);
    const auto all = end.AddSummaryFieldObject("{Orders.Product}", qvSTCount, 2100, 0).Width(900);
    for (int style = qvRFStandardStyle; style <= qvRFMartoonTealBoxStyle; ++style) {
        list.ReportFormatStyle(QVReportFormatStyle{style});
        EXPECT_GE(count.Width(), 400) << style;
        EXPECT_GE(all.Width(), 700) << style;
    }
}

// The product's field covers the beginning of the price, because fields are often wider than their texts.
TEST_F(ReadyMadeLooks, KeepHeadingsAboveNumbersThatWideFieldsOverlap) {
    const Report list = newReport({"Orders"});
    sectionOf(list, "D").AddFieldObject("{Orders.Product}", 0, 0).Width(2500);
    const auto price = sectionOf(list, "D").AddFieldObject("{Orders.Price}", 1800, 0);
    sectionOf(list, "PH").AddTextObject("Product", 0, 0);
    const auto heading = sectionOf(list, "PH").AddTextObject("Price", 1800, 0).HorAlignment(qvRightAlign);
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_EQ(heading.Left() + heading.Width(), price.Left() + price.Width());
}

TEST_F(ReadyMadeLooks, EndBothLinesOfAHeadingAboveItsFigures) {
    const Report list = newReport({"Orders"});
    sectionOf(list, "D").AddFieldObject("{Orders.Id}", 0, 0);
    sectionOf(list, "D").AddFieldObject("{Orders.Product}", 2000, 0);
    std::vector<TextObject> headings;
    for (const auto& [text, top] : {std::pair("Number", 0), {"of order", 240}}) {
        headings.push_back(sectionOf(list, "PH").AddTextObject(text, 0, top));
        sectionOf(list, "PH").AddTextObject("Name", 2000, top);
    }
    const auto pages = sectionOf(list, "PF").AddSpecialVarFieldObject(qvSVTPageNofM, 0, 200);
    list.ReportFormatStyle(qvRFStandardStyle);
    for (const TextObject& heading : headings) EXPECT_EQ(heading.HorAlignment(), qvRightAlign);
    // The page number is at the right end of the list, so it is right-aligned.
    EXPECT_EQ(pages.HorAlignment(), qvRightAlign);
}

TEST_F(ReadyMadeLooks, AlignTitlesWithTheFirstColumnEvenAboveAsManyHeadings) {
    const Report list = newReport({"Orders"});
    const TextObject title = sectionOf(list, "PH").AddTextObject("Sales", 0, 0);
    for (const TextObject& text : {title, sectionOf(list, "PH").AddTextObject("Leeds", 7000, 0)})
        text.Font().Size(14);
    title.Width(4000);
    std::vector<FieldObject> values;
    for (const auto& [column, left, width] :
         {std::tuple(std::string("Product"), 600, 2400), {"Price", 3200, 950}}) {
        sectionOf(list, "PH").AddTextObject(column, left, 400).Width(width);
        values.push_back(sectionOf(list, "D").AddFieldObject("{Orders." + column + "}", left, 0));
        values.back().Width(width);
    }
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_EQ(title.Left(), values.front().Left());
}

TEST_F(ReadyMadeLooks, CutNeitherOfTwoTextsAboveOneColumn) {
    const Report list = newReport({"Orders"});
    sectionOf(list, "D").AddFieldObject("{Orders.Id}", 1900, 0).Width(1000);
    sectionOf(list, "D").AddFieldObject("{Orders.Product}", 8050, 0).Width(1000);
    sectionOf(list, "PH").AddTextObject("Sales", 0, 0).Width(1000);
    sectionOf(list, "PH").AddTextObject("Leeds", 7000, 0).Width(1000);
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_THAT(printedRows(list), Contains("Sales Leeds"));
}

TEST_F(ReadyMadeLooks, FollowANewTitle) {
    report.ReportTitle("Sales in May 2026").ReportFormatStyle(qvRFStandardStyle);
    report.ReportTitle("Sales in September 2026");
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), HasSubstr("Sales in September 2026"));
}

TEST_F(ReadyMadeLooks, LeaveARemarkBelowItsRecord) {
    const Report list = newReport({"Orders"});
    int left = 0;
    for (const char* column : {"Id", "Quantity", "Price"})
        sectionOf(list, "D").AddFieldObject("{Orders." + std::string(column) + "}", left += 2000, 0);
    const auto remark =
        areaOf(list, "D").Sections().Add().AddFieldObject("{Orders.Product}", 2000, 0).Width(7000);
    for (int style = qvRFStandardStyle; style <= qvRFMartoonTealBoxStyle; ++style) {
        list.ReportFormatStyle(QVReportFormatStyle{style});
        const auto first = objectOf<FieldObject>(list, "D", 1), last = objectOf<FieldObject>(list, "D", 3);
        EXPECT_EQ(remark.Left(), first.Left()) << style;
        EXPECT_GT(remark.Left() + remark.Width(), last.Left()) << style;
    }
    // The lines of the table would run through the remark, so it needs a white background.
    list.ReportFormatStyle(qvRFTableStyle);
    EXPECT_EQ(remark.BackColor(), 0xFFFFFF);
    // The background covers the lower edge of the box around the record, so the remark needs a line there.
    list.ReportFormatStyle(qvRFDropTableStyle);
    EXPECT_EQ(areaOf(list, "D").Sections().Item(2).ReportObjects().Item(2).as<ReportObject>().Kind(),
              qvLineObject);
}

TEST_F(ReadyMadeLooks, GiveLongValuesEnoughRoomAboveNarrowColumns) {
    const Report list = newReport({"Orders"});
    const auto details = sectionOf(list, "D");
    addFormula(list, "Letters", "Replace('wwwwwwwwwwwwwwwwwwww', 'w', {Orders.Product})");
    const auto name = details.AddFieldObject("{@Letters}", 0, 0).Width(2400);
    details.AddFieldObject("{Orders.Price}", 2600, 0);
    for (int left = 0; left < 3900; left += 1300)
        details.AddFieldObject("{Orders.Quantity}", left, 240).Width(400);
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_GT(name.Width(), 4000);
}

TEST_F(ReadyMadeLooks, KeepColumnsBelowATextOfWhateverWidth) {
    const Report list = newReport({"Orders"});
    const auto details = sectionOf(list, "D");
    details.AddTextObject("About ", 0, 0).Width(2400).FieldElements().Add(7, "{Orders.Product}");
    const auto price = details.AddFieldObject("{Orders.Price}", 2600, 0);
    for (int left = 0; left < 3900; left += 1300)
        details.AddFieldObject("{Orders.Quantity}", left, 240).Width(400);
    list.ReportFormatStyle(qvRFStandardStyle);
    const int left = price.Left();
    for (int time = 0; time < 3; ++time) list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_EQ(price.Left(), left);
}

TEST_F(ReadyMadeLooks, EndTextsAtTheRightEdgeOfANarrowList) {
    const Report list = newReport({"Orders"});
    const auto number = sectionOf(list, "D").AddFieldObject("{Orders.Id}", 0, 0);
    const auto text = sectionOf(list, "D").AddTextObject("About ", 0, 240).Width(6000);
    text.FieldElements().Add(7, "{Orders.Product}");
    list.ReportFormatStyle(qvRFLeadingBreakStyle);
    EXPECT_EQ(text.Left() + text.Width(), number.Left() + number.Width());
}

// Even these wide fields have room for only half of their values, so the rest must be wrapped.
TEST_F(ReadyMadeLooks, WrapLongValuesOfWideFields) {
    runSqlite(database,
              "CREATE TABLE Notes (Day DATE, Note VARCHAR(250));"
              "INSERT INTO Notes VALUES ('2026-05-04', replace(printf('%40s', ''), ' ', 'word ') || 'end')");
    const Report list = newReport({"Notes"});
    const auto details = sectionOf(list, "D");
    for (int left = 0; left < 9000; left += 1500) details.AddFieldObject("{Notes.Day}", left, 0).Width(1200);
    details.AddFieldObject("{Notes.Note}", 0, 300).Width(9000);
    addFormula(list, "Remark", "'Remark: ' + {Notes.Note}");
    areaOf(list, "D").Sections().Add().AddFieldObject("{@Remark}", 0, 0).Width(9000);
    list.AddGroup(0, "{Notes.Note}", qvGCAnyValue, qvAscendingOrder);
    sectionOf(list, "GH1").AddFieldObject(list.GroupNameFields()[1], 0, 0).Width(9000);
    const auto endsValue = [](const std::string& row) { return row.ends_with("end"); };
    for (int style = qvRFStandardStyle; style <= qvRFMartoonTealBoxStyle; ++style) {
        list.ReportFormatStyle(QVReportFormatStyle{style});
        // The whole note must appear four times: in both fields of the record, and as the group's name in the
        // header and in the footer, where each style repeats it.
        const auto rows = printedRows(list);
        EXPECT_EQ(std::ranges::count_if(rows, endsValue), 4) << style;
    }
}

TEST_F(ReadyMadeLooks, GiveColumnsEnoughRoomAboveAWideSubreport) {
    const Report list = newReport({"Orders"});
    for (const auto& [column, left] : {std::pair("Ordered", 0), {"Product", 2000}, {"Quantity", 4500}}) {
        sectionOf(list, "D").AddFieldObject("{Orders." + std::string(column) + "}", left, 0);
        sectionOf(list, "PH").AddTextObject(column, left, 0);
    }
    areaOf(list, "D").Sections().Add().AddSubreportObject("Steps", 0, 0).Width(9500);
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_GT(objectOf<FieldObject>(list, "D", 2).Width(), 2000);
}

TEST_F(ReadyMadeLooks, KeepLongTitlesAndNotesWholeAroundANarrowList) {
    const Report list = newReport({"Orders"});
    sectionOf(list, "D").AddFieldObject("{Orders.Id}", 0, 0);
    const std::string note = "Please pay within thirty days after the goods have come.";
    const auto below = sectionOf(list, "RF").AddTextObject(note, 0, 0);
    list.ReportTitle("All orders of our friends, and of everybody else in this year");
    list.ReportFormatStyle(qvRFLeadingBreakStyle);
    const auto title = objectOf<FieldObject>(list, "PH", 1);
    EXPECT_LE(title.Left() + title.Width(), 11520);
    EXPECT_THAT(printedRows(list), Contains(note));
}

TEST_F(ReadyMadeLooks, LeaveAPageNumberInItsLineOfAHighFooter) {
    const auto footer = sectionOf(report, "PF");
    const auto number = footer.AddSpecialVarFieldObject(qvSVTPageNumber, 0, 0);
    footer.Height(900);
    report.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_EQ(number.Top(), 0);
}

TEST_F(ReadyMadeLooks, LeaveRoomForTheIndentsOfAHierarchy) {
    const Report list = newReport({"Orders"});
    for (int left = 0; left < 9000; left += 3000)
        sectionOf(list, "D").AddFieldObject("{Orders.Product}", left, 0);
    list.AddGroup(0, "{Orders.Id}", qvGCAnyValue, qvAscendingOrder);
    const auto tree = areaOf(list, "GH1");
    tree.SetInstanceIDField("{Orders.Id}");
    tree.SetParentIDField("{Orders.CustomerId}");
    tree.EnableHierarchicalGroupSorting(true).GroupIndent(400);
    list.ReportFormatStyle(qvRFStandardStyle);
    const auto last = objectOf<FieldObject>(list, "D", 3);
    EXPECT_LE(last.Left() + last.Width(), 11520 - 3 * 400);
}

TEST_F(ReadyMadeLooks, GiveNamesEnoughRoomBesideManyAmounts) {
    const Report list = newReport({"Orders"});
    const auto name = sectionOf(list, "D").AddFieldObject("{Orders.Product}", 0, 0);
    for (int month = 1; month <= 8; ++month)
        sectionOf(list, "D").AddFieldObject("{Orders.Price}", month * 1500, 0);
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_GT(name.Width(), 1000);
}

TEST_F(ReadyMadeLooks, KeepTitlesOfTwoSizesInOneLineAndRotatedTextsNarrow) {
    const Report list = newReport({"Orders"});
    sectionOf(list, "PH").AddTextObject("Prices", 0, 0).Font().Size(20);
    sectionOf(list, "PH").AddTextObject("Leeds", 5000, 0);
    sectionOf(list, "D").AddFieldObject("{Orders.Product}", 0, 0);
    const auto turned = sectionOf(list, "D").AddTextObject("offer", 8000, 0);
    turned.TextRotationAngle(qvRotate90).Width(230).Height(600);
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_EQ(turned.Width(), 230);
    EXPECT_THAT(printedRows(list), Contains("Prices Leeds"));
}

TEST_F(ReadyMadeLooks, DrawTheLineAboveTheHeadingsBelowALogo) {
    const Report list = newReport({"Orders"}).ReportTitle("Sales");
    int left = 0;
    for (const std::string column : {"Ordered", "Product", "Quantity", "Price"}) {
        sectionOf(list, "D").AddFieldObject("{Orders." + column + "}", left, 0);
        sectionOf(list, "PH").AddTextObject(column, left, 0);
        left += 1900;
    }
    const auto logo = sectionOf(list, "PH").AddPictureObject(picture, 8000, 0).Width(3000).Height(1200);
    list.ReportFormatStyle(qvRFLeadingBreakStyle);
    EXPECT_GE(objectOf<LineObject>(list, "PH", 8).Top(), logo.Top() + logo.Height());
}

TEST_F(ReadyMadeLooks, KeepHeadingsOnThePageOverAFullPageLetterhead) {
    const Report list = newReport({"Orders"});
    sectionOf(list, "D").AddFieldObject("{Orders.Quantity}", 0, 0);
    const auto header = sectionOf(list, "PH").UnderlaySection(true);
    header.AddTextObject("Quantity", 0, 0);
    header.AddPictureObject(picture, 0, 0).Width(10000).Height(14000);
    list.ReportFormatStyle(qvRFLeadingBreakStyle);
    EXPECT_THAT(printedRows(list), Contains(HasSubstr("Quantity")));
}

TEST_F(ReadyMadeLooks, KeepHeadingsOverTotalsThatHaveOnlyNamesBelowThem) {
    const Report list = newReport({"Orders"});
    for (const char* by : {"{Orders.CustomerId}", "{Orders.Product}"})
        list.AddGroup(-1, by, qvGCAnyValue, qvAscendingOrder);
    areaOf(list, "D").Suppress(true);
    const auto heading = sectionOf(list, "PH").AddTextObject("Price", 3000, 0);
    sectionOf(list, "PH").AddTextObject("Quantity", 5000, 0);
    const auto price = sectionOf(list, "GH1").AddSummaryFieldObject("{Orders.Price}", qvSTSum, 3000, 0);
    sectionOf(list, "GH1").AddSummaryFieldObject("{Orders.Quantity}", qvSTSum, 5000, 0);
    sectionOf(list, "GH2").AddFieldObject(list.GroupNameFields()[2], 500, 0);
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_EQ(heading.Left() + heading.Width(), price.Left() + price.Width());
}

TEST_F(ReadyMadeLooks, NameGroupsBesideAWideTotal) {
    const Report list = newReport({"Orders"});
    sectionOf(list, "D").AddFieldObject("{Orders.Id}", 0, 0).Width(700);
    sectionOf(list, "D").AddFieldObject("{Orders.Product}", 800, 0);
    list.AddGroup(0, "{Orders.Product}", qvGCAnyValue, qvAscendingOrder);
    const auto count = sectionOf(list, "GF1").AddSummaryFieldObject("{Orders.Id}", qvSTCount, 0, 0);
    count.Width(1500);
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_GE(objectOf<FieldObject>(list, "GF1", 2).Top(), count.Top());
}

TEST_F(ReadyMadeLooks, NameGroupsAboveATotalLeftOfTheRecords) {
    const Report list = newReport({"Orders"});
    sectionOf(list, "D").AddFieldObject("{Orders.Id}", 600, 0);
    sectionOf(list, "D").AddFieldObject("{Orders.Ordered}", 2500, 0);
    list.AddGroup(0, "{Orders.Product}", qvGCAnyValue, qvAscendingOrder);
    const auto count = sectionOf(list, "GF1").AddSummaryFieldObject("{Orders.Id}", qvSTCount, 0, 0);
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_LT(objectOf<FieldObject>(list, "GF1", 2).Top(), count.Top());
}

TEST_F(ReadyMadeLooks, KeepHeadingsOfTablesInTheirCells) {
    const Report list = newReport({"Orders"});
    sectionOf(list, "D").AddFieldObject("{Orders.Ordered}", 0, 0);
    const auto price = sectionOf(list, "D").AddFieldObject("{Orders.Price}", 3000, 0);
    const auto heading = sectionOf(list, "PH").AddTextObject("Day on which it was ordered", 0, 0);
    list.ReportFormatStyle(qvRFTableStyle);
    EXPECT_LE(heading.Left() + heading.Width(), price.Left());
}

TEST_F(ReadyMadeLooks, BeginListsAboveTheirCrossTabs) {
    for (const char* footer : {"RF", "GF1"}) {
        const Report list = newReport({"Orders"});
        list.AddGroup(0, "{Orders.Product}", qvGCAnyValue, qvAscendingOrder);
        const auto value = sectionOf(list, "D").AddFieldObject("{Orders.Id}", 0, 0);
        sectionOf(list, footer).AddCrossTabObject(0, 0).RowGroups().Add("{Orders.Product}");
        list.ReportFormatStyle(qvRFLeadingBreakStyle);
        EXPECT_LT(value.Left(), 100) << footer;
        // The line below the records must not run through the cross-tab.
        if (footer != std::string("GF1")) continue;
        EXPECT_EQ(objectOf<LineObject>(list, footer, 3).Top(), 0);
    }
}

TEST_F(ReadyMadeLooks, GiveTheSameColumnsAgainAfterAnotherStyle) {
    const Report list = newReport({"Orders"});
    list.AddGroup(0, "{Orders.CustomerId}", qvGCAnyValue, qvAscendingOrder);
    const auto amount = sectionOf(list, "D").AddFieldObject("{Orders.Quantity}", 0, 0);
    sectionOf(list, "D").AddFieldObject("{Orders.Product}", 3000, 0);
    for (const char* footer : {"GF1", "RF"})
        sectionOf(list, footer).AddSummaryFieldObject("{Orders.Quantity}", qvSTSum, 0, 0);
    list.ReportFormatStyle(qvRFStandardStyle);
    const int width = amount.Width();
    list.ReportFormatStyle(qvRFTrailingBreakStyle).ReportFormatStyle(qvRFStandardStyle);
    EXPECT_EQ(amount.Width(), width);
}

TEST_F(ReadyMadeLooks, DrawNoColumnsThroughARemarkBelowTheHeadings) {
    const Report list = newGroupedList();
    const auto remark =
        sectionOf(list, "PH")
            .AddTextObject("Prices are without taxes, and may change at the end of the year", 0, 400);
    for (const auto& [heading, left] : {std::pair("Product", 0), {"Id", 2600}, {"Price", 4100}})
        sectionOf(list, "PH").AddTextObject(heading, left, 0);
    list.ReportFormatStyle(qvRFTableStyle);
    EXPECT_EQ(remark.BackColor(), 0xFFFFFF);
    // The lines of the table begin below the date that the style adds.
    const auto date = objectOf<FieldObject>(list, "PH", 5);
    EXPECT_GE(objectOf<LineObject>(list, "PH", 6).Top(), date.Top() + date.Height());
    // In a coloured section, the remark must get that colour instead of white.
    remark.BackColor(0xFFFFFFFF);
    sectionOf(list, "PH").BackColor(0xF0F0F0);
    list.ReportFormatStyle(qvRFTableStyle);
    EXPECT_EQ(remark.BackColor(), 0xF0F0F0);
}

// A subreport has no pages of its own, so its table can't have one box around each page.
TEST_F(ReadyMadeLooks, DrawABoxAroundEachRecordOfASubreport) {
    const Report inner = sectionOf(report, "RF").AddSubreportObject("Inner", 0, 0).OpenSubreport();
    inner.Database().Tables().Add(database, "Orders");
    sectionOf(inner, "D").AddFieldObject("{Orders.Id}", 0, 0);
    inner.ReportFormatStyle(qvRFTableStyle);
    EXPECT_EQ(objectOf<ReportObject>(inner, "D", 2).Kind(), qvBoxObject);
}

// Arabic lists, for example, have their names and labels at the right.
TEST_F(ReadyMadeLooks, LeaveNamesThatStandAtTheRight) {
    report.AddGroup(0, "{Orders.CustomerId}", qvGCAnyValue, qvAscendingOrder);
    const auto price = sectionOf(report, "D").AddFieldObject("{Orders.Price}", 8000, 0);
    const auto name = sectionOf(report, "GH1").AddFieldObject(report.GroupNameFields()[1], 8000, 0);
    name.HorAlignment(qvRightAlign);
    const auto footer = sectionOf(report, "GF1"), end = sectionOf(report, "RF");
    for (const Section& section : {footer, end}) {
        section.AddSummaryFieldObject("{Orders.Id}", qvSTSum, 0, 0);
        section.AddTextObject("Total", 8000, 0).HorAlignment(qvRightAlign);
    }
    for (int style = qvRFStandardStyle; style <= qvRFMartoonTealBoxStyle; ++style) {
        report.ReportFormatStyle(QVReportFormatStyle{style});
        EXPECT_NEAR(name.Left() + name.Width(), price.Left() + price.Width(), 50) << style;
        // The style must not add a second label to a total: each footer still has one text and one total.
        for (const Section& section : {footer, end}) {
            int words = 0;
            for (const auto object : section.ReportObjects()) {
                const int kind = object.as<ReportObject>().Kind();
                words += kind == qvTextObject || kind == qvFieldObject;
            }
            EXPECT_EQ(words, 2) << style;
        }
    }
}

// Numbers are right-aligned in their fields, so a field that stayed in its place would seem to be in the
// middle.
TEST_F(ReadyMadeLooks, MoveNumbersThatNameGroupsToTheLeft) {
    const Report list = newReport({"Orders"});
    const auto product = sectionOf(list, "D").AddFieldObject("{Orders.Product}", 0, 0);
    sectionOf(list, "D").AddFieldObject("{Orders.Price}", 4000, 0);
    list.AddGroup(0, "{Orders.CustomerId}", qvGCAnyValue, qvAscendingOrder);
    const auto number = sectionOf(list, "GH1").AddFieldObject("{Orders.CustomerId}", 4000, 0);
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_NEAR(number.Left(), product.Left(), 50);
}

// A line at the end of the section would touch the first record, so the name's field gets it as its border.
TEST_F(ReadyMadeLooks, DrawTheLineOfANameThatMayGrowBelowIt) {
    const Report list = newReport({"Orders"});
    sectionOf(list, "D").AddFieldObject("{Orders.Id}", 0, 0);
    list.AddGroup(0, "{Orders.Product}", qvGCAnyValue, qvAscendingOrder);
    const auto header = sectionOf(list, "GH1");
    const auto name = header.AddFieldObject(list.GroupNameFields()[1], 0, 0).CanGrow(true);
    list.ReportFormatStyle(qvRFLeadingBreakStyle);
    EXPECT_EQ(name.BottomLineStyle(), qvLSSingleLine);
    EXPECT_EQ(header.ReportObjects().Count(), 1);
}

// The style adds the group's name to the first section of the header. The second section needs no name,
// because it has the headings of the columns or is only for later pages.
TEST_F(ReadyMadeLooks, NameEachGroupOnceWhereItBegins) {
    for (const bool hasName : {true, false}) {
        const Report list = newGroupedList();
        const auto first = sectionOf(list, "GH1"), second = areaOf(list, "GH1").Sections().Add();
        second.AddTextObject("Product", 0, 0);
        if (hasName) first.AddFieldObject(list.GroupNameFields()[1], 0, 0);
        if (!hasName) second.ConditionFormula("Suppress", "not InRepeatedGroupHeader");
        list.ReportFormatStyle(qvRFShadingStyle);
        EXPECT_EQ(first.ReportObjects().Count(), 1) << hasName;
        EXPECT_EQ(second.ReportObjects().Count(), 1) << hasName;
    }
}

TEST_F(ReadyMadeLooks, ShowLargeLettersWhole) {
    const auto title = sectionOf(report, "PH").AddTextObject("Sales", 0, 0).Height(220);
    title.Font().Size(14);
    report.ReportFormatStyle(qvRFTableStyle);
    EXPECT_GT(title.Height(), 14 * 20);
}

TEST_F(ReadyMadeLooks, WidenAmountsInLargeLettersUnlessTheirWidthWasSet) {
    const Report list = newReport({"Orders"});
    const auto amount = sectionOf(list, "D").AddFieldObject("{Orders.Price}", 0, 0);
    const auto number = sectionOf(list, "D").AddFieldObject("{Orders.Id}", 2000, 0).Width(700);
    for (const FieldObject& object : {amount, number}) object.Font().Size(12);
    const int width = amount.Width();
    for (int time = 0; time < 2; ++time) {
        list.ReportFormatStyle(qvRFStandardStyle);
        EXPECT_GT(amount.Width(), width * 6 / 5);
        EXPECT_EQ(number.Width(), 700);
    }
}

TEST_F(ReadyMadeLooks, LeaveRoomForTimesBesideAmountsInLargeLetters) {
    const Report list = newReport({"Orders"});
    addFormula(list, "Moment", "DateTime({Orders.Ordered}, Time(11, 11, 11))");
    sectionOf(list, "D").AddFieldObject("{@Moment}", 0, 0).Font().Size(14);
    for (int left = 1600; left <= 9600; left += 1600) {
        sectionOf(list, "D").AddFieldObject("{Orders.Price}", left, 0).Font().Size(14);
        sectionOf(list, "RF").AddSummaryFieldObject("{Orders.Price}", qvSTSum, left, 0).Font().Size(14);
    }
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_THAT(printedRows(list), Contains(HasSubstr("11:11:11AM")));
}

// A user with Japanese settings, for whom new fields have larger letters.
struct JapaneseUser {
    JapaneseUser() { setUserLocale("ja-JP"); }
    ~JapaneseUser() { setUserLocale("en-US"); }
};
class LooksInJapan : JapaneseUser, public ModelTest {};

TEST_F(LooksInJapan, KeepNarrowNumbersNarrow) {
    const Report list = newReport({"Orders"});
    const auto price = sectionOf(list, "D").AddFieldObject("{Orders.Price}", 0, 0).Width(900);
    EXPECT_GT(price.Font().Size(), 10);
    list.ReportFormatStyle(qvRFStandardStyle);
    EXPECT_EQ(price.Width(), 900);
}

TEST_F(ReadyMadeLooks, MakeNoColumnOfAFormulaThatOnlyCounts) {
    const Report list = newGroupedList();
    addFormula(list, "Count", "WhilePrintingRecords; numberVar n := n + 1; ''");
    const auto count = sectionOf(list, "D").AddFieldObject("{@Count}", 0, 0);
    list.ReportFormatStyle(qvRFTableStyle);
    EXPECT_EQ(count.Left(), objectOf<FieldObject>(list, "D", 1).Left());
}

TEST_F(ReadyMadeLooks, MakeColumnsOfAllLinesOfARecord) {
    const Report list = newReport({"Orders"});
    const auto details = sectionOf(list, "D"), header = sectionOf(list, "PH");
    const auto name = details.AddFieldObject("{Orders.Product}", 0, 0).Width(2000);
    const auto steps = details.AddSubreportObject("Steps", 4000, 0);
    steps.Width(2400).Height(220);
    const auto price = details.AddFieldObject("{Orders.Price}", 4000, 240);
    header.AddTextObject("Name", 0, 0);
    const auto first = header.AddTextObject("From", 4000, 0), second = header.AddTextObject("Each", 5200, 0),
               alone = header.AddTextObject("Price", 4000, 240);
    for (int style = qvRFStandardStyle; style <= qvRFMartoonTealBoxStyle; ++style) {
        list.ReportFormatStyle(QVReportFormatStyle{style});
        EXPECT_GT(steps.Left(), name.Left() + name.Width()) << style;
        EXPECT_NEAR(steps.Left(), price.Left(), 100) << style;
        // The subreport has two columns, whose headings must move with it.
        EXPECT_EQ(second.Left() - first.Left(), 1200) << style;
        EXPECT_NEAR(first.Left(), steps.Left(), 100) << style;
        EXPECT_EQ(alone.Left() + alone.Width(), price.Left() + price.Width()) << style;
        // A white background of the subreport would hide the price.
        EXPECT_NE(steps.BackColor(), 0xFFFFFF) << style;
    }
}

TEST_F(ReadyMadeLooks, KeepWideTotalsTheirLabelsAndLargeLetters) {
    const Report list = newReport({"Orders"});
    const auto details = sectionOf(list, "D"), header = sectionOf(list, "PH"), end = sectionOf(list, "RF");
    std::vector<TextObject> headings;
    for (const auto& [column, left] : {std::pair("Ordered", 0), {"Product", 2000}, {"Quantity", 4500}}) {
        details.AddFieldObject("{Orders." + std::string(column) + "}", left, 0);
        headings.push_back(header.AddTextObject(column, left, 0));
    }
    objectOf<FieldObject>(list, "D", 2).Font().Size(16);
    const auto total = end.AddSummaryFieldObject("{Orders.Quantity}", qvSTSum, 4500, 0).Width(2300);
    end.AddTextObject("Total", 0, 0);
    for (int style = qvRFStandardStyle; style <= qvRFMartoonTealBoxStyle; ++style) {
        list.ReportFormatStyle(QVReportFormatStyle{style});
        EXPECT_GE(total.Width(), 2300) << style;
        EXPECT_GE(headings[2].Left(), headings[1].Left() + headings[1].Width()) << style;
        for (const auto object : end.ReportObjects()) {
            if (object.as<ReportObject>().Kind() != qvTextObject) continue;
            EXPECT_EQ(object.as<TextObject>().Text(), "Total") << style;
        }
    }
}
}  // namespace
}  // namespace varnock
