// The numbers of a chart or map that shows a cross-tab.
#include "foundation/errors/error_chain.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/grids/cross_tab_object.h"
#include "totals/chart_values/chart_series.h"
#include "totals/chart_values/value_grid_builder.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {

namespace {

// Fills a chart's grid from a cross-tab. The outermost groups of one axis become the groups of the chart.
class CrossTabChart {
public:
    CrossTabChart(const DSValueGrid& cells, const RDFieldDefinition& summary, GridAxis axis,
                  DSGridValueBase& grid)
        : cells_(cells), summary_(summary), axis_(axis), grid_(grid) {}

    ErrorNumber fillWithTotals() {
        return forEachGroup([this](const DSGridHeaderNode& group, WORD column) {
            setValue(0, column, group, grandTotal(otherAxis(axis_)));
        });
    }

    // Makes the groups inside the outermost ones the chart's series.
    ErrorNumber fillWithInnerGroups() {
        std::vector<ChartPoint> points;
        std::vector<const DSGridHeaderNode*> headers;
        const auto addPoints = [&](const DSGridHeaderNode& group, WORD column) {
            for (const DSGridHeaderNode* inner : group.children) {
                points.push_back({column, {}, {}});
                headers.push_back(inner);
            }
        };
        ErrorNumber error = forEachGroup(addPoints);
        for (std::size_t i = 0; i < points.size() && !error; ++i)
            error = describe(*headers[i], points[i].name, points[i].item);
        const RDCrossTabGroup* const inner = headers.empty() ? nullptr : groupOf(*headers.front());
        if (error || !inner) return error;
        findRows(points, inner->groupOptions(), !inner->groupOptions().sortPairs().empty(), grid_);
        for (std::size_t i = 0; i < points.size(); ++i) {
            if (points[i].row)
                setValue(*points[i].row, points[i].column, *headers[i], grandTotal(otherAxis(axis_)));
        }
        return errors::none;
    }

    // Makes the series from the cross-tab's axis that doesn't provide the groups of the chart: from its
    // outermost groups or, without `withGroups`, from its grand total.
    ErrorNumber fillWithOtherAxis(bool withGroups) {
        const DSGridHeaderNode& total = grandTotal(otherAxis(axis_));
        std::vector<std::pair<const DSGridHeaderNode*, WORD>> series;
        for (const DSGridHeaderNode* crossing : withGroups ? total.children : std::vector{&total}) {
            CString name;
            if (ErrorNumber error = nameOf(*crossing, name)) return error;
            const std::optional<WORD> row = grid_.nextIndex(GridAxis::rows);
            if (!row) break;
            grid_.setLabel(GridAxis::rows, *row, name);
            series.emplace_back(crossing, *row);
        }
        return forEachGroup([&](const DSGridHeaderNode& group, WORD column) {
            for (const auto& [crossing, row] : series) setValue(row, column, group, *crossing);
        });
    }

private:
    const DSGridHeaderNode& grandTotal(GridAxis axis) const {
        return cells_.getHeader(axis, cells_.getCount(axis) - 1, false);
    }

    // Returns null if the cross-tab no longer has this group.
    const RDCrossTabGroup* groupOf(const DSGridHeaderNode& header) const {
        return objectCast<RDCrossTabGroup>(header.getGroup(*cells_.gridObject()));
    }

    ErrorNumber nameOf(const DSGridHeaderNode& header, CString& name) const {
        CountedPtr<DSFieldDataValue> shown;
        const void* text = nullptr;
        ErrorNumber error = header.makeShownValue(*cells_.gridObject(), nullptr, shown);
        if (!error && shown) error = shown->getValue(text);
        name = static_cast<const char16_t*>(text);
        return error;
    }

    ErrorNumber describe(const DSGridHeaderNode& header, CString& name,
                         CountedPtr<DSCachedDataValue>& item) const {
        if (ErrorNumber error = nameOf(header, name)) return error;
        const RDCrossTabGroup* const group = groupOf(header);
        const CountedPtr<DSFieldDataValue>& value =
            group && group->isSpecifiedOrder() ? header.secondValue : header.groupValue;
        return makeLabelItem(group ? &group->groupOptions() : nullptr, value.get(), name, item);
    }

    template <class Visit>
    ErrorNumber forEachGroup(Visit&& visit) {
        for (const DSGridHeaderNode* group : grandTotal(axis_).children) {
            CString name;
            CountedPtr<DSCachedDataValue> item;
            if (ErrorNumber error = describe(*group, name, item)) return error;
            if (const std::optional<WORD> column = grid_.addColumnItem(item, name)) visit(*group, *column);
        }
        return errors::none;
    }

    void setValue(WORD row, WORD column, const DSGridHeaderNode& own, const DSGridHeaderNode& crossing) {
        const DSGridCell cell = axis_ == GridAxis::rows ? DSGridCell{&cells_, &own, &crossing}
                                                        : DSGridCell{&cells_, &crossing, &own};
        grid_.setValueFromTyped(row, column, 0, cell.getValueSlot(summary_), summary_.valueType());
    }

    const DSValueGrid& cells_;
    const RDFieldDefinition& summary_;
    GridAxis axis_;
    DSGridValueBase& grid_;
};

}  // namespace

ErrorNumber fillChartFromCrossTab(const RDCrossTabValueGridDefinition& definition, const DSValueGrid& cells,
                                  DSGridValueBase& grid) {
    using enum ValueGridLayout;
    const ValueGridLayout layout = definition.shownLayout();
    if (!definition.getSummaryField() || !cells.gridObject() || layout < rows || layout >= none)
        return setError(errors::notSupported);
    const GridAxis axis = layout == rows || layout == rowsByColumns ? GridAxis::rows : GridAxis::columns;
    CrossTabChart chart(cells, *definition.getSummaryField(), axis, grid);
    const bool hasSeries = definition.getSecondConditionFlag();
    if (layout == rowsByColumns || (layout == columnsByRows && hasSeries))
        return chart.fillWithOtherAxis(hasSeries);
    return hasSeries ? chart.fillWithInnerGroups() : chart.fillWithTotals();
}

}  // namespace varnock
