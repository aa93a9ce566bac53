// A table of a report's database.
#pragma once

#include "database/connections/connection_ref.h"
#include "database/definition/field_refs.h"
#include "foundation/objects/dependants.h"
#include "model/report/report_database.h"

namespace varnock {

// A mark that tables share if a host's logon to one of them applies to all (see table_companions.cpp). Until
// a host logs on, tables share it if they use the same database and logon.
struct TableCompanions final : Counted<TableCompanions> {
    explicit TableCompanions(bool byHost) : isGiven(byHost) {}

    // Whether the mark comes from a host's logon to one of the tables. If not, the next run discards it, and
    // groups the tables again by database and logon.
    const bool isGiven;
};

// Whether a host has logged on to the table itself since the last run, and for whom. `latest` is the most
// recent logon to any table, which the host may still be completing. `present` is one for the current user,
// and `former` one for a user whom another has replaced.
enum class OwnLogon { none, former, present, latest };

// A table of a report's database. Cheap to copy, but must not outlive its database definition. The object in
// the definition's list remains when its table is replaced, and notifies its dependants when it is deleted.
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
    // Returns the fields in the database's order, or sorted by name if the user's settings say so.
    std::vector<ColumnRefPtr> listFields() const;
    // Returns the field's index in `listFields`, or -1 if there is no such field.
    LONG indexOfField(TextView name) const;

    // Returns the connection's file, or if there is none, the table's name with its schema.
    CString location() const override;
    CString subLocation() const override { return table_->location(); }
    ErrorNumber getDriver(std::unique_ptr<TableDriver>& driver) override;
    CString dataFile() const override { return table_->dataFile; }
    ErrorNumber setDataFile(const CString& path) override;

    // Replaces the table by another one, which then has the same `companions`.
    void replaceTable(QETablePtr table) { table_ = std::move(table); }

    // The mark that this table shares with those that have the same logon. Null until `noteCompanions` has
    // set it.
    CountedPtr<const TableCompanions> companions;
    OwnLogon logon = OwnLogon::none;
    bool hasOwnLocation = false;
    // Whether the table has followed its companions to another database. From then on, it follows them even
    // to a database that lacks the table: if it stayed, it could show the data of a previous customer.
    bool hasFollowed = false;

private:
    ColumnRefPtr refer(const QEField& field) const;

    QETablePtr table_;
    DBDatabaseDefinition* definition_;
};

}  // namespace varnock
