#include "formula/compiler/string_lengths.h"

#include <algorithm>
#include <cmath>

#include "formula/builtin_functions/function_names.h"
#include "formula/builtin_functions/function_table.h"
#include "formula/builtin_functions/value_pictures.h"
#include "formula/compiler/compiler_errors.h"
#include "formula/custom_functions/function_signature.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/formula_error.h"
#include "formula/folding/tree_folder.h"
#include "formula/function_libraries/library_call.h"
#include "formula/function_libraries/library_types.h"
#include "formula/function_libraries/manager_module.h"
#include "formula/lexer/word_table.h"

namespace varnock {

namespace {

constexpr DWORD emptyText = 2;
constexpr DWORD longest = longestStringLength;

DWORD bounded(double size) {
    return size < longest ? static_cast<DWORD>(std::max(size, double(emptyText))) : longest;
}

bool isTextual(const FLParseNode& node) {
    return node.type == FLType::string || node.type == FLType::stringArray;
}

// The whole number of a literal; false for anything else.
bool literalNumber(const FLParseNode* node, double& value) {
    if (!node || (node->kind != FLNodeKind::number && node->kind != FLNodeKind::integer)) return false;
    value = std::max(0.0, std::floor(node->value.engineNumber() / 100.0));
    return true;
}

const FLParseNode* at(const std::vector<FLParseNode*>& list, std::size_t index) {
    return index < list.size() ? list[index] : nullptr;
}

DWORD literalLength(const FLParseNode* node, DWORD otherwise) {
    return node && node->kind == FLNodeKind::string ? static_cast<DWORD>(node->text.length()) : otherwise;
}

DWORD charactersOfNumber(const FLParseNode& value, const std::vector<FLParseNode*>& options) {
    const FLParseNode* second = at(options, 0);
    const bool hasFormat = second && second->kind == FLNodeKind::string;
    const std::size_t next = hasFormat ? 1 : 0;
    DWORD separators = 5;
    DWORD wholeDigits = 18;
    DWORD decimals = 10;
    double given = 0;
    if (hasFormat) {
        const TextView format = second->text;
        separators = static_cast<DWORD>(std::ranges::count(format, u','));
        const std::size_t point = format.find(u'.');
        if (point == TextView::npos) {
            wholeDigits = static_cast<DWORD>(format.empty() ? 0 : format.size() - 1);
            decimals = 0;
        } else {
            wholeDigits = static_cast<DWORD>(std::min<std::size_t>(point, 18));
            decimals = static_cast<DWORD>(format.size() - point - 1);
        }
    } else if (literalNumber(at(options, 0), given)) {
        decimals = static_cast<DWORD>(std::min(given, 1000.0));
    }
    const DWORD separatorLength = literalLength(at(options, next + 1), 5);
    const DWORD pointLength = literalLength(at(options, next + 2), 15);
    const DWORD rest = value.type == FLType::currency ? 12 : 7;
    return separators * separatorLength + decimals + wholeDigits + pointLength + rest;
}

}  // namespace

FLStringLengthAnalyser::FLStringLengthAnalyser(FLFormulaInterface& environment,
                                               const RDFormulaFieldDefinitionBase& formula,
                                               const std::vector<FLFormulaVariable*>& variables)
    : environment_(environment), formula_(formula) {
    for (const FLFormulaVariable* variable : variables) {
        if (FLType::baseOf(variable->type()) != FLType::string) continue;
        sizes_[variable] = variable->scope() == FLScope::local ? emptyText : longest;
    }
}

ErrorNumber FLStringLengthAnalyser::run(const FLParseNode* tree, DWORD& size) {
    size = std::max(sizeOf(tree), earlyExit_);
    return error_;
}

DWORD FLStringLengthAnalyser::fail(const FLParseNode& node) {
    if (!error_) error_ = setFormulaError(compilerErrors::badTree, &formula_, node.start, node.end);
    return longest;
}

DWORD* FLStringLengthAnalyser::variableSize(const FLParseNode& node) {
    const FLFormulaVariable* variable = environment_.variableManager().find(node.text, node.scope, &formula_);
    const auto found = sizes_.find(variable);
    return found == sizes_.end() ? nullptr : &found->second;
}

void FLStringLengthAnalyser::assign(const FLParseNode& variable, DWORD size, bool isLiteral, bool isElement) {
    DWORD* current = variableSize(variable);
    if (!current) return;
    if (loops_ > 0 && !isLiteral) {
        *current = longest;
    } else if (branches_ > 0 || loops_ > 0 || isElement) {
        *current = std::max(*current, size);
    } else {
        *current = size;
    }
}

DWORD FLStringLengthAnalyser::sizeOf(const FLParseNode* node) {
    if (!node) return emptyText;
    switch (node->kind) {
        case FLNodeKind::sequence: {
            DWORD size = emptyText;
            for (const FLParseNode* statement : sequenceElements(const_cast<FLParseNode*>(node))) {
                size = sizeOf(statement);
            }
            return size;
        }
        case FLNodeKind::list: {
            DWORD size = emptyText;
            for (const FLParseNode* element : listElements(const_cast<FLParseNode*>(node))) {
                size = std::max(size, sizeOf(element));
            }
            return size;
        }
        case FLNodeKind::ifThen:
            sizeOf(node->left.get());
            return sizeOf(node->right.get());
        case FLNodeKind::thenElse: {
            ++branches_;
            const DWORD then = sizeOf(node->left.get());
            const DWORD otherwise = sizeOf(node->right.get());
            --branches_;
            return std::max(then, otherwise);
        }
        case FLNodeKind::forLoop:
        case FLNodeKind::preTestedLoop:
        case FLNodeKind::whileWend:
        case FLNodeKind::postTestedLoop:
            ++loops_;
            sizeOf(node->left.get());
            sizeOf(node->right.get());
            --loops_;
            return emptyText;
        case FLNodeKind::exitFunction:
            for (const auto& [variable, size] : sizes_) {
                if (foldedName(variable->name()) == foldedName(formula_.storedName())) {
                    earlyExit_ = std::max(earlyExit_, size);
                }
            }
            return emptyText;
        case FLNodeKind::customFunction: {
            std::size_t index = 0;
            for (const FLParseNode* parameter : listElements(node->left.get())) {
                const bool isOptional = parameter->kind == FLNodeKind::optionalParameter;
                const FLParseNode& declaration = isOptional ? *parameter->left : *parameter;
                const DWORD standard = isOptional ? sizeOf(parameter->right.get()) : emptyText;
                if (DWORD* size = variableSize(declaration)) {
                    *size = index < arguments_.size() ? arguments_[index] : standard;
                }
                ++index;
            }
            return sizeOf(node->right.get());
        }
        default:
            break;
    }
    if (isTextual(*node)) return sizeOfTextual(*node);
    if (!node->isValueNode()) {
        sizeOf(node->left.get());
        sizeOf(node->right.get());
    }
    return emptyText;
}

DWORD FLStringLengthAnalyser::sizeOfTextual(const FLParseNode& node) {
    const FLParseNode* left = node.left.get();
    const FLParseNode* right = node.right.get();
    switch (node.kind) {
        case FLNodeKind::string:
        case FLNodeKind::field:
            return static_cast<DWORD>(node.size);
        case FLNodeKind::previous:
        case FLNodeKind::next:
            return static_cast<DWORD>(right->size);
        case FLNodeKind::variable: {
            const DWORD* size = variableSize(node);
            return size ? *size : fail(node);
        }
        case FLNodeKind::declarationValue:
        case FLNodeKind::scalarToArray:
            return sizeOf(left);
        case FLNodeKind::assignment: {
            const DWORD size = sizeOf(right);
            while (left->kind == FLNodeKind::sequence) left = left->right.get();
            assign(*left, size, right->kind == FLNodeKind::string, false);
            return size;
        }
        case FLNodeKind::elementAssignment: {
            const DWORD size = sizeOf(right);
            assign(*left->left, size, right->kind == FLNodeKind::string, true);
            return size;
        }
        case FLNodeKind::add:
            if (node.type == FLType::stringArray) return std::max(sizeOf(left), sizeOf(right));
            return bounded(double(sizeOf(left)) + sizeOf(right) - emptyText);
        case FLNodeKind::concatenate: {
            const auto side = [this](const FLParseNode& value) {
                return value.type == FLType::string ? sizeOf(&value) : sizeOfText(value, {});
            };
            return bounded(double(side(*left)) + side(*right) - emptyText);
        }
        case FLNodeKind::redim:
            if (DWORD* size = variableSize(*left); size && loops_ == 0 && branches_ == 0) *size = emptyText;
            return emptyText;
        case FLNodeKind::redimPreserve:
            return sizeOf(left);
        case FLNodeKind::subscript:
        case FLNodeKind::variableSubscript:
            return sizeOfSubscript(node, sizeOf(left));
        case FLNodeKind::arrayLiteral:
            return left ? sizeOf(left) : longest;
        case FLNodeKind::alertMessage:
            return longest;
        case FLNodeKind::call:
            return sizeOfCall(node);
        default:
            return fail(node);
    }
}

DWORD FLStringLengthAnalyser::sizeOfSubscript(const FLParseNode& node, DWORD whole) {
    if (node.left->type == FLType::stringArray) return whole;
    const FLParseNode& index = *node.right;
    if (index.type == FLType::number) return 4;
    if (index.kind == FLNodeKind::integerRange) {
        const std::int64_t lower = index.value.asRange().lower.integerValue();
        const std::int64_t upper = index.value.asRange().upper.integerValue();
        const std::int64_t length = whole / 2 - 1;
        if (lower >= 1 && upper >= 1 && lower <= length && upper <= length) {
            return static_cast<DWORD>((std::abs(upper - lower) + 1) * 2 + emptyText);
        }
    }
    return whole;
}

DWORD FLStringLengthAnalyser::sizeOfText(const FLParseNode& value, const std::vector<FLParseNode*>& options) {
    const FLParseNode* format = at(options, 0);
    const bool hasFormat = format && format->kind == FLNodeKind::string;
    DWORD characters = 0;
    switch (value.type) {
        case FLType::string:
            return sizeOf(&value);
        case FLType::boolean:
            return 30;
        case FLType::number:
        case FLType::currency:
            characters = charactersOfNumber(value, options);
            break;
        case FLType::date:
            characters = hasFormat ? maxPictureLength(format->text, 0, true, false) : 60;
            break;
        case FLType::time:
        case FLType::dateTime: {
            const bool hasDate = value.type == FLType::dateTime;
            const DWORD half = std::max(literalLength(at(options, 1), 10), literalLength(at(options, 2), 10));
            characters =
                hasFormat ? maxPictureLength(format->text, half, hasDate, true) : half + (hasDate ? 80 : 20);
            break;
        }
        default:
            return longest;
    }
    return characters == 0 ? longest : bounded((double(characters) + 1) * 2);
}

DWORD FLStringLengthAnalyser::sizeOfCall(const FLParseNode& call) {
    using namespace functionIds;
    const std::vector<FLParseNode*> arguments = listElements(call.right.get());
    const LONG id = call.left->functionId;
    if (id == customFunctionCall) return sizeOfCustomCall(call, arguments);
    const LONG textSize = functionInfo(id).textSize;
    if (textSize > 0) return static_cast<DWORD>(textSize);
    if (textSize == FunctionInfo::anySize) return longest;
    if (textSize == FunctionInfo::asFirst) return sizeOf(at(arguments, 0));
    const auto largestFrom = [&](std::size_t first, std::size_t step) {
        DWORD size = emptyText;
        for (std::size_t i = first; i < arguments.size(); i += step)
            size = std::max(size, sizeOf(arguments[i]));
        return size;
    };
    double number = 0;
    double length = 0;
    switch (id) {
        case Choose:
        case IIf:
            return largestFrom(1, 1);
        case Switch:
            return largestFrom(1, 2);
        case CurrentFieldValue:
            return formula_.formattedField() ? formula_.formattedField()->valueLength() : longest;
        case Left:
        case Right:
            return literalNumber(at(arguments, 1), number) ? bounded((number + 1) * 2) : longest;
        case Replace: {
            const double text = sizeOf(arguments[0]) - emptyText;
            const double with = sizeOf(arguments[2]) - emptyText;
            // A text that isn't known yet may be as short as one character.
            const bool isLiteral = arguments[1]->kind == FLNodeKind::string;
            const double find = isLiteral ? arguments[1]->text.length() * 2.0 : 2.0;
            if (find == 0 || find >= with) return bounded(text + emptyText);
            const double times = std::floor(text / find);
            return bounded(times * with + (text - times * find) + emptyText);
        }
        case ToText:
            return sizeOfText(*arguments[0], {arguments.begin() + 1, arguments.end()});
        case ReplicateString:
            return literalNumber(at(arguments, 1), number)
                       ? bounded((double(sizeOf(arguments[0])) - emptyText) * number + emptyText)
                       : longest;
        case Mid: {
            const double text = sizeOf(arguments[0]);
            if (!literalNumber(at(arguments, 1), number)) return longest;
            if (number * 2 > text) return emptyText;
            const double rest = text - 2 * std::max(0.0, number - 1);
            if (arguments.size() < 3) return bounded(rest);
            return literalNumber(arguments[2], length) ? bounded(std::min((length + 1) * 2, rest)) : longest;
        }
        case Space:
            return literalNumber(at(arguments, 0), number) ? bounded(number * 2 + emptyText) : longest;
        case libraryFunctionCall: {
            UserFunctionInfo info;
            const bool isText = getUserFunctionInfo(static_cast<WORD>(call.left->libraryFunction), info) &&
                                isStringReturnType(info.returnType);
            if (!isText) return fail(call);
            std::vector<FLValue> values;
            for (const FLParseNode* argument : arguments) {
                if (argument->isConstantExpression()) values.push_back(valueFromConstant(*argument));
            }
            return longestUserFunctionText(static_cast<WORD>(call.left->libraryFunction), values) * 2;
        }
        default:
            return fail(call);
    }
}

DWORD FLStringLengthAnalyser::sizeOfCustomCall(const FLParseNode& call,
                                               const std::vector<FLParseNode*>& arguments) {
    auto& function = static_cast<RDFormulaFieldDefinitionBase&>(*call.left->field.get());
    const FLFunctionSignature* signature = function.getCompiledSignature();
    constexpr int mostCalls = 2000;
    if (!signature || !signature->definition || ++*calls_ > mostCalls) return longest;
    std::vector<DWORD> sizes;
    for (const FLParseNode* argument : arguments) sizes.push_back(sizeOf(argument));
    FLStringLengthAnalyser analyser(environment_, function, function.variables());
    analyser.setArguments(std::move(sizes));
    analyser.calls_ = calls_;
    DWORD size = longest;
    if (ErrorNumber error = analyser.run(signature->definition.get(), size)) {
        error_ = error;
        return longest;
    }
    return size;
}

}  // namespace varnock
