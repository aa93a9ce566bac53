// The dialogs for exporting and printing, and the Map Fields dialog.
#include "automation/viewers/viewers_interfaces.h"
#include "platform/settings/profile.h"
#include "platform/text/code_page.h"
#include "platform/ui/dialog.h"
#include "support/changed_variable.h"
#include "support/host_report.h"
#include "support/scripted_view.h"
#include "support/test_printer.h"
#include "ui/files/file_dialog.h"

namespace varnock {
namespace {

using namespace host;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class JobDialogs : public HostTest {
protected:
    JobDialogs() { profile::setFile(folder.text("profile.ini")); }
    ~JobDialogs() override { profile::setFile({}); }

    QVPrintingProgress progress() const { return report.PrintingStatus().Progress(); }

    Report report = ordersByProduct();
    ScriptedView user;
};

TEST_F(JobDialogs, EveryFormatThatIsOfferedEndsInTheChosenFile) {
    constexpr DWORD formatBox = 16401;
    constexpr DWORD destinationBox = 16934;
    std::vector<std::string> formats;
    user.expect("Export", [&](ScriptedWindow& dialog) { formats = dialog.items(formatBox); });
    report.Export(true);
    EXPECT_EQ(progress(), qvPrintingCancelled);
    ASSERT_THAT(formats, AllOf(Contains("XML"), testing::WhenSorted(formats)));

    std::string last;
    for (const std::string& format : formats) {
        SCOPED_TRACE(format);
        user.expect("Export",
                    [&](ScriptedWindow& dialog) {
                        EXPECT_TRUE(last.empty() || dialog.selected(formatBox) == last);
                        EXPECT_EQ(dialog.selected(destinationBox), "Disk file");
                        dialog.select(formatBox, last = format);
                        dialog.click(dialogId::ok);
                    })
            .expect("Choose Export File",
                    [&](ScriptedWindow& files) { files.choosePath(folder.path("chosen")); });
        report.Export(true);
        EXPECT_EQ(progress(), qvPrintingCompleted);
        EXPECT_NE(folder.read("chosen"), "");
        std::filesystem::remove(folder.path("chosen"));
    }

    // The dialog begins with the report's own options rather than the user's last choice, and OK keeps the
    // delimiter. Cancelling the file dialog cancels the export.
    report.ExportOptions().CharFieldDelimiter(";");
    exportTo(report, folder.path("own.csv"), qvEFTCharSeparatedValues);
    user.expect("Export", [](ScriptedWindow& dialog) { dialog.click(dialogId::ok); })
        .expect("Choose Export File", [&](ScriptedWindow& files) {
            EXPECT_EQ(files.shown.state.file.start, folder.text("own.csv"));
            files.choosePath(folder.path("chosen"));
        });
    report.Export(true);
    EXPECT_EQ(folder.read("chosen"), folder.read("own.csv"));

    exportTo(report, pdf);
    user.expect("Export", [](ScriptedWindow& dialog) { dialog.click(dialogId::ok); })
        .expect("Choose Export File",
                [](ScriptedWindow& files) { EXPECT_EQ(files.shown.state.file.extension, u"pdf"); });
    report.Export(true);
    EXPECT_EQ(progress(), qvPrintingCancelled);
}

TEST_F(JobDialogs, AskingForTheExportFileKeepsTheOtherOptions) {
    const ExportOptions options = report.ExportOptions();
    options.FormatType(qvEFTHTML40).DestinationType(qvEDTDiskFile).HTMLFileName(folder.path("own.html"));
    options.HTMLEnableSeparatedPages(true);
    user.expect("Export", [](ScriptedWindow& dialog) { dialog.click(dialogId::ok); })
        .expect("Choose Export File", [&](ScriptedWindow& files) {
            EXPECT_EQ(files.shown.state.file.start, folder.text("own.html"));
            files.choosePath(folder.path("chosen.html"));
        });
    options.PromptForExportOptions();
    EXPECT_TRUE(options.HTMLEnableSeparatedPages());
    EXPECT_EQ(options.DiskFileName(), folder.path("chosen.html"));
}

TEST_F(JobDialogs, CancelExportingEndsALongExport) {
    runSqlite(database,
              "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 200000) "
              "INSERT INTO Orders SELECT 20000 + i, 1, '2024-01-01', 'Tea', i, 1 FROM n");
    report.DisplayProgressDialog(true);
    for (const bool isRead : {false, true}) {
        if (isRead) report.ReadRecords();
        // The time of the cancel, measured as processor time, which a busy machine doesn't increase.
        std::clock_t cancelled = 0;
        user.expect("Exporting Records", [&](ScriptedWindow& dialog) {
            EXPECT_THAT(dialog.texts(), Contains(isRead ? "Exporting Records" : "Reading Records"));
            EXPECT_TRUE(!isRead || dialog.text(17009) == "200140");
            dialog.click(dialogId::cancel);
            cancelled = std::clock();
        });
        exportTo(report, pdf);
        EXPECT_LT(std::clock() - cancelled, CLOCKS_PER_SEC);
        EXPECT_EQ(progress(), qvPrintingCancelled);
        EXPECT_FALSE(std::filesystem::exists(pdf));
    }
}

TEST_F(JobDialogs, ThePrinterThatIsSetUpPrintsTheChosenPages) {
    constexpr DWORD noPrinter = 4145, printers = 1136, papers = 1137, sources = 1138, landscape = 1057,
                    reset = 4146;
    constexpr DWORD from = 1152, to = 1153, copies = 1154;
    TestPrinter peer;
    profile::write(u"devices", u"Floor 2", (u"Laser," + peer.port()).view());
    user.expect("Print Setup", [&](ScriptedWindow& dialog) {
        EXPECT_THAT(dialog.items(printers), ElementsAre("Floor 2", "PDF"));
        dialog.select(papers, "A3");
        dialog.click(noPrinter);
        EXPECT_THAT(dialog.items(papers), ElementsAre("A4", "A5", "B5", "Legal", "Letter"));
        EXPECT_EQ(dialog.selected(papers), "Letter");
        dialog.click(noPrinter);
        dialog.select(printers, "Floor 2");
        EXPECT_THAT(dialog.items(papers), ElementsAre("A4", "A5", "As in the report"));
        EXPECT_THAT(dialog.items(sources),
                    ElementsAre("Automatically select", "Lower tray", "Manual feed", "Upper tray"));
        dialog.select(papers, "A5");
        dialog.select(sources, "Manual feed");
        dialog.click(landscape);
        dialog.click(dialogId::ok);
    });
    EXPECT_EQ(report.PrinterSetupEx(0), 0);
    EXPECT_EQ(report.PrinterName(), "Floor 2");
    EXPECT_EQ(report.PaperSize(), qvPaperA5);
    EXPECT_EQ(report.PaperOrientation(), qvLandscape);

    user.expect("Print", [&](ScriptedWindow& dialog) {
        for (const auto& [id, text] :
             {std::pair(to, "70000"), {to, "3"}, {from, "4"}, {from, "2"}, {copies, "0"}, {copies, "2"}}) {
            dialog.type(id, text);
            if (text != std::string("3") && text != std::string("2")) dialog.click(dialogId::ok);
        }
        dialog.click(dialogId::ok);
    });
    report.PrintOut();
    EXPECT_EQ(user.takeMessages(),
              "This value is not within the page range.\nEnter a number between 1 and 65535.\n"
              "The first page must not be after the last.\nEnter a number of copies between 1 and 65535.");
    TestPrinter::Request job = peer.takeJob();
    EXPECT_EQ(job.options["copies"], "2");
    EXPECT_TRUE(job.options.contains("media-col"));
    folder.write("job.pdf", job.document);
    EXPECT_EQ(std::ranges::count(textOfPdf(folder.path("job.pdf")), '\f'), 2);

    report.PrinterDuplex(qvPRDPVertical).PrintOut(false, 3, false, 2, 4);
    job = peer.takeJob();
    EXPECT_EQ(job.options["copies"], "3");
    EXPECT_EQ(job.options["sides"], "two-sided-long-edge");
    folder.write("job.pdf", job.document);
    EXPECT_EQ(std::ranges::count(textOfPdf(folder.path("job.pdf")), '\f'), 3);

    report.DisplayProgressDialog(true);
    user.expect("Printing Records",
                [](ScriptedWindow& dialog) { EXPECT_THAT(dialog.texts(), Contains("Copy:  1")); });
    report.PrintOut(false);
    EXPECT_EQ(progress(), qvPrintingCancelled);
    EXPECT_EQ(peer.takeJob().document, "");

    user.expect("Print Setup", [&](ScriptedWindow& dialog) { dialog.click(reset); });
    report.PrinterSetup(0);
    EXPECT_NE(report.PrinterName(), "Floor 2");
}

TEST_F(JobDialogs, ViewersExportAndPrintTheRecordsThatTheyShow) {
    const Bstr formula(u"{Orders.Id} < 10003");
    exportTo(report, folder.path("all.csv"), qvEFTCommaSeparatedValues);
    user.expect("Export", [](ScriptedWindow& dialog) { dialog.click(dialogId::ok); })
        .expect("Choose Export File",
                [&](ScriptedWindow& files) { files.choosePath(folder.path("some.csv")); });
    throwIfFailed(report.as<IVarnockReportExport>()->Export(0, nullptr, nullptr, formula.get(), Variant()));
    EXPECT_GT(std::ranges::count(folder.read("all.csv"), '\n'), 140);
    EXPECT_EQ(std::ranges::count(folder.read("some.csv"), '\n'), 4);

    TestPrinter peer;
    profile::write(u"devices", u"Floor 2", (u"Laser," + peer.port()).view());
    report.SelectPrinter("Laser", "Floor 2", toUtf8(peer.port()));
    throwIfFailed(report.as<IVarnockReportSource>()->GetPage(0, nullptr, formula.get(), 1, 0));
    const std::initializer_list<std::function<HRESULT()>> prints{
        [&] { return report.as<IVarnockReportPrinterPort>()->Print(nullptr, 0); },
        [&] { return report.as<IVarnockReportPrinterPortEx>()->Print(nullptr, 0, nullptr); }};
    for (const auto& print : prints) {
        user.expect("Print", [](ScriptedWindow& dialog) { dialog.click(dialogId::ok); });
        throwIfFailed(print());
        folder.write("job.pdf", peer.takeJob().document);
        EXPECT_THAT(textOfPdf(folder.path("job.pdf")), AllOf(HasSubstr("10,002"), Not(HasSubstr("10,003"))));
    }
}

TEST_F(JobDialogs, TheSystemsDefaultQueueTakesJobsWithoutAFile) {
    TestPrinter system, nowhere;
    nowhere.switchOff();
    // Runs each case on a thread of its own, because a thread looks for the print system only once.
    const auto inThread = [](const TestPrinter& at, const std::function<void()>& deed) {
        const ChangedVariable server("CUPS_SERVER", at.server());
        std::thread(deed).join();
    };
    inThread(system, [&] { ordersByProduct().ReportTitle("All orders").PrintOut(false); });
    TestPrinter::Request job = system.takeJob();
    EXPECT_TRUE(job.options["printer-uri"].ends_with("/printers/Office"));
    EXPECT_EQ(job.options["media"], "na_letter_8.5x11in") << "the pages were laid out for this paper";
    EXPECT_TRUE(job.options["job-name"].ends_with(" - All orders"));

    inThread(nowhere, [&] {
        const auto unprinted = ordersByProduct();
        EXPECT_THAT(failureOf([&] { unprinted.PrintOut(false); }).text, HasSubstr("only writes files"));
        // With a dialog, the user can name the file to write, so printing doesn't fail.
        ScriptedView ofThread;
        ofThread
            .expect("Print",
                    [](ScriptedWindow& dialog) {
                        dialog.click(dialogId::ok);
                        dialog.click(dialogId::ok);
                    })
            .expect("Print to File", [](ScriptedWindow&) {})
            .expect("Print to File", [&](ScriptedWindow& files) { files.choosePath(pdf); });
        unprinted.PrintOut();
        EXPECT_THAT(textOfPdf(pdf), HasSubstr("Olive oil"));
    });
}

TEST_F(JobDialogs, TheBuiltInPrinterIsAChoiceBesideTheSystemsDefaultQueue) {
    constexpr DWORD printers = 1136, status = 1099;
    TestPrinter system;
    const ChangedVariable server("CUPS_SERVER", system.server());
    std::thread([this] {
        const auto printed = ordersByProduct();
        ScriptedView ofThread;
        const auto choose = [&](const char* name, const char* before) {
            ofThread.expect("Print Setup", [=](ScriptedWindow& dialog) {
                EXPECT_EQ(dialog.selected(printers), before);
                dialog.select(printers, name);
                EXPECT_EQ(dialog.text(status).starts_with("Default printer"), name == std::string("Office"));
                dialog.click(dialogId::ok);
            });
            EXPECT_EQ(printed.PrinterSetupEx(0), 0);
        };
        choose("PDF", "Office");
        EXPECT_THAT(failureOf([&] { printed.PrintOut(false); }).text, HasSubstr("only writes files"));
        choose("Office", "PDF");
        printed.PrintOut(false);
    }).join();
    EXPECT_NE(system.takeJob().document, "");
}

TEST_F(JobDialogs, ARenamedColumnIsMappedByHand) {
    constexpr DWORD reportFields = 17820, databaseFields = 17821, mappedFields = 17823, partners = 17824;
    constexpr DWORD matchType = 17825, map = 17826, unmap = 17827;
    const std::vector<std::string> before = printedRows(report);
    runSqlite(database, "ALTER TABLE Orders RENAME COLUMN Quantity TO Pieces");
    report.FieldMappingType(qvPromptFieldMapping);
    const auto verify = [&] { report.Database().Verify(); };

    // Without saved data, the export must read the database, and so asks for the renamed column.
    report.DiscardSavedData();
    user.expect("Map Fields", [](ScriptedWindow& dialog) { dialog.click(dialogId::cancel); });
    exportTo(report, pdf);
    EXPECT_EQ(progress(), qvPrintingCancelled);

    RECT tree;
    user.expect("Map Fields", [&](ScriptedWindow& dialog) {
        tree = dialog[databaseFields].place;
        const RECT first = dialog.shown.state.place;
        dialog.tell({.kind = wire::EventKind::placed, .place = first});
        dialog.tell({.kind = wire::EventKind::placed,
                     .place = rectAt(30, 40, first.width() + 101, first.height() + 3)});
        EXPECT_EQ(dialog[databaseFields].place,
                  (RECT{tree.left + 50, tree.top, tree.right + 101, tree.bottom + 1}));
        dialog.select(databaseFields, "Price");
        dialog.click(map);
    });
    verify();

    user.expect("Map Fields", [&](ScriptedWindow& dialog) {
        EXPECT_EQ(dialog.shown.state.place.left, 30) << "the dialog must open where the user left it";
        EXPECT_EQ(dialog.selected(reportFields), "Quantity") << "a cancel must not change the mapping";
        EXPECT_THAT(dialog.items(databaseFields), Not(Contains("Ordered")));
        dialog.click(matchType);
        EXPECT_FALSE(dialog.canUse(map));
        dialog.select(databaseFields, "Ordered");
        dialog.click(map);
        EXPECT_EQ(dialog.selected(partners), "Ordered");
        dialog.select(partners, "Id");
        EXPECT_EQ(dialog.selected(mappedFields), "Id");
        dialog.select(mappedFields, "Quantity");
        dialog.click(unmap);
        dialog.select(databaseFields, "Pieces");
        dialog.click(map);
        dialog.click(dialogId::ok);
    });
    verify();
    report.DiscardSavedData();
    EXPECT_EQ(printedRows(report), before);
}

TEST_F(JobDialogs, TheFileDialogShowsTheTitleAndPreviewOfAReport) {
    printedRows(report.ReportTitle("Orders").SavePreviewPicture(true));
    report.SaveAs(folder.path("orders.rpt"), QVReportFileFormat{});
    user.expect("Open", [&](ScriptedWindow& files) {
        files.choosePath(folder.path("orders.rpt"), wire::EventKind::pathShown);
        files.click(CZFileDialog::propertiesId);
        EXPECT_THAT(files.texts(), Contains(HasSubstr("-- Title --\nOrders\n\n")));
        files.click(CZFileDialog::previewId);
        EXPECT_THAT(files.texts(), ElementsAre("Properties", "Preview"));
        EXPECT_FALSE(files[dialogId::none].png.empty());
        files.choosePath(database, wire::EventKind::pathShown);
        EXPECT_THAT(files.texts(), Contains("Preview not available."));
    });
    EXPECT_FALSE(CZFileDialog({}, {}).choose());
}

}  // namespace
}  // namespace varnock
