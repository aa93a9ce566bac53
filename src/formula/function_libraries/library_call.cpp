#include "formula/function_libraries/library_call.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstring>

#include "formula/environment/formula_interface.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/collections.h"
#include "formula/evaluator/evaluator.h"
#include "formula/function_libraries/library_types.h"
#include "formula/function_libraries/manager_access.h"
#include "formula/function_libraries/manager_module.h"
#include "formula/value_parts.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

// The size of the texts in a function's result if the function doesn't ask for less.
constexpr WORD maxTextSize = 255;

// Converts range flags between formulas and libraries, in both directions. Formulas mark the bounds that a
// range includes, libraries those that it excludes; the other flags are the same.
constexpr BYTE swappedFlagBits(BYTE flags) noexcept {
    constexpr BYTE bounds = fxWithoutUpper | fxWithoutLower;
    return static_cast<BYTE>((flags & (fxNoUpperBound | fxNoLowerBound)) | (~flags & bounds));
}

// An argument as a library receives it: the structure `record`, and the data to which it points.
struct PassedArgument {
    FXArgument record{};
    std::vector<FXValue> values;
    std::vector<BYTE> rangeFlags;
    std::vector<std::string> texts;
};

FXValue toLibraryValue(const FLValue& value, std::vector<std::string>& texts) {
    FXValue result{};
    switch (value.kind()) {
        case FLValueKind::boolean:
            result.truth = value.truth();
            break;
        case FLValueKind::date:
        case FLValueKind::time:
        case FLValueKind::dateTime:
            result.moment = {value.day(), value.seconds()};
            break;
        case FLValueKind::string:
            result.text = texts.emplace_back(toMultiByte(value.text())).data();
            break;
        default:
            result.number = value.engineNumber();
            break;
    }
    return result;
}

FLValue fromLibraryValue(FLType::Code type, const FXValue& value, std::string_view text) {
    switch (type) {
        case FLType::number:
            return FLValue::number(value.number);
        case FLType::currency:
            return FLValue::currency(value.number);
        case FLType::boolean:
            return FLValue::boolean(value.truth != 0);
        case FLType::date:
            return FLValue::date(value.moment.day);
        case FLType::time:
            return FLValue::time(value.moment.seconds);
        case FLType::dateTime:
            return FLValue::dateTime(value.moment.day, value.moment.seconds);
        default:
            return FLValue::string(toWideString(text));
    }
}

bool passArgument(const FLValue& value, LONG declared, PassedArgument& passed) {
    if (checkUserArgument(declared, typeOfValue(value))) return false;
    const FLValueParts parts = takeApart(value);
    const bool isArray = value.kind() == FLValueKind::array;
    if (isArray && value.asArray().elements.size() > maxArrayElements) return false;
    // Reserves memory for all texts, because they must not move: the values point to them.
    passed.texts.reserve(parts.scalars.size());
    for (const FLValue& scalar : parts.scalars) passed.values.push_back(toLibraryValue(scalar, passed.texts));
    assert(passed.texts.size() <= parts.scalars.size());
    for (const BYTE flags : parts.rangeFlags) passed.rangeFlags.push_back(swappedFlagBits(flags));
    passed.record.size = sizeof passed.record;
    passed.record.elementCount = isArray ? static_cast<WORD>(value.asArray().elements.size()) : WORD{0};
    passed.record.type = passedType(declared);
    passed.record.values = passed.values.data();
    passed.record.rangeFlags = passed.rangeFlags.empty() ? nullptr : passed.rangeFlags.data();
    return true;
}

// Converts the arguments for the library, which receives them as a linked list. Returns an empty vector if an
// argument can't be passed.
std::vector<PassedArgument> passArguments(const FLValue* values, const UserFunctionInfo& info) {
    std::vector<PassedArgument> arguments(info.parameterTypes.size());
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        if (!passArgument(values[i], info.parameterTypes[i], arguments[i])) return {};
        if (i > 0) arguments[i - 1].record.next = &arguments[i].record;
    }
    return arguments;
}

FXResultSize findResultSize(const FXManagerEntries& manager, WORD function, const UserFunctionInfo& info,
                            const FXArgument* arguments) {
    const FXResultSize most{sizeof most, WORD{maxArrayElements}, maxTextSize, arguments};
    FXResultSize size = most;
    if (!info.computesResultSize || manager.CallUFMemCalc(function, &size) != fxDone) return most;
    size.elementCount = std::min<WORD>(size.elementCount, maxArrayElements);
    size.textSize = std::clamp<WORD>(size.textSize, 1, maxTextSize);
    return size;
}

// The memory into which a function writes its result.
class ResultArea {
public:
    ResultArea(FLType::Code type, const FXResultSize& size)
        : type_(type),
          room_(FLType::isArray(type) ? size.elementCount : 1),
          textSize_(size.textSize),
          values_(room_ * scalarsEach(type)),
          rangeFlags_(FLType::isRangeType(type) ? room_ : 0) {
        const FLType::Code base = FLType::baseOf(type);
        if (base == FLType::string) texts_.resize(values_.size() * textSize_);
        for (std::size_t i = 0; i < values_.size(); ++i) {
            if (base == FLType::string) values_[i].text = texts_.data() + i * textSize_;
            if (base >= FLType::date && base <= FLType::dateTime) values_[i].moment = {-1, -1};
        }
    }

    void describe(FXCall& call) {
        call.elementCount = static_cast<WORD>(room_);
        call.textSize = textSize_;
        call.result = values_.data();
        call.rangeFlags = rangeFlags_.empty() ? nullptr : rangeFlags_.data();
    }

    // Converts the result to a value. Doesn't trust the sizes that the function reports, but checks them
    // against the memory.
    ErrorNumber read(const FXCall& call, FLValue& value) const {
        const std::size_t count = FLType::isArray(type_) ? call.elementCount : 1;
        if (count > room_) return evaluationErrors::badCode;
        const FLType::Code base = FLType::baseOf(type_);
        FLValueParts parts;
        for (std::size_t i = 0; i < count * scalarsEach(type_); ++i) {
            std::string_view text;
            if (base == FLType::string) {
                const char* const first = texts_.data() + i * textSize_;
                text = {first, strnlen(first, textSize_ - 1u)};
            }
            const bool isAmount = FLType::isNumeric(base);
            if (isAmount && !std::isfinite(values_[i].number)) return evaluationErrors::numericOverflow;
            parts.scalars.push_back(fromLibraryValue(base, values_[i], text));
        }
        for (std::size_t i = 0; i < count && i < rangeFlags_.size(); ++i) {
            parts.rangeFlags.push_back(swappedFlagBits(rangeFlags_[i]));
        }
        return putTogether(type_, std::move(parts), value);
    }

private:
    FLType::Code type_;
    std::size_t room_;
    WORD textSize_;
    std::vector<FXValue> values_;
    std::vector<BYTE> rangeFlags_;
    std::vector<char> texts_;
};

bool failWithMessage(FLFunctionCall& call, const FXManagerEntries& manager, const FXCall& parameters) {
    char16_t* text = nullptr;
    manager.ErrorHandler(&parameters, fxMessage, &text);
    return call.fail(evaluationErrors::libraryMessage, takeManagerText(manager, text));
}

}  // namespace

DWORD longestUserFunctionText(WORD function, const std::vector<FLValue>& arguments) {
    const FXManagerEntries* manager = loadedFXManager();
    UserFunctionInfo info;
    std::vector<PassedArgument> passed;
    const bool isKnown = manager && getUserFunctionInfo(function, info);
    if (isKnown && arguments.size() == info.parameterTypes.size()) {
        passed = passArguments(arguments.data(), info);
    }
    const bool canAsk = isKnown && passed.size() == info.parameterTypes.size();
    const FXArgument* const first = passed.empty() ? nullptr : &passed.front().record;
    return canAsk ? findResultSize(*manager, function, info, first).textSize : maxTextSize;
}

bool callUserFunction(FLFunctionCall& call, WORD function) {
    const FXManagerEntries* manager = loadedFXManager();
    UserFunctionInfo info;
    if (!manager || !getUserFunctionInfo(function, info)) return call.fail(evaluationErrors::badCode);
    const FLType::Code type = toFormulaTypeCode(info.returnType);
    const std::size_t count = info.parameterTypes.size();
    if (type == FLType::none || count != static_cast<std::size_t>(call.count())) {
        return call.fail(evaluationErrors::badCode);
    }

    const std::vector<PassedArgument> arguments = passArguments(count ? &call.argument(0) : nullptr, info);
    if (arguments.size() != count) return call.fail(evaluationErrors::badCode);
    const FXArgument* const first = count ? &arguments.front().record : nullptr;
    const FXResultSize size = findResultSize(*manager, function, info, first);
    ResultArea area(type, size);
    FXCall parameters{};
    parameters.size = sizeof parameters;
    parameters.function = function;
    const DSRecordCursor* records = call.evaluator().environment().recordSource();
    parameters.job = records ? records->getDataSourceHandle() : 0;
    parameters.arguments = first;
    area.describe(parameters);

    const LONG status = manager->CallUFEntry(function, &parameters);
    if (status == fxMessage) return failWithMessage(call, *manager, parameters);
    if (status != fxDone) return call.fail(mapLibraryResult(status));
    FLValue result;
    if (ErrorNumber error = area.read(parameters, result)) return call.fail(error);
    return call.result(std::move(result));
}

}  // namespace varnock
