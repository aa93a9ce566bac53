// What a record selection says about single fields: a tree of AND and OR that a database or an index can
// answer. It lets every record pass that the selection does, and maybe more.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "rows/selection/field_range_set.h"

namespace varnock {

struct SelectionNode {
    enum class Kind { allOf = 1, anyOf = 2, condition = 3, dropped = 5, alwaysTrue = 8, alwaysFalse = 9 };

    // A dropped node says nothing, and counts as true.
    Kind kind = Kind::dropped;
    std::vector<SelectionNode> children;
    FieldRangeSet condition;
    // False for a condition that lets more values pass than the comparison that it was made of.
    bool exact = true;

    static SelectionNode of(FieldRangeSet condition, bool exact = true);
};

class SelectionConditionTree {
public:
    // None when all records pass. Otherwise the root is always false, or the tree has nothing but AND and OR,
    // each with two children or more, and conditions, none of which is `none` or `unrestricted`.
    const SelectionNode* root() const noexcept { return root_ ? &*root_ : nullptr; }
    bool isEmpty() const noexcept { return !root_; }
    bool isAlwaysFalse() const noexcept { return root_ && root_->kind == SelectionNode::Kind::alwaysFalse; }
    void clear() noexcept { *this = {}; }
    // Each once.
    std::vector<RDFieldDefinition*> collectFields() const;
    // A number field that must have, or not have, just one whole number that `standsForSeveral`. None when
    // there is none.
    RDFieldDefinition* fieldOfLongKey() const noexcept { return fieldOfLongKey_; }

    // Records must pass this as well. Conditions on one field are merged where that is exact.
    void andCondition(SelectionNode node);
    void andCondition(FieldRangeSet condition) { andCondition(SelectionNode::of(std::move(condition))); }

    // These answer whether anything was dropped, so that more records pass.
    bool dropConditions(const std::function<bool(const FieldRangeSet&)>& unwanted);
    bool dropOrParts();
    bool adaptToDatabase(bool canDoOr, bool canTestNulls);
    // Where nulls are read as defaults, the database mustn't hold back a row for a null whose default passes.
    bool adaptToNullConversion(NullConversion nulls);

private:
    void simplify();

    std::optional<SelectionNode> root_;
    RDFieldDefinition* fieldOfLongKey_ = nullptr;
};

}  // namespace varnock
