// What the objects of a database have in common when they change it.
#pragma once

#include "automation/frame/arguments.h"
#include "automation/frame/parents.h"
#include "database/definition/database_definition.h"

namespace varnock {

struct OfDatabase : OfReport {
    using OfReport::OfReport;
    DBDatabaseDefinition* subject() const {
        const RDReportDefinition* report = OfReport::subject();
        return report ? DBDatabaseDefinition::of(*report) : nullptr;
    }
};

// Whatever table has that place when it is asked for.
struct OfTable : OfDatabase {
    OfTable(RDReportDocument& owner, LONG place) : OfDatabase(owner), index(narrowed<WORD>(place)) {}

    DBDatabaseDefinition& database() const { return existing(subject()); }
    // E_POINTER when the report has fewer tables by now.
    QETableRef& table() const { return existing(database().getTable(index)); }
    QEObjectRef connectionToLogOn() const {
        table();
        QEObjectRef connection;
        check(database().getConnectionToLogOn(index, connection));
        return connection;
    }

    WORD index;
};

// What a host changes. E_ACCESSDENIED while a job runs its report. The change may ask the database for long,
// so it can be cancelled as a job can.
class DatabaseChange {
public:
    explicit DatabaseChange(DBDatabaseDefinition& database);
    operator DBDatabaseDefinition&() const noexcept { return database_; }
    DBDatabaseDefinition* operator->() const noexcept { return &database_; }

private:
    DBDatabaseDefinition& database_;
    const JobScope job_;
};
// Also ends the runs that were made of the saved data.
void dropSavedData(RDReportDocument& document);
// These two stand around a change of where the tables are, or how they are linked. The records are read anew;
// those at hand stay until then, and come back when the change is taken back.
void beginTableChange(DBDatabaseDefinition& database);
void endTableChange(DBDatabaseDefinition& database);
// Whatever changes a connection. Where that leads elsewhere then, it is a change of where the tables are;
// another user or password is none.
void changeConnection(RDReportDocument& document, const std::function<void()>& change);
// An object with the tag 3 becomes the table's rows; texts and other tags change nothing.
void setTableDataSource(DBDatabaseDefinition& database, std::size_t index, LONG tag, Argument data);
inline constexpr LONG rowsObjectTag = 3;

}  // namespace varnock
