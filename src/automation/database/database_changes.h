// What all automation objects for databases use: base classes that refer to a database or a table, and the
// steps of a change.
#pragma once

#include <cassert>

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

// Refers to a table, even after its index, alias or location has changed.
class OfTable : public OfDatabase {
public:
    OfTable(DBDatabaseDefinition& database, QETableRef& table)
        : OfDatabase(database.document()), table_(&table) {
        assert(database.findTableIndex(table.table()) >= 0);
    }

    // Null once the table is deleted, so that every member returns E_POINTER.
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

// The scope of a host's change to a database definition. The change can be cancelled like a job, because the
// database may take long to answer. Refuses with E_ACCESSDENIED while a job runs the report. The operators
// refuse with E_POINTER if a host has meanwhile deleted the subreport to which the database belongs.
class DatabaseChange {
public:
    explicit DatabaseChange(DBDatabaseDefinition& database);
    operator DBDatabaseDefinition&() const { return existing(database_.get()); }
    DBDatabaseDefinition* operator->() const { return &existing(database_.get()); }

private:
    const ObservedPtr<DBDatabaseDefinition> database_;
    const JobScope job_;
};

// Call these two before and after a change of the tables' places or links. The next run then reads the
// records again. Until then the old ones are kept, in case the change is undone.
void beginTableChange(DBDatabaseDefinition& database);
void endTableChange(DBDatabaseDefinition& database, bool withLogon = false);
// Makes a change of a connection, and applies it to the whole report with its subreports and cubes. If a
// connection then leads to another place or user, the records are read again.
void changeConnection(RDReportDocument& document, const std::function<void()>& change);
// Moves one table to another place, along with the cubes that read from its old place. Once none of the
// report's tables is left there, those of its subreports are moved, too.
void moveTable(DBDatabaseDefinition& database, std::size_t index, const std::function<void()>& move);
// Makes the table read its rows from the object `data`. Has no effect if `data` is a text or `tag` isn't 3.
void setTableDataSource(DBDatabaseDefinition& database, std::size_t index, LONG tag, Argument data);
inline constexpr LONG rowsObjectTag = 3;

}  // namespace varnock
