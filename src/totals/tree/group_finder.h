// The search for the group of a level to which a record belongs, in reports, cross-tabs and charts.
#pragma once

#include <limits>
#include <vector>

#include "rows/buffers/group_names.h"
#include "totals/summaries/kept_value.h"

namespace varnock {

struct DSGroupSubtotalInfo;

// The key that distinguishes a group from its siblings: usually the value of the condition field. If the
// report specifies the groups by conditions, most groups have only a `code` (see `groupCode`).
struct GroupKeyView {
    // The code of a record for which the group's order formula has no value.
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
    // `level` must outlive this object.
    GroupKeys(const DSGroupSubtotalInfo& level, TextOrder texts);

    // Reads a record's key, which is valid as long as the record.
    ErrorNumber read(DSRecordValueBuffer& record, GroupKeyView& key) const;
    // Compares in the order of the groups, which is the order of the data view.
    int compare(const GroupKeyView& first, const GroupKeyView& second) const;
    // Whether a record with this key still belongs to the last group, if records come group by group.
    // `isRenamed` is the result of `rename`.
    bool continues(GroupNode& last, const GroupKeyView& key, bool& isRenamed) const;
    // Replaces the group's key by `key` and returns true if both are equal texts, but `key` has the one to
    // show (`standsForEqual`).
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
    // whether `checkLongKeys` has accepted the field's numbers of 16 or more digits
    mutable bool mayBeLong_ = false;
};

// Finds the groups of one level, under any parent, for records in any order. The caller owns the groups and
// must not move them.
class GroupFinder {
public:
    explicit GroupFinder(const GroupKeys& keys) : keys_(keys), sortKeysOfTexts_(keys.texts()) {}

    // Returns the group with this parent and key. If there is none, `make` returns a new group, which gets
    // the parent and key here.
    template <class Make>
    GroupNode& findOrAdd(GroupNode& parent, const GroupKeyView& key, bool& isRenamed, Make&& make) {
        // First searches for exactly this text, which finds the group of most records without computing a
        // sort key.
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

    // Returns all groups, with the children of each parent in order, and forgets them.
    std::vector<GroupNode*> takeInOrder();

private:
    struct Remembered {
        GroupNode* group = nullptr;
        DWORD hash = 0;
        // Whether `hash` is that of the group's sort key. A group of texts has further entries with the
        // hashes of the texts themselves, such as "Anna" and "anna".
        bool isBySortKey = false;
    };

    static DWORD hashOf(const GroupNode& parent, LONG code, std::string_view bytes) noexcept;
    // Returns a sort key, which is valid until the next call.
    std::string_view sortKeyOf(const GroupKeyView& key);
    template <class Test>
    GroupNode* find(const GroupNode& parent, DWORD hash, Test&& test) const;
    GroupNode* findSame(const GroupNode& parent, const GroupKeyView& key, DWORD hash) const noexcept;
    GroupNode* findEqual(const GroupNode& parent, const GroupKeyView& key, DWORD hash) const;
    void remember(const Remembered& entry);

    const GroupKeys& keys_;
    TextSortKeys sortKeysOfTexts_;
    std::vector<BYTE> sortKey_;
    // A hash table with open addressing. Its size is a power of two, and it is at most half full.
    KeptVector<Remembered> entries_;
    std::size_t rememberedCount_ = 0;
};

}  // namespace varnock
