#include "kit/column_places.h"

#include <algorithm>
#include <limits>
#include <ranges>
#include <tuple>

#include "kit/plain_values.h"

namespace varnock::kit {

namespace {

const ExportDescriptorRecord* fieldOf(const ExportObjectRecord& object) {
    return object.kind == exportFieldObject
               ? static_cast<const ExportFieldValueRecord*>(object.kindRecord)->field
               : nullptr;
}
bool isNumeric(const ExportObjectRecord& object) {
    const ExportDescriptorRecord* field = fieldOf(object);
    return field && isNumber(field->valueType);
}
// The number of a page has nothing to do with what is above it.
bool mayBeTotal(const ExportObjectRecord& object) {
    return isNumeric(object) && fieldOf(object)->kind != exportSpecialVariable;
}

ColumnItem itemOf(const ExportObjectRecord* object) {
    const ExportDescriptorRecord* field = fieldOf(*object);
    const bool isSummary = field && field->kind == exportSummaryField;
    return {.left = object->left,
            .right = std::int64_t{object->left} + object->width,
            .isAlignedRight = isAlignedRight(*object),
            .mayBeTotal = mayBeTotal(*object),
            .source = object,
            .field = field,
            .summarised =
                isSummary ? static_cast<const ExportSummaryRecord*>(field->kindRecord)->field : nullptr};
}

bool shareAPlace(const ColumnItem& one, const ColumnItem& other) {
    return standInOnePlace(one.left, one.right, other.left, other.right);
}
std::int64_t distanceOfEdges(const ColumnItem& one, const ColumnItem& other) {
    return std::min(std::abs(one.left - other.left), std::abs(one.right - other.right));
}
// The least is that of the column to which the item belongs: a total may be wider or narrower than its
// values.
auto strangeness(const ColumnItem& item, const ColumnItem& column) {
    return std::tuple(!item.source || item.source != column.source, !shareAPlace(item, column),
                      !item.summarised || item.summarised != column.field, distanceOfEdges(item, column),
                      std::abs(item.isAlignedRight ? column.right - item.right : column.left - item.left));
}
// Such as a count in a column of its own, between those of the details.
bool isTotalApart(const ColumnItem& item, std::span<const ColumnItem> columns) {
    return item.mayBeTotal && item.left < columns.back().right &&
           std::ranges::none_of(columns, [&](const ColumnItem& column) {
               return (item.source && item.source == column.source) || shareAPlace(item, column);
           });
}
// Whether others make room for it there. Of several numbers below a wide text, only one at its edge is a
// total of it; headings may stand anywhere above their values.
bool isFixedIn(const ColumnItem& item, const ColumnItem& column) {
    constexpr std::int64_t sameEdge = 50;
    if (!shareAPlace(item, column)) return false;
    const bool covers = item.left <= column.left && item.right >= column.right;
    return !item.mayBeTotal || covers || distanceOfEdges(item, column) <= sameEdge;
}

constexpr std::ptrdiff_t inFront = -1;

std::vector<std::ptrdiff_t> placesAmong(std::span<const ColumnItem> columns,
                                        const std::vector<ColumnItem>& row) {
    const std::ptrdiff_t count = std::ssize(row);
    std::vector<std::ptrdiff_t> places(row.size());
    std::vector<bool> mayStay(row.size());
    for (std::ptrdiff_t i = 0; i < count; ++i) {
        const auto own = std::ranges::min_element(
            columns, {}, [&](const ColumnItem& column) { return strangeness(row[i], column); });
        // Such as a share beside the last total.
        const bool isBeyond = row[i].mayBeTotal && row[i].left >= columns.back().right;
        places[i] = isBeyond ? std::ssize(columns) : own - columns.begin();
        mayStay[i] = !isBeyond && isFixedIn(row[i], *own);
    }
    // Headings stay where the totals leave them room.
    std::vector<bool> stays(row.size());
    for (const bool areTotals : {true, false}) {
        std::vector<std::ptrdiff_t> limits(row.size());
        std::ptrdiff_t limit = std::numeric_limits<std::ptrdiff_t>::max();
        for (std::ptrdiff_t i = count; i-- > 0; --limit) limits[i] = limit = stays[i] ? places[i] : limit;
        std::ptrdiff_t kept = -1;  // the last that stays
        for (std::ptrdiff_t i = 0; i < count; ++i) {
            const bool hasRoom = places[i] <= limits[i] && (kept < 0 || places[i] > places[kept]);
            if (mayStay[i] && row[i].mayBeTotal == areTotals && hasRoom) stays[i] = true;
            if (stays[i]) kept = i;
        }
    }
    std::vector<std::ptrdiff_t> taken(row.size());  // the last column before it that another keeps
    for (std::ptrdiff_t i = 0, last = -1; i < count; ++i) {
        taken[i] = last;
        if (stays[i]) {
            last = places[i];
        } else if (i > 0) {
            places[i] = std::max(places[i], places[i - 1] + 1);
        }
    }
    std::ptrdiff_t next = std::numeric_limits<std::ptrdiff_t>::max();
    for (std::ptrdiff_t i = count; i-- > 0;) {
        const std::ptrdiff_t place = std::min(places[i], next - 1);
        places[i] = place > taken[i] ? next = place : inFront;
    }
    return places;
}

}  // namespace

bool isAlignedRight(const ExportObjectRecord& object) {
    if (object.format->alignment != exportAlignDefault) return object.format->alignment == exportAlignRight;
    return isNumeric(object);
}

bool hasTotal(const ObjectRow& row) {
    return std::ranges::any_of(row, [](const auto* object) { return mayBeTotal(*object); });
}

std::vector<std::ptrdiff_t> placesOf(std::span<const ColumnItem> row, std::span<const ColumnItem> columns) {
    std::vector<ColumnItem> placed;
    std::vector<std::size_t> at;
    for (std::size_t i = 0; i < row.size(); ++i) {
        if (isTotalApart(row[i], columns)) continue;
        placed.push_back(row[i]);
        at.push_back(i);
    }
    std::vector<std::ptrdiff_t> places(row.size(), inFront);
    for (std::size_t i = 0; const std::ptrdiff_t place : placesAmong(columns, placed))
        places[at[i++]] = place;
    std::ptrdiff_t next = 0;
    for (std::ptrdiff_t& place : std::views::reverse(places)) {
        if (place == inFront) place = --next;
    }
    return places;
}

std::vector<std::ptrdiff_t> placesOf(const ObjectRow& row, const ObjectRow& columns) {
    const auto itemsOf = [](const ObjectRow& objects) {
        std::vector<ColumnItem> items(objects.size());
        std::ranges::transform(objects, items.begin(), itemOf);
        return items;
    };
    return placesOf(itemsOf(row), itemsOf(columns));
}

}  // namespace varnock::kit
