// Calls of built-in functions: checks of their arguments, types of their results, and replacements for some
// of them.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "fields/definitions/special_variable_field.h"
#include "formula/builtin_functions/function_names.h"
#include "formula/builtin_functions/function_table.h"
#include "formula/compiler/compiler.h"
#include "formula/environment/formula_interface.h"
#include "formula/parser/name_rules.h"

namespace varnock {

using namespace compilerErrors;
using namespace functionIds;

namespace {

using Node = FLParseNode::Ptr;

bool isOneOf(FLType::Code type, std::initializer_list<FLType::Code> types) {
    return std::ranges::find(types, type) != types.end();
}

// Checks an argument against the letter for its type (function_table.h), and converts it if necessary.
ErrorNumber checkArgument(char letter, Node& argument) {
    const FLType::Code type = argument->type;
    switch (letter) {
        case 'I':
            argument->toIntegerConstant();
            [[fallthrough]];
        case 'N':
            if (type == FLType::number) return errors::none;
            return type == FLType::numberArray ? subscriptRequired : numberRequired;
        case 'C':
            if (type == FLType::number || type == FLType::currency) return errors::none;
            return isOneOf(type, {FLType::numberArray, FLType::currencyArray}) ? subscriptRequired
                                                                               : numberOrCurrencyRequired;
        case 'B':
            if (type == FLType::boolean) return errors::none;
            return type == FLType::booleanArray ? subscriptRequired : booleanRequired;
        case 'S':
            if (type == FLType::string) return errors::none;
            return type == FLType::stringArray ? subscriptRequired : stringRequired;
        case 'D':
        case 'X':
            if (type != FLType::date && type != FLType::dateTime) {
                return isOneOf(type, {FLType::dateArray, FLType::dateTimeArray}) ? subscriptRequired
                                                                                 : dateRequired;
            }
            return letter == 'X' ? convertToDateTime(argument) : errors::none;
        case 'A':
            return type == FLType::stringArray ? errors::none : stringArrayRequired;
        case 'M':
            return isOneOf(type, {FLType::numberArray, FLType::currencyArray}) ? errors::none
                                                                               : numericArrayRequired;
        case 'F':
            return type == FLType::numberArray ? errors::none : numberArrayRequired;
        case 'E':
            if (!isOneOf(type, {FLType::dateArray, FLType::dateTimeArray})) return dateTimeArrayRequired;
            return convertToDateTime(argument);
        default:
            return badTree;
    }
}

FLType::Code resultOf(char letter, FLType::Code firstArgument) {
    switch (letter) {
        case 'n':
            return FLType::number;
        case 'b':
            return FLType::boolean;
        case 'd':
            return FLType::date;
        case 't':
            return FLType::time;
        case 'x':
            return FLType::dateTime;
        case 's':
            return FLType::string;
        case 'A':
            return FLType::stringArray;
        case 'a':
            return FLType::dateArray;
        case 'r':
            return FLType::dateRange;
        default:
            return firstArgument;
    }
}

}  // namespace

bool FLFormulaCompiler::checkCount(const FLParseNode& call, const std::vector<Node*>& arguments,
                                   std::size_t least, std::size_t most) {
    if (arguments.size() > most) return fail(tooManyArguments, arguments[most]->get());
    return arguments.size() >= least || fail(notEnoughArguments, &call);
}

bool FLFormulaCompiler::checkArguments(Node& call, std::string_view shape) {
    const std::size_t least = shape.find_first_of("|>");
    const std::size_t most = shape[least] == '|' ? shape.find('>') - 1 : least;
    const std::vector<Node*> arguments = argumentsOf(*call);
    if (!checkCount(*call, arguments, least, most)) return false;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const char letter = shape[i < least ? i : i + 1];
        if (!checked(checkArgument(letter, *arguments[i]), arguments[i]->get())) return false;
    }
    call->type = resultOf(shape.back(), arguments.empty() ? FLType::none : (*arguments.front())->type);
    return true;
}

bool FLFormulaCompiler::replaceByConstant(Node& call, double engineNumber) {
    call = FLParseNode::constant(FLValue::number(engineNumber), call->start, call->end);
    return true;
}

bool FLFormulaCompiler::checkFunctionCall(Node& call) {
    const FLParseNode& name = *call->left;
    if (name.kind != FLNodeKind::functionName) return fail(badTree, call.get());
    const LONG id = name.functionId;
    if (formula_ && formula_->getKind() == FieldKind::customFunction &&
        !isFunctionAllowedInCustomFunction(id)) {
        return fail(notInCustomFunction, call.get());
    }
    const bool testsBlob = isFrom(id, PreviousIsNull, NextIsNull) && call->right &&
                           call->right->kind == FLNodeKind::field &&
                           isBlobType(call->right->field->valueType());
    if (!testsBlob && !checkNode(call->right)) return false;
    const bool takesField = isFrom(id, EvaluateAfter, NextIsNull);
    if (!takesField && call->right && call->right->kind != FLNodeKind::list) readAsValue(call->right);
    return applyFunctionRule(call, id);
}

bool FLFormulaCompiler::applyFunctionRule(Node& call, LONG id) {
    const FunctionInfo& info = functionInfo(id);
    if (isFrom(id, BeforeReadingRecords, WhilePrintingRecords))
        return checkCount(*call, argumentsOf(*call), 0, 0) && declareTime(call);
    if (isFrom(id, EvaluateAfter, NextIsNull)) return checkFieldFunction(call, id);
    if (isFrom(id, InRepeatedGroupHeader, DrillDownGroupLevel)) {
        call->type = id == DrillDownGroupLevel ? FLType::number : FLType::boolean;
        if (id == OnFirstRecord) facts_.looksBack = true;
        if (id == OnLastRecord) facts_.looksAhead = true;
        const bool isOfRecords = id == OnFirstRecord || id == OnLastRecord;
        const bool isAllowed = isOfRecords ? allowPageState() : allowPrintTime();
        return checkCount(*call, argumentsOf(*call), 0, 0) &&
               (isAllowed || fail(functionTooLate, call.get()));
    }
    if (id == Remainder) {
        const std::vector<Node*> arguments = argumentsOf(*call);
        const bool ofCurrency = !arguments.empty() && (*arguments.front())->type == FLType::currency;
        return checkArguments(call, ofCurrency ? "CC>T" : "NN>T");
    }
    if (id == VDB) {
        // The factor may be left out even if the flag after it is given.
        const std::vector<Node*> arguments = argumentsOf(*call);
        const bool lacksFactor = arguments.size() == 6 && (*arguments[5])->type == FLType::boolean;
        return checkArguments(call, lacksFactor ? "CCNNNB>n" : "CCNNN|NB>n");
    }
    if (info.constant) {
        return checkCount(*call, argumentsOf(*call), 0, 0) && replaceByConstant(call, *info.constant * 100.0);
    }
    if (isFrom(id, Choose, Switch)) return checkChoice(call, id);
    if (id == MakeArray) {
        // Changes the call to an array literal, which means the same.
        call->kind = FLNodeKind::arrayLiteral;
        call->left = std::move(call->right);
        return checkArrayLiteral(*call);
    }
    if (isFrom(id, HasLowerBound, IncludesUpperBound)) return checkBoundTest(call, id);
    if (isFrom(id, Sum, DistinctCount)) return checkArrayFunction(call, id);
    if (isFrom(id, Correlation, NthMostFrequent)) return checkSummary(call, id);
    if (isFrom(id, PercentOfSum, PercentOfDistinctCount)) return checkPercentageSummary(call, id);
    if (isFrom(id, CDate, IsDateTime) || isFrom(id, Hour, Second)) return checkDateFunction(call, id);
    if (isFrom(id, ToNumber, ToText)) return checkConversion(call, id);
    if (id == InStr) return checkInStr(call);
    if (id == UBound) {
        const std::vector<Node*> arguments = argumentsOf(*call);
        if (!checkCount(*call, arguments, 1, 1)) return false;
        call->type = FLType::number;
        return FLType::isArray((*arguments[0])->type) || fail(arrayRequired, arguments[0]->get());
    }
    if (id == IsBusinessDay) {
        const std::vector<Node*> arguments = argumentsOf(*call);
        if (!checkCount(*call, arguments, 1, 1)) return false;
        call->type = FLType::boolean;
        return requireType(*arguments[0], FLType::date);
    }
    if (!info.shape.empty()) {
        if (id == Rnd) facts_.usesRecordData = true;
        if (info.dependence == FunctionInfo::Dependence::clock) facts_.usesCurrentDateTime = true;
        if (id == ToWords) facts_.usesToWords = true;
        return checkArguments(call, info.shape);
    }
    if (isFrom(id, DefaultAttribute, GridRowColumnValue)) return checkFormattingFunction(call, id);
    if (id == GroupName) return checkGroupName(call);
    if (const auto type = findSpecialVariable(functionName(id))) return makeSpecialVariable(call, *type);
    if (isFrom(id, IsAlertEnabled, AlertMessage)) return checkAlertFunction(call, id);
    if (id == libraryFunctionCall) return checkUserFunction(call);
    if (id == customFunctionCall) return checkCustomFunction(call);
    return fail(badTree, call.get());
}

bool FLFormulaCompiler::checkChoice(Node& call, LONG id) {
    constexpr std::size_t most = 1000;
    const std::vector<Node*> arguments = argumentsOf(*call);
    if (!checkCount(*call, arguments, id == IIf ? 3 : 2, id == IIf ? 3 : most)) return false;
    std::vector<Node*> values;
    if (id == Switch) {
        if (arguments.size() % 2 != 0) return fail(notEnoughArguments, call.get());
        for (std::size_t i = 0; i < arguments.size(); i += 2) {
            if (!requireBoolean(**arguments[i])) return false;
            values.push_back(arguments[i + 1]);
        }
    } else {
        const bool isFit = id == IIf ? requireBoolean(**arguments[0]) : requireNumber(**arguments[0]);
        if (!isFit) return false;
        values.assign(arguments.begin() + 1, arguments.end());
    }
    return unify(values, false, call->type);
}

bool FLFormulaCompiler::checkBoundTest(Node& call, LONG id) {
    const std::vector<Node*> arguments = argumentsOf(*call);
    if (!checkCount(*call, arguments, 1, 1)) return false;
    const FLType::Code type = (*arguments[0])->type;
    call->type = FLType::boolean;
    if (FLType::isRangeType(type)) {
        if (id >= IncludesLowerBound && FLType::baseOf(type) == FLType::string)
            facts_.usesStringComparison = true;
        return true;
    }
    if (FLType::toRangeType(type) == FLType::none) return fail(numberOrDateRequired, arguments[0]->get());
    // Replaces the call by True, because a single value has both bounds and includes them.
    call = FLParseNode::constant(FLValue::boolean(true), call->start, call->end);
    return true;
}

// Checks functions that summarize an array or, if the argument is a field, the records of a report.
bool FLFormulaCompiler::checkArrayFunction(Node& call, LONG id) {
    const std::vector<Node*> arguments = argumentsOf(*call);
    if (arguments.empty()) return fail(notEnoughArguments, call.get());
    const FLType::Code type = (*arguments[0])->type;
    const bool isCollection = FLType::isArray(type) || FLType::isRangeType(type);
    if (!isCollection) return checkSummary(call, id);
    if (arguments.size() > 1) return fail(tooManyArguments, arguments[1]->get());
    if (isFrom(id, Sum, PopulationVariance)) {
        if (type != FLType::numberArray && type != FLType::currencyArray) {
            return fail(numericFieldRequired, arguments[0]->get());
        }
        call->type = id <= PopulationStdDev ? FLType::elementOf(type) : FLType::number;
        return true;
    }
    if (id == Maximum || id == Minimum) {
        call->type = FLType::baseOf(type);
        if (call->type == FLType::string) facts_.usesStringComparison = true;
        return true;
    }
    if (!FLType::isArray(type) && type != FLType::dateRange && type != FLType::timeRange) {
        return fail(fieldRequired, arguments[0]->get());
    }
    if (id == DistinctCount && FLType::baseOf(type) == FLType::string) facts_.usesStringComparison = true;
    call->type = FLType::number;
    return true;
}

bool FLFormulaCompiler::checkDateFunction(Node& call, LONG id) {
    const std::vector<Node*> arguments = argumentsOf(*call);
    if (arguments.empty()) return fail(notEnoughArguments, call.get());
    const FLType::Code first = (*arguments[0])->type;
    const std::size_t count = arguments.size();
    if (id >= IsDate && !checkCount(*call, arguments, 1, 1)) return false;
    if (isFrom(id, Hour, Second)) {
        call->type = FLType::number;
        if (first != FLType::time && first != FLType::dateTime) {
            const bool isArray = isOneOf(first, {FLType::timeArray, FLType::dateTimeArray});
            return fail(isArray ? subscriptRequired : timeRequired, arguments[0]->get());
        }
        return true;
    }
    if (isFrom(id, IsDate, IsDateTime)) {
        call->type = FLType::boolean;
        if (first != FLType::number && first != FLType::string) {
            const bool isArray = isOneOf(first, {FLType::numberArray, FLType::stringArray});
            return fail(isArray ? subscriptRequired : stringRequired, arguments[0]->get());
        }
        return true;
    }
    call->type = id == CDate ? FLType::date : id == CTime ? FLType::time : FLType::dateTime;
    if (first == FLType::number) {
        const std::size_t most = id == CDateTime ? 6 : 3;
        if (!checkCount(*call, arguments, 1, most)) return false;
        if (count != 1 && count != 3 && count != most) return fail(notEnoughArguments, call.get());
        return std::ranges::all_of(arguments, [this](Node* argument) { return requireNumber(**argument); });
    }
    if (first == FLType::string) return checkCount(*call, arguments, 1, 1);
    if (first == call->type) return checkCount(*call, arguments, 1, 1);
    if (id == CDateTime) {
        if (first != FLType::date) return fail(dateRequired, arguments[0]->get());
        return checkCount(*call, arguments, 1, 2) && (count == 1 || requireType(*arguments[1], FLType::time));
    }
    return first == FLType::dateTime ? checkCount(*call, arguments, 1, 1)
                                     : fail(dateTimeRequired, arguments[0]->get());
}

bool FLFormulaCompiler::checkConversion(Node& call, LONG id) {
    if (id == ToText) return checkToText(call);
    const std::vector<Node*> arguments = argumentsOf(*call);
    if (!checkCount(*call, arguments, 1, 1)) return false;
    const FLType::Code type = (*arguments[0])->type;
    call->type = id == CCur ? FLType::currency : FLType::number;
    const auto isFit = [id](FLType::Code one) {
        return isOneOf(one, {FLType::number, FLType::currency, FLType::string}) ||
               (id != CCur && one == FLType::boolean);
    };
    if (isFit(type)) return true;
    return fail(isFit(FLType::elementOf(type)) ? subscriptRequired : stringRequired, arguments[0]->get());
}

bool FLFormulaCompiler::checkToText(Node& call) {
    const std::vector<Node*> arguments = argumentsOf(*call);
    if (arguments.empty()) return fail(notEnoughArguments, call.get());
    const FLType::Code first = (*arguments[0])->type;
    call->type = FLType::string;
    std::size_t most = 1;
    std::size_t firstText = 1;
    switch (first) {
        case FLType::string:
        case FLType::boolean:
            break;
        case FLType::date:
            most = 2;
            break;
        case FLType::time:
        case FLType::dateTime:
            most = 4;
            break;
        case FLType::number:
        case FLType::currency: {
            most = 4;
            if (arguments.size() == 1) return true;
            Node& second = *arguments[1];
            if (second->type == FLType::number) {
                second->toIntegerConstant();
                firstText = 2;
            } else if (second->type == FLType::string) {
                // The arguments are the number, a format, the number of decimals, and two separators.
                most = 5;
                firstText = 3;
                if (arguments.size() > 2 && !requireNumber(**arguments[2])) return false;
            } else {
                return fail(second->type == FLType::numberArray ? subscriptRequired : stringRequired,
                            second.get());
            }
            break;
        }
        default: {
            const bool isArray = isOneOf(first, {FLType::numberArray, FLType::currencyArray});
            return fail(isArray ? subscriptRequired : scalarRequired, arguments[0]->get());
        }
    }
    if (!checkCount(*call, arguments, 1, most)) return false;
    for (std::size_t i = firstText; i < arguments.size(); ++i) {
        if ((*arguments[i])->type != FLType::string) return fail(stringRequired, arguments[i]->get());
    }
    return true;
}

bool FLFormulaCompiler::checkInStr(Node& call) {
    const std::vector<Node*> arguments = argumentsOf(*call);
    const bool hasStart = !arguments.empty() && (*arguments[0])->type == FLType::number;
    return checkArguments(call, hasStart ? "NSS|N>n" : "SS|N>n");
}

bool FLFormulaCompiler::checkFormattingFunction(Node& call, LONG id) {
    const std::vector<Node*> arguments = argumentsOf(*call);
    if (id == DefaultAttribute) {
        if (!checkCount(*call, arguments, 0, 0)) return false;
        const bool isFormatting = formula_ && (formula_->formulaKind() == FormulaKind::condition ||
                                               formula_->formulaKind() == FormulaKind::alertMessage);
        if (!isFormatting) return fail(formattingOnly, call.get());
        facts_.usesDefaultAttribute = true;
        switch (formula_->valueType()) {
            case ValueType::number:
                call->type = FLType::number;
                return true;
            case ValueType::boolean:
                call->type = FLType::boolean;
                return true;
            case ValueType::string:
                call->type = FLType::string;
                return true;
            default:
                return fail(attributeType, call.get());
        }
    }
    RDFieldDefinition* formatted = formula_ ? formula_->formattedField() : nullptr;
    if (!formatted) return fail(fieldFormattingOnly, call.get());
    if (id == CurrentFieldValue) {
        if (!checkCount(*call, arguments, 0, 0)) return false;
        facts_.usesCurrentFieldValue = true;
        if (formatted->namesGridGroup()) formatted = formatted->getGroupField();
        return formatted ? typeFromField(*formatted, *call) : fail(noGridGroup, call.get());
    }
    // The only remaining function is GridRowColumnValue.
    if (!checkCount(*call, arguments, 1, 1)) return false;
    const FLParseNode& name = **arguments[0];
    if (name.kind != FLNodeKind::string) return fail(stringRequired, &name);
    if (!allowPrintTime()) return fail(functionTooLate, call.get());
    ValueType type = ValueType::string;
    if (!environment_.getGridValueType(formula_->formattedObject(), name.text, type))
        return fail(noGridGroup, &name);
    return typeFromValueType(type, maxStringLength, *call);
}

bool FLFormulaCompiler::checkAlertFunction(Node& call, LONG id) {
    const std::vector<Node*> arguments = argumentsOf(*call);
    if (!checkCount(*call, arguments, 1, 1)) return false;
    const FLParseNode& name = **arguments[0];
    if (name.kind != FLNodeKind::string) return fail(stringRequired, &name);
    ReportAlert* alert = environment_.findAlertByName(name.text);
    if (!alert) return fail(alertUnknown, &name);
    const bool isSelection = formula_ && (formula_->formulaKind() == FormulaKind::recordSelection ||
                                          formula_->formulaKind() == FormulaKind::additionalSelection);
    if (!isSelection && !allowPrintTime()) return fail(functionTooLate, call.get());
    const auto kind =
        static_cast<FLNodeKind>(static_cast<LONG>(FLNodeKind::isAlertEnabled) + (id - IsAlertEnabled));
    const LONG start = call->start;
    const LONG end = call->end;
    call = FLParseNode::operation(kind, nullptr, FLParseNode::alertReference(alert, name.start, name.end),
                                  start, end);
    call->type = id == AlertMessage ? FLType::string : FLType::boolean;
    return true;
}

}  // namespace varnock
