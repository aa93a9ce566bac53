/*
 * Runs a query for a few chosen fields and offers its rows one at a time from a buffer. `addField`
 * collects the fields, `prepare` lays out the buffer, opens the query and binds the fields, and
 * `fetchNext` reads a row that `isNull` and `value` then look at. Fields must be added before
 * `prepare`, and each fetch overwrites the previous row.
 */
#include "database/queries/field_reader.h"

#include "database/definition/database_definition.h"
#include "database/queries/query_builder.h"
#include "database/tables/procedure_values.h"
#include "fields/definitions/field_definition.h"
#include "foundation/errors/error_chain.h"
#include "rows/layout/record_image.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

ErrorNumber QEFieldReader::addField(RDFieldDefinition& field) {
    if (field.getKind() != FieldKind::database && field.getKind() != FieldKind::sqlExpression)
        return setError(errors::notSupported);
    // The slot equals the field's position, which is also the index that `isNull` and `value`
    // take.
    fields_.push_back({&field, static_cast<WORD>(fields_.size())});
    return errors::none;
}

void QEFieldReader::layOutRecord() {
    // The bitmap and each value start at a multiple of 8. With three fields the bitmap takes 8
    // bytes, and a first string of 21 bytes lies at 8 and puts the next value at 32.
    const auto aligned = [](std::size_t size) { return (size + 7) / 8 * 8; };
    std::size_t size = aligned(fields_.size() / 8 + 1);
    for (BoundField& bound : fields_) {
        bound.offset = static_cast<DWORD>(size);
        const ValueType type = bound.field->valueType();
        // Strings get their full length, because `fetchNext` passes no sink for long ones.
        size += aligned(type == ValueType::string ? bound.field->valueLength() : storedLength(type));
    }
    record_.assign(size, 0);
}

ErrorNumber QEFieldReader::passProcedureValues(QEQueryBuilder& query) const {
    const auto takesValues = [](const auto& table) { return !table->table()->parameters.empty(); };
    if (std::ranges::none_of(definition_.getTables(), takesValues)) return errors::none;
    RDReportDocument& document = definition_.document();
    std::unique_ptr<ReportParameters> parameters;
    std::unique_ptr<ReportParameterValues> collected;
    // Having no parameters isn't an error: `error` is then `none`.
    if (ErrorNumber error = document.createParameters(true, parameters); error || !parameters) return error;
    if (ErrorNumber error = parameters->collectValues(document, collected)) return error;
    const auto* values = dynamic_cast<const ProcedureParameterValues*>(collected.get());
    if (!values) return errors::none;
    for (const auto& value : values->values()) {
        if (ErrorNumber error = value->isGiven() ? query.setParameterValue(*value) : errors::none)
            return error;
    }
    return errors::none;
}

ErrorNumber QEFieldReader::prepare() {
    // If a later step fails, `fetchNext` reports an error instead of reading from the former
    // query.
    binding_.reset();
    hasFetched_ = false;
    if (fields_.empty()) return setError(errors::notSupported);
    layOutRecord();

    QEQueryBuilder query(definition_);
    if (ErrorNumber error = query.prepareQuery()) return error;
    for (const BoundField& bound : fields_) {
        if (ErrorNumber error = query.addField(*bound.field)) return error;
    }
    if (ErrorNumber error = fields_.size() > 1 ? query.addLinks() : errors::none) return error;
    if (ErrorNumber error = passProcedureValues(query)) return error;
    if (ErrorNumber error = query.setDistinct(distinct_)) return error;
    auto binding = std::make_unique<QEFieldBinding>(definition_);
    if (ErrorNumber error = query.openRowset(*binding, false, false)) return error;
    binding->bind(fields_);
    // Kept only once every step has succeeded. The move leaves the binding itself in place, so the
    // column pointers in `fields_` stay valid.
    binding_ = std::move(binding);
    return errors::none;
}

ErrorNumber QEFieldReader::fetchNext(bool& gotRow) {
    gotRow = false;
    if (!binding_) return setError(errors::notSupported);
    // A new rowset is already on its first row, so the first call doesn't move.
    if (ErrorNumber error = std::exchange(hasFetched_, true) ? binding_->moveNext() : errors::none)
        return error;
    gotRow = !binding_->isAtEnd();
    return gotRow ? binding_->readRowValues(fields_, record_.data(), nullptr) : errors::none;
}

bool QEFieldReader::isNull(std::size_t index) const {
    const BoundField& bound = fields_[index];
    // The bit alone isn't enough, because memos and blobs are marked as present even if they are
    // null.
    return !isValuePresent(record_.data(), bound.slot) || !bound.column || bound.column->isNull();
}

const void* QEFieldReader::value(std::size_t index) const {
    const BoundField& bound = fields_[index];
    // A null pointer can also mean a memo or blob, whose contents aren't in the record.
    return isNull(index) || isMemoType(bound.type) || isBlobType(bound.type) ? nullptr
                                                                             : &record_[bound.offset];
}

}  // namespace varnock
