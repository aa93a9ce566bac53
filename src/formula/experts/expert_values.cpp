/*
 * Gives the arguments of a custom function call as text, either for display or in the notation of
 * a formula syntax. displayText and formulaText follow the same plan: strings are handled
 * directly, arrays and ranges by recursion, and other scalars are stored as bytes in a suitable
 * type, which a formatter then turns into text. An argument passes each request on to its field or
 * its value. Values can also be compared, as long as their types are the same.
 */
#include "formula/experts/expert_values.h"

#include "fields/definitions/field_definition.h"
#include "fields/values/formula_literals.h"
#include "fields/values/value_formatter.h"
#include "formula/evaluator/arithmetic.h"
#include "formula/evaluator/comparison.h"
#include "formula/evaluator/stored_values.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FormulaExpertValue, CZObject)
VARNOCK_CLASS_RECORD(FormulaExpertArgument, CZObject)

namespace {

// Returns the type in which to store and format a scalar. Whole numbers get an integer type, so that they
// show no decimals.
ValueType storedTypeOf(const FLValue& value) {
    // Only the answer of getWholeNumber matters here, since storeValue derives the stored number
    // itself. So 3 is stored as int32s and 3.5 as number.
    LONG whole = 0;
    switch (value.kind()) {
        case FLValueKind::number:
        case FLValueKind::integer:
            return getWholeNumber(value, whole) ? ValueType::int32s : ValueType::number;
        case FLValueKind::currency:
            return ValueType::currency;
        case FLValueKind::boolean:
            return ValueType::boolean;
        case FLValueKind::date:
            return ValueType::date;
        case FLValueKind::time:
            return ValueType::time;
        // Callers deal with strings, arrays and ranges before they ask for a type, which leaves
        // date-times for this case.
        default:
            return ValueType::dateTime;
    }
}

// The ends of a range, with null for an open end. The pointers lead into the value given to
// boundsOf, so this must not outlive it.
struct Bounds {
    const FLValue* lower;
    const FLValue* upper;
    bool includesLower;
    bool includesUpper;
    // Whether the range includes only one value.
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
        // The word "value" stands for the tested value: from "a" up to but excluding "c" shows as
        // "a <= value < c", and with only an excluded lower bound "a" as "value > a". A range that
        // is open on both sides gives an empty text.
        if (!bounds.upper) {
            return bounds.lower ? u"value" + CString(bounds.includesLower ? u" >= " : u" > ") +
                                      displayText(*bounds.lower)
                                : CString();
        }
        const CString upper = CString(bounds.includesUpper ? u" <= " : u" < ") + displayText(*bounds.upper);
        if (!bounds.lower) return u"value" + upper;
        return displayText(*bounds.lower) + (bounds.includesLower ? u" <= " : u" < ") + u"value" + upper;
    }
    const ValueType type = storedTypeOf(value);
    std::vector<BYTE> stored;
    CString text;
    // storeValue returns 0 on success. If it fails, the text stays empty.
    if (!storeValue(type, value, stored)) formatValueToText(type, stored.data(), text);
    return text;
}

CString formulaText(const FLValue& value, QVFormulaSyntax syntax) {
    const bool isBasic = syntax == QVFormulaSyntax::basic;
    if (value.kind() == FLValueKind::string) {
        CString text = value.text();
        // Quotes inside the string are doubled, so that they don't end the literal: a"b becomes
        // "a""b".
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
        // A range that includes just one value is written as that plain value, without range
        // words.
        if (bounds.isSingle()) return formulaText(*bounds.lower, syntax);
        if (bounds.lower && bounds.upper) {
            // The underscore stands next to the excluded bound: from "a" up to but excluding "c"
            // is written "a" To_ "c". This form is the same in both syntaxes, unlike the one-sided
            // ranges below.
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
    const ValueType type = storedTypeOf(value);
    std::vector<BYTE> stored;
    CString text;
    if (!storeValue(type, value, stored)) {
        formatValueAsFormulaLiteral(type, stored.data(), isBasic ? LiteralForm::basic : LiteralForm::first,
                                    text);
    }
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
    // Both the return value of compareValues and the answer in `result` must be true, so a
    // comparison that fails counts as not greater.
    return compareValues(value_, FLComparison::greater, other.value_, result, caseSensitive) && result;
}

bool FormulaExpertValue::isEqual(const CZObject& other) const {
    if (this == &other) return true;
    const auto* value = objectCast<const FormulaExpertValue>(&other);
    // Two separate objects with ranges or arrays are unequal even if their contents agree; such a
    // value equals only itself, through the test of the address above.
    return value && FLType::isScalar(kind_) && kind_ == value->kind_ && value_ == value->value_;
}

CString FormulaExpertArgument::getDisplayText() const {
    // Each constructor fills one of the two members, so without a field the value must be there.
    return field_ ? field_->getName() : value_->getDisplayText();
}

CString FormulaExpertArgument::getFormulaText(QVFormulaSyntax syntax) const {
    return field_ ? field_->getFormulaForm() : value_->getFormulaText(syntax);
}

}  // namespace varnock
