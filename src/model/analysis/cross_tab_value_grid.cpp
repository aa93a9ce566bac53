#include "model/analysis/cross_tab_value_grid.h"

#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDCrossTabValueGridDefinition, RDValueGridDefinitionBase)

RDCrossTabValueGridDefinition::RDCrossTabValueGridDefinition(RDReportDefinition& report,
                                                             RDCrossTabObject* crossTab, WORD summaryIndex,
                                                             ValueGridLayout layout, bool subdivide)
    : RDValueGridDefinitionBase(&report),
      storedLayout(layout),
      subdivide(subdivide),
      summaryIndex_(summaryIndex) {
    setGridObject(crossTab);
}

void RDCrossTabValueGridDefinition::setGridObject(RDCrossTabObject* crossTab) {
    if (crossTab_) crossTab_->removeDependant(this);
    crossTab_ = crossTab;
    if (crossTab_) crossTab_->addDependant(this);
    takeSummaryField();
}

void RDCrossTabValueGridDefinition::takeSummaryField() {
    summary_.set(crossTab_ ? crossTab_->getSummaryField(summaryIndex_) : nullptr);
}

WORD RDCrossTabValueGridDefinition::getSummaryFieldIndex() const {
    for (WORD i = 0; crossTab_ && i < crossTab_->getSummaryFieldCount(); ++i) {
        if (crossTab_->getSummaryField(i) == summary_.get()) return i;
    }
    return 0;
}

bool RDCrossTabValueGridDefinition::getSecondConditionFlag() const {
    return subdivide && (!crossTab_ || crossTab_->getRowCount() + crossTab_->getColumnCount() >= 2);
}

ValueGridLayout RDCrossTabValueGridDefinition::getLayout() const {
    using enum ValueGridLayout;
    if (!crossTab_) return storedLayout;
    const WORD rowGroups = crossTab_->getRowCount();
    const WORD columnGroups = crossTab_->getColumnCount();
    // An axis with a single group takes its series from the other one.
    switch (storedLayout) {
        case rows:
            if (columnGroups == 0) return rows;
            return rowGroups == 0 ? columns : rowGroups == 1 && subdivide ? rowsByColumns : rows;
        case columns:
            if (rowGroups == 0) return columns;
            return columnGroups == 0 ? rows : columnGroups == 1 && subdivide ? columnsByRows : columns;
        case rowsByColumns:
        case columnsByRows:
            return rowGroups == 0 ? columns : columnGroups == 0 ? rows : storedLayout;
        default:
            return storedLayout;
    }
}

void RDCrossTabValueGridDefinition::collectFields(FieldCollector& collector) const {
    if (crossTab_) crossTab_->collectFields(collector);
}

void RDCrossTabValueGridDefinition::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    if (sender != crossTab_) return;
    if (hint1 == hint::deleted) setGridObject(nullptr);
    if (hint1 != hint::gridSummaryChanged) return;
    if (*reinterpret_cast<const WORD*>(hint2) == summaryIndex_) {
        takeSummaryField();
    } else if (summary_) {
        summaryIndex_ = getSummaryFieldIndex();
    }
}

void RDCrossTabValueGridDefinition::fields(RecordFields& record) {
    record.record({.tag = firstTag, .width = LengthWidth::four}, [this](RecordFields& inner) {
        BYTE gridId = crossTab_ ? crossTab_->gridId() : 0;
        bool hasCrossTab = inner.loading() || crossTab_;
        summaryIndex_ = getSummaryFieldIndex();
        inner.int8(gridId);
        inner.packed15(storedLayout);
        inner.int16(summaryIndex_);
        inner.int16(subdivide);
        inner.whileBytesRemain();
        inner.int16(hasCrossTab);
        if (inner.loading() && hasCrossTab) storedGridId_ = gridId;
    });
    record.mark(firstTag + 1);
}

ErrorNumber RDCrossTabValueGridDefinition::finishReading() {
    const std::optional<BYTE> gridId = std::exchange(storedGridId_, std::nullopt);
    if (crossTab_ || !gridId) {
        takeSummaryField();
        return errors::none;
    }
    if (report().grids().crossTabs().empty()) return setError(errors::notSupported);
    RDGridObject* named = report().grids().findCrossTab(*gridId);
    setGridObject(asCrossTab(named ? named : report().grids().crossTabs().back()));
    return errors::none;
}

}  // namespace varnock
