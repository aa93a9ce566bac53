// The conditions that restrict a query to the records of one group. That group and each of its outer groups
// add conditions of their own.
#include "foundation/dates/date_periods.h"
#include "foundation/errors/error_chain.h"
#include "model/areas/area_pair.h"
#include "model/report/report_definition.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"
#include "rows/parameters/drill_down_parameters.h"
#include "rows/selection/condition_tree.h"

namespace varnock {

namespace {

// Returns the first moment of the group's period, and that of the next period. Returns none for types other
// than dates and times.
std::optional<std::pair<BoundValue, BoundValue>> widenToGroupInterval(ValueType type, LONG condition,
                                                                      const void* value) {
    if (type != ValueType::date && type != ValueType::time && type != ValueType::dateTime) return {};
    LONG moment[2] = {};
    LONG low[2] = {};
    LONG high[2] = {};
    bool includesHigh = false;
    std::memcpy(moment, value, storedLength(type));

    if (type == ValueType::time) {
        // Reports number the periods of a time, such as hours, either from 0 or, as for date-times, from 8.
        getTimeRangeBounds(moment[0], timePrecisionFromCode(condition < 8 ? condition + 8 : condition),
                           low[0], high[0]);
        includesHigh = high[0] + 1 == secondsPerDay;
        if (!includesHigh) ++high[0];
    } else if (type == ValueType::dateTime && condition >= 8) {
        getTimeRangeBounds(moment[1], timePrecisionFromCode(condition), low[1], high[1]);
        low[0] = moment[0];
        high[0] = moment[0] + (high[1] + 1) / secondsPerDay;
        high[1] = (high[1] + 1) % secondsPerDay;
    } else {
        getDateRangeBounds(moment[0], datePrecisionFromCode(condition), low[0], high[0]);
        ++high[0];
    }
    return std::pair(BoundValue(type, low), BoundValue(type, high, includesHigh));
}

// Returns the condition for records whose field value belongs to the same group as the value in `group` or,
// without `inside`, to other groups. Returns none if the database doesn't have the field.
std::optional<FieldRangeSet> makeGroupValueRange(const DSDrillDownParameters::Condition& group,
                                                 LONG condition, bool inside) {
    RDFieldDefinition* field = group.field();
    if (!field || (field->getKind() != FieldKind::database && field->getKind() != FieldKind::sqlExpression))
        return {};
    if (!group.value())
        return FieldRangeSet(*field, inside ? ConditionKind::isNull : ConditionKind::isNotNull);
    if (auto interval = widenToGroupInterval(field->valueType(), condition, group.value())) {
        return FieldRangeSet::between(*field, std::move(interval->first), std::move(interval->second),
                                      inside);
    }
    return FieldRangeSet(*field, inside ? ConditionKind::equal : ConditionKind::notEqual,
                         {BoundValue(field->valueType(), group.value())});
}

// Includes nulls in the condition, because for a database a null is neither inside nor outside a range.
SelectionNode orNull(SelectionNode outside) {
    SelectionNode isNull = SelectionNode::of({*outside.condition.field(), ConditionKind::isNull});
    return {SelectionNode::Kind::anyOf, {std::move(outside), std::move(isNull)}, {}};
}

}  // namespace

ErrorNumber DataSourceManager::collectDrillDownRanges(const DSDataSourceBase& source,
                                                      std::vector<SelectionNode>& ranges) {
    DSDataSourceBase* parent = nullptr;
    if (ErrorNumber error = findCompleteParent(source, parent)) return error;
    const std::span<const LONG> path = source.parameters().groupPath().numbers();
    for (std::size_t level = 1; level <= path.size(); ++level) {
        const RDGroupAreaPair* pair = report().getGroupAreaPair(static_cast<LONG>(level - 1));
        if (!pair) return setError(errors::notSupported);
        // Finds an outer source that has all groups of this level, because a source that was read for one
        // group doesn't have the others.
        DSDataSourceBase* outer = parent;
        while (outer->recordHolder().parameters().groupPath().count() >= level) {
            if (ErrorNumber error = findCompleteParent(outer->recordHolder(), outer)) return error;
        }
        std::vector<LONG> numbers(path.begin(), path.begin() + static_cast<std::ptrdiff_t>(level));
        const auto describe = [&](std::unique_ptr<DSDrillDownParameters>& group) {
            const ErrorNumber error = outer->getDrillDownParametersForPath(GroupPath(numbers), group);
            return error || group ? error : setError(errors::notSupported);
        };
        const auto confine = [&](const DSDrillDownParameters& group, bool inside) -> ErrorNumber {
            auto range = makeGroupValueRange(group.firstCondition, pair->groupOptions().condition(), inside);
            if (!range) return setError(sourceErrors::findingGroup);
            SelectionNode condition = SelectionNode::of(std::move(*range));
            ranges.push_back(inside || !group.firstCondition.value() ? std::move(condition)
                                                                     : orNull(std::move(condition)));
            return errors::none;
        };

        std::unique_ptr<DSDrillDownParameters> group;
        if (ErrorNumber error = describe(group)) return error;
        if (group->option == 0) {
            if (ErrorNumber error = confine(*group, true)) return error;
            continue;
        }
        // The group is "others", which has the records of no other group. Excludes the records of all groups
        // before it.
        while (numbers.back()-- > 0) {
            if (ErrorNumber error = describe(group)) return error;
            if (ErrorNumber error = confine(*group, false)) return error;
        }
    }
    return errors::none;
}

}  // namespace varnock
