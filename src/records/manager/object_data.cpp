// The data that grids, charts and maps store for the groups of a report's data sources.
#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "model/analysis/analysis_object.h"
#include "model/grids/cross_tab_object.h"
#include "model/olap/cube_access.h"
#include "model/report/report_definition.h"
#include "records/cursor/record_cursor.h"
#include "records/document/data_document.h"
#include "records/instances/grid_manager.h"
#include "records/instances/instance_manager.h"
#include "records/instances/olap_instance.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "totals/cross_tabs/value_grid.h"
#include "totals/grid_stores/cross_tab_grid_manager.h"
#include "totals/olap/olap_grid_manager.h"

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

DSOlapGridManager& DataSourceManager::getOlapGridManager() {
    if (!olapGridManager_) olapGridManager_ = std::make_unique<DSOlapGridManager>(document_);
    return *olapGridManager_;
}

DSGridManager& DataSourceManager::getGridManager() {
    if (!gridManager_) gridManager_ = std::make_unique<DSGridManager>(document_);
    return *gridManager_;
}

ErrorNumber DataSourceManager::prepareObjectData(RecordCursor& cursor, RDReportObject& object) {
    if (auto* analysis = objectCast<RDAnalysisObject>(&object)) {
        // Skips objects that need values from printing, because they get their data when pages are formatted.
        BoundInstance bound;
        return analysis->needsValuesOfPrinting() ? errors::none : bindInstance(cursor, *analysis, bound);
    }
    getObjectInstanceManager().getInstance(cursor, object);
    RDCrossTabObject* crossTab = asCrossTab(&object);
    CountedPtr<DSValueGrid> grid;
    if (RDOlapGridObject* ofCube = asOlapGrid(&object)) return getOlapGrid(cursor, *ofCube, grid);
    return crossTab && !crossTab->testDefinitionFields() ? cursor.getCrossTabGrid(*crossTab, grid)
                                                         : errors::none;
}

// --- The data of one source

void DataSourceManager::dropObjectData(const DSDataSourceBase& source, bool staleOnly) {
    if (objectInstanceManager_) objectInstanceManager_->dropDataSource(source, staleOnly);
    if (gridManager_) gridManager_->dropDataSource(source, staleOnly);
}

void DataSourceManager::moveObjectData(const DSDataSourceBase& from, DSDataSourceBase& to) {
    if (objectInstanceManager_) objectInstanceManager_->moveDataSource(from, to);
    // Deletes the grids of `from`, because they aren't valid for another source.
    if (gridManager_) gridManager_->dropDataSource(from, false);
}

void DataSourceManager::restampObjectData(const DSDataSourceBase& source) {
    if (objectInstanceManager_) objectInstanceManager_->restampDataSource(source);
    if (gridManager_) gridManager_->restampDataSource(source);
}

void DataSourceManager::dropGridsOf(const DSDataSourceBase& source) {
    if (objectInstanceManager_) objectInstanceManager_->releaseCachesOfDataSource(source);
    if (gridManager_) gridManager_->removeGridsOfDataSource(source);
    if (crossTabGridManager_) crossTabGridManager_->removeGridsOfDataSource(source.handle());
}

void DataSourceManager::discardAllObjectData() {
    if (objectInstanceManager_) objectInstanceManager_->clear();
    if (gridManager_) gridManager_->clear();
    if (crossTabGridManager_) crossTabGridManager_->discardAll();
    discardCubeData();
}

void DataSourceManager::discardCubeData() {
    if (olapGridManager_) olapGridManager_->discardAll();
    if (!document_.reportDefinition()) return;
    for (const OlapCubePtr& cube : report().getOlapCubes()->cubes()) cube->closeConnections();
}

void DataSourceManager::setCubeDataAside() {
    if (olapGridManager_) olapGridManager_->setGridsAside();
    for (const OlapCubePtr& cube : report().getOlapCubes()->cubes()) cube->setConnectionAside();
}

ErrorNumber DataSourceManager::reopenCubes() {
    if (!document_.reportDefinition()) return errors::none;
    // Lists the cubes before opening them, because opening a cube may show a dialog, during which the grids
    // may change. Cubes that no grid shows any more stay closed.
    std::vector<OlapCubePtr> shown;
    for (RDGridObject* object : report().grids().olapGrids()) {
        RDOlapGridObject& grid = *asOlapGrid(object);
        const OlapCubePtr cube(grid.getCubeInfo());
        if (cube && (cube->hasConnectionAside() || getOlapGridManager().hasGridsAside(grid)))
            shown.push_back(cube);
    }
    for (const OlapCubePtr& cube : shown) {
        if (ErrorNumber error = olapOpenConnection(*cube, document_)) return error;
    }
    return errors::none;
}

void DataSourceManager::restoreCubeData() {
    if (olapGridManager_) olapGridManager_->restoreGrids();
    for (const OlapCubePtr& cube : report().getOlapCubes()->cubes()) cube->restoreConnection();
}

// --- Saving and loading

ErrorNumber DataSourceManager::storeObjectData(TslvStream& stream) {
    if (!report().grids().olapGrids().empty()) {
        const auto isFormer = [this](const DSDataSource* source) {
            const RecordRun& run = source->run();
            return source->hasSavedRecords() && !run.layout->slots(RecordArea::database).empty() &&
                   run.analysis->rowsOrigin() == origins_.beforeRefresh();
        };
        const bool hasFormerRecords = std::ranges::any_of(readingSources(), isFormer);
        if (ErrorNumber error = getOlapGridManager().store(stream, hasFormerRecords)) return error;
    } else if (olapGridManager_) {
        olapGridManager_->discardAll();
    }
    if (ErrorNumber error = getObjectInstanceManager().store(stream)) return error;
    if (ErrorNumber error =
            report().grids().analysisObjects().empty() ? errors::none : getGridManager().store(stream))
        return error;
    const auto needsPrinting = [](RDGridObject* object) {
        const RDCrossTabObject* crossTab = asCrossTab(object);
        return crossTab && !crossTab->testDefinitionFields();
    };
    if (std::ranges::none_of(report().grids().crossTabs(), needsPrinting)) {
        if (crossTabGridManager_) crossTabGridManager_->discardAll();
        return errors::none;
    }
    return getCrossTabGridManager().save(stream, [this](DWORD handle) {
        const auto found = storedIndexes_.find(handle);
        return found == storedIndexes_.end() ? std::nullopt : std::optional(found->second);
    });
}

ErrorNumber DataSourceManager::loadObjectData(TslvStream& stream) {
    // Ignores damaged grids, because they can be computed or read from their cubes again. Returns errors such
    // as too little memory, which don't mean that the stored grids are damaged.
    const auto passOver = [](ErrorNumber error) {
        if (!error || ensureCurrentError(error)->isOfMachine()) return error;
        clearCurrentError();
        return errors::none;
    };
    if (!report().grids().olapGrids().empty()) {
        if (ErrorNumber error = passOver(getOlapGridManager().load(stream))) return error;
    }
    if (ErrorNumber error = getObjectInstanceManager().load(stream)) return error;
    if (!report().grids().analysisObjects().empty()) {
        if (ErrorNumber error = passOver(getGridManager().load(stream))) return error;
    }
    if (report().grids().crossTabs().empty()) return errors::none;
    const ErrorNumber unreadable = getCrossTabGridManager().load(stream, [this](WORD index) {
        const DSDataSourceBase* source = getDataSourceAt(index);
        return source ? std::optional(source->handle()) : std::nullopt;
    });
    return passOver(unreadable);
}

// --- For the analysis

void DataSourceManager::discardDetailGrids() {
    if (gridManager_) gridManager_->removeDetailGrids();
}

void DataSourceManager::discardCrossTabData(RDGridObject& crossTab) {
    if (objectInstanceManager_) objectInstanceManager_->removeInstancesOf(crossTab);
    RDCrossTabObject* withGrids = asCrossTab(&crossTab);
    if (crossTabGridManager_ && withGrids) crossTabGridManager_->removeGrids(*withGrids);
}

void DataSourceManager::discardAnalysisData(RDAnalysisObject& object, bool removeInstances) {
    if (gridManager_) gridManager_->removeGridsOf(object);
    if (!objectInstanceManager_) return;
    if (removeInstances)
        objectInstanceManager_->removeInstancesOf(object);
    else
        objectInstanceManager_->releaseCachesOf(object, false);
}

}  // namespace varnock
