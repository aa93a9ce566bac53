/*
 * Converts page settings between DEVMODEW structures and stored records. `moveSettings` both saves
 * and loads, so the two directions share one order: first a mask of the present fields, then the
 * values whose bits are set. The tables that drive it also drive `presentSettings`, which copies
 * the usable fields of a structure into a fresh one.
 */
#include "foundation/printing/page_settings.h"

#include <algorithm>

namespace varnock {

namespace {

constexpr RecordKind settingsRecord{.tag = 7, .version = 0x0700, .width = LengthWidth::two};

// Links the bit of a setting in `dmFields` to the 16-bit member with its value.
struct Setting {
    DWORD field;
    std::int16_t DEVMODEW::*value;
};
// In the order in which they are stored.
constexpr Setting storedSettings[] = {
    {pageField::orientation, &DEVMODEW::dmOrientation},
    {pageField::paperSize, &DEVMODEW::dmPaperSize},
    {pageField::paperLength, &DEVMODEW::dmPaperLength},
    {pageField::paperWidth, &DEVMODEW::dmPaperWidth},
    {pageField::scale, &DEVMODEW::dmScale},
    {pageField::copies, &DEVMODEW::dmCopies},
    {pageField::defaultSource, &DEVMODEW::dmDefaultSource},
    {pageField::printQuality, &DEVMODEW::dmPrintQuality},
    {pageField::colour, &DEVMODEW::dmColor},
    {pageField::duplex, &DEVMODEW::dmDuplex},
    {pageField::yResolution, &DEVMODEW::dmYResolution},
    {pageField::trueTypeOption, &DEVMODEW::dmTTOption},
    {pageField::collate, &DEVMODEW::dmCollate},
};
// The bits of all settings that are stored. The form name is added separately, because it is text
// and has no place in the table.
constexpr DWORD storedFields = [] {
    DWORD fields = pageField::formName;
    for (const Setting& setting : storedSettings) fields |= setting.field;
    return fields;
}();

// These members have 32 bits and so need their own table. `presentSettings` copies them, but they
// aren't saved.
struct DriverSetting {
    DWORD field;
    DWORD DEVMODEW::*value;
};
constexpr DriverSetting driverSettings[] = {
    {pageField::colourMethod, &DEVMODEW::dmICMMethod},
    {pageField::colourIntent, &DEVMODEW::dmICMIntent},
    {pageField::mediaType, &DEVMODEW::dmMediaType},
    {pageField::ditherType, &DEVMODEW::dmDitherType},
};

// Driver settings that newer programs store after the others. They are skipped.
constexpr DWORD driverFields[] = {0x08000000,
                                  0x10000000,
                                  pageField::colourMethod,
                                  pageField::colourIntent,
                                  pageField::mediaType,
                                  pageField::ditherType,
                                  0x20000000,
                                  0x40000000};

// Cuts the name to leave room for the final null, and fills the rest of the array with nulls so
// that no old characters remain.
void setFormName(DEVMODEW& settings, TextView name) {
    name = name.substr(0, DEVMODEW::nameSize - 1);
    std::fill(std::copy(name.begin(), name.end(), settings.dmFormName), std::end(settings.dmFormName), u'\0');
}

// The search stops at the end of the array, because a full one may have no final null.
TextView formName(const DEVMODEW& settings) {
    const char16_t* end = std::find(std::begin(settings.dmFormName), std::end(settings.dmFormName), u'\0');
    return {settings.dmFormName, static_cast<std::size_t>(end - settings.dmFormName)};
}

void moveSettings(RecordFields& record, DEVMODEW& settings) {
    // When saving, this drops the bits of settings that aren't stored. When loading, the next line
    // replaces the mask with the stored one. A mask for orientation and copies, for example, is
    // followed by two 16-bit values in the order of the table.
    DWORD mask = settings.dmFields & storedFields;
    record.int32(mask);
    for (const Setting& setting : storedSettings) {
        if (mask & setting.field) record.int16(settings.*setting.value);
    }
    if (mask & pageField::formName) {
        CString name = formName(settings);
        record.string(name);
        if (record.loading()) setFormName(settings, name);
    }
    if (!record.loading()) return;
    for (const DWORD field : driverFields) {
        if (mask & field) record.spare32();
    }
    // Clears the bits of the skipped settings, because their values weren't kept.
    settings.dmFields = mask & storedFields;
}

}  // namespace

DEVMODEW presentSettings(const DEVMODEW& settings) {
    DEVMODEW result;
    // Whether the settings have the field. Checks their size, because those of older programs lack the last
    // fields.
    const auto holds = [&](DWORD field, const auto& value) {
        // Counts the bytes from the start of the structure to the end of the member. A 4-byte
        // member at offset 100, for example, is present only if its bit is set and `dmSize` is at
        // least 104.
        const auto end = reinterpret_cast<const BYTE*>(&value + 1) - reinterpret_cast<const BYTE*>(&settings);
        return settings.dmFields & field && end <= settings.dmSize;
    };
    // `value` is a pointer to a member of either width, so both tables can use this.
    const auto copy = [&](DWORD field, auto value) {
        if (!holds(field, settings.*value)) return;
        result.*value = settings.*value;
        result.dmFields |= field;
    };
    for (const Setting& setting : storedSettings) copy(setting.field, setting.value);
    for (const DriverSetting& setting : driverSettings) copy(setting.field, setting.value);
    // The array is passed by reference and keeps its length, so this checks that the whole name
    // lies within `dmSize`.
    if (holds(pageField::formName, settings.dmFormName)) {
        setFormName(result, formName(settings));
        result.dmFields |= pageField::formName;
    }
    return result;
}

ErrorNumber savePageSettings(TslvStream& stream, const DEVMODEW& settings) {
    // The cast is needed because `moveSettings` serves both directions. When saving, it assigns
    // nothing to the settings itself.
    return saveRecord(stream, settingsRecord,
                      [&](RecordFields& record) { moveSettings(record, const_cast<DEVMODEW&>(settings)); });
}

ErrorNumber loadPageSettings(TslvStream& stream, DEVMODEW& settings) {
    // The record has no values for absent settings, so they must start with their defaults.
    settings = {};
    return loadRecord(stream, settingsRecord, [&](RecordFields& record) { moveSettings(record, settings); });
}

void PageMargins::merge(const PageMargins& other) {
    for (LONG PageMargins::*side :
         {&PageMargins::left, &PageMargins::top, &PageMargins::right, &PageMargins::bottom}) {
        if (other.*side != notSet) this->*side = other.*side;
    }
}

// Unset margins are stored too, as `notSet`, so no mask is needed. The order of the sides is part
// of the format.
void PageMargins::fields(RecordFields& record) {
    for (LONG* side : {&left, &top, &right, &bottom}) record.int32(*side);
}

}  // namespace varnock
