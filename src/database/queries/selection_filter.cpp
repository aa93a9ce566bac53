#include "database/queries/selection_filter.h"

#include "database/definition/database_definition.h"
#include "database/engine/code_maps.h"
#include "database/engine/value_conversions.h"
#include "foundation/text/text_compare.h"
#include "platform/text/characters.h"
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
    .others = &textRulesFor<!ignoreCase>,
};

// Returns -1 or 1 for a date before or after all dates of databases, whose years are 1 to 9999, and 0 for
// other values. A missing value returns -1.
int sideOf(const QEValue& value) {
    if (value.isNull()) return -1;
    if (!value.isMoment()) return 0;
    return value.moment.year < 1 ? -1 : value.moment.year > 9999;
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
    ErrorNumber convert(FieldRangeSet set, QEFilter& filter) {
        using enum ConditionKind;
        if (set.kind() == none || set.kind() == unrestricted) return errors::none;
        filter.kind = QEFilter::Kind::condition;
        QECondition& condition = filter.condition;
        if (ErrorNumber error = database_.getFieldObject(*set.field(), condition.operand)) return error;
        const bool hasRanges = set.normaliseCondition();
        condition.comparison = conditionOperatorToQueryEngine(set.kind());
        if (hasRanges) return convertRanges(set, filter);

        const bool isTruth = set.kind() == isTrue || set.kind() == isFalse;
        // Takes only the first bound of each pair, because patterns and prefixes are pairs of the same text.
        for (std::size_t i = 0; i < (isTruth ? 1 : set.bounds().size()); i += 2) {
            const RangeBound bound = set.getBound(i);
            if (bound) condition.values.emplace_back().value = toEngineValue(bound->value.get(), bound->type);
        }
        return errors::none;
    }

    ErrorNumber convertRanges(const FieldRangeSet& set, QEFilter& filter) {
        QECondition& condition = filter.condition;
        bool hasAllValues = false;
        for (std::size_t i = 0; i < set.bounds().size(); i += 2) {
            QERange range;
            int lowSide = 0;
            int highSide = 0;
            if (ErrorNumber error = convert(set.getBound(i), range.low, lowSide)) return error;
            if (ErrorNumber error = convert(set.getBound(i + 1), range.high, highSide)) return error;
            if (lowSide > 0 || highSide < 0) continue;
            hasAllValues |= range.low.isOpen() && range.high.isOpen();
            condition.ranges.push_back(std::move(range));
        }
        if (!hasAllValues && !condition.ranges.empty()) return errors::none;
        // If every value passes the condition, only tests that the value isn't null. If no value passes,
        // selects no rows. Null never passes, because it is neither inside nor outside a range.
        if (hasAllValues != (condition.comparison == QEOperator::in)) filter.kind = QEFilter::Kind::any;
        condition = {condition.operand, QEOperator::isNotNull, {}, {}};
        return errors::none;
    }

    // Converts a bound. If its date is before or after all dates that databases can store, leaves this end of
    // the range open and sets `side` to -1 or 1.
    ErrorNumber convert(const RangeBound& given, QEBound& bound, int& side) {
        if (!given) return errors::none;
        bound.inclusive = given->inclusive;
        if (given->otherField) return database_.getFieldObject(*given->otherField, bound.field.emplace());
        QEValue value = toEngineValue(given->value.get(), given->type);
        value.text.resize(withoutTrailingBlanks(value.text).size());
        side = sideOf(value);
        if (side == 0) bound.value = std::move(value);
        return errors::none;
    }

    const DBDatabaseDefinition& database_;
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
