// What the objects of a database have in common when they change it.
#pragma once

#include "automation/frame/arguments.h"
#include "automation/frame/parents.h"
#include "database/definition/database_definition.h"
#include "foundation/objects/observed_ptr.h"

namespace varnock {

struct OfDatabase : OfReport {
    using OfReport::OfReport;
    DBDatabaseDefinition* subject() const {
        const RDReportDefinition* report = OfReport::subject();
        return report ? DBDatabaseDefinition::of(*report) : nullptr;
    }
};

// The same table wherever it stands, under whatever alias, and also when its data comes from elsewhere.
class OfTable : public OfDatabase {
public:
    // One of those that the database lists.
    OfTable(DBDatabaseDefinition& database, QETableRef& table)
        : OfDatabase(database.document()), table_(&table) {}

    // None once the table is deleted: every member answers E_POINTER then.
    DBDatabaseDefinition* subject() const { return table_ ? OfDatabase::subject() : nullptr; }
    DBDatabaseDefinition& database() const { return existing(subject()); }
    QETableRef& table() const { return existing(table_.get()); }
    WORD index() const { return static_cast<WORD>(database().findTableIndex(table().table())); }
    QEObjectRef connectionToLogOn(bool isSetting = false) const {
        QEObjectRef connection;
        check(database().getConnectionToLogOn(index(), connection, isSetting));
        return connection;
    }

private:
    ObservedPtr<QETableRef> table_;
};

// What a host changes. E_ACCESSDENIED while a job runs its report, and E_POINTER once somebody who heard of
// the change has deleted the subreport. The change may ask the database for long, so it can be cancelled as a
// job can.
class DatabaseChange {
public:
    explicit DatabaseChange(DBDatabaseDefinition& database);
    operator DBDatabaseDefinition&() const { return existing(database_.get()); }
    DBDatabaseDefinition* operator->() const { return &existing(database_.get()); }

private:
    const ObservedPtr<DBDatabaseDefinition> database_;
    const JobScope job_;
};

// These two stand around a change of where the tables are, or how they are linked. The records are read anew;
// those at hand stay until then, and come back when the change is taken back.
void beginTableChange(DBDatabaseDefinition& database);
void endTableChange(DBDatabaseDefinition& database, bool withLogon = false);
// Whatever changes a connection, for the whole report with its subreports and cubes. Where it leads elsewhere
// then, or somebody else logs on, the records are read anew.
void changeConnection(RDReportDocument& document, const std::function<void()>& change);
// Gives one table another place. The cubes that stood where it did go along, and once none of the report's
// tables is left there, those of its subreports.
void moveTable(DBDatabaseDefinition& database, std::size_t index, const std::function<void()>& move);
// An object with the tag 3 becomes the table's rows; texts and other tags change nothing.
void setTableDataSource(DBDatabaseDefinition& database, std::size_t index, LONG tag, Argument data);
inline constexpr LONG rowsObjectTag = 3;

}  // namespace varnock
