/*
 * Reads and writes the style of a map as two consecutive records: one with the common settings,
 * and one with the settings of a single kind of theme, whose tag depends on that kind. Saving and
 * loading run through the same `fields` methods, so the order of the calls in them is the file
 * format in both directions. The first record has to come first, because it contains the kind that
 * selects the second.
 */
#include "charts/maps/map_style.h"

#include "charts/maps/map_object.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDMapStyle, CZObject)

namespace {

constexpr RecordKind mapStyleRecord{.tag = 283, .width = LengthWidth::four, .stopTag = RDMapObject::endTag};
// The record tag of the first MapThemeKind. The other kinds have the tags that follow.
constexpr WORD firstMapThemeTag = 298;

}  // namespace

// Any value other than `small` and `large` counts as `medium`, also an unknown one from a file.
double sizeFactorOf(MapChartSize size) {
    return size == MapChartSize::small ? 0.5 : size == MapChartSize::large ? 2 : 1;
}

void MapSymbolStyle::fields(RecordFields& record) {
    record.int32(symbolKind);
    record.string(symbolName);
    record.int16(firstSymbolFlag);
    record.int32(symbolSize);
    record.int16(secondSymbolFlag);
    record.int16(symbolCharacter);

    record.string(symbolFont.name);
    // The 64-bit size is stored as two 32-bit halves, the low one first: 180000 becomes 180000 and
    // 0. The low half is unsigned, so its top bit doesn't spill into the high half when they are
    // joined after loading.
    auto low = static_cast<DWORD>(symbolFont.size);
    auto high = static_cast<LONG>(symbolFont.size >> 32);
    record.int32(low);
    record.int32(high);
    if (record.loading()) symbolFont.size = std::int64_t{high} << 32 | low;
    record.int16(symbolFont.bold);
    record.int16(symbolFont.italic);
    record.int16(symbolFont.underline);
    record.int16(symbolFont.strikethrough);
    record.int16(symbolFont.weight);
    record.int16(symbolFont.characterSet);

    record.int32(firstSymbolColor);
    record.int32(secondSymbolColor);
    record.int16(thirdSymbolFlag);
    record.int16(fourthSymbolFlag);
    record.int16(symbolNumber);
    record.int16(fifthSymbolFlag);
}

// Has no case for an unknown kind, so `fields` rejects those before it opens the record.
void RDMapStyle::themeFields(RecordFields& record) {
    switch (themeKind) {
        case MapThemeKind::ranges:
            record.int16(distributionCode);
            record.int16(rangeCount);
            record.int16(rangeFlag);
            record.int32(startColor);
            return record.int32(endColor);
        case MapThemeKind::dots:
            return record.int16(dotFlag);
        case MapThemeKind::symbols:
            return symbolStyle.fields(record);
        case MapThemeKind::pies:
            record.int16(pieSize);
            return record.int16(pieFlag);
        case MapThemeKind::bars:
            return record.int16(barSize);
    }
}

void RDMapStyle::fields(RecordFields& record) {
    record.record(mapStyleRecord, [this](RecordFields& inner) {
        inner.int16(themeKind);
        inner.string(mapTitle);
        inner.int16(legendLayout);
        inner.int16(showLegend);
        inner.string(legendTitle);
        inner.string(legendSubtitle);
        inner.packed15(styleOption);
        inner.whileBytesRemain();
        inner.int16(customLegendTitles);
    });
    // Computed only now, because loading has just replaced the kind: for pies it is 298 + 3 = 301.
    const auto tag = static_cast<WORD>(firstMapThemeTag + static_cast<WORD>(themeKind));
    // When saving, `next` stays equal to `tag` and the comparison below passes. When loading, it
    // gets the tag that really follows, and a record for another kind fails with notSupported
    // instead of being read with the wrong fields.
    WORD next = tag;
    if (record.loading() && !record.error()) record.fail(record.stream().peekNextTag(next));
    if (record.error()) return;
    if (themeKind > MapThemeKind::bars || next != tag) return record.fail(setError(errors::notSupported));
    record.record({.tag = tag, .width = LengthWidth::four},
                  [this](RecordFields& inner) { themeFields(inner); });
}

ErrorNumber RDMapStyle::save(TslvStream& stream) const {
    // `fields` isn't const because loading shares it. Its own assignment, that of the font size,
    // is made only when loading.
    return saveFields(stream,
                      [this](RecordFields& record) { const_cast<RDMapStyle*>(this)->fields(record); });
}

ErrorNumber RDMapStyle::load(TslvStream& stream) {
    return loadFields(stream, [this](RecordFields& record) { fields(record); });
}

}  // namespace varnock
