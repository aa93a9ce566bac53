/*
 * Keeps formula texts and report objects in step when a field, table, column or alert gets a new
 * name. For fields, tables and columns, a callback decides about one reference at a time;
 * `rewriteFormulas` applies it to the formulas from `formulasWithText` and to the report's
 * specified groups, and `rewriteReferences` finds the references in a text. Alert names take
 * another path, through the formula engine. `remapDatabaseField` starts from a changed column: it
 * rebinds the field first and then renames the column in the formulas.
 */
#include "fields/manager/field_renaming.h"

#include <algorithm>

#include "fields/definitions/database_field.h"
#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager.h"
#include "formula/custom_functions/function_repository.h"
#include "formula/environment/formula_interface.h"
#include "formula/parser/alert_renamer.h"
#include "foundation/text/text_compare.h"

namespace varnock {

namespace {

// Returns the text with its strings replaced by blanks. A string can't go beyond the end of its line.
std::u16string blankStrings(TextView text, QVFormulaSyntax syntax) {
    const bool isBasic = syntax == QVFormulaSyntax::basic;
    // Characters are overwritten but not inserted or removed, so a position in the result is the
    // same position in the original text. `rewriteReferences` depends on this.
    std::u16string code(text);
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char16_t first = text[i];
        if (isBasic ? first == u'\'' : text.substr(i).starts_with(u"//")) {
            // Skips a comment without blanking it, so that its references are still found and a
            // quote in it, as in "don't", doesn't start a string.
            i = std::min(text.find_first_of(u"\r\n", i), text.size());
        } else if (first == u'{' || first == u'"' || first == u'\'') {
            const char16_t last = first == u'{' ? u'}' : first;
            const std::size_t end = text.find_first_of(std::u16string{last, u'\r', u'\n'}, i + 1);
            // A quote or brace without its partner on the same line counts as an ordinary
            // character, and the scan goes on right after it.
            if (end == TextView::npos || text[end] != last) continue;
            // A reference stays as it is but is jumped over, so that the apostrophe in
            // {Orders.Driver's name} doesn't open a string.
            if (first != u'{') std::fill(code.begin() + i, code.begin() + end, u' ');
            i = end;
        }
    }
    return code;
}

}  // namespace

// Searches the blanked copy but builds the result from the original, so that strings come through
// unchanged. `text` is assigned only if a reference was replaced.
bool rewriteReferences(CString& text, QVFormulaSyntax syntax, const ReferenceRewrite& rewrite) {
    constexpr std::size_t maxReferenceLength = 256;
    const std::u16string code = blankStrings(text, syntax);
    const TextView old = code;
    CString result;
    std::size_t copied = 0;
    std::size_t from = 0;
    for (std::size_t end = old.find(u'}'); end != TextView::npos; end = old.find(u'}', from)) {
        // Looks back at most 257 characters, for an opening brace and 256 characters of reference,
        // but not beyond the previous closing brace. With `end` at 300, the search starts at 43 or
        // later.
        from = std::max(from, end - std::min(end, maxReferenceLength + 1));
        TextView before = old.substr(from, end - from);
        // A reference can't span lines, so opening braces on earlier lines are left out.
        if (const std::size_t line = before.find_last_of(u"\r\n"); line != TextView::npos)
            before.remove_prefix(line + 1);
        // Tries each opening brace, because column names may contain braces.
        for (std::size_t brace = before.size(); brace-- > 0;) {
            if (before[brace] != u'{') continue;
            const TextView reference = before.substr(brace + 1);
            // The shortest candidate comes first. For {Orders.a{b}, the callback gets "b" and then
            // "Orders.a{b", and the first one that it accepts ends the search.
            const std::optional<CString> replacement = rewrite(reference);
            if (!replacement) continue;
            // In "{A.x}+1", `end` is 4 and the reference has 3 characters, so this copies just the
            // opening brace. The closing brace at 4 follows with the next piece or with the rest
            // of the text.
            result += text.view().substr(copied, end - reference.size() - copied);
            result += *replacement;
            copied = end;
            break;
        }
        from = end + 1;
    }
    // An accepted reference has an opening brace before its end, so `copied` is still 0 only if
    // nothing was replaced.
    if (copied == 0) return false;
    result += text.view().substr(copied);
    text = result;
    return true;
}

// Both parts are views into the argument, so they are valid only as long as its text. A first
// character from `otherFieldPrefixes` rules out a column.
std::optional<ColumnReference> readColumnReference(TextView reference) {
    if (reference.empty() || otherFieldPrefixes.find(reference[0]) != TextView::npos) return std::nullopt;
    const std::size_t separator = findColumnSeparator(reference);
    if (separator == TextView::npos) return std::nullopt;
    return ColumnReference{reference.substr(0, separator), reference.substr(separator + 1)};
}

std::vector<RDFormulaFieldDefinition*> RDFieldManager::formulasWithText() const {
    std::vector<RDFormulaFieldDefinition*> formulas;
    for (const SpecialFormula which : {SpecialFormula::recordSelection, SpecialFormula::groupSelection,
                                       SpecialFormula::additionalSelection}) {
        RDFormulaFieldDefinition* formula = getReport() ? getReport()->getSpecialFormula(which) : nullptr;
        // Skips special formulas that this manager owns, so that one that is also in its formula
        // list isn't processed twice.
        if (formula && !owned_.contains(formula)) formulas.push_back(formula);
    }
    for (RDFieldDefinition* field : getFields(FieldKind::formula)) {
        formulas.push_back(static_cast<RDFormulaFieldDefinition*>(field));
    }
    return formulas;
}

void RDFieldManager::rewriteFormulas(const ReferenceRewrite& rewrite) {
    for (RDFormulaFieldDefinition* formula : formulasWithText()) {
        CString text = formula->text();
        // Formulas without a replaced reference don't get their text set again.
        if (rewriteReferences(text, formula->syntax(), rewrite))
            formula->setFormulaText(text, formula->syntax());
    }
    if (getReport()) getReport()->rewriteSpecifiedGroups(rewrite);
}

void RDFieldManager::renameInFormulas(const CString& oldName, const CString& newName, FieldKind kind) {
    if (oldName == newName || oldName.empty()) return;
    // For database fields, the two names are table aliases and not column names.
    if (kind == FieldKind::database) return renameTableInFormulas(oldName, newName);
    // Without a prefix, there is no reference to look for. Custom functions always end here, so
    // their new names change no formula text.
    const char16_t prefix = kind == FieldKind::customFunction ? u'\0' : namePrefixOf(kind);
    if (!prefix) return;
    rewriteFormulas([&](TextView reference) -> std::optional<CString> {
        if (reference.empty() || reference[0] != prefix) return std::nullopt;
        const TextView name = reference.substr(1);
        // Running totals must match exactly, but the other kinds ignore case: a new name for the
        // parameter Region also replaces REGION, while one for the running total Sum leaves SUM
        // alone.
        const bool isMeant =
            kind == FieldKind::runningTotal ? name == oldName : compareStringsNoCase(name, oldName) == 0;
        return isMeant ? std::optional(CString(1, prefix) + newName) : std::nullopt;
    });
    if (getReport() && kind == FieldKind::parameter) getReport()->renameParameterInGrids(oldName, newName);
}

void RDFieldManager::renameTableInFormulas(const CString& oldAlias, const CString& newAlias) {
    for (RDFieldDefinition* field : getFields(FieldKind::database)) {
        auto& column = static_cast<RDDatabaseFieldDefinition&>(*field);
        if (column.tableName() == oldAlias) column.setTableName(newAlias);
    }
    // The database decides whether a written table name means `oldAlias`. Without one, the fields
    // above still get the new alias, but the references stay unchanged.
    const FieldDatabase* database = getDatabase();
    rewriteFormulas([&](TextView reference) -> std::optional<CString> {
        const std::optional<ColumnReference> column = readColumnReference(reference);
        if (!column || !database || !database->isTableName(column->table, oldAlias)) return std::nullopt;
        // Keeps the separator and the column as written: with Sales for Orders, "Orders.Amount"
        // loses its first 6 characters and becomes "Sales.Amount".
        return newAlias + reference.substr(column->table.size());
    });
}

void RDFieldManager::renameColumnInFormulas(const CString& table, const CString& oldName,
                                            const CString& newName, bool updateTexts) {
    const FieldDatabase* database = getDatabase();
    if (!database || oldName == newName || oldName.empty()) return;
    const auto isAnyColumn = [&](auto&& test) {
        return std::ranges::any_of(getFields(FieldKind::database), [&](RDFieldDefinition* field) {
            return test(static_cast<const RDDatabaseFieldDefinition&>(*field));
        });
    };
    // Whether the text names another column of the table, which differs only in case.
    const auto isOther = [&](TextView written) {
        // If a table has both Amount and AMOUNT, a new name for Amount must not change references
        // written AMOUNT. The exact old name is accepted without a search.
        return written != oldName && isAnyColumn([&](const RDDatabaseFieldDefinition& column) {
                   return column.storedName() == written && column.tableName() == table;
               });
    };
    rewriteFormulas([&](TextView reference) -> std::optional<CString> {
        const std::optional<ColumnReference> column = readColumnReference(reference);
        if (!column || !database->isColumnName(column->column, oldName) ||
            !database->isTableName(column->table, table) || isOther(column->column)) {
            return std::nullopt;
        }
        // Keeps the table and the separator as written: "Orders.Amount" without its last 6
        // characters is "Orders.", to which the new name is added.
        return CString(reference.substr(0, reference.size() - column->column.size())) + newName;
    });
    // If another table has a column of either name, leaves headings unchanged, because they may belong to
    // that column.
    const bool isAmbiguous = isAnyColumn([&](const RDDatabaseFieldDefinition& column) {
        // Columns that aren't in use don't count, so they don't prevent the change of headings.
        return column.useCount() > 0 && column.tableName() != table &&
               (column.storedName() == oldName || column.storedName() == newName);
    });
    if (getReport() && updateTexts && !isAmbiguous) getReport()->renameHeadings(oldName, newName);
}

// Hands over the formulas first and then runs the rewriter once for all of them. An unchanged name
// is a success even without a formula engine; otherwise, a missing engine gives false.
bool RDFieldManager::renameAlertInFormulas(const CString& newName, ReportAlert& alert) {
    if (alert.alertName() == newName) return true;
    FLFormulaInterface* engine = getFormulaEngine();
    if (!engine) return false;
    FLAlertNameRewriter rewriter(newName, alert, *engine);
    for (RDFormulaFieldDefinition* formula : formulasWithText()) rewriter.addFormula(*formula);
    rewriter.run();
    return true;
}

ErrorNumber RDFieldManager::refreshCustomFunctions() {
    bool changed = false;
    const ErrorNumber error = refreshFromRepository(*this, changed);
    // Depends on `changed` alone, so a refresh that changes something and then fails still marks
    // the report as modified.
    if (changed && getReport()) getReport()->setModified();
    return error;
}

ErrorNumber RDFieldManager::remapDatabaseField(const DatabaseColumn& oldColumn,
                                               const DatabaseColumnPtr& newColumn, bool updateTexts) {
    RDDatabaseFieldDefinition* const found = findFieldOfColumn(oldColumn);
    // A column without a field needs no change, so this isn't an error.
    if (!found) return errors::none;
    RDDatabaseFieldDefinition& field = *found;
    // Copies the old values before `rebind`, because afterwards the field describes the new
    // column. The old name is needed to find the references, and the old type and length to detect
    // a change.
    const CString table = field.tableName();
    const CString oldName = field.storedName();
    const ValueType oldType = field.valueType();
    const DWORD oldLength = field.valueLength();
    field.rebind(newColumn);
    renameColumnInFormulas(table, oldName, field.storedName(), updateTexts);
    // Sends at most one notification, with the old value. If both type and length differ,
    // dependants are told only about the type.
    if (field.valueType() != oldType) {
        field.notifyDependants(hint::valueTypeChanged, static_cast<WordParam>(oldType));
    } else if (field.valueLength() != oldLength) {
        field.notifyDependants(hint::stateChanged, oldLength);
    }
    return errors::none;
}

bool RDFieldManager::nameExistsInKind(const CString& name, FieldKind kind) const {
    switch (kind) {
        case FieldKind::formula:
        case FieldKind::parameter:
        case FieldKind::runningTotal:
        case FieldKind::sqlExpression:
        case FieldKind::customFunction:
            return findFieldByName(kind, name) != nullptr;
        // The other kinds, such as database fields, give false without a search.
        default:
            return false;
    }
}

ErrorNumber RDFieldManager::validateCustomFunctionName(const CString& name) const {
    const FLFormulaInterface* engine = getFormulaEngine();
    // Without an engine, the name can't be checked, so the result is an error and not an
    // acceptance.
    return engine ? engine->checkNewFunctionName(name) : errors::notImplemented;
}

}  // namespace varnock
