// Export as PDF. The library prints each page to a device context that this module provides, so the file
// looks exactly like a print-out.
#include "kit/format_entries.h"
#include "platform/base/mul_div.h"
#include "platform/pdf/pdf_target.h"

namespace varnock::kit {

namespace {

// Returns a device with the size of the paper. It has the resolution for which pages are laid out, so that
// texts have the same widths in the file.
DeviceInfo paperOf(const ExportReportRecord& report) {
    constexpr LONG dotsPerInch = 600;
    constexpr LONG twipsPerInch = 1440;
    DeviceInfo device;
    device.dotsPerInch = {dotsPerInch, dotsPerInch};
    device.physicalSize = {mulDiv(report.paperWidth, dotsPerInch, twipsPerInch),
                           mulDiv(report.paperHeight, dotsPerInch, twipsPerInch)};
    if (device.physicalSize.cx <= 0 || device.physicalSize.cy <= 0)
        device.physicalSize = {dotsPerInch * 17 / 2, dotsPerInch * 11};
    device.printableSize = device.physicalSize;
    return device;
}

class PdfJob final : public FormatJob {
public:
    PdfJob(const ExportReportRecord& report, const void* given)
        : FormatJob({u"PDF", u"application/pdf", u"pdf"},
                    Options(given, ExportPdfOptions{0, false, {}, 1, 1})),
          report_(report) {
        wantPages(exportPagesWithoutData);
    }

private:
    PageRange pageRange() const override {
        const auto& wanted = options.as<ExportPdfOptions>();
        return PageRange::of(wanted.hasPageRange, wanted.firstPage, wanted.lastPage);
    }

    void start() override {
        const DeviceInfo paper = paperOf(report_);
        const auto deliver = [this](TextView, int document) {
            out().copyFrom(document);
            return true;
        };
        context_ = DeviceContextPtr(new DeviceContext(paper, std::make_unique<PdfTarget>(paper, deliver)));
        handle_.emplace(context_);
        requireWritten(context_->startJob(report_.title, {}));
    }

    void processPage(ExportedPage) override {
        const ExportStatus status = system().printPage(system().context, handle_->get());
        requireWritten(status != exportFailed);
        require(status);
    }

    void end() override { requireWritten(context_->endJob()); }

    static void requireWritten(bool isWritten) {
        if (!isWritten)
            throw Failure{exportMessage,
                          u"The PDF file can't be made: the temporary folder is full or can't be written."};
    }

    const ExportReportRecord& report_;
    DeviceContextPtr context_;
    std::optional<ScopedHandle> handle_;
};

constexpr ExportFormat pdf = formatEntry(u"Portable Document Format (PDF)", 0, exportKindPagesInBlocks);
constexpr const ExportFormat* formats[] = {&pdf};

}  // namespace

const FormatModule formatModule{
    0x0806, formats,
    [](const ExportReportRecord& report, std::uint32_t, const void* options) -> std::unique_ptr<FormatJob> {
        return std::make_unique<PdfJob>(report, options);
    }};

}  // namespace varnock::kit
