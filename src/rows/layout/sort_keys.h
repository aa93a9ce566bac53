// The order of records: by their groups from the outermost on, then by the report's sort fields.
#pragma once

#include <vector>

#include "rows/layout/record_layout.h"

namespace varnock {

class RDFieldManagerBase;
class RecordFields;
class TslvStream;

struct DSKeyEntry : ValueSlot {
    DSKeyEntry() = default;
    DSKeyEntry(const FieldSlot& slot, QVSortDirection direction, LONG condition);

    // Null if the key is the running number of a group (`RecordLayout::groupOrdinals`), or if its field has
    // been deleted.
    FieldReference field{FieldClaim::observe};
    QVSortDirection direction{};
    // The group's condition, such as the period of dates (see `compareFieldValues`).
    LONG condition = 0;
    // Whether this key is an order formula, which numbers the groups that the report's author has defined.
    // The next key, the field by which records are grouped, then orders only records outside these groups and
    // "others".
    bool followsValue = false;

    // Whether both keys order records alike, even if their values are in different slots of the record.
    bool isEqual(const DSKeyEntry& other) const;

    // The replacement of nulls isn't stored: see `DSKeyList::adopt`.
    ErrorNumber store(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& fields);
};

// The sort keys of records. Any thread may compare records with them; only the report's own thread may copy
// or change the list.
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
    // Applies the report's settings to loaded keys, because files don't store them with the keys.
    void adopt(TextOrder texts, NullConversion nulls);
    // Whether each key is inside images of these lengths. Must be checked before keys from a file are used.
    bool fitsImages(DWORD databaseLength, DWORD formulaLength) const noexcept;

    // Returns -1, 0 or 1 by the keys alone. Callers order records with equal keys by their sequence numbers.
    // To sort many records, compare the bytes that `SortKeyMaker` makes.
    int compareRecords(const RecordImages& first, const RecordImages& second) const;

private:
    std::vector<DSKeyEntry> entries_;
    TextOrder texts_;
};

// Converts the keys of records to bytes that memcmp orders as `compareRecords` orders the records. Not
// thread-safe. The key list must outlive this object.
class SortKeyMaker {
public:
    explicit SortKeyMaker(const DSKeyList& keys) : keys_(keys), texts_(keys.textOrder()) {}

    // The bytes of one record are never the beginning of another record's bytes.
    void append(const RecordImages& record, std::vector<BYTE>& key);

private:
    const DSKeyList& keys_;
    TextSortKeys texts_;
};

}  // namespace varnock
