/*
 * Checks the form of names, compares them with the words that formulas already use, and decides
 * which functions a custom function may call. The checks are independent: `formula` has a valid
 * form but is reserved.
 */
#include "formula/parser/name_rules.h"

#include <algorithm>

#include "formula/builtin_functions/function_names.h"
#include "formula/builtin_functions/function_table.h"
#include "formula/function_libraries/manager_module.h"
#include "formula/lexer/keywords.h"
#include "formula/lexer/lexer.h"
#include "platform/text/characters.h"

namespace varnock {

bool isValidFormulaName(TextView name) {
    // The test for an empty name must come first, because `front()` below needs a character.
    if (name.empty() || name == u"_" || name.size() > static_cast<std::size_t>(FLLexer::maxNameLength)) {
        return false;
    }
    return (isAlphaChar(name.front()) || name.front() == u'_') &&
           std::ranges::all_of(name, [](char16_t c) { return isAlphaOrDigitChar(c) || c == u'_'; });
}

bool isReservedFormulaWord(const CString& name) {
    static const WordTable* const tables[] = {
        &commonKeywords(),       &functionNames(),      &declarationWords(), &basicKeywords(),
        &firstSyntaxFunctions(), &shortConstantNames(), &basicFunctions(),   &booleanWords()};
    // `id` and `index` only receive output that the lookups require; just the success of a lookup
    // counts.
    LONG id = 0;
    WORD index = 0;
    return std::ranges::any_of(tables, [&](const WordTable* table) { return table->find(name, id); }) ||
           foldedName(name) == u"formula" || callFXManagerLookUpUF(name, index);
}

bool isFunctionAllowedInCustomFunction(LONG id) {
    // `customFunctionCall` is allowed whatever dependence its table entry has.
    return functionInfo(id).dependence != FunctionInfo::Dependence::run ||
           id == functionIds::customFunctionCall;
}

}  // namespace varnock
