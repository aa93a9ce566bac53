#include "totals/cross_tabs/grid_value_map.h"

#include "foundation/text/text_compare.h"
#include "rows/values/data_values.h"

namespace varnock {

GridValueMap::GridValueMap(const DSGridHeaderNode* row, const DSGridHeaderNode* column,
                           const RDGridObject& grid)
    : isOfCube_(grid.isOlapGrid()) {
    for (const DSGridHeaderNode* node : {row, column}) {
        for (; node; node = node->parent) {
            const RDGridGroup* group = node->getGroup(grid);
            if (!group || !group->getConditionField()) continue;
            Entry& entry = entries_.emplace_back(Entry{group, node->groupValue});
            // Specified groups and "others" have only names, not values. If a name can't be made, the value
            // is null.
            if (group->isSpecifiedOrder() || node->isOthersGroup)
                node->makeShownValue(grid, nullptr, entry.value).ignore();
        }
    }
}

DSFieldDataValue* GridValueMap::findValue(const RDGridGroup& group) const {
    const auto found = std::ranges::find(entries_, &group, &Entry::group);
    return found == entries_.end() ? nullptr : found->value.get();
}

DSFieldDataValue* GridValueMap::findValue(TextView name) const {
    for (const auto& [group, value] : entries_) {
        if (compareStringsNoCase(group->fieldName(), name) != 0) continue;
        // Returns null if the type is wrong: formulas read the value as the type for which they were
        // compiled, but "Others" is neither a number nor a date.
        ValueType expected;
        return value && group->grid().findGroupValueType(name, expected) && value->valueType() == expected
                   ? value.get()
                   : nullptr;
    }
    if (isOfCube_ && !undefined_)
        undefined_ = DSCachedDataValue::create(nullptr, ValueType::string, u"!$$-undefined-$$!");
    return undefined_.get();
}

}  // namespace varnock
