// The columns and parameters of the query engine's tables, as the fields of a report see them.
#pragma once

#include "database/engine/engine_tables.h"
#include "fields/definitions/summary_operations.h"
#include "fields/report/field_database.h"
#include "foundation/objects/observed_ptr.h"

namespace varnock {

class DBDatabaseDefinition;

// Returns the type and length that the field has in a report, whose settings may turn date-times into dates
// or strings.
ValueShape reportShapeOf(const QEField& field, const DBDatabaseDefinition* owner);

// A column of a table.
class CZComObjectRef final : public DatabaseColumn {
public:
    CZComObjectRef(QEColumn column, DBDatabaseDefinition* owner);

    const QEColumn& column() const noexcept { return column_; }
    const CString& getName() const noexcept { return column_.field.name; }
    const CString& getTableAlias() const noexcept { return column_.table->alias; }
    // Returns the name, the description or both, depending on the user's settings.
    CString getDisplayName(bool useFullName) const;

    void addRef() override { ++uses_; }
    void release() override {
        if (--uses_ == 0) delete this;
    }
    CString tableName() const override { return getTableAlias(); }
    CString columnName() const override { return getName(); }
    CString description() const override { return column_.field.description; }
    ValueType valueType() const override;
    DWORD valueLength() const override;
    DWORD usualLength() const override;

private:
    ~CZComObjectRef() override;

    QEColumn column_;
    ObservedPtr<DBDatabaseDefinition> owner_;
    std::atomic<int> uses_ = 0;
};
using ColumnRefPtr = CountedPtr<CZComObjectRef>;

// A parameter of a stored procedure or command.
class QEInterfaceHolder final : public DatabaseParameter {
public:
    QEInterfaceHolder(QETablePtr table, QEParameter parameter)
        : table_(std::move(table)), parameter_(std::move(parameter)) {}

    const QETablePtr& table() const noexcept { return table_; }
    bool isInputKind() const noexcept { return parameter_.isInput(); }

    CString name() const override { return parameter_.name; }
    CString promptText() const override { return parameter_.description; }
    // Returns `number` also for whole numbers.
    ValueType valueType() const override;
    bool allowsNull() const override { return parameter_.allowsNull; }
    bool allowsMultipleValues() const override { return parameter_.allowsMultipleValues; }
    // Databases accept no ranges as parameter values, and have no groups of parameters.
    bool allowsDiscreteValues() const override { return true; }
    bool allowsRangeValues() const override { return false; }
    bool isPlacedInGroup() const override { return false; }
    WORD groupNumber() const override { return 0; }
    bool isExclusiveGroup() const override { return false; }
    ErrorNumber getDefaultValue(ValueCopy& value) const override;
    CString serverType() const override;

private:
    QETablePtr table_;
    QEParameter parameter_;
};

// Returns "name", "description" or "name [description]", depending on the user's settings.
CString displayNameOf(const CString& name, const CString& description);

}  // namespace varnock
