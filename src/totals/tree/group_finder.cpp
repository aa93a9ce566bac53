#include "totals/tree/group_finder.h"

#include "fields/definitions/formula_field.h"
#include "rows/buffers/record_value_buffer.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

GroupKeys::GroupKeys(const DSGroupSubtotalInfo& level, TextOrder texts)
    : level_(level),
      texts_(texts),
      type_(level.options.conditionField() ? level.options.conditionField()->recordValueType()
                                           : ValueType::none),
      condition_(level.options.condition()),
      direction_(level.options.sortDirection()) {
    // The conditions of booleans look at the record before, which only makes sense in record order.
    if (type_ == ValueType::boolean && !level.usesRecordOrder()) condition_ = 0;
}

ErrorNumber GroupKeys::read(DSRecordValueBuffer& record, GroupKeyView& key) const {
    key = {};
    const void* value = nullptr;
    if (direction_ == QVSortDirection::specifiedOrder) {
        if (const RDFieldDefinition* order = level_.options.orderFormula()) {
            if (ErrorNumber error = record.getValue(*order, value)) return error;
        }
        key.code = value ? groupCodeOf(value) : GroupKeyView::noCode;
        if (key.code != groupCode::ownGroup) return errors::none;
    }
    const RDFieldDefinition* field = level_.options.conditionField();
    if (!field) return errors::none;
    if (ErrorNumber error = record.getValue(*field, value)) return error;
    key.value = KeptValue::bytesOf(type_, value);
    return errors::none;
}

int GroupKeys::compare(const GroupKeyView& first, const GroupKeyView& second) const {
    if (first.code != second.code) return first.code < second.code ? -1 : 1;
    const auto valueOf = [](const GroupKeyView& key) {
        return key.value.empty() ? nullptr : key.value.data();
    };
    return compareFieldValues(valueOf(first), valueOf(second), type_, condition_, direction_, texts_);
}

bool GroupKeys::continues(GroupNode& last, const GroupKeyView& key, bool& isRenamed) const {
    if (type_ != ValueType::boolean || condition_ == 0) {
        if (last.key() == key) return true;
        if (compare(last.key(), key) != 0) return false;
        isRenamed = rename(last, key);
        return true;
    }
    // For a condition of booleans the group has the value of its last record, not of its first.
    if (compare(last.key(), key) != 0) return false;
    last.setKey(key);
    return true;
}

bool GroupKeys::rename(GroupNode& group, const GroupKeyView& key) const {
    if (!isStringOrMemoValueType(type_) || !group.value.get() || key.value.empty()) return false;
    if (!standsForEqual(textOfValue(key.value.data()), textOfValue(group.value.get()))) return false;
    group.setKey(key);
    return true;
}

DWORD GroupFinder::hashOf(const GroupNode& parent, const GroupKeyView& key) noexcept {
    const std::uint64_t mixed = std::hash<std::string_view>()(key.value) + static_cast<DWORD>(key.code) +
                                reinterpret_cast<std::uintptr_t>(&parent);
    return static_cast<DWORD>(mixed * 0x9E3779B97F4A7C15 >> 32);
}

GroupNode* GroupFinder::findSameBytes(const GroupNode& parent, const GroupKeyView& key,
                                      DWORD hash) const noexcept {
    if (byBytes_.empty()) return nullptr;
    for (std::size_t at = hash;; ++at) {
        const auto [group, itsHash] = byBytes_[at & (byBytes_.size() - 1)];
        if (!group || (itsHash == hash && group->parent == &parent && group->key() == key)) return group;
    }
}

void GroupFinder::remember(GroupNode& group, DWORD hash) {
    const auto enter = [this](const Remembered& entry) {
        std::size_t at = entry.hash;
        while (byBytes_[at & (byBytes_.size() - 1)].group) ++at;
        byBytes_[at & (byBytes_.size() - 1)] = entry;
    };
    if (2 * ++rememberedCount_ > byBytes_.size()) {
        KeptVector<Remembered> entries(std::max<std::size_t>(2 * byBytes_.size(), 8));
        entries.swap(byBytes_);
        for (const Remembered& entry : entries) {
            if (entry.group) enter(entry);
        }
    }
    enter({&group, hash});
}

}  // namespace varnock
