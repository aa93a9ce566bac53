#include "query_engine/sql/condition_writer.h"

#include <cmath>
#include <span>
#include <unordered_set>

#include "query_engine/values.h"

namespace varnock::engine {

namespace {

constexpr TextView noRows = u"0 = 1";

constexpr std::size_t maxRunLength = 16;
constexpr std::size_t maxRanges = 500;

constexpr int oneDay = 86400;

// Conditions that must all be met. Empty ones are ignored.
using Terms = std::vector<Sql>;

// Joins the conditions with `word`. Splits long lists in halves, because databases limit the depth of an
// expression.
Sql joinedConditions(std::span<const Sql> parts, TextView word) {
    if (parts.size() == 1) return parts.front();
    Sql all;
    if (parts.size() <= maxRunLength) {
        for (const Sql& part : parts) all.add(part, word);
    } else {
        all = joinedConditions(parts.first(parts.size() / 2), word) + word +
              joinedConditions(parts.subspan(parts.size() / 2), word);
    }
    return u"(" + all + u")";
}

Sql allOf(Terms terms) {
    std::erase_if(terms, [](const Sql& term) { return term.empty(); });
    return joinedConditions(terms, u" AND ");
}

Terms anyOf(std::vector<Terms> parts) {
    if (parts.empty()) return {noRows};
    if (parts.size() == 1) return std::move(parts.front());
    std::vector<Sql> conditions;
    for (Terms& part : parts) conditions.push_back(allOf(std::move(part)));
    return {joinedConditions(conditions, u" OR ")};
}

class ConditionWriter {
public:
    ConditionWriter(const QECondition& condition, const Dialect& dialect, const TermWriter& termOf,
                    const ValueWriter& write)
        : condition_(condition),
          dialect_(dialect),
          termOf_(termOf),
          write_(write),
          term_(termOf(condition.operand)) {}

    // Returns none if the dialect can't tell which rows pass.
    std::optional<Terms> write() {
        if (dialect_.hasLooseTypes() && !dialect_.isExact() && dependsOnTypes()) return {};
        const auto bound = [&](bool inclusive) {
            QEBound made = condition_.values.at(0);
            made.inclusive = inclusive;
            return made;
        };
        switch (condition_.comparison) {
            case QEOperator::in:
                return among(condition_.values, condition_.ranges);
            case QEOperator::notIn:
                return negated(among(condition_.values, condition_.ranges, true));
            case QEOperator::less:
            case QEOperator::lessOrEqual:
                return among({}, {{{}, bound(condition_.comparison == QEOperator::lessOrEqual)}});
            case QEOperator::greater:
            case QEOperator::greaterOrEqual:
                return among({}, {{bound(condition_.comparison == QEOperator::greaterOrEqual), {}}});
            case QEOperator::like:
                return matching(&Dialect::like);
            case QEOperator::notLike:
                return negated(matching(&Dialect::like));
            case QEOperator::startsWith:
                return matching(&Dialect::startsWith);
            case QEOperator::notStartsWith:
                return negated(matching(&Dialect::startsWith));
            case QEOperator::isNull:
                return Terms{dialect_.isNull(term_)};
            case QEOperator::isNotNull:
                return Terms{dialect_.isNotNull(term_)};
        }
        return {};
    }

private:
    // What a condition compares with constants.
    struct Subject {
        // The column as it is if `isBare`, so that an index can be used. Otherwise, its comparable form.
        Sql sql;
        bool isBare;
        // Whether `NOT` precedes the condition. It may then be true for too few values, but not for too many:
        // a query may return more rows than the report selects, but never fewer.
        bool isNegated;
    };

    bool holdsWholeNumbers(const QEOperand& operand) const {
        return !dialect_.hasLooseTypes() && operand.field().holdsWholeNumbers();
    }

    bool holdsDecimals(const QEOperand& operand) const {
        const CString& native = operand.field().nativeType;
        return !dialect_.hasLooseTypes() && (native.find(u"num") >= 0 || native.find(u"dec") >= 0);
    }

    // Whether the condition could wrongly exclude a row if the column has values of another type than the
    // declared one. This is so for conditions on dates and tests for null.
    bool dependsOnTypes() const {
        return isMomentType(condition_.operand.field().type) || condition_.comparison == QEOperator::isNull ||
               condition_.comparison == QEOperator::isNotNull;
    }

    static std::optional<Terms> negated(const std::optional<Terms>& terms) {
        if (!terms) return {};
        return Terms{u"NOT (" + allOf(*terms) + u")"};
    }

    std::optional<Terms> matching(decltype(&Dialect::like) test) const {
        std::vector<Terms> parts;
        for (const QEBound& pattern : condition_.values) {
            if (pattern.value.kind != QEValue::Kind::text) return {};
            const std::optional<Sql> part = (dialect_.*test)(term_, pattern.value.text, write_);
            if (!part) return {};
            parts.push_back({*part});
        }
        return anyOf(std::move(parts));
    }

    // Returns what to compare with constants, or none if the dialect can't compare the column.
    std::optional<Subject> findSubject(bool isNegated) const {
        // Uses the term without a conversion if possible, so that an index can be used. But if the column may
        // have values that the report reads as null (see `Dialect::openEnd`), a negated condition on the
        // plain term would let them pass.
        if (!isNegated || dialect_.openEnd(term_).empty()) {
            if (std::optional<Sql> bare = dialect_.indexable(term_)) return Subject{*bare, true, isNegated};
        }
        std::optional<Sql> converted = dialect_.comparable(term_);
        return converted ? std::optional(Subject{*converted, false, isNegated}) : std::nullopt;
    }

    // Returns terms that are true for the listed values and ranges, as part of a negated condition if
    // `isNegated`.
    std::optional<Terms> among(std::vector<QEBound> values, std::vector<QERange> ranges,
                               bool isNegated = false) const {
        const std::optional<Subject> subject = findSubject(isNegated);
        if (!subject) return {};

        // Replaces the calendar's first moment with an open range, because the report also reads minus
        // infinity as this moment.
        std::erase_if(values, [&](const QEBound& value) {
            if (value.value.moment != firstMoment) return false;
            ranges.push_back({{}, value});
            ranges.back().high.inclusive = true;
            return true;
        });
        for (QERange& range : ranges) {
            if (range.low.inclusive && range.low.value.moment == firstMoment) range.low = {};
        }
        std::erase_if(ranges, [&](const QERange& range) {
            const auto& [low, high] = range;
            const bool isOneValue =
                low.inclusive && high.inclusive && !low.value.isNull() && low.value == high.value;
            if (isOneValue) values.push_back(low);
            return isOneValue;
        });
        // For a long list, a single test that searches the whole list for the value. Without it, each row
        // would be compared with all members of the list if no index can be used.
        Sql quickTest;
        const std::size_t count = values.size() + ranges.size();
        if (const std::vector<ValueCell> cells =
                count > maxRunLength ? cellsOf(*subject, values, ranges) : std::vector<ValueCell>();
            !cells.empty()) {
            quickTest = dialect_.isWithin(term_, cells, write_).value_or(Sql());
            // The quick test is enough if no index could use conditions for the single members: the term is
            // converted, or there are too many members. For whole numbers, an index can use the quick test
            // itself.
            const bool isEnough = !subject->isBare || count > maxRanges ||
                                  (ranges.empty() && holdsWholeNumbers(condition_.operand));
            if (!quickTest.empty() && isEnough)
                return Terms{roughTest(*subject, {cells.front().first, {}}, {cells.back().next, {}}),
                             quickTest};
        }
        Sql list;
        std::vector<const QEBound*> listed;
        for (const QEBound& value : values) {
            if (value.field || cellOf(*subject, value.value)) {
                ranges.push_back({value, value});
                ranges.back().low.inclusive = ranges.back().high.inclusive = true;
            } else {
                list.add(constant(value.value));
                listed.push_back(&value);
            }
        }
        std::vector<Terms> parts;
        if (!listed.empty()) {
            const auto placeOf = [](const QEBound* bound) {
                return std::tie(bound->value.moment, bound->value.text);
            };
            const auto [first, last] = std::ranges::minmax(listed, {}, placeOf);
            parts.push_back({roughTest(*subject, *first, *last),
                             listed.size() == 1 ? compared(*subject, u" = ", first->value)
                                                : subject->sql + u" IN (" + list + u")"});
        }
        for (const QERange& range : ranges) {
            std::optional<Terms> part = within(*subject, range);
            if (!part) return {};
            parts.push_back(std::move(*part));
        }
        Terms terms = anyOf(std::move(parts));
        terms.insert(terms.begin(), quickTest);
        return terms;
    }

    // Returns the ranges of stored values that the report reads as members of the list, sorted and without
    // overlaps. Empty if the range of a member is unknown, as for texts.
    std::vector<ValueCell> cellsOf(const Subject& subject, const std::vector<QEBound>& values,
                                   const std::vector<QERange>& ranges) const {
        // Whether the report may take the stored decimal just below a bound for the bound itself. The
        // condition must then let that decimal pass, whether it is negated or not.
        const bool hasNeighbours = holdsDecimals(condition_.operand) && !dialect_.isExact();
        std::vector<ValueCell> cells;
        const auto add = [&](const QEBound& low, const QEBound& high) {
            const std::optional<ValueCell> first = exactCellOf(subject, low);
            const std::optional<ValueCell> last = exactCellOf(subject, high);
            if (!first || !last) return false;
            ValueCell& cell = cells.emplace_back(low.inclusive ? first->first : first->next,
                                                 high.inclusive ? last->next : last->first);
            QEValue& outer = subject.isNegated ? cell.next : cell.first;
            if (hasNeighbours && outer.kind == QEValue::Kind::real)
                outer.real = std::nextafter(outer.real, -HUGE_VAL);
            return true;
        };
        const auto isAdded = [&](const QERange& range) { return add(range.low, range.high); };
        if (!std::ranges::all_of(values, [&](const QEBound& value) { return add(value, value); }) ||
            !std::ranges::all_of(ranges, isAdded))
            return {};
        return joinedCells(std::move(cells));
    }

    // Returns the stored values that the report reads as the bound's value, even if there is only one. None
    // for texts, times, open ends and bounds that are fields.
    std::optional<ValueCell> exactCellOf(const Subject& subject, const QEBound& bound) const {
        const QEValue& value = bound.value;
        if (bound.field || value.isNull()) return {};
        if (const std::optional<ValueCell> cell = cellOf(subject, value)) return cell;
        if (value.isNumber()) {
            const bool isWhole =
                holdsWholeNumbers(condition_.operand) && value.kind == QEValue::Kind::integer;
            return ValueCell{value, isWhole ? QEValue::ofInteger(value.integer + 1)
                                            : QEValue::ofReal(std::nextafter(value.number(), HUGE_VAL))};
        }
        if (!value.isMoment() || condition_.operand.type == ValueType::time) return {};
        const std::optional<QEMoment> next =
            momentAfter(value.moment, condition_.operand.type == ValueType::date ? oneDay : 1);
        return ValueCell{value, next ? QEValue::ofMoment(value.kind, *next) : QEValue()};
    }

    Sql compared(const Subject& subject, TextView sign, const QEValue& value) const {
        const std::optional<Sql> order =
            subject.isBare ? std::nullopt : dialect_.orderAgainst(term_, value, write_);
        return order ? *order + sign + u"0" : subject.sql + sign + constant(value);
    }

    // Returns a rough test to put before the exact ones. Empty for a negated condition: all values that fail
    // the rough test would pass, even those that the report reads as null.
    Sql roughTest(const Subject& subject, const QEBound& low, const QEBound& high) const {
        return subject.isNegated ? Sql() : dialect_.roughly(term_, low, high, write_);
    }

    std::optional<Terms> within(const Subject& subject, const QERange& range) const {
        const auto& [low, high] = range;
        // Doesn't test for null in a negated condition, because that would let nulls pass.
        if (low.isOpen() && high.isOpen())
            return Terms{subject.isNegated ? subject.sql + u" = " + subject.sql : dialect_.isNotNull(term_)};
        Terms terms{roughTest(subject, low, high)};
        if (subject.isBare && high.isOpen() && !low.field) terms.push_back(dialect_.openEnd(term_));
        for (const QEBound* bound : {&low, &high}) {
            if (bound->isOpen()) continue;
            const std::optional<Sql> term = beyond(subject, *bound, bound == &low);
            if (!term) return {};
            terms.push_back(*term);
        }
        return terms;
    }

    std::optional<Sql> beyond(const Subject& subject, const QEBound& bound, bool isLower) const {
        const TextView sign =
            isLower ? (bound.inclusive ? u" >= " : u" > ") : (bound.inclusive ? u" <= " : u" < ");
        if (bound.field) return againstField(sign, *bound.field);
        const std::optional<ValueCell> cell = cellOf(subject, bound.value);
        if (!cell) return compared(subject, sign, bound.value);
        QEValue edge = bound.inclusive == isLower ? cell->first : cell->next;
        // Lowers the edge slightly, because the report reads a decimal just below it as the number at the
        // edge. One row too many does no harm.
        if (holdsDecimals(condition_.operand) && edge.kind == QEValue::Kind::real &&
            isLower != subject.isNegated)
            edge.real = std::nextafter(edge.real, -HUGE_VAL);
        // Without an edge, the cell extends to the end of the calendar: no value comes after it, and all
        // values except null come before its end.
        if (edge.isNull())
            return isLower ? subject.sql + u" <> " + subject.sql : subject.sql + u" = " + subject.sql;
        return subject.sql + (isLower ? u" >= " : u" < ") + write_(edge);
    }

    std::optional<Sql> againstField(TextView sign, const QEOperand& other) const {
        const QEOperand& own = condition_.operand;
        const bool areNumbers = isNumericType(own.type) && isNumericType(other.type);
        if (!areNumbers && plainType(own.type) != plainType(other.type)) return {};
        const bool needRounding = areNumbers && !(holdsWholeNumbers(own) && holdsWholeNumbers(other));
        const auto form = needRounding ? &Dialect::rounded : &Dialect::comparable;
        const std::optional<Sql> left = (dialect_.*form)(term_);
        const std::optional<Sql> right = (dialect_.*form)(termOf_(other));
        if (!left || !right) return {};
        return *left + sign + *right;
    }

    // Returns the stored values that the report reads as this value, or none if there is only the value
    // itself.
    std::optional<ValueCell> cellOf(const Subject& subject, const QEValue& value) const {
        if (dialect_.keepsOwnComparison()) return {};
        const QEOperand& operand = condition_.operand;
        if (value.isNumber()) {
            const double number = value.number();
            if (number != latestNumber_) {
                latestCell_ = holdsWholeNumbers(operand)
                                  ? cellOfWholeNumber(number)
                                  : cellOfNumber(number, operand.field().holdsBinaryNumbers());
                latestNumber_ = number;
            }
            return latestCell_;
        }
        const bool hasTimes = operand.field().type == ValueType::dateTime;
        if (!subject.isBare || !value.isMoment() || (!hasTimes && operand.field().type != ValueType::date))
            return {};
        const std::optional<QEMoment> next =
            momentAfter(value.moment, hasTimes && !term_.isFolded() ? 1 : oneDay);
        // In a column of dates, each day is stored as a single value, except the last day: the report reads
        // all later dates as this one.
        if (!hasTimes && next) return {};
        return ValueCell{QEValue::ofMoment(hasTimes ? QEValue::Kind::dateTime : value.kind, value.moment),
                         next ? QEValue::ofMoment(QEValue::Kind::dateTime, *next) : QEValue()};
    }

    Sql constant(const QEValue& value) const {
        if (value.kind == QEValue::Kind::text) return dialect_.comparableText(term_, value.text, write_);
        return write_(value.kind == QEValue::Kind::boolean ? QEValue::ofInteger(value.integer) : value);
    }

    const QECondition& condition_;
    const Dialect& dialect_;
    const TermWriter& termOf_;
    const ValueWriter& write_;
    Term term_;
    // The latest number and its cell, because a single value is tested as a range, both ends of which ask for
    // the same cell. Begins with 0, which has no cell.
    mutable double latestNumber_ = 0;
    mutable std::optional<ValueCell> latestCell_;
};

bool admitsOneNumber(const QEFilter& filter) {
    const QEValue* value = filter.kind == QEFilter::Kind::condition ? onlyValueOf(filter.condition) : nullptr;
    return value && value->isNumber();
}

// Whether the condition is likely to exclude most rows.
bool admitsFew(const QECondition& condition) {
    using enum QEOperator;
    constexpr QEOperator others[] = {notIn, notLike, notStartsWith, isNull, isNotNull};
    return std::ranges::find(others, condition.comparison) == std::end(others) &&
           std::ranges::none_of(condition.values,
                                [](const QEBound& value) { return value.field.has_value(); }) &&
           std::ranges::none_of(condition.ranges,
                                [](const QERange& range) { return range.low.field || range.high.field; });
}

bool admitsFew(const QEFilter& filter) {
    const auto few = [](const QEFilter& part) { return admitsFew(part); };
    if (filter.kind == QEFilter::Kind::condition) return admitsFew(filter.condition);
    return filter.kind == QEFilter::Kind::any ? std::ranges::all_of(filter.parts, few)
                                              : std::ranges::any_of(filter.parts, few);
}

// Returns the table of the first condition.
const QETable* tableOf(const QEFilter& filter) {
    if (filter.kind == QEFilter::Kind::condition) return filter.condition.operand.column.table.get();
    return filter.parts.empty() ? nullptr : tableOf(filter.parts.front());
}

class FilterWriter {
public:
    FilterWriter(const Dialect& dialect, const TermWriter& termOf, const ValueWriter& write)
        : dialect_(dialect), termOf_(termOf), write_(write) {}

    // Returns the filter's conditions, or none if all rows pass or the dialect can't tell which rows don't.
    // `isNeeded` says whether a row must pass this filter to be selected.
    std::optional<Terms> write(const QEFilter& filter, bool isNeeded) {
        using Kind = QEFilter::Kind;
        if (filter.kind == Kind::condition) {
            std::optional<Terms> terms = ConditionWriter(filter.condition, dialect_, termOf_, write_).write();
            if (!terms) extent_.isWhole = false;
            if (!terms || !dialect_.asksReport()) extent_.isReports = false;
            if (terms && isNeeded && admitsFew(filter.condition)) tellOf(filter, terms->back());
            return terms;
        }
        return filter.kind == Kind::all ? writeAll(filter.parts, isNeeded) : writeAny(filter, isNeeded);
    }

    const FilterExtent& extent() const { return extent_; }

private:
    std::optional<Terms> writeAll(const std::vector<QEFilter>& parts, bool isNeeded) {
        Terms all;
        // Puts tests for a single number first, because they are the quickest and have the best indexes.
        for (const bool isTurnOfNumbers : {true, false}) {
            for (const QEFilter& part : parts) {
                if (admitsOneNumber(part) != isTurnOfNumbers) continue;
                if (std::optional<Terms> terms = write(part, isNeeded))
                    std::ranges::move(*terms, std::back_inserter(all));
            }
        }
        return all.empty() ? std::nullopt : std::optional(std::move(all));
    }

    std::optional<Terms> writeAny(const QEFilter& filter, bool isNeeded) {
        std::vector<Terms> parts;
        for (const QEFilter& part : filter.parts) {
            std::optional<Terms> terms = write(part, false);
            if (!terms) return {};
            parts.push_back(std::move(*terms));
        }
        Terms any = anyOf(std::move(parts));
        if (isNeeded && admitsFew(filter)) tellOf(filter, any.back());
        return any;
    }

    // Tells SQLite that at most a tenth of the rows meet the condition, so that it begins with the
    // condition's table. Otherwise, it would expect nearly all rows to pass a computed test, and even a fifth
    // may be too many. Marks only one condition per table: with several, SQLite would expect a single row,
    // and scan all of another table for each row that it finds.
    void tellOf(const QEFilter& filter, Sql& term) {
        if (told_.insert(tableOf(filter)).second)
            term = dialect_.rare(term, admitsOneNumber(filter) ? u"0.01" : u"0.1");
    }

    const Dialect& dialect_;
    const TermWriter& termOf_;
    const ValueWriter& write_;
    std::unordered_set<const QETable*> told_;
    FilterExtent extent_;
};

}  // namespace

const QEValue* onlyValueOf(const QECondition& condition) {
    if (condition.comparison != QEOperator::in || condition.values.size() + condition.ranges.size() != 1)
        return nullptr;
    const QEBound& low = condition.values.empty() ? condition.ranges.front().low : condition.values.front();
    const QEBound& high = condition.values.empty() ? condition.ranges.front().high : low;
    return !low.field && !high.field && low.value == high.value ? &low.value : nullptr;
}

std::optional<Sql> writeFilter(const QEFilter& filter, const Dialect& dialect, const TermWriter& term,
                               const ValueWriter& write, FilterExtent& extent) {
    FilterWriter writer(dialect, term, write);
    const std::optional<Terms> terms = writer.write(filter, true);
    extent = writer.extent();
    return terms ? std::optional(allOf(*terms)) : std::nullopt;
}

}  // namespace varnock::engine
