#include "rows/layout/record_layout.h"

#include <algorithm>
#include <bit>
#include <tuple>

#include "fields/definitions/field_definition.h"

namespace varnock {

namespace {

// An upper limit, because 65,535 slots of the greatest length need less.
constexpr DWORD maxImageLength = 0x10000 * (maxSlotLength + 2);

bool liesInImage(std::vector<ValuePlace> places, DWORD length) {
    std::ranges::sort(places, {}, &ValuePlace::presenceBit);
    if (std::ranges::adjacent_find(places, {}, &ValuePlace::presenceBit) != places.end()) return false;
    std::uint64_t end = places.empty() ? 0 : places.back().presenceBit / 8 + 1;
    std::ranges::sort(places, {}, &ValuePlace::offset);
    for (const ValuePlace& place : places) {
        if (place.offset < end) return false;
        end = std::uint64_t{place.offset} + place.length;
    }
    return end <= length && length <= maxImageLength;
}

}  // namespace

const void* RecordImages::readAside(const ValuePlace& place, const BYTE* image, TextRoom& room) const {
    if (place.holdsLongText(image)) return longTexts ? longTexts->findLongText(place) : u"";
    if (!isValuePresent(image, place.presenceBit)) return place.nullValue;
    const DWORD units = std::min(place.length, maxSlotLength) / 2;
    std::memcpy(room, image + place.offset, units * sizeof(char16_t));
    room[units] = 0;
    return room;
}

FieldPlace::FieldPlace(RDFieldDefinition& placed, RecordArea where, NullConversion nulls)
    : field(&placed, FieldClaim::observe), valueLength(placed.valueLength()) {
    type = placed.recordValueType();
    area = where;
    length = slotLengthOf(type, valueLength);
    nullValue = area == RecordArea::printTime ? nulls.otherReplacement(type)
                                              : nulls.replacementInRecord(placed.getKind(), type);
}

RecordLayout::RecordLayout(Contents contents) : contents_(std::move(contents)) {
    for (const FieldPlace& place : std::exchange(contents_.places, {})) {
        places_[static_cast<std::size_t>(place.area)].push_back(place);
    }
    for (std::size_t area = 0; area < areaCount; ++area) {
        WORD printSlot = 0;
        for (FieldPlace& place : places_[area]) {
            place.slot = FieldPlace::noSlot;
            place.fromDatabase = nullptr;
            if (place.area == RecordArea::printTime) {
                place.slot = printSlot++;
            } else if (place.isMemoOrBlob()) {
                place.slot = static_cast<WORD>(memoPlaces_.size());
                memoPlaces_.push_back(&place);
            } else if (place.isInImage() && place.type == ValueType::string) {
                textPlaces_[area].push_back(place);
            }
        }
    }
    for (auto& texts : textPlaces_) std::ranges::stable_sort(texts, {}, &ValuePlace::offset);
    buildIndex();
}

void RecordLayout::buildIndex() {
    std::size_t count = 0;
    for (const auto& area : places_) count += area.size();
    index_.assign(std::bit_ceil(4 * count + 1), nullptr);
    // Adds the print-time values last, so that `find` returns the print-time place of a summary that the
    // database also computes.
    for (auto& area : places_) {
        for (FieldPlace& place : area) {
            if (!place.field) continue;
            std::size_t at = hashOf(place.field.get()) & (index_.size() - 1);
            while (index_[at] && index_[at]->field.get() != place.field.get())
                at = (at + 1) & (index_.size() - 1);
            if (place.area == RecordArea::printTime) place.fromDatabase = index_[at];
            index_[at] = &place;
        }
    }
}

RecordLayoutPtr RecordLayout::forFields(std::span<RDFieldDefinition* const> databaseFields,
                                        std::span<RDFieldDefinition* const> formulas, NullConversion nulls) {
    Contents contents;
    contents.nulls = nulls;
    const auto layOut = [&](std::span<RDFieldDefinition* const> fields, RecordArea area) {
        ImageSlots slots(fields.size());
        for (RDFieldDefinition* field : fields)
            slots.assign(contents.places.emplace_back(*field, area, nulls));
        return fields.empty() ? 0 : slots.length();
    };
    contents.databaseLength = layOut(databaseFields, RecordArea::database) + sequenceNumberLength;
    contents.formulaLength = layOut(formulas, RecordArea::formula);
    return new RecordLayout(std::move(contents));
}

WORD RecordLayout::levelStart(WORD level) const noexcept {
    if (level < contents_.levelStarts.size()) return contents_.levelStarts[level];
    return static_cast<WORD>(places(RecordArea::printTime).size());
}

bool RecordLayout::hasSamePlaces(RecordArea area, const RecordLayout& other) const {
    return std::ranges::equal(places(area), other.places(area), [](const auto& a, const auto& b) {
        return static_cast<const ValuePlace&>(a) == b && a.field.get() == b.field.get() &&
               a.valueLength == b.valueLength;
    });
}

bool RecordLayout::hasSameColumns(const RecordLayout& other) const {
    return databaseLength() == other.databaseLength() && hasSamePlaces(RecordArea::database, other) &&
           hasSamePlaces(RecordArea::constantDatabase, other);
}

bool RecordLayout::hasAllColumnsOf(const RecordLayout& other) const {
    return hasSamePlaces(RecordArea::constantDatabase, other) &&
           std::ranges::all_of(other.places(RecordArea::database), [this](const FieldPlace& place) {
               const FieldPlace* own = place.field ? find(*place.field.get()) : nullptr;
               return own && own->area == place.area && own->type == place.type &&
                      own->valueLength == place.valueLength;
           });
}

bool RecordLayout::isEqual(const RecordLayout& other) const {
    const auto summary = [](const Contents& of) {
        return std::tie(of.groupOrdinals, of.databaseLength, of.formulaLength, of.onDemandFormulaCount,
                        of.printFormulaCount, of.levelStarts, of.nulls);
    };
    if (summary(contents_) != summary(other.contents_)) return false;
    for (std::size_t area = 0; area < areaCount; ++area) {
        if (!hasSamePlaces(static_cast<RecordArea>(area), other)) return false;
    }
    return true;
}

bool RecordLayout::isSound() const {
    const auto database = places(RecordArea::database);
    const auto formulas = places(RecordArea::formula);
    std::vector<ValuePlace> computed(formulas.begin(), formulas.end());
    computed.insert(computed.end(), contents_.groupOrdinals.begin(), contents_.groupOrdinals.end());
    return databaseLength() >= sequenceNumberLength &&
           liesInImage({database.begin(), database.end()}, databaseLength() - sequenceNumberLength) &&
           liesInImage(std::move(computed), formulaLength()) &&
           places(RecordArea::printTime).size() < FieldPlace::noSlot;
}

void RecordLayout::endTexts(RecordArea area, BYTE* image) const noexcept {
    for (const ValuePlace& text : textPlaces(area)) {
        std::memset(image + text.offset + (text.length & ~1u) - sizeof(char16_t), 0, sizeof(char16_t));
    }
}

}  // namespace varnock
