// Changes borders from record to record, by formulas and highlighting rules.
#include <algorithm>

#include "fields/definitions/formula_field.h"
#include "fields/highlighting/highlighting_formulas.h"
#include "fields/highlighting/highlighting_rules.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "model/borders/border.h"

namespace varnock {

namespace {

// Sets one bit for each listed option whose value in `result` differs from the one in `border`.
DWORD changesOf(const RDAdornmentTypeInstance& border, const RDAdornmentTypeInstance& result) {
    using Border = RDAdornmentTypeInstance;
    return maskOf({
        {Border::leftChanged, result.leftLineStyle != border.leftLineStyle},
        {Border::rightChanged, result.rightLineStyle != border.rightLineStyle},
        {Border::topChanged, result.topLineStyle != border.topLineStyle},
        {Border::bottomChanged, result.bottomLineStyle != border.bottomLineStyle},
        {Border::tightHorizontalChanged, result.tightHorizontal != border.tightHorizontal},
        {Border::dropShadowChanged, result.dropShadow != border.dropShadow},
        {Border::borderColorChanged, result.borderColor != border.borderColor},
        {Border::backColorChanged, result.backColor != border.backColor},
        {Border::lineWidthChanged, result.lineWidth != border.lineWidth},
        {Border::fillStyleChanged, result.fillStyle != border.fillStyle},
    });
}

// The lines for each border style in a highlighting rule. The first style leaves the lines alone.
struct HighlightedLines {
    // The names are put into formula text as they stand, so they have to be words that the formula
    // language knows. A null pointer means that the rule adds no clause for that side.
    const char16_t* left;
    const char16_t* right;
    const char16_t* top;
    const char16_t* bottom;
};
constexpr const char16_t* noLine = u"NoLine";
constexpr const char16_t* singleLine = u"SingleLine";
constexpr const char16_t* doubleLine = u"DoubleLine";
constexpr HighlightedLines highlightedLines[] = {{nullptr, nullptr, nullptr, nullptr},
                                                 {noLine, noLine, noLine, noLine},
                                                 {singleLine, singleLine, singleLine, singleLine},
                                                 {doubleLine, doubleLine, doubleLine, doubleLine},
                                                 {noLine, noLine, noLine, singleLine},
                                                 {noLine, noLine, noLine, doubleLine},
                                                 {noLine, noLine, singleLine, noLine},
                                                 {noLine, noLine, doubleLine, noLine},
                                                 {singleLine, singleLine, singleLine, doubleLine}};

// The table has nine entries, 0 to 8. A style of 9 or more gives entry 0, which leaves the lines
// alone; a negative one becomes a huge unsigned number and ends there too.
const HighlightedLines& linesOf(const HighlightingItem& rule) {
    const auto kind = static_cast<std::size_t>(rule.borderStyle);
    return highlightedLines[kind < std::size(highlightedLines) ? kind : 0];
}

}  // namespace

// Works out the border for the current record. Conditions run first and highlighting after them,
// so highlighting starts from the values that the conditions left and can override them. After an
// error `out` is empty, because it is cleared at the start and set only at the end.
ErrorNumber RDAdornmentType::evaluate(DSRecordCursor* records, const EvaluationContext& context,
                                      CountedPtr<const RDAdornmentTypeInstance>& out) const {
    out.reset();
    const bool isHighlighted = std::ranges::any_of(highlighting_.formulas,
                                                   [](const ConditionSlot& slot) { return slot.isActive(); });
    // With no records or no formulas to run, the border itself is the result and no copy is made.
    if (!records || (conditions_.empty() && !isHighlighted)) {
        out = this;
        return errors::none;
    }
    const CountedPtr<RDAdornmentTypeInstance> result = newResult();
    result->dropShadow = dropShadow;  // copies with round corners have no shadow
    if (ErrorNumber error = conditions_.evaluate(records, context, *this, *result)) return error;
    const auto highlightLine = [&](Highlighting::Place place, QVLineStyle& style) -> ErrorNumber {
        const ConditionSlot& slot = highlighting_.formulas[place];
        if (!slot.isActive()) return errors::none;
        // Starts with the style found so far. The limits passed below keep the range from 0 to
        // `dotted`, so that the number can be cast back to a style.
        LONG number = static_cast<LONG>(style);
        if (ErrorNumber error =
                slot.evaluate(records, context, number, 0, static_cast<LONG>(QVLineStyle::dotted))) {
            return error;
        }
        style = static_cast<QVLineStyle>(number);
        return errors::none;
    };
    if (ErrorNumber error = highlightLine(Highlighting::left, result->leftLineStyle)) return error;
    if (ErrorNumber error = highlightLine(Highlighting::right, result->rightLineStyle)) return error;
    if (ErrorNumber error = highlightLine(Highlighting::top, result->topLineStyle)) return error;
    if (ErrorNumber error = highlightLine(Highlighting::bottom, result->bottomLineStyle)) return error;
    const ConditionSlot& back = highlighting_.formulas[Highlighting::backColor];
    if (back.isActive()) {
        if (ErrorNumber error = back.evaluate(records, context, result->backColor)) return error;
    }
    // Compares final values, after all formulas have run. An option that a formula sets to the
    // value it already had isn't marked as changed.
    result->changedOptions = changesOf(*this, *result);
    out = result;
    return errors::none;
}

// Formulas for line width and fill style are ignored without an error, and getConditionFormula
// answers null for these two.
void RDAdornmentType::setConditionFormula(RDFormulaFieldDefinition* formula, ConditionId id) {
    if (id != ConditionId::lineWidth && id != ConditionId::fillStyle) {
        ConditionedFormat::setConditionFormula(formula, id);
    }
}

RDFormulaFieldDefinition* RDAdornmentType::getConditionFormula(ConditionId id) const {
    const bool isReached = id != ConditionId::lineWidth && id != ConditionId::fillStyle;
    return isReached ? ConditionedFormat::getConditionFormula(id) : nullptr;
}

// Tells whether formulas can change the room that the border takes. The highlighting slots for the
// four lines come before backColor, so the range ends there: a colour doesn't change any size.
bool RDAdornmentType::hasActiveSizeFormulas() const {
    constexpr ConditionId ofSize[] = {ConditionId::topLineStyle, ConditionId::bottomLineStyle,
                                      ConditionId::dropShadow, ConditionId::lineWidth};
    return std::ranges::any_of(ofSize, [this](ConditionId id) { return conditions_.isActive(id); }) ||
           std::any_of(highlighting_.formulas.begin(),
                       highlighting_.formulas.begin() + Highlighting::backColor,
                       [](const ConditionSlot& slot) { return slot.isActive(); });
}

// Asks for the formula rather than for isActive, so a formula that is set but not active has its
// fields collected as well.
void RDAdornmentType::collectFields(FieldCollector& collector) const {
    collectConditionFields(collector);
    for (const ConditionSlot& slot : highlighting_.formulas) {
        if (slot.formula()) slot.formula()->collectFields(collector);
    }
}

// Drops only the compiled code. The formulas stay in their slots.
void RDAdornmentType::discardHighlightingCode() {
    for (const ConditionSlot& slot : highlighting_.formulas) {
        if (slot.isActive()) slot.formula()->discardCompiledCode();
    }
}

// Turns the highlighting rules into one formula for each line and one for the background. The
// order of `conditions` has to match the order of the places in Highlighting, because both are
// used with the same index.
ErrorNumber RDAdornmentType::buildHighlightingFormulas(
    RDFieldManager& manager, const std::vector<std::unique_ptr<HighlightingItem>>& rules,
    RDFieldDefinition* formattedField) {
    constexpr ConditionId conditions[Highlighting::count] = {
        ConditionId::leftLineStyle, ConditionId::rightLineStyle, ConditionId::topLineStyle,
        ConditionId::bottomLineStyle, ConditionId::backgroundColour};
    // Clears the slots first, so that places no rule affects any more don't keep their old
    // formulas.
    for (ConditionSlot& slot : highlighting_.formulas) slot.setFormula(nullptr);

    // Nests the conditions, so that the first rule that applies decides.
    CString texts[Highlighting::count];
    for (const std::unique_ptr<HighlightingItem>& rule : rules) {
        const CString clause = u"if " + buildConditionText(*rule) + u" then ";
        const HighlightedLines& lines = linesOf(*rule);
        const char16_t* const styles[] = {lines.left, lines.right, lines.top, lines.bottom};
        // Two rules with single and double lines give "if A then SingleLine else", "if B then
        // DoubleLine else" and at the end "DefaultAttribute;". A rule whose style leaves the lines
        // alone adds nothing, so later rules can still decide.
        for (std::size_t side = 0; side < std::size(styles); ++side) {
            if (styles[side]) texts[side] += clause + styles[side] + u" else\n";
        }
        // A default colour adds no clause either. The lines and the colour of one record can
        // therefore come from different rules.
        bool isDefault = false;
        const CString colour = colourToFormulaText(rule->backgroundColour, isDefault);
        if (!isDefault) texts[Highlighting::backColor] += clause + colour + u" else\n";
    }
    for (std::size_t index = 0; index < Highlighting::count; ++index) {
        // No rule had anything to say about this place, so its slot stays empty and evaluate skips
        // it.
        if (texts[index].empty()) continue;
        ConditionSlot& slot = highlighting_.formulas[index];
        if (ErrorNumber error = createConditionFormulaFromText(manager, texts[index] + u"DefaultAttribute;",
                                                               conditions[index], formattedField, slot)) {
            return error;
        }
        // A formula that isn't active yet is compiled now, so its errors come back from this call.
        // The slots filled before an error keep their formulas.
        if (slot.isActive()) continue;
        if (ErrorNumber error = slot.formula()->compile()) return error;
    }
    return errors::none;
}

}  // namespace varnock
