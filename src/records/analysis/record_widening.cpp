/*
 * Copies the values of records and constants from an old layout, with one-byte texts, into buffers
 * that use the current one. Both conversions go through `widenValues`, which takes each old slot,
 * finds the slot of the same field in the new layout and hands the bytes, or the widened text, to
 * a callback that stores them. A value without a matching slot is dropped, and one that the image
 * lacks is never stored.
 */
#include "records/analysis/record_widening.h"

#include <algorithm>

#include "platform/text/code_page.h"
#include "rows/buffers/constant_record.h"
#include "rows/buffers/record_value_buffer.h"

namespace varnock {

namespace {

// Passes each value of the old image to `store`, with its slot in the new layout.
template <class Store>
void widenValues(std::span<const FieldSlot> slots, std::span<const BYTE> image, const RecordLayout& layout,
                 Store&& store) {
    for (const FieldSlot& old : slots) {
        const FieldSlot* slot = old.field ? layout.find(*old.field.get()) : nullptr;
        if (slot && slot->fromDatabase) slot = slot->fromDatabase;
        // The bytes are passed on unconverted except for strings, so area and type have to agree.
        if (!slot || slot->area != old.area || slot->type != old.type || isMemoOrBlobType(old.type)) continue;
        // The presence byte must lie inside the image before it is read. The sum has 64 bits, so
        // that a large offset can't wrap around and pass the test.
        const bool isThere = old.presenceBit / 8u < image.size() &&
                             isValuePresent(image.data(), old.presenceBit) &&
                             std::uint64_t{old.offset} + storedLength(old.type) <= image.size();
        if (!isThere) continue;
        const std::span<const BYTE> bytes =
            image.subspan(old.offset, std::min<std::size_t>(old.length, image.size() - old.offset));
        if (old.type != ValueType::string) {
            store(*slot, bytes.data());
            continue;
        }
        // Without a zero byte the whole span is text. A span of `A`, `B`, 0, `x`, `y` gives length
        // 2.
        const auto length = static_cast<std::size_t>(std::ranges::find(bytes, BYTE{0}) - bytes.begin());
        store(*slot, toWideString({reinterpret_cast<const char*>(bytes.data()), length}).c_str());
    }
}

}  // namespace

void ReportRecordLayout::convertRecord(std::span<const BYTE> database, std::span<const BYTE> formulas,
                                       DSRecordValueBuffer& record) const {
    record.beginRecord();
    const auto store = [&](const ValueSlot& slot, const void* value) { record.storeValue(slot, value); };
    if (database.size() >= narrow_->databaseLength()) {
        widenValues(narrow_->slots(RecordArea::database), database, record.layout(), store);
        record.setSequenceNumber(getSequenceNumber(database.data(), narrow_->databaseLength()));
    }
    // Tests for an empty image separately, because it would pass the size test if the old formula
    // length is 0.
    if (formulas.empty() || formulas.size() < narrow_->formulaLength()) return;
    widenValues(narrow_->slots(RecordArea::formula), formulas, record.layout(), store);
    const auto oldOrdinals = narrow_->groupOrdinals();
    const auto ordinals = record.layout().groupOrdinals();
    for (std::size_t index = 0; index < std::min(oldOrdinals.size(), ordinals.size()); ++index) {
        store(ordinals[index], oldOrdinals[index].find(formulas.data()));
    }
}

void ReportRecordLayout::convertConstants(RecordArea area, std::span<const BYTE> image,
                                          const RecordLayout& layout,
                                          DSConstantRecordBuffer& constants) const {
    constants.reset(area);
    widenValues(narrow_->slots(area), image, layout,
                [&](const FieldSlot& slot, const void* value) { constants.storeValue(slot, value); });
}

}  // namespace varnock
