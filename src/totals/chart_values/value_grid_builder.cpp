/*
 * Fills the grid of a chart or map, choosing the way by the kind of its definition. Cross-tab
 * charts take finished cells from the totaller and pass them to `fillChartFromCrossTab`. The
 * others first find the report group, then label the summary rows, and then either walk the
 * group's records or read the totals of its subgroups through `GroupValues`. Detail charts that
 * summarise run their records through a second totaller and end in `GroupValues` as well.
 * `findGroupOfCell` repeats that last step without values, so cells are located by the same rules
 * by which they were filled.
 */
#include "totals/chart_values/value_grid_builder.h"

#include "fields/definitions/summary_field.h"
#include "fields/highlighting/highlighting_rules.h"
#include "fields/values/value_periods.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/text/number_text.h"
#include "model/analysis/analysis_object.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/detail_value_grid.h"
#include "model/grids/cross_tab_object.h"
#include "rows/buffers/group_names.h"
#include "rows/buffers/record_value_buffer.h"
#include "totals/chart_values/chart_series.h"
#include "totals/cross_tabs/value_grid.h"
#include "totals/spill/totaller_errors.h"
#include "totals/tree/printed_formulas.h"

namespace varnock {

namespace {

// Gives the column the colour of the first highlighting rule that matches. `valueOf` finds the value and type
// of a field, or returns false.
template <class ValueOf>
void highlightColumn(DSGridValueBase& grid, WORD column, ValueOf&& valueOf) {
    for (const auto& rule : grid.getOwner()->definition()->getHighlightingItems()) {
        const RDFieldDefinition* field = rule->getTestedField();
        const void* value = nullptr;
        ValueType type = ValueType::none;
        // A rule is passed over if its value can't be found or is null, so `evaluate` gets no null
        // values from here. If no rule matches, the column's colour isn't touched.
        if (!field || !valueOf(*field, value, type) || !value) continue;
        const COLORREF colour = rule->evaluate(field, value, type);
        if (colour != ChartHighlightingItem::noMatch)
            return grid.setHighlightColour(GridAxis::columns, column, colour);
    }
}

// Whether each summary has a row of its own. In a chart, rows are series: one for each summary, or for each
// group of a second condition. In a map, each cell has all summaries.
bool summariesAreRows(const RDStandardValueGridDefinition& definition, const DSGridValueBase& grid) {
    return !grid.isTransposed() && definition.getConditionCount() < 2;
}

void labelSummaryRows(const RDStandardValueGridDefinition& definition, DSGridValueBase& grid) {
    // With two conditions the rows are groups of the second one, and `findRows` deals with them
    // later.
    if (!summariesAreRows(definition, grid)) return;
    const auto* details = objectCast<const RDDetailValueGridDefinition>(&definition);
    for (WORD i = 0; i < definition.getSummaryFieldCount(); ++i) {
        // A detail chart uses the bare heading where the points aren't summaries: if there is a
        // point for each record, or if this summary doesn't summarise its values.
        const bool isBare = details && (details->isForEachRecord() || !details->summarizesValues(i));
        // A missing summary field just leaves its row without a label here. The functions that
        // store values report it as an error.
        if (const RDFieldDefinition* summary = definition.getSummaryField(i))
            grid.setLabel(GridAxis::rows, i, summary->getHeadingName(isBare));
    }
}

void storeSummaryValue(const RDStandardValueGridDefinition& definition, DSGridValueBase& grid, WORD row,
                       WORD column, WORD summary, const void* value, ValueType type) {
    // Moves the summary's index into the row. With one condition, summary 2 of row 0 is stored as
    // row 2, summary 0. With two conditions, row and summary stay as given.
    if (summariesAreRows(definition, grid)) row = std::exchange(summary, 0);
    grid.setValueFromTyped(row, column, summary, value, type);
}

// --- Values from groups of the report or of the chart

// A cell, and the group whose totals it has.
struct GroupOfCell {
    // Row and column are counted as in the filled grid. `group` stays empty if no group's totals
    // belong there.
    DWORD row;
    DWORD column;
    std::optional<TotallerGroup> group;
};

// Turns the groups of the first condition into columns. With one condition, the totals are stored
// as soon as the column is added. With two, the inner groups are first collected as points,
// because `findRows` assigns the rows from the whole list of points. An object is meant for one
// call of `fill`, since the collected points are never cleared.
class GroupValues {
public:
    // If `wanted` is set, only finds the group of this cell: the grid gets labels, but no values.
    GroupValues(const RDStandardValueGridDefinition& definition, DSGridValueBase& grid,
                GroupOfCell* wanted = nullptr)
        : definition_(definition), grid_(grid), wanted_(wanted) {}

    ErrorNumber fill(const TotallerGroup& whole) {
        // Without groups, a chart shows the totals of all its records. A map can't, because these totals
        // belong to no region.
        const bool hasGroups = definition_.getConditionCount() > 0;
        // Done before the loop, so that the column for the whole precedes the columns of the
        // groups.
        if (definition_.summariesAsCategories || (!hasGroups && !grid_.isTransposed())) {
            const std::optional<WORD> column = grid_.addColumnItem(nullptr, {});
            if (ErrorNumber error = storeTotals(whole, 0, column.value_or(0))) return error;
        }
        if (!hasGroups) return errors::none;
        // Ends without an error when the grid has no index left for another column. The remaining
        // groups are then not shown.
        for (auto group = whole.getChild(0); group && grid_.nextIndex(GridAxis::columns);
             group = group->getNextSibling()) {
            if (ErrorNumber error = addGroup(*group)) return error;
        }
        return storePoints();
    }

private:
    // Gets both the name and the value of a group. `condition` selects the options by which the
    // value is moved to the beginning of its period: 0 for columns, 1 for series.
    ErrorNumber describe(const TotallerGroup& group, WORD condition, CString& name,
                         CountedPtr<DSCachedDataValue>& item) const {
        CountedPtr<DSFieldDataValue> value;
        if (ErrorNumber error = group.getGroupValue(name, value)) return error;
        return makeLabelItem(&definition_.getGroupOptions(condition), value.get(), name, item);
    }

    ErrorNumber addGroup(const TotallerGroup& group) {
        CString name;
        CountedPtr<DSCachedDataValue> item;
        if (ErrorNumber error = describe(group, 0, name, item)) return error;
        // Dereferenced without a test, because `fill` calls this only while the grid has a next
        // column index.
        const WORD column = *grid_.addColumnItem(item, name);
        if (definition_.getConditionCount() == 1) {
            if (ErrorNumber error = storeTotals(group, 0, column)) return error;
            // Must follow `storeTotals`, because `findTotal` searches the totals that it has just
            // read for this group. When only a cell is wanted, no totals are read and none are
            // found.
            highlightColumn(grid_, column,
                            [&](const RDFieldDefinition& field, const void*& value, ValueType& type) {
                                const bool isGroupField = &field == definition_.getConditionField(0);
                                value = isGroupField ? item->get() : findTotal(field);
                                type = isGroupField ? item->valueType() : field.valueType();
                                // Fails if `makeLabelItem` used the name because the group has no
                                // value. The item is then a string, and a rule on a number field
                                // must not read it as a number.
                                return type == field.valueType();
                            });
            return errors::none;
        }
        // `name` and `item` are reused for the series. The column's own label has already been
        // given to the grid.
        for (auto series = group.getChild(0); series; series = series->getNextSibling()) {
            if (ErrorNumber error = describe(*series, 1, name, item)) return error;
            points_.push_back({column, name, item});
            // Must be added together with the point, because `storePoints` uses the same index for
            // both lists.
            groupsOfPoints_.push_back(*series);
        }
        return errors::none;
    }

    ErrorNumber storePoints() {
        // Leaves early also because `front()` below needs at least one group.
        if (points_.empty()) return errors::none;
        findRows(points_, definition_.getGroupOptions(1), groupsOfPoints_.front().groupInfo().isReordered(),
                 grid_);
        // Relies on `findRows` leaving the points in their order, since `points_[i]` must still
        // belong to `groupsOfPoints_[i]`. Points that got no row are skipped.
        for (std::size_t i = 0; i < points_.size(); ++i) {
            if (!points_[i].row) continue;
            if (ErrorNumber error = storeTotals(groupsOfPoints_[i], *points_[i].row, points_[i].column))
                return error;
        }
        return errors::none;
    }

    ErrorNumber storeTotals(const TotallerGroup& group, WORD row, WORD column) {
        // While searching, compares positions and returns before any totals are read. If several
        // groups fall on the wanted cell, the last one remains.
        if (wanted_) {
            if (row == wanted_->row && column == wanted_->column) wanted_->group = group;
            return errors::none;
        }
        if (ErrorNumber error = group.getSummaryValues(totals_)) return error;
        for (WORD i = 0; i < definition_.getSummaryFieldCount(); ++i) {
            const RDFieldDefinition* summary = definition_.getSummaryField(i);
            // A summary without a field fails the whole grid, because there is nothing to compare
            // or to take a type from.
            if (!summary) return setError(errors::notSupported);
            storeSummaryValue(definition_, grid_, row, column, i, findTotal(*summary), summary->valueType());
        }
        return errors::none;
    }

    // Finds the value of a summary field among the current group's totals. Compares what the summaries
    // compute, because a highlighting rule may use another field that computes the same.
    const void* findTotal(const RDFieldDefinition& field) const {
        // Null for fields that aren't summaries, which ends the loop before its first step.
        const auto* wanted = objectCast<const RDSummaryFieldDefinition>(&field);
        for (WORD i = 0; wanted && i < totals_.size(); ++i) {
            const DSSummaryInfo& info = (*totals_.infos())[i];
            const auto* there = objectCast<const RDSummaryFieldDefinition>(info.summaryField());
            // The result type must match too, because callers read the slot as a value of
            // `field.valueType()`.
            if (there && !info.percentageOff && info.resultType() == field.valueType() &&
                there->isSameSummary(*wanted)) {
                // Points into `totals_`, so it must be used before the next group's totals are
                // read.
                return totals_.getValueSlotAt(i);
            }
        }
        return nullptr;
    }

    const RDStandardValueGridDefinition& definition_;
    DSGridValueBase& grid_;
    // Null when the grid is to be filled with values.
    GroupOfCell* const wanted_;
    // With two conditions, the points of all columns, in step with `groupsOfPoints_`.
    std::vector<ChartPoint> points_;
    std::vector<TotallerGroup> groupsOfPoints_;
    // The totals of the group handled last. `storeTotals` reads them anew for each group, and
    // `findTotal` searches them.
    DSSummaryValues totals_;
};

// --- Values from records

// Returns the summarised field of a summary, because a point for a single record shows the record's own
// value.
const RDFieldDefinition& fieldOfPoints(const RDFieldDefinition& field) {
    // Other fields are returned unchanged, as are summaries without a value grid or without a
    // summarised field. Both the stored values and the highlighting rules go through here, so a
    // rule tests the same value that the point shows.
    const auto* summary = objectCast<const RDSummaryFieldDefinition>(&field);
    return summary && summary->valueGrid() && summary->getSummarizedField() ? *summary->getSummarizedField()
                                                                            : field;
}

ErrorNumber addRecordPoint(const RDDetailValueGridDefinition& definition, DSRecordValueBuffer& record,
                           DSGridValueBase& grid) {
    const std::optional<WORD> column = grid.nextIndex(GridAxis::columns);
    // When the grid is full, further records are ignored without an error.
    if (!column) return errors::none;
    const void* value = nullptr;
    CString label;
    // The column's index serves as label unless a condition formula supplies one below.
    formatUShort(label, *column);
    if (RDFieldDefinition* formula = definition.getConditionFormula()) {
        if (ErrorNumber error = record.getValue(*formula, value)) return error;
        // Temporary options with the exact condition, so that the label names the record's own
        // value and not a wider range.
        const RDGroupOptions byValue(formula, exactCondition(formula->valueType()),
                                     QVSortDirection::ascending);
        if (ErrorNumber error = formatGroupNameText(groupCode::ownGroup, value, {}, byValue, label))
            return error;
    }
    grid.setLabel(GridAxis::columns, *column, label);
    for (WORD i = 0; i < definition.getSummaryFieldCount(); ++i) {
        if (!definition.getSummaryField(i)) return setError(errors::notSupported);
        const RDFieldDefinition& field = fieldOfPoints(*definition.getSummaryField(i));
        if (ErrorNumber error = record.getValue(field, value)) return error;
        // Uses the type that the value has in the record, which is the one `getValue` was asked
        // for. Row 0 is only the starting point: `storeSummaryValue` moves the summary to its own
        // row where summaries are rows.
        storeSummaryValue(definition, grid, 0, *column, i, value, field.recordValueType());
    }
    highlightColumn(grid, *column, [&](const RDFieldDefinition& tested, const void*& found, ValueType& type) {
        type = fieldOfPoints(tested).recordValueType();
        // A tested field that can't be read just skips its rule and doesn't fail the chart.
        return !record.getValue(fieldOfPoints(tested), found);
    });
    return errors::none;
}

ErrorNumber buildDetailGrid(const RDDetailValueGridDefinition& definition, DSTotaller& totaller,
                            const TotallerGroup& whole, PrintedRecords& records, DSGridValueBase& grid) {
    // Takes over the report's string comparison, so that texts which are equal in the report's
    // groups are equal in the chart too. `details` below refers to this object, so it must live as
    // long.
    const CountedPtr<DSTotallerInfo> info =
        DSTotallerInfo::createForGrid(definition, totaller.info().getStringCompare());
    // Collects what the callbacks below read from a record: conditions, groups, summaries and the
    // fields of highlighting rules. A field that is read there but not added here may lack its
    // value for the record during `records.walk`.
    PrintedFormulas formulas;
    formulas.addField(definition.getConditionFormula());
    for (WORD i = 0; i < definition.getConditionCount(); ++i)
        formulas.addGroup(definition.getGroupOptions(i));
    formulas.addSummaries(*info->getLevelInfo(info->getGroupCount()).summaries);
    for (const auto& rule : grid.getOwner()->definition()->getHighlightingItems())
        formulas.addField(rule->getTestedField());

    if (definition.isForEachRecord()) {
        // Caps the walk at `maxLines`, because each record takes a column of its own.
        const DWORD count = std::min<DWORD>(whole.recordCount(), DSGridValueBase::maxLines);
        return records.walk(whole.firstRecord(), count, formulas.inOrder(), [&](DSRecordValueBuffer& record) {
            return addRecordPoint(definition, record, grid);
        });
    }
    // Groups the report group's records again, this time by the conditions of the chart.
    DSTotaller details(*info, totaller.host(), false);
    const auto addRecord = [&](DSRecordValueBuffer& record) -> ErrorNumber {
        // All levels are asked before the record is added, so a record that one of them discards
        // counts in no total, not even an outer one. Level 0 is the whole and has no group to ask.
        // For a discarded record `error` is none, so the walk goes on.
        for (WORD level = 1; level <= info->getGroupCount(); ++level) {
            bool discards = false;
            const ErrorNumber error = info->getLevelInfo(level).group->discardsRecord(record, discards);
            if (error || discards) return error;
        }
        return details.addRecord(record);
    };
    // The report's totaller can walk the records itself if the chart needs nothing from printing.
    // Otherwise `records` has to supply the collected formulas along with them.
    ErrorNumber error =
        grid.getOwner()->isComputableWhileReading()
            ? totaller.walkRecords(whole, addRecord)
            : records.walk(whole.firstRecord(), whole.recordCount(), formulas.inOrder(), addRecord);
    std::optional<TotallerGroup> all;
    // The totals must be finished before a group is taken from them. If there is no group at all,
    // the grid stays empty and the result is success.
    if (!error) error = details.finish();
    if (!error) error = details.getGroupAt(0, 0, all);
    return error || !all ? error : GroupValues(definition, grid).fill(*all);
}

ErrorNumber buildFromCrossTab(const RDCrossTabValueGridDefinition& definition, DSTotaller& totaller,
                              DWORD recordIndex, PrintedRecords& records, DSGridValueBase& grid) {
    RDCrossTabObject* crossTab = definition.gridObject();
    if (!crossTab) return setError(errors::notSupported);
    CountedPtr<DSValueGrid> cells;
    // If the test of the fields fails, the cells are built with the help of `records`, which
    // supplies the values known only while printing.
    const ErrorNumber error = crossTab->testDefinitionFields()
                                  ? totaller.getCrossTabGrid(recordIndex, *crossTab, cells)
                                  : totaller.buildCrossTabGrid(recordIndex, *crossTab, records, cells);
    // Without cells the grid is left as it is, and that isn't an error.
    return error || !cells ? error : fillChartFromCrossTab(definition, *cells, grid);
}

ErrorNumber buildGridOfKind(DSTotaller& totaller, DWORD recordIndex, PrintedRecords& records,
                            DSGridValueBase& grid) {
    const RDValueGridDefinitionBase* definition =
        grid.getOwner() ? grid.getOwner()->getValueGridDefinition() : nullptr;
    if (!definition || definition->getKind() == ValueGridKind::olap) return setError(errors::notSupported);
    if (const auto* ofCrossTab = objectCast<const RDCrossTabValueGridDefinition>(definition)) {
        return buildFromCrossTab(*ofCrossTab, totaller, recordIndex, records, grid);
    }
    std::optional<TotallerGroup> whole;
    const ErrorNumber error = totaller.getGroupAt(definition->groupLevel(), recordIndex, whole);
    // A missing group, as when there are no records, counts as success and leaves the grid empty.
    if (error || !whole) return error;
    // The cast is unchecked. It relies on OLAP and cross-tab definitions having been handled
    // above, so a new kind that isn't a standard definition needs its own branch before this line.
    const auto& standard = static_cast<const RDStandardValueGridDefinition&>(*definition);
    labelSummaryRows(standard, grid);
    if (const auto* details = objectCast<const RDDetailValueGridDefinition>(definition)) {
        return buildDetailGrid(*details, totaller, *whole, records, grid);
    }
    return GroupValues(standard, grid).fill(*whole);
}

}  // namespace

ErrorNumber makeLabelItem(const RDGroupOptions* options, DSFieldDataValue* value, const CString& name,
                          CountedPtr<DSCachedDataValue>& item) {
    const void* raw = nullptr;
    // `value` may be null, and a value object may also hold null. In both cases `raw` stays null
    // and the name is used.
    if (ErrorNumber error = value ? value->getValue(raw) : errors::none) return error;
    const ValueType type = raw ? value->valueType() : ValueType::string;
    // Holds a day and a time, in this order.
    LONG beginning[2] = {};
    if (options && groupValueByPeriod(raw, type, options->condition(), false, beginning)) {
        // Sets the time to midnight if only the day is known.
        if (beginning[0] != noDay) beginning[1] = std::max<LONG>(beginning[1], 0);
        raw = beginning;
    }
    // Without a value, the item is the name as a string and gets no field, because the name isn't
    // a value of the condition field. Without options, a value keeps its type but has no field
    // either.
    item = DSCachedDataValue::create(raw && options ? options->conditionField() : nullptr, type,
                                     raw ? raw : name.c_str());
    return errors::none;
}

ErrorNumber buildValueGrid(DSTotaller& totaller, DWORD recordIndex, PrintedRecords& records,
                           DSGridValueBase& grid) {
    // A cancel by the user keeps its own number, so that callers can tell it from a failure. Other
    // results go through `because`, which ties them to the failed grid.
    const ErrorNumber error = buildGridOfKind(totaller, recordIndex, records, grid);
    return error == errors::userCancelled ? error
                                          : totallerErrors::because(totallerErrors::gridFailed, error);
}

ErrorNumber findGroupOfCell(RDAnalysisObject& chart, const TotallerGroup& whole, DWORD row, DWORD column,
                            std::optional<TotallerGroup>& group) {
    // Unchecked cast: the chart must have a definition, and it must not be for a cross-tab or an
    // OLAP grid.
    const auto& definition =
        static_cast<const RDStandardValueGridDefinition&>(*chart.getValueGridDefinition());
    // A temporary grid that gives out column indexes and labels just as the real one did. The
    // chart's own grid isn't touched.
    const std::unique_ptr<DSGridValueBase> labels = DSGridValueBase::create(chart);
    GroupOfCell wanted{row, column, {}};
    const ErrorNumber error = GroupValues(definition, *labels, &wanted).fill(whole);
    // Overwritten in any case, so a group from an earlier call doesn't survive if the cell isn't
    // found.
    group = wanted.group;
    return error;
}

}  // namespace varnock
