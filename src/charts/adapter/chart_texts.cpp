// Writes the fonts and titles of a style to its graph, and reads them back.
#include <algorithm>
#include <cmath>
#include <limits>

#include "charts/adapter/chart_interface.h"
#include "charts/adapter/engine_formats.h"
#include "charts/adapter/engine_kinds.h"
#include "charts/model/chart_style.h"
#include "platform/drawing/device_context.h"

namespace varnock {

namespace {

// 72 points of ten tenths each make an inch. An inch has 1440 twips, hence 2 for each tenth.
constexpr LONG tenthPointsPerInch = 720;
constexpr LONG twipsOfTenthPoint = 2;

// Links one font of the style to an object of the graph. Writing and reading may need different
// objects, as for the labels of 3D charts.
struct FontPlace {
    bool (*concerns)(chart::EngineType);  // whether a graph type has the text; null if all have it
    ChartFont font;
    short written;
    short read;  // the object to read the font from; `chart::none` if another row reads it
};

// A font may be written to several objects, as the data title is to both data axes. It should be
// read by one row for each graph type, because readFonts goes through the rows in order and a
// later row would overwrite the earlier result.
constexpr FontPlace fontPlaces[] = {
    {nullptr, ChartFont::title, chart::object::title, chart::object::title},
    {nullptr, ChartFont::subtitle, chart::object::subtitle, chart::object::subtitle},
    {nullptr, ChartFont::footnote, chart::object::footnote, chart::object::footnote},
    {nullptr, ChartFont::legend, chart::object::legendEntry, chart::object::legendEntry},
    {chart::isTwoAxisType, ChartFont::groupTitle, chart::object::groupsTitle, chart::object::groupsTitle},
    {chart::isTwoAxisType, ChartFont::dataTitle, chart::object::dataTitle, chart::object::dataTitle},
    {chart::isTwoAxisType, ChartFont::dataTitle, chart::object::data2Title, chart::none},
    {chart::isTwoAxisType, ChartFont::groupLabel, chart::object::groupLabel, chart::object::groupLabel},
    {chart::isTwoAxisType, ChartFont::dataLabel, chart::object::dataLabel, chart::object::dataLabel},
    {chart::is3DType, ChartFont::groupTitle, chart::object::groupsTitle3D, chart::object::groupsTitle3D},
    {chart::is3DType, ChartFont::dataTitle, chart::object::dataTitle3D, chart::object::dataTitle3D},
    {chart::is3DType, ChartFont::dataTitle, chart::object::data2Title3D, chart::none},
    {chart::is3DType, ChartFont::seriesTitle, chart::object::seriesTitle3D, chart::object::seriesTitle3D},
    {chart::is3DType, ChartFont::groupLabel, chart::object::groupLabelFont3D,
     chart::object::groupLabelFontRead3D},
    {chart::is3DType, ChartFont::dataLabel, chart::object::dataLabelFont3D,
     chart::object::dataLabelFontRead3D},
    {chart::is3DType, ChartFont::dataLabel, chart::object::data2LabelFont3D, chart::none},
    {chart::is3DType, ChartFont::seriesLabel, chart::object::seriesLabelFont3D,
     chart::object::seriesLabelFontRead3D},
    {chart::isPieType, ChartFont::groupTitle, chart::object::pieName, chart::object::pieName},
    {chart::isPieType, ChartFont::groupLabel, chart::object::sliceLabel, chart::object::sliceLabel},
};

// Returns the factor that converts tenths of a point to the engine's font units, or none without a graph.
std::optional<double> unitsOfTenthPoint(chart::Environment* environment, chart::Graph* graph) {
    // The document's size is in hundredths of a millimetre.
    constexpr double documentUnitsPerInch = 2540;
    RECT whole;
    double width = 0, height = 0;
    if (!graph || chart::DEGetVirtRect(environment, &whole) != chart::done) return std::nullopt;
    chart::GetGraphDocSize(graph, &width, &height);
    // Besides the division here, this protects getTextFont, which divides by the factor: a height
    // of 0 in engine units would make the factor 0.
    if (height == 0 || whole.height() == 0) return std::nullopt;
    // The engine's vertical axis may run either way, so the sign is dropped. Example: 36000 units
    // over a document height of 25400, which is 10 inches, give 36000 * 2540 / (25400 * 720) = 5
    // units, so 12 points become 600.
    return std::abs(whole.height() * documentUnitsPerInch / (height * tenthPointsPerInch));
}

// Returns the font size in tenths of a point. Positive heights are in twips, others in dots of the screen.
long tenthPointsOf(const LOGFONTW& font) {
    // Both forms give the same measure: a height of 240 twips is 120 tenths, and -16 dots at 96
    // dots per inch are 16 * 720 / 96 = 120 as well. The result is never negative.
    return font.lfHeight >= 0 ? std::lround(static_cast<double>(font.lfHeight) / twipsOfTenthPoint)
                              : std::lround(-static_cast<double>(font.lfHeight) * tenthPointsPerInch /
                                            DeviceInfo().dotsPerInch.cy);
}

// Reads one title through an engine getter that fills a buffer of fixed length. The buffer starts
// zeroed, so a getter that writes nothing yields an empty text.
CString titleInGraph(chart::Graph* graph, short (*getter)(chart::Graph*, char16_t*)) {
    char16_t room[chart::titleBufferLength] = {};
    getter(graph, room);
    return engineText(room);
}

}  // namespace

void DSChartInterface::setTextFont(short object, const LOGFONTW& font) {
    const std::optional<double> scale = unitsOfTenthPoint(environment_, graph_->handle());
    // Returns before the first attribute is written, so the object never gets a new face with its
    // old size.
    if (!scale) return;
    graph_->set(chart::attribute::fontFace, toEngineFace(font), {object});
    // Chooses the nearer one of the engine's two weights.
    const bool isBold = font.lfWeight > (normalWeight + boldWeight) / 2;
    // Packs the four switches into the one style value that getTextFont takes apart again with the
    // same bits.
    const int bits = (isBold ? chart::boldBit : 0) | (font.lfItalic ? chart::italicBit : 0) |
                     (font.lfUnderline ? chart::underlineBit : 0) |
                     (font.lfStrikeOut ? chart::strikeOutBit : 0);
    graph_->set(chart::attribute::fontStyle, static_cast<short>(bits), {object});

    // Limited before the cast, because converting a double that is too large for a short is
    // undefined. Neither factor is negative, so no lower limit is needed.
    const double size = std::min<double>(tenthPointsOf(font) * *scale, std::numeric_limits<short>::max());
    graph_->set(chart::attribute::fontSize, static_cast<short>(size), {object});
}

void DSChartInterface::getTextFont(short object, LOGFONTW& font) const {
    const std::optional<double> scale = unitsOfTenthPoint(environment_, graph_->handle());
    // Leaves the caller's font as it was, so the style keeps its own values when the graph can't
    // be measured.
    if (!scale) return;
    const chart::FontFace face = graph_->get(chart::attribute::fontFace, {object});
    font.setFaceName(engineText(face.name));
    font.lfPitchAndFamily = face.pitchAndFamily;
    font.lfCharSet = face.charSet;

    const short bits = graph_->get(chart::attribute::fontStyle, {object});
    font.lfWeight = bits & chart::boldBit ? boldWeight : normalWeight;
    font.lfItalic = (bits & chart::italicBit) != 0;
    font.lfUnderline = (bits & chart::underlineBit) != 0;
    font.lfStrikeOut = (bits & chart::strikeOutBit) != 0;

    // Undoes the scaling of setTextFont. Rounding recovers what the cast to short cut off: at
    // 5.5556 units, 120 tenths are stored as 666, and 666 / 5.5556 = 119.9 gives 120 again.
    const long tenths = std::lround(std::abs(graph_->get(chart::attribute::fontSize, {object})) / *scale);
    // Prefers a negative height in whole screen dots: 120 tenths at 96 dots per inch become -16.
    font.lfHeight = -static_cast<LONG>(tenths * DeviceInfo().dotsPerInch.cy / tenthPointsPerInch);
    // Falls back to twips if whole dots can't hold the size. 95 tenths at 96 dots per inch give 12
    // dots, which read back as 90, so the height becomes 190 twips.
    if (tenthPointsOf(font) != tenths) font.lfHeight = static_cast<LONG>(tenths * twipsOfTenthPoint);
}

void DSChartInterface::applyFonts(const RDChartStyle& style) {
    const chart::EngineType type = graph_->type();
    for (const FontPlace& place : fontPlaces) {
        // Objects that the graph type doesn't have are left out, and so are their fonts.
        if (!place.concerns || place.concerns(type)) setTextFont(place.written, style.font(place.font));
    }
}

// Fonts without a matching row for the graph's type keep their values in the style, so reading a
// pie doesn't disturb the fonts of axes.
void DSChartInterface::readFonts(RDChartStyle& style) const {
    const chart::EngineType type = graph_->type();
    for (const FontPlace& place : fontPlaces) {
        if (place.read != chart::none && (!place.concerns || place.concerns(type)))
            getTextFont(place.read, style.font(place.font));
    }
}

// Writes the one legend row of `fontPlaces` without touching the other texts. That row has no type
// condition, so none is tested here.
void DSChartInterface::applyLegendFont(const RDChartStyle& style) {
    setTextFont(chart::object::legendEntry, style.font(ChartFont::legend));
}

// --- Titles

void DSChartInterface::applyTitles(const RDChartStyle& style, const CString& subtitle) {
    // The subtitle comes as an argument because it has two sources: the style itself, or the
    // provider of a chart that is filled with data.
    chart::Graph* const graph = graph_->handle();
    const chart::EngineType type = graph_->type();
    const auto text = [&](ChartTitle which) { return style.title(which).text.c_str(); };
    chart::SetGraphTitle(graph, text(ChartTitle::title));
    chart::SetGraphSubTitle(graph, subtitle.c_str());
    chart::SetGraphFootNote(graph, text(ChartTitle::footnote));
    chart::SetGraphGroupsTitle(graph, text(ChartTitle::groups));
    if (chart::isTwoAxisType(type)) {
        chart::SetGraphY1AxisTitle(graph, text(ChartTitle::data));
        // The second data axis takes its text from the style's series title. Types without that
        // axis get an empty text, so a title from an earlier type doesn't remain.
        chart::SetGraphY2AxisTitle(graph, chart::hasSecondDataAxis(type) ? text(ChartTitle::series) : u"");
    } else if (chart::is3DType(type)) {
        chart::SetGraphY1AxisTitle(graph, text(ChartTitle::data));
        // Both vertical axes of a 3D chart show the data title, and the series title has a place
        // of its own. Types in neither branch keep whatever axis titles the graph holds.
        chart::SetGraphY2AxisTitle(graph, text(ChartTitle::data));
        chart::SetGraphSeriesTitle(graph, text(ChartTitle::series));
    }
}

void DSChartInterface::applyTitlesFromStyle(const RDChartStyle& style) {
    applyTitles(style, style.title(ChartTitle::subtitle).text);
}

void DSChartInterface::applyTitlesForChart(const RDChartStyle& style, IChartDataProvider& provider) {
    applyTitles(style, provider.getSubtitle());
    using namespace chart::attribute;
    // Switches on the titles of flat and 3D charts alike, without asking for the type.
    for (const auto shows : {showsTitle, showsSubtitle, showsFootnote, showsGroupsTitle, showsGroupsTitle3D,
                             showsDataTitle, showsDataTitle3D, keptShowsData2Title, showsSeriesTitle3D})
        graph_->set(shows, 1);
}

void DSChartInterface::readTitles(RDChartStyle& style) const {
    chart::Graph* const graph = graph_->handle();
    if (!graph) return;
    // Stores a title if it has changed. The engine cuts long titles, which isn't a change.
    const auto takeIfChanged = [&](ChartTitle which, const CString& found, const CString& written) {
        // One character of the buffer is the terminating null, so at most titleBufferLength - 1
        // characters come back. A text that equals this beginning of the written one leaves the
        // full title in the style.
        if (found.view() != written.view().substr(0, chart::titleBufferLength - 1) && found != written)
            style.title(which) = {found, false};
    };
    const auto take = [&](ChartTitle which, const CString& found) {
        takeIfChanged(which, found, style.title(which).text);
    };

    take(ChartTitle::title, titleInGraph(graph, chart::GetGraphTitle));
    // An attached chart may show the name of its group as the subtitle, which isn't a change of the style.
    const bool isAttached = provider() && provider()->getStyle() == &style;
    takeIfChanged(ChartTitle::subtitle, titleInGraph(graph, chart::GetGraphSubTitle),
                  isAttached ? provider()->getSubtitle() : style.title(ChartTitle::subtitle).text);
    take(ChartTitle::footnote, titleInGraph(graph, chart::GetGraphFootNote));
    take(ChartTitle::groups, titleInGraph(graph, chart::GetGraphGroupsTitle));
    // applyTitles writes no axis titles for such types, so the style's data and series titles are
    // kept instead of being replaced by stale texts.
    if (!style.type.hasAxes() && !style.type.is3D()) return;
    take(ChartTitle::data, titleInGraph(graph, chart::GetGraphY1AxisTitle));
    // Mirrors applyTitles: 3D charts keep this text in the series title, flat ones with a second
    // data axis in that axis's title.
    take(ChartTitle::series, style.type.is3D() ? titleInGraph(graph, chart::GetGraphSeriesTitle)
                             : style.type.isUntypedBarOrLine()
                                 ? titleInGraph(graph, chart::GetGraphY2AxisTitle)
                                 : CString());
}

}  // namespace varnock
