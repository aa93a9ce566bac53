#include "families.h"
#include "legend.h"

namespace varnock::chart {
namespace {

// Draws a title at the top of `area`, or the footnote at its bottom, and takes its room from `area`.
void drawHeading(Canvas& canvas, Title which, short object, Attribute<short> shows, Box& area) {
    const Graph& graph = canvas.graph();
    if (!graph.get(shows) || graph.get(attribute::isRemoved, {object})) return;
    const Font& font = canvas.fontOf(object);
    const int maxLines = int(std::clamp(area.height() * 0.25 / font.height, 1.0, 3.0));
    std::vector<CString> lines = canvas.wrapped(graph.title(which), font, area.width(), maxLines);
    const double height = double(lines.size()) * font.height;
    if (lines.empty() || height > area.height() / 2) return;

    const bool isFoot = which == Title::footnote;
    Point at{isFoot ? area.right : area.centre().x,
             (isFoot ? area.bottom - height : area.top) + font.height / 2};
    for (CString& line : lines) {
        canvas.text({object}, std::move(line), font, {at, isFoot ? Align::right : Align::centre});
        at.y += font.height;
    }
    if (isFoot)
        area.bottom -= height + gap;
    else
        area.top += height + gap / 2;
}

std::vector<CString> namesIn(const ChartData& data) {
    std::vector<CString> names;
    for (int series = 0; series < data.seriesCount(); ++series) names.push_back(data.seriesLabel(series));
    for (int group = 0; group < data.groupCount(); ++group) names.push_back(data.groupLabel(group));
    return names;
}

auto painterOf(Family family) {
    switch (family) {
        case Family::pies:
            return drawPies;
        case Family::risers:
        case Family::surface:
            return drawSolids;
        case Family::scatter:
        case Family::bubble:
            return drawPoints;
        case Family::stock:
            return drawStock;
        case Family::spans:
            return drawSpans;
        case Family::radar:
            return drawRadar;
        case Family::dial:
            return drawDials;
        default:
            return drawColumns;
    }
}

}  // namespace

const Scene& layOut(Graph& graph, SIZE twips) {
    if (graph.scene && graph.scene->size == twips) return *graph.scene;

    Canvas canvas(graph, twips);
    const ChartData data(graph);
    canvas.tellApart(namesIn(data));
    Box area = canvas.whole().inset(1.5 * gap, gap);
    const double top = area.top;
    drawHeading(canvas, Title::main, object::title, attribute::showsTitle, area);
    drawHeading(canvas, Title::sub, object::subtitle, attribute::showsSubtitle, area);
    drawHeading(canvas, Title::footnote, object::footnote, attribute::showsFootnote, area);
    if (area.top > top) area.top += gap;

    drawLegend(canvas, data, area);
    canvas.drawBeneathFromNow();
    area = canvas.movedPlace({object::frame}).value_or(area);
    if (area.width() > 2 * gap && area.height() > 2 * gap && data.seriesCount() && data.groupCount())
        painterOf(data.family())(canvas, data, area);

    graph.scene = std::make_shared<Scene>(std::move(canvas).finish());
    return *graph.scene;
}

}  // namespace varnock::chart
