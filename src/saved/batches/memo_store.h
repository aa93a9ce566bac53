// The memos and blobs of saved records. Each record has a row of items, one for each memo or blob field, with
// the extent of the value among the long values of the batch. The rows stay in their order of arrival.
#pragma once

#include <unordered_map>

#include "rows/layout/record_layout.h"
#include "saved/batches/batch_store.h"

namespace varnock {

class MemoValueStore {
public:
    // The memos and blobs in older files, which don't separate them by batch. To correct the position of a
    // value, `positionOffset` is added, and `positionLimit` is subtracted if the sum reaches it.
    struct JoinedValues {
        const LongValuePart& bytes;
        DWORD positionOffset = 0;
        DWORD positionLimit = 0;
    };

    MemoValueStore(KindEntryTable& streams, WORD itemCount, RecordBatchStore::Sources sources);

    WORD itemCount() const noexcept { return itemCount_; }
    RecordBatchStore& items() noexcept { return items_; }

    // Adds a record's values, one for each of the layout's memo slots.
    ErrorNumber addValues(const RecordLayout& layout, std::span<const DSMemoBlobValue> values);
    // Adds the values of all records in `older`, a store with the same number of memo and blob fields.
    ErrorNumber addAllValues(MemoValueStore& older, const JoinedValues& values);
    ErrorNumber finish();
    // Returns a value, which is null if the records were stored without the field.
    ErrorNumber getValue(DWORD record, const RecordLayout& layout, const FieldSlot& slot,
                         DSMemoBlobValue& value);

private:
    struct Item;
    // Where a long value was last stored.
    struct KnownValue {
        LongValueExtent extent;
        WORD batch = 0;
        WORD index = 0;
        DWORD record = 0;
    };

    ErrorNumber appendValue(WORD index, WORD key, std::span<const BYTE> bytes);
    // Stores a value, or refers to an equal value that was stored before. Sets `position` to its place in the
    // batch.
    ErrorNumber appendLongValue(WORD index, std::span<const BYTE> bytes, DWORD& position);
    std::optional<Item> findItem(const RecordLayout& layout, const FieldSlot& slot) const;
    Item itemAt(WORD index) const noexcept;

    WORD itemCount_;
    RecordBatchStore items_;
    // The items of the record that is being added or read.
    std::vector<BYTE> row_;
    // Long values by their hash. Equal values are common if tables are joined: a record with a photograph
    // then appears many times.
    std::unordered_map<std::size_t, KnownValue> known_;
};

}  // namespace varnock
