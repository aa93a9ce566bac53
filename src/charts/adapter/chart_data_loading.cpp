// Loads the labels and values of a chart's value grid into its graph, with their colours.
#include <algorithm>

#include "charts/adapter/chart_interface.h"
#include "charts/adapter/engine_kinds.h"
#include "charts/model/chart_style.h"
#include "foundation/dates/day_numbers.h"
#include "platform/base/byte_order.h"
#include "platform/com/bstr.h"
#include "platform/com/variant.h"
#include "totals/chart_values/chart_value_grid.h"
#include "totals/chart_values/grid_value_data_interfaces.h"

namespace varnock {

namespace {

// Accepts only a double that comes with S_OK. Anything else, S_FALSE included, counts as missing,
// so that `loadData` can tell a gap from a real zero.
std::optional<double> plottedValue(IGridValueData& values, LONG row, LONG column) {
    Variant value;
    if (values.getValue(row, column, value.out()) != S_OK || value.vt != VT_R8) return std::nullopt;
    return value.r8;
}

// Converts a value to a number. Dates and times become days since 1899.
std::optional<double> valueToDouble(DSDataValue* item) {
    const void* value = nullptr;
    if (!item || item->getValue(value) != errors::none || !value) return std::nullopt;
    const auto word = [value](std::size_t index) {
        return static_cast<LONG>(loadLittle<DWORD>(static_cast<const BYTE*>(value) + index * sizeof(DWORD)));
    };
    switch (const ValueType type = item->valueType()) {
        case ValueType::boolean:
            // Goes through a signed short, so a stored word of 0xFFFF becomes -1 and not 65535.
            return static_cast<short>(loadLittle<WORD>(static_cast<const BYTE*>(value)));
        case ValueType::date:
            return dayNumberToOleDays(word(0));
        case ValueType::time:
            // The stored time is in seconds: 21600, for six in the morning, becomes 0.25 of a day.
            return static_cast<double>(word(0)) / secondsPerDay;
        case ValueType::dateTime:
            return makeOleDateTime(word(0), word(1));
        default:
            // The result is divided by 100, so 1250 from `fieldValueToDouble` gives 12.5. A type
            // that isn't numeric gives no number.
            return isNumericType(type) ? std::optional(fieldValueToDouble(type, value) / 100) : std::nullopt;
    }
}

// Looks up the replacement by the grid's own label and tests for an empty text last, so that an
// empty replacement becomes a blank as well.
CString shownLabel(const RDChartStyle& style, IGridValueData& values, GridAxis axis, LONG index) {
    Bstr given;
    const HRESULT answer = axis == GridAxis::rows ? values.getRowLabel(index, given.out())
                                                  : values.getColumnLabel(index, given.out());
    if (answer == E_OUTOFMEMORY) throw std::bad_alloc();
    CString label = answer == S_OK ? given.string() : CString();
    if (const CString* replacement = style.findLabelText(label)) label = *replacement;
    // Returns a blank for an empty label, because the engine would replace an empty text by its own.
    return label.empty() ? CString(u" ") : label;
}

}  // namespace

// Asks the graph for room, then reads back what it has. Columns 3 to 7 with two groups each need
// 10 groups; if the graph has them, the last column is 3 + 10 / 2 - 1 = 7. With a count of 0, the
// last index is one below the first, so loops over the range do nothing.
ChartDataRange DSChartInterface::makeRoomFor(ChartDataRange range, short groupsOfColumn) {
    // Subtracts in 64 bits, because a very wide range would overflow a LONG. A reversed range
    // gives 0.
    const auto countOf = [](LONG first, LONG last, int most) {
        return static_cast<short>(std::clamp<std::int64_t>(std::int64_t{last} - first + 1, 0, most));
    };
    chart::DataInfo info;
    chart::GetGraphDataInfo(graph_->handle(), &info);
    info.mode = 1;
    info.seriesCount = countOf(range.firstRow, range.lastRow, chart::maximumCount);
    // Limits the columns before multiplying, so that the last column isn't left with only one of
    // its two groups.
    info.groupCount = static_cast<short>(
        countOf(range.firstColumn, range.lastColumn, chart::maximumCount / groupsOfColumn) * groupsOfColumn);
    chart::SetGraphDataInfo(graph_->handle(), &info);
    // `loadData` colours either series or groups, so the larger of the two counts covers both
    // cases.
    chart::CreateRisers(graph_->handle(), std::max(info.seriesCount, info.groupCount));
    chart::GetGraphDataInfo(graph_->handle(), &info);
    return {range.firstRow, range.firstColumn, range.firstRow + info.seriesCount - 1,
            range.firstColumn + info.groupCount / groupsOfColumn - 1};
}

short DSChartInterface::getGroupCount() const {
    chart::DataInfo info;
    chart::GetGraphDataInfo(graph_->handle(), &info);
    return info.groupCount;
}

ChartDataRange DSChartInterface::loadData(const RDChartStyle& style, DSGridValueBase& grid,
                                          const ChartDataRange& wanted) {
    IGridValueData& values = grid.dataInterface();
    chart::Graph* const graph = graph_->handle();
    // With a numeric axis, a column of the grid needs two groups of the graph, one for x and one for y.
    const bool hasPairs = style.type.family == ChartFamily::numericAxis;
    const short groupsOfColumn = hasPairs ? 2 : 1;
    const ChartDataRange range = makeRoomFor(wanted, groupsOfColumn);
    const auto rows = static_cast<short>(range.lastRow - range.firstRow + 1);
    const auto columns = static_cast<short>(range.lastColumn - range.firstColumn + 1);
    const auto placeOf = [&grid](LONG column) {
        return valueToDouble(grid.getColumnItem(static_cast<WORD>(column)));
    };
    // Places the columns on the x axis by their values, or by their indexes if no value is a number.
    bool hasPlaces = false;
    for (LONG column = range.firstColumn; hasPairs && !hasPlaces && column <= range.lastColumn; ++column)
        hasPlaces = placeOf(column).has_value();

    // Colours either rows or columns: those that the graph distinguishes by colour.
    const bool isByGroup = graph_->get(chart::attribute::colourMode) == chart::coloursByGroup;
    const bool isSwapped = graph_->get(chart::attribute::swapsSeriesAndGroups) != 0;
    // Series hold rows and groups hold columns, but a swap exchanges their roles in the drawing.
    // By group means columns, by group with a swap means rows, and by series with a swap means
    // columns again.
    const GridAxis coloured = isByGroup != isSwapped ? GridAxis::columns : GridAxis::rows;
    for (short series = 0; series < rows; ++series) {
        const LONG row = range.firstRow + series;
        chart::SetGraphSeriesLabel(graph, series, shownLabel(style, values, GridAxis::rows, row).c_str());
        if (coloured == GridAxis::rows) colourRiser(series, style, values, coloured, row);
    }

    // The bars of a Gantt chart need only the two rows with their beginnings and ends.
    const short rowsWithValues = style.type.family != ChartFamily::gantt ? rows : rows >= 2 ? 2 : 0;
    for (short drawn = 0; drawn < columns; ++drawn) {
        const LONG column = range.firstColumn + drawn;
        const auto xGroup = static_cast<short>(drawn * groupsOfColumn);
        // For drawn column 3, pairs give x group 6 and y group 7. Without pairs, both are group 3.
        const auto yGroup = static_cast<short>(xGroup + groupsOfColumn - 1);
        const CString label = shownLabel(style, values, GridAxis::columns, column);
        for (short group = xGroup; group <= yGroup; ++group)
            chart::SetGraphGroupsLabel(graph, group, label.c_str());
        if (coloured == GridAxis::columns) colourRiser(drawn, style, values, coloured, column);

        std::optional<double> x;
        // Once one column has a number, a column without one gets no x instead of its index, so
        // that values and indexes don't mix on one axis. The index is the grid's: a range that
        // starts at column 4 starts at x = 4.
        if (hasPairs) x = hasPlaces ? placeOf(column) : column;
        for (short series = 0; series < rows; ++series) {
            std::optional<double> y;
            if (series < rowsWithValues) y = plottedValue(values, range.firstRow + series, column);
            if (hasPairs) chart::_SetGraphRowColData(graph, series, xGroup, x ? &*x : nullptr);
            chart::_SetGraphRowColData(graph, series, yGroup, y ? &*y : nullptr);
        }
    }
    return range;
}

void DSChartInterface::detachSlice(SliceDetachment which, DSGridValueBase& grid,
                                   const ChartDataRange& range) {
    constexpr short distance = 50;
    std::optional<short> slice;
    if (which == SliceDetachment::smallest || which == SliceDetachment::largest) {
        const bool slicesAreColumns = graph_->get(chart::attribute::swapsSeriesAndGroups) != 0;
        double best = 0;
        for (LONG row = range.firstRow; row <= range.lastRow; ++row) {
            for (LONG column = range.firstColumn; column <= range.lastColumn; ++column) {
                const double value = plottedValue(grid.dataInterface(), row, column).value_or(0);
                const bool isBetter = which == SliceDetachment::largest ? value > best : value < best;
                // Skips missing, zero and negative values. The first positive value is taken
                // without comparison, because nothing positive is smaller than the initial 0. For
                // the smallest of 30, 10 and 10, it takes 30, then the first 10, and keeps that on
                // the tie.
                if (!(value > 0) || (slice && !isBetter)) continue;
                best = value;
                slice =
                    static_cast<short>(slicesAreColumns ? column - range.firstColumn : row - range.firstRow);
            }
        }
        if (!slice) return;
    }
    // Resets all slices first, since a reset after the next call would undo the one detachment
    // that is wanted.
    graph_->set(chart::attribute::sliceDetachment, {chart::allSeries, 0},
                {chart::object::slice, chart::allSeries});
    if (slice)
        graph_->set(chart::attribute::sliceDetachment, {*slice, distance}, {chart::object::slice, *slice});
}

}  // namespace varnock
