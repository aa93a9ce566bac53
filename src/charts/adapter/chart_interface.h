// The adapter between the charts of a report and the chart engine.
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

// What `prepareChart` does in addition to updating the graph.
namespace chart_preparation {
inline constexpr DWORD normalize = 0x1;
inline constexpr DWORD layOut = 0x2;
inline constexpr DWORD placeDataTitle = 0x4;
inline constexpr DWORD placeTitles = 0x8;
inline constexpr DWORD placeEverything = 0x1000;
}  // namespace chart_preparation

// All charts of a document share one adapter. It works on its current graph, so each chart must be attached,
// updated and drawn before the next. Without the engine, it draws nothing, and nothing fails.
class DSChartInterface final : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(DSChartInterface)

    DSChartInterface();
    ~DSChartInterface() override;
    DSChartInterface(const DSChartInterface&) = delete;
    DSChartInterface& operator=(const DSChartInterface&) = delete;

    void startEngine();
    bool isEngineReady() const noexcept { return environment_ != nullptr; }
    // Returns the state of the engine's last drawing, or null without the engine.
    chart::Environment* environment() const noexcept { return environment_; }

    // --- Graphs and charts.
    // Creates a graph and makes it the current one.
    CountedPtr<ChartGraphHolder> allocateGraph();
    CountedPtr<ChartGraphHolder> cloneGraph(const ChartGraphHolder& graph) const;
    ChartGraphHolder& graph() const noexcept { return *graph_; }
    void setGraph(ChartGraphHolder& graph) noexcept { graph_ = &graph; }
    // Sets the chart to work on, and makes the graph of its style the current one.
    void attachChart(IChartDataProvider* provider);
    // Loads the titles and data of the attached chart into the graph. Returns false, and changes nothing, if
    // the chart has no values or no graph.
    bool updateGraph();
    // Attaches the chart, updates its graph, and takes the steps in `flags` (see `chart_preparation`). Does
    // nothing without flags. `size` is in twips.
    void prepareChart(IChartDataProvider& provider, SIZE size, DWORD flags);

    // --- Drawing. With a rectangle in device units, the chart is laid out for the size of its object.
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
    // Returns false if there is no such type.
    bool setChartType(ChartType type);
    ChartType getChartType() const;
    void setDataOrientation(bool isSingleSeries);

    // --- Templates and graph files (graph_files.cpp).
    // Resets the graph to the template for the type. Returns false if no template could be loaded, but still
    // sets the type and colours.
    bool applyTemplate(ChartType type, ChartColourMode colours);
    // These two functions fail with notSupported if there is no engine, or if it refuses the graph.
    ErrorNumber loadGraphFromMemory(std::string_view bytes);
    ErrorNumber saveGraphToMemory(std::string& bytes, bool withData = true) const;
    // Reads the graph from the stream `number` of the document. Needs the header of `records` to decrypt it;
    // if `records` is null, expects the format of the oldest files. Returns false, and keeps the current
    // graph, if the graph can't be read.
    bool readStoredGraph(CZDoc& document, DWORD number, const TslvStream* records);
    // Returns false if the engine doesn't return the graph, or if the document has no file. Throws if the
    // graph can't be written to the file.
    bool writeStoredGraph(CZDoc& document, DWORD number, const TslvStream& records) const;
    static void destroyStoredGraph(CZDoc& document, DWORD number);

    // --- Settings (style_attributes.cpp).
    void applyStyle(const RDChartStyle& style);
    void readStyle(RDChartStyle& style) const;
    // Replaces the currency symbol in a graph from a file, which may come from another user, by that of the
    // current user. Custom formats keep theirs.
    void applyUsersCurrencySymbol(const RDChartStyle& style);
    // Adapts percentage formats to the values, which are either percentages or fractions of one.
    void scalePercentFormats(const DSGridValueBase& grid);
    // These functions change the markers of all series. `applyStyle` doesn't call them, because series may
    // have their own markers.
    void setMarkerSize(short size);
    void setMarkerShape(ChartMarkerShape shape);
    void setLegendShown(bool isShown);
    void normalizePieLegend();

    // --- Fonts and titles (chart_texts.cpp).
    void setTextFont(short object, const LOGFONTW& font);
    // Reads the font of a text. Members of `font` that the engine doesn't store keep their values.
    void getTextFont(short object, LOGFONTW& font) const;
    void applyFonts(const RDChartStyle& style);
    void readFonts(RDChartStyle& style) const;
    void applyLegendFont(const RDChartStyle& style);
    void applyTitlesFromStyle(const RDChartStyle& style);
    void readTitles(RDChartStyle& style) const;

    // --- Hit tests (chart_hits.cpp).
    // Returns the element at a point in device units of the last drawing, or the background if there is none.
    // See also `ChartSelection`.
    chart::Element elementAtPoint(POINT point) const;
    // Returns the cell that is shown at a point in twips. Returns none if there is no cell, or if the chart
    // can't drill down to it.
    std::optional<ChartCell> hitTest(CZDrawContext& context, POINT point, const RECT& rect);
    // Sets `text` to the tooltip for the point. Returns true if it describes a data point. Leaves `text`
    // unchanged if there is no chart.
    bool getTooltip(DeviceContext& device, const RECT& rect, POINT point, CString& text);
    // Returns the label of the row or column that the element shows, or none for other elements.
    std::optional<CString> getLabelText(chart::Element element) const;

    // --- Analysis lines (analysis_line.cpp).
    std::vector<ChartAnalysisLine> getAnalysisLines(chart::Element element) const;
    // Replaces all lines of the element.
    void setAnalysisLines(chart::Element element, const std::vector<ChartAnalysisLine>& lines);

private:
    // The device and rectangle to draw on, and the size in twips for which the graph is laid out.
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
    // Prepares the device and calls `work`. Returns false without calling it if there is no graph or no room.
    bool workOn(const Port& port, chart::Environment* environment, const std::function<void()>& work);
    bool drawOn(const Port& port, chart::Environment* environment);
    bool layOutOn(const Port& port, bool recalculatesLegend);
    void placeEverythingOn(const Port& port);

    // Reserves room in the graph for the range, and returns the part that fits. Each column takes one group
    // or two.
    ChartDataRange makeRoomFor(ChartDataRange range, short groupsOfColumn);
    // Loads labels and values into the graph, and returns the part that is drawn.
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
    // Never null.
    CountedPtr<ChartGraphHolder> graph_;
    chart::Environment* environment_ = nullptr;
};

// Returns the document's chart adapter. The first call loads the chart engine.
DSChartInterface& getChartInterface(RDReportDocument& document);

}  // namespace varnock
