#include "automation/database/database_changes.h"

#include "automation/frame/explained_refusal.h"
#include "automation/frame/parents.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"

namespace varnock {

DatabaseChange::DatabaseChange(DBDatabaseDefinition& database)
    : database_(database), job_(database.document().jobCancel()) {
    requireNoJob(database.document());
}

void beginTableChange(DBDatabaseDefinition& database) {
    static_cast<DataDocument&>(database.document()).dataSourceManager().beginTableChange();
}

void endTableChange(DBDatabaseDefinition& database) {
    auto& document = static_cast<DataDocument&>(database.document());
    document.discardViewFormatInfos();
    document.dataSourceManager().endTableChange();
}

void changeConnection(RDReportDocument& document, const std::function<void()>& change) {
    RDReportDefinition* report = document.reportDefinition();
    DBDatabaseDefinition* database = report ? DBDatabaseDefinition::of(*report) : nullptr;
    // The job that is under way keeps the records that it has.
    if (!database || document.isProcessing() || document.isInOperation()) return change();
    beginTableChange(*database);
    change();
    if (!static_cast<DataDocument&>(document).dataSourceManager().haveTablesChanged()) return;
    endTableChange(*database);
    report->changed(ReportChange::tableLocation);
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
