// Gathers fields together with those that they use.
#pragma once

#include <unordered_set>
#include <utility>
#include <vector>

#include "fields/definitions/field_definition.h"

namespace varnock {

class FieldCollector {
public:
    enum class Choice { all, printTimeFormulas };

    // Without conditions, neither the formulas of format options nor what they use are gathered.
    explicit FieldCollector(Choice choice = Choice::all, bool withConditions = false,
                            bool includeOperands = true)
        : choice_(choice), withConditions_(withConditions), includeOperands_(includeOperands) {}

    bool withConditions() const noexcept { return withConditions_; }
    // Whether what a summary summarizes is gathered with it. A running total always brings its own.
    bool includeOperands() const noexcept { return includeOperands_; }
    // False when the field was met before; what it uses was gathered then.
    bool add(RDFieldDefinition& field) {
        if (!met_.insert(&field).second) return false;
        if (choice_ == Choice::all ||
            (field.getKind() == FieldKind::formula && field.isEvaluatedWhilePrinting())) {
            fields_.push_back(&field);
        }
        return true;
    }
    // Gathers them with what they use. Fields hand over here what they use, so that a long chain of running
    // totals needs no deep stack.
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
    // In the order in which they were met.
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

// Whether the test holds for the field or one that it uses, itself or through others. Each is asked once: a
// text may close a circle, which stands until the formula is compiled.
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
