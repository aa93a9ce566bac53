// The memos and blobs of saved records. Each record has a row of items, one for each such field, which say
// where the values stand among the long values of their batch. The rows stay in the order in which they came.
#pragma once

#include <unordered_map>

#include "rows/layout/record_layout.h"
#include "saved/batches/batch_store.h"

namespace varnock {

class MemoValueStore {
public:
    // Older files have the values of all batches in one row of bytes, and may count positions from elsewhere:
    // `positionOffset` is added to them, and `positionLimit` taken off those that reach it.
    struct JoinedValues {
        const LongValuePart& bytes;
        DWORD positionOffset = 0;
        DWORD positionLimit = 0;
    };

    MemoValueStore(KindEntryTable& streams, WORD itemCount, RecordBatchStore::Sources sources);

    WORD itemCount() const noexcept { return itemCount_; }
    RecordBatchStore& items() noexcept { return items_; }

    // One value for each of the layout's memo places.
    ErrorNumber addValues(const RecordLayout& layout, std::span<const DSMemoBlobValue> values);
    // Adds the values of all records of `older`, which has as many items.
    ErrorNumber addAllValues(MemoValueStore& older, const JoinedValues& values);
    ErrorNumber finish();
    // Null for a field that the records were stored without.
    ErrorNumber getValue(DWORD record, const RecordLayout& layout, const FieldPlace& place,
                         DSMemoBlobValue& value);

private:
    struct Item;
    // Where a long value was stored last.
    struct KnownValue {
        LongValuePlace place;
        WORD batch = 0;
        WORD index = 0;
        DWORD record = 0;
    };

    ErrorNumber appendValue(WORD index, WORD key, std::span<const BYTE> bytes);
    // For a value that may have come before; `position` becomes its place in the batch.
    ErrorNumber appendLongValue(WORD index, std::span<const BYTE> bytes, DWORD& position);
    std::optional<Item> findItem(const RecordLayout& layout, const FieldPlace& place) const;
    Item itemAt(WORD index) const noexcept;

    WORD itemCount_;
    RecordBatchStore items_;
    // Of the record that is being added or read.
    std::vector<BYTE> row_;
    // By their hash. Records that were joined repeat the photographs of one table for each row of the other.
    std::unordered_map<std::size_t, KnownValue> known_;
};

}  // namespace varnock
