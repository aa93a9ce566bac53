// The order of records: by their groups from the outermost on, then by the report's sort fields.
#pragma once

#include <vector>

#include "rows/layout/record_layout.h"

namespace varnock {

class RDFieldManagerBase;
class RecordFields;
class TslvStream;

struct DSKeyEntry : ValuePlace {
    DSKeyEntry() = default;
    DSKeyEntry(const FieldPlace& place, QVSortDirection direction, LONG condition);

    // None for the running number of a group in record order.
    FieldReference field{FieldClaim::observe};
    QVSortDirection direction{};
    // As for `compareFieldValues`.
    LONG condition = 0;
    // The key is the code of a specified group, and the next key counts only for the records that keep groups
    // of their own.
    bool followsValue = false;

    // Whether both keys order alike, even if their values lie at different places in the record.
    bool isEqual(const DSKeyEntry& other) const;

    // What replaces nulls is not stored: see `DSKeyList::adopt`.
    ErrorNumber store(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& fields);
};

// Any thread may compare by a list; only the report's own may copy or change it.
class DSKeyList {
public:
    explicit DSKeyList(TextOrder texts = TextOrder()) : texts_(texts) {}

    const std::vector<DSKeyEntry>& entries() const noexcept { return entries_; }
    bool empty() const noexcept { return entries_.empty(); }
    TextOrder textOrder() const noexcept { return texts_; }
    bool hasFormulaKey() const noexcept;
    bool hasTextKey() const noexcept;
    bool isEqual(const DSKeyList& other) const;

    void add(DSKeyEntry entry) { entries_.push_back(std::move(entry)); }
    void addUnique(DSKeyEntry entry);
    // For keys that were loaded: the report's settings, which files don't hold with them.
    void adopt(TextOrder texts, NullConversion nulls);
    // Whether each key lies inside images of these lengths. Keys of a file must pass this before they are
    // used.
    bool fitsImages(DWORD databaseLength, DWORD formulaLength) const noexcept;

    // -1, 0 or 1 by the keys alone; records with equal keys go by their sequence numbers. To sort many
    // records, compare what `SortKeyMaker` makes of them.
    int compareRecords(const RecordImages& first, const RecordImages& second) const;

private:
    std::vector<DSKeyEntry> entries_;
    TextOrder texts_;
};

// Turns the keys of records into bytes that order under memcmp as `compareRecords` does, and are the same
// exactly for equal keys. For one thread at a time; the list must stand as long.
class SortKeyMaker {
public:
    explicit SortKeyMaker(const DSKeyList& keys) : keys_(keys), texts_(keys.textOrder()) {}

    // No record's bytes are the beginning of another's.
    void append(const RecordImages& record, std::vector<BYTE>& key);

private:
    const DSKeyList& keys_;
    TextSortKeys texts_;
};

}  // namespace varnock
