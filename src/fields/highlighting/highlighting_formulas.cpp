#include "fields/highlighting/highlighting_formulas.h"

#include "fields/definitions/formula_field.h"
#include "fields/formats/font_colour_format.h"
#include "fields/highlighting/highlighting_rules.h"
#include "foundation/text/number_text.h"

namespace varnock {

namespace {

CString textOf(const HighlightingValue* value) {
    return value ? value->getFormulaText() : CString();
}

CString buildComparisonText(const HighlightingItem& rule) {
    const CString tested = rule.getTestedText();
    const CString first = textOf(rule.firstValue());
    const CString second = textOf(rule.secondValue());
    switch (rule.comparison) {
        case HighlightingOperator::equal:
            return tested + u" = " + first;
        case HighlightingOperator::notEqual:
            return tested + u" <> " + first;
        case HighlightingOperator::less:
            return tested + u" < " + first;
        case HighlightingOperator::lessOrEqual:
            return tested + u" <= " + first;
        case HighlightingOperator::greater:
            return tested + u" > " + first;
        case HighlightingOperator::greaterOrEqual:
            return tested + u" >= " + first;
        case HighlightingOperator::between:
            return tested + u" in " + first + u" to " + second;
        case HighlightingOperator::notBetween:
            return u"not(" + tested + u" in " + first + u" to " + second + u")";
    }
    return tested;
}

// A word for each HighlightingFontStyle; empty if the rule leaves the style unchanged.
constexpr TextView styleWords[] = {u"", u"qvRegular", u"qvItalic", u"qvBold", u"qvBoldItalic"};

}  // namespace

CString buildConditionText(const HighlightingItem& rule) {
    return rule.getGuardText() + buildComparisonText(rule);
}

CString colourToFormulaText(COLORREF colour, bool& isDefault) {
    isDefault = (colour & defaultColourFlag) != 0;
    if (isDefault) return u"DefaultAttribute";
    if (colour & noColourFlag) return u"NoColor";
    CString text;
    formatULong(text, colour);
    return text;
}

ErrorNumber RDFontColour::buildHighlightingFormulas(
    RDFieldManager& manager, const std::vector<std::unique_ptr<HighlightingItem>>& rules,
    RDFieldDefinition* formattedField) {
    highlightingColour_.setFormula(nullptr);
    highlightingStyle_.setFormula(nullptr);
    // Chains the rules with "else", so that the first rule that matches decides.
    CString colours;
    CString styles;
    for (const std::unique_ptr<HighlightingItem>& rule : rules) {
        const CString clause = u"if " + buildConditionText(*rule) + u" then ";
        bool isDefault = false;
        const CString colourText = colourToFormulaText(rule->fontColour, isDefault);
        if (!isDefault) colours += clause + colourText + u" else\n";
        const auto style = static_cast<std::size_t>(rule->fontStyle);
        if (style > 0 && style < std::size(styleWords)) styles += clause + styleWords[style] + u" else\n";
    }
    const auto build = [&](const CString& text, ConditionId id, ConditionSlot& slot) -> ErrorNumber {
        if (text.empty()) return errors::none;
        if (ErrorNumber error = createConditionFormulaFromText(manager, text + u"DefaultAttribute;", id,
                                                               formattedField, slot)) {
            return error;
        }
        return slot.isActive() ? errors::none : slot.formula()->compile();
    };
    if (ErrorNumber error = build(colours, ConditionId::fontColour, highlightingColour_)) return error;
    return build(styles, ConditionId::fontStyle, highlightingStyle_);
}

}  // namespace varnock
