// What charts and maps were like when their values were computed.
#pragma once

#include <array>

#include "model/olap/olap_value_grid.h"
#include "records/items/group_items.h"

namespace varnock {

class ChartHighlightingItem;
class RDAnalysisObject;

// Which values a chart or map showed. Each kind of definition fills its own members.
class AnalysisGridNode {
public:
    AnalysisGridNode() = default;
    explicit AnalysisGridNode(const RDValueGridDefinitionBase& values);

    bool groupsByText() const;
    // The outermost groups are those of another field.
    bool hasOtherFirstCondition(const RDValueGridDefinitionBase& values) const;
    // For a definition of the same kind.
    bool isChanged(const RDValueGridDefinitionBase& values, const ChangedFields& changed) const;
    void fields(RecordFields& record, RDReportDefinition& report, ValueGridKind kind);

private:
    // The index of a summary of the definition, and the direction.
    using SortKeys = std::vector<std::pair<WORD, QVSortDirection>>;

    void detailFields(RecordFields& record, RDReportDefinition& report);
    static void sortKeyFields(RecordFields& record, SortKeys& keys, const RDReportDefinition& report);
    void crossTabFields(RecordFields& record, RDReportDefinition& report);
    void olapFields(RecordFields& record, const RDReportDefinition& report);

    AnalysisGroupItems groupItems_;
    std::vector<AnalysisSummaryFieldItem> summaryItems_;

    // Of values from the details.
    bool forEachRecord_ = false;
    bool summariesAsCategories_ = false;
    std::vector<DWORD> valuesAsTheyAre_;
    std::array<SortKeys, 2> sortKeys_;
    FieldReference conditionFormula_{FieldClaim::observe};

    // Of values from a cross-tab.
    ValueGridLayout layout_ = ValueGridLayout::none;
    WORD summaryIndex_ = 0;
    AnalysisCrossTabItem crossTabItem_;

    // Of values from an OLAP grid.
    ObservedPtr<RDGridObject> olapGrid_;
    OlapChartSettings olapSettings_;
};

class AnalysisObjectItem {
public:
    // What of the object is out of date.
    enum class Difference { none, values, instances };

    AnalysisObjectItem() = default;
    explicit AnalysisObjectItem(RDAnalysisObject& object);

    // None once it has been deleted.
    RDAnalysisObject* object() const noexcept;
    // Its values are totalled while the records are read.
    bool wasComputedWhileReading() const noexcept { return computedWhileReading_; }
    Difference compare(RDAnalysisObject& object, const ChangedFields& changed, bool textOrderChanged) const;

    void fields(RecordFields& record, RDReportDefinition& report);

private:
    bool hasSameHighlighting(const RDAnalysisObject& object, const ChangedFields& changed) const;
    void highlightingFields(RecordFields& record, const RDReportDefinition& report);

    ObservedPtr<CZObjectWithDependencies> object_;
    ObservedPtr<CZObjectWithDependencies> areaPair_;
    WORD level_ = 0;
    ValueGridKind kind_ = ValueGridKind::group;
    AnalysisGridNode values_;
    // Copies of a chart's rules, whose colours its grids hold.
    std::vector<std::shared_ptr<ChartHighlightingItem>> highlighting_;
    bool computedWhileReading_ = false;
};

}  // namespace varnock
