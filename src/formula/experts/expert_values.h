// The arguments in the call of a custom function, for a form in which users edit the call.
#pragma once

#include <memory>

#include "fields/definitions/field_reference.h"
#include "fields/value_types.h"
#include "formula/value.h"

namespace varnock {

class FormulaExpertValue : public CZObject {
    VARNOCK_RUNTIME_CLASS(FormulaExpertValue)

    explicit FormulaExpertValue(FLValue value, FLType::Code kind) : value_(std::move(value)), kind_(kind) {}

    std::unique_ptr<FormulaExpertValue> clone() const {
        return std::make_unique<FormulaExpertValue>(value_, kind_);
    }
    CString getDisplayText() const;
    CString getFormulaText(QVFormulaSyntax syntax) const;
    FLType::Code getValueKind() const noexcept { return kind_; }
    // Whether this value is greater. False if the types differ, and for booleans, ranges and arrays.
    bool isGreaterThan(const FormulaExpertValue& other, bool caseSensitive) const;
    bool isEqual(const CZObject& other) const override;

    const FLValue& value() const noexcept { return value_; }

private:
    FLValue value_;
    FLType::Code kind_;
};

// An argument in the call of a custom function: either a field or a literal.
class FormulaExpertArgument : public CZObject {
    VARNOCK_RUNTIME_CLASS(FormulaExpertArgument)

    explicit FormulaExpertArgument(RDFieldDefinition* field) : field_(field) {}
    explicit FormulaExpertArgument(std::unique_ptr<FormulaExpertValue> value) : value_(std::move(value)) {}

    CString getDisplayText() const;
    CString getFormulaText(QVFormulaSyntax syntax) const;
    bool isFieldArgument() const noexcept { return static_cast<bool>(field_); }
    bool isLiteralArgument() const noexcept { return value_ != nullptr; }
    RDFieldDefinition* field() const noexcept { return field_.get(); }
    const FormulaExpertValue* value() const noexcept { return value_.get(); }

private:
    FieldReference field_;
    std::unique_ptr<FormulaExpertValue> value_;
};

}  // namespace varnock
