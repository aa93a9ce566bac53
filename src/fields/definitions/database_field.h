// Fields that show columns of the report's database.
#pragma once

#include "fields/definitions/field_definition.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class DatabaseColumn;
class FieldDatabase;

class RDDatabaseFieldDefinitionBase : public RDFieldDefinition {
    VARNOCK_RUNTIME_CLASS(RDDatabaseFieldDefinitionBase)

    using RDFieldDefinition::RDFieldDefinition;

    FieldKind getKind() const override { return FieldKind::database; }
    bool isEvaluatedWhileReading() const override { return true; }
    CString getShortName() const override;
    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber loadArchive(CArchive& archive) override;
};

class RDDatabaseFieldDefinition : public RDDatabaseFieldDefinitionBase {
    VARNOCK_RUNTIME_CLASS(RDDatabaseFieldDefinition)

    // Creates an empty field for loading, which gets its column from the database of the owner's report.
    explicit RDDatabaseFieldDefinition(RDFieldManagerBase* owner = nullptr);
    // Takes names, type and length from the column.
    RDDatabaseFieldDefinition(RDFieldManagerBase* owner, FieldDatabase* database,
                              CountedPtr<DatabaseColumn> column);
    ~RDDatabaseFieldDefinition() override;

    FieldDatabase* getDatabase() const noexcept { return database_; }
    // Null only before loading.
    DatabaseColumn* getColumn() const noexcept { return column_.get(); }
    const CString& tableName() const noexcept { return tableName_; }
    void setTableName(const CString& name) { tableName_ = name; }
    // Replaces the column. The caller notifies the dependants.
    void rebind(CountedPtr<DatabaseColumn> column);
    // Updates the names, type and length from the column.
    void computeValueType();

    bool isEvaluatedBeforeReading() const override { return knownBeforeReading_; }
    bool isEvaluatedWhileReading() const override { return !knownBeforeReading_; }

    DWORD usualLength() const override;
    CString computeName() const override;
    CString getFieldDescription() const override;
    // Returns the column's name, its description or both, as the database options say.
    CString getDatabaseDisplayName(bool qualified) const override;

    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeDescription(TslvStream& stream) const override;

private:
    FieldDatabase* ownersDatabase() const;
    void takeTableFromColumn();

    FieldDatabase* database_ = nullptr;
    CountedPtr<DatabaseColumn> column_;
    CString tableName_;
    bool knownBeforeReading_ = false;
};

}  // namespace varnock
