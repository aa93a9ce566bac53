/*
 * Finds which records of which batches have a given value of one field. While the index is built,
 * the builder collects the data; `finish` then appends the sorted values to the rows, which all
 * indexes of the area share, and keeps their offsets here. A loaded index gets only its offsets
 * and flags from `fields`, so the owner must fill the rows before values are read. A search leads
 * from an offset to the value and its entry offsets in `rows_.values`, and from these to
 * `rows_.entries`.
 */
#include "saved/bursting/field_index.h"

#include "fields/definitions/field_definition.h"
#include "fields/manager/stored_references.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "rows/layout/record_layout.h"
#include "saved/bursting/index_builder.h"

namespace varnock {

namespace {

constexpr RecordKind fieldIndexRecord{.tag = 112, .version = 0x0701, .width = LengthWidth::one};
constexpr RecordKind fieldIndexEnd{.tag = 113, .version = 0x0701, .width = LengthWidth::none};
constexpr RecordKind valueOffsetsRecord{.tag = 114, .version = 0x0701, .width = LengthWidth::four};

// A binary search needs a single value at each place it jumps to, while a walk reads on through
// adjacent bytes. Longer values work too, because the reader refills its buffer.
constexpr DWORD probeBufferSize = 256;
constexpr DWORD walkBufferSize = 16 << 10;

}  // namespace

// Leaves `builder_` null, so `addBatch` and `finish` must not be called on such an index.
SRFieldBurstingIndex::SRFieldBurstingIndex(Rows& rows, TextOrder texts) : rows_(rows), texts_(texts) {}

// The builder keeps a reference to `rows.entries`, so `rows` must stay in place as long as the
// index exists.
SRFieldBurstingIndex::SRFieldBurstingIndex(Rows& rows, TextOrder texts, const FieldSlot& slot,
                                           std::size_t memoryBudget, LongValuePart runs)
    : rows_(rows),
      field_(slot.field),
      type_(slot.type),
      texts_(texts),
      builder_(
          std::make_unique<BurstingIndexBuilder>(slot, texts, memoryBudget, rows.entries, std::move(runs))) {}

// Defined here because `std::unique_ptr` needs the complete builder type to delete it.
SRFieldBurstingIndex::~SRFieldBurstingIndex() = default;

bool SRFieldBurstingIndex::suits(TextOrder texts) const {
    if (!field_ || field_->recordValueType() != type_) return false;
    // The text order matters only for texts. Other types need a fixed stored length, against which
    // `readValue` checks each value.
    return type_ == ValueType::string ? texts == texts_ : storedLength(type_) != 0;
}

ErrorNumber SRFieldBurstingIndex::addBatch(FilledBatches& batch, std::span<const WORD> order) {
    return builder_->addBatch(batch, order);
}

ErrorNumber SRFieldBurstingIndex::finish() {
    // The local variable frees the builder's memory on return, even after an error. No batch can
    // be added afterwards.
    const std::unique_ptr<BurstingIndexBuilder> builder = std::move(builder_);
    hasNull_ = builder->hasNull();
    return builder->finish(rows_.values, valueOffsets_);
}

ErrorNumber SRFieldBurstingIndex::findValuePosition(const void* value, DWORD& position, bool& found) const {
    found = false;
    position = 0;
    SRDistinctBurstingValue probed;
    // All values before `position` are less than the sought one, and all from `end` on are
    // greater. With 5, 7, 9 and the sought value 8, the probe of 7 moves `position` to 2, the
    // probe of 9 moves `end` to 2, and 2 is the position of the next greater value.
    for (DWORD end = getDistinctValueCount(); position < end && !found;) {
        const DWORD middle = position + (end - position) / 2;
        IndexReader reader(rows_.values, valueOffsets_[middle], probeBufferSize);
        if (ErrorNumber error = probed.readValue(reader, type_)) return error;
        const int order = compareFieldValues(value, probed.get(), type_, texts_);
        found = order == 0;
        if (order < 0) {
            end = middle;
        } else {
            position = found ? middle : middle + 1;
        }
    }
    return errors::none;
}

ErrorNumber SRFieldBurstingIndex::forEachEntry(
    DWORD position, const std::function<void(const SRBatchBurstingIndex&)>& visit) const {
    // `position` must be less than the count of distinct values; it isn't checked.
    IndexReader reader(rows_.values, valueOffsets_[position], walkBufferSize);
    SRDistinctBurstingValue distinct;
    if (ErrorNumber error = distinct.readValue(reader, type_)) return error;
    if (ErrorNumber error = distinct.readEntryOffsets(reader)) return error;
    SRBatchBurstingIndex entry;
    for (const DWORD offset : distinct.entryOffsets) {
        if (ErrorNumber error = entry.read(rows_.entries, offset)) return error;
        // The next round overwrites `entry`, so `visit` must not keep a reference to it. After an
        // error, earlier entries have already been visited.
        visit(entry);
    }
    return errors::none;
}

ErrorNumber SRFieldBurstingIndex::checkOrder() const {
    if (valueOffsets_.empty()) return hasNull_ ? setError(errors::invalidRecord) : errors::none;
    IndexReader reader(rows_.values, valueOffsets_[0], walkBufferSize);
    SRDistinctBurstingValue before;
    SRDistinctBurstingValue distinct;
    for (std::size_t position = 0; position < valueOffsets_.size(); ++position) {
        // The values of an index lie without gaps, so each must start where the entry offsets of
        // the former one ended.
        if (reader.position() != valueOffsets_[position]) return setError(errors::invalidRecord);
        if (ErrorNumber error = distinct.readValue(reader, type_)) return error;
        if (ErrorNumber error = distinct.readEntryOffsets(reader)) return error;
        // A null may only come first, and only if `hasNull_` says so. The strict comparison also
        // rejects duplicates.
        const bool isInOrder = position == 0
                                   ? hasNull_ == !distinct.get()
                                   : compareFieldValues(before.get(), distinct.get(), type_, texts_) < 0;
        if (!isInOrder) return setError(errors::invalidRecord);
        std::swap(before, distinct);
    }
    return errors::none;
}

void SRFieldBurstingIndex::fields(RecordFields& record, const RDFieldManagerBase& manager) {
    StoredFieldReference reference(field_.get());
    bool hasValues = !valueOffsets_.empty();
    record.record(fieldIndexRecord, [&](RecordFields& inner) {
        LONG precision = exactCondition(type_);
        reference.fields(inner);
        inner.packed15(precision);
        inner.int16(hasNull_);
        inner.int16(hasValues);
    });
    // When loading, `hasValues` has just been read from the first record and tells whether this
    // record follows.
    if (hasValues) {
        record.record(valueOffsetsRecord, [&](RecordFields& inner) {
            inner.list32(valueOffsets_, [&](DWORD& offset) { inner.int32(offset); });
        });
    }
    record.mark(fieldIndexEnd);
    if (!record.loading() || record.error()) return;

    RDFieldDefinition* field = nullptr;
    record.fail(reference.resolve(manager, field));
    field_.set(field);
    // For a deleted field the type stays `none`, and `suits` rejects the index.
    if (field) type_ = field->recordValueType();
}

}  // namespace varnock
