#include "formula/code/encoder.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

#include "fields/definitions/formula_field.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/formula_error.h"
#include "formula/variables/variable.h"

namespace varnock {

namespace {

constexpr ErrorNumber badTree{29301};
constexpr ErrorNumber exitWhileOutside{29302};
constexpr ErrorNumber exitDoOutside{29303};
constexpr ErrorNumber exitForOutside{29304};

using enum FLOpcode;

FLOpcode next(FLOpcode first, LONG steps) {
    return static_cast<FLOpcode>(static_cast<LONG>(first) + steps);
}

// Instructions of the operators, by the types of their operands; `End` where there is none.
FLOpcode arithmeticCode(FLNodeKind kind, FLType::Code left, FLType::Code right) {
    const bool ofCurrency = left == FLType::currency;
    const bool byCurrency = right == FLType::currency;
    switch (kind) {
        case FLNodeKind::percent:
            return ofCurrency ? PercentCurrencies : PercentNumbers;
        case FLNodeKind::multiply:
            return ofCurrency || byCurrency ? MultiplyCurrency : MultiplyNumbers;
        case FLNodeKind::divide:
            return !ofCurrency ? DivideNumbers : byCurrency ? DivideCurrencies : DivideCurrencyByNumber;
        case FLNodeKind::integerDivide:
            return !ofCurrency  ? IntegerDivideNumbers
                   : byCurrency ? IntegerDivideCurrencies
                                : IntegerDivideCurrencyByNumber;
        case FLNodeKind::modulo:
            return !ofCurrency ? ModNumbers : byCurrency ? ModCurrencies : ModCurrencyByNumber;
        case FLNodeKind::power:
            return Power;
        case FLNodeKind::concatenate:
            return Concatenate;
        default:
            return End;
    }
}

FLOpcode addCode(FLType::Code left, FLType::Code right) {
    if (FLType::isArray(left)) return ConcatenateArrays;
    switch (left) {
        case FLType::number:
            return AddNumbers;
        case FLType::currency:
            return AddCurrency;
        case FLType::date:
            return right == FLType::time ? AddDateTime : AddDateNumber;
        case FLType::time:
            return AddTimeNumber;
        case FLType::dateTime:
            return AddDateTimeNumber;
        case FLType::string:
            return ConcatenateStrings;
        default:
            return End;
    }
}

FLOpcode subtractCode(FLType::Code left, FLType::Code right) {
    const bool sameType = left == right;
    switch (left) {
        case FLType::number:
            return SubtractNumbers;
        case FLType::currency:
            return SubtractCurrency;
        case FLType::date:
            return sameType ? SubtractDates : SubtractDateNumber;
        case FLType::time:
            return sameType ? SubtractTimes : SubtractTimeNumber;
        case FLType::dateTime:
            return sameType ? SubtractDateTimes : SubtractDateTimeNumber;
        default:
            return End;
    }
}

FLOpcode equalCode(FLType::Code type) {
    switch (type) {
        case FLType::string:
            return EqualStrings;
        default:
            return FLType::isScalar(type) ? next(EqualNumbers, type - FLType::number) : End;
    }
}

FLOpcode orderCode(bool less, FLType::Code type, bool withRange) {
    switch (type) {
        case FLType::number:
            return less ? (withRange ? LessNumberRange : LessNumbers)
                        : (withRange ? GreaterNumberRange : GreaterNumbers);
        case FLType::currency:
            return less ? (withRange ? LessCurrencyRange : LessCurrencies)
                        : (withRange ? GreaterCurrencyRange : GreaterCurrencies);
        case FLType::date:
            return less ? (withRange ? LessDateRange : LessDates)
                        : (withRange ? GreaterDateRange : GreaterDates);
        case FLType::time:
            return less ? (withRange ? LessTimeRange : LessTimes)
                        : (withRange ? GreaterDateRange : GreaterTimes);
        case FLType::dateTime:
            return less ? (withRange ? LessDateRange : LessDateTimes)
                        : (withRange ? GreaterDateTimeRange : GreaterDateTimes);
        case FLType::string:
            return less ? (withRange ? LessStringRange : LessStrings)
                        : (withRange ? GreaterStringRange : GreaterStrings);
        default:
            return End;
    }
}

FLOpcode inCode(FLType::Code right) {
    if (right == FLType::string) return StringContains;
    if (FLType::isRangeArray(right)) return next(InNumberRangeArray, right - FLType::numberRangeArray);
    if (FLType::isArray(right)) return next(InNumberArray, right - FLType::numberArray);
    if (FLType::isRangeType(right)) return next(InNumberRange, right - FLType::numberRange);
    return End;
}

// Zero-based from rangeTo on: the flags of the range that each operator makes.
constexpr BYTE flagsOfRangeMakers[] = {3, 1, 2, 0, 11, 10, 7, 5};

class Encoder {
public:
    Encoder(FLFormulaInterface& environment, const RDFormulaFieldDefinitionBase* formula)
        : environment_(environment), formula_(formula) {}

    ErrorNumber run(FLParseNode* tree, std::shared_ptr<const FLCode>& code) {
        emit(tree);
        write(End, 0, 0);
        if (!error_) code = std::make_shared<const FLCode>(std::move(bytes_), std::move(references_));
        return error_;
    }

private:
    struct Loop {
        std::size_t depth;  // values on the stack while its body begins
        std::vector<std::size_t> exits;
    };

    void fail(ErrorNumber error, const FLParseNode& node) {
        if (!error_) error_ = setFormulaError(error, formula_, node.start, node.end);
    }

    template <class T>
    void append(T value) {
        const std::size_t size = bytes_.size();
        bytes_.resize(size + sizeof(T));
        std::memcpy(bytes_.data() + size, &value, sizeof(T));
    }
    void write(FLOpcode code, LONG start, LONG end) {
        append(static_cast<BYTE>(code));
        append(start);
        append(end);
    }
    void write(FLOpcode code, const FLParseNode& node) { write(code, node.start, node.end); }
    void writeOperator(FLOpcode code, const FLParseNode& node) {
        if (code == End) return fail(badTree, node);
        write(code, node);
    }
    void writeText(const CString& text) {
        for (const char16_t unit : text.view()) append(unit);
        append(char16_t{0});
    }
    void writeScalar(const FLValue& value) {
        switch (value.kind()) {
            case FLValueKind::number:
            case FLValueKind::currency:
                return append(value.engineNumber());
            case FLValueKind::integer:
                return append(value.integerValue());
            case FLValueKind::date:
                return append(value.day());
            case FLValueKind::time:
                return append(value.seconds());
            case FLValueKind::dateTime:
                append(value.day());
                return append(value.seconds());
            default:
                return writeText(value.text());
        }
    }
    void writeBoolean(bool value, const FLParseNode& node) {
        write(PushBoolean, node);
        append(BYTE{value});
    }

    void writeReference(const CZObject* object, const FLParseNode& node) {
        if (!object) fail(badTree, node);
        const auto [found, isNew] =
            referenceIndex_.try_emplace(object, static_cast<DWORD>(references_.size()));
        if (isNew) references_.push_back(const_cast<CZObject*>(object));
        append(found->second);
    }
    void writeVariable(FLOpcode code, const FLParseNode& node, const FLParseNode& variable) {
        write(code, node);
        writeReference(environment_.variableManager().find(variable.text, variable.scope, formula_),
                       variable);
    }

    // A jump whose target is filled in later; answers the place of the target.
    std::size_t jump(FLOpcode code, const FLParseNode& node) {
        write(code, node);
        append(DWORD{0});
        return bytes_.size() - sizeof(DWORD);
    }
    void jumpBack(FLOpcode code, const FLParseNode& node, std::size_t target) {
        write(code, node);
        append(static_cast<DWORD>(target));
    }
    void land(std::size_t place) {
        const auto target = static_cast<DWORD>(bytes_.size());
        std::memcpy(bytes_.data() + place, &target, sizeof(target));
    }
    void land(const std::vector<std::size_t>& places) {
        for (const std::size_t place : places) land(place);
    }

    void emit(const FLParseNode* node);
    void emitNode(const FLParseNode& node);
    void emitConstant(const FLParseNode& node);
    void emitOperator(const FLParseNode& node);
    void emitSequence(const FLParseNode& node);
    void emitCall(const FLParseNode& node);
    void emitSubscript(const FLParseNode& node);
    void emitShortCircuit(const FLParseNode& node);
    void emitIf(const FLParseNode& node);
    void emitBody(const FLParseNode* body, const FLParseNode& loop);
    void emitLoop(const FLParseNode& node);
    void emitPostTestedLoop(const FLParseNode& node);
    void emitFor(const FLParseNode& node);
    void emitExit(const FLParseNode& node);
    void emitFunction(const FLParseNode& node);

    FLFormulaInterface& environment_;
    const RDFormulaFieldDefinitionBase* formula_;
    ErrorNumber error_;
    std::vector<BYTE> bytes_;
    std::vector<CZObject*> references_;
    std::unordered_map<const CZObject*, DWORD> referenceIndex_;
    std::vector<Loop> whileLoops_;
    std::vector<Loop> forLoops_;
    std::vector<std::size_t> functionExits_;
    // Values that the running formula or function has on the stack here.
    std::size_t depth_ = 0;
};

void Encoder::emitConstant(const FLParseNode& node) {
    const FLValue& value = node.value;
    if (value.kind() == FLValueKind::range) {
        static constexpr FLNodeKind first = FLNodeKind::numberRange;
        write(next(PushNumberRange, static_cast<LONG>(node.kind) - static_cast<LONG>(first)), node);
        writeScalar(value.asRange().lower);
        writeScalar(value.asRange().upper);
        append(value.asRange().flags);
        return;
    }
    switch (value.kind()) {
        case FLValueKind::number:
            write(PushNumber, node);
            break;
        case FLValueKind::currency:
            write(PushCurrency, node);
            break;
        case FLValueKind::integer:
            write(PushInteger, node);
            break;
        case FLValueKind::boolean:
            return writeBoolean(value.truth(), node);
        case FLValueKind::date:
            write(PushDate, node);
            break;
        case FLValueKind::time:
            write(PushTime, node);
            break;
        case FLValueKind::dateTime:
            write(PushDateTime, node);
            break;
        case FLValueKind::string:
            write(PushString, node);
            break;
        default:
            return fail(badTree, node);
    }
    writeScalar(value);
}

void Encoder::emit(const FLParseNode* node) {
    for (; node && node->kind == FLNodeKind::list; node = node->right.get()) emit(node->left.get());
    if (!node || node->kind == FLNodeKind::functionName) return;
    const std::size_t depth = depth_;
    emitNode(*node);
    depth_ = depth + 1;
}

// Leaves one value, whatever the construct.
void Encoder::emitNode(const FLParseNode& one) {
    const FLParseNode* const node = &one;
    if (node->isConstant()) return emitConstant(*node);
    const FLParseNode* left = node->left.get();
    const FLParseNode* right = node->right.get();
    switch (node->kind) {
        case FLNodeKind::field:
            write(PushFieldValue, *node);
            return writeReference(node->field.get(), *node);
        case FLNodeKind::loopLimit:
            write(SetLoopLimit, *node);
            return append(static_cast<DWORD>(left->value.integerValue()));
        case FLNodeKind::variable:
            return writeVariable(PushVariable, *node, *node);
        case FLNodeKind::declarationValue:
            return writeVariable(PushVariable, *node, *left);
        case FLNodeKind::assignment:
        case FLNodeKind::forCounter:
            while (left->kind == FLNodeKind::sequence) left = left->right.get();
            emit(right);
            return writeVariable(StoreVariable, *node, *left);
        case FLNodeKind::sequence:
            return emitSequence(*node);
        case FLNodeKind::evaluateAfter:
            write(EvaluateAfter, *node);
            return writeReference(right->field.get(), *node);
        case FLNodeKind::previous:
        case FLNodeKind::next:
            write(node->kind == FLNodeKind::previous ? PushPreviousValue : PushNextValue, *node);
            return writeReference(right->field.get(), *node);
        case FLNodeKind::previousIsNull:
        case FLNodeKind::isNull:
        case FLNodeKind::nextIsNull:
            write(next(PreviousIsNull,
                       static_cast<LONG>(node->kind) - static_cast<LONG>(FLNodeKind::previousIsNull)),
                  *node);
            return writeReference(right->field.get(), *node);
        case FLNodeKind::isAlertEnabled:
        case FLNodeKind::isAlertTriggered:
        case FLNodeKind::alertMessage:
            write(next(IsAlertEnabled,
                       static_cast<LONG>(node->kind) - static_cast<LONG>(FLNodeKind::isAlertEnabled)),
                  *node);
            return writeReference(right->alertObject.get(), *node);
        case FLNodeKind::arrayLiteral:
            emit(left);
            write(MakeArray, *node);
            append(static_cast<WORD>(node->type));
            return append(static_cast<WORD>(listLength(left)));
        case FLNodeKind::scalarToArray:
            emit(left);
            write(MakeArray, *node);
            append(static_cast<WORD>(node->type));
            return append(WORD{1});
        case FLNodeKind::call:
            return emitCall(*node);
        case FLNodeKind::subscript:
        case FLNodeKind::variableSubscript:
            return emitSubscript(*node);
        case FLNodeKind::elementAssignment:
            emit(left->right.get());
            emit(right);
            return writeVariable(StoreArrayElement, *node, *left->left);
        case FLNodeKind::redim:
        case FLNodeKind::redimPreserve:
            emit(right);
            return writeVariable(node->kind == FLNodeKind::redim ? Redim : RedimPreserve, *node, *left);
        case FLNodeKind::logicalAnd:
        case FLNodeKind::logicalOr:
        case FLNodeKind::logicalImp:
        case FLNodeKind::logicalXor:
            return emitShortCircuit(*node);
        case FLNodeKind::ifThen:
            return emitIf(*node);
        case FLNodeKind::preTestedLoop:
        case FLNodeKind::whileWend:
            return emitLoop(*node);
        case FLNodeKind::postTestedLoop:
            return emitPostTestedLoop(*node);
        case FLNodeKind::forLoop:
            return emitFor(*node);
        case FLNodeKind::exitLoop:
        case FLNodeKind::exitFor:
        case FLNodeKind::exitFunction:
            return emitExit(*node);
        case FLNodeKind::customFunction:
            return emitFunction(*node);
        default:
            emit(left);
            emit(right);
            return emitOperator(*node);
    }
}

void Encoder::emitOperator(const FLParseNode& node) {
    const FLType::Code left = node.left ? node.left->type : FLType::none;
    const FLType::Code right = node.right ? node.right->type : FLType::none;
    switch (node.kind) {
        case FLNodeKind::unaryPlus:
            return;
        case FLNodeKind::unaryMinus:
            return write(left == FLType::currency ? NegateCurrency : NegateNumber, node);
        case FLNodeKind::logicalNot:
            return write(Not, node);
        case FLNodeKind::logicalEqv:
            return write(EqualBooleans, node);
        case FLNodeKind::add:
            return writeOperator(addCode(left, right), node);
        case FLNodeKind::subtract:
            return writeOperator(subtractCode(left, right), node);
        case FLNodeKind::toCurrency:
            return write(NumberToCurrency, node);
        case FLNodeKind::rangeTo:
        case FLNodeKind::rangeToOpenLow:
        case FLNodeKind::rangeToOpenHigh:
        case FLNodeKind::rangeToOpen:
        case FLNodeKind::upTo:
        case FLNodeKind::upToOpen:
        case FLNodeKind::upFrom:
        case FLNodeKind::upFromOpen: {
            const BYTE flags =
                flagsOfRangeMakers[static_cast<LONG>(node.kind) - static_cast<LONG>(FLNodeKind::rangeTo)];
            write(MakeRange, node);
            return append(flags);
        }
        case FLNodeKind::in:
            return writeOperator(inCode(right), node);
        case FLNodeKind::less:
        case FLNodeKind::greater:
            return writeOperator(orderCode(node.kind == FLNodeKind::less, left, FLType::isRangeType(right)),
                                 node);
        case FLNodeKind::equal:
            return writeOperator(equalCode(left), node);
        case FLNodeKind::like:
            return write(FLType::isArray(right) ? LikeStringArray : LikeString, node);
        case FLNodeKind::startsWith:
            return write(FLType::isArray(right) ? StartsWithStringArray : StartsWithString, node);
        case FLNodeKind::scalarToRange:
            return write(ToRange, node);
        case FLNodeKind::arrayToRangeArray:
            return write(ArrayToRangeArray, node);
        case FLNodeKind::numberRangeToCurrency:
            return write(NumberRangeToCurrencyRange, node);
        case FLNodeKind::numberArrayToCurrency:
            return write(NumberArrayToCurrencyArray, node);
        case FLNodeKind::numberRangeArrayToCurrency:
            return write(NumberRangeArrayToCurrencyRangeArray, node);
        case FLNodeKind::dateToDateTimeStart:
            return write(DateToDateTimeStart, node);
        case FLNodeKind::dateToDateTimeEnd:
            return write(DateToDateTimeEnd, node);
        case FLNodeKind::dateRangeToDateTime:
            return write(DateRangeToDateTimeRange, node);
        case FLNodeKind::dateArrayToDateTime:
            return write(DateArrayToDateTimeArray, node);
        case FLNodeKind::dateRangeArrayToDateTime:
            return write(DateRangeArrayToDateTimeRangeArray, node);
        default:
            return writeOperator(arithmeticCode(node.kind, left, right), node);
    }
}

void Encoder::emitSequence(const FLParseNode& node) {
    const std::vector<FLParseNode*> statements = sequenceElements(const_cast<FLParseNode*>(&node));
    const std::size_t depth = depth_;
    for (const FLParseNode* statement : statements) {
        const bool isLast = statement == statements.back();
        // A declaration in the middle has nothing to do at run time.
        const bool isDeclaration = statement && (statement->kind == FLNodeKind::variable ||
                                                 statement->kind == FLNodeKind::declarationValue);
        if (!isLast && isDeclaration) continue;
        emit(statement);
        if (isLast || !statement) continue;
        write(Pop, *statement);
        depth_ = depth;
    }
}

void Encoder::emitCall(const FLParseNode& node) {
    const FLParseNode& name = *node.left;
    emit(node.right.get());
    write(CallFunction, node);
    append(static_cast<WORD>(name.functionId));
    append(static_cast<WORD>(listLength(node.right.get())));
    append(static_cast<BYTE>(name.libraryFunction));
    if (name.field) {
        writeReference(name.field.get(), name);
    } else {
        // The byte is too small for the functions of many libraries.
        append(static_cast<DWORD>(name.libraryFunction));
    }
}

void Encoder::emitSubscript(const FLParseNode& node) {
    const bool ofText = node.left->type == FLType::string;
    const bool byRange = FLType::isRangeType(node.right->type);
    const LONG step = (ofText ? 0 : 2) + (byRange ? 1 : 0);
    if (node.kind == FLNodeKind::variableSubscript) {
        emit(node.right.get());
        return writeVariable(next(SubscriptStringVar, step), node, *node.left);
    }
    emit(node.left.get());
    emit(node.right.get());
    write(next(SubscriptString, step), node);
}

void Encoder::emitShortCircuit(const FLParseNode& node) {
    const std::size_t depth = depth_;
    emit(node.left.get());
    if (node.kind == FLNodeKind::logicalXor) {
        emit(node.right.get());
        const std::size_t keep = jump(JumpIfFalse, node);
        write(Not, node);
        return land(keep);
    }
    const std::size_t onFalse = jump(JumpIfFalse, node);
    depth_ = depth;
    const bool isOr = node.kind == FLNodeKind::logicalOr;
    if (isOr) {
        writeBoolean(true, node);
    } else {
        emit(node.right.get());
    }
    const std::size_t done = jump(Jump, node);
    land(onFalse);
    if (isOr) {
        emit(node.right.get());
    } else {
        writeBoolean(node.kind == FLNodeKind::logicalImp, node);
    }
    land(done);
}

void Encoder::emitIf(const FLParseNode& node) {
    std::vector<std::size_t> ends;
    const std::size_t depth = depth_;
    // Chains of "else if" need no recursion.
    const FLParseNode* condition = &node;
    for (;;) {
        const FLParseNode& branches = *condition->right;
        emit(condition->left.get());
        const std::size_t onFalse = jump(JumpIfFalse, *condition);
        depth_ = depth;
        emit(branches.left.get());
        depth_ = depth;
        ends.push_back(jump(Jump, *condition));
        land(onFalse);
        const FLParseNode* otherwise = branches.right.get();
        if (!otherwise || otherwise->kind != FLNodeKind::ifThen) {
            emit(otherwise);
            break;
        }
        condition = otherwise;
    }
    land(ends);
}

void Encoder::emitBody(const FLParseNode* body, const FLParseNode& loop) {
    if (!body || body->kind == FLNodeKind::declarationValue || body->kind == FLNodeKind::variable) return;
    emit(body);
    write(Pop, loop);
    --depth_;
}

void Encoder::emitLoop(const FLParseNode& node) {
    const bool canExit = node.kind == FLNodeKind::preTestedLoop;
    const std::size_t depth = depth_;
    const std::size_t top = bytes_.size();
    emit(node.left.get());
    const std::size_t done = jump(LoopJumpIfFalse, node);
    depth_ = depth;
    if (canExit) whileLoops_.push_back({depth, {}});
    emitBody(node.right.get(), node);
    jumpBack(Jump, node, top);
    land(done);
    if (canExit) {
        land(whileLoops_.back().exits);
        whileLoops_.pop_back();
    }
    writeBoolean(true, node);
}

void Encoder::emitPostTestedLoop(const FLParseNode& node) {
    whileLoops_.push_back({depth_, {}});
    const std::size_t top = bytes_.size();
    emitBody(node.left.get(), node);
    emit(node.right.get());
    write(Not, node);
    jumpBack(LoopJumpIfFalse, node, top);
    land(whileLoops_.back().exits);
    whileLoops_.pop_back();
    writeBoolean(true, node);
}

void Encoder::emitFor(const FLParseNode& node) {
    const FLParseNode& counter = *node.left->left->left;
    // The counter, the last value and the step stay until the loop ends.
    emit(node.left.get());
    const std::size_t top = bytes_.size();
    const std::size_t done = jump(ForTest, node);
    forLoops_.push_back({depth_, {}});
    emitBody(node.right.get(), node);
    writeVariable(ForStep, node, counter);
    jumpBack(LoopJump, node, top);
    land(done);
    land(forLoops_.back().exits);
    forLoops_.pop_back();
    write(PopValues, node);
    append(BYTE{3});
    writeBoolean(true, node);
}

void Encoder::emitExit(const FLParseNode& node) {
    const bool isFor = node.kind == FLNodeKind::exitFor;
    const bool isFunction = node.kind == FLNodeKind::exitFunction;
    std::vector<Loop>& loops = isFor ? forLoops_ : whileLoops_;
    if (!isFunction && loops.empty()) {
        const bool isBasic = formula_ && formula_->syntax() == QVFormulaSyntax::basic;
        return fail(isFor ? exitForOutside : isBasic ? exitDoOutside : exitWhileOutside, node);
    }
    // What inner loops and half-computed expressions keep on the stack goes first.
    constexpr std::size_t most = 255;
    std::size_t surplus = depth_ - (isFunction ? 0 : loops.back().depth);
    for (bool isFirst = !isFor; isFirst || surplus > 0; isFirst = false) {
        const std::size_t count = std::min(surplus, most);
        write(PopValues, node);
        append(static_cast<BYTE>(count));
        surplus -= count;
    }
    if (isFunction) writeBoolean(true, node);
    (isFunction ? functionExits_ : loops.back().exits).push_back(jump(LoopJump, node));
}

void Encoder::emitFunction(const FLParseNode& node) {
    const std::vector<FLParseNode*> parameters = listElements(node.left.get());
    WORD optional = 0;
    for (const FLParseNode* parameter : parameters) {
        if (parameter->kind != FLNodeKind::optionalParameter) continue;
        ++optional;
        emit(parameter->right.get());
    }
    write(EnterFunction, node);
    append(static_cast<WORD>(parameters.size()));
    append(optional);
    for (auto parameter = parameters.rbegin(); parameter != parameters.rend(); ++parameter) {
        const bool isOptional = (*parameter)->kind == FLNodeKind::optionalParameter;
        const FLParseNode& variable = isOptional ? *(*parameter)->left : **parameter;
        writeReference(environment_.variableManager().find(variable.text, variable.scope, formula_),
                       variable);
    }
    depth_ = 0;
    emit(node.right.get());
    land(functionExits_);
    functionExits_.clear();
}

}  // namespace

ErrorNumber FLEncoder::encode(const RDFormulaFieldDefinitionBase* formula, FLParseNode* tree,
                              std::shared_ptr<const FLCode>& code) {
    code.reset();
    return tree ? Encoder(environment_, formula).run(tree, code) : errors::none;
}

}  // namespace varnock
