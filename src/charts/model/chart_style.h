// Everything about how one chart looks.
#pragma once

#include <map>
#include <memory>
#include <span>
#include <vector>

#include "charts/model/chart_settings.h"
#include "charts/model/chart_type.h"
#include "charts/model/graph_holder.h"
#include "foundation/objects/observed_ptr.h"

namespace varnock {

class ChartHighlightingItem;
class DSChartInterface;
class RDStandardValueGridDefinition;
class RDValueGridDefinitionBase;

// Changing a setting changes nothing else: the graph follows with `applyToGraph`.
class RDChartStyle final : public CZObject,
                           public Counted<RDChartStyle>,
                           public ChartCommonSettings,
                           public ChartTypeSettings {
    VARNOCK_RUNTIME_CLASS(RDChartStyle)

    using HighlightingItems = std::span<const std::unique_ptr<ChartHighlightingItem>>;

    RDChartStyle();
    ~RDChartStyle() override;

    ChartType type;
    // Shown in place of the labels of rows and columns.
    std::map<CString, CString> labelTexts;
    // Empty: the graph's own colours hold, and nothing is highlighted.
    std::vector<COLORREF> seriesColours;
    // The graph keeps it, and nobody reads anything into it.
    short engineOption = 0;

    ChartTitleText& title(ChartTitle which) noexcept { return titles_[static_cast<std::size_t>(which)]; }
    const ChartTitleText& title(ChartTitle which) const noexcept {
        return titles_[static_cast<std::size_t>(which)];
    }
    const CString* findLabelText(const CString& label) const;
    // Neither the type, nor label texts and series colours. The graph follows.
    void copySettingsFrom(const RDChartStyle& source);

    // --- The graph. Nothing happens to it before it was made, or once its adapter has gone.
    void createGraphHolder(DSChartInterface& adapter);
    ChartGraphHolder* graphHolder() const noexcept { return graph_.get(); }
    void applyToGraph();
    // The graph starts anew, as one of this type and colour mode.
    void applyTemplate();
    void applySeriesLayout(const RDValueGridDefinitionBase& values);

    // --- Colours by rules.
    HighlightingItems highlightingItems() const noexcept { return highlightingItems_; }
    // Takes copies.
    void setHighlightingItems(HighlightingItems items);
    // Rules without a field are about the first summary.
    void fillHighlightingFields(const RDStandardValueGridDefinition& values);
    // Drops all rules when one of them is about something that the chart doesn't show.
    void checkHighlightingItems(const RDValueGridDefinitionBase& values);

private:
    DSChartInterface* adapterOnOwnGraph();

    std::array<ChartTitleText, 6> titles_;
    std::vector<std::unique_ptr<ChartHighlightingItem>> highlightingItems_;
    ObservedPtr<DSChartInterface> adapter_;
    CountedPtr<ChartGraphHolder> graph_;
};

}  // namespace varnock
