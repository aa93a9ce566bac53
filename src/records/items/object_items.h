// The first-pass analysis's items for charts and maps: their settings when their values were computed.
#pragma once

#include <array>

#include "model/olap/olap_value_grid.h"
#include "records/items/group_items.h"

namespace varnock {

class ChartHighlightingItem;
class RDAnalysisObject;

// The settings that decide which values a chart or map shows. Each kind of value definition has its own
// members.
class AnalysisGridNode {
public:
    AnalysisGridNode() = default;
    explicit AnalysisGridNode(const RDValueGridDefinitionBase& values);

    bool groupsByText() const;
    // Whether the outermost groups are now those of another field.
    bool hasOtherFirstCondition(const RDValueGridDefinitionBase& values) const;
    // `values` must be of the same kind as the definition in the constructor.
    bool isChanged(const RDValueGridDefinitionBase& values, const ChangedFields& changed) const;
    void fields(RecordFields& record, RDReportDefinition& report, ValueGridKind kind);

private:
    // Pairs of the index of a summary in the definition and its sort direction.
    using SortKeys = std::vector<std::pair<WORD, QVSortDirection>>;

    void detailFields(RecordFields& record, RDReportDefinition& report);
    static void sortKeyFields(RecordFields& record, SortKeys& keys, const RDReportDefinition& report);
    void crossTabFields(RecordFields& record, RDReportDefinition& report);
    void olapFields(RecordFields& record, const RDReportDefinition& report);

    AnalysisGroupItems groupItems_;
    std::vector<AnalysisSummaryFieldItem> summaryItems_;

    // These five are used only if the values come from the details.
    bool forEachRecord_ = false;
    bool summariesAsCategories_ = false;
    std::vector<DWORD> valuesAsTheyAre_;
    std::array<SortKeys, 2> sortKeys_;
    FieldReference conditionFormula_{FieldClaim::observe};

    // These three are used only if the values come from a cross-tab.
    ValueGridLayout layout_ = ValueGridLayout::none;
    WORD summaryIndex_ = 0;
    AnalysisCrossTabItem crossTabItem_;

    // These two are used only if the values come from an OLAP grid.
    ObservedPtr<RDGridObject> olapGrid_;
    OlapChartSettings olapSettings_;
};

class AnalysisObjectItem {
public:
    // What is out of date: nothing, only the object's values, or its instances too.
    enum class Difference { none, values, instances };

    AnalysisObjectItem() = default;
    explicit AnalysisObjectItem(RDAnalysisObject& object);

    // Returns null once the object has been deleted.
    RDAnalysisObject* object() const noexcept;
    // Whether the object's values are totalled while the records are read.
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
    // Copies of the chart's highlighting rules, because its stored values contain their colours.
    std::vector<std::shared_ptr<ChartHighlightingItem>> highlighting_;
    bool computedWhileReading_ = false;
};

}  // namespace varnock
