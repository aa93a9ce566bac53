// The connection to printers, and to the print system of this machine.
#include "platform/printing/print_system.h"

#include <cups/cups.h>
#include <cups/pwg.h>
#include <sys/stat.h>

#include <algorithm>
#include <future>
#include <map>
#include <mutex>
#include <optional>

#include "platform/base/mul_div.h"
#include "platform/text/code_page.h"
#include "printer_exchange.h"

namespace varnock {

namespace {

constexpr LONG twipsPerInch = 1440;
constexpr LONG hundredthsPerInch = 2540;  // of a millimetre, the unit of printers

// The names of trays by their codes, which begin with 1. Many printers number their trays, beginning with the
// upper one.
constexpr const char* trays[][2] = {
    {"top", "tray-1"}, {"bottom", "tray-2"}, {"middle", "tray-3"}, {"manual", "by-pass-tray"}, {"envelope"}};

PrinterAddress printSystem() {
    return {cupsServer(), ippPort(), cupsEncryption(), "/", {}};
}

bool isNetworkAddress(const std::string& port) {
    return port.starts_with("ipp://") || port.starts_with("ipps://");
}

std::optional<PrinterAddress> addressOf(const std::string& port) {
    char uri[HTTP_MAX_URI];
    if (!isNetworkAddress(port)) {
        PrinterAddress address = printSystem();
        address.resource = "/printers/" + port;
        if (httpAssembleURI(HTTP_URI_CODING_ALL, uri, sizeof uri, "ipp", nullptr, "localhost", address.port,
                            address.resource.c_str()) != HTTP_URI_STATUS_OK) {
            return {};
        }
        address.printer = uri;
        return address;
    }
    char scheme[HTTP_MAX_URI], user[HTTP_MAX_URI], host[HTTP_MAX_URI], resource[HTTP_MAX_URI];
    int number = 0;
    if (httpSeparateURI(HTTP_URI_CODING_ALL, port.c_str(), scheme, sizeof scheme, user, sizeof user, host,
                        sizeof host, &number, resource, sizeof resource) < HTTP_URI_STATUS_OK) {
        return {};
    }
    // Removes a user name and password from the address, so that the printer doesn't get them.
    if (httpAssembleURI(HTTP_URI_CODING_ALL, uri, sizeof uri, scheme, nullptr, host, number, resource) !=
        HTTP_URI_STATUS_OK) {
        return {};
    }
    const bool secure = port.starts_with("ipps:");
    return PrinterAddress{host, number, secure ? HTTP_ENCRYPTION_ALWAYS : HTTP_ENCRYPTION_IF_REQUESTED,
                          resource, uri};
}

PrinterMessage newRequest(ipp_op_t operation, const PrinterAddress& address) {
    PrinterMessage request(ippNewRequest(operation));
    if (!address.printer.empty()) {
        ippAddString(request.get(), IPP_TAG_OPERATION, IPP_TAG_URI, "printer-uri", nullptr,
                     address.printer.c_str());
    }
    ippAddString(request.get(), IPP_TAG_OPERATION, IPP_TAG_NAME, "requesting-user-name", nullptr, cupsUser());
    return request;
}

// Returns a length in twips; 0 if it is missing or impossible.
LONG lengthIn(ipp_t* collection, const char* name) {
    constexpr int longest = 1'000'000;
    const int length = ippGetInteger(ippFindAttribute(collection, name, IPP_TAG_INTEGER), 0);
    return length > 0 && length <= longest ? mulDiv(length, twipsPerInch, hundredthsPerInch) : 0;
}

void takePaper(ipp_t* paper, PrinterTraits& traits) {
    if (ipp_attribute_t* size = ippFindAttribute(paper, "media-size", IPP_TAG_BEGIN_COLLECTION)) {
        ipp_t* sides = ippGetCollection(size, 0);
        traits.paper = {lengthIn(sides, "x-dimension"), lengthIn(sides, "y-dimension")};
    }
    traits.border = {lengthIn(paper, "media-left-margin"), lengthIn(paper, "media-top-margin"),
                     lengthIn(paper, "media-right-margin"), lengthIn(paper, "media-bottom-margin")};
}

// Adds the sizes of papers by their names, such as "iso_a4_210x297mm".
void takePapers(ipp_attribute_t* names, PrinterTraits& traits) {
    const auto twips = [](int hundredths) { return mulDiv(hundredths, twipsPerInch, hundredthsPerInch); };
    for (int index = 0; const char* name = ippGetString(names, index, nullptr); ++index) {
        if (const pwg_media_t* paper = pwgMediaForPWG(name))
            traits.papers.push_back({twips(paper->width), twips(paper->length)});
    }
}

void takeTrays(ipp_attribute_t* names, PrinterTraits& traits) {
    for (int code = 1; code <= int{std::size(trays)}; ++code) {
        const auto& known = trays[code - 1];
        const auto* const own = std::ranges::find_if(
            known, [&](const char* name) { return name && ippContainsString(names, name); });
        if (own != std::end(known)) traits.trays.push_back({code, *own});
    }
}

std::vector<PrinterTraits> printersIn(ipp_t* answer) {
    std::vector<PrinterTraits> printers;
    bool inPrinter = false;
    for (ipp_attribute_t* attribute = ippFirstAttribute(answer); attribute;
         attribute = ippNextAttribute(answer)) {
        const char* name = ippGetName(attribute);
        // An attribute without a name separates two printers.
        const bool ofPrinter = name && ippGetGroupTag(attribute) == IPP_TAG_PRINTER;
        if (ofPrinter && !inPrinter) printers.emplace_back();
        inPrinter = ofPrinter;
        if (!inPrinter) continue;
        PrinterTraits& printer = printers.back();
        const std::string_view key = name;
        const ipp_tag_t type = ippGetValueTag(attribute);
        if (type == IPP_TAG_BEGIN_COLLECTION) {
            if (key == "media-col-default") takePaper(ippGetCollection(attribute, 0), printer);
        } else if (const char* text = ippGetString(attribute, 0, nullptr)) {
            if (key == "printer-name") printer.name = fromUtf8(text);
            if (key == "printer-make-and-model") printer.model = fromUtf8(text);
            if (key == "media-supported") takePapers(attribute, printer);
            if (key == "media-source-supported") takeTrays(attribute, printer);
        }
    }
    return printers;
}

std::vector<PrinterTraits> ask(const PrinterAddress& address, ipp_op_t question) {
    PrinterMessage request = newRequest(question, address);
    static constexpr const char* wanted[] = {"printer-name", "printer-make-and-model", "media-col-default",
                                             "media-supported", "media-source-supported"};
    ippAddStrings(request.get(), IPP_TAG_OPERATION, IPP_TAG_KEYWORD, "requested-attributes",
                  std::size(wanted), nullptr, wanted);
    constexpr PrinterPatience patience{.silence = std::chrono::seconds(2), .whole = std::chrono::seconds(3)};
    const PrinterMessage answer = exchange(address, std::move(request), patience);
    return answer ? printersIn(answer.get()) : std::vector<PrinterTraits>();
}

// Asks each printer only once a minute, because layout often creates contexts, and a printer that is off must
// not delay it each time. Threads that ask other printers needn't wait meanwhile.
std::vector<PrinterTraits> askOnceAMinute(const PrinterAddress& address, ipp_op_t question) {
    using Clock = std::chrono::steady_clock;
    using Printers = std::vector<PrinterTraits>;
    struct Answer {
        Clock::time_point time;
        std::shared_future<Printers> printers;
    };
    static std::mutex mutex;
    static std::map<std::string, Answer> answers;

    const std::string key = std::to_string(question) + ' ' + address.host + ' ' +
                            std::to_string(address.port) + ' ' + address.printer;
    std::promise<Printers> fresh;
    std::shared_future<Printers> known;
    {
        const std::lock_guard lock(mutex);
        Answer& newest = answers[key];
        if (newest.printers.valid() && Clock::now() - newest.time < std::chrono::minutes(1)) {
            known = newest.printers;
        } else {
            newest = {Clock::now(), fresh.get_future().share()};
        }
    }
    if (known.valid()) return known.get();
    Printers printers;
    try {
        printers = ask(address, question);
    } catch (const std::bad_alloc&) {
        // Returns no printers, as if there was no answer.
    }
    fresh.set_value(printers);
    return printers;
}

// Returns the title as one line of limited length, because printers refuse other names.
std::string jobName(TextView title) {
    constexpr std::size_t longest = 255;
    std::string name = toUtf8(title);
    if (name.size() > longest) {
        std::size_t end = longest;
        while (end > 0 && (name[end] & 0xC0) == 0x80) --end;
        name.resize(end);
    }
    for (char& c : name) {
        if (static_cast<unsigned char>(c) < ' ' || c == 0x7F) c = ' ';
    }
    return name;
}

void addOptions(ipp_t* request, const PrinterTraits& printer, SIZE paper, const DEVMODEW& settings) {
    const auto has = [&](DWORD field) { return (settings.dmFields & field) != 0; };
    const auto keyword = [&](const char* name, const char* value) {
        ippAddString(request, IPP_TAG_JOB, IPP_TAG_KEYWORD, name, nullptr, value);
    };
    const auto hundredths = [](LONG twips) { return mulDiv(twips, hundredthsPerInch, twipsPerInch); };
    const pwg_media_t* media = pwgMediaForSize(hundredths(paper.cx), hundredths(paper.cy));
    const int source = has(pageField::defaultSource) ? settings.dmDefaultSource : 0;
    const auto tray = std::ranges::find(printer.trays, source, &PrinterTray::code);
    if (media && tray != printer.trays.end()) {
        // Only this form of requesting paper can name a tray.
        using Collection = std::unique_ptr<ipp_t, decltype(&ippDelete)>;
        const Collection size(ippNew(), ippDelete);
        ippAddInteger(size.get(), IPP_TAG_ZERO, IPP_TAG_INTEGER, "x-dimension", media->width);
        ippAddInteger(size.get(), IPP_TAG_ZERO, IPP_TAG_INTEGER, "y-dimension", media->length);
        const Collection wanted(ippNew(), ippDelete);
        ippAddCollection(wanted.get(), IPP_TAG_ZERO, "media-size", size.get());
        ippAddString(wanted.get(), IPP_TAG_ZERO, IPP_TAG_KEYWORD, "media-source", nullptr,
                     tray->name.c_str());
        ippAddCollection(request, IPP_TAG_JOB, "media-col", wanted.get());
    } else if (media) {
        keyword("media", media->pwg);
    }
    if (has(pageField::copies) && settings.dmCopies > 1) {
        ippAddInteger(request, IPP_TAG_JOB, IPP_TAG_INTEGER, "copies", settings.dmCopies);
        if (has(pageField::collate)) {
            keyword("multiple-document-handling", settings.dmCollate
                                                      ? "separate-documents-collated-copies"
                                                      : "separate-documents-uncollated-copies");
        }
    }
    static constexpr const char* sides[] = {"one-sided", "two-sided-long-edge", "two-sided-short-edge"};
    if (has(pageField::duplex) && settings.dmDuplex >= 1 && settings.dmDuplex <= int{std::size(sides)}) {
        keyword("sides", sides[settings.dmDuplex - 1]);
    }
    static constexpr const char* colours[] = {"monochrome", "color"};
    if (has(pageField::colour) && settings.dmColor >= 1 && settings.dmColor <= int{std::size(colours)}) {
        keyword("print-color-mode", colours[settings.dmColor - 1]);
    }
    // `dmPrintQuality` is a quality from -1 (draft) to -4 (best), or a positive number of dots per inch,
    // which is ignored here.
    static constexpr ipp_quality_t qualities[] = {IPP_QUALITY_DRAFT, IPP_QUALITY_DRAFT, IPP_QUALITY_NORMAL,
                                                  IPP_QUALITY_HIGH};
    if (has(pageField::printQuality) && settings.dmPrintQuality < 0 &&
        -settings.dmPrintQuality <= int{std::size(qualities)}) {
        ippAddInteger(request, IPP_TAG_JOB, IPP_TAG_ENUM, "print-quality",
                      qualities[-settings.dmPrintQuality - 1]);
    }
}

std::vector<PrinterTraits> queues() {
    return askOnceAMinute(printSystem(), IPP_OP_CUPS_GET_PRINTERS);
}

PrinterTraits firstOf(const std::vector<PrinterTraits>& answer) {
    return answer.empty() ? PrinterTraits() : answer.front();
}

PrinterTraits traitsAt(TextView port) {
    const std::string native = toUtf8(port);
    const std::optional<PrinterAddress> address = addressOf(native);
    return address ? firstOf(askOnceAMinute(*address, IPP_OP_GET_PRINTER_ATTRIBUTES)) : PrinterTraits();
}

PrinterTraits defaultQueue() {
    return firstOf(askOnceAMinute(printSystem(), IPP_OP_CUPS_GET_DEFAULT));
}

bool send(TextView port, TextView title, SIZE paper, const DEVMODEW& settings, int document) {
    const std::optional<PrinterAddress> address = addressOf(toUtf8(port));
    if (!address) return false;
    PrinterMessage request = newRequest(IPP_OP_PRINT_JOB, *address);
    ippAddString(request.get(), IPP_TAG_OPERATION, IPP_TAG_NAME, "job-name", nullptr, jobName(title).c_str());
    ippAddString(request.get(), IPP_TAG_OPERATION, IPP_TAG_MIMETYPE, "document-format", nullptr,
                 "application/pdf");
    addOptions(request.get(), traitsAt(port), paper, settings);
    struct stat file;
    if (::fstat(document, &file) != 0) return false;
    // Allows for printers that accept a long document no faster than they print it.
    constexpr std::chrono::minutes silence{2};
    constexpr int slowest = 500;  // bytes a second
    const PrinterPatience patience{.silence = silence,
                                   .whole = silence + std::chrono::seconds(file.st_size / slowest)};
    const PrinterMessage answer = exchange(*address, std::move(request), patience, document);
    if (!answer) return false;
    const int state = ippGetInteger(ippFindAttribute(answer.get(), "job-state", IPP_TAG_ENUM), 0);
    return state != IPP_JSTATE_CANCELED && state != IPP_JSTATE_ABORTED;
}

}  // namespace

}  // namespace varnock

extern "C" __attribute__((visibility("default"))) const varnock::PrintSystem* varnockPrintSystem() {
    static constexpr varnock::PrintSystem system{varnock::queues, varnock::traitsAt, varnock::defaultQueue,
                                                 varnock::send};
    return &system;
}
