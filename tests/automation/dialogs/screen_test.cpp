// Without a screen nothing waits; with one, the real dialog program asks.
#include "platform/ui/debug_output.h"
#include "support/host_report.h"
#include "support/virtual_screen.h"

namespace varnock {
namespace {

using namespace host;
using testing::HasSubstr;

class Screens : public HostTest {
protected:
    ~Screens() override { setDialogView(nullptr); }

    Ref<IReport> ordersOfACustomer() const {
        const auto made = newReport({"Orders"});
        show(made, "D", {"{Orders.Id}"});
        made.call(&IReport::get_ParameterFields)
            .call(&IParameterFieldDefinitions::Add, "Customer", qvNumberField);
        return made.call(&IReport::put_RecordSelectionFormula, "{Orders.CustomerId} = {?Customer}");
    }
    static QVPrintingProgress progressOf(Ref<IReport> report) {
        return report.call(&IReport::get_PrintingStatus).call(&IPrintingStatus::get_Progress);
    }
};

TEST_F(Screens, WithoutOneNothingWaits) {
    for (const char* display : {"", ":4711"}) {
        SCOPED_TRACE(display);
        setenv("DISPLAY", display, 1);
        CString logged;
        setDebugOutput([&](TextView line) { logged += line; });
        const auto report = ordersByProduct().call(&IReport::put_DisplayProgressDialog, true);
        EXPECT_EQ(progressOf(report.call(&IReport::Export, true)), qvPrintingCancelled);
        EXPECT_FALSE(printedRows(report).empty());
        EXPECT_EQ(progressOf(report.call(&IReport::PrintOut)), qvPrintingCancelled);
        EXPECT_EQ(report.call(&IReport::PrinterSetupEx, 0), 1);
        EXPECT_NE(failureOf([&] { report.call(&IReport::SetDialogParentWindow, 5); }).result, S_OK);
        EXPECT_THAT(toUtf8(logged),
                    AllOf(HasSubstr("\"Export\""), HasSubstr("\"Print\""), HasSubstr("\"Print Setup\"")));

        const auto asking = ordersOfACustomer();
        for (int attempt = 0; attempt < 2; ++attempt) {
            const HostFailure failure = failureOf([&] { exportTo(asking, pdf); });
            EXPECT_EQ(failure.result, resultOfError(14597));
            EXPECT_THAT(failure.text, HasSubstr("The parameter {?Customer} has no value"));
        }
        setDebugOutput({});
    }
    unsetenv("DISPLAY");
}

TEST_F(Screens, ATypedValueSelectsTheRecords) {
    const VirtualScreen screen;
    const auto report = ordersOfACustomer();
    const auto root = static_cast<LONG>(std::stol(runShell("xdotool search --maxdepth 0 --name ''")));
    EXPECT_NE(failureOf([&] { report.call(&IReport::SetDialogParentWindow, 0x7654321); }).result, S_OK);
    report.call(&IReport::SetDialogParentWindow, root);

    auto user = screen.whenShown("Enter Parameter Values", [] {
        runShell("xdotool key x Return");
        VirtualScreen::waitFor("Insert Parameter Field");
        runShell("xdotool key Escape");
        runShell("while xdotool search --onlyvisible --name '^Insert Parameter Field$'; do sleep 0.05; done");
        VirtualScreen::waitFor("Enter Parameter Values");
        // The character at fault is selected.
        runShell("xdotool key 7 Return");
    });
    EXPECT_THAT(printedRows(report), testing::UnorderedElementsAreArray(sqlRows(
                                         "SELECT printf('%,d.00', Id) FROM Orders WHERE CustomerId = 7")));
    user.get();
}

TEST_F(Screens, TheHostOutlivesTheProgram) {
    const VirtualScreen screen;
    const auto asking = ordersOfACustomer();
    auto killer = screen.whenShown("Enter Parameter Values", VirtualScreen::killProgram);
    exportTo(asking, pdf);
    killer.get();
    EXPECT_EQ(progressOf(asking), qvPrintingCancelled);

    // Another one is started, and dies while the report is being formatted.
    const auto report = ordersByProduct().call(&IReport::put_DisplayProgressDialog, true);
    bool isKilled = false;
    const EventListener formatting(
        sectionOf(report, "D").get(), ISectionEvent::iid, [&](DISPID, std::span<const VARIANT>) {
            if (!std::exchange(isKilled, true))
                screen.whenShown("Exporting Records", VirtualScreen::killProgram).get();
        });
    EXPECT_EQ(printedRows(report), printedRows(ordersByProduct()));
    EXPECT_TRUE(isKilled);
    EXPECT_EQ(progressOf(report), qvPrintingCompleted);
}

}  // namespace
}  // namespace varnock
