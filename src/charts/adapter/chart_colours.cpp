// Colours the series or groups of a graph: a matching highlighting rule decides, or else the style's series
// colours. If the style has none, the graph keeps its own.
#include "charts/adapter/chart_interface.h"
#include "charts/adapter/engine_kinds.h"
#include "charts/model/chart_style.h"
#include "totals/chart_values/chart_value_grid.h"
#include "totals/chart_values/grid_value_data_interfaces.h"

namespace varnock {

namespace {

// The entry with index i colours riser i when applyDefaultPalette() runs.
constexpr COLORREF defaultChartPalette[chart::paletteSize] = {
    0xa57d63, 0x7379de, 0x73b27b, 0x4aa6ff, 0x00d7ef, 0xa58a9c, 0xc6aa94, 0x949ee7, 0xadd3b5,
    0xa5d3ff, 0x94f7ff, 0xcebece, 0x8c6952, 0x0055ad, 0x52965a, 0x2192ff, 0x00d7e7};

// Uses the index for both positions in the element, so riser colour 3 is {riserColour, 3, 3}.
constexpr chart::Element riserColourOf(short index) {
    return {chart::object::riserColour, index, index};
}

std::optional<COLORREF> shownColour(const RDChartStyle& style, IGridValueData& values, GridAxis axis,
                                    LONG index) {
    // Comes before the highlighting, so no rule is asked for a style without colours.
    if (style.seriesColours.empty()) return std::nullopt;
    LONG highlight = 0;
    // A successful call may still return noColour, which counts as no match and leads to the
    // style's colours.
    if (values.getHighlightColour(index, axis == GridAxis::columns, &highlight) == S_OK &&
        static_cast<COLORREF>(highlight) != DSGridValueBase::noColour)
        return static_cast<COLORREF>(highlight);
    // Indexes start again after paletteSize, but not after the colours of a shorter style: with
    // three colours, index 2 gets the third and index 3 gets none, so the graph's own colour
    // stays.
    const auto place = static_cast<std::size_t>(index % chart::paletteSize);
    return place < style.seriesColours.size() ? std::optional(style.seriesColours[place]) : std::nullopt;
}

}  // namespace

// Finds out which attribute holds the colour of an element, since lines, areas and texts have
// different ones. Known objects are decided by their number; for the others, the engine is asked
// whether the element is a text.
chart::Attribute<chart::Colour> DSChartInterface::colourAttributeOf(chart::Element element) const {
    if (element.object == chart::object::dataLine) return chart::attribute::lineColour;
    if (element.object == chart::object::riserColour) return chart::attribute::fillColour;
    // Relies on the numbers from footnote to title belonging to text objects only.
    if (element.object >= chart::object::footnote && element.object <= chart::object::title)
        return chart::attribute::textColour;

    chart::Node node;
    // An element for which the engine finds no node is treated as an area.
    if (!chart::GetDetNode(graph_->handle(), element.object, element.series, element.group, chart::none,
                           &node))
        return chart::attribute::fillColour;
    // The engine allocates the list, so its own function must free it; the pointer does so after
    // the query below.
    const std::unique_ptr<chart::Selection, decltype(&chart::Select_FreeList)> list(chart::Select_AllocList(),
                                                                                    &chart::Select_FreeList);
    chart::Select_AddItem(graph_->handle(), list.get(), &node);
    return chart::Select_GetListInfo(list.get(), chart::selectionIsText) == 1 ? chart::attribute::textColour
                                                                              : chart::attribute::fillColour;
}

// Chooses the attribute as getElementColour() does, so a colour is read from where it was written.
void DSChartInterface::setElementColour(chart::Element element, COLORREF colour) {
    graph_->set(colourAttributeOf(element), chart::Colour::from(colour), element);
}

COLORREF DSChartInterface::getElementColour(chart::Element element) const {
    return graph_->get(colourAttributeOf(element), element).packed();
}

// `drawn` is the position in the graph and `index` the one in the values, and they may differ.
// Without a colour from shownColour(), nothing is set.
void DSChartInterface::colourRiser(short drawn, const RDChartStyle& style, IGridValueData& values,
                                   GridAxis axis, LONG index) {
    if (const auto colour = shownColour(style, values, axis, index))
        setElementColour(riserColourOf(drawn), *colour);
}

void DSChartInterface::applyDefaultPalette() {
    constexpr LONG solid = 1;
    for (short index = 0; index < chart::paletteSize; ++index) {
        setElementColour(riserColourOf(index), defaultChartPalette[index]);
        // Sets the pattern too, so that no earlier pattern remains under the new colour.
        graph_->set(chart::attribute::fillPattern, solid, riserColourOf(index));
    }
}

// Replaces the style's colours with paletteSize colours from the graph. The list is then full, so
// shownColour() finds a colour for every index from 0 up.
void DSChartInterface::readSeriesColours(RDChartStyle& style) const {
    style.seriesColours.clear();
    for (short index = 0; index < chart::paletteSize; ++index)
        style.seriesColours.push_back(getElementColour(riserColourOf(index)));
}

// Changes only the mode; the colours themselves are still those of the risers.
void DSChartInterface::colourByGroups() {
    graph_->set(chart::attribute::colourMode, chart::coloursByGroup);
}

}  // namespace varnock
