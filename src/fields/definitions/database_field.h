// Columns of the report's database.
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

    // To be loaded: the column comes from the database of the owner's report.
    explicit RDDatabaseFieldDefinition(RDFieldManagerBase* owner = nullptr);
    // Takes names, type and length from the column.
    RDDatabaseFieldDefinition(RDFieldManagerBase* owner, FieldDatabase* database,
                              CountedPtr<DatabaseColumn> column);
    ~RDDatabaseFieldDefinition() override;

    FieldDatabase* getDatabase() const noexcept { return database_; }
    // None only before loading.
    DatabaseColumn* getColumn() const noexcept { return column_.get(); }
    const CString& tableName() const noexcept { return tableName_; }
    void setTableName(const CString& name) { tableName_ = name; }
    // Another column takes the place of this one; the caller tells the dependants.
    void rebind(CountedPtr<DatabaseColumn> column);
    // Reads everything again from the column.
    void computeValueType();

    bool isEvaluatedBeforeReading() const override { return knownBeforeReading_; }
    bool isEvaluatedWhileReading() const override { return !knownBeforeReading_; }

    DWORD usualLength() const override;
    CString computeName() const override;
    CString getFieldDescription() const override;
    // As the database options want it: the name, the column's description or both.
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
