// The style of a chart: everything about how it looks.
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
class IChartDataProvider;
class RDFieldDefinition;
class RDReportDefinition;
class RDReportDocument;
class RDStandardValueGridDefinition;
class RDValueGridDefinitionBase;
class RecordFields;

// Changes of most settings reach the graph only when `applyToGraph` or `rebuildGraph` is called.
class RDChartStyle final : public CZObject,
                           public Counted<RDChartStyle>,
                           public ChartCommonSettings,
                           public ChartTypeSettings {
    VARNOCK_RUNTIME_CLASS(RDChartStyle)

    using HighlightingItems = std::span<const std::unique_ptr<ChartHighlightingItem>>;

    // Creates a style without a graph.
    RDChartStyle();
    // Creates a style with a graph from the chart adapter of the report's document.
    explicit RDChartStyle(RDReportDefinition& report);
    ~RDChartStyle() override;

    ChartType type;
    // The texts that replace labels of rows and columns.
    std::map<CString, CString> labelTexts;
    // If empty, the graph keeps its own colours, and nothing is highlighted.
    std::vector<COLORREF> seriesColours;
    // Saved and passed to the graph, but not used.
    short engineOption = 0;
    // Saved, but not used.
    WORD optionWord = 0;

    ChartTitleText& title(ChartTitle which) noexcept { return titles_[static_cast<std::size_t>(which)]; }
    const ChartTitleText& title(ChartTitle which) const noexcept {
        return titles_[static_cast<std::size_t>(which)];
    }
    const CString* findLabelText(const CString& label) const;
    // Sets whether the title is generated from the chart's fields. If `on`, replaces the text at once.
    void setTitleByDefault(ChartTitle which, bool on);
    // Whether the title still has the text that was last generated.
    bool hasMadeTitle(ChartTitle which) const {
        return title(which).text == madeTitles_[static_cast<std::size_t>(which)];
    }
    // Updates the generated titles and the graph's layout to the values (default_titles.cpp). Titles and
    // layout from a file stay until the values change.
    void follow(const RDValueGridDefinitionBase& values);
    // Called when everything that the values refer to is loaded. Before that, `follow` does nothing.
    void endReading(const RDValueGridDefinitionBase& values);
    // Copies settings and applies them to the graph. Keeps the type, the label texts, the series colours, and
    // titles that aren't empty.
    void copySettingsFrom(const RDChartStyle& source);

    // --- The graph. These functions do nothing if there is no graph, or if its adapter has been deleted.
    void createGraphHolder(DSChartInterface& adapter);
    ChartGraphHolder* graphHolder() const noexcept { return graph_.get(); }
    void applyToGraph();
    // Resets the graph to the template for the style's type and colour mode.
    void applyTemplate();
    // Applies the template, then the layout for the values and all settings, including the markers.
    void rebuildGraph(const RDValueGridDefinitionBase& values);
    // Makes the style's graph the current one of its adapter, and returns the adapter. Returns null if the
    // style has no graph.
    DSChartInterface* adapterOnOwnGraph();
    // Lays out a graph that has just been loaded. Later calls do nothing.
    void prepareGraph(IChartDataProvider& chart);

    // --- Rules that colour points.
    HighlightingItems highlightingItems() const noexcept { return highlightingItems_; }
    // Stores copies of the rules.
    void setHighlightingItems(HighlightingItems items);
    // Sets the first summary as the field of all rules that have none.
    void fillHighlightingFields(const RDStandardValueGridDefinition& values);
    // Removes all rules if the chart's kind of values doesn't support them, or if one of them tests something
    // that the chart doesn't show.
    void checkHighlightingItems(const RDValueGridDefinitionBase& values);

    // --- Loading and saving (style_record.cpp).
    // Saves the style, and its graph in a separate stream. Fails with notSupported for a style without a
    // report.
    ErrorNumber save(TslvStream& stream) const override;
    // Must be followed by `finishLoading` as soon as the chart's values are known.
    ErrorNumber load(TslvStream& stream);
    // Replaces `load` for older files. Reads the graph from the numbered stream, and then the settings from
    // the graph. The caller must set the type before.
    void loadArchivedGraph(DWORD number);
    // Completes loading with the chart's values. If the graph couldn't be read, builds it from the settings.
    void finishLoading(const RDValueGridDefinitionBase* values);
    // Deletes the graph's stream from the file.
    void releaseStoredGraph();

private:
    class Record;

    RDReportDocument* document() const noexcept;
    void takeStoredGraph(DWORD number, const TslvStream& records);
    DWORD storeGraph(const TslvStream& records);

    RDReportDefinition* report_ = nullptr;
    // The number of the graph's stream in the document's file, or 0 if there is none.
    DWORD sequenceNumber_ = 0;
    DWORD prepareFlags_ = 0;
    bool lacksGraph_ = false;
    std::array<ChartTitleText, 6> titles_;
    // The titles that were last generated.
    std::array<CString, 6> madeTitles_;
    bool isSingleSeries_ = false;
    bool isBeingRead_ = false;
    std::vector<std::unique_ptr<ChartHighlightingItem>> highlightingItems_;
    ObservedPtr<DSChartInterface> adapter_;
    CountedPtr<ChartGraphHolder> graph_;
};

// Returns the field of the group that contains the chart if the generated subtitle names this group,
// otherwise null.
const RDFieldDefinition* fieldNamedInSubtitle(const RDValueGridDefinitionBase& values);
CString subtitleForGroup(const CString& name);

}  // namespace varnock
