// Compilation of calls such as `Sum ({Orders.Amount})`, `GroupName ({Orders.City})` and `PageNumber`: the
// report has a field for each of these values, and a reference to this field replaces the call.
#include <cmath>

#include "fields/definitions/summary_operations.h"
#include "formula/builtin_functions/function_ids.h"
#include "formula/builtin_functions/function_names.h"
#include "formula/compiler/compiler.h"
#include "formula/environment/formula_interface.h"

namespace varnock {

using namespace compilerErrors;

namespace {

// Returns the summary operation of a function. `functionOf` is `summaryFunction` or `percentageFunction`.
QVSummaryType operationOf(LONG id, TextView (*functionOf)(QVSummaryType)) {
    // The names being searched end in an opening bracket, so the function's plain name gets the
    // same ending before it is compared.
    const CString function = CString(functionName(id)) + u" (";
    LONG operation = 0;
    // Counts up from operation 0 until the names match. The end of the operations is the first one
    // for which `summaryFunction` gives an empty name, even when `percentageFunction` is being
    // searched, so operations must be numbered without gaps. If nothing matches, the result is
    // that first nameless operation.
    while (!summaryFunction(QVSummaryType{operation}).empty() &&
           functionOf(QVSummaryType{operation}) != function)
        ++operation;
    return QVSummaryType{operation};
}

}  // namespace

// Builds the reference before touching `call`, because its text positions come from the old node.
// Afterwards `call` is the reference, and pointers to the old call or its arguments must no longer
// be used.
void FLFormulaCompiler::replaceByField(Node& call, RDFieldDefinition* field) {
    Node reference = FLParseNode::fieldReference(field, call->start, call->end);
    call = std::move(reference);
}

// Accepts only a plain field reference, which callers rely on when they take `field.get()` from
// the argument afterwards. With `numeric`, the field must also be a number or currency.
bool FLFormulaCompiler::summarizable(const FLParseNode& argument, bool numeric) {
    if (argument.kind != FLNodeKind::field) {
        // An argument that is no field fails in either case, and its type only selects the
        // message. Where numbers are needed, a text gets `numericFieldRequired`, but the constant
        // 5 gets `fieldRequired`, since its type would be right.
        const bool isNumber = argument.type == FLType::number || argument.type == FLType::currency;
        return fail(numeric && !isNumber ? numericFieldRequired : fieldRequired, &argument);
    }
    if (numeric && argument.type != FLType::number && argument.type != FLType::currency) {
        return fail(numericFieldRequired, &argument);
    }
    return argument.field->canBeGroupField() || fail(fieldCannotBeSummarized, &argument);
}

// Finds the area pair over which a value is summarized. Without a group field this is the whole
// report's pair. `group` is changed on failure too, so callers may use it only after a result of
// true, and then it isn't null if a field was given.
bool FLFormulaCompiler::resolveGroup(const FLParseNode* field, const FLParseNode* condition,
                                     ReportAreaPair*& group) {
    group = environment_.getReportAreaPair();
    if (!field) return true;
    if (field->kind != FLNodeKind::field) return fail(fieldRequired, field);
    const RDFieldDefinition& groupField = *field->field.get();
    if (!groupField.isEvaluatedWhileReading()) return fail(noGroupField, field);
    // Stays 0 when the call has no condition, and the group is then looked up with that number.
    LONG number = 0;
    if (condition) {
        const ValueType type = groupField.valueType();
        // Tests the field's type before looking at the condition itself, so a group on a text
        // field gets `conditionNotAllowed` whatever is written as the condition.
        if (type != ValueType::boolean && !isMomentType(type)) return fail(conditionNotAllowed, condition);
        if (condition->kind != FLNodeKind::string) return fail(conditionNoString, condition);
        if (!environment_.parseGroupCondition(type, condition->text, number))
            return fail(conditionUnknown, condition);
    }
    group = environment_.findGroupAreaPair(groupField, number);
    return group || fail(noSuchGroup, field);
}

bool FLFormulaCompiler::checkSummary(Node& call, LONG id) {
    const QVSummaryType operation = operationOf(id, summaryFunction);
    const bool isPercentile = operation == QVSummaryType::percentile;
    const std::vector<Node*> arguments = argumentsOf(*call);
    // Counts the arguments that the operation itself needs. Up to two more may follow, the group
    // and its condition, so a plain sum takes 1 to 3 arguments and an operation with a parameter
    // takes 2 to 4.
    const std::size_t own = takesSecondField(operation) || takesParameter(operation) ? 2 : 1;
    if (!checkCount(*call, arguments, own, own + 2)) return false;

    SummarySettings settings;
    settings.operation = operation;
    std::size_t next = 0;
    if (takesParameter(operation)) {
        FLParseNode& number = **arguments[next++];
        if (!number.isConstant() || number.type != FLType::number) return fail(numberRequired, &number);
        // Engine numbers count hundredths: 5 arrives as 500 and becomes 5 here. A 2.5 arrives as
        // 250, becomes 2.5, differs from its floor 2 and is rejected below.
        const double value = number.value.engineNumber() / 100.0;
        const double least = isPercentile ? 0 : 1;
        if (value < least || value > 100 || value != std::floor(value)) {
            return fail(isPercentile ? notFrom0To100 : notFrom1To100, &number);
        }
        settings.operationParameter = static_cast<WORD>(value);
    }
    const FLParseNode& field = **arguments[next++];
    if (!summarizable(field, needsNumbers(operation))) return false;
    settings.field = field.field.get();
    if (takesSecondField(operation)) {
        const FLParseNode& second = **arguments[next++];
        if (!summarizable(second, true)) return false;
        settings.secondField = second.field.get();
    }
    // `next` now stands behind the operation's own arguments. For a sum it is 1, so argument 1 is
    // the group and argument 2 the condition. With two own arguments they are at 2 and 3.
    const FLParseNode* group = next < arguments.size() ? arguments[next]->get() : nullptr;
    const FLParseNode* condition = next + 1 < arguments.size() ? arguments[next + 1]->get() : nullptr;
    if (!resolveGroup(group, condition, settings.areaPair)) return false;
    return makeSummary(call, settings);
}

// Asks the environment for the field that holds the summary and puts it in place of the call. The
// new reference then goes through `checkField` like a field written in the formula.
bool FLFormulaCompiler::makeSummary(Node& call, const SummarySettings& settings) {
    RDFieldDefinition* summary = nullptr;
    if (ErrorNumber error = environment_.getSummaryField(settings, summary)) {
        return fail(summaryFailed, call.get(), {}, error);
    }
    if (!summary) return fail(summaryFailed, call.get());
    replaceByField(call, summary);
    return checkField(*call);
}

bool FLFormulaCompiler::checkPercentageSummary(Node& call, LONG id) {
    const std::vector<Node*> arguments = argumentsOf(*call);
    if (!checkCount(*call, arguments, 1, 5)) return false;
    SummarySettings settings;
    settings.operation = operationOf(id, percentageFunction);
    settings.isPercentage = true;
    const FLParseNode& field = **arguments[0];
    if (!summarizable(field, needsNumbers(settings.operation))) return false;
    settings.field = field.field.get();

    // The arguments are field, group [, condition] [, total group [, total condition]]. Only conditions are
    // texts, which tells them apart from groups.
    const auto at = [&arguments](std::size_t index) {
        return index < arguments.size() ? arguments[index]->get() : nullptr;
    };
    std::size_t next = 2;
    const FLParseNode* condition = nullptr;
    // With five arguments, the one at index 2 must be the condition. With fewer, its kind decides:
    // in field, group, "x", total group it is a condition and `next` moves to 3, while a field
    // there is already the total group.
    if (at(next) && (arguments.size() == 5 || at(next)->kind == FLNodeKind::string)) condition = at(next++);
    const FLParseNode* totalGroup = at(next);
    const FLParseNode* totalCondition = at(next + 1);
    if (at(next + 2)) return fail(tooManyArguments, at(next + 2));

    ReportAreaPair* total = nullptr;
    if (!resolveGroup(at(1), condition, settings.areaPair) ||
        !resolveGroup(totalGroup, totalCondition, total)) {
        return false;
    }
    // A missing pair counts as level 0. `whole` is set only for a total group above level 0, and
    // the summarized group may not have a lower level than the total: level 1 as part of level 2
    // fails, but 2 of 1 or 2 of 2 passes.
    const LONG level = settings.areaPair ? settings.areaPair->groupLevel() : 0;
    const LONG totalLevel = total ? total->groupLevel() : 0;
    if (totalLevel > 0) settings.whole = total;
    if (level < totalLevel) return fail(summaryFailed, call.get());
    return makeSummary(call, settings);
}

bool FLFormulaCompiler::checkGroupName(Node& call) {
    const std::vector<Node*> arguments = argumentsOf(*call);
    if (!checkCount(*call, arguments, 1, 2)) return false;
    ReportAreaPair* group = nullptr;
    const FLParseNode* condition = arguments.size() > 1 ? arguments[1]->get() : nullptr;
    // The count check guarantees a first argument, so `resolveGroup` always gets a field here and
    // `group` can be dereferenced after it succeeds.
    if (!resolveGroup(arguments[0]->get(), condition, group)) return false;
    RDFieldDefinition* name = nullptr;
    const ErrorNumber error = environment_.getGroupNameField(*group, name);
    if (error || !name) return fail(groupNameFailed, call.get(), {}, error);
    replaceByField(call, name);
    return checkField(*call);
}

// Replaces a call without arguments by the field for `type`. An error from the environment and a
// missing field are reported alike.
bool FLFormulaCompiler::makeSpecialVariable(Node& call, QVSpecialVarType type) {
    if (!checkCount(*call, argumentsOf(*call), 0, 0)) return false;
    RDFieldDefinition* field = nullptr;
    const ErrorNumber error = environment_.getSpecialVarField(type, field);
    if (error || !field) return fail(specialVariableFailed, call.get(), {}, error);
    replaceByField(call, field);
    return checkField(*call);
}

}  // namespace varnock
