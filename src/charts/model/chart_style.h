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
class IChartDataProvider;
class RDFieldDefinition;
class RDReportDefinition;
class RDReportDocument;
class RDStandardValueGridDefinition;
class RDValueGridDefinitionBase;
class RecordFields;

// Changing a setting changes nothing else: the graph follows with `applyToGraph`.
class RDChartStyle final : public CZObject,
                           public Counted<RDChartStyle>,
                           public ChartCommonSettings,
                           public ChartTypeSettings {
    VARNOCK_RUNTIME_CLASS(RDChartStyle)

    using HighlightingItems = std::span<const std::unique_ptr<ChartHighlightingItem>>;

    // Without a graph.
    RDChartStyle();
    // With one from the adapter of the report's document.
    explicit RDChartStyle(RDReportDefinition& report);
    ~RDChartStyle() override;

    ChartType type;
    // Shown in place of the labels of rows and columns.
    std::map<CString, CString> labelTexts;
    // Empty: the graph's own colours hold, and nothing is highlighted.
    std::vector<COLORREF> seriesColours;
    // The graph keeps it, and nobody reads anything into it.
    short engineOption = 0;
    // Only kept with the style.
    WORD optionWord = 0;

    ChartTitleText& title(ChartTitle which) noexcept { return titles_[static_cast<std::size_t>(which)]; }
    const ChartTitleText& title(ChartTitle which) const noexcept {
        return titles_[static_cast<std::size_t>(which)];
    }
    const CString* findLabelText(const CString& label) const;
    // The system makes the text from now on, or leaves it to others.
    void setTitleByDefault(ChartTitle which, bool on);
    // Also once the system has left it to others, as long as they leave it.
    bool hasMadeTitle(ChartTitle which) const {
        return title(which).text == madeTitles_[static_cast<std::size_t>(which)];
    }
    // Titles by default and the layout of the graph become those of the values (default_titles.cpp). What a
    // file says of them stays until the values become others.
    void follow(const RDValueGridDefinitionBase& values);
    // Once everything is there that the values name.
    void endReading(const RDValueGridDefinitionBase& values);
    // All but the type, the label texts and the series colours. The graph follows.
    void copySettingsFrom(const RDChartStyle& source);

    // --- The graph. Nothing happens to it before it was made, or once its adapter has gone.
    void createGraphHolder(DSChartInterface& adapter);
    ChartGraphHolder* graphHolder() const noexcept { return graph_.get(); }
    void applyToGraph();
    // The graph starts anew, as one of this type and colour mode.
    void applyTemplate();
    // The template, then the layout and all settings, the markers too.
    void rebuildGraph(const RDValueGridDefinitionBase& values);
    // None without a graph.
    DSChartInterface* adapterOnOwnGraph();
    // For whoever gave the style a record or a graph from elsewhere: lays the graph out for the chart, once.
    void prepareGraph(IChartDataProvider& chart);

    // --- Colours by rules.
    HighlightingItems highlightingItems() const noexcept { return highlightingItems_; }
    // Takes copies.
    void setHighlightingItems(HighlightingItems items);
    // Rules without a field are about the first summary.
    void fillHighlightingFields(const RDStandardValueGridDefinition& values);
    // Drops all rules when one of them is about something that the chart doesn't show.
    void checkHighlightingItems(const RDValueGridDefinitionBase& values);

    // --- In the file (style_record.cpp): a record, and the graph in a stream of its own. notSupported for a
    // style without a report.
    ErrorNumber save(TslvStream& stream) const override;
    // `finishLoading` follows, as soon as the chart's values are known.
    ErrorNumber load(TslvStream& stream);
    // In place of `load`, for readers of older files, which set the type first. The settings become those of
    // the graph in the numbered stream, if that can be read.
    void loadArchivedGraph(DWORD number);
    // A graph that couldn't be read is made again from the settings.
    void finishLoading(const RDValueGridDefinitionBase* values);
    // Takes the graph's stream out of the file.
    void releaseStoredGraph();

private:
    class Record;

    RDReportDocument* document() const noexcept;
    void takeStoredGraph(DWORD number, const TslvStream& records);
    DWORD storeGraph(const TslvStream& records);

    RDReportDefinition* report_ = nullptr;
    // That of the graph's stream in the document's file; 0 without one.
    DWORD sequenceNumber_ = 0;
    DWORD prepareFlags_ = 0;
    bool lacksGraph_ = false;
    std::array<ChartTitleText, 6> titles_;
    // What the system made of the values when it was last asked.
    std::array<CString, 6> madeTitles_;
    bool isSingleSeries_ = false;
    bool isBeingRead_ = false;
    std::vector<std::unique_ptr<ChartHighlightingItem>> highlightingItems_;
    ObservedPtr<DSChartInterface> adapter_;
    CountedPtr<ChartGraphHolder> graph_;
};

// The field of the group that a chart stands in, where a subtitle by default names that group.
const RDFieldDefinition* fieldNamedInSubtitle(const RDValueGridDefinitionBase& values);
CString subtitleForGroup(const CString& name);

}  // namespace varnock
