#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "platform/storage/storage.h"
#include "support/change_listener.h"
#include "support/host_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;

class ReportForHosts : public HostTest {
protected:
    std::vector<std::string> sums(const std::string& condition) const {
        return sqlRows("SELECT Product, printf('%.2f', sum(Quantity)) FROM Orders WHERE " + condition +
                       " GROUP BY 1");
    }
    Report report = ordersByProduct();
};

TEST_F(ReportForHosts, IsSavedOpenedAndSelectedAnew) {
    const std::string file = folder.path("orders.rpt");
    const std::vector<std::string> first = printedRows(report);
    EXPECT_THAT(first, IsSupersetOf(sums("1")));
    report.ReportAuthor("Zoë").Save(file);

    report = application.OpenReport(file, qvOpenReportByTempCopy);
    EXPECT_EQ(report.ReportAuthor(), "Zoë");
    EXPECT_TRUE(report.HasSavedData());
    EXPECT_EQ(printedRows(report), first);
    report.RecordSelectionFormula("{Orders.Quantity} > 30");
    EXPECT_THAT(printedRows(report), IsSupersetOf(sums("Quantity > 30")));

    runSqlite(database, "UPDATE Orders SET Quantity = Quantity + 7");
    EXPECT_FALSE(report.DiscardSavedData().HasSavedData());
    EXPECT_THAT(printedRows(report), IsSupersetOf(sums("Quantity > 30")));
    EXPECT_FALSE(report.TranslateDosStrings(true).HasSavedData());
    EXPECT_EQ(failureOf([&] { report.Save(folder.path("none/a.rpt")); }).text,
              "Invalid directory.\nDetails: There is no folder for \"" + folder.path("none/a.rpt") + "\".");
    ASSERT_EQ(::mkfifo(folder.path("pipe").c_str(), 0600), 0);
    EXPECT_EQ(failureOf([&] { report.Save(folder.path("pipe")); }).text,
              "Access denied.\nDetails: \"" + folder.path("pipe") +
                  "\" can't be used by this user, or is not an ordinary file.");
    report = application.OpenReport(file);
    EXPECT_THAT(failureOf([&] { report.Save(file); }).text,
                HasSubstr("opened only for reading. Save it under another name"));
}

TEST_F(ReportForHosts, HasItsRecordsAgainWhenATableIsBackInItsPlace) {
    const auto link = [&](int table) {
        report.Database().Links().Add(tablesOf(report).Item(1), tablesOf(report).Item(table),
                                      "{Orders.CustomerId}", columnOf(report, "Id", table), qvJTEqual,
                                      qvLTLookupParallel, false, 0);
    };
    for (const int table : {2, 3}) {
        tablesOf(report).Add(database, "Customers");
        link(table);
    }
    show(report, "GF1", {"{Customers.Name}"});
    const std::vector<std::string> rows = printedRows(report);
    const std::string file = folder.path("orders.rpt");
    report.Save(file);
    std::filesystem::rename(database, folder.path("away.db"));

    const std::pair<std::function<void()>, std::function<void()>> changes[] = {
        {[&] { tablesOf(report).Item(1).Location(folder.path("none.db")); },
         [&] { tablesOf(report).Item(1).Location(database); }},
        {[&] { report.Database().Links().Delete(1); }, [&] { link(2); }},
    };
    for (const auto& [change, takeBack] : changes) {
        report = application.OpenReport(file, qvOpenReportByTempCopy);
        change();
        EXPECT_FALSE(report.HasSavedData());
        EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("was not found"));
        const std::string moved = folder.path("moved.rpt");
        report.Save(moved);
        EXPECT_FALSE(application.OpenReport(moved).HasSavedData());
        tablesOf(report).Item(2).Name("Buyers");
        takeBack();
        EXPECT_EQ(printedRows(report), rows);
        tablesOf(report).Item(1).Name("Sold");
        EXPECT_EQ(printedRows(report), rows);
        // The table stays in the query, since it is linked.
        const auto footer = sectionOf(report, "GF1");
        footer.DeleteObject(footer.ReportObjects()[footer.ReportObjects().Count()]);
        EXPECT_EQ(failureOf([&] { printedRows(report); }).text, "");
    }
    // Setting the location that a table already has makes the report read it again.
    tablesOf(report).Item(1).Location(database);
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("was not found"));
}

TEST_F(ReportForHosts, KeepsTheServersGroupsIfReadingForANewSelectionFails) {
    report.Areas().Item("D").HideForDrillDown(true);
    report.PerformGroupingOnServer(true);
    ASSERT_THAT(report.SQLQueryString(), HasSubstr("GROUP BY"));
    const std::vector<std::string> rows = printedRows(report);
    std::filesystem::rename(database, folder.path("away.db"));
    report.RecordSelectionFormula("{Orders.Id} > 10010");
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("was not found"));
    report.RecordSelectionFormula("");
    EXPECT_EQ(printedRows(report), rows);
}

TEST_F(ReportForHosts, HasTheServerTotalAnExpressionAgainWhenThatHasChanged) {
    report.Areas().Item("D").HideForDrillDown(true);
    report.PerformGroupingOnServer(true);
    const auto expression = report.SQLExpressionFields().Add("Units", "Quantity * 2");
    show(report, "RF", {"Maximum({%Units})"});
    for (const char* text : {"Quantity * 2", "Quantity * 3"}) {
        expression.Text(text);
        const std::string most = "SELECT printf('%.2f', max(" + std::string(text) + ")) FROM Orders";
        EXPECT_THAT(printedRows(report), IsSupersetOf(sqlRows(most)));
    }
}

TEST_F(ReportForHosts, DoesNotWaitForAPipeThatNobodyWritesTo) {
    const std::string pipe = folder.path("pipe");
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    const auto expectRefusals = [&] {
        EXPECT_THAT(failureOf([&] { application.OpenReport(pipe); }).text, HasSubstr("is not a report"));
        EXPECT_THAT(failureOf([&] { report.Sections().Item("D").AddPictureObject(pipe, 0, 0); }).text,
                    HasSubstr("Unrecognized bitmap format"));
    };
    expectRefusals();
    const int silentWriter = ::open(pipe.c_str(), O_RDWR);
    expectRefusals();
    ::close(silentWriter);
}

TEST_F(ReportForHosts, NamesTheModuleThatAFormatLacks) {
    const std::pair<QVExportFormatType, const char*> formats[] = {
        {qvEFTRichText, "\"x7frtf\", which isn't installed."},
        {qvEFTExcel40, "\"x7fxls\", which doesn't have it."}};
    for (const auto& [format, named] : formats) {
        report.ExportOptions()
            .FormatType(format)
            .DestinationType(qvEDTDiskFile)
            .DiskFileName(folder.path("out"));
        EXPECT_THAT(failureOf([&] { report.Export(false); }).text, HasSubstr(named));
    }
}

TEST_F(ReportForHosts, TellsWhatToDoAboutAFailureAndKeepsTheOldFile) {
    const struct {
        std::function<void()> mishap;
        std::string named;
    } cases[] = {
        {[&] { report.RecordSelectionFormula("{Orders.Colour} = 1"); }, "field name is not known"},
        {[&] { report.RecordSelectionFormula("({Orders.Id} > 1"); }, ") is missing"},
        {[&] { report.RecordSelectionFormula("1 / ({Orders.Id} - 10100) > 0"); }, "Division by zero"},
        {[&] { tablesOf(report).Add(database, "Invoices"); }, "Invoices"},
        {[&] { exportTo(report, folder.path("none/report.pdf")); }, folder.path("none")},
        {[&] { report.PrintOutEx(false, 1, true, 1, 9, folder.path("none/report.pdf")); },
         folder.path("none")},
        {[&] { report.PrintOut(false); }, "SelectPrinter"},
        {[&] { report.PrintOutEx(false, 1, true, 4, 2, pdf); },
         "first page to print is 4, and the last only 2"},
        {[&] {
             runSqlite(database,
                       "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 20000) "
                       "INSERT INTO Orders SELECT 20000 + i, 1, '2024-01-01', 'Tea ' || i, i, 1 FROM n");
             const TempFolder another;
             const std::string file = another.path("saved.rpt");
             report.ReadRecords().Save(file);
             std::string bytes = another.read("saved.rpt");
             bytes[bytes.size() / 2] ^= 1;
             another.write("saved.rpt", bytes);
             report = application.OpenReport(file);
         },
         "call DiscardSavedData"},
        {[&] { std::filesystem::remove(database); }, database},
    };
    for (const auto& [mishap, named] : cases) {
        report = ordersByProduct();
        folder.write("report.pdf", "old");
        const HostFailure failure = failureOf([&] {
            mishap();
            exportTo(report, pdf);
        });
        EXPECT_THAT(failure.text, HasSubstr(named));
        EXPECT_EQ(folder.read("report.pdf"), "old");
    }
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
}

TEST_F(ReportForHosts, KeepsOnePaperSettingWhenAnotherIsSet) {
    const auto pageSize = [&] {
        exportTo(report, pdf);
        return runShell("pdfinfo " + pdf + " | grep 'Page size'");
    };
    report.SetUserPaperSize(2540, 1270);
    EXPECT_THAT(pageSize(), HasSubstr("360 x 720"));
    report.PaperSize(qvPaperA4).PaperOrientation(qvLandscape);
    EXPECT_THAT(pageSize(), testing::ContainsRegex("84[12][.0-9]* x 595"));

    EXPECT_EQ(failureOf([&] { report.PaperSize(QVPaperSize{257}); }).result, E_INVALIDARG);
    EXPECT_EQ(failureOf([&] { report.LeftMargin(20000); }).result, E_INVALIDARG);
    EXPECT_EQ(failureOf([&] { report.SelectPrinter("a", "b", "c"); }).result, resultOfError(30415));
    EXPECT_EQ(report.PrinterSetupEx(0), 1) << "without a screen, the printer dialog is cancelled";
    EXPECT_EQ(report.PaperSize(), qvPaperA4);
}

TEST_F(ReportForHosts, AddsSwapsAndDeletesGroups) {
    const auto groups = [&] {
        std::vector<std::string> names;
        for (int number = 1; number <= report.NumberOfGroup(); ++number) {
            const auto area = report.Areas().Item("GH" + std::to_string(number));
            names.push_back(area.GroupConditionField().as<FieldDefinition>().Name());
        }
        return names;
    };
    const auto add = [&](int number, QVGroupCondition condition, QVSortDirection direction) {
        return failureOf([&] { report.AddGroup(number, columnOf(report, "Ordered"), condition, direction); })
            .result;
    };
    exportTo(report, pdf);
    EXPECT_EQ(add(2, qvGCAnnually, qvAscendingOrder), resultOfError(30473));
    EXPECT_EQ(add(0, qvGCAnnually, qvSpecifiedOrder), resultOfError(30413));
    EXPECT_EQ(add(0, qvGCToYes, qvAscendingOrder), resultOfError(30425));
    EXPECT_EQ(add(0, qvGCAnnually, qvAscendingOrder), S_OK);
    EXPECT_THAT(groups(), ElementsAre("{Orders.Ordered}", "{Orders.Product}"));
    EXPECT_THAT(printedRows(report), IsSupersetOf(sums("Ordered LIKE '2024%'")));
    // Areas are numbered from the top of the report to its end, so the inner group's footer comes first.
    EXPECT_EQ(report.Areas()[6].Name(), report.Areas()["GF2"].Name());

    report.SwapGroups(1, 2);
    EXPECT_THAT(groups(), ElementsAre("{Orders.Product}", "{Orders.Ordered}"));
    EXPECT_THAT(printedRows(report.DeleteGroup(2)), IsSupersetOf(sums("1")));
}

TEST_F(ReportForHosts, SharesVariablesWithItsFormulasAndRefusesChangesInEvents) {
    report.AddReportVariable(qvRVNumber, "Mark");
    EXPECT_EQ(failureOf([&] { report.AddReportVariable(qvRVDate, "MARK"); }).result, resultOfError(31425));
    EXPECT_EQ(failureOf([&] { report.GetReportVariableValue("Mark"); }).result, E_ACCESSDENIED);
    report.FormulaFields().Add("Shown", "WhilePrintingRecords; NumberVar Mark; 'Mark ' + ToText(Mark, 0)");
    show(report, "PH", {"{@Shown}"});

    const auto listener = report.BeforeFormatPage([&](int page) {
        report.SetReportVariableValue("Mark", page * 5);
        EXPECT_EQ(report.GetReportVariableValue("mark").as<int>(), page * 5);
        EXPECT_FALSE(application.CanClose());
        for (const auto& change : std::initializer_list<std::function<void()>>{
                 [&] { report.Export(false); }, [&] { report.DiscardSavedData(); },
                 [&] { report.SwapGroups(1, 1); }, [&] { report.TopMargin(0); },
                 [&] { tablesOf(report).Delete(1); }}) {
            EXPECT_EQ(failureOf(change).result, E_ACCESSDENIED);
        }
    });
    EXPECT_THAT(printedRows(report), IsSupersetOf({"Mark 5", "Mark 10"}));
}

TEST_F(ReportForHosts, SaysWhyItCantBeChangedNow) {
    report.AddReportVariable(qvRVNumber, "Mark");
    const auto setVariable = [&] { report.SetReportVariableValue("Mark", 1); };
    EXPECT_THAT(failureOf(setVariable).text, HasSubstr("only while a job runs"));

    const auto header = sectionOf(report, "PH"), footer = sectionOf(report, "PF");
    const std::function<void()> changes[] = {[&] { report.ReportTitle("Late"); },
                                             [&] { report.DiscardSavedData(); },
                                             [&] { report.SQLQueryString(); }, [&] { footer.Suppress(true); },
                                             [&] { header.AddTextObject("Late", 0, 0); }};
    int events = 0;
    const auto listening = header.format([&] {
        ++events;
        EXPECT_NO_THROW(header.Suppress(false));
        for (const auto& change : changes) {
            EXPECT_THAT(failureOf(change).text, HasSubstr("event handlers can't do this"));
            std::thread([&] {
                EXPECT_THAT(failureOf(change).text, HasSubstr("Another thread is running"));
            }).join();
        }
    });
    exportTo(report, pdf);
    EXPECT_GT(events, 0);

    std::string whileSaving;
    const ChangeListener listener(report, [&](LONG) { whileSaving += failureOf(changes[0]).text; });
    report.Save(folder.path("saved.rpt"));
    EXPECT_THAT(whileSaving, HasSubstr("is being changed or saved"));
}

TEST_F(ReportForHosts, CountsEachRecordOnceInVariablesThatNoFormulaUses) {
    report.AddReportVariable(qvRVNumber, "Seen");
    // Some records continue on a second page, but must be counted only once.
    sectionOf(report, "D").Height(700).KeepTogether(false);
    const std::string file = folder.path("counted.rpt");
    report.Save(file);
    for (const Report& counted : {report, application.OpenReport(file)}) {
        int seen = 0;
        const auto value = [&] { return counted.GetReportVariableValue("Seen"); };
        const auto counting = sectionOf(counted, "D").format([&] {
            counted.SetReportVariableValue("Seen", value().empty() ? 1 : value().as<int>() + 1);
        });
        const auto reading = sectionOf(counted, "RF").format([&] { seen = value().as<int>(); });
        // Each job must start counting from the beginning.
        for (int job = 0; job < 2; ++job) {
            exportTo(counted, pdf);
            EXPECT_EQ(seen, 140);
        }
    }
}

TEST_F(ReportForHosts, IsCancelledFromAnEventAndLeavesNoFile) {
    const auto status = report.PrintingStatus();
    EXPECT_EQ(status.Progress(), qvPrintingNotStarted);
    EXPECT_GT(status.NumberOfPages(), 0);
    EXPECT_EQ(status.Progress(), qvPrintingCompleted);
    {
        const auto listener = report.BeforeFormatPage([&] { report.CancelPrinting(); });
        exportTo(report, pdf);
    }
    EXPECT_EQ(status.Progress(), qvPrintingCancelled);
    EXPECT_FALSE(std::filesystem::exists(pdf));
    EXPECT_THAT(printedRows(report), IsSupersetOf(sums("1")));
    EXPECT_EQ(status.Progress(), qvPrintingCompleted);
    EXPECT_EQ(status.NumberOfRecordSelected(), 140);
}

TEST_F(ReportForHosts, LeavesItsTablesToWritersOnceItHasPrintedAPage) {
    runSqlite(
        database,
        "WITH RECURSIVE n(i) AS (SELECT 20000 UNION ALL SELECT i + 1 FROM n WHERE i < 40000) INSERT INTO "
        "Orders (Id) SELECT i FROM n");
    report = newReport({"Orders"});
    show(report, "D", {"{Orders.Id}"});
    report.PrintOutEx(false, 1, true, 1, 1, pdf);
    EXPECT_NO_THROW(runSqlite(database, "DELETE FROM Orders"));
}

TEST_F(ReportForHosts, GivesPrintedFilesItsOwnTitle) {
    for (const char* title : {"Invoice 12", ""}) {
        report.ReportTitle(title).PrintOutEx(false, 1, true, 1, 1, pdf);
        EXPECT_EQ(runShell("pdfinfo " + pdf + " | sed -n 's/Title: *//p'"),
                  *title ? title + std::string("\n") : "");
    }
}

TEST_F(ReportForHosts, IsWatchedAndCancelledFromAnotherThread) {
    const auto status = report.PrintingStatus();
    const auto read = [&] { return status.NumberOfRecordRead(); };
    const auto progress = [&] { return status.Progress(); };
    bool cancels = false;
    const auto listener = report.BeforeFormatPage([&] {
        std::thread([&] {
            EXPECT_EQ(progress(), qvPrintingInProgress);
            EXPECT_EQ(read(), 140);
            if (cancels) report.CancelPrinting();
        }).join();
    });
    const std::jthread watcher([&](std::stop_token stop) {
        while (!stop.stop_requested()) ASSERT_LE(read(), 140);
    });
    for (int run = 0; run < 5; ++run) exportTo(report.DiscardSavedData(), pdf);
    cancels = true;
    exportTo(report.DiscardSavedData(), pdf);
    EXPECT_EQ(progress(), qvPrintingCancelled);
}

// Each of these jobs would take minutes if it weren't cancelled.
TEST_F(ReportForHosts, CancelsWhateverIsAtWork) {
    runSqlite(database,
              "CREATE VIEW Slow AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT "
              "1000000000) SELECT i FROM n WHERE i < 0");
    const std::string limit = "Option Loop 2000000000; ";
    const std::string loop = "Local NumberVar i; While i >= 0 Do i := i + 1; i";
    const auto formula = report.FormulaFields().Add("Loop", "{Orders.Id}");
    show(report, "D", {"{@Loop}"});
    const std::vector<std::string> whole = printedRows(report);
    const auto resultOf = [&](const std::function<void()>& work) {
        const std::jthread user([&](std::stop_token isOver) {
            while (!isOver.stop_requested()) {
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
                report.CancelPrinting();
            }
        });
        return failureOf(work).result;
    };
    for (const std::string when : {"", "{Orders.Id}; ", "WhilePrintingRecords; "}) {
        formula.Text(limit + when + loop);
        EXPECT_EQ(resultOf([&] { exportTo(report, pdf); }), S_OK) << when;
        EXPECT_EQ(report.PrintingStatus().Progress(), qvPrintingCancelled) << when;
        EXPECT_EQ(resultOf([&] { report.GetNextRows(1, 9); }), resultOfError(14597)) << when;
        EXPECT_EQ(resultOf([&] { report.PageEngine().CreatePageGenerator(arrayOf()).Pages().Count(); }),
                  resultOfError(14597))
            << when;
    }
    EXPECT_EQ(resultOf([&] { tablesOf(report).Add(database, "Slow"); }), resultOfError(14597));
    formula.Text("{Orders.Id}");
    EXPECT_EQ(printedRows(report), whole);

    // A new report that has never run a job must react to a cancel as well.
    report = application.NewReport();
    const auto addCommand = [&] {
        report.Database().AddADOCommand("Data Source=" + database, "SELECT * FROM Slow");
    };
    EXPECT_EQ(resultOf(addCommand), resultOfError(14597));
}

TEST_F(ReportForHosts, RefusesChangesWhileItsSubreportRunsByItself) {
    const auto section = sectionOf(report, "RF");
    const auto inner = section.AddSubreportObject("Names", 0, 0).OpenSubreport();
    tablesOf(inner).Add(database, "Customers");
    show(inner, "D", {"{Customers.Name}"});
    int events = 0;
    const auto listener = inner.BeforeFormatPage([&] {
        ++events;
        for (const auto& change : std::initializer_list<std::function<void()>>{
                 [&] { section.DeleteObject(1); }, [&] { report.DiscardSavedData(); },
                 [&] { inner.DiscardSavedData(); }, [&] { report.PaperSize(qvPaperA3); }}) {
            EXPECT_EQ(failureOf(change).result, E_ACCESSDENIED);
        }
    });
    EXPECT_EQ(printedRows(inner), sqlRows("SELECT Name FROM Customers"));
    EXPECT_GT(events, 0);
    report.PaperSize(qvPaperA3);
}

TEST_F(ReportForHosts, HandsOutItsRows) {
    report = newReport({"Customers"});
    show(report, "D", {"{Customers.Name}", "{Customers.Id}"});
    const auto [rows, count] = report.GetNextRows(10, 3);
    EXPECT_EQ(count, 2);
    const auto cells = rows.as<std::vector<Value>>();
    EXPECT_EQ(cells[1].as<int>(), 11);
    EXPECT_TRUE(cells[2].empty());
    EXPECT_EQ(cells[4].as<std::string>(), "Thistle Fine Foods");
    EXPECT_THAT(report.SQLQueryString(), HasSubstr("FROM \"Customers\""));

    // Reads exactly the rows of the first group, so that the next call starts where a deleted group has
    // ended.
    report = ordersByProduct();
    report.FormulaFields().Add("Share", "Sum({Orders.Price}, {Orders.Product}) / Sum({Orders.Price})");
    show(report, "GF1", {"{@Share}"});
    report.GetNextRows(
        1, std::stoi(sqlRows("SELECT count(*) FROM Orders GROUP BY Product ORDER BY Product")[0]));
    report.DeleteGroup(1);
    EXPECT_EQ(std::to_string(report.GetNextRows(1, 1000).RowN), sqlRows("SELECT count(*) FROM Orders")[0]);
}

TEST_F(ReportForHosts, HandsOutEarlyDatesAsTheyAreShown) {
    report = newReport({"Customers"});
    report.FormulaFields().Add("Earliest", "Date(1, 1, 1)");
    report.FormulaFields().Add("Early", "DateTime(1500, 3, 1, 18, 0, 0)");
    show(report, "D", {"{@Earliest}", "{@Early}"});
    const auto cells = report.GetNextRows(0, 1).result.as<std::vector<Value>>();
    ASSERT_GE(cells.size(), 2U);
    using namespace std::chrono;
    EXPECT_TRUE(cells[cells.size() - 2].empty());
    EXPECT_EQ(cells.back().as<sys_seconds>(), sys_days(1500y / 3 / 1) + 18h);
}

TEST_F(ReportForHosts, HandsOutNothingForAColumnThatOnlyAnExpressionNames) {
    report = newReport({"Orders"});
    report.SQLExpressionFields().Add("Twice", "2 * \"Orders\".\"Quantity\"");
    show(report, "D", {"{%Twice}"});
    const auto quantity = columnOf(report, "Quantity");
    const auto listener = sectionOf(report, "D").format([&] { EXPECT_TRUE(quantity.Value().empty()); });
    EXPECT_FALSE(printedRows(report).empty());
    const auto [rows, count] = report.GetNextRows(1, 2);
    EXPECT_EQ(count, 2);
}

TEST_F(ReportForHosts, HandsOutNothingOfDetailsThatTheServerHasGrouped) {
    report = newReport({"Orders"});
    report.AddGroup(0, "{Orders.Product}", qvGCAnyValue, qvAscendingOrder);
    show(report, "GH1", {"{Orders.Product}"});
    report.FormulaFields().Add("Twice", "2 * {Orders.Quantity}");
    show(report, "D", {"{@Twice}"});
    report.Areas().Item("D").HideForDrillDown(true);
    report.PerformGroupingOnServer(true);
    const auto cells = report.GetNextRows(1, 1).result.as<std::vector<Value>>();
    EXPECT_EQ(cells.front().as<std::string>(), "Arabica beans, 5 kg");
    EXPECT_TRUE(cells.back().empty());
}

TEST_F(ReportForHosts, PassesErrorsToLoopsOverItsPages) {
    sectionOf(report, "D")
        .AddFieldObject(report.FormulaFields().Add("Wrong", "1 / ({Orders.Id} - {Orders.Id})").Name(), 0, 0);
    EXPECT_THAT(failureOf([&] {
                    for (const Page page : report.PageEngine().CreatePageGenerator(arrayOf()).Pages())
                        FAIL() << page.PageNumber();
                }).text,
                HasSubstr("Division by zero"));
}

TEST_F(ReportForHosts, HasItsPicturesAsBitmapsInPageDataWhateverHostsWishFor) {
    const PageEngine engine = report.PageEngine();
    const auto page = engine.CreatePageGenerator(arrayOf()).Pages().Item(1);
    const auto render = [&] { return page.RenderEPF(qvUISafeArrayType).as<std::string>(); };
    EXPECT_EQ(engine.ImageOptions(), qvDIBImageType);
    const std::string data = render();
    engine.ImageOptions(qvJPEGImageType);
    EXPECT_EQ(engine.ImageOptions(), qvJPEGImageType);
    EXPECT_EQ(render(), data);
}

TEST_F(ReportForHosts, BindsUnboundFieldsByTheirNames) {
    report = newReport({"Customers"});
    report.FormulaFields().Add("Short", "{Customers.Name}[1]");
    report.FormulaFields().Add("Home", "{Customers.Town}");
    const auto details = sectionOf(report, "D");
    const auto bound = details.AddUnboundFieldObject(qvStringField, 0, 0).Name("Region").Width(3000);
    details.AddFieldObject("{@Short}", 4000, 0).Name("Name");
    details.AddFieldObject("{@Home}", 6000, 0).Name("Id").Width(3000);
    for (const auto& [column, match] :
         {std::pair("Region", qvBMTNameAndValue), std::pair("Town", qvBMTName)}) {
        report.AutoSetUnboundFieldSource(match);
        EXPECT_EQ(printedRows(report),
                  sqlRows("SELECT " + std::string(column) + ", substr(Name, 1, 1), Town FROM Customers"));
        bound.Name("Town");
    }
    const Report inner = sectionOf(report, "RF").AddSubreportObject("Inner", 0, 0).OpenSubreport();
    tablesOf(inner).Add(database, "Orders");
    sectionOf(inner, "D").AddUnboundFieldObject(qvNumberField, 0, 0).Name("CustomerId");
    report.AutoSetUnboundFieldSource(qvBMTNameAndValue, true);
    EXPECT_EQ(inner.FormulaFields()[1].Text(), "{Orders.CustomerId}");
}

TEST_F(ReportForHosts, CountsTheRecordsThatFireAnAlert) {
    const auto alerts = report.ReportAlerts();
    const auto alert = alerts.Add("Large", "A large order", true, "{Orders.Quantity} > 55");
    EXPECT_THAT(failureOf([&] { alerts.Add("LARGE", "", true, ""); }).text, HasSubstr("already an alert"));
    const auto instances = alert.AlertInstances();
    EXPECT_EQ(instances.Count(), 0);
    report.ReadRecords();
    EXPECT_THAT(sqlRows("SELECT count(*) FROM Orders WHERE Quantity > 55"),
                ElementsAre(std::to_string(instances.Count())));
    EXPECT_EQ(instances.Item(1).AlertMessage(), "A large order");
    EXPECT_EQ(alerts.Delete("large").Count(), 0);
    // A disabled alert may have an invalid formula. The alerts of subreports are numbered after those of the
    // report.
    alerts.Add("Off", "", false, "{Orders.Quantity} <");
    const Report inner = sectionOf(report, "RF").AddSubreportObject("Inner", 0, 0).OpenSubreport();
    inner.ReportAlerts().Add("Inner", "", true, "True");
    exportTo(report, pdf);
    EXPECT_EQ(alerts.Delete(2).Count(), 1);
}

TEST_F(ReportForHosts, HasItsObjectsAsProperties) {
    const auto classes = report.as<IProvideDynamicClassInfo>();
    CountedPtr<IClassInfo> description;
    DWORD before = 0, after = 0;
    ASSERT_EQ(classes->GetDynamicClassInfo(description.out(), &before), S_OK);
    const auto text = sectionOf(report, "RH").AddTextObject("Orders", 0, 0);
    text.Name("Heading");
    classes->GetDynamicClassInfo(nullptr, &after);
    EXPECT_GT(after, before);
    report.Areas().Item("D").Sections().Add();
    before = after;
    classes->GetDynamicClassInfo(nullptr, &after);
    EXPECT_GT(after, before) << "the new section must be a property of the report";

    const char16_t* name = u"HEADING";
    DISPID id = 0;
    const auto object = report.as<IDispatch>();
    ASSERT_EQ(object->GetIDsOfNames(IID(), &name, 1, 0, &id), S_OK);
    ASSERT_TRUE(description->Describe().find(u"Heading"));
    EXPECT_EQ(description->Describe().find(u"Heading")->id, id);
    DISPPARAMS none;
    Variant found;
    ASSERT_EQ(object->Invoke(id, IID(), 0, DISPATCH_PROPERTYGET, &none, found.out(), nullptr, nullptr), S_OK);
    EXPECT_EQ(queryInterface<ITextObject>(found.dispatch), text.as<ITextObject>());
    EXPECT_NE(failureOf([&] { text.Name("Export"); }).result, S_OK)
        << "an object can't have the name of a member";
}

TEST_F(ReportForHosts, IsKeptInAContainersStorage) {
    const std::vector<std::string> expected = printedRows(report);
    CountedPtr<IStorage> storage;
    ASSERT_EQ(StgCreateDocfile(folder.text("container"),
                               stgm::create | stgm::transacted | stgm::readWrite | stgm::shareExclusive,
                               storage.out()),
              S_OK);
    ASSERT_EQ(report.as<IPersistStorage>()->Save(storage.get(), false), S_OK);
    ASSERT_EQ(storage->Commit(0), S_OK);

    const auto embedded = createObject<IPersistStorage>(CLSID_Report);
    const Report inContainer = Object(embedded.get()).as<Report>();
    EXPECT_EQ(failureOf([&] { inContainer.Sections(); }).result, E_POINTER);
    ASSERT_EQ(embedded->Load(storage.get()), S_OK);
    EXPECT_EQ(embedded->IsDirty(), S_FALSE);
    EXPECT_EQ(embedded->Load(storage.get()), CO_E_ALREADYINITIALIZED);
    EXPECT_EQ(printedRows(inContainer), expected);

    CountedPtr<IStream> stream;
    const std::string bytes = folder.read("container");
    ASSERT_EQ(
        storage->CreateStream(u"Copy", stgm::create | stgm::readWrite | stgm::shareExclusive, stream.out()),
        S_OK);
    stream->Write(bytes.data(), static_cast<ULONG>(bytes.size()), nullptr);
    stream->Seek(0, SeekOrigin{}, nullptr);
    const auto streamed = createObject<IPersistStreamInit>(CLSID_Report);
    ASSERT_EQ(streamed->Load(stream.get()), S_OK);
    EXPECT_EQ(printedRows(Object(streamed.get()).as<Report>()), expected);
}

TEST_F(ReportForHosts, MovesAndRenamesItsTables) {
    const std::string other = folder.path("other.db");
    std::filesystem::copy_file(database, other);
    runSqlite(database, "DELETE FROM Orders WHERE Id > 10050");
    exportTo(report, pdf);
    const auto table = tablesOf(report).Item(1);
    table.Location(other).Name("Sales");
    EXPECT_EQ(table.Location(), other);
    EXPECT_TRUE(table.TestConnectivity());
    database = other;
    EXPECT_THAT(printedRows(report), IsSupersetOf(sums("1")));

    table.ConnectionProperties()["Password"].as<ConnectionProperty>().Value("hush");
    EXPECT_THAT(table.ConnectBufferString(), testing::Not(HasSubstr("hush")));
    EXPECT_EQ(failureOf([&] { tablesOf(report).Delete(1); }).result, resultOfError(31817));
    EXPECT_TRUE(report.HasSavedData());
}

TEST_F(ReportForHosts, ReadsAnewWhereItsConnectionLeadsElsewhere) {
    const std::string other = folder.path("other.db");
    std::filesystem::copy_file(database, other);
    runSqlite(other, "DELETE FROM Orders WHERE Id > 10050");
    std::vector<std::string> all;
    for (const bool byPath : {true, false}) {
        report = application.NewReport();
        if (byPath) {
            tablesOf(report).Add(database, "Orders");
        } else {
            tablesOf(report).Add("Orders", "", "", 1, "qvdb_sqlite.dll", database);
        }
        show(report, "D", {"{Orders.Id}"});
        all = printedRows(report);
        const auto table = tablesOf(report).Item(1);
        const std::function<void(const std::string&)> ways[] = {
            [&](const std::string& place) { table.SetLogOnInfo(place); },
            [&](const std::string& place) {
                table.ConnectionProperties()["PreQEServerName"].as<ConnectionProperty>().Value(place);
            },
            [&](const std::string& place) {
                table.Location(place);
                EXPECT_EQ(table.LogOnServerName(), place);
            },
            [&](const std::string& place) { table.SetLogOnInfo(place); },
            [&](const std::string& place) { table.SetLogOnInfo("", place); },
            [&](const std::string& place) {
                table.Location(place);
                table.SetLogOnInfo("", table.LogOnDatabaseName());
            },
            [&](const std::string& place) {
                table.ConnectBufferString((byPath ? "Data File=" : "PreQEServerName=") + place);
            },
            [&](const std::string& place) { table.SetTableLocation("Orders", "", "Data Source=" + place); }};
        for (const auto& leadTo : ways) {
            leadTo(folder.path("nowhere.db"));
            EXPECT_THAT(failureOf([&] { printedRows(report); }).text,
                        HasSubstr("nowhere.db\" was not found"));
            leadTo(other);
            EXPECT_EQ(printedRows(report).size(), 50);
            leadTo(database);
            EXPECT_EQ(printedRows(report), all);
        }
    }

    const std::string file = folder.path("kept.rpt");
    report.Save(file);
    runSqlite(database, "DELETE FROM Orders");
    report = application.OpenReport(file);
    tablesOf(report).Item(1).SetLogOnInfo(database, "", "me", "hush");
    EXPECT_EQ(printedRows(report), all);
}

TEST_F(ReportForHosts, StaysAtItsFileWhereAHostLogsOnToAServer) {
    const std::string other = folder.path("other.db");
    std::filesystem::copy_file(database, other);
    runSqlite(other, "DELETE FROM Orders WHERE Id > 10050");
    for (const bool isCommand : {false, true}) {
        report = newReport({});
        if (isCommand) {
            report.Database().AddADOCommand("Data Source=" + database, "SELECT Id FROM Orders");
        } else {
            tablesOf(report).Add(database, "Orders");
        }
        const auto table = tablesOf(report).Item(1);
        const std::string location = table.Location();
        show(report, "D", {isCommand ? "{ado.Id}" : "{Orders.Id}"});
        const std::vector<std::string> all = printedRows(report);
        if (!isCommand) {
            table.SetLogOnInfo("srv", "shop", "me", "secret");
            EXPECT_EQ(table.LogOnServerName(), "srv");
            table.SetLogOnInfo("", "shop");
        }
        table.ConnectBufferString("");
        report.Database().DictionaryLocation("/srv/sales.dc5");
        EXPECT_EQ(report.Database().DictionaryLocation(), "/srv/sales.dc5");
        table.SetLogOnInfo(table.LogOnServerName());
        EXPECT_EQ(printedRows(report), all);
        table.SetLogOnInfo("", other);
        EXPECT_EQ(printedRows(report).size(), 50);
        // The name of a missing file must not be taken for that of a server.
        for (const char* missing : {"missing.db", "missing"}) {
            table.SetLogOnInfo(missing);
            EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr(missing));
        }
        table.SetLogOnInfo(database);
        EXPECT_EQ(printedRows(report), all);
        EXPECT_EQ(table.Location(), location);
    }
}

TEST_F(ReportForHosts, KeepsTheValuesOfItsParametersWhenItsTablesChange) {
    const std::string other = folder.path("other.db");
    std::filesystem::copy_file(database, other);
    tablesOf(report).Add(database, "Customers");
    report.Database().Links().Add(tablesOf(report).Item(1), tablesOf(report).Item(2), "{Orders.CustomerId}",
                                  "{Customers.Id}", qvJTEqual, qvLTLookupParallel, false, 0);
    report.ParameterFields().Add("Last", qvNumberField).AddCurrentValue(10020);
    report.RecordSelectionFormula("{Orders.Id} <= {?Last}");
    const std::vector<std::string> rows = printedRows(report);
    const std::string file = folder.path("orders.rpt"), changed = folder.path("changed.rpt");
    report.Save(file);

    const std::function<void()> changes[] = {
        [&] { tablesOf(report).Item(1).SetLogOnInfo(other); },
        [&] { tablesOf(report).Item(1).Location(other); },
        [&] { report.Database().Links().Delete(1); },
        [&] { tablesOf(report).Delete(2); },
    };
    for (const auto& change : changes) {
        // The report is changed before anything has used the values of its parameters, which are still in the
        // file.
        report = application.OpenReport(file);
        change();
        report.Save(changed);
        EXPECT_EQ(printedRows(report), rows);
        EXPECT_EQ(printedRows(application.OpenReport(changed)), rows);
    }
}

TEST_F(ReportForHosts, MovesTablesTogetherUntilOneGetsItsOwnFile) {
    const std::string other = folder.path("other.db"), archive = folder.path("archive.db");
    for (const std::string& copy : {other, archive}) std::filesystem::copy_file(database, copy);
    report = newReport({"Orders", "Customers"});
    const auto first = tablesOf(report).Item(1), second = tablesOf(report).Item(2);
    const auto expectPlaces = [&](const std::string& ofFirst, const std::string& ofSecond) {
        EXPECT_EQ(first.Location(), ofFirst);
        EXPECT_EQ(second.Location(), ofSecond);
    };
    const auto fileOf = [](const DatabaseTable& table) {
        return table.ConnectionProperties()["Data File"].as<ConnectionProperty>();
    };

    // Tables that were moved one by one to the same file share a logon again.
    first.Location(other);
    expectPlaces(other, database);
    second.Location(other);
    first.SetLogOnInfo(archive);
    expectPlaces(archive, archive);

    // Reading a connection's property must not count as a logon.
    const ConnectionProperty held = fileOf(second);
    EXPECT_EQ(held.Value().as<std::string>(), archive);
    fileOf(first).Value(other);
    expectPlaces(other, other);
    held.Value(archive);
    expectPlaces(other, archive);
    second.Location(database);
    held.Value(other);
    first.SetLogOnInfo(archive);
    expectPlaces(archive, other);

    // Setting the values that a host has just read must not move the tables.
    for (const auto& table : {first, second}) {
        table.SetLogOnInfo(table.LogOnServerName(), "shop", "user", "password");
        table.Location(table.Location());
    }
    expectPlaces(archive, other);
}

TEST_F(ReportForHosts, MovesFromFileToFileWithADriverForServers) {
    const std::string other = folder.path("other.db"), archive = folder.path("archive.db");
    for (const std::string& copy : {other, archive}) std::filesystem::copy_file(database, copy);
    report = newReport({"Orders"});
    show(report, "D", {"{Orders.Id}"});
    report.Database().ConvertDatabaseDriver("qvdb_odbc.dll", false);
    const auto table = tablesOf(report).Item(1);
    const auto expectRows = [&](const std::string& file) {
        runSqlite(file, "DELETE FROM Orders WHERE Id > (SELECT min(Id) FROM Orders)");
        EXPECT_EQ(table.Location(), file);
        EXPECT_EQ(printedRows(report).size(), 1);
    };
    table.SetLogOnInfo(other);
    expectRows(other);
    table.Location(archive);
    expectRows(archive);
    table.SetLogOnInfo(database);
    expectRows(database);
    std::filesystem::remove(database);
    table.SetLogOnInfo(other);
    expectRows(other);
}

TEST_F(ReportForHosts, MovesFromAFileToAServer) {
    using Server = PostgresCluster;
    sharedPostgresCluster().run("CREATE TABLE \"Orders\" AS SELECT 7 AS \"Id\"");
    for (const auto& [driver, namesTheSource] :
         {std::pair("qvdb_odbc.dll", false), {"qvdb_odbc.dll", true}, {"qvdb_ado.dll", true}}) {
        report = newReport({"Orders"});
        show(report, "D", {"{Orders.Id}"});
        report.Database().ConvertDatabaseDriver(driver, false);
        const auto table = tablesOf(report).Item(1);
        if (namesTheSource) table.ConnectionProperties().Add("DSN", Server::dataSource);
        table.SetLogOnInfo(namesTheSource ? "" : Server::dataSource, Server::database, Server::user,
                           Server::password);
        EXPECT_EQ(printedRows(report), std::vector<std::string>{"7"}) << driver << namesTheSource;
        for (const std::string& file : {folder.path("former.db"), database})
            table.ConnectionProperties()["Data File"].as<ConnectionProperty>().Value(file);
        EXPECT_GT(printedRows(report).size(), 1) << driver << namesTheSource;
    }
    // The report can also reach the server by a driver's properties, without a data source.
    report = newReport({"Orders"});
    show(report, "D", {"{Orders.Id}"});
    report.Database().ConvertDatabaseDriver("qvdb_ado.dll", false);
    const auto moved = tablesOf(report).Item(1);
    for (const auto& [name, value] : {std::pair("Driver", std::string("PostgreSQL Unicode")),
                                      {"Servername", sharedPostgresCluster().socketFolder()},
                                      {"Database", Server::database}})
        moved.ConnectionProperties().Add(name, value);
    moved.SetLogOnInfo("", "", Server::user, Server::password);
    EXPECT_EQ(printedRows(report), std::vector<std::string>{"7"});
    moved.SetLogOnInfo(moved.LogOnServerName(), moved.LogOnDatabaseName(), Server::user, Server::password);
    EXPECT_EQ(printedRows(report), std::vector<std::string>{"7"});
    // The report already has records from the file, and needs another driver to reach the server.
    for (const bool isForAll : {false, true}) {
        report = newReport({"Orders"});
        show(report, "D", {"{Orders.Id}"});
        EXPECT_GT(printedRows(report).size(), 1);
        const auto table = tablesOf(report).Item(1);
        EXPECT_EQ(table.DllName(), "qvdb_sqlite.dll");
        table.ConnectionProperties().Add("DSN", Server::dataSource);
        EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr(Server::dataSource));
        table.SetLogOnInfo("", Server::database, Server::user, Server::password);
        if (isForAll) {
            report.Database().ConvertDatabaseDriver("odbc", false);
        } else {
            table.DllName("odbc");
        }
        EXPECT_EQ(printedRows(report), std::vector<std::string>{"7"}) << isForAll;
    }
    // Other tests have a table of this name.
    sharedPostgresCluster().run("DROP TABLE \"Orders\"");
}

TEST_F(ReportForHosts, ReadsACommandOnceItsFileIsThere) {
    report = newReport({});
    report.Database().AddADOCommand("Data Source=" + database, "SELECT Id FROM Orders WHERE Id <= 10020");
    show(report, "D", {"{ado.Id}"});
    const std::string file = folder.path("command.rpt");
    report.Save(file);
    report = application.OpenReport(file);
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_NE(failureOf([&] { printedRows(report); }).result, S_OK);
    std::filesystem::rename(folder.path("away.db"), database);
    EXPECT_EQ(printedRows(report).size(), 20);
}

}  // namespace
}  // namespace varnock
