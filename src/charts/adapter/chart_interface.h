// The one place where the charts of a report meet the chart engine.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "charts/adapter/analysis_line.h"
#include "charts/model/chart_data_provider.h"
#include "charts/model/chart_settings.h"
#include "charts/model/chart_type.h"
#include "charts/model/graph_holder.h"
#include "foundation/objects/dependants.h"
#include "model/grids/grid_axis.h"

namespace varnock {

class CZDoc;
class CZDrawContext;
class DeviceContext;
class IGridValueData;
class RDReportDocument;
class TslvStream;

// What `prepareChart` does beyond updating the graph.
namespace chart_preparation {
inline constexpr DWORD normalize = 0x1;
inline constexpr DWORD layOut = 0x2;
inline constexpr DWORD placeDataTitle = 0x4;
inline constexpr DWORD placeTitles = 0x8;
inline constexpr DWORD placeEverything = 0x1000;
}  // namespace chart_preparation

// All charts of a document share one. It works on its current graph, so one chart is attached, updated and
// drawn before the next. Without the engine nothing is drawn, and nothing fails.
class DSChartInterface final : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(DSChartInterface)

    DSChartInterface();
    ~DSChartInterface() override;
    DSChartInterface(const DSChartInterface&) = delete;
    DSChartInterface& operator=(const DSChartInterface&) = delete;

    void startEngine();
    bool isEngineReady() const noexcept { return environment_ != nullptr; }
    // What the engine knows of the last drawing.
    chart::Environment* environment() const noexcept { return environment_; }

    // --- Graphs and charts.
    // The new graph becomes the current one.
    CountedPtr<ChartGraphHolder> allocateGraph();
    CountedPtr<ChartGraphHolder> cloneGraph(const ChartGraphHolder& graph) const;
    ChartGraphHolder& graph() const noexcept { return *graph_; }
    void setGraph(ChartGraphHolder& graph) noexcept { graph_ = &graph; }
    // The graph of its style becomes the current one.
    void attachChart(IChartDataProvider* provider);
    // Titles and data of the attached chart. False, and no change, when it has no values.
    bool updateGraph();
    // The size is in twips. Without flags the chart isn't even attached.
    void prepareChart(IChartDataProvider& provider, SIZE size, DWORD flags);

    // --- Drawing. Where the rectangle is in device units, the chart is laid out for the size of its object.
    void draw(CZDrawContext& context, const RECT& twips);
    void drawToDC(DeviceContext& device, const RECT& rect);
    bool drawToMetafile(DeviceContext& device, const RECT& rect);
    void drawShiftedGroups(DeviceContext& device, const RECT& rect, LONG shift);
    void dryRun(DeviceContext& device, const RECT& rect, bool recalculatesLegend);
    void placeDefaultElements(DeviceContext& device, const RECT& rect);

    // --- Data (chart_data_loading.cpp).
    short getGroupCount() const;

    // --- Colours (chart_colours.cpp).
    void setElementColour(chart::Element element, COLORREF colour);
    COLORREF getElementColour(chart::Element element) const;
    void applyDefaultPalette();
    void readSeriesColours(RDChartStyle& style) const;
    void colourByGroups();

    // --- Types (chart_type_table.cpp).
    // False for a type that there isn't.
    bool setChartType(ChartType type);
    ChartType getChartType() const;
    void setDataOrientation(bool isSingleSeries);

    // --- Templates and graph files (graph_files.cpp).
    // False when no template could be loaded; the rest is done all the same.
    bool applyTemplate(ChartType type, ChartColourMode colours);
    // Both answer notSupported when the engine refuses, or isn't there.
    ErrorNumber loadGraphFromMemory(std::string_view bytes);
    ErrorNumber saveGraphToMemory(std::string& bytes, bool withData = true) const;
    // The numbered stream of the document, which goes with the style's record in `records`; without those it
    // has the form of the oldest files. False for a graph that can't be read, which leaves the current one.
    bool readStoredGraph(CZDoc& document, DWORD number, const TslvStream* records);
    // False for a graph that the engine doesn't give. Throws when the file doesn't take it.
    bool writeStoredGraph(CZDoc& document, DWORD number, const TslvStream& records) const;
    static void destroyStoredGraph(CZDoc& document, DWORD number);

    // --- Settings (style_attributes.cpp).
    void applyStyle(const RDChartStyle& style);
    void readStyle(RDChartStyle& style) const;
    // For a graph from a file, which has the currency symbol of whoever saved it. Formats that the style
    // calls custom keep theirs.
    void applyUsersCurrencySymbol(const RDChartStyle& style);
    // Shares are in percent already; other values are parts of one.
    void scalePercentFormats(const DSGridValueBase& grid);
    // These two are no part of `applyStyle`: series may have markers of their own.
    void setMarkerSize(short size);
    void setMarkerShape(ChartMarkerShape shape);
    void setLegendShown(bool isShown);
    void normalizePieLegend();

    // --- Fonts and titles (chart_texts.cpp).
    void setTextFont(short object, const LOGFONTW& font);
    // What the engine doesn't know of a font stays as it is.
    void getTextFont(short object, LOGFONTW& font) const;
    void applyFonts(const RDChartStyle& style);
    void readFonts(RDChartStyle& style) const;
    void applyLegendFont(const RDChartStyle& style);
    void applyTitlesFromStyle(const RDChartStyle& style);
    void readTitles(RDChartStyle& style) const;

    // --- What lies under a point (chart_hits.cpp).
    // In the device units of the last drawing; the background where there is nothing. See also
    // `ChartSelection`.
    chart::Element elementAtPoint(POINT point) const;
    // In twips. None unless the chart accepts the cell.
    std::optional<ChartCell> hitTest(CZDrawContext& context, POINT point, const RECT& rect);
    // True when the text is that of a data point. `text` stays as it is when there is no chart to ask.
    bool getTooltip(DeviceContext& device, const RECT& rect, POINT point, CString& text);
    // The row's or column's label that the element shows; none for other elements.
    std::optional<CString> getLabelText(chart::Element element) const;

    // --- Analysis lines (analysis_line.cpp).
    std::vector<ChartAnalysisLine> getAnalysisLines(chart::Element element) const;
    // In place of all lines that the element had.
    void setAnalysisLines(chart::Element element, const std::vector<ChartAnalysisLine>& lines);

private:
    // Where the graph goes, and the size in twips that it is laid out for.
    struct Port {
        DeviceContext& device;
        RECT rect;
        SIZE twips;
        chart::PortKind kind = chart::screenOrPrinterPort;
    };

    IChartDataProvider* provider() const noexcept { return provider_.lock().get(); }
    DSGridValueBase* valueGrid() const;
    Port portOf(DeviceContext& device, const RECT& rect) const;
    static Port portOf(CZDrawContext& context, const RECT& twips);
    // False, without any work, when there is no graph or no room.
    bool workOn(const Port& port, chart::Environment* environment, const std::function<void()>& work);
    bool drawOn(const Port& port, chart::Environment* environment);
    bool layOutOn(const Port& port, bool recalculatesLegend);
    void placeEverythingOn(const Port& port);

    // Answers the part that the graph has room for. Each column takes one group or two.
    ChartDataRange makeRoomFor(ChartDataRange range, short groupsOfColumn);
    // Answers the part that is drawn.
    ChartDataRange loadData(const RDChartStyle& style, DSGridValueBase& grid, const ChartDataRange& wanted);
    void detachSlice(SliceDetachment which, DSGridValueBase& grid, const ChartDataRange& range);
    chart::Attribute<chart::Colour> colourAttributeOf(chart::Element element) const;
    // Colours the series or group `drawn`, which shows the row or column `index`.
    void colourRiser(short drawn, const RDChartStyle& style, IGridValueData& values, GridAxis axis,
                     LONG index);
    void applyTitles(const RDChartStyle& style, const CString& subtitle);
    void applyTitlesForChart(const RDChartStyle& style, IChartDataProvider& provider);
    ChartCell toDataCell(chart::Element element) const;

    std::weak_ptr<IChartDataProvider> provider_;
    // Never none.
    CountedPtr<ChartGraphHolder> graph_;
    chart::Environment* environment_ = nullptr;
};

// The document's own. The first call loads the chart engine.
DSChartInterface& getChartInterface(RDReportDocument& document);

}  // namespace varnock
