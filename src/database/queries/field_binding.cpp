/*
 * Copies the current row of a rowset into the bytes of a record. `QEQueryBuilder` fills in the
 * rowset and its columns. `bind` then looks up each field once and stores a pointer into the
 * rowset's row, which the reading methods use for every row, so it must run before them.
 */
#include "database/queries/field_binding.h"

#include "database/definition/database_definition.h"
#include "database/engine/value_conversions.h"
#include "fields/definitions/field_definition.h"
#include "foundation/errors/error_chain.h"
#include "rows/layout/record_image.h"

namespace varnock {

QEFieldBinding::QEFieldBinding(DBDatabaseDefinition& owner) : owner_(owner), lease_(owner) {}

QEFieldBinding::~QEFieldBinding() = default;

ErrorNumber QEFieldBinding::moveNext() {
    const HRESULT result = rowset_ ? rowset_->moveNext() : S_OK;
    return succeeded(result) ? errors::none : reportQueryEngineError(result);
}

ErrorNumber QEFieldBinding::findColumn(RDFieldDefinition& field, const QEValue*& column) const {
    column = nullptr;
    QEOperand wanted;
    if (ErrorNumber error = owner_.getFieldObject(field, wanted)) return error;
    const auto found =
        std::ranges::find_if(columns_, [&](const QEOperand& one) { return one.isSame(wanted); });
    if (found == columns_.end()) return setError(errors::rowsetColumnNotFound);
    // `columns_` and the row run in parallel: the operand at position 2 describes `row()[2]`. The
    // pointer is kept while the rowset moves on.
    column = &rowset_->row()[static_cast<std::size_t>(found - columns_.begin())];
    return errors::none;
}

void QEFieldBinding::bind(std::span<BoundField> fields) const {
    for (BoundField& bound : fields) {
        if (!bound.field) continue;
        bound.type = bound.field->valueType();
        bound.length = bound.field->valueLength();
        // One missing column must not stop the other fields from being bound.
        findColumn(*bound.field, bound.column).ignore();
    }
}

ErrorNumber QEFieldBinding::readRowValues(std::span<const BoundField> fields, BYTE* record,
                                          LongTextSink* longTexts) const {
    for (const BoundField& bound : fields) {
        if (!bound.field) continue;
        BYTE* const destination = record + bound.offset;
        const QEValue* value = bound.column;
        bool isPresent = true;
        if (isMemoType(bound.type) || isBlobType(bound.type)) {
            // Memos and blobs are only marked as present, and read when needed.
        } else if (longTexts && value && value->kind == QEValue::Kind::text && bound.length > maxSlotLength &&
                   value->text.size() >= maxSlotLength / sizeof(char16_t)) {
            if (ErrorNumber error = longTexts->receiveLongText(bound, value->text)) return error;
            std::memcpy(destination, longValueMarker, sizeof longValueMarker);
        } else {
            isPresent = value && storeEngineValue(*value, bound.type, destination, bound.length);
        }
        // Written for absent values too, because a record used again would otherwise keep the bit
        // of the previous row.
        setValuePresent(record, bound.slot, isPresent);
    }
    return errors::none;
}

std::optional<TextView> QEFieldBinding::readMemoValue(const BoundField& field) const {
    if (!field.column || field.column->kind != QEValue::Kind::text) return {};
    return field.column->text;
}

ErrorNumber QEFieldBinding::readBlobValue(const BoundField& field, GlobalBlockPtr& value) const {
    // An empty `value` without an error means that the blob is null, has no bytes or isn't of the
    // bytes kind.
    value.reset();
    if (!field.column || field.column->kind != QEValue::Kind::bytes || field.column->bytes.empty())
        return errors::none;
    value = GlobalBlock::copyOf(field.column->bytes);
    return value ? errors::none : setError(errors::memoryFull);
}

}  // namespace varnock
