/*
 * Chooses the words for true and false by an output type and describes how that single option is
 * stored. The description ties the option to its condition and record tags, while `fields` and
 * `archiveFields` list the same value for the two kinds of storage.
 */
#include "fields/formats/boolean_format.h"

#include "foundation/text/message_texts.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDBooleanFieldFormatInstance, RDFormatOptionsBase)
VARNOCK_CLASS_RECORD(RDBooleanFieldFormat, RDBooleanFieldFormatInstance)

const FormatDescription& RDBooleanFieldFormatInstance::description() {
    // The tables are static because the returned description refers to them after the call.
    static constexpr FormatOption options[] = {
        formatOption<&RDBooleanFieldFormatInstance::outputType>(0x1, ConditionId::booleanOutputType, 0, 4)};
    static constexpr ConditionId stored[] = {ConditionId::booleanOutputType};
    static constexpr FormatDescription description{.options = options,
                                                   .valuesRecord = {.tag = 238, .width = LengthWidth::one},
                                                   .record = {.tag = 239},
                                                   .storedConditions = stored,
                                                   .oldestConditions = 1,
                                                   .pageRecord = {.tag = 25, .version = formatPageVersion}};
    return description;
}

bool RDBooleanFieldFormatInstance::getWord(bool value, CString& word) const {
    constexpr LONG firstWord = 20576;
    // The words are stored in pairs, one pair for each output type, with the word for false first.
    // Output type 1 gives 20576 + 2 = 20578 for false and 20579 for true.
    return loadMessageText(firstWord + 2 * static_cast<LONG>(outputType) + (value ? 1 : 0), word);
}

void RDBooleanFieldFormatInstance::fields(RecordFields& record) {
    record.packed15(outputType);
}

void RDBooleanFieldFormatInstance::archiveFields(ArchiveFields& archive) {
    // The version precedes the value, and this order is part of the archive layout.
    archive.version();
    archive.int16(outputType);
}

}  // namespace varnock
