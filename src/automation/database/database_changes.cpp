#include "automation/database/database_changes.h"

#include "automation/frame/explained_refusal.h"
#include "automation/frame/parents.h"
#include "cubes/facts/cube_logon.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"

namespace varnock {

namespace {

using Moves = std::vector<ConnectionChange::Move>;

// Answers whether a cube has gone along.
bool moveCubes(const DBDatabaseDefinition& database, const Moves& moves) {
    bool isAny = false;
    for (const OlapCubePtr& cube : database.report().getOlapCubes()->cubes()) {
        isAny |= std::ranges::any_of(
            moves, [&](const ConnectionChange::Move& one) { return moveCubeAlong(*cube, one.from, one.to); });
    }
    return isAny;
}

void discardCubeData(const DBDatabaseDefinition& database) {
    static_cast<DataDocument&>(database.document()).dataSourceManager().discardCubeData();
}

}  // namespace

DatabaseChange::DatabaseChange(DBDatabaseDefinition& database)
    : database_(database), job_(database.document().jobCancel()) {
    requireNoJob(database.document());
}

void beginTableChange(DBDatabaseDefinition& database) {
    static_cast<DataDocument&>(database.document()).dataSourceManager().beginTableChange();
}

void endTableChange(DBDatabaseDefinition& database, bool withLogon) {
    auto& document = static_cast<DataDocument&>(database.document());
    document.discardViewFormatInfos();
    // It shows a page of the former records.
    if (CZSummaryInfo* const summary = document.rootReport().summaryInfo()) summary->setThumbnail({});
    document.dataSourceManager().endTableChange(withLogon);
}

void changeConnection(RDReportDocument& document, const std::function<void()>& change) {
    RDReportDefinition* report = document.reportDefinition();
    DBDatabaseDefinition* database = report ? DBDatabaseDefinition::of(*report) : nullptr;
    if (!database) return change();
    const ConnectionChange connections(*database);
    beginTableChange(*database);
    change();
    const Moves moves = connections.moves();
    std::vector<DBDatabaseDefinition*> databases{database}, changed{database}, ofCubes;
    for (const DataDocument* subreport : static_cast<DataDocument&>(document).subreportDocuments())
        databases.push_back(DBDatabaseDefinition::of(*subreport->reportDefinition()));
    for (DBDatabaseDefinition* each : databases) {
        if (!each) continue;
        const bool haveTablesMoved = each->follow(moves), haveCubesMoved = moveCubes(*each, moves);
        if (haveCubesMoved) ofCubes.push_back(each);
        if (each != database && (haveTablesMoved || haveCubesMoved)) changed.push_back(each);
    }
    // The job that is under way keeps the records that it has. The next one finds out.
    if (document.isProcessing() || document.isInOperation() ||
        std::ranges::none_of(moves, &ConnectionChange::Move::bringsOtherRecords))
        return;
    const bool isSameReader = std::ranges::all_of(moves, &ConnectionChange::Move::hasSameReader);
    std::ranges::for_each(ofCubes, [](const DBDatabaseDefinition* each) { discardCubeData(*each); });
    for (DBDatabaseDefinition* each : changed) endTableChange(*each, !isSameReader);
    for (DBDatabaseDefinition* each : changed) each->report().changed(ReportChange::tableLocation);
}

void moveTable(DBDatabaseDefinition& database, const std::function<void()>& move) {
    const ConnectionChange connections(database);
    beginTableChange(database);
    move();
    if (moveCubes(database, connections.moves())) discardCubeData(database);
    endTableChange(database);
    database.report().changed(ReportChange::tableLocation);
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
