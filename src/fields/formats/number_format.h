// How numbers and amounts of money are written.
#pragma once

#include "fields/formats/conditioned_format.h"
#include "fields/formats/format_types.h"

namespace varnock {

class RDNumericFieldFormatInstance : public FormatRecord<RDNumericFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDNumericFieldFormatInstance)

    static constexpr WORD mostDecimalPlaces = 10;
    // As text for zero: it is written like any number.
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

    // A number shows at least the decimals that it is rounded to: setting either may change the other.
    WORD decimalPlaces() const noexcept { return decimalPlaces_; }
    void setDecimalPlaces(WORD places);
    RoundingType roundingType() const noexcept { return roundingType_; }
    void setRoundingType(RoundingType type);
    WORD decimalsOfRounding() const;
    // Rounds to as many decimals.
    void setRoundingFromIndex(WORD decimals);

    // Formulas count the digits behind the decimal point that rounding leaves; before it they are negative.
    static RoundingType roundingTypeFromDigits(LONG digits);
    static LONG digitsFromRoundingType(RoundingType type);

    void setCurrencyPosition(bool leading, bool insideNegative);
    bool isCurrencyLeading() const;
    bool isCurrencyInsideNegative() const;
    // After a change of the symbol's type or place: who asks for a symbol but names none gets the user's, and
    // the blank of the user's symbol stays between it and the number.
    void followChangedSymbol(const RDNumericFieldFormatInstance& former);
    bool isRoundedToItsDecimals() const;
    // After a change of the decimals: who shows more of them wants to see their digits, unless another
    // rounding was set.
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
