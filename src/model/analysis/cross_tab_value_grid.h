// The values of a chart or map that shows one summary of a cross-tab.
#pragma once

#include "model/analysis/value_grid_definition.h"

namespace varnock {

class RDCrossTabObject;

class RDCrossTabValueGridDefinition final : public RDValueGridDefinitionBase {
    VARNOCK_RUNTIME_CLASS(RDCrossTabValueGridDefinition)

    static constexpr WORD firstTag = 290;

    // `subdivide`: the groups have series, from a second group of the cross-tab.
    explicit RDCrossTabValueGridDefinition(RDReportDefinition& report, RDCrossTabObject* crossTab = nullptr,
                                           WORD summaryIndex = 0,
                                           ValueGridLayout layout = ValueGridLayout::columns,
                                           bool subdivide = false);

    ValueGridKind getKind() const override { return ValueGridKind::crossTab; }
    // None once it has been deleted.
    RDCrossTabObject* gridObject() const noexcept { return crossTab_; }
    // The first one takes the place of a summary that has been deleted.
    RDFieldDefinition* getSummaryField() const;
    WORD getSummaryFieldIndex() const;

    // The layout that was asked for; `getLayout` answers what the cross-tab has groups for.
    ValueGridLayout storedLayout;
    bool subdivide;
    // Layout and series, as far as the cross-tab has groups for them.
    ValueGridLayout getLayout() const override { return layoutInCrossTab(storedLayout); }
    // Until somebody chooses groups, the outermost rows show, or columns where there are none.
    ValueGridLayout shownLayout() const {
        return layoutInCrossTab(storedLayout == ValueGridLayout::none ? ValueGridLayout::rows : storedLayout);
    }
    bool getSecondConditionFlag() const;

    bool isSingleSeries() const override { return !getSecondConditionFlag(); }
    WORD getConditionCount() const override { return subdivide ? 2 : 1; }
    bool isComplete() const override { return getSummaryField() != nullptr; }
    void collectFields(FieldCollector& collector) const override;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    ErrorNumber finishReading() override;

private:
    void fields(RecordFields& record) override;
    void setGridObject(RDCrossTabObject* crossTab, WORD summaryIndex);
    ValueGridLayout layoutInCrossTab(ValueGridLayout wanted) const;

    RDCrossTabObject* crossTab_ = nullptr;
    FieldReference summary_{FieldClaim::observe};
    // Of a record that was read, until the report has its cross-tabs.
    struct StoredPlace {
        BYTE gridId;
        WORD summaryIndex;
    };
    std::optional<StoredPlace> stored_;
};

}  // namespace varnock
