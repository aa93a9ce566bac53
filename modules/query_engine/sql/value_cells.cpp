#include "query_engine/sql/value_cells.h"

#include <algorithm>
#include <cmath>

#include "platform/base/exact_number.h"
#include "query_engine/values.h"

namespace varnock::engine {

std::optional<ValueCell> cellOfNumber(double number, bool isBinary) {
    if (!std::isnormal(number) || std::abs(number) > 1e300) return {};
    if (std::abs(number) >= exactLimit && number == std::trunc(number)) {
        // Whole numbers with more than 15 digits, such as keys, are compared exactly. But in a column of
        // binary numbers, the report may read two neighbouring values as the same number. Both are then in
        // its cell.
        const double reports = withPointMoved(number, 2);
        if (!isBinary || !standsForSeveral(reports)) return {};
        const auto isSame = [reports](double other) { return withPointMoved(other, 2) == reports; };
        const double below = std::nextafter(number, -HUGE_VAL);
        double next = std::nextafter(number, HUGE_VAL);
        if (isSame(next)) next = std::nextafter(next, HUGE_VAL);
        return ValueCell{QEValue::ofReal(isSame(below) ? below : number), QEValue::ofReal(next)};
    }
    const double size = comparedNumber(std::abs(number));
    // Returns half a unit of the 15th digit. Just below a power of ten, this digit is one place further to
    // the right.
    const auto half = [](double of) { return 0.5 * std::pow(10.0, std::floor(std::log10(of)) - 14); };
    // Returns the least number for which `isBeyond` is true. The search begins at `guess`, which must be
    // close to it.
    const auto first = [](double guess, auto isBeyond) {
        while (isBeyond(std::nextafter(guess, 0))) guess = std::nextafter(guess, 0);
        while (!isBeyond(guess)) guess = std::nextafter(guess, HUGE_VAL);
        return guess;
    };
    const double below = first(size - half(size * (1 - 4e-15)),
                               [size](double value) { return comparedNumber(value) >= size; });
    const double above =
        first(size + half(size), [size](double value) { return comparedNumber(value) > size; });
    // For a negative number, mirrors the edges and moves both by one value, because a cell includes `first`
    // but not `next`.
    return number > 0 ? ValueCell{QEValue::ofReal(below), QEValue::ofReal(above)}
                      : ValueCell{QEValue::ofReal(std::nextafter(-above, 0)),
                                  QEValue::ofReal(std::nextafter(-below, 0))};
}

std::optional<ValueCell> cellOfWholeNumber(double number) {
    constexpr double greatest = 9e18;
    // In a column of whole numbers, a whole number equals only itself. Returns early, because cells take long
    // to compute, and queries may have thousands of numbers.
    if (number == std::floor(number)) return {};
    const std::optional<ValueCell> cell = cellOfNumber(number, false);
    if (!cell || std::abs(number) > greatest) return cell;
    const auto whole = [](const QEValue& edge) {
        return QEValue::ofInteger(static_cast<std::int64_t>(std::ceil(edge.real)));
    };
    return ValueCell{whole(cell->first), whole(cell->next)};
}

std::vector<ValueCell> joinedCells(std::vector<ValueCell> cells) {
    const auto placeOf = [](const QEValue& edge) { return std::pair(edge.number(), edge.moment); };
    std::ranges::sort(cells, {}, [&](const ValueCell& cell) { return placeOf(cell.first); });
    std::vector<ValueCell> joined;
    for (ValueCell& cell : cells) {
        const bool isEmpty =
            cell.first.isNull() || (!cell.next.isNull() && placeOf(cell.next) <= placeOf(cell.first));
        ValueCell* const last = joined.empty() ? nullptr : &joined.back();
        if (isEmpty || (last && last->next.isNull())) continue;
        if (!last || placeOf(last->next) <= placeOf(cell.first)) {
            joined.push_back(std::move(cell));
        } else if (cell.next.isNull() || placeOf(cell.next) > placeOf(last->next)) {
            last->next = std::move(cell.next);
        }
    }
    return joined;
}

CString edgesOf(std::span<const ValueCell> cells) {
    CString edges;
    for (const auto& [first, next] : cells) {
        for (const QEValue* edge : {&first, &next}) {
            if (edge->isNull()) continue;
            if (!edges.empty()) edges += u',';
            edges += edge->isMoment()                    ? isoText(*edge)
                     : edge->kind == QEValue::Kind::real ? realText(edge->real)
                                                         : integerText(edge->integer);
        }
    }
    return edges;
}

CString wholeNumbersOf(const QEField& column, std::span<const ValueCell> cells) {
    CString numbers;
    for (const auto& [first, next] : cells) {
        const bool isOne = column.holdsWholeNumbers() && first.kind == QEValue::Kind::integer &&
                           next.kind == QEValue::Kind::integer && next.integer == first.integer + 1;
        if (!isOne) return {};
        numbers += (numbers.empty() ? u"" : u",") + integerText(first.integer);
    }
    return numbers;
}

}  // namespace varnock::engine
