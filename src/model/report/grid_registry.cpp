/*
 * Lists the cross-tabs, OLAP grids, and charts and maps of a report in three separate vectors. The
 * pointers are plain and the registry doesn't own the objects, so an object must be removed before
 * it is destroyed. Numbers, searches and group preparation work on the two grid lists, which are
 * kept apart because a cross-tab and an OLAP grid may have the same number.
 */
#include "model/report/grid_registry.h"

#include <algorithm>
#include <bitset>

#include "foundation/errors/error_chain.h"
#include "model/analysis/analysis_object.h"
#include "model/grids/grid_object.h"

namespace varnock {

namespace {

template <class Object>
void addOnce(std::vector<Object*>& objects, Object& object) {
    // Adding an object again changes nothing, so one removal is enough.
    if (std::ranges::find(objects, &object) == objects.end()) objects.push_back(&object);
}

RDGridObject* withId(const std::vector<RDGridObject*>& grids, BYTE id) {
    const auto found = std::ranges::find(grids, id, &RDGridObject::gridId);
    return found == grids.end() ? nullptr : *found;
}

ErrorNumber initGroupsOf(const std::vector<RDGridObject*>& grids) {
    // Stops at the first error, which leaves the groups of later grids uninitialized.
    for (RDGridObject* grid : grids) {
        if (ErrorNumber error = grid->initGroups()) return error;
    }
    return errors::none;
}

}  // namespace

void GridRegistry::add(RDGridObject& grid) {
    addOnce(grid.isOlapGrid() ? olapGrids_ : crossTabs_, grid);
}

void GridRegistry::remove(RDGridObject& grid) {
    // Searches both lists, so removal doesn't depend on what the grid says about its kind at that
    // time.
    std::erase(crossTabs_, &grid);
    std::erase(olapGrids_, &grid);
}

void GridRegistry::add(RDAnalysisObject& object) {
    addOnce(analysisObjects_, object);
}

void GridRegistry::remove(RDAnalysisObject& object) {
    std::erase(analysisObjects_, &object);
}

ErrorNumber GridRegistry::assignId(RDGridObject& grid) const {
    // Has one bit for each value of a BYTE. If other grids have 0, 1 and 3, the grid gets 2. Its
    // own present number isn't marked, so it may get the same one again.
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

RDGridObject* GridRegistry::findCrossTab(BYTE id) const {
    return withId(crossTabs_, id);
}

RDGridObject* GridRegistry::findOlapGrid(BYTE id) const {
    return withId(olapGrids_, id);
}

RDGridObject* GridRegistry::find(BYTE id) const {
    // If both kinds have a grid with this number, the OLAP grid is returned.
    RDGridObject* grid = findOlapGrid(id);
    return grid ? grid : findCrossTab(id);
}

bool GridRegistry::anyCrossTabInvalid() const {
    // False for a report without cross-tabs.
    return !std::ranges::all_of(crossTabs_, &RDGridObject::testDefinitionFields);
}

bool GridRegistry::anyDemandsGroupOrder() const {
    return std::ranges::any_of(crossTabs_, &RDGridObject::demandsGroupOrder);
}

ErrorNumber GridRegistry::initCrossTabGroups() const {
    return initGroupsOf(crossTabs_);
}

ErrorNumber GridRegistry::initOlapGroups() const {
    return initGroupsOf(olapGrids_);
}

}  // namespace varnock
