/*
 * Supplies a chart or map with one summary of a cross-tab and fits the requested layout to the
 * groups the cross-tab has. Changes of cross-tab go through `setGridObject`, which also registers
 * this object as a dependant, so that `update` can drop the pointer when the cross-tab is deleted.
 * Loading takes two steps: `fields` only notes the grid id and summary index, and `finishReading`
 * resolves them against the report's cross-tabs.
 */
#include "model/analysis/cross_tab_value_grid.h"

#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDCrossTabValueGridDefinition, RDValueGridDefinitionBase)

RDCrossTabValueGridDefinition::RDCrossTabValueGridDefinition(RDReportDefinition& report,
                                                             RDCrossTabObject* crossTab, WORD summaryIndex,
                                                             ValueGridLayout layout, bool subdivide)
    : RDValueGridDefinitionBase(&report), storedLayout(layout), subdivide(subdivide) {
    setGridObject(crossTab, summaryIndex);
}

// Leaves the old cross-tab before joining the new one, so that only the current one has this
// object as a dependant. A null `crossTab` clears the summary too.
void RDCrossTabValueGridDefinition::setGridObject(RDCrossTabObject* crossTab, WORD summaryIndex) {
    if (crossTab_) crossTab_->removeDependant(this);
    crossTab_ = crossTab;
    if (crossTab_) crossTab_->addDependant(this);
    summary_.set(crossTab_ ? crossTab_->getSummaryField(summaryIndex) : nullptr);
}

RDFieldDefinition* RDCrossTabValueGridDefinition::getSummaryField() const {
    return crossTab_ ? crossTab_->getSummaryField(getSummaryFieldIndex()) : nullptr;
}

// Looks the summary up by identity, so the index stays right when summaries before it are removed.
// Without a match it is 0, which makes `getSummaryField` fall back to the first summary.
WORD RDCrossTabValueGridDefinition::getSummaryFieldIndex() const {
    for (WORD i = 0; crossTab_ && i < crossTab_->getSummaryFieldCount(); ++i) {
        if (crossTab_->getSummaryField(i) == summary_.get()) return i;
    }
    return 0;
}

bool RDCrossTabValueGridDefinition::getSecondConditionFlag() const {
    return subdivide && (!crossTab_ || crossTab_->getRowCount() + crossTab_->getColumnCount() >= 2);
}

ValueGridLayout RDCrossTabValueGridDefinition::layoutInCrossTab(ValueGridLayout wanted) const {
    using enum ValueGridLayout;
    if (!crossTab_) return wanted;
    const WORD rowGroups = crossTab_->getRowCount();
    const WORD columnGroups = crossTab_->getColumnCount();
    // With `subdivide`, a second group divides the values into series. If the wanted axis has only one group,
    // the second group is taken from the other axis.
    switch (wanted) {
        case rows:
            if (columnGroups == 0) return rows;
            // With two column groups and `subdivide`, one row group gives `rowsByColumns`, two
            // give `rows`, and none gives `columns`.
            return rowGroups == 0 ? columns : rowGroups == 1 && subdivide ? rowsByColumns : rows;
        case columns:
            if (rowGroups == 0) return columns;
            return columnGroups == 0 ? rows : columnGroups == 1 && subdivide ? columnsByRows : columns;
        case rowsByColumns:
        case columnsByRows:
            return rowGroups == 0 ? columns : columnGroups == 0 ? rows : wanted;
        default:
            return wanted;
    }
}

void RDCrossTabValueGridDefinition::collectFields(FieldCollector& collector) const {
    if (crossTab_) crossTab_->collectFields(collector);
}

void RDCrossTabValueGridDefinition::update(CZObject* sender, DWORD hint1, WordParam) {
    if (sender == crossTab_ && hint1 == hint::deleted) setGridObject(nullptr, 0);
}

void RDCrossTabValueGridDefinition::fields(RecordFields& record) {
    record.record({.tag = firstTag, .width = LengthWidth::four}, [this](RecordFields& inner) {
        BYTE gridId = crossTab_ ? crossTab_->gridId() : 0;
        // Starts as true when loading, so the place is kept unless the flag read below is false.
        bool hasCrossTab = inner.loading() || crossTab_;
        WORD summaryIndex = getSummaryFieldIndex();
        inner.int8(gridId);
        inner.packed15(storedLayout);
        inner.int16(summaryIndex);
        inner.int16(subdivide);
        inner.whileBytesRemain();
        inner.int16(hasCrossTab);
        if (inner.loading() && hasCrossTab) stored_ = {gridId, summaryIndex};
    });
    record.mark(firstTag + 1);
}

ErrorNumber RDCrossTabValueGridDefinition::finishReading() {
    // Empties `stored_`, so a second call changes nothing.
    const std::optional<StoredPlace> stored = std::exchange(stored_, std::nullopt);
    if (crossTab_ || !stored) return errors::none;
    if (report().grids().crossTabs().empty()) return setError(errors::notSupported);
    RDGridObject* named = report().grids().findCrossTab(stored->gridId);
    // An unknown grid id selects the last cross-tab; the check above ensures that there is one.
    setGridObject(asCrossTab(named ? named : report().grids().crossTabs().back()), stored->summaryIndex);
    return errors::none;
}

}  // namespace varnock
