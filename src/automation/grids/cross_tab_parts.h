// The groups and summaries of a cross-tab, as hosts see them.
#pragma once

#include <functional>

#include "foundation/automation/collection.h"
#include "model/grids/grid_axis.h"

namespace varnock {

class RDCrossTabObject;

CountedPtr<CZCollection> createCrossTabGroups(RDCrossTabObject& crossTab, GridAxis axis);
CountedPtr<CZCollection> createCrossTabSummaries(RDCrossTabObject& crossTab);

// Notifies hosts that the cross-tab has changed, or is about to change.
void announceCrossTab(RDCrossTabObject& crossTab);
// Makes a change that may alter the size of the grid, and fits the section to it. Returns false if a host has
// deleted the cross-tab meanwhile.
bool reshapeCrossTab(RDCrossTabObject& crossTab, const std::function<void()>& change);

}  // namespace varnock
