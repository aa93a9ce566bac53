#include "saved/batches/memo_store.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "rows/values/memo_blob_value.h"

namespace varnock {

namespace {

constexpr DWORD memoItemSize = 12;
constexpr DWORD itemPositionAt = 4;
constexpr DWORD itemLengthAt = 8;
constexpr DWORD itemBatchBytes = 10240;
// The size of the length that is stored before each value.
constexpr DWORD lengthWordSize = sizeof(DWORD);
// Shorter values aren't shared, because storing them again is faster than finding them.
constexpr std::size_t minSharedSize = 4096;
constexpr std::size_t maxKnownValues = 10'000;

BatchShape memoItemShape(WORD itemCount) {
    const DWORD rowSize = itemCount * memoItemSize;
    return {.kind = StoreKind::memoItems,
            .recordSize = rowSize,
            .capacity = std::max<DWORD>(itemBatchBytes / rowSize, 1),
            .longValueKind = StoreKind::memoData,
            .longValueVector = makeIdentityBlock(itemCount, rowSize, memoItemSize, 0)};
}

ErrorNumber appendNew(LongValuePart& values, std::span<const BYTE> bytes) {
    const DWORD length = littleEndian(static_cast<DWORD>(bytes.size()));
    const auto* word = reinterpret_cast<const BYTE*>(&length);
    if (ErrorNumber error = values.append({word, lengthWordSize})) return error;
    return values.append(bytes);
}

}  // namespace

struct MemoValueStore::Item {
    // The number of the bit that says whether the field has a value. Later memo fields have greater numbers.
    WORD key;
    DWORD position;
    DWORD length;
};

MemoValueStore::MemoValueStore(KindEntryTable& streams, WORD itemCount, RecordBatchStore::Sources sources)
    : itemCount_(itemCount),
      items_(streams, memoItemShape(itemCount), sources),
      row_(items_.shape().recordSize) {}

MemoValueStore::Item MemoValueStore::itemAt(WORD index) const noexcept {
    const BYTE* item = &row_[std::size_t{index} * memoItemSize];
    return {loadLittle<WORD>(item), loadLittle<DWORD>(item + itemPositionAt),
            loadLittle<DWORD>(item + itemLengthAt)};
}

ErrorNumber MemoValueStore::appendValue(WORD index, WORD key, std::span<const BYTE> bytes) {
    LongValuePart& values = items_.fillBuffer().longValues();
    DWORD position = values.size();
    ErrorNumber error;
    if (bytes.size() >= minSharedSize) {
        error = appendLongValue(index, bytes, position);
    } else {
        error = appendNew(values, bytes);
    }
    BYTE* item = &row_[std::size_t{index} * memoItemSize];
    storeLittle(item, DWORD{key});
    storeLittle(item + itemPositionAt, position);
    storeLittle(item + itemLengthAt, static_cast<DWORD>(bytes.size()));
    return error;
}

ErrorNumber MemoValueStore::appendLongValue(WORD index, std::span<const BYTE> bytes, DWORD& position) {
    if (known_.size() == maxKnownValues) known_.clear();
    const std::string_view content(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    KnownValue& latest = known_[std::hash<std::string_view>()(content)];
    const KnownValue former = latest;
    latest = {{position, lengthWordSize + static_cast<DWORD>(bytes.size())},
              items_.batchCount(),
              index,
              items_.recordCount()};
    const LongValuePart* part = nullptr;
    bool isSame = former.extent.length == latest.extent.length;
    if (isSame) {
        ErrorNumber error = items_.getLongValues(former.batch, part);
        if (!error) error = part->compare(former.extent.offset + lengthWordSize, bytes, isSame);
        if (error) return error;
    }
    LongValuePart& values = items_.fillBuffer().longValues();
    if (!isSame) return appendNew(values, bytes);
    // Uses the extent of an equal value in the previous record, but appends older values again: readers
    // expect a batch's long values to end with those of its last record.
    if (former.batch == latest.batch && former.index == index && former.record + 1 == latest.record) {
        position = latest.extent.offset = former.extent.offset;
        return errors::none;
    }
    return values.appendShared(*part, former.extent);
}

ErrorNumber MemoValueStore::addValues(const RecordLayout& layout, std::span<const DSMemoBlobValue> values) {
    ErrorNumber error = values.size() == itemCount_ ? items_.closeFullBatch() : batchErrors::outOfRange;
    for (WORD index = 0; index < itemCount_ && !error; ++index) {
        DSMemoBlobValue value = values[index];
        error = value.load();
        if (!error) error = appendValue(index, layout.memoSlots()[index]->presenceBit, value.bytes());
    }
    if (!error) error = items_.addRecord(row_);
    return error ? setError(batchErrors::addingMemos, error) : errors::none;
}

ErrorNumber MemoValueStore::addAllValues(MemoValueStore& older, const JoinedValues& values) {
    std::vector<BYTE> bytes;
    for (DWORD record = 0; record < older.items_.recordCount(); ++record) {
        if (ErrorNumber error = older.items_.getRecord(record, older.row_)) return error;
        if (ErrorNumber error = items_.closeFullBatch()) return error;
        for (WORD index = 0; index < itemCount_; ++index) {
            const Item item = older.itemAt(index);
            DWORD position = item.position + values.positionOffset;
            if (position >= values.positionLimit) position -= values.positionLimit;
            if (std::uint64_t{position} + lengthWordSize + item.length > values.bytes.size())
                return setError(batchErrors::readingMemos, errors::invalidRecord);
            bytes.resize(item.length);
            if (ErrorNumber error = values.bytes.read(position + lengthWordSize, bytes)) return error;
            if (ErrorNumber error = appendValue(index, item.key, bytes)) return error;
        }
        if (ErrorNumber error = items_.addRecord(row_)) return error;
    }
    return finish();
}

ErrorNumber MemoValueStore::finish() {
    const ErrorNumber error = items_.finish();
    return error ? setError(batchErrors::finishingMemos, error) : errors::none;
}

std::optional<MemoValueStore::Item> MemoValueStore::findItem(const RecordLayout& layout,
                                                             const FieldSlot& slot) const {
    std::vector<Item> items;
    for (WORD index = 0; index < itemCount_; ++index) items.push_back(itemAt(index));
    if (layout.memoSlots().size() == itemCount_ && slot.index < itemCount_) {
        std::ranges::nth_element(items, items.begin() + slot.index, {}, &Item::key);
        return items[slot.index];
    }
    // Finds the item by its presence bit if fields were removed from the report after the records were
    // stored: the field's `index` may then have changed, but not its presence bit.
    const auto found = std::ranges::find(items, slot.presenceBit, &Item::key);
    return found == items.end() ? std::nullopt : std::optional(*found);
}

ErrorNumber MemoValueStore::getValue(DWORD record, const RecordLayout& layout, const FieldSlot& slot,
                                     DSMemoBlobValue& value) {
    value = DSMemoBlobValue(slot.type, slot.offset);
    const RecordAddress address = items_.locate(record);
    if (ErrorNumber error = items_.getRecordAt(address, row_))
        return setError(batchErrors::readingMemos, error);
    const std::optional<Item> item = findItem(layout, slot);
    if (!item || item->length == 0) return errors::none;
    const LongValuePart* values = nullptr;
    ErrorNumber error = items_.getLongValues(address.batch, values);
    if (!error) error = values->read({item->position + lengthWordSize, item->length}, value);
    return error ? setError(batchErrors::readingMemos, error) : errors::none;
}

}  // namespace varnock
