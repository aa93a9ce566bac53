#include "foundation/printing/printer.h"

#include <algorithm>

#include "foundation/drawing/font_manager.h"
#include "foundation/errors/error_chain.h"
#include "foundation/printing/page_settings.h"
#include "foundation/settings/app_settings.h"
#include "platform/locale/compare_strings.h"
#include "platform/printing/installed_printers.h"
#include "platform/printing/print_system.h"

namespace varnock {

VARNOCK_CLASS_RECORD(Printer, CZObject)
VARNOCK_STORED_CLASS_RECORD(SpecificPrinter, Printer)
VARNOCK_STORED_CLASS_RECORD(DefaultPrinter, SpecificPrinter)
VARNOCK_STORED_CLASS_RECORD(UnPrinter, Printer)

namespace {

// A stored printer consists of its own record, its page settings, and an end mark.
constexpr RecordKind defaultRecord{.tag = 1, .version = 0x0700, .width = LengthWidth::one};
constexpr RecordKind namedRecord{.tag = 3, .version = 0x0700, .width = LengthWidth::two};
constexpr RecordKind standInRecord{.tag = 5, .version = 0x0700, .width = LengthWidth::one};
// The end mark has the tag after that of the printer's record: a named printer has tag 3 and ends
// with 4.
constexpr WORD endOf(const RecordKind& kind) {
    return static_cast<WORD>(kind.tag + 1);
}

struct PrinterNames {
    CString device;
    CString driver;
    CString port;
};

// Returns the names of the user's default printer. The setting has the device, driver and port, separated by
// commas.
std::optional<PrinterNames> defaultNames() {
    const CString setting = getProfileStringLocked(u"windows", u"device");
    // Without a setting, the built-in printer serves as the default.
    if (setting.empty()) {
        const PrintDevice& own = builtInPrinter();
        return PrinterNames{own.name, own.driver, own.port};
    }
    TextView rest = setting;
    // Takes the text before `end` and removes it, with its comma, from `rest`. Each call shortens
    // `rest`, so the calls must follow the order of the fields. "Office, drv, LPT1:" gives
    // "Office", then "drv" and, with `npos`, "LPT1:".
    const auto part = [&](std::size_t end) {
        TextView text = rest.substr(0, end);
        rest.remove_prefix(end == TextView::npos ? rest.size() : end + 1);
        while (text.starts_with(u' ')) text.remove_prefix(1);
        return CString(text);
    };
    const std::size_t first = rest.find(u',');
    // With fewer than two commas, a field is missing and there is no result. Further commas stay
    // in the port.
    if (first == TextView::npos || rest.find(u',', first + 1) == TextView::npos) return std::nullopt;
    PrinterNames names;
    names.device = part(first);
    names.driver = part(rest.find(u','));
    names.port = part(TextView::npos);
    return names;
}

struct PrinterRecord {
    bool hasSettings = false;
    std::optional<PrinterNames> names;  // only set for a named printer

    // Serves both directions. Before loading, `names` must already have a value if the record
    // contains names, as `read` arranges from the tag.
    void fields(RecordFields& record) {
        record.int16(hasSettings);
        if (!names) return;
        for (CString* name : {&names->device, &names->driver, &names->port}) record.string(*name);
    }
};

// Writes the parts in the order in which `read` takes them. `hasSettings` tells it whether a
// settings record comes before the end mark.
ErrorNumber savePrinter(TslvStream& stream, const RecordKind& kind, const Printer& printer,
                        std::optional<PrinterNames> names = {}) {
    const PrinterRecord own{printer.settings().has_value(), std::move(names)};
    if (ErrorNumber error = saveRecord(stream, kind, own)) return error;
    if (printer.settings()) {
        if (ErrorNumber error = savePageSettings(stream, *printer.settings())) return error;
    }
    return saveMark(stream, endOf(kind));
}

std::unique_ptr<Printer> namedPrinter(PrinterNames names) {
    // Uses the printer's current driver and port, which may have changed since the report was saved.
    if (const std::optional<PrintDevice> installed = findPrintDevice(names.device, names.port)) {
        names.driver = installed->driver;
        names.port = installed->port;
    }
    // If no installed printer matches, the names stay as given, and creating a context decides
    // whether they work.
    return std::make_unique<SpecificPrinter>(names.device, names.driver, names.port);
}

std::optional<PrintDevice> installedDevice(const Printer& printer) {
    PrinterNames names;
    printer.getNames(names.device, names.driver, names.port);
    return findPrintDevice(names.device, names.port);
}

}  // namespace

Printer::~Printer() = default;

// Tries again on each call as long as there is no device. The result can still lack one, which
// `hasDC` reports.
CZDrawContext& Printer::getDrawContext() {
    if (!context_.device()) {
        if (DeviceContextPtr device = createContext(PrinterUse::measure)) context_.attach(std::move(device));
    }
    return context_;
}

bool Printer::hasDC() {
    return getDrawContext().device() != nullptr;
}

SIZE Printer::getPaperSize() {
    return getDrawContext().getPhysicalSize();
}

bool Printer::getMargins(RECT& margins) {
    const CZDrawContext& context = getDrawContext();
    const SIZE paper = context.getPhysicalSize();
    const SIZE area = context.getPageSize();
    const POINT offset = context.getPrintableOffset();
    margins = {};
    // A printable area larger than the paper would give negative margins. They stay 0 instead, and
    // the result is false.
    if (area.cx > paper.cx || area.cy > paper.cy) return false;
    // Divides the unprintable part between the two sides. With 2400 of paper, 2300 printable and a
    // start of 40, 40 go before and 60 after. A start below 0 or above the unprintable 100 counts
    // as 0, so all 100 go after and neither margin is negative.
    const auto split = [](LONG whole, LONG printable, LONG start, LONG& before, LONG& after) {
        before = std::max(start, 0);
        if (before > whole - printable) before = 0;
        after = whole - printable - before;
    };
    split(paper.cx, area.cx, offset.x, margins.left, margins.right);
    split(paper.cy, area.cy, offset.y, margins.top, margins.bottom);
    return true;
}

// Keeps a corrected copy. An existing context for measuring is replaced, so sizes taken from it
// earlier may no longer apply.
void Printer::setSettings(const DEVMODEW& settings) {
    constexpr std::int16_t highQuality = -4;
    settings_ = settings;
    // Leaves out the data that a driver has put after the settings.
    settings_->dmSize = std::min<WORD>(settings_->dmSize, sizeof(DEVMODEW));
    settings_->dmDriverExtra = 0;
    // Sets the value but not its bit, so the scale still counts as absent and isn't saved.
    if (!(settings_->dmFields & pageField::scale)) settings_->dmScale = 100;
    // A quality of 0 is replaced, and its bit is cleared so that the replacement isn't saved as a
    // chosen setting.
    if (settings_->dmPrintQuality == 0) {
        settings_->dmPrintQuality = highQuality;
        settings_->dmFields &= ~pageField::printQuality;
    }
    if (settings_->dmFields & pageField::copies && settings_->dmCopies == 0) settings_->dmCopies = 1;
    // Creates the context again, because the paper may have changed.
    if (context_.device()) context_.attach(createContext(PrinterUse::measure));
}

void Printer::getNamesAndSettings(CString& device, CString& driver, CString& port,
                                  std::optional<DEVMODEW>& settings) const {
    constexpr std::int16_t letter = 1;
    getNames(device, driver, port);
    settings = settings_;
    // A real printer without settings returns none. Any other gets portrait and letter paper as a
    // definite page.
    if (settings || isRealPrinter()) return;
    settings.emplace();
    settings->dmFields = pageField::orientation | pageField::paperSize;
    settings->dmOrientation = DEVMODEW::portrait;
    settings->dmPaperSize = letter;
}

bool Printer::isBlackIceDriver() const {
    const std::optional<PrintDevice> device = installedDevice(*this);
    // Uses the driver that is installed now, because the one from `getNames` may be out of date. A
    // printer that isn't installed gives false.
    return device &&
           compareStringLocale(ignoreCase, device->driver, u"Black Ice Printer Driver") == stringsAreEqual;
}

bool Printer::writesOnlyFiles() const {
    const std::optional<PrintDevice> device = installedDevice(*this);
    return device && printsToFile(*device);
}

// Returns a print queue to use instead of a default printer that only writes files. Null if this
// isn't the default printer, if it doesn't print to files, or if there is no default queue.
std::unique_ptr<Printer> Printer::queueInPlaceOfFiles() const {
    constexpr std::int16_t defaultPaper = 0;
    if (!isDefaultPrinter() || !writesOnlyFiles()) return {};
    const PrinterTraits queue = defaultPrintQueue();
    if (queue.name.empty()) return {};
    DEVMODEW settings = settings_.value_or(DEVMODEW());
    // Marks the paper size as present with `defaultPaper`, unless the settings already give a
    // size, length or width.
    if (!(settings.dmFields & (pageField::paperSize | pageField::paperLength | pageField::paperWidth))) {
        settings.dmFields |= pageField::paperSize;
        settings.dmPaperSize = defaultPaper;
    }
    auto printer = std::make_unique<SpecificPrinter>(queue.name, queue.model, queue.name);
    printer->setSettings(settings);
    return printer;
}

WORD Printer::getMaxCopies() const {
    PrinterNames names;
    getNames(names.device, names.driver, names.port);
    // The device is asked only if the printer is real. Any other allows one copy.
    return isRealPrinter() ? maxCopiesOf(names.device, names.port) : WORD{1};
}

DeviceContextPtr Printer::createPrintContext(WORD copies, bool collate) const {
    // Refuses more copies than the printer can make, so the caller must handle null.
    if (!isRealPrinter() || copies > getMaxCopies()) return {};
    // Works on a copy, so that the number of copies and the collation of this print job don't get
    // into the printer's own settings, which are saved.
    DEVMODEW wanted = settings_.value_or(DEVMODEW());
    wanted.dmFields |= pageField::copies | pageField::collate;
    wanted.dmCopies = static_cast<std::int16_t>(copies);
    wanted.dmCollate = collate;
    PrinterNames names;
    getNames(names.device, names.driver, names.port);
    return createPrinterContext(names.device, names.port, &wanted, PrinterUse::print);
}

ErrorNumber Printer::loadArchive(CArchive& archive) {
    // Skips to the report's fonts, which always follow the printer, because the length of its data isn't
    // stored.
    return guarded([&] { archive.skipToFirstOf(FontManager::runtimeClass); });
}

// Builds the printer in a local variable and hands it over only after the end mark has been read.
// After an error, `printer` still has its old value.
ErrorNumber Printer::read(TslvStream& stream, std::unique_ptr<Printer>& printer) {
    constexpr RecordKind kinds[]{defaultRecord, namedRecord, standInRecord};
    WORD tag = 0;
    // Only peeks at the tag, because `loadRecord` needs the record from its beginning.
    if (ErrorNumber error = stream.peekNextTag(tag)) return error;
    const auto* kind = std::ranges::find(kinds, tag, &RecordKind::tag);
    if (kind == std::end(kinds)) return errors::notSupported;

    PrinterRecord own;
    if (tag == namedRecord.tag) own.names.emplace();
    if (ErrorNumber error = loadRecord(stream, *kind, own)) return error;
    std::unique_ptr<Printer> result;
    if (own.names) {
        result = namedPrinter(*std::move(own.names));
    } else if (tag == standInRecord.tag) {
        result = std::make_unique<UnPrinter>();
    } else {
        result = std::make_unique<DefaultPrinter>();
    }
    if (own.hasSettings) {
        DEVMODEW settings;
        if (ErrorNumber error = loadPageSettings(stream, settings)) return error;
        // Stored settings go through the same corrections as those set by a caller.
        result->setSettings(settings);
    }
    if (ErrorNumber error = loadMark(stream, endOf(*kind))) return error;
    printer = std::move(result);
    return errors::none;
}

void SpecificPrinter::getNames(CString& device, CString& driver, CString& port) const {
    device = device_;
    driver = driver_;
    port = port_;
}

DeviceContextPtr SpecificPrinter::createContext(PrinterUse use) const {
    PrinterNames names;
    // Calls the virtual method instead of using the members, because `DefaultPrinter` inherits
    // this method but gets its names from the user's setting.
    getNames(names.device, names.driver, names.port);
    return createPrinterContext(names.device, names.port, settings_ ? &*settings_ : nullptr, use);
}

ErrorNumber SpecificPrinter::save(TslvStream& stream) const {
    return savePrinter(stream, namedRecord, *this, PrinterNames{device_, driver_, port_});
}

// Asks for the setting on each call, so the names can follow a change of the default printer. A
// setting that can't be split gives empty names.
void DefaultPrinter::getNames(CString& device, CString& driver, CString& port) const {
    const PrinterNames names = defaultNames().value_or(PrinterNames());
    device = names.device;
    driver = names.driver;
    port = names.port;
}

// Stores no names, so a loaded report uses the printer that is the default at that time.
ErrorNumber DefaultPrinter::save(TslvStream& stream) const {
    return savePrinter(stream, defaultRecord, *this);
}

bool UnPrinter::getMargins(RECT& margins) {
    margins = {};
    return true;
}

// Clears the driver and port, because the caller's strings may hold old text.
void UnPrinter::getNames(CString& device, CString& driver, CString& port) const {
    device = u"DISPLAY";
    driver.clear();
    port.clear();
}

DeviceContextPtr UnPrinter::createContext(PrinterUse use) const {
    return use == PrinterUse::measure ? createScreenContext() : DeviceContextPtr();
}

ErrorNumber UnPrinter::save(TslvStream& stream) const {
    return savePrinter(stream, standInRecord, *this);
}

std::unique_ptr<Printer> createDefaultPrinter() {
    auto printer = std::make_unique<DefaultPrinter>();
    if (printer->hasDC()) return printer;
    // Reached when the default printer gives no context, so that layout can still measure with the
    // screen.
    return createUnPrinter(nullptr);
}

std::unique_ptr<Printer> createPrinterFromSettings(const DEVMODEW* settings) {
    if (!settings) return createDefaultPrinter();
    auto printer = std::make_unique<DefaultPrinter>();
    // Takes over only the fields that are marked and lie within `dmSize`, because the caller's
    // structure may be shorter than this one.
    printer->setSettings(presentSettings(*settings));
    if (printer->hasDC()) return printer;
    return createUnPrinter(settings);
}

std::unique_ptr<Printer> createPrinter(TextView device, TextView driver, TextView port,
                                       const DEVMODEW* settings, bool strict) {
    if (!device.empty()) {
        std::unique_ptr<Printer> printer = strict ? std::make_unique<SpecificPrinter>(device, driver, port)
                                                  : namedPrinter({device, driver, port});
        if (settings) printer->setSettings(*settings);
        if (printer->hasDC()) return printer;
    }
    return strict ? nullptr : createPrinterFromSettings(settings);
}

std::unique_ptr<Printer> createUnPrinter(const DEVMODEW* settings) {
    auto printer = std::make_unique<UnPrinter>();
    if (settings) printer->setSettings(presentSettings(*settings));
    return printer;
}

}  // namespace varnock
