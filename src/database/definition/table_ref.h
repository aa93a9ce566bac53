// A table of a report's database.
#pragma once

#include "database/connections/connection_ref.h"
#include "database/definition/field_refs.h"
#include "foundation/objects/dependants.h"
#include "model/report/report_database.h"

namespace varnock {

// What tables have in common that go along with each other's logons: those that read alike at the last run.
struct TableCompanions final : Counted<TableCompanions> {
    explicit TableCompanions(bool byHost) : isGiven(byHost) {}

    // A host has logged on for them. Others find their companions anew after each run.
    const bool isGiven;
};

// Whether a host has logged on to that very table since the last run, and for which user. Settings that
// follow belong to the latest logon of all.
enum class OwnLogon { none, former, present, latest };

// Cheap to copy; it doesn't outlive its definition. The one in the definition's list stays the same while
// other tables take its place, and tells its dependants when it ends.
class QETableRef final : public CZObjectWithDependencies, public ReportTable {
public:
    QETableRef(QETablePtr table, DBDatabaseDefinition* definition)
        : table_(std::move(table)), definition_(definition) {}
    ~QETableRef() override { notifyDependants(hint::deleted); }

    const QETablePtr& table() const noexcept { return table_; }
    const CString& getName() const noexcept { return table_->name; }
    const CString& getAlias() const noexcept { return table_->alias; }
    CString getDisplayName() const { return displayNameOf(table_->alias, table_->description); }
    QETableKind getKind() const noexcept { return table_->kind; }
    bool isStoredProcedure() const noexcept { return getKind() == QETableKind::procedure; }
    bool needsConnection() const noexcept { return !table_->holdsHostRows(); }
    QEObjectRef getConnection() const { return QEObjectRef(table_->connection, definition_); }

    ErrorNumber findField(const CString& name, ColumnRefPtr& field) const;
    // In the database's order, or by name where the user wants that.
    std::vector<ColumnRefPtr> listFields() const;
    // Its place in `listFields`; -1 when it isn't there.
    LONG indexOfField(TextView name) const;

    // The file, where the connection has one, else the name with its schema.
    CString location() const override;
    CString subLocation() const override { return table_->location(); }
    ErrorNumber getDriver(std::unique_ptr<TableDriver>& driver) override;
    CString dataFile() const override { return table_->dataFile; }
    ErrorNumber setDataFile(const CString& path) override;

    // Another table takes its place, with the same companions.
    void replaceTable(QETablePtr table) { table_ = std::move(table); }

    // None for a table that has just come to its place.
    CountedPtr<const TableCompanions> companions;
    OwnLogon logon = OwnLogon::none;
    bool hasOwnLocation = false;
    // To another place with its report: what is there is a customer's, and nobody else's later.
    bool hasFollowed = false;

private:
    ColumnRefPtr refer(const QEField& field) const;

    QETablePtr table_;
    DBDatabaseDefinition* definition_;
};

}  // namespace varnock
