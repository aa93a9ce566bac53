// Without a screen, dialogs are cancelled at once. With one, the real dialog program shows them.
#include "platform/ui/debug_output.h"
#include "platform/ui/file_chooser.h"
#include "platform/ui/host_windows.h"
#include "support/host_report.h"
#include "support/virtual_screen.h"

namespace varnock {
namespace {

using namespace host;
using testing::HasSubstr;

class Screens : public HostTest {
protected:
    ~Screens() override { setDialogView(nullptr); }

    Report ordersOfACustomer() const {
        const auto made = newReport({"Orders"});
        show(made, "D", {"{Orders.Id}"});
        made.ParameterFields().Add("Customer", qvNumberField);
        return made.RecordSelectionFormula("{Orders.CustomerId} = {?Customer}");
    }
    static QVPrintingProgress progressOf(Report report) { return report.PrintingStatus().Progress(); }
    // Closes the message about a wrong value, and waits until the dialog has the keyboard again.
    static void closeComplaint() {
        VirtualScreen::waitFor("Insert Parameter Field");
        runShell("xdotool key Escape");
        VirtualScreen::waitUntilGone("Insert Parameter Field");
        VirtualScreen::waitFor("Enter Parameter Values");
    }
};

TEST_F(Screens, WithoutAScreenNothingWaitsForTheUser) {
    // On this platform, Qt would start without a screen, and its invisible dialogs would wait forever.
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    for (const char* display : {"", ":4711"}) {
        SCOPED_TRACE(display);
        setenv("DISPLAY", display, 1);
        CString logged;
        setDebugOutput([&](TextView line) { logged += line; });
        const auto report = ordersByProduct().DisplayProgressDialog(true);
        EXPECT_EQ(progressOf(report.Export(true)), qvPrintingCancelled);
        EXPECT_FALSE(printedRows(report).empty());
        EXPECT_EQ(progressOf(report.PrintOut()), qvPrintingCancelled);
        EXPECT_EQ(report.PrinterSetupEx(0), 1);
        EXPECT_NE(failureOf([&] { report.SetDialogParentWindow(5); }).result, S_OK);
        EXPECT_THAT(toUtf8(logged),
                    AllOf(HasSubstr("\"Export\""), HasSubstr("\"Print\""), HasSubstr("\"Print Setup\"")));

        const auto asking = ordersOfACustomer();
        const std::function<void()> jobs[] = {
            [&] { exportTo(asking, pdf); },
            [&] { asking.PrintOutEx(false, 1, true, 1, -1, pdf); },
            [&] { asking.ReadRecords(); },
        };
        for (const auto& job : jobs) {
            const HostFailure failure = failureOf(job);
            EXPECT_EQ(failure.result, resultOfError(14597));
            EXPECT_THAT(failure.text, testing::StartsWith("The parameter {?Customer} has no value"));
        }
        setDebugOutput({});
    }
    unsetenv("DISPLAY");
    unsetenv("QT_QPA_PLATFORM");
}

TEST_F(Screens, WithPromptingOffAMissingValueIsNull) {
    const auto report = ordersOfACustomer().EnableParameterPrompting(false);
    report.RecordSelectionFormula("IsNull({?Customer}) or {Orders.CustomerId} = {?Customer}");
    EXPECT_EQ(printedRows(report).size(), sqlRows("SELECT Id FROM Orders").size());
    EXPECT_EQ(progressOf(report), qvPrintingCompleted);
}

TEST_F(Screens, ATypedValueSelectsTheRecords) {
    const VirtualScreen screen;
    const auto report = ordersOfACustomer();
    const auto root = static_cast<LONG>(std::stol(runShell("xdotool search --maxdepth 0 --name ''")));
    EXPECT_NE(failureOf([&] { report.SetDialogParentWindow(0x7654321); }).result, S_OK);
    report.SetDialogParentWindow(root);

    auto user = screen.whenShown("Enter Parameter Values", [] {
        runShell("xdotool key x Return");
        closeComplaint();
        // The dialog has selected the wrong character, so typing replaces it.
        runShell("xdotool key 7 Return");
    });
    EXPECT_THAT(printedRows(report), testing::UnorderedElementsAreArray(sqlRows(
                                         "SELECT printf('%,d.00', Id) FROM Orders WHERE CustomerId = 7")));
    user.get();
}

// The dialog program has a context menu of its own, so it must tell the library what the menu has selected.
TEST_F(Screens, AMaskedValueIsReplacedFromTheMenu) {
    const VirtualScreen screen;
    const auto report = newReport({"Orders"});
    show(report, "D", {"{Orders.Id}"});
    report.ParameterFields().Add("Place", qvStringField).EditMask("AAAA");
    report.RecordSelectionFormula("{?Place} = \"Oslo\"");
    auto user = screen.whenShown("Enter Parameter Values", [] {
        // The message appears after the library has sent the letters back to the dialog. Only then can the
        // menu select them.
        runShell("xdotool key R o m Return");
        closeComplaint();
        runShell("xdotool key Menu");
        VirtualScreen::waitForMenu(true);
        runShell("xdotool key Up Return");
        VirtualScreen::waitForMenu(false);
        runShell("xdotool key O s l o Return");
    });
    EXPECT_EQ(printedRows(report).size(), sqlRows("SELECT Id FROM Orders").size());
    user.get();
}

// Some desktops give each new window the keyboard, so keys meant for another program could cancel the export.
TEST_F(Screens, AProgressWindowDoesNotTakeTheKeyboard) {
    const VirtualScreen screen;
    const auto report = ordersByProduct().DisplayProgressDialog(true);
    bool isWritten = false;
    const auto formatting = sectionOf(report, "D").format([&] {
        if (std::exchange(isWritten, true)) return;
        VirtualScreen::waitFor("Exporting Records");
        runShell("xdotool key a l l space y o u Return");
        EXPECT_FALSE(isHostWindow(1)) << "the dialog program must not get the keys";
    });
    EXPECT_EQ(printedRows(report), printedRows(ordersByProduct()));
    EXPECT_TRUE(isWritten);
    EXPECT_EQ(progressOf(report), qvPrintingCompleted);
}

TEST_F(Screens, TheUserChoosesAFolder) {
    const VirtualScreen screen;
    std::filesystem::create_directory(folder.path("inner"));
    auto user = screen.whenShown("Which Folder", [] { runShell("xdotool key i n n e r Return"); });
    EXPECT_EQ(chooseFile({wire::WindowKind::folder, u"Which Folder", folder.text("")}), folder.text("inner"));
    user.get();
}

TEST_F(Screens, AFileNameThatContainsADotGetsItsExtension) {
    const VirtualScreen screen;
    for (const auto& [typed, name] : {std::pair("May 12.2025", "May 12.2025.pdf"), {"May.PDF", "May.PDF"}}) {
        auto user = screen.whenShown("Which File", [typed] {
            runShell(std::string("xdotool type '") + typed + "' && xdotool key Return");
        });
        EXPECT_EQ(chooseFile({.kind = wire::WindowKind::saveFile,
                              .caption = u"Which File",
                              .start = folder.text(""),
                              .filter = u"PDF|*.pdf|All files|*",
                              .extension = u"pdf"}),
                  folder.text(name));
        user.get();
    }
}

TEST_F(Screens, TheHostOutlivesTheDialogProgram) {
    const VirtualScreen screen;
    const auto asking = ordersOfACustomer();
    auto killer = screen.whenShown("Enter Parameter Values", VirtualScreen::killProgram);
    EXPECT_EQ(failureOf([&] { exportTo(asking, pdf); }).result, resultOfError(14597));
    killer.get();

    // Kills the next dialog program while the report is being formatted.
    VirtualScreen::startProgram();
    const auto report = ordersByProduct().DisplayProgressDialog(true);
    bool isKilled = false;
    const auto formatting = sectionOf(report, "D").format([&] {
        if (!std::exchange(isKilled, true))
            screen.whenShown("Exporting Records", VirtualScreen::killProgram).get();
    });
    EXPECT_EQ(printedRows(report), printedRows(ordersByProduct()));
    EXPECT_TRUE(isKilled);
    EXPECT_EQ(progressOf(report), qvPrintingCompleted);
}

}  // namespace
}  // namespace varnock
