// How dates are written.
#pragma once

#include "fields/formats/conditioned_format.h"
#include "fields/formats/format_types.h"

namespace varnock {

class RDDateFieldFormatInstance : public FormatRecord<RDDateFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDDateFieldFormatInstance)

    static const FormatDescription& description();

    // Whether the other options are those of the user's long or short date format.
    DateWindowsDefaultType windowsDefaultType = DateWindowsDefaultType::shortDate;
    DateOrder dateOrder = DateOrder::yearMonthDay;
    YearType yearType = YearType::shortYear;
    MonthType monthType = MonthType::leadingZeroNumeric;
    DayType dayType = DayType::leadingZeroNumeric;
    CString firstSeparator = u"-";
    CString secondSeparator = u"-";
    LeadingDayType leadingDayType = LeadingDayType::noDay;
    LeadingDayPosition leadingDayPosition = LeadingDayPosition::leading;
    LeadingDayEnclosure leadingDayEnclosure = LeadingDayEnclosure::none;
    CString leadingDaySeparator;
    DateEraType eraType = DateEraType::noEra;
    DateCalendarType calendarType = DateCalendarType::gregorian;
    CString prefixSeparator;
    CString suffixSeparator;

    // Sets the options from a date picture of the locale, such as "dddd, MMMM d, yyyy". If the user's
    // calendar is unknown, returns false and changes nothing.
    bool applyWindowsDatePicture(TextView picture);

    void fields(RecordFields& record);
    void archiveFields(ArchiveFields& archive);
};

class RDDateFieldFormat : public ConditionedFormat<RDDateFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDDateFieldFormat)

protected:
    ErrorNumber evaluateInto(DSRecordCursor* records, const EvaluationContext& context,
                             RDDateFieldFormatInstance& result) const override;
};

}  // namespace varnock
