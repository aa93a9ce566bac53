#include "database/queries/selection_filter.h"

#include <cmath>

#include "database/definition/database_definition.h"
#include "database/engine/code_maps.h"
#include "database/engine/value_conversions.h"
#include "foundation/text/text_compare.h"
#include "rows/selection/condition_tree.h"
#include "rows/values/text_order.h"

namespace varnock {

namespace {

template <bool ignoreCase>
constexpr QETextRules textRulesFor{
    .matchCase = !ignoreCase,
    .compare = [](TextView a, TextView b) { return TextOrder(ignoreCase).compare(a, b); },
    .createSortKeyMaker = []() -> QETextRules::SortKeyMaker {
        return [keys = TextSortKeys(TextOrder(ignoreCase))](TextView text, std::vector<BYTE>& key) mutable {
            keys.append(text, key);
        };
    },
    .isLike = [](TextView text,
                 TextView pattern) { return matchWildcard(text, pattern, flagsOfValues(!ignoreCase)); },
    .startsWith = [](TextView text,
                     TextView prefix) { return startsWith(text, prefix, flagsOfValues(!ignoreCase)); },
};

// A missing date, say, has no form in SQL.
bool databasesCanHold(const QEValue& value) {
    if (value.kind == QEValue::Kind::real) return std::isfinite(value.real);
    return !value.isNull() && (!value.isMoment() || (value.moment.year >= 1 && value.moment.year <= 9999));
}

class FilterMaker {
public:
    explicit FilterMaker(const DBDatabaseDefinition& database) : database_(database) {}

    ErrorNumber convert(const SelectionNode& node, QEFilter& filter) {
        using Kind = SelectionNode::Kind;
        if (node.kind == Kind::condition) return convert(node.condition, filter);
        filter.kind = node.kind == Kind::anyOf || node.kind == Kind::alwaysFalse ? QEFilter::Kind::any
                                                                                 : QEFilter::Kind::all;
        for (const SelectionNode& child : node.children) {
            if (ErrorNumber error = convert(child, filter.parts.emplace_back())) return error;
        }
        return errors::none;
    }

private:
    ErrorNumber convert(const FieldRangeSet& set, QEFilter& filter) {
        using enum ConditionKind;
        const ConditionKind kind = set.kind();
        if (kind == none || kind == unrestricted) return errors::none;
        filter.kind = QEFilter::Kind::condition;
        QECondition& condition = filter.condition;
        condition.comparison = conditionOperatorToQueryEngine(kind);
        if (ErrorNumber error = database_.getFieldObject(*set.field(), condition.operand)) return error;

        const bool hasRanges =
            kind == inRange || kind == notInRange || kind == inRanges || kind == notInRanges;
        const bool hasPatterns = kind >= like && kind <= startsWithNone;
        const std::size_t count = kind == isTrue || kind == isFalse ? 1 : set.bounds().size();
        hasOddBound_ = false;
        keepsBlanks_ = hasPatterns;
        for (std::size_t i = 0; i < count; i += hasRanges || hasPatterns ? 2 : 1) {
            QEBound& first =
                hasRanges ? condition.ranges.emplace_back().low : condition.values.emplace_back();
            if (ErrorNumber error = convert(set.getBound(i), first)) return error;
            if (ErrorNumber error =
                    hasRanges ? convert(set.getBound(i + 1), condition.ranges.back().high) : errors::none)
                return error;
        }
        if (hasOddBound_) {
            // A missing date or time lies before all others.
            const bool isMissing = !hasRanges && condition.values.front().isOpen();
            condition = {condition.operand, QEOperator::isNotNull, {}, {}};
            if (isMissing && (kind == equal || kind == less || kind == lessOrEqual))
                filter.kind = QEFilter::Kind::any;
        } else if (condition.operand.type == ValueType::time) {
            orderTimes(condition.ranges);
        }
        return errors::none;
    }

    ErrorNumber convert(const RangeBound& given, QEBound& bound) {
        if (!given) return errors::none;
        bound.inclusive = given->inclusive;
        if (given->otherField) return database_.getFieldObject(*given->otherField, bound.field.emplace());
        bound.value = toEngineValue(given->value.get(), given->type);
        // Formulas compare texts without the spaces at their ends.
        if (!keepsBlanks_) bound.value.text.erase(bound.value.text.find_last_not_of(u' ') + 1);
        hasOddBound_ |= !databasesCanHold(bound.value);
        return errors::none;
    }

    // Formulas swap the ends of a range that are in the wrong order. Here, only ranges of times may still
    // have such ends.
    static void orderTimes(std::vector<QERange>& ranges) {
        for (auto& [low, high] : ranges) {
            if (low.value.isMoment() && high.value.isMoment() &&
                low.value.moment.seconds > high.value.moment.seconds)
                std::swap(low, high);
        }
    }

    const DBDatabaseDefinition& database_;
    // Of the condition at hand.
    bool keepsBlanks_ = false;
    bool hasOddBound_ = false;
};

}  // namespace

ErrorNumber toQueryEngineFilter(const SelectionConditionTree& selection, const DBDatabaseDefinition& database,
                                QEFilter& filter) {
    filter = {};
    return selection.root() ? FilterMaker(database).convert(*selection.root(), filter) : errors::none;
}

const QETextRules& reportTextRules(bool ignoreCase) {
    return ignoreCase ? textRulesFor<true> : textRulesFor<false>;
}

}  // namespace varnock
