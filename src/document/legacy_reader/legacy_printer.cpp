#include "document/legacy_reader/legacy_printer.h"

#include <algorithm>

#include "document/legacy_reader/legacy_chunks.h"
#include "foundation/printing/printer.h"
#include "platform/text/code_page.h"

namespace varnock::legacy {

namespace {

// Converts a device name to UTF-16. A name that fills the whole field has no closing zero.
void widenDeviceName(std::span<const BYTE> narrow, char16_t (&name)[DEVMODEW::nameSize]) {
    const CString wide = toWideString(std::string(narrow.begin(), std::ranges::find(narrow, 0)));
    wide.view().copy(name, DEVMODEW::nameSize - 1);
}

// Converts device settings, which have the current members, but narrow names. Omits members that the record
// is too short for.
std::optional<DEVMODEW> widenDeviceSettings(const Record& record) {
    if (record.size() == 0) return {};
    DEVMODEW settings;
    widenDeviceName(record.span(0, std::min(record.size(), DEVMODEW::nameSize)), settings.dmDeviceName);
    settings.dmSpecVersion = record.wordOr(32, 0);
    settings.dmDriverVersion = record.wordOr(34, 0);
    const DWORD mask = record.dwordOr(40, 0);
    const auto takes = [&](DWORD bit, std::size_t offset, std::size_t size) {
        const bool isThere = (mask & bit) && record.holds(offset, size);
        if (isThere) settings.dmFields |= bit;
        return isThere;
    };
    const auto takeAll = [&]<class Member>(std::size_t offset,
                                           std::initializer_list<std::pair<DWORD, Member*>> members) {
        for (const auto& [bit, member] : members) {
            if (takes(bit, offset, sizeof(Member)))
                *member =
                    static_cast<Member>(sizeof(Member) == 2 ? record.word(offset) : record.dword(offset));
            offset += sizeof(Member);
        }
    };
    takeAll.operator()<std::int16_t>(44, {{pageField::orientation, &settings.dmOrientation},
                                          {pageField::paperSize, &settings.dmPaperSize},
                                          {pageField::paperLength, &settings.dmPaperLength},
                                          {pageField::paperWidth, &settings.dmPaperWidth},
                                          {pageField::scale, &settings.dmScale},
                                          {pageField::copies, &settings.dmCopies},
                                          {pageField::defaultSource, &settings.dmDefaultSource},
                                          {pageField::printQuality, &settings.dmPrintQuality},
                                          {pageField::colour, &settings.dmColor},
                                          {pageField::duplex, &settings.dmDuplex},
                                          {pageField::yResolution, &settings.dmYResolution},
                                          {pageField::trueTypeOption, &settings.dmTTOption},
                                          {pageField::collate, &settings.dmCollate}});
    if (takes(pageField::formName, 70, DEVMODEW::nameSize))
        widenDeviceName(record.span(70, DEVMODEW::nameSize), settings.dmFormName);
    takeAll.operator()<DWORD>(124, {{pageField::colourMethod, &settings.dmICMMethod},
                                    {pageField::colourIntent, &settings.dmICMIntent},
                                    {pageField::mediaType, &settings.dmMediaType},
                                    {pageField::ditherType, &settings.dmDitherType}});
    return settings;
}

}  // namespace

std::unique_ptr<Printer> readPrinter(RecordSource& records) {
    require(!records.isAtEnd());
    const std::optional<Record> names = records.readIfNext(RecordTag::printerNames);
    if (!names && !records.isNext(RecordTag::printerSettings)) return createDefaultPrinter();

    const std::optional<DEVMODEW> widened = widenDeviceSettings(records.read(RecordTag::printerSettings));
    const DEVMODEW* settings = widened ? &*widened : nullptr;
    if (!names) return createPrinterFromSettings(settings);
    const auto name = [&](std::size_t offset) { return names->text(names->word(offset)); };
    return createPrinter(name(0), name(2), name(4), settings, false);
}

}  // namespace varnock::legacy
