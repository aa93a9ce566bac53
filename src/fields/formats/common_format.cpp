/*
 * Describes and stores the two flags that make up the common format. The description gives their
 * mask bits, condition and record tags, and three methods list the flags for the record, the
 * archive and the page record. The order and width in each list define a stored layout, so
 * changing one makes existing data unreadable.
 */
#include "fields/formats/common_format.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDCommonFieldFormatInstance, RDFormatOptionsBase)
VARNOCK_CLASS_RECORD(RDCommonFieldFormat, RDCommonFieldFormatInstance)

const FormatDescription& RDCommonFieldFormatInstance::description() {
    using Self = RDCommonFieldFormatInstance;
    // Only `suppressIfDuplicated` can have a formula, so only it has a condition id and a separate
    // condition bit, 0x10000, besides its own 0x2.
    static constexpr FormatOption options[] = {
        formatOption<&Self::useSystemDefaults>(0x1),
        withConditionBit(formatOption<&Self::suppressIfDuplicated>(0x2, ConditionId::suppressIfDuplicated),
                         0x10000)};
    static constexpr ConditionId stored[] = {ConditionId::suppressIfDuplicated};
    static constexpr FormatDescription description{.options = options,
                                                   .valuesRecord = {.tag = 240, .width = LengthWidth::one},
                                                   .record = {.tag = 241},
                                                   .storedConditions = stored,
                                                   .oldestConditions = 1,
                                                   .pageRecord = {.tag = 18, .version = formatPageVersion}};
    return description;
}

// Sets a third bit of the option mask, although no option has it, because the masks in files have it.
RDCommonFieldFormatInstance::RDCommonFieldFormatInstance() {
    // 0x7 is 0x1 for `useSystemDefaults`, 0x2 for `suppressIfDuplicated` and 0x4 for the extra
    // bit. The condition bit is left out.
    setOptionMask(0x7);
}

// The order is the reverse of that in the option table: the mask bits do not determine the
// position in the record.
void RDCommonFieldFormatInstance::fields(RecordFields& record) {
    record.int16(suppressIfDuplicated);
    record.int16(useSystemDefaults);
}

void RDCommonFieldFormatInstance::archiveFields(ArchiveFields& archive) {
    archive.version();
    archive.int16(suppressIfDuplicated);
    archive.int16(useSystemDefaults);
}

// Unlike the other two layouts, this one leaves out `suppressIfDuplicated` and takes `int8`
// instead of `int16`.
void RDCommonFieldFormatInstance::pageFields(RecordFields& record) {
    record.int8(useSystemDefaults);
}

}  // namespace varnock
