// Finds the element of a chart at a point.
#include <algorithm>

#include "charts/adapter/chart_interface.h"
#include "charts/adapter/engine_kinds.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/text/message_texts.h"
#include "platform/com/bstr.h"
#include "totals/chart_values/chart_value_grid.h"
#include "totals/chart_values/grid_value_data_interfaces.h"

namespace varnock {

namespace {

constexpr LONG wordForChart = 17072;

// A legend entry can show a whole series or group, so one index is enough. Other elements need
// both, because only the two together name a cell. Data labels are excluded even if they have
// both.
bool standsForData(chart::Element element) {
    if (element.object <= chart::object::background || element.object == chart::object::dataLabel ||
        element.object == chart::object::data2Label)
        return false;
    const bool hasSeries = element.series != chart::none, hasGroup = element.group != chart::none;
    const bool isOfLegend =
        element.object == chart::object::riserColour || element.object == chart::object::legendEntry;
    return isOfLegend ? hasSeries || hasGroup : hasSeries && hasGroup;
}

}  // namespace

chart::Element DSChartInterface::elementAtPoint(POINT point) const {
    chart::Node node;
    chart::dvPoint(environment_, &point);
    if (!chart::FindDetNode(graph_->handle(), &point, &node)) return {};
    const chart::Node* locked = chart::LockDetNodeRef(&node);
    if (!locked) return {};
    // Copies the element while the node is locked, because the pointer mustn't be used after the
    // unlock.
    const chart::Element element = locked->element;
    chart::UnlockDetNodeRef(&node);
    return element;
}

// Undoes the reversals before the swap, because they and the counts refer to the graph's series
// and groups, not yet to rows and columns. With 4 reversed series, series 0 becomes 3; if the
// range starts at row 10, the cell is in row 13. A negative index skips the arithmetic and ends as
// -1. Needs an attached provider.
ChartCell DSChartInterface::toDataCell(chart::Element element) const {
    const ChartGraphHolder::Counts counts = graph_->drawnCounts();
    LONG series = element.series, group = element.group;
    if (series >= 0 && graph_->get(chart::attribute::reversesSeries)) series = counts.series - series - 1;
    if (group >= 0 && graph_->get(chart::attribute::reversesGroups)) group = counts.groups - group - 1;
    if (graph_->get(chart::attribute::swapsSeriesAndGroups)) std::swap(series, group);
    const ChartDataRange range = provider()->getRange();
    return {series < 0 ? -1 : range.firstRow + series, group < 0 ? -1 : range.firstColumn + group};
}

std::optional<ChartCell> DSChartInterface::hitTest(CZDrawContext& context, POINT point, const RECT& rect) {
    // Lays the chart out for this rectangle first, because `elementAtPoint` searches what the last
    // run left in the environment. This also fails if the engine or the graph is missing.
    if (!provider() || !context.device() || !layOutOn(portOf(context, rect), true)) return std::nullopt;
    const chart::Element element = elementAtPoint(context.toDevicePoint(point));
    if (!standsForData(element)) return std::nullopt;
    ChartCell cell = toDataCell(element);
    return provider()->checkCell(cell) ? std::optional(cell) : std::nullopt;
}

bool DSChartInterface::getTooltip(DeviceContext& device, const RECT& rect, POINT point, CString& text) {
    DSGridValueBase* grid = valueGrid();
    if (!grid || !getChartType().hasFamily() || !layOutOn(portOf(device, rect), true)) return false;
    // Unlike in `hitTest`, the point is already in device units.
    const chart::Element element = elementAtPoint(point);
    if (element.object > chart::object::background && element.series >= 0 && element.group != chart::none) {
        const auto [row, column] = toDataCell(element);
        const LONG rows = grid->getRowCount();
        // A cell without a row is accepted if the grid has at most one row. With more rows, it
        // would be unclear which one is meant.
        const bool isInGrid =
            column >= 0 && column < grid->getColumnCount() && row < rows && (row >= 0 || rows <= 1);
        // Shows only the label of a point in bubble and scatter charts, where several values make one point.
        const bool isLabelOnly = chart::isBubbleType(graph_->type()) || chart::isScatterType(graph_->type());
        Bstr found;
        if (isInGrid && grid->dataInterface().getValueText(row, column, isLabelOnly, found.out()) == S_OK) {
            text = found.string();
            return true;
        }
    }
    text = messageText(wordForChart);
    return false;
}

std::optional<CString> DSChartInterface::getLabelText(chart::Element element) const {
    constexpr short otherGroupLabel = 278;
    static constexpr short labels[] = {
        chart::object::legendEntry,  chart::object::groupLabel, otherGroupLabel,
        chart::object::sliceLabel,   chart::object::pieName,    chart::object::groupLabel3D,
        chart::object::seriesLabel3D};
    const DSGridValueBase* grid = valueGrid();
    if (!grid || std::ranges::find(labels, element.object) == std::end(labels)) return std::nullopt;
    const ChartCell cell = toDataCell(element);
    // Slices stand for columns once the graph swaps series and groups, so a slice then gets the
    // column's label even if its cell has a row too.
    const bool isSliceOfColumn =
        element.object == chart::object::sliceLabel && graph_->get(chart::attribute::swapsSeriesAndGroups);
    // Otherwise a row takes precedence: cell {3, -1} gives the label of row 3, and {-1, 2} that of
    // column 2.
    const GridAxis axis = cell.row >= 0 && !isSliceOfColumn ? GridAxis::rows : GridAxis::columns;
    const LONG index = axis == GridAxis::rows ? cell.row : cell.column;
    // Must come before the cast below, which would turn -1 into 4294967295.
    if (index < 0 || index >= grid->getCount(axis)) return std::nullopt;
    return grid->getLabel(axis, static_cast<DWORD>(index));
}

}  // namespace varnock
