// The display options of a field in a report: one set for all values, and one for each group of types.
#pragma once

#include <optional>

#include "fields/formats/boolean_format.h"
#include "fields/formats/common_format.h"
#include "fields/formats/date_format.h"
#include "fields/formats/number_format.h"
#include "fields/formats/string_format.h"
#include "fields/formats/time_format.h"
#include "fields/report/report_object.h"
#include "fields/value_types.h"
#include "platform/base/results.h"

namespace varnock {

class IOutsideFieldFormat;

// The format that the value formatter reads: a whole field format or, after evaluation, the parts for one
// value type.
class RDFieldFormatInstance : public RDFormatOptionsBase {
    VARNOCK_RUNTIME_CLASS(RDFieldFormatInstance)

    RDFieldFormatInstance();
    // Copies the parts without their formulas.
    RDFieldFormatInstance(const RDFieldFormatInstance& other);
    RDFieldFormatInstance& operator=(const RDFieldFormatInstance&) = delete;

    // Return null for types that weren't evaluated.
    const RDCommonFieldFormatInstance* common() const noexcept { return common_.get(); }
    const RDNumericFieldFormatInstance* number() const noexcept { return number_.get(); }
    const RDNumericFieldFormatInstance* currency() const noexcept { return currency_.get(); }
    const RDBooleanFieldFormatInstance* boolean() const noexcept { return boolean_.get(); }
    const RDDateFieldFormatInstance* date() const noexcept { return date_.get(); }
    const RDTimeFieldFormatInstance* time() const noexcept { return time_.get(); }
    const RDDateTimeFieldFormatInstance* dateTime() const noexcept { return dateTime_.get(); }
    const RDStringFieldFormatInstance* string() const noexcept { return string_.get(); }
    // Whether numbers of the type may lose digits if there is too little room. Otherwise, "###" is shown
    // instead of the number.
    bool mayCutNumbers(ValueType type) const noexcept;

    // Writes the record for a report's formatted pages. Without `withParts`, writes only the text options.
    ErrorNumber writePageRecord(TslvStream& stream, bool withParts) const;

    // Exports the parts to the format of an outside component. Returns only the result for the last part, and
    // ignores other failures.
    HRESULT exportToObject(IOutsideFieldFormat& target) const;

protected:
    friend class RDFieldFormat;
    void clearParts();

    CountedPtr<const RDCommonFieldFormatInstance> common_;
    CountedPtr<const RDNumericFieldFormatInstance> number_;
    CountedPtr<const RDNumericFieldFormatInstance> currency_;
    CountedPtr<const RDBooleanFieldFormatInstance> boolean_;
    CountedPtr<const RDDateFieldFormatInstance> date_;
    CountedPtr<const RDTimeFieldFormatInstance> time_;
    CountedPtr<const RDDateTimeFieldFormatInstance> dateTime_;
    CountedPtr<const RDStringFieldFormatInstance> string_;
};

// The format of a field in the report. It always has all parts, and each part may have formulas.
class RDFieldFormat : public RDFieldFormatInstance {
    VARNOCK_RUNTIME_CLASS(RDFieldFormat)

    RDFieldFormat();
    RDFieldFormat(const RDFieldFormat& other);
    RDFieldFormat& operator=(const RDFieldFormat& other);

    RDCommonFieldFormat& common() noexcept { return part<RDCommonFieldFormat>(common_); }
    RDNumericFieldFormat& number() noexcept { return part<RDNumericFieldFormat>(number_); }
    RDNumericFieldFormat& currency() noexcept { return part<RDNumericFieldFormat>(currency_); }
    RDBooleanFieldFormat& boolean() noexcept { return part<RDBooleanFieldFormat>(boolean_); }
    RDDateFieldFormat& date() noexcept { return part<RDDateFieldFormat>(date_); }
    RDTimeFieldFormat& time() noexcept { return part<RDTimeFieldFormat>(time_); }
    RDDateTimeFieldFormat& dateTime() noexcept { return part<RDDateTimeFieldFormat>(dateTime_); }
    RDStringFieldFormat& string() noexcept { return part<RDStringFieldFormat>(string_); }
    const RDCommonFieldFormat& common() const noexcept { return part<RDCommonFieldFormat>(common_); }
    const RDNumericFieldFormat& number() const noexcept { return part<RDNumericFieldFormat>(number_); }
    const RDNumericFieldFormat& currency() const noexcept { return part<RDNumericFieldFormat>(currency_); }
    const RDBooleanFieldFormat& boolean() const noexcept { return part<RDBooleanFieldFormat>(boolean_); }
    const RDDateFieldFormat& date() const noexcept { return part<RDDateFieldFormat>(date_); }
    const RDTimeFieldFormat& time() const noexcept { return part<RDTimeFieldFormat>(time_); }
    const RDDateTimeFieldFormat& dateTime() const noexcept { return part<RDDateTimeFieldFormat>(dateTime_); }
    const RDStringFieldFormat& string() const noexcept { return part<RDStringFieldFormat>(string_); }

    // Gets the format for values of `type` in the cursor's current record: this format itself, or one that is
    // valid as long as `out` holds it. After an error, `out` is null.
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, ValueType type,
                         CountedPtr<const RDFieldFormatInstance>& out) const;
    // Compile all formulas, for the field or object whose values they format. Return the last error.
    ErrorNumber compileConditions(RDFieldDefinition* formattedField);
    ErrorNumber bindConditions(ReportObject* formattedObject, RDFieldDefinition* formattedField);
    void collectFields(FieldCollector& collector) const;

    // Replaces each part that the outside format has, and removes its formulas. Returns only the result for
    // the last part.
    HRESULT importFromObject(IOutsideFieldFormat& source);

    // The options that the last change of the values' type replaced, in case the values get the old type
    // back.
    struct Former {
        ValueType type = ValueType::none;
        bool useSystemDefaults = true;
        WORD decimalPlaces = 0;
        RoundingType roundingType{};
        CurrencySymbolType currencySymbolType{};
    };
    std::optional<Former> former;

    ErrorNumber save(TslvStream& stream) const override;
    // Looks up the formulas in `manager`, which has the report's fields.
    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& manager);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    template <class Part, class Held>
    static Part& part(const CountedPtr<const Held>& held) noexcept {
        return const_cast<Part&>(static_cast<const Part&>(*held));
    }
    // Visits the parts in the order in which they are stored.
    template <class Format, class Visit>
    static void forEachPart(Format& format, Visit&& visit);

    mutable CountedPtr<RDFieldFormatInstance> result_;
};

// Marks the format as edited by a host, so that it no longer follows the locale.
void applyEditedFieldFormat(RDFieldFormat& format, ValueType type);
// Shows a percent sign after numbers and amounts or, without `on`, restores their default formats.
void applyPercentageFormat(RDFieldFormat& format, bool on);

}  // namespace varnock
