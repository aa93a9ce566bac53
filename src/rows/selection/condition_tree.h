// The conditions of a record selection that a database can check, as a tree of AND and OR.
//
// Reading is fastest if the database returns only the records that a report selects. But the selection is a
// formula. No database can evaluate every formula, and most compare texts or treat nulls differently than a
// report does. The selection is therefore applied twice: the database checks the conditions in this tree,
// which may let too many records pass, and the library evaluates the formula for each record that it reads.
//
// For example, a report on 400 orders selects:
//
//     {Orders.Amount} > 100 and Length({Orders.City}) = 6 and {Orders.Region} in ["North", "West"]
//
// The tree is `Amount > 100 AND Region IN ("North", "West")`. With these conditions, the database returns 116
// orders, of which the formula selects 111. Two other selections show what is special about OR:
//
//     {Orders.Amount} > 100 or Length({Orders.City}) = 6    an empty tree: orders of any amount may pass
//     {Orders.Amount} > 100 or {Orders.Id} > 300            Amount > 100 OR (Amount NOT NULL AND Id > 300)
//
// The last tree has a test for null because a null ends a formula, which then rejects the record. A database
// would go on and compare the Id.
//
// 1. `analyzeSelectionFormula` (selection_walker.h) derives the conditions from the formula's code.
// 2. records/analysis/query_plan.cpp adds the conditions of everything else that selects records, such as
//    drill-downs, viewers, and groups defined by the author if records outside them are discarded. It drops
//    conditions that this kind of database can't check, and those that would reject a null although the
//    report reads it as a default value that passes.
// 3. The query engine writes the rest as SQL (modules/query_engine/sql/condition_writer.h). It leaves out
//    conditions with which the server might reject too many records.
//
// The library skips the formula only if the database is known to select exactly the same records. SQLite, for
// example, calls the report's own functions to compare values. The indexes of saved records, which a report
// may have for some fields, are searched by such a tree too (saved/bursting/bursting_selection.h).
//
// What must always hold:
// - Each record that the formula selects passes the tree. A condition that can't be converted exactly may be
//   widened or dropped, but not narrowed.
// - A widened condition isn't negated, because its negation would reject too many records. It is dropped
//   instead.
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
