// Saves graphs as bytes, loads them, and applies the templates for new charts.
#include <limits>

#include "charts/adapter/chart_interface.h"
#include "charts/adapter/chart_type_table.h"
#include "charts/adapter/engine_formats.h"
#include "charts/adapter/engine_kinds.h"
#include "charts/engine/chart_templates.h"
#include "charts/engine/engine_loader.h"
#include "model/settings/new_object_defaults.h"

namespace varnock {

namespace {

// An empty file in the engine's memory.
class OpenRamFile {
public:
    // Calls the other constructor first, so that the file is freed if opening it throws.
    OpenRamFile() : OpenRamFile(chart::AllocRamFile(0)) {
        // Without memory for the file, isOpen_ stays false. Callers must ask isOpen before they
        // use the path.
        if (!file_) return;
        CString name;
        varnock::GetRamFileName(file_, name);
        isOpen_ = chart::IOopen(&path_, name.c_str(), 0, 1) == chart::done;
    }
    // Closes the path before it frees the memory behind it. Each step depends on its own flag or
    // pointer, because the file may exist without having been opened.
    ~OpenRamFile() {
        if (isOpen_) chart::IOclose(&path_);
        if (file_) chart::FreeRamFile(file_);
    }
    OpenRamFile(const OpenRamFile&) = delete;
    OpenRamFile& operator=(const OpenRamFile&) = delete;

    bool isOpen() const noexcept { return isOpen_; }
    chart::Path* path() noexcept { return &path_; }
    // Writes the bytes and returns to the beginning.
    bool fill(std::string_view bytes) {
        // The engine counts bytes in a LONG, so a larger size would change its value in the cast
        // below.
        if (bytes.size() > std::size_t{std::numeric_limits<LONG>::max()}) return false;
        const auto count = static_cast<LONG>(bytes.size());
        // A partial write counts as a failure. The return to the start matters because the graph
        // is then loaded through the same path.
        return chart::IOwrite(&path_, bytes.data(), count) == count &&
               chart::IOseek(&path_, 0, fromStart) == 0;
    }
    // Finds the length by moving to the end, and leaves the position there. The view points into
    // the engine's memory, so it must be copied before this object is destroyed.
    std::string_view bytes() {
        const LONG length = chart::IOseek(&path_, 0, fromEnd);
        if (length <= 0) return {};
        return {reinterpret_cast<const char*>(chart::GetRamFileBuffer(file_)),
                static_cast<std::size_t>(length)};
    }

private:
    explicit OpenRamFile(chart::RamFile* file) noexcept : file_(file) {}

    static constexpr short fromStart = 0;
    static constexpr short fromEnd = 2;

    chart::RamFile* file_;
    chart::Path path_;
    bool isOpen_ = false;
};

constexpr TextView fallbackTemplateName = u"DefaultChart";

// Line charts have a template of their own in black and white but share that of bars in colour:
// the names are BlackAndWhiteLineChart and DefaultBarChart. Families without a case get the
// fallback name whatever the colours.
CString templateNameOf(ChartFamily family, ChartColourMode colours) {
    const bool isGrey = colours == ChartColourMode::blackAndWhite;
    const CString start = isGrey ? u"BlackAndWhite" : u"Default";
    using enum ChartFamily;
    switch (family) {
        case bar:
        case area:
        case numericAxis:
        case gantt:
            return start + u"BarChart";
        case line:
            return start + (isGrey ? u"LineChart" : u"BarChart");
        case pie:
        case doughnut:
        case gauge:
            return start + u"PieChart";
        case riser3D:
        case surface3D:
            return start + u"ThreeDChart";
        case scatter:
        case bubble:
            return start + u"ScatterChart";
        case radar:
            return start + u"RadarChart";
        case stock:
            return start + u"StockChart";
        default:
            return fallbackTemplateName;
    }
}

// Adapts a graph to its type, because several types share one template.
void fitTemplateToType(ChartGraphHolder& graph, const ChartTypeRow& row) {
    // Sets depth and tilt to the same number, so that 0 makes a pie flat in both respects.
    const auto setPieDepth = [&](short depth) {
        graph.set(chart::attribute::pieDepth, depth);
        graph.set(chart::attribute::pieTilt, depth);
    };
    if (row.type.hasSeveralPies()) {
        graph.set(chart::attribute::showsPieNames, 1);
        graph.set(chart::attribute::keptPiesInRow, 3);
        setPieDepth(30);
    }
    // Comes after the block for several pies, so that a flat pie ends with a depth of 0 even if
    // that block has set 30. readStyle tells flat pies from deep ones by this depth.
    if (row.type.subtype == chart_subtype::flatPie) setPieDepth(0);
    if (row.type.family == ChartFamily::line && row.variant == ChartVariant::plain)
        graph.set(chart::attribute::lineMarkers, {chart::allSeries, chart::lineAlone});
    if (row.type.family == ChartFamily::numericAxis) graph.set(chart::attribute::xAxisIncludesZero, 0);
    if (row.variant == ChartVariant::dateAxis)
        graph.set(chart::attribute::xAxisFormat, buildDateAxisFormat());
    // Replaces the general format that applyTemplate has just set for the data axis, because the
    // data axis of a Gantt chart shows dates.
    if (row.type.family == ChartFamily::gantt)
        graph.set(chart::attribute::dataAxisFormat, buildDateAxisFormat());
}

void applyDefaultChartFace(ChartGraphHolder& graph) {
    // The last three are for other chart engines: the library's own doesn't draw these texts.
    static constexpr short texts[] = {chart::object::pieName,
                                      chart::object::sliceLabel,
                                      chart::object::marker,
                                      chart::object::xAxisLabel,
                                      chart::object::dataLabel,
                                      chart::object::dataTitle,
                                      chart::object::data2Label,
                                      chart::object::data2Title,
                                      chart::object::valueLabel3D,
                                      chart::object::valueLabel,
                                      chart::object::seriesLabelFontRead3D,
                                      chart::object::groupLabelFont3D,
                                      276,
                                      281,
                                      340};
    const chart::FontFace face = toEngineFace(*getNewObjectDefaults().getFontRecord(object_font::chart));
    for (short text : texts) graph.set(chart::attribute::fontFace, face, {text});
}

}  // namespace

// Puts the bytes into a file in memory, because the engine loads graphs through a path. The graph
// number must be the one that saveGraphToMemory uses. A failure of any step gives the same error.
ErrorNumber DSChartInterface::loadGraphFromMemory(std::string_view bytes) {
    OpenRamFile file;
    const bool isLoaded =
        file.isOpen() && file.fill(bytes) &&
        chart::Load_TIFFGraphPath(file.path(), graph_->handle(), chart::graphFileNumber) == chart::done;
    return isLoaded ? errors::none : errors::notSupported;
}

ErrorNumber DSChartInterface::saveGraphToMemory(std::string& bytes, bool withData) const {
    OpenRamFile file;
    if (!file.isOpen() || chart::Save_TIFFGraphPath(file.path(), graph_->handle(), chart::graphFileNumber,
                                                    withData, 0) != chart::done)
        return errors::notSupported;
    // Copies the bytes while the file still exists. If saving fails, the caller's string stays as
    // it was.
    bytes = file.bytes();
    return errors::none;
}

// Each step builds on the one before. The template is loaded first, then the type is set, because
// several types share a template, and then formats, colours and fonts are set on top. The result
// tells whether a template was loaded. If none was, the later steps still run on the graph as it
// is.
bool DSChartInterface::applyTemplate(ChartType type, ChartColourMode colours) {
    const auto loadTemplateResource = [&](TextView name) {
        return loadGraphFromMemory(chartTemplate(name)) == errors::none;
    };
    chart::TrimSeries(graph_->handle(), 1);
    // Tries the fallback only if the template of the family can't be loaded.
    const bool isLoaded = loadTemplateResource(templateNameOf(type.family, colours)) ||
                          loadTemplateResource(fallbackTemplateName);
    chart::TrimSeries(graph_->handle(), chart::paletteSize);
    setChartType(type);

    graph_->set(chart::attribute::keptOption602, 0);
    // Changes nothing but the kind, so the other fields keep the template's values. The second
    // data axis gets a copy of the first one's format. This must come before fitTemplateToType,
    // which may set a date format for the data axis.
    chart::NumberFormat format = graph_->get(chart::attribute::dataAxisFormat);
    format.kind = chart::FormatKind::general;
    graph_->set(chart::attribute::dataAxisFormat, format);
    graph_->set(chart::attribute::data2AxisFormat, format);
    if (const ChartTypeRow* row = findChartTypeRow(type)) fitTemplateToType(*graph_, *row);

    constexpr COLORREF grey = 0x808080;
    setElementColour({chart::object::title}, 0);
    setElementColour({chart::object::subtitle}, grey);
    setElementColour({chart::object::footnote}, grey);
    // In black and white, the colours of the template stay.
    if (colours == ChartColourMode::colour) applyDefaultPalette();
    applyDefaultChartFace(*graph_);
    return isLoaded;
}

}  // namespace varnock
