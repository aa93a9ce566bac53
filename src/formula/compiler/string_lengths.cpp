/*
 * Walks the parse tree of a formula in the order of evaluation, without running it, and works out
 * an upper bound for the size of the text it returns. run starts the walk at sizeOf, which handles
 * control flow and passes nodes with a text result to sizeOfTextual and, for function calls, to
 * sizeOfCall. On the way, assignments update a table with the current bound of each text variable,
 * so operands have to be visited even if their own size doesn't matter. A call of a custom
 * function is measured by a second analyser, which starts with the sizes of the arguments. Where
 * no bound can be derived, the result is the longest size.
 */
#include "formula/compiler/string_lengths.h"

#include <algorithm>
#include <cmath>

#include "fields/formats/number_format.h"
#include "formula/builtin_functions/function_names.h"
#include "formula/builtin_functions/function_table.h"
#include "formula/builtin_functions/value_pictures.h"
#include "formula/compiler/compiler_errors.h"
#include "formula/custom_functions/function_signature.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/formula_error.h"
#include "formula/evaluator/arithmetic.h"
#include "formula/folding/tree_folder.h"
#include "formula/function_libraries/library_call.h"
#include "formula/function_libraries/library_types.h"
#include "formula/function_libraries/manager_module.h"
#include "formula/lexer/word_table.h"
#include "platform/threads/stack_room.h"

namespace varnock {

namespace {

constexpr DWORD emptyText = 2;
constexpr DWORD longest = maxStringLength;

// Takes a double so that callers can add and multiply large sizes without wrapping around. The
// comparison comes before the cast, because converting a double that is too large for a DWORD is
// undefined. Negative sizes, such as those from Mid, become the size of an empty text.
DWORD bounded(double size) {
    return size < longest ? static_cast<DWORD>(std::max(size, double(emptyText))) : longest;
}

bool isTextual(const FLParseNode& node) {
    return node.type == FLType::string || node.type == FLType::stringArray;
}

// Reads the whole number of a literal. False for any other node.
bool literalNumber(const FLParseNode* node, double& value) {
    // Leaves `value` untouched on failure; charactersOfNumber relies on this to keep its default.
    if (!node || (node->kind != FLNodeKind::number && node->kind != FLNodeKind::integer)) return false;
    // The engine's number is 100 times the literal's value. Fractions are cut off and negative
    // numbers become 0, so 2.7 gives 2 and -3 gives 0.
    value = std::max(0.0, std::floor(wholeIfNear(node->value.engineNumber() / 100.0)));
    return true;
}

// A value to convert to text. `arguments` are those of ToText, beginning with the value; `sizes` are the
// maximum sizes of their texts.
struct TextRequest {
    std::span<FLParseNode* const> arguments;
    std::span<const DWORD> sizes;

    const FLParseNode& value() const { return *arguments[0]; }
    const FLParseNode* at(std::size_t index) const {
        return index < arguments.size() ? arguments[index] : nullptr;
    }
    // The second argument is a picture only if it is a string. For numbers it may instead be the
    // count of decimals.
    bool hasPicture() const { return at(1) && at(1)->type == FLType::string; }
    // Whether the picture is a literal. Any other picture could produce a text of any length.
    bool hasKnownPicture() const { return at(1) && at(1)->kind == FLNodeKind::string; }
    // Converts a size in bytes to characters without the closing zero: 12 bytes are 5 characters.
    // `otherwise` stands in for an argument that was left out.
    DWORD lengthOf(std::size_t index, DWORD otherwise) const {
        return index < sizes.size() ? sizes[index] / 2 - 1 : otherwise;
    }
};

DWORD charactersOfNumber(const TextRequest& request) {
    constexpr DWORD wholeDigits = 18;
    constexpr DWORD groups = (wholeDigits - 1) / 3;
    // A picture moves the decimals, the separator and the decimal point back by one argument.
    const std::size_t decimalsAt = request.hasPicture() ? 2 : 1;
    const DWORD separator = request.lengthOf(decimalsAt + 1, 5);
    const DWORD point = request.lengthOf(decimalsAt + 2, 15);
    // Room for signs and symbols.
    const DWORD rest = request.value().type == FLType::currency ? 12 : 7;
    // Applies the literal picture to 18 nines, with blanks in place of the separator and the
    // point, as only their lengths matter here. A picture that can't be applied gives 0, which
    // sizeOfText turns into the longest size. Reading the picture's text relies on
    // charactersOfText having turned away pictures that aren't literals.
    if (request.hasPicture()) {
        CString widest(std::u16string(wholeDigits, u'9'));
        const std::u16string any(std::max(separator, point), u' ');
        const bool isSound = applyNumberPicture(request.at(1)->text, TextView(any).substr(0, separator),
                                                TextView(any).substr(0, point), widest);
        return isSound ? static_cast<DWORD>(widest.length()) + rest : 0;
    }
    // The maximum stays in place if the decimals are missing or aren't a literal.
    double decimals = RDNumericFieldFormatInstance::maxDecimalPlaces;
    literalNumber(request.at(decimalsAt), decimals);
    // Two literal decimals with a separator and a point of one character each give 5 * 1 + 2 + 18
    // + 1 + 7 = 33 characters for a plain number. The limit of 1000 keeps the cast within range.
    return groups * separator + static_cast<DWORD>(std::min(decimals, 1000.0)) + wholeDigits + point + rest;
}

// Returns the maximum length of the text, or 0 if it may have any length.
DWORD charactersOfText(const TextRequest& request) {
    if (request.hasPicture() && !request.hasKnownPicture()) return 0;
    constexpr DWORD maxHalfOfDayLength = 16;  // for texts such as "AM" in any language
    // Either half of the day may appear in the text, so the longer one counts.
    const DWORD half =
        std::max(request.lengthOf(2, maxHalfOfDayLength), request.lengthOf(3, maxHalfOfDayLength));
    // With a picture, the length follows from the picture and from the parts the value has;
    // otherwise it is the fixed `standard`.
    const auto moment = [&](bool hasDate, bool hasTime, DWORD standard) {
        return request.hasPicture() ? maxPictureLength(request.at(1)->text, half, hasDate, hasTime)
                                    : standard;
    };
    switch (request.value().type) {
        case FLType::boolean:
            return 14;
        case FLType::number:
        case FLType::currency:
            return charactersOfNumber(request);
        case FLType::date:
            return moment(true, false, 60);
        case FLType::time:
            return moment(false, true, half + 20);
        case FLType::dateTime:
            return moment(true, true, half + 80);
        default:
            return 0;
    }
}

// Needs at least one argument and its size. A string keeps its size; for other types, one
// character is added for the closing zero, so a boolean takes (14 + 1) * 2 = 30 bytes.
DWORD sizeOfText(const TextRequest& request) {
    if (request.value().type == FLType::string) return request.sizes[0];
    const DWORD characters = charactersOfText(request);
    return characters == 0 ? longest : bounded((double(characters) + 1) * 2);
}

DWORD sizeOfSubscript(const FLParseNode& node, DWORD whole) {
    // The size of an array is that of its longest element, so it also holds for a single one.
    if (node.left->type == FLType::stringArray) return whole;
    const FLParseNode& index = *node.right;
    // One character and the closing zero.
    if (index.type == FLType::number) return 4;
    if (index.kind == FLNodeKind::integerRange) {
        const std::int64_t lower = index.value.asRange().lower.integerValue();
        const std::int64_t upper = index.value.asRange().upper.integerValue();
        const std::int64_t length = whole / 2 - 1;
        // The range must lie within the longest possible text, otherwise the size of the whole
        // text is kept. With a text of 22 bytes, or 10 characters, the range 2 to 4 gives (2 + 1)
        // * 2 + 2 = 8 bytes. The bounds may come in either order.
        if (lower >= 1 && upper >= 1 && lower <= length && upper <= length) {
            return static_cast<DWORD>((std::abs(upper - lower) + 1) * 2 + emptyText);
        }
    }
    return whole;
}

}  // namespace

FLStringLengthAnalyser::FLStringLengthAnalyser(FLFormulaInterface& environment,
                                               const RDFormulaFieldDefinitionBase& formula,
                                               const std::vector<FLFormulaVariable*>& variables,
                                               Lengths ofFields)
    : environment_(environment), formula_(formula), ofFields_(ofFields) {
    for (const FLFormulaVariable* variable : variables) {
        // Other types never enter the table, so variableSize returns null for them.
        if (FLType::baseOf(variable->type()) != FLType::string) continue;
        // A variable that isn't local may already hold any text when the formula starts.
        sizes_[variable] = variable->scope() == FLScope::local ? emptyText : longest;
    }
}

// The result is either the value of the whole tree or what an early exit returned, so the larger
// one counts. The walk goes on after an error, so `size` is meaningful only if no error is
// returned.
ErrorNumber FLStringLengthAnalyser::run(const FLParseNode* tree, DWORD& size) {
    size = std::max(sizeOf(tree), earlyExit_);
    return error_;
}

void FLStringLengthAnalyser::forgetSharedVariables() {
    for (auto& [variable, size] : sizes_) {
        if (variable->scope() != FLScope::local) size = longest;
    }
}

// The variable named like the formula holds the result that an early exit returns. Its size at
// this point is kept as a maximum, because later assignments may make it smaller.
void FLStringLengthAnalyser::noteEarlyExit() {
    for (const auto& [variable, size] : sizes_) {
        if (foldedName(variable->name()) == foldedName(formula_.storedName()))
            earlyExit_ = std::max(earlyExit_, size);
    }
}

DWORD FLStringLengthAnalyser::fail(const FLParseNode& node, ErrorNumber error) {
    // Keeps the first error, as later ones may merely follow from it. The longest size lets the
    // walk continue with a valid bound.
    if (!error_) error_ = setFormulaError(error, &formula_, node.start, node.end);
    return longest;
}

DWORD* FLStringLengthAnalyser::variableSize(const FLParseNode& node) {
    const FLFormulaVariable* variable = environment_.variableManager().find(node.text, node.scope, &formula_);
    const auto found = sizes_.find(variable);
    return found == sizes_.end() ? nullptr : &found->second;
}

// Outside loops and branches, the new size replaces the old one, even if it is smaller. In a
// branch, the old text may survive, and so may the other elements of an array, so the larger size
// counts: 12 bytes before and 8 assigned leave 12.
void FLStringLengthAnalyser::assign(const FLParseNode& variable, DWORD size, bool isLiteral, bool isElement) {
    DWORD* current = variableSize(variable);
    if (!current) return;
    // The body of a loop is measured once, but a text such as s + "x" grows with each iteration,
    // so no size measured here would hold. A literal has the same size in each iteration.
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
    // The walk is recursive, so a deeply nested formula must end in an error before the stack runs
    // out.
    if (!hasStackRoom()) return fail(*node, formulaErrors::tooComplex);
    switch (node->kind) {
        case FLNodeKind::field:
            // Assumes that shared variables may have any text from here on, because reading the field may run
            // its formula, which can change them.
            if (node->field->isFormulaBased()) forgetSharedVariables();
            break;
        case FLNodeKind::sequence: {
            DWORD size = emptyText;
            // The last statement gives the value. The others are measured for their effect on
            // variables.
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
            // The condition has no part in the size, but it may assign variables that the branches
            // read.
            sizeOf(node->left.get());
            return sizeOf(node->right.get());
        case FLNodeKind::thenElse: {
            // While the count is raised, assign can only enlarge sizes. The second branch
            // therefore can't hide a longer text assigned in the first.
            ++branches_;
            const DWORD then = sizeOf(node->left.get());
            const DWORD otherwise = sizeOf(node->right.get());
            --branches_;
            return std::max(then, otherwise);
        }
        case FLNodeKind::logicalAnd:
        case FLNodeKind::logicalOr:
        case FLNodeKind::logicalImp:
            // Treats the right operand as a branch: it is evaluated only if the left one doesn't decide the
            // result.
            sizeOf(node->left.get());
            ++branches_;
            sizeOf(node->right.get());
            --branches_;
            return emptyText;
        case FLNodeKind::forLoop:
        case FLNodeKind::preTestedLoop:
        case FLNodeKind::whileWend:
        case FLNodeKind::postTestedLoop:
            ++loops_;
            sizeOf(node->left.get());
            sizeOf(node->right.get());
            --loops_;
            // In a loop, one iteration may assign the result after an "Exit Function", and the next one
            // return it there. Measures the result again after the outermost loop for this reason.
            if (loops_ == 0 && earlyExit_ > 0) noteEarlyExit();
            return emptyText;
        case FLNodeKind::exitFunction:
            noteEarlyExit();
            return emptyText;
        case FLNodeKind::customFunction: {
            std::size_t index = 0;
            // Parameters get their sizes before the body is measured, because the body reads them.
            // Arguments are matched by position, and parameters that aren't text still take up an
            // index. The default value of an optional parameter counts only if the caller passed
            // no argument for it.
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
    // The result isn't text, but the operands may still assign variables or read fields that do.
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
        case FLNodeKind::field:
            // The usual length can only lower the size of the node, never raise it.
            if (ofFields_ == Lengths::usual && node.field)
                return std::min(static_cast<DWORD>(node.size), node.field->usualLength());
            [[fallthrough]];
        case FLNodeKind::string:
            return static_cast<DWORD>(node.size);
        case FLNodeKind::previous:
        case FLNodeKind::next:
            return sizeOf(right);
        case FLNodeKind::variable: {
            const DWORD* size = variableSize(node);
            return size ? *size : fail(node, compilerErrors::badTree);
        }
        case FLNodeKind::declarationValue:
        case FLNodeKind::scalarToArray:
            return sizeOf(left);
        // The right side is measured before the variable changes, so that s := s + "x" uses the
        // old size of s. A chained assignment on the right isn't a string node, so within a loop
        // it sets the outer variable to the longest size.
        case FLNodeKind::assignment: {
            const DWORD size = sizeOf(right);
            while (left->kind == FLNodeKind::sequence) left = left->right.get();
            assign(*left, size, right->kind == FLNodeKind::string, false);
            return size;
        }
        case FLNodeKind::elementAssignment: {
            // The index is measured only because it may assign variables.
            sizeOf(left->right.get());
            const DWORD size = sizeOf(right);
            assign(*left->left, size, right->kind == FLNodeKind::string, true);
            return size;
        }
        case FLNodeKind::add: {
            const DWORD before = sizeOf(left);
            const DWORD behind = sizeOf(right);
            // Adding arrays joins their elements, so the longest element of either side counts.
            // Adding texts keeps just one of the two closing zeros: 6 and 4 bytes give 8.
            if (node.type == FLType::stringArray) return std::max(before, behind);
            return bounded(double(before) + behind - emptyText);
        }
        case FLNodeKind::concatenate: {
            // Each side is converted as by ToText with the value alone, so the default lengths
            // apply. A text of 8 bytes and a boolean of 30 give 36.
            const auto side = [this](FLParseNode* value) {
                const DWORD size = sizeOf(value);
                return sizeOfText({{&value, 1}, {&size, 1}});
            };
            // A statement of its own, because C++ doesn't fix the order in which the operands of +
            // are evaluated, and the left side may assign a variable that the right side reads.
            const DWORD before = side(node.left.get());
            return bounded(double(before) + side(node.right.get()) - emptyText);
        }
        case FLNodeKind::redim:
            sizeOf(right);
            // The elements become empty only if the statement is certain to run once. In a loop or
            // a branch, the old size stays as the bound.
            if (DWORD* size = variableSize(*left); size && loops_ == 0 && branches_ == 0) *size = emptyText;
            return emptyText;
        case FLNodeKind::redimPreserve:
            sizeOf(right);
            return sizeOf(left);
        case FLNodeKind::subscript:
        case FLNodeKind::variableSubscript: {
            const DWORD whole = sizeOf(left);
            sizeOf(right);
            return sizeOfSubscript(node, whole);
        }
        case FLNodeKind::arrayLiteral:
            return left ? sizeOf(left) : longest;
        case FLNodeKind::alertMessage:
            return longest;
        case FLNodeKind::call:
            return sizeOfCall(node);
        default:
            return fail(node, compilerErrors::badTree);
    }
}

DWORD FLStringLengthAnalyser::sizeOfCall(const FLParseNode& call) {
    using namespace functionIds;
    const std::vector<FLParseNode*> arguments = listElements(call.right.get());
    // Measures each argument once, regardless of what the function does with it, because any argument may
    // assign a variable.
    std::vector<DWORD> sizes;
    for (const FLParseNode* argument : arguments) sizes.push_back(sizeOf(argument));
    const LONG id = call.left->functionId;
    if (id == customFunctionCall) return sizeOfCustomCall(call, std::move(sizes));
    const LONG textSize = functionInfo(id).textSize;
    // A positive value is a fixed size in bytes. The special values tested next can't be positive,
    // so the order of these tests matters little, but all of them must come before the switch,
    // which fails for functions it doesn't know.
    if (textSize > 0) return static_cast<DWORD>(textSize);
    if (textSize == FunctionInfo::anySize) return longest;
    if (textSize == FunctionInfo::asFirst) return sizes[0];
    double number = 0;
    double length = 0;
    switch (id) {
        case Choose:
        case IIf:
        case Switch:
            // Conditions and indexes count as 2 bytes if they aren't text, so they can't distort
            // the maximum.
            return *std::ranges::max_element(sizes);
        case CurrentFieldValue:
            return formula_.formattedField() ? formula_.formattedField()->valueLength() : longest;
        case Left:
        case Right:
            // The count alone sets the bound: 3 characters give (3 + 1) * 2 = 8 bytes.
            return literalNumber(arguments[1], number) ? bounded((number + 1) * 2) : longest;
        case Replace: {
            const double text = sizes[0] - emptyText;
            const double with = sizes[2] - emptyText;
            // Assumes a single character if the text to be replaced isn't a literal.
            const bool isLiteral = arguments[1]->kind == FLNodeKind::string;
            const double find = isLiteral ? arguments[1]->text.length() * 2.0 : 2.0;
            // An empty search text would cause a division by zero below. If the replacement isn't
            // longer than the text it replaces, the result can't grow.
            if (find == 0 || find >= with) return sizes[0];
            // Assumes as many occurrences as fit. For 20 bytes of text, 6 to find and 10 to
            // insert, that is 3 times, with 2 bytes left over: 3 * 10 + 2 + 2 = 34 bytes.
            const double times = std::floor(text / find);
            return bounded(times * with + (text - times * find) + emptyText);
        }
        case ToText:
            return sizeOfText({arguments, sizes});
        case ReplicateString:
            // The closing zero is left out of the multiplication: 6 bytes repeated 3 times give 4
            // * 3 + 2 = 14.
            return literalNumber(arguments[1], number)
                       ? bounded((double(sizes[0]) - emptyText) * number + emptyText)
                       : longest;
        case Mid: {
            if (!literalNumber(arguments[1], number)) return longest;
            // Positions start at 1. From position 4 of a text of 22 bytes, 22 - 2 * 3 = 16 remain;
            // a length of 3 then limits this to 8. A start behind the end makes the rest negative,
            // which `bounded` turns into an empty text.
            const double rest = sizes[0] - 2 * std::max(0.0, number - 1);
            if (arguments.size() < 3) return bounded(rest);
            return literalNumber(arguments[2], length) ? bounded(std::min((length + 1) * 2, rest)) : longest;
        }
        case Space:
            return literalNumber(arguments[0], number) ? bounded(number * 2 + emptyText) : longest;
        case libraryFunctionCall: {
            UserFunctionInfo info;
            // The tree says that this call returns text, so a library function that is unknown or
            // returns another type is an error.
            const bool isText = getUserFunctionInfo(static_cast<WORD>(call.left->libraryFunction), info) &&
                                isStringReturnType(info.returnType);
            if (!isText) return fail(call, compilerErrors::badTree);
            std::vector<FLValue> values;
            for (const FLParseNode* argument : arguments) {
                if (argument->isConstantExpression()) values.push_back(valueFromConstant(*argument));
            }
            return longestUserFunctionText(static_cast<WORD>(call.left->libraryFunction), values) * 2;
        }
        default:
            return fail(call, compilerErrors::badTree);
    }
}

DWORD FLStringLengthAnalyser::sizeOfCustomCall(const FLParseNode& call, std::vector<DWORD> arguments) {
    auto& function = static_cast<RDFormulaFieldDefinitionBase&>(*call.left->field.get());
    const FLFunctionSignature* signature = function.getCompiledSignature();
    constexpr int maxCalls = 2000;
    // Giving up here is no error: the longest size is a valid bound for a function without a
    // definition and for calls beyond the limit.
    if (!signature || !signature->definition || ++*calls_ > maxCalls) return longest;
    // The function needs an analyser of its own, because its variables, loops, branches and early
    // exits are separate from those of the caller.
    FLStringLengthAnalyser analyser(environment_, function, function.variables(), ofFields_);
    analyser.setArguments(std::move(arguments));
    // Shares the counter of the outermost analyser, so that the limit covers nested calls together
    // rather than each level by itself.
    analyser.calls_ = calls_;
    DWORD size = longest;
    if (ErrorNumber error = analyser.run(signature->definition.get(), size)) {
        // The inner analyser has already reported the error with the position in its own formula.
        // Calling `fail` would report it again at the caller's node.
        error_ = error;
        return longest;
    }
    return size;
}

}  // namespace varnock
