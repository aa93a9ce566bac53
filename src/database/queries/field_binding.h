// Brings the rows of an open query into records: a bitmap of the values that are present, then the values.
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
    RDFieldDefinition* field = nullptr;  // none: passed over
    WORD slot = 0;                       // of its bit in the bitmap
    DWORD offset = 0;

    // Filled by `bind`.
    ValueType type = ValueType::none;
    DWORD length = 0;
    const QEValue* column = nullptr;  // none: always null
};
using BoundFields = std::vector<BoundField>;

// Takes the strings of more than 512 bytes, for which a record has only a mark.
class LongTextSink {
public:
    virtual ErrorNumber takeLongText(const BoundField& field, TextView text) = 0;

protected:
    ~LongTextSink() = default;
};

class QEFieldBinding {
public:
    // The connections count as in use for as long as it lives.
    explicit QEFieldBinding(DBDatabaseDefinition& owner);
    ~QEFieldBinding();

    // Whether all rows pass the query's selection.
    bool isSelectionDone() const { return rowset_ && rowset_->selectsAsReport(); }
    // The rowset starts on its first row.
    bool isAtEnd() const { return !rowset_ || rowset_->isAtEnd(); }
    ErrorNumber moveNext();

    // A field without a column in the rowset stays null, with the error recorded. The fields are good for
    // this binding alone.
    void bind(std::span<BoundField> fields) const;
    // Writes a string and its closing zero only, not the rest of its place. Without a sink, a string has the
    // whole length of its field there. Memos and blobs are marked present and read by the two below.
    ErrorNumber readRowValues(std::span<const BoundField> fields, BYTE* record,
                              LongTextSink* longTexts) const;
    // Of the current row, and good until the next; none for null.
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
