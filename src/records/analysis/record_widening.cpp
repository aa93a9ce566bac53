#include "records/analysis/record_widening.h"

#include <algorithm>

#include "platform/text/code_page.h"
#include "rows/buffers/constant_record.h"
#include "rows/buffers/record_value_buffer.h"

namespace varnock {

namespace {

// Passes each value of the old image to `store`, with its place in the new layout.
template <class Store>
void widenValues(std::span<const FieldPlace> places, std::span<const BYTE> image, const RecordLayout& layout,
                 Store&& store) {
    for (const FieldPlace& old : places) {
        const FieldPlace* place = old.field ? layout.find(*old.field.get()) : nullptr;
        if (place && place->fromDatabase) place = place->fromDatabase;
        if (!place || place->area != old.area || place->type != old.type || isMemoOrBlobType(old.type))
            continue;
        const bool isThere = old.presenceBit / 8u < image.size() &&
                             isValuePresent(image.data(), old.presenceBit) &&
                             std::uint64_t{old.offset} + storedLength(old.type) <= image.size();
        if (!isThere) continue;
        const std::span<const BYTE> slot =
            image.subspan(old.offset, std::min<std::size_t>(old.length, image.size() - old.offset));
        if (old.type != ValueType::string) {
            store(*place, slot.data());
            continue;
        }
        const auto length = static_cast<std::size_t>(std::ranges::find(slot, BYTE{0}) - slot.begin());
        store(*place, toWideString({reinterpret_cast<const char*>(slot.data()), length}).c_str());
    }
}

}  // namespace

void ReportRecordLayout::convertRecord(std::span<const BYTE> database, std::span<const BYTE> formulas,
                                       DSRecordValueBuffer& record) const {
    record.beginRecord();
    const auto store = [&](const ValuePlace& place, const void* value) { record.storeValue(place, value); };
    if (database.size() >= narrow_->databaseLength()) {
        widenValues(narrow_->places(RecordArea::database), database, record.layout(), store);
        record.setSequenceNumber(getSequenceNumber(database.data(), narrow_->databaseLength()));
    }
    if (formulas.empty() || formulas.size() < narrow_->formulaLength()) return;
    widenValues(narrow_->places(RecordArea::formula), formulas, record.layout(), store);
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
    widenValues(narrow_->places(area), image, layout,
                [&](const FieldPlace& place, const void* value) { constants.storeValue(place, value); });
}

}  // namespace varnock
