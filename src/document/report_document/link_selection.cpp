/*
 * Carries the links between a main report and a subreport over into the subreport's selection
 * formulas. Each link with a field of the subreport becomes a condition that compares this field
 * with the link's parameter. `selectionByLinkTo` chooses between the record and the group
 * selection, and `GrowingSelection` appends the conditions to the existing text before it compiles
 * the result. An imported subreport first gets its parameters and fields matched anew, whereas the
 * functions for existing links add or remove single conditions.
 */
#include "document/report_document/link_selection.h"

#include "fields/definitions/database_field.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "formula/lexer/conjunction.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"
#include "model/objects/subreport_links.h"
#include "model/report/report_definition.h"
#include "model/report/selection_formula.h"

namespace varnock {

namespace {

// Looks for a column with the same name and value type in the other report's database. A missing
// column or database, or an error while listing the columns or creating the field, counts as no
// match and gives null.
RDFieldDefinition* findMatchingColumn(const RDDatabaseFieldDefinition& field, RDReportDefinition& other) {
    const DatabaseColumn* wanted = field.getColumn();
    std::vector<DatabaseColumnPtr> columns;
    if (!wanted || !other.getDatabase() || other.getDatabase()->getColumns(columns)) return nullptr;
    std::erase_if(columns, [&](const DatabaseColumnPtr& column) {
        return column->columnName() != wanted->columnName() || column->valueType() != wanted->valueType();
    });
    if (columns.empty()) return nullptr;
    // Prefers the table with the same name, because several tables may have such a column.
    const auto inSameTable = std::ranges::find(columns, wanted->tableName(),
                                               [](const auto& column) { return column->tableName(); });
    RDFieldDefinition* found = nullptr;
    if (other.getFieldManager()->createDatabaseField(
            inSameTable == columns.end() ? columns.front() : *inSameTable, true, found))
        return nullptr;
    return found;
}

ErrorNumber findOrCopyParameter(const RDPromptingVarFieldDefinition& old, RDFieldManager& fields,
                                RDPromptingVarFieldDefinition*& parameter) {
    // Reuses a parameter by its name alone, without comparing the type. A missing one is created
    // with the options, type and default values of the old one.
    parameter = fields.findParameterFieldByName(old.storedName());
    if (parameter) return errors::none;
    return fields.createParameterField(
        {old.options(), old.storedName(), old.valueType(), old.defaultValues()}, parameter);
}

// Whether the subreport has a condition for the link, or uses its parameter elsewhere. The link itself counts
// as one use.
bool isInUse(const RDPromptingVarLinkItem& link) {
    // Needs a link that has a parameter, because this is dereferenced if there is no field of the
    // subreport.
    return link.subreportField() || link.parameterField()->useCount() > 1;
}

// A selection formula to which conditions can be added.
class GrowingSelection {
public:
    // The report may lack the special formula. `formula_` is then null, which becomes an error in
    // `compile` if a condition was added.
    GrowingSelection(RDReportDefinition& report, SpecialFormula which)
        : environment_(*report.getFormulaInterface()), formula_(report.getSpecialFormula(which)) {}

    void add(const CString& condition) {
        // Fetches the existing text at the first condition; later conditions extend `text_`. For
        // the text "{T.Id} > 5 or {T.Id} < 2", the result is "({T.Id} > 5 or {T.Id} < 2)", then
        // "and", then the condition, each on its own line.
        if (text_.empty() && formula_) {
            // Treats the formula as a condition unless it is only a comment. Puts it in parentheses if it has
            // an "or", for instance, which would otherwise include the added condition. Does the same if the
            // formula doesn't compile, such as "{T.Id} > 5 or", because it may be corrected later.
            hasCondition_ = formula_->compile() || formula_->code();
            text_ = formula_->text();
            if (hasCondition_ && !splitConjunction(environment_, text_)) text_ = inParentheses(text_);
        }
        // After a mere comment, a line break without "and" is enough, because there is no
        // condition to combine with. Without the break, the condition could become part of the
        // comment.
        if (!text_.empty()) text_ += hasCondition_ ? u"\r\nand\r\n" : u"\r\n";
        text_ += condition;
        hasCondition_ = true;
    }
    ErrorNumber compile() const {
        // The text is empty if nothing was added, even if the report has a selection, which thus
        // stays as it is.
        if (text_.empty()) return errors::none;
        if (!formula_) return setError(errors::notSupported);
        // The text is set before it is compiled, so the formula keeps the new text even if this
        // fails.
        formula_->setFormulaText(text_, QVFormulaSyntax::varnock);
        return formula_->compile();
    }

private:
    FLFormulaInterface& environment_;
    RDFormulaFieldDefinition* formula_;
    CString text_;
    bool hasCondition_ = false;
};

}  // namespace

SpecialFormula selectionByLinkTo(const RDFieldDefinition& field) {
    // A field evaluated while printing has no value yet when records are selected, so a condition
    // on it must wait for the selection of groups.
    return field.isEvaluatedWhilePrinting() ? SpecialFormula::groupSelection
                                            : SpecialFormula::recordSelection;
}

RDFieldDefinition* findMatchingField(const RDFieldDefinition& field, RDReportDefinition& other) {
    if (field.getKind() == FieldKind::database)
        return findMatchingColumn(static_cast<const RDDatabaseFieldDefinition&>(field), other);
    // Fields of other kinds must agree in kind, value type and name, where upper and lower case
    // don't matter. The first such field is taken.
    for (RDFieldDefinition* candidate : other.getFieldManager()->getFields(field.getKind())) {
        if (candidate->valueType() == field.valueType() &&
            compareStringsNoCase(candidate->getName(), field.getName()) == 0)
            return candidate;
    }
    return nullptr;
}

ErrorNumber relinkImportedSubreport(const RDPromptingVarLinkObject& oldLinks, RDReportDefinition& subreport,
                                    std::unique_ptr<RDSubreportPromptingVarLinkObject>& links,
                                    bool& matchedField) {
    links = std::make_unique<RDSubreportPromptingVarLinkObject>();
    for (const auto& old : oldLinks.links()) {
        // Incomplete links are left out, so the new object may have fewer links than the old one.
        if (!old->isComplete()) continue;
        RDPromptingVarFieldDefinition* parameter = nullptr;
        if (ErrorNumber error =
                findOrCopyParameter(*old->parameterField(), *subreport.getFieldManager(), parameter))
            return setError(errors::notSupported, error);
        RDFieldDefinition* compared =
            old->subreportField() ? findMatchingField(*old->subreportField(), subreport) : nullptr;
        // Fails if the link has lost its condition, because the subreport would then show the same rows for
        // each record of the main report.
        if (!compared && parameter->useCount() == 0 && isInUse(*old)) {
            // Names the field that the user knows from the link, or the parameter if the link had
            // no such field.
            const RDFieldDefinition* const lost =
                old->subreportField() ? old->subreportField() : old->parameterField();
            return setError(errors::notSupported, errors::none,
                            u"The subreport is linked by " + lost->getFormulaForm() +
                                u", which no longer exists in its file or has another type there. Delete the "
                                u"link first.");
        }
        links->addLink(parameter, old->mainField(), compared);
        // This can turn the flag on but not off, so the caller must initialize it.
        matchedField = matchedField || compared;
    }
    return buildLinkSelection(subreport, *links);
}

ErrorNumber buildLinkSelection(RDReportDefinition& subreport, const RDPromptingVarLinkObject& links) {
    GrowingSelection records(subreport, SpecialFormula::recordSelection);
    GrowingSelection groups(subreport, SpecialFormula::groupSelection);
    for (const auto& link : links.links()) {
        const RDFieldDefinition* field = link->subreportField();
        // A link without a field of the subreport passes its parameter on but adds no condition.
        if (!field || !link->parameterField()) continue;
        (selectionByLinkTo(*field) == SpecialFormula::groupSelection ? groups : records)
            .add(u"(" + field->getFormulaForm() + u" = " + link->parameterField()->getFormulaForm() + u")");
    }
    // If the record selection fails to compile, the group selection isn't changed any more.
    if (ErrorNumber error = records.compile()) return error;
    return groups.compile();
}

// Adds the condition without looking for an equal one, so a second call would repeat it.
// `keepLinkSelection` therefore checks first.
ErrorNumber addLinkSelection(RDReportDefinition& subreport, const RDFieldDefinition& field,
                             const RDFieldDefinition& parameter) {
    GrowingSelection selection(subreport, selectionByLinkTo(field));
    selection.add(field.getFormulaForm() + u"=" + parameter.getFormulaForm());
    return selection.compile();
}

// Adds the conditions of links that the given selection lacks. A report without a main report, or
// without links, stays unchanged.
void keepLinkSelection(RDReportDefinition& subreport, SpecialFormula which) {
    const RDReportDefinition* const main = subreport.getMainReport();
    const RDPromptingVarLinkObject* const links =
        main ? main->subreports().findLinks(subreport.document()) : nullptr;
    if (!links) return;
    RDFormulaFieldDefinition& selection = *subreport.getSpecialFormula(which);
    const bool isSound = !selection.compile();
    // Copies the text and the used fields before the loop, because `addLinkSelection` changes the
    // formula. Each link is thus compared with the selection as it was at the start.
    const CString text = selection.text();
    const std::vector<RDFieldDefinition*> used = selection.usedFields();
    for (const auto& link : links->links()) {
        const RDFieldDefinition* const field = link->subreportField();
        const RDPromptingVarFieldDefinition* const parameter = link->parameterField();
        if (!field || !parameter || selectionByLinkTo(*field) != which) continue;
        // Skips the link if the selection already uses its parameter, other than in a comment. If the
        // selection doesn't compile, searches its text instead, because it may be corrected later.
        if (isSound ? std::ranges::count(used, parameter) > 0
                    : text.findNoCase(parameter->getFormulaForm()) >= 0)
            continue;
        // Ignores errors, which are reported when the completed selection is compiled.
        addLinkSelection(subreport, *field, *parameter).ignore();
    }
}

void removeLinkSelection(RDReportDefinition& subreport, const RDFieldDefinition& field,
                         const RDFieldDefinition& parameter) {
    const CString compared = field.getFormulaForm();
    // A condition belongs to the link if it compares with this very parameter object and its other
    // side has the text of the field.
    const auto isOfLink = [&](const Conjunct& one) {
        return one.comparedWith == &parameter && one.compared == compared;
    };
    // Searches both selections, so that the removal doesn't depend on where `selectionByLinkTo`
    // would put the condition now.
    for (const SpecialFormula which : {SpecialFormula::recordSelection, SpecialFormula::groupSelection}) {
        RDFormulaFieldDefinition* const formula = subreport.getSpecialFormula(which);
        if (!formula) continue;
        auto conjuncts = splitConjunction(*subreport.getFormulaInterface(), formula->text());
        // Leaves the formula as it is if it can't be split, for example because of an "or" outside
        // parentheses, or if it has no condition of this link.
        if (!conjuncts || std::erase_if(*conjuncts, isOfLink) == 0) continue;
        CString text;
        // Joins the remaining conditions again: if the middle one of three is removed, the first
        // and the third are joined by "and" and a line break. If none remains, the formula becomes
        // empty.
        for (const Conjunct& kept : *conjuncts) text += text.empty() ? kept.text : u" and\r\n" + kept.text;
        formula->setFormulaText(text, QVFormulaSyntax::varnock);
        formula->compile().ignore();
    }
}

}  // namespace varnock
