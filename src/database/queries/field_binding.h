// Copies the rows of an open query into records, which have a bitmap of the values that are present, and then
// the values.
//
//     BoundFields fields = ...;
//     binding.bind(fields);
//     for (; !binding.isAtEnd(); binding.moveNext()) binding.readRowValues(fields, record, &longTexts);
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "database/definition/connection_lease.h"
#include "database/engine/query_engine.h"
#include "foundation/errors/error_number.h"
#include "platform/memory/global_blocks.h"

namespace varnock {

class RDFieldDefinition;

struct BoundField {
    RDFieldDefinition* field = nullptr;  // null: skipped
    WORD slot = 0;                       // number of its bit in the bitmap
    DWORD offset = 0;

    // Set by `bind`.
    ValueType type = ValueType::none;
    DWORD length = 0;
    const QEValue* column = nullptr;  // null: the value is always null
};
using BoundFields = std::vector<BoundField>;

// Receives strings of more than 512 bytes, for which a record has only a marker.
class LongTextSink {
public:
    virtual ErrorNumber receiveLongText(const BoundField& field, TextView text) = 0;

protected:
    ~LongTextSink() = default;
};

class QEFieldBinding {
public:
    // The connections count as in use until the binding is deleted.
    explicit QEFieldBinding(DBDatabaseDefinition& owner);
    ~QEFieldBinding();

    // Whether all rows pass the query's selection.
    bool isSelectionDone() const { return rowset_ && rowset_->selectsAsReport(); }
    // Whether there is no current row. A new rowset is on its first row.
    bool isAtEnd() const { return !rowset_ || rowset_->isAtEnd(); }
    ErrorNumber moveNext();

    // Finds the column of each field in the rowset. A field without a column stays null, and the error is
    // recorded. The fields can be used only with this binding.
    void bind(std::span<BoundField> fields) const;
    // Writes the current row to `record`. Long strings go to `longTexts` or, if that is null, also to the
    // record, which must have room for them. Leaves the bytes after a string's terminating zero unchanged.
    // Only marks memos and blobs as present: the next two functions read them.
    ErrorNumber readRowValues(std::span<const BoundField> fields, BYTE* record,
                              LongTextSink* longTexts) const;
    // Returns a memo of the current row, which is valid until the next row, or nothing if it is null.
    std::optional<TextView> readMemoValue(const BoundField& field) const;
    ErrorNumber readBlobValue(const BoundField& field, GlobalBlockPtr& value) const;

private:
    friend class QEQueryBuilder;
    ErrorNumber findColumn(RDFieldDefinition& field, const QEValue*& column) const;

    DBDatabaseDefinition& owner_;
    ConnectionUseLease lease_;
    std::vector<QEOperand> columns_;
    std::unique_ptr<QERowset> rowset_;
};

}  // namespace varnock
