#include "platform/printing/print_device.h"

#include <algorithm>

#include "platform/base/mul_div.h"
#include "platform/locale/compare_strings.h"
#include "platform/pdf/pdf_target.h"
#include "platform/printing/installed_printers.h"
#include "platform/printing/print_system.h"
#include "platform/settings/profile.h"

namespace varnock {

namespace {

constexpr LONG twipsInAnInch = 1440;
// The same for every printer, so that text is equally wide on all.
constexpr LONG dotsPerInch = 600;
constexpr TextView filePort = u"FILE:";

bool isSame(TextView a, TextView b) {
    return compareStringLocale(ignoreCase, a, b) == stringsAreEqual;
}

// Returns a printer from the user's settings, which contain its driver and its ports, separated by commas.
std::optional<PrintDevice> fromSetting(TextView name, TextView wantedPort) {
    const std::optional<CString> setting = profile::text(u"devices", name);
    if (!setting) return {};
    TextView rest = *setting;
    const auto next = [&] {
        const std::size_t comma = rest.find(u',');
        TextView part = rest.substr(0, comma);
        rest.remove_prefix(comma == TextView::npos ? rest.size() : comma + 1);
        while (part.starts_with(u' ')) part.remove_prefix(1);
        return part;
    };
    PrintDevice device{name, next(), next()};
    if (device.driver.empty() || device.port.empty()) return {};
    if (wantedPort.empty() || isSame(device.port, wantedPort)) return device;
    while (!rest.empty()) {
        const TextView port = next();
        if (!isSame(port, wantedPort)) continue;
        device.port = port;
        break;
    }
    return device;
}

// Returns the border of a page that the printer rotates to the left.
RECT turned(const RECT& border) {
    return {border.bottom, border.left, border.top, border.right};
}

DeviceInfo describe(SIZE paper, const RECT& border) {
    const auto dots = [](LONG twips) { return mulDiv(twips, dotsPerInch, twipsInAnInch); };
    DeviceInfo info;
    info.dotsPerInch = {dotsPerInch, dotsPerInch};
    info.physicalSize = info.printableSize = {dots(paper.cx), dots(paper.cy)};
    const std::int64_t width = std::int64_t{border.left} + border.right;
    const std::int64_t height = std::int64_t{border.top} + border.bottom;
    if (width >= paper.cx || height >= paper.cy) return info;
    info.printableOffset = {dots(border.left), dots(border.top)};
    info.printableSize.cx -= dots(border.left) + dots(border.right);
    info.printableSize.cy -= dots(border.top) + dots(border.bottom);
    return info;
}

}  // namespace

const PrintDevice& builtInPrinter() {
    static const PrintDevice printer{u"PDF", u"PDF", filePort};
    return printer;
}

std::optional<PrintDevice> findPrintDevice(TextView name, TextView port) {
    if (name.empty()) return {};
    if (std::optional<PrintDevice> device = fromSetting(name, port)) return device;
    if (isSame(name, builtInPrinter().name)) return builtInPrinter();
    for (const PrinterTraits& queue : printQueues()) {
        if (isSame(name, queue.name)) return PrintDevice{queue.name, queue.model, queue.name};
    }
    return {};
}

std::vector<PrintDevice> installedPrintDevices() {
    std::vector<CString> names = profile::entries(u"devices");
    names.push_back(builtInPrinter().name);
    for (const PrinterTraits& queue : printQueues()) names.push_back(queue.name);
    std::vector<PrintDevice> devices;
    for (const CString& name : names) {
        const auto hasName = [&](const PrintDevice& other) { return isSame(other.name, name); };
        if (std::ranges::any_of(devices, hasName)) continue;
        if (std::optional<PrintDevice> device = findPrintDevice(name)) devices.push_back(std::move(*device));
    }
    return devices;
}

bool printsToFile(const PrintDevice& device) {
    return isSame(device.port, filePort);
}

WORD maxCopiesOf(TextView name, TextView port) {
    // Even simple printers can make this many copies.
    constexpr WORD maxInJob = 99;
    const std::optional<PrintDevice> printer = findPrintDevice(name, port);
    return printer && !printsToFile(*printer) ? maxInJob : WORD{1};
}

DeviceContextPtr createPrinterContext(TextView name, TextView port, const DEVMODEW* settings,
                                      PrinterUse use) {
    const std::optional<PrintDevice> printer = findPrintDevice(name, port);
    if (!printer) return {};
    const bool toFile = printsToFile(*printer);
    const PrinterTraits traits = toFile ? PrinterTraits() : printerAt(printer->port);
    DEVMODEW wanted = settings ? *settings : DEVMODEW();
    const bool isTurned =
        wanted.dmFields & pageField::orientation && wanted.dmOrientation == DEVMODEW::landscape;
    wanted.dmFields &= ~pageField::orientation;
    const SIZE sheet = paperSizeInTwips(&wanted, traits.paper);
    const DeviceInfo info =
        isTurned ? describe({sheet.cy, sheet.cx}, turned(traits.border)) : describe(sheet, traits.border);
    std::unique_ptr<DrawTarget> target;
    if (use == PrinterUse::print) {
        PdfTarget::Delivery delivery;
        if (!toFile) {
            delivery = [port = printer->port, sheet, wanted](TextView title, int document) {
                return sendPrintJob(port, title, sheet, wanted, document);
            };
        }
        target = std::make_unique<PdfTarget>(info, std::move(delivery));
    }
    return DeviceContextPtr(new DeviceContext(info, std::move(target)));
}

}  // namespace varnock
