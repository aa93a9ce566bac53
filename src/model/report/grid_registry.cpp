// The grids, charts and maps of a report. Cross-tabs and OLAP grids are numbered, each kind for itself.
#include <algorithm>
#include <bitset>

#include "foundation/errors/error_chain.h"
#include "model/analysis/analysis_object.h"
#include "model/grids/grid_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

template <class Object>
void addOnce(std::vector<Object*>& objects, Object& object) {
    if (std::ranges::find(objects, &object) == objects.end()) objects.push_back(&object);
}

RDGridObject* withId(const std::vector<RDGridObject*>& grids, BYTE id) {
    const auto found = std::ranges::find(grids, id, &RDGridObject::gridId);
    return found == grids.end() ? nullptr : *found;
}

// The object itself, or the grid that it is an element of.
const RDGridObject* gridAround(ReportObject& object) {
    const auto* placed = objectCast<RDReportObject>(&object);
    if (placed && !placed->isGridObject()) placed = placed->getOwningGrid();
    return static_cast<const RDGridObject*>(placed);
}

}  // namespace

ErrorNumber RDReportDefinition::assignGridId(RDGridObject& grid) {
    std::bitset<256> taken;
    for (const RDGridObject* other : grid.isOlapGrid() ? olapGrids_ : crossTabs_) {
        if (other != &grid) taken.set(other->gridId());
    }
    for (std::size_t id = 0; id < taken.size(); ++id) {
        if (taken[id]) continue;
        grid.setGridId(static_cast<BYTE>(id));
        return errors::none;
    }
    return setError(errors::notSupported);
}

void RDReportDefinition::registerGridObject(RDGridObject& grid) {
    addOnce(grid.isOlapGrid() ? olapGrids_ : crossTabs_, grid);
}

void RDReportDefinition::removeGridObject(RDGridObject& grid) {
    std::erase(crossTabs_, &grid);
    std::erase(olapGrids_, &grid);
}

RDGridObject* RDReportDefinition::findCrossTabById(BYTE id) const {
    return withId(crossTabs_, id);
}
RDGridObject* RDReportDefinition::findOlapGridById(BYTE id) const {
    return withId(olapGrids_, id);
}
RDGridObject* RDReportDefinition::findGridById(BYTE id) const {
    RDGridObject* grid = findOlapGridById(id);
    return grid ? grid : findCrossTabById(id);
}

ReportGrid* RDReportDefinition::findGrid(BYTE number) const {
    RDGridObject* grid = findCrossTabById(number);
    return grid ? &grid->reportGrid() : nullptr;
}

bool RDReportDefinition::getGridValueType(ReportObject& element, const CString& name, ValueType& type) const {
    const RDGridObject* grid = gridAround(element);
    return grid && grid->findGroupValueType(name, type);
}

DSFieldDataValue* RDReportDefinition::getObjectValueSource(ReportObject& element, const CString& name) const {
    const RDGridObject* grid = gridAround(element);
    return grid && grid->shownCell() ? grid->shownCell()->findValue(name) : nullptr;
}

void RDReportDefinition::addAnalysisObject(RDAnalysisObject& object) {
    addOnce(analysisObjects_, object);
}
void RDReportDefinition::removeAnalysisObject(RDAnalysisObject& object) {
    std::erase(analysisObjects_, &object);
}

ErrorNumber RDReportDefinition::initOlapGroups() {
    for (RDGridObject* grid : olapGrids_) {
        if (ErrorNumber error = grid->initGroups()) return error;
    }
    return errors::none;
}

ErrorNumber RDReportDefinition::prepareSavedDataLoad() {
    fieldManager_->purgeUnusedFields();
    for (RDGridObject* grid : crossTabs_) {
        if (ErrorNumber error = grid->initGroups()) return error;
    }
    return errors::none;
}

bool RDReportDefinition::anyCrossTabInvalid() const {
    return !std::ranges::all_of(crossTabs_, &RDGridObject::testDefinitionFields);
}

bool RDReportDefinition::anyGridDemandsGroupOrder() const {
    return std::ranges::any_of(crossTabs_, &RDGridObject::demandsGroupOrder);
}

}  // namespace varnock
