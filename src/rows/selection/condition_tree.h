// The conditions of a record selection on single fields: a tree of AND and OR that a database or an index can
// evaluate. Every record that passes the selection passes the tree, but others may pass as well.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "rows/selection/field_range_set.h"

namespace varnock {

struct SelectionNode {
    enum class Kind { allOf = 1, anyOf = 2, condition = 3, dropped = 5, alwaysTrue = 8, alwaysFalse = 9 };

    // A dropped node has no condition, and counts as true.
    Kind kind = Kind::dropped;
    std::vector<SelectionNode> children;
    FieldRangeSet condition;
    // False if the condition lets more values pass than the comparison from which it was made.
    bool exact = true;

    static SelectionNode of(FieldRangeSet condition, bool exact = true);
};

class SelectionConditionTree {
public:
    // Null if all records pass. Otherwise the root is `alwaysFalse`, a condition, or an AND or OR with at
    // least two children. The kind of a condition is never `none` or `unrestricted`.
    const SelectionNode* root() const noexcept { return root_ ? &*root_ : nullptr; }
    bool isEmpty() const noexcept { return !root_; }
    bool isAlwaysFalse() const noexcept { return root_ && root_->kind == SelectionNode::Kind::alwaysFalse; }
    void clear() noexcept { *this = {}; }
    // Returns the fields of all conditions, each once.
    std::vector<RDFieldDefinition*> collectFields() const;
    // Returns a field that a condition tests for equality with a number so long that reports can't tell it
    // from others (see `standsForSeveral`), or null. The caller must call `checkLongKeys` for the field.
    RDFieldDefinition* fieldOfLongKey() const noexcept { return fieldOfLongKey_; }

    // Adds a condition with AND. Merges conditions on the same field if the result is exact.
    void andCondition(SelectionNode node);
    void andCondition(FieldRangeSet condition) { andCondition(SelectionNode::of(std::move(condition))); }

    // These drop conditions, so that more records pass. They return whether anything was dropped.
    bool dropConditions(const std::function<bool(const FieldRangeSet&)>& unwanted);
    bool dropOrParts();
    bool adaptToDatabase(bool canDoOr, bool canTestNulls);
    // Drops conditions by which the database would reject a row for a null, if the report reads that null as
    // a default that passes.
    bool adaptToNullConversion(NullConversion nulls);

private:
    void simplify();

    std::optional<SelectionNode> root_;
    RDFieldDefinition* fieldOfLongKey_ = nullptr;
};

}  // namespace varnock
