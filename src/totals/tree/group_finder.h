// Which group of a level a record belongs to: for the groups of reports, cross-tabs and charts alike.
#pragma once

#include <limits>
#include <set>
#include <vector>

#include "rows/buffers/group_names.h"
#include "totals/summaries/kept_value.h"

namespace varnock {

struct DSGroupSubtotalInfo;

// What tells a group from its siblings. `code` is `groupCode::ownGroup` except in a specified order, whose
// groups with other codes have no value.
struct GroupKeyView {
    // For a record whose order formula has no value.
    static constexpr LONG noCode = std::numeric_limits<LONG>::min();

    LONG code = groupCode::ownGroup;
    std::string_view value;  // its bytes; empty for null

    friend bool operator==(const GroupKeyView&, const GroupKeyView&) = default;
};

struct GroupNode {
    GroupKeyView key() const noexcept { return {code, value.bytes()}; }
    void setKey(const GroupKeyView& key) {
        code = key.code;
        value.assign(key.value);
    }

    GroupNode* parent = nullptr;
    KeptValue value;
    LONG code = groupCode::ownGroup;
};

class GroupKeys {
public:
    // The level must outlive it.
    GroupKeys(const DSGroupSubtotalInfo& level, TextOrder texts);

    // Valid as long as the record.
    ErrorNumber read(DSRecordValueBuffer& record, GroupKeyView& key) const;
    // In the order of the groups, which is that of the data view.
    int compare(const GroupKeyView& first, const GroupKeyView& second) const;
    // For records that come group by group: whether one with this key still belongs to the last group.
    bool continues(GroupNode& last, const GroupKeyView& key, bool& isRenamed) const;
    // For an equal key: the group takes it if its text is the one that stands for both. True when it did.
    bool rename(GroupNode& group, const GroupKeyView& key) const;
    ValueType valueType() const noexcept { return type_; }

private:
    const DSGroupSubtotalInfo& level_;
    TextOrder texts_;
    ValueType type_;
    LONG condition_;
    QVSortDirection direction_;
};

// Knows all groups of one level, under whatever parent, for records that come in any order. The groups are
// the caller's, and stay where they are.
class GroupFinder {
public:
    explicit GroupFinder(const GroupKeys& keys) : ordered_(Order{&keys}) {}

    // `make` answers a new group, which gets its parent and key here.
    template <class Make>
    GroupNode& findOrAdd(GroupNode& parent, const GroupKeyView& key, bool& isRenamed, Make&& make) {
        const DWORD hash = hashOf(parent, key);
        if (GroupNode* same = findSameBytes(parent, key, hash)) return *same;
        const Sought sought{&parent, key};
        const auto place = ordered_.lower_bound(sought);
        if (place != ordered_.end() && !ordered_.key_comp()(sought, *place)) {
            isRenamed = ordered_.key_comp().keys->rename(**place, key);
            if (isRenamed) remember(**place, hash);
            return **place;
        }
        GroupNode& added = make();
        added.parent = &parent;
        added.setKey(key);
        ordered_.insert(place, &added);
        remember(added, hash);
        return added;
    }

    // The children of each parent come in their order.
    auto begin() const noexcept { return ordered_.begin(); }
    auto end() const noexcept { return ordered_.end(); }

private:
    struct Sought {
        Sought(const GroupNode* parent, const GroupKeyView& key) : parent(parent), key(key) {}
        Sought(const GroupNode* group) : Sought(group->parent, group->key()) {}

        const GroupNode* parent;
        GroupKeyView key;
    };
    struct Order {
        using is_transparent = void;
        bool operator()(const Sought& first, const Sought& second) const {
            if (first.parent != second.parent) return std::less()(first.parent, second.parent);
            return keys->compare(first.key, second.key) < 0;
        }
        const GroupKeys* keys;
    };
    struct Remembered {
        GroupNode* group = nullptr;
        DWORD hash = 0;
    };

    static DWORD hashOf(const GroupNode& parent, const GroupKeyView& key) noexcept;
    GroupNode* findSameBytes(const GroupNode& parent, const GroupKeyView& key, DWORD hash) const noexcept;
    void remember(GroupNode& group, DWORD hash);

    std::set<GroupNode*, Order> ordered_;
    // Most records have the very bytes of the first one of their group, and are found here without a
    // comparison. Open addressing: a power of two, at most half full.
    KeptVector<Remembered> byBytes_;
    std::size_t rememberedCount_ = 0;  // with the former keys of renamed groups
};

}  // namespace varnock
