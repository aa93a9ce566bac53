// The index of one field: the distinct values of the field in the saved records, and which records have them.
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
struct FieldSlot;

class SRFieldBurstingIndex {
public:
    // The data of all indexes on database fields, or of all indexes on formula fields.
    struct Rows {
        LongValuePart entries;
        LongValuePart values;
    };

    // Creates an index that `fields` then loads.
    SRFieldBurstingIndex(Rows& rows, TextOrder texts);
    // Creates an index that `addBatch` then fills.
    SRFieldBurstingIndex(Rows& rows, TextOrder texts, const FieldSlot& slot, std::size_t memoryBudget,
                         LongValuePart runs);
    ~SRFieldBurstingIndex();

    // Null if the field has been deleted.
    RDFieldDefinition* field() const noexcept { return field_.get(); }
    ValueType valueType() const noexcept { return type_; }
    // Whether an index that is made now would have the same values in the same order.
    bool suits(TextOrder texts) const;

    // --- Building.
    ErrorNumber addBatch(FilledBatches& batch, std::span<const WORD> order);
    ErrorNumber finish();

    // --- Reading a finished index. Values are in ascending order, with the null first.
    DWORD getDistinctValueCount() const noexcept { return static_cast<DWORD>(valueOffsets_.size()); }
    bool hasNull() const noexcept { return hasNull_; }
    // Finds the position of the value or, if it isn't found, of the next greater value.
    ErrorNumber findValuePosition(const void* value, DWORD& position, bool& found) const;
    ErrorNumber forEachEntry(DWORD position,
                             const std::function<void(const SRBatchBurstingIndex&)>& visit) const;
    // Fails if the values of a loaded index aren't in order, because its texts may have been sorted under
    // another locale.
    ErrorNumber checkOrder() const;

    // Loads or saves the index as records 112 to 114. `manager` is used only for loading.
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
