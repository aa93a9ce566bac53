// What grids, charts and maps keep for the groups of a report's data sources.
#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "model/analysis/analysis_object.h"
#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"
#include "records/cursor/record_cursor.h"
#include "records/document/data_document.h"
#include "records/instances/instance_manager.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source_base.h"
#include "totals/cross_tabs/value_grid.h"
#include "totals/grid_stores/cross_tab_grid_manager.h"

namespace varnock {

DSObjectInstanceManager& DataSourceManager::getObjectInstanceManager() {
    if (!objectInstanceManager_)
        objectInstanceManager_ = std::make_unique<DSObjectInstanceManager>(document_);
    return *objectInstanceManager_;
}

DSCrossTabGridManager& DataSourceManager::getCrossTabGridManager() {
    if (!crossTabGridManager_) crossTabGridManager_ = std::make_unique<DSCrossTabGridManager>(document_);
    return *crossTabGridManager_;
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
    if (crossTabGridManager_) crossTabGridManager_->removeGridsOfDataSource(source.handle());
}

void DataSourceManager::discardAllObjectData() {
    if (objectInstanceManager_) objectInstanceManager_->clear();
    if (crossTabGridManager_) crossTabGridManager_->discardAll();
}

// --- In the file

ErrorNumber DataSourceManager::storeObjectData(TslvStream& stream) {
    if (ErrorNumber error = getObjectInstanceManager().store(stream)) return error;
    const auto needsPrinting = [](RDGridObject* object) {
        const RDCrossTabObject* crossTab = asCrossTab(object);
        return crossTab && !crossTab->testDefinitionFields();
    };
    if (std::ranges::none_of(report().crossTabs(), needsPrinting)) {
        if (crossTabGridManager_) crossTabGridManager_->discardAll();
        return errors::none;
    }
    return getCrossTabGridManager().save(stream, [this](DWORD handle) {
        const auto found = storedIndexes_.find(handle);
        return found == storedIndexes_.end() ? std::nullopt : std::optional(found->second);
    });
}

ErrorNumber DataSourceManager::loadObjectData(TslvStream& stream) {
    if (ErrorNumber error = getObjectInstanceManager().load(stream)) return error;
    if (report().crossTabs().empty()) return errors::none;
    const ErrorNumber unreadable = getCrossTabGridManager().load(stream, [this](WORD index) {
        const DSDataSourceBase* source = getDataSourceAt(index);
        return source ? std::optional(source->handle()) : std::nullopt;
    });
    // The records are sound without the grids, which are computed from them again.
    if (unreadable) clearCurrentError();
    return errors::none;
}

// --- For the analysis

// NOT_BUILT: the store for the grids of charts and maps.
void DataSourceManager::discardDetailGrids() {}

void DataSourceManager::discardCrossTabData(RDGridObject& crossTab) {
    if (objectInstanceManager_) objectInstanceManager_->removeInstancesOf(crossTab);
    RDCrossTabObject* withGrids = asCrossTab(&crossTab);
    if (crossTabGridManager_ && withGrids) crossTabGridManager_->removeGrids(*withGrids);
}

void DataSourceManager::discardAnalysisData(RDAnalysisObject& object, bool removeInstances) {
    if (!objectInstanceManager_) return;
    removeInstances ? objectInstanceManager_->removeInstancesOf(object)
                    : objectInstanceManager_->releaseCachesOf(object, false);
}

}  // namespace varnock
