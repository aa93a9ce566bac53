#include "fields/definitions/sql_expression_field.h"

#include <algorithm>

#include "fields/definitions/field_records.h"
#include "fields/definitions/sql_column_scan.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDSQLExpressionFieldDefinition, RDFieldDefinition)

namespace {

constexpr RecordKind sqlExpressionRecord{.tag = 129, .width = LengthWidth::four};
constexpr ErrorNumber expressionNotCompiled{31492};

}  // namespace

RDSQLExpressionFieldDefinition::RDSQLExpressionFieldDefinition(RDFieldManagerBase* owner, const CString& name)
    : RDFieldDefinition(owner) {
    setName(name);
}

void RDSQLExpressionFieldDefinition::setSQLText(const CString& text) {
    if (text == sqlText_) return;
    const CString old = std::exchange(sqlText_, text);
    prepared_ = false;
    notifyDependants(hint::textChanged, reinterpret_cast<WordParam>(&old));
}

ErrorNumber RDSQLExpressionFieldDefinition::failPreparation(ErrorNumber cause) {
    prepared_ = false;
    return setError(expressionNotCompiled, cause);
}

ErrorNumber RDSQLExpressionFieldDefinition::prepare() {
    auto* manager = objectCast<RDFieldManager>(owner());
    if (!manager || manager->defersCompiling()) return errors::none;
    FieldDatabase* database = manager->getDatabase();
    std::vector<DatabaseColumnPtr> columns;
    if (!database || database->getColumns(columns)) return setError(expressionNotCompiled);

    std::vector<CatalogueColumn> catalogue;
    for (const DatabaseColumnPtr& column : columns)
        catalogue.push_back({column->tableName(), column->columnName()});
    // Collects the columns that `findReferencedColumns` recognizes; the database checks everything else.
    std::vector<RDFieldDefinition*> used;
    for (const CString& reference : findReferencedColumns(sqlText_, catalogue)) {
        RDFieldDefinition* field = nullptr;
        if (ErrorNumber error = manager->findOrCreateDatabaseFieldByName(reference, field); error || !field)
            return failPreparation(error);
        if (std::ranges::find(used, field) == used.end()) used.push_back(field);
    }
    ValueType type = ValueType::none;
    DWORD length = 0;
    if (ErrorNumber error = database->checkSQLExpression(sqlText_, used, type, length))
        return failPreparation(error);
    setValueType(type);
    setValueLength(length);
    if (useCount() > 0) setUsedFields(used);
    prepared_ = useCount() > 0;
    return errors::none;
}

void RDSQLExpressionFieldDefinition::setValueType(ValueType type) {
    const ValueType old = valueType();
    if (type == old) return;
    storeValueType(type);
    notifyDependants(hint::valueTypeChanged, static_cast<WordParam>(old));
    notifyDependants(hint::fieldNameOrTypeChanged);
}

void RDSQLExpressionFieldDefinition::setValueLength(DWORD length) {
    const DWORD old = valueLength();
    if (length == old) return;
    storeValueLength(length);
    notifyDependants(hint::stateChanged, old);
}

std::vector<RDFieldDefinition*> RDSQLExpressionFieldDefinition::usedFields() const {
    std::vector<RDFieldDefinition*> fields;
    for (const FieldReference& reference : usedFields_) {
        if (reference) fields.push_back(reference.get());
    }
    return fields;
}

// Claims the new fields before it releases the old ones.
void RDSQLExpressionFieldDefinition::setUsedFields(const std::vector<RDFieldDefinition*>& fields,
                                                   FieldClaim claim) {
    std::list<FieldReference> references;
    for (RDFieldDefinition* field : fields) references.emplace_back(field, claim, this);
    usedFields_.swap(references);
}

void RDSQLExpressionFieldDefinition::addUse() {
    RDFieldDefinition::addUse();
    if (useCount() > 1) return;
    // Ignores the error: reading the records prepares the expression again and reports what is wrong.
    if (prepared_)
        setUsedFields(usedFields());
    else
        prepare().ignore();
}

void RDSQLExpressionFieldDefinition::releaseUse() {
    RDFieldDefinition::releaseUse();
    if (useCount() > 0) return;
    // Holds the columns of a prepared expression, which stays prepared because the database may not be
    // available for its next use.
    setUsedFields(prepared_ ? usedFields() : std::vector<RDFieldDefinition*>(), FieldClaim::hold);
}

void RDSQLExpressionFieldDefinition::update(CZObject* sender, DWORD hint1, WordParam) {
    const auto isSender = [sender](const FieldReference& reference) { return reference.get() == sender; };
    if (hint1 == hint::deleted) {
        usedFields_.remove_if(isSender);
        prepared_ = false;
    } else if (std::ranges::any_of(usedFields_, isSender)) {
        if (useCount() == 0 || (owner() && owner()->defersCompiling())) {
            prepared_ = false;
            notifyDependants(hint::usedFormulaChanged);
        } else {
            prepare().ignore();
        }
    }
}

void RDSQLExpressionFieldDefinition::fields(RecordFields& record) {
    rootRecord(record, *this);
    record.string(sqlText_);
    record.int16(prepared_);
    std::vector<StoredFieldReference> stored;
    for (const FieldReference& reference : usedFields_) stored.emplace_back(reference.get());
    record.list16(stored, [&](StoredFieldReference& reference) { reference.fields(record); });
    PendingFieldReferences references;
    for (StoredFieldReference& reference : stored) references.add(std::move(reference));
    handOverReferences(record, *this, std::move(references));
}

RecordKind RDSQLExpressionFieldDefinition::recordKind() const {
    return sqlExpressionRecord;
}

ErrorNumber RDSQLExpressionFieldDefinition::resolveFieldReferences(const PendingFieldReferences& references) {
    std::vector<RDFieldDefinition*> used;
    for (const StoredFieldReference& reference : references) {
        RDFieldDefinition* field = nullptr;
        if (ErrorNumber error = reference.resolve(*owner(), field)) return error;
        // Fails for fields that aren't database columns, because an SQL expression can't use them.
        if (field && field->getKind() != FieldKind::database) return errors::wrongVersion;
        if (field && std::ranges::find(used, field) == used.end()) used.push_back(field);
    }
    // Marks the columns as used even if nothing uses the expression yet, because the objects that use it are
    // loaded after the fields.
    setUsedFields(used);
    return errors::none;
}

}  // namespace varnock
