// Collects fields together with the fields that they use.
#pragma once

#include <unordered_set>
#include <utility>
#include <vector>

#include "fields/definitions/field_definition.h"

namespace varnock {

class FieldCollector {
public:
    enum class Choice { all, printTimeFormulas };

    // Without `withConditions`, leaves out the formulas of format options and the fields that these use.
    explicit FieldCollector(Choice choice = Choice::all, bool withConditions = false,
                            bool includeOperands = true)
        : choice_(choice), withConditions_(withConditions), includeOperands_(includeOperands) {}

    bool withConditions() const noexcept { return withConditions_; }
    // Whether to collect the fields that summaries are computed from. Those of running totals are always
    // collected.
    bool includeOperands() const noexcept { return includeOperands_; }
    // Returns false if the field was visited before: then the fields that it uses were collected as well.
    bool add(RDFieldDefinition& field) {
        if (!met_.insert(&field).second) return false;
        if (choice_ == Choice::all ||
            (field.getKind() == FieldKind::formula && field.isEvaluatedWhilePrinting())) {
            fields_.push_back(&field);
        }
        return true;
    }
    // Collects the fields in `used` and all fields that these use. Nested calls only add to a list of open
    // fields, because recursion into a long chain of running totals would need a deep stack.
    void follow(const std::vector<RDFieldDefinition*>& used) {
        open_.insert(open_.end(), used.rbegin(), used.rend());
        if (std::exchange(isFollowing_, true)) return;
        while (!open_.empty()) {
            RDFieldDefinition* const next = open_.back();
            open_.pop_back();
            next->collectFields(*this);
        }
        isFollowing_ = false;
    }
    // The collected fields, in the order in which they were visited.
    const std::vector<RDFieldDefinition*>& fields() const noexcept { return fields_; }

private:
    Choice choice_;
    bool withConditions_;
    bool includeOperands_;
    std::vector<RDFieldDefinition*> fields_;
    std::unordered_set<const RDFieldDefinition*> met_;
    std::vector<RDFieldDefinition*> open_;
    bool isFollowing_ = false;
};

// Whether `test` is true for the field or for a field that it uses, directly or indirectly. Tests each field
// once, because formulas may refer to each other in a circle until they are compiled.
template <class Test>
bool anyFieldBehind(const RDFieldDefinition& field, Test&& test) {
    std::vector<const RDFieldDefinition*> open{&field};
    std::unordered_set<const RDFieldDefinition*> met{&field};
    while (!open.empty()) {
        const RDFieldDefinition& next = *open.back();
        open.pop_back();
        if (test(next)) return true;
        for (const RDFieldDefinition* used : next.usedFields()) {
            if (met.insert(used).second) open.push_back(used);
        }
    }
    return false;
}

}  // namespace varnock
