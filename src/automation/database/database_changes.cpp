#include "automation/database/database_changes.h"

#include "automation/frame/explained_refusal.h"
#include "automation/frame/parents.h"
#include "cubes/facts/cube_logon.h"
#include "foundation/objects/observed_ptr.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"

namespace varnock {

namespace {

using Moves = ConnectionChange::Moves;

// Moves the OLAP cubes that read from the old places of moved tables to the new places. Returns whether there
// were any.
bool moveCubes(const DBDatabaseDefinition& database, const Moves& moves) {
    bool isAny = false;
    for (const OlapCubePtr& cube : database.report().getOlapCubes()->cubes()) {
        isAny |= std::ranges::any_of(
            moves, [&](const ConnectionChange::Move& one) { return moveCubeAlong(*cube, one.from, one.to); });
    }
    return isAny;
}

// Collects the databases of a report and its subreports that a move affects, because their tables or cubes
// are moved along.
struct Followers {
    Followers(DBDatabaseDefinition& first, const Moves& firstMoves) : changed{&first}, all(firstMoves) {}

    void add(DBDatabaseDefinition& database) {
        if (std::ranges::find(changed, &database) == changed.end()) changed.push_back(&database);
    }
    void take(DBDatabaseDefinition& database, const Moves& moves) {
        const Moves own = database.follow(moves);
        const bool haveCubesMoved = moveCubes(database, moves);
        if (haveCubesMoved) ofCubes.push_back(&database);
        if (!own.empty() || haveCubesMoved) add(database);
        std::ranges::copy(own, std::back_inserter(all));
    }
    void takeSubreports(const DBDatabaseDefinition& leading, const Moves& moves) {
        for (const DataDocument* subreport :
             static_cast<DataDocument&>(leading.document()).subreportDocuments()) {
            DBDatabaseDefinition* const database = DBDatabaseDefinition::of(*subreport->reportDefinition());
            if (database) take(*database, moves);
        }
    }
    bool bringOtherRecords() const {
        return std::ranges::any_of(all, &ConnectionChange::Move::bringsOtherRecords);
    }
    void readAnew() const {
        const bool withLogon = !std::ranges::all_of(all, &ConnectionChange::Move::hasSameReader);
        for (const DBDatabaseDefinition* each : ofCubes)
            static_cast<DataDocument&>(each->document()).dataSourceManager().discardCubeData();
        for (DBDatabaseDefinition* each : changed) endTableChange(*each, withLogon);
        // Observes the databases, because a notified host may delete a subreport.
        for (const auto& each :
             std::vector<ObservedPtr<DBDatabaseDefinition>>(changed.begin(), changed.end())) {
            if (each) each->report().changed(ReportChange::tableLocation);
        }
    }

    std::vector<DBDatabaseDefinition*> changed, ofCubes;
    Moves all;
};

}  // namespace

DatabaseChange::DatabaseChange(DBDatabaseDefinition& database)
    : database_(&database), job_(database.document().jobCancel()) {
    requireNoJob(database.document());
}

void beginTableChange(DBDatabaseDefinition& database) {
    static_cast<DataDocument&>(database.document()).dataSourceManager().beginTableChange();
}

void endTableChange(DBDatabaseDefinition& database, bool withLogon) {
    static_cast<DataDocument&>(database.document()).dataSourceManager().endTableChange(withLogon);
}

void changeConnection(RDReportDocument& document, const std::function<void()>& change) {
    RDReportDefinition* report = document.reportDefinition();
    DBDatabaseDefinition* database = report ? DBDatabaseDefinition::of(*report) : nullptr;
    if (!database) return change();
    const ConnectionChange connections(*database);
    beginTableChange(*database);
    change();
    const Moves moves = connections.moves();
    Followers followers(*database, moves);
    followers.take(*database, moves);
    followers.takeSubreports(*database, moves);
    // Keeps the records while a job runs. The next run notices the change.
    if (document.isProcessing() || document.isInOperation() || !followers.bringOtherRecords()) return;
    followers.readAnew();
}

void moveTable(DBDatabaseDefinition& database, std::size_t index, const std::function<void()>& move) {
    const ConnectionChange connections(database);
    const ObservedPtr<QETableRef> table(database.getTables()[index].get());
    const CString schema = table->table()->schema;
    beginTableChange(database);
    move();
    existing(table.get()).hasOwnLocation = true;
    // Looks up the index again, because a host that was asked about missing fields may have added or deleted
    // tables.
    index = static_cast<std::size_t>(database.findTableIndex(table->table()));
    const Moves moves = connections.moves();
    Followers followers(database, moves);
    if (moveCubes(database, moves)) followers.ofCubes.push_back(&database);
    // Moves the subreports' tables, too, if the new path leads to the same records, or if no table of the
    // report still reads from the old database.
    if (!moves.empty() && (!followers.bringOtherRecords() || database.leaveCompanions(index)))
        followers.takeSubreports(database, moves);
    for (DBDatabaseDefinition* subreport : database.followSchema(index, schema)) followers.add(*subreport);
    followers.readAnew();
}

void setTableDataSource(DBDatabaseDefinition& database, std::size_t index, LONG tag, Argument data) {
    const std::optional<IUnknown*> object = data.find<IUnknown*>();
    require(
        object || data.find<TextView>(), E_NOTIMPL,
        u"The rows of a table come from an object with Fields, EOF and MoveNext. For another file, set the "
        u"table's Location.");
    if (object && tag == rowsObjectTag) {
        beginTableChange(database);
        check(database.setDataSource(index, existing(*object)));
        endTableChange(database);
    }
    database.report().changed(ReportChange::tableLocation);
}

}  // namespace varnock
