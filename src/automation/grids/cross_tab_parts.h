// The groups and summaries of a cross-tab, as hosts see them.
#pragma once

#include <functional>

#include "foundation/automation/collection.h"
#include "model/grids/grid_axis.h"

namespace varnock {

class RDCrossTabObject;

CountedPtr<CZCollection> createCrossTabGroups(RDCrossTabObject& crossTab, GridAxis axis);
CountedPtr<CZCollection> createCrossTabSummaries(RDCrossTabObject& crossTab);

// Hosts hear that the cross-tab has changed, or is about to.
void announceCrossTab(RDCrossTabObject& crossTab);
// Makes a change that may take room: the section grows with the grid. False when a host deleted it meanwhile.
bool reshapeCrossTab(RDCrossTabObject& crossTab, const std::function<void()>& change);

}  // namespace varnock
