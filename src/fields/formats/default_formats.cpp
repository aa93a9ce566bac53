#include "fields/formats/default_formats.h"

#include <atomic>
#include <memory>

#include "foundation/errors/error_chain.h"
#include "foundation/threads/conditional_lock.h"

namespace varnock {

namespace {

void showWholeNumbers(RDNumericFieldFormatInstance& format) {
    format.setDecimalPlaces(0);
    format.setRoundingType(RoundingType::toUnit);
}

CurrencySymbolType symbolTypeAt(SymbolPlace place, CurrencySymbolType type) {
    return place == SymbolPlace::groupName && type == CurrencySymbolType::fixedSymbol
               ? CurrencySymbolType::floatingSymbol
               : type;
}

template <class Format>
auto& numericPart(Format& format, ValueType type) {
    return type == ValueType::currency ? format.currency() : format.number();
}

template <class Options>
void copyPart(const Options* source, ConditionedFormat<Options>& target) {
    if (source && source != &target) target.copyOptions(*source);
}

std::atomic<const RDDefaultFieldFormats*> defaults = nullptr;

CCriticalSection& defaultsLock() {
    static CCriticalSection section;
    return section;
}

}  // namespace

void floatCurrencySymbols(RDFieldFormat& format) {
    for (RDNumericFieldFormat* part : {&format.number(), &format.currency()})
        part->currencySymbolType = symbolTypeAt(SymbolPlace::groupName, part->currencySymbolType);
}

RDDefaultFieldFormats::RDDefaultFieldFormats() {
    readLocale();
    // Turns off clipping for new numbers, because a number without its first digits looks like another
    // number. Formats in files have their own setting.
    number_.number().allowFieldClipping = currency_.currency().allowFieldClipping = false;
    readProfile();
    const auto settle = [this](RDFieldFormat& format, ValueType type) {
        if (format.common().useSystemDefaults) applySystemDefaults(format, type);
    };
    const CurrencySymbolType symbolType = number_.number().currencySymbolType;
    settle(number_, ValueType::number);
    number_.number().currencySymbolType = symbolType;
    integer_ = number_;
    showWholeNumbers(integer_.number());
    settle(currency_, ValueType::currency);
    settle(boolean_, ValueType::boolean);
    settle(text_, ValueType::string);
    settle(date_, ValueType::date);
    settle(time_, ValueType::time);
    settle(dateTime_, ValueType::dateTime);
}

const RDFieldFormat* RDDefaultFieldFormats::getFormat(ValueType type) const noexcept {
    if (isIntegerType(type)) return &integer_;
    switch (type) {
        case ValueType::number:
            return &number_;
        case ValueType::currency:
            return &currency_;
        case ValueType::boolean:
            return &boolean_;
        case ValueType::date:
            return &date_;
        case ValueType::time:
            return &time_;
        case ValueType::string:
        case ValueType::transientMemo:
        case ValueType::persistentMemo:
            return &text_;
        case ValueType::dateTime:
            return &dateTime_;
        default:
            return nullptr;
    }
}

void RDDefaultFieldFormats::copyTypeOptions(const RDFieldFormatInstance& source, RDFieldFormat& target,
                                            ValueType type) {
    switch (type) {
        case ValueType::currency:
            copyPart(source.currency(), target.currency());
            break;
        case ValueType::boolean:
            copyPart(source.boolean(), target.boolean());
            break;
        case ValueType::date:
            copyPart(source.date(), target.date());
            break;
        case ValueType::time:
            copyPart(source.time(), target.time());
            break;
        case ValueType::string:
        case ValueType::transientMemo:
        case ValueType::persistentMemo:
            copyPart(source.string(), target.string());
            break;
        case ValueType::dateTime:
            copyPart(source.date(), target.date());
            copyPart(source.time(), target.time());
            copyPart(source.dateTime(), target.dateTime());
            break;
        default:
            if (!isNumericType(type)) break;
            copyPart(source.number(), target.number());
            if (isIntegerType(type)) showWholeNumbers(target.number());
    }
}

void RDDefaultFieldFormats::applyDefaults(RDFieldFormat& target, ValueType type) const {
    const RDFieldFormat* format = getFormat(type);
    if (!format) return;
    copyTypeOptions(*format, target, type);
    copyPart<RDCommonFieldFormatInstance>(&format->common(), target.common());
}

void RDDefaultFieldFormats::applySystemDefaults(RDFieldFormat& target, ValueType type,
                                                SymbolPlace place) const {
    const auto applyNumber = [&](const RDNumericFieldFormat& system, RDNumericFieldFormat& own) {
        RDNumericFieldFormatInstance format = system;
        if (isIntegerType(type)) {
            showWholeNumbers(format);
        } else if (own.isRoundedToItsDecimals()) {
            format.setRoundingFromIndex(format.decimalPlaces());
        } else {
            format.setRoundingType(own.roundingType());
            format.setDecimalPlaces(own.decimalPlaces());
        }
        format.suppressIfZero = own.suppressIfZero;
        format.allowFieldClipping = own.allowFieldClipping;
        format.useOneSymbolPerPage = own.useOneSymbolPerPage;
        // If plain numbers show a currency symbol, uses the symbol and position of currency values.
        if (type != ValueType::currency && own.currencySymbolType != CurrencySymbolType::noSymbol) {
            const RDNumericFieldFormat& money = system_.currency();
            format.currencySymbolType = money.currencySymbolType;
            format.currencySymbol = money.currencySymbol;
            format.currencyPosition = money.currencyPosition;
        }
        own.copyOptions(format);
    };
    const auto applyDate = [&] {
        const bool isLong = target.date().windowsDefaultType == DateWindowsDefaultType::longDate;
        target.date().copyOptions((isLong ? systemLongDate_ : system_).date());
    };

    if (type == ValueType::currency) {
        applyNumber(system_.currency(), target.currency());
    } else if (isNumericType(type)) {
        applyNumber(system_.number(), target.number());
    } else if (type == ValueType::date) {
        applyDate();
    } else if (type == ValueType::time) {
        target.time().copyOptions(system_.time());
    } else if (type == ValueType::dateTime) {
        // Leaves out the order of date and time and their separator, which a locale doesn't define.
        applyDate();
        target.time().copyOptions(system_.time());
        target.dateTime().setOptionMask(system_.dateTime().optionMask());
    }
    if (place == SymbolPlace::groupName) floatCurrencySymbols(target);
    target.common().useSystemDefaults = true;
}

bool RDDefaultFieldFormats::hasOwnSymbol(const RDFieldFormat& format, ValueType type,
                                         SymbolPlace place) const {
    if (!format.common().useSystemDefaults || !isNumericType(type) || type == ValueType::currency)
        return false;
    const RDNumericFieldFormat& number = format.number();
    const RDNumericFieldFormat& usual =
        number.currencySymbolType == CurrencySymbolType::noSymbol ? system_.number() : system_.currency();
    return number.currencySymbolType != symbolTypeAt(place, usual.currencySymbolType) ||
           number.currencyPosition != usual.currencyPosition || number.currencySymbol != usual.currencySymbol;
}

void RDDefaultFieldFormats::settle(RDFieldFormat& format, ValueType type, SymbolPlace place) const {
    if (!format.common().useSystemDefaults) return;
    const bool keepsSymbol = hasOwnSymbol(format, type, place);
    RDNumericFieldFormat& number = format.number();
    const RDNumericFieldFormatInstance own = number;
    applySystemDefaults(format, type, place);
    if (!keepsSymbol) return;
    number.currencySymbolType = own.currencySymbolType;
    number.currencyPosition = own.currencyPosition;
    number.currencySymbol = own.currencySymbol;
}

SavedFormat::SavedFormat(const RDFieldFormat& format, ValueType type, SymbolPlace place)
    : changed_(getDefaultFieldFormats().hasOwnSymbol(format, type, place)
                   ? &const_cast<RDFieldFormat&>(format)
                   : nullptr) {
    if (changed_) changed_->common().useSystemDefaults = false;
}

SavedFormat::~SavedFormat() {
    if (changed_) changed_->common().useSystemDefaults = true;
}

// Whether the number format is unchanged since its conversion from the type `former`.
bool RDDefaultFieldFormats::isAsConverted(const RDFieldFormat& format, ValueType former,
                                          ValueType type) const {
    RDFieldFormat converted;
    converted.common().copyOptions(format.common());
    converted.number().copyOptions(format.number());
    converted.currency().copyOptions(format.currency());
    if (convertFormatForValueType(converted, former, type)) return false;
    settle(converted, type);
    constexpr DWORD allOptions = 0xFFFF;
    const RDNumericFieldFormatInstance now = numericPart(format, type);
    return !now.isOptionValueDifferent(allOptions, numericPart(converted, type));
}

bool RDDefaultFieldFormats::adaptToType(RDFieldFormat& format, ValueType oldType, ValueType newType) const {
    const auto isText = [](ValueType type) { return type == ValueType::string || isMemoType(type); };
    if (isText(oldType) && isText(newType)) return true;
    RDNumericFieldFormat& number = format.number();
    RDCommonFieldFormat& common = format.common();
    const bool wasWhole = isIntegerType(oldType) && number.roundingType() == RoundingType::toUnit;
    // Whether the values return to their former type, from plain numbers to amounts or back, and nobody has
    // edited the format meanwhile. The format then still has the options for that type.
    const bool returns = format.former && format.former->type == newType && isNumericType(oldType) &&
                         isNumericType(newType) &&
                         (oldType == ValueType::currency) != (newType == ValueType::currency) &&
                         isAsConverted(format, newType, oldType);
    const RDNumericFieldFormatInstance left = numericPart(format, newType);
    const std::optional<RDFieldFormat::Former> former =
        std::exchange(format.former, {{.type = oldType,
                                       .useSystemDefaults = common.useSystemDefaults,
                                       .decimalPlaces = number.decimalPlaces(),
                                       .roundingType = number.roundingType(),
                                       .currencySymbolType = number.currencySymbolType}});
    if (!convertFormatForValueType(format, oldType, newType)) {
        if (returns) numericPart(format, newType).copyOptions(left);
        if (!wasWhole || !former || former->type != newType || newType != ValueType::number) return true;
        number.setDecimalPlaces(former->decimalPlaces);
        number.setRoundingType(former->roundingType);
        if (number.currencySymbolType == integer_.number().currencySymbolType)
            number.currencySymbolType = former->currencySymbolType;
        return true;
    }
    // Keeps the existing options for the new type if they were set for that type or a similar one. Options
    // for amounts aren't kept for plain numbers, which they don't suit.
    if (former && (former->type == newType || (isText(former->type) && isText(newType)) ||
                   (former->type != ValueType::currency &&
                    !convertFormatForValueType(format, former->type, newType)))) {
        common.useSystemDefaults = common.useSystemDefaults && former->useSystemDefaults;
        return true;
    }
    const bool suppressIfDuplicated = common.suppressIfDuplicated;
    applyDefaults(format, newType);
    common.suppressIfDuplicated = suppressIfDuplicated;
    return false;
}

ErrorNumber RDDefaultFieldFormats::convertFormatForValueType(RDFieldFormat& target, ValueType oldType,
                                                             ValueType newType) const {
    const bool toInteger = isIntegerType(newType);
    const bool wasPlainNumber = isIntegerType(oldType) || oldType == ValueType::number;
    if (wasPlainNumber && newType == ValueType::currency) {
        RDNumericFieldFormat& number = target.number();
        RDNumericFieldFormat& currency = target.currency();
        currency.takeConditions(number);
        currency.copyOptions(currency_.currency());
        currency.suppressIfZero = number.suppressIfZero;
        currency.allowFieldClipping = number.allowFieldClipping;
        currency.displayReverseSign = number.displayReverseSign;
        return errors::none;
    }
    if (oldType != newType && isNumericType(oldType) && (toInteger || newType == ValueType::number)) {
        RDNumericFieldFormat& number = target.number();
        if (oldType == ValueType::currency) {
            number.takeConditions(target.currency());
            number.copyOptions(target.currency());
        }
        const RDNumericFieldFormat& usual = getFormat(newType)->number();
        if (toInteger && !isIntegerType(oldType)) {
            showWholeNumbers(number);
            number.currencySymbolType = usual.currencySymbolType;
        } else if (!toInteger && isIntegerType(oldType) && number.roundingType() == RoundingType::toUnit) {
            number.setDecimalPlaces(usual.decimalPlaces());
            number.setRoundingType(usual.roundingType());
        }
        return errors::none;
    }
    if (newType == ValueType::dateTime && (oldType == ValueType::date || oldType == ValueType::time)) {
        if (oldType == ValueType::date) {
            target.time().copyOptions(dateTime_.time());
        } else {
            target.date().copyOptions(dateTime_.date());
        }
        target.dateTime().copyOptions(dateTime_.dateTime());
        return errors::none;
    }
    if (oldType == ValueType::dateTime && (newType == ValueType::date || newType == ValueType::time)) {
        return errors::none;
    }
    return setError(errors::notSupported);
}

const RDDefaultFieldFormats& getDefaultFieldFormats() {
    if (const RDDefaultFieldFormats* made = defaults.load(std::memory_order_acquire)) return *made;
    const CZConditionalLock lock(defaultsLock());
    if (!defaults.load(std::memory_order_relaxed)) {
        defaults.store(new RDDefaultFieldFormats, std::memory_order_release);
    }
    return *defaults.load(std::memory_order_relaxed);
}

void releaseDefaultFieldFormats() {
    const CZConditionalLock lock(defaultsLock());
    delete defaults.exchange(nullptr);
}

}  // namespace varnock
