// The display options of one field in a report: what applies to all values, and one record for each group of
// types.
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

// What the value formatter reads: a whole field format, or after evaluation the parts for one type of values.
class RDFieldFormatInstance : public RDFormatOptionsBase {
    VARNOCK_RUNTIME_CLASS(RDFieldFormatInstance)

    RDFieldFormatInstance();
    // A copy has parts of its own, without formulas.
    RDFieldFormatInstance(const RDFieldFormatInstance& other);
    RDFieldFormatInstance& operator=(const RDFieldFormatInstance&) = delete;

    // None for types that weren't evaluated.
    const RDCommonFieldFormatInstance* common() const noexcept { return common_.get(); }
    const RDNumericFieldFormatInstance* number() const noexcept { return number_.get(); }
    const RDNumericFieldFormatInstance* currency() const noexcept { return currency_.get(); }
    const RDBooleanFieldFormatInstance* boolean() const noexcept { return boolean_.get(); }
    const RDDateFieldFormatInstance* date() const noexcept { return date_.get(); }
    const RDTimeFieldFormatInstance* time() const noexcept { return time_.get(); }
    const RDDateTimeFieldFormatInstance* dateTime() const noexcept { return dateTime_.get(); }
    const RDStringFieldFormatInstance* string() const noexcept { return string_.get(); }
    // Numbers of that type may lose the digits that have no room. Otherwise marks stand for such a number.
    bool mayCutNumbers(ValueType type) const noexcept;

    // For the formatted pages of a report. The parts other than the text options are written on request.
    ErrorNumber writePageRecord(TslvStream& stream, bool withParts) const;

    // Hands the parts to a format of an outside component; answers how the making of the last object ended.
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

// The format that a field has at its place in the report: always all parts, each with its formulas.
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

    // The format for values of the type in the cursor's current record: this one itself, or one that is valid
    // as long as `out` holds it. None after an error.
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, ValueType type,
                         CountedPtr<const RDFieldFormatInstance>& out) const;
    // All formulas are compiled, for the field or the object whose values they format; the last error is
    // answered.
    ErrorNumber compileConditions(RDFieldDefinition* formattedField);
    ErrorNumber bindConditions(ReportObject* formattedObject, RDFieldDefinition* formattedField);
    void collectFields(FieldCollector& collector) const;

    // Each part that the outside format has replaces the one here, whose formulas go; answers how the last
    // request ended.
    HRESULT importFromObject(IOutsideFieldFormat& source);

    // What a change of the values' type took from the format, in case they get the old type back.
    struct Former {
        ValueType type = ValueType::none;
        bool useSystemDefaults = true;
        WORD decimalPlaces = 0;
        RoundingType roundingType{};
        CurrencySymbolType currencySymbolType{};
    };
    std::optional<Former> former;

    ErrorNumber save(TslvStream& stream) const override;
    // Formulas are looked up in the manager of the report's fields.
    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& manager);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    template <class Part, class Held>
    static Part& part(const CountedPtr<const Held>& held) noexcept {
        return const_cast<Part&>(static_cast<const Part&>(*held));
    }
    // In the order in which the parts are stored.
    template <class Format, class Visit>
    static void forEachPart(Format& format, Visit&& visit);

    mutable CountedPtr<RDFieldFormatInstance> result_;
};

// For a format in which a host has changed an option: it no longer follows the locale.
void applyEditedFieldFormat(RDFieldFormat& format, ValueType type);
// Percent signs behind the numbers, or the usual formats of numbers and amounts again.
void applyPercentageFormat(RDFieldFormat& format, bool on);

}  // namespace varnock
