// Which records reports and saved files have after changes, failures, refreshes and saves.
#include "automation/server/figures.h"

namespace varnock {
namespace {

using namespace host;
using testing::ElementsAre;
using testing::HasSubstr;

TEST_F(Figures, SubreportsShowRecordsOfTheSameReadAsTheReport) {
    const Report inner = customersWithOrders("GF1");
    showPlainly(inner, "RF", {"Sum({Orders.Quantity})"});
    const auto expected = [&](int customers) {
        return sqlRows("SELECT sum(Quantity) FROM Orders WHERE CustomerId <= " + std::to_string(customers) +
                       " GROUP BY CustomerId");
    };
    report.RecordSelectionFormula("{Customers.Id} <= 2");
    const std::vector<std::string> former = expected(2);
    EXPECT_EQ(printedRows(report), former);
    // The report still needs the same records, so it must not read the changed ones.
    runSqlite(database, "UPDATE Orders SET Quantity = Quantity + 1");
    forgetPages();
    EXPECT_EQ(printedRows(report), former);

    // If one subreport fails, the report and its other subreports must get their former records back.
    report.RecordSelectionFormula("{Customers.Id} <= 3");
    failAt("CustomerId = 2");
    report.RecordSelectionFormula("{Customers.Id} <= 2");
    EXPECT_EQ(printedRows(report), former);
    report.RecordSelectionFormula("{Customers.Id} <= 3");
    EXPECT_EQ(printedRows(report), expected(3));
    runSqlite(database, "UPDATE Orders SET Quantity = Quantity + 1");
    show(report, "GH1", {"{Customers.Name}"});
    EXPECT_THAT(printedRows(report), testing::IsSupersetOf(expected(3)));
}

TEST_F(Figures, RecordsAreKeptWhileTheOnlyFieldIsDeletedAndAddedAgain) {
    showPlainly(report, "D", {"{Orders.Id}"});
    const std::vector<std::string> all = printedRows(report);
    std::filesystem::rename(database, folder.path("away.db"));
    sectionOf(report, "D").DeleteObject(1);
    EXPECT_NE(printedRows(report), all);
    showPlainly(report, "D", {"{Orders.Id}"});
    EXPECT_EQ(printedRows(report), all);
}

TEST_F(Figures, SqlExpressionsNeedNoDatabaseWhenTheirTableIsUsedByNothingElse) {
    report.SQLExpressionFields().Add("Twice", "2 * \"Orders\".\"Id\"");
    showPlainly(report, "D", {"{%Twice}"});
    report.RecordSortFields().Add("{Orders.Id}", qvAscendingOrder);
    const std::vector<std::string> all = printedRows(report);
    std::filesystem::rename(database, folder.path("away.db"));
    report.RecordSortFields().Delete(1);
    EXPECT_THAT(printedRows(report), testing::UnorderedElementsAreArray(all));
}

TEST_F(Figures, SubreportsThatAreLeftOutComeBackWithoutTheDatabase) {
    const std::string away = folder.path("away.db");
    const std::string file = folder.path("kept.rpt");
    const std::function<void(bool)> ways[] = {
        [&](bool leaves) { report.RecordSelectionFormula(leaves ? "{Customers.Id} > 3" : ""); },
        [&](bool leaves) { sectionOf(report, "D").Suppress(leaves); },
        [&](bool leaves) {
            sectionOf(report, "D")
                .ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType,
                                  leaves ? "{Customers.Id} > 3" : "");
        }};
    for (const char* link : {"{Customers.Id}", "{@Key}"}) {
        showPlainly(customersWithOrders("D", link), "D", {"{Orders.Id}"});
        const std::vector<std::string> all = printedRows(report);
        std::filesystem::rename(database, away);
        for (const auto& leaveOut : ways) {
            for (const bool isSaved : {false, true}) {
                SCOPED_TRACE(link + std::to_string(&leaveOut - ways) + std::to_string(isSaved));
                leaveOut(true);
                EXPECT_NE(printedRows(report), all);
                if (isSaved) {
                    report.Save(file);
                    report = application.OpenReport(file, qvOpenReportByTempCopy);
                }
                leaveOut(false);
                EXPECT_EQ(printedRows(report), all);
            }
        }
        std::filesystem::rename(away, database);
    }
}

TEST_F(Figures, AHiddenSubreportKeepsItsRecordsAlthoughTheFirstPageWasReadAgain) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    const std::vector<std::string> all = printedRows(report);
    const auto hide = [&](const char* condition) {
        sectionOf(report, "D").ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, condition);
    };
    hide("{Customers.Id} = 2");
    printedRows(report);
    show(report, "GH1", {"{Customers.Region}"});
    readFirstPage();
    sectionOf(report, "GH1").DeleteObject(1);
    printedRows(report);
    std::filesystem::rename(database, folder.path("away.db"));
    hide("");
    EXPECT_EQ(printedRows(report), all);
}

TEST_F(Figures, AHiddenSubreportThatHasChangedIsSavedWithItsRecords) {
    const auto orders = customersWithOrders("D");
    showPlainly(orders, "D", {"{Orders.Id}"});
    const std::vector<std::string> all = printedRows(report);
    std::filesystem::rename(database, folder.path("away.db"));
    const auto hide = [&](const char* condition) {
        sectionOf(report, "D").ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, condition);
    };
    hide("{Customers.Id} > 0");
    showPlainly(orders, "D", {"{Orders.Quantity}"});
    report.Save(folder.path("kept.rpt"));
    report = application.OpenReport(folder.path("kept.rpt"), qvOpenReportByTempCopy);
    sectionOf(report.OpenSubreport("Orders"), "D").DeleteObject(2);
    hide("");
    EXPECT_EQ(printedRows(report), all);
}

TEST_F(Figures, AreRightAfterADatabaseErrorAtAnyRecord) {
    for (const char* failing : {"10001", "10070", "10140"}) {
        for (const bool inSubreport : {false, true}) {
            SCOPED_TRACE(failing + std::to_string(inSubreport));
            report = newReport({"Orders"});
            if (inSubreport) {
                showPlainly(customersWithOrders("D"), "RF", {"Sum({Orders.Quantity})"});
            } else {
                showPlainly(report, "D", {"{Orders.Quantity}"});
            }
            failAt(std::string("Id = ") + failing);
            EXPECT_EQ(printedRows(report),
                      sqlRows(inSubreport ? "SELECT sum(Quantity) FROM Orders GROUP BY CustomerId"
                                          : "SELECT Quantity FROM Orders"));
        }
    }
}

TEST_F(Figures, ALinkedSubreportHasItsRecordsAgainWhenOnlySomeWereReadAnew) {
    const std::string copy = folder.path("copy.db");
    const std::string away = folder.path("away.db");
    std::filesystem::copy_file(database, copy);
    const auto failAtThird = [&] { failAt("CustomerId = 3"); };
    const auto showFirstPage = [&] { readFirstPage(); };
    struct Case {
        std::function<void()> changeMain, read, takeBack;
    };
    const Case cases[] = {{[] {}, showFirstPage, [] {}},
                          {[] {}, failAtThird, [] {}},
                          {[&] { groupBy("Region"); }, failAtThird, [&] { report.DeleteGroup(1); }},
                          {[&] { tablesOf(report).Item(1).Location(copy); }, failAtThird,
                           [&] { tablesOf(report).Item(1).Location(database); }},
                          {[&] { tablesOf(report).Item(1).Location(copy); }, showFirstPage,
                           [&] {
                               tablesOf(report).Item(1).Location(database);
                               EXPECT_TRUE(report.HasSavedData());
                           }}};
    for (const Case& each : cases) {
        SCOPED_TRACE(&each - cases);
        const auto orders = customersWithOrders("D");
        tablesOf(orders).Item(1).Location(database);  // so that the subreport doesn't move with the report
        showPlainly(orders, "D", {"{Orders.Id}"});
        const std::vector<std::string> before = printedRows(report);
        each.changeMain();
        show(orders, "D", {"{Orders.Quantity}"});
        each.read();
        each.takeBack();
        sectionOf(orders, "D").DeleteObject(2);
        std::filesystem::rename(database, away);
        EXPECT_EQ(printedRows(report), before);
        EXPECT_EQ(printedRows(reopened(report)), before);
        std::filesystem::rename(away, database);
    }
}

TEST_F(Figures, AllFormerRecordsStayWhenOnlySomeCouldBeRefreshed) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    const std::vector<std::string> before = printedRows(report);
    throwIfFailed(report.as<IVarnockReportSource>()->Refresh(0));
    failAt("CustomerId = 3");
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_EQ(printedRows(report), before);
    EXPECT_EQ(printedRows(reopened(report)), before);
}

TEST_F(Figures, AFileNeverMixesFormerRecordsWithTheNewOnesOfTheFirstPage) {
    const std::string away = folder.path("away.db");
    for (const bool isRefreshed : {true, false}) {
        SCOPED_TRACE(isRefreshed);
        const std::vector<std::string> before = printedBeforeAChange();
        if (isRefreshed) {
            throwIfFailed(report.as<IVarnockReportSource>()->Refresh(0));
        } else {
            report.RecordSelectionFormula("");
        }
        readFirstPage();
        // The save can't read the subreports of the later pages, so it must write only former records.
        std::filesystem::rename(database, away);
        const Report saved = reopened(report);
        saved.RecordSelectionFormula(firstCustomers);
        EXPECT_EQ(printedRows(saved), before);
        std::filesystem::rename(away, database);
    }
}

TEST_F(Figures, AFileNeverMixesNewRecordsWithFormerOnesOfSubreports) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    const auto last = report.ParameterFields().Add("Last", qvNumberField);
    report.RecordSelectionFormula("{Customers.Id} <= {?Last}");
    for (const int customers : {8, 9}) {
        last.SetCurrentValue(8);
        printedRows(report);
        runSqlite(database, "UPDATE Orders SET Id = Id + 1000");
        // Both changes need other records. The save must read them, because the report isn't printed before.
        if (customers == 8) show(report, "GH1", {"{Customers.Region}"});
        last.SetCurrentValue(customers);
        const std::vector<std::string> saved = printedRows(reopened(report));
        report.DiscardSavedData();
        last.SetCurrentValue(customers);
        EXPECT_EQ(saved, printedRows(report));
    }
}

TEST_F(Figures, AFileLacksHiddenSubreportsThatAreOlderThanTheReport) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    printedRows(report);
    // The new column makes the report read the customers again, but not the orders, which are hidden.
    sectionOf(report, "D").Suppress(true);
    show(report, "GH1", {"{Customers.Region}"});
    const std::vector<std::string> before = printedRows(report);
    // Reads nothing, although the database is there.
    const Report saved = reopened(report);
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_EQ(printedRows(saved), before);
    sectionOf(saved, "D").Suppress(false);
    EXPECT_THAT(failureOf([&] { printedRows(saved); }).text, HasSubstr("not found"));
}

TEST_F(Figures, AViewOfAGroupChangesNoSubreportsOfTheWholeReport) {
    const std::string away = folder.path("away.db");
    for (const bool readsItsOwn : {true, false}) {
        SCOPED_TRACE(readsItsOwn);
        showPlainly(customersWithOrders("GF1"), "D", {"{Orders.Id}"});
        show(report, "D", {"{Customers.Name}"});
        report.Areas().Item("D").HideForDrillDown(true);
        report.PerformGroupingOnServer(readsItsOwn);
        const std::vector<std::string> before = printedRows(report);
        runSqlite(database, "UPDATE Orders SET Id = Id + 1000");
        if (!readsItsOwn) throwIfFailed(report.as<IVarnockReportSource>()->Refresh(0));
        EXPECT_GT(report.PageEngine().CreatePageGenerator(arrayOf(1)).Pages().Count(), 0);
        std::filesystem::rename(database, away);
        forgetPages();
        // The refreshed report lacks the other groups' subreports, so it returns to its former records.
        if (!readsItsOwn) {
            EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("not found"));
        }
        EXPECT_EQ(printedRows(report), before);
        EXPECT_EQ(printedRows(reopened(report)), before);
        std::filesystem::rename(away, database);
    }
}

TEST_F(Figures, SubreportsReturnToTheirFormerRecordsTogetherWithTheReport) {
    const std::vector<std::string> before = printedBeforeAChange();
    // Reads the changed customers, and the orders of the first ones, until the user cancels.
    report.RecordSelectionFormula("");
    {
        int customers = 0;
        const auto listener = sectionOf(report, "GH1").format([&] {
            if (++customers == 4) report.CancelPrinting();
        });
        exportTo(report, pdf);
    }
    report.RecordSelectionFormula(firstCustomers);
    EXPECT_EQ(printedRows(report), before);
}

TEST_F(Figures, FormerRecordsCanBePrintedAfterASaveWithoutTheDatabase) {
    const std::vector<std::string> before = printedBeforeAChange();
    throwIfFailed(report.as<IVarnockReportSource>()->Refresh(0));
    readFirstPage();
    std::filesystem::rename(database, folder.path("away.db"));
    report.Save(folder.path("saved.rpt"));
    // The first attempt fails, because the refresh can't read the database. The next one uses the former
    // records.
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("was not found"));
    EXPECT_EQ(printedRows(report), before);
}

TEST_F(Figures, AReportHasItsFormerRecordsAfterASaveOverItsOwnFileWithoutTheDatabase) {
    const std::vector<std::string> before = printedBeforeAChange();
    const std::string file = folder.path("saved.rpt");
    report.Save(file);
    report = application.OpenReport(file, qvOpenReportByTempCopy);
    // The first page has new records, but the save can't read the subreports of the others.
    show(report, "GH1", {"{Customers.Region}"});
    readFirstPage();
    std::filesystem::rename(database, folder.path("away.db"));
    report.Save(file);
    EXPECT_THAT(failureOf([&] { readFirstPage(); }).text, HasSubstr("was not found"));
    sectionOf(report, "GH1").DeleteObject(2);
    EXPECT_EQ(printedRows(report), before);
    EXPECT_EQ(printedRows(reopened(report)), before);
}

TEST_F(Figures, AFileHasAllFormerRecordsIfASubreportCannotBeRead) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    const std::vector<std::string> before = printedRows(report);
    show(report, "GH1", {"{Customers.Region}"});
    failAt("CustomerId = 1");
    std::filesystem::rename(database, folder.path("away.db"));
    const Report saved = reopened(report);
    sectionOf(saved, "GH1").DeleteObject(1);
    EXPECT_EQ(printedRows(saved), before);
}

TEST_F(Figures, AFileHasTheRecordsThatWereExportedAsDataAlthoughTheSubreportsWereHidden) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    printedRows(report);
    areaOf(report, "D").HideForDrillDown(true);
    show(report, "GH1", {"{Customers.Region}"});
    exportTo(report, folder.path("regions.csv"), qvEFTCommaSeparatedValues);
    std::filesystem::rename(database, folder.path("away.db"));
    const Report saved = reopened(report);
    EXPECT_EQ(printedRows(saved), printedRows(report));
}

TEST_F(Figures, AFileHasTheSubreportsOfAllPagesEvenIfOnlyPagesTellWhetherTheyAreShown) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    sectionOf(report, "D")
        .ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, "PageNumber < 1");
    printedRows(report);
    show(report, "GH1", {"{Customers.Region}"});
    // The save formats all pages, with the events that hosts get during a job.
    std::string refusal;
    const auto listener =
        sectionOf(report, "GH1").format([&] { refusal = failureOf([&] { forgetPages(); }).text; });
    const Report saved = reopened(report);
    EXPECT_THAT(refusal, HasSubstr("event handlers can't do this"));
    EXPECT_NO_THROW(sectionOf(report, "GH1").Height(500));
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_EQ(printedRows(saved), printedRows(report));
}

TEST_F(Figures, ASaveCompletesARefreshOfAnOpenedReport) {
    const std::vector<std::string> before = printedBeforeAChange();
    for (const int refreshes : {1, 2}) {
        const Report opened = reopened(report);
        for (int i = 0; i < refreshes; ++i) throwIfFailed(opened.as<IVarnockReportSource>()->Refresh(0));
        EXPECT_NE(printedRows(reopened(opened)), before) << refreshes;
    }
}

TEST_F(Figures, GroupsMadeByTheServerStayUntilADetailCanBeRead) {
    showPlainly(customersWithOrders("GF1"), "D", {"{Orders.Id}"});
    areaOf(report, "D").HideForDrillDown(true);
    report.PerformGroupingOnServer(true);
    const std::vector<std::string> before = printedRows(report);
    const auto hide = [](const Report& in, const char* condition) {
        sectionOf(in, "GF1").ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, condition);
    };
    const char* const needsADetail = "{Customers.Region} = 'North'";
    hide(report, needsADetail);
    const std::string away = folder.path("away.db");
    std::filesystem::rename(database, away);
    const Report saved = reopened(report);
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("was not found"));
    for (const Report& each : {report, saved}) {
        hide(each, "");
        EXPECT_EQ(printedRows(each), before);
    }
    std::filesystem::rename(away, database);
    hide(report, needsADetail);
    const Report complete = reopened(report);
    std::filesystem::rename(database, away);
    EXPECT_THAT(before, testing::IsSupersetOf(printedRows(complete)));
}

TEST_F(Figures, FormerRecordsDontReturnWithAParameterValueForWhichAGroupWasOpened) {
    report = newReport({"Customers"});
    groupBy("Id");
    showPlainly(report, "D", {"{Customers.Name}"});
    const auto last = report.ParameterFields().Add("Last", qvNumberField);
    report.RecordSelectionFormula("{Customers.Id} <= {?Last}");
    last.SetCurrentValue(8);
    const std::vector<std::string> before = printedRows(report);
    EXPECT_GT(report.PageEngine().CreatePageGenerator(arrayOf(1)).Pages().Count(), 0);
    last.SetCurrentValue(9);
    printedRows(report);
    runSqlite(database, "UPDATE Customers SET Name = Name || '+'");
    last.SetCurrentValue(8);
    EXPECT_NE(printedRows(report), before);
}

TEST_F(Figures, FormerRecordsDontReturnAfterAnXmlExport) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    const std::vector<std::string> before = printedRows(report);
    runSqlite(database, "UPDATE Orders SET Id = Id + 1000");
    showPlainly(report, "GH1", {"{Customers.Region}"});
    exportTo(report, folder.path("report.xml"), qvEFTXML);
    sectionOf(report, "GH1").DeleteObject(1);
    EXPECT_NE(printedRows(report), before);
}

TEST_F(Figures, AFileHasTheNewColumnEvenIfTheSaveReadsForLong) {
    showPlainly(customersWithOrders("RF"), "D", {"{Orders.Id}"});
    showPlainly(report, "D", {"{Customers.Name}"});
    printedRows(report);
    sectionOf(report, "D").DeleteObject(1);
    showPlainly(report, "D", {"{Customers.Region}"});
    // Makes each query take more than a second, so that the print time changes during the save.
    runSqlite(
        database,
        "ALTER TABLE Customers RENAME TO Kept; CREATE VIEW Customers AS SELECT Kept.* FROM Kept, (WITH "
        "RECURSIVE Numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM Numbers WHERE n < 12000000) SELECT "
        "count(*) FROM Numbers)");
    const Report saved = reopened(report);
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_EQ(printedRows(saved), printedRows(report));
}

TEST_F(Figures, ASaveAfterASearchReadsNothing) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    const std::vector<std::string> before = printedRows(report);
    // Searches in a column that the report doesn't use.
    throwIfFailed(report.as<IVarnockReportSourceEx>()->Search(1, nullptr, nullptr, nullptr, {}, 1, 0,
                                                              Bstr(u"{Customers.Region} <> ''").get()));
    runSqlite(database, "UPDATE Orders SET Id = Id + 1000");
    EXPECT_EQ(printedRows(reopened(report)), before);
    EXPECT_EQ(printedRows(report), before);
}

TEST_F(Figures, ASearchKeepsTheRecordsThatItHasReadForANewColumn) {
    printedBeforeAChange();
    show(report, "GH1", {"{Customers.Region}"});
    throwIfFailed(report.as<IVarnockReportSourceEx>()->Search(1, nullptr, nullptr, nullptr, {}, 1, 0,
                                                              Bstr(u"{Customers.Town} <> ''").get()));
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_NO_THROW(readFirstPage());
}

TEST_F(Figures, ASearchLeavesSubreportsTheirNewColumns) {
    const auto orders = customersWithOrders("D");
    showPlainly(orders, "D", {"{Orders.Id}"});
    printedRows(report);
    show(orders, "D", {"{Orders.Quantity}"});
    readFirstPage();
    throwIfFailed(report.as<IVarnockReportSourceEx>()->Search(1, nullptr, nullptr, nullptr, {}, 1, 0,
                                                              Bstr(u"{Customers.Region} <> ''").get()));
    std::filesystem::rename(database, folder.path("away.db"));
    forgetPages();
    EXPECT_NO_THROW(readFirstPage());
}

TEST_F(Figures, AFileHasTheRecordsOfTheCustomersThatAreShown) {
    const auto orders = customersWithOrders("GF1");
    showPlainly(orders, "D", {"{Orders.Id}"});
    printedRows(report);
    report.GroupSelectionFormula("Maximum({Customers.Id}, {Customers.Id}) > 3");
    printedRows(report);
    showPlainly(orders, "D", {"{Orders.Quantity}"});
    const std::vector<std::string> before = printedRows(report);
    const auto saved = reopened(report);
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_EQ(printedRows(saved), before);
}

TEST_F(Figures, AFileHasSubreportsThatWereFirstReadForAnotherColumn) {
    const auto orders = customersWithOrders("D");
    showPlainly(orders, "D", {"{Orders.Id}"});
    const auto hide = [&](const char* condition) {
        sectionOf(report, "D").ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, condition);
    };
    hide("{Customers.Id} = 2");
    printedRows(report);
    hide("");
    show(orders, "D", {"{Orders.Quantity}"});
    failAt("CustomerId = 3");
    sectionOf(orders, "D").DeleteObject(2);
    const std::vector<std::string> before = printedRows(report);
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_EQ(printedRows(reopened(report)), before);
}

}  // namespace
}  // namespace varnock
