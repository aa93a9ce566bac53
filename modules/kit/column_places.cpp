#include "kit/column_places.h"

#include <algorithm>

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
    return {object,
            object->left,
            std::int64_t{object->left} + object->width,
            isAlignedRight(*object),
            isNumeric(*object),
            mayBeTotal(*object)};
}
// As a heading may stand anywhere above the values of its column.
bool isWithin(const ColumnItem& item, const ColumnItem& column) {
    return item.left >= column.left && item.right <= column.right;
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
    constexpr std::int64_t sameEdge = 50;
    std::vector<std::ptrdiff_t> places;
    std::ptrdiff_t kept = -1;  // the last number that stays, by its place in the row
    for (const ColumnItem& item : row) {
        const auto distance = [&item](const ColumnItem& column) {
            if (!item.isNumber && isWithin(item, column)) return std::int64_t{0};
            return std::abs(item.isAlignedRight ? column.right - item.right : column.left - item.left);
        };
        const auto nearest = std::ranges::min_element(columns, {}, [&](const ColumnItem& column) {
            return std::pair(distance(column), column.source != item.source);
        });
        // Such as a share beside the last total.
        const bool isBeyond = item.mayBeTotal && item.left >= columns.back().right;
        const std::ptrdiff_t wanted = isBeyond ? std::ssize(columns) : nearest - columns.begin();
        const std::ptrdiff_t number = std::ssize(places);
        const bool hasRoom = kept < 0 || wanted - places[kept] >= number - kept;
        const bool stays = hasRoom && !isBeyond && item.mayBeTotal && distance(*nearest) <= sameEdge;
        places.push_back(stays || places.empty() ? wanted : std::max(wanted, places.back() + 1));
        if (!stays) continue;
        kept = number;
        for (std::ptrdiff_t i = number; i > 0 && places[i - 1] >= places[i]; --i)
            places[i - 1] = places[i] - 1;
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
