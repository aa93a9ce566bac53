#include "totals/tree/group_finder.h"

#include <algorithm>
#include <array>

#include "database/definition/long_keys.h"
#include "fields/definitions/formula_field.h"
#include "fields/values/stored_parts.h"
#include "platform/base/byte_order.h"
#include "platform/base/exact_number.h"
#include "rows/buffers/record_value_buffer.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

namespace {

const void* valueOf(const GroupKeyView& key) noexcept {
    return key.value.empty() ? nullptr : key.value.data();
}

}  // namespace

GroupKeys::GroupKeys(const DSGroupSubtotalInfo& level, TextOrder texts)
    : level_(level),
      texts_(texts),
      type_(level.options.conditionField() ? level.options.conditionField()->recordValueType()
                                           : ValueType::none),
      condition_(level.options.condition()),
      direction_(level.options.sortDirection()) {
    // A condition on a boolean, such as "change to Yes", compares each record with the previous one. It is
    // ignored unless the groups are in the order of the records.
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
    RDFieldDefinition* field = level_.options.conditionField();
    if (!field) return errors::none;
    if (ErrorNumber error = record.getValue(*field, value)) return error;
    if (!mayBeLong_ && type_ == ValueType::number && value && standsForSeveral(readStored<double>(value))) {
        if (ErrorNumber error = checkLongKeys(*field)) return error;
        mayBeLong_ = true;
    }
    key.value = KeptValue::bytesOf(type_, value);
    return errors::none;
}

int GroupKeys::compare(const GroupKeyView& first, const GroupKeyView& second) const {
    if (first.code != second.code) return first.code < second.code ? -1 : 1;
    return compareFieldValues(valueOf(first), valueOf(second), type_, condition_, direction_, texts_);
}

void GroupKeys::appendSortKey(const GroupKeyView& key, TextSortKeys& texts, std::vector<BYTE>& bytes) const {
    varnock::appendSortKey(bytes, valueOf(key), type_, condition_, direction_, texts);
}

bool GroupKeys::continues(GroupNode& last, const GroupKeyView& key, bool& isRenamed) const {
    if (type_ != ValueType::boolean || condition_ == 0) {
        if (last.key() == key) return true;
        if (compare(last.key(), key) != 0) return false;
        isRenamed = rename(last, key);
        return true;
    }
    // Stores the value of the group's last record, because a condition on a boolean field, such as "change to
    // Yes", compares each record with the previous one.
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

DWORD GroupFinder::hashOf(const GroupNode& parent, LONG code, std::string_view bytes) noexcept {
    const std::uint64_t mixed = std::hash<std::string_view>()(bytes) + static_cast<DWORD>(code) +
                                reinterpret_cast<std::uintptr_t>(&parent);
    return static_cast<DWORD>(mixed * 0x9E3779B97F4A7C15 >> 32);
}

std::string_view GroupFinder::sortKeyOf(const GroupKeyView& key) {
    sortKey_.clear();
    keys_.appendSortKey(key, sortKeysOfTexts_, sortKey_);
    return {reinterpret_cast<const char*>(sortKey_.data()), sortKey_.size()};
}

template <class Test>
GroupNode* GroupFinder::find(const GroupNode& parent, DWORD hash, Test&& test) const {
    if (entries_.empty()) return nullptr;
    for (std::size_t at = hash;; ++at) {
        const Remembered& entry = entries_[at & (entries_.size() - 1)];
        if (!entry.group || (entry.hash == hash && entry.group->parent == &parent && test(*entry.group)))
            return entry.group;
    }
}

GroupNode* GroupFinder::findSame(const GroupNode& parent, const GroupKeyView& key,
                                 DWORD hash) const noexcept {
    return find(parent, hash, [&](const GroupNode& group) { return group.key() == key; });
}

GroupNode* GroupFinder::findEqual(const GroupNode& parent, const GroupKeyView& key, DWORD hash) const {
    return find(parent, hash, [&](const GroupNode& group) { return keys_.compare(group.key(), key) == 0; });
}

void GroupFinder::remember(const Remembered& entry) {
    const auto enter = [this](const Remembered& one) {
        std::size_t at = one.hash;
        while (entries_[at & (entries_.size() - 1)].group) ++at;
        entries_[at & (entries_.size() - 1)] = one;
    };
    if (2 * ++rememberedCount_ > entries_.size()) {
        KeptVector<Remembered> old(std::max<std::size_t>(2 * entries_.size(), 8));
        old.swap(entries_);
        for (const Remembered& one : old) {
            if (one.group) enter(one);
        }
    }
    enter(entry);
}

std::vector<GroupNode*> GroupFinder::takeInOrder() {
    // The beginning of a key. Only keys of texts may be longer.
    using KeyStart = std::array<BYTE, 16>;
    struct Place {
        GroupNode* group;
        const GroupNode* parent;
        KeyStart start;
    };
    std::vector<Place> places;
    places.reserve(rememberedCount_);
    for (const Remembered& entry : entries_) {
        if (!entry.isBySortKey) continue;
        Place& place = places.emplace_back(Place{entry.group, entry.group->parent, {}});
        const GroupKeyView key = entry.group->key();
        // Inverts the sign bit, so that negative codes come first.
        storeBig(place.start.data(), static_cast<DWORD>(key.code) ^ 0x80000000);
        const std::string_view bytes = sortKeyOf(key);
        std::memcpy(&place.start[sizeof(DWORD)], bytes.data(),
                    std::min(bytes.size(), place.start.size() - sizeof(DWORD)));
    }
    entries_ = {};
    rememberedCount_ = 0;
    std::ranges::sort(places, [this](const Place& first, const Place& second) {
        if (first.parent != second.parent) return std::less()(first.parent, second.parent);
        if (first.start != second.start) return first.start < second.start;
        return keys_.compare(first.group->key(), second.group->key()) < 0;
    });
    std::vector<GroupNode*> groups;
    groups.reserve(places.size());
    for (const Place& place : places) groups.push_back(place.group);
    return groups;
}

}  // namespace varnock
