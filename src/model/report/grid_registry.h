// The grids, charts and maps of a report. They add and remove themselves.
#pragma once

#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/base/types.h"

namespace varnock {

class RDAnalysisObject;
class RDGridObject;

class GridRegistry {
public:
    const std::vector<RDGridObject*>& crossTabs() const noexcept { return crossTabs_; }
    const std::vector<RDGridObject*>& olapGrids() const noexcept { return olapGrids_; }
    // Charts and maps.
    const std::vector<RDAnalysisObject*>& analysisObjects() const noexcept { return analysisObjects_; }

    void add(RDGridObject& grid);
    void remove(RDGridObject& grid);
    void add(RDAnalysisObject& object);
    void remove(RDAnalysisObject& object);

    // Gives the grid a number that no other grid of its kind has: cross-tabs and OLAP grids are numbered
    // separately. Fails with notSupported if all numbers are taken.
    ErrorNumber assignId(RDGridObject& grid) const;
    RDGridObject* findCrossTab(BYTE id) const;
    RDGridObject* findOlapGrid(BYTE id) const;
    RDGridObject* find(BYTE id) const;

    bool anyCrossTabInvalid() const;
    bool anyDemandsGroupOrder() const;
    ErrorNumber initCrossTabGroups() const;
    ErrorNumber initOlapGroups() const;

private:
    std::vector<RDGridObject*> crossTabs_;
    std::vector<RDGridObject*> olapGrids_;
    std::vector<RDAnalysisObject*> analysisObjects_;
};

}  // namespace varnock
