// How times are written, and how dates and times are put together.
#pragma once

#include "fields/formats/conditioned_format.h"
#include "fields/formats/format_types.h"

namespace varnock {

class RDTimeFieldFormatInstance : public FormatRecord<RDTimeFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDTimeFieldFormatInstance)

    static const FormatDescription& description();

    TimeBase timeBase = TimeBase::twelveHours;
    AmPmType amPmType = AmPmType::after;
    TimeElementType hourType = TimeElementType::twoDigits;
    TimeElementType minuteType = TimeElementType::twoDigits;
    TimeElementType secondType = TimeElementType::twoDigits;
    CString pmString = u" PM";
    CString amString = u" AM";
    CString minuteSecondSeparator = u":";
    CString hourMinuteSeparator = u":";

    // Sets the options, except for the AM and PM texts, from a time picture of the locale, such as "h:mm tt".
    // At an invalid part, returns false; the parts before it are set then.
    bool applyWindowsTimePicture(TextView picture);

    void fields(RecordFields& record);
    void archiveFields(ArchiveFields& archive);
};

class RDTimeFieldFormat : public ConditionedFormat<RDTimeFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDTimeFieldFormat)
};

class RDDateTimeFieldFormatInstance : public FormatRecord<RDDateTimeFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDDateTimeFieldFormatInstance)

    static const FormatDescription& description();

    DateTimeOrder order = DateTimeOrder::dateThenTime;
    CString separator = u"  ";

    void fields(RecordFields& record);
    void archiveFields(ArchiveFields& archive);
};

class RDDateTimeFieldFormat : public ConditionedFormat<RDDateTimeFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDDateTimeFieldFormat)
};

}  // namespace varnock
