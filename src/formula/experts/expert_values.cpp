#include "formula/experts/expert_values.h"

#include "fields/definitions/field_definition.h"
#include "fields/values/formula_literals.h"
#include "fields/values/value_formatter.h"
#include "formula/evaluator/arithmetic.h"
#include "formula/evaluator/comparison.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FormulaExpertValue, CZObject)
VARNOCK_CLASS_RECORD(FormulaExpertArgument, CZObject)

namespace {

// A scalar in the layout that records keep it in.
struct StoredScalar {
    explicit StoredScalar(const FLValue& value) {
        switch (value.kind()) {
            case FLValueKind::number:
            case FLValueKind::integer:
                number = value.engineNumber();
                type = ValueType::number;
                if (getWholeNumber(value, words[2])) {
                    type = ValueType::int32s;
                    address = &words[2];
                    return;
                }
                address = &number;
                break;
            case FLValueKind::currency:
                number = value.engineNumber();
                type = ValueType::currency;
                address = &number;
                break;
            case FLValueKind::boolean:
                truth = value.truth() ? 1 : 0;
                type = ValueType::boolean;
                address = &truth;
                break;
            case FLValueKind::time:
                words[0] = value.seconds();
                type = ValueType::time;
                address = words;
                break;
            default:
                words[0] = value.day();
                words[1] = value.seconds();
                type = value.kind() == FLValueKind::date ? ValueType::date : ValueType::dateTime;
                address = words;
                break;
        }
    }
    StoredScalar(const StoredScalar&) = delete;
    StoredScalar& operator=(const StoredScalar&) = delete;

    ValueType type;
    const void* address;

private:
    double number = 0;
    LONG words[3] = {};
    WORD truth = 0;
};

struct Bounds {
    const FLValue* lower;
    const FLValue* upper;
    bool includesLower;
    bool includesUpper;
    // Both bounds are one included value.
    bool isSingle() const { return lower && upper && includesLower && includesUpper && *lower == *upper; }
};

Bounds boundsOf(const FLValue& value) {
    const FLRange& range = value.asRange();
    return {range.flags & rangeFlag::noLower ? nullptr : &range.lower,
            range.flags & rangeFlag::noUpper ? nullptr : &range.upper,
            (range.flags & rangeFlag::lowerIncluded) != 0, (range.flags & rangeFlag::upperIncluded) != 0};
}

CString displayText(const FLValue& value) {
    if (value.kind() == FLValueKind::string) return value.text();
    if (value.kind() == FLValueKind::array) {
        CString text;
        for (const FLValue& element : value.asArray().elements) text += displayText(element) + u' ';
        return text;
    }
    if (value.kind() == FLValueKind::range) {
        const Bounds bounds = boundsOf(value);
        if (bounds.isSingle()) return displayText(*bounds.lower);
        if (!bounds.upper) {
            return bounds.lower ? u"value" + CString(bounds.includesLower ? u" >= " : u" > ") +
                                      displayText(*bounds.lower)
                                : CString();
        }
        const CString upper = CString(bounds.includesUpper ? u" <= " : u" < ") + displayText(*bounds.upper);
        if (!bounds.lower) return u"value" + upper;
        return displayText(*bounds.lower) + (bounds.includesLower ? u" <= " : u" < ") + u"value" + upper;
    }
    const StoredScalar stored(value);
    CString text;
    formatValueToText(stored.type, stored.address, text);
    return text;
}

CString formulaText(const FLValue& value, QVFormulaSyntax syntax) {
    const bool isBasic = syntax == QVFormulaSyntax::basic;
    if (value.kind() == FLValueKind::string) {
        CString text = value.text();
        text.replace(u"\"", u"\"\"");
        return u"\"" + text + u"\"";
    }
    if (value.kind() == FLValueKind::array) {
        CString text = isBasic ? u"Array (" : u"[";
        bool isFirst = true;
        for (const FLValue& element : value.asArray().elements) {
            if (!isFirst) text += u", ";
            isFirst = false;
            text += formulaText(element, syntax);
        }
        return text + (isBasic ? u")" : u"]");
    }
    if (value.kind() == FLValueKind::range) {
        const Bounds bounds = boundsOf(value);
        if (bounds.isSingle()) return formulaText(*bounds.lower, syntax);
        if (bounds.lower && bounds.upper) {
            return formulaText(*bounds.lower, syntax) + (bounds.includesLower ? u" To" : u" _To") +
                   (bounds.includesUpper ? u" " : u"_ ") + formulaText(*bounds.upper, syntax);
        }
        if (bounds.lower) {
            const char16_t* word = isBasic ? (bounds.includesLower ? u"Is >= " : u"Is > ")
                                           : (bounds.includesLower ? u"upFrom " : u"upFrom_ ");
            return CString(word) + formulaText(*bounds.lower, syntax);
        }
        if (!bounds.upper) return {};
        const char16_t* word = isBasic ? (bounds.includesUpper ? u"Is <= " : u"Is < ")
                                       : (bounds.includesUpper ? u"upTo " : u"upTo_ ");
        return CString(word) + formulaText(*bounds.upper, syntax);
    }
    const StoredScalar stored(value);
    CString text;
    formatValueAsFormulaLiteral(stored.type, stored.address,
                                isBasic ? LiteralForm::basic : LiteralForm::first, text);
    return text;
}

}  // namespace

CString FormulaExpertValue::getDisplayText() const {
    return displayText(value_);
}

CString FormulaExpertValue::getFormulaText(QVFormulaSyntax syntax) const {
    return formulaText(value_, syntax);
}

bool FormulaExpertValue::isGreaterThan(const FormulaExpertValue& other, bool caseSensitive) const {
    if (kind_ != other.kind_ || !FLType::isScalar(kind_) || kind_ == FLType::boolean) return false;
    bool result = false;
    return compareValues(value_, FLComparison::greater, other.value_, result, caseSensitive) && result;
}

bool FormulaExpertValue::isEqual(const CZObject& other) const {
    if (this == &other) return true;
    const auto* value = objectCast<const FormulaExpertValue>(&other);
    return value && FLType::isScalar(kind_) && kind_ == value->kind_ && value_ == value->value_;
}

CString FormulaExpertArgument::getDisplayText() const {
    return field_ ? field_->getName() : value_->getDisplayText();
}

CString FormulaExpertArgument::getFormulaText(QVFormulaSyntax syntax) const {
    return field_ ? field_->getFormulaForm() : value_->getFormulaText(syntax);
}

}  // namespace varnock
