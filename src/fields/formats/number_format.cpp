#include "fields/formats/number_format.h"

#include <algorithm>

#include "fields/formats/default_formats.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDNumericFieldFormatInstance, RDFormatOptionsBase)
VARNOCK_CLASS_RECORD(RDNumericFieldFormat, RDNumericFieldFormatInstance)

namespace {

constexpr LONG unitRounding = static_cast<LONG>(RoundingType::toUnit);

WORD decimalsOf(RoundingType type) {
    return static_cast<WORD>(std::clamp<LONG>(unitRounding - static_cast<LONG>(type), 0, unitRounding));
}

RoundingType roundingToDecimals(WORD decimals) {
    return static_cast<RoundingType>(unitRounding - decimals);
}

}  // namespace

const FormatDescription& RDNumericFieldFormatInstance::description() {
    using Self = RDNumericFieldFormatInstance;
    using Id = ConditionId;
    // The formula for rounding runs before the one for the decimal places, which may change the rounding
    // again.
    static constexpr FormatOption rounding = [] {
        FormatOption option =
            withConditionBit(formatOption<&Self::roundingType_>(0x0080, Id::roundingType, -6, 10), 0x400000);
        option.number = [](const RDFormatOptionsBase& record) {
            return digitsFromRoundingType(static_cast<const Self&>(record).roundingType_);
        };
        option.setNumber = [](RDFormatOptionsBase& record, LONG digits) {
            static_cast<Self&>(record).setRoundingType(roundingTypeFromDigits(digits));
        };
        return option;
    }();
    static constexpr FormatOption decimals = [] {
        FormatOption option = withConditionBit(
            formatOption<&Self::decimalPlaces_>(0x0040, Id::decimalPlaces, 0, maxDecimalPlaces), 0x200000);
        option.setNumber = [](RDFormatOptionsBase& record, LONG places) {
            static_cast<Self&>(record).setDecimalPlaces(static_cast<WORD>(places));
        };
        return option;
    }();
    static constexpr FormatOption options[] = {
        formatOption<&Self::accountingFormat>(0x0001),
        withConditionBit(formatOption<&Self::suppressIfZero>(0x0002, Id::suppressIfZero), 0x10000),
        withConditionBit(formatOption<&Self::negativeType>(0x0004, Id::negativeType, 0, 3), 0x20000),
        withConditionBit(formatOption<&Self::displayReverseSign>(0x0008, Id::displayReverseSign), 0x40000),
        withConditionBit(formatOption<&Self::thousandsSeparators>(0x0010, Id::thousandsSeparators), 0x80000),
        withConditionBit(formatOption<&Self::useLeadingZero>(0x0020, Id::useLeadingZero), 0x100000),
        rounding,
        decimals,
        withConditionBit(formatOption<&Self::currencySymbolType>(0x0100, Id::currencySymbolType, 0, 2),
                         0x800000),
        withConditionBit(formatOption<&Self::useOneSymbolPerPage>(0x0200, Id::useOneSymbolPerPage),
                         0x1000000),
        withConditionBit(formatOption<&Self::currencyPosition>(0x0400, Id::currencyPosition, 0, 3),
                         0x2000000),
        withConditionBit(formatOption<&Self::thousandSymbol>(0x0800, Id::thousandSymbol), 0x4000000),
        withConditionBit(formatOption<&Self::decimalSymbol>(0x1000, Id::decimalSymbol), 0x8000000),
        withConditionBit(formatOption<&Self::currencySymbol>(0x2000, Id::currencySymbol), 0x10000000),
        withConditionBit(formatOption<&Self::allowFieldClipping>(0x4000, Id::allowFieldClipping), 0x20000000),
        formatOption<&Self::zeroValueString>(0x8000)};
    static constexpr ConditionId stored[] = {
        Id::suppressIfZero,     Id::negativeType,      Id::thousandsSeparators, Id::useLeadingZero,
        Id::decimalPlaces,      Id::roundingType,      Id::currencySymbolType,  Id::useOneSymbolPerPage,
        Id::currencyPosition,   Id::thousandSymbol,    Id::decimalSymbol,       Id::currencySymbol,
        Id::allowFieldClipping, Id::displayReverseSign};
    static constexpr FormatDescription description{.options = options,
                                                   .valuesRecord = {.tag = 248, .width = LengthWidth::one},
                                                   .record = {.tag = 249},
                                                   .storedConditions = stored,
                                                   .oldestConditions = 13,
                                                   .pageRecord = {.tag = 19, .version = formatPageVersion}};
    return description;
}

void RDNumericFieldFormatInstance::setDecimalPlaces(WORD places) {
    decimalPlaces_ = std::min(places, maxDecimalPlaces);
    if (decimalsOfRounding() > decimalPlaces_) roundingType_ = roundingToDecimals(decimalPlaces_);
}

void RDNumericFieldFormatInstance::setRoundingType(RoundingType type) {
    if (type <= RoundingType::ofDecimalPlaces) {
        roundingType_ = roundingToDecimals(decimalPlaces_);
        return;
    }
    roundingType_ = std::min(type, RoundingType::toMillion);
    decimalPlaces_ = std::max(decimalPlaces_, decimalsOfRounding());
}

WORD RDNumericFieldFormatInstance::decimalsOfRounding() const {
    return decimalsOf(roundingType_);
}

void RDNumericFieldFormatInstance::setRoundingFromIndex(WORD decimals) {
    roundingType_ = roundingToDecimals(std::min(decimals, maxDecimalPlaces));
}

RoundingType RDNumericFieldFormatInstance::roundingTypeFromDigits(LONG digits) {
    return static_cast<RoundingType>(unitRounding - std::clamp<LONG>(digits, -6, 10));
}

LONG RDNumericFieldFormatInstance::digitsFromRoundingType(RoundingType type) {
    return type >= RoundingType::toTenBillionth && type <= RoundingType::toMillion
               ? unitRounding - static_cast<LONG>(type)
               : maxDecimalPlaces;
}

void RDNumericFieldFormatInstance::setCurrencyPosition(bool leading, bool insideNegative) {
    currencyPosition = leading ? (insideNegative ? CurrencyPosition::leadingInsideNegative
                                                 : CurrencyPosition::leadingOutsideNegative)
                               : (insideNegative ? CurrencyPosition::trailingInsideNegative
                                                 : CurrencyPosition::trailingOutsideNegative);
}

bool RDNumericFieldFormatInstance::isCurrencyLeading() const {
    return currencyPosition == CurrencyPosition::leadingInsideNegative ||
           currencyPosition == CurrencyPosition::leadingOutsideNegative;
}

bool RDNumericFieldFormatInstance::isCurrencyInsideNegative() const {
    return currencyPosition == CurrencyPosition::leadingInsideNegative ||
           currencyPosition == CurrencyPosition::trailingInsideNegative;
}

void RDNumericFieldFormatInstance::followChangedSymbol(const RDNumericFieldFormatInstance& former) {
    const RDDefaultFieldFormats& defaults = getDefaultFieldFormats();
    const bool isNew = former.currencySymbolType == CurrencySymbolType::noSymbol &&
                       currencySymbolType != CurrencySymbolType::noSymbol;
    if ((isNew && currencySymbol.empty()) || currencySymbol == defaults.currencySymbolFor(former))
        currencySymbol = defaults.currencySymbolFor(*this);
}

bool RDNumericFieldFormatInstance::isRoundedToItsDecimals() const {
    return digitsFromRoundingType(roundingType_) == decimalPlaces_;
}

void RDNumericFieldFormatInstance::followChangedDecimals(const RDNumericFieldFormatInstance& former) {
    if (former.isRoundedToItsDecimals()) setRoundingFromIndex(decimalPlaces_);
}

void RDNumericFieldFormatInstance::fields(RecordFields& record) {
    record.int16(suppressIfZero);
    record.packed15(negativeType);
    record.int16(thousandsSeparators);
    record.int16(useLeadingZero);
    WORD decimals = decimalPlaces_;
    RoundingType rounding = roundingType_;
    record.int16(decimals);
    record.packed15(rounding);
    if (record.loading()) {
        setRoundingType(rounding);
        setDecimalPlaces(decimals);
    }
    record.packed15(currencySymbolType);
    record.int16(useOneSymbolPerPage);
    record.packed15(currencyPosition);
    record.string(thousandSymbol);
    record.string(decimalSymbol);
    record.string(currencySymbol);
    record.int16(allowFieldClipping);
    record.whileBytesRemain();
    record.int16(accountingFormat);
    record.int16(displayReverseSign);
    record.string(zeroValueString);
}

void RDNumericFieldFormatInstance::archiveFields(ArchiveFields& archive) {
    archive.version();
    archive.int16(suppressIfZero);
    archive.int16(negativeType);
    archive.int16(thousandsSeparators);
    archive.int16(useLeadingZero);
    WORD decimals = decimalPlaces_;
    RoundingType rounding = roundingType_;
    archive.int16(decimals);
    archive.int16(rounding);
    setRoundingType(rounding);
    setDecimalPlaces(decimals);
    archive.int16(currencySymbolType);
    archive.int16(useOneSymbolPerPage);
    archive.int16(currencyPosition);
    archive.string(thousandSymbol);
    archive.string(decimalSymbol);
    archive.string(currencySymbol);
    archive.int16(allowFieldClipping);
}

void RDNumericFieldFormatInstance::pageFields(RecordFields& record) {
    BYTE flags = packFlags({suppressIfZero, thousandsSeparators, useLeadingZero, useOneSymbolPerPage,
                            allowFieldClipping, accountingFormat, displayReverseSign});
    record.int8(flags);
    record.packed15(negativeType);
    record.packed15(decimalPlaces_);
    record.packed15(roundingType_);
    record.packed15(currencySymbolType);
    record.packed15(currencyPosition);
    record.string(thousandSymbol);
    record.string(decimalSymbol);
    record.string(currencySymbol);
    record.string(zeroValueString);
}

ErrorNumber RDNumericFieldFormat::evaluateInto(DSRecordCursor* records, const EvaluationContext& context,
                                               RDNumericFieldFormatInstance& result) const {
    if (ErrorNumber error = conditions_.evaluate(records, context, *this, result)) return error;
    if (!conditions_.isActive(ConditionId::currencySymbol)) result.followChangedSymbol(*this);
    if (!conditions_.isActive(ConditionId::roundingType)) result.followChangedDecimals(*this);
    return errors::none;
}

}  // namespace varnock
