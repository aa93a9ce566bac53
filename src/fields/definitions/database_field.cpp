/*
 * Binds a report field to a database column and copies the column's name, table, type and length
 * into the field, so that they remain available without the column. Loading takes the database
 * from the owner's report, then gets the column either from the database's own reader or by its
 * number. A field that ends up without a database or a column fails to load.
 */
#include "fields/definitions/database_field.h"

#include "fields/definitions/field_records.h"
#include "fields/manager/field_manager_base.h"
#include "fields/report/field_database.h"
#include "foundation/archives/archive_fields.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDDatabaseFieldDefinitionBase, RDFieldDefinition)
VARNOCK_STORED_CLASS_RECORD(RDDatabaseFieldDefinition, RDDatabaseFieldDefinitionBase)

namespace {

constexpr RecordKind baseRecord{.tag = 114};
constexpr RecordKind databaseFieldRecord{.tag = 115, .width = LengthWidth::four};
constexpr ErrorNumber noDatabaseInformation{31820};

}  // namespace

CString RDDatabaseFieldDefinitionBase::getShortName() const {
    // If the field has no short name of its own, returns the column's name, its description or both, as the
    // database options say.
    const CString name = RDFieldDefinition::getShortName();
    // A short name equal to the brace name counts as having none of its own.
    if (name != getBraceName()) return name;
    const CString displayed = getDatabaseDisplayName(false);
    return displayed.empty() ? name : displayed;
}

void RDDatabaseFieldDefinitionBase::fields(RecordFields& record) {
    rootRecord(record, *this);
}

RecordKind RDDatabaseFieldDefinitionBase::recordKind() const {
    return baseRecord;
}

ErrorNumber RDDatabaseFieldDefinitionBase::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDFieldDefinition::loadArchive(archive));
    fields.version();
    return fields.error();
}

RDDatabaseFieldDefinition::RDDatabaseFieldDefinition(RDFieldManagerBase* owner)
    : RDDatabaseFieldDefinitionBase(owner) {}

RDDatabaseFieldDefinition::RDDatabaseFieldDefinition(RDFieldManagerBase* owner, FieldDatabase* database,
                                                     DatabaseColumnPtr column)
    : RDDatabaseFieldDefinitionBase(owner), database_(database) {
    rebind(std::move(column));
}

RDDatabaseFieldDefinition::~RDDatabaseFieldDefinition() = default;

// Returns null without an owner or a report; both ways of loading turn that into an error.
FieldDatabase* RDDatabaseFieldDefinition::ownersDatabase() const {
    ReportInterface* report = owner() ? owner()->getReport() : nullptr;
    return report ? report->getDatabase() : nullptr;
}

void RDDatabaseFieldDefinition::rebind(DatabaseColumnPtr column) {
    column_ = std::move(column);
    computeValueType();
}

// Needs a column; callers check `column_` first.
void RDDatabaseFieldDefinition::takeTableFromColumn() {
    tableName_ = column_->tableName();
    knownBeforeReading_ = column_->isKnownBeforeReading();
}

// Without a column, the name, type and length keep their last values, so rebinding to null doesn't
// clear them.
void RDDatabaseFieldDefinition::computeValueType() {
    if (!column_) return;
    takeTableFromColumn();
    setName(column_->columnName());
    storeValueType(column_->valueType());
    storeValueLength(column_->valueLength());
}

DWORD RDDatabaseFieldDefinition::usualLength() const {
    return column_ ? column_->usualLength() : valueLength();
}

// The stored name is the column's name alone, so the result loses its qualification when there is
// no column.
CString RDDatabaseFieldDefinition::computeName() const {
    return column_ ? column_->qualifiedName() : storedName();
}

CString RDDatabaseFieldDefinition::getFieldDescription() const {
    return column_ ? column_->description() : CString();
}

// For a column Qty described as Units sold, the result is Units sold, Qty [Units sold] or Qty,
// depending on the option. `qualified` has no effect when only the description is shown.
CString RDDatabaseFieldDefinition::getDatabaseDisplayName(bool qualified) const {
    if (!column_) return {};
    CString name = qualified ? column_->qualifiedName() : column_->columnName();
    const CString description = column_->description();
    if (description.empty() || !database_) return name;
    switch (database_->getColumnDisplay()) {
        case ColumnDisplay::description:
            return description;
        case ColumnDisplay::nameAndDescription:
            return name + u" [" + description + u"]";
        default:
            return name;
    }
}

void RDDatabaseFieldDefinition::fields(RecordFields& record) {
    record.record(baseRecord, [this](RecordFields& inner) { RDDatabaseFieldDefinitionBase::fields(inner); });
    // Saving uses the database that the field already has.
    if (record.loading()) database_ = ownersDatabase();
    if (!database_) return record.fail(noDatabaseInformation);
    if (record.loading() && !database_->usesColumnNumbers()) {
        record.custom(
            [this](TslvStream& stream) {
                // The type and length come from the base record, which therefore has to be read
                // before this.
                return database_->loadColumn(stream, valueType(), valueLength(), column_);
            },
            [](TslvStream&) { return errors::notSupported; });
    } else {
        DWORD number = 0;
        if (!record.loading()) {
            // The number must be known before the next call writes it. Saving uses numbers even if
            // the database reads its columns without them.
            record.fail(column_ ? database_->getColumnNumber(*column_, number) : noDatabaseInformation);
        }
        record.int32(number);
        // Skips the lookup after a failed read, when `number` isn't a value from the record.
        if (record.loading() && !record.error()) record.fail(database_->getColumnByNumber(number, column_));
    }
    if (!record.loading() || record.error()) return;
    if (!column_) return record.fail(noDatabaseInformation);
    // Takes only the table's data from the column, so that the name, type and length stay as the
    // record gave them.
    takeTableFromColumn();
}

RecordKind RDDatabaseFieldDefinition::recordKind() const {
    return databaseFieldRecord;
}

ErrorNumber RDDatabaseFieldDefinition::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDDatabaseFieldDefinitionBase::loadArchive(archive));
    fields.version();
    // Archives have no column numbers, so the database reads the column itself, again with the
    // type and length that the base class has loaded.
    fields.custom([this](CArchive& inner) {
        database_ = ownersDatabase();
        if (!database_) return noDatabaseInformation;
        if (ErrorNumber error = database_->loadColumn(inner, valueType(), valueLength(), column_))
            return error;
        if (!column_) return noDatabaseInformation;
        takeTableFromColumn();
        return errors::none;
    });
    return fields.error();
}

ErrorNumber RDDatabaseFieldDefinition::writeDescription(TslvStream& stream) const {
    return saveDescription(stream, 600, *this, [this](RecordFields& record) {
        // The record functions take references that they could also load into, so this const
        // method passes them local copies.
        CString table = tableName_;
        // A field that is in use and evaluated before reading gets 1 | 2 = 3.
        BYTE flags = (useCount() > 0 ? 1 : 0) | (isEvaluatedBeforeReading() ? 2 : 0);
        record.string(table);
        record.int8(flags);
    });
}

}  // namespace varnock
