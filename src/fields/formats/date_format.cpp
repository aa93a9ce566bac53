#include "fields/formats/date_format.h"

#include "fields/formats/default_formats.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDDateFieldFormatInstance, RDFormatOptionsBase)
VARNOCK_CLASS_RECORD(RDDateFieldFormat, RDDateFieldFormatInstance)

const FormatDescription& RDDateFieldFormatInstance::description() {
    using Self = RDDateFieldFormatInstance;
    using Id = ConditionId;
    static constexpr FormatOption options[] = {
        formatOption<&Self::windowsDefaultType>(0x0001, Id::dateWindowsDefaultType, 0, 2),
        formatOption<&Self::dateOrder>(0x0002, Id::dateOrder, 0, 2),
        formatOption<&Self::yearType>(0x0004, Id::yearType, 0, 2),
        formatOption<&Self::monthType>(0x0008, Id::monthType, 0, 4),
        formatOption<&Self::dayType>(0x0010, Id::dayType, 0, 2),
        formatOption<&Self::firstSeparator>(0x0020, Id::dateFirstSeparator),
        formatOption<&Self::secondSeparator>(0x0040, Id::dateSecondSeparator),
        formatOption<&Self::leadingDayPosition>(0x0200, Id::dayOfWeekPosition, 0, 1),
        formatOption<&Self::leadingDayType>(0x0100, Id::dayOfWeekType, 0, 2),
        formatOption<&Self::leadingDayEnclosure>(0x0400, Id::dayOfWeekEnclosure, 0, 4),
        formatOption<&Self::leadingDaySeparator>(0x0800, Id::dayOfWeekSeparator),
        formatOption<&Self::eraType>(0x4000, Id::eraType, 0, 2),
        formatOption<&Self::calendarType>(0x1000, Id::calendarType, 0, 12),
        formatOption<&Self::prefixSeparator>(0x2000, Id::datePrefixSeparator),
        formatOption<&Self::suffixSeparator>(0x0080, Id::dateSuffixSeparator)};
    static constexpr ConditionId stored[] = {Id::dateOrder,
                                             Id::yearType,
                                             Id::monthType,
                                             Id::dayType,
                                             Id::dayOfWeekType,
                                             Id::dateWindowsDefaultType,
                                             Id::eraType,
                                             Id::calendarType,
                                             Id::datePrefixSeparator,
                                             Id::dateFirstSeparator,
                                             Id::dateSecondSeparator,
                                             Id::dateSuffixSeparator,
                                             Id::dayOfWeekSeparator,
                                             Id::dayOfWeekPosition,
                                             Id::dayOfWeekEnclosure};
    static constexpr FormatDescription description{.options = options,
                                                   .valuesRecord = {.tag = 242},
                                                   .record = {.tag = 243, .width = LengthWidth::four},
                                                   .storedConditions = stored,
                                                   .oldestConditions = 14,
                                                   .pageRecord = {.tag = 22, .version = formatPageVersion},
                                                   .takesOnlyConditions = true};
    return description;
}

void RDDateFieldFormatInstance::fields(RecordFields& record) {
    record.packed15(dateOrder);
    record.packed15(yearType);
    record.packed15(monthType);
    record.packed15(dayType);
    record.packed15(leadingDayType);
    record.packed15(windowsDefaultType);
    record.packed15(eraType);
    record.packed15(calendarType);
    record.string(prefixSeparator);
    record.string(firstSeparator);
    record.string(secondSeparator);
    record.string(suffixSeparator);
    record.string(leadingDaySeparator);
    record.packed15(leadingDayPosition);
    record.whileBytesRemain();
    record.packed15(leadingDayEnclosure);
}

void RDDateFieldFormatInstance::archiveFields(ArchiveFields& archive) {
    archive.version();
    archive.int16(dateOrder);
    archive.int16(yearType);
    archive.int16(monthType);
    archive.int16(dayType);
    archive.int16(leadingDayType);
    archive.int16(windowsDefaultType);
    archive.string(firstSeparator);
    archive.string(secondSeparator);
    archive.string(leadingDaySeparator);
}

// If a formula selects the user's long or short date format, copies that format and doesn't run the other
// formulas.
ErrorNumber RDDateFieldFormat::evaluateInto(DSRecordCursor* records, const EvaluationContext& context,
                                            RDDateFieldFormatInstance& result) const {
    const auto choosesWhole = [](const FormatOption& decided, const RDFormatOptionsBase& options) {
        return decided.condition == ConditionId::dateWindowsDefaultType &&
               static_cast<const RDDateFieldFormatInstance&>(options).windowsDefaultType !=
                   DateWindowsDefaultType::notUsed;
    };
    if (ErrorNumber error = conditions_.evaluate(records, context, *this, result, choosesWhole)) return error;
    if (conditions_.isActive(ConditionId::dateWindowsDefaultType) &&
        result.windowsDefaultType != DateWindowsDefaultType::notUsed) {
        const RDDefaultFieldFormats& defaults = getDefaultFieldFormats();
        result = result.windowsDefaultType == DateWindowsDefaultType::longDate
                     ? defaults.systemLongDateFormat().date()
                     : defaults.systemFormat().date();
    } else if (conditions_.isAnyActive()) {
        // Marks the format as neither the user's long nor short one, because formulas have changed its
        // options.
        result.windowsDefaultType = DateWindowsDefaultType::notUsed;
    }
    return errors::none;
}

}  // namespace varnock
