// The printer that a report is laid out for, its paper and its margins.
#include "automation/frame/explained_refusal.h"
#include "automation/report/report_members.h"
#include "foundation/printing/printer_setup.h"
#include "platform/ui/host_windows.h"

namespace varnock {

namespace {

constexpr Outcome invalidPrinter = Outcome::message(30415);
constexpr Outcome invalidParentWindow = Outcome::message(30466);
// The least width and height, in twips, that margins must leave of the page.
constexpr LONG minPrintableLength = 180;

struct PrinterNames {
    explicit PrinterNames(const RDReportDefinition& report) {
        if (const Printer* printer = report.page().printer()) printer->getNames(device, driver, port);
    }

    CString device;
    CString driver;
    CString port;
};

void setInitialPrinter(const RDReportDefinition& report, std::unique_ptr<Printer> printer) {
    RDReportDefinition& main = existing(report.document()->rootReport().reportDefinition());
    main.page().setPrinter(std::move(printer), true, true);
}

void applyPrinter(const RDReportDefinition& report, std::unique_ptr<Printer> printer) {
    require(printer && printer->hasDC(), invalidPrinter,
            u"No queue of CUPS has that name, its server can't be reached, or libcups2 isn't installed.");
    setInitialPrinter(report, std::move(printer));
}

// Replaces the report's Printer by one with changed settings, because those of an existing Printer are fixed.
template <class Change>
void changePaperSettings(const RDReportDefinition& report, Change&& change) {
    const Printer* printer = report.page().printer();
    if (!printer) return;
    DEVMODEW settings = printer->settings().value_or(DEVMODEW());
    change(settings);
    const PrinterNames names(report);
    if (!printer->isRealPrinter()) return applyPrinter(report, createUnPrinter(&settings));
    // Keeps using the default printer of the machine that runs the report.
    if (printer->isDefaultPrinter()) return applyPrinter(report, createPrinterFromSettings(&settings));
    applyPrinter(report, createPrinter(names.device, names.driver, names.port, &settings, true));
}

}  // namespace

CString ReportPaperMembers::PrinterName(RDReportDefinition& report) {
    return PrinterNames(report).device;
}

CString ReportPaperMembers::DriverName(RDReportDefinition& report) {
    return PrinterNames(report).driver;
}

CString ReportPaperMembers::PortName(RDReportDefinition& report) {
    return PrinterNames(report).port;
}

void ReportPaperMembers::SelectPrinter(RDReportDefinition& report, TextView driver, TextView device,
                                       TextView port) {
    changeable(report);
    applyPrinter(report, createPrinter(device, driver, port, nullptr, true));
}

LONG ReportPaperMembers::PrinterSetupEx(RDReportDefinition& report, LONG window) {
    changeable(report);
    const auto owner = static_cast<Handle>(window);
    require(owner == 0 || isHostWindow(owner), invalidParentWindow);
    std::unique_ptr<Printer> chosen = runPrinterSetupDialog(owner, report.page().printer());
    if (!chosen) return 1;
    setInitialPrinter(report, std::move(chosen));
    return 0;
}

LONG PaperSetting::operator()(RDReportDefinition& report) const {
    if (!isReadInJobs) changeable(report);
    const Printer* printer = report.page().printer();
    return printer && printer->settings() ? *printer->settings().*member : 0;
}

void PaperSetting::operator()(RDReportDefinition& report, LONG value) const {
    changeable(report);
    if (highest) requireBetween(value, 0, *highest);
    changePaperSettings(report, [&](DEVMODEW& settings) {
        settings.*member = static_cast<std::int16_t>(value);
        settings.dmFields |= bit;
        // Removes a custom length and width, which would override the size of the paper.
        if (bit == pageField::paperSize && value != host::qvPaperUser) {
            settings.dmFields &= ~(pageField::paperLength | pageField::paperWidth);
        }
    });
}

void ReportPaperMembers::SetUserPaperSize(RDReportDefinition& report, std::int16_t length,
                                          std::int16_t width) {
    changePaperSettings(changeable(report), [&](DEVMODEW& settings) {
        settings.dmPaperSize = host::qvPaperUser;
        settings.dmPaperLength = length;
        settings.dmPaperWidth = width;
        settings.dmFields |= pageField::paperSize | pageField::paperLength | pageField::paperWidth;
    });
}

LONG PageMargin::operator()(RDReportDefinition& report) const {
    RECT margins{};
    report.page().getMargins(margins);
    return margins.*side;
}

void PageMargin::operator()(RDReportDefinition& report, LONG value) const {
    changeable(report);
    RECT margins{};
    if (value == ReportPage::marginNotSet) {
        report.page().getPrinterMargins(margins);
        value = margins.*side;
    }
    requireBetween(value, 0, std::max(report.page().getPrintableSize().*extent - minPrintableLength, 0));
    report.page().getMargins(margins);
    margins.*side = value;
    report.page().setMargins(margins);
}

}  // namespace varnock
