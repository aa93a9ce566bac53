// Numbers and dates in narrow places: pages show them whole or as ###, but never cut.
#include "platform/locale/locale_settings.h"
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

using HostFigures = ModelTest;

TEST_F(HostFigures, AreMarkedWhereTheyDoNotFit) {
    const Report report = newReport({"Orders"});
    addFormula(report, "Long", "{Orders.Id} - 123456789");
    report.AddGroup(0, "{@Long}", qvGCAnyValue, qvAscendingOrder);
    const std::function<FieldObject()> places[] = {
        [&] { return sectionOf(report, "GH1").AddFieldObject(report.GroupNameFields()[1], 0, 0); },
        [&] { return sectionOf(report, "D").AddFieldObject("{@Long}", 0, 0); },
        [&] { return sectionOf(report, "GF1").AddSummaryFieldObject("{@Long}", qvSTMaximum, 0, 0); }};
    for (const auto& place : places) {
        const FieldObject field = place().Width(600);
        exportTo(report, pdf);
        report.ExportOptions().HTMLFileName(folder.path("marks.html"));
        exportTo(report, folder.path("marks.html"), qvEFTHTML40);
        for (const std::string& shown : {textOfPdf(pdf), folder.read("marks.html")})
            EXPECT_THAT(shown, AllOf(HasSubstr("###"), Not(HasSubstr("123,4")))) << &place - places;
        field.Width(2000);
        exportTo(report, pdf);
        EXPECT_THAT(textOfPdf(pdf), HasSubstr("-123,4")) << &place - places;
        field.Width(600);
    }
    // Group names by a formula are texts, which may be cut.
    report.GroupNameFields()[1].GroupNameConditionFormula("'Room 7 and all that is in it'");
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), HasSubstr("Room"));
}

// Each level of a hierarchy is indented further, and so has less room.
TEST_F(HostFigures, AreWholeOrMarkedWhereTheirLevelLeavesThemLessRoom) {
    runSqlite(database,
              "CREATE TABLE Staff (Id INTEGER, Boss INTEGER, Pay DECIMAL(10,2), Since DATE);"
              "INSERT INTO Staff SELECT value, nullif(value - 1, 0), 8628.18, '2024-11-28' FROM "
              "generate_series(1, 8)");
    const Report report = newReport({"Staff"});
    report.AddGroup(0, columnOf(report, "Id"), qvGCAnyValue, qvAscendingOrder);
    areaOf(report, "GH1")
        .SetInstanceIDField("{Staff.Id}")
        .SetParentIDField("{Staff.Boss}")
        .EnableHierarchicalGroupSorting(true)
        .GroupIndent(400);
    areaOf(report, "D").Suppress(true);
    for (const auto& [field, whole] :
         {std::pair{"{Staff.Pay}", "8,628.18"}, {"{Staff.Since}", "11/28/2024"}}) {
        const FieldObject shown = sectionOf(report, "GH1").AddFieldObject(field, 8000, 0).Width(1500);
        exportTo(report, pdf);
        std::string lines;
        for (const std::string& row : rowsOfText(textOfPdf(pdf))) {
            const std::string text = row.substr(row.find_last_of(' ') + 1);
            lines += text == whole ? 'w' : text.find_first_not_of('#') == text.npos ? '#' : '?';
        }
        EXPECT_THAT(lines, testing::ContainsRegex("^w+#*$")) << textOfPdf(pdf);
        sectionOf(report, "GH1").DeleteObject(shown);
    }
}

TEST_F(HostFigures, AfternoonTimesAreNotTakenForMorningTimes) {
    const Report report = newReport({"Orders"});
    addFormula(report, "Moment", "DateTime(2024, 10, 31, 23, 5, 0)");
    areaOf(report, "D").Suppress(true);
    sectionOf(report, "RF").AddFieldObject("{@Moment}", 0, 0).Width(1600);
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), HasSubstr("11:05:00PM"));
}

// Cut values would be wrong: "1:05:00PM" is ten hours too early, "10/31/20" four years, and "Page 12 of 1"
// makes no sense.
TEST_F(HostFigures, TimesAndPageCountsAreWholeOrMarked) {
    const Report report = newReport({"Orders"});
    addFormula(report, "Moment", "DateTime(2024, 10, 31, 23, 5, 0) + 0 * {Orders.Id}");
    addFormula(report, "Hour", "Time(23, 5, 0)");
    report.AddGroup(0, "{@Moment}", qvGCDaily, qvAscendingOrder);
    report.RecordSelectionFormula("{Orders.Id} <= 10012");
    areaOf(report, "D").NewPageAfter(true);
    const auto details = sectionOf(report, "D");
    details.AddFieldObject(report.GroupNameFields()[1], 0, 0).Width(800);
    details.AddFieldObject("{@Moment}", 0, 300).Width(800).HorAlignment(qvRightAlign);
    details.AddFieldObject("{@Hour}", 0, 600).Width(500);
    const TextObject text = details.AddTextObject("", 0, 900).Width(800);
    text.FieldElements().Add(1, "{@Moment}");
    sectionOf(report, "PF").AddSpecialVarFieldObject(qvSVTPageNofM, 0, 0).Width(1000);
    sectionOf(report, "PF").AddSpecialVarFieldObject(qvSVTPageNofM, 3000, 0).Width(600);
    const std::vector<std::string> rows = printedRows(report);
    EXPECT_THAT(rows, testing::Each(testing::MatchesRegex("10/31/2024|#+|Page [0-9]+ of 1[23][|].*")));
    EXPECT_THAT(rows, testing::Contains(testing::MatchesRegex("Page 12 of 1[23][|]#+")));
}

// A time that is cut, such as "11:05" without its "PM" or "1:05:00 PM", would be another time.
TEST_F(HostFigures, DateTimesAreWholeOrLoseTheirWholeTime) {
    const Report report = newReport({"Orders"});
    addFormula(report, "Moment", "DateTime(2024, 10, 31, 23, 5, 0)");
    areaOf(report, "D").Suppress(true);
    for (const QVAlignment side : {qvLeftAlign, qvHorCenterAlign, qvRightAlign}) {
        const auto footer = sectionOf(report, "RF");
        for (int width = 700, top = 0; width < 2100; width += 50, top += 400) {
            footer.AddFieldObject("{@Moment}", 0, top).Width(width).HorAlignment(side).PmString(" PM");
            const TextObject text = footer.AddTextObject("", 3000, top).Width(width).HorAlignment(side);
            text.FieldElements().Add(1, "{@Moment}");
            text.FieldElements()[1].PmString(" PM");
        }
        const std::vector<std::string> rows = printedRows(report);
        EXPECT_THAT(rows, testing::Each(testing::MatchesRegex("(10/31/2024( 11:05:00 PM)?[|]?)+")));
        EXPECT_THAT(rows.front(), Not(HasSubstr("PM")));
        exportTo(report, folder.path("whole.txt"), qvEFTText);
        EXPECT_THAT(folder.read("whole.txt"), testing::ContainsRegex("^\\s*10/31/2024  11:05:00 PM"));
        while (footer.ReportObjects().Count() > 0) footer.DeleteObject(footer.ReportObjects()[1]);
    }
}

// If only some rows had room for their time, the others would look like dates without a time.
TEST_F(HostFigures, DateTimesShowTheirTimeInAllRowsOrInNone) {
    const Report report = newReport({"Orders"});
    addFormula(report, "Moment", "DateTime({Orders.Ordered}, Time(1, 11, 11))");
    const std::string shortDate = "[0-9/]+", longDate = "[A-Za-z]+, [A-Za-z]+ [0-9]+, 202[45]",
                      time = "[ |]1:11:11AM";
    const struct {
        QVDateWindowsDefaultType date;
        int width;
        std::string row;
    } cases[] = {{qvUseWindowsShortDate, 1200, shortDate},
                 {qvUseWindowsShortDate, 1350, shortDate},
                 // An inch is a common width.
                 {qvUseWindowsShortDate, 1440, shortDate + time},
                 {qvUseWindowsLongDate, 2335, longDate},
                 // This width is enough for "Monday, May 6, 2024 1:11:11AM", but not for longer dates.
                 {qvUseWindowsLongDate, 2850, longDate},
                 {qvUseWindowsLongDate, 3100, longDate + time}};
    const FieldObject field = sectionOf(report, "D").AddFieldObject("{@Moment}", 0, 0);
    for (const auto& [date, width, row] : cases) {
        field.DateWindowsDefaultType(date).Width(width);
        EXPECT_THAT(printedRows(report), testing::Each(testing::MatchesRegex(row))) << width;
    }
    // All short names of months have nearly the same width, so all rows have room for the time.
    field.DateWindowsDefaultType(qvUseWindowsShortDate).MonthType(qvShortMonth).Width(1650);
    EXPECT_THAT(printedRows(report), testing::Each(testing::MatchesRegex("[A-Za-z]+/[0-9/]+" + time)));
    // Wide enough for "1/8/2024 1:11:11AM", but rotated letters can't be smaller.
    field.DateWindowsDefaultType(qvUseWindowsShortDate).TextRotationAngle(qvRotate90).Width(300).Height(1900);
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), Not(HasSubstr("AM")));
}

// Elsewhere, other days and months than in English have the longest names.
TEST_F(HostFigures, DateTimesHaveRoomForTheLongestNamesOfTheLanguage) {
    setUserLocale("pl-PL");
    const Report report = newReport({"Orders"});
    addFormula(report, "Moment", "DateTime(2024, 10, {Orders.Id} mod 20 + 10, 22, 58, 58)");
    const FieldObject field = sectionOf(report, "D").AddFieldObject("{@Moment}", 0, 0).Width(1975);
    field.DateWindowsDefaultType(qvUseWindowsLongDate).YearType(qvNoYear).SecondType(qvNumericNoSecond);
    EXPECT_THAT(printedRows(report), Not(testing::Contains(HasSubstr("#"))));
    setUserLocale("en-US");
}

// The names of daily groups have no time that could get lost.
TEST_F(HostFigures, DateTimesInGroupNamesAreCutLikeDates) {
    const Report report = newReport({"Orders"});
    addFormula(report, "Moment", "DateTime(2024, 11, 28, 23, 5, 0) + 0 * {Orders.Id}");
    report.AddGroup(0, "{@Moment}", qvGCDaily, qvAscendingOrder);
    areaOf(report, "D").Suppress(true);
    const FieldObject name = sectionOf(report, "GH1").AddFieldObject(report.GroupNameFields()[1], 0, 0);
    name.DateWindowsDefaultType(qvUseWindowsLongDate).Width(1200);
    EXPECT_THAT(printedRows(report), testing::ElementsAre(testing::StartsWith("Thursday, ")));
}

TEST_F(HostFigures, HaveTheirDigitsInAllDecimalsThatAHostAsksFor) {
    const Report report = newReport({"Orders"});
    addFormula(report, "Rate", "1.08476");
    addFormula(report, "Price", "CCur(1.08476)");
    areaOf(report, "D").Suppress(true);
    using Put = void (*)(const FieldObject&);
    const struct {
        const char* field;
        Put put;
        const char* shown;
    } cases[] = {
        {"{@Rate}", [](const FieldObject& f) { f.DecimalPlaces(4); }, "1.0848"},
        {"{@Price}", [](const FieldObject& f) { f.DecimalPlaces(3); }, "$1.085"},
        {"{@Rate}",
         [](const FieldObject& f) { f.ConditionFormula(qvNDecimalPlacesConditionFormulaType, "4"); },
         "1.0848"},
        {"{@Rate}", [](const FieldObject& f) { f.DecimalPlaces(0).DecimalPlaces(3); }, "1.085"},
        // The number of decimals must not change a rounding that the host has set.
        {"{@Rate}", [](const FieldObject& f) { f.RoundingType(qvRoundToTenth).DecimalPlaces(3); }, "1.100"},
        {"{@Rate}", [](const FieldObject& f) { f.DecimalPlaces(3).RoundingType(qvRoundToTenth); }, "1.100"}};
    std::vector<std::string> expected;
    for (const auto& one : cases) {
        one.put(sectionOf(report, "RF").AddFieldObject(one.field, 0, expected.size() * 300).Width(3000));
        expected.emplace_back(one.shown);
    }
    exportTo(report, pdf);
    EXPECT_EQ(rowsOfText(textOfPdf(pdf)), expected);
}

TEST_F(HostFigures, AreMarkedInTextsThatHaveNoRoomForThem) {
    const Report report = newReport({"Orders"});
    addFormula(report, "Long", "{Orders.Id} - 123456789");
    const TextObject text = sectionOf(report, "D").AddTextObject("", 0, 0).Width(900);
    text.FieldElements().Add(1, "{@Long}");
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), AllOf(HasSubstr("###"), Not(HasSubstr("123"))));
    exportTo(report, folder.path("whole.csv"), qvEFTCommaSeparatedValues);
    EXPECT_THAT(folder.read("whole.csv"), AllOf(HasSubstr("-123,4"), Not(HasSubstr("###"))));
    text.CanGrow(true);
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), HasSubstr("-123,4"));
    text.MaxNumberOfLines(1);
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), AllOf(HasSubstr("###"), Not(HasSubstr("123"))));
    text.CanGrow(false).Height(900).TextRotationAngle(qvRotate90);
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), AllOf(HasSubstr("#"), Not(HasSubstr("123"))));
}

TEST_F(HostFigures, StandInOneLineOfATextAlsoWithBlanksBetweenThousands) {
    const Report report = newReport({"Orders"});
    addFormula(report, "Long", "{Orders.Id} + 12345678");
    const TextObject text = sectionOf(report, "D").AddTextObject("Sum: ", 0, 0).Width(1400);
    text.FieldElements().Add(6, "{@Long}");
    text.FieldElements()[1].ThousandSymbol(" ");
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), AllOf(HasSubstr("Sum:"), Not(HasSubstr("12"))));
    text.CanGrow(true);
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), testing::ContainsRegex("12[^\n]+355[^\n]+[.]00"));
}

TEST_F(HostFigures, StandInOneLineOfATextAlsoBesideAWord) {
    const Report report = newReport({"Orders"});
    addFormula(report, "Long", "{Orders.Id} + 12345678");
    addFormula(report, "Day", "Date(2024, 11, 28)");
    int left = 0;
    for (const auto& [field, width] : {std::pair{"{@Long}", 1400}, std::pair{"{@Day}", 1100}}) {
        const TextObject text = sectionOf(report, "D").AddTextObject("Sum:", left, 0);
        text.Width(width).CanGrow(true).FieldElements().Add(5, field);
        left += 3000;
    }
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), AllOf(HasSubstr("12,355,679.00"), HasSubstr("11/28/2024")));
}

// A date that is cut, such as "11/28/20", would be another date.
TEST_F(HostFigures, DatesThatDoNotFitAreMarked) {
    const Report report = newReport({"Orders"});
    addFormula(report, "Day", "Date(2024, 11, 28) + 0 * {Orders.Id}");
    report.AddGroup(0, "{@Day}", qvGCDaily, qvAscendingOrder);
    const auto details = sectionOf(report, "D");
    const FieldObject fields[] = {sectionOf(report, "GH1").AddFieldObject(report.GroupNameFields()[1], 0, 0),
                                  details.AddFieldObject("{@Day}", 0, 0)};
    const TextObject text = details.AddTextObject("", 0, 400).Width(2500);
    text.FieldElements().Add(1, "{@Day}");
    const TextObject name = sectionOf(report, "GH1").AddTextObject("", 3000, 0).Width(2500);
    name.FieldElements().Add(1, report.GroupNameFields()[1]);
    const auto pages = [&] {
        exportTo(report, pdf);
        report.ExportOptions().HTMLFileName(folder.path("marks.html"));
        exportTo(report, folder.path("marks.html"), qvEFTHTML40);
        return std::array{textOfPdf(pdf), folder.read("marks.html")};
    };
    for (const std::string& page : pages()) EXPECT_THAT(page, Not(HasSubstr("##")));
    for (const FieldObject& field : fields) field.Width(400).Height(600);
    text.Width(400);
    name.Width(400).Height(600);
    for (const std::string& page : pages()) EXPECT_THAT(page, AllOf(HasSubstr("###"), Not(HasSubstr("11/"))));
    // Dates must not be cut even where most of the next digit shows: "11/2" and "8/2024" would be other
    // dates.
    fields[1].Width(360);
    EXPECT_THAT(pages()[0], Not(HasSubstr("11/")));
    fields[1].Width(580).HorAlignment(qvRightAlign);
    EXPECT_THAT(pages()[0], Not(HasSubstr("8/2024")));
    // Dates may be cut before the year or within a word, because nobody takes these for whole dates.
    fields[1].Width(600).HorAlignment(qvLeftAlign);
    EXPECT_THAT(pages()[0], HasSubstr("11/28/"));
    for (const FieldObject& field : fields)
        field.DateWindowsDefaultType(qvUseWindowsLongDate).Width(1900).Height(460);
    EXPECT_THAT(pages()[0], AllOf(HasSubstr("November 28, 2024"), HasSubstr("Thursday, No")));
}

TEST_F(HostFigures, DatesAreSmallerInLocalesThatNeedMoreRoom) {
    const std::string file = folder.path("american.rpt");
    {
        const Report report = newReport({"Orders"});
        report.AddGroup(0, "{Orders.Ordered}", qvGCDaily, qvAscendingOrder);
        // The width is that of 12/28/2000 in American notation.
        sectionOf(report, "GH1").AddFieldObject(report.GroupNameFields()[1], 0, 0).Width(994);
        sectionOf(report, "D").AddFieldObject("{Orders.Ordered}", 2000, 0).Width(994);
        // This width has room for the date, but not for its time.
        addFormula(report, "Moment", "DateTime({Orders.Ordered}, Time(12, 15, 0))");
        sectionOf(report, "D").AddFieldObject("{@Moment}", 4000, 0).Width(994);
        // This long date would be cut in the day, as in "Wednesday, 1".
        sectionOf(report, "D")
            .AddFieldObject("{Orders.Ordered}", 6000, 0)
            .DateWindowsDefaultType(qvUseWindowsLongDate);
        sectionOf(report, "GF1").AddSummaryFieldObject("{Orders.Ordered}", qvSTMaximum, 4000, 0).Width(994);
        sectionOf(report, "RF").AddCrossTabObject(0, 0).RowGroups().Add("{Orders.Ordered}");
        report.Save(file);
    }
    for (const auto& [locale, date] : {std::pair("sv-SE", "2024-01-08"),
                                       {"hu-HU", "2024. 01. 08."},
                                       {"es-ES", "8/1/2024"},
                                       {"tr-TR", "8.01.2024"},
                                       {"ja-JP", "2024/01/08"},
                                       {"en-US", "1/8/2024"}}) {
        application = nullptr;
        setUserLocale(locale);
        application = Application();
        const Report report = opened(file);
        exportTo(report, pdf);
        const std::string text = textOfPdf(pdf);
        EXPECT_THAT(text, Not(HasSubstr("#")));
        EXPECT_THAT(text, testing::ContainsRegex(std::string(date) + "(.|\n)*" + date + " +" + date +
                                                 "(.|\n)*" + date));
    }
}

// With a condition formula, each date is fitted separately, and must still look the same.
TEST_F(HostFigures, DatesLookTheSameIfEachIsFittedSeparately) {
    const Report report = newReport({"Orders"});
    addFormula(report, "Day", "Date(2024, 9, 1) + Remainder({Orders.Id}, 100) * 4");
    addFormula(report, "Moment", "DateTime({@Day}, Time(9, 59, 50) + {Orders.Id})");
    const auto details = sectionOf(report, "D");
    const FieldObject fields[] = {
        details.AddFieldObject("{@Day}", 0, 0).Width(700),
        details.AddFieldObject("{@Day}", 2000, 0).Width(760).HorAlignment(qvRightAlign),
        details.AddFieldObject("{@Moment}", 4000, 0).Width(1500).HorAlignment(qvHorCenterAlign)};
    report.ExportOptions().HTMLFileName(folder.path("dates.html"));
    const auto page = [&] {
        exportTo(report, folder.path("dates.html"), qvEFTHTML40);
        return folder.read("dates.html");
    };
    const std::string together = page();
    for (const FieldObject& field : fields) field.ConditionFormula(qvColorConditionFormulaType, "qvBlack");
    EXPECT_EQ(page(), together);
}

TEST_F(HostFigures, StandInsideTheRightMargin) {
    const Report report = newReport({"Orders"});
    const auto details = sectionOf(report, "D");
    details.AddFieldObject("{Orders.Price}", details.Width() - 1060, 0);
    details.AddFieldObject("{Orders.Price}", details.Width() - 300, 300);
    addFormula(report, "Words", "'at the right'");
    details.AddFieldObject("{@Words}", details.Width() - 1200, 600).HorAlignment(qvRightAlign);
    details.AddTextObject("on the next line", details.Width() - 900, 900).Width(2000).CanGrow(true);
    EXPECT_THAT(printedRows(report),
                testing::IsSupersetOf({"71.40", "58.75", "##", "at the right", "on the", "next line"}));
    const TextObject text = details.AddTextObject("", details.Width() - 300, 1800).Width(3000);
    text.FieldElements().Add(1, "{Orders.Price}");
    EXPECT_THAT(printedRows(report), testing::Each(Not(testing::EndsWith("58.7"))));
    // Cut values would be wrong: "12/28/20" is another year, and "10:15:30" has lost its "PM".
    addFormula(report, "Moment", "DateTime(2026, 12, 28, 22, 15, 30)");
    addFormula(report, "Hour", "Time(22, 15, 30)");
    details.AddFieldObject("{@Moment}", details.Width() - 700, 2200);
    details.AddFieldObject("{@Hour}", details.Width() - 700, 2500);
    EXPECT_THAT(printedRows(report), testing::IsSupersetOf({"12/28/2026", "10:15:30PM"}));

    const Report other = newReport({});
    const auto subreport = addSubreport(other, "RH", "Inner");
    subreport.Left(subreport.Left() + details.Width() - 1060);
    show(subreport.OpenSubreport(), "D", {"{Orders.Price}"});
    EXPECT_THAT(printedRows(other), testing::IsSupersetOf({"71.40", "58.75"}));
}

TEST_F(HostFigures, HaveRoomForOtherLocalesAndInBold) {
    const auto changeUser = [&](const char* locale) {
        application = nullptr;
        setUserLocale(locale);
        application = Application();
    };
    // Uses columns of the database, because other fields get more room.
    runSqlite(database,
              "CREATE TABLE Moments (Day DATE, Hour TIME, Moment DATETIME);"
              "INSERT INTO Moments VALUES ('2024-12-28', '22:28:48', '2024-12-28 22:28:48')");
    changeUser("de-DE");
    const std::string file = folder.path("german.rpt");
    {
        const Report report = newReport({"Moments"});
        int top = -300;
        for (const char* field : {"{Moments.Day}", "{Moments.Hour}", "{Moments.Moment}"})
            sectionOf(report, "D").AddFieldObject(field, 0, top += 300).Font().Bold(true);
        report.Save(file);
    }
    for (const auto& [locale, shown] :
         {std::pair{"hu-HU", "2024. 12. 28.\n"}, {"en-CA", "10:28:48p.m."}, {"en-US", "10:28:48PM"}}) {
        changeUser(locale);
        exportTo(opened(file), pdf);
        EXPECT_THAT(textOfPdf(pdf), AllOf(HasSubstr(shown), Not(HasSubstr("##"))));
    }
}

TEST_F(HostFigures, StayInTheFrameOfASubreportWithAReadyMadeStyle) {
    const auto frame = addSubreport(newReport({}), "RH", "Inner");
    const Report inner = frame.OpenSubreport();
    show(inner, "D", {"{Orders.Id}", "{Orders.Ordered}", "{Orders.Product}", "{Orders.Quantity}"});
    for (const auto style : {qvRFStandardStyle, qvRFTableStyle}) {
        inner.ReportFormatStyle(style);
        const auto last = objectOf<FieldObject>(inner, "D", 4);
        EXPECT_LE(last.Left() + last.Width(), frame.Width());
    }
}

TEST_F(HostFigures, HaveTheSameNamesInAnExportAndInTheFile) {
    const auto names = [](host::Report of) {
        std::vector<std::string> found;
        for (const char* section : {"RF", "GF1"})
            found.push_back(objectOf<FieldObject>(of, section, 1).Name());
        return found;
    };
    const auto made = [&] {
        const Report report = newReport({"Orders"});
        report.AddGroup(0, "{Orders.Product}", qvGCAnyValue, qvAscendingOrder);
        for (const char* section : {"RF", "GF1"})
            sectionOf(report, section).AddSummaryFieldObject("{Orders.Quantity}", qvSTSum, 0, 0);
        return report;
    };
    const Report exported = made();
    exportTo(exported, folder.path("orders.xml"), qvEFTXML);
    EXPECT_EQ(names(exported), names(reopened(made())));
}

}  // namespace
}  // namespace varnock
