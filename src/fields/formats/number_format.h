// How numbers and amounts of money are written.
#pragma once

#include "fields/formats/conditioned_format.h"
#include "fields/formats/format_types.h"

namespace varnock {

class RDNumericFieldFormatInstance : public FormatRecord<RDNumericFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDNumericFieldFormatInstance)

    static constexpr WORD maxDecimalPlaces = 10;
    // The default of `zeroValueString`: zero is written like any other number.
    static constexpr char16_t zeroLikeAnyNumber[] = u"<Default Format>";

    static const FormatDescription& description();

    bool accountingFormat = false;
    bool suppressIfZero = false;
    NegativeType negativeType = NegativeType::leadingMinus;
    bool displayReverseSign = false;
    bool thousandsSeparators = true;
    bool useLeadingZero = true;
    CurrencySymbolType currencySymbolType = CurrencySymbolType::noSymbol;
    bool useOneSymbolPerPage = false;
    CurrencyPosition currencyPosition = CurrencyPosition::leadingInsideNegative;
    CString thousandSymbol = u",";
    CString decimalSymbol = u".";
    CString currencySymbol = u"$";
    bool allowFieldClipping = true;
    CString zeroValueString = zeroLikeAnyNumber;

    // A number shows at least as many decimals as it is rounded to, so setting one value may change the
    // other.
    WORD decimalPlaces() const noexcept { return decimalPlaces_; }
    void setDecimalPlaces(WORD places);
    RoundingType roundingType() const noexcept { return roundingType_; }
    void setRoundingType(RoundingType type);
    WORD decimalsOfRounding() const;
    // Rounds to this number of decimals.
    void setRoundingFromIndex(WORD decimals);

    // Convert between rounding types and the numbers that formulas use: the decimals that rounding leaves, or
    // negative numbers for tens, hundreds and so on.
    static RoundingType roundingTypeFromDigits(LONG digits);
    static LONG digitsFromRoundingType(RoundingType type);

    void setCurrencyPosition(bool leading, bool insideNegative);
    bool isCurrencyLeading() const;
    bool isCurrencyInsideNegative() const;
    // Adapts the currency symbol to its new type or position: the blank of the user's default symbol must be
    // next to the number. Other symbols don't change, but an empty one becomes the default symbol if the
    // format showed none before.
    void followChangedSymbol(const RDNumericFieldFormatInstance& former);
    bool isRoundedToItsDecimals() const;
    // Updates the rounding after the number of decimals has changed, so that new decimals show their digits.
    // Keeps a rounding that was set separately.
    void followChangedDecimals(const RDNumericFieldFormatInstance& former);

    void fields(RecordFields& record);
    void archiveFields(ArchiveFields& archive);
    void pageFields(RecordFields& record);

private:
    WORD decimalPlaces_ = 2;
    RoundingType roundingType_ = RoundingType::toHundredth;
};

class RDNumericFieldFormat : public ConditionedFormat<RDNumericFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDNumericFieldFormat)

protected:
    ErrorNumber evaluateInto(DSRecordCursor* records, const EvaluationContext& context,
                             RDNumericFieldFormatInstance& result) const override;
};

}  // namespace varnock
