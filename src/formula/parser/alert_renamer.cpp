/*
 * Replaces an alert's name in formula texts and leaves the rest of each text as it was. The
 * constructor keeps the old name and builds the new one as a string literal, addFormula() collects
 * the formulas that list the alert, and run() parses each of them again to find the places to
 * change. These come from the parse tree, so the same words in a remark or in an unrelated string
 * stay untouched.
 */
#include "formula/parser/alert_renamer.h"

#include <algorithm>

#include "fields/report/report_alert.h"
#include "formula/builtin_functions/function_ids.h"
#include "formula/parser/formula_parser.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"

namespace varnock {

namespace {

struct Place {
    LONG start;
    LONG end;
};

// Returns the places where the name is the argument of an alert function, in the order of the text.
std::vector<Place> findNames(const FLParseNode* tree, const CString& name) {
    std::vector<Place> places;
    std::vector<const FLParseNode*> open{tree};
    while (!open.empty()) {
        const FLParseNode* node = open.back();
        open.pop_back();
        if (!node) continue;
        const LONG function = node->kind == FLNodeKind::call && node->left ? node->left->functionId : 0;
        if (isFrom(function, functionIds::IsAlertEnabled, functionIds::AlertMessage)) {
            const FLParseNode* argument = node->right.get();
            if (argument && argument->kind == FLNodeKind::string &&
                compareStringsNoCase(argument->text, name) == 0) {
                places.push_back({argument->start, argument->end});
            }
            continue;
        }
        open.push_back(node->left.get());
        open.push_back(node->right.get());
    }
    // The stack yields right children before left ones, but rewriteFormula() copies the text
    // forwards and needs ascending places.
    std::ranges::sort(places, {}, &Place::start);
    return places;
}

}  // namespace

FLAlertNameRewriter::FLAlertNameRewriter(const CString& newName, ReportAlert& alert,
                                         FLFormulaInterface& environment)
    : environment_(environment), alert_(&alert), name_(alert.alertName()), literal_(newName) {
    // Writes the name in double quotes, which are valid in both syntaxes.
    literal_.replace(u"\"", u"\"\"");
    // The outer quotes must come after the doubling, or they would be doubled too.
    literal_ = u"\"" + literal_ + u"\"";
}

void FLAlertNameRewriter::addFormula(RDFormulaFieldDefinition& formula) {
    // Marks the formula as used, because unused formulas store neither code nor a list of alerts.
    auto used = std::make_unique<FieldReference>(&formula);
    if (!formula.code()) formula.compile().ignore();
    if (std::ranges::find(formula.alerts(), alert_) != formula.alerts().end())
        formulas_.push_back(std::move(used));
}

void FLAlertNameRewriter::run() {
    for (const auto& formula : formulas_) {
        if (*formula) rewriteFormula(static_cast<RDFormulaFieldDefinition&>(*formula->get()));
    }
}

void FLAlertNameRewriter::rewriteFormula(RDFormulaFieldDefinition& formula) {
    FLParseNode::Ptr tree;
    if (FLFormulaParser(environment_).parse(formula, tree)) return clearCurrentError();
    const CString text = formula.text();
    CString result;
    LONG copied = 0;
    // `end` is exclusive. In IsAlertEnabled("Old") the literal covers 15 to 20, so characters 0 to
    // 14 are copied, the new literal follows, and copying resumes at 20 with the closing
    // parenthesis.
    for (const Place& place : findNames(tree.get(), name_)) {
        result += text.mid(copied, place.start - copied) + literal_;
        copied = place.end;
    }
    formula.setFormulaText(result + text.mid(copied), formula.syntax());
}

}  // namespace varnock
