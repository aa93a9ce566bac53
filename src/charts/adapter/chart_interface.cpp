/*
 * Takes a chart from its provider to a device through the chart engine. Attaching a chart makes
 * its graph current; its titles and values are then loaded into that graph, and only after that is
 * the graph laid out or drawn. Work on a device passes through one method that saves the device's
 * state and some attributes of the graph, brackets the engine's calls and restores what it saved,
 * even after an exception. Pages and dry runs share one drawing environment, which hit tests read
 * afterwards, while metafiles use their own. Without an environment or a graph handle, drawing is
 * skipped.
 */
#include "charts/adapter/chart_interface.h"

#include <algorithm>

#include "charts/adapter/engine_kinds.h"
#include "charts/engine/engine_loader.h"
#include "charts/model/chart_style.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/errors/error_chain.h"
#include "model/document/report_document.h"

namespace varnock {

namespace {

// Restores attributes that an engine may change while it draws, so that a stored graph doesn't depend on the
// devices it was drawn on.
class KeptAttributes {
public:
    explicit KeptAttributes(ChartGraphHolder& graph)
        : graph_(graph),
          colourMode_(graph.get(chart::attribute::colourMode)),
          colourOption_(graph.get(chart::attribute::keptColourOption)),
          frame_(graph.get(chart::attribute::keptFrameRectangle)) {}
    // Swallows errors, because an exception that left the destructor would end the program, for
    // instance while another one unwinds the stack.
    ~KeptAttributes() {
        guarded([&] { giveBack(); }).ignore();
    }
    KeptAttributes(const KeptAttributes&) = delete;
    KeptAttributes& operator=(const KeptAttributes&) = delete;

private:
    void giveBack() {
        // Compares only the size of the frame. One that moved from 10, 10, 110, 60 to 30, 30, 130,
        // 80 is still 100 by 50 and isn't written back.
        if (extentOf(graph_.get(chart::attribute::keptFrameRectangle)) != extentOf(frame_))
            graph_.set(chart::attribute::keptFrameRectangle, frame_);
        if (graph_.get(chart::attribute::colourMode) != colourMode_)
            graph_.set(chart::attribute::colourMode, colourMode_);
        if (graph_.get(chart::attribute::keptColourOption) != colourOption_)
            graph_.set(chart::attribute::keptColourOption, colourOption_);
    }
    static SIZE extentOf(const chart::FourWords& frame) {
        return {frame.words[2] - frame.words[0], frame.words[3] - frame.words[1]};
    }

    ChartGraphHolder& graph_;
    short colourMode_;
    short colourOption_;
    chart::FourWords frame_;
};

}  // namespace

VARNOCK_CLASS_RECORD(DSChartInterface, CZObjectWithDependencies)

DSChartInterface::DSChartInterface() : graph_(new ChartGraphHolder) {}

DSChartInterface::~DSChartInterface() {
    notifyDependants(hint::deleted);
    if (environment_) chart::FreeDrawEnvPtr(environment_);
}

void DSChartInterface::startEngine() {
    if (environment_ || !loadChartEngine()) return;
    environment_ = chart::AllocDrawEnvPtr(0, 0);
}

DSChartInterface& getChartInterface(RDReportDocument& document) {
    if (!document.chartInterface) {
        auto made = std::make_unique<DSChartInterface>();
        made->startEngine();
        // Stored even if the engine couldn't be loaded, so later calls return this adapter without
        // trying again.
        document.chartInterface = std::move(made);
    }
    return static_cast<DSChartInterface&>(*document.chartInterface);
}

// --- Graphs and charts

CountedPtr<ChartGraphHolder> DSChartInterface::allocateGraph() {
    graph_ = new ChartGraphHolder(isEngineReady() ? chart::AllocGraphPtr() : nullptr);
    // The room for 20 by 20 is only a start; `makeRoomFor` sets the counts for the real range.
    const chart::DataInfo info{
        .mode = 1, .groupCount = 20, .seriesCount = 20, .secondMode = 1, .owner = this};
    chart::SetGraphDataInfo(graph_->handle(), &info);
    return graph_;
}

CountedPtr<ChartGraphHolder> DSChartInterface::cloneGraph(const ChartGraphHolder& graph) const {
    return new ChartGraphHolder(graph.handle() ? chart::Clone_TIFFGraph(graph.handle()) : nullptr);
}

void DSChartInterface::attachChart(IChartDataProvider* provider) {
    // Null detaches the chart but leaves the current graph in place. The provider is held weakly,
    // so `provider()` gives null once the chart is gone, and its users must expect that.
    provider_.reset();
    if (!provider) return;
    provider_ = provider->observe();
    const RDChartStyle* style = provider->getStyle();
    // Uses an empty graph if the chart has none, so that it doesn't show the previous chart's graph.
    graph_ = style && style->graphHolder() ? style->graphHolder() : new ChartGraphHolder;
}

DSGridValueBase* DSChartInterface::valueGrid() const {
    return provider() ? provider()->getValueGrid() : nullptr;
}

bool DSChartInterface::updateGraph() {
    DSGridValueBase* grid = valueGrid();
    const RDChartStyle* style = grid ? provider()->getStyle() : nullptr;
    if (!style || !graph_->handle()) return false;
    applyLegendFont(*style);
    applyTitlesForChart(*style, *provider());
    scalePercentFormats(*grid);
    // The returned range may be smaller than the provider's. `detachSlice` searches only this
    // part, so that the slice it picks exists in the graph.
    const ChartDataRange drawn = loadData(*style, *grid, provider()->getRange());
    // A pie without the split style still gets the call, with `none`, so that a detachment from an
    // earlier update is cleared.
    if (chart::isPieType(graph_->type()))
        detachSlice(provider()->isSplitStyle() ? style->sliceDetachment : SliceDetachment::none, *grid,
                    drawn);
    return true;
}

void DSChartInterface::prepareChart(IChartDataProvider& provider, SIZE size, DWORD flags) {
    // Returns before attaching, so the previous chart stays the current one.
    if (flags == 0) return;
    attachChart(&provider);
    CZDrawContext screen(createScreenContext());
    const Port port = portOf(screen, {0, 0, size.cx, size.cy});
    const RDChartStyle* style = provider.getStyle();
    const chart::EngineType type = graph_->type();
    if (flags & chart_preparation::placeDataTitle && style &&
        (chart::isTwoAxisType(type) || chart::is3DType(type))) {
        workOn(port, environment_, [&] {
            chart::FixupAxisTitleLocation(environment_, graph_->handle(), chart::object::dataTitle,
                                          style->title(ChartTitle::data).text.c_str());
        });
    }
    updateGraph();
    if (flags & chart_preparation::normalize) normalizePieLegend();
    if (flags & chart_preparation::layOut) layOutOn(port, false);
    if (flags & chart_preparation::placeEverything) placeEverythingOn(port);
    if (flags & chart_preparation::placeTitles)
        workOn(port, environment_,
               [&] { chart::PlaceDefaultElements(environment_, graph_->handle(), chart::placeTitles, 0); });
}

// --- Drawing

DSChartInterface::Port DSChartInterface::portOf(DeviceContext& device, const RECT& rect) const {
    return {device, rect, provider() ? provider()->getObjectSize() : SIZE()};
}

DSChartInterface::Port DSChartInterface::portOf(CZDrawContext& context, const RECT& twips) {
    return {*context.device(), context.toDeviceRect(twips), {twips.width(), twips.height()}};
}

bool DSChartInterface::workOn(const Port& port, chart::Environment* environment,
                              const std::function<void()>& work) {
    if (!environment || !graph_->handle() || port.rect.left == port.rect.right ||
        port.rect.top == port.rect.bottom)
        return false;
    // Must be created before the size is set and the engine runs, so that it records the earlier
    // attributes. Being destroyed last, it restores them after the drawing has ended.
    const KeptAttributes kept(*graph_);
    graph_->set(chart::attribute::chartSize, port.twips);
    const ScopedHandle handle(&port.device);
    const int state = port.device.save();
    chart::DESetPortInfo(environment, handle.get(), port.kind);
    chart::DESetDestRect(environment, &port.rect);
    // Both ways out call this, so that DrawBegin is matched by DrawEnd and the device returns to
    // its saved state.
    const auto end = [&] {
        chart::DrawEnd(environment);
        port.device.restore(state);
    };
    chart::DrawBegin(environment);
    try {
        work();
    } catch (...) {
        end();
        throw;
    }
    end();
    return true;
}

bool DSChartInterface::drawOn(const Port& port, chart::Environment* environment) {
    // Stays at `failed` if `workOn` declines to call the work, so the caller gets false.
    short answer = chart::failed;
    workOn(port, environment, [&] {
        // For a metafile, `drawToMetafile` has already calculated the legend on a screen device
        // with the same environment. Doing it again here would use the metafile's device instead.
        if (port.kind != chart::metafilePort) chart::RecalcLegend(environment, graph_->handle());
        answer = chart::DrawTheGraph(environment, graph_->handle(), 1, 1, 1);
    });
    return answer == chart::done;
}

bool DSChartInterface::layOutOn(const Port& port, bool recalculatesLegend) {
    return workOn(port, environment_, [&] {
        if (recalculatesLegend) chart::RecalcLegend(environment_, graph_->handle());
        chart::DryRunTheGraph(environment_, graph_->handle(), 1, 1, 1);
    });
}

void DSChartInterface::placeEverythingOn(const Port& port) {
    const short position = graph_->get(chart::attribute::legendPosition);
    // Legend positions 2 and 3 become sides 1 and 2, and any other position becomes 0.
    const short side = position == 2 || position == 3 ? position - 1 : 0;
    workOn(port, environment_, [&] {
        chart::PlaceDefaultElements(environment_, graph_->handle(), chart::placeEverything, side);
    });
}

void DSChartInterface::draw(CZDrawContext& context, const RECT& twips) {
    if (context.device()) drawOn(portOf(context, twips), environment_);
}

void DSChartInterface::drawToDC(DeviceContext& device, const RECT& rect) {
    drawOn(portOf(device, rect), environment_);
}

bool DSChartInterface::drawToMetafile(DeviceContext& device, const RECT& rect) {
    // Uses a separate drawing environment, so that hit tests still refer to the last drawing on a page.
    const std::unique_ptr<chart::Environment, decltype(&chart::FreeDrawEnvPtr)> own(
        isEngineReady() ? chart::AllocDrawEnvPtr(0, 0) : nullptr, &chart::FreeDrawEnvPtr);
    const DeviceContextPtr screen = createScreenContext();
    workOn(portOf(*screen, rect), own.get(), [&] { chart::RecalcLegend(own.get(), graph_->handle()); });
    Port port = portOf(device, rect);
    port.kind = chart::metafilePort;
    return drawOn(port, own.get());
}

void DSChartInterface::drawShiftedGroups(DeviceContext& device, const RECT& rect, LONG shift) {
    IChartDataProvider* shown = provider();
    if (!shown) return;
    const ChartDataRange range = shown->getRange();
    // `updateGraph` reads the range from the provider, so the shift has to be made there. Columns
    // 0 to 4 with a shift of 5 become 5 to 9, and the rows stay.
    shown->setRange({range.firstRow, range.firstColumn + shift, range.lastRow, range.lastColumn + shift});
    updateGraph();
    drawToDC(device, rect);
    // Puts back only the range. The graph keeps the shifted values until the next `updateGraph`.
    shown->setRange(range);
}

void DSChartInterface::dryRun(DeviceContext& device, const RECT& rect, bool recalculatesLegend) {
    layOutOn(portOf(device, rect), recalculatesLegend);
}

void DSChartInterface::placeDefaultElements(DeviceContext& device, const RECT& rect) {
    placeEverythingOn(portOf(device, rect));
}

}  // namespace varnock
