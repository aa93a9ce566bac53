// What grids, charts and maps keep for the groups of a report's data sources.
#include "foundation/errors/error_chain.h"
#include "model/analysis/analysis_object.h"
#include "model/grids/cross_tab_object.h"
#include "records/cursor/record_cursor.h"
#include "records/instances/instance_manager.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source_base.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {

DSObjectInstanceManager& DataSourceManager::getObjectInstanceManager() {
    if (!objectInstanceManager_)
        objectInstanceManager_ = std::make_unique<DSObjectInstanceManager>(document_);
    return *objectInstanceManager_;
}

ErrorNumber DataSourceManager::prepareObjectData(RecordCursor& cursor, RDReportObject& object) {
    getObjectInstanceManager().getInstance(cursor, object);
    RDCrossTabObject* crossTab = asCrossTab(&object);
    CountedPtr<DSValueGrid> grid;
    return crossTab && !crossTab->testDefinitionFields() ? cursor.getCrossTabGrid(*crossTab, grid)
                                                         : errors::none;
}

// --- Of one source

void DataSourceManager::dropObjectData(const DSDataSourceBase& source, bool staleOnly) {
    if (objectInstanceManager_) objectInstanceManager_->dropDataSource(source, staleOnly);
}

void DataSourceManager::moveObjectData(const DSDataSourceBase& from, DSDataSourceBase& to) {
    if (objectInstanceManager_) objectInstanceManager_->moveDataSource(from, to);
}

void DataSourceManager::restampObjectData(const DSDataSourceBase& source) {
    if (objectInstanceManager_) objectInstanceManager_->restampDataSource(source);
}

void DataSourceManager::dropGridsOf(const DSDataSourceBase& source) {
    if (objectInstanceManager_) objectInstanceManager_->releaseCachesOfDataSource(source);
}

void DataSourceManager::discardAllObjectData() {
    if (objectInstanceManager_) objectInstanceManager_->clear();
}

// --- In the file

ErrorNumber DataSourceManager::storeObjectData(TslvStream& stream) {
    return getObjectInstanceManager().store(stream);
}

ErrorNumber DataSourceManager::loadObjectData(TslvStream& stream) {
    return getObjectInstanceManager().load(stream);
}

// --- For the analysis

// NOT_BUILT: the stores for the grids of charts and maps, and for cross-tabs made while printing, which are
// computed anew at each request.
void DataSourceManager::discardDetailGrids() {}

void DataSourceManager::discardCrossTabData(RDGridObject& crossTab) {
    if (objectInstanceManager_) objectInstanceManager_->removeInstancesOf(crossTab);
}

void DataSourceManager::discardAnalysisData(RDAnalysisObject& object, bool removeInstances) {
    if (!objectInstanceManager_) return;
    removeInstances ? objectInstanceManager_->removeInstancesOf(object)
                    : objectInstanceManager_->releaseCachesOf(object, false);
}

}  // namespace varnock
