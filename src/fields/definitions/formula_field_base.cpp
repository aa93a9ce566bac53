/*
 * Keeps a formula's text, code and claims in step. The first use compiles the formula; the
 * compiler then stores facts, used fields, variables and library functions through the setters,
 * most of which ignore an unused formula. The end of the last use gives all claims back. A new
 * text only drops code, here and in the formulas that use this one; the next successful `compile`
 * tells those to compile again. While the owner defers compiling, code is dropped and not rebuilt.
 */
#include "fields/definitions/formula_field_base.h"

#include <algorithm>
#include <ranges>

#include "fields/definitions/field_collector.h"
#include "fields/manager/field_manager_base.h"
#include "formula/code/code.h"
#include "formula/compiler/compiler_front.h"
#include "formula/custom_functions/function_signature.h"
#include "formula/environment/formula_interface.h"
#include "formula/experts/custom_function_call.h"
#include "formula/function_libraries/function_usage.h"
#include "formula/variables/variable.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDFormulaFieldDefinitionBase, RDFieldDefinition)

namespace {

// Values above 13, which have no name in the enum, count like ordinary formulas.
bool belongsToReport(FormulaKind kind) {
    return kind == FormulaKind::ordinary || kind > FormulaKind::alertMessage;
}

ValueType initialType(FormulaKind kind, LONG attributeCode) {
    switch (kind) {
        case FormulaKind::recordSelection:
        case FormulaKind::groupSelection:
        case FormulaKind::recordSearch:
        case FormulaKind::groupSearch:
        case FormulaKind::additionalSelection:
        case FormulaKind::alertCondition:
            return ValueType::boolean;
        case FormulaKind::groupOrder:
            return ValueType::number;
        case FormulaKind::condition:
            // The order matters: 22, 32 and 33 would otherwise pass as numbers. Of the rest, 0, 23
            // and 35 give a string, while 1 and 34 give a number.
            if (attributeCode == 22 || attributeCode == 32 || attributeCode == 33) return ValueType::boolean;
            return attributeCode < 1 || attributeCode == 23 || attributeCode > 34 ? ValueType::string
                                                                                  : ValueType::number;
        default:
            return ValueType::string;
    }
}

}  // namespace

// Starts with `hasCode_` set, because an empty text can run without code. The type and length are
// stored without notifying anyone.
RDFormulaFieldDefinitionBase::RDFormulaFieldDefinitionBase(RDFieldManagerBase* owner, const CString& name,
                                                           FormulaKind kind, LONG attributeCode)
    : RDFieldDefinition(owner), formulaKind_(kind), attributeCode_(attributeCode), hasCode_(true) {
    setName(name);
    const ValueType type = initialType(kind, attributeCode);
    storeValueType(type);
    storeValueLength(type == ValueType::string ? maxStringLength : storedLength(type));
}

// Variables and libraries are counted by hand, so the destructor has to give them back. This
// reaches the engine through the owner, which must still exist if it is set.
RDFormulaFieldDefinitionBase::~RDFormulaFieldDefinitionBase() {
    releaseVariables();
    claimLibraryFunctions({});
    claimToWords(false);
}

FLFormulaInterface* RDFormulaFieldDefinitionBase::getFormulaEngine() const {
    return owner() ? owner()->getFormulaEngine() : nullptr;
}

bool RDFormulaFieldDefinitionBase::announcesUseChanges() const {
    return belongsToReport(formulaKind_);
}

// --- Text and code

void RDFormulaFieldDefinitionBase::setFormulaText(const CString& text, QVFormulaSyntax syntax) {
    // Comes before the comparison, so that the stored and the new syntax are compared in the same
    // form.
    syntax = knownSyntax(syntax);
    if (text == text_ && syntax == syntax_) return;
    const CString oldText = std::exchange(text_, text);
    syntax_ = syntax;
    discardCompiledCode();
    textIsNew_ = true;
    // Passes the address of a local variable, so receivers may read the old text only during the
    // call. The code is already gone by then, so none of them can meet code that belongs to the
    // old text.
    notifyDependants(hint::textChanged, reinterpret_cast<WordParam>(&oldText));
}

// Leaves the facts, used fields and variables alone. Their claims last until the next compilation
// replaces them or the last use ends.
void RDFormulaFieldDefinitionBase::discardCompiledCode() {
    code_.reset();
    result_ = {};
    hasCode_ = false;
    compiled_ = false;
}

void RDFormulaFieldDefinitionBase::setCode(std::shared_ptr<const FLCode> code) {
    // In a used formula, null code still counts as runnable: that is the case of an empty text. In
    // an unused one, the code is dropped.
    hasCode_ = useCount() > 0;
    code_ = hasCode_ ? std::move(code) : nullptr;
    result_ = {};
}

bool RDFormulaFieldDefinitionBase::isCodeDifferent(const FLCode* code) const {
    // If either side is null, compares addresses, so two nulls are equal and a null differs from
    // any code. Otherwise compares contents.
    return !code || !code_ ? code != code_.get() : !(*code == *code_);
}

ErrorNumber RDFormulaFieldDefinitionBase::compile() {
    if (!owner()) return errors::notImplemented;
    if (owner()->defersCompiling()) {
        // Leaves `textIsNew_` set, so that the dependants hear of the new text at the first real
        // compilation.
        if (hasCode_) discardCompiledCode();
        return errors::none;
    }
    // An error also leaves `textIsNew_` set; the notification follows once a later attempt
    // succeeds.
    if (ErrorNumber error = runCompiler()) return error;
    // Notifies the formulas that use this one, so that they compile again: they dropped their code when the
    // text changed.
    if (std::exchange(textIsNew_, false)) notifyDependants(hint::usedFormulaChanged);
    return errors::none;
}

ErrorNumber RDFormulaFieldDefinitionBase::runCompiler() {
    FLFormulaInterface* engine = getFormulaEngine();
    if (!engine) return errors::notImplemented;
    const ReportInterface* report = owner()->isLive() ? owner()->getReport() : nullptr;
    // Climbs to the outermost report, so that a subreport takes its print date and time from
    // there. Also stops at a report that names itself as its main report.
    while (report && report->getMainReport() && report->getMainReport() != report)
        report = report->getMainReport();
    engine->setTodayAndNow(report ? report->getPrintDate() : -1, report ? report->getPrintTime() : -1);

    FLFormulaCompilerFront& compiler = engine->compiler();
    // The first group may return whatever type its text yields. The second must deliver the type
    // already stored, such as boolean for a condition with attribute code 22.
    switch (formulaKind_) {
        case FormulaKind::ordinary:
        case FormulaKind::groupOrder:
        case FormulaKind::runningTotalCondition:
        case FormulaKind::customFunction:
            return compiler.compile(*this);
        case FormulaKind::condition:
        case FormulaKind::groupName:
        case FormulaKind::alertCondition:
        case FormulaKind::alertMessage:
            return compiler.compileWithResultType(*this, valueType());
        default:
            return compiler.compileSelection(*this);
    }
}

// Checks `variables` too, because `facts_` only tells which variables the formula sets. A variable that it
// reads also makes the result depend on the time of evaluation.
bool RDFormulaFieldDefinitionBase::reachesVariables() const {
    return facts_.usesNonLocalVariables ||
           std::ranges::any_of(variables(), [](const FLFormulaVariable* variable) {
               return variable->scope() != FLScope::local;
           });
}

bool RDFormulaFieldDefinitionBase::isConstantFormula() const {
    // The lists of variables and library functions are emptied with the last use, so the answer is
    // meaningful only while the formula is in use.
    return !reachesVariables() && !facts_.usesSharedVariables && !facts_.usesPreviousOrNext &&
           userLibraryFunctions_.empty();
}

// --- What the compiler found out

void RDFormulaFieldDefinitionBase::setFacts(const FormulaFacts& facts, ValueType type, DWORD length,
                                            DWORD usualLength) {
    // Read before `facts_` changes, because the evaluation time follows from the facts.
    const EvaluationTime oldTime = getEvaluationTime();
    facts_ = facts;
    storeValueType(type);
    storeValueLength(length);
    usualLength_ = usualLength;
    claimToWords(useCount() > 0 && facts_.usesToWords);
    // Moves the variables to the new time. If a formula starts to use summaries, for example, they
    // change from reading to printing.
    if (getEvaluationTime() != oldTime) claimVariables(variables_);
}

// `old` must be taken before the change. If type and length both differ, dependants get three
// hints: two for the type and one for the length.
void RDFormulaFieldDefinitionBase::announceChanges(const FormulaShape& old) {
    const FormulaShape now = shape();
    if (now.type != old.type) {
        notifyDependants(hint::valueTypeChanged, static_cast<WordParam>(old.type));
        notifyDependants(hint::fieldNameOrTypeChanged);
    }
    if (now.length != old.length) notifyDependants(hint::stateChanged, old.length);
    if (now.time != old.time) notifyDependants(hint::evaluationTimeChanged, static_cast<WordParam>(old.time));
}

void RDFormulaFieldDefinitionBase::setUsedFields(const std::vector<RDFieldDefinition*>& fields) {
    if (useCount() == 0) return;
    // Reserves memory first, because fields store the addresses of their references, which must not move.
    std::vector<FieldReference> used;
    used.reserve(fields.size());
    DWORD nesting = 0;
    for (RDFieldDefinition* field : fields) {
        if (!field) continue;
        used.emplace_back(field, FieldClaim::use, this);
        if (!field->isFormulaBased()) continue;
        // A formula that uses one of nesting 2 and one of nesting 0 gets 3; one that uses only
        // plain fields stays at 0.
        nesting = std::max(nesting, static_cast<RDFormulaFieldDefinitionBase*>(field)->nesting() + 1);
    }
    // Swapping vectors doesn't move their elements, so the stored addresses stay valid. The old
    // references end only after the new ones exist, so a field in both lists isn't released in
    // between.
    usedFields_.swap(used);
    nesting_ = nesting;
}

void RDFormulaFieldDefinitionBase::setVariables(const std::vector<FLFormulaVariable*>& variables) {
    if (useCount() > 0) claimVariables(variables);
}

namespace {

void registerUse(FLFormulaVariable& variable, EvaluationTime time, bool begins) {
    using enum FLFormulaVariable::UseClass;
    // An unknown time registers nothing, neither at the beginning nor at the end, so the two calls
    // still match.
    if (time == EvaluationTime::unknown) return;
    variable.addUse(time == EvaluationTime::beforeReading  ? beforeReading
                    : time == EvaluationTime::whileReading ? whileReading
                                                           : whilePrinting,
                    begins);
}

}  // namespace

void RDFormulaFieldDefinitionBase::claimVariables(const std::vector<FLFormulaVariable*>& variables) {
    // Adds the new references before it releases the old ones, so that a variable in both lists never loses
    // its last reference.
    std::vector<FLFormulaVariable*> claimed = variables;
    // Registers the variables of format conditions for printing: these formulas run on pages, even if they
    // could run earlier.
    const EvaluationTime time =
        formulaKind_ == FormulaKind::condition ? EvaluationTime::whilePrinting : getEvaluationTime();
    for (FLFormulaVariable* variable : claimed) {
        registerUse(*variable, time, true);
        variable->addReference();
    }
    // `variables` may be `variables_` itself, as in `setFacts`, and this call empties it. From
    // here on, only the copy in `claimed` is reliable.
    releaseVariables();
    variables_ = std::move(claimed);
    // Set only now, because `releaseVariables` needs the time under which the old variables were
    // registered.
    variableTime_ = time;
}

void RDFormulaFieldDefinitionBase::releaseVariables() {
    // Releases the last variable first, because the variable manager searches from its end.
    const std::vector<FLFormulaVariable*> released = std::exchange(variables_, {});
    for (FLFormulaVariable* variable : released | std::views::reverse) {
        // Uses the remembered time, since the facts may have changed meanwhile. Comes before the
        // release, after which the variable may no longer exist.
        registerUse(*variable, variableTime_, false);
        variable->releaseReference();
    }
}

void RDFormulaFieldDefinitionBase::setUserLibraryFunctions(std::vector<WORD> functions) {
    if (useCount() > 0) claimLibraryFunctions(std::move(functions));
}

void RDFormulaFieldDefinitionBase::claimLibraryFunctions(std::vector<WORD> functions) {
    userLibraryFunctions_.swap(functions);
    if (functions.empty() && userLibraryFunctions_.empty()) return;
    const FLFormulaInterface* engine = getFormulaEngine();
    FLUserFunctionUsage* libraries = engine ? engine->userFunctions() : nullptr;
    if (!libraries) return;
    // After the swap, `functions` holds the old list. Going from {3, 5} to {5, 7} reports 5 and 7
    // as used, then 3 and 5 as unused, so 5 stays in use throughout.
    for (const WORD function : userLibraryFunctions_) libraries->usingFunction(function);
    for (const WORD function : functions) libraries->notUsingFunction(function);
}

void RDFormulaFieldDefinitionBase::claimToWords(bool claim) {
    // The flag limits each formula to one registration, however often it is compiled. Without
    // libraries it stays unchanged, so a later call can try again.
    if (claim == usesToWordsModule_) return;
    const FLFormulaInterface* engine = getFormulaEngine();
    FLUserFunctionUsage* libraries = engine ? engine->userFunctions() : nullptr;
    if (!libraries) return;
    usesToWordsModule_ = claim;
    if (claim)
        libraries->addFormulaUser();
    else
        libraries->removeFormulaUser();
}

void RDFormulaFieldDefinitionBase::setValueType(ValueType type) {
    const FormulaShape old = shape();
    storeValueType(type);
    announceChanges(old);
}

void RDFormulaFieldDefinitionBase::setValueLength(DWORD length) {
    const FormulaShape old = shape();
    storeValueLength(length);
    announceChanges(old);
}

void RDFormulaFieldDefinitionBase::setCompiledSignature(std::unique_ptr<FLFunctionSignature>) {}
void RDFormulaFieldDefinitionBase::setAlerts(std::vector<CountedPtr<ReportAlert>>) {}
void RDFormulaFieldDefinitionBase::setExpertValue(std::unique_ptr<FormulaExpertCustomFunctionCall>) {}

// --- The beginning and end of uses, and changes of used fields

void RDFormulaFieldDefinitionBase::addUse() {
    // Has to come first: while the count is 0, the setters would throw away what the compiler
    // finds.
    RDFieldDefinition::addUse();
    // Ignores a failure, because it is reported when the formula runs.
    if (useCount() == 1 && owner() && !owner()->defersCompiling()) compile().ignore();
}

void RDFormulaFieldDefinitionBase::releaseUse() {
    const bool wasUsed = useCount() > 0;
    RDFieldDefinition::releaseUse();
    if (!wasUsed || useCount() > 0) return;
    releaseVariables();
    claimLibraryFunctions({});
    claimToWords(false);
    discardCompiledCode();
    nesting_ = 0;
    // Empties the list before it releases the references, because that may delete fields.
    std::exchange(usedFields_, {}).clear();
}

void RDFormulaFieldDefinitionBase::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    const auto* field = objectCast<RDFieldDefinition>(sender);
    if (!field) return;
    const bool isGone = hint1 == hint::deleted;
    const bool isSearch =
        formulaKind_ == FormulaKind::recordSearch || formulaKind_ == FormulaKind::groupSearch;
    // A search formula that loses a field becomes empty. Formulas of other kinds keep their text.
    if (isSearch && (isGone || hint1 == hint::fieldRemoved)) {
        setFormulaText({}, QVFormulaSyntax::varnock);
        compile().ignore();
        return;
    }
    if (isGone) {
        // Checks all entries, because a field can be listed more than once. The sender may still
        // exist, since a held formula sends this hint instead of being deleted.
        for (FieldReference& used : usedFields_) {
            if (used.get() == field) used.set(nullptr);
        }
        std::erase_if(usedFields_, [](const FieldReference& used) { return !used; });
        discardCompiledCode();
        return;
    }
    // Formulas can ignore this hint for a new type, because `announceChanges` sends
    // `valueTypeChanged` just before it.
    if (hint1 == hint::fieldNameOrTypeChanged) return;
    if (owner() && owner()->defersCompiling()) {
        discardCompiledCode();
        // Passes the news up the chain: if A uses B and B uses C, a change of C also drops the
        // code of A.
        notifyDependants(hint::usedFormulaChanged);
        return;
    }
    if (hint1 == hint::textChanged) {
        // Waits with compiling, because the sender has only changed its text so far. Its
        // `usedFormulaChanged` follows after it has compiled, and is skipped here if this formula
        // has been compiled in the meantime.
        discardCompiledCode();
    } else if (hint1 != hint::usedFormulaChanged || !compiled_) {
        // Keeps the compiler from replacing parameters by their values while the options of a parameter
        // change.
        recompiling_ = hint1 == hint::parameterOptionsChanged;
        compile().ignore();
        recompiling_ = false;
    }
    if (formulaKind_ == FormulaKind::alertCondition || formulaKind_ == FormulaKind::alertMessage) {
        // Hands the hint on unchanged, so that dependants of an alert's formula learn of changes
        // in the fields behind it. Hints that returned earlier don't get this far.
        notifyDependants(hint1, hint2);
    }
}

// --- Used fields

bool RDFormulaFieldDefinitionBase::isSecret() const {
    // Only fields that aren't formulas decide. Asking a formula would start the same search again
    // from there.
    return anyFieldBehind(
        *this, [](const RDFieldDefinition& field) { return !field.isFormulaBased() && field.isSecret(); });
}

std::vector<RDFieldDefinition*> RDFormulaFieldDefinitionBase::usedFields() const {
    std::vector<RDFieldDefinition*> fields;
    fields.reserve(usedFields_.size());
    for (const FieldReference& used : usedFields_) {
        // Skips empty references, so positions in this list can differ from the indexes of
        // `getUsedField`.
        if (used) fields.push_back(used.get());
    }
    return fields;
}

void RDFormulaFieldDefinitionBase::collectFields(FieldCollector& collector) {
    if (formulaKind_ == FormulaKind::condition && !collector.withConditions()) return;
    // The used fields are visited only if the collector accepts this formula.
    if (collector.add(*this)) collector.follow(usedFields());
}

}  // namespace varnock
