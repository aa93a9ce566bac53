#include "rows/layout/record_layout.h"

#include <algorithm>
#include <bit>
#include <tuple>

#include "fields/definitions/field_definition.h"

namespace varnock {

namespace {

// An upper limit, because 65,535 slots of the greatest length need less.
constexpr DWORD maxImageLength = 0x10000 * (maxSlotLength + 2);

bool liesInImage(std::vector<ValueSlot> slots, DWORD length) {
    std::ranges::sort(slots, {}, &ValueSlot::presenceBit);
    if (std::ranges::adjacent_find(slots, {}, &ValueSlot::presenceBit) != slots.end()) return false;
    std::uint64_t end = slots.empty() ? 0 : slots.back().presenceBit / 8 + 1;
    std::ranges::sort(slots, {}, &ValueSlot::offset);
    for (const ValueSlot& slot : slots) {
        if (slot.offset < end) return false;
        end = std::uint64_t{slot.offset} + slot.length;
    }
    return end <= length && length <= maxImageLength;
}

}  // namespace

const void* RecordImages::readAside(const ValueSlot& slot, const BYTE* image, TextBuffer& buffer) const {
    if (slot.holdsLongText(image)) return longTexts ? longTexts->findLongText(slot) : u"";
    if (!isValuePresent(image, slot.presenceBit)) return slot.nullValue;
    const DWORD units = std::min(slot.length, maxSlotLength) / 2;
    std::memcpy(buffer, image + slot.offset, units * sizeof(char16_t));
    buffer[units] = 0;
    return buffer;
}

FieldSlot::FieldSlot(RDFieldDefinition& placed, RecordArea where, NullConversion nulls)
    : field(&placed, FieldClaim::observe), valueLength(placed.valueLength()) {
    type = placed.recordValueType();
    area = where;
    length = slotLengthOf(type, valueLength);
    nullValue = area == RecordArea::printTime ? nulls.otherReplacement(type)
                                              : nulls.replacementInRecord(placed.getKind(), type);
}

RecordLayout::RecordLayout(Contents contents) : contents_(std::move(contents)) {
    for (const FieldSlot& slot : std::exchange(contents_.slots, {})) {
        slots_[static_cast<std::size_t>(slot.area)].push_back(slot);
    }
    for (std::size_t area = 0; area < areaCount; ++area) {
        WORD printIndex = 0;
        for (FieldSlot& slot : slots_[area]) {
            slot.index = FieldSlot::noIndex;
            slot.fromDatabase = nullptr;
            if (slot.area == RecordArea::printTime) {
                slot.index = printIndex++;
            } else if (slot.isMemoOrBlob()) {
                slot.index = static_cast<WORD>(memoSlots_.size());
                memoSlots_.push_back(&slot);
            } else if (slot.isInImage() && slot.type == ValueType::string) {
                textSlots_[area].push_back(slot);
            }
        }
    }
    for (auto& texts : textSlots_) std::ranges::stable_sort(texts, {}, &ValueSlot::offset);
    buildIndex();
}

void RecordLayout::buildIndex() {
    std::size_t count = 0;
    for (const auto& area : slots_) count += area.size();
    index_.assign(std::bit_ceil(4 * count + 1), nullptr);
    // Adds the print-time values last, so that `find` returns the print-time slot of a summary that the
    // database also computes.
    for (auto& area : slots_) {
        for (FieldSlot& slot : area) {
            if (!slot.field) continue;
            std::size_t at = hashOf(slot.field.get()) & (index_.size() - 1);
            while (index_[at] && index_[at]->field.get() != slot.field.get())
                at = (at + 1) & (index_.size() - 1);
            if (slot.area == RecordArea::printTime) slot.fromDatabase = index_[at];
            index_[at] = &slot;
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
            slots.assign(contents.slots.emplace_back(*field, area, nulls));
        return fields.empty() ? 0 : slots.length();
    };
    contents.databaseLength = layOut(databaseFields, RecordArea::database) + sequenceNumberLength;
    contents.formulaLength = layOut(formulas, RecordArea::formula);
    return new RecordLayout(std::move(contents));
}

WORD RecordLayout::levelStart(WORD level) const noexcept {
    if (level < contents_.levelStarts.size()) return contents_.levelStarts[level];
    return static_cast<WORD>(slots(RecordArea::printTime).size());
}

bool RecordLayout::hasSameSlots(RecordArea area, const RecordLayout& other) const {
    return std::ranges::equal(slots(area), other.slots(area), [](const auto& a, const auto& b) {
        return static_cast<const ValueSlot&>(a) == b && a.field.get() == b.field.get() &&
               a.valueLength == b.valueLength;
    });
}

bool RecordLayout::hasSameColumns(const RecordLayout& other) const {
    return databaseLength() == other.databaseLength() && hasSameSlots(RecordArea::database, other) &&
           hasSameSlots(RecordArea::constantDatabase, other);
}

bool RecordLayout::hasAllColumnsOf(const RecordLayout& other) const {
    return hasSameSlots(RecordArea::constantDatabase, other) &&
           std::ranges::all_of(other.slots(RecordArea::database), [this](const FieldSlot& slot) {
               const FieldSlot* own = slot.field ? find(*slot.field.get()) : nullptr;
               return own && own->area == slot.area && own->type == slot.type &&
                      own->valueLength == slot.valueLength;
           });
}

bool RecordLayout::isEqual(const RecordLayout& other) const {
    const auto summary = [](const Contents& of) {
        return std::tie(of.groupOrdinals, of.databaseLength, of.formulaLength, of.onDemandFormulaCount,
                        of.printFormulaCount, of.levelStarts, of.nulls);
    };
    if (summary(contents_) != summary(other.contents_)) return false;
    for (std::size_t area = 0; area < areaCount; ++area) {
        if (!hasSameSlots(static_cast<RecordArea>(area), other)) return false;
    }
    return true;
}

bool RecordLayout::isSound() const {
    const auto database = slots(RecordArea::database);
    const auto formulas = slots(RecordArea::formula);
    std::vector<ValueSlot> computed(formulas.begin(), formulas.end());
    computed.insert(computed.end(), contents_.groupOrdinals.begin(), contents_.groupOrdinals.end());
    return databaseLength() >= sequenceNumberLength &&
           liesInImage({database.begin(), database.end()}, databaseLength() - sequenceNumberLength) &&
           liesInImage(std::move(computed), formulaLength()) &&
           slots(RecordArea::printTime).size() < FieldSlot::noIndex;
}

void RecordLayout::endTexts(RecordArea area, BYTE* image) const noexcept {
    for (const ValueSlot& text : textSlots(area)) {
        std::memset(image + text.offset + (text.length & ~1u) - sizeof(char16_t), 0, sizeof(char16_t));
    }
}

}  // namespace varnock
