// The distinct values that one field has in the saved records, and the records that have each.
#pragma once

#include <functional>
#include <memory>

#include "fields/definitions/field_reference.h"
#include "rows/values/text_order.h"
#include "saved/bursting/index_records.h"

namespace varnock {

class BurstingIndexBuilder;
class FilledBatches;
class RDFieldManagerBase;
class RecordFields;
struct FieldPlace;

class SRFieldBurstingIndex {
public:
    // What the indexes of one image share.
    struct Rows {
        LongValuePart entries;
        LongValuePart values;
    };

    // To be loaded.
    SRFieldBurstingIndex(Rows& rows, TextOrder texts);
    // To be built.
    SRFieldBurstingIndex(Rows& rows, TextOrder texts, const FieldPlace& place, std::size_t memoryBudget,
                         LongValuePart runs);
    ~SRFieldBurstingIndex();

    // None once it has been deleted.
    RDFieldDefinition* field() const noexcept { return field_.get(); }
    ValueType valueType() const noexcept { return type_; }
    // Whether an index that is made now would have the same values in the same order.
    bool suits(TextOrder texts) const;

    // --- Building.
    ErrorNumber addBatch(FilledBatches& batch, std::span<const WORD> order);
    ErrorNumber finish();

    // --- When it is finished. Values have positions in rising order, the null first.
    DWORD getDistinctValueCount() const noexcept { return static_cast<DWORD>(valueOffsets_.size()); }
    bool hasNull() const noexcept { return hasNull_; }
    // Of the value, or else of the first greater one.
    ErrorNumber findValuePosition(const void* value, DWORD& position, bool& found) const;
    ErrorNumber forEachEntry(DWORD position,
                             const std::function<void(const SRBatchBurstingIndex&)>& take) const;
    // For an index from a file, whose texts may have been ordered under another locale.
    ErrorNumber checkOrder() const;

    // Records 112 to 114. `manager` is for loading.
    void fields(RecordFields& record, const RDFieldManagerBase& manager);

private:
    Rows& rows_;
    FieldReference field_{FieldClaim::observe};
    ValueType type_ = ValueType::none;
    TextOrder texts_;
    bool hasNull_ = false;
    std::vector<DWORD> valueOffsets_;
    std::unique_ptr<BurstingIndexBuilder> builder_;
};

}  // namespace varnock
