#include "fields/definitions/parameter_picklist.h"

#include <algorithm>
#include <limits>
#include <unordered_set>

#include "fields/values/stored_parts.h"
#include "fields/values/value_formatter.h"
#include "fields/values/value_reader.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/text/text_compare.h"

namespace varnock {

namespace {

struct Entry {
    ParameterValue value;
    CString valueText;
    CString key;
    double number = 0;
};

// Returns infinity for texts that aren't numbers, so that they come last.
double numberOf(const CString& text) {
    const ValueCopy number = parseValueForType(ValueType::number, text);
    return number ? readStored<double>(number.get()) : std::numeric_limits<double>::infinity();
}

double sortNumber(const Entry& entry, ValueType type, bool byDescription) {
    if (byDescription || type == ValueType::string) return numberOf(entry.key);
    const void* const value = entry.value.value.get();
    if (!value) return std::numeric_limits<double>::infinity();
    if (!isMomentType(type)) return readStored<double>(value);
    const double first = readStored<LONG>(value);
    return type == ValueType::dateTime ? first * secondsPerDay + readStored<LONG>(value, 1) : first;
}

std::vector<Entry> distinctEntries(std::vector<ParameterValue>& values, ValueType type, bool byDescription) {
    std::vector<Entry> entries;
    std::unordered_set<CString> seen;
    for (auto value = values.rbegin(); value != values.rend(); ++value) {
        Entry entry;
        formatValueToText(type, value->value.get(), entry.valueText, valueTextFlag::allDecimals);
        if (!seen.insert(entry.valueText).second) continue;
        entry.key = byDescription ? value->description : entry.valueText;
        entry.value = std::move(*value);
        entries.push_back(std::move(entry));
    }
    std::ranges::reverse(entries);
    return entries;
}

}  // namespace

void sortPicklist(std::vector<ParameterValue>& values, ValueType type, const PicklistOrder& order) {
    std::vector<Entry> entries = distinctEntries(values, type, order.byDescription);
    using enum QVParameterPicklistSortMethod;
    const bool isDescending = order.method == alphanumericDescending || order.method == numericDescending;
    const bool isByText = order.method == alphanumericAscending || order.method == alphanumericDescending;
    const bool isByNumber = order.method == numericAscending || order.method == numericDescending;
    const bool hasNumbers =
        type == ValueType::string || type == ValueType::number || type == ValueType::currency;
    // Sorts dates and times by number even if they should be sorted by text, because their texts aren't in
    // chronological order.
    if (isMomentType(type) && !order.byDescription ? isByText || isByNumber : isByNumber && hasNumbers) {
        for (Entry& entry : entries) entry.number = sortNumber(entry, type, order.byDescription);
        std::ranges::stable_sort(entries, [&](const Entry& a, const Entry& b) {
            return isDescending ? a.number > b.number : a.number < b.number;
        });
    } else if (isByText) {
        if (order.latestFirst) std::ranges::reverse(entries);
        std::ranges::stable_sort(entries, [&](const Entry& a, const Entry& b) {
            const int result = compareTextValues(a.key, b.key, !order.ignoreCase);
            return isDescending ? result > 0 : result < 0;
        });
    }
    values.clear();
    for (Entry& entry : entries) values.push_back(std::move(entry.value));
}

}  // namespace varnock
