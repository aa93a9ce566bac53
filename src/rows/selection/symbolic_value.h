// The values that a selection formula computes when it runs with fields in place of their values.
#pragma once

#include <vector>

#include "formula/value.h"

namespace varnock {

class RDFieldDefinition;

struct SymbolicValue {
    enum class Kind {
        undetermined,
        constant,           // also a range of constants
        field,              // a field's value; a date compared with date-times counts as midnight
        day,                // all times on a field's date
        leadingCharacters,  // the beginning of a field's text
        list,               // constants and fields, in `operands`
        comparison,         // compares the first operand, a field or its leading characters, with the second
        isNull,
        missing,  // a parameter's null, or a comparison with it: both end the formula
        allOf,
        anyOf
    };
    // The second operand of `less` and `greater` may be a range. Then values below or above the whole range
    // match.
    enum class Comparison { equal, less, greater, like, startsWith };

    Kind kind = Kind::undetermined;
    Comparison comparison = Comparison::equal;
    // Whether a field, comparison or test for null is negated.
    bool negated = false;
    FLValue constant;
    RDFieldDefinition* field = nullptr;
    std::vector<SymbolicValue> operands;
    // How deeply AND and OR are nested in the operands.
    WORD depth = 0;

    static SymbolicValue of(Kind kind, RDFieldDefinition* field = nullptr) {
        SymbolicValue value;
        value.kind = kind;
        value.field = field;
        return value;
    }
    static SymbolicValue of(FLValue constant) {
        SymbolicValue value = of(Kind::constant);
        value.constant = std::move(constant);
        return value;
    }

    bool isConstant(FLValueKind wanted) const noexcept {
        return kind == Kind::constant && constant.kind() == wanted;
    }
    bool isTruth(bool truth) const noexcept {
        return isConstant(FLValueKind::boolean) && constant.truth() == truth;
    }
    bool isOfField() const noexcept { return kind == Kind::field || kind == Kind::leadingCharacters; }
};

struct SelectionNode;

// Converts a selection's value to conditions on single fields. Parts that can't be converted let all records
// pass, and clear `exact`.
SelectionNode conditionsOf(const SymbolicValue& selection, bool& exact);

}  // namespace varnock
