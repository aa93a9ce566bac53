#include "fields/formats/time_format.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDTimeFieldFormatInstance, RDFormatOptionsBase)
VARNOCK_CLASS_RECORD(RDTimeFieldFormat, RDTimeFieldFormatInstance)
VARNOCK_CLASS_RECORD(RDDateTimeFieldFormatInstance, RDFormatOptionsBase)
VARNOCK_CLASS_RECORD(RDDateTimeFieldFormat, RDDateTimeFieldFormatInstance)

const FormatDescription& RDTimeFieldFormatInstance::description() {
    using Self = RDTimeFieldFormatInstance;
    using Id = ConditionId;
    static constexpr FormatOption options[] = {
        formatOption<&Self::timeBase>(0x001, Id::timeBase, 0, 1),
        formatOption<&Self::amPmType>(0x002, Id::amPmType, 0, 1),
        formatOption<&Self::hourType>(0x004, Id::hourType, 0, 2),
        formatOption<&Self::minuteType>(0x008, Id::minuteType, 0, 2),
        formatOption<&Self::secondType>(0x010, Id::secondType, 0, 2),
        formatOption<&Self::hourMinuteSeparator>(0x100, Id::hourMinuteSeparator),
        formatOption<&Self::minuteSecondSeparator>(0x080, Id::minuteSecondSeparator),
        formatOption<&Self::amString>(0x040, Id::amString),
        formatOption<&Self::pmString>(0x020, Id::pmString)};
    static constexpr ConditionId stored[] = {Id::timeBase,
                                             Id::amPmType,
                                             Id::hourType,
                                             Id::minuteType,
                                             Id::secondType,
                                             Id::hourMinuteSeparator,
                                             Id::minuteSecondSeparator,
                                             Id::amString,
                                             Id::pmString};
    static constexpr FormatDescription description{.options = options,
                                                   .valuesRecord = {.tag = 246, .width = LengthWidth::one},
                                                   .record = {.tag = 247},
                                                   .storedConditions = stored,
                                                   .oldestConditions = 9,
                                                   .pageRecord = {.tag = 23, .version = formatPageVersion}};
    return description;
}

void RDTimeFieldFormatInstance::fields(RecordFields& record) {
    record.packed15(timeBase);
    record.packed15(amPmType);
    record.packed15(hourType);
    record.packed15(minuteType);
    record.packed15(secondType);
    record.string(amString);
    record.string(pmString);
    record.string(hourMinuteSeparator);
    record.string(minuteSecondSeparator);
}

void RDTimeFieldFormatInstance::archiveFields(ArchiveFields& archive) {
    archive.version();
    archive.int16(timeBase);
    archive.int16(amPmType);
    archive.int16(hourType);
    archive.int16(minuteType);
    archive.int16(secondType);
    archive.string(amString);
    archive.string(pmString);
    archive.string(hourMinuteSeparator);
    archive.string(minuteSecondSeparator);
}

const FormatDescription& RDDateTimeFieldFormatInstance::description() {
    using Self = RDDateTimeFieldFormatInstance;
    static constexpr FormatOption options[] = {
        formatOption<&Self::order>(0x1, ConditionId::dateTimeOrder, 0, 3),
        formatOption<&Self::separator>(0x2, ConditionId::dateTimeSeparator)};
    static constexpr ConditionId stored[] = {ConditionId::dateTimeOrder, ConditionId::dateTimeSeparator};
    static constexpr FormatDescription description{.options = options,
                                                   .valuesRecord = {.tag = 244, .width = LengthWidth::one},
                                                   .record = {.tag = 245},
                                                   .storedConditions = stored,
                                                   .oldestConditions = 2,
                                                   .pageRecord = {.tag = 24, .version = formatPageVersion}};
    return description;
}

void RDDateTimeFieldFormatInstance::fields(RecordFields& record) {
    record.packed15(order);
    record.string(separator);
}

void RDDateTimeFieldFormatInstance::archiveFields(ArchiveFields& archive) {
    archive.version();
    archive.int16(order);
    archive.string(separator);
}

}  // namespace varnock
