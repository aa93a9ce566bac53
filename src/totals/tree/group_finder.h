// Which group of a level a record belongs to: for the groups of reports, cross-tabs and charts alike.
#pragma once

#include <limits>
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
    void appendSortKey(const GroupKeyView& key, TextSortKeys& texts, std::vector<BYTE>& bytes) const;
    ValueType valueType() const noexcept { return type_; }
    TextOrder texts() const noexcept { return texts_; }

private:
    const DSGroupSubtotalInfo& level_;
    TextOrder texts_;
    ValueType type_;
    LONG condition_;
    QVSortDirection direction_;
    mutable bool mayBeLong_ = false;  // once `checkLongKeys` has let one pass
};

// Knows all groups of one level, under whatever parent, for records that come in any order. The groups are
// the caller's, and stay where they are.
class GroupFinder {
public:
    explicit GroupFinder(const GroupKeys& keys) : keys_(keys), sortKeysOfTexts_(keys.texts()) {}

    // `make` answers a new group, which gets its parent and key here.
    template <class Make>
    GroupNode& findOrAdd(GroupNode& parent, const GroupKeyView& key, bool& isRenamed, Make&& make) {
        // Most texts are the very first one of their group, and are found without a sort key.
        const bool isText = isStringOrMemoValueType(keys_.valueType());
        const DWORD hashOfText = isText ? hashOf(parent, key.code, key.value) : 0;
        if (GroupNode* same = isText ? findSame(parent, key, hashOfText) : nullptr) return *same;
        const DWORD hash = hashOf(parent, key.code, sortKeyOf(key));
        if (GroupNode* equal = findEqual(parent, key, hash)) {
            isRenamed = keys_.rename(*equal, key);
            if (isRenamed) remember({equal, hashOfText, false});
            return *equal;
        }
        GroupNode& added = make();
        added.parent = &parent;
        added.setKey(key);
        remember({&added, hash, true});
        if (isText) remember({&added, hashOfText, false});
        return added;
    }

    // The children of each parent come in their order. Forgets them all.
    std::vector<GroupNode*> takeInOrder();

private:
    struct Remembered {
        GroupNode* group = nullptr;
        DWORD hash = 0;
        bool isBySortKey = false;  // once for each group; otherwise by a text that it has or had
    };

    static DWORD hashOf(const GroupNode& parent, LONG code, std::string_view bytes) noexcept;
    // Valid until the next call.
    std::string_view sortKeyOf(const GroupKeyView& key);
    template <class Test>
    GroupNode* find(const GroupNode& parent, DWORD hash, Test&& test) const;
    GroupNode* findSame(const GroupNode& parent, const GroupKeyView& key, DWORD hash) const noexcept;
    GroupNode* findEqual(const GroupNode& parent, const GroupKeyView& key, DWORD hash) const;
    void remember(const Remembered& entry);

    const GroupKeys& keys_;
    TextSortKeys sortKeysOfTexts_;
    std::vector<BYTE> sortKey_;
    // Open addressing: a power of two, at most half full.
    KeptVector<Remembered> entries_;
    std::size_t rememberedCount_ = 0;
};

}  // namespace varnock
