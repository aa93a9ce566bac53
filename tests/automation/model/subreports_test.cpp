// Subreports on pages, in exports, and in the rows that hosts read.
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;

class HostSubreports : public ModelTest {};

TEST_F(HostSubreports, AreInAllExportsIfAFormulaShowsThem) {
    for (const std::string place : {"object", "section", "area"}) {
        SCOPED_TRACE(place);
        const Report report = newReport({"Customers"});
        report.RecordSelectionFormula("{Customers.Id} <= 4");
        const auto object = addSubreport(report, "D", "Inner");
        const Report inner = object.OpenSubreport();
        const std::string count = "WhilePrintingRecords; Shared NumberVar n";
        addFormula(inner, "Count", (count + " := n + 1; 'Shown ' + ToText(n, 0)").c_str());
        show(inner, "RF", {"{@Count}"});
        addFormula(report, "Counted", (count + "; 'Sum ' + ToText(n, 0)").c_str());
        show(report, "RF", {"{@Counted}"});

        const auto suppress = [&](auto hidden) {
            hidden.Suppress(true).ConditionFormula("Suppress", "{Customers.Id} > 2");
        };
        if (place == "object") suppress(object);
        if (place == "section") suppress(sectionOf(report, "D"));
        if (place == "area") suppress(areaOf(report, "D"));

        const std::string file = folder.path("values");
        exportTo(report, file, qvEFTCommaSeparatedValues);
        EXPECT_EQ(rowsOfText(runShell("tr -d '\"\r' <" + file)), printedRows(report));
        EXPECT_EQ(report.GetNextRows(4, 1).result.as<std::vector<Value>>().back().as<std::string>(), "Sum 2");
    }
}

TEST_F(HostSubreports, KeepASectionFromBeingBlankAsLongAsTheirFrameIsSeen) {
    const Report report = newReport({"Customers"});
    const auto header = sectionOf(report, "RH").SuppressIfBlank(true);
    const auto frame = addSubreport(report, "RH", "Inner");
    frame.OpenSubreport().RecordSelectionFormula("{Orders.Id} < 0");
    sectionOf(report, "RF").AddTextObject("End", 0, 0);
    const auto topOfText = [&] {
        exportTo(report, pdf);
        return std::stoi(
            runShell("pdftotext -bbox " + pdf + " - | sed -n 's/.*yMin=.\\([0-9]*\\).*End.*/\\1/p'"));
    };
    const int withFrame = topOfText();
    frame.LeftLineStyle(qvLSNoLine)
        .TopLineStyle(qvLSNoLine)
        .RightLineStyle(qvLSNoLine)
        .BottomLineStyle(qvLSNoLine);
    EXPECT_LT(topOfText(), withFrame - header.Height() / 20 + 2);
}

TEST_F(HostSubreports, ChangeSharedVariablesForLaterObjectsInAllExports) {
    const std::string count = "Shared NumberVar n := n + 1; ";
    for (const std::string counting : {"value", "format", "format alone"}) {
        for (const bool isFirst : {true, false}) {
            SCOPED_TRACE(counting + (isFirst ? " first" : " last"));
            const Report report = newReport({"Customers"});
            report.RecordSelectionFormula("{Customers.Id} <= 4");
            const auto addInner = [&] {
                const Report inner = addSubreport(report, "D", "Inner").OpenSubreport();
                if (counting != "format alone") {
                    const std::string value = "Shared NumberVar n; 'Shown ' + ToText(n, 0)";
                    addFormula(inner, "Count", ((counting == "value" ? count : "") + value).c_str());
                    show(inner, "RF", {"{@Count}"});
                }
                if (counting != "value")
                    sectionOf(inner, "RF")
                        .AddTextObject("Counted", 3000, 0)
                        .ConditionFormula("Suppress", count + "false");
            };
            if (isFirst) addInner();
            sectionOf(report, "D")
                .AddTextObject("Few", 5000, 0)
                .ConditionFormula("Suppress", "Shared NumberVar n; n > 2");
            if (!isFirst) addInner();
            addFormula(report, "Counted", "WhilePrintingRecords; Shared NumberVar n; 'Sum ' + ToText(n, 0)");
            show(report, "RF", {"{@Counted}"});

            const std::string file = folder.path("values");
            exportTo(report, file, qvEFTCommaSeparatedValues);
            EXPECT_EQ(rowsOfText(runShell("tr -d '\"\r' <" + file + " | sed 's/^,*//' | tr , '|'")),
                      printedRows(report));
            EXPECT_EQ(report.GetNextRows(4, 1).result.as<std::vector<Value>>().back().as<std::string>(),
                      "Sum 4");
        }
    }
}

TEST_F(HostSubreports, KeepTheirLinksUnderAnotherSelection) {
    const Report report = newReport({"Customers"});
    report.RecordSelectionFormula("{Customers.Id} = 3");
    const SubreportObject object = addSubreport(report, "D", "Orders");
    const Report inner = object.OpenSubreport();
    tablesOf(inner).Add(database, "Orders");
    show(inner, "D", {"{Orders.Product}"});
    object.Links().Add("{Customers.Id}", "{Orders.CustomerId}");
    const std::string ofCustomer = "SELECT Product FROM Orders WHERE CustomerId = 3";
    for (const auto& [selection, condition] :
         {std::pair("{Orders.Quantity} > 20", " AND Quantity > 20"),
          {"{Orders.Quantity} > 20 // and {Orders.CustomerId} = {?Pm-Customers.Id}", " AND Quantity > 20"},
          {"{Orders.Quantity} < 5 or {Orders.Price} > 50", " AND (Quantity < 5 OR Price > 50)"},
          {"", ""}}) {
        inner.RecordSelectionFormula(selection);
        EXPECT_THAT(printedRows(report), testing::UnorderedElementsAreArray(sqlRows(ofCustomer + condition)))
            << selection;
    }
    inner.ParameterFields()[1].SetCurrentValue(5);
    inner.SQLQueryString("SELECT * FROM Orders WHERE Quantity > 50 OR Price > 50");
    EXPECT_THAT(printedRows(report), testing::UnorderedElementsAreArray(
                                         sqlRows(ofCustomer + " AND (Quantity > 50 OR Price > 50)")));
    object.Links().Delete(1);
    EXPECT_EQ(inner.RecordSelectionFormula(), "");
}

TEST_F(HostSubreports, KeepTheDatabaseFileThatTheHostHasSetForThem) {
    const auto fileOf = [&](const std::string& place) { return folder.path(place + ".db"); };
    for (const std::string place : {"north", "south"})
        runSqlite(fileOf(place), "CREATE TABLE Places AS SELECT '" + place + "' AS Name");
    const Report report = newReport({});
    const Report inner = sectionOf(report, "RF").AddSubreportObject("Inner", 0, 0).OpenSubreport();
    for (const Report& part : {report, inner}) {
        tablesOf(part).Add(fileOf("north"), "Places");
        show(part, "D", {"{Places.Name}"});
    }
    tablesOf(inner)[1].SetLogOnInfo("", fileOf("north"));
    for (const std::string place : {"south", "north", "south"}) {
        tablesOf(report)[1].SetLogOnInfo("", fileOf(place));
        EXPECT_EQ(printedRows(report), std::vector<std::string>({place, "north"}));
    }
    // If the host sets the same file for the report and its subreport, both follow the next change.
    for (const Report& part : {report, inner}) tablesOf(part)[1].SetLogOnInfo("", fileOf("north"));
    printedRows(report);
    tablesOf(report)[1].SetLogOnInfo("", fileOf("south"));
    EXPECT_THAT(printedRows(report), testing::ElementsAre("south", "south"));
}

TEST_F(HostSubreports, TakeThePreviewPictureAwayWithTheirRecords) {
    const Report report = newReport({"Customers"}).SavePreviewPicture(true);
    const Report inner = addSubreport(report, "RH", "Inner").OpenSubreport();
    show(inner, "D", {"{Orders.Product}"});
    const auto sizeOfSummary = [&] {
        report.Save(folder.path("preview.rpt"));
        return std::stoi(
            runShell("gsf cat " + folder.path("preview.rpt") + " '\5SummaryInformation' | wc -c"));
    };
    printedRows(report);
    EXPECT_GT(sizeOfSummary(), 5000);
    inner.DiscardSavedData();
    EXPECT_LT(sizeOfSummary(), 5000);
}

TEST_F(HostSubreports, PassValuesOfAnyTypeToCommands) {
    const auto expected = rowsOfText(runSqlite(database, "SELECT Name FROM Customers WHERE Id = 3"));
    for (const std::string linked : {"{?Chosen}", "{Customers.Id}", ""}) {
        SCOPED_TRACE(linked);
        const Report report = newReport({"Customers"});
        addParameter(report, "Chosen", qvNumberField).SetCurrentValue(3);
        report.RecordSelectionFormula("{Customers.Id} = {?Chosen}");
        const auto object = sectionOf(report, "RF").AddSubreportObject("Inner", 0, 0);
        const Report inner = object.OpenSubreport();
        inner.Database().AddADOCommand("Data Source=" + database,
                                       "SELECT Name FROM Customers WHERE Id = {?Id}");
        show(inner, "D", {"{ado.Name}"});
        if (linked.empty()) {
            inner.ParameterFields()[1].SetCurrentValue(3, qvNumberField);
        } else {
            object.Links().Add(linked, "{?Id}");
        }
        EXPECT_EQ(printedRows(report), expected);
        EXPECT_EQ(printedRows(reopened(report)), expected);
    }
}

TEST_F(HostSubreports, HaveThePaperOfTheReportWhenExportedAlone) {
    const Report report = newReport({"Customers"}).PaperSize(qvPaperA4).PaperOrientation(qvLandscape);
    const Report inner = addSubreport(report, "RF", "Inner").OpenSubreport();
    showPlainly(inner, "D", {"{Orders.Id}", "{Orders.CustomerId}", "{Orders.Quantity}"});
    objectOf<FieldObject>(inner, "D", 3).Left(13000);
    EXPECT_EQ(printedRows(inner), sqlRows("SELECT Id || '|' || CustomerId || '|' || Quantity FROM Orders"));
}

TEST_F(HostSubreports, NeedAValueForTheirLinkWhenExportedAlone) {
    const Report report = newReport({"Customers"});
    const SubreportObject object = addSubreport(report, "D", "Inner");
    const Report inner = object.OpenSubreport();
    showPlainly(inner, "D", {"{Orders.Id}"});
    object.Links().Add("{Customers.Id}", "{Orders.CustomerId}");
    EXPECT_THAT(failureOf([&] { printedRows(inner); }).text, testing::HasSubstr("has no value"));
    EXPECT_FALSE(printedRows(report).empty());
    inner.ParameterFields()[1].SetCurrentValue(2);
    EXPECT_EQ(printedRows(inner), sqlRows("SELECT Id FROM Orders WHERE CustomerId = 2"));
}

TEST_F(HostSubreports, NeedANewValueOnceTheReportsEqualValueHasChanged) {
    const Report made = newReport({"Customers"});
    const Report madeInside = addSubreport(made, "RF", "Inner").OpenSubreport();
    for (const auto& [report, column] :
         {std::pair(made, "{Customers.Id}"), {madeInside, "{Orders.CustomerId}"}}) {
        addParameter(report, "Customer", qvNumberField).SetCurrentValue(1);
        report.RecordSelectionFormula(column + std::string(" = {?Customer}"));
        showPlainly(report, "RF", {(std::string("Maximum(") + column + ")").c_str()});
    }
    ASSERT_THAT(printedRows(made), testing::ElementsAre("1", "1"));
    for (const bool isAsked : {true, false}) {
        const Report report = reopened(made).EnableParameterPrompting(isAsked);
        const auto own = report.ParameterFields()["Customer"];
        const auto inner =
            objectOf<SubreportObject>(report, "RF", 1).OpenSubreport().ParameterFields()["Customer"];
        own.SetCurrentValue(2);
        for (const Report& next : {reopened(report), report})
            EXPECT_THAT(failureOf([&] { printedRows(next); }).text,
                        testing::HasSubstr("{?Customer} has no value"));
        inner.SetCurrentValue(2);
        EXPECT_THAT(printedRows(report), testing::ElementsAre("2", "2"));
        // The subreport keeps a value that the host has just set, although the main report gets another one.
        inner.SetCurrentValue(2);
        own.SetCurrentValue(3);
        EXPECT_THAT(printedRows(report), testing::ElementsAre("3", "2"));
    }
}

TEST_F(HostSubreports, ReadTheDataBesideTheFileThatTheyAreImportedFrom) {
    for (const std::string place : {"north", "south"}) {
        std::filesystem::create_directory(folder.path(place));
        runSqlite(folder.path(place + "/shop.db"),
                  "CREATE TABLE Orders(Item VARCHAR(20)); INSERT INTO Orders VALUES ('" + place + "');");
        newReport({}).Save(folder.path(place + "/main.rpt"));
    }
    const std::string imported = folder.path("north/orders.rpt");
    newReport({}).Save(imported);
    const Report source = opened(imported);
    tablesOf(source).Add("shop.db", "Orders");
    show(source, "D", {"{Orders.Item}"});
    source.Save(imported);

    for (const std::string place : {"north", "south"}) {
        SCOPED_TRACE(place);
        const std::string file = folder.path(place + "/main.rpt");
        const Report main = opened(file);
        const auto object = sectionOf(main, "RF").ImportSubreport(imported, 0, 0);
        EXPECT_THAT(printedRows(main), testing::ElementsAre("north"));
        EXPECT_TRUE(object.ReimportSubreport());
        EXPECT_THAT(printedRows(main), testing::ElementsAre("north"));
        main.Save(file);
    }
    // Data in the report's own folder must be found again after the whole folder has been moved.
    std::filesystem::rename(folder.path("north"), folder.path("west"));
    EXPECT_THAT(printedRows(opened(folder.path("west/main.rpt")).DiscardSavedData()),
                testing::ElementsAre("north"));
}

TEST_F(HostSubreports, AreImportedAgainAfterTheHostHasChangedItsFolder) {
    newReport({}).Save(folder.path("part.rpt"));
    const Report main = newReport({});
    const std::filesystem::path before = std::filesystem::current_path();
    std::filesystem::current_path(folder.path());
    const auto object = sectionOf(main, "RF").ImportSubreport("part.rpt", 0, 0);
    std::filesystem::current_path(before);
    EXPECT_TRUE(object.ReimportSubreport());
}

TEST_F(HostSubreports, KeepTheValuesOfTheirParametersWhenImportedAgain) {
    const std::string file = folder.path("part.rpt");
    const auto writePart = [&](bool takesSeveral) {
        const Report part = newReport({"Customers"});
        showPlainly(part, "D", {"{Customers.Id}"});
        addParameter(part, "Least", qvNumberField);
        addParameter(part, "Some", qvNumberField)
            .DiscreteOrRangeKind(qvDiscreteAndRangeValue)
            .EnableMultipleValues(takesSeveral);
        part.RecordSelectionFormula("{Customers.Id} >= {?Least} and {Customers.Id} in {?Some}");
        part.Save(file);
    };
    writePart(true);
    const Report main = newReport({});
    const auto object = sectionOf(main, "RF").ImportSubreport(file, 0, 0);
    const auto parameters = object.OpenSubreport().ParameterFields();
    parameters["Least"].SetCurrentValue(2);
    const auto refusal = [&] { return failureOf([&] { printedRows(main); }).text; };
    const std::string advice = "in the ParameterFields of subreport " + object.SubreportName() + ".";
    EXPECT_THAT(refusal(),
                testing::AllOf(testing::HasSubstr("{?Some} has no value"), testing::HasSubstr(advice)));
    constexpr auto closed = QVRangeInfo(qvRangeIncludeLowerBound | qvRangeIncludeUpperBound);
    parameters["Some"].AddCurrentRange(1, 3, closed).AddCurrentValue(5);
    EXPECT_THAT(printedRows(main), testing::ElementsAre("2", "3", "5"));
    EXPECT_TRUE(object.ReimportSubreport());
    EXPECT_THAT(printedRows(reopened(main)), testing::ElementsAre("2", "3", "5"));

    // The parameter now takes only one value, but the library must not choose one of the former values
    // itself.
    writePart(false);
    EXPECT_TRUE(object.ReimportSubreport());
    EXPECT_THAT(refusal(), testing::HasSubstr("{?Some} has no value"));
}

TEST_F(HostSubreports, ShowTheRecordsOfAllValuesOfALinkedParameter) {
    const Report main = newReport({});
    const auto ids = addParameter(main, "Ids", qvNumberField)
                         .EnableMultipleValues(true)
                         .DiscreteOrRangeKind(qvDiscreteAndRangeValue);
    const auto subreport = addSubreport(main, "RF", "Inner");
    showPlainly(subreport.OpenSubreport(), "D", {"{Orders.Id}"});
    subreport.Links().Add("{?Ids}", "{Orders.Id}");
    ids.AddCurrentValue(10001).AddCurrentValue(10005).AddCurrentRange(
        10010, 10012, QVRangeInfo(qvRangeIncludeLowerBound | qvRangeIncludeUpperBound));
    EXPECT_THAT(printedRows(main),
                testing::UnorderedElementsAre("10001", "10005", "10010", "10011", "10012"));
    ids.SetCurrentValue(10003);
    EXPECT_THAT(printedRows(main), testing::ElementsAre("10003"));
}

TEST_F(HostSubreports, DoNotShowAPageHeaderThatTheImportedReportHides) {
    const Report part = newReport({});
    const auto header = sectionOf(part, "PH").Suppress(true);
    header.AddTextObject("hidden", 0, 0);
    sectionOf(part, "PF").AddTextObject("shown", 0, 0);
    part.Save(folder.path("part.rpt"));
    const Report main = newReport({});
    sectionOf(main, "RF").ImportSubreport(folder.path("part.rpt"), 0, 0);
    EXPECT_THAT(printedRows(main), testing::ElementsAre("shown"));
}

}  // namespace
}  // namespace varnock
