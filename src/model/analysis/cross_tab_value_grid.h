// The values of a chart or map that shows one summary of a cross-tab.
#pragma once

#include "model/analysis/value_grid_definition.h"

namespace varnock {

class RDCrossTabObject;

class RDCrossTabValueGridDefinition final : public RDValueGridDefinitionBase {
    VARNOCK_RUNTIME_CLASS(RDCrossTabValueGridDefinition)

    static constexpr WORD firstTag = 290;

    // With `subdivide`, a second group of the cross-tab divides the values into series.
    explicit RDCrossTabValueGridDefinition(RDReportDefinition& report, RDCrossTabObject* crossTab = nullptr,
                                           WORD summaryIndex = 0,
                                           ValueGridLayout layout = ValueGridLayout::columns,
                                           bool subdivide = false);

    ValueGridKind getKind() const override { return ValueGridKind::crossTab; }
    // Null after the cross-tab has been deleted.
    RDCrossTabObject* gridObject() const noexcept { return crossTab_; }
    // Returns the chosen summary or, if it has been deleted, the first one.
    RDFieldDefinition* getSummaryField() const;
    WORD getSummaryFieldIndex() const;

    // The requested layout. `getLayout` returns one that the cross-tab has groups for.
    ValueGridLayout storedLayout;
    bool subdivide;
    // Returns the requested layout or, if the cross-tab lacks groups for it, the most similar one.
    ValueGridLayout getLayout() const override { return layoutInCrossTab(storedLayout); }
    // Returns the layout to draw. If no groups are chosen, it shows the outermost rows, or columns if there
    // are no rows.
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
    // The cross-tab and summary that a file names, until the report's cross-tabs are loaded.
    struct StoredPlace {
        BYTE gridId;
        WORD summaryIndex;
    };
    std::optional<StoredPlace> stored_;
};

}  // namespace varnock
